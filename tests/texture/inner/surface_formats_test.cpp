// Texels on their way into the surfaces of the chip.
#include "texture/surface_formats.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

// A level without a border.
TextureLevel Level(Bytes& texels, int width, int height, int depth = 1) {
    return {.data = texels.data(), .width = width, .height = height, .depth = depth};
}

TEST(TexelFormats, FollowTheInternalFormat) {
    struct Row {
        GLenum internalFormat, baseFormat;
        TexelFormat id;
    };
    for (const Row& row :
         {Row{2, GL_LUMINANCE_ALPHA, FormatLuminanceAlpha8}, Row{3, GL_RGB, FormatRgb8},
          Row{GL_RGB, GL_RGB, FormatXrgb1555}, Row{GL_RGB8, GL_RGB, FormatRgb8}, Row{GL_RGBA, GL_RGBA, FormatRgba8},
          Row{GL_RGBA4, GL_RGBA, FormatArgb4444}, Row{GL_RGB5_A1, GL_RGBA, FormatRgba8},
          Row{GL_INTENSITY16, GL_INTENSITY, FormatIntensity8}, Row{GL_COLOR_INDEX8_EXT, GL_COLOR_INDEX, FormatIndex8},
          Row{GL_COLOR_INDEX12_EXT, GL_COLOR_INDEX, FormatIndex16}, Row{GL_COMPRESSED_RGB, GL_RGB, FormatRgb8},
          Row{GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_COMPRESSED_RGBA, FormatDxt1},
          Row{GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, FormatDepth24}}) {
        GLenum baseFormat = 0;
        const TexelFormatDesc* format = ChooseTexelFormat(row.internalFormat, &baseFormat);
        ASSERT_TRUE(format) << std::hex << row.internalFormat;
        EXPECT_EQ(format->id, row.id) << std::hex << row.internalFormat;
        EXPECT_EQ(baseFormat, row.baseFormat) << std::hex << row.internalFormat;
    }
    GLenum baseFormat = 7;
    for (GLenum none : {0, 5, GL_RGB_S3TC, GL_RGBA_S3TC, 0x804E}) {  // the last asks for two bits a component
        EXPECT_FALSE(ChooseTexelFormat(none, &baseFormat)) << std::hex << none;
    }
    EXPECT_EQ(baseFormat, GLenum(7));
}

TEST(SurfaceFormats, EveryTexelAsTheChipReadsIt) {
    Bytes entries = {0x10, 0x20, 0x30, 0x40, 0x50, 0x60, 0x70, 0x80};
    auto palette = [&entries](GLenum baseFormat, int width) {
        TextureObject object = {};
        object.palette.data = entries.data();
        object.palette.width = width;
        object.palette.baseFormat = baseFormat;
        return object;
    };
    struct Row {
        TexelFormat id;
        uint32_t hwFormat;
        Bytes stored;
        uint32_t expected;
        TextureObject object = {};
    };
    const Row rows[] = {
        {FormatLuminance8, 0x74000000, {0x80}, 0xFF808080},
        {FormatLuminanceAlpha8, 0x73000000, {0x80, 0x40}, 0x40808080},
        {FormatRgb8, 0x74000000, {0x12, 0x34, 0x56}, 0xFF123456},
        {FormatXrgb1555, 0x60000000, {0x34, 0x12}, 0x1234},
        {FormatRgba8, 0x73000000, {0x12, 0x34, 0x56, 0x78}, 0x78123456},
        {FormatArgb4444, 0x63000000, {0x34, 0x12}, 0x1234},
        {FormatAlpha8, 0x73000000, {0x80}, 0x80000000},
        {FormatIntensity8, 0x73000000, {0x80}, 0x80808080},
        {FormatIndex8, 0x73000000, {1}, 0x80506070, palette(GL_RGBA, 2)},
        {FormatIndex8, 0x73000000, {1}, 0xFF405060, palette(GL_RGB, 2)},
        {FormatIndex8, 0x73000000, {3}, 0x80707070, palette(GL_LUMINANCE_ALPHA, 4)},
        {FormatIndex8, 0x73000000, {0xFD}, 0xFF202020, palette(GL_LUMINANCE, 4)},  // no index goes beyond the palette
        {FormatIndex16, 0x73000000, {2, 0xFF}, 0x30000000, palette(GL_ALPHA, 8)},
        {FormatIndex16, 0x73000000, {7, 0}, 0x80808080, palette(GL_INTENSITY, 8)},
        {FormatDepth16, 0x73000000, {0x34, 0x12}, 0x34121212},
        {FormatDepth24, 0x73000000, {0x56, 0x34, 0x12, 0}, 0x34121212},
        {FormatDepth32, 0x73000000, {0x78, 0x56, 0x34, 0x12}, 0x34121212},
    };
    for (Row row : rows) {
        const HwTextureFormat& format = GetHwTextureFormatRecord(row.id);
        EXPECT_EQ(format.hwFormat, row.hwFormat) << row.id;
        uint32_t found = 0;
        const size_t bytes = format.pixelFormat.dwRGBBitCount / 8;
        format.store(&row.object, Level(row.stored, 1, 1), {0, 0, 0, 1, 1, 1},
                     {reinterpret_cast<uint8_t*>(&found), bytes, bytes});
        EXPECT_EQ(found, row.expected) << std::hex << row.id << " to " << found;
    }
}

TEST(SurfaceFormats, ABoxKeepsToItsPlace) {
    Bytes stored(4 * 3 * 5);  // each texel is its own number
    std::iota(stored.begin(), stored.end(), uint8_t(0));
    constexpr uint32_t untouched = 0x12345678;
    std::vector<uint32_t> surface(4 * 8, untouched), expected = surface;  // slices of two rows of four
    const TexelPlace place = {reinterpret_cast<uint8_t*>(surface.data()), 4 * 4, 8 * 4};
    GetHwTextureFormatRecord(FormatAlpha8).store(nullptr, Level(stored, 4, 3, 5), {1, 1, 2, 3, 2, 3}, place);
    for (size_t z = 0; z < 3; ++z) {
        for (size_t y = 0; y < 2; ++y) {
            for (size_t x = 0; x < 3; ++x) {
                expected[z * 8 + y * 4 + x] = uint32_t(((2 + z) * 3 + 1 + y) * 4 + 1 + x) << 24;
            }
        }
    }
    EXPECT_EQ(surface, expected);
    GetHwTextureFormatRecord(FormatAlpha8).store(nullptr, Level(stored, 4, 3, 5), {0, 0, 0, 4, 2, 0}, place);
    EXPECT_EQ(surface, expected);
}

TEST(SurfaceFormats, BlocksGoWhole) {
    Bytes blocks(2 * 16);  // two rows of two blocks of DXT1
    std::iota(blocks.begin(), blocks.end(), uint8_t(1));
    Bytes surface(2 * 20), expected(2 * 20);
    std::copy_n(blocks.begin(), 16, expected.begin());
    std::copy_n(blocks.begin() + 16, 16, expected.begin() + 20);
    const HwTextureFormat& format = GetHwTextureFormatRecord(FormatDxt1);
    TextureLevel level = Level(blocks, 8, 8);
    level.requestedFormat = GL_COMPRESSED_RGB_S3TC_DXT1_EXT;
    format.store(nullptr, level, {0, 0, 0, 8, 8, 1}, {surface.data(), 20, 0});
    EXPECT_EQ(surface, expected);
    EXPECT_EQ(format.pixelFormat.dwFourCC, MAKEFOURCC('D', 'X', 'T', '1'));
}

}  // namespace
