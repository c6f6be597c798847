// From a run of neighbouring pixels of a primitive to the surfaces: shading, tests, blending, writing.
#pragma once

#include <cstdint>

#include "card/combiner.h"
#include "card/draw_state.h"
#include "card/run.h"
#include "card/texture.h"

namespace Card {

// The memory of a surface that a primitive may touch. A window's pixel 0, 0 may lie outside the screen.
struct Target {
    uint8_t* origin;  // of pixel 0, 0
    uint32_t pitch;
    int32_t first, end;  // the surface's bytes, from there
};

// One set of surfaces for each eye.
struct Output {
    Target color, depth;
};

struct Drawing {
    DrawState state;
    Output outputs[2];
    int outputCount;
    int unitCount;
    TextureUnit units[TextureUnits];
    bool combines;
    Combiner combiner;
};

// Finds the surfaces behind a state; false, with the fault reported, when one is not there.
bool PrepareDrawing(const DrawState& state, Drawing* drawing);

// Does the depth and stencil tests unless a colour decides before them. False when no pixel is left; otherwise the
// caller fills in the colours and calls FinishRun.
bool TestEarly(Drawing& drawing, Run& run);
void FinishRun(Drawing& drawing, Run& run);

// Gives neighbouring pixels of 1, 2 or 4 bytes one value.
void FillPixels(uint8_t* first, uint32_t count, int bytesPerPixel, uint32_t value);

// True when pixels of one colour all come out alike, whatever the surface holds.
bool WritesPlainly(const Drawing& drawing);
// Repeats the first pixel of a run over the others.
void RepeatFirst(Drawing& drawing, const Run& run);

}  // namespace Card
