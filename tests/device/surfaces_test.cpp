// The surfaces behind a window: lost ones, missing ones, and what of them reaches the screen.
#include <GL/wglext.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <thread>

#include "support/second_thread.h"
#include "support/test_window.h"

namespace {

using Surface = Sim::SurfaceInfo;

void DrawFrame(const TestWindow& window, float red, float green, float blue) {
    glClearColor(red, green, blue, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    EXPECT_TRUE(SwapBuffers(window.dc));
}

// ---- Lost surfaces -------------------------------------------------------------------------------------------------

TEST(Surfaces, FollowTheDisplayMode) {
    TestWindow window;
    TestWindow other({.client = {400, 50, 500, 150}, .className = "Other"});
    DrawFrame(other, 0, 0, 1);
    wglMakeCurrent(window.dc, window.context);
    DrawFrame(window, 1, 0, 0);
    Sim::ChangeScreenMode(1600, 1200, Sim::ScreenFormat::Rgb565);
    PumpMessages();
    const int notices = Sim::EscapeCount(17);
    SwapBuffers(window.dc);
    GLint bits[4];
    glGetIntegerv(GL_RED_BITS, &bits[0]);
    glGetIntegerv(GL_GREEN_BITS, &bits[1]);
    glGetIntegerv(GL_BLUE_BITS, &bits[2]);
    glGetIntegerv(GL_ALPHA_BITS, &bits[3]);
    EXPECT_EQ((std::vector<GLint>(bits, bits + 4)), (std::vector<GLint>{5, 6, 5, 0}));
    DrawFrame(window, 1, 1, 0);
    EXPECT_GT(Sim::EscapeCount(17), notices);
    EXPECT_EQ(window.ScreenPixel(50, 50), 0xFFFF00u);
    wglMakeCurrent(other.dc, other.context);
    SwapBuffers(other.dc);
    DrawFrame(other, 0, 1, 0);
    EXPECT_EQ(other.ScreenPixel(50, 50), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(50, 50), 0xFFFF00u);
}

LRESULT CALLBACK DrawAtDisplayChange(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_DISPLAYCHANGE) {
        SwapBuffers(wglGetCurrentDC());
        glIsEnabled(GL_DEPTH_TEST) ? glDisable(GL_DEPTH_TEST) : glEnable(GL_DEPTH_TEST);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glRectf(-1, -1, 1, 1);
        glFinish();
    }
    return DefWindowProcA(window, message, wParam, lParam);
}

// One window after the other learns of the new mode, and may draw to one that doesn't know it yet.
class ModeChange : public testing::TestWithParam<int> {};

TEST_P(ModeChange, MayBeDrawnThrough) {
    Sim::SetChip(7);
    TestWindow window({.procedure = DrawAtDisplayChange, .pixelFormat = GetParam()});
    TestWindow other({.client = {400, 50, 500, 150},
                      .className = "Other",
                      .procedure = DrawAtDisplayChange,
                      .pixelFormat = GetParam()});
    for (const TestWindow* current : {&window, &other}) {
        wglMakeCurrent(current->dc, current->context);
        for (Sim::ScreenFormat format : {Sim::ScreenFormat::Rgb565, Sim::ScreenFormat::Xrgb8888}) {
            Sim::ChangeScreenMode(1600, 1200, format);
            PumpMessages();
            DrawFrame(*current, 1, 0, 0);
            EXPECT_EQ(current->ScreenPixel(50, 50), 0xFF0000u);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Formats, ModeChange, testing::Values(0, 8),
                         [](const auto& info) { return info.param ? "Supersampled" : "Usual"; });

// The first window to notice makes the screen's surface anew for all.
TEST(Surfaces, ChangeUnderTwoThreads) {
    std::atomic<int> frames = 0;
    std::atomic<bool> stop = false;
    const auto draw = [&](int left) {
        TestWindow window({.client = {left, 50, left + 64, 114}, .className = "Thread"});
        while (!stop) {
            glDrawBuffer(GL_FRONT);
            glClear(GL_COLOR_BUFFER_BIT);
            glDrawBuffer(GL_BACK);
            SwapBuffers(window.dc);
            ++frames;
        }
        SwapBuffers(window.dc);
        DrawFrame(window, 0, 1, 0);
        EXPECT_EQ(window.ScreenPixel(50, 50), 0x00FF00u);
    };
    std::thread first(draw, 100), second(draw, 400);
    for (int i = 0; i < 20; ++i) {
        for (const int start = frames; frames < start + 3;) {
            Sleep(1);
        }
        Sim::ChangeScreenMode(1024, 768, i % 2 ? Sim::ScreenFormat::Xrgb8888 : Sim::ScreenFormat::Rgb565);
    }
    stop = true;
    first.join();
    second.join();
}

// Which changes between the screen's surface and the back buffer.
TEST(Surfaces, AreOfOneDisplayMode) {
    TestWindow window;
    glClear(GL_COLOR_BUFFER_BIT);
    Sim::Before("IDirectDraw7::CreateSurface", 1, [] { Sim::SetScreen(1024, 768, Sim::ScreenFormat::Rgb565); });
    SetWindowPos(window.window, nullptr, 0, 0, 300, 300, SWP_NOMOVE);
    glColor3f(0, 1, 0);
    glRectf(-1, -1, 1, 1);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(0, 299), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(255, 44), 0x00FF00u);
}

std::function<void()> AtDisplayChange;

LRESULT CALLBACK ActAtDisplayChange(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_DISPLAYCHANGE) {
        AtDisplayChange();
    }
    return DefWindowProcA(window, message, wParam, lParam);
}

// What a window has still to send to the screen's old surface is dropped with it.
TEST(Surfaces, AreReplacedUnderAnotherWindowsCommands) {
    TestWindow other({.client = {400, 50, 464, 114}, .className = "Other"});
    wglMakeCurrent(nullptr, nullptr);
    SecondThread thread;
    thread.Do([&] {
        wglMakeCurrent(other.dc, other.context);
        glDrawBuffer(GL_FRONT);
    });
    TestWindow window({.procedure = ActAtDisplayChange});
    AtDisplayChange = [&] { thread.Do([] { glFinish(); }); };
    for (Sim::ScreenFormat format : {Sim::ScreenFormat::Rgb565, Sim::ScreenFormat::Xrgb8888}) {
        thread.Do([] { glRectf(-1, -1, 1, 1); });
        Sim::ChangeScreenMode(1024, 768, format);
        thread.Do([&] {
            glRectf(-1, -1, 1, 1);
            glFinish();
            EXPECT_EQ(other.ScreenPixel(50, 50), 0xFFFFFFu);
        });
    }
    thread.Do([] { wglMakeCurrent(nullptr, nullptr); });
}

// Neither those without a pixel format, nor one that lacks the window's own.
TEST(Surfaces, SurviveEveryDisplayMode) {
    using Sim::ScreenFormat;
    TestWindow window({.pixelFormat = 12});
    for (ScreenFormat format : {ScreenFormat::Index8, ScreenFormat::Rgb555, ScreenFormat::Rgb565, ScreenFormat::Rgb888,
                                ScreenFormat::Xrgb8888}) {
        Sim::ChangeScreenMode(1024, 768, format);
        DrawFrame(window, 1, 0, 0);
        glRectf(-1, -1, 1, 1);
        SwapBuffers(window.dc);
        const HGLRC newer = wglCreateContext(window.dc);
        wglMakeCurrent(window.dc, newer);
        glRectf(-1, -1, 1, 1);
        wglMakeCurrent(window.dc, window.context);
        wglDeleteContext(newer);
    }
    EXPECT_EQ(window.ScreenPixel(9, 9), 0xFFFFFFu);
}

// Games are offered the deepest formats first, but only on a screen of 32 bits: there the same number has another
// depth.
TEST(Surfaces, KeepTheirDepthInEveryDisplayMode) {
    Sim::SetChip(7);
    TestWindow window({.className = "UNREALTOURNAMENT", .pixelFormat = 2});
    for (const Sim::ScreenFormat format : {Sim::ScreenFormat::Rgb565, Sim::ScreenFormat::Xrgb8888}) {
        Sim::ChangeScreenMode(1024, 768, format);
        PumpMessages();
        const HGLRC newer = wglCreateContext(window.dc);
        for (const HGLRC context : {window.context, newer}) {
            ASSERT_TRUE(wglMakeCurrent(window.dc, context));
            glEnable(GL_DEPTH_TEST);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            glRectf(-1, -1, 1, 1);
            float depth = 0;
            glReadPixels(200, 200, 1, 1, GL_DEPTH_COMPONENT, GL_FLOAT, &depth);
            EXPECT_NEAR(depth, 0.5, 1e-4);
        }
        wglMakeCurrent(window.dc, window.context);
        wglDeleteContext(newer);
    }
}

TEST(Surfaces, FollowTheWindow) {
    TestWindow window({.client = {100, 50, 740, 530}});
    DrawFrame(window, 1, 0, 0);
    SetWindowPos(window.window, nullptr, 50, 20, 800, 600, 0);
    PumpMessages();
    DrawFrame(window, 0, 1, 0);
    DrawFrame(window, 0, 1, 0);
    EXPECT_EQ(Sim::ScreenPixel(50, 20), 0x00FF00u);
    EXPECT_EQ(Sim::ScreenPixel(849, 619), 0x00FF00u);
    const Surface back = Sim::FindSurface(Surface::BackBuffer);
    EXPECT_EQ(back.width, 800);
    EXPECT_EQ(back.height, 600);
}

TEST(Surfaces, FollowTheWindowWithItsFrontBuffer) {
    Sim::SetChip(7);
    TestWindow window;
    glDrawBuffer(GL_FRONT);
    for (int i = 0; i < 2; ++i) {
        SetWindowPos(window.window, nullptr, 300 * i, 100 * i, 0, 0, SWP_NOSIZE);
        glRectf(-1, -1, 1, 1);
        glFinish();
        EXPECT_EQ(window.ScreenPixel(0, 0), 0xFFFFFFu);
        EXPECT_EQ(window.ScreenPixel(255, 255), 0xFFFFFFu);
    }
}

// Whatever a program calls first after its window shrank, it draws inside the new surfaces.
TEST(Surfaces, FollowTheWindowAfterAFlush) {
    TestWindow window;
    for (void (*draw)() : {+[] { glRectf(-1, -1, 1, 1); }, +[] { glClear(GL_COLOR_BUFFER_BIT); },
                           +[] { glClear(GL_DEPTH_BUFFER_BIT); }, +[] { glClear(GL_ACCUM_BUFFER_BIT); }}) {
        SetWindowPos(window.window, nullptr, 0, 0, 200, 200, SWP_NOMOVE);
        draw();
        glFinish();
        SetWindowPos(window.window, nullptr, 0, 0, 150, 8, SWP_NOMOVE);
        glFlush();
        draw();
        glFinish();
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// The next window may get the handles of the one that is gone.
TEST(Surfaces, TakeAlongWhatWasNotSentYet) {
    Sim::SetChip(7);
    Sim::SetHandleReuse(true);
    TestWindow window;
    glDrawBuffer(GL_FRONT);
    glColor3f(1, 0, 0);
    glRectf(-1, -1, 1, 1);
    DestroyWindow(window.window);
    TestWindow next({.className = "Next", .context = false});
    GetDC(next.window);
    glFinish();
    EXPECT_NE(next.ScreenPixel(100, 100), 0xFF0000u);
}

TEST(Surfaces, ServeAContextWhoseFirstWindowIsGone) {
    Sim::SetChip(7);
    TestWindow next({.className = "Next"}), window;
    DestroyWindow(window.window);
    ASSERT_TRUE(wglMakeCurrent(next.dc, window.context));
    DrawFrame(next, 1, 0, 0);
    EXPECT_EQ(next.ScreenPixel(100, 100), 0xFF0000u);
}

// Stencil gets its room in the depth buffer's words when a context first uses it.
TEST(Surfaces, ServeContextsWithAndWithoutStencil) {
    Sim::SetChip(7);
    TestWindow window;
    const HGLRC withStencil = wglCreateContext(window.dc);
    for (int frame = 0; frame < 3; ++frame) {
        wglMakeCurrent(window.dc, window.context);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        wglMakeCurrent(window.dc, withStencil);
        glEnable(GL_STENCIL_TEST);
        glStencilFunc(GL_EQUAL, 0, 0xFF);
        glStencilOp(GL_KEEP, GL_KEEP, GL_INCR);
        glRectf(-1, -1, 1, 1);
        SwapBuffers(window.dc);
        EXPECT_EQ(window.ScreenPixel(100, 100), 0xFFFFFFu) << frame;
    }
    wglDeleteContext(withStencil);
}

TEST(Surfaces, SurviveAResizeWhileOtherThreadsDraw) {
    Sim::SetChip(7);
    const TestWindow left({.client = {0, 0, 200, 100}}), right({.client = {400, 0, 600, 100}, .className = "Other"});
    wglMakeCurrent(nullptr, nullptr);
    std::atomic<bool> stop = false;
    const auto draw = [&](const TestWindow& window) {
        wglMakeCurrent(window.dc, window.context);
        const auto drawFrame = [&](float red) {
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            glColor3f(red, 1, 0);
            glRectf(-1, -1, 1, 1);
            SwapBuffers(window.dc);
        };
        while (!stop) {
            drawFrame(1);
        }
        drawFrame(0);
        drawFrame(0);
        wglMakeCurrent(nullptr, nullptr);
    };
    std::thread first(draw, std::ref(left)), second(draw, std::ref(right));
    for (int i = 400; i >= 0; --i) {
        SetWindowPos(left.window, nullptr, 0, 0, 200 - i % 50, 100, SWP_NOMOVE);
        SetWindowPos(right.window, nullptr, 0, 0, 200 + i % 50, 100 - i % 7, SWP_NOMOVE);
    }
    stop = true;
    first.join();
    second.join();
    for (const TestWindow* window : {&left, &right}) {
        EXPECT_EQ(window->ScreenPixel(0, 0), 0x00FF00u);
        EXPECT_EQ(window->ScreenPixel(199, 99), 0x00FF00u);
    }
}

TEST(Surfaces, GiveAWindowThatIsTooLargeTheScreensSize) {
    TestWindow window({.client = {0, 0, 2000, 1200}});
    GLint viewport[4];
    glGetIntegerv(GL_VIEWPORT, viewport);
    EXPECT_EQ(viewport[2], 1600);
    EXPECT_EQ(viewport[3], 1200);
}

TEST(Surfaces, ShowThemselvesThoughTheirClipperCameLate) {
    for (const char* function : {"IDirectDraw7::CreateClipper", "IDirectDrawClipper::SetHWnd"}) {
        for (const bool single : {false, true}) {
            TestWindow window({.pixelFormat = single ? 5 : 6});
            Sim::Fail(function);
            SetWindowPos(window.window, nullptr, 0, 0, 100, 100, SWP_NOMOVE | SWP_NOZORDER);
            Sim::StopFailing(function);
            glClearColor(0, 1, 0, 1);
            glClear(GL_COLOR_BUFFER_BIT);
            SwapBuffers(window.dc);
            EXPECT_EQ(window.ScreenPixel(50, 50), 0x00FF00u) << function << ", " << (single ? "one buffer" : "two");
        }
    }
}

struct Trouble {
    const char *name, *function;
    int skip, times;
    long error;
};
constexpr long SurfaceLost = long(0x887601C2), SurfaceBusy = long(0x887601AE), Generic = long(0x80004005),
               RegionTooSmall = long(0x88760236);

class SurfaceTrouble : public testing::TestWithParam<Trouble> {};

TEST_P(SurfaceTrouble, LeavesTheNextFrameRight) {
    const Trouble& trouble = GetParam();
    TestWindow window;
    DrawFrame(window, 1, 0, 0);
    Sim::Fail(trouble.function, trouble.skip, trouble.times, trouble.error);
    glDrawBuffer(GL_FRONT);  // by the surface's address, which is only known while it is locked
    glClear(GL_COLOR_BUFFER_BIT);
    glDrawBuffer(GL_BACK);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    SwapBuffers(window.dc);
    Sim::StopFailing(trouble.function);
    DrawFrame(window, 0, 1, 0);
    EXPECT_EQ(window.ScreenPixel(0, 0), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(255, 255), 0x00FF00u);
}

INSTANTIATE_TEST_SUITE_P(Calls, SurfaceTrouble,
                         testing::Values(Trouble{"LostAtLock", "IDirectDrawSurface7::Lock", 0, 1, SurfaceLost},
                                         Trouble{"LostAtPresent", "IDirectDrawSurface7::Blt", 0, 1, SurfaceLost},
                                         Trouble{"BusyForAWhile", "IDirectDrawSurface7::Lock", 0, 100, SurfaceBusy},
                                         Trouble{"BusyForEver", "IDirectDrawSurface7::Lock", 0, -1, SurfaceBusy},
                                         Trouble{"NeverLocked", "IDirectDrawSurface7::Lock", 0, -1, Generic},
                                         Trouble{"ClipListGrows", "IDirectDrawClipper::GetClipList", 1, 1,
                                                 RegionTooSmall}),
                         [](const auto& info) { return info.param.name; });

// Whichever call of a window's life fails, once or for good, the engine is sent nowhere outside the live surfaces.
class FailingCall : public testing::TestWithParam<const char*> {};

TEST_P(FailingCall, DoesNoHarm) {
    Sim::SetScreen(320, 240);
    for (int i = 0; i < 48; ++i) {
        const bool wholeScreen = i % 2;
        Sim::Fail(GetParam(), i / 4, i % 4 < 2 ? 1 : -1);
        TestWindow window(wholeScreen ? WindowOptions{.client = {0, 0, 320, 240}, .className = "Q3 Arena"}
                                      : WindowOptions{.client = {20, 10, 84, 74}});
        for (int frame = 0; frame < 3; ++frame) {
            for (const GLenum buffer : {GL_FRONT, GL_BACK}) {
                glDrawBuffer(buffer);
                glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
                glBegin(GL_TRIANGLES);
                glVertex2f(-1, -1);
                glVertex2f(3, -1);
                glVertex2f(-1, 3);
                glEnd();
            }
            SwapBuffers(window.dc);
            glEnable(GL_DEPTH_TEST);
            glEnable(GL_STENCIL_TEST);
            if (frame == 1 && !wholeScreen) {
                SetWindowPos(window.window, nullptr, 10, 20, 100, 80, 0);
                PumpMessages();
            }
        }
        Sim::StopFailing(GetParam());
    }
}

INSTANTIATE_TEST_SUITE_P(Calls, FailingCall,
                         testing::Values("IDirectDraw7::SetCooperativeLevel", "IDirectDraw7::CreateSurface",
                                         "IDirectDraw7::CreateClipper", "IDirectDrawSurface7::Lock",
                                         "IDirectDrawSurface7::Blt", "IDirectDrawSurface7::GetPixelFormat",
                                         "IDirectDrawSurface7::GetAttachedSurface", "IDirectDrawSurface7::SetClipper",
                                         "IDirectDrawClipper::SetHWnd", "IDirectDrawClipper::GetClipList",
                                         "IDirectDrawClipper::IsClipListChanged"),
                         [](const auto& info) {
                             const std::string name = info.param;
                             return name.substr(name.find("::") + 2);
                         });

TEST(Surfaces, WaitForTheScreen) {
    TestWindow window;
    TestWindow other({.client = {400, 50, 500, 150}, .className = "Other"});
    wglMakeCurrent(nullptr, nullptr);
    SecondThread thread;
    thread.Do([&] { wglMakeCurrent(other.dc, other.context); });
    wglMakeCurrent(window.dc, window.context);
    DrawFrame(window, 1, 0, 0);
    Sim::SetScreenOwnedByOther(true);
    int waits = 0;
    Sim::OnSleep([&](DWORD milliseconds) {
        if (milliseconds != 1000) {
            return;
        }
        thread.Do([] {  // other threads go on meanwhile
            glDrawBuffer(GL_BACK);
            glClear(GL_COLOR_BUFFER_BIT);
            glRectf(-1, -1, 1, 1);
            glFinish();
        });
        if (++waits == 3) {
            Sim::SetScreenOwnedByOther(false);
        }
    });
    SwapBuffers(window.dc);
    EXPECT_EQ(waits, 3);
    DrawFrame(window, 0, 1, 0);
    EXPECT_EQ(window.ScreenPixel(9, 9), 0x00FF00u);
    thread.Do([] { wglMakeCurrent(nullptr, nullptr); });
}

// A program may draw only when it is asked to.
TEST(Surfaces, AreThereForTheFirstFrameAfterAnotherProgramHadTheScreen) {
    const TestWindow first, second({.client = {400, 50, 500, 150}, .className = "Other"});
    const auto drawFrames = [&](float red) {
        for (const TestWindow* window : {&first, &second}) {
            wglMakeCurrent(window->dc, window->context);
            DrawFrame(*window, red, 1, 0);
        }
    };
    drawFrames(1);
    wglMakeCurrent(first.dc, first.context);
    glRectf(-1, -1, 0, 0);  // of a frame that the program gives up
    Sim::SetScreenOwnedByOther(true);
    Sim::SetScreenOwnedByOther(false);
    drawFrames(0);
    EXPECT_EQ(first.ScreenPixel(9, 9), 0x00FF00u);
    EXPECT_EQ(second.ScreenPixel(9, 9), 0x00FF00u);
}

// A program may as well paint over all that was there.
TEST(Surfaces, AreThereForTheFirstFrameWithoutAClear) {
    const TestWindow window;
    const auto paint = [&](float red, bool takeContext) {
        if (takeContext) {
            EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
        }
        glColor3f(red, 1, 0);
        glRectf(-1, -1, 1, 1);
        EXPECT_TRUE(SwapBuffers(window.dc));
        if (takeContext) {
            wglMakeCurrent(nullptr, nullptr);
        }
        return window.ScreenPixel(9, 9);
    };
    for (const bool takeContext : {false, true}) {
        EXPECT_EQ(paint(1, takeContext), 0xFFFF00u);
        Sim::SetScreenOwnedByOther(true);
        Sim::SetScreenOwnedByOther(false);
        EXPECT_EQ(paint(0, takeContext), 0x00FF00u);
    }
}

// ---- Surfaces that can't be had ------------------------------------------------------------------------------------

constexpr long OutOfVideoMemory = long(0x8876017C), Unsupported = long(0x80004001);

// A locked session keeps the screen for a while. Windows with one buffer draw straight to it.
TEST(Surfaces, ComeBackWithTheScreen) {
    const TestWindow window, single({.client = {400, 50, 500, 150}, .className = "Single", .pixelFormat = 5});
    const auto drawFrames = [&](float red) {
        for (const TestWindow* current : {&window, &single}) {
            wglMakeCurrent(current->dc, current->context);
            glClearColor(red, 1, 0, 1);
            glClear(GL_COLOR_BUFFER_BIT);
            SwapBuffers(current->dc);
        }
    };
    drawFrames(1);
    Sim::SetScreenOwnedByOther(true);
    Sim::SetScreenOwnedByOther(false);
    Sim::Fail("IDirectDraw7::CreateSurface", 0, -1, Unsupported);
    const uint32_t start = Sim::Clock();
    for (int frame = 0; frame < 5; ++frame) {
        drawFrames(1);
    }
    EXPECT_LE(Sim::Clock() - start, 10000u);  // waits for it once
    Sim::StopFailing("IDirectDraw7::CreateSurface");
    drawFrames(0);
    EXPECT_EQ(window.ScreenPixel(9, 9), 0x00FF00u);
    EXPECT_EQ(single.ScreenPixel(9, 9), 0x00FF00u);
}

TEST(SurfacesDeathTest, EndTheProcessWithoutVideoMemory) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(
        {
            Sim::Fail("IDirectDraw7::CreateSurface", 2, -1, OutOfVideoMemory);
            TestWindow window;
        },
        testing::ExitedWithCode(1), "Can't Create a New Surface");
    EXPECT_EXIT(TestWindow({.client = {0, 0, 10000, 10000}}), testing::ExitedWithCode(1), "");  // seen beforehand
}

TEST(Surfaces, FallBackToSystemMemory) {
    Sim::Fail("IDirectDraw7::CreateSurface", 2, -1, Unsupported);  // the screen itself is made twice
    TestWindow window;
    glEnable(GL_STENCIL_TEST);
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    glViewport(100, 100, 50, 50);  // bounds neither the clear nor the swap
    DrawFrame(window, 0, 1, 0);
    EXPECT_EQ(window.ScreenPixel(0, 0), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(255, 255), 0x00FF00u);
    Sim::StopFailing("IDirectDraw7::CreateSurface");
    SetWindowPos(window.window, nullptr, 100, 50, 300, 300, 0);
    PumpMessages();
    DrawFrame(window, 1, 0, 0);
    DrawFrame(window, 1, 0, 0);
    EXPECT_EQ(window.ScreenPixel(299, 299), 0xFF0000u);
    EXPECT_EQ(Sim::FindSurface(Surface::BackBuffer).width, 300);
    Sim::Fail("IDirectDraw7::CreateSurface", 0, -1, Unsupported);
    SetWindowPos(window.window, nullptr, 100, 50, 200, 200, 0);
    PumpMessages();
    EXPECT_FALSE(SwapBuffers(window.dc));  // there is no screen either
}

TEST(Surfaces, MayHaveNoMemoryForAWhile) {
    TestWindow window;
    const auto drawFrame = [&] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | GL_ACCUM_BUFFER_BIT);
        glRectf(-1, -1, 1, 1);
        glAccum(GL_LOAD, 1);
        glAccum(GL_RETURN, 1);
        ReadPixel(9, 9);
        SwapBuffers(window.dc);
    };
    glEnable(GL_DEPTH_TEST);
    Sim::Fail("IDirectDraw7::CreateSurface", 1, -1, Unsupported);  // the screen itself can be had
    Sim::Fail("GlobalAlloc", 0, -1);
    SetWindowPos(window.window, nullptr, 0, 0, 300, 300, SWP_NOMOVE);
    drawFrame();
    drawFrame();
    Sim::StopFailing("IDirectDraw7::CreateSurface");
    Sim::StopFailing("GlobalAlloc");
    drawFrame();
    EXPECT_EQ(window.ScreenPixel(0, 299), 0xFFFFFFu);
    EXPECT_EQ(window.ScreenPixel(255, 44), 0xFFFFFFu);
}

