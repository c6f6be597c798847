#include "card/combiner.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

#include "card/machine.h"
#include "device/registers.h"

namespace Card {

namespace {

uint8_t Source(StageSource first, uint32_t index = 0) {
    return static_cast<uint8_t>(static_cast<uint32_t>(first) + index);
}

constexpr StageArgument Zero = {static_cast<uint8_t>(StageSource::Zero)};
constexpr StageArgument One = {static_cast<uint8_t>(StageSource::One)};

// ---- Family 1024: (A + B) x C + D or (A - B) x C + D

// Groups of four codes: the colour, its inverse, the alpha, its inverse. The constants stand below the groups.
StageArgument ColorArgument1024(uint32_t code) {
    constexpr StageSource Groups[] = {StageSource::Half,    StageSource::Zero,      StageSource::Constant0,
                                      StageSource::Primary, StageSource::Secondary, StageSource::Previous,
                                      StageSource::Texture0};
    if (code < 8) {
        return {Source(code == 4 ? StageSource::One : code == 5 ? StageSource::Zero : StageSource::Half), false, false};
    }
    const uint32_t group = code / 4;
    if (group > 7) {
        Fault("unknown source " + Hex(code) + " of a combiner stage");
        return Zero;
    }
    const uint8_t source = group >= 6 ? Source(StageSource::Texture0, group - 6) : Source(Groups[group]);
    return {source, (code & 2) != 0, (code & 1) != 0};
}

StageArgument AlphaArgument1024(uint32_t code) {
    constexpr StageSource Groups[] = {StageSource::Half,    StageSource::One,       StageSource::Constant0,
                                      StageSource::Primary, StageSource::Secondary, StageSource::Previous};
    const uint32_t group = code / 2;
    if (group > 7) {
        Fault("unknown alpha source " + Hex(code) + " of a combiner stage");
        return Zero;
    }
    const uint8_t source = group >= 6 ? Source(StageSource::Texture0, group - 6) : Source(Groups[group]);
    return {source, true, (code & 1) != 0};
}

// The fields stand from the top down, `width` bits each.
template <class Argument> StageFormula DecodeFormula1024(uint32_t word, int width, Argument argument) {
    const auto field = [&](int index) { return argument(Bits(word, 32 - width * (index + 1), width)); };
    StageFormula formula{field(0), field(1), field(2), field(3), One};
    formula.subtract = (word & 3) == 1;
    formula.dot = (word & 3) == 3;
    formula.scale = word & 0x10 ? 2 : word & 8 ? 1 : 0;
    formula.writes = true;
    return formula;
}

// ---- Family 2048: A x B, or A x B + C x D

StageArgument Argument2048(uint32_t code, bool inverted, bool alphaPart) {
    StageArgument argument{Source(StageSource::Zero), alphaPart || (code & 0x20), inverted};
    code &= 0x1F;
    if (code == 3) {
        argument.source = Source(StageSource::Primary);
    } else if (code == 5) {
        argument.source = Source(StageSource::Previous);
    } else if (code >= 6 && code < 10) {
        argument.source = Source(StageSource::Texture0, code - 6);
    } else if (code >= 0x12 && code < 0x1A) {
        argument.source = Source(StageSource::Constant0, code - 0x12);
    } else if (code) {
        Fault("unknown source " + Hex(code) + " of a combiner stage");
    }
    return argument;
}

StageFormula DecodeFormula2048(uint32_t operation, uint32_t sources, bool alphaPart) {
    constexpr uint32_t Dot = 0xCC000000, Known = Dot | 0x11117701;
    if (operation & ~Known) {
        Fault("unknown combiner operation " + Hex(operation));
    }
    // The dot product of colours may go to alpha.
    const bool dot = (operation & Dot) == Dot;
    const auto argument = [&](int shift, int inversion) {
        return Argument2048(Bits(sources, shift, 6), Bit(operation, inversion), alphaPart && !dot);
    };
    StageFormula formula{argument(25, 28), Zero, argument(16, 24), Zero, Zero};
    if (Bit(operation, 14)) {
        formula.d = argument(8, 20);
        formula.e = argument(0, 16);
    }
    formula.dot = dot;
    if (dot) {
        std::swap(formula.b, formula.c);
    }
    formula.minusHalf = Bit(operation, 12);
    formula.scale = Bit(operation, 10) ? 2 : Bit(operation, 9) ? 1 : 0;
    formula.writes = Bit(operation, 0);
    return formula;
}

// ---- Running the stages, two pixels at a time: eight channels of 16 bits

using Pair = __m128i;

// The colours behind each source: one for each pixel, or one for all.
struct Colors {
    const Color* first;
    bool single;
};

Pair Value(const Colors* colors, const StageArgument& argument, int pixel) {
    const Colors& source = colors[argument.source];
    uint32_t word;
    memcpy(&word, source.first, sizeof word);
    const Pair bytes = source.single ? _mm_set1_epi32(static_cast<int>(word))
                                     : _mm_loadl_epi64(reinterpret_cast<const Pair*>(source.first[pixel]));
    Pair value = _mm_unpacklo_epi8(bytes, _mm_setzero_si128());
    if (argument.alpha) {
        value = _mm_shufflehi_epi16(_mm_shufflelo_epi16(value, 0xFF), 0xFF);
    }
    return argument.inverted ? _mm_xor_si128(value, _mm_set1_epi16(255)) : value;
}

// Rounds the product of two values from 0 to 255, divided by 255.
Pair Multiply(Pair a, Pair b) {
    const Pair product = _mm_add_epi16(_mm_mullo_epi16(a, b), _mm_set1_epi16(128));
    return _mm_srli_epi16(_mm_add_epi16(product, _mm_srli_epi16(product, 8)), 8);
}

Pair DotProduct(Pair a, Pair b) {
    const Pair colors = _mm_set_epi16(0, -1, -1, -1, 0, -1, -1, -1), middle = _mm_set1_epi16(255);
    const auto centre = [&](Pair value) {
        return _mm_and_si128(_mm_sub_epi16(_mm_slli_epi16(value, 1), middle), colors);
    };
    alignas(16) int sums[4];
    _mm_store_si128(reinterpret_cast<Pair*>(sums), _mm_madd_epi16(centre(a), centre(b)));
    const auto first = static_cast<short>((sums[0] + sums[1]) / 255);
    const auto second = static_cast<short>((sums[2] + sums[3]) / 255);
    return _mm_set_epi16(second, second, second, second, first, first, first, first);
}

Pair RunFormula(const StageFormula& formula, const Colors* colors, int pixel) {
    const Pair a = Value(colors, formula.a, pixel), b = Value(colors, formula.b, pixel);
    Pair result;
    if (formula.dot) {
        result = DotProduct(a, b);
    } else {
        const Pair c = Value(colors, formula.c, pixel), most = _mm_set1_epi16(255);
        result = formula.subtract ? _mm_sub_epi16(Multiply(a, c), Multiply(b, c))
                                  : Multiply(_mm_min_epi16(_mm_add_epi16(a, b), most), c);
        result = _mm_add_epi16(result, Multiply(Value(colors, formula.d, pixel), Value(colors, formula.e, pixel)));
        result = _mm_sub_epi16(result, _mm_set1_epi16(formula.minusHalf ? 128 : 0));
    }
    return _mm_slli_epi16(result, formula.scale);
}

// The colours may be those that the stage reads as the previous ones.
void RunStage(const Combiner::Stage& stage, const Colors* colors, int count, Color* out) {
    const Pair alpha = _mm_set_epi16(-1, 0, 0, 0, -1, 0, 0, 0);
    for (int i = 0; i < count; i += 2) {
        auto* place = reinterpret_cast<Pair*>(out[i]);
        const Pair old = _mm_unpacklo_epi8(_mm_loadl_epi64(place), _mm_setzero_si128());
        const Pair forColor = stage.color.writes ? RunFormula(stage.color, colors, i) : old;
        const Pair forAlpha = stage.alpha.writes ? RunFormula(stage.alpha, colors, i) : old;
        const Pair result = _mm_or_si128(_mm_andnot_si128(alpha, forColor), _mm_and_si128(alpha, forAlpha));
        _mm_storel_epi64(place, _mm_packus_epi16(result, result));
    }
}

}  // namespace

Combiner DecodeCombiner(int chipFamily) {
    Combiner combiner{};
    const uint32_t count = Bits(RegisterWord(REG_TEX_UNIT), 0, 3);
    if (chipFamily == 2048) {
        combiner.stageCount = static_cast<int>(count) + 1;
        for (uint32_t s = 0; s <= count; ++s) {
            const uint32_t colorWords = REG_STAGE2048 + 8 * s, alphaWords = colorWords + 0x40;
            combiner.stages[s] = {DecodeFormula2048(RegisterWord(colorWords), RegisterWord(colorWords + 4), false),
                                  DecodeFormula2048(RegisterWord(alphaWords), RegisterWord(alphaWords + 4), true)};
        }
        // Constants are stored halved.
        for (uint32_t k = 0; k < 8; ++k) {
            const uint32_t half = RegisterWord(REG_STAGE_GLOBAL + 4 * k);
            for (int shift = 0; shift < 32; shift += 8) {
                combiner.constants[k] |= std::min((half >> shift & 0xFF) * 2, 255u) << shift;
            }
        }
        return combiner;
    }
    combiner.stageCount = count == 4 ? 1 : static_cast<int>(count) + 1;
    combiner.constants[0] = RegisterWord(REG_STAGE_CTL);
    if (combiner.stageCount > 4) {
        Fault(std::to_string(combiner.stageCount) + " combiner stages");
        combiner.stageCount = 4;
    }
    for (uint32_t s = 0; s < static_cast<uint32_t>(combiner.stageCount); ++s) {
        combiner.stages[s] = {DecodeFormula1024(RegisterWord(REG_STAGE_COLOR + 4 * s), 6, ColorArgument1024),
                              DecodeFormula1024(RegisterWord(REG_STAGE_ALPHA + 4 * s), 5, AlphaArgument1024)};
    }
    return combiner;
}

void Combine(const Combiner& combiner, Run& run) {
    const Color zero = {0, 0, 0, 0}, half = {128, 128, 128, 128}, one = {255, 255, 255, 255};
    Color previous[RunLimit], constants[8];
    memcpy(constants, combiner.constants, sizeof constants);
    memcpy(previous, run.color, static_cast<size_t>(run.count) * 4);
    Colors colors[StageSourceCount] = {{&zero, true},      {&half, true},          {&one, true},
                                       {run.color, false}, {run.secondary, false}, {previous, false}};
    for (int i = 0; i < 4; ++i) {
        colors[Source(StageSource::Texture0) + i] = {run.texels[i], false};
    }
    for (int i = 0; i < 8; ++i) {
        colors[Source(StageSource::Constant0) + i] = {&constants[i], true};
    }
    for (int s = 0; s < combiner.stageCount; ++s) {
        RunStage(combiner.stages[s], colors, run.count, previous);
    }
    memcpy(run.color, previous, static_cast<size_t>(run.count) * 4);
}

}  // namespace Card
