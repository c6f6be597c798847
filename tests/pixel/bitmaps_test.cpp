// Bitmaps, which the chip draws where its picture is the processor's.
#include <GL/glext.h>

#include <numeric>
#include <vector>

#include "support/chips.h"

namespace {

constexpr int Letter[] = {13, 9};
constexpr uint8_t LetterBits[9][4] = {{0x80, 0x08}, {0x40, 0x10}, {0x20, 0x20}, {0x10, 0x40}, {0xFF, 0xF8},
                                      {0x00, 0x00}, {0x10, 0x40}, {0xAA, 0xA8}, {0xFF, 0xF8}};

void Write(float x, float y, int count = 1) {
    ExtensionProc<PFNGLWINDOWPOS3FARBPROC>("glWindowPos3fARB")(x, y, 0.5f);
    for (int i = 0; i < count; ++i) {
        glBitmap(Letter[0], Letter[1], 1.5f, 2, 14.25f, 1, LetterBits[0]);
    }
}

void Triangle() {
    glBegin(GL_TRIANGLES);
    glColor3f(0, 1, 0), glVertex3f(-1, -1, -0.5f);
    glColor3f(0, 0, 1), glVertex3f(1, -1, 0.5f);
    glColor3f(1, 0, 0), glVertex3f(0, 1, 0.5f);
    glEnd();
}

void WriteLarge() {
    std::vector<uint8_t> bits(1000 / 8 * 300);
    std::iota(bits.begin(), bits.end(), uint8_t(1));
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB")(30, 20);
    glBitmap(1000, 300, 500, 150, 0, 0, bits.data());
}

const struct {
    const char* name;
    void (*draw)();
} Scenes[] = {
    {"line", [] { Write(5, 5, 3); }},
    {"between pixels", [] { Write(5.3f, 5.8f, 3), Write(7.9f, 30.1f, 3); }},
    {"over the edges", [] { Write(-7, -4), Write(55, 60), Write(-2e9f, 0), Write(0, 3e9f), Write(70, 5); }},
    {"before and after triangles", [] { Write(5, 30), Triangle(), glColor3f(1, 1, 0), Write(20, 20, 2), Triangle(); }},
    {"scissor", [] { glScissor(10, 8, 20, 20), glEnable(GL_SCISSOR_TEST), Write(5, 5, 3); }},
    {"outside the viewport",
     [] {
         glViewport(0, 24, 64, 40), Write(5, 5, 3), Triangle(), Write(20, 20, 2);
         glEnable(GL_SCISSOR_TEST), glScissor(0, 0, 20, 20), Write(5, 5, 3), Write(0, 12);
     }},
    {"depth", [] { glEnable(GL_DEPTH_TEST), Triangle(), Write(5, 5, 4), Triangle(); }},
    {"blended", [] { Triangle(), glEnable(GL_BLEND), glBlendFunc(GL_SRC_ALPHA, GL_ONE), Write(5, 5, 3); }},
    {"alpha test",
     [] {
         glEnable(GL_ALPHA_TEST), glAlphaFunc(GL_GREATER, 0.5f), glColor4f(1, 1, 1, 0.4f), Write(5, 5);
         glColor4f(1, 1, 1, 0.6f), Write(5, 30);
     }},
    {"logic op", [] { Triangle(), glEnable(GL_COLOR_LOGIC_OP), glLogicOp(GL_XOR), Write(5, 5, 3); }},
    {"colour mask", [] { Triangle(), glColorMask(0, 1, 1, 1), Write(5, 5, 3), glColorMask(1, 1, 1, 1), Triangle(); }},
    {"stencil",
     [] {
         glEnable(GL_STENCIL_TEST), glStencilFunc(GL_ALWAYS, 1, 1), glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
         Write(5, 5, 3), glStencilFunc(GL_NOTEQUAL, 1, 1), Triangle();
     }},
    {"changes between letters",
     [] {
         Triangle(), Write(5, 5), glEnable(GL_BLEND), glBlendFunc(GL_ONE, GL_ONE), Write(5, 15), glDisable(GL_BLEND);
         Write(5, 25), glEnable(GL_CULL_FACE), Write(5, 35), glEnable(GL_SCISSOR_TEST), glScissor(0, 0, 30, 48);
         Write(20, 45), Triangle();
     }},
    {"fog",
     [] {
         glEnable(GL_FOG), glFogi(GL_FOG_MODE, GL_LINEAR), glFogf(GL_FOG_END, 2), Write(5, 5);
         glRasterPos3f(-0.5f, 0.1f, -0.8f), glBitmap(Letter[0], Letter[1], 0, 0, 20, 0, LetterBits[0]);
         glFogf(GL_FOG_END, 1), glBitmap(Letter[0], Letter[1], 0, 0, 0, 0, LetterBits[0]), Triangle();
         glDisable(GL_FOG), Write(5, 50);
     }},
    {"texture",
     [] {
         const uint8_t texel[] = {255, 128, 0, 255};
         glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texel);
         glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
         glEnable(GL_TEXTURE_2D), Write(5, 5), Triangle(), Write(20, 30);
         const uint8_t other[] = {0, 128, 255, 255};
         glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, other), Write(5, 45);
         glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE), Write(30, 45), Triangle();
     }},
    {"two textures in fog",
     [] {
         const uint8_t texels[][4] = {{255, 128, 0, 255}, {0, 255, 255, 255}};
         const auto setActive = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
         const auto setCoord = ExtensionProc<PFNGLMULTITEXCOORD2FARBPROC>("glMultiTexCoord2fARB");
         glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
         glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
         glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
         for (const GLenum unit : {GL_TEXTURE1_ARB, GL_TEXTURE0_ARB}) setActive(unit), glEnable(GL_TEXTURE_2D);
         glEnable(GL_FOG), glFogf(GL_FOG_DENSITY, 0.5f);
         for (int i = 0; i < 4; ++i) {
             setCoord(GL_TEXTURE0_ARB, 0.25f + 0.5f * float(i % 2), 0);
             setCoord(GL_TEXTURE1_ARB, 0.25f + 0.5f * float(i / 2), 0), Write(5, 5 + 15 * float(i), 2);
         }
     }},
    {"larger than the window", WriteLarge},
    {"many",
     [] {
         for (int i = 0; i < 5000; ++i) Write(float(i % 50), float(i % 47));
     }},
};