// The second window keeps what it can when its size changes.
TEST(Surfaces, ShowThemselvesWithoutMemoryToAccumulateIn) {
    for (const char* className : {"TestWindow", "WOTUnreal"}) {
        TestWindow window({.className = className});
        glAccum(GL_LOAD, 1);
        Sim::Fail("GlobalAlloc", 0, -1);
        SetWindowPos(window.window, nullptr, 0, 0, 300, 300, SWP_NOMOVE);
        glAccum(GL_LOAD, 1);
        DrawFrame(window, 1, 0, 0);
        EXPECT_EQ(window.ScreenPixel(299, 299), 0xFF0000u) << className;
        Sim::StopFailing("GlobalAlloc");
        glClear(GL_COLOR_BUFFER_BIT);
        glAccum(GL_LOAD, 1);
        glClearColor(0, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glAccum(GL_RETURN, 1);
        SwapBuffers(window.dc);
        EXPECT_EQ(window.ScreenPixel(299, 299), 0xFF0000u) << className;
    }
}

TEST(Surfaces, ShowThemselvesAgainOnceThereIsMemoryForTheClipList) {
    Sim::Fail("IDirectDraw7::CreateSurface", 2, -1, Unsupported);  // the processor presents
    const TestWindow window;
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(window.dc);
    Sim::Fail("GlobalAlloc", 1, -1);
    SetWindowPos(window.window, nullptr, 40, 40, 0, 0, SWP_NOSIZE);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(window.dc);
    Sim::StopFailing("GlobalAlloc");
    glRectf(-1, -1, 1, 1);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(9, 9), 0xFFFFFFu);
}

