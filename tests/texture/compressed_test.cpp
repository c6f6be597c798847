// Textures in blocks, from compressed or plain images to pixels, and back.
#include <GL/glext.h>

#include <array>
#include <cstring>
#include <vector>

#include "support/chips.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr GLenum Dxt1 = GL_COMPRESSED_RGB_S3TC_DXT1_EXT, Dxt1Alpha = GL_COMPRESSED_RGBA_S3TC_DXT1_EXT;
constexpr GLenum Dxt3 = GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, Dxt5 = GL_COMPRESSED_RGBA_S3TC_DXT5_EXT;
constexpr uint8_t RedBlock[] = {0x00, 0xF8, 0x00, 0xF8, 0, 0, 0, 0}, BlueBlock[] = {0x1F, 0, 0x1F, 0, 0, 0, 0, 0};

struct CompressedCalls {
    PFNGLCOMPRESSEDTEXIMAGE1DARBPROC image1D =
        ExtensionProc<PFNGLCOMPRESSEDTEXIMAGE1DARBPROC>("glCompressedTexImage1DARB");
    PFNGLCOMPRESSEDTEXIMAGE2DARBPROC image2D =
        ExtensionProc<PFNGLCOMPRESSEDTEXIMAGE2DARBPROC>("glCompressedTexImage2DARB");
    PFNGLCOMPRESSEDTEXIMAGE3DARBPROC image3D =
        ExtensionProc<PFNGLCOMPRESSEDTEXIMAGE3DARBPROC>("glCompressedTexImage3DARB");
    PFNGLCOMPRESSEDTEXSUBIMAGE2DARBPROC subImage2D =
        ExtensionProc<PFNGLCOMPRESSEDTEXSUBIMAGE2DARBPROC>("glCompressedTexSubImage2DARB");
    PFNGLGETCOMPRESSEDTEXIMAGEARBPROC get =
        ExtensionProc<PFNGLGETCOMPRESSEDTEXIMAGEARBPROC>("glGetCompressedTexImageARB");
};

GLint LevelParameter(GLenum name, GLint level = 0, GLenum target = GL_TEXTURE_2D) {
    GLint value = -1;
    glGetTexLevelParameteriv(target, level, name, &value);
    return value;
}

class CompressedTextures : public testing::Test {
protected:
    Bytes Stored(GLint level = 0) const {
        Bytes blocks(size_t(LevelParameter(GL_TEXTURE_COMPRESSED_IMAGE_SIZE, level)));
        gl.get(GL_TEXTURE_2D, level, blocks.data());
        return blocks;
    }

    TestWindow window{{.client = {0, 0, 64, 64}}};
    CompressedCalls gl;
};

TEST_F(CompressedTextures, AnImageThatTheDriverCompresses) {
    const Bytes red = [] {
        Bytes pixels;
        for (int i = 0; i < 16; ++i) {
            pixels.insert(pixels.end(), {255, 0, 0});
        }
        return pixels;
    }();
    glTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB, 4, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, red.data());
    EXPECT_EQ(Stored(), Bytes(RedBlock, std::end(RedBlock)));
    EXPECT_EQ(LevelParameter(GL_TEXTURE_INTERNAL_FORMAT), GLint(Dxt1));
    EXPECT_EQ(LevelParameter(GL_TEXTURE_COMPRESSED), 1);

    const struct {
        GLenum type;
        Bytes texel;
    } types[] = {{GL_UNSIGNED_BYTE, {248, 0, 0, 255}},
                 {GL_UNSIGNED_SHORT_4_4_4_4, {0x0F, 0xF0}},
                 {GL_UNSIGNED_SHORT_5_5_5_1, {0x01, 0xF8}},
                 {GL_UNSIGNED_SHORT, {248, 248, 0, 0, 0, 0, 255, 255}},
                 {GL_UNSIGNED_INT_8_8_8_8, {255, 0, 0, 248}},
                 {GL_UNSIGNED_INT_8_8_8_8_REV, {248, 0, 0, 255}},
                 {GL_UNSIGNED_SHORT_4_4_4_4_REV, {0x0F, 0xF0}},
                 {GL_UNSIGNED_SHORT_1_5_5_5_REV, {0x1F, 0x80}},
                 {GL_UNSIGNED_INT_2_10_10_10_REV, {0xE3, 0x03, 0x00, 0xC0}}};
    for (const auto& [type, texel] : types) {
        // Rows of five pixels, the first of which is left out.
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
        glPixelStorei(GL_PACK_ROW_LENGTH, 5);
        glPixelStorei(GL_PACK_SKIP_PIXELS, 1);
        Bytes expected, found(20 * texel.size() + 1, 0xEE);
        for (int i = 0; i < 20; ++i) {
            const Bytes untouched(texel.size(), 0xEE);
            const Bytes& pixel = i % 5 ? texel : untouched;
            expected.insert(expected.end(), pixel.begin(), pixel.end());
        }
        expected.push_back(0xEE);
        glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, type, found.data());
        EXPECT_EQ(found, expected) << std::hex << type;
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));

    // Pixels that a program keeps inside a larger picture.
    Bytes wide(6 * 12, 0x55);
    for (size_t i = 0; i < 16; ++i) {
        memcpy(&wide[(i / 4 + 1) * 12 + i % 4 * 3], &red[i * 3], 3);
    }
    glTexImage2D(GL_TEXTURE_2D, 0, Dxt5, 4, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
    glPixelStorei(GL_UNPACK_SKIP_ROWS, 1);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 4, 4, GL_RGB, GL_UNSIGNED_BYTE, wide.data());
    const Bytes stored = Stored();
    EXPECT_EQ(Bytes(stored.begin() + 8, stored.end()), Bytes(RedBlock, std::end(RedBlock)));
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 4, 4, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
    EXPECT_EQ(Stored(), stored);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// As files of that time have them.
