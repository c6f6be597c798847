// Pbuffers: drawn to like a window, and shown by a texture.
#include <GL/wglext.h>

#include <vector>

#include "support/chips.h"

namespace {

struct PbufferCalls {
    PFNWGLCREATEPBUFFERARBPROC create = ExtensionProc<PFNWGLCREATEPBUFFERARBPROC>("wglCreatePbufferARB");
    PFNWGLGETPBUFFERDCARBPROC getDC = ExtensionProc<PFNWGLGETPBUFFERDCARBPROC>("wglGetPbufferDCARB");
    PFNWGLRELEASEPBUFFERDCARBPROC releaseDC = ExtensionProc<PFNWGLRELEASEPBUFFERDCARBPROC>("wglReleasePbufferDCARB");
    PFNWGLDESTROYPBUFFERARBPROC destroy = ExtensionProc<PFNWGLDESTROYPBUFFERARBPROC>("wglDestroyPbufferARB");
    PFNWGLQUERYPBUFFERARBPROC query = ExtensionProc<PFNWGLQUERYPBUFFERARBPROC>("wglQueryPbufferARB");
    PFNWGLBINDTEXIMAGEARBPROC bind = ExtensionProc<PFNWGLBINDTEXIMAGEARBPROC>("wglBindTexImageARB");
    PFNWGLRELEASETEXIMAGEARBPROC release = ExtensionProc<PFNWGLRELEASETEXIMAGEARBPROC>("wglReleaseTexImageARB");
    PFNWGLSETPBUFFERATTRIBARBPROC set = ExtensionProc<PFNWGLSETPBUFFERATTRIBARBPROC>("wglSetPbufferAttribARB");
};

constexpr int AsTexture[] = {WGL_TEXTURE_FORMAT_ARB, WGL_TEXTURE_RGBA_ARB, WGL_TEXTURE_TARGET_ARB, WGL_TEXTURE_2D_ARB,
                             0};
constexpr uint32_t Red = 0xFF0000, Green = 0x00FF00, Blue = 0x0000FF;

void Fill(int x, int y, int width, int height, uint32_t color) {
    glEnable(GL_SCISSOR_TEST);
    glScissor(x, y, width, height);
    glClearColor(float(color >> 16 & 0xFF) / 255, float(color >> 8 & 0xFF) / 255, float(color & 0xFF) / 255, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glDisable(GL_SCISSOR_TEST);
}

// ---- Images --------------------------------------------------------------------------------------------------------

class PbufferImages : public ChipTest {
protected:
    PbufferImages() { UseTexture(); }

    static void UseTexture() {
        glEnable(GL_TEXTURE_2D);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    }
    // Draws on a pbuffer with a context of its own, and comes back to the window.
    template <class Body> void On(HPBUFFERARB pbuffer, Body body) {
        HDC dc = gl.getDC(pbuffer);
        HGLRC context = wglCreateContext(dc);
        EXPECT_TRUE(wglMakeCurrent(dc, context));
        body();
        EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
        EXPECT_TRUE(wglDeleteContext(context));
    }
    // The window with the bound texture on all of it, read back.
    static std::vector<uint32_t> Shown() {
        glBegin(GL_QUADS);
        for (int i = 0; i < 4; ++i) {
            const int x = i == 1 || i == 2, y = i / 2;
            glTexCoord2i(x, y);
            glVertex2i(x * 2 - 1, y * 2 - 1);
        }
        glEnd();
        return {ReadPixel(8, 56) & 0xFFFFFF, ReadPixel(56, 56) & 0xFFFFFF, ReadPixel(8, 8) & 0xFFFFFF,
                ReadPixel(56, 8) & 0xFFFFFF};
    }
    using Corners = std::vector<uint32_t>;

    TestWindow window{{.client = {100, 50, 164, 114}}};
    PbufferCalls gl;
};
FOR_EACH_CHIP(PbufferImages);

TEST_P(PbufferImages, EachPbufferKeepsItsOwn) {
    HPBUFFERARB older = gl.create(window.dc, 6, 64, 32, AsTexture), newer = gl.create(window.dc, 6, 64, 32, AsTexture);
    EXPECT_TRUE(gl.bind(older, WGL_FRONT_LEFT_ARB));  // nothing is drawn yet
    On(older, [] {
        Fill(0, 0, 64, 16, Green);
        Fill(0, 16, 64, 16, Red);
        EXPECT_EQ(Sim::FindSurface(Sim::SurfaceInfo::BackBuffer).purpose, 1u);
    });
    On(newer, [] {
        Fill(0, 0, 64, 32, Blue);
        EXPECT_EQ(Sim::FindSurface(Sim::SurfaceInfo::BackBuffer).purpose, 5u);
    });
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 500);
    glPixelStorei(GL_UNPACK_SKIP_ROWS, 3);
    EXPECT_TRUE(gl.bind(older, WGL_FRONT_LEFT_ARB));
    EXPECT_EQ(Shown(), (Corners{Red, Red, Green, Green}));
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    glPixelStorei(GL_UNPACK_SKIP_ROWS, 0);

    // Another texture meanwhile.
    const uint32_t texels[] = {0xFF00FF00, 0xFF0000FF, 0xFFFF0000, 0xFFFFFFFF};
    GLuint name;
    glGenTextures(1, &name);
    glBindTexture(GL_TEXTURE_2D, name);
    UseTexture();
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    EXPECT_EQ(Shown(), (Corners{Blue, 0xFFFFFF, Green, Red}));
    EXPECT_TRUE(gl.release(older, WGL_FRONT_LEFT_ARB));

    glBegin(GL_TRIANGLES);
    EXPECT_FALSE(gl.bind(newer, WGL_FRONT_LEFT_ARB));
    glEnd();
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    EXPECT_TRUE(gl.bind(newer, WGL_FRONT_LEFT_ARB));
    EXPECT_TRUE(gl.destroy(newer));
    EXPECT_EQ(Shown(), (Corners{Blue, Blue, Blue, Blue}));
    EXPECT_TRUE(gl.bind(older, WGL_FRONT_LEFT_ARB));
    EXPECT_EQ(Shown(), (Corners{Red, Red, Green, Green}));
    EXPECT_TRUE(gl.destroy(older));
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(PbufferImages, FollowTheScreen) {
    HPBUFFERARB pbuffer = gl.create(window.dc, 6, 64, 64, AsTexture);
    HDC dc = gl.getDC(pbuffer);
    HGLRC context = wglCreateContext(dc);
    auto draw = [&](uint32_t color) {
        EXPECT_TRUE(wglMakeCurrent(dc, context));
        Fill(0, 0, 64, 32, color);
        Fill(0, 32, 64, 32, 0xFFFFFF);
        EXPECT_TRUE(SwapBuffers(dc));  // which shows nothing to anybody
        EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
        EXPECT_TRUE(gl.bind(pbuffer, WGL_FRONT_LEFT_ARB));
        EXPECT_EQ(Shown(), (Corners{0xFFFFFF, 0xFFFFFF, color, color}));
        EXPECT_EQ(Sim::ScreenPixel(20, 40), 0u);
    };
    const auto isLost = [&] {
        int lost = -1;
        EXPECT_TRUE(gl.query(pbuffer, WGL_PBUFFER_LOST_ARB, &lost));
        return lost;
    };
    draw(Red);
    EXPECT_EQ(isLost(), 0);
    Sim::SetScreenOwnedByOther(true);
    EXPECT_EQ(isLost(), 1);
    Sim::SetScreenOwnedByOther(false);
    EXPECT_TRUE(gl.bind(pbuffer, WGL_FRONT_LEFT_ARB));  // finds new surfaces
    EXPECT_EQ(isLost(), 1);                             // the picture doesn't come back
    for (Sim::ScreenFormat format :
         {Sim::ScreenFormat::Rgb565, Sim::ScreenFormat::Rgb555, Sim::ScreenFormat::Xrgb8888}) {
        Sim::ChangeScreenMode(800, 600, format);
        EXPECT_TRUE(gl.bind(pbuffer, WGL_FRONT_LEFT_ARB));
        draw(Green);
        draw(Blue);
    }
    EXPECT_TRUE(wglDeleteContext(context));
}

TEST_P(PbufferImages, StayWhenTheWindowChanges) {
    On(gl.create(window.dc, 6, 64, 64, nullptr), [&] {
        Fill(0, 0, 64, 64, Red);
        SetWindowPos(window.window, nullptr, 0, 0, 100, 100, SWP_NOMOVE);
        EXPECT_EQ(ReadPixel(8, 8) & 0xFFFFFF, Red);
    });
}

TEST_P(PbufferImages, AreAsLargeAsAsked) {
    Sim::ChangeScreenMode(640, 480, Sim::ScreenFormat::Xrgb8888);
    HPBUFFERARB pbuffer = gl.create(window.dc, 6, 512, 512, AsTexture);
    On(pbuffer, [] {
        Fill(0, 0, 512, 256, Green);
        Fill(0, 256, 512, 256, Red);
    });
    EXPECT_TRUE(gl.bind(pbuffer, WGL_FRONT_LEFT_ARB));
    EXPECT_EQ(Shown(), (Corners{Red, Red, Green, Green}));
}

// A decal would show nothing of it by the alpha that the pbuffer has.
TEST_P(PbufferImages, HaveNoAlphaUnlessAskedFor) {
    constexpr int withoutAlpha[] = {WGL_TEXTURE_FORMAT_ARB, WGL_TEXTURE_RGB_ARB, WGL_TEXTURE_TARGET_ARB,
                                    WGL_TEXTURE_2D_ARB, 0};
    HPBUFFERARB pbuffer = gl.create(window.dc, 6, 64, 64, withoutAlpha);
    On(pbuffer, [] {
        glClearColor(1, 0, 0, 0);
        glClear(GL_COLOR_BUFFER_BIT);
    });
    EXPECT_TRUE(gl.bind(pbuffer, WGL_FRONT_LEFT_ARB));
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_DECAL);
    EXPECT_EQ(Shown(), (Corners{Red, Red, Red, Red}));
}

// ---- Pbuffers ------------------------------------------------------------------------------------------------------

class Pbuffers : public testing::Test {
protected:
    int Query(HPBUFFERARB pbuffer, int attribute) const {
        int value = -1;
        EXPECT_TRUE(gl.query(pbuffer, attribute, &value)) << std::hex << attribute;
        return value;
    }
    static bool TakeQuitMessage() {
        MSG message;
        return PeekMessageA(&message, nullptr, WM_QUIT, WM_QUIT, PM_REMOVE);
    }