// By another thread, while the processor works on them.
TEST(Surfaces, AreMeasuredAnewEachTimeInSystemMemory) {
    Sim::Fail("IDirectDraw7::CreateSurface", 2, -1, Unsupported);
    TestWindow window;
    wglMakeCurrent(nullptr, nullptr);
    std::atomic<bool> stop = false;
    std::atomic<int> steps = 0;
    std::thread worker([&] {
        wglMakeCurrent(window.dc, window.context);
        std::vector<uint32_t> pixels(256 * 256);
        glRasterPos2i(-1, -1);
        const std::function<void()> work[] = {
            [] { glClear(GL_COLOR_BUFFER_BIT); },
            [] { glClear(GL_DEPTH_BUFFER_BIT); },
            [&] { glReadPixels(0, 0, 256, 256, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data()); },
            [] { glCopyPixels(4, 4, 252, 252, GL_COLOR); },
            [] { glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 192, 192, 64, 64, 0); },
            [] { glAccum(GL_LOAD, 1); },
            [] { glAccum(GL_RETURN, 1); },
            [] { glRectf(-1, -1, 1, 1); },
        };
        for (; !stop; ++steps) {
            work[steps % std::size(work)]();
        }
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        wglMakeCurrent(nullptr, nullptr);
    });
    for (int i = 0; i < 120; ++i) {
        for (const int start = steps; steps == start;) {
            std::this_thread::yield();
        }
        if (i % 5) {
            const int size = i % 2 ? 256 : 32;
            SetWindowPos(window.window, nullptr, 0, 0, size, size, SWP_NOMOVE);
        } else {
            Sim::ChangeScreenMode(640, 480, i % 2 ? Sim::ScreenFormat::Xrgb8888 : Sim::ScreenFormat::Rgb565);
        }
    }
    stop = true;
    worker.join();
}

