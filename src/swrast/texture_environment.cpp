// How the texels of each unit change a fragment's colour.
#include <algorithm>
#include <cmath>

#include "glcore/glcore.h"
#include "swrast/swrast.h"
#include "texture/texture.h"

namespace {

// ---- The simple modes ----------------------------------------------------------------------------------------------
// Colours go from 0 to 1 here. A texture without alpha leaves the fragment's alone, one with nothing else its colour.

enum Parts { PartColor = 1, PartAlpha = 2 };

constexpr int PartsOf(GLenum baseFormat) {
    return baseFormat == GL_ALPHA                               ? PartAlpha
           : baseFormat == GL_RGB || baseFormat == GL_LUMINANCE ? PartColor
                                                                : PartColor | PartAlpha;
}

void Replace(TextureBlend& blend) {
    std::copy_n(blend.texel, 4, blend.color);
}
void Modulate(TextureBlend& blend) {
    for (int c = 0; c < 4; ++c) {
        blend.color[c] *= blend.texel[c];
    }
}
void Add(TextureBlend& blend) {
    for (int c = 0; c < 3; ++c) {
        blend.color[c] = std::min(blend.color[c] + blend.texel[c], 1.0f);
    }
    blend.color[3] = blend.baseFormat == GL_INTENSITY ? std::min(blend.color[3] + blend.texel[3], 1.0f)
                                                      : blend.color[3] * blend.texel[3];
}
void Decal(TextureBlend& blend) {
    const float part = blend.baseFormat == GL_RGB ? 1 : blend.texel[3];
    for (int c = 0; c < 3 && (blend.baseFormat == GL_RGB || blend.baseFormat == GL_RGBA); ++c) {
        blend.color[c] += (blend.texel[c] - blend.color[c]) * part;
    }
}
void Blend(TextureBlend& blend) {
    const int count = blend.baseFormat == GL_INTENSITY ? 4 : 3;
    for (int c = 0; c < count; ++c) {
        blend.color[c] += (blend.constant[c] - blend.color[c]) * blend.texel[c];
    }
    blend.color[3] *= count == 3 ? blend.texel[3] : 1;
}

// Runs a mode for the parts that a texture has.
template <void Mode(TextureBlend&), int Parts> void Apply(TextureBlend& blend) {
    float before[4];
    std::copy_n(blend.color, 4, before);
    Mode(blend);
    if (!(Parts & PartColor)) {
        std::copy_n(before, 3, blend.color);
    }
    if (!(Parts & PartAlpha)) {
        blend.color[3] = before[3];
    }
}

template <void Mode(TextureBlend&)>
constexpr TextureEnvProc Row[4] = {Nop, Apply<Mode, PartColor>, Apply<Mode, PartAlpha>, Apply<Mode, 3>};

// ---- The combiner --------------------------------------------------------------------------------------------------

// One argument as four channels: of three for the colour, the last for alpha.
void ReadArgument(const TextureBlend& blend, int source, int operand, float out[4]) {
    const float* values = source == 0   ? blend.texel
                          : source == 1 ? blend.constant
                          : source == 2 ? blend.primary
                          : source == 3 ? blend.color
                                        : blend.texels[source - 4];
    for (int c = 0; c < 4; ++c) {
        const float value = values[operand & 2 ? 3 : c];
        out[c] = operand & 1 ? 1 - value : value;
    }
}

float Combine(GLenum function, const float (*arguments)[4], int c) {
    const float a = arguments[0][c], b = arguments[1][c];
    switch (function) {
        case GL_REPLACE: return a;
        case GL_ADD: return a + b;
        case GL_ADD_SIGNED: return a + b - 0.5f;
        case GL_SUBTRACT: return a - b;
        case GL_INTERPOLATE: return a * arguments[2][c] + b * (1 - arguments[2][c]);
        case GL_DOT3_RGB:
        case GL_DOT3_RGBA: {
            float sum = 0;
            for (int i = 0; i < 3; ++i) {
                sum += 4 * (arguments[0][i] - 0.5f) * (arguments[1][i] - 0.5f);
            }
            return sum;
        }
        default: return a * b;
    }
}

void RunCombiner(TextureBlend& blend) {
    const TextureEnvState& env = *blend.env;
    float rgb[3][4], alpha[3][4];
    for (int i = 0; i < 3; ++i) {
        ReadArgument(blend, env.sourceRgb[i], env.operandRgb[i], rgb[i]);
        ReadArgument(blend, env.sourceAlpha[i], env.operandAlpha[i] | 2, alpha[i]);
    }
    for (int c = 0; c < 3; ++c) {
        blend.color[c] = std::clamp(Combine(env.combineRgb, rgb, c) * float(env.rgbScale), 0.0f, 1.0f);
    }
    const bool dot = env.combineRgb == GL_DOT3_RGBA;
    blend.color[3] =
        dot ? blend.color[0] : std::clamp(Combine(env.combineAlpha, alpha, 3) * float(env.alphaScale), 0.0f, 1.0f);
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

static void SampleUnit(GLContext* context, int unit, const float coords[4], const SpanState* span, TexelBytes* texel) {
    const RasterProcs& procs = context->raster.procs;
    const TextureObject* object = context->textures.current[unit];
    const float w = coords[3] == 0 ? 0 : 1 / coords[3];
    float rho2 = 0;
    if (span && procs.unitLodScale[unit] > 0) {
        rho2 = procs.unitLodScale[unit] * std::max(FindTexelStep(object, coords, span->step.texCoord[unit]),
                                                   FindTexelStep(object, coords, span->rowStep.texCoord[unit]));
    }
    procs.unitSample[unit](object, texel, coords[0] * w, coords[1] * w, coords[2] * w, rho2);
}

// In a window of colour indexes the texels are indexes too.
static void TextureIndex(GLContext* context, float color[4], const float (*coords)[4], const SpanState* span) {
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        if (context->textures.current[unit]->effectiveBaseFormat == GL_COLOR_INDEX) {
            TexelBytes texel = {};
            SampleUnit(context, unit, coords[unit], span, &texel);
            color[0] = texel.b[0];
        }
    }
}

void TextureFragment(GLContext* context, float color[4], const float (*coords)[4], const SpanState* span) {
    if (!context->visual.rgba) {
        return TextureIndex(context, color, coords, span);
    }
    const SwColorBuffer& buffer = context->buffers.front;
    const int units = context->textures.activeCount;
    TextureBlend blend = {};
    for (int unit = 0; unit < units; ++unit) {
        TexelBytes texel = {};
        SampleUnit(context, unit, coords[unit], span, &texel);
        for (int c = 0; c < 4; ++c) {
            blend.texels[unit][c] = float(texel.b[c]) / 255;
        }
    }
    for (int c = 0; c < 4; ++c) {
        blend.primary[c] = blend.color[c] = color[c] * buffer.inverseMax[c];
    }
    for (int unit = 0; unit < units; ++unit) {
        blend.texel = blend.texels[unit];
        blend.env = &context->state.texture.units[unit].env;
        blend.baseFormat = context->textures.current[unit]->effectiveBaseFormat;
        for (int c = 0; c < 4; ++c) {
            blend.constant[c] = blend.env->color[c] * context->colorScales.inverse[c];
        }
        context->raster.procs.unitEnv[unit](blend);
    }
    for (int c = 0; c < 4; ++c) {
        color[c] = blend.color[c] * buffer.max[c];
    }
}
