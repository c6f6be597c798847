// Compressed images, block by block.
#include "texture/s3tc.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Encode(const BlockFormat& blockFormat, const void* pixels, GLenum format, GLenum type, int width, int height) {
    Bytes blocks(blockFormat.ImageBytes(width, height) + 1, 0xEE);
    EncodeS3TCImage(blockFormat, blocks.data(), pixels, format, type, width, height);
    EXPECT_EQ(blocks.back(), 0xEE) << "written beyond the image";
    blocks.pop_back();
    return blocks;
}

Bytes Decode(const BlockFormat& blockFormat, const Bytes& blocks, int width, int height) {
    Bytes texels(size_t(width) * size_t(height) * 4 + 1, 0xEE);
    DecompressS3TCImage(blockFormat, texels.data(), blocks.data(), width, height);
    EXPECT_EQ(texels.back(), 0xEE) << "written beyond the image";
    texels.pop_back();
    return texels;
}

TEST(S3tc, InternalFormatsAndTheirBlocks) {
    struct Row {
        GLenum internalFormat, stored;
        size_t bytesOf9x5;
    };
    for (const Row& row :
         {Row{GL_COMPRESSED_RGB_S3TC_DXT1_EXT, GL_COMPRESSED_RGB_S3TC_DXT1_EXT, 48},
          Row{GL_RGB_S3TC, GL_COMPRESSED_RGB_S3TC_DXT1_EXT, 48}, Row{GL_RGB4_S3TC, GL_COMPRESSED_RGB_S3TC_DXT1_EXT, 48},
          Row{GL_COMPRESSED_RGB, GL_COMPRESSED_RGB_S3TC_DXT1_EXT, 48},
          Row{GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, 48},
          Row{GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 96},
          Row{GL_RGBA_S3TC, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 96},
          Row{GL_RGBA4_S3TC, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 96},
          Row{GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 96},
          Row{GL_COMPRESSED_RGBA, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 96}}) {
        const BlockFormat* found = ChooseS3TCEncoder(row.internalFormat);
        ASSERT_TRUE(found) << std::hex << row.internalFormat;
        EXPECT_EQ(found->format, row.stored) << std::hex << row.internalFormat;
        EXPECT_EQ(found->ImageBytes(9, 5), row.bytesOf9x5) << std::hex << row.internalFormat;
    }
    EXPECT_FALSE(ChooseS3TCEncoder(GL_RGB8));
}

TEST(S3tc, DecodesEveryKindOfBlock) {
    // White and a green, then their mixtures. The first order has four colours, the second three and a hole.
    const Bytes colors = {0xFF, 0xFF, 0xE0, 0x07, 0xE4, 0, 0, 0}, swapped = {0xE0, 0x07, 0xFF, 0xFF, 0xE4, 0, 0, 0};
    const Bytes white = {248, 252, 248, 255}, green = {0, 252, 0, 255};
    auto after = [](Bytes alphas, const Bytes& colors) {
        alphas.insert(alphas.end(), colors.begin(), colors.end());
        return alphas;
    };
    struct Row {
        const char* what;
        const BlockFormat& format;
        Bytes block;
        std::array<Bytes, 4> firstRow;
    };
    const Row rows[] = {
        {"four colours", Dxt1, colors, {white, green, {165, 252, 165, 255}, {82, 252, 82, 255}}},
        {"three colours", Dxt1, swapped, {green, white, {124, 252, 124, 255}, {0, 0, 0, 0}}},
        {"stored alphas",
         Dxt3,
         after({0x7F, 0x10, 0, 0, 0, 0, 0, 0}, swapped),
         {Bytes{0, 252, 0, 255}, {248, 252, 248, 0x77}, {82, 252, 82, 0}, {165, 252, 165, 0x11}}},
        // Indexes 1, 2, 7, 6 of three bits each.
        {"eight alphas",
         Dxt5,
         after({210, 70, 0xD1, 0x0D, 0, 0, 0, 0}, colors),
         {Bytes{248, 252, 248, 70}, {0, 252, 0, 190}, {165, 252, 165, 90}, {82, 252, 82, 110}}},
        {"six alphas",
         Dxt5,
         after({50, 100, 0xD1, 0x0D, 0, 0, 0, 0}, colors),
         {Bytes{248, 252, 248, 100}, {0, 252, 0, 60}, {165, 252, 165, 255}, {82, 252, 82, 0}}},
    };
    for (const Row& row : rows) {
        const Bytes texels = Decode(row.format, row.block, 4, 4);
        for (size_t x = 0; x < 4; ++x) {
            EXPECT_EQ(Bytes(texels.begin() + long(x) * 4, texels.begin() + long(x) * 4 + 4), row.firstRow[x])
                << row.what << ", texel " << x;
        }
    }
}

