// Colours as the pixels of a buffer hold them.
#pragma once

#include <algorithm>

#include "swrast/state.h"

// A component of a colour in the buffer's units, to the nearest integer that the channel holds; a NaN gives 0.
inline uint32_t RoundComponent(float value, float maximum) {
    return uint32_t(int32_t(std::min(std::max(0.0f, value), maximum) + 0.5f));
}

inline uint32_t PackPixel(const SwColorBuffer& buffer, const float color[4]) {
    return RoundComponent(color[0], buffer.max[0]) << buffer.redShift |
           RoundComponent(color[1], buffer.max[1]) << buffer.greenShift |
           RoundComponent(color[2], buffer.max[2]) << buffer.blueShift;
}
