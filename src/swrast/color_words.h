// Colours as the pixels of a buffer hold them.
#pragma once

#include <emmintrin.h>

#include <algorithm>

#include "swrast/runs.h"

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

// Pixels of 3 and 4 bytes have blue first, a channel in each; smaller ones have their channels anywhere.

template <int Bytes> inline uint32_t LoadPixel(const uint8_t* address) {
    uint32_t pixel = 0;
    memcpy(&pixel, address, Bytes);
    return pixel;
}
template <int Bytes> inline void StorePixel(uint8_t* address, uint32_t pixel) {
    memcpy(address, &pixel, Bytes);
}

// The bits of all channels; those beside them are stored as 0.
inline uint32_t ChannelBits(const SwColorBuffer& buffer) {
    return buffer.writeMask | buffer.keepMask;
}

// Each channel as the nearest integer that it holds; a NaN gives 0.
inline __m128i RoundChannels(const SwColorBuffer& buffer, const float color[4], float dither) {
    const __m128 inRange = _mm_min_ps(_mm_max_ps(_mm_loadu_ps(color), __m128{}), _mm_loadu_ps(buffer.max));
    return _mm_cvttps_epi32(_mm_add_ps(inRange, _mm_set1_ps(dither + 0.5f)));
}
// Blue first.
inline __m128i ByteOrder(__m128i channels) {
    return _mm_shuffle_epi32(channels, _MM_SHUFFLE(3, 0, 1, 2));
}

template <int Bytes> inline uint32_t PackPixel(const SwColorBuffer& buffer, const float color[4], float dither) {
    __m128i channels = RoundChannels(buffer, color, dither);
    if (Bytes >= 3) {
        channels = ByteOrder(channels);
        channels = _mm_packs_epi32(channels, channels);
        return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(channels, channels))) & ChannelBits(buffer);
    }
    uint32_t channel[4];
    memcpy(channel, &channels, sizeof channel);
    return channel[0] << buffer.redShift | channel[1] << buffer.greenShift | channel[2] << buffer.blueShift;
}

// Pixels of 4 bytes each.
inline void StoreFourPixels(uint8_t* address, const SwColorBuffer& buffer, const float (*colors)[4],
                            const float dither[4]) {
    auto channels = [&](int i) { return ByteOrder(RoundChannels(buffer, colors[i], dither[i])); };
    const __m128i first = _mm_packs_epi32(channels(0), channels(1)), second = _mm_packs_epi32(channels(2), channels(3));
    const __m128i pixels = _mm_and_si128(_mm_packus_epi16(first, second), _mm_set1_epi32(int(ChannelBits(buffer))));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(address), pixels);
}

template <int Bytes> inline Quad UnpackPixel(const SwColorBuffer& buffer, uint32_t pixel) {
    if (Bytes >= 3) {
        const uint32_t bytes = pixel | ~ChannelBits(buffer);
        const __m128 channels = Widen(Load<TexelBytes>(&bytes));
        return _mm_shuffle_ps(channels, channels, _MM_SHUFFLE(3, 0, 1, 2));
    }
    auto channel = [=](int shift, int maximum) { return float(pixel >> shift & uint32_t(maximum)); };
    return Quad{channel(buffer.redShift, buffer.redMax), channel(buffer.greenShift, buffer.greenMax),
                channel(buffer.blueShift, buffer.blueMax), buffer.max[3]};
}

// Of a buffer whose format isn't known beforehand.
inline uint32_t PackPixel(const SwColorBuffer& buffer, const float color[4]) {
    return ChannelBits(buffer) > 0xFFFF ? PackPixel<4>(buffer, color, 0) : PackPixel<2>(buffer, color, 0);
}
