// From a run of neighbouring pixels of a primitive to the surfaces: shading, tests, blending, writing.
#pragma once

#include <cstdint>

#include "card/draw_state.h"

namespace Card {

// The memory of a surface that a primitive may touch.
struct Target {
    uint8_t* start;  // of pixel 0, 0
    uint32_t pitch;
    uint32_t room;  // bytes from there to the end of the surface
};

// One set of surfaces for each eye.
struct Output {
    Target color, depth;
};

struct Drawing {
    DrawState state;
    Output outputs[2];
    int outputCount;
};

// Finds the surfaces behind a state; false, with the fault reported, when one is not there.
bool PrepareDrawing(const DrawState& state, Drawing* drawing);

constexpr int RunLimit = 128;

// Colours stand as bytes in the order blue, green, red, alpha: the order of a colour word in memory.
using Color = uint8_t[4];

struct Run {
    int x, y, count;
    float depth[RunLimit];     // 0 to 1
    float distance[RunLimit];  // from the eye, for fog of each pixel
    Color color[RunLimit];
    Color secondary[RunLimit];  // with the fog factor in place of alpha
    uint8_t live[2][RunLimit];  // for each output; set by TestEarly
};

// Does the depth and stencil tests unless a colour decides before them. False when no pixel is left; otherwise the
// caller fills in the colours and calls FinishRun.
bool TestEarly(Drawing& drawing, Run& run);
void FinishRun(Drawing& drawing, Run& run);

// True when pixels of one colour all come out alike, whatever the surface holds.
bool WritesPlainly(const DrawState& state);
// Repeats the first pixel of a run over the others.
void RepeatFirst(Drawing& drawing, const Run& run);

}  // namespace Card
