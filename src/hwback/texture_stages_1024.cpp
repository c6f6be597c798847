// The combiner of family 1024: (A + B) x C + D, (A - B) x C + D, or the dot product of A and B.
#include "hwback/texture_stages.h"
#include "icd/icd.h"

namespace {

// Where the four arguments stand from the top of a word down, and the codes of the numbers.
struct Fields {
    int width;
    uint32_t half, one, zero;
    uint32_t operands;  // a source has a code for each

    constexpr uint32_t Encode(uint32_t a, uint32_t b, uint32_t c, uint32_t d, uint32_t operation = 0) const {
        return a << (32 - width) | b << (32 - 2 * width) | c << (32 - 3 * width) | d << (32 - 4 * width) | operation;
    }
};
constexpr Fields Color = {6, 0, 4, 5, 4}, Alpha = {5, 0, 2, 3, 2};
constexpr uint32_t Subtract = 1, Dot = 3;

enum SourceNumber : uint32_t { Constant = 2, Primary, Secondary, Previous, Texture };

constexpr uint32_t NumberOf(int32_t source, int unit) {
    return source == SourceTexture    ? Texture + uint32_t(unit)
           : source == SourceConstant ? uint32_t(Constant)
           : source == SourcePrimary  ? uint32_t(Primary)
           : source == SourcePrevious ? uint32_t(Previous)
                                      : Texture + uint32_t(source - SourceFirstUnit);
}

constexpr uint32_t EncodePart(const Fields& fields, const StagePart& part, int unit) {
    uint32_t s[3] = {};
    for (int i = 0; i < 3; ++i) {
        s[i] = NumberOf(part.source[i], unit) * fields.operands + uint32_t(part.operand[i]);
    }
    const uint32_t scale = part.scale == 4 ? 0x10 : part.scale == 2 ? 8 : 0;
    switch (part.function) {
        case GL_REPLACE: return fields.Encode(s[0], fields.zero, fields.one, fields.zero, scale);
        case GL_ADD: return fields.Encode(s[0], s[1], fields.one, fields.zero, scale);
        case GL_ADD_SIGNED: return fields.Encode(s[0], fields.half, fields.one, s[1], scale | Subtract);
        case GL_SUBTRACT: return fields.Encode(s[0], s[1], fields.one, fields.zero, scale | Subtract);
        case GL_INTERPOLATE: return fields.Encode(s[0], s[1], s[2], s[1], scale | Subtract);
        case GL_DOT3_RGB:
        case GL_DOT3_RGBA: return fields.Encode(s[0], s[1], fields.one, fields.zero, scale | Dot);
        default: return fields.Encode(s[0], fields.zero, s[1], fields.zero, scale);
    }
}

constexpr uint32_t KeptAlpha = EncodePart(Alpha, PassOn, 0);
constexpr uint32_t Texel[2] = {Texture * 4, (Texture + 1) * 4}, Before = Previous * 4;

constexpr uint32_t Modulated[2] = {Color.Encode(Before, Color.zero, Texel[0], Color.zero),
                                   Color.Encode(Before, Color.zero, Texel[1], Color.zero)};
constexpr uint32_t Added[2] = {Color.Encode(Before, Texel[0], Color.one, Color.zero),
                               Color.Encode(Before, Texel[1], Color.one, Color.zero)};
constexpr uint32_t Replaced = Color.Encode(Texel[0], Color.zero, Color.one, Color.zero);
constexpr uint32_t ProductOfTexels = Color.Encode(Texel[0], Color.zero, Texel[1], Color.zero);

// The second unit often finds room in the first one's stage.
constexpr struct {
    uint32_t first, second, joined;
} Joints[] = {
    {Added[0], Modulated[1], Color.Encode(Before, Texel[0], Texel[1], Color.zero)},
    {Replaced, Modulated[1], ProductOfTexels},
    {Modulated[0], Added[1], Color.Encode(Before, Color.zero, Texel[0], Texel[1])},
    {Replaced, Added[1], Color.Encode(Texel[0], Texel[1], Color.one, Color.zero)},
};

}  // namespace

// Only where the first leaves alpha alone.
static bool JoinStages(const GLContext* context, uint32_t (&first)[4], const uint32_t (&second)[4]) {
    if (first[1] == KeptAlpha) {
        for (const auto& joint : Joints) {
            if (first[0] == joint.first && second[0] == joint.second) {
                first[0] = joint.joined;
                first[1] = second[1];
                return true;
            }
        }
    }
    if (context->applicationId == AppQuake3 && second[0] == Modulated[1] && second[1] == KeptAlpha) {
        first[0] = ProductOfTexels;  // its colours are white there
        return true;
    }
    return false;
}

// The last stage adds the secondary colour; where it has no room, or would scale it, one more does.
static int AddSecondary(StageWords* stages, int count) {
    constexpr uint32_t shift = 32 - 4 * Color.width, field = 63 << shift, operation = (1 << shift) - 1;
    if ((stages[count - 1].words[0] & (field | operation)) != Color.zero << shift) {
        stages[count++] = {{EncodePart(Color, PassOn, 0), KeptAlpha}};
    }
    uint32_t& word = stages[count - 1].words[0];
    word = (word & ~field) | Secondary * Color.operands << shift;
    return count;
}

int EncodeStages1024(const GLContext* context, const TextureStage* stages, int count, StageWords* out) {
    int encoded = 0;
    for (int i = 0; i < count; ++i) {
        const TextureStage& stage = stages[i];
        out[encoded] = {{EncodePart(Color, stage.color, stage.unit), EncodePart(Alpha, stage.alpha, stage.unit)}};
        encoded += i != 1 || !JoinStages(context, out[0].words, out[1].words);
    }
    return context->hw.built.enable1 & ENABLE1_SECONDARY_COLOR ? AddSecondary(out, encoded) : encoded;
}
