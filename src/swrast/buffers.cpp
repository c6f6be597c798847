// The buffer objects of a context: their formats, and clears by the processor.
#include <algorithm>

#include "context/context.h"
#include "device/device.h"
#include "swrast/depth_words.h"
#include "swrast/swrast.h"

static void AttachSwBuffer(SwBuffer* buffer, BufferRecord* record, GLContext* context) {
    buffer->context = context;
    buffer->record = record;
}

static void DetachSwBuffer(SwBuffer* buffer) {
    buffer->context = nullptr;
    buffer->record = nullptr;
}

static void InitSwBuffer(SwBuffer* buffer) {
    *buffer = {.attach = AttachSwBuffer, .detach = DetachSwBuffer};
}

// Changes the pixels of a rectangle by a function of the old value.
template <class Pixel, class Function>
static void ForEachPixel(const BufferRecord* record, int x0, int y0, int x1, int y1, Function function) {
    for (int y = y0; y < y1 && record->address; ++y) {  // there is none when memory was short
        auto* row = reinterpret_cast<Pixel*>(record->address + y * record->pitchBytes);
        std::transform(row + x0, row + std::max(x0, x1), row + x0, function);
    }
}

struct Box {
    int x0, y0, x1, y1;
};
// What a clear fills: the scissor box or everything, never the viewport alone, which also bounds the clip box.
static Box ClearBox(const GLContext* context) {
    const WindowTransform& window = context->window;
    if (!(context->state.enable.bits & EnableScissorTest)) {
        return {0, 0, window.drawableWidth, window.drawableHeight};
    }
    return {window.clipBox.x0 - window.originX, window.clipBox.y0 - window.originY, window.clipBox.x1 - window.originX,
            window.clipBox.y1 - window.originY};
}

// ---- Colour --------------------------------------------------------------------------------------------------------