TEST(S3tc, EncodesKnownBlocks) {
    const Bytes oneColor(48, 0x80);
    EXPECT_EQ(Encode(Dxt1, oneColor.data(), GL_RGB, GL_UNSIGNED_BYTE, 4, 4),
              (Bytes{0x10, 0x84, 0x10, 0x84, 0, 0, 0, 0}));
    // A column of each end and of the mixtures between them, with alphas that rise along each row.
    Bytes steps;
    for (int i = 0; i < 16; ++i) {
        const uint8_t gray = std::array<uint8_t, 4>{252, 0, 168, 84}[size_t(i % 4)];
        steps.insert(steps.end(), {gray, gray, gray, uint8_t(i % 4 * 0x50)});
    }
    const Bytes colorBlock = {0xFF, 0xFF, 0, 0, 0xE4, 0xE4, 0xE4, 0xE4};
    Bytes dxt3 = {0x50, 0xFA, 0x50, 0xFA, 0x50, 0xFA, 0x50, 0xFA}, dxt5 = {0xF0, 0x00};
    dxt3.insert(dxt3.end(), colorBlock.begin(), colorBlock.end());
    EXPECT_EQ(Encode(Dxt3, steps.data(), GL_RGBA, GL_UNSIGNED_BYTE, 4, 4), dxt3);
    // 0, 80, 160 and 240 are nearest to the alphas 1, 6, 3 and 0.
    const uint64_t row = 1 | 6 << 3 | 3 << 6 | 0 << 9, indexes = row | row << 12 | row << 24 | row << 36;
    for (int i = 0; i < 6; ++i) {
        dxt5.push_back(uint8_t(indexes >> i * 8));
    }
    dxt5.insert(dxt5.end(), colorBlock.begin(), colorBlock.end());
    EXPECT_EQ(Encode(Dxt5, steps.data(), GL_RGBA, GL_UNSIGNED_BYTE, 4, 4), dxt5);
}

TEST(S3tc, EveryPixelLayoutGivesTheSameBlocks) {
    std::mt19937 random(1);
    std::vector<uint16_t> shorts(64);
    for (uint16_t& value : shorts) {
        value = uint16_t(random() % 256 * 0x101);
    }
    auto swapped = [](std::vector<uint16_t> pixels, size_t components) {
        for (size_t i = 0; i < pixels.size(); i += components) {
            std::swap(pixels[i], pixels[i + 2]);
        }
        return pixels;
    };
    const Bytes bytes(shorts.begin(), shorts.end());
    const Bytes rgba = Encode(Dxt5, bytes.data(), GL_RGBA, GL_UNSIGNED_BYTE, 4, 4);
    EXPECT_EQ(Encode(Dxt5, shorts.data(), GL_RGBA, GL_UNSIGNED_SHORT, 4, 4), rgba);
    EXPECT_EQ(Encode(Dxt5, swapped(shorts, 4).data(), GL_BGRA, GL_UNSIGNED_SHORT, 4, 4), rgba);
    shorts.resize(48);
    const Bytes rgb = Encode(Dxt1, bytes.data(), GL_RGB, GL_UNSIGNED_BYTE, 4, 4);
    EXPECT_EQ(Encode(Dxt1, shorts.data(), GL_RGB, GL_UNSIGNED_SHORT, 4, 4), rgb);
    EXPECT_EQ(Encode(Dxt1, swapped(shorts, 3).data(), GL_BGR, GL_UNSIGNED_SHORT, 4, 4), rgb);
    EXPECT_FALSE(IsS3TCSource(GL_BGRA, GL_UNSIGNED_BYTE));
}

