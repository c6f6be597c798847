// The chip's second image for glasses, and the views through a scene that the stereo display tool can ask for.
#include "hwback/validators.h"
#include "icd/icd.h"

// How far the images lie apart depends on the distance, which a parallel projection doesn't have.
static void SetStereoShift(GLContext* context) {
    if (!context->device.stereoOn) {
        return;
    }
    const bool parallel = context->matrices.projectionKind == ProjectionKind::Parallel;
    const Visual& visual = context->visual;
    SetRegister(context, REG_STEREO_SCALE, parallel ? 0 : FloatBits(visual.stereoScale), REG_DIRTY_STEREO);
    SetRegister(context, REG_STEREO_OFFSET, parallel ? 0 : FloatBits(visual.stereoOffset), REG_DIRTY_STEREO);
}

// The tool has outlines drawn, or lets the whole scene shine through.
static void ChooseLook(GLContext* context) {
    const PolygonState& polygon = context->state.polygon;
    const ColorBufferState& buffer = context->state.colorBuffer;
    FaceLook& look = context->hw.look;
    look = {polygon.frontMode, polygon.backMode, buffer.blendSource, buffer.blendDestination, buffer.packedBlendColor};
    if (SeeThrough(context) & StereoWireframe) {
        look.frontMode = look.backMode = GL_LINE;
    }
    if (SeeThrough(context) & StereoTranslucent && !(context->state.enable.bits & EnableBlend)) {
        look.blendSource = look.blendDestination = GL_CONSTANT_ALPHA;
        look.blendColor = 0xCC;  // alpha
    }
}

void ValidateHwStereoState(GLContext* context) {
    SetBits(context->hw.built.enable1, ENABLE1_STEREO, context->device.stereoOn);
    SetStereoShift(context);
    ChooseLook(context);
}