TEST(Surfaces, AreDrawnToByTheChipAgainWithoutTheMissingOne) {
    Sim::Fail("IDirectDraw7::CreateSurface", 3, -1, Unsupported);  // no depth buffer
    TestWindow window;
    glEnable(GL_DEPTH_TEST);
    glRectf(-1, -1, 1, 1);
    glDisable(GL_DEPTH_TEST);
    glColor3f(0, 1, 0);
    glRectf(-1, -1, 1, 1);
    glFinish();
    EXPECT_EQ(Sim::SurfacePixel(Sim::FindSurface(Surface::BackBuffer), 9, 9) & 0xFFFFFF, 0x00FF00u);
}

TEST(Surfaces, AreNotSupersampledInSystemMemory) {
    for (int skip = 0; skip < 6; ++skip) {  // one of them is the back buffer's
        Sim::Fail("IDirectDrawSurface7::Lock", skip);
        TestWindow window({.pixelFormat = 8});
        glClear(GL_COLOR_BUFFER_BIT);
    }
}

// ---- Parts of a frame ----------------------------------------------------------------------------------------------

TEST(SwapHints, PresentTheirBoundsOnce) {
    using AddSwapHint = void(APIENTRY*)(GLint, GLint, GLsizei, GLsizei);
    TestWindow window({.client = {100, 50, 740, 530}});
    auto addSwapHint = reinterpret_cast<AddSwapHint>(wglGetProcAddress("glAddSwapHintRectWIN"));
    ASSERT_TRUE(addSwapHint);
    DrawFrame(window, 0, 0, 1);
    addSwapHint(10, 20, 30, 40);
    DrawFrame(window, 1, 0, 0);
    EXPECT_EQ(Sim::ScreenPixel(110, 470), 0xFF0000u);
    EXPECT_EQ(Sim::ScreenPixel(139, 509), 0xFF0000u);
    EXPECT_EQ(Sim::ScreenPixel(140, 509), 0x0000FFu);
    EXPECT_EQ(Sim::ScreenPixel(110, 469), 0x0000FFu);
    for (int i = 0; i < 7; ++i) {
        addSwapHint(100 + 10 * i, 200, 10, 10);
    }
    DrawFrame(window, 0, 1, 0);
    EXPECT_EQ(Sim::ScreenPixel(269, 325), 0x00FF00u);
    EXPECT_EQ(Sim::ScreenPixel(270, 325), 0x0000FFu);
    DrawFrame(window, 1, 1, 0);
    EXPECT_EQ(Sim::ScreenPixel(739, 529), 0xFFFF00u);
    addSwapHint(10, 20, 30, 40);
    SetWindowPos(window.window, nullptr, 0, 0, 600, 400, SWP_NOMOVE | SWP_NOZORDER);
    DrawFrame(window, 1, 0, 0);  // all of it is new
    EXPECT_EQ(Sim::ScreenPixel(699, 449), 0xFF0000u);
}

