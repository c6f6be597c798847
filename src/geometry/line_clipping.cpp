// Clips line segments that the processor draws.
#include "geometry/geometry.h"
#include "glcore/glcore.h"

static float DistanceTo(const float plane[4], const float at[4]) {
    return plane[0] * at[0] + plane[1] * at[1] + plane[2] * at[2] + plane[3] * at[3];
}

// A segment of which either end may be replaced by a point between them.
struct ClippedLine {
    GLContext* context;
    Vertex* ends[2];
    Vertex made[2];

    // False: nothing is left. `place` names the coordinates that the plane is given in.
    bool Clip(const float plane[4], float (Vertex::*place)[4]) {
        const float distance[2] = {DistanceTo(plane, ends[0]->*place), DistanceTo(plane, ends[1]->*place)};
        if (distance[0] < 0 && distance[1] < 0) {
            return false;
        }
        for (int outside = 0; outside < 2; ++outside) {
            if (distance[outside] < 0) {
                const float inner = distance[1 - outside];
                Cut(outside, inner / (inner - distance[outside]));
            }
        }
        return true;
    }

private:
    void Cut(int index, float t) {
        const Vertex *outside = ends[index], *inside = ends[1 - index];
        float eye[4];
        for (int i = 0; i < 4; ++i) {
            eye[i] = inside->eye[i] + t * (outside->eye[i] - inside->eye[i]);
        }
        Vertex& result = made[index];  // may be the outside end already
        context->geometry.procs.lineClipInterp(&result, outside, inside, t);
        memcpy(result.eye, eye, sizeof eye);
        result.flags = inside->flags & ~(3u << VertexSizeShift);  // there is nothing to finish it from
        result.colors = &result.frontColor;
        ends[index] = &result;
    }
};

static bool ClipLine(ClippedLine& line) {
    static constexpr float Frustum[6][4] = {{1, 0, 0, 1},  {-1, 0, 0, 1}, {0, 1, 0, 1},
                                            {0, -1, 0, 1}, {0, 0, 1, 1},  {0, 0, -1, 1}};
    const uint32_t outcodes = line.ends[0]->flags | line.ends[1]->flags;
    const float(&userPlanes)[MaxClipPlanes][4] = line.context->state.transform.clipPlanes;
    for (int i = 0; i < MaxClipPlanes; ++i) {
        if (outcodes & VertexOutsideUserPlane0 << i && !line.Clip(userPlanes[i], &Vertex::eye)) {
            return false;
        }
    }
    for (int i = 0; i < 6; ++i) {
        if (outcodes & 0x10000u << i && !line.Clip(Frustum[i], &Vertex::clip)) {
            return false;
        }
    }
    return true;
}

void ClipAndRenderLine(GLContext* context, Vertex* a, Vertex* b) {
    const uint32_t needs = context->geometry.needs.front;
    FinishVertex(context, a, needs);
    FinishVertex(context, b, needs);
    ClippedLine line = {context, {a, b}, {}};
    if (!ClipLine(line)) {
        return;
    }
    for (Vertex* end : line.ends) {
        end->inverseW = end->clip[3] == 0 ? 0 : 1 / end->clip[3];
        PlaceInWindow(context, end, end->inverseW);
    }
    if (!HasMode(context, RMF_SMOOTH)) {
        line.ends[1]->colors = &b->frontColor;
    }
    context->geometry.procs.line.proc(context, line.ends[0], line.ends[1]);
    line.ends[1]->colors = &line.ends[1]->frontColor;
}

static void ClipTestLine(GLContext* context, Vertex* a, Vertex* b, uint32_t firstNeeds, uint32_t secondNeeds) {
    if (!((a->flags | b->flags) & VertexOutcodes)) {
        FinishVertex(context, a, firstNeeds);
        FinishVertex(context, b, secondNeeds);
        context->geometry.procs.line.proc(context, a, b);
    } else if (!(a->flags & b->flags & VertexOutcodes)) {
        ClipAndRenderLine(context, a, b);
    }
}

void ClipTestLineSmooth(GLContext* context, Vertex* a, Vertex* b) {
    const uint32_t needs = context->geometry.needs.base | VertexFrontColor;
    ClipTestLine(context, a, b, needs, needs);
}

void ClipTestLineFlat(GLContext* context, Vertex* a, Vertex* b) {
    const uint32_t needs = context->geometry.needs.base;
    ClipTestLine(context, a, b, needs & ~uint32_t(VertexFrontColor), needs | VertexFrontColor);
}
