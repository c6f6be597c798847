// Turns everything that changed since the last primitive into registers and procedures.
#include <utility>

#include "arrays/arrays.h"
#include "device/device.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/tnl_registers.h"
#include "hwback/validators.h"
#include "texture/texture.h"
#include "vprog/vprog.h"

// What vertices bring, and the sizes, modes and stipples of what they make.
constexpr uint32_t ShapeGroups = DIRTY_VERTICES | DIRTY_POINT | DIRTY_LINE | DIRTY_POLYGON;

static void ChooseTransform(GLContext* context) {
    HwState& hw = context->hw;
    UpdatePrimitiveNeeds(context);
    const bool software = NeedSoftwareTnl(context);
    if (software != hw.softwareTnl) {
        hw.softwareTnl = software;
        hw.reopenRequest = true;
        context->validation.dirtyGroups |= DIRTY_VERTICES | DIRTY_LIGHTING | DIRTY_TEXTURE;  // and the chip's planes
    }
}

// Who transforms and draws primitives, and through which emulation, may differ between modes in the same state.
void FollowMode(GLContext* context, GLenum mode) {
    const GLenum former = std::exchange(context->geometry.mode, mode);
    const auto isQuads = [](GLenum any) { return any == GL_QUADS || any == GL_QUAD_STRIP; };
    if (context->hw.look.frontMode != GL_FILL && isQuads(mode) != isQuads(former)) {
        MarkDirty(context, DIRTY_POLYGON);  // quadrilaterals have outlines and corners of their own
    }
    const uint32_t enables = context->state.enable.bits;
    const bool quads = NeedsQuads(context, former) || NeedsQuads(context, mode);
    const bool otherStipple = ClassOfMode(mode) != ClassOfMode(former) || mode == GL_LINES || former == GL_LINES;
    if ((otherStipple && (StipplesLines(context) || enables & EnablePolygonStipple)) ||
        (enables & EnablePointSmooth && (former == GL_POINTS || mode == GL_POINTS)) ||
        (quads && LargePrimitivesNeedDriver(context, former) != LargePrimitivesNeedDriver(context, mode))) {
        MarkDirty(context, DIRTY_VERTICES);
    } else if (quads) {
        ChooseVertexRoad(context);
    }
}

// Who draws what.
static void ValidateChoices(GLContext* context) {
    if (Changed(context, DIRTY_FOG | DIRTY_BLEND | DIRTY_DEPTH | DIRTY_POLYGON)) {
        ValidateHwStereoState(context);
    }
    if (Changed(context, DIRTY_TEXTURE)) {
        ChooseTextureUnits(context);
    }
    if (Changed(context, DIRTY_TEXTURE | DIRTY_FOG | DIRTY_CULL | ShapeGroups)) {
        ChooseEmulationTexture(context);
    }
    // The part of the window that can be seen may have changed too.
    if (Changed(context, DIRTY_FOG | DIRTY_LIGHTING | DIRTY_POLYGON_OFFSET | ShapeGroups) ||
        HasMode(context, RMF_FRONT_BUFFER)) {
        ChooseTransform(context);
    }
    DeriveRasterModes(context);
    if (Changed(context, DIRTY_BUFFERS)) {
        context->procs.pickDrawBuffer(context);
    }
    if (Changed(context, DIRTY_FOG)) {
        ValidateHwFog(context);
    }
    if (Changed(context, DIRTY_TEXTURE | DIRTY_DEPTH | DIRTY_FOG | DIRTY_BUFFERS | ShapeGroups)) {
        ChooseHwPrimFallback(context);
    }
    constexpr uint32_t fragments = DIRTY_TEXTURE | DIRTY_BLEND | DIRTY_FOG | DIRTY_DEPTH | DIRTY_BUFFERS;
    if (ProcessorDrawsSome(context) && Changed(context, fragments)) {
        context->validation.dirtyGroups |= DIRTY_GENERIC;
    }
}

static void ValidateVertices(GLContext* context) {
    if (Changed(context, DIRTY_LIGHTING)) {
        ValidateHwLighting(context);
    }
    if (Changed(context, DIRTY_VERTICES | DIRTY_LIGHTING)) {
        PickColorMaterialProcs(context);
        PickBatchProcs(context);
    }
    if (Changed(context, ShapeGroups | DIRTY_LIGHTING)) {
        ValidateHwLineStipple(context);
        context->raster.procs.span.run = LazyPickSpanProcs;
        PickHwPrimitives(context);
    }
}