TEST(FrontBuffer, IsReadBeyondTheScissorBox) {
    TestWindow window;
    DrawFrame(window, 1, 1, 0);
    glEnable(GL_SCISSOR_TEST);
    glScissor(0, 0, 20, 20);
    glReadBuffer(GL_FRONT);
    EXPECT_EQ(ReadPixel(100, 100) & 0xFFFFFF, 0xFFFF00u);
    glClear(GL_COLOR_BUFFER_BIT);
    glDrawBuffer(GL_FRONT);
    glCopyPixels(100, 100, 50, 50, GL_COLOR);  // but drawn to within
    EXPECT_EQ(window.ScreenPixel(10, 245), 0xFFFF00u);
}

// Also on the chips that draw to it to the right of its address.
TEST(FrontBuffer, HasTheDepthsOfTheBackBuffer) {
    Sim::SetChip(17, 0x80);
    for (const LONG left : {103, 104, 106}) {
        TestWindow window({.client = {left, 50, left + 128, 178}});
        const auto drawColumns = [](int from, int to, float z) {
            glBegin(GL_QUADS);
            for (const auto& [x, y] : {std::pair(from, 0), {to, 0}, {to, 128}, {from, 128}}) {
                glVertex3f(float(x) / 64 - 1, float(y) / 64 - 1, z);
            }
            glEnd();
        };
        const auto edges = [&window] {
            glFinish();
            std::vector<int> found;
            for (int x = 1; x < 128; ++x) {
                if (window.ScreenPixel(x, 64) != window.ScreenPixel(x - 1, 64)) {
                    found.push_back(x);
                }
            }
            return found;
        };
        glEnable(GL_DEPTH_TEST);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        drawColumns(32, 64, -0.5f);
        SwapBuffers(window.dc);
        glDrawBuffer(GL_FRONT);
        glColor3f(1, 0, 0);
        drawColumns(0, 128, 0);
        EXPECT_EQ(edges(), (std::vector<int>{32, 64})) << left;

        glEnable(GL_SCISSOR_TEST);
        glScissor(0, 0, 50, 128);
        glClear(GL_DEPTH_BUFFER_BIT);
        glDisable(GL_SCISSOR_TEST);
        drawColumns(0, 128, 0);
        EXPECT_EQ(edges(), (std::vector<int>{50, 64})) << left;
    }
}

