#include <GL/wglext.h>

#include <climits>
#include <vector>

#include "support/test_window.h"

// What DescribePixelFormat tells of all formats, as text: flags/depth/stencil.
static std::string DescribeAll(HDC dc) {
    std::string text;
    PIXELFORMATDESCRIPTOR format;
    for (int i = 1; DescribePixelFormat(dc, i, sizeof format, &format); ++i) {
        char entry[40];
        snprintf(entry, sizeof entry, "%lX/%d/%d ", format.dwFlags, format.cDepthBits, format.cStencilBits);
        text += entry;
    }
    return text;
}

struct OfferedCase {
    const char* name;
    Sim::ScreenFormat screen;
    DWORD filter;
    const char* className;
    const char* formats;
};
void PrintTo(const OfferedCase& param, std::ostream* out) {
    *out << param.name;
}
class OfferedFormats : public testing::TestWithParam<OfferedCase> {};

TEST_P(OfferedFormats, FollowScreenSettingAndApplication) {
    const OfferedCase& param = GetParam();
    Sim::SetScreen(1600, 1200, param.screen);
    Sim::SetDriverValue("GL_Pixel_Format", param.filter);
    TestWindow window({.title = "", .className = param.className, .context = false});
    EXPECT_EQ(DescribeAll(window.dc), param.formats);
}

