// What the calls on textures accept, refuse and leave behind.
#include <array>
#include <functional>
#include <vector>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

const auto TexImage3D = [] { return ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3DEXT"); };

class TextureCalls : public ChipTest {
protected:
    TextureCalls() {
        glDisable(GL_DITHER);
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        glEnable(GL_TEXTURE_2D);
    }

    static GLint Binding(GLenum name) {
        GLint bound = -1;
        glGetIntegerv(name, &bound);
        return bound;
    }
    static Picture Draw() {
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(GL_QUADS);
        for (const auto& at : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
            glTexCoord2i(at.first, at.second);
            glVertex2i(at.first * 2 - 1, at.second * 2 - 1);
        }
        glEnd();
        return DrawnPicture();
    }
    static void SetColor(uint32_t color) {
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_BGRA, GL_UNSIGNED_BYTE, &color);
    }

    TestWindow window{{.client = {0, 0, 64, 64}}};
};
FOR_EACH_CHIP(TextureCalls);

TEST_P(TextureCalls, BindNames) {
    glBindTexture(GL_TEXTURE_2D, 7);
    EXPECT_TRUE(glIsTexture(7));
    glBindTexture(GL_TEXTURE_3D, 7);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    EXPECT_EQ(Binding(GL_TEXTURE_BINDING_3D), 0);

    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    activate(GL_TEXTURE1_ARB);
    const GLuint names[] = {3, 4, 5, 0, 9};
    for (GLuint name : {3, 5, 9, 4}) {
        glBindTexture(GL_TEXTURE_2D, name);
    }
    GLboolean resident[5];
    EXPECT_FALSE(glAreTexturesResident(5, names, resident));
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    glDeleteTextures(5, names);
    EXPECT_EQ(Binding(GL_TEXTURE_BINDING_2D), 0);
    EXPECT_FALSE(glIsTexture(3) || glIsTexture(4) || glIsTexture(9));
    activate(GL_TEXTURE0_ARB);
    EXPECT_EQ(Binding(GL_TEXTURE_BINDING_2D), 7);
}

