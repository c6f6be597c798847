// Fog: the factors of vertices and distances, and colours blended with the fog by them.
#include "glcore/glcore.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"
#include "vprog/vprog.h"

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

bool FogByCoordinate(const GLContext* context) {
    return context->state.fog.coordinateSource == GL_FOG_COORDINATE || ProgramSetsFog(context);
}

// A w that a matrix with perspective makes isn't the place's own.
float EyeDepth(const GLContext* context, const Vertex* vertex) {
    const float w = vertex->eye[3];
    if (w == 1 || HasPerspective(context->matrices.modelView.top->matrix)) {
        return vertex->eye[2];
    }
    return vertex->eye[2] / (w == 0 ? 1e-12f : w);
}

float FogDistance(const GLContext* context, const Vertex* vertex) {
    return FogByCoordinate(context) ? vertex->fogCoord : EyeDepth(context, vertex);
}

float ComputeFogFactor(GLContext* context, const Vertex* vertex) {
    return DistanceFactor(context->state.fog, FogDistance(context, vertex));
}

float ComputeFogFactorLinear(GLContext* context, const Vertex* vertex) {
    return LinearFactor(context->state.fog, FogDistance(context, vertex));
}

// ---- Colours -------------------------------------------------------------------------------------------------------

FogMethod FindFogMethod(const GLContext* context) {
    if (HasMode(context, RMF_FRAGMENT_FOG)) {
        return context->state.hint.fog == GL_NICEST ? FogMethod::Distances : FogMethod::Factors;
    }
    if (!HasMode(context, RMF_VERTEX_FOG)) {
        return FogMethod::None;
    }
    if (context->visual.rgba) {  // between the vertices a fogged colour isn't what the colour and the fog make there
        return FogMethod::Factors;
    }
    return HasMode(context, RMF_SMOOTH) ? FogMethod::None : FogMethod::Vertices;  // which lighting fogs
}

void BlendBufferFog(const GLContext* context, float color[4], float factor) {
    const FogState& fog = context->state.fog;
    if (!context->visual.rgba) {
        color[0] += (1 - factor) * fog.index;
        return;
    }
    for (int i = 0; i < 3; ++i) {
        color[i] = factor * color[i] + (1 - factor) * fog.bufferColor[i];
    }
}

void FogBufferColor(const GLContext* context, float color[4], float value) {
    const bool distance = FindFogMethod(context) == FogMethod::Distances;
    BlendBufferFog(context, color, distance ? DistanceFactor(context->state.fog, value) : ClampFactor(value));
}

void FogFragments(GLContext* context, float (*colors)[4], int count, const Vertex* place) {
    const float factor = ComputeFogFactor(context, place);
    for (int i = 0; i < count; ++i) {
        BlendBufferFog(context, colors[i], factor);
    }
}

// ---- Spans ---------------------------------------------------------------------------------------------------------

template <bool Masked, bool Nicest> static bool Fog(GLContext* context) {
    SpanState& span = context->raster.span;
    const FogState& fog = context->state.fog;
    SpanValues at = span.start;
    for (int i = 0; i < span.length; ++i, QuadAt(at, FogQuad) += QuadAt(span.step, FogQuad)) {
        if (!Masked || IsLive(span, i)) {
            const float factor = Nicest ? DistanceFactor(fog, at.Fog()) : ClampFactor(at.Fog());
            BlendBufferFog(context, span.fragmentColors[i], factor);
        }
    }
    return false;
}
const StagePair FogSpan = {Fog<false, false>, Fog<true, false>};
const StagePair FogSpanNicest = {Fog<false, true>, Fog<true, true>};