TEST_F(CompressedTextures, ComeFromAllFormats) {
    const struct {
        GLenum stored, format, type;
        Bytes pixel, texel;
    } cases[] = {{GL_COMPRESSED_RGB, GL_BGR, GL_UNSIGNED_BYTE, {0, 0, 255}, {248, 0, 0, 255}},
                 {GL_COMPRESSED_RGBA, GL_BGRA, GL_UNSIGNED_BYTE, {255, 0, 0, 255}, {0, 0, 248, 255}},
                 {GL_COMPRESSED_RGBA, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, {255, 0, 0, 0}, {0, 0, 248, 0}},
                 {GL_COMPRESSED_RGB, GL_LUMINANCE, GL_UNSIGNED_BYTE, {255}, {248, 252, 248, 255}},
                 {GL_COMPRESSED_RGBA, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, {255, 0}, {248, 252, 248, 0}},
                 {GL_COMPRESSED_RGB, GL_RED, GL_FLOAT, {0, 0, 0x80, 0x3F}, {248, 0, 0, 255}},
                 {GL_COMPRESSED_RGB, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, {0xE0, 0x07}, {0, 252, 0, 255}}};
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (const auto& c : cases) {
        Bytes image, found(4 * 4 * 4);
        for (int i = 0; i < 4 * 4; ++i) {
            image.insert(image.end(), c.pixel.begin(), c.pixel.end());
        }
        const auto expect = [&](const char* by) {
            glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, found.data());
            EXPECT_EQ(Bytes(found.end() - 4, found.end()), c.texel) << std::hex << by << c.format << " " << c.type;
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        };
        glTexImage2D(GL_TEXTURE_2D, 0, GLint(c.stored), 4, 4, 0, c.format, c.type, image.data());
        expect("image ");
        const Bytes black(image.size() * 4);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 4, 4, GL_RGB, GL_UNSIGNED_BYTE, black.data());
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 4, 4, c.format, c.type, image.data());
        expect("part ");
    }
    const Bytes black(4 * 4 * 3);
    Bytes found(4 * 4 * 4);
    glPixelTransferf(GL_GREEN_BIAS, 1);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB, 4, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, black.data());
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, found.data());
    EXPECT_EQ(Bytes(found.end() - 4, found.end()), (Bytes{0, 252, 0, 255}));
}