static void ValidateFragments(GLContext* context) {
    const ContextProcs& procs = context->procs;
    if (Changed(context, DIRTY_FOG)) {
        PickFogProcs(context);
    }
    if (Changed(context, DIRTY_TEXTURE | DIRTY_STAGES)) {
        procs.pickTextures(context);
        ValidateHwClipPlanes(context);
    }
    if (Changed(context, DIRTY_BLEND)) {
        procs.pickBlend(context);
        ValidateHwAlphaTest(context);
    }
    if (Changed(context, DIRTY_DEPTH)) {
        procs.pickDepth(context);
    }
    if (Changed(context, DIRTY_PIXEL)) {
        PickPixelProcs(context);
    }
    if (Changed(context, DIRTY_VERTICES | DIRTY_BLEND | DIRTY_DEPTH | DIRTY_FOG | DIRTY_POLYGON_OFFSET)) {
        ValidateHwShading(context);
    }
}

static void ValidatePlacement(GLContext* context) {
    const uint32_t dirty = context->validation.dirtyGroups;
    if (dirty & DIRTY_VIEWPORT) {
        context->hw.dirty |= REG_DIRTY_VIEWPORT;
    }
    if (dirty & DIRTY_SCISSOR) {
        ClipToClipBox(context);
    }
    if (dirty & DIRTY_POLYGON_OFFSET) {
        ValidateHwPolygonOffset(context);
    }
}

// Whether the driver works on any vertices: it may also make texture coordinates for the chip.
static bool DriverWorksOnVertices(const GLContext* context) {
    const HwState& hw = context->hw;
    return DriverTransformsSome(context) || hw.vertexStageOn || hw.emulation == Emulation::DepthComparison;
}

// Memory for textures may only have been short for a while. Asking has its price, so that not every frame does.
static void AskForMemoryAgain(GLContext* context) {
    constexpr DWORD pause = 1000;  // ms
    HwState& hw = context->hw;
    if (hw.lacksMemory && GetTickCount() - hw.askedAt >= pause) {
        hw.askedAt = GetTickCount();
        hw.lacksMemory = false;
        context->validation.dirtyGroups |= DIRTY_TEXTURE;
    }
}

// Each part runs when one of its groups of state changed, and may mark groups for the parts behind it.
void ValidateHwState(GLContext* context) {
    if (context->device.frameStarts && context->validation.beginState != InsideBegin) {
        RestoreLostSurfaces(context);
        AskForMemoryAgain(context);
    }
    const SharedTexturesLock lock(context);
    TakeUpNewBuffers(context);
    ValidationState& validation = context->validation;
    context->arrays.wordsFound = false;
    context->arrays.placedCount = 0;
    if (validation.dirtyGroups & DIRTY_TRANSFORM) {
        context->hw.dirty |= REG_DIRTY_MATRICES | REG_DIRTY_NORMAL_MATRIX;
        UpdateCullVertexPosition(context);
    }
    if (validation.dirtyGroups & DIRTY_ARRAYS) {
        ValidateVertexArrays(context);
    }
    if (validation.dirtyGroups & DIRTY_CULL) {
        ValidateHwCullFace(context);
    }
    if (validation.dirtyGroups & DIRTY_PROGRAM) {
        ValidateVertexProgram(context);
    }
    if (validation.dirtyGroups & ~uint32_t(DIRTY_TRANSFORM | DIRTY_ARRAYS | DIRTY_PROGRAM)) {
        if (validation.dirtyGroups & DIRTY_SCISSOR) {
            ComputeClipBox(context);  // first: what can be seen of it decides who transforms
        }
        ValidateChoices(context);
        if (Changed(context, 0)) {
            ValidateBuffers(context);
            UpdateCullVertexPosition(context);
        }
        if (ProcessorDrawsSome(context)) {
            BuildTestTables(context);
        }
        if (Changed(context, DIRTY_VIEWPORT | DIRTY_SCISSOR | DIRTY_POLYGON_OFFSET)) {
            ValidatePlacement(context);
        }
        ValidateVertices(context);
        ValidateFragments(context);
        CommitHwRegisterImages(context);
        if (Changed(context, DIRTY_LIGHTING | DIRTY_FOG | DIRTY_TEXTURE | DIRTY_STAGES)) {
            FindRegistersInUse(context);
        }
        if (Changed(context, ShapeGroups | DIRTY_TEXTURE | DIRTY_STAGES)) {
            PickHwBitmapProc(context);
        }
        if (Changed(context, ShapeGroups)) {
            ChooseVertexRoad(context);
        }
    }
    if (DriverWorksOnVertices(context)) {
        if (Changed(context, DIRTY_VERTICES | DIRTY_LIGHTING)) {
            ValidateVertexProcs(context);
        } else if (Changed(context, DIRTY_TRANSFORM)) {
            PickRunProcs(context);
        }
    }
    context->codegen.dirty |= validation.dirtyGroups;
    validation.dirtyGroups = 0;
}
