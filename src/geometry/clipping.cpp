// Clips the primitives whose vertices the driver transforms.
#include <emmintrin.h>

#include <algorithm>
#include <cfloat>
#include <cstddef>

#include "geometry/geometry.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"

// ---- Planes --------------------------------------------------------------------------------------------------------

// What lies on its negative side is outside.
struct Plane {
    const float* factors;
    float (Vertex::*place)[4];  // the coordinates that it is given in

    float DistanceTo(const Vertex* vertex) const {
        const float* at = vertex->*place;
        return factors[0] * at[0] + factors[1] * at[1] + factors[2] * at[2] + factors[3] * at[3];
    }
};

// Calls clip(plane) for the planes that some outcode names, the application's first, while it answers true.
template <class Clip> static bool ForEachPlane(const GLContext* context, uint32_t outcodes, Clip clip) {
    static constexpr float Frustum[6][4] = {{1, 0, 0, 1},  {-1, 0, 0, 1}, {0, 1, 0, 1},
                                            {0, -1, 0, 1}, {0, 0, 1, 1},  {0, 0, -1, 1}};
    for (int i = 0; i < MaxClipPlanes; ++i) {
        if (outcodes & VertexOutsideUserPlane0 << i &&
            !clip(Plane{context->state.transform.clipPlanes[i], &Vertex::eye})) {
            return false;
        }
    }
    for (int i = 0; i < 6; ++i) {
        if (outcodes & 0x10000u << i && !clip(Plane{Frustum[i], &Vertex::clip})) {
            return false;
        }
    }
    return true;
}

// ---- New vertices --------------------------------------------------------------------------------------------------

// Makes the vertex at t of the way out, with everything that is interpolated. The result may be the outside vertex.
static void CutEdge(Vertex* result, const Vertex* outside, const Vertex* inside, float t) {
    constexpr size_t step = 4 * sizeof(float), first = offsetof(Vertex, eye), end = offsetof(Vertex, packedColor);
    static_assert((end - first) % step == 0);
    const auto cut = [=](size_t offset) {
        const auto at = [=](auto* vertex) { return reinterpret_cast<const float*>(vertex) + offset / sizeof(float); };
        const __m128 in = _mm_loadu_ps(at(inside)), out = _mm_loadu_ps(at(outside));
        _mm_storeu_ps(const_cast<float*>(at(result)), in + _mm_set1_ps(t) * (out - in));
    };
    cut(offsetof(Vertex, clip));
    for (size_t offset = first; offset < end; offset += step) {
        cut(offset);
    }
    result->fog = inside->fog + t * (outside->fog - inside->fog);
    result->fogCoord = inside->fogCoord + t * (outside->fogCoord - inside->fogCoord);
    result->colors = &result->frontColor;
}

// It has all that the two have between which it lies, and is inside every plane.
static uint32_t FlagsOfNew(const Vertex* like) {
    return like->flags & ~uint32_t(VertexOutcodes);
}

static void PlaceNewVertex(const GLContext* context, Vertex* vertex) {
    const float w = vertex->clip[3];
    vertex->inverseW = w >= FLT_MIN ? 1 / w : 0;  // a number whatever w is
    for (int axis = 0; axis < 3; ++axis) {
        const float center = context->window.center[axis], scale = context->window.scale[axis];
        const float place = vertex->clip[axis] * vertex->inverseW * scale + center, reach = std::fabs(scale);
        // Neither rounding nor a NaN leads out of the viewport.
        vertex->window[axis] = std::min(std::max(center - reach, place), center + reach);
    }
}

// ---- Lines ---------------------------------------------------------------------------------------------------------

// A line draws the pixels that it leaves, so one that was cut at the edge of the viewport ends a little behind that.
static void LeaveLastPixel(const GLContext* context, const Vertex* start, Vertex* end) {
    const WindowTransform& window = context->window;
    const float dx = end->window[0] - start->window[0], dy = end->window[1] - start->window[1];
    const int major = std::fabs(dy) >= std::fabs(dx);
    const float fromCenter = end->window[major] - window.center[major];
    if (std::fabs(fromCenter) >= std::fabs(window.scale[major])) {
        end->window[major] += std::copysign(LineOvershoot, fromCenter);
    }
}

