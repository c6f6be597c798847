// From the rows of an image in memory to rows of floats.
#include <array>
#include <utility>

#include "pixel/packed_types.h"
#include "pixel/pixel.h"
#include "pixel/span_steps.h"
#include "pixel/stored_elements.h"

static constexpr float UnitPer8 = 1 / 255.0f, UnitPer16 = 1 / 65535.0f, UnitPer32 = 1 / float(LargestOf32Bits);

// ---- Stored elements -----------------------------------------------------------------------------------------------

// Takes the pixels that minification leaves over, one for each entry of the run table.
template <class T, bool Swap> static void SkipElements(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const uint8_t*>(in);
    auto* to = static_cast<uint8_t*>(out);
    const int size = span->src.groupBytes;
    span->count = span->columns.count;
    for (int column = 0; column < span->count; ++column) {
        for (int i = 0; i < size; i += int(sizeof(T))) {
            CopyElement<T, Swap>(from + int64_t(span->runTable[column]) * size + i, to);
            to += sizeof(T);
        }
    }
}

SpanModifier FindPrepareStep(bool swap, bool misaligned, bool skip, int elementBytes) {
    constexpr auto src = &PixelSpanInfo::src;
    if (skip) {
        return elementBytes == 1   ? SkipElements<uint8_t, false>
               : elementBytes == 2 ? swap ? SkipElements<uint16_t, true> : SkipElements<uint16_t, false>
               : swap ? SkipElements<uint32_t, true>
                                   : SkipElements<uint32_t, false>;
    }
    if (swap) {
        return elementBytes == 2 ? CopyElements<uint16_t, true, src> : CopyElements<uint32_t, true, src>;
    }
    return misaligned ? CopyElements<uint8_t, false, src> : nullptr;
}

// ---- Elements to floats --------------------------------------------------------------------------------------------

template <class T> static float ToColor(T value) {
    constexpr double unit = sizeof(T) == 1 ? UnitPer8 : sizeof(T) == 2 ? UnitPer16 : UnitPer32;
    return float((std::is_signed_v<T> ? 2.0 * value + 1 : double(value)) * unit);
}

static constexpr auto ByteRamp = [] {
    std::array<float, 256> ramp{};
    for (int i = 0; i < 256; ++i) {
        ramp[size_t(i)] = float(double(UnitPer8) * i);
    }
    return ramp;
}();
template <> float ToColor<uint8_t>(uint8_t value) {
    return ByteRamp[value];
}

template <class T> static void UnpackColors(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const T* from = static_cast<const T*>(in);
    auto* to = static_cast<float*>(out);
    const int count = span->count * span->src.elements;
    for (int i = 0; i < count; ++i) {
        to[i] = ToColor(from[i]);
    }
}

template <class T> static void UnpackIndexes(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const T* from = static_cast<const T*>(in);
    auto* to = static_cast<float*>(out);
    for (int i = 0; i < span->count; ++i) {
        to[i] = float(from[i]);
    }
}

static void UnpackDepth24(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const uint32_t*>(in);
    auto* to = static_cast<float*>(out);
    for (int i = 0; i < span->count; ++i) {
        to[i] = float(from[i] / 16777215.0);
    }
}

template <int Index> static void UnpackPacked(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    constexpr const PackedType& packed = PackedTypes[Index];
    const auto* from = static_cast<const PackedWord<Index>*>(in);
    auto* to = static_cast<float*>(out);
    for (int i = 0; i < span->count; ++i) {
        for (int c = 0; c < packed.count; ++c) {
            *to++ = float((from[i] >> packed.field[c].shift & packed.field[c].Max()) * (1.0 / packed.field[c].Max()));
        }
    }
}

// The pixels of a bitmap, one bit each. `Stepped`: those that minification leaves over.
template <bool Stepped> static void UnpackBits(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const uint8_t*>(in);
    auto* to = static_cast<float*>(out);
    const int flip = span->src.lsbFirst ? 0 : 7;
    if (Stepped) {
        span->count = span->columns.count;
    }
    for (int i = 0; i < span->count; ++i) {
        const int64_t bit = int64_t(Stepped ? span->runTable[i] : i) + span->src.bitOffset;
        to[i] = from[bit >> 3] >> ((bit & 7) ^ flip) & 1 ? 1.0f : 0.0f;
    }
}

template <int... Index> static SpanModifier PackedUnpacker(int index, std::integer_sequence<int, Index...>) {
    static constexpr SpanModifier steps[] = {UnpackPacked<Index>...};
    return steps[index];
}

SpanModifier FindUnpackStep(GLenum format, GLenum type, bool stepped) {
    if (type == GL_BITMAP) {
        return stepped ? UnpackBits<true> : UnpackBits<false>;
    }
    if (const int packed = FindPackedType(type); packed >= 0) {
        return PackedUnpacker(packed, std::make_integer_sequence<int, PackedTypeCount>());
    }
    // From GL_BYTE to GL_UNSIGNED_INT.
    static constexpr SpanModifier steps[6][2] = {
        {UnpackColors<int8_t>, UnpackIndexes<int8_t>},   {UnpackColors<uint8_t>, UnpackIndexes<uint8_t>},
        {UnpackColors<int16_t>, UnpackIndexes<int16_t>}, {UnpackColors<uint16_t>, UnpackIndexes<uint16_t>},
        {UnpackColors<int32_t>, UnpackIndexes<int32_t>}, {UnpackColors<uint32_t>, UnpackIndexes<uint32_t>},
    };
    if (format == GL_DEPTH_COMPONENT24 && type == GL_UNSIGNED_INT) {
        return UnpackDepth24;
    }
    const bool index = format == GL_COLOR_INDEX || format == GL_STENCIL_INDEX;
    return type >= GL_BYTE && type <= GL_UNSIGNED_INT ? steps[type - GL_BYTE][index] : nullptr;
}

// ---- Components to R, G, B, A --------------------------------------------------------------------------------------

template <int Index, bool ToBuffer>
static void ExpandColors(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    constexpr const ColorFormat& format = ColorFormats[Index];
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    float scale[4] = {1, 1, 1, 1};
    if (ToBuffer) {
        memcpy(scale, context->buffers.front.max, sizeof scale);
    }
    const float missing[4] = {0, 0, 0, scale[3]};
    for (int i = 0; i < span->count; ++i, from += format.count, to += 4) {
        for (int c = 0; c < 4; ++c) {
            to[c] = format.from[c] < 0 ? missing[c] : from[format.from[c]] * scale[c];
        }
    }
}

template <int... Index> static SpanModifier Expander(int index, bool toBuffer, std::integer_sequence<int, Index...>) {
    static constexpr SpanModifier steps[][2] = {{ExpandColors<Index, false>, ExpandColors<Index, true>}...};
    return steps[index][toBuffer];
}

SpanModifier FindExpandStep(GLenum format, bool toBuffer) {
    const int index = FindColorFormat(format);
    if (index < 0 || (format == GL_RGBA && !toBuffer)) {
        return nullptr;
    }
    return Expander(index, toBuffer, std::make_integer_sequence<int, ColorFormatCount>());
}