TEST_F(CompressedTextures, RefuseWhatTheyCannotHold) {
    const Bytes data(64 * 64);
    gl.image2D(GL_TEXTURE_2D, 1, Dxt1, 16, 16, 0, 128, data.data());
    GLuint cube;
    glGenTextures(1, &cube);
    glBindTexture(GL_TEXTURE_CUBE_MAP, cube);
    auto image = [&](GLenum target, GLint level, GLenum format, int width, int height, GLint border, int size) {
        gl.image2D(target, level, format, width, height, border, size, data.data());
    };
    auto subImage = [&](GLint level, int x, int width, int height, GLenum format, int size) {
        gl.subImage2D(GL_TEXTURE_2D, level, x, 0, width, height, format, size, data.data());
    };
    auto plain = [&](GLint format, int width, GLint border, GLenum pixels) {
        glTexImage2D(GL_TEXTURE_2D, 0, format, width, 4, border, pixels, GL_UNSIGNED_BYTE, data.data());
    };
    auto expect = [](GLenum error, const char* what) { EXPECT_EQ(glGetError(), error) << what; };
#define EXPECT_ERROR(error, call) (call, expect(error, #call))
    EXPECT_ERROR(GL_NO_ERROR, image(GL_TEXTURE_2D, 0, Dxt1, 4, 4, 0, 8));
    EXPECT_ERROR(GL_INVALID_VALUE, image(GL_TEXTURE_2D, 0, Dxt1, 4, 4, 0, 16));
    EXPECT_ERROR(GL_NO_ERROR, image(GL_TEXTURE_2D, 0, Dxt5, 1, 1, 0, 16));
    EXPECT_ERROR(GL_INVALID_VALUE, image(GL_TEXTURE_2D, 0, Dxt1, -4, -4, 0, 8));
    EXPECT_ERROR(GL_INVALID_VALUE, image(GL_TEXTURE_2D, 0, Dxt1, 1 << 30, 1 << 30, 0, 0));
    EXPECT_ERROR(GL_INVALID_VALUE, image(GL_TEXTURE_2D, 0, Dxt1, 6, 4, 0, 16));
    EXPECT_ERROR(GL_INVALID_VALUE, image(GL_TEXTURE_2D, 12, Dxt1, 4, 4, 0, 8));
    EXPECT_ERROR(GL_INVALID_VALUE, image(GL_TEXTURE_2D, 11, Dxt1, 4, 4, 0, 8));
    EXPECT_ERROR(GL_INVALID_OPERATION, image(GL_TEXTURE_2D, 0, Dxt1, 4, 4, 1, 8));
    EXPECT_ERROR(GL_INVALID_VALUE, image(GL_TEXTURE_2D, 0, Dxt1, 4, 4, 2, 8));
    EXPECT_ERROR(GL_INVALID_ENUM, image(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB, 4, 4, 0, 8));
    EXPECT_ERROR(GL_INVALID_ENUM, image(GL_TEXTURE_CUBE_MAP, 0, Dxt1, 4, 4, 0, 8));
    EXPECT_ERROR(GL_INVALID_ENUM, image(GL_PROXY_TEXTURE_2D, 0, Dxt1, 4, 4, 0, 8));
    EXPECT_ERROR(GL_NO_ERROR, image(GL_TEXTURE_CUBE_MAP_NEGATIVE_Y, 0, Dxt1, 4, 4, 0, 8));
    EXPECT_EQ(LevelParameter(GL_TEXTURE_WIDTH, 0, GL_TEXTURE_CUBE_MAP_NEGATIVE_Y), 4);
    EXPECT_EQ(LevelParameter(GL_TEXTURE_WIDTH, 0, GL_TEXTURE_CUBE_MAP_POSITIVE_X), 0);
    EXPECT_ERROR(GL_INVALID_ENUM, gl.image1D(GL_TEXTURE_1D, 0, Dxt1, 4, 0, 8, data.data()));
    EXPECT_ERROR(GL_INVALID_VALUE, gl.image3D(GL_TEXTURE_3D, 0, Dxt1, 4, 4, 4, 0, 32, data.data()));

    EXPECT_ERROR(GL_INVALID_VALUE, subImage(1, 0, 8, 8, Dxt1, 32));
    EXPECT_ERROR(GL_INVALID_VALUE, subImage(1, 4, 16, 16, Dxt1, 128));
    EXPECT_ERROR(GL_NO_ERROR, subImage(1, 0, 16, 16, Dxt1, 128));
    EXPECT_ERROR(GL_INVALID_OPERATION, subImage(1, 0, 16, 16, Dxt1Alpha, 128));
    EXPECT_ERROR(GL_INVALID_OPERATION, subImage(1, 0, -16, 16, Dxt1, 128));
    EXPECT_ERROR(GL_INVALID_OPERATION, subImage(2, 0, 16, 16, Dxt1, 128));  // not defined
    EXPECT_ERROR(GL_INVALID_VALUE,
                 glTexSubImage2D(GL_TEXTURE_2D, 1, 8, 0, 9, 16, GL_RGB, GL_UNSIGNED_BYTE, data.data()));

    EXPECT_ERROR(GL_INVALID_VALUE, plain(GL_COMPRESSED_RGB, 4096, 0, GL_RGB));
    Bytes out(16);
    EXPECT_ERROR(GL_INVALID_VALUE, gl.get(GL_TEXTURE_2D, 12, out.data()));
    EXPECT_ERROR(GL_INVALID_OPERATION, gl.get(GL_TEXTURE_2D, 3, out.data()));
    EXPECT_ERROR(GL_NO_ERROR, plain(GL_RGB, 4, 0, GL_RGB));
    EXPECT_ERROR(GL_INVALID_OPERATION, gl.get(GL_TEXTURE_2D, 0, out.data()));
    EXPECT_EQ(out, Bytes(16));
#undef EXPECT_ERROR
}

