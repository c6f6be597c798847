#include "hwback/render_runs.h"

#include "hwback/vertex_stage.h"

static void Point(GLContext* context, Vertex* a) {
    context->geometry.procs.point.proc(context, a);
}
static void Line(GLContext* context, Vertex* a, Vertex* b) {
    context->geometry.procs.line.proc(context, a, b);
}
static void Triangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    context->geometry.procs.triangle.proc(context, a, b, c);
}

// ---- Polygon modes -------------------------------------------------------------------------------------------------

void RenderTriAsPoints(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    Point(context, a);
    Point(context, b);
    Point(context, c);
}
void RenderTriAsLines(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    Line(context, a, b);
    Line(context, b, c);
    Line(context, c, a);
}
void RenderQuadAsPoints(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    RenderTriAsPoints(context, a, b, c);
    Point(context, d);
}
void RenderQuadAsLines(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    Line(context, a, b);
    Line(context, b, c);
    Line(context, c, d);
    Line(context, d, a);
}
void RenderQuadStripAsLines(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    RenderQuadAsLines(context, a, b, d, c);
}
// The chip takes a flat colour from the last vertex: GL from the last one of the quadrilateral.
void RenderQuadAsTris(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    Triangle(context, a, b, d);
    Triangle(context, b, c, d);
}
void RenderQuadStripAsTris(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    Triangle(context, a, b, c);
    Triangle(context, c, b, d);
}
void RenderQuadStripAsTrisFlat(GLContext* context, Vertex* a, Vertex* b, Vertex* c, Vertex* d) {
    Triangle(context, a, b, d);
    Triangle(context, c, a, d);
}

// ---- Runs ----------------------------------------------------------------------------------------------------------
// A trailing primitive that lacks vertices isn't drawn.

static void OpenRun(GLContext* context, uint32_t code, Vertex* v, int count) {
    context->device.beginPrim[0](context, code, 0);
    if (context->hw.vertexStageOn) {
        TransformHwVertices(context, v, count);
    }
}

static void OpenRun(GLContext* context, PrimClass primClass, Vertex* v, int count) {
    OpenRun(context, context->hw.primCodes[primClass], v, count);
}

static void RenderPointsHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassPoints, v, count);
    for (int i = 0; i < count; ++i) {
        Point(context, v + i);
    }
}
static void RenderLinesHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassLines, v, count);
    for (int i = 0; i + 1 < count; i += 2) {
        Line(context, v + i, v + i + 1);
    }
}
static void RenderLineStripHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassLines, v, count);
    for (int i = 1; i < count; ++i) {
        Line(context, v + i - 1, v + i);
    }
}
static void RenderLineLoopHw(GLContext* context, Vertex* v, int count) {
    RenderLineStripHw(context, v, count);
    if (count > 0) {
        Line(context, v + count - 1, v);
    }
}
static void RenderTrianglesHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassTriangles, v, count);
    for (int i = 0; i + 2 < count; i += 3) {
        Triangle(context, v + i, v + i + 1, v + i + 2);
    }
}
static void RenderTriangleStripHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassTriangles, v, count);
    for (int i = 2; i < count; ++i) {
        const int odd = i & 1;
        Triangle(context, v + i - 2 + odd, v + i - 1 - odd, v + i);
    }
}
static void RenderTriangleFanHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassTriangles, v, count);
    for (int i = 2; i < count; ++i) {
        Triangle(context, v, v + i - 1, v + i);
    }
}
static void RenderQuadsHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassTriangles, v, count);
    for (int i = 0; i + 3 < count; i += 4) {
        context->hw.quad(context, v + i, v + i + 1, v + i + 2, v + i + 3);
    }
}
static void RenderQuadStripHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassTriangles, v, count);
    for (int i = 0; i + 3 < count; i += 2) {
        context->hw.quadStrip(context, v + i, v + i + 1, v + i + 2, v + i + 3);
    }
}
// A flat polygon has the colour of its first vertex.
static void RenderPolygonHw(GLContext* context, Vertex* v, int count) {
    OpenRun(context, ClassTriangles, v, count);
    for (int i = 2; i < count; ++i) {
        Triangle(context, v + i - 1, v + i, v);
    }
}

const RenderProc HwRenderProcs[10] = {
    RenderPointsHw,        RenderLinesHw,       RenderLineLoopHw, RenderLineStripHw, RenderTrianglesHw,
    RenderTriangleStripHw, RenderTriangleFanHw, RenderQuadsHw,    RenderQuadStripHw, RenderPolygonHw,
};

// The boundary alone, without the seams between batches.
static void RenderOutline(GLContext* context, Vertex* v, int count) {
    OpenRun(context, PrimLines, v, count);
    for (int i = 0; i < count; ++i) {
        if (v[i].flags & VertexEdge) {
            Line(context, v + i, v + (i + 1) % count);
        }
    }
}
const RenderProc HwRenderPolygonOutline = RenderOutline;
