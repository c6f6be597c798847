// How the chip keeps depth, and what the first use of stencil changes about it.
#include <cstdlib>

#include "context/context.h"
#include "device/clears.h"
#include "swrast/swrast.h"

// The chip's unsigned float; 0 for what is too small for it.
static uint32_t EncodeDepthFloat(float value, int exponentBits, int mantissaBits) {
    const uint32_t bits = FloatBits(value);
    const int exponent = (1 << (exponentBits - 1)) + int(bits >> 23 & 0xFF) - 127;
    if (value <= 0 || exponent < 0) {
        return 0;
    }
    return uint32_t(exponent) << mantissaBits | (bits & 0x7FFFFF) >> (23 - mantissaBits);
}

static uint32_t FixedDepth32(double depth) {
    return Truncate<uint32_t>(depth * 4294967296.0);
}

static bool KeepsFixedDepth() {
    return ChipFamily == 2048 && AppHwFlags & HwFixedPointDepth;
}

uint32_t EncodeDepth(const GLContext* context, double depth) {
    switch (context->device.depthWords) {
        case DepthWords::Integer16: return Truncate<uint32_t>(depth * 0xFFFF0000u) >> 16;
        case DepthWords::WithStencil:
            return AppHwFlags & HwShortDepthExponent ? EncodeDepthFloat(float(depth), 5, 19)
                                                     : EncodeDepthFloat(float(depth), 7, 17);
        default: return KeepsFixedDepth() ? FixedDepth32(depth) : EncodeDepthFloat(float(depth), 7, 19);
    }
}

constexpr uint32_t DepthFormatField = 0x07F00000;

static void SetDepthFormat(GLContext* context, uint32_t format, uint32_t farthest) {
    RegisterImage& image = context->hw.built;
    image[REG_DEPTH] = (image[REG_DEPTH] & ~DepthFormatField) | format;
    image[REG_DEPTH_CLEAR] = farthest;
    context->hw.dirty |= REG_DIRTY_DEPTH | REG_DIRTY_BUFCTL;
}

void ChooseDepthFormat(GLContext* context, SwDepthBuffer* buffer) {
    const char* forced = getenv("GLFORCEZBITS");
    const int bits = forced ? atoi(forced) : context->visual.depthBits;
    InitDepthBuffer(buffer, bits <= 16 ? DepthWords::Integer16 : DepthWords::Word32);
    context->device.depthWords = bits <= 16 ? DepthWords::Integer16 : DepthWords::Word32;
    if (bits > 16 && bits <= 24) {
        context->hw.built[REG_STENCIL_0] = 0x03000000;
    }
    if (ChipFamily < 1024 || context->visual.memoryDC) {
        return;
    }
    buffer->clear = HwClearDepth;
    if (bits <= 16) {
        SetDepthFormat(context, 0, 0xFFFF);
    } else if (KeepsFixedDepth()) {
        SetDepthFormat(context, 0x00800000, 0xFFFF);
    } else {
        SetDepthFormat(context, ChipFamily == 2048 ? 0x01800000 : 0x00800000, EncodeDepthFloat(1, 7, 19));
    }
}

// Makes room for the stencil value above every depth value of the window, once.
static void ConvertDepthWords(GLContext* context) {
    bool& converted = context->buffers.drawable->stencilInDepth;
    const BufferRecord* depth = context->buffers.depth.record;
    if (converted) {
        return;
    }
    converted = true;
    if (!depth || !depth->surface) {
        return;
    }
    context->procs.finishEngine(context);
    LockBuffers(context, MaskDepth);
    for (int y = 0; y < depth->height; ++y) {
        auto* row = reinterpret_cast<uint32_t*>(depth->address + y * depth->pitchBytes);
        for (int x = 0; x < depth->width; ++x) {
            row[x] >>= 2;
        }
    }
    UnlockBuffers(context, MaskDepth);
}

void EnableStencilInDepthBuffer(GLContext* context) {
    DeviceState& device = context->device;
    if (context->appPatchFlags & PatchStencilInDepth || context->renderMode != GL_RENDER ||
        !context->visual.hasStencil || device.depthWords != DepthWords::Word32) {
        return;
    }
    ConvertDepthWords(context);
    const bool shortExponent = AppHwFlags & HwShortDepthExponent;
    const uint32_t format2048 = shortExponent ? 0x05F00000 : 0x01F00000;
    const uint32_t format1024 = shortExponent ? 0x00D00000 : 0x00B00000;
    SetDepthFormat(context, ChipFamily >= 2048 ? format2048 : format1024, context->hw.built[REG_DEPTH_CLEAR] >> 2);
    context->appPatchFlags |= PatchStencilInDepth;
    device.depthWords = DepthWords::WithStencil;
    FormatDepthBuffer(&context->buffers.depth, DepthWords::WithStencil);
    if (ChipFamily >= 1024 && !context->visual.memoryDC) {
        context->buffers.depth.clear = HwClearDepth;
    }
}

void FollowDepthWords(GLContext* context) {
    if (context->device.depthWords == DepthWords::WithStencil) {
        ConvertDepthWords(context);
    } else if (context->buffers.drawable->stencilInDepth) {
        EnableStencilInDepthBuffer(context);
    }
}
