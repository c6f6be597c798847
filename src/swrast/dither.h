// Ordered dithering.
#pragma once

#include <cstdint>

// Indexed by (x & 3) + 4 * (y & 3) of the window position.
constexpr uint8_t BayerDither4x4[16] = {0, 8, 2, 10, 12, 4, 14, 6, 3, 11, 1, 9, 15, 7, 13, 5};

// What a component gains at a pixel before it is rounded to the nearest integer.
inline float DitherOffset(int x, int y) {
    return float(2 * BayerDither4x4[(x & 3) + 4 * (y & 3)] + 1) / 32 - 0.5f;
}
