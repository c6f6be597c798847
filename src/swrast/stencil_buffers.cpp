// Stencil buffers. Their values lie in bytes of their own, or in the top bytes of the depth buffer's words.
#include "device/device.h"
#include "swrast/buffers.h"
#include "swrast/depth_words.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"

// ---- Tests and operations ------------------------------------------------------------------------------------------

static uint32_t ApplyStencilOp(GLenum operation, uint32_t value, uint32_t reference, uint32_t largest) {
    switch (operation) {
        case GL_ZERO: return 0;
        case GL_REPLACE: return reference;
        case GL_INCR: return std::min(value + 1, largest);
        case GL_DECR: return value ? value - 1 : 0;
        case GL_INVERT: return ~value;
        case GL_INCR_WRAP_EXT: return (value + 1) & largest;
        case GL_DECR_WRAP_EXT: return (value - 1) & largest;
        default: return value;
    }
}

void BuildStencilTables(GLContext* context) {
    const StencilState& state = context->state.stencil;
    SwStencilBuffer& buffer = context->buffers.stencil;
    if (buffer.tablesBuilt && buffer.builtFor == state) {
        return;
    }
    buffer.tablesBuilt = true;
    buffer.builtFor = state;
    const uint32_t largest = (1u << context->visual.stencilBits) - 1, written = state.writeMask;
    for (uint32_t value = 0; value < 256; ++value) {
        auto result = [&](GLenum operation) {
            return uint8_t((value & ~written) | (ApplyStencilOp(operation, value, state.reference, largest) & written));
        };
        buffer.testTable[value] =
            Passes<uint32_t>(state.func, state.reference & state.valueMask, value & state.valueMask);
        buffer.failTable[value] = result(state.fail);
        buffer.depthFailTable[value] = result(state.depthFail);
        buffer.depthPassTable[value] = result(state.depthPass);
    }
}

void StoreStencils(GLContext* context, int x, int y, int count, const uint8_t* values) {
    const SwStencilBuffer& buffer = context->buffers.stencil;
    const uint32_t written = context->state.stencil.writeMask;
    uint8_t* at = StencilAddress(context, x, y);
    for (int i = 0; i < count; ++i, at += buffer.record->bytesPerPixel) {
        *at = uint8_t((*at & ~written) | (values[i] & written));
    }
}

void FetchStencils(const GLContext* context, int x, int y, int count, uint8_t* values) {
    const uint8_t* at = StencilAddress(context, x, y);
    for (int i = 0; i < count; ++i, at += context->buffers.stencil.record->bytesPerPixel) {
        values[i] = *at;
    }
}

// ---- Clears --------------------------------------------------------------------------------------------------------

void ClearStencilBuffer(SwStencilBuffer* buffer) {
    GLContext* context = buffer->context;
    const bool packed = buffer->record->bytesPerPixel > 1;
    if (packed && !HasStencil(context->buffers.depth.words)) {
        return;  // there is no room for stencil values before their first use, when all are 0
    }
    const StencilState& state = context->state.stencil;
    const uint32_t value = state.clear & state.writeMask, keep = ~uint32_t(state.writeMask);
    LockBuffers(context, MaskStencil);
    const Box box = context->window.pixelBox;
    if (packed) {
        ForEachElement<uint32_t>(buffer->record, box,
                                 [=](uint32_t old) { return (old & (keep << 24 | 0xFFFFFF)) | value << 24; });
    } else {
        ForEachElement<uint8_t>(buffer->record, box, [=](uint8_t old) { return uint8_t((old & keep) | value); });
    }
    UnlockBuffers(context, MaskStencil);
}
