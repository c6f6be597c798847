// What the chip lacks and draws through a texture of the driver's own. There is room for one at a time, so that
// patterns follow the class of primitives that is drawn.
#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/validators.h"
#include "texture/texture.h"

static bool FillsVisibleFaces(const GLContext* context) {
    const FaceLook& look = context->hw.look;
    const bool culls = context->state.enable.bits & EnableCullFace;
    const GLenum culled = culls ? context->state.polygon.cullFace : GLenum(GL_NONE);
    return culled != GL_FRONT_AND_BACK && (culled == GL_FRONT || look.frontMode == GL_FILL) &&
           (culled == GL_BACK || look.backMode == GL_FILL);
}

bool ChipStipplesLines(const GLContext* context) {
    return ChipFamily == 2048 && context->state.line.integerWidth == 1 && context->geometry.mode == GL_LINES;
}

static Emulation NeededBy(const GLContext* context, PrimClass primClass) {
    const AttribState& state = context->state;
    const uint32_t enables = state.enable.bits;
    switch (primClass) {
        case ClassPoints:
            return enables & EnablePointSmooth && HasLargePoints(context) && (ChipFamily < 2048 || Chosen.disableTnL)
                       ? Emulation::SmoothPoints
                       : Emulation::None;
        case ClassLines:
            return StipplesLines(context) && !ChipStipplesLines(context) ? Emulation::LineStipple : Emulation::None;
        default:
            return enables & EnablePolygonStipple && FillsVisibleFaces(context) ? Emulation::PolygonStipple
                                                                                : Emulation::None;
    }
}

// A pattern runs evenly over the window, whatever perspective does to textures and fog beside it. The newer family has
// a q for each unit, which evens it out; the older one needs the same w all over the primitive, if anything follows w.
static bool LeavesRoom(const GLContext* context, PrimClass primClass) {
    if (context->buffers.drawable->supersampled.surface || context->applicationId == AppConformTest) {
        return false;
    }
    const int units = context->textures.activeCount;
    if (ChipFamily == 2048) {
        return units < MaxTextureUnits;
    }
    const uint32_t enables = context->state.enable.bits;
    const bool oneW = primClass == ClassPoints || (context->matrices.projectionKind == ProjectionKind::Parallel &&
                                                   !(enables & EnableVertexProgram));
    return !NeedsW(context) || (oneW && units < context->textureUnits && !AnyUnitOfKind(context, KindProjective));
}

// One unit's depths can be compared, while another one is free.
static bool FindShadowUnit(GLContext* context) {
    const TextureObjects& textures = context->textures;
    int found = 0;
    for (int unit = 0; unit < textures.activeCount; ++unit) {
        if (ComparesDepth(textures.current[unit]) && HasTexture(context, unit)) {
            context->hw.shadowUnit = unit;
            ++found;
        }
    }
    return found == 1 && ChipFamily == 2048 && textures.activeCount < MaxTextureUnits &&
           !(context->state.enable.bits & EnableVertexProgram);
}

void ChooseEmulationTexture(GLContext* context) {
    HwState& hw = context->hw;
    const Emulation former = hw.emulation;
    const int formerUnit = hw.shadowUnit;
    const PrimClass drawn = ClassOfMode(context->geometry.mode);
    hw.emulation = FindShadowUnit(context)      ? Emulation::DepthComparison
                   : LeavesRoom(context, drawn) ? NeededBy(context, drawn)
                                                : Emulation::None;
    if (hw.emulation != Emulation::None && !PlaceEmulationImage(context)) {
        hw.emulation = Emulation::None;
        hw.lacksMemory = true;
    }
    // Fog may change how the coordinates of a pattern are brought.
    if (hw.emulation != former || hw.shadowUnit != formerUnit ||
        (IsPattern(hw.emulation) && Changed(context, DIRTY_FOG))) {
        context->validation.dirtyGroups |= DIRTY_VERTICES | DIRTY_TEXTURE | DIRTY_STAGES;
    }
}
