// A window that gets the screen for itself: it presents by exchanging images, and may show one for each eye.
#include <GL/wglext.h>

#include <algorithm>
#include <functional>
#include <optional>

#include "support/second_thread.h"
#include "support/test_window.h"

namespace {

using Surface = Sim::SurfaceInfo;

constexpr WindowOptions WholeScreen = {.client = {0, 0, 1024, 768}, .className = "Q3 Arena"};

struct FlipTest : testing::Test {
    FlipTest() { Sim::SetScreen(1024, 768); }

    static void Draw(const TestWindow& window, float red, float green) {
        glClearColor(red, green, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        EXPECT_TRUE(SwapBuffers(window.dc));
    }

    static HDC CreatePbuffer(const TestWindow& window) {
        const auto create = ExtensionProc<PFNWGLCREATEPBUFFERARBPROC>("wglCreatePbufferARB");
        const auto getDC = ExtensionProc<PFNWGLGETPBUFFERDCARBPROC>("wglGetPbufferDCARB");
        return getDC(create(window.dc, GetPixelFormat(window.dc), 64, 64, nullptr));
    }
};

TEST_F(FlipTest, ExchangesTwoImages) {
    TestWindow window(WholeScreen);
    EXPECT_EQ(Sim::FindSurface(Surface::Primary).caps & 0x6218, 0x6218u);
    const int blits = Sim::CallCount("IDirectDrawSurface7::Blt");
    Sim::ClearEscapes();
    Draw(window, 1, 0);
    EXPECT_EQ(Sim::ScreenPixel(500, 500), 0xFF0000u);
    const auto escapes = Sim::Escapes();
    ASSERT_EQ(escapes.size(), 1u);
    EXPECT_EQ(escapes[0].words[1], 0x1000u);  // tells the display driver who has the screen
    Draw(window, 0, 1);
    EXPECT_EQ(Sim::ScreenPixel(500, 500), 0x00FF00u);
    EXPECT_TRUE(SwapBuffers(window.dc));
    EXPECT_EQ(Sim::ScreenPixel(500, 500), 0xFF0000u);
    constexpr long stillDrawing = long(0x8876021C);
    Sim::Fail("IDirectDrawSurface7::Flip", 0, 3, stillDrawing);
    EXPECT_TRUE(SwapBuffers(window.dc));
    EXPECT_EQ(Sim::ScreenPixel(500, 500), 0x00FF00u);
    EXPECT_EQ(Sim::CallCount("IDirectDrawSurface7::Blt"), blits);
}

TEST_F(FlipTest, DrawsToTheImageThatIsMeant) {
    TestWindow window(WholeScreen);
    const auto fill = [](float red, float green) {
        glColor3f(red, green, 0);
        glRectf(-1, -1, 1, 1);
        glFinish();
    };
    for (const float green : {0, 1, 0}) {
        fill(1, green);
        SwapBuffers(window.dc);
        EXPECT_EQ(Sim::ScreenPixel(500, 500), green == 1 ? 0xFFFF00u : 0xFF0000u);
    }
    glDrawBuffer(GL_FRONT);
    for (int i = 0; i < 2; ++i) {
        SwapBuffers(window.dc);
        EXPECT_NE(Sim::ScreenPixel(500, 500), 0x00FF00u);
        fill(0, 1);
        EXPECT_EQ(Sim::ScreenPixel(500, 500), 0x00FF00u);
    }
}

TEST_F(FlipTest, WaitsForTheRetraceWhenAsked) {
    TestWindow window(WholeScreen);
    auto setInterval = ExtensionProc<BOOL(WINAPI*)(int)>("wglSwapIntervalEXT");
    const auto swap = [&] { SwapBuffers(window.dc); };
    for (const int interval : {0, 1}) {
        EXPECT_TRUE(setInterval(interval));
        for (const bool byAnotherThread : {false, true}) {
            const uint32_t start = Sim::Clock();
            byAnotherThread ? Sim::RunThread(swap) : swap();
            EXPECT_EQ(Sim::Clock() - start >= 16, interval == 1) << byAnotherThread;
        }
    }
}

TEST_F(FlipTest, ComesBackAfterALoss) {
    TestWindow window(WholeScreen);
    Draw(window, 1, 0);
    constexpr long surfaceLost = long(0x887601C2);
    Sim::Fail("IDirectDrawSurface7::Flip", 0, 1, surfaceLost);
    EXPECT_TRUE(SwapBuffers(window.dc));
    EXPECT_EQ(Sim::FindSurface(Surface::Primary).caps & 0x18, 0x18u);
    Draw(window, 0, 1);
    EXPECT_EQ(Sim::ScreenPixel(500, 500), 0x00FF00u);
}

// The window's device context may be given back before the program is active again.
TEST_F(FlipTest, RestsWhileAnotherProgramIsActive) {
    WindowOptions options = WholeScreen;
    options.classStyle = 0;
    TestWindow window(options);
    for (const bool active : {true, false, true}) {
        ReleaseDC(window.window, window.dc);
        Sim::Deliver(window.window, WM_ACTIVATEAPP, active);
        window.dc = GetDC(window.window);
        const int flips = Sim::CallCount("IDirectDrawSurface7::Flip");
        Draw(window, 1, 0);
        EXPECT_EQ(Sim::CallCount("IDirectDrawSurface7::Flip") - flips, active);
    }
}

TEST_F(FlipTest, RestsWhileTheWindowIsElsewhere) {
    TestWindow window(WholeScreen);
    for (const int place : {0, 30, 60, 0}) {
        SetWindowPos(window.window, nullptr, place, place, 0, 0, SWP_NOSIZE);
        const int flips = Sim::CallCount("IDirectDrawSurface7::Flip");
        for (const float green : {0, 1}) {
            Draw(window, 1, green);
            EXPECT_EQ(window.ScreenPixel(0, 0), green == 1 ? 0xFFFF00u : 0xFF0000u);
        }
        EXPECT_EQ(Sim::CallCount("IDirectDrawSurface7::Flip") - flips, place ? 0 : 2);
    }
}

// Images that change places would take the other windows' with them.
TEST_F(FlipTest, EndsBesideAnotherWindow) {
    TestWindow window(WholeScreen);
    Draw(window, 1, 0);
    const auto countFlips = [&] {
        const int flips = Sim::CallCount("IDirectDrawSurface7::Flip");
        wglMakeCurrent(window.dc, window.context);
        Draw(window, 1, 0);
        return Sim::CallCount("IDirectDrawSurface7::Flip") - flips;
    };
    EXPECT_EQ(countFlips(), 1);
    {
        TestWindow other({.client = {400, 50, 500, 150}, .className = "Other"});
        for (const auto format : {Sim::ScreenFormat::Xrgb8888, Sim::ScreenFormat::Rgb565}) {
            Draw(other, 0, 1);
            EXPECT_EQ(countFlips(), 0);
            EXPECT_EQ(Sim::ScreenPixel(500, 500), 0xFF0000u);
            EXPECT_EQ(Sim::ScreenPixel(450, 100), 0x00FF00u);
            Sim::ChangeScreenMode(1024, 768, format);
            wglMakeCurrent(other.dc, other.context);
        }
    }
    Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Xrgb8888);
    EXPECT_EQ(countFlips(), 1);
}

// Pbuffers lie nowhere on the screen.
TEST_F(FlipTest, GoesOnBesidePbuffers) {
    TestWindow window(WholeScreen);
    HDC pbuffer = CreatePbuffer(window);
    HGLRC context = wglCreateContext(pbuffer);
    ASSERT_TRUE(context);
    for (int frame = 0; frame < 6; ++frame) {
        if (frame >= 3) {  // the program left the screen and came back
            Sim::Deliver(window.window, WM_ACTIVATEAPP, frame != 3);
        }
        EXPECT_TRUE(wglMakeCurrent(pbuffer, context));
        glClearColor(0, 0, 1, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glFinish();
        EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
        const int flips = Sim::CallCount("IDirectDrawSurface7::Flip");
        Draw(window, 1, float(frame % 2));
        EXPECT_EQ(Sim::CallCount("IDirectDrawSurface7::Flip") - flips, frame != 3);
        EXPECT_EQ(Sim::ScreenPixel(20, 20), frame % 2 ? 0xFFFF00u : 0xFF0000u);
    }
}

// Another thread draws in one while windows get the screen and give it back.
TEST_F(FlipTest, LeavesPbuffersTheirPictures) {
    TestWindow window(WholeScreen);
    HDC pbuffer = CreatePbuffer(window);
    HGLRC context = wglCreateContext(pbuffer);
    ASSERT_TRUE(context);
    SecondThread thread;
    thread.Do([&] { EXPECT_TRUE(wglMakeCurrent(pbuffer, context)); });
    std::optional<TestWindow> other;
    const auto resize = [&](int width) { SetWindowPos(window.window, nullptr, 0, 0, width, 768, SWP_NOMOVE); };
    const std::function<void()> changes[] = {
        [&] {
            other.emplace(WindowOptions{.client = {400, 50, 500, 150}, .className = "Other"});
        },
        [&] { other.reset(); },
        [&] { resize(1000); },
        [&] { resize(1024); },
    };
    for (const auto& change : changes) {
        thread.Do([] {
            glClear(GL_COLOR_BUFFER_BIT);
            glFinish();
            glRectf(-1, -1, 1, 1);
        });
        change();
        thread.Do([&] { EXPECT_EQ(ReadPixel(9, 9) & 0xFFFFFF, 0xFFFFFFu) << &change - changes; });
    }
    EXPECT_EQ(Sim::FindSurface(Surface::Primary).caps & 0x18, 0x18u);  // the window flips again
    thread.Do([] { wglMakeCurrent(nullptr, nullptr); });
}

TEST_F(FlipTest, MayEndWithTheLibrary) {
    TestWindow window(WholeScreen);
    wglMakeCurrent(nullptr, nullptr);
    Sim::RunThread([&] { EXPECT_TRUE(wglMakeCurrent(window.dc, window.context)); }, false, false);
    Sim::UnloadDriver();
    EXPECT_EQ(Sim::Open().hooks, 0);
    window.context = nullptr;
}

TEST_F(FlipTest, IsNotForFramedWindows) {
    WindowOptions framed = WholeScreen;
    framed.style = WS_CAPTION | WS_VISIBLE;
    TestWindow window(framed);
    const int blits = Sim::CallCount("IDirectDrawSurface7::Blt");
    Draw(window, 1, 0);
    EXPECT_GT(Sim::CallCount("IDirectDrawSurface7::Blt"), blits);
}

TEST_F(FlipTest, IsNotForOneBuffer) {
    WindowOptions options = WholeScreen;
    options.pixelFormat = 1;
    TestWindow window(options);
    for (const float green : {0, 1}) {
        glClearColor(1, green, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        SwapBuffers(window.dc);
        EXPECT_EQ(Sim::ScreenPixel(500, 500), green == 1 ? 0xFFFF00u : 0xFF0000u);
    }
}

std::vector<UINT> Received;

LRESULT CALLBACK NoteMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    Received.push_back(message);
    return DefWindowProcA(window, message, wParam, lParam);
}

TEST_F(FlipTest, KeepsTheKeysThatLeaveTheScreen) {
    WindowOptions options = WholeScreen;
    options.procedure = NoteMessage;
    TestWindow window(options);
    const auto receive = [&](UINT message, WPARAM key) {
        PumpMessages();
        Received.clear();
        PostMessageA(window.window, message, key, 0);
        PumpMessages();
        return Received;
    };
    EXPECT_EQ(receive(WM_SYSKEYUP, VK_TAB), std::vector<UINT>{WM_USER});
    EXPECT_EQ(receive(WM_SYSKEYUP, 'A'), std::vector<UINT>{WM_SYSKEYUP});
    EXPECT_EQ(receive(WM_SYSKEYDOWN, VK_TAB), std::vector<UINT>{WM_SYSKEYDOWN});
    wglMakeCurrent(nullptr, nullptr);
    EXPECT_EQ(receive(WM_SYSKEYUP, VK_TAB), std::vector<UINT>{WM_SYSKEYUP});
}

// ---- Two eyes ------------------------------------------------------------------------------------------------------

int CountImages(uint32_t color) {
    const auto surfaces = Sim::Surfaces();
    return int(std::count_if(surfaces.begin(), surfaces.end(), [=](const Surface& surface) {
        return surface.kind != Surface::Depth && surface.width == 1024 &&
               (Sim::SurfacePixel(surface, 500, 500) & 0xFFFFFF) == color;
    }));
}

TEST_F(FlipTest, ShowsBothEyes) {
    constexpr UINT stereoChanged = 0x83E7;
    constexpr uint32_t ownsScreen = 4, stereoShown = 1 << 5;
    const TestWindow display({.className = "Display", .procedure = NoteMessage, .context = false});
    Sim::SetChip(7);
    Sim::SetDriverValue("StereoMode", 1);
    Sim::SetRegistryValue(Sim::DriverKey, "Vyn.Utility.VAVArevod", DWORD(uintptr_t(display.window)));
    const auto lastShareWords = [] {
        const auto escapes = Sim::Escapes();
        const auto last =
            std::find_if(escapes.rbegin(), escapes.rend(), [](const auto& escape) { return escape.words[0] == 20; });
        return last == escapes.rend() ? std::array{0u, 0u} : std::array{last->words[7], last->words[8]};
    };
    {
        TestWindow window(WholeScreen);
        EXPECT_EQ(lastShareWords(), (std::array{ownsScreen, stereoShown}));
        PumpMessages();
        EXPECT_GT(std::count(Received.begin(), Received.end(), stereoChanged), 0);
        Draw(window, 1, 0);
        Draw(window, 0, 1);
        EXPECT_EQ(Sim::ScreenPixel(500, 500), 0x00FF00u);
        EXPECT_EQ(CountImages(0xFF0000), 2);
        EXPECT_EQ(CountImages(0x00FF00), 2);
        glEnable(GL_DEPTH_TEST);
        glEnable(GL_STENCIL_TEST);
        Draw(window, 0, 1);
        glColor3f(0, 0, 1);
        glBegin(GL_TRIANGLES);
        glVertex2f(-1, -1);
        glVertex2f(3, -1);
        glVertex2f(-1, 3);
        glEnd();
        SwapBuffers(window.dc);
        EXPECT_EQ(CountImages(0x0000FF), 2);
    }
    EXPECT_EQ(lastShareWords(), (std::array{0u, 0u}));
}

TEST_F(FlipTest, ClearsDepthForBothEyes) {
    Sim::SetChip(16);
    Sim::SetDriverValue("StereoMode", 1);
    TestWindow window(WholeScreen);
    glEnable(GL_DEPTH_TEST);
    for (const float green : {0, 1}) {
        glClear(GL_DEPTH_BUFFER_BIT);
        glColor3f(1, green, 0);
        glRectf(-1, -1, 1, 1);
        SwapBuffers(window.dc);
        EXPECT_EQ(CountImages(green == 1 ? 0xFFFF00 : 0xFF0000), 2);
    }
}

TEST_F(FlipTest, ShowsBothEyesWhatTheProcessorDraws) {
    Sim::SetChip(7);
    Sim::SetDriverValue("StereoMode", 1);
    TestWindow window(WholeScreen);
    constexpr uint8_t image[] = {0, 0, 255, 0};
    const std::vector<uint8_t> text(1024 / 8 * 768, 0xFF);
    glEnable(GL_DEPTH_TEST);
    glPixelZoom(2048, 2048);
    for (const GLenum buffer : {GL_BACK, GL_FRONT}) {
        glDrawBuffer(buffer);
        glClear(GL_DEPTH_BUFFER_BIT);
        glRasterPos2f(-1, -1);
        glDrawPixels(1, 1, GL_RGBA, GL_UNSIGNED_BYTE, image);
        EXPECT_EQ(CountImages(0x0000FF), 2) << buffer;
        glColor3f(0, 1, 0);
        glRasterPos3f(-1, -1, -0.5f);
        glBitmap(1024, 768, 0, 0, 0, 0, text.data());
        glColor3f(1, 0, 0);
        glRectf(-1, -1, 1, 1);  // behind the text
        glFinish();
        EXPECT_EQ(CountImages(0x00FF00), 2) << buffer;
        SwapBuffers(window.dc);
    }
    const std::vector<uint32_t> picture(1024 * 768, 0x808080);
    glDrawBuffer(GL_BACK);
    glDisable(GL_DEPTH_TEST);
    glPixelZoom(1, 1);
    glRasterPos2f(-1, -1);
    glDrawPixels(1024, 768, GL_RGBA, GL_UNSIGNED_BYTE, picture.data());
    EXPECT_EQ(CountImages(0x808080), 2);
}

TEST_F(FlipTest, ShowsOneEyeBesideAnotherWindow) {
    constexpr uint32_t stereoFunction = 0x8AEC;
    Sim::SetChip(7);
    Sim::SetDriverValue("StereoMode", 1);
    TestWindow window(WholeScreen);
    const auto draw = [&](float red) {
        wglMakeCurrent(window.dc, window.context);
        glColor3f(red, 1, 0);
        glRectf(-1, -1, 1, 1);
        SwapBuffers(window.dc);
        EXPECT_EQ(Sim::ScreenPixel(500, 500), red == 1 ? 0xFFFF00u : 0x00FF00u);
    };
    draw(0);
    EXPECT_NE(Sim::Register(stereoFunction), 0u);
    {
        TestWindow other({.client = {0, 0, 100, 80}, .className = "Other"});
        draw(1);
        EXPECT_EQ(Sim::Register(stereoFunction), 0u);
    }
    Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Rgb565);
    Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Xrgb8888);
    draw(0);
    EXPECT_EQ(CountImages(0x00FF00), 2);
    EXPECT_NE(Sim::Register(stereoFunction), 0u);
}

