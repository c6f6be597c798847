// The combiner of family 2048: A x B + C x D, or C or D, as A says.
#include <algorithm>

#include "hwback/texture_stages.h"

namespace {

struct Argument {
    uint32_t code;
    bool inverted;

    constexpr Argument operator~() const { return {code, !inverted}; }
};
constexpr Argument Zero = {0, false}, One = ~Zero;
constexpr uint32_t TakesAlpha = 0x20;  // in the part for alpha: takes the colour
constexpr uint32_t FirstTexel = 6;

// The operation and its sources.
struct PartWords {
    uint32_t operation, sources;
};

constexpr uint32_t ScaleBits(int32_t scale) {
    return scale == 4 ? 0x400 : scale == 2 ? 0x200 : 0;
}

constexpr PartWords Product(Argument a, Argument b) {
    return {0x2000u | uint32_t(a.inverted) << 28 | uint32_t(b.inverted) << 24, a.code << 25 | b.code << 16 | 0x8080};
}
constexpr PartWords SumOfProducts(Argument a, Argument b, Argument c, Argument d) {
    const PartWords first = Product(a, b);
    return {first.operation | 0x4000 | uint32_t(c.inverted) << 20 | uint32_t(d.inverted) << 16,
            first.sources | 0xC00000 | c.code << 8 | d.code};
}

constexpr uint32_t CodeOf(int32_t source, int unit) {
    return source == SourceTexture    ? FirstTexel + uint32_t(unit)
           : source == SourceConstant ? 0x12 + uint32_t(unit)
           : source == SourcePrimary  ? 3
           : source == SourcePrevious ? 5
                                      : FirstTexel + uint32_t(source - SourceFirstUnit);
}

constexpr PartWords EncodePart(const StagePart& part, int unit) {
    Argument s[3] = {};
    for (int i = 0; i < 3; ++i) {
        s[i] = {CodeOf(part.source[i], unit) | (part.operand[i] & 2 ? TakesAlpha : 0), (part.operand[i] & 1) != 0};
    }
    PartWords words = {};
    switch (part.function) {
        case GL_REPLACE: words = Product(s[0], One); break;
        case GL_ADD: words = SumOfProducts(s[0], One, s[1], One); break;
        case GL_ADD_SIGNED:
            words = SumOfProducts(s[0], One, s[1], One);
            words.operation |= 0x1000;
            break;
        case GL_INTERPOLATE: words = SumOfProducts(s[0], s[2], s[1], ~s[2]); break;
        case GL_DOT3_RGB:
        case GL_DOT3_RGBA:
            words = Product(s[0], s[1]);
            words = {words.operation | 0xCC110000, words.sources & ~0x80u};
            break;
        default: words = Product(s[0], s[1]);
    }
    words.operation |= ScaleBits(part.scale);
    return words;
}

// ---- Comparison of depths ------------------------------------------------------------------------------------------
// A texel has the high byte of a depth in its colours and the low one in alpha. In its place comes white or black.

enum Formula : uint32_t {
    Sum = 0xC00000,            // A x B + C x D
    Difference = 0x1000000,    // A x B - C x D, which may be below 0
    IfNotNegative = 0x800000,  // C where A is 0 or more, else D
    IfWhite = 0x1400000,       // C where A is more than one half, else D
};

// Where a part of a stage leaves its result, when that isn't for the next one.
struct Target {
    uint32_t code;
};
constexpr Argument Scratch = {1, false};
constexpr Target ToScratch = {3};

constexpr PartWords Encode(Target to, Formula formula, Argument a, Argument b, Argument c, Argument d) {
    const uint32_t clamps = formula == Difference ? 0 : 1;
    return {0x100 | clamps | to.code << 5 | uint32_t(a.inverted) << 28 | uint32_t(b.inverted) << 24 |
                uint32_t(c.inverted) << 20 | uint32_t(d.inverted) << 16,
            formula | 0x8080 | a.code << 25 | b.code << 16 | c.code << 8 | d.code};
}
constexpr StageWords Join(const PartWords& color, const PartWords& alpha) {
    return {{color.operation, color.sources, alpha.operation, alpha.sources}};
}
constexpr Argument OtherPart(Argument argument) {
    return {argument.code | TakesAlpha, argument.inverted};
}

// `ramp` is the unit whose texel is r. The texture's `format` tells what becomes of the answer.
StageWords* EncodeComparison(GLenum function, int unit, int ramp, GLenum format, StageWords* out) {
    const Argument texel = {FirstTexel + uint32_t(unit), false}, r = {FirstTexel + uint32_t(ramp), false};
    const Target toTexel = {4 + uint32_t(unit)};
    const bool inverted = function == GL_LESS || function == GL_GREATER || function == GL_NOTEQUAL;
    const Argument no = {0, inverted};
    PartWords color = Encode(toTexel, IfWhite, texel, Zero, {OtherPart(texel).code, inverted}, no);
    PartWords alpha = Encode(toTexel, IfWhite, OtherPart(texel), Zero, {texel.code, inverted}, no);
    const auto subtract = [](Target to, Argument a, Argument b) { return Encode(to, Difference, a, One, b, One); };
    const auto isNotNegative = [](Target to, Argument a) { return Encode(to, IfNotNegative, a, Zero, One, Zero); };
    if (function == GL_NEVER || function == GL_ALWAYS) {
        const Argument answer = {0, function == GL_ALWAYS};
        color = alpha = Encode(toTexel, Sum, answer, answer, Zero, Zero);
    } else if (function == GL_EQUAL || function == GL_NOTEQUAL) {  // neither is less, in both bytes
        const PartWords both = Encode(toTexel, IfNotNegative, texel, Zero, Scratch, Zero);
        *out++ = Join(subtract(ToScratch, texel, r), subtract(ToScratch, texel, r));
        *out++ = Join(subtract(toTexel, r, texel), subtract(toTexel, r, texel));
        *out++ = Join(isNotNegative(ToScratch, Scratch), isNotNegative(ToScratch, Scratch));
        *out++ = Join(both, both);
    } else {  // whether b isn't less than a: its high byte isn't, and that is greater or the low one isn't less either
        const bool fromTexel = function == GL_LESS || function == GL_GEQUAL;
        const Argument a = fromTexel ? texel : r, b = fromTexel ? r : texel;
        *out++ = Join(subtract(ToScratch, a, b), subtract(toTexel, b, a));
        *out++ = Join(subtract(toTexel, b, a), isNotNegative(toTexel, texel));
        *out++ =
            Join(isNotNegative(toTexel, texel), Encode(toTexel, IfNotNegative, OtherPart(Scratch), Zero, texel, One));
    }
    const bool toColor = format != GL_ALPHA, toAlpha = format != GL_LUMINANCE;
    *out++ = Join(toColor ? color : Encode(toTexel, Sum, Zero, Zero, Zero, Zero),
                  toAlpha ? alpha : Encode(toTexel, Sum, One, One, Zero, Zero));
    return out;
}

}  // namespace

int EncodeStages2048(const GLContext* context, const TextureStage* stages, int count, StageWords* out) {
    constexpr uint32_t writes = 0x101;
    StageWords* next = out;
    if (context->hw.emulation == Emulation::DepthComparison) {
        const int unit = context->hw.shadowUnit;
        const TextureParams& params = context->textures.current[unit]->params;
        next = EncodeComparison(params.compareFunc, unit, context->textures.activeCount, params.depthTextureMode, next);
    }
    for (int i = 0; i < count; ++i) {
        const TextureStage& stage = stages[i];
        const PartWords color = EncodePart(stage.color, stage.unit);
        // A dot product may go to alpha too.
        const PartWords alpha = stage.color.function == GL_DOT3_RGBA ? color : EncodePart(stage.alpha, stage.unit);
        *next++ = {{color.operation | writes, color.sources, alpha.operation | writes, alpha.sources}};
    }
    if ((next - out) % 2) {  // they come in pairs
        *next++ = {{0, 0x8080, 0, 0x8080}};
    }
    return int(next - out);
}
