/*
 * Turns the combiner registers of two chip families into one kind of formula, and runs these
 * formulas over a run of pixels with SSE2. DecodeCombiner builds the stages, each with a part for
 * colour and a part for alpha. Combine ties every source to its pixels, lets RunStage work through
 * the stages in order, and packs the last result back into the run. Stages pass values on through
 * 16-bit registers, so a value may be negative or above 255 until it is clamped or packed. Pixels
 * go in pairs, so a run with an odd count needs room for one more.
 */
#include "card/combiner.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

#include "card/machine.h"
#include "device/registers.h"

namespace Card {

namespace {

// Relies on the textures, and likewise the constants, having consecutive numbers in StageSource.
// The result also serves as an index into the colours of Combine.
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
    // Of the codes below the groups, 4 is one, 5 is zero and the rest are half.
    if (code < 8) {
        return {Source(code == 4 ? StageSource::One : code == 5 ? StageSource::Zero : StageSource::Half)};
    }
    const uint32_t group = code / 4;
    if (group > 7) {
        Fault("unknown source " + Hex(code) + " of a combiner stage");
        return Zero;
    }
    // The last two groups are textures 0 and 1, computed instead of listed.
    const uint8_t source = group >= 6 ? Source(StageSource::Texture0, group - 6) : Source(Groups[group]);
    // Bit 1 picks alpha and bit 0 inverts. Code 23 is group 5 with both bits set: the inverted
    // alpha of the previous result.
    return {source, code & 2 ? Channels::Alpha : Channels::Own, (code & 1) != 0};
}

StageArgument AlphaArgument1024(uint32_t code) {
    constexpr StageSource Groups[] = {StageSource::Half,    StageSource::One,       StageSource::Constant0,
                                      StageSource::Primary, StageSource::Secondary, StageSource::Previous};
    // Alpha codes come in pairs, a value and its inverse. Code 2 is one, so code 3 serves as zero.
    const uint32_t group = code / 2;
    if (group > 7) {
        Fault("unknown alpha source " + Hex(code) + " of a combiner stage");
        return Zero;
    }
    const uint8_t source = group >= 6 ? Source(StageSource::Texture0, group - 6) : Source(Groups[group]);
    return {source, Channels::Alpha, (code & 1) != 0};
}

// The fields stand from the top down, `width` bits each.
template <class Argument> StageFormula DecodeFormula1024(uint32_t word, int width, Argument argument) {
    // With a width of 6 the fields begin at bits 26, 20, 14 and 8, with 5 at bits 27, 22, 17 and
    // 12.
    const auto field = [&](int index) { return argument(Bits(word, 32 - width * (index + 1), width)); };
    // The fifth argument is One, so the last product, D x E, is just D.
    StageFormula formula{field(0), field(1), field(2), field(3), One};
    formula.operation = (word & 3) == 1   ? StageOperation::Subtract
                        : (word & 3) == 3 ? StageOperation::Dot
                                          : StageOperation::Add;
    // The scale is a shift: 1 doubles and 2 quadruples. Bit 4 wins over bit 3.
    formula.scale = word & 0x10 ? 2 : word & 8 ? 1 : 0;
    formula.writes = formula.clamps = true;
    formula.target = Source(StageSource::Previous);
    return formula;
}

// ---- Family 2048: A x B + C x D, A x B - C x D, or C or D as A says

StageArgument Argument2048(uint32_t code, bool inverted, bool alphaPart) {
    // A part may take the other one's channels.
    const Channels channels =
        ((code & 0x20) != 0) == alphaPart ? alphaPart ? Channels::Blue : Channels::Own : Channels::Alpha;
    // Bit 5 of the code has chosen the channels. Set, it gives alpha to the colour part and blue
    // to the alpha part, so code 0x27 is the alpha or the blue of texture 1. Zero stays the source
    // for code 0 and for unknown codes.
    StageArgument argument{Source(StageSource::Zero), channels, inverted};
    code &= 0x1F;
    if (code == 1) {
        argument.source = Source(StageSource::Scratch);
    } else if (code == 3) {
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

// Code 0 is the previous result, 3 the scratch register, and 4 to 7 are the textures, which a
// stage may overwrite for those after it.
uint8_t DecodeTarget(uint32_t code) {
    if (code && code != 3 && code < 4) {
        Fault("unknown target " + Hex(code) + " of a combiner stage");
    }
    return code >= 4 ? Source(StageSource::Texture0, code - 4)
                     : Source(code == 3 ? StageSource::Scratch : StageSource::Previous);
}

StageFormula DecodeFormula2048(uint32_t operation, uint32_t sources, bool alphaPart) {
    constexpr uint32_t Dot = 0xCC000000, Known = Dot | 0x111177E1;
    if (operation & ~Known) {
        Fault("unknown combiner operation " + Hex(operation));
    }
    // The dot product of colours may go to alpha.
    const bool dot = (operation & Dot) == Dot;
    // A dot product in the alpha part reads its arguments as the colour part does, because it
    // needs three channels.
    const auto argument = [&](int shift, int inversion) {
        return Argument2048(Bits(sources, shift, 6), Bit(operation, inversion), alphaPart && !dot);
    };
    // The first product is A x C here, with B left at Zero, so that Add yields A x C + D x E just
    // as it serves the other family.
    StageFormula formula{argument(25, 28), Zero, argument(16, 24), argument(8, 20), argument(0, 16)};
    formula.target = DecodeTarget(Bits(operation, 5, 3));
    formula.writes = Bit(operation, 8);
    formula.clamps = Bit(operation, 0);
    formula.minusHalf = Bit(operation, 12);
    formula.scale = Bit(operation, 10) ? 2 : Bit(operation, 9) ? 1 : 0;
    switch (const uint32_t code = Bits(sources, 22, 3)) {
        // Without a second product, both of its factors become zero.
        case 0: formula.d = formula.e = Zero; break;
        case 2: formula.operation = StageOperation::IfNotNegative; break;
        case 3: break;
        case 4: formula.operation = StageOperation::SubtractLast; break;
        case 5: formula.operation = StageOperation::IfWhite; break;
        default: Fault("unknown formula " + Hex(code) + " of a combiner stage");
    }
    if (dot) {
        formula.operation = StageOperation::Dot;
        // The second factor was decoded into C, but DotProduct is given A and B.
        std::swap(formula.b, formula.c);
    }
    return formula;
}

// ---- Running the stages, two pixels at a time: eight channels of 16 bits

using Pair = __m128i;

// Colours of a run in which stages keep more than bytes.
using Register = int16_t[RunLimit][4];

// The colours behind each source: one for each pixel, or one for all.
struct Colors {
    const Color* first;
    bool single;
    Register* kept = nullptr;  // in place of the others, once a stage has written there
};

Pair Load(const Colors& source, int pixel) {
    if (source.kept) {
        return _mm_load_si128(reinterpret_cast<const Pair*>((*source.kept)[pixel]));
    }
    // A single colour is repeated for both pixels. Otherwise eight bytes, two pixels, are read at
    // once. Unpacking with zero widens each channel to 16 bits.
    uint32_t word;
    memcpy(&word, source.first, sizeof word);
    const Pair bytes = source.single ? _mm_set1_epi32(static_cast<int>(word))
                                     : _mm_loadl_epi64(reinterpret_cast<const Pair*>(source.first[pixel]));
    return _mm_unpacklo_epi8(bytes, _mm_setzero_si128());
}

Pair Value(const Colors* colors, const StageArgument& argument, int pixel) {
    Pair value = Load(colors[argument.source], pixel);
    if (argument.channels == Channels::Alpha) {
        // Copies lane 3 of each pixel, its alpha, to all four lanes. The blue case does the same
        // with lane 0.
        value = _mm_shufflehi_epi16(_mm_shufflelo_epi16(value, 0xFF), 0xFF);
    } else if (argument.channels == Channels::Blue) {
        value = _mm_shufflehi_epi16(_mm_shufflelo_epi16(value, 0), 0);
    }
    // For values from 0 to 255 this is 255 minus the value: 40 becomes 215.
    return argument.inverted ? _mm_xor_si128(value, _mm_set1_epi16(255)) : value;
}

// Rounds the product of two values from 0 to 255, divided by 255.
Pair Multiply(Pair a, Pair b) {
    // Adding the high byte of the product makes up for dividing by 256. 255 x 255 gives 65153,
    // then 65407, and so 255, which still fits 16 unsigned bits. That is why the shifts are
    // logical ones.
    const Pair product = _mm_add_epi16(_mm_mullo_epi16(a, b), _mm_set1_epi16(128));
    return _mm_srli_epi16(_mm_add_epi16(product, _mm_srli_epi16(product, 8)), 8);
}

Pair DotProduct(Pair a, Pair b) {
    const Pair colors = _mm_set_epi16(0, -1, -1, -1, 0, -1, -1, -1), middle = _mm_set1_epi16(255);
    const auto centre = [&](Pair value) {
        // Maps 0 to 255 onto -255 to 255 and clears alpha, which has no share in the product.
        return _mm_and_si128(_mm_sub_epi16(_mm_slli_epi16(value, 1), middle), colors);
    };
    alignas(16) int sums[4];
    // Each pixel yields two sums, blue with green and red with the cleared alpha, so two are added
    // below. Two white pixels give 3 * 65025 / 255 = 765, which is left to the clamp.
    _mm_store_si128(reinterpret_cast<Pair*>(sums), _mm_madd_epi16(centre(a), centre(b)));
    const auto first = static_cast<short>((sums[0] + sums[1]) / 255);
    const auto second = static_cast<short>((sums[2] + sums[3]) / 255);
    // The result fills all four channels, so it can go to colour or to alpha.
    return _mm_set_epi16(second, second, second, second, first, first, first, first);
}

Pair Choose(Pair condition, Pair first, Pair second) {
    return _mm_or_si128(_mm_and_si128(condition, first), _mm_andnot_si128(condition, second));
}

Pair Calculate(const StageFormula& formula, const Colors* colors, int pixel) {
    const auto value = [&](const StageArgument& argument) { return Value(colors, argument, pixel); };
    const auto last = [&] { return Multiply(value(formula.d), value(formula.e)); };
    const Pair a = value(formula.a);
    switch (formula.operation) {
        case StageOperation::Add: {
            // The cap keeps the sum in the range Multiply can take: 200 + 100 counts as 255.
            const Pair sum = _mm_min_epi16(_mm_add_epi16(a, value(formula.b)), _mm_set1_epi16(255));
            return _mm_add_epi16(Multiply(sum, value(formula.c)), last());
        }
        case StageOperation::Subtract: {
            const Pair c = value(formula.c);
            // Each side is multiplied before subtracting, since Multiply cannot take a negative
            // difference. 50 and 100 with C at 255 give -50, to which D x E is added.
            return _mm_add_epi16(_mm_sub_epi16(Multiply(a, c), Multiply(value(formula.b), c)), last());
        }
        case StageOperation::SubtractLast: return _mm_sub_epi16(Multiply(a, value(formula.c)), last());
        case StageOperation::IfNotNegative:
            // Each channel decides for itself. A negative value can come only from a register that
            // an earlier stage wrote without clamping.
            return Choose(_mm_cmpgt_epi16(a, _mm_set1_epi16(-1)), value(formula.d), value(formula.e));
        case StageOperation::IfWhite:
            // A channel of 128 or more takes D, a lower one E.
            return Choose(_mm_cmpgt_epi16(a, _mm_set1_epi16(127)), value(formula.d), value(formula.e));
        default: return DotProduct(a, value(formula.b));
    }
}

Pair RunFormula(const StageFormula& formula, const Colors* colors, int pixel) {
    // The half is taken off before scaling: 192 becomes 64, and with a scale of 1 then 128.
    const Pair centred = _mm_sub_epi16(Calculate(formula, colors, pixel), _mm_set1_epi16(formula.minusHalf ? 128 : 0));
    const Pair result = _mm_slli_epi16(centred, formula.scale);
    return formula.clamps ? _mm_max_epi16(_mm_min_epi16(result, _mm_set1_epi16(255)), _mm_setzero_si128()) : result;
}

void RunStage(const Combiner::Stage& stage, Colors* colors, Register* registers, int count) {
    for (const StageFormula* part : {&stage.color, &stage.alpha}) {
        Colors& target = colors[part->target];
        // A part writes some channels of its target and must keep the others, so the target's
        // present colours are first copied into its register.
        if (part->writes && !target.kept) {
            Register* kept = &registers[part->target - Source(StageSource::Previous)];
            for (int i = 0; i < count; i += 2) {
                _mm_store_si128(reinterpret_cast<Pair*>((*kept)[i]), Load(target, i));
            }
            // Set after the loop, because Load would otherwise read the register that is still
            // being filled.
            target.kept = kept;
        }
    }
    const Pair alpha = _mm_set_epi16(-1, 0, 0, 0, -1, 0, 0, 0), color = _mm_xor_si128(alpha, _mm_set1_epi16(-1));
    const auto store = [&](const StageFormula& formula, int pixel, Pair channels, Pair value) {
        auto* place = reinterpret_cast<Pair*>((*colors[formula.target].kept)[pixel]);
        _mm_store_si128(place, Choose(channels, value, _mm_load_si128(place)));
    };
    for (int i = 0; i < count; i += 2) {
        // Both parts are computed before either is stored, so the alpha part still sees the values
        // from before this stage. Where a part does not write, its value is a filler that is not
        // stored.
        const Pair forColor = stage.color.writes ? RunFormula(stage.color, colors, i) : color;
        const Pair forAlpha = stage.alpha.writes ? RunFormula(stage.alpha, colors, i) : alpha;
        if (stage.color.writes) {
            store(stage.color, i, color, forColor);
        }
        if (stage.alpha.writes) {
            store(stage.alpha, i, alpha, forAlpha);
        }
    }
}

}  // namespace

Combiner DecodeCombiner(int chipFamily) {
    Combiner combiner{};
    const uint32_t count = Bits(RegisterWord(REG_TEX_UNIT), 0, 3);
    if (chipFamily == 2048) {
        combiner.stageCount = static_cast<int>(count) + 1;
        for (uint32_t s = 0; s <= count; ++s) {
            // A stage takes 8 bytes, the operation and then its sources, and the alpha words
            // follow 0x40 after the colour words. Stage 2 has them at 0x10 and 0x50.
            const uint32_t colorWords = REG_STAGE2048 + 8 * s, alphaWords = colorWords + 0x40;
            combiner.stages[s] = {DecodeFormula2048(RegisterWord(colorWords), RegisterWord(colorWords + 4), false),
                                  DecodeFormula2048(RegisterWord(alphaWords), RegisterWord(alphaWords + 4), true)};
        }
        // Constants are stored halved.
        for (uint32_t k = 0; k < 8; ++k) {
            const uint32_t half = RegisterWord(REG_STAGE_GLOBAL + 4 * k);
            for (int shift = 0; shift < 32; shift += 8) {
                // Each byte is doubled by itself: 0x40 becomes 0x80, and 0x80 would be 256 and is
                // held at 255. The bits are added to constants that began as zero.
                combiner.constants[k] |= std::min((half >> shift & 0xFF) * 2, 255u) << shift;
            }
        }
        return combiner;
    }
    // A count of 4 means a single stage here. 0 to 3 mean one to four, and higher counts are cut
    // to four below.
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
    Color constants[8];
    // Copied as bytes, so the lowest byte of a constant becomes the first channel, as in the
    // pixels.
    memcpy(constants, combiner.constants, sizeof constants);
    // RunStage loads and stores with aligned instructions. RunLimit must therefore be even, or
    // every second register would start off a 16-byte boundary.
    alignas(16) Register registers[2 + TextureUnits];  // of Previous and those behind it
    // The entries must stand in the order of StageSource. Previous begins as the run's own colour,
    // so the first stage has something to read there.
    Colors colors[StageSourceCount] = {{&zero, true},          {&half, true},      {&one, true}, {run.color, false},
                                       {run.secondary, false}, {run.color, false}, {&zero, true}};
    for (int i = 0; i < TextureUnits; ++i) {
        colors[Source(StageSource::Texture0) + i] = {run.texels[i], false};
    }
    for (int i = 0; i < 8; ++i) {
        colors[Source(StageSource::Constant0) + i] = {&constants[i], true};
    }
    for (int s = 0; s < combiner.stageCount; ++s) {
        RunStage(combiner.stages[s], colors, registers, run.count);
    }
    const Colors& result = colors[Source(StageSource::Previous)];
    // If no stage wrote to Previous, the run keeps its colour.
    for (int i = 0; result.kept && i < run.count; i += 2) {
        const Pair pixels = Load(result, i);
        // Packing limits to 0 to 255 what a last stage left unclamped. The run's colour is
        // overwritten only now, because Primary reads from it in all the stages.
        _mm_storel_epi64(reinterpret_cast<Pair*>(run.color[i]), _mm_packus_epi16(pixels, pixels));
    }
}

}  // namespace Card