// Values of stencil share the words of depth; each eye has its own, or its own rows.
TEST_F(FlipTest, ClearsStencilForBothEyes) {
    WindowOptions options = WholeScreen;
    options.className = "UnrealTournament";
    for (const auto& [mode, images] : {std::pair(1, 2), {4, 1}}) {
        Sim::SetDriverValue("StereoMode", mode);
        {
            TestWindow window(options);
            glEnable(GL_STENCIL_TEST);
            glStencilFunc(GL_EQUAL, 1, 0xFF);
            for (const int stencil : {1, 0}) {
                glClearStencil(stencil);
                Draw(window, 1, 0);
                Draw(window, 1, 0);
                glColor3f(0, 1, 0);
                glRectf(-1, -1, 1, 1);
                glFinish();
                EXPECT_EQ(CountImages(0x00FF00), stencil * images);
            }
        }
        Sim::UnloadDriver();
    }
}

// Rows for each eye are for windows that have the screen.
TEST(RowsForEachEye, AreNotInOrdinaryWindows) {
    for (const int chip : {7, 16}) {
        Sim::SetChip(chip);
        Sim::SetDriverValue("StereoMode", 4);
        {
            TestWindow window;
            glClear(GL_COLOR_BUFFER_BIT);
            glRectf(-1, -1, 1, 0);
            for (const int y : {1, 2, 3, 4}) {
                EXPECT_EQ(ReadPixel(9, y) & 0xFFFFFF, 0xFFFFFFu) << chip << ' ' << y;
            }
        }
        Sim::UnloadDriver();
    }
}

