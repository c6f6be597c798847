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
    if (enables & EnableLighting) {
        return enables & EnableColorMaterial ? ContentNormalColor : ContentNormal;
    }
    return enables & EnableColorSum ? ContentTwoColors : ContentColor;
}

// Some unit has a third coordinate.
static bool NeedsGeneralLayout(const GLContext* context) {
    return ChipFamily == 2048 && AnyUnitOfKind(context, ThreeCoordinateKinds);
}

static int SetsOf(const GLContext* context, bool extra) {
    return std::min(CoordinateSets(context) + (extra ? 1 : 0), 3);
}

template <class Proc> static Proc TakeUp(GLContext* context, PrimClass primClass, const HwEmitter<Proc>& emitter) {
    VertexFormatDesc& format = context->hw.formats[primClass];
    if (memcmp(&format, &emitter.format, sizeof format) != 0) {
        format = emitter.format;
        context->hw.reopenRequest = true;
    }
    return emitter.emit;
}

template <class Proc> static Proc PickEmitter(GLContext* context, PrimClass primClass, bool extraSet,
                                              HwEmitter<Proc> (*find)(const GLContext*, HwVertexContent, int, bool)) {
    return TakeUp(context, primClass,
                  find(context, HwContentOf(context), SetsOf(context, extraSet), NeedsGeneralLayout(context)));
}

static void SetSetupWord(GLContext* context, PrimClass primClass, uint32_t word) {
    uint32_t& current = context->hw.setupWords[primClass];
    context->hw.reopenRequest |= current != word;
    current = word;
}

static void PutRenderProcs(GLContext* context, GLenum first, GLenum last, const RenderProc* procs) {
    std::copy(procs + first, procs + last + 1, context->geometry.procs.render + first);
}

// Nothing draws the mode.
static constexpr RenderProc NoRenderProcs[10] = {Nop, Nop, Nop, Nop, Nop, Nop, Nop, Nop, Nop, Nop};

// ---- Points --------------------------------------------------------------------------------------------------------

static void BuildPointParams(GLContext* context) {
    HwState& hw = context->hw;
    const PointState& point = context->state.point;
    const uint32_t sizes[3] = {FloatBits(point.size), FloatBits(point.sizeMin), FloatBits(point.sizeMax)};
    for (uint32_t i = 0; i < 3; ++i) {
        SetRegister(context, REG_POINT_PARAM + i * 4, sizes[i], REG_DIRTY_POINT_PARAM);
        SetRegister(context, REG_POINT_PARAM3 + i * 4, FloatBits(point.attenuation[i]), REG_DIRTY_POINT_PARAM);
    }
    SetBits(hw.built[REG_TNL_CTL2048], TNL_CTL2048_POINT_ATTENUATION, DistanceSizesPoints(context));
    SetBits(hw.built[REG_ENABLE1], ENABLE1_ROUND_POINTS, context->state.enable.bits & EnablePointSmooth);
}

static void PickWindowPoints(GLContext* context) {
    if (ChipFamily == 2048) {
        BuildPointParams(context);
    }
    context->hw.emitPoint = TakeUp(context, ClassPoints, FindPointEmitterSw(context));
    context->geometry.procs.point = ChooseWindowPoint(context);
    SetSetupWord(context, ClassPoints, 0x10000020);
}

void PickHwPointProcs(GLContext* context) {
    HwState& hw = context->hw;
    if (DriverTransforms(context, ClassPoints)) {
        PickPointProcs(context);
        if (!FallsBack(context, PrimPoints)) {
            PickWindowPoints(context);
        }
        PutRenderProcs(context, GL_POINTS, GL_POINTS, SwRenderProcs);
        return;
    }
    const bool smooth = ChipFamily == 2048 && context->state.enable.bits & EnablePointSmooth;
    if (ChipFamily == 2048) {
        BuildPointParams(context);
    }
    context->geometry.procs.point = PickEmitter(context, ClassPoints, smooth, FindPointEmitterHw);
    hw.primCodes[ClassPoints] = PrimPoints;
    SetSetupWord(context, ClassPoints, HwPrimFuncs.setupBits | SETUP_COMMON | SETUP_OBJECT_SPACE | 0x10000020);
    PutRenderProcs(context, GL_POINTS, GL_POINTS, HwRenderProcs);
}

// ---- Lines ---------------------------------------------------------------------------------------------------------