class SwapSwitch : public testing::TestWithParam<DWORD> {};

TEST_P(SwapSwitch, IsAByte) {
    Sim::SetDriverValue("GL_Disable_Swap", GetParam());
    TestWindow window;
    DrawFrame(window, 1, 0, 0);
    EXPECT_EQ(window.ScreenPixel(9, 9), GetParam() == 256 ? 0xFF0000u : 0u);
}

INSTANTIATE_TEST_SUITE_P(Values, SwapSwitch, testing::Values(1, 256));

TEST(SingleBuffer, IsOnTheScreenAfterASwap) {
    Sim::SetChip(7);
    TestWindow window({.pixelFormat = 5});
    glRectf(-1, -1, 1, 1);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(50, 50), 0xFFFFFFu);
}

TEST(SwapPlanes, PresentOnlyTheMainOne) {
    TestWindow window;
    DrawFrame(window, 1, 0, 0);
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    EXPECT_TRUE(wglSwapLayerBuffers(window.dc, 2));
    EXPECT_EQ(window.ScreenPixel(9, 9), 0xFF0000u);
    EXPECT_TRUE(wglSwapLayerBuffers(window.dc, 1));
    EXPECT_EQ(window.ScreenPixel(9, 9), 0x00FF00u);
}

// ---- A machine that sleeps -----------------------------------------------------------------------------------------

