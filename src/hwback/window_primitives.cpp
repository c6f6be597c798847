// Primitives in window coordinates that the chip draws: what it lacks for them is done here.
#include <algorithm>
#include <cmath>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "swrast/swrast.h"

// ---- Visible parts -------------------------------------------------------------------------------------------------

// On the screen a primitive is drawn once for each part of the window that other windows leave.
template <class Emit> static void ForEachVisiblePart(GLContext* context, uint32_t code, Emit emit) {
    if (!HasMode(context, RMF_FRONT_BUFFER)) {
        return emit();
    }
    const Box& box = context->window.clipBox;
    const DrawableBuffers* drawable = context->buffers.drawable;
    DrawableLock lock(context->buffers.drawable);  // other threads make the list anew
    for (uint32_t i = 0; i < drawable->clipRectCount; ++i) {
        const RECT& part = drawable->clipRects[i];
        const Box shown = {std::max<int>(part.left, box.x0), std::max<int>(part.top, box.y0),
                           std::min<int>(part.right, box.x1), std::min<int>(part.bottom, box.y1)};
        if (!shown.IsEmpty()) {
            SetHwClipRect(context, shown);
            context->device.beginWindowPrim(context, code);
            emit();
        }
    }
    ClipToClipBox(context);
}

static void DrawPoint(GLContext* context, Vertex* a) {
    ForEachVisiblePart(context, PrimPoints, [=] { context->hw.emitPoint(context, a); });
}
static void DrawLine(GLContext* context, Vertex* a, Vertex* b) {
    ForEachVisiblePart(context, PrimLines, [=] { context->hw.emitLine(context, a, b); });
}
static void DrawTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    ForEachVisiblePart(context, PrimTriangles, [=] { context->hw.emitTriangle(context, a, b, c); });
}

static void DrawLargePoint(GLContext* context, Vertex* a) {
    ForEachVisiblePart(context, PrimTriangles, [=] { EmitPointAsQuad(context, a); });
}

static void DrawWideLine(GLContext* context, Vertex* a, Vertex* b) {
    auto *const colorsOfA = a->colors, *const colorsOfB = b->colors;
    if (!HasMode(context, RMF_SMOOTH)) {
        a->colors = b->colors = context->geometry.provoking->colors;
    }
    ForEachVisiblePart(context, PrimTriangles, [=] { EmitLineAsQuad(context, a, b); });
    a->colors = colorsOfA;
    b->colors = colorsOfB;
}

// ---- Through a texture of the driver's own -------------------------------------------------------------------------

// Places in a pattern. It runs evenly over the window.
static void SetCoords(const GLContext* context, Vertex* vertex, float s, float t) {
    const float q = ChipFamily == 2048 && NeedsW(context) ? vertex->clip[3] : 1;
    float* coords = vertex->texCoord[context->textures.activeCount];
    coords[0] = s * q;
    coords[1] = t * q;
    coords[3] = q;
}

// Around the disc lies half a pixel more: its edges are soft. A disc not much larger than a pixel may fall between the
// centres of pixels: it is one whole pixel. The corners run clockwise on the screen; the chip culls here too.
static void DrawSmoothPoint(GLContext* context, Vertex* a) {
    constexpr float corners[4][2] = {{-0.5f, -0.5f}, {0.5f, -0.5f}, {0.5f, 0.5f}, {-0.5f, 0.5f}};
    const float size = FindPointSize(context, a, float(context->state.point.integerSize));
    const bool isPixel = size < 1.5f;
    const float side = isPixel ? 1 : size + 1, toPattern = isPixel ? 0 : 1 / size;
    Vertex quad[4];
    for (int i = 0; i < 4; ++i) {
        const float x = corners[i][0] * side, y = corners[i][1] * side;
        quad[i] = *a;
        quad[i].window[0] += x;
        quad[i].window[1] += y;
        SetCoords(context, &quad[i], x * toPattern + 0.5f, y * toPattern + 0.5f);
    }
    const int second = context->hw.setupWords[ClassTriangles] & SETUP_CULL_CCW ? 1 : 3;
    DrawTriangle(context, &quad[0], &quad[second], &quad[2]);
    DrawTriangle(context, &quad[0], &quad[2], &quad[4 - second]);
}

