// Stencil buffers.
#include "device/device.h"
#include "swrast/buffers.h"
#include "swrast/depth_words.h"
#include "swrast/swrast.h"

static void AttachPackedStencilBuffer(SwBuffer* buffer, BufferRecord*, GLContext* context) {
    AttachSwBuffer(buffer, &context->buffers.drawable->depth, context);
}

static void ClearStencilBuffer(SwStencilBuffer* buffer) {
    GLContext* context = buffer->context;
    const StencilState& state = context->state.stencil;
    const bool packed = buffer->attach == AttachPackedStencilBuffer;
    if (packed && !HasStencil(context->buffers.depth.words)) {
        return;  // there is no room for stencil values before their first use, when all are 0
    }
    LockBuffers(context, MaskStencil);
    const Box box = ClearBox(context);
    if (!packed) {
        const uint32_t value = state.clear & state.writeMask, keep = ~uint32_t(state.writeMask);
        ForEachElement<uint8_t>(buffer->record, box, [=](uint8_t old) { return uint8_t((old & keep) | value); });
    } else {
        const uint32_t mask = uint32_t(state.writeMask) << 24, value = uint32_t(state.clear) << 24 & mask;
        ForEachElement<uint32_t>(buffer->record, box, [=](uint32_t old) { return (old & ~mask) | value; });
    }
    UnlockBuffers(context, MaskStencil);
}

void InitStencilBuffer(SwStencilBuffer* buffer, bool withDepth) {
    InitSwBuffer(buffer);
    buffer->attach = withDepth ? AttachPackedStencilBuffer : AttachSwBuffer;
    buffer->validate = Nop;
    buffer->clear = ClearStencilBuffer;
}
