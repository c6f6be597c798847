// The stages that make a fragment's colour of its own colours and those of the textures.
#pragma once

#include <cstdint>

#include "card/run.h"

namespace Card {

// Where an argument of a stage comes from. `Texture0` and `Constant0` begin rows of four and eight.
enum class StageSource : uint8_t {
    Zero,
    Half,
    One,
    Primary,
    Secondary,
    Previous,
    Scratch,
    Texture0,
    Constant0 = Texture0 + 4
};
constexpr int StageSourceCount = static_cast<int>(StageSource::Constant0) + 8;

enum class Channels : uint8_t { Own, Alpha, Blue };  // the same for all, but for the first

struct StageArgument {
    uint8_t source;  // a StageSource, or one of its row
    Channels channels;
    bool inverted;
};

enum class StageOperation : uint8_t {
    Add,            // (a + b) x c + d x e, where the sum in brackets ends at 1
    Subtract,       // (a - b) x c + d x e
    SubtractLast,   // a x c - d x e
    Dot,            // of a and b, centred at one half
    IfNotNegative,  // a >= 0: d, else e
    IfWhite,        // a > 1/2: d, else e
};

struct StageFormula {
    StageArgument a, b, c, d, e;
    StageOperation operation;
    bool minusHalf;
    int scale;  // 0, 1 or 2: once, twice, four times
    bool writes, clamps;
    uint8_t target;  // Previous, Scratch or a texture, which later stages read; the last two keep numbers below 0
};

struct Combiner {
    int stageCount;
    struct Stage {
        StageFormula color, alpha;
    } stages[8];
    uint32_t constants[8];  // 0xAARRGGBB
};

Combiner DecodeCombiner(int chipFamily);
// Replaces the colours of a run.
void Combine(const Combiner& combiner, Run& run);

}  // namespace Card