#define VARIANTS "405/0/0 405/0/0 "
INSTANTIATE_TEST_SUITE_P(
    , OfferedFormats,
    testing::Values(
        OfferedCase{"Rgb32", Sim::ScreenFormat::Xrgb8888, 0, "Any",
                    "34/16/0 425/16/0 " VARIANTS "34/24/8 425/24/8 " VARIANTS "34/32/0 425/32/0 " VARIANTS},
        OfferedCase{"Rgb565", Sim::ScreenFormat::Rgb565, 0, "Any",
                    "34/16/0 25/16/0 " VARIANTS "34/24/8 25/24/8 " VARIANTS "34/32/0 25/32/0 " VARIANTS},
        OfferedCase{"Rgb555", Sim::ScreenFormat::Rgb555, 0, "Any", ""},
        OfferedCase{"Depth16", Sim::ScreenFormat::Xrgb8888, 16, "Any", "34/16/0 425/16/0 " VARIANTS},
        OfferedCase{"Stencil8", Sim::ScreenFormat::Xrgb8888, 0x800, "Any", "34/24/8 425/24/8 " VARIANTS},
        OfferedCase{"DepthAsColor32", Sim::ScreenFormat::Xrgb8888, 0x1000000, "Any", "34/32/0 425/32/0 " VARIANTS},
        OfferedCase{"DepthAsColor16", Sim::ScreenFormat::Rgb565, 0x1000000, "Any", "34/16/0 25/16/0 " VARIANTS},
        OfferedCase{"DeepestFirst", Sim::ScreenFormat::Xrgb8888, 0, "UnrealTournament",
                    "34/32/0 425/32/0 " VARIANTS "34/24/8 425/24/8 " VARIANTS "34/16/0 425/16/0 " VARIANTS},
        OfferedCase{"NoneForScreenSavers", Sim::ScreenFormat::Xrgb8888, 0, "ScreenSaverClass", ""},
        OfferedCase{"NoneForWinTmp", Sim::ScreenFormat::Xrgb8888, 0, "win_tmp", ""}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(PixelFormats, OneFormatForEachWindow) {
    TestWindow window({.context = false});
    EXPECT_FALSE(SetPixelFormat(window.dc, 0, nullptr));
    EXPECT_FALSE(SetPixelFormat(window.dc, 13, nullptr));
    EXPECT_TRUE(SetPixelFormat(window.dc, 3, nullptr));
    HGLRC context = wglCreateContext(window.dc);
    ASSERT_TRUE(wglMakeCurrent(window.dc, context));
    EXPECT_FALSE(Sim::Export<BOOL(WINAPI*)(HDC, int)>("DrvSetPixelFormat")(window.dc, 3));
    wglMakeCurrent(nullptr, nullptr);
    wglDeleteContext(context);
}

// Programs look for a fast format before they have a window.
TEST(PixelFormats, OfTheScreenAreNotThoseOfWindows) {
    Sim::SetHandleReuse(true);  // most windows get the same device context as the screen before them
    for (const UINT classStyle : {CS_OWNDC, 0}) {
        const HDC screen = GetDC(nullptr);
        EXPECT_EQ(DescribePixelFormat(screen, 1, 0, nullptr), 4);
        ReleaseDC(nullptr, screen);
        const TestWindow window({.classStyle = classStyle, .context = false});
        EXPECT_EQ(DescribePixelFormat(window.dc, 1, 0, nullptr), 12) << classStyle;
    }
}

// A game may have fewer, but chooses on a window that it closes before it opens its own. Meanwhile it may look at the
// screen's.
TEST(PixelFormats, ChosenOnADummyWindowFitTheNext) {
    Sim::SetHandleReuse(true);
    {
        const TestWindow dummy({.className = "Dummy", .classStyle = 0, .context = false});
        EXPECT_EQ(DescribePixelFormat(dummy.dc, 6, 0, nullptr), 12);
    }
    const HDC screen = GetDC(nullptr);
    EXPECT_EQ(DescribePixelFormat(screen, 1, 0, nullptr), 4);
    ReleaseDC(nullptr, screen);
    const TestWindow game({.className = "Q3 Arena", .classStyle = 0, .pixelFormat = 6});
    EXPECT_TRUE(game.context);
    const HGLRC second = wglCreateContext(game.dc);
    EXPECT_TRUE(second);
    wglDeleteContext(second);
}

// These are offered none otherwise.
TEST(PixelFormats, OfTheScreenFitEveryWindow) {
    for (const char* className : {"win_tmp", "ScreenSaverClass"}) {
        const HDC screen = GetDC(nullptr);
        EXPECT_EQ(DescribePixelFormat(screen, 1, 0, nullptr), 4);
        ReleaseDC(nullptr, screen);
        const TestWindow window({.title = "", .className = className, .context = false});
        EXPECT_TRUE(SetPixelFormat(window.dc, 2, nullptr)) << className;
    }
}

TEST(PixelFormats, ComeBackAfterAFailure) {
    TestWindow window({.context = false});
    Sim::Fail("GetDIBits", 0, 2);
    PIXELFORMATDESCRIPTOR descriptor;
    EXPECT_FALSE(DescribePixelFormat(window.dc, 1, sizeof descriptor, &descriptor));
    EXPECT_TRUE(DescribePixelFormat(window.dc, 1, sizeof descriptor, &descriptor));
    EXPECT_FALSE(DescribePixelFormat(window.dc, INT_MIN, sizeof descriptor, &descriptor));
}

TEST(PixelFormats, DepthBitsFromTheEnvironment) {
    struct {
        const char* text;
        int depthBits;
    } cases[] = {{"16", 16}, {"32", 32}, {"0", 24}, {"-8", 24}, {"99999999999", 24}, {"deep", 24}};
    for (const auto& forced : cases) {
        setenv("GLFORCEZBITS", forced.text, true);
        TestWindow window;
        GLint depthBits = 0;
        glGetIntegerv(GL_DEPTH_BITS, &depthBits);
        EXPECT_EQ(depthBits, forced.depthBits) << forced.text;
    }
}

TEST(PixelFormats, VersionsAndLayerPlanes) {
    TestWindow window({.context = false});
    EXPECT_TRUE(Sim::Export<BOOL(WINAPI*)(ULONG)>("DrvValidateVersion")(1));
    EXPECT_FALSE(Sim::Export<BOOL(WINAPI*)(ULONG)>("DrvValidateVersion")(2));

    SetLastError(0);
    EXPECT_FALSE(wglDescribeLayerPlane(window.dc, 1, 0, 0, nullptr));
    EXPECT_EQ(GetLastError(), 0xC00707D0);
    EXPECT_FALSE(wglRealizeLayerPalette(window.dc, 0, TRUE));
    EXPECT_TRUE(wglRealizeLayerPalette(window.dc, 1, TRUE));
    EXPECT_EQ(wglGetLayerPaletteEntries(window.dc, 0, 0, 1, nullptr), 0);
    EXPECT_EQ(wglSetLayerPaletteEntries(window.dc, 1, 0, 1, nullptr), 0);

    // A context for a layer gets the buffers of the window's own format.
    EXPECT_TRUE(SetPixelFormat(window.dc, 6, nullptr));
    HGLRC context = wglCreateLayerContext(window.dc, 1);
    ASSERT_TRUE(wglMakeCurrent(window.dc, context));
    GLint depthBits = 0, stencilBits = 0;
    glGetIntegerv(GL_DEPTH_BITS, &depthBits);
    glGetIntegerv(GL_STENCIL_BITS, &stencilBits);
    EXPECT_EQ(depthBits, 24);
    EXPECT_EQ(stencilBits, 8);
    wglDeleteContext(context);
}