    TestWindow window;
    PbufferCalls gl;
};

TEST_F(Pbuffers, TellWhatTheyAre) {
    HPBUFFERARB pbuffer = gl.create(window.dc, 6, 63, 64, nullptr);
    ASSERT_TRUE(pbuffer);
    EXPECT_EQ(Query(pbuffer, WGL_PBUFFER_WIDTH_ARB), 63);
    EXPECT_EQ(Query(pbuffer, WGL_PBUFFER_HEIGHT_ARB), 64);
    EXPECT_EQ(Query(pbuffer, WGL_TEXTURE_TARGET_ARB), WGL_NO_TEXTURE_ARB);
    EXPECT_EQ(Query(pbuffer, WGL_PBUFFER_LOST_ARB), 0);
    const int attributes[] = {WGL_CUBE_MAP_FACE_ARB, 0x2080, WGL_MIPMAP_LEVEL_ARB, 3, 0};
    EXPECT_TRUE(gl.set(pbuffer, attributes));
    const int wrong[] = {WGL_CUBE_MAP_FACE_ARB, 0x2090, 0};
    EXPECT_TRUE(gl.set(pbuffer, wrong));
    EXPECT_EQ(Query(pbuffer, WGL_CUBE_MAP_FACE_ARB), 0x2080);
    EXPECT_EQ(Query(pbuffer, WGL_MIPMAP_LEVEL_ARB), 3);
    int value = 77;
    EXPECT_FALSE(gl.query(pbuffer, 0x1234, &value));
    EXPECT_EQ(value, 77);

    EXPECT_FALSE(gl.bind(pbuffer, WGL_FRONT_LEFT_ARB));  // it was made without a target
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM));
    EXPECT_FALSE(gl.releaseDC(pbuffer, window.dc));
    EXPECT_TRUE(gl.releaseDC(pbuffer, gl.getDC(pbuffer)));

    const int largest[] = {WGL_PBUFFER_LARGEST_ARB, 1, WGL_TEXTURE_TARGET_ARB, WGL_TEXTURE_2D_ARB, 0};
    HPBUFFERARB large = gl.create(window.dc, 6, 2, 2, largest);
    EXPECT_EQ(Query(large, WGL_PBUFFER_WIDTH_ARB), 512);
    EXPECT_TRUE(gl.bind(large, WGL_FRONT_LEFT_ARB));
    GLint width = 0;
    glGetTexLevelParameteriv(GL_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &width);
    EXPECT_EQ(width, 512);
    HPBUFFERARB odd = gl.create(window.dc, 6, 62, 64, largest + 2);
    EXPECT_FALSE(gl.bind(odd, WGL_FRONT_LEFT_ARB));  // no texture has this size
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
}

