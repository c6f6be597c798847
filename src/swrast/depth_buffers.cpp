// Depth buffers: the tests of fragments, and clears by the processor.
#include "device/device.h"
#include "swrast/buffers.h"
#include "swrast/depth_words.h"
#include "swrast/swrast.h"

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
        ForEachElement<uint16_t>(buffer->record, Box{x0, y0, x1, y1}, [=](uint16_t) { return uint16_t(value); });
    } else {
        const uint32_t keep = buffer->keepMask, depth = value & ~keep;
        ForEachElement<uint32_t>(buffer->record, Box{x0, y0, x1, y1},
                                 [=](uint32_t old) { return (old & keep) | depth; });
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
