// What the initialisation of a context is made of.
#pragma once

#include "glcore/matrix.h"

// Zeroed memory of the context; true when there was some.
template <class T> bool Allocate(GLContext* context, T*& pointer, size_t count) {
    pointer = static_cast<T*>(context->allocator.allocateArray(context, count, sizeof(T)));
    return pointer != nullptr;
}

template <class T> void Release(GLContext* context, T*& pointer) {
    context->allocator.release(context, pointer);
    pointer = nullptr;
}

// The generic strings and the list of extensions; false when memory ran out.
bool InitStrings(GLContext* context);

void FreeAttribStacks(GLContext* context);
bool CopyContextState(GLContext* destination, GLContext* source, uint32_t attributeMask);