class Bitmaps : public ChipTest {
protected:
    static Picture Draw(void (*scene)(), bool byProcessor) {
        TestWindow window({.client = {0, 0, 64, 64}});
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        glColor4f(0.9f, 0.4f, 0.7f, 0.5f);
        glDrawBuffer(byProcessor ? GL_FRONT_AND_BACK : GL_BACK);
        scene();
        return DrawnPicture();
    }
};
FOR_EACH_CHIP(Bitmaps);

TEST_P(Bitmaps, LookAsTheProcessorDrawsThem) {
    for (const auto& scene : Scenes) {
        const Picture byChip = Draw(scene.draw, false), byProcessor = Draw(scene.draw, true);
        EXPECT_GT(64 * 64 - byChip.Count(0), 20) << scene.name;
        int different = 0;
        for (size_t i = 0; i < byChip.pixels.size(); ++i) {
            different += Distance(byChip.pixels[i], byProcessor.pixels[i]) > 2;
        }
        EXPECT_EQ(different, 0) << scene.name;
    }
}

TEST_P(Bitmaps, AndImagesHaveTheFogOfTheirCoordinate) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glEnable(GL_FOG), glFogi(GL_FOG_MODE, GL_LINEAR), glFogf(GL_FOG_END, 10);
    glFogi(GL_FOG_COORDINATE_SOURCE_EXT, GL_FOG_COORDINATE_EXT);
    ExtensionProc<PFNGLFOGCOORDFEXTPROC>("glFogCoordfEXT")(5);
    const uint8_t white[] = {255, 255, 255, 255};
    for (const bool byWindow : {false, true}) {
        byWindow ? ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB")(0, 0) : glRasterPos3f(-1, -1, 0.5f);
        glBitmap(1, 1, 0, 0, 1, 0, white);
        glDrawPixels(1, 1, GL_RGBA, GL_UNSIGNED_BYTE, white);
        for (const int x : {0, 1}) {
            EXPECT_NEAR(ReadPixel(x, 0) & 0xFF, 0x80, 1) << byWindow << " " << x;
        }
    }
}

TEST_P(Bitmaps, NeedNoWaitForTheEngine) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, LetterBits);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D), glEnable(GL_FOG);  // as programs leave them
    glClear(GL_COLOR_BUFFER_BIT);
    glFinish();
    const auto submissions = Sim::Stream().size();
    Write(5, 5, 10);
    EXPECT_EQ(Sim::Stream().size(), submissions);
}

}  // namespace
