// What the chip can't draw, and how it gets the vertices of the rest.
#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"

// Drawing needs a buffer that lies in system memory. (The buffers to draw to are picked later.)
static bool BuffersMissing(const GLContext* context) {
    const uint32_t modes = context->validation.rasterModes, drawn = DrawnBuffers(context);
    const uint32_t idle = !drawn && context->visual.doubleBuffer ? MaskBack : 0u;  // the chip needs an address
    const uint32_t needed =
        drawn | idle | (modes & RMF_DEPTH ? MaskDepth : 0u) | (modes & RMF_STENCIL ? MaskStencil : 0u);
    return needed & ~context->buffers.drawable->mask;
}

static bool StencilOutOfReach(const GLContext* context) {
    return context->validation.rasterModes & RMF_STENCIL && context->visual.depthBits == 16;
}

// The older family divides all coordinates by one q; the newer one has room for r or q.
static bool CoordinatesOutOfReach(const GLContext* context) {
    if (ChipFamily == 1024) {
        return AnyUnitOfKind(context, KindProjective) && context->textures.activeCount > 1;
    }
    const uint32_t kinds = context->textures.kinds;
    return kinds / KindVolume & kinds / KindProjective & 0x1111;
}

static bool AnyBorderColor(const GLContext* context) {
    const auto& current = context->textures.current;
    return std::any_of(current, current + context->textures.activeCount, [](const TextureObject* object) {
        const float* color = object->params.borderColor;
        return color[0] > 0 || color[1] > 0 || color[2] > 0;
    });
}

// What only the processor draws. Textures come into the chip's memory here.
static bool NeedsProcessor(GLContext* context) {
    const ColorBufferState& state = context->state.colorBuffer;
    return state.drawBuffer == GL_FRONT_AND_BACK ||
           (ChipFamily < 2048 && state.blendEquation == GL_FUNC_REVERSE_SUBTRACT) ||
           (ChipFamily < 2048 && AnyUnitOfKind(context, KindVolume | KindCube)) ||
           (HasMode(context, RMF_TEXTURE) && !PlaceTextures(context));
}

// Large round points that neither the chip nor an emulation draws.
static void FallBackForDiscs(GLContext* context) {
    HwState& hw = context->hw;
    const bool points =
        context->geometry.mode == GL_POINTS || hw.look.frontMode == GL_POINT || hw.look.backMode == GL_POINT;
    const bool chipRounds = ChipFamily == 2048 && !hw.softwareTnl;
    if (points && context->state.enable.bits & EnablePointSmooth && HasLargePoints(context) && !chipRounds &&
        hw.emulation != Emulation::SmoothPoints) {
        hw.fallback |= 1 << PrimPoints;
    }
}

// Stipples that no emulation draws. Those of another class count when it is drawn.
static void FallBackForStipples(GLContext* context) {
    HwState& hw = context->hw;
    const FaceLook& look = context->hw.look;
    const bool polygons = ClassOfMode(context->geometry.mode) == ClassTriangles;
    const bool lines = !polygons || look.frontMode == GL_LINE || look.backMode == GL_LINE;
    if (lines && HasMode(context, RMF_LINE_STIPPLE) && !ChipStipplesLines(context) &&
        hw.emulation != Emulation::LineStipple) {
        hw.fallback |= 1 << PrimLines;
    }
    if (polygons && HasMode(context, RMF_POLYGON_STIPPLE) && hw.emulation != Emulation::PolygonStipple) {
        hw.fallback |= 1 << PrimTriangles;
    }
}

void ChooseHwPrimFallback(GLContext* context) {
    HwState& hw = context->hw;
    const bool conformance = context->applicationId == AppConformTest && !(context->appPatchFlags & PatchNoFallback);
    const bool unable =
        StencilOutOfReach(context) || CoordinatesOutOfReach(context) || (conformance && AnyBorderColor(context));
    const bool all = !ChipDraws(context) || context->renderMode != GL_RENDER || BuffersMissing(context) ||
                     (unable && !(context->appPatchFlags & PatchNoFallback)) || NeedsProcessor(context);
    constexpr uint16_t every = 0xFFFF & ~(1 << PrimNone);  // clears go through the chip
    const uint16_t former = hw.fallback;
    hw.fallback = all ? every : 0;
    uint32_t& modes = context->validation.rasterModes;
    if (conformance && context->state.enable.bits & EnableFog && !hw.vertexFog) {
        modes = (modes & ~uint32_t(RMF_FRAGMENT_FOG)) | RMF_VERTEX_FOG;  // for the points
        context->validation.dirtyGroups |= DIRTY_GENERIC;
        hw.fallback |= 1 << PrimPoints;
    }
    if (conformance && modes & RMF_LINE_STIPPLE) {
        hw.fallback |= 1 << PrimLines;
    }
    FallBackForDiscs(context);
    FallBackForStipples(context);
    if (FallsBack(context, PrimTriangles)) {  // of which the chip makes what is larger than a pixel
        hw.fallback |= HasLargePoints(context) << PrimPoints;
        hw.fallback |= (context->state.line.integerWidth != 1) << PrimLines;
    }
    if (ProcessorDrawsSome(context) && !FillsAllFaces(context)) {
        hw.fallback = every;  // outlines and corners belong to their faces
    }
    // Others draw now; derived values of lights and textures weren't kept for them.
    if (hw.fallback != former) {
        context->validation.dirtyGroups |= DIRTY_GENERIC | DIRTY_LIGHTING | DIRTY_TEXTURE;
    }
}

void ChooseVertexRoad(GLContext* context) {
    HwState& hw = context->hw;
    const AttribState& state = context->state;
    const bool everyFaceCulled = state.enable.bits & EnableCullFace && state.polygon.cullFace == GL_FRONT_AND_BACK;
    const bool ownFormat = ChipRoundsPoints(context) && context->geometry.mode == GL_POINTS;
    const bool canDo = Chosen.commandMode == 2 && context->device.bufferMode && !Chosen.disableFastToAGP &&
                       ChipModel != ModelQN1 && !(IsQM6OrQN3() && SharesEngine(context));
    const GLenum mode = context->geometry.mode;
    hw.makesQuads = !DriverTransforms(context, ClassOfMode(mode)) && NeedsQuads(context, mode);
    hw.copiesAttribs = !hw.makesQuads && !DriverTransformsSome(context) && !hw.vertexStageOn &&
                       hw.emulation == Emulation::None && hw.look.frontMode == GL_FILL && !everyFaceCulled &&
                       !ownFormat;
    hw.directAllowed = canDo && hw.copiesAttribs && !AnyUnitOfKind(context, ThreeCoordinateKinds);
}
