// Windows that contexts draw to: they go, and others come in their place, while contexts hold them.
#include <memory>

#include "icd/driver_exports.h"
#include "support/second_thread.h"

namespace {

constexpr struct {
    GLfloat red, green, blue;
    uint32_t pixel;
} Colors[] = {{1, 0, 0, 0xFF0000}, {0, 1, 0, 0x00FF00}, {0, 0, 1, 0x0000FF}};

// The test's thread owns and moves the window while another thread draws to it. The first place is
// where the window already is, the second only moves its 60 by 50 pixels, and the third keeps the
// corner and grows to 90 by 80.
TEST(Drawables, FollowTheWindowOfAnotherThread) {
    const RECT places[] = {{100, 50, 160, 100}, {400, 300, 460, 350}, {400, 300, 490, 380}};
    for (GLenum buffer : {GL_FRONT, GL_BACK}) {
        TestWindow window({.client = places[0], .context = false});
        SecondThread drawing;
        HGLRC context;
        drawing.Do([&] {
            EXPECT_TRUE(SetPixelFormat(window.dc, 6, nullptr));
            context = wglCreateContext(window.dc);
            EXPECT_TRUE(wglMakeCurrent(window.dc, context));
            glDrawBuffer(buffer);
        });
        for (int i = 0; i < 3; ++i) {
            const int width = places[i].right - places[i].left, height = places[i].bottom - places[i].top;
            SetWindowPos(window.window, nullptr, places[i].left, places[i].top, width, height, SWP_NOZORDER);
            drawing.Do([&] {
                glColor3f(Colors[i].red, Colors[i].green, Colors[i].blue);
                // OpenGL leaves the viewport alone when a window changes size. With the identity
                // matrices the rectangle from -1 to 1 then fills it.
                glViewport(0, 0, width, height);
                glRecti(-1, -1, 1, 1);
                // The front buffer is drawn directly and needs only to be finished; the back
                // buffer shows after the swap. The cast gives both arms the type void.
                buffer == GL_FRONT ? glFinish() : void(SwapBuffers(window.dc));
            });
            EXPECT_EQ(window.ScreenPixel(2, 2), Colors[i].pixel) << buffer << " " << i;
            // Near the right edge: in the last place that is x = 87, which the old width of 60
            // doesn't reach.
            EXPECT_EQ(window.ScreenPixel(width - 3, 2), Colors[i].pixel) << buffer << " " << i;
        }
        drawing.Do([&] {
            EXPECT_TRUE(wglMakeCurrent(nullptr, nullptr));
            EXPECT_TRUE(wglDeleteContext(context));
        });
        DestroyWindow(window.window);
        EXPECT_TRUE(Sim::Surfaces().empty());
    }
}

// Moving a parent moves its children on the screen, but they get no message, as their place within
// the parent stays the same. The child's drawable must find its new place all the same.
TEST(Drawables, FollowTheParentOfAnotherThread) {
    const TestWindow parent({.client = {100, 50, 300, 250}, .context = false});
    SecondThread drawing;
    std::unique_ptr<TestWindow> window;
    drawing.Do([&] {
        window = std::make_unique<TestWindow>(WindowOptions{
            .client = {0, 0, 64, 64}, .className = "Child", .style = WS_CHILD | WS_VISIBLE, .parent = parent.window});
    });
    SetWindowPos(parent.window, nullptr, 400, 300, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
    drawing.Do([&] {
        glClearColor(0, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        EXPECT_TRUE(SwapBuffers(window->dc));
    });
    EXPECT_EQ(window->ScreenPixel(2, 2), 0x00FF00u);
    // A window can be destroyed only by the thread that made it.
    drawing.Do([&] { window.reset(); });
}

// There are 25 children, 30 pixels apart. Each new one brings its own current context, so the
// clear reaches the newest window, and the green waits in its back buffer until the parent has
// moved.
TEST(Drawables, FollowTheParentOfManyWindows) {
    TestWindow parent({.client = {100, 50, 900, 150}, .context = false});
    std::vector<std::unique_ptr<TestWindow>> windows;
    for (LONG x = 0; x < 25 * 30; x += 30) {
        windows.push_back(std::make_unique<TestWindow>(WindowOptions{.client = {x, 0, x + 25, 25},
                                                                     .className = "Child",
                                                                     .style = WS_CHILD | WS_VISIBLE,
                                                                     .parent = parent.window,
                                                                     .pixelFormat = 2}));
        glClearColor(0, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
    }
    SetWindowPos(parent.window, nullptr, 100, 500, 800, 100, SWP_NOZORDER);
    for (const auto& window : windows) {
        EXPECT_TRUE(SwapBuffers(window->dc));
        EXPECT_EQ(window->ScreenPixel(12, 12), 0x00FF00u);
    }
}

// The window still exists during WM_DESTROY, so a context can be made and deleted here. Whatever
// drawable this brings up must still go with the window.
LRESULT CALLBACK CleanUpAtTheEnd(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_DESTROY) {
        HDC dc = GetDC(window);
        HGLRC context = wglCreateContext(dc);
        EXPECT_TRUE(wglMakeCurrent(dc, context));
        EXPECT_TRUE(wglMakeCurrent(nullptr, nullptr));
        EXPECT_TRUE(wglDeleteContext(context));
        ReleaseDC(window, dc);
    }
    return DefWindowProcA(window, message, wParam, lParam);
}

TEST(Drawables, LeaveNothingHoweverTheirWindowEnds) {
    { TestWindow window({.procedure = CleanUpAtTheEnd}); }
    EXPECT_TRUE(Sim::Surfaces().empty());
    std::unique_ptr<TestWindow> window;  // whose thread ends first
    // The thread's end destroys its window, while the test still holds the TestWindow object.
    Sim::RunThread([&] { window = std::make_unique<TestWindow>(); });
    EXPECT_TRUE(Sim::Surfaces().empty());
}

TEST(Drawables, GoWithTheirWindow) {
    // The drawables of the second class keep their window's handle and hear of its end twice.
    for (const char* className : {"TestWindow", "VglGenericClass"}) {
        FormatWindow parent;
        FormatWindow child(2, {.client = {0, 0, 100, 100},
                               .className = className,
                               .style = WS_CHILD | WS_VISIBLE,
                               .parent = parent.window});
        const ULONG context = CreateContext(child.dc);
        ASSERT_TRUE(SetContext(child.dc, context));
        DestroyWindow(parent.window);  // the child's message follows its parent's
        // The context is still current to this thread, but its window is gone: the swap fails and
        // the context can be deleted all the same.
        EXPECT_FALSE(SwapWindow(child.dc));
        EXPECT_TRUE(DeleteContext(context));
    }
}

// A new window may get the handles of one that is gone while a context is still current there.
TEST(Drawables, AreNotTakenForThoseOfAnOlderWindow) {
    Sim::SetHandleReuse(true);
    for (const char* className : {"TestWindow", "VglGenericClass"}) {
        // The older window has format 2 and the newer one 1, so a drawable kept under the same
        // handle would not fit.
        auto older = std::make_unique<FormatWindow>(2, WindowOptions{.className = className});
        const HWND handle = older->window;
        ASSERT_TRUE(SetContext(older->dc, CreateContext(older->dc)));
        older.reset();
        FormatWindow newer(1);
        // Without the same handle the test would prove nothing.
        ASSERT_EQ(newer.window, handle);
        EXPECT_TRUE(SetContext(newer.dc, CreateContext(newer.dc)));
    }
}

// WM_NCDESTROY is the last message a window gets, so a drawable made here comes after the window's
// WM_DESTROY. The context stays current when the window is gone.
LRESULT CALLBACK DrawInTheLastMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_NCDESTROY) {
        HDC dc = GetDC(window);
        EXPECT_TRUE(wglMakeCurrent(dc, wglCreateContext(dc)));
    }
    return DefWindowProcA(window, message, wParam, lParam);
}

TEST(Drawables, OfAWindowThatDrewInItsLastMessageAreNotTakenForANewOne) {
    Sim::SetHandleReuse(true);
    { TestWindow older({.procedure = DrawInTheLastMessage}); }
    TestWindow newer({.className = "Newer", .pixelFormat = 2});
    EXPECT_EQ(wglGetCurrentDC(), newer.dc);
}

// So may a bitmap's device context.
TEST(Drawables, OfBitmapsAreNotTakenForThoseOfAnOlderWindow) {
    Sim::SetHandleReuse(true);
    auto older = std::make_unique<FormatWindow>(2);
    const HDC handle = older->dc;
    ASSERT_TRUE(SetContext(handle, CreateContext(handle)));
    older.reset();
    TestBitmap newer(5);
    ASSERT_EQ(newer.dc, handle);
    EXPECT_TRUE(SetContext(newer.dc, CreateContext(newer.dc)));
}

TEST(Drawables, AreNotSwappedByAThreadWithoutMemory) {
    TestWindow window;
    Sim::RunThread(
        [&] {
            // The first swap in a new thread needs memory. One failed allocation makes it fail,
            // but leaves nothing behind that keeps the next swap from succeeding.
            Sim::Fail("GlobalAlloc");
            EXPECT_FALSE(SwapBuffers(window.dc));
            EXPECT_TRUE(SwapBuffers(window.dc));
        },
        false);
}

TEST(Drawables, MayBeBitmapsInMemory) {
    const auto use = [](int format) {
        TestBitmap memory(format);
        const ULONG context = CreateContext(memory.dc);
        EXPECT_TRUE(SetContext(memory.dc, context));
        EXPECT_FALSE(SwapWindow(memory.dc));
        EXPECT_TRUE(DeleteContext(context));
    };
    // The first use may open things that the driver keeps, so the list to compare with is taken
    // after it.
    use(1);
    const std::string open = Sim::Describe(Sim::Open());
    use(1);
    use(2);                                       // with a back buffer
    EXPECT_EQ(Sim::Describe(Sim::Open()), open);  // no window's end will take its buffers along
}

// Its windows have coarse depth, its bitmaps don't.
TEST(Drawables, MayBeBitmapsOfAGame) {
    // The window is there for its class name, by which the driver knows the game; the depth clear
    // then runs on a bitmap of the same process.
    const TestWindow window({.className = "Q3 Arena"});
    const TestBitmap memory(1);
    const HGLRC context = wglCreateContext(memory.dc);
    ASSERT_TRUE(wglMakeCurrent(memory.dc, context));
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    EXPECT_EQ(memory.pixels[9] & 0xFFFFFF, 0xFF0000u);
    wglMakeCurrent(nullptr, nullptr);
    wglDeleteContext(context);
}

}  // namespace
