// From texture environments to the stages of the chip's combiner.
#include "hwback/texture_stages.h"

#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/validators.h"
#include "texture/texture.h"

// ---- Environments --------------------------------------------------------------------------------------------------

static constexpr StagePart TakeTexel = {GL_REPLACE, {SourceTexture}};
static constexpr StagePart Modulate = {GL_MODULATE, {SourcePrevious, SourceTexture}};
static constexpr StagePart Add = {GL_ADD, {SourcePrevious, SourceTexture}};
static constexpr StagePart Blend = {GL_INTERPOLATE, {SourceConstant, SourcePrevious, SourceTexture}};
static constexpr StagePart Decal = {GL_INTERPOLATE, {SourceTexture, SourcePrevious, SourceTexture}, {0, 0, 2}};

static constexpr struct {
    GLenum mode;
    StagePart color, alpha, intensity;  // the last one is for the alpha of GL_INTENSITY
} Environments[] = {
    {GL_REPLACE, TakeTexel, TakeTexel, TakeTexel},
    {GL_BLEND, Blend, Modulate, Blend},
    {GL_ADD, Add, Modulate, Add},
    {GL_MODULATE, Modulate, Modulate, Modulate},
};

// What a texture lacks stays as it was.
static TextureStage FindStage(GLenum mode, GLenum baseFormat) {
    if (mode == GL_DECAL) {
        return {baseFormat == GL_RGB ? TakeTexel : baseFormat == GL_RGBA ? Decal : PassOn};
    }
    const auto* row = std::find_if(std::begin(Environments), std::end(Environments) - 1,
                                   [mode](const auto& environment) { return environment.mode == mode; });
    TextureStage stage;
    if (baseFormat != GL_ALPHA) {
        stage.color = row->color;
    }
    if (baseFormat != GL_RGB && baseFormat != GL_LUMINANCE) {
        stage.alpha = baseFormat == GL_INTENSITY ? row->intensity : row->alpha;
    }
    return stage;
}

static StagePart CombinerPart(GLenum function, const int32_t (&source)[3], const int32_t (&operand)[3], int32_t scale) {
    return {function, {source[0], source[1], source[2]}, {operand[0], operand[1], operand[2]}, scale};
}

static bool NamesConstant(const TextureStage& stage) {
    const auto names = [](const StagePart& part) {
        const int32_t* end = part.source + CombinerArgumentCount(part.function);
        return std::find(part.source, end, SourceConstant) != end;
    };
    return names(stage.color) || names(stage.alpha);
}

static TextureStage StageOf(const GLContext* context, int unit) {
    const TextureEnvState& env = context->state.texture.units[unit].env;
    TextureStage stage;
    if (env.mode != GL_COMBINE) {
        stage = FindStage(env.mode, TextureBaseFormat(context->textures.current[unit]));
    } else if (!CombinesMissingTexture(context, env)) {
        stage = {CombinerPart(env.combineRgb, env.sourceRgb, env.operandRgb, env.rgbScale),
                 CombinerPart(env.combineAlpha, env.sourceAlpha, env.operandAlpha, env.alphaScale)};
    }
    stage.unit = unit;
    return stage;
}

// ---- Constants -----------------------------------------------------------------------------------------------------

static void SetConstant(GLContext* context, int unit, uint32_t address, uint32_t value) {
    HwState& hw = context->hw;
    if (hw.wanted[address] != value) {
        hw.wanted[address] = value;
        hw.texDirty |= TEX_DIRTY_CONSTANT << 8 * unit;
    }
}

// The older family has one for all units.
static void SetConstant1024(GLContext* context, const float color[4]) {
    uint32_t word = 0;
    for (int c : {3, 0, 1, 2}) {
        word = word << 8 | Truncate<uint32_t>(color[c] * 255);
    }
    SetConstant(context, 0, REG_STAGE_CTL, word);
}

// The newer family takes them halved.
static void SetConstant2048(GLContext* context, int unit, const float color[4]) {
    const float half[4] = {color[0] * 0.5f, color[1] * 0.5f, color[2] * 0.5f, color[3] * 0.5f};
    SetConstant(context, unit, REG_STAGE_GLOBAL + uint32_t(unit) * 4, PackColorRGBA(half));
}

static void TakeConstant(GLContext* context, int unit) {
    const TextureEnvState& env = context->state.texture.units[unit].env;
    float color[4];
    UnscaleColor(context, color, env.color);
    if (ChipFamily == 2048) {
        SetConstant2048(context, unit, color);
    } else {
        SetConstant1024(context, color);
    }
}

// ---- All stages ----------------------------------------------------------------------------------------------------

uint32_t StageRegister(int stage, int word) {
    const uint32_t s = uint32_t(stage), w = uint32_t(word);
    return ChipFamily == 2048 ? REG_STAGE2048 + 8 * s + 4 * (w & 1) + 0x40 * (w >> 1)
                              : REG_STAGE_COLOR + 4 * s + 0x10 * w;
}

int BuildTextureStages(GLContext* context) {
    HwState& hw = context->hw;
    TextureStage stages[MaxTextureUnits];
    int used = 0;
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        if (!HasTexture(context, unit)) {
            continue;
        }
        stages[used] = StageOf(context, unit);
        if (NamesConstant(stages[used++])) {
            TakeConstant(context, unit);
        }
    }
    StageWords encoded[MaxStages];
    const bool newer = ChipFamily == 2048;
    const int count = (newer ? EncodeStages2048 : EncodeStages1024)(context, stages, used, encoded);
    for (int stage = 0; stage < count; ++stage) {
        for (int word = 0; word < (newer ? 4 : 2); ++word) {
            uint32_t& wanted = hw.wanted[StageRegister(stage, word)];
            if (wanted != encoded[stage].words[word]) {
                wanted = encoded[stage].words[word];
                hw.stageDirty |= 1u << (8 * word + stage);
            }
        }
    }
    return count;
}

// The older family has one constant for all units, and no dot products in alpha; the newer one can't subtract.
bool ChipCombines(const GLContext* context) {
    const float* constant = nullptr;
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        const TextureEnvState& env = context->state.texture.units[unit].env;
        if (!HasTexture(context, unit) || (env.mode != GL_COMBINE && env.mode != GL_BLEND)) {
            continue;
        }
        const TextureStage stage = StageOf(context, unit);
        if (ChipFamily == 2048) {
            if (stage.color.function == GL_SUBTRACT || stage.alpha.function == GL_SUBTRACT) {
                return false;
            }
            continue;
        }
        if (stage.color.function == GL_DOT3_RGBA) {
            return false;
        }
        if (NamesConstant(stage)) {
            if (constant && memcmp(constant, env.color, sizeof env.color) != 0) {
                return false;
            }
            constant = env.color;
        }
    }
    return true;
}
