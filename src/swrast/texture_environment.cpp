// How the texels of each unit change a fragment's colour.
#include <xmmintrin.h>

#include <algorithm>

#include "swrast/runs.h"
#include "swrast/swrast.h"
#include "texture/texture.h"

// What the environment of a texture unit works with: a run of fragments. Colours are in the units of the buffer.
struct TextureBlend {
    int count, units;
    float (*colors)[4];           // so far
    const float (*primaries)[4];  // before all textures
    TexelBytes texels[MaxTextureUnits][MaxTextureRun];
    Quad largest, toUnit;
    // Of the unit at work:
    int unit;
    GLenum baseFormat;
    const TextureEnvState* env;
    Quad constant;

    Quad Texel(int ofUnit, int i) const { return Widen(texels[ofUnit][i]) / 255; }
};

namespace {

Quad Clamp(Quad color, Quad largest) {
    return _mm_min_ps(_mm_max_ps(color, Quad{}), largest);
}
Quad WithAlpha(Quad color, float alpha) {
    color[3] = alpha;
    return color;
}

// ---- The simple modes ----------------------------------------------------------------------------------------------
// A texture without alpha leaves the fragment's alone, one with nothing else its colour. Texels go from 0 to 1.

enum Parts { PartColor = 1, PartAlpha = 2 };

constexpr int PartsOf(GLenum baseFormat) {
    return baseFormat == GL_ALPHA                               ? PartAlpha
           : baseFormat == GL_RGB || baseFormat == GL_LUMINANCE ? PartColor
                                                                : PartColor | PartAlpha;
}

Quad Replace(const TextureBlend& blend, Quad, Quad texel) {
    return texel * blend.largest;
}
Quad Modulate(const TextureBlend&, Quad color, Quad texel) {
    return color * texel;
}
Quad Add(const TextureBlend& blend, Quad color, Quad texel) {
    const Quad sum = Clamp(color + texel * blend.largest, blend.largest);
    return blend.baseFormat == GL_INTENSITY ? sum : WithAlpha(sum, color[3] * texel[3]);
}
Quad Decal(const TextureBlend& blend, Quad color, Quad texel) {
    const float part = blend.baseFormat == GL_RGB ? 1 : blend.baseFormat == GL_RGBA ? texel[3] : 0;
    return WithAlpha(color + (texel * blend.largest - color) * part, color[3]);
}
Quad Blend(const TextureBlend& blend, Quad color, Quad texel) {
    const Quad mixed = color + (blend.constant - color) * texel;
    return blend.baseFormat == GL_INTENSITY ? mixed : WithAlpha(mixed, color[3] * texel[3]);
}

// Runs a mode for the parts that a texture has.
template <Quad Mode(const TextureBlend&, Quad color, Quad texel), int Parts> void Apply(TextureBlend& blend) {
#pragma GCC unroll 4
    for (int i = 0; i < blend.count; ++i) {
        const Quad color = QuadOf(blend.colors[i]), result = Mode(blend, color, blend.Texel(blend.unit, i));
        QuadOf(blend.colors[i]) = Parts == PartAlpha   ? WithAlpha(color, result[3])
                                  : Parts == PartColor ? WithAlpha(result, color[3])
                                                       : result;
    }
}

template <Quad Mode(const TextureBlend&, Quad color, Quad texel)>
constexpr TextureEnvProc Row[4] = {Nop, Apply<Mode, PartColor>, Apply<Mode, PartAlpha>, Apply<Mode, 3>};

// ---- The combiner --------------------------------------------------------------------------------------------------
// It works with colours from 0 to 1.

Quad ReadArgument(const TextureBlend& blend, int i, int source, int operand) {
    const Quad color = source == 0                ? blend.Texel(blend.unit, i)
                       : source == 1              ? blend.constant * blend.toUnit
                       : source == 2              ? QuadOf(blend.primaries[i]) * blend.toUnit
                       : source == 3              ? QuadOf(blend.colors[i]) * blend.toUnit
                       : source - 4 < blend.units ? blend.Texel(source - 4, i)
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
        QuadOf(blend.colors[i]) = Clamp(color, Quad{1, 1, 1, 1}) * blend.largest;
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
        if (HasTexture(context, unit) && context->textures.current[unit]->effectiveBaseFormat == GL_COLOR_INDEX) {
            TexelBytes texels[MaxTextureRun];
            context->raster.procs.unitSample[unit](context, unit, coords[unit], span, count, texels);
            for (int i = 0; i < count; ++i) {
                colors[i][0] = texels[i].b[0];
            }
        }
    }
}

void TextureFragments(GLContext* context, float (*colors)[4], int count, const float (*coords)[4],
                      const SpanState* span) {
    if (!context->visual.rgba) {
        return TextureIndexes(context, colors, count, coords, span);
    }
    const RasterProcs& procs = context->raster.procs;
    TextureBlend blend;
    blend.count = count;
    blend.units = context->textures.activeCount;
    blend.colors = colors;
    blend.primaries = colors;
    blend.largest = QuadOf(context->buffers.front.max);
    blend.toUnit = QuadOf(context->buffers.front.inverseMax);
    float primaries[MaxTextureRun][4];
    if (blend.units > 1) {
        std::copy_n(colors[0], count * 4, primaries[0]);
        blend.primaries = primaries;
    }
    for (int unit = 0; unit < blend.units; ++unit) {
        TexelBytes* texels = blend.texels[unit];
        procs.unitSample[unit](context, unit, coords[unit], span, span ? count : 1, texels);
        if (!span) {
            std::fill(texels + 1, texels + count, texels[0]);
        }
    }
    for (blend.unit = 0; blend.unit < blend.units; ++blend.unit) {
        blend.env = &context->state.texture.units[blend.unit].env;
        blend.constant = QuadOf(blend.env->color) * QuadOf(context->colorScales.toBuffer);
        blend.baseFormat = context->textures.current[blend.unit]->effectiveBaseFormat;
        procs.unitEnv[blend.unit](blend);
    }
}