TEST(Suspend, HoldsBackUntilTheMachineWakes) {
    TestWindow window;
    DrawFrame(window, 1, 0, 0);
    Sim::Deliver(window.window, WM_POWERBROADCAST, 4);
    const int submissions = Sim::EscapeCount(12);
    glClear(GL_COLOR_BUFFER_BIT);
    glFlush();
    EXPECT_EQ(Sim::EscapeCount(12), submissions);
    Sim::Deliver(window.window, WM_POWERBROADCAST, 7);
    SwapBuffers(window.dc);
    Sim::ClearStream();
    DrawFrame(window, 0, 1, 0);
    const auto stream = Sim::Stream();  // with the engine's whole state
    EXPECT_NE(std::find(stream.begin(), stream.end(), 0x36808B90u), stream.end());
    EXPECT_EQ(window.ScreenPixel(1, 1), 0x00FF00u);
}

// The machine may also refuse to sleep.
TEST(Suspend, LeavesTexturesAsTheyWereChangedMeanwhile) {
    TestWindow window;
    const auto draw = [] {
        glRectf(-1, -1, 1, 1);
        glFinish();
    };
    uint32_t texels[16 * 16] = {};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 16, 16, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D);
    draw();
    for (const auto& [asked, answered] : {std::pair{4, 7}, {0, 2}}) {
        Sim::Deliver(window.window, WM_POWERBROADCAST, WPARAM(asked));
        const uint32_t color = asked ? 0xFF0000FF : 0xFFFFFFFF;
        std::fill(std::begin(texels), std::end(texels), color);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 16, 16, GL_RGBA, GL_UNSIGNED_BYTE, texels);
        draw();
        Sim::Deliver(window.window, WM_POWERBROADCAST, WPARAM(answered));
        draw();
        EXPECT_EQ(ReadPixel(9, 9) & 0xFFFFFF, asked ? 0xFF0000u : 0xFFFFFFu);
    }
}

