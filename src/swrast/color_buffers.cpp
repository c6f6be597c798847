// Colour buffers: how fragments become pixels, and pixels colours. Colours are floats from 0 to the largest value of
// their channel.
#include "device/device.h"
#include "swrast/buffers.h"
#include "swrast/color_words.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"

// ---- Where the window is visible -----------------------------------------------------------------------------------

// Calls body(start, end) for each part of a run that lies in a rectangle of the clip list.
template <class Body> static void ForVisibleParts(const GLContext* context, int x, int y, int count, Body body) {
    const DrawableBuffers* drawable = context->buffers.drawable;
    const int left = x - context->window.originX, row = y - context->window.originY;
    for (uint32_t i = 0; i < drawable->clipRectCount; ++i) {
        const RECT& rect = drawable->clipRects[i];
        const int start = std::max(int(rect.left) - left, 0), end = std::min(int(rect.right) - left, count);
        if (row >= rect.top && row < rect.bottom && start < end) {
            body(start, end);
        }
    }
}

template <auto Store>
static void StoreVisibleParts(SwColorBuffer* buffer, int x, int y, int count, const float (*colors)[4]) {
    ForVisibleParts(buffer->context, x, y, count,
                    [&](int start, int end) { Store(buffer, x + start, y, end - start, colors + start); });
}
template <auto Fetch>
static void FetchVisibleParts(const SwColorBuffer* buffer, int x, int y, int count, float (*colors)[4]) {
    std::fill_n(reinterpret_cast<Quad*>(colors), count, Quad{});
    ForVisibleParts(buffer->context, x, y, count,
                    [&](int start, int end) { Fetch(buffer, x + start, y, end - start, colors + start); });
}

// ---- Stores --------------------------------------------------------------------------------------------------------

// What dithering adds to four neighbours, which then repeat.
struct DitherRow {
    float offsets[4] = {};
    DitherRow(const GLContext* context, int x, int y) {
        for (int i = 0; i < 4 && context->validation.rasterModes & RMF_DITHER; ++i) {
            offsets[i] = DitherOffset(x + i, y);
        }
    }
    float operator[](int i) const { return offsets[i & 3]; }
};

// Fragments that replace the pixels.
template <int Bytes>
static void StoreReplacing(SwColorBuffer* buffer, int x, int y, int count, const float (*colors)[4]) {
    const DitherRow dither(buffer->context, x, y);
    uint8_t* at = PixelAddress(buffer->context, *buffer, x, y);
    int i = 0;
    for (; Bytes == 4 && i + 4 <= count; i += 4, at += 16) {
        StoreFourPixels(at, *buffer, colors + i, dither.offsets);
    }
    for (; i < count; ++i, at += Bytes) {
        StorePixel<Bytes>(at, PackPixel<Bytes>(*buffer, colors[i], dither[i]));
    }
}

// GL numbers the operations by their results for the four pairs of bits.
static uint32_t ApplyLogicOp(GLenum operation, uint32_t source, uint32_t destination) {
    auto when = [=](uint32_t bit) { return 0 - (operation >> bit & 1); };
    return (source & destination & when(0)) | (source & ~destination & when(1)) | (~source & destination & when(2)) |
           (~source & ~destination & when(3));
}

static GLenum LogicOpInUse(const GLContext* context) {
    return context->validation.rasterModes & RMF_LOGIC_OP ? context->state.colorBuffer.logicOp : GLenum(GL_COPY);
}

// Fragments that blend with the pixels and then replace them.
template <int Bytes>
static void StoreBlended(SwColorBuffer* buffer, int x, int y, int count, const float (*colors)[4]) {
    const GLContext* context = buffer->context;
    const DitherRow dither(context, x, y);
    uint8_t* at = PixelAddress(context, *buffer, x, y);
    float pixels[MaxBlendRun][4], blended[MaxBlendRun][4];
    for (; count > 0; count -= MaxBlendRun, colors += MaxBlendRun) {
        const int part = std::min(count, MaxBlendRun);
        for (int i = 0; i < part; ++i) {
            QuadOf(pixels[i]) = UnpackPixel<Bytes>(*buffer, LoadPixel<Bytes>(at + i * Bytes));
        }
        context->raster.procs.blend(context, colors, pixels, blended, part);
        for (int i = 0; i < part; ++i, at += Bytes) {
            StorePixel<Bytes>(at, PackPixel<Bytes>(*buffer, blended[i], dither[i]));
        }
    }
}

