// What the initialisation of a context is made of.
#pragma once

#include "glcore/matrix.h"

// The generic strings and the list of extensions; false when memory ran out.
bool InitStrings(GLContext* context);

void FreeAttribStacks(GLContext* context);
bool CopyContextState(GLContext* destination, GLContext* source, uint32_t attributeMask);
