// The vertex array range: memory that an application promises to keep still. Drawing needs no such promise here, which
// leaves the range's state and its memory.
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "icd/icd.h"

void APIENTRY ExecVertexArrayRangeNV(GLsizei length, const void* pointer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ArrayState& arrays = context->arrays;
    if (length <= 0 || !pointer) {
        arrays.varLength = 0;
        arrays.varBase = nullptr;
    } else if (length != arrays.varLength || pointer != arrays.varBase) {
        arrays.varLength = length;
        arrays.varBase = pointer;
        arrays.varFlags = 0;
    }
}

// Every draw reads the arrays as they are.
void APIENTRY ExecFlushVertexArrayRangeNV(void) {
    GetContextOutsideBegin();
}

void* WINAPI wglAllocateMemoryNV(GLsizei size, GLfloat, GLfloat, GLfloat) {
    return size > 0 ? WglMalloc(size_t(size)) : nullptr;
}
void WINAPI wglFreeMemoryNV(void* memory) {
    WglFree(memory);
}
