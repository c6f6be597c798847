// Draws runs of vertex records, one primitive after the other, with the procedures that the state needs.
#pragma once

#include "context/context.h"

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
