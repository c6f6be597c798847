// How the library comes, follows the process's threads, and goes without leaving anything.
#include "support/test_window.h"

namespace {

TEST(Library, FollowsThreads) {
    ASSERT_TRUE(Sim::LoadDriver());
    EXPECT_EQ(Sim::Open().hooks, 1);
    Sim::RunThread([] { EXPECT_EQ(Sim::Open().hooks, 2); });
    EXPECT_EQ(Sim::Open().hooks, 1);
}

TEST(Library, UnloadsWithACurrentContext) {
    TestWindow window;
    auto newBufferRegion = reinterpret_cast<GLuint(APIENTRY*)(GLenum)>(wglGetProcAddress("glNewBufferRegion"));
    EXPECT_TRUE(newBufferRegion(0));
    Sim::UnloadDriver();
    window.context = nullptr;
}

TEST(Library, AnswersThreadsOlderThanItself) {
    TestWindow window;
    auto isTexture = reinterpret_cast<GLboolean(APIENTRY*)(GLuint)>(wglGetProcAddress("glIsTextureEXT"));
    auto isObjectBuffer = reinterpret_cast<GLboolean(APIENTRY*)(GLuint)>(wglGetProcAddress("glIsObjectBufferATI"));
    auto newBufferRegion = reinterpret_cast<GLuint(APIENTRY*)(GLenum)>(wglGetProcAddress("glNewBufferRegion"));
    ASSERT_TRUE(isTexture && isObjectBuffer && newBufferRegion);
    auto callAll = [&] {
        EXPECT_EQ(isTexture(1), 0);
        EXPECT_EQ(isObjectBuffer(1), 0);
        EXPECT_EQ(newBufferRegion(0), 0u);
    };
    Sim::RunThread(callAll, false);
    // The first exported function that needs the thread's context attaches it; nobody tells of its end.
    int hooks = Sim::Open().hooks;
    auto getProcAddress = Sim::Export<PROC(WINAPI*)(const char*)>("DrvGetProcAddress");
    Sim::RunThread(
        [&] {
            EXPECT_FALSE(getProcAddress("glIsTextureEXT"));
            EXPECT_EQ(Sim::Open().hooks, hooks + 1);
            callAll();
        },
        false);
}

TEST(Library, LetsTheContextOfAnEndedThreadGo) {
    TestWindow window;
    ULONG handle = Sim::DriverHandle(window.context);
    auto setContext = Sim::Export<const void*(WINAPI*)(HDC, ULONG, void*)>("DrvSetContext");
    EXPECT_TRUE(wglMakeCurrent(nullptr, nullptr));
    Sim::RunThread([&] { EXPECT_TRUE(setContext(window.dc, handle, nullptr)); }, true, false);
    EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
}

TEST(Library, ClosesItsErrorLog) {
    setenv("__GL_ERROR_LOG", "1", true);
    EXPECT_FALSE(Sim::Export<BOOL(WINAPI*)(ULONG)>("DrvDeleteContext")(99));
    EXPECT_EQ(Sim::Open().handles, 1);
}

TEST(Library, RefusesToLoadWithoutDirectDraw) {
    Sim::Fail("LoadLibraryA", 0, -1);
    EXPECT_FALSE(Sim::LoadDriver());
    EXPECT_EQ(Sim::KeyOpenCount(Sim::DriverKey), 0);
}

}  // namespace
