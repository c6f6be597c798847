// Vertices as the rasterizer works on them: in pixels, depth in fixed point, colours in the units of the buffer.
#pragma once

#include "swrast/runs.h"

struct Corner {
    float x, y;
    double z;  // 2^32 for the far end of the depth range
    SpanValues values;
};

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
inline uint32_t ClampDepth(int64_t z) {
    return uint32_t(std::clamp<int64_t>(z, 0, 0xFFFFFFFF));
}
// Brings a vertex's colours (Vertex::colors) into the units of the colour buffer.
void BufferColor(const GLContext* context, const float (*colors)[4], float out[4]);

// The secondary colour alone, and its way onto a textured fragment where the state has one.
void SecondaryColor(const GLContext* context, const float (*colors)[4], float out[3]);
void AddSecondary(const GLContext* context, const float secondary[3], float color[4]);

// Points the span at the depth and stencil of its first fragment, as far as they are tested.
void AddressSpan(GLContext* context, int x, int y);