template <void Draw(GLContext*, Vertex*, Vertex*)>
static void DrawStippledLine(GLContext* context, Vertex* a, Vertex* b) {
    float places[2];
    if (PlaceInStipple(context, a, b, places)) {
        SetCoords(context, a, places[0], 0);
        SetCoords(context, b, places[1], 0);
        Draw(context, a, b);
    }
}

// The pattern repeats every 32 pixels, from the lower left corner of the window.
static void DrawStippledTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    const WindowTransform& window = context->window;
    for (Vertex* vertex : {a, b, c}) {
        SetCoords(context, vertex, (vertex->window[0] - window.originXF) / 32,
                  (float(window.drawableHeight) - (vertex->window[1] - window.originYF)) / 32);
    }
    DrawTriangle(context, a, b, c);
}

// ---- Triangles -----------------------------------------------------------------------------------------------------

// Faces may be drawn in different modes: each opens its own kind of primitive.
template <TriangleProc Draw> static void FillOneTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    context->device.beginWindowPrim(context, PrimTriangles);
    Draw(context, a, b, c);
}
static void DrawTriangleEdges(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    context->device.beginWindowPrim(context, context->hw.primCodes[ClassLines]);
    SwRenderTriangleEdges(context, a, b, c);
}
static void DrawTrianglePoints(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    context->device.beginWindowPrim(context, context->hw.primCodes[ClassPoints]);
    SwRenderTrianglePoints(context, a, b, c);
}

// ---- Choice --------------------------------------------------------------------------------------------------------

void PickWindowPoint(GLContext* context) {
    const bool smooth = context->hw.emulation == Emulation::SmoothPoints;
    const bool chipSizes = ChipFamily == 2048 && !DistanceSizesPoints(context);  // it takes the distance from 1 / w
    const bool large = smooth || ProgramSizesPoints(context) || (HasLargePoints(context) && !chipSizes);
    context->hw.primCodes[ClassPoints] = large ? PrimTriangles : PrimPoints;
    context->raster.procs.trianglePoints = DrawTrianglePoints;
    context->geometry.procs.point = smooth ? DrawSmoothPoint : large ? DrawLargePoint : DrawPoint;
}

void PickWindowLine(GLContext* context) {
    const bool wide = context->state.line.integerWidth != 1;
    context->hw.primCodes[ClassLines] = wide ? PrimTriangles : PrimLines;
    context->raster.procs.triangleEdges = DrawTriangleEdges;
    const bool stippled = context->hw.emulation == Emulation::LineStipple;
    context->geometry.procs.line = stippled ? (wide ? DrawStippledLine<DrawWideLine> : DrawStippledLine<DrawLine>)
                                            : (wide ? DrawWideLine : DrawLine);
}

void PickWindowTriangle(GLContext* context) {
    const bool filled = FillsAllFaces(context);
    context->hw.primCodes[ClassTriangles] = PrimTriangles;
    if (context->hw.emulation == Emulation::PolygonStipple) {
        context->raster.procs.fill = filled ? DrawStippledTriangle : FillOneTriangle<DrawStippledTriangle>;
    } else {
        context->raster.procs.fill = filled ? DrawTriangle : FillOneTriangle<DrawTriangle>;
    }
}

bool TakesVerticesAsTheyAre(const GLContext* context, PrimClass primClass) {
    const HwState& hw = context->hw;
    if (FallsBack(context, primClass) || IsPattern(hw.emulation) || HasMode(context, RMF_FRONT_BUFFER)) {
        return false;
    }
    if (primClass != ClassTriangles) {
        return hw.primCodes[primClass] != PrimTriangles;
    }
    const bool discarded = HasMode(context, RMF_CULL) && context->state.polygon.cullFace == GL_FRONT_AND_BACK;
    return FillsAllFaces(context) && !discarded && !HasMode(context, RMF_OFFSET_FILL) &&
           !HasMode(context, RMF_TWO_SIDED);
}
