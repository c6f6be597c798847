// Turns everything that changed since the last primitive into registers and procedures.
#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/tnl_registers.h"
#include "hwback/validators.h"
#include "texture/texture.h"

// Groups of state that a few registers follow, without a choice of procedures.
constexpr uint32_t RegisterGroups =
    DIRTY_DEPTH | DIRTY_SCISSOR | DIRTY_TEXTURE | DIRTY_BLEND | DIRTY_FOG | DIRTY_POLYGON_OFFSET | DIRTY_VIEWPORT;

static void ChooseTransform(GLContext* context) {
    HwState& hw = context->hw;
    uint32_t& dirty = context->validation.dirtyGroups;
    if (dirty & (DIRTY_GENERIC | DIRTY_LIGHTING | DIRTY_TEXTURE | DIRTY_BLEND)) {
        const uint32_t kinds = context->textures.kinds;
        PickUnitTextures(context);
        dirty |= context->textures.kinds != kinds ? DIRTY_GENERIC : 0u;
    }
    ChooseEmulationTexture(context);
    const bool software = NeedSoftwareTnl(context);
    if (software != hw.softwareTnl) {
        hw.softwareTnl = software;
        hw.reopenRequest = true;
        context->device.fullStateRequest |= !software;
        dirty |= DIRTY_ALL;
    }
}

void ValidateHwPlacement(GLContext* context) {
    const uint32_t dirty = context->validation.dirtyGroups;
    if (dirty & DIRTY_VIEWPORT) {
        context->hw.dirty |= REG_DIRTY_VIEWPORT;
    }
    if (dirty & DIRTY_SCISSOR) {
        ComputeClipBox(context);
        ClipToClipBox(context);
    }
    if (dirty & DIRTY_POLYGON_OFFSET) {
        ValidateHwPolygonOffset(context);
    }
}

static void ValidateRegisters(GLContext* context) {
    const uint32_t dirty = context->validation.dirtyGroups;
    const ContextProcs& procs = context->procs;
    if (dirty & DIRTY_TEXTURE) {
        procs.pickTextures(context);
    }
    if (dirty & DIRTY_BLEND) {
        procs.pickBlend(context);
        ValidateHwAlphaTest(context);
    }
    if (dirty & DIRTY_DEPTH) {
        procs.pickDepth(context);
    }
    ValidateHwPlacement(context);
}

void ValidateHwState(GLContext* context) {
    const SharedTexturesLock lock(context);
    TakeUpNewBuffers(context);
    HwState& hw = context->hw;
    ValidationState& validation = context->validation;
    if (validation.dirtyGroups & ~uint32_t(DIRTY_TRANSFORM)) {
        ValidateHwStereoState(context);
        ChooseTransform(context);
    }
    if (validation.dirtyGroups & DIRTY_TRANSFORM) {
        hw.dirty |= REG_DIRTY_MODELVIEW;
    }
    if (context->procs.validateVertexState(context)) {
        ValidateHwFog(context);
        ChooseHwPrimFallback(context);
        const bool registersOnly = !(validation.dirtyGroups & ~RegisterGroups) && !hw.swPathsActive;
        if (registersOnly && context->textures.unitsUnchanged) {
            ValidateRegisters(context);
        } else {
            constexpr uint32_t general = DIRTY_TEXTURE | DIRTY_BLEND | DIRTY_FOG;
            validation.dirtyGroups |= validation.dirtyGroups & general ? DIRTY_GENERIC : 0u;
            ValidateHwLighting(context);
            context->procs.validateAndPick(context);
        }
        CommitHwRegisterImages(context);
    }
    UpdateDirectVertexBar(context);
    PickHwBitmapProc(context);
    context->codegen.dirty |= validation.dirtyGroups;
    validation.dirtyGroups = validation.dirtyTables = 0;
}