// The on-screen display asks through the words that every submission brings back.
TEST_F(FlipTest, SwitchesTheSecondEyeOffAndOn) {
    constexpr uint32_t toggle = 1, ownsScreen = 4, stereoShown = 1 << 5;
    Sim::SetChip(7);
    Sim::SetDriverValue("StereoMode", 1);
    TestWindow window(WholeScreen);
    const auto drawQuad = [&](float red, float green, float blue) {
        glColor3f(red, green, blue);
        glRectf(-1, -1, 1, 1);
        SwapBuffers(window.dc);
    };
    drawQuad(1, 0, 0);
    drawQuad(1, 0, 0);
    EXPECT_EQ(CountImages(0xFF0000), 4);
    Sim::SetShareWords(toggle | ownsScreen, stereoShown);
    drawQuad(1, 0, 0);
    drawQuad(0, 1, 0);
    EXPECT_EQ(CountImages(0x00FF00), 1);
    EXPECT_EQ(Sim::ScreenPixel(500, 500), 0x00FF00u);
    Sim::SetShareWords(toggle | ownsScreen, 0);
    drawQuad(0, 1, 0);
    drawQuad(0, 0, 1);
    drawQuad(0, 0, 1);
    EXPECT_EQ(CountImages(0x0000FF), 4);
}

