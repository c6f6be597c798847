#include "hwback/render_runs.h"

#include <algorithm>

#include "geometry/geometry.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"
#include "hwback/validators.h"

static void Point(GLContext* context, Vertex* a) {
    context->geometry.procs.point(context, a);
}
static void Line(GLContext* context, Vertex* a, Vertex* b) {
    context->geometry.procs.line(context, a, b);
}
static void Triangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    context->geometry.procs.triangle(context, a, b, c);
}

// ---- Polygon modes -------------------------------------------------------------------------------------------------

static float SeenArea(const GLContext* context, const Vertex* a, const Vertex* b, const Vertex* c) {
    const Matrix& matrix = context->matrices.modelView.top->combined;
    float p[4], q[4], r[4];
    matrix.transform3(p, a->object, &matrix);
    matrix.transform3(q, b->object, &matrix);
    matrix.transform3(r, c->object, &matrix);
    return SeenArea(p, q, r);
}

// The chip culls what it gets as triangles, not their outlines and corners. The whole face decides: three of its
// corners may lie on a line, or turn the other way.
template <class CornerAt> static bool IsFaceCulled(const GLContext* context, int count, CornerAt cornerAt) {
    if (!(context->state.enable.bits & EnableCullFace)) {
        return false;
    }
    float area = 0;
    for (int i = 2; i < count; ++i) {
        area += SeenArea(context, cornerAt(0), cornerAt(i - 1), cornerAt(i));
    }
    return FaceOf(context, context->window.yInverted ? -area : area) == context->raster.culledFace;
}
static bool IsCulled(const GLContext* context, std::initializer_list<Vertex*> corners) {
    return IsFaceCulled(context, int(corners.size()), [&](int i) { return corners.begin()[i]; });
}

// A flat face has the colour of one vertex; its corners get that for as long as they are drawn by themselves.
static Vertex InColorOf(const Vertex* provoking, const Vertex* corner) {
    Vertex result = *corner;
    result.packedColor = provoking->packedColor;
    result.packedSecondary = provoking->packedSecondary;
    return result;
}

// The corners run around the face and end in the vertex that colours it.
static void DrawUnfilled(GLContext* context, std::initializer_list<Vertex*> corners, bool outline) {
    const auto count = int(corners.size());
    const Vertex* first = corners.begin()[0];
    if (first->flags & VertexRepeated || IsCulled(context, corners)) {
        return;
    }
    Vertex flat[4];
    Vertex* v[4];
    std::copy(corners.begin(), corners.end(), v);
    if (!HasMode(context, RMF_SMOOTH)) {
        for (int i = 0; i < count; ++i) {
            flat[i] = InColorOf(corners.end()[-1], v[i]);
            v[i] = &flat[i];
        }
    }
    for (int i = 0; i < count; ++i) {
        outline ? Line(context, v[i], v[(i + 1) % count]) : Point(context, v[i]);
    }
}

void RenderTriAsPoints(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    DrawUnfilled(context, {a, b, c}, false);
}
void RenderTriAsLines(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    DrawUnfilled(context, {a, b, c}, true);
}
void RenderQuadAsPoints(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    DrawUnfilled(context, {a, b, c, d}, false);
}
void RenderQuadAsLines(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    DrawUnfilled(context, {a, b, c, d}, true);
}
void RenderQuadAsTris(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    ForEachHalf(a, b, c, d, [=](Vertex* i, Vertex* j, Vertex* k, HiddenSides) { Triangle(context, i, j, k); });
}

// ---- Runs ----------------------------------------------------------------------------------------------------------
// A trailing primitive that lacks vertices isn't drawn.

// Computes texture coordinates that the driver makes although the chip transforms.
static void MakeTexCoords(GLContext* context, Vertex* vertices, int count) {
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        if (vertex->flags & VertexTexCoords) {  // kept from the batch before
            continue;
        }
        float normal[3];  // goes to the chip as it is
        memcpy(normal, vertex->normal, sizeof normal);
        FinishVertex(context, vertex, context->hw.vertexStageNeeds);
        memcpy(vertex->normal, normal, sizeof normal);
        vertex->flags &= ~uint32_t(VertexEyeNormal);
    }
}

static void OpenRun(GLContext* context, PrimClass primClass, Vertex* v, int count) {
    if (context->hw.recent.needs) {
        ReviewPrimitiveNeeds(context, v, count);
    }
    context->device.beginObjectPrim(context, context->hw.primCodes[primClass]);
    if (context->hw.vertexStageOn || context->hw.emulation == Emulation::DepthComparison) {
        MakeTexCoords(context, v, count);
    }
}

namespace {

struct RecordPrimitives {
    GLContext* context;
    Vertex* v;

    void Point(int a) { ::Point(context, v + a); }
    void Line(int a, int b) { ::Line(context, v + a, v + b); }
    void Triangle(int a, int b, int c) { ::Triangle(context, v + a, v + b, v + c); }
    void Quad(int a, int b, int c, int d) { context->hw.quad(context, v + a, v + b, v + c, v + d); }
};

}  // namespace

template <GLenum Mode> static void RenderHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassOfMode(Mode), v, count);
    ForEachPrimitive(Mode, 0, count, RecordPrimitives{context, v});
    if (Mode == GL_LINE_LOOP && count > 0) {
        Line(context, v + count - 1, v);
    }
}

void RenderHwShared(GLContext* context, Vertex* v, int count, const TriangleCorners& corners) {
    OpenRun(context, ClassTriangles, v, count);
    RecordPrimitives primitives = {context, v};
    ForEachPart(corners, primitives,
                [=] { context->device.beginObjectPrim(context, context->hw.primCodes[ClassTriangles]); });
}

const RenderProc HwRenderProcs[10] = {
    RenderHw<GL_POINTS>,     RenderHw<GL_LINES>,          RenderHw<GL_LINE_LOOP>,    RenderHw<GL_LINE_STRIP>,
    RenderHw<GL_TRIANGLES>,  RenderHw<GL_TRIANGLE_STRIP>, RenderHw<GL_TRIANGLE_FAN>, RenderHw<GL_QUADS>,
    RenderHw<GL_QUAD_STRIP>, RenderHw<GL_POLYGON>,
};

// The boundary alone, without the seams between batches. The first vertex colours a flat polygon.
template <PrimClass Class> static void RenderBoundary(GLContext* context, Vertex* v, int count) {
    if (IsFaceCulled(context, count, [v](int i) { return v + i; })) {
        return;
    }
    OpenRun(context, Class, v, count);
    for (int i = 0; i < count; ++i) {
        if (!(v[i].flags & VertexEdge)) {
            continue;
        }
        Vertex* end = v + (Class == ClassLines ? (i + 1) % count : i);
        Vertex flat;
        if (!HasMode(context, RMF_SMOOTH)) {
            flat = InColorOf(v, end);
            end = &flat;
        }
        if constexpr (Class == ClassLines) {
            Line(context, v + i, end);
        } else {
            Point(context, end);
        }
    }
}
const RenderProc HwRenderPolygonOutline = RenderBoundary<ClassLines>,
                 HwRenderPolygonCorners = RenderBoundary<ClassPoints>;