// Programs put images of any size into a corner of such textures.
TEST_F(CompressedTextures, ChangeInParts) {
    const Bytes red = {255, 0, 0}, black(64 * 64 * 3);
    const auto texel = [](int x, int y) {
        Bytes texels(64 * 64 * 3);
        glGetTexImage(GL_TEXTURE_2D, 0, GL_BGR, GL_UNSIGNED_BYTE, texels.data());
        const auto found = texels.begin() + (y * 64 + x) * 3;
        return Bytes(found, found + 3);
    };
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (GLint format : {GL_COMPRESSED_RGB, GL_COMPRESSED_RGBA}) {
        glTexImage2D(GL_TEXTURE_2D, 0, format, 64, 64, 0, GL_RGB, GL_UNSIGNED_BYTE, black.data());
        glTexSubImage2D(GL_TEXTURE_2D, 0, 41, 62, 1, 1, GL_RGB, GL_UNSIGNED_BYTE, red.data());
        EXPECT_EQ(texel(41, 62), (Bytes{0, 0, 255}));
        EXPECT_EQ(texel(40, 62), (Bytes{0, 0, 0}));
        EXPECT_EQ(texel(41, 63), (Bytes{0, 0, 0}));
        glClearColor(0, 0, 1, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 4, 8, -4, 0, 12, 8);  // its first columns lie beside the window
        EXPECT_EQ(texel(8, 8), (Bytes{255, 0, 0}));
        EXPECT_EQ(texel(15, 15), (Bytes{255, 0, 0}));
        EXPECT_EQ(texel(7, 8), (Bytes{0, 0, 0}));
        EXPECT_EQ(texel(16, 15), (Bytes{0, 0, 0}));
    }
    glTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB, 6, 6, 1, GL_RGB, GL_UNSIGNED_BYTE, black.data());
    EXPECT_EQ(LevelParameter(GL_TEXTURE_COMPRESSED), 0);  // no block has a border
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Programs that load blocks read and replace them later, so a change of texels leaves the format alone.
TEST_F(CompressedTextures, KeepAFormatThatWasChosen) {
    const Bytes white(64 * 3, 0xFF);
    Bytes blocks;
    for (int i = 0; i < 16; ++i) {
        blocks.insert(blocks.end(), RedBlock, std::end(RedBlock));
    }
    gl.image2D(GL_TEXTURE_2D, 0, Dxt1, 16, 16, 0, 128, blocks.data());
    const auto expectBlocks = [this](int block, const Bytes& changed) {
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        const Bytes stored = Stored();
        ASSERT_EQ(stored.size(), 128u);
        for (int i = 0; i < 16; ++i) {
            const Bytes expected = i % 4 < block && i / 4 < block ? changed : Bytes(RedBlock, std::end(RedBlock));
            EXPECT_EQ(Bytes(stored.begin() + i * 8, stored.begin() + i * 8 + 8), expected) << i;
        }
    };
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 8, 8, GL_RGB, GL_UNSIGNED_BYTE, white.data());
    expectBlocks(2, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0});
    gl.subImage2D(GL_TEXTURE_2D, 0, 0, 0, 16, 16, Dxt1, 128, blocks.data());
    expectBlocks(0, {});

    glClearColor(0, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 4, 4);
    expectBlocks(1, Bytes(BlueBlock, std::end(BlueBlock)));
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 4, 0, 0, 0, 4, 4);  // only the corner may change
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 4, 4, 4, GL_RGB, GL_UNSIGNED_BYTE, white.data());
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    expectBlocks(1, Bytes(BlueBlock, std::end(BlueBlock)));

    Bytes texel(4 * 4 * 3);  // the rest of a block stays, as far as four colours reach
    gl.image2D(GL_TEXTURE_2D, 0, Dxt1, 4, 4, 0, 8, RedBlock);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 2, 3, GL_RGB, GL_UNSIGNED_BYTE, white.data());
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGB, GL_UNSIGNED_BYTE, texel.data());
    EXPECT_EQ(Bytes(texel.begin() + 3, texel.begin() + 9), (Bytes{248, 252, 248, 248, 0, 0}));
    EXPECT_EQ(Bytes(texel.end() - 3, texel.end()), (Bytes{248, 0, 0}));
}

