// Textured primitives, from the image in memory to the pixels.
#include <cmath>
#include <numeric>
#include <vector>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

constexpr uint32_t Red = 0xFF0000, Green = 0x00FF00, Blue = 0x0000FF, White = 0xFFFFFF, Black = 0;

class Textured : public ChipTest {
protected:
    Textured() {
        glDisable(GL_DITHER);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glEnable(GL_TEXTURE_2D);
    }

    // Texels as 0xRRGGBB, the lowest row first.
    static void SetImage(const std::vector<uint32_t>& texels, int width, int level = 0, GLint format = GL_RGB8,
                         uint8_t alpha = 255) {
        std::vector<uint8_t> bytes;
        for (uint32_t texel : texels) {
            bytes.insert(bytes.end(), {uint8_t(texel >> 16), uint8_t(texel >> 8), uint8_t(texel), alpha});
        }
        glTexImage2D(GL_TEXTURE_2D, level, format, width, int(texels.size()) / width, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     bytes.data());
    }
    // The whole window, with coordinates from 0 to `last`.
    static Picture Draw(float last = 1) {
        glClear(GL_COLOR_BUFFER_BIT);
        const float corners[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
        glBegin(GL_QUADS);
        for (const auto& at : corners) {
            glTexCoord2f(at[0] * last, at[1] * last);
            glVertex2f(at[0] * 2 - 1, at[1] * 2 - 1);
        }
        glEnd();
        return DrawnPicture();
    }

    TestWindow window{{.client = {0, 0, 64, 64}}};
};
FOR_EACH_CHIP(Textured);
FOR_OTHER_CHIPS(Textured);

TEST_P(Textured, ShowsItsTexelsAndWrapsThem) {
    SetImage({Red, Green, Blue, White}, 2);
    Picture picture = Draw();
    EXPECT_EQ(picture.At(16, 16), Red);
    EXPECT_EQ(picture.At(48, 16), Green);
    EXPECT_EQ(picture.At(16, 48), Blue);
    EXPECT_EQ(picture.At(48, 48), White);
    EXPECT_EQ(picture.Count(Red), 1024);

    picture = Draw(2);
    EXPECT_EQ(picture.Count(Red), 1024);
    EXPECT_EQ(picture.At(40, 40), Red);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);  // alone, between two draws
    picture = Draw(2);
    EXPECT_EQ(picture.At(40, 40), Green);
    EXPECT_EQ(picture.At(4, 40), Red);

    const uint8_t texel[] = {0, 0, 0};
    glTexSubImage2D(GL_TEXTURE_2D, 0, 1, 1, 1, 1, GL_RGB, GL_UNSIGNED_BYTE, texel);
    EXPECT_EQ(Draw().At(48, 48), Black);
    glDisable(GL_TEXTURE_2D);
    EXPECT_EQ(Draw().Count(White), 64 * 64);
}

TEST_P(Textured, HasItsColoursAtEveryCoordinate) {
    SetImage({Green, Green, Green, Green}, 2);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    glDrawBuffer(GL_FRONT_AND_BACK);  // by the processor
    for (const float last : {NAN, INFINITY, -1e30f, 3e9f}) {
        EXPECT_EQ(Draw(last).Count(Green), 64 * 64) << last;
    }
}

TEST_P(Textured, TakesSingleTexelsOfEveryLayout) {
    const uint8_t texel[] = {0, 255, 0};
    for (GLint format : {GL_RGB5, GL_RGBA8, GL_RGBA4, GL_RGB8}) {
        SetImage({Red, Red, Red, Red}, 2, 0, format);
        Draw();
        glTexSubImage2D(GL_TEXTURE_2D, 0, 1, 0, 1, 1, GL_RGB, GL_UNSIGNED_BYTE, texel);
        const Picture picture = Draw();
        EXPECT_LE(Distance(picture.At(48, 16), Green), 1) << std::hex << format;
        EXPECT_LE(Distance(picture.At(48, 48), Red), 1) << std::hex << format;
    }
}

