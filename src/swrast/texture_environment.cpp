// How the texels of each unit change a fragment's colour.
#include <xmmintrin.h>

#include <algorithm>

#include "swrast/runs.h"
#include "swrast/swrast.h"

// What the environment of a texture unit works with: a run of fragments. All colours go from 0 to 1.
struct TextureBlend {
    int count, units;
    Quad colors[MaxTextureRun];     // so far
    Quad primaries[MaxTextureRun];  // before all textures
    Quad texels[MaxTextureUnits][MaxTextureRun];
    // Of the unit at work:
    int unit;
    GLenum baseFormat;
    const TextureEnvState* env;
    Quad constant;
};

namespace {

Quad ClampToUnit(Quad color) {
    return _mm_min_ps(_mm_max_ps(color, Quad{}), Quad{1, 1, 1, 1});
}
Quad WithAlpha(Quad color, float alpha) {
    color[3] = alpha;
    return color;
}

// ---- The simple modes ----------------------------------------------------------------------------------------------
// A texture without alpha leaves the fragment's alone, one with nothing else its colour.

enum Parts { PartColor = 1, PartAlpha = 2 };

constexpr int PartsOf(GLenum baseFormat) {
    return baseFormat == GL_ALPHA                               ? PartAlpha
           : baseFormat == GL_RGB || baseFormat == GL_LUMINANCE ? PartColor
                                                                : PartColor | PartAlpha;
}

Quad Replace(const TextureBlend&, Quad, Quad texel) {
    return texel;
}
Quad Modulate(const TextureBlend&, Quad color, Quad texel) {
    return color * texel;
}
Quad Add(const TextureBlend& blend, Quad color, Quad texel) {
    const Quad sum = ClampToUnit(color + texel);
    return blend.baseFormat == GL_INTENSITY ? sum : WithAlpha(sum, color[3] * texel[3]);
}
Quad Decal(const TextureBlend& blend, Quad color, Quad texel) {
    const float part = blend.baseFormat == GL_RGB ? 1 : blend.baseFormat == GL_RGBA ? texel[3] : 0;
    return WithAlpha(color + (texel - color) * part, color[3]);
}
Quad Blend(const TextureBlend& blend, Quad color, Quad texel) {
    const Quad mixed = color + (blend.constant - color) * texel;
    return blend.baseFormat == GL_INTENSITY ? mixed : WithAlpha(mixed, color[3] * texel[3]);
}

// Runs a mode for the parts that a texture has.
template <Quad Mode(const TextureBlend&, Quad color, Quad texel), int Parts> void Apply(TextureBlend& blend) {
    for (int i = 0; i < blend.count; ++i) {
        const Quad color = blend.colors[i], result = Mode(blend, color, blend.texels[blend.unit][i]);
        blend.colors[i] = Parts == PartAlpha   ? WithAlpha(color, result[3])
                          : Parts == PartColor ? WithAlpha(result, color[3])
                                               : result;
    }
}

template <Quad Mode(const TextureBlend&, Quad color, Quad texel)>
constexpr TextureEnvProc Row[4] = {Nop, Apply<Mode, PartColor>, Apply<Mode, PartAlpha>, Apply<Mode, 3>};

// ---- The combiner --------------------------------------------------------------------------------------------------

Quad ReadArgument(const TextureBlend& blend, int i, int source, int operand) {
    const Quad color = source == 0                ? blend.texels[blend.unit][i]
                       : source == 1              ? blend.constant
                       : source == 2              ? blend.primaries[i]
                       : source == 3              ? blend.colors[i]
                       : source - 4 < blend.units ? blend.texels[source - 4][i]
                                                  : Quad{};
    const Quad value = operand & 2 ? Alpha(color) : color;
    return operand & 1 ? 1 - value : value;
}

Quad Combine(GLenum function, const TextureBlend& blend, int i, const int32_t (&sources)[3],
             const int32_t (&operands)[3]) {
    auto read = [&](int argument) { return ReadArgument(blend, i, sources[argument], operands[argument]); };
    const Quad a = read(0), b = read(1);
    switch (function) {
        case GL_REPLACE: return a;
        case GL_ADD: return a + b;
        case GL_ADD_SIGNED: return a + b - 0.5f;
        case GL_SUBTRACT: return a - b;
        case GL_INTERPOLATE: return b + (a - b) * read(2);
        case GL_DOT3_RGB:
        case GL_DOT3_RGBA: {
            const Quad products = 4 * (a - 0.5f) * (b - 0.5f);
            return Quad{} + (products[0] + products[1] + products[2]);
        }
        default: return a * b;
    }
}

void RunCombiner(TextureBlend& blend) {
    const TextureEnvState& env = *blend.env;
    for (int i = 0; i < blend.count; ++i) {
        Quad color = Combine(env.combineRgb, blend, i, env.sourceRgb, env.operandRgb) * float(env.rgbScale);
        if (env.combineRgb != GL_DOT3_RGBA) {
            color[3] =
                Combine(env.combineAlpha, blend, i, env.sourceAlpha, env.operandAlpha)[3] * float(env.alphaScale);
        }
        blend.colors[i] = ClampToUnit(color);
    }
}

}  // namespace

TextureEnvProc FindTextureEnvProc(GLenum mode, GLenum baseFormat) {
    const int parts = PartsOf(baseFormat);
    switch (mode) {
        case GL_REPLACE: return Row<Replace>[parts];
        case GL_ADD: return Row<Add>[parts];
        case GL_DECAL: return Row<Decal>[parts];
        case GL_BLEND: return Row<Blend>[parts];
        case GL_COMBINE: return RunCombiner;
        default: return Row<Modulate>[parts];
    }
}

// ---- Fragments -----------------------------------------------------------------------------------------------------

// In a window of colour indexes the texels are indexes too.
static void TextureIndexes(GLContext* context, float (*colors)[4], int count, const float (*coords)[4],
                           const SpanState* span) {
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        if (context->textures.current[unit]->effectiveBaseFormat == GL_COLOR_INDEX) {
            context->raster.procs.unitSample[unit](context, unit, coords[unit], span, count, colors);
        }
    }
}

void TextureFragments(GLContext* context, float (*colors)[4], int count, const float (*coords)[4],
                      const SpanState* span) {
    if (!context->visual.rgba) {
        return TextureIndexes(context, colors, count, coords, span);
    }
    const RasterProcs& procs = context->raster.procs;
    const Quad largest = QuadOf(context->buffers.front.max), toUnit = QuadOf(context->buffers.front.inverseMax);
    TextureBlend blend;
    blend.count = count;
    blend.units = context->textures.activeCount;
    for (int i = 0; i < count; ++i) {
        blend.primaries[i] = blend.colors[i] = QuadOf(colors[i]) * toUnit;
    }
    for (int unit = 0; unit < blend.units; ++unit) {
        float texels[MaxTextureRun][4] = {};
        procs.unitSample[unit](context, unit, coords[unit], span, count, texels);
        for (int i = 0; i < count; ++i) {
            blend.texels[unit][i] = QuadOf(texels[i]) / 255;
        }
    }
    for (blend.unit = 0; blend.unit < blend.units; ++blend.unit) {
        blend.env = &context->state.texture.units[blend.unit].env;
        blend.constant = QuadOf(blend.env->color) * QuadOf(context->colorScales.inverse);
        blend.baseFormat = context->textures.current[blend.unit]->effectiveBaseFormat;
        procs.unitEnv[blend.unit](blend);
    }
    for (int i = 0; i < count; ++i) {
        QuadOf(colors[i]) = blend.colors[i] * largest;
    }
}
