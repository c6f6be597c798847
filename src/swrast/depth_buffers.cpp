// Depth buffers: the tests of fragments, reading, and clears by the processor.
#include "device/device.h"
#include "glcore/glcore.h"
#include "swrast/buffers.h"
#include "swrast/depth_words.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"

// ---- Tests ---------------------------------------------------------------------------------------------------------

template <class Element, uint32_t Mask, bool Writes, GLenum Function>
static uint32_t TestDepths(const uint32_t* depths, int count, uint32_t tested, void* elements) {
    auto* element = static_cast<Element*>(elements);
    uint32_t passed = 0, bit = 0x80000000;
    for (int i = 0; i < count; ++i, bit >>= 1) {
        if (tested & bit && Passes(Function, depths[i], element[i] & Mask)) {
            passed |= bit;
            if (Writes) {
                element[i] = Element((element[i] & ~Mask) | depths[i]);
            }
        }
    }
    return passed;
}

// By function, in GL's order.
template <class Element, uint32_t Mask, bool Writes> constexpr DepthTestProc Tests[] = {
    TestDepths<Element, Mask, Writes, GL_NEVER>,   TestDepths<Element, Mask, Writes, GL_LESS>,
    TestDepths<Element, Mask, Writes, GL_EQUAL>,   TestDepths<Element, Mask, Writes, GL_LEQUAL>,
    TestDepths<Element, Mask, Writes, GL_GREATER>, TestDepths<Element, Mask, Writes, GL_NOTEQUAL>,
    TestDepths<Element, Mask, Writes, GL_GEQUAL>,  TestDepths<Element, Mask, Writes, GL_ALWAYS>,
};
template <class Element, uint32_t Mask> static DepthTestProc FindTest(const DepthState& state) {
    return (state.writeMask ? Tests<Element, Mask, true> : Tests<Element, Mask, false>)[state.func - GL_NEVER];
}

// In stereo each eye has its depths. What passes the first one's is drawn for both.
template <class Element, uint32_t Mask>
static uint32_t TestForBothEyes(const uint32_t* depths, int count, uint32_t tested, void* elements) {
    const GLContext* context = GetCurrentContext();
    const uint32_t passed = FindTest<Element, Mask>(context->state.depth)(depths, count, tested, elements);
    const BufferRecord &first = *context->buffers.depth.record, &second = *context->buffers.stereoDepth.record;
    if (second.surface && second.pitchBytes == first.pitchBytes) {  // the window may have lost stereo meanwhile
        const auto offset = static_cast<uint8_t*>(elements) - first.address;
        TestDepths<Element, Mask, true, GL_ALWAYS>(depths, count, passed, second.address + offset);
    }
    return passed;
}

template <class Element, uint32_t Mask> static DepthTestProc ChooseTest(const GLContext* context) {
    const DepthState& state = context->state.depth;
    return state.writeMask && HasStereoPair(context->visual) ? TestForBothEyes<Element, Mask>
                                                             : FindTest<Element, Mask>(state);
}

void PickDepthTestProc(GLContext* context) {
    if (!HasMode(context, RMF_DEPTH)) {
        return;
    }
    const DepthWords words = context->buffers.depth.words;
    context->raster.procs.depthTest = words == DepthWords::Integer16 ? ChooseTest<uint16_t, 0xFFFF>(context)
                                      : HasStencil(words)            ? ChooseTest<uint32_t, 0xFFFFFF>(context)
                                                                     : ChooseTest<uint32_t, 0xFFFFFFFF>(context);
}

bool TestDepthAt(GLContext* context, int x, int y, uint32_t z) {
    const SwDepthBuffer& buffer = context->buffers.depth;
    const uint32_t depth = StoredDepth(buffer.words, z);
    return context->raster.procs.depthTest(&depth, 1, ~0u, PixelAddress(context, buffer, x, y));
}

template <DepthWords Words> static void DecodeDepths(const uint8_t* elements, int count, float* depths) {
    using Element = std::conditional_t<Words == DepthWords::Integer16, uint16_t, uint32_t>;
    const auto* element = reinterpret_cast<const Element*>(elements);
    for (int i = 0; i < count; ++i) {
        depths[i] = float(UnitDepth(Words, element[i]));
    }
}

void FetchDepths(const SwDepthBuffer* buffer, int x, int y, int count, float* depths) {
    using enum DepthWords;  // in whose order they come
    constexpr void (*decode[])(const uint8_t*, int, float*) = {
        Nop,
        DecodeDepths<Integer16>,
        DecodeDepths<Integer24Stencil>,
        DecodeDepths<Integer32>,
        DecodeDepths<Float7_19>,
        DecodeDepths<Float7_17Stencil>,
        DecodeDepths<Float5_19Stencil>,
    };
    decode[int(buffer->words)](PixelAddress(buffer->context, *buffer, x, y), count, depths);
}

// ---- Clears --------------------------------------------------------------------------------------------------------

void SwClearDepth(SwDepthBuffer* buffer, const Box& box) {
    const uint32_t depth = EncodeDepth(buffer->words, buffer->context->state.depth.clear);
    const uint32_t keep = ~DepthMask(buffer->words);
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
    SwClearDepth(buffer, context->window.pixelBox);
    UnlockBuffers(context, MaskDepth);
}

// ---- Formats -------------------------------------------------------------------------------------------------------

// The depth fraction of one polygon-offset unit: at least a step of the stored depths near the far plane, and the same
// before and after a window's first use of stencil, which may come between two passes.
static float OffsetUnit(DepthWords words) {
    switch (words) {
        case DepthWords::Integer16: return BitsFloat(0x37800080);  // 1 / 65535
        case DepthWords::Integer24Stencil: return 0x1p-22f;
        default: return 0x1p-18f;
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