// Another program has the screen just when they are drawn in.
TEST_F(Pbuffers, AreLostWithTheCommandsForThem) {
    constexpr long screenIsTaken = long(0x88760245);
    HPBUFFERARB pbuffer = gl.create(window.dc, 6, 64, 64, nullptr);
    HDC dc = gl.getDC(pbuffer);
    EXPECT_TRUE(wglMakeCurrent(dc, wglCreateContext(dc)));
    Fill(0, 0, 64, 64, Red);
    Sim::Fail("IDirectDraw7::TestCooperativeLevel", 0, 1, screenIsTaken);
    glFinish();
    EXPECT_EQ(Query(pbuffer, WGL_PBUFFER_LOST_ARB), 1);
}

TEST_F(Pbuffers, LeaveNothingWhenTheyFail) {
    EXPECT_TRUE(gl.destroy(gl.create(window.dc, 6, 64, 64, nullptr)));  // what one leaves stays: the window class
    const Sim::OpenObjects open = Sim::Open();
    for (const auto& [width, height] : {std::pair{63, 63}, {0, 64}, {64, -2}, {0x7FFFFFFF, 2}}) {
        EXPECT_FALSE(gl.create(window.dc, 6, width, height, nullptr));
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    }
    for (int format : {-1, 0, 1, 13, 1000}) {  // the first has no back buffer, which is what a pbuffer keeps
        EXPECT_FALSE(gl.create(window.dc, format, 64, 64, nullptr)) << format;
    }
    for (const char* function : {"CreateWindowExA", "GetDC", "RegisterClassExA", "GlobalAlloc"}) {
        Sim::Fail(function);
        EXPECT_FALSE(gl.create(window.dc, 6, 64, 64, nullptr)) << function;
        Sim::StopFailing(function);
    }
    EXPECT_EQ(Sim::Open(), open) << Sim::Describe(Sim::Open());
    EXPECT_FALSE(TakeQuitMessage());
}

