// Draws runs of vertex records, one primitive after the other, with the procedures that the state needs.
#pragma once

#include "context/context.h"

// Twice the area of a triangle as it is seen, times what perspective makes of it, from clip coordinates; positive when
// it runs counter-clockwise.
inline float SeenArea(const float p[4], const float q[4], const float r[4]) {
    return p[0] * (q[1] * r[3] - r[1] * q[3]) + q[0] * (r[1] * p[3] - p[1] * r[3]) + r[0] * (p[1] * q[3] - q[1] * p[3]);
}

using RenderProc = void (*)(GLContext*, Vertex* first, int count);
extern const RenderProc HwRenderProcs[10];  // by GL mode
extern const RenderProc HwRenderPolygonOutline, HwRenderPolygonCorners;
extern const RenderProc SwRenderProcs[10];  // the driver transforms

// Triangles for the chip to transform, by their corners among some records.
struct TriangleCorners;
void RenderHwShared(GLContext* context, Vertex* v, int count, const TriangleCorners& corners);

// Other forms of triangles and quadrilaterals, for polygon modes.
void RenderTriAsPoints(GLContext*, Vertex*, Vertex*, Vertex*);
void RenderTriAsLines(GLContext*, Vertex*, Vertex*, Vertex*);
void RenderQuadAsPoints(GLContext*, Vertex*, Vertex*, Vertex*, Vertex*);
void RenderQuadAsLines(GLContext*, Vertex*, Vertex*, Vertex*, Vertex*);
void RenderQuadAsTris(GLContext*, Vertex*, Vertex*, Vertex*, Vertex*);
