// The way of a triangle to its pixels: which face it shows, whether that is culled, its colours, and what is drawn of
// it.
#include <algorithm>
#include <cmath>

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "swrast/swrast.h"

static void UseColorsOf(Vertex* vertex, int face) {
    vertex->colors = face == 0 ? &vertex->frontColor : &vertex->backColor;
}

// How far the polygon offset moves a triangle's depths.
static float FindOffset(const GLContext* context, Vertex* const (&corners)[3]) {
    const float *a = corners[0]->window, *b = corners[1]->window, *c = corners[2]->window;
    const PolygonState& polygon = context->state.polygon;
    const float ac[3] = {a[0] - c[0], a[1] - c[1], a[2] - c[2]}, bc[3] = {b[0] - c[0], b[1] - c[1], b[2] - c[2]};
    const float area = std::fabs(bc[1] * ac[0] - ac[1] * bc[0]);
    const float slope = std::max(std::fabs(ac[1] * bc[2] - ac[2] * bc[1]), std::fabs(bc[2] * ac[0] - ac[2] * bc[0]));
    const float offset =
        context->buffers.depth.offsetUnit * polygon.offsetUnits + (area > 0 ? slope / area * polygon.offsetFactor : 0);
    return std::isnan(offset) ? 0 : std::clamp(offset, -1.0f, 1.0f);  // from one end of the depths to the other
}

// In the modes of facePolygonMode.
static void DrawInMode(GLContext* context, int mode, Vertex* const (&corners)[3]) {
    const RasterProcs& procs = context->raster.procs;
    float depths[3];
    const float offset = HasMode(context, RMF_OFFSET_POINT << mode) ? FindOffset(context, corners) : 0;
    for (int i = 0; i < 3; ++i) {
        depths[i] = corners[i]->window[2];
        corners[i]->window[2] += offset;
    }
    (mode == 0   ? procs.trianglePoints
     : mode == 1 ? procs.triangleEdges
                 : procs.fill)(context, corners[0], corners[1], corners[2]);
    for (int i = 0; i < 3; ++i) {
        corners[i]->window[2] = depths[i];
    }
}

template <bool Smooth, bool Filled> static void RenderTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    const RasterState& raster = context->raster;
    const float area = SignedArea(a, b, c);
    const int face = FaceOf(context, area);
    const int mode = Filled ? 2 : raster.facePolygonMode[face];
    if (face == raster.culledFace || (mode == 2 && area == 0)) {
        return;
    }
    const NeedMasks& needs = context->geometry.needs;
    const int side = HasMode(context, RMF_TWO_SIDED) ? face : 0;
    const uint32_t faceNeeds = side == 0 ? needs.front : needs.back;
    Vertex* const corners[] = {a, b, c};
    if (Smooth) {
        for (Vertex* corner : corners) {
            UseColorsOf(corner, side);
        }
    } else {
        Vertex* provoking = context->geometry.provoking;
        UseColorsOf(provoking, side);
        constexpr uint32_t lighting = VertexFrontColor | VertexBackColor | VertexEyeNormal | VertexEyePosition;
        FinishVertex(context, provoking, faceNeeds & lighting);
        for (Vertex* corner : corners) {
            corner->colors = provoking->colors;
        }
    }
    for (Vertex* corner : corners) {
        FinishVertex(context, corner, Smooth ? needs.base | faceNeeds : needs.base);
    }
    DrawInMode(context, mode, corners);
    for (Vertex* corner : corners) {
        UseColorsOf(corner, 0);
    }
    if (!Smooth) {
        UseColorsOf(context->geometry.provoking, 0);
    }
}

void SwRenderTriangleSmooth(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    RenderTriangle<true, true>(context, a, b, c);
}

void SwRenderTriangleFlat(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    RenderTriangle<false, true>(context, a, b, c);
}

void SwRenderTriangleAnyMode(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    (HasMode(context, RMF_SMOOTH) ? RenderTriangle<true, false> : RenderTriangle<false, false>)(context, a, b, c);
}

void DiscardTriangle(GLContext*, Vertex*, Vertex*, Vertex*) {}

// ---- Edges and corners ---------------------------------------------------------------------------------------------

void SwRenderTriangleEdges(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    Vertex* const corners[] = {a, b, c, a};
    for (int i = 0; i < 3; ++i) {
        if (corners[i]->flags & VertexEdge) {
            context->geometry.procs.line(context, corners[i], corners[i + 1]);
        }
    }
}

void SwRenderTrianglePoints(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    for (Vertex* corner : {a, b, c}) {
        if (corner->flags & VertexEdge) {
            context->geometry.procs.point(context, corner);
        }
    }
}
