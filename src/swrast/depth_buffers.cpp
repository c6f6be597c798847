// Depth buffers: the tests of fragments, reading, and clears by the processor.
#include "device/device.h"
#include "swrast/buffers.h"
#include "swrast/depth_words.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"

// ---- Tests ---------------------------------------------------------------------------------------------------------

template <class Element, uint32_t Mask, bool Writes, GLenum Function>
static bool CompareDepth(uint32_t depth, void* address) {
    auto& element = *static_cast<Element*>(address);
    const bool passes = Passes(Function, depth, element & Mask);
    if (Writes && passes) {
        element = Element((element & ~Mask) | depth);
    }
    return passes;
}

// By function, in GL's order.
template <class Element, uint32_t Mask, bool Writes> constexpr DepthCompareProc Compares[] = {
    CompareDepth<Element, Mask, Writes, GL_NEVER>,   CompareDepth<Element, Mask, Writes, GL_LESS>,
    CompareDepth<Element, Mask, Writes, GL_EQUAL>,   CompareDepth<Element, Mask, Writes, GL_LEQUAL>,
    CompareDepth<Element, Mask, Writes, GL_GREATER>, CompareDepth<Element, Mask, Writes, GL_NOTEQUAL>,
    CompareDepth<Element, Mask, Writes, GL_GEQUAL>,  CompareDepth<Element, Mask, Writes, GL_ALWAYS>,
};
template <class Element, uint32_t Mask> static DepthCompareProc FindCompare(const DepthState& state) {
    return (state.writeMask ? Compares<Element, Mask, true> : Compares<Element, Mask, false>)[state.func - GL_NEVER];
}

void PickDepthCompare(GLContext* context) {
    const DepthState& state = context->state.depth;
    const DepthWords words = context->buffers.depth.words;
    context->raster.procs.depthCompare = words == DepthWords::Integer16 ? FindCompare<uint16_t, 0xFFFF>(state)
                                         : HasStencil(words)            ? FindCompare<uint32_t, 0xFFFFFF>(state)
                                                                        : FindCompare<uint32_t, 0xFFFFFFFF>(state);
}

bool TestDepthAt(GLContext* context, int x, int y, uint32_t z) {
    const SwDepthBuffer& buffer = context->buffers.depth;
    return context->raster.procs.depthCompare(StoredDepth(buffer.words, z), PixelAddress(context, buffer, x, y));
}

void FetchDepths(const SwDepthBuffer* buffer, int x, int y, int count, float* depths) {
    const uint8_t* at = PixelAddress(buffer->context, *buffer, x, y);
    const int bytes = buffer->record->bytesPerPixel;
    for (int i = 0; i < count; ++i, at += bytes) {
        depths[i] = float(DecodeDepth(buffer->words, bytes == 2 ? Load<uint16_t>(at) : Load<uint32_t>(at)));
    }
}

// ---- Clears --------------------------------------------------------------------------------------------------------

void SwClearDepth(SwDepthBuffer* buffer, int x0, int y0, int x1, int y1) {
    const uint32_t depth = EncodeDepth(buffer->words, buffer->context->state.depth.clear);
    const uint32_t keep = ~DepthMask(buffer->words);
    const Box box = {x0, y0, x1, y1};
    if (buffer->record->bytesPerPixel == 2) {
        ForEachElement<uint16_t>(buffer->record, box, [=](uint16_t) { return uint16_t(depth); });
    } else {
        ForEachElement<uint32_t>(buffer->record, box, [=](uint32_t old) { return (old & keep) | depth; });
    }
}

static void ClearDepthBuffer(SwDepthBuffer* buffer) {
    GLContext* context = buffer->context;
    if (!context->state.depth.writeMask) {
        return;
    }
    LockBuffers(context, MaskDepth);
    const Box box = ClearBox(context);
    SwClearDepth(buffer, box.x0, box.y0, box.x1, box.y1);
    UnlockBuffers(context, MaskDepth);
}

// ---- Formats -------------------------------------------------------------------------------------------------------

// The depth fraction of one polygon-offset unit: at least a step of the stored depths near the far plane.
static float OffsetUnit(DepthWords words) {
    switch (words) {
        case DepthWords::Integer16: return BitsFloat(0x37800080);  // 1 / 65535
        case DepthWords::Integer24Stencil: return 0x1p-22f;
        case DepthWords::Float7_17Stencil: return 0x1p-18f;
        case DepthWords::Float5_19Stencil: return 0x1p-20f;
        default: return 0x1p-16f;
    }
}

void FormatDepthBuffer(SwDepthBuffer* buffer, DepthWords words) {
    buffer->words = words;
    buffer->zMax = LargestZ(words);
    buffer->offsetUnit = OffsetUnit(words);
}

void InitDepthBuffer(SwDepthBuffer* buffer, DepthWords words) {
    buffer->clear = ClearDepthBuffer;
    FormatDepthBuffer(buffer, words);
}