static void FormatColorBuffer(SwColorBuffer* buffer, const GLContext* context) {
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

// Which bits of a pixel a store changes, and which it keeps.
static void PickColorBufferProcs(GLContext* context, SwColorBuffer* buffer) {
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

static uint32_t PackClearPixel(const SwColorBuffer* buffer) {
    const ColorBufferState& state = buffer->context->state.colorBuffer;
    if (!buffer->context->visual.rgba) {
        return Truncate<uint32_t>(state.clearIndex);
    }
    auto channel = [&](int i, int shift) { return Truncate<uint32_t>(state.clearColor[i] * buffer->max[i]) << shift; };
    return channel(0, buffer->redShift) | channel(1, buffer->greenShift) | channel(2, buffer->blueShift) |
           (buffer->context->visual.alphaMask ? channel(3, buffer->alphaShift) : 0);
}

void SwClearColor(SwColorBuffer* buffer, int x0, int y0, int x1, int y1) {
    const uint32_t value = PackClearPixel(buffer) & buffer->writeMask, keep = buffer->keepMask;
    const BufferRecord* record = buffer->record;
    auto store = [=](uint32_t old) { return (old & keep) | value; };
    switch (record->bytesPerPixel) {
        case 1: return ForEachPixel<uint8_t>(record, x0, y0, x1, y1, store);
        case 2: return ForEachPixel<uint16_t>(record, x0, y0, x1, y1, store);
        case 3:
            for (int y = y0; y < y1; ++y) {
                uint8_t* pixel = record->address + y * record->pitchBytes + x0 * 3;
                for (int x = x0; x < x1; ++x, pixel += 3) {
                    const uint32_t result = store(pixel[0] | pixel[1] << 8 | pixel[2] << 16);
                    memcpy(pixel, &result, 3);
                }
            }
            return;
        default: return ForEachPixel<uint32_t>(record, x0, y0, x1, y1, store);
    }
}

static void ClearColorBuffer(SwColorBuffer* buffer) {
    GLContext* context = buffer->context;
    const bool front = buffer == &context->buffers.front;
    const uint32_t mask = front ? MaskFront : MaskBack;
    LockBuffers(context, mask);
    const Box box = ClearBox(context);  // which the lock may have brought up to date
    SwClearColor(buffer, box.x0, box.y0, box.x1, box.y1);
    UnlockBuffers(context, mask);
}

void InitColorBuffer(SwColorBuffer* buffer, GLContext* context) {
    InitSwBuffer(buffer);
    FormatColorBuffer(buffer, context);
    buffer->pick = PickColorBufferProcs;
    buffer->clear = ClearColorBuffer;
}

// ---- Depth ---------------------------------------------------------------------------------------------------------

static void FreeDepthRangeRecord(BufferRecord* record) {
    WglFree(record->glData);
    record->glData = nullptr;
    record->freeGLData = nullptr;
}

static bool MarkDepthRangeStale(SwBuffer* buffer) {
    if (buffer->record && buffer->record->glData) {
        static_cast<DepthRangeRecord*>(buffer->record->glData)->needsFullClear = true;
    }
    return true;
}

static void AttachDepthBuffer(SwBuffer* buffer, BufferRecord* record, GLContext* context) {
    AttachSwBuffer(buffer, record, context);
    if (!record->glData) {
        record->glData = WglMalloc(sizeof(DepthRangeRecord));
        record->freeGLData = FreeDepthRangeRecord;
    }
    if (auto* range = static_cast<DepthRangeRecord*>(record->glData)) {
        const DepthWords words = static_cast<SwDepthBuffer*>(buffer)->words;
        *range = {.shift = uint32_t(DepthShift(words)),
                  .maximum = LargestZ(words) >> DepthShift(words),
                  .needsFullClear = true};
    }
}

void SwClearDepth(SwDepthBuffer* buffer, int x0, int y0, int x1, int y1) {
    const uint32_t value = EncodeDepth(buffer->words, buffer->context->state.depth.clear);
    if (buffer->record->bytesPerPixel == 2) {
        ForEachPixel<uint16_t>(buffer->record, x0, y0, x1, y1, [=](uint16_t) { return uint16_t(value); });
    } else {
        const uint32_t keep = buffer->keepMask, depth = value & ~keep;
        ForEachPixel<uint32_t>(buffer->record, x0, y0, x1, y1, [=](uint32_t old) { return (old & keep) | depth; });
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
    buffer->keepMask = ~DepthMask(words);
    buffer->offsetUnit = OffsetUnit(words);
}

void InitDepthBuffer(SwDepthBuffer* buffer, DepthWords words) {
    InitSwBuffer(buffer);
    buffer->update = MarkDepthRangeStale;
    buffer->attach = AttachDepthBuffer;
    buffer->pickTest = Nop;
    buffer->clear = ClearDepthBuffer;
    buffer->depthFunc = GL_LESS;
    FormatDepthBuffer(buffer, words);
}

// ---- Stencil -------------------------------------------------------------------------------------------------------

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
        ForEachPixel<uint8_t>(buffer->record, box.x0, box.y0, box.x1, box.y1,
                              [=](uint8_t old) { return uint8_t((old & keep) | value); });
    } else {
        const uint32_t mask = uint32_t(state.writeMask) << 24, value = uint32_t(state.clear) << 24 & mask;
        ForEachPixel<uint32_t>(buffer->record, box.x0, box.y0, box.x1, box.y1,
                               [=](uint32_t old) { return (old & ~mask) | value; });
    }
    UnlockBuffers(context, MaskStencil);
}

void InitStencilBuffer(SwStencilBuffer* buffer, bool withDepth) {
    InitSwBuffer(buffer);
    buffer->attach = withDepth ? AttachPackedStencilBuffer : AttachSwBuffer;
    buffer->validate = Nop;
    buffer->clear = ClearStencilBuffer;
}

// ---- Accumulation --------------------------------------------------------------------------------------------------

struct AccumPixel {
    int16_t channels[4];
};

static void ClearAccumBuffer(SwAccumBuffer* buffer) {
    GLContext* context = buffer->context;
    AccumPixel value;
    for (int i = 0; i < 4; ++i) {
        value.channels[i] =
            Truncate<int16_t>(context->buffers.front.max[i] * context->state.accumClear[i] * buffer->scale[i]);
    }
    LockBuffers(context, MaskAccum);
    const Box box = ClearBox(context);
    ForEachPixel<AccumPixel>(buffer->record, box.x0, box.y0, box.x1, box.y1, [=](AccumPixel) { return value; });
    UnlockBuffers(context, MaskAccum);
}

static void FormatAccumBuffer(SwAccumBuffer* buffer, const GLContext* context) {
    for (int i = 0; i < 4; ++i) {
        buffer->scale[i] = 32767 / context->buffers.front.max[i];
        buffer->inverseScale[i] = 1 / buffer->scale[i];
    }
}

void InitAccumBuffer(SwAccumBuffer* buffer, GLContext* context) {
    InitSwBuffer(buffer);
    FormatAccumBuffer(buffer, context);
    buffer->clear = ClearAccumBuffer;
}

void FollowColorFormat(GLContext* context) {
    FormatColorBuffer(&context->buffers.front, context);
    FormatColorBuffer(&context->buffers.back, context);
    FormatAccumBuffer(&context->buffers.accum, context);
}
