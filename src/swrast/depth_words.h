// The forms of stored depths, for loops over one of them: with a constant form nothing is left to decide.
#pragma once

#include <bit>

#include "swrast/state.h"

// Of the floats; the others have no exponent.
struct DepthFloat {
    int exponentBits, mantissaBits;
};
constexpr DepthFloat FloatOf(DepthWords words) {
    switch (words) {
        case DepthWords::Float7_19: return {7, 19};
        case DepthWords::Float7_17Stencil: return {7, 17};
        case DepthWords::Float5_19Stencil: return {5, 19};
        default: return {};
    }
}

// The bits of a fragment's depth that a fraction of so few bits leaves out.
constexpr int DepthShift(DepthWords words) {
    return words == DepthWords::Integer16 ? 16 : words == DepthWords::Integer24Stencil ? 8 : 0;
}

// The largest depth of a fragment.
constexpr uint32_t LargestZ(DepthWords words) {
    return 0xFFFFFFFF >> DepthShift(words) << DepthShift(words);
}

// The bits of an element that hold the depth.
constexpr uint32_t DepthMask(DepthWords words) {
    switch (words) {
        case DepthWords::Integer16: return 0xFFFF;
        case DepthWords::Integer24Stencil:
        case DepthWords::Float7_17Stencil:
        case DepthWords::Float5_19Stencil: return 0xFFFFFF;
        default: return 0xFFFFFFFF;
    }
}

constexpr bool HasStencil(DepthWords words) {
    return DepthMask(words) == 0xFFFFFF;
}

// The upper half of a double, its exponent counted from the least that a small float can have.
constexpr uint32_t LeastExponent(DepthFloat format) {
    return uint32_t(1023 - (1 << (format.exponentBits - 1))) << 20;
}

// The leading bits of the value; 0 for what is too small.
constexpr uint32_t EncodeFloat(double depth, DepthFloat format) {
    const auto high = uint32_t(std::bit_cast<uint64_t>(depth) >> 32);
    const uint32_t least = LeastExponent(format);
    return high < least ? 0 : (high - least) >> (20 - format.mantissaBits);
}
constexpr float DecodeFloat(uint32_t stored, DepthFloat format) {
    const auto least = uint32_t(127 - (1 << (format.exponentBits - 1))) << 23;
    return std::bit_cast<float>(stored == 0 ? 0 : (stored << (23 - format.mantissaBits)) + least);
}

// A fragment's depth, a 32-bit fraction whose last value stands for 1, as spans have it: from 0 to 2^32.
constexpr double SpanDepth(uint32_t z) {
    return z == 0xFFFFFFFF ? 4294967296.0 : z;
}
// The same as an element holds it.
constexpr uint32_t StoredDepth(DepthWords words, uint32_t z) {
    const DepthFloat format = FloatOf(words);
    if (!format.exponentBits) {
        return z >> DepthShift(words);
    }
    return EncodeFloat(SpanDepth(z) / 4294967296.0, format);
}

// An element as a depth from 0 to 1.
constexpr double UnitDepth(DepthWords words, uint32_t stored) {
    const DepthFloat format = FloatOf(words);
    stored &= DepthMask(words);
    return format.exponentBits ? DecodeFloat(stored, format) : double(stored) / DepthMask(words);
}