// What the second eye is shown.
uint32_t SecondEyePixel() {
    const auto surfaces = Sim::Surfaces();
    const auto shown = std::find_if(surfaces.begin(), surfaces.end(),
                                    [](const Surface& surface) { return surface.kind == Surface::OffScreen; });
    return shown == surfaces.end() ? 0 : Sim::SurfacePixel(*shown, 500, 500) & 0xFFFFFF;
}

// Only one eye's images change places while the second one is off.
TEST_F(FlipTest, ShowsOneFrameToBothEyesAgain) {
    constexpr uint32_t toggle = 1, ownsScreen = 4, stereoShown = 1 << 5;
    Sim::SetDriverValue("StereoMode", 1);
    TestWindow window(WholeScreen);
    for (const int framesWithoutIt : {1, 2}) {
        Draw(window, 0, 0);
        Sim::SetShareWords(toggle | ownsScreen, stereoShown);
        for (int i = 0; i < framesWithoutIt; ++i) {
            Draw(window, 0, 0);
        }
        Sim::SetShareWords(toggle | ownsScreen, 0);
        Draw(window, 0, 0);
        Draw(window, 1, 0);
        EXPECT_EQ(SecondEyePixel(), 0xFF0000u) << framesWithoutIt;
    }
}

TEST_F(FlipTest, ShowsOneFrameToBothEyesWhoeverSwaps) {
    Sim::SetDriverValue("StereoMode", 1);
    TestWindow window(WholeScreen);
    const auto swap = [&] { SwapBuffers(window.dc); };
    const std::function<void()> ways[] = {
        swap,
        [&] { Sim::RunThread(swap); },
        [&] {
            wglMakeCurrent(nullptr, nullptr);
            swap();
        },
    };
    for (const auto& show : ways) {
        for (const float green : {0, 1}) {
            wglMakeCurrent(window.dc, window.context);
            glClearColor(1, green, 0, 1);
            glClear(GL_COLOR_BUFFER_BIT);
            glFinish();
            show();
            EXPECT_EQ(Sim::ScreenPixel(500, 500), green == 1 ? 0xFFFF00u : 0xFF0000u) << &show - ways;
            EXPECT_EQ(SecondEyePixel(), Sim::ScreenPixel(500, 500)) << &show - ways;
        }
    }
}