TEST_P(TextureCalls, RefuseWhatCannotBe) {
    static const std::vector<char> texels(66 * 66 * 4);
    const auto subImage = [](int x, int y, int width, int height) {
        glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, width, height, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    };
    const auto image = [](GLenum target, int level, GLint format, int width, int height, int border, GLenum pixels,
                          GLenum type) {
        glTexImage2D(target, level, format, width, height, border, pixels, type, texels.data());
    };
    image(GL_TEXTURE_2D, 0, GL_RGBA8, 66, 66, 1, GL_RGBA, GL_UNSIGNED_BYTE);
    const struct {
        const char* name;
        std::function<void()> call;
        GLenum error;
    } cases[] = {
        {"with its border", [=] { subImage(-1, 0, 66, 1); }, GL_NO_ERROR},
        {"left of the border", [=] { subImage(-2, 0, 1, 1); }, GL_INVALID_VALUE},
        {"beyond the border", [=] { subImage(0, 0, 66, 1); }, GL_INVALID_VALUE},
        {"a far offset", [=] { subImage(0x7FFFFFFF, 0, 1, 1); }, GL_INVALID_VALUE},
        {"nothing", [=] { subImage(0, 0, 0, 0); }, GL_NO_ERROR},
        {"a side that wraps", [=] { image(GL_TEXTURE_2D, 2, GL_RGBA8, 1 << 30, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE); },
         GL_INVALID_VALUE},
        {"a size that wraps",
         [] { TexImage3D()(GL_TEXTURE_3D, 0, GL_RGBA8, 2048, 2048, 1024, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr); },
         GL_OUT_OF_MEMORY},
        {"an odd side", [=] { image(GL_TEXTURE_2D, 0, GL_RGBA8, 6, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE); },
         GL_INVALID_VALUE},
        {"a face as a texture", [] { glBindTexture(GL_TEXTURE_CUBE_MAP_POSITIVE_X, 1); }, GL_INVALID_ENUM},
        {"a cube's proxy", [=] { image(GL_PROXY_TEXTURE_CUBE_MAP, 0, GL_RGBA8, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE); },
         GL_NO_ERROR},
        {"three fields for four", [=] { image(GL_TEXTURE_2D, 0, GL_RGB8, 8, 8, 0, GL_RGBA, GL_UNSIGNED_SHORT_5_6_5); },
         GL_INVALID_OPERATION},
        {"bits as colours", [=] { image(GL_TEXTURE_2D, 0, GL_RGB8, 8, 8, 0, GL_RGB, GL_BITMAP); }, GL_INVALID_ENUM},
        {"float indexes", [=] { image(GL_TEXTURE_2D, 0, GL_COLOR_INDEX8_EXT, 8, 8, 0, GL_COLOR_INDEX, GL_FLOAT); },
         GL_INVALID_VALUE},
        {"bits as indexes", [=] { image(GL_TEXTURE_2D, 0, GL_COLOR_INDEX8_EXT, 8, 8, 0, GL_COLOR_INDEX, GL_BITMAP); },
         GL_INVALID_VALUE},
        {"depths among colours",
         [] { glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, GL_DEPTH_COMPONENT, GL_FLOAT, texels.data()); },
         GL_INVALID_OPERATION},
        {"a copy by an old name, with an odd side", [] { glCopyTexImage2D(GL_TEXTURE_2D, 0, 3, 0, 0, 6, 8, 0); },
         GL_INVALID_ENUM},
        {"a large proxy", [=] { image(GL_PROXY_TEXTURE_2D, 0, GL_RGBA8, 4096, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE); },
         GL_NO_ERROR},
    };
    for (const auto& c : cases) {
        c.call();
        EXPECT_EQ(glGetError(), c.error) << c.name;
    }
    const auto proxyWidth = [](GLenum target) {
        GLint width = -1;
        glGetTexLevelParameteriv(target, 0, GL_TEXTURE_WIDTH, &width);
        return width;
    };
    EXPECT_EQ(proxyWidth(GL_PROXY_TEXTURE_2D), 0);
    EXPECT_EQ(proxyWidth(GL_PROXY_TEXTURE_CUBE_MAP), 8);
    for (const int depth : {4, 1024}) {  // the second takes more memory than a process has
        TexImage3D()(GL_PROXY_TEXTURE_3D, 0, GL_RGBA8, 2048, 2048, depth, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        EXPECT_EQ(proxyWidth(GL_PROXY_TEXTURE_3D), depth == 4 ? 2048 : 0);
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Transfers change texels on their way in, and never on their way back. Only solid textures skip images.
TEST_P(TextureCalls, AnswerTheirTexels) {
    const auto read = [](GLenum target, GLenum format, GLenum type) {
        std::array<uint32_t, 4> texels = {1, 1, 1, 1};
        glGetTexImage(target, 0, format, type, texels.data());
        return texels;
    };
    const uint32_t texels[] = {0xFF204060, 0xFF112233, 0, 0};
    glPixelStorei(GL_UNPACK_SKIP_IMAGES, 1);
    glPixelStorei(GL_PACK_SKIP_IMAGES, 1);
    glPixelTransferf(GL_RED_SCALE, 2);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_BGRA, GL_UNSIGNED_BYTE, texels);
    EXPECT_EQ(read(GL_TEXTURE_2D, GL_BGRA, GL_UNSIGNED_BYTE), (std::array<uint32_t, 4>{0xFF404060, 1, 1, 1}));
    TexImage3D()(GL_TEXTURE_3D, 0, GL_RGBA8, 1, 1, 1, 0, GL_BGRA, GL_UNSIGNED_BYTE, texels);
    EXPECT_EQ(read(GL_TEXTURE_3D, GL_BGRA, GL_UNSIGNED_BYTE), (std::array<uint32_t, 4>{1, 0xFF222233, 1, 1}));

    const float tooBright[] = {1.5f, 0, 0, 1};
    glPixelTransferf(GL_RED_SCALE, 1);
    glPixelTransferf(GL_POST_CONVOLUTION_RED_SCALE, 2);  // though nothing is convolved
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_FLOAT, tooBright);
    EXPECT_EQ(read(GL_TEXTURE_2D, GL_BGRA, GL_UNSIGNED_BYTE)[0], 0xFFFF0000);

    for (GLint layout : {GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT32}) {
        const GLushort depth = 0x8123;
        glTexImage2D(GL_TEXTURE_2D, 0, layout, 1, 1, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, &depth);
        EXPECT_EQ(read(GL_TEXTURE_2D, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT)[0], 0x8123u) << std::hex << layout;
    }
    EXPECT_EQ(read(GL_TEXTURE_2D, GL_RGBA, GL_UNSIGNED_BYTE)[0], 1u);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
}

