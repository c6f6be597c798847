// A run of neighbouring pixels of a primitive on its way to the surfaces.
#pragma once

#include <cstdint>

namespace Card {

constexpr int RunLimit = 128;
constexpr int TextureUnits = 4;

// Colours stand as bytes in the order blue, green, red, alpha: the order of a colour word in memory.
using Color = uint8_t[4];

struct Run {
    int x, y, count;
    double depth[RunLimit];    // 0 to 1
    float distance[RunLimit];  // from the eye, for fog of each pixel
    Color color[RunLimit];
    Color secondary[RunLimit];  // with the fog factor in place of alpha
    Color texels[TextureUnits][RunLimit];
    uint8_t live[2][RunLimit];  // for each output; set by TestEarly
};

}  // namespace Card