TEST_F(FlipTest, TakesUpChangedStereoSettings) {
    constexpr uint32_t settingsChanged = 2, ownsScreen = 4, stereoShown = 1 << 5, stereoScale = 0x8AF0;
    constexpr uint32_t three = 0x40400000;  // as a float
    Sim::SetChip(7);
    Sim::SetDriverValue("StereoMode", 1);
    TestWindow window(WholeScreen);
    Draw(window, 1, 0);
    glMatrixMode(GL_PROJECTION);
    glFrustum(-1, 1, -1, 1, 1, 10);
    Sim::SetDriverValue("SScale", 3);
    Sim::SetDriverValue("SeeThrough", 1);
    Sim::SetShareWords(settingsChanged | ownsScreen, stereoShown);
    Draw(window, 1, 0);
    glRectf(-1, -1, 1, 1);
    glFinish();
    EXPECT_EQ(Sim::Register(stereoScale), three);
    glLoadIdentity();  // all lies at one distance
    glRectf(-1, -1, 1, 1);
    glFinish();
    EXPECT_EQ(Sim::Register(stereoScale), 0u);
    SwapBuffers(window.dc);
    SwapBuffers(window.dc);  // every frame starts from black now
    EXPECT_EQ(Sim::ScreenPixel(500, 500), 0u);
}

