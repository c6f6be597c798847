// Rows of bytes and shorts straight into the layout of another image: what most textures need.
#include <algorithm>
#include <utility>

#include "pixel/packed_types.h"
#include "pixel/span_steps.h"

void CopySpanBytes(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    memcpy(out, in, size_t(span->count) * size_t(span->src.groupBytes));
}

// From pixels of N components of type T, blue first or not, to one word of a packed type. One component is luminance,
// two are luminance and alpha. Keeps the leading bits.
template <class T, int N, bool BlueFirst, int Packed>
static void ConvertToPacked(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    constexpr const PackedType& packed = PackedTypes[Packed];
    const T* from = static_cast<const T*>(in);
    auto* to = static_cast<PackedWord<Packed>*>(out);
    constexpr int red = BlueFirst ? 2 : 0, green = N < 3 ? 0 : 1, blue = N < 3 || BlueFirst ? 0 : 2;
    constexpr int place[4] = {red, green, blue, N - 1};
    for (int i = 0; i < span->count; ++i, from += N) {
        uint32_t word = packed.fixedBits;
        for (int c = 0; c < packed.count; ++c) {
            word |= uint32_t(from[place[c]] >> (8 * sizeof(T) - size_t(packed.field[c].bits))) << packed.field[c].shift;
        }
        to[i] = PackedWord<Packed>(word);
    }
}

// A channel of a pixel of bytes; a colour that its format lacks is 0, and alpha 255.
template <int Format, int Channel> static uint8_t ChannelOf(const uint8_t* pixel) {
    constexpr int component = ColorFormats[Format].from[Channel];
    return component >= 0 ? pixel[std::max(component, 0)] : Channel == 3 ? 255 : 0;
}

template <int From, int To, int... Component>
static void ConvertPixel(const uint8_t* from, uint8_t* to, std::integer_sequence<int, Component...>) {
    ((to[Component] = ChannelOf<From, ColorFormats[To].ChannelOf(Component)>(from)), ...);
}

// Bytes from one format to another.
template <int From, int To> static void ConvertBytes(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    constexpr int given = ColorFormats[From].count, wanted = ColorFormats[To].count;
    const auto* from = static_cast<const uint8_t*>(in);
    auto* to = static_cast<uint8_t*>(out);
    for (int i = 0; i < span->count; ++i, from += given, to += wanted) {
        ConvertPixel<From, To>(from, to, std::make_integer_sequence<int, wanted>());
    }
}

template <int... Pair> static SpanModifier ByteConverter(int from, int to, std::integer_sequence<int, Pair...>) {
    static constexpr SpanModifier steps[] = {ConvertBytes<Pair / ColorFormatCount, Pair % ColorFormatCount>...};
    return steps[from * ColorFormatCount + to];
}

namespace {

struct PackedConverter {
    GLenum fromType;
    int components;
    GLenum toType;
    SpanModifier step[2];  // red first, blue first
};

template <class T, int N, int Packed> constexpr PackedConverter PackedRow() {
    return {sizeof(T) == 1 ? GL_UNSIGNED_BYTE : GL_UNSIGNED_SHORT,
            N,
            PackedTypes[Packed].type,
            {ConvertToPacked<T, N, false, Packed>, ConvertToPacked<T, N, (N > 2), Packed>}};
}

constexpr int ToXrgb1555 = FindPackedType(TexelXrgb1555), ToArgb4444 = FindPackedType(TexelArgb4444);
constexpr PackedConverter PackedConverters[] = {
    PackedRow<uint8_t, 1, ToXrgb1555>(),  PackedRow<uint8_t, 3, ToXrgb1555>(),  PackedRow<uint8_t, 4, ToXrgb1555>(),
    PackedRow<uint8_t, 2, ToArgb4444>(),  PackedRow<uint8_t, 4, ToArgb4444>(),  PackedRow<uint16_t, 3, ToXrgb1555>(),
    PackedRow<uint16_t, 4, ToXrgb1555>(), PackedRow<uint16_t, 4, ToArgb4444>(),
};

}  // namespace

SpanModifier FindByteConverter(const PixelImageDesc& from, const PixelImageDesc& to) {
    const int given = FindColorFormat(from.format), wanted = FindColorFormat(to.format);
    if (from.type == GL_UNSIGNED_BYTE && to.type == GL_UNSIGNED_BYTE && given >= 0 && wanted >= 0) {
        return ByteConverter(given, wanted, std::make_integer_sequence<int, ColorFormatCount * ColorFormatCount>());
    }
    // Only these have their components where the converters look for them.
    switch (from.format) {
        case GL_LUMINANCE:
        case GL_LUMINANCE_ALPHA:
        case GL_RGB:
        case GL_RGBA:
        case GL_BGR:
        case GL_BGRA: break;
        default: return nullptr;
    }
    const bool blueFirst = from.format == GL_BGR || from.format == GL_BGRA;
    for (const PackedConverter& row : PackedConverters) {
        if (row.fromType == from.type && row.components == from.elements && row.toType == to.type) {
            return row.step[blueFirst];
        }
    }
    return nullptr;
}
