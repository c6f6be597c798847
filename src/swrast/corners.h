// Vertices as the rasterizer works on them: in pixels, depth from 0 to 2^32, colours in the units of the buffer.
#pragma once

#include "hwback/hwback.h"
#include "swrast/runs.h"

struct Corner {
    float x, y;
    double z;  // 2^32 for the far end of the depth range
    SpanValues values;
};

// Whether the chip draws to the same buffers. Then shapes have the pixels and depths that it finds for them.
inline bool DrawsBesideChip(const GLContext* context) {
    return context->buffers.draw->record->surface && ChipDraws(context);
}

// Between two rows a place belongs to the one that it would have if rows ran from the bottom.
inline float RowNudge(const WindowTransform& window) {
    return window.yInverted ? window.epsilon : 0;
}
// Of two rows of the chip that may make up one of the window's, the upper one has the depths that count. How far its
// pixels' centres lie above the middle.
inline float CentreRise(const GLContext* context) {
    return ImageRows(context) == 2 ? 0.25f : 0;
}

// False: the vertex lies nowhere, its primitive is dropped.
bool PlaceCorner(const GLContext* context, const Vertex* vertex, Corner& corner);

// The range of quads that vary over a primitive in the current state.
struct VaryingQuads {
    int first, end;
    explicit VaryingQuads(const GLContext* context);
};
// Fills in what varies. The colours may be another vertex's.
void FillCornerValues(GLContext* context, const Vertex* vertex, const float (*colors)[4], Corner& corner);
float FogFactorOf(GLContext* context, const Vertex* vertex);
// Depth as fragments have it.
inline uint32_t ClampDepth(double z) {
    return Truncate<uint32_t>(z);
}
// Brings a vertex's colours (Vertex::colors) into the units of the colour buffer.
void BufferColor(const GLContext* context, const float (*colors)[4], float out[4]);

// The secondary colour alone, and its way onto a textured fragment where the state has one.
void SecondaryColor(const GLContext* context, const float (*colors)[4], float out[3]);
void AddSecondary(const GLContext* context, const float secondary[3], float color[4]);

// Points the span at the depth and stencil of its first fragment, as far as they are tested.
void AddressSpan(GLContext* context, int x, int y);
