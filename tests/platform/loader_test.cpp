// Pixel formats, contexts and threads, as programs see them through the loader.
#include <atomic>
#include <fstream>
#include <thread>

#include "support/second_thread.h"
#include "support/test_window.h"

TEST(LoaderTest, WindowKeepsItsFirstPixelFormat) {
    TestWindow window({.context = false});
    EXPECT_EQ(GetPixelFormat(window.dc), 0);
    EXPECT_EQ(wglCreateContext(window.dc), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_INVALID_PIXEL_FORMAT);

    EXPECT_TRUE(SetPixelFormat(window.dc, 2, nullptr));
    EXPECT_TRUE(SetPixelFormat(window.dc, 2, nullptr));
    EXPECT_FALSE(SetPixelFormat(window.dc, 3, nullptr));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_PIXEL_FORMAT);
    EXPECT_EQ(GetPixelFormat(window.dc), 2);
}

TEST(LoaderTest, ChoosesTheNearestPixelFormat) {
    TestWindow window({.context = false});
    const struct {
        DWORD flags;
        BYTE depth, stencil;
        BYTE foundDepth;  // 0: no format fits
    } cases[] = {
        {PFD_DOUBLEBUFFER, 16, 0, 16},  {PFD_DOUBLEBUFFER, 24, 8, 24},          {PFD_DOUBLEBUFFER, 32, 0, 32},
        {PFD_DOUBLEBUFFER, 16, 8, 24},  // a buffer more is worth more than the very depth
        {PFD_DOUBLEBUFFER, 32, 8, 24},  {PFD_SUPPORT_GDI, 24, 8, 24},           {PFD_STEREO, 24, 8, 0},
        {PFD_DRAW_TO_BITMAP, 16, 0, 0}, {PFD_DOUBLEBUFFER_DONTCARE, 24, 8, 24},
    };
    for (const auto& row : cases) {
        PIXELFORMATDESCRIPTOR wanted = {sizeof wanted, 1, PFD_SUPPORT_OPENGL | PFD_DRAW_TO_WINDOW | row.flags};
        wanted.cColorBits = 32;
        wanted.cDepthBits = row.depth;
        wanted.cStencilBits = row.stencil;
        const int format = ChoosePixelFormat(window.dc, &wanted);
        ASSERT_EQ(format != 0, row.foundDepth != 0) << std::hex << row.flags;
        if (format) {
            PIXELFORMATDESCRIPTOR chosen;
            EXPECT_TRUE(DescribePixelFormat(window.dc, format, sizeof chosen, &chosen));
            EXPECT_EQ(chosen.cDepthBits, row.foundDepth);
            EXPECT_EQ(chosen.cStencilBits, row.stencil);
            EXPECT_TRUE(chosen.dwFlags & PFD_SUPPORT_OPENGL);
        }
    }
}

TEST(LoaderTest, ContextBelongsToOneThread) {
    TestWindow window;
    EXPECT_EQ(wglGetCurrentContext(), window.context);
    EXPECT_EQ(wglGetCurrentDC(), window.dc);
    Sim::RunThread([&] {
        EXPECT_EQ(wglGetCurrentContext(), nullptr);
        EXPECT_EQ(glGetString(GL_VERSION), nullptr);
        EXPECT_FALSE(wglMakeCurrent(window.dc, window.context));
        EXPECT_FALSE(wglDeleteContext(window.context));
    });
    EXPECT_TRUE(wglMakeCurrent(nullptr, nullptr));
    EXPECT_EQ(glGetString(GL_VERSION), nullptr);
    // A thread lets its context go at its end, whoever started it.
    const auto draw = [&] {
        EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
        glClear(GL_COLOR_BUFFER_BIT);
    };
    const int hooks = Sim::Open().hooks;
    std::thread(draw).join();
    EXPECT_EQ(Sim::Open().hooks, hooks);
    SecondThread().Do(draw);
    EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
    EXPECT_NE(glGetString(GL_VERSION), nullptr);
}

// Whoever has it current: no other thread gets it in between.
TEST(LoaderTest, ContextIsDeletedOnce) {
    TestWindow window({.context = false});
    SetPixelFormat(window.dc, 2, nullptr);
    std::atomic<HGLRC> deleted = nullptr;
    std::atomic<bool> stop = false;
    std::thread other([&] {
        constexpr DWORD busy = 170;
        while (!stop) {
            ASSERT_FALSE(wglDeleteContext(deleted));
            const DWORD error = GetLastError();  // the loader's, not the driver's
            ASSERT_TRUE(error == busy || error == ERROR_INVALID_HANDLE) << std::hex << error;
        }
    });
    for (int i = 0; i < 200; ++i) {
        const HGLRC context = wglCreateContext(window.dc);
        EXPECT_TRUE(wglMakeCurrent(window.dc, context));
        deleted = context;
        EXPECT_TRUE(wglDeleteContext(context));
    }
    stop = true;
    other.join();
}

TEST(LoaderTest, RefusesWhatIsNoContextOrDoesNotFit) {
    TestWindow window, other({.className = "Other", .pixelFormat = 2});
    EXPECT_FALSE(wglMakeCurrent(window.dc, other.context));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_PIXEL_FORMAT);
    EXPECT_EQ(wglGetCurrentContext(), other.context);
    const auto unknown = reinterpret_cast<HGLRC>(0x1234);
    EXPECT_FALSE(wglMakeCurrent(window.dc, unknown));
    EXPECT_FALSE(wglDeleteContext(unknown));
    EXPECT_FALSE(wglShareLists(window.context, unknown));
    EXPECT_FALSE(wglCopyContext(unknown, window.context, GL_ALL_ATTRIB_BITS));
    EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
    EXPECT_EQ(wglGetCurrentContext(), other.context);
}

// The driver may change its table at any call that validates; both ways to follow it reach the same functions.
TEST(LoaderTest, CallsGoThroughTheDriversTable) {
    for (bool copies : {true, false}) {
        Sim::Loader().copyTable = copies;
        TestWindow window;
        glLineWidth(3);
        glBegin(GL_LINES);
        glEnd();
        GLfloat width = 0;
        glGetFloatv(GL_LINE_WIDTH, &width);
        EXPECT_EQ(width, 3);
        EXPECT_EQ(glGetError(), GL_NO_ERROR);
        glLineWidth(-1);
        EXPECT_EQ(glGetError(), GL_INVALID_VALUE);
    }
}

TEST(LoaderTest, DriverCanBeLoadedAgain) {
    {
        TestWindow window;
        Sim::UnloadDriver();
        EXPECT_EQ(wglGetCurrentContext(), nullptr);
        EXPECT_FALSE(wglDeleteContext(window.context));
        window.context = nullptr;
    }
    TestWindow window;
    EXPECT_NE(glGetString(GL_VERSION), nullptr);
}

TEST(PictureTest, HasTheSizeOfItsPart) {
    ASSERT_TRUE(Sim::SaveScreen("part.png", {10, 20, 310, 70}));
    std::ifstream file("part.png", std::ios::binary);
    unsigned char header[24] = {};
    file.read(reinterpret_cast<char*>(header), sizeof header);
    EXPECT_EQ(memcmp(header + 1, "PNG", 3), 0);
    EXPECT_EQ(header[18] << 8 | header[19], 300);
    EXPECT_EQ(header[22] << 8 | header[23], 50);
}
