#include "swrast/buffers.h"

#include "swrast/swrast.h"

void FollowColorFormat(GLContext* context) {
    BufferState& buffers = context->buffers;
    FormatColorBuffer(&buffers.front, context);
    FormatColorBuffer(&buffers.back, context);
    FormatAccumBuffer(&buffers.accum, context);
    ColorScales& scales = context->colorScales;
    FogState& fog = context->state.fog;
    for (int i = 0; i < 4; ++i) {
        scales.toBuffer[i] = context->visual.rgba ? buffers.front.max[i] / scales.scale[i] : 1;
    }
    for (int i = 0; i < 3; ++i) {
        fog.bufferColor[i] = fog.color[i] * scales.toBuffer[i];
    }
}
