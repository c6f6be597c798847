// From rows of floats to the rows of an image in memory.
#include <emmintrin.h>

#include <algorithm>
#include <utility>

#include "pixel/packed_types.h"
#include "pixel/pixel.h"
#include "pixel/span_steps.h"
#include "pixel/stored_elements.h"

// ---- R, G, B, A to the components of a format ----------------------------------------------------------------------

template <int Index, bool FromBuffer>
static void SelectColors(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    constexpr const ColorFormat& format = ColorFormats[Index];
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    const float* inverseMax = context->buffers.front.inverseMax;
    for (int i = 0; i < span->count; ++i, from += 4) {
        for (int c = 0; c < format.count; ++c) {
            const int channel = format.ChannelOf(c);
            *to++ = FromBuffer ? from[channel] * inverseMax[channel] : from[channel];
        }
    }
}

void NormalizeSpanRgba(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    SelectColors<FindColorFormat(GL_RGBA), true>(context, span, in, out);
}

template <bool Alpha> static void SumLuminance(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    const float* inverseMax = context->buffers.front.inverseMax;
    for (int i = 0; i < span->count; ++i, from += 4) {
        *to++ = std::min(from[1] * inverseMax[1] + from[0] * inverseMax[0] + from[2] * inverseMax[2], 1.0f);
        if (Alpha) {
            *to++ = from[3] * inverseMax[3];
        }
    }
}

template <int... Index> static SpanModifier Selector(int index, bool fromBuffer, std::integer_sequence<int, Index...>) {
    static constexpr SpanModifier steps[][2] = {{SelectColors<Index, false>, SelectColors<Index, true>}...};
    return steps[index][fromBuffer];
}

SpanModifier FindSelectStep(GLenum format, bool fromBuffer, bool sum) {
    if (sum && fromBuffer && (format == GL_LUMINANCE || format == GL_LUMINANCE_ALPHA)) {
        return format == GL_LUMINANCE ? SumLuminance<false> : SumLuminance<true>;
    }
    const int index = FindColorFormat(format);
    if (index < 0 || (format == GL_RGBA && !fromBuffer)) {
        return nullptr;
    }
    return Selector(index, fromBuffer, std::make_integer_sequence<int, ColorFormatCount>());
}

// ---- Clamping ------------------------------------------------------------------------------------------------------

// A NaN passes unchanged.
static void ClampFloats(int count, const void* in, void* out, float max) {
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    for (int i = 0; i < count; ++i) {
        to[i] = std::clamp(from[i], 0.0f, max);
    }
}

void ClampSourceSpanUnit(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    ClampFloats(span->count * span->src.elements, in, out, 1);
}
void ClampSpanUnit(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    ClampFloats(span->count * span->dst.elements, in, out, 1);
}
void ClampSpanNonNegative(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    ClampFloats(span->count * span->dst.elements, in, out, std::numeric_limits<float>::infinity());
}

// ---- Floats to elements --------------------------------------------------------------------------------------------

template <class T> static T FromColor(float value) {
    constexpr double scale = sizeof(T) == 1 ? 255.0 : sizeof(T) == 2 ? 65535.0 : LargestOf32Bits;
    if constexpr (std::is_signed_v<T>) {
        return T(Truncate<int32_t>(std::floor(value * scale * 0.5)));
    } else if constexpr (sizeof(T) == 4) {
        return Truncate<uint32_t>(value * scale + 0.5);
    } else {
        return T(Truncate<int32_t>(value * scale + 0.5));
    }
}

// Truncates four values, each times a scale, which is also the largest result.
static __m128i TruncateFour(const float* values, double scale, double offset) {
    const auto two = [=](__m128 pair) {
        const __m128d scaled = _mm_cvtps_pd(pair) * scale + offset;
        return _mm_cvttpd_epi32(_mm_min_pd(_mm_max_pd(scaled, __m128d{}), _mm_set1_pd(scale)));
    };
    const __m128 four = _mm_loadu_ps(values);
    return _mm_unpacklo_epi64(two(four), two(_mm_movehl_ps(four, four)));
}

