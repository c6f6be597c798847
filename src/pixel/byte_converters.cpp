// Rows of bytes and shorts straight into the layout of another image: what most textures need.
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

// From four bytes to the first N of R, G, B; or to R and A.
template <int N, bool BlueFirst>
static void ConvertToBytes(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const uint8_t*>(in);
    auto* to = static_cast<uint8_t*>(out);
    constexpr int place[3] = {BlueFirst ? 2 : 0, N == 2 ? 3 : 1, BlueFirst ? 0 : 2};
    for (int i = 0; i < span->count; ++i, from += 4) {
        for (int c = 0; c < N; ++c) {
            *to++ = from[place[c]];
        }
    }
}

namespace {

struct ByteConverter {
    GLenum fromType;
    int components;
    GLenum toType, toFormat;  // the format counts for bytes only
    SpanModifier step[2];     // red first, blue first
};

template <class T, int N, int Packed> constexpr ByteConverter PackedRow() {
    return {sizeof(T) == 1 ? GL_UNSIGNED_BYTE : GL_UNSIGNED_SHORT,
            N,
            PackedTypes[Packed].type,
            0,
            {ConvertToPacked<T, N, false, Packed>, ConvertToPacked<T, N, (N > 2), Packed>}};
}
template <int N> constexpr ByteConverter BytesRow(GLenum toFormat) {
    return {GL_UNSIGNED_BYTE, 4, GL_UNSIGNED_BYTE, toFormat, {ConvertToBytes<N, false>, ConvertToBytes<N, true>}};
}

constexpr int ToXrgb1555 = FindPackedType(TexelXrgb1555), ToArgb4444 = FindPackedType(TexelArgb4444);
constexpr ByteConverter ByteConverters[] = {
    PackedRow<uint8_t, 1, ToXrgb1555>(),
    PackedRow<uint8_t, 3, ToXrgb1555>(),
    PackedRow<uint8_t, 4, ToXrgb1555>(),
    PackedRow<uint8_t, 2, ToArgb4444>(),
    PackedRow<uint8_t, 4, ToArgb4444>(),
    PackedRow<uint16_t, 3, ToXrgb1555>(),
    PackedRow<uint16_t, 4, ToXrgb1555>(),
    PackedRow<uint16_t, 4, ToArgb4444>(),
    BytesRow<3>(GL_RGB),
    BytesRow<1>(GL_RED),
    BytesRow<2>(FormatTableLuminanceAlpha),
};

}  // namespace

SpanModifier FindByteConverter(const PixelImageDesc& from, const PixelImageDesc& to) {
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
    for (const ByteConverter& row : ByteConverters) {
        if (row.fromType == from.type && row.components == from.elements && row.toType == to.type &&
            (row.toFormat == 0 || row.toFormat == to.format)) {
            return row.step[blueFirst];
        }
    }
    return nullptr;
}
