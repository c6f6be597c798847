// Fog: the factors of vertices and distances, and colours blended with the fog by them.
#include "swrast/runs.h"
#include "swrast/swrast.h"

// ---- Factors: 1 is clear, 0 all fog --------------------------------------------------------------------------------

static float ClampFactor(float factor) {
    return factor < 0 ? 0 : factor > 1 ? 1 : factor;
}

static float LinearFactor(const FogState& fog, float distance) {
    return ClampFactor((fog.end - std::fabs(distance)) * fog.linearScale);
}

static float DistanceFactor(const FogState& fog, float distance) {
    const float depth = fog.density * std::fabs(distance);
    switch (fog.mode) {
        case GL_EXP: return ClampFactor(std::exp(-depth));
        case GL_EXP2: return ClampFactor(std::exp(-depth * depth));
        default: return LinearFactor(fog, distance);
    }
}

float FogDistance(const GLContext* context, const Vertex* vertex) {
    return context->state.fog.coordinateSource == GL_FOG_COORDINATE_EXT ? vertex->fogCoord : vertex->eye[2];
}

float ComputeFogFactor(GLContext* context, const Vertex* vertex) {
    return DistanceFactor(context->state.fog, FogDistance(context, vertex));
}

float ComputeFogFactorLinear(GLContext* context, const Vertex* vertex) {
    return LinearFactor(context->state.fog, FogDistance(context, vertex));
}

// ---- Colours -------------------------------------------------------------------------------------------------------

static void BlendFog(const GLContext* context, float out[4], const float color[4], const float fogColor[3],
                     float factor) {
    if (!context->visual.rgba) {
        out[0] = color[0] + (1 - factor) * context->state.fog.index;
        return;
    }
    for (int i = 0; i < 3; ++i) {
        out[i] = factor * color[i] + (1 - factor) * fogColor[i];
    }
    out[3] = color[3];
}

void BlendFogColorRGBA(GLContext* context, float out[4], const float color[4], float factor) {
    BlendFog(context, out, color, context->state.fog.color, factor);
}

void BlendBufferFog(const GLContext* context, float color[4], float factor) {
    BlendFog(context, color, color, context->state.fog.bufferColor, factor);
}

void FogBufferColor(const GLContext* context, float color[4], float value) {
    const bool distance = context->state.hint.fog == GL_NICEST;
    BlendBufferFog(context, color, distance ? DistanceFactor(context->state.fog, value) : ClampFactor(value));
}

void ApplyFog(GLContext* context, Fragment* fragment, float eyeDistance) {
    BlendBufferFog(context, fragment->color, DistanceFactor(context->state.fog, eyeDistance));
}

// ---- Spans ---------------------------------------------------------------------------------------------------------

template <bool Masked, bool Nicest> static bool Fog(GLContext* context) {
    SpanState& span = context->raster.span;
    const FogState& fog = context->state.fog;
    float value = span.start.fog[0];
    for (int i = 0; i < span.length; ++i, value += span.step.fog[0]) {
        if (!Masked || IsLive(span, i)) {
            const float factor = Nicest ? DistanceFactor(fog, value) : ClampFactor(value);
            BlendBufferFog(context, span.fragmentColors[i], factor);
        }
    }
    return false;
}
const StagePair FogSpan = {Fog<false, false>, Fog<true, false>};
const StagePair FogSpanNicest = {Fog<false, true>, Fog<true, true>};