void PickHwLineProcs(GLContext* context) {
    HwState& hw = context->hw;
    const uint32_t kept = hw.setupWords[ClassLines] & (SETUP_SHADING | 0x20);  // the end of validation decides them
    if (DriverTransforms(context, ClassLines)) {
        PickLineProcs(context);
        if (!FallsBack(context, PrimLines)) {
            hw.emitLine = TakeUp(context, ClassLines, FindLineEmitterSw(context));
            context->geometry.procs.line = ChooseWindowLine(context);
            SetSetupWord(context, ClassLines, kept | SETUP_LINES | (ChipFamily == 2048 ? 0u : 0xA00u));
        }
        PutRenderProcs(context, GL_LINES, GL_LINE_STRIP, SwRenderProcs);
        return;
    }
    context->geometry.procs.line = PickEmitter(context, ClassLines, false, FindLineEmitterHw);
    hw.primCodes[ClassLines] = PrimLines;
    SetSetupWord(context, ClassLines, kept | HwPrimFuncs.setupBits | SETUP_COMMON | SETUP_OBJECT_SPACE | SETUP_LINES);
    PutRenderProcs(context, GL_LINES, GL_LINE_STRIP, HwRenderProcs);
}

// ---- Triangles -----------------------------------------------------------------------------------------------------

// The older family draws only filled triangles; the newer one outlines them itself, but would show the diagonals of
// quadrilaterals.
static void PickPolygonMode(GLContext* context, TriangleProc emitter) {
    HwState& hw = context->hw;
    GeometryProcs& procs = context->geometry.procs;
    const GLenum polygonMode = context->state.polygon.frontMode, mode = context->geometry.mode;
    hw.primCodes[ClassTriangles] = PrimTriangles;
    hw.quad = RenderQuadAsTris;
    hw.quadStrip = IsSmooth(context) ? RenderQuadStripAsTris : RenderQuadStripAsTrisFlat;
    procs.triangle = emitter;
    PutRenderProcs(context, GL_TRIANGLES, GL_POLYGON, HwRenderProcs);

    if (ChipFamily == 2048) {
        const uint32_t code = polygonMode == GL_FILL ? 3 : polygonMode == GL_LINE ? 2 : 1;
        hw.built[REG_BUFCTL] = (hw.built[REG_BUFCTL] & ~uint32_t(BUFCTL_POLYGON_MODE)) | code << 17;
    }
    const bool asLines = polygonMode == GL_LINE && (ChipFamily < 2048 || mode == GL_QUADS || mode == GL_QUAD_STRIP);
    if (polygonMode == GL_LINE) {
        procs.render[GL_POLYGON] = HwRenderPolygonOutline;
    }
    if (asLines) {
        hw.primCodes[ClassTriangles] = hw.primCodes[ClassLines];
        hw.quad = RenderQuadAsLines;
        hw.quadStrip = RenderQuadStripAsLines;
    }
    if (ChipFamily < 2048 && polygonMode == GL_LINE) {
        procs.triangle = RenderTriAsLines;
    } else if (ChipFamily < 2048 && polygonMode == GL_POINT) {
        hw.primCodes[ClassTriangles] = hw.primCodes[ClassPoints];
        hw.quad = RenderQuadAsPoints;
        hw.quadStrip = RenderQuadStripAsPoints;
        procs.triangle = RenderTriAsPoints;
    }
}

void PickHwTriangleProcs(GLContext* context) {
    HwState& hw = context->hw;
    const uint32_t kept =
        (hw.setupWords[ClassTriangles] & (SETUP_SHADING | SETUP_CULL_CCW)) | HwPrimFuncs.setupBits | SETUP_COMMON;
    if (DriverTransforms(context, ClassTriangles)) {
        PickTriangleProcs(context);
        if (!FallsBack(context, PrimTriangles)) {
            hw.emitTriangle = TakeUp(context, ClassTriangles, FindTriangleEmitterSw(context));
            ChooseWindowTriangle(context);
            SetBits(hw.built[REG_BUFCTL], BUFCTL_POLYGON_MODE, ChipFamily == 2048);  // filled: the driver sees to it
            SetSetupWord(context, ClassTriangles, kept | SETUP_TRIANGLES);
        }
        PutRenderProcs(context, GL_TRIANGLES, GL_POLYGON, SwRenderProcs);
        return;
    }
    PickPolygonMode(context, PickEmitter(context, ClassTriangles, false, FindTriangleEmitterHw));
    SetSetupWord(context, ClassTriangles, kept | SETUP_OBJECT_SPACE | SETUP_TRIANGLES);
    const PolygonState& polygon = context->state.polygon;
    if (context->state.enable.bits & EnableCullFace && polygon.cullFace == GL_FRONT_AND_BACK) {
        context->geometry.procs.triangle = DiscardTriangle;
        PutRenderProcs(context, GL_TRIANGLES, GL_POLYGON, NoRenderProcs);
    }
}