// The stereo display tool lets a scene shine through, or shows its outlines; the application's own state comes back.
TEST_F(FlipTest, ShowsWhatLiesBehind) {
    constexpr uint32_t settingsChanged = 2, ownsScreen = 4, stereoShown = 1 << 5;
    Sim::SetChip(7);
    Sim::SetDriverValue("StereoMode", 1);
    TestWindow window(WholeScreen);
    glEnable(GL_DEPTH_TEST);
    const auto drawTwo = [&] {  // a green square behind a red one
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (const float depth : {-0.5f, 0.5f}) {
            glColor3f(depth<0, depth> 0, 0);
            glBegin(GL_QUADS);
            glVertex3f(-0.5f, -0.5f, depth);
            glVertex3f(0.5f, -0.5f, depth);
            glVertex3f(0.5f, 0.5f, depth);
            glVertex3f(-0.5f, 0.5f, depth);
            glEnd();
        }
        SwapBuffers(window.dc);
        return Sim::ScreenPixel(500, 500);
    };
    const auto ask = [&](DWORD view) {
        Sim::SetDriverValue("SeeThrough", view);
        Sim::SetShareWords(settingsChanged | ownsScreen, stereoShown);
        drawTwo();
    };
    EXPECT_EQ(drawTwo(), 0xFF0000u);
    ask(1);
    const uint32_t both = drawTwo();
    EXPECT_GT(both >> 16, 0x20u);
    EXPECT_GT(both >> 8 & 0xFF, 0x80u);
    EXPECT_EQ(glIsEnabled(GL_DEPTH_TEST), GL_TRUE);
    EXPECT_EQ(glIsEnabled(GL_BLEND), GL_FALSE);
    ask(2);
    EXPECT_EQ(drawTwo(), 0u);
    ask(0);
    glClearColor(0, 0, 1, 1);
    drawTwo();
    EXPECT_EQ(drawTwo(), 0xFF0000u);
    EXPECT_EQ(Sim::ScreenPixel(5, 5), 0x0000FFu);  // frames begin as the application asks again
    ask(1);
    const TestWindow other({.client = {0, 0, 100, 80}, .className = "Other"});  // which ends stereo
    wglMakeCurrent(window.dc, window.context);
    EXPECT_EQ(drawTwo(), 0xFF0000u);
}

}  // namespace
