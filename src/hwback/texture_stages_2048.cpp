// The combiner of family 2048: A x B + C x D.
#include <algorithm>

#include "hwback/texture_stages.h"

namespace {

struct Argument {
    uint32_t code;
    bool inverted;

    constexpr Argument operator~() const { return {code, !inverted}; }
};
constexpr Argument Zero = {0, false}, One = ~Zero;
constexpr uint32_t TakesAlpha = 0x20;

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
    return source == SourceTexture    ? 6 + uint32_t(unit)
           : source == SourceConstant ? 0x12 + uint32_t(unit)
           : source == SourcePrimary  ? 3
           : source == SourcePrevious ? 5
                                      : 6 + uint32_t(source - SourceFirstUnit);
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

}  // namespace

int EncodeStages2048(const GLContext*, const TextureStage* stages, int count, StageWords* out) {
    constexpr uint32_t writes = 0x101;
    for (int i = 0; i < count; ++i) {
        const TextureStage& stage = stages[i];
        const PartWords color = EncodePart(stage.color, stage.unit);
        // A dot product may go to alpha too.
        const PartWords alpha = stage.color.function == GL_DOT3_RGBA ? color : EncodePart(stage.alpha, stage.unit);
        out[i] = {{color.operation | writes, color.sources, alpha.operation | writes, alpha.sources}};
    }
    if (count % 2) {  // they come in pairs
        out[count++] = {{0, 0x8080, 0, 0x8080}};
    }
    return count;
}