TEST_P(Textured, ChangesColoursAsTheEnvironmentSays) {
    const float constant[] = {0, 0, 1, 1};
    glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, constant);
    const struct {
        GLenum mode;
        GLint format;
        uint32_t expected;  // of the texel 0xFF8000 with an alpha of 51, on 0x00FFFF
    } cases[] = {
        {GL_REPLACE, GL_RGBA8, 0xFF8000},       {GL_MODULATE, GL_RGBA8, 0x008000},
        {GL_DECAL, GL_RGBA8, 0x33E6CC},         {GL_DECAL, GL_RGB8, 0xFF8000},
        {GL_BLEND, GL_RGB8, 0x007FFF},          {GL_ADD, GL_RGB8, 0xFFFFFF},
        {GL_REPLACE, GL_ALPHA8, 0x00FFFF},      {GL_REPLACE, GL_LUMINANCE8, 0xFFFFFF},
        {GL_MODULATE, GL_LUMINANCE8, 0x00FFFF},
    };
    for (const auto& c : cases) {
        SetImage({0xFF8000}, 1, 0, c.format, 51);
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GLint(c.mode));
        glColor3f(0, 1, 1);
        EXPECT_LE(Distance(Draw().At(32, 32), c.expected), 2) << std::hex << c.mode << " " << c.format;
    }
}

// Its alpha is 1, which a combiner can ask for.
TEST_P(Textured, ShowsADepthAsGrey) {
    const GLushort depth = 0x8000;
    glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT16, 1, 1, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, &depth);
    EXPECT_EQ(Draw().At(32, 32), 0x808080u);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_COMBINE);
    glTexEnvi(GL_TEXTURE_ENV, GL_COMBINE_RGB, GL_REPLACE);
    EXPECT_EQ(Draw().At(32, 32), 0x808080u);
    glTexEnvi(GL_TEXTURE_ENV, GL_OPERAND0_RGB, GL_SRC_ALPHA);
    EXPECT_EQ(Draw().At(32, 32), White);
}

TEST_P(Textured, ShowsTheLargestDepthAsWhite) {
    const GLuint depths[4] = {~0u, ~0u, ~0u, ~0u};
    for (GLint format : {GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT32}) {
        for (GLsizei width : {1, 4}) {  // longer rows are stored four at a time
            glTexImage2D(GL_TEXTURE_2D, 0, format, width, 1, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, depths);
            EXPECT_EQ(Draw().At(32, 32), White) << std::hex << format << " " << width;
        }
    }
}

TEST_P(Textured, TakesTheLevelThatFits) {
    const uint32_t colors[] = {Red, Green, Blue, White};
    for (int level = 0; level < 4; ++level) {
        const int size = 8 >> level;
        SetImage(std::vector<uint32_t>(size_t(size * size), colors[level]), size, level);
    }
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    EXPECT_EQ(Draw(1).At(32, 32), Red);
    EXPECT_EQ(Draw(16).At(32, 32), Green);
    EXPECT_EQ(Draw(32).At(32, 32), Blue);
    EXPECT_EQ(Draw(100).At(32, 32), White);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    EXPECT_EQ(Draw(32).At(32, 32), Red);
    glDrawBuffer(GL_FRONT_AND_BACK);  // by the processor
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_LOD, 1.8f);
    EXPECT_EQ(Draw(100).At(32, 32), Blue);
}

TEST_P(Textured, ShowsNoLevelOfALargerImageBeforeIt) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    for (const auto& [size, color] : {std::pair{16, Red}, {8, Green}}) {
        for (int level = 0; size >> level; ++level) {
            const int side = size >> level;
            SetImage(std::vector<uint32_t>(size_t(side * side), color), side, level);
        }
        for (const GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {  // by the chip, by the processor
            glDrawBuffer(buffer);
            EXPECT_EQ(Draw(256).Count(color), 64 * 64);
        }
    }
}

