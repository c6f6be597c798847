// The accumulation buffer.
#include "device/device.h"
#include "swrast/buffers.h"
#include "swrast/swrast.h"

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
    ForEachElement<AccumPixel>(buffer->record, box, [=](AccumPixel) { return value; });
    UnlockBuffers(context, MaskAccum);
}

void FormatAccumBuffer(SwAccumBuffer* buffer, const GLContext* context) {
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