TEST_F(CompressedTextures, SizesOfAllKinds) {
    const Bytes pixels(8192 * 4, 0x80);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGBA, 8192, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    for (const auto [width, height, size] :
         {std::array{2048, 1, 8192}, {1, 2048, 8192}, {2, 2, 16}, {64, 64, 4096}, {0, 0, 0}}) {
        glTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGBA, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        EXPECT_EQ(LevelParameter(GL_TEXTURE_WIDTH), width);
        EXPECT_EQ(LevelParameter(GL_TEXTURE_HEIGHT), height);
        EXPECT_EQ(LevelParameter(GL_TEXTURE_COMPRESSED_IMAGE_SIZE), size);
        EXPECT_EQ(glGetError(), GLenum(size ? GL_NO_ERROR : GL_INVALID_OPERATION));
        Bytes texels(size_t(width * height * 4 + 1), 0xEE);
        glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
        EXPECT_EQ(texels.back(), 0xEE);
        EXPECT_EQ(texels[0], size ? 0x80 : 0xEE);
    }
    // What can't be stored in blocks is stored without them.
    glTexImage1D(GL_TEXTURE_1D, 0, GL_COMPRESSED_RGB, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, pixels.data());
    EXPECT_EQ(LevelParameter(GL_TEXTURE_COMPRESSED, 0, GL_TEXTURE_1D), 0);
    glCopyTexImage2D(GL_TEXTURE_2D, 0, Dxt3, 0, 0, 4, 4, 0);
    EXPECT_EQ(LevelParameter(GL_TEXTURE_COMPRESSED), 0);
    EXPECT_EQ(LevelParameter(GL_TEXTURE_ALPHA_SIZE), 8);
    glTexImage2D(GL_PROXY_TEXTURE_2D, 0, GL_RGB_S3TC, 64, 32, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
    EXPECT_EQ(LevelParameter(GL_TEXTURE_WIDTH, 0, GL_PROXY_TEXTURE_2D), 64);
    EXPECT_EQ(LevelParameter(GL_TEXTURE_INTERNAL_FORMAT, 0, GL_PROXY_TEXTURE_2D), GLint(Dxt1));
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

class DrawnBlocks : public ChipTest {
protected:
    explicit DrawnBlocks(const char* className = "TestWindow")
        : window({.client = {0, 0, 64, 64}, .className = className}) {
        glDisable(GL_DITHER);
        SetFilter(GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        glEnable(GL_TEXTURE_2D);
    }
    static void SetFilter(GLint filter) { glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter); }

    // The whole window, with the texture `repeats` times on each axis.
    static Picture Draw(float repeats = 1) {
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(GL_QUADS);
        for (const auto& [s, t] : {std::array{0.0f, 0.0f}, {1.0f, 0.0f}, {1.0f, 1.0f}, {0.0f, 1.0f}}) {
            glTexCoord2f(s * repeats, t * repeats);
            glVertex2f(s * 2 - 1, t * 2 - 1);
        }
        glEnd();
        return DrawnPicture();
    }

    TestWindow window;
    CompressedCalls gl;
};
FOR_EACH_CHIP(DrawnBlocks);

TEST_P(DrawnBlocks, ShowTheirTexels) {
    // Four columns: red, green, their mean, and what only one of the two formats has.
    Bytes block = {0xE0, 0x07, 0x00, 0xF8, 0xE1, 0xE1, 0xE1, 0xE1};
    gl.image2D(GL_TEXTURE_2D, 0, Dxt1Alpha, 4, 4, 0, 8, block.data());
    Picture picture = Draw();
    const uint32_t columns[] = {0xF80000, 0x00FC00, 0x7C7E00, 0x000000};
    for (int column = 0; column < 4; ++column) {
        EXPECT_LE(Distance(picture.At(column * 16 + 8, 32), columns[column]), 8) << column;
    }
    glEnable(GL_ALPHA_TEST);  // the last one is transparent as well
    glAlphaFunc(GL_GREATER, 0.5f);
    glClearColor(0, 0, 1, 1);
    EXPECT_EQ(Draw().At(56, 32), 0x0000FFu);

    const uint8_t alphas[] = {0x0F, 0xF0, 0x0F, 0xF0, 0x0F, 0xF0, 0x0F, 0xF0};  // the first and the last column
    block.insert(block.begin(), alphas, std::end(alphas));
    gl.image2D(GL_TEXTURE_2D, 0, Dxt3, 4, 4, 0, 16, block.data());
    picture = Draw();
    EXPECT_LE(Distance(picture.At(8, 32), 0xF80000), 8);
    EXPECT_EQ(picture.At(24, 32), 0x0000FFu);
    EXPECT_LE(Distance(picture.At(56, 32), 0xA55400), 8);
    glDisable(GL_ALPHA_TEST);

    for (const auto& [data, color] : {std::pair{RedBlock, 0xF80000u}, {BlueBlock, 0x0000F8u}}) {
        gl.image2D(GL_TEXTURE_2D, 0, Dxt1, 4, 4, 0, 8, data);
        EXPECT_LE(Distance(Draw().At(32, 32), color), 8);
    }
    gl.subImage2D(GL_TEXTURE_2D, 0, 0, 0, 4, 4, Dxt1, 8, RedBlock);
    EXPECT_LE(Distance(Draw().At(32, 32), 0xF80000), 8);
}

TEST_P(DrawnBlocks, AreTheSameByTheChipAndTheProcessor) {
    Bytes pixels;
    for (int i = 0; i < 16 * 16 * 3; ++i) {
        pixels.push_back(uint8_t(i < 16 * 3 ? 255 : i * 7));  // the first row is white
    }
    glTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB, 16, 16, 0, GL_RGB, GL_UNSIGNED_BYTE, pixels.data());
    const Picture byChip = Draw();
    glDrawBuffer(GL_FRONT_AND_BACK);
    const Picture byProcessor = Draw();
    for (int i = 0; i < 64 * 64; ++i) {
        ASSERT_LE(Distance(byChip.pixels[size_t(i)], byProcessor.pixels[size_t(i)]), 1) << i;
    }
}

TEST_P(DrawnBlocks, HaveLevelsDownToASingleTexel) {
    Bytes blocks;
    for (int i = 0; i < 16; ++i) {
        blocks.insert(blocks.end(), RedBlock, std::end(RedBlock));
    }
    for (int level = 0; level < 5; ++level) {
        const int size = 16 >> level, count = std::max(size / 4, 1) * std::max(size / 4, 1);
        if (level == 3) {
            for (size_t i = 0; i < blocks.size(); i += 8) {
                memcpy(&blocks[i], BlueBlock, 8);
            }
        }
        gl.image2D(GL_TEXTURE_2D, level, Dxt1, size, size, 0, count * 8, blocks.data());
    }
    SetFilter(GL_NEAREST_MIPMAP_NEAREST);
    EXPECT_LE(Distance(Draw(8).At(32, 32), 0xF80000), 8);
    EXPECT_LE(Distance(Draw(32).At(32, 32), 0x0000F8), 8);  // two texels wide
    EXPECT_LE(Distance(Draw(100).At(32, 32), 0x0000F8), 8);
}

// The smaller levels are whole tiles, the first one isn't.
TEST_P(DrawnBlocks, FitTogetherWhenTheyComeInTiles) {
    SetFilter(GL_NEAREST_MIPMAP_NEAREST);
    for (int level = 0; level < 5; ++level) {
        const int size = 16 >> level, tile = std::min(size, 8);
        const Bytes pixels(size_t(8 * 8 * 4), level ? 0 : 0xFF);
        glTexImage2D(GL_TEXTURE_2D, level, GL_COMPRESSED_RGB, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        for (int i = 0; i < size / tile * (size / tile); ++i) {
            const int x = i % 2 * tile, y = i / 2 * tile;
            glTexSubImage2D(GL_TEXTURE_2D, level, x, y, tile, tile, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        }
    }
    EXPECT_EQ(Draw().At(32, 32), 0xFFFFFFu);
    EXPECT_EQ(Draw(16).At(32, 32), 0x000000u);
}

TEST_P(DrawnBlocks, FitTogetherWhenOneComesFromTheWindow) {
    SetFilter(GL_NEAREST_MIPMAP_NEAREST);
    for (int level = 0; level < 5; ++level) {
        const int size = 16 >> level;
        if (level == 2) {
            glClear(GL_COLOR_BUFFER_BIT);
            glCopyTexImage2D(GL_TEXTURE_2D, level, GL_COMPRESSED_RGB, 0, 0, size, size, 0);
        } else {
            glTexImage2D(GL_TEXTURE_2D, level, GL_COMPRESSED_RGB, size, size, 0, GL_RGB, GL_UNSIGNED_BYTE,
                         Bytes(16 * 16 * 3, 0xF8).data());
        }
    }
    EXPECT_LE(Distance(Draw().At(32, 32), 0xF8F8F8), 8);
    EXPECT_EQ(Draw(16).At(32, 32), 0x000000u);
}

// A program whose textures are compressed without its asking.
class Unasked : public DrawnBlocks {
protected:
    Unasked() : DrawnBlocks("Soldier of Fortune 2") {}
};
FOR_EACH_CHIP(Unasked);

TEST_P(Unasked, CompressionEndsWhenAPartChanges) {
    Bytes pixels;
    for (int i = 0; i < 16 * 16; ++i) {
        pixels.insert(pixels.end(), {0, 255, 0, 255});
    }
    SetFilter(GL_NEAREST_MIPMAP_NEAREST);
    for (int level = 0; level < 5; ++level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, 16 >> level, 16 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     pixels.data());
    }
    EXPECT_EQ(LevelParameter(GL_TEXTURE_INTERNAL_FORMAT), GLint(Dxt3));
    EXPECT_LE(Distance(Draw().At(32, 32), 0x00FC00), 8);

    const uint8_t red[] = {255, 0, 0, 255};
    glPixelTransferf(GL_GREEN_BIAS, 1);  // not for texels that are there already
    glTexSubImage2D(GL_TEXTURE_2D, 0, 3, 3, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, red);
    glPixelTransferf(GL_GREEN_BIAS, 0);
    EXPECT_EQ(LevelParameter(GL_TEXTURE_INTERNAL_FORMAT), GLint(GL_RGBA4));
    const Picture picture = Draw();
    EXPECT_EQ(picture.At(14, 14), 0xFFFF00u);
    EXPECT_LE(Distance(picture.At(18, 14), 0x00FF00), 17);
    EXPECT_LE(Distance(Draw(100).At(32, 32), 0x00FF00), 17);  // the last level still belongs to it
    EXPECT_EQ(LevelParameter(GL_TEXTURE_INTERNAL_FORMAT, 4), GLint(GL_RGBA4));

    SetFilter(GL_NEAREST);  // pixels that can't be compressed stay as they are
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 16, 16, 0, GL_BGRA, GL_UNSIGNED_BYTE, pixels.data());
    EXPECT_EQ(LevelParameter(GL_TEXTURE_INTERNAL_FORMAT), GLint(GL_RGBA8));
    EXPECT_EQ(Draw().At(32, 32), 0x00FF00u);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(Unasked, CompressionEndsWithACopyFromTheWindow) {
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, 16, 16, 0, GL_RGB, GL_UNSIGNED_BYTE, Bytes(16 * 16 * 3).data());
    EXPECT_EQ(LevelParameter(GL_TEXTURE_INTERNAL_FORMAT), GLint(Dxt1));
    glClearColor(1, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 16, 16);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    EXPECT_EQ(Draw().At(32, 32), 0xFF00FFu);
}

TEST_P(Unasked, CompressionEndsWithoutMemory) {
    const Bytes pixels(16 * 16 * 4);
    const auto load = [&pixels] {
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 16, 16, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    };
    for (int allocation = 0; allocation < 4; ++allocation) {
        load();
        Sim::Fail("GlobalAlloc", allocation);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 8, 8, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        Sim::StopFailing("GlobalAlloc");
        EXPECT_EQ(Draw().At(32, 32), 0u) << allocation;  // without a texture it would be white
        load();
        Sim::Fail("GlobalAlloc", allocation);
        glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, 8, 8);
        Sim::StopFailing("GlobalAlloc");
    }
    load();
    EXPECT_EQ(Draw().At(32, 32), 0u);
}

}  // namespace
