// Fills rows with one pixel.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <cstdint>

using Block = __m128i;

template <int Count> inline void StoreBlocks(uint8_t* at, Block block) {
#pragma GCC unroll 16
    for (int i = 0; i < Count; ++i) {
        _mm_storeu_si128(reinterpret_cast<Block*>(at) + i, block);
    }
}

// Fills up to twice so many blocks from both ends; where they overlap they agree.
template <int Count> inline void FillRest(uint8_t* at, uint8_t* end, Block block) {
    if constexpr (Count > 0) {
        if (end - at < Count * 16) {
            return FillRest<Count / 2>(at, end, block);
        }
        StoreBlocks<Count>(at, block);
    }
    StoreBlocks<Count == 0 ? 1 : Count>(end - (Count == 0 ? 1 : Count) * 16, block);
}

template <class Pixel> inline void FillRow(Pixel* row, int length, Pixel pixel) {
    constexpr int perBlock = 16 / sizeof(Pixel);
    if (length < perBlock) {
        std::fill_n(row, length, pixel);
        return;
    }
    const Block block = sizeof(Pixel) == 2 ? _mm_set1_epi16(short(pixel)) : _mm_set1_epi32(int(pixel));
    auto *at = reinterpret_cast<uint8_t*>(row), *end = reinterpret_cast<uint8_t*>(row + length);
    StoreBlocks<1>(at, block);
    at += 16 - (reinterpret_cast<uintptr_t>(at) & 15);
    for (; end - at >= 256; at += 256) {
        StoreBlocks<16>(at, block);
    }
    FillRest<8>(at, end, block);
}
