// Colours as the pixels of a buffer hold them.
#pragma once

#include <algorithm>

#include "swrast/state.h"

// The order in which pixels gain a level by dithering, indexed by (x & 3) + 4 * (y & 3) of the window position.
constexpr uint8_t BayerDither4x4[16] = {0, 8, 2, 10, 12, 4, 14, 6, 3, 11, 1, 9, 15, 7, 13, 5};

// What dithering adds to a component before it is rounded.
inline float DitherOffset(int x, int y) {
    return float(2 * BayerDither4x4[(x & 3) + 4 * (y & 3)] + 1) / 32 - 0.5f;
}

// To the nearest integer that the channel holds; a NaN gives 0.
inline uint32_t RoundComponent(float value, float maximum) {
    return uint32_t(int32_t(std::min(std::max(0.0f, value), maximum) + 0.5f));
}

// Of a colour in the buffer's units, without its alpha.
inline uint32_t PackPixel(const SwColorBuffer& buffer, const float color[4], float dither = 0) {
    return RoundComponent(color[0] + dither, buffer.max[0]) << buffer.redShift |
           RoundComponent(color[1] + dither, buffer.max[1]) << buffer.greenShift |
           RoundComponent(color[2] + dither, buffer.max[2]) << buffer.blueShift;
}
