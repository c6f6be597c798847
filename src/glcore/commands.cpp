// What acts at once: glClear, glFinish and glFlush.
#include "arrays/arrays.h"
#include "device/device.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "swrast/swrast.h"

static void ClearColorBuffers(GLContext* context) {
    BufferState& buffers = context->buffers;
    const uint32_t drawn = DrawnBuffers(context);
    if (drawn & MaskFront) {
        buffers.front.clear(&buffers.front);
    }
    if (drawn & MaskBack) {
        buffers.back.clear(&buffers.back);
    }
}

void APIENTRY ExecClear(GLbitfield mask) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ValidatePending(context);
    if (mask & ~GLbitfield(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_ACCUM_BUFFER_BIT | GL_STENCIL_BUFFER_BIT)) {
        return SetGLError(GL_INVALID_VALUE);
    }
    PrepareHwClear(context, mask);
    if (context->renderMode != GL_RENDER) {
        return;
    }
    mask = ClearPackedDepthStencil(context, mask);
    if (mask & GL_COLOR_BUFFER_BIT) {
        ClearColorBuffers(context);
    }
    BufferState& buffers = context->buffers;
    if (mask & GL_ACCUM_BUFFER_BIT && context->visual.hasAccum) {
        ClearAccumBuffer(&buffers.accum);
    }
    if (mask & GL_DEPTH_BUFFER_BIT && context->visual.hasDepth) {
        buffers.depth.clear(&buffers.depth);
        if (HasStereoPair(context->visual)) {
            buffers.stereoDepth.clear(&buffers.stereoDepth);
        }
    }
    if (mask & GL_STENCIL_BUFFER_BIT && context->visual.hasStencil) {
        ClearStencilBuffer(&buffers.stencil);
    }
}

void APIENTRY ExecFinish(void) {
    if (GLContext* context = GetContextOutsideBegin()) {
        FsaaResolveForOtherThreads(context);
        FlushCommandBuffer(context);
        FinishVertexArrayRange(context);
    }
}

void APIENTRY ExecFlush(void) {
    if (GLContext* context = GetContextOutsideBegin()) {
        FsaaResolveForOtherThreads(context);
        FlushCommandBuffer(context);
    }
}
