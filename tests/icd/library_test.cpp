// How the library comes, follows the process's threads, and goes without leaving anything.
#include <GL/gl.h>
#include <gtest/gtest.h>
#include <sim.h>

namespace {

// A window with a pixel format and a context.
struct Program {
    HWND window;
    HDC dc;
    HGLRC context;

    Program() {
        WNDCLASSA windowClass = {};
        windowClass.style = CS_OWNDC;
        windowClass.lpfnWndProc = DefWindowProcA;
        windowClass.lpszClassName = "library test";
        RegisterClassA(&windowClass);
        window = CreateWindowA("library test", "", WS_POPUP | WS_VISIBLE, 100, 50, 320, 240, nullptr, nullptr, nullptr,
                               nullptr);
        dc = GetDC(window);
        PIXELFORMATDESCRIPTOR format = {sizeof format, 1, PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER};
        EXPECT_TRUE(SetPixelFormat(dc, ChoosePixelFormat(dc, &format), &format));
        context = wglCreateContext(dc);
        EXPECT_TRUE(context);
    }
};

TEST(Library, FollowsThreadsAndLeavesNothing) {
    Sim::OpenObjects before = Sim::Open();
    ASSERT_TRUE(Sim::LoadDriver());
    EXPECT_EQ(Sim::Open().hooks, 1);
    Sim::RunThread([] { EXPECT_EQ(Sim::Open().hooks, 2); });
    EXPECT_EQ(Sim::Open().hooks, 1);
    Sim::UnloadDriver();
    EXPECT_EQ(Sim::Open(), before) << Sim::Describe(Sim::Open());
}

TEST(Library, UnloadsWithACurrentContext) {
    Sim::OpenObjects before = Sim::Open();
    Program program;
    ASSERT_TRUE(wglMakeCurrent(program.dc, program.context));
    Sim::UnloadDriver();
    DestroyWindow(program.window);
    UnregisterClassA("library test", nullptr);
    EXPECT_EQ(Sim::Open(), before) << Sim::Describe(Sim::Open());
}

TEST(Library, AnswersThreadsOlderThanItself) {
    Program program;
    ASSERT_TRUE(wglMakeCurrent(program.dc, program.context));
    auto isTexture = reinterpret_cast<GLboolean(APIENTRY*)(GLuint)>(wglGetProcAddress("glIsTextureEXT"));
    auto isObjectBuffer = reinterpret_cast<GLboolean(APIENTRY*)(GLuint)>(wglGetProcAddress("glIsObjectBufferATI"));
    ASSERT_TRUE(isTexture && isObjectBuffer);
    int hooks = Sim::Open().hooks;
    Sim::RunThread(
        [&] {
            EXPECT_EQ(isTexture(1), 0);
            EXPECT_EQ(isObjectBuffer(1), 0);
        },
        false);
    // Asking for a context's entry points attaches such a thread; its end isn't told either.
    Sim::RunThread(
        [&] {
            EXPECT_EQ(Sim::Export<PROC(WINAPI*)(const char*)>("DrvGetProcAddress")("glIsTextureEXT"), nullptr);
            EXPECT_EQ(Sim::Open().hooks, hooks + 1);
        },
        false);
}

TEST(Library, LetsTheContextOfAnEndedThreadGo) {
    Program program;
    Sim::RunThread([&] { EXPECT_TRUE(wglMakeCurrent(program.dc, program.context)); }, true, false);
    ULONG handle = Sim::DriverHandle(program.context);
    using SetContext = const void*(WINAPI*)(HDC, ULONG, void(WINAPI*)(const void*));
    EXPECT_TRUE(Sim::Export<SetContext>("DrvSetContext")(program.dc, handle, nullptr));
    EXPECT_TRUE(Sim::Export<BOOL(WINAPI*)(ULONG)>("DrvDeleteContext")(handle));
}

TEST(Library, RefusesToLoadWithoutDirectDraw) {
    Sim::OpenObjects before = Sim::Open();
    Sim::Fail("LoadLibraryA", 0, -1);
    EXPECT_FALSE(Sim::LoadDriver());
    EXPECT_EQ(Sim::Open(), before) << Sim::Describe(Sim::Open());
    EXPECT_EQ(Sim::KeyOpenCount(Sim::DriverKey), 0);
}

}  // namespace
