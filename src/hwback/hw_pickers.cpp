// Chooses what draws each class of primitives, and the vertex format that goes with it.
#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/render_runs.h"
#include "hwback/validators.h"
#include "hwemit/hwemit.h"
#include "swrast/swrast.h"

static bool IsSmooth(const GLContext* context) {
    return context->validation.rasterModes & RMF_SMOOTH;
}

// ---- Vertices that the chip transforms -----------------------------------------------------------------------------

HwVertexContent HwContentOf(const GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    if (LightingOn(context)) {
        return enables & EnableColorMaterial ? ContentNormalColor : ContentNormal;
    }
    return enables & EnableColorSum ? ContentTwoColors : ContentColor;
}

static void PutRenderProcs(GLContext* context, GLenum first, GLenum last, const RenderProc* procs) {
    std::copy(procs + first, procs + last + 1, context->geometry.procs.render + first);
}

// Nothing draws the mode.
static constexpr RenderProc NoRenderProcs[10] = {Nop, Nop, Nop, Nop, Nop, Nop, Nop, Nop, Nop, Nop};

// ---- Vertices that the driver transforms ---------------------------------------------------------------------------

// Has the chip take them in a class of primitives; answers what writes those.
static const EmitterRow& TakeWindowVertices(GLContext* context, PrimClass primClass) {
    const HwEmitters emitters = FindWindowEmitters(context, primClass);
    context->hw.formats[primClass] = emitters.format;
    context->hw.writeVertices[primClass] = emitters.row->vertices;
    return *emitters.row;
}

// ---- Points --------------------------------------------------------------------------------------------------------

static void BuildPointParams(GLContext* context) {
    const PointState& point = context->state.point;
    const float smallest = std::max(point.sizeMin, context->limits.pointSizeRange[0]);
    const uint32_t sizes[3] = {FloatBits(point.size), FloatBits(smallest), FloatBits(point.sizeMax)};
    for (uint32_t i = 0; i < 3; ++i) {
        SetRegister(context, REG_POINT_PARAM + i * 4, sizes[i], REG_DIRTY_POINT_PARAM);
        SetRegister(context, REG_POINT_PARAM3 + i * 4, FloatBits(point.attenuation[i]), REG_DIRTY_POINT_PARAM);
    }
    SetRegisterBits(context, REG_TNL_CTL2048, TNL_CTL2048_POINT_ATTENUATION, DistanceSizesPoints(context),
                    REG_DIRTY_POINT_PARAM);
    SetBits(context->hw.built.enable1, ENABLE1_ROUND_POINTS, context->state.enable.bits & EnablePointSmooth);
}

static void PickPoints(GLContext* context, const HwEmitters& objectEmitters) {
    HwState& hw = context->hw;
    GeometryProcs& procs = context->geometry.procs;
    const bool byDriver = DriverTransforms(context, ClassPoints);
    PutRenderProcs(context, GL_POINTS, GL_POINTS, byDriver ? SwRenderProcs : HwRenderProcs);
    if (FallsBack(context, PrimPoints)) {
        return PickPointProcs(context);
    }
    if (ChipFamily == 2048) {
        BuildPointParams(context);
    }
    hw.setupWords[ClassPoints] = SETUP_POINT_END | SETUP_ALWAYS;
    if (byDriver) {
        hw.emitPoint = TakeWindowVertices(context, ClassPoints).point;
        PickWindowPoint(context);
    } else {
        const HwEmitters& emitters =
            ChipRoundsPoints(context) ? FindObjectEmitters(context, ClassPoints) : objectEmitters;
        hw.formats[ClassPoints] = emitters.format;
        hw.setupWords[ClassPoints] |= HwPrimFuncs.setupBits | SETUP_COMMON | SETUP_OBJECT_SPACE;
        const bool quads = PointsNeedQuads(context);
        hw.primCodes[ClassPoints] = quads ? PrimTriangles : PrimPoints;
        procs.point = quads ? DrawPointAsObjectQuad : emitters.row->point;
    }
}

// ---- Lines ---------------------------------------------------------------------------------------------------------

