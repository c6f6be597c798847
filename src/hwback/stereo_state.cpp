// The chip's second image for glasses, and the views through a scene that the stereo display tool can ask for.
#include "hwback/validators.h"
#include "icd/icd.h"

constexpr uint32_t SeeThroughFlags = StereoWireframe | StereoTranslucent;

// How far the images lie apart depends on the distance, which a parallel projection doesn't have.
static void SetStereoShift(GLContext* context) {
    if (!context->device.stereoOn) {
        return;
    }
    const bool parallel = context->matrices.projection.top->matrix.m[11] == 0;
    const Visual& visual = context->visual;
    SetRegister(context, REG_STEREO_SCALE, parallel ? 0 : FloatBits(visual.stereoScale), REG_DIRTY_STEREO);
    SetRegister(context, REG_STEREO_OFFSET, parallel ? 0 : FloatBits(visual.stereoOffset), REG_DIRTY_STEREO);
}

// Draws outlines, or lets the whole scene shine through, in place of what the application set.
static void ApplySeeThrough(GLContext* context) {
    const uint32_t view = StereoFlags & SeeThroughFlags;
    if (!view && !context->hw.seeThrough) {
        return;
    }
    context->hw.seeThrough = view != 0;
    const bool outlines = view & StereoWireframe;
    const bool blends = view & StereoTranslucent && !(context->state.enable.bits & EnableBlend);
    PolygonState& polygon = context->state.polygon;
    polygon.frontMode = outlines ? GL_LINE : polygon.requestedFrontMode;
    polygon.backMode = outlines ? GL_LINE : polygon.requestedBackMode;
    ColorBufferState& buffer = context->state.colorBuffer;
    buffer.blendSource = blends ? GL_CONSTANT_ALPHA : buffer.requestedBlendSource;
    buffer.blendDestination = blends ? GL_CONSTANT_ALPHA : buffer.requestedBlendDestination;
    buffer.packedBlendColor = blends ? 0xCC : buffer.requestedBlendColor;  // alpha
    context->validation.dirtyGroups |= DIRTY_GENERIC | DIRTY_POLYGON | DIRTY_BLEND | DIRTY_DEPTH;
}

void ValidateHwStereoState(GLContext* context) {
    SetBits(context->hw.built.enable1, ENABLE1_STEREO, context->device.stereoOn);
    SetStereoShift(context);
    ApplySeeThrough(context);
}