template <class T> static void PackColors(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const float*>(in);
    T* to = static_cast<T*>(out);
    const int count = span->count * span->dst.elements;
    int i = 0;
    for (; std::is_same_v<T, uint16_t> && i + 4 <= count; i += 4) {
        const __m128i words = _mm_slli_epi32(TruncateFour(from + i, 65535, 0.5), 16);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to + i), _mm_packs_epi32(_mm_srai_epi32(words, 16), __m128i{}));
    }
    for (; i < count; ++i) {
        to[i] = FromColor<T>(from[i]);
    }
}

// Signed types keep the value positive.
template <class T> static void PackIndexes(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const float*>(in);
    T* to = static_cast<T*>(out);
    for (int i = 0; i < span->count; ++i) {
        to[i] = T(Truncate<int64_t>(from[i]) & std::numeric_limits<T>::max());
    }
}

// Cut, not rounded. The little that is added brings back each value that was unpacked from as many bits.
static uint32_t PackField(const PackedField& field, float value) {
    const float scaled = field.bits == 1 ? value : value * float(field.Max()) + 0x1p-10f;
    return (uint32_t(Truncate<int32_t>(scaled)) & field.Max()) << field.shift;
}

template <int Index> static void PackPacked(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    constexpr const PackedType& packed = PackedTypes[Index];
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<PackedWord<Index>*>(out);
    for (int i = 0; i < span->count; ++i) {
        uint32_t word = packed.fixedBits;
        for (int c = 0; c < packed.count; ++c) {
            word |= PackField(packed.field[c], *from++);
        }
        to[i] = PackedWord<Index>(word);
    }
}

// Unsigned integers of 32 bits may have brought a little more than 1.
static void PackDepth24(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    constexpr uint32_t largest = 0xFFFFFF;
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<uint32_t*>(out);
    int i = 0;
    for (; i + 4 <= span->count; i += 4) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to + i), TruncateFour(from + i, largest, 0));
    }
    for (; i < span->count; ++i) {
        to[i] = std::min(Truncate<uint32_t>(from[i] * double(largest)), largest);
    }
}

// Bits around those of the row keep their values.
static void PackBits(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<uint8_t*>(out);
    const int flip = span->dst.lsbFirst ? 0 : 7;
    for (int i = 0; i < span->count; ++i) {
        const int bit = i + span->dst.bitOffset;
        SetBits(to[bit >> 3], 1u << ((bit & 7) ^ flip), Truncate<int32_t>(from[i]) & 1);
    }
}

template <int... Index> static SpanModifier PackedPacker(int index, std::integer_sequence<int, Index...>) {
    static constexpr SpanModifier steps[] = {PackPacked<Index>...};
    return steps[index];
}

SpanModifier FindPackStep(GLenum format, GLenum type) {
    if (type == GL_BITMAP) {
        return PackBits;
    }
    if (const int packed = FindPackedType(type); packed >= 0) {
        return PackedPacker(packed, std::make_integer_sequence<int, PackedTypeCount>());
    }
    // From GL_BYTE to GL_UNSIGNED_INT.
    static constexpr SpanModifier steps[6][2] = {
        {PackColors<int8_t>, PackIndexes<int8_t>},   {PackColors<uint8_t>, PackIndexes<uint8_t>},
        {PackColors<int16_t>, PackIndexes<int16_t>}, {PackColors<uint16_t>, PackIndexes<uint16_t>},
        {PackColors<int32_t>, PackIndexes<int32_t>}, {PackColors<uint32_t>, PackIndexes<uint32_t>},
    };
    if (format == GL_DEPTH_COMPONENT24 && type == GL_UNSIGNED_INT) {
        return PackDepth24;
    }
    const bool index = format == GL_COLOR_INDEX || format == GL_STENCIL_INDEX;
    return type >= GL_BYTE && type <= GL_UNSIGNED_INT ? steps[type - GL_BYTE][index] : nullptr;
}

int PackedComponents(GLenum type) {
    const int packed = FindPackedType(type);
    return packed < 0 ? 0 : PackedTypes[packed].count;
}

SpanModifier FindStoreStep(bool swap, bool misaligned, int elementBytes) {
    constexpr auto dst = &PixelSpanInfo::dst;
    if (swap) {
        return elementBytes == 2 ? CopyElements<uint16_t, true, dst> : CopyElements<uint32_t, true, dst>;
    }
    return misaligned ? CopyElements<uint8_t, false, dst> : nullptr;
}