TEST_F(Pbuffers, EndWheneverTheProgramWants) {
    HPBUFFERARB stale = gl.create(window.dc, 6, 64, 64, AsTexture);
    HDC dc = gl.getDC(stale);
    HGLRC context = wglCreateContext(dc);
    EXPECT_TRUE(wglMakeCurrent(dc, context));
    Fill(0, 0, 64, 64, Red);
    EXPECT_TRUE(gl.bind(stale, WGL_FRONT_LEFT_ARB));  // to a texture of its own context
    EXPECT_TRUE(gl.destroy(stale));
    EXPECT_FALSE(TakeQuitMessage());  // the program goes on
    for (int i = 0; i < 3; ++i) {
        glEnable(GL_TEXTURE_2D);
        glRecti(-1, -1, 1, 1);
        glFinish();
        SwapBuffers(dc);
    }
    EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
    EXPECT_TRUE(wglDeleteContext(context));

    HPBUFFERARB next = gl.create(window.dc, 6, 64, 64, AsTexture);
    int value;
    for (HPBUFFERARB wrong : {stale, HPBUFFERARB(nullptr), HPBUFFERARB(&value)}) {
        EXPECT_FALSE(gl.getDC(wrong));
        EXPECT_FALSE(gl.releaseDC(wrong, nullptr));
        EXPECT_FALSE(gl.query(wrong, WGL_PBUFFER_WIDTH_ARB, &value));
        EXPECT_FALSE(gl.set(wrong, nullptr));
        EXPECT_FALSE(gl.bind(wrong, WGL_FRONT_LEFT_ARB));
        EXPECT_FALSE(gl.release(wrong, WGL_FRONT_LEFT_ARB));
        EXPECT_FALSE(gl.destroy(wrong));
    }
    Sim::RunThread([&] { EXPECT_FALSE(gl.destroy(next)); });  // only its own thread can end a window
    EXPECT_EQ(Query(next, WGL_PBUFFER_WIDTH_ARB), 64);
    HPBUFFERARB left = nullptr;
    Sim::RunThread([&] { left = gl.create(window.dc, 6, 64, 64, AsTexture); });  // whose window ended with it
    EXPECT_TRUE(gl.bind(left, WGL_FRONT_LEFT_ARB));
    EXPECT_TRUE(gl.destroy(left));
}

TEST(PbufferLibrary, TakesItsWindowsAlong) {
    const Sim::OpenObjects open = Sim::Open();
    {
        TestWindow window;
        const PbufferCalls gl;
        HDC dc = gl.getDC(gl.create(window.dc, 6, 64, 64, nullptr));
        EXPECT_TRUE(wglMakeCurrent(dc, wglCreateContext(dc)));
        Sim::UnloadDriver();
        window.context = nullptr;
    }
    EXPECT_EQ(Sim::Open(), open) << Sim::Describe(Sim::Open());
}

}  // namespace