static void PickLines(GLContext* context, const HwEmitters& objectEmitters) {
    HwState& hw = context->hw;
    GeometryProcs& procs = context->geometry.procs;
    const bool byDriver = DriverTransforms(context, ClassLines);
    PutRenderProcs(context, GL_LINES, GL_LINE_STRIP, byDriver ? SwRenderProcs : HwRenderProcs);
    if (FallsBack(context, PrimLines)) {
        return PickLineProcs(context);
    }
    hw.setupWords[ClassLines] = (IsSmooth(context) ? SETUP_SMOOTH : SETUP_LINE_END) | SETUP_LINES | SETUP_ALWAYS;
    if (byDriver) {
        hw.setupWords[ClassLines] |= ChipFamily == 2048 ? 0u : uint32_t(SETUP_PLACED_LINES);
        hw.emitLine = TakeWindowVertices(context, ClassLines).line;
        PickWindowLine(context);
    } else {
        hw.formats[ClassLines] = objectEmitters.format;
        hw.setupWords[ClassLines] |= HwPrimFuncs.setupBits | SETUP_COMMON | SETUP_OBJECT_SPACE;
        const bool wide = context->state.line.integerWidth != 1;
        hw.primCodes[ClassLines] = wide ? PrimTriangles : PrimLines;
        procs.line = wide ? DrawLineAsObjectQuad : objectEmitters.row->line;
    }
}

// ---- Triangles -----------------------------------------------------------------------------------------------------

// The older family draws only filled triangles; the newer one knows the other modes, but would show the diagonals of
// quadrilaterals, and their corners twice.
static void PickPolygonMode(GLContext* context, TriangleProc emitter) {
    HwState& hw = context->hw;
    GeometryProcs& procs = context->geometry.procs;
    const GLenum polygonMode = context->hw.look.frontMode, mode = context->geometry.mode;
    const bool quads = NeedsQuads(context, GL_TRIANGLES);  // in place of outlines and corners
    hw.primCodes[ClassTriangles] = PrimTriangles;
    hw.quad = RenderQuadAsTris;
    procs.triangle = emitter;
    PutRenderProcs(context, GL_TRIANGLES, GL_POLYGON, HwRenderProcs);

    if (ChipFamily == 2048) {
        const uint32_t code = polygonMode == GL_FILL || quads ? 3 : polygonMode == GL_LINE ? 2 : 1;
        hw.built.bufferControl = (hw.built.bufferControl & ~uint32_t(BUFCTL_POLYGON_MODE)) | code << 17;
    }
    if (polygonMode == GL_FILL) {
        return;
    }
    const bool lines = polygonMode == GL_LINE;
    procs.render[GL_POLYGON] = lines ? HwRenderPolygonOutline : HwRenderPolygonCorners;
    if (ChipFamily < 2048 || quads || mode == GL_QUADS || mode == GL_QUAD_STRIP) {
        hw.primCodes[ClassTriangles] = hw.primCodes[lines ? ClassLines : ClassPoints];
        hw.quad = lines ? RenderQuadAsLines : RenderQuadAsPoints;
    }
    if (ChipFamily < 2048 || quads) {
        procs.triangle = lines ? RenderTriAsLines : RenderTriAsPoints;
    }
}

static void PickTriangles(GLContext* context, const HwEmitters& objectEmitters) {
    HwState& hw = context->hw;
    uint32_t& setup = hw.setupWords[ClassTriangles];
    setup = (setup & SETUP_CULL_CCW) | HwPrimFuncs.setupBits | SETUP_COMMON | SETUP_TRIANGLES |
            (IsSmooth(context) ? SETUP_SMOOTH : SETUP_TRIANGLE_END);
    if (DriverTransforms(context, ClassTriangles)) {
        PickTriangleProcs(context);
        if (!FallsBack(context, PrimTriangles)) {
            hw.emitTriangle = TakeWindowVertices(context, ClassTriangles).triangle;
            PickWindowTriangle(context);
            SetBits(hw.built.bufferControl, BUFCTL_POLYGON_MODE, ChipFamily == 2048);  // filled: the driver sees to it
        }
        PutRenderProcs(context, GL_TRIANGLES, GL_POLYGON, SwRenderProcs);
        return;
    }
    hw.formats[ClassTriangles] = objectEmitters.format;
    hw.writeVertices[ClassTriangles] = objectEmitters.row->vertices;
    setup |= SETUP_OBJECT_SPACE;
    PickPolygonMode(context, objectEmitters.row->triangle);
    const PolygonState& polygon = context->state.polygon;
    if (context->state.enable.bits & EnableCullFace && polygon.cullFace == GL_FRONT_AND_BACK) {
        context->geometry.procs.triangle = DiscardTriangle;
        PutRenderProcs(context, GL_TRIANGLES, GL_POLYGON, NoRenderProcs);
    }
}

// ---- All classes ---------------------------------------------------------------------------------------------------

void PickHwPrimitives(GLContext* context) {
    const HwEmitters objectEmitters =
        context->hw.softwareTnl ? HwEmitters() : FindObjectEmitters(context, ClassTriangles);
    PickPoints(context, objectEmitters);
    PickLines(context, objectEmitters);
    PickTriangles(context, objectEmitters);
    context->hw.reopenRequest = true;
}
