// The vertex array range: memory that an application promises to keep still, so that its vertices are converted once.
#include "arrays/arrays.h"
#include "arrays/converted_vertices.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "icd/icd.h"

void APIENTRY ExecVertexArrayRangeNV(GLsizei length, const void* pointer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ArrayState& arrays = context->arrays;
    ConvertedMemory& memory = arrays.varMemory;
    const bool released = length <= 0 || !pointer;
    if (!released && pointer == memory.source && uint32_t(length) == memory.size) {
        return;
    }
    FreeConvertedMemory(context, &memory);
    MarkDirty(context, DIRTY_ARRAYS);
    if (released) {
        return;
    }
    if (AllocConvertedMemory(context, &memory, pointer, uint32_t(length))) {
        arrays.varFlags = 0;
    } else {
        memory = {};
    }
}

void APIENTRY ExecFlushVertexArrayRangeNV(void) {
    if (GLContext* context = GetContextOutsideBegin()) {
        ForgetConvertedVertices(&context->arrays.varMemory);
    }
}

void FinishVertexArrayRange(GLContext* context) {
    ForgetConvertedVertices(&context->arrays.varMemory);
    context->arrays.nextWaitFrame = 0;  // the program is ready to wait
}

void* WINAPI wglAllocateMemoryNV(GLsizei size, GLfloat, GLfloat, GLfloat) {
    return size > 0 ? WglMalloc(size_t(size)) : nullptr;
}
void WINAPI wglFreeMemoryNV(void* memory) {
    WglFree(memory);
}