// Two colours survive the way there and back in images of every size, in their places.
TEST(S3tc, ImagesOfEverySizeKeepTheirTexels) {
    for (const BlockFormat* format : {&Dxt1, &Dxt3, &Dxt5}) {
        for (int width : {1, 2, 3, 4, 5, 8}) {
            for (int height : {1, 2, 3, 4, 7, 8}) {
                Bytes pixels;
                for (int i = 0; i < width * height; ++i) {
                    const bool light = (i % width < width / 2) != (i / width < height / 2);
                    light ? pixels.insert(pixels.end(), {248, 252, 0, 255})
                          : pixels.insert(pixels.end(), {0, 0, 248, 255});
                }
                const Bytes blocks = Encode(*format, pixels.data(), GL_RGBA, GL_UNSIGNED_BYTE, width, height);
                EXPECT_EQ(Decode(*format, blocks, width, height), pixels)
                    << std::hex << format->format << std::dec << ", " << width << " x " << height;
            }
        }
    }
}

TEST(S3tc, SmoothPicturesStayClose) {
    constexpr int size = 64;
    Bytes pixels;
    for (int i = 0; i < size * size; ++i) {
        const double x = i % size / double(size), y = i / size / double(size);
        const int color[] = {int(127 + 120 * std::sin(6 * x)), int(127 + 120 * std::cos(5 * y)), int(250 * x * y)};
        pixels.insert(pixels.end(), {uint8_t(color[0]), uint8_t(color[1]), uint8_t(color[2]), uint8_t(255 * y)});
    }
    const Bytes decoded = Decode(Dxt5, Encode(Dxt5, pixels.data(), GL_RGBA, GL_UNSIGNED_BYTE, size, size), size, size);
    double error[2] = {};  // of colours and of alphas
    for (size_t i = 0; i < pixels.size(); ++i) {
        error[i % 4 == 3] += std::abs(pixels[i] - decoded[i]);
    }
    EXPECT_LT(error[0] / (3 * size * size), 6);
    EXPECT_LT(error[1] / (size * size), 1);
}

TEST(S3tc, DecodedTexelsInEveryTypeOfAnswer) {
    const uint8_t texels[] = {0x80, 0xFF, 0x12, 0x7F, 0x08, 0x10, 0xF8, 0x80};
    auto expand = [&](GLenum type, auto... expected) {
        const std::array values = {expected...};
        auto found = values;
        ExpandDecodedTexels(found.data(), type, texels, 2);
        EXPECT_EQ(found, values) << std::hex << type;
    };
    expand(GL_UNSIGNED_BYTE, uint8_t(0x80), uint8_t(0xFF), uint8_t(0x12), uint8_t(0x7F), uint8_t(0x08), uint8_t(0x10),
           uint8_t(0xF8), uint8_t(0x80));
    expand(GL_UNSIGNED_SHORT, uint16_t(0x8080), uint16_t(0xFFFF), uint16_t(0x1212), uint16_t(0x7F7F), uint16_t(0x0808),
           uint16_t(0x1010), uint16_t(0xF8F8), uint16_t(0x8080));
    expand(GL_UNSIGNED_INT, 0x80808080u, 0xFFFFFFFFu, 0x12121212u, 0x7F7F7F7Fu, 0x08080808u, 0x10101010u, 0xF8F8F8F8u,
           0x80808080u);
    expand(GL_UNSIGNED_SHORT_4_4_4_4, uint16_t(0x8F17), uint16_t(0x01F8));
    expand(GL_UNSIGNED_SHORT_5_5_5_1, uint16_t(0x87C4), uint16_t(0x08BF));
    float floats[8];
    ExpandDecodedTexels(floats, GL_FLOAT, texels, 2);
    EXPECT_FLOAT_EQ(floats[0], 128 / 255.0f);
}

}  // namespace