TEST(Suspend, LosesWhatPbuffersMissed) {
    TestWindow window;
    const auto create = ExtensionProc<PFNWGLCREATEPBUFFERARBPROC>("wglCreatePbufferARB");
    const auto getDC = ExtensionProc<PFNWGLGETPBUFFERDCARBPROC>("wglGetPbufferDCARB");
    const auto query = ExtensionProc<PFNWGLQUERYPBUFFERARBPROC>("wglQueryPbufferARB");
    const HPBUFFERARB pbuffer = create(window.dc, GetPixelFormat(window.dc), 64, 64, nullptr);
    ASSERT_TRUE(wglMakeCurrent(getDC(pbuffer), window.context));
    for (const bool sleeps : {false, true}) {
        Sim::Deliver(window.window, WM_POWERBROADCAST, sleeps ? 4 : 7);
        glClear(GL_COLOR_BUFFER_BIT);
        glFinish();
        int lost = -1;
        EXPECT_TRUE(query(pbuffer, WGL_PBUFFER_LOST_ARB, &lost));
        EXPECT_EQ(lost, sleeps);
    }
    wglMakeCurrent(window.dc, window.context);
}

// It may never swap, like one that draws into pbuffers.
TEST(Suspend, EndsForNewContextsToo) {
    TestWindow window;
    Sim::Deliver(window.window, WM_POWERBROADCAST, 4);
    Sim::Deliver(window.window, WM_POWERBROADCAST, 7);
    const TestWindow other({.client = {0, 0, 50, 50}, .className = "Other"});
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    EXPECT_EQ(ReadPixel(9, 9) & 0xFFFFFF, 0xFF0000u);
}

}  // namespace
