// Blending of fragments with the pixels that they come to, in the units of the colour buffer. Nothing is clamped here:
// what stores the result does it.
#include <xmmintrin.h>

#include "swrast/runs.h"
#include "swrast/swrast.h"

struct BlendInputs {
    Quad inverse;   // 1 / the largest value of each channel
    Quad constant;  // the blend colour, from 0 to 1

    explicit BlendInputs(const GLContext* context)
        : inverse(QuadOf(context->buffers.front.inverseMax)),
          constant(QuadOf(context->state.colorBuffer.blendColor) * QuadOf(context->colorScales.inverse)) {}
};

// ---- Factors -------------------------------------------------------------------------------------------------------

template <GLenum Factor> static Quad FactorOf(const BlendInputs& inputs, Quad source, Quad destination) {
    switch (Factor) {
        case GL_ONE: return Quad{1, 1, 1, 1};
        case GL_SRC_COLOR: return source * inputs.inverse;
        case GL_ONE_MINUS_SRC_COLOR: return 1 - source * inputs.inverse;
        case GL_SRC_ALPHA: return Alpha(source * inputs.inverse);
        case GL_ONE_MINUS_SRC_ALPHA: return 1 - Alpha(source * inputs.inverse);
        case GL_DST_COLOR: return destination * inputs.inverse;
        case GL_ONE_MINUS_DST_COLOR: return 1 - destination * inputs.inverse;
        case GL_DST_ALPHA: return Alpha(destination * inputs.inverse);
        case GL_ONE_MINUS_DST_ALPHA: return 1 - Alpha(destination * inputs.inverse);
        case GL_CONSTANT_COLOR: return inputs.constant;
        case GL_ONE_MINUS_CONSTANT_COLOR: return 1 - inputs.constant;
        case GL_CONSTANT_ALPHA: return Alpha(inputs.constant);
        case GL_ONE_MINUS_CONSTANT_ALPHA: return 1 - Alpha(inputs.constant);
        case GL_SRC_ALPHA_SATURATE: {
            const Quad free = 1 - Alpha(destination * inputs.inverse), covered = Alpha(source * inputs.inverse);
            Quad factor = covered < free ? covered : free;
            factor[3] = 1;
            return factor;
        }
        default: return Quad{};
    }
}

// Multiplies the colours of one of the two by a factor.
template <GLenum Factor> static void Weigh(const BlendInputs& inputs, const float (*source)[4],
                                           const float (*destination)[4], const float (*colors)[4], float (*out)[4],
                                           int count) {
    for (int i = 0; i < count; ++i) {
        QuadOf(out[i]) = QuadOf(colors[i]) * FactorOf<Factor>(inputs, QuadOf(source[i]), QuadOf(destination[i]));
    }
}

struct FactorRow {
    GLenum factor;
    decltype(&Weigh<GL_ZERO>) weigh;
};
template <GLenum... Factors> struct FactorList {
    static constexpr FactorRow Rows[] = {{Factors, Weigh<Factors>}...};
};
using AllFactors =
    FactorList<GL_ZERO, GL_ONE, GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA,
               GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA, GL_DST_COLOR, GL_ONE_MINUS_DST_COLOR, GL_SRC_ALPHA_SATURATE,
               GL_CONSTANT_COLOR, GL_ONE_MINUS_CONSTANT_COLOR, GL_CONSTANT_ALPHA, GL_ONE_MINUS_CONSTANT_ALPHA>;

static decltype(FactorRow::weigh) FindFactor(GLenum factor) {
    for (const FactorRow& row : AllFactors::Rows) {
        if (row.factor == factor) {
            return row.weigh;
        }
    }
    return Weigh<GL_ZERO>;
}

// ---- Equations -----------------------------------------------------------------------------------------------------

template <GLenum Equation> static Quad Combine(Quad source, Quad destination) {
    switch (Equation) {
        case GL_FUNC_SUBTRACT: return source - destination;
        case GL_FUNC_REVERSE_SUBTRACT: return destination - source;
        case GL_MIN: return _mm_min_ps(source, destination);
        case GL_MAX: return _mm_max_ps(source, destination);
        default: return source + destination;
    }
}

template <GLenum Equation> static void Blend(const GLContext* context, const float (*source)[4],
                                             const float (*destination)[4], float (*out)[4], int count) {
    const FaceLook& look = context->hw.look;
    const BlendInputs inputs(context);
    float weighted[MaxBlendRun][4];
    FindFactor(look.blendDestination)(inputs, source, destination, destination, weighted, count);
    FindFactor(look.blendSource)(inputs, source, destination, source, out, count);
    for (int i = 0; i < count; ++i) {
        QuadOf(out[i]) = Combine<Equation>(QuadOf(out[i]), QuadOf(weighted[i]));
    }
}

// These two have no factors.
template <GLenum Equation> static void BlendExtreme(const GLContext*, const float (*source)[4],
                                                    const float (*destination)[4], float (*out)[4], int count) {
    for (int i = 0; i < count; ++i) {
        QuadOf(out[i]) = Combine<Equation>(QuadOf(source[i]), QuadOf(destination[i]));
    }
}

// The sums that most programs use.
template <GLenum SourceFactor, GLenum DestinationFactor>
static void BlendSum(const GLContext* context, const float (*source)[4], const float (*destination)[4], float (*out)[4],
                     int count) {
    const BlendInputs inputs(context);
    for (int i = 0; i < count; ++i) {
        const Quad s = QuadOf(source[i]), d = QuadOf(destination[i]);
        QuadOf(out[i]) = s * FactorOf<SourceFactor>(inputs, s, d) + d * FactorOf<DestinationFactor>(inputs, s, d);
    }
}

static BlendProc FindBlendProc(const GLContext* context) {
    constexpr struct {
        GLenum source, destination;
        BlendProc blend;
    } sums[] = {
        {GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, BlendSum<GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA>},
        {GL_SRC_ALPHA, GL_ONE, BlendSum<GL_SRC_ALPHA, GL_ONE>},
        {GL_ONE, GL_ONE, BlendSum<GL_ONE, GL_ONE>},
        {GL_ONE, GL_ONE_MINUS_SRC_ALPHA, BlendSum<GL_ONE, GL_ONE_MINUS_SRC_ALPHA>},
        {GL_DST_COLOR, GL_ZERO, BlendSum<GL_DST_COLOR, GL_ZERO>},
    };
    switch (context->state.colorBuffer.blendEquation) {
        case GL_MIN: return BlendExtreme<GL_MIN>;
        case GL_MAX: return BlendExtreme<GL_MAX>;
        case GL_FUNC_SUBTRACT: return Blend<GL_FUNC_SUBTRACT>;
        case GL_FUNC_REVERSE_SUBTRACT: return Blend<GL_FUNC_REVERSE_SUBTRACT>;
    }
    const FaceLook& look = context->hw.look;
    for (const auto& sum : sums) {
        if (look.blendSource == sum.source && look.blendDestination == sum.destination) {
            return sum.blend;
        }
    }
    return Blend<GL_FUNC_ADD>;
}

void PickBlendProcs(GLContext* context) {
    context->raster.procs.blend = FindBlendProc(context);
}
