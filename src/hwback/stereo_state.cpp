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

static void TakeRequestedState(GLContext* context) {
    AttribState& state = context->state;
    constexpr uint32_t enables = EnableBlend | EnableDepthTest;
    state.enable.bits = (state.enable.bits & ~enables) | (state.enable.appBits & enables);
    state.polygon.frontMode = state.polygon.requestedFrontMode;
    state.polygon.backMode = state.polygon.requestedBackMode;
    ColorBufferState& buffer = state.colorBuffer;
    buffer.blendSource = buffer.requestedBlendSource;
    buffer.blendDestination = buffer.requestedBlendDestination;
    buffer.packedBlendColor = buffer.requestedBlendColor;
}

// Draws outlines, or lets the whole scene shine through, in place of what the application set.
static void ApplySeeThrough(GLContext* context) {
    const uint32_t view = StereoFlags & SeeThroughFlags;
    if (!view && !context->hw.seeThrough) {
        return;
    }
    context->hw.seeThrough = view != 0;
    TakeRequestedState(context);
    AttribState& state = context->state;
    if (view & StereoWireframe) {
        state.polygon.frontMode = state.polygon.backMode = GL_LINE;
    } else if (view & StereoTranslucent) {
        state.enable.bits &= ~uint32_t(EnableDepthTest);
        if (!(state.enable.bits & EnableBlend)) {
            state.enable.bits |= EnableBlend;
            state.colorBuffer.blendSource = state.colorBuffer.blendDestination = GL_CONSTANT_ALPHA;
            state.colorBuffer.packedBlendColor = 0xCC;  // alpha
        }
    }
    context->validation.dirtyGroups |= DIRTY_GENERIC | DIRTY_POLYGON | DIRTY_BLEND | DIRTY_DEPTH;
}

void ValidateHwStereoState(GLContext* context) {
    SetBits(context->hw.built[REG_ENABLE1], ENABLE1_STEREO, context->device.stereoOn);
    SetStereoShift(context);
    ApplySeeThrough(context);
}
