// Depths from 0 to 1 as depth buffers hold them, and back.
#include "swrast/depth_words.h"

#include <algorithm>

#include "swrast/swrast.h"

uint32_t WindowZ(DepthWords words, double depth) {
    const uint32_t largest = LargestZ(words);
    // Once a float has held them, half of the 16-bit depths are a little smaller than they were.
    const double lost = words == DepthWords::Integer16 ? 256 : 0;
    return std::min(Truncate<uint32_t>(depth * float(largest) + lost), largest);
}

uint32_t EncodeDepth(DepthWords words, double depth) {
    const DepthFloat format = FloatOf(words);
    return format.exponentBits ? EncodeFloat(std::min(std::max(0.0f, float(depth)), 1.0f), format)
                               : WindowZ(words, depth) >> DepthShift(words);
}

double DecodeDepth(DepthWords words, uint32_t stored) {
    return UnitDepth(words, stored);
}