// Fragments of which only some bits change, or come together with the pixel's.
template <int Bytes>
static void StoreCombining(SwColorBuffer* buffer, int x, int y, int count, const float (*colors)[4]) {
    const GLContext* context = buffer->context;
    const DitherRow dither(context, x, y);
    const GLenum operation = LogicOpInUse(context);
    const bool blend = context->validation.rasterModes & RMF_BLEND;
    uint8_t* at = PixelAddress(context, *buffer, x, y);
    float destinations[MaxBlendRun][4], blended[MaxBlendRun][4];
    for (; count > 0; count -= MaxBlendRun, colors += MaxBlendRun) {
        const int part = std::min(count, MaxBlendRun);
        if (blend) {
            for (int i = 0; i < part; ++i) {
                QuadOf(destinations[i]) = UnpackPixel<Bytes>(*buffer, LoadPixel<Bytes>(at + i * Bytes));
            }
            context->raster.procs.blend(context, colors, destinations, blended, part);
        }
        const float(*results)[4] = blend ? blended : colors;
        for (int i = 0; i < part; ++i, at += Bytes) {
            const uint32_t old = LoadPixel<Bytes>(at), source = PackPixel<Bytes>(*buffer, results[i], dither[i]);
            StorePixel<Bytes>(at,
                              (old & buffer->keepMask) | (ApplyLogicOp(operation, source, old) & buffer->writeMask));
        }
    }
}

template <int Bytes>
static void StoreIndices(SwColorBuffer* buffer, int x, int y, int count, const float (*colors)[4]) {
    const DitherRow dither(buffer->context, x, y);
    const GLenum operation = LogicOpInUse(buffer->context);
    uint8_t* at = PixelAddress(buffer->context, *buffer, x, y);
    for (int i = 0; i < count; ++i, at += Bytes) {
        const uint32_t old = LoadPixel<Bytes>(at);
        const auto index = Truncate<uint32_t>(colors[i][0] + (dither[i] + 0.5f));
        StorePixel<Bytes>(at, (old & buffer->keepMask) | (ApplyLogicOp(operation, index, old) & buffer->writeMask));
    }
}

// Calls body(start, end) for each run of live fragments.
template <class Body> static void ForLiveParts(const SpanState& span, Body body) {
    int start = 0;
    while (true) {
        while (start < span.length && !IsLive(span, start)) {
            ++start;
        }
        int end = start;
        while (end < span.length && IsLive(span, end)) {
            ++end;
        }
        if (start == end) {
            return;
        }
        body(start, end);
        start = end;
    }
}

template <bool Masked> static bool StoreRow(GLContext* context) {
    const SpanState& span = context->raster.span;
    SwColorBuffer* buffer = span.colorBuffer;
    auto store = [&](int start, int end) {
        buffer->store(buffer, span.x + start, span.y, end - start, span.fragmentColors + start);
    };
    if (Masked) {
        ForLiveParts(span, store);
    } else {
        store(0, span.length);
    }
    return false;
}
const StagePair StoreSpan = {StoreRow<false>, StoreRow<true>};

// ---- Reading -------------------------------------------------------------------------------------------------------

template <int Bytes> static void FetchColors(const SwColorBuffer* buffer, int x, int y, int count, float (*colors)[4]) {
    const uint8_t* at = PixelAddress(buffer->context, *buffer, x, y);
    for (int i = 0; i < count; ++i, at += Bytes) {
        QuadOf(colors[i]) = UnpackPixel<Bytes>(*buffer, LoadPixel<Bytes>(at));
    }
}

template <int Bytes>
static void FetchIndices(const SwColorBuffer* buffer, int x, int y, int count, float (*colors)[4]) {
    const uint8_t* at = PixelAddress(buffer->context, *buffer, x, y);
    for (int i = 0; i < count; ++i, at += Bytes) {
        colors[i][0] = float(LoadPixel<Bytes>(at));
    }
}

// ---- The choice of procedures --------------------------------------------------------------------------------------

// Which bits of a pixel a store changes, and which it keeps.
static void PickMasks(const GLContext* context, SwColorBuffer* buffer) {
    const ColorBufferState& state = context->state.colorBuffer;
    const Visual& visual = context->visual;
    const bool on = state.drawBuffer != GL_NONE;
    if (!visual.rgba) {
        const auto all = uint32_t(buffer->redMax);
        buffer->writeMask = on ? state.indexMask & all : 0;
        buffer->keepMask = all & ~buffer->writeMask;
        return;
    }
    const uint32_t masks[4] = {visual.redMask, visual.greenMask, visual.blueMask, visual.alphaMask};
    uint32_t all = 0, written = 0;
    for (int i = 0; i < 4; ++i) {
        all |= masks[i];
        written |= on && state.colorMask[i] ? masks[i] : 0;
    }
    buffer->writeMask = written;
    buffer->keepMask = all & ~written;
}

// In stereo each eye has an image, and the processor draws alike into both.
template <auto Store>
static void StoreForBothEyes(SwColorBuffer* buffer, int x, int y, int count, const float (*colors)[4]) {
    Store(buffer, x, y, count, colors);
    BufferRecord& record = *buffer->record;
    if (record.side.secondLocked) {
        std::swap(record.address, record.secondAddress);
        Store(buffer, x, y, count, colors);
        std::swap(record.address, record.secondAddress);
    }
}