// Two textures that a name each holds, on two units.
TEST_P(Textured, UnitsWorkOneAfterTheOther) {
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    SetImage({0xFFFF00}, 1);
    activate(GL_TEXTURE1_ARB);
    GLuint name;
    glGenTextures(1, &name);
    glBindTexture(GL_TEXTURE_2D, name);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    SetImage({0x00FFFF}, 1);
    EXPECT_EQ(Draw().At(32, 32), 0xFFFF00u);
    glEnable(GL_TEXTURE_2D);
    EXPECT_EQ(Draw().At(32, 32), Green);
    glDeleteTextures(1, &name);
    EXPECT_EQ(Draw().At(32, 32), 0xFFFF00u);
}

TEST_P(Textured, UnitsMultiplyTheirTexels) {
    SetImage({0x808080}, 1);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB")(GL_TEXTURE1_ARB);
    glEnable(GL_TEXTURE_2D);  // with the same texture
    glColor3f(0, 0, 0);
    for (GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {  // by the chip, by the processor
        glDrawBuffer(buffer);
        EXPECT_EQ(Draw().At(32, 32) & 0xFF, 64u);
    }
}

// One that is off, or whose texture has no image yet, passes on the colour that it gets.
TEST_P(Textured, UnitsNeedNoneBeforeThem) {
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    constexpr uint32_t texels[] = {0x00FFFF, 0xFF00FF, 0xFFFF00, 0x808080};
    constexpr GLuint withoutImage = 9;
    int units = 0;
    glGetIntegerv(GL_MAX_TEXTURE_UNITS_ARB, &units);
    for (int unit = 0; unit < units; ++unit) {
        glBindTexture(GL_TEXTURE_2D, GLuint(unit) + 1);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        SetImage({texels[unit]}, 1);
    }
    for (int used = 0; used < 1 << units; ++used) {
        for (const bool othersOn : {false, true}) {
            uint32_t expected = White;
            for (int unit = 0; unit < units; ++unit) {
                const bool on = used >> unit & 1;
                activate(GL_TEXTURE0 + GLenum(unit));
                glBindTexture(GL_TEXTURE_2D, on ? GLuint(unit) + 1 : withoutImage);
                (on || othersOn ? glEnable : glDisable)(GL_TEXTURE_2D);
                expected &= on ? texels[unit] : White;
            }
            for (const GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {  // by the chip, by the processor
                glDrawBuffer(buffer);
                EXPECT_LE(Distance(Draw().At(32, 32), expected), 1) << used << " " << othersOn;
            }
        }
    }
}

TEST_P(Textured, UnitsMoveTheirTextureAfterOthersDidSoAlone) {
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    SetImage({Red, Green}, 2);
    glMatrixMode(GL_TEXTURE);
    for (const GLenum unit : {GL_TEXTURE1, GL_TEXTURE0}) {
        activate(unit);
        glTranslatef(0.6f, 0, 0);
        glEnable(GL_TEXTURE_2D);
    }
    glDisable(GL_TEXTURE_2D);
    EXPECT_EQ(Draw().Count(Green), 64 * 64);  // the second unit has one coordinate
    glEnable(GL_TEXTURE_2D);
    const Picture picture = Draw();
    EXPECT_EQ(picture.At(16, 32), Green);
    EXPECT_EQ(picture.At(48, 32), Black);
}

// The default filter asks for levels that many programs never give.
TEST_P(Textured, DoesWithTheLevelsThatThereAre) {
    SetImage(std::vector<uint32_t>(64 * 64, Red), 64);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_LINEAR);
    glViewport(0, 0, 8, 8);
    for (GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {
        glDrawBuffer(buffer);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 0);
        EXPECT_EQ(Draw().At(4, 4), Red);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 1000);
        Draw();
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
}

}  // namespace