void ClipAndRenderLine(GLContext* context, Vertex* a, Vertex* b) {
    const uint32_t needs = context->geometry.needs.front;
    FinishVertex(context, a, needs);
    FinishVertex(context, b, needs);
    Vertex* ends[2] = {a, b};
    Vertex made[2];
    const bool visible = ForEachPlane(context, a->flags | b->flags, [&](const Plane& plane) {
        const float distance[2] = {plane.DistanceTo(ends[0]), plane.DistanceTo(ends[1])};
        for (int i = 0; i < 2; ++i) {
            const float inner = distance[1 - i];
            if (distance[i] < 0 && inner >= 0) {
                const uint32_t flags = FlagsOfNew(ends[1 - i]);
                CutEdge(&made[i], ends[i], ends[1 - i], inner / (inner - distance[i]));
                made[i].flags = flags;
                ends[i] = &made[i];
            }
        }
        return (distance[0] >= 0 || distance[1] >= 0) && std::isfinite(distance[0] - distance[1]);
    });
    if (!visible) {
        return;
    }
    for (Vertex* end : ends) {
        PlaceNewVertex(context, end);
    }
    if (ends[1] == &made[1] && context->renderMode == GL_RENDER) {
        LeaveLastPixel(context, ends[0], ends[1]);
    }
    if (!HasMode(context, RMF_SMOOTH)) {
        ends[1]->colors = &b->frontColor;
    }
    context->geometry.procs.line(context, ends[0], ends[1]);
    ends[1]->colors = &ends[1]->frontColor;
}

// ---- Triangles -----------------------------------------------------------------------------------------------------

// The corners of a triangle and what clipping makes of them: a plane adds one at the most.
struct Polygon {
    Vertex* corners[3 + MaxClipPlanes + 6];
    int count;
};

// Answers what of the polygon lies inside: nothing when a corner lies nowhere. New vertices come from the pool.
static Polygon ClipPolygon(const Polygon& polygon, const Plane& plane, Vertex*& pool) {
    Polygon result = {};
    const Vertex* edgeStart = polygon.corners[polygon.count - 1];
    float startDistance = plane.DistanceTo(edgeStart);
    for (int i = 0; i < polygon.count; ++i) {
        Vertex* edgeEnd = polygon.corners[i];
        const float endDistance = plane.DistanceTo(edgeEnd);
        if (!std::isfinite(endDistance - startDistance)) {
            return {};
        }
        const bool startsInside = startDistance >= 0, endsInside = endDistance >= 0;
        if (startsInside != endsInside) {
            Vertex* cut = pool++;  // from the inside: triangles that share the edge find the same
            if (startsInside) {
                CutEdge(cut, edgeEnd, edgeStart, startDistance / (startDistance - endDistance));
            } else {
                CutEdge(cut, edgeStart, edgeEnd, endDistance / (endDistance - startDistance));
            }
            cut->flags = FlagsOfNew(edgeStart);
            result.corners[result.count++] = cut;
        }
        if (endsInside) {
            result.corners[result.count++] = edgeEnd;
        }
        edgeStart = edgeEnd;
        startDistance = endDistance;
    }
    return result;
}

void ClipTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c, uint32_t clipCode) {
    const NeedMasks& needs = context->geometry.needs;
    Polygon polygon = {{a, b, c}, 3};
    for (Vertex* corner : {a, b, c}) {
        FinishVertex(context, corner, needs.front | needs.back);
    }
    Vertex *const made = context->geometry.clipPool, *next = made;
    const bool visible = ForEachPlane(context, clipCode, [&](const Plane& plane) {
        polygon = ClipPolygon(polygon, plane, next);
        return polygon.count >= 3;
    });
    if (!visible) {
        return;
    }
    for (Vertex* vertex = made; vertex != next; ++vertex) {
        PlaceNewVertex(context, vertex);
    }
    Vertex* const* corners = polygon.corners;
    for (int i = 2; i < polygon.count; ++i) {
        Vertex *first = corners[0], *second = corners[i - 1], *third = corners[i];
        DrawWithoutSides(first, second, third, {.first = i > 2, .third = i + 1 < polygon.count},
                         [=] { context->geometry.procs.triangle(context, first, second, third); });
    }
}