// Other windows may lie over a window's front buffer.
template <auto Store, auto Fetch> static void Install(SwColorBuffer* buffer) {
    const GLContext* context = buffer->context;
    const bool covered = buffer == &context->buffers.front && !context->visual.memoryDC;
    const bool bothEyes = HasStereoPair(context->visual);
    if (covered) {
        buffer->store = bothEyes ? StoreForBothEyes<StoreVisibleParts<Store>> : StoreVisibleParts<Store>;
        buffer->fetch = FetchVisibleParts<Fetch>;
    } else {
        buffer->store = bothEyes ? StoreForBothEyes<Store> : Store;
        buffer->fetch = Fetch;
    }
}

template <int Bytes> static void PickStores(const GLContext* context, SwColorBuffer* buffer) {
    const uint32_t modes = context->validation.rasterModes;
    if (!context->visual.rgba) {
        Install<StoreIndices<Bytes>, FetchIndices<Bytes>>(buffer);
    } else if (modes & RMF_LOGIC_OP || buffer->keepMask) {
        Install<StoreCombining<Bytes>, FetchColors<Bytes>>(buffer);
    } else if (modes & RMF_BLEND) {
        Install<StoreBlended<Bytes>, FetchColors<Bytes>>(buffer);
    } else {
        Install<StoreReplacing<Bytes>, FetchColors<Bytes>>(buffer);
    }
}

void PickColorBufferProcs(GLContext* context, SwColorBuffer* buffer) {
    constexpr decltype(&PickStores<1>) pick[] = {PickStores<1>, PickStores<2>, PickStores<3>, PickStores<4>};
    PickMasks(context, buffer);
    pick[buffer->record->bytesPerPixel - 1](context, buffer);
    if (!buffer->writeMask) {
        buffer->store = Nop;  // nor is the buffer locked when none is drawn to
    }
}

void FormatColorBuffer(SwColorBuffer* buffer, const GLContext* context) {
    const Visual& visual = context->visual;
    if (!visual.rgba) {
        std::fill_n(buffer->max, 4, 1.0f);
        std::fill_n(buffer->inverseMax, 4, 1.0f);
        buffer->redMax = visual.colorBits < 31 ? (1 << visual.colorBits) - 1 : 0x7FFFFFFF;
        buffer->writeMask = uint32_t(buffer->redMax);
        return;
    }
    const uint32_t masks[4] = {visual.redMask, visual.greenMask, visual.blueMask, visual.alphaMask};
    int32_t* shifts[4] = {&buffer->redShift, &buffer->greenShift, &buffer->blueShift, &buffer->alphaShift};
    int32_t* maxima[4] = {&buffer->redMax, &buffer->greenMax, &buffer->blueMax, &buffer->alphaMax};
    buffer->writeMask = 0;
    for (int i = 0; i < 4; ++i) {
        *shifts[i] = masks[i] ? __builtin_ctz(masks[i]) : 0;
        *maxima[i] = masks[i] ? int32_t(masks[i] >> *shifts[i]) : 255;
        buffer->max[i] = float(*maxima[i]);
        buffer->inverseMax[i] = 1 / buffer->max[i];
        buffer->writeMask |= masks[i];
    }
}

// ---- Clears --------------------------------------------------------------------------------------------------------

uint32_t SwPackClearColor(const SwColorBuffer* buffer) {
    const ColorBufferState& state = buffer->context->state.colorBuffer;
    if (!buffer->context->visual.rgba) {
        return Truncate<uint32_t>(state.clearIndex);
    }
    auto channel = [&](int i, int shift) { return Truncate<uint32_t>(state.clearColor[i] * buffer->max[i]) << shift; };
    return channel(0, buffer->redShift) | channel(1, buffer->greenShift) | channel(2, buffer->blueShift) |
           (buffer->context->visual.alphaMask ? channel(3, buffer->alphaShift) : 0);
}

template <int Bytes> static void ClearPixels(SwColorBuffer* buffer, const Box& box) {
    const uint32_t value = SwPackClearColor(buffer) & buffer->writeMask, keep = buffer->keepMask;
    const BufferRecord* record = buffer->record;
    for (int y = box.y0; y < box.y1 && record->address; ++y) {
        uint8_t* at = record->address + y * record->pitchBytes + box.x0 * Bytes;
        for (int x = box.x0; x < box.x1; ++x, at += Bytes) {
            StorePixel<Bytes>(at, (LoadPixel<Bytes>(at) & keep) | value);
        }
    }
}

void SwClearColor(SwColorBuffer* buffer, const Box& box) {
    constexpr decltype(&ClearPixels<1>) clear[] = {ClearPixels<1>, ClearPixels<2>, ClearPixels<3>, ClearPixels<4>};
    clear[buffer->record->bytesPerPixel - 1](buffer, box);
}

static void ClearColorBuffer(SwColorBuffer* buffer) {
    GLContext* context = buffer->context;
    const bool front = buffer == &context->buffers.front;
    const uint32_t mask = front ? MaskFront : MaskBack;
    LockBuffers(context, mask);
    SwClearColor(buffer, context->window.pixelBox);  // which the lock may have brought up to date
    UnlockBuffers(context, mask);
}

void InitColorBuffer(SwColorBuffer* buffer, GLContext* context) {
    FormatColorBuffer(buffer, context);
    buffer->clear = ClearColorBuffer;
}