TEST_P(TextureCalls, PalettesColourIndexes) {
    const auto setTable = ExtensionProc<PFNGLCOLORTABLEEXTPROC>("glColorTableEXT");
    const auto setPart = ExtensionProc<PFNGLCOLORSUBTABLEEXTPROC>("glColorSubTableEXT");
    const auto getParameter = ExtensionProc<PFNGLGETCOLORTABLEPARAMETERIVEXTPROC>("glGetColorTableParameterivEXT");
    const uint8_t indexes[] = {5, 200};  // which is 8 in a table of 16
    glTexImage2D(GL_TEXTURE_2D, 0, GL_COLOR_INDEX8_EXT, 2, 1, 0, GL_COLOR_INDEX, GL_UNSIGNED_BYTE, indexes);
    EXPECT_EQ(Draw().At(16, 32), 0xFFFFFFu);  // not complete yet

    std::vector<uint32_t> colors(16, 0xFF112233);
    colors[5] = 0xFF0000FF;
    setTable(GL_TEXTURE_2D, GL_RGBA, 16, GL_BGRA, GL_UNSIGNED_BYTE, colors.data());
    EXPECT_EQ(Draw().At(16, 32), 0x0000FFu);
    EXPECT_EQ(Draw().At(48, 32), 0x112233u);
    const uint32_t green = 0xFF00FF00;
    setPart(GL_TEXTURE_2D, 8, 1, GL_BGRA, GL_UNSIGNED_BYTE, &green);
    EXPECT_EQ(Draw().At(16, 32), 0x0000FFu);
    EXPECT_EQ(Draw().At(48, 32), 0x00FF00u);

    const std::vector<uint8_t> grays(32768, 0x40);
    setTable(GL_TEXTURE_2D, GL_LUMINANCE, 32768, GL_LUMINANCE, GL_UNSIGNED_BYTE, grays.data());
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    EXPECT_EQ(Draw().Count(0x404040), 64 * 64);

    const float tooBright[] = {1.5f, -1, 0.5f, 1};
    glPixelTransferf(GL_RED_SCALE, 0.5f);  // not for tables
    ReadPixel(0, 0);
    setTable(GL_TEXTURE_2D, GL_RGBA, 1, GL_RGBA, GL_FLOAT, tooBright);
    EXPECT_EQ(Draw().Count(0xFF0080), 64 * 64);

    setTable(GL_COLOR_TABLE, GL_RGBA, 4096, GL_RGBA, GL_UNSIGNED_BYTE, grays.data());
    EXPECT_EQ(glGetError(), GLenum(GL_TABLE_TOO_LARGE));
    GLint width = -1;
    getParameter(GL_COLOR_TABLE, GL_COLOR_TABLE_WIDTH, &width);
    EXPECT_EQ(width, 0);
}

// The part of the window that a copy reads lands where it belongs; texels beyond its edges stay.
TEST_P(TextureCalls, CopyFromTheWindow) {
    const uint32_t red = 0xFFFF0000;
    SetColor(red);
    Draw();
    glDisable(GL_TEXTURE_2D);
    glColor3f(0, 1, 0);
    glRectf(-1, -1, -0.9375f, 1);  // the first two columns
    glColor3f(1, 1, 1);
    glEnable(GL_TEXTURE_2D);
    const auto row = [](int count) {
        std::vector<uint32_t> texels(256);
        glGetTexImage(GL_TEXTURE_2D, 0, GL_BGRA, GL_UNSIGNED_BYTE, texels.data());
        texels.resize(size_t(count));
        return texels;
    };
    const std::vector<uint32_t> blue(256, 0xFF0000FF);
    const auto reset = [&] {
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 16, 16, 0, GL_BGRA, GL_UNSIGNED_BYTE, blue.data());
    };
    reset();
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, -4, 0, 16, 16);
    const uint32_t g = 0x00FF00, b = 0x0000FF, r = 0xFF0000;
    const uint32_t expected[] = {b, b, b, b, g, g, r, r};
    std::vector<uint32_t> texels = row(8);
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(texels[size_t(i)] & 0xFFFFFF, expected[i]) << i;
    }
    reset();
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1000, 0, 16, 16);  // nothing of it is there
    EXPECT_EQ(Draw().Count(0x0000FF), 64 * 64);
    glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1000, 0, 32, 32, 0);
    Draw();
    glCopyTexImage2D(GL_TEXTURE_2D, 0, 3, 0, 0, 32, 32, 0);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM));
}

// A texture that is bound between the vertices of a triangle shows from the next one on.
TEST_P(TextureCalls, BindInsideAPrimitive) {
    SetColor(0xFFFF0000);
    glBindTexture(GL_TEXTURE_2D, 1);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    SetColor(0xFF00FF00);
    glBindTexture(GL_TEXTURE_2D, 0);
    glClear(GL_COLOR_BUFFER_BIT);
    glBegin(GL_TRIANGLES);
    glVertex2i(-1, -1);
    glVertex2i(3, -1);
    glBindTexture(GL_TEXTURE_2D, 1);
    ExtensionProc<PFNGLCOPYCOLORTABLEEXTPROC>("glCopyColorTableEXT")(GL_TEXTURE_2D, GL_RGBA, 0, 0, 16);  // refused
    glVertex2i(-1, 3);
    glEnd();
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    EXPECT_EQ(DrawnPicture().Count(0xFF0000), 64 * 64);
    EXPECT_EQ(Draw().Count(0x00FF00), 64 * 64);
}

}  // namespace
