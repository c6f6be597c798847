#include <GL/wglext.h>

#include <vector>

#include "support/test_window.h"

class WglExtensions : public testing::Test {
protected:
    std::vector<int> Choose(const std::vector<int>& ints, const std::vector<float>& floats, UINT maximum = 12) {
        std::vector<int> formats(maximum);
        UINT count = 0;
        EXPECT_TRUE(choose(window.dc, ints.data(), floats.data(), maximum, formats.data(), &count));
        EXPECT_EQ(count, 12u);
        return formats;
    }
    int Attribute(int format, int id) {
        int value = -1;
        EXPECT_TRUE(getInts(window.dc, format, 0, 1, &id, &value));
        return value;
    }

    TestWindow window;
    PFNWGLCHOOSEPIXELFORMATARBPROC choose = ExtensionProc<PFNWGLCHOOSEPIXELFORMATARBPROC>("wglChoosePixelFormatARB");
    PFNWGLGETPIXELFORMATATTRIBIVARBPROC getInts =
        ExtensionProc<PFNWGLGETPIXELFORMATATTRIBIVARBPROC>("wglGetPixelFormatAttribivARB");
    PFNWGLGETPIXELFORMATATTRIBFVARBPROC getFloats =
        ExtensionProc<PFNWGLGETPIXELFORMATATTRIBFVARBPROC>("wglGetPixelFormatAttribfvARB");
    PFNWGLSWAPINTERVALEXTPROC swapInterval = ExtensionProc<PFNWGLSWAPINTERVALEXTPROC>("wglSwapIntervalEXT");
    PFNWGLGETSWAPINTERVALEXTPROC getSwapInterval = ExtensionProc<PFNWGLGETSWAPINTERVALEXTPROC>("wglGetSwapIntervalEXT");
};

TEST_F(WglExtensions, AntialiasedVariantsAreDescribedInFull) {
    for (int format = 6; format <= 8; ++format) {
        EXPECT_EQ(Attribute(format, WGL_DEPTH_BITS_ARB), 24);
        EXPECT_EQ(Attribute(format, WGL_SAMPLE_BUFFERS_ARB), format > 6);
        EXPECT_EQ(Attribute(format, WGL_SAMPLES_ARB), 2 * (format - 6));
        EXPECT_EQ(Attribute(format, WGL_SUPPORT_OPENGL_ARB), 1);
    }
    const int id = WGL_DEPTH_BITS_ARB;
    float depth = 0;
    EXPECT_TRUE(getFloats(window.dc, 6, 0, 1, &id, &depth));
    EXPECT_EQ(depth, 24.0f);
}

TEST_F(WglExtensions, FormatZeroAnswersOnlyTheirNumber) {
    EXPECT_EQ(Attribute(0, WGL_NUMBER_PIXEL_FORMATS_ARB), 12);
    EXPECT_EQ(Attribute(0, WGL_COLOR_BITS_ARB), 0);
}

TEST_F(WglExtensions, RefusesWhatIsNotOffered) {
    const int unknown = WGL_TRANSPARENT_RED_VALUE_ARB, known = WGL_COLOR_BITS_ARB;
    const int request[] = {unknown, 1, 0};
    int value;
    UINT count = 0;
    SetLastError(0);
    EXPECT_FALSE(getInts(window.dc, 1, 0, 1, &unknown, &value));
    EXPECT_EQ(GetLastError(), 1u);
    SetLastError(0);
    EXPECT_FALSE(getInts(window.dc, 13, 0, 1, &known, &value));
    EXPECT_EQ(GetLastError(), 1u);
    SetLastError(0);
    EXPECT_FALSE(choose(window.dc, request, nullptr, 1, &value, &count));
    EXPECT_EQ(GetLastError(), 1u);
    EXPECT_EQ(count, 12u);
    EXPECT_FALSE(choose(nullptr, nullptr, nullptr, 1, &value, &count));
}

TEST_F(WglExtensions, ChooseRanksAllFormats) {
    using List = std::vector<int>;
    EXPECT_EQ(Choose({WGL_DEPTH_BITS_ARB, 24, WGL_DOUBLE_BUFFER_ARB, 1, 0}, {0}),
              (List{6, 7, 8, 10, 11, 12, 2, 3, 4, 5, 9, 1}));
    EXPECT_EQ(Choose({WGL_DOUBLE_BUFFER_ARB, 1, 0}, {WGL_DEPTH_BITS_ARB, 16.5f, 0}, 3), (List{6, 7, 8}));
    // The first has a stencil when one is asked for, whatever else is.
    EXPECT_EQ(Choose({WGL_DOUBLE_BUFFER_ARB, 1, WGL_DEPTH_BITS_ARB, 16, WGL_STENCIL_BITS_ARB, 16, 0}, {0}, 1), List{6});
    EXPECT_EQ(Choose({WGL_DOUBLE_BUFFER_ARB, 1, WGL_DEPTH_BITS_ARB, 32, WGL_STENCIL_BITS_ARB, 1, 0}, {0}, 1), List{6});
    EXPECT_EQ(Choose({WGL_SAMPLE_BUFFERS_ARB, 1, WGL_SAMPLES_ARB, 8, 0}, {0}, 6), (List{4, 8, 12, 3, 7, 11}));
    // One buffer, although none such has samples: a program that asks for it never exchanges two.
    EXPECT_EQ(Choose({WGL_DOUBLE_BUFFER_ARB, 0, WGL_SAMPLES_ARB, 4, 0}, {0}, 1), List{1});
    EXPECT_EQ(Choose({0}, {0}, 3), (List{1, 2, 3}));
    // A pbuffer has two buffers, even when one is asked for.
    EXPECT_EQ(Choose({WGL_DRAW_TO_PBUFFER_ARB, 1, WGL_DOUBLE_BUFFER_ARB, 0, 0}, {0}, 3), (List{2, 3, 4}));
}

TEST_F(WglExtensions, SwapInterval) {
    EXPECT_EQ(getSwapInterval(), 0);
    EXPECT_TRUE(swapInterval(2));
    EXPECT_EQ(getSwapInterval(), 2);
    EXPECT_FALSE(swapInterval(-1));
    EXPECT_EQ(GetLastError(), 13u);
    wglMakeCurrent(nullptr, nullptr);
    EXPECT_FALSE(swapInterval(1));
    EXPECT_EQ(GetLastError(), 1425u);
    EXPECT_EQ(getSwapInterval(), 0);
}

TEST(SwapInterval, StaysZeroWithoutRetrace) {
    Sim::SetDriverValue("VSyncOff", 1);
    TestWindow window;
    EXPECT_TRUE(ExtensionProc<PFNWGLSWAPINTERVALEXTPROC>("wglSwapIntervalEXT")(2));
    EXPECT_EQ(ExtensionProc<PFNWGLGETSWAPINTERVALEXTPROC>("wglGetSwapIntervalEXT")(), 0);
}
