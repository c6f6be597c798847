// Where the components of a pixel lie in types that hold a whole pixel in one word.
#pragma once

#include <iterator>

#include "pixel/state.h"

struct PackedField {
    int shift, bits;
    constexpr uint32_t Max() const { return (1u << bits) - 1; }
};

struct PackedType {
    GLenum type;
    int bytes;
    int count;             // components: 3 or 4
    PackedField field[4];  // R, G, B, A
    uint32_t fixedBits;    // set in every word
};

constexpr PackedType PackedTypes[] = {
    {GL_UNSIGNED_BYTE_3_3_2, 1, 3, {{5, 3}, {2, 3}, {0, 2}}, 0},
    {GL_UNSIGNED_BYTE_2_3_3_REV, 1, 3, {{0, 3}, {3, 3}, {6, 2}}, 0},
    {GL_UNSIGNED_SHORT_5_6_5, 2, 3, {{11, 5}, {5, 6}, {0, 5}}, 0},
    {GL_UNSIGNED_SHORT_5_6_5_REV, 2, 3, {{0, 5}, {5, 6}, {11, 5}}, 0},
    {GL_UNSIGNED_SHORT_4_4_4_4, 2, 4, {{12, 4}, {8, 4}, {4, 4}, {0, 4}}, 0},
    {GL_UNSIGNED_SHORT_4_4_4_4_REV, 2, 4, {{0, 4}, {4, 4}, {8, 4}, {12, 4}}, 0},
    {GL_UNSIGNED_SHORT_5_5_5_1, 2, 4, {{11, 5}, {6, 5}, {1, 5}, {0, 1}}, 0},
    {GL_UNSIGNED_SHORT_1_5_5_5_REV, 2, 4, {{0, 5}, {5, 5}, {10, 5}, {15, 1}}, 0},
    {GL_UNSIGNED_INT_8_8_8_8, 4, 4, {{24, 8}, {16, 8}, {8, 8}, {0, 8}}, 0},
    {GL_UNSIGNED_INT_8_8_8_8_REV, 4, 4, {{0, 8}, {8, 8}, {16, 8}, {24, 8}}, 0},
    {GL_UNSIGNED_INT_10_10_10_2, 4, 4, {{22, 10}, {12, 10}, {2, 10}, {0, 2}}, 0},
    {GL_UNSIGNED_INT_2_10_10_10_REV, 4, 4, {{0, 10}, {10, 10}, {20, 10}, {30, 2}}, 0},
    {TexelXrgb1555, 2, 3, {{10, 5}, {5, 5}, {0, 5}}, 0x8000},
    {TexelArgb4444, 2, 4, {{8, 4}, {4, 4}, {0, 4}, {12, 4}}, 0},
};
constexpr int PackedTypeCount = std::size(PackedTypes);

// The place of a type in the table; -1 for types with an element for each component.
constexpr int FindPackedType(GLenum type) {
    if (type >= GL_BYTE && type <= GL_BITMAP) {  // text asks for each letter
        return -1;
    }
    for (int i = 0; i < PackedTypeCount; ++i) {
        if (PackedTypes[i].type == type) {
            return i;
        }
    }
    return -1;
}

template <int Bytes> struct PackedWordOf;
template <> struct PackedWordOf<1> { using Type = uint8_t; };
template <> struct PackedWordOf<2> { using Type = uint16_t; };
template <> struct PackedWordOf<4> { using Type = uint32_t; };
template <int Index> using PackedWord = typename PackedWordOf<PackedTypes[Index].bytes>::Type;

// The components of a format, and what each of R, G, B and A is taken from; -1: the format lacks it.
struct ColorFormat {
    GLenum format;
    int count;
    int from[4];

    // What component `index` of a pixel holds: 0 red to 3 alpha.
    constexpr int ChannelOf(int index) const {
        int channel = 0;
        while (from[channel] != index) {
            ++channel;
        }
        return channel;
    }
};

constexpr ColorFormat ColorFormats[] = {
    {GL_RED, 1, {0, -1, -1, -1}},
    {GL_GREEN, 1, {-1, 0, -1, -1}},
    {GL_BLUE, 1, {-1, -1, 0, -1}},
    {GL_ALPHA, 1, {-1, -1, -1, 0}},
    {GL_RGB, 3, {0, 1, 2, -1}},
    {GL_BGR, 3, {2, 1, 0, -1}},
    {GL_RGBA, 4, {0, 1, 2, 3}},
    {GL_BGRA, 4, {2, 1, 0, 3}},
    {GL_ABGR_EXT, 4, {3, 2, 1, 0}},
    {GL_LUMINANCE, 1, {0, 0, 0, -1}},
    {GL_LUMINANCE_ALPHA, 2, {0, 0, 0, 1}},
    {GL_INTENSITY, 1, {0, 0, 0, 0}},
    {FormatTableLuminanceAlpha, 2, {0, -1, -1, 1}},
};
constexpr int ColorFormatCount = std::size(ColorFormats);

// -1 for formats of indices, stencil and depth.
constexpr int FindColorFormat(GLenum format) {
    for (int i = 0; i < ColorFormatCount; ++i) {
        if (ColorFormats[i].format == format) {
            return i;
        }
    }
    return -1;
}
