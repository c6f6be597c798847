// What messages to a window change in the driver before the window sees them.
#include "support/test_window.h"

namespace {

int ColorBits(HDC dc) {
    PIXELFORMATDESCRIPTOR descriptor = {};
    return DescribePixelFormat(dc, 2, sizeof descriptor, &descriptor) ? descriptor.cColorBits : 0;
}

TEST(WindowHook, PixelFormatsFollowTheDisplayMode) {
    TestWindow window;
    EXPECT_EQ(ColorBits(window.dc), 32);
    Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Rgb565);
    EXPECT_EQ(ColorBits(window.dc), 16);
    EXPECT_TRUE(SwapBuffers(window.dc));
    Sim::ChangeScreenMode(800, 600, Sim::ScreenFormat::Rgb555);  // for which there is none
    EXPECT_EQ(ColorBits(window.dc), 0);
}

// A game that has the screen for itself shares it while another program is active.
TEST(WindowHook, PageFlippingStopsWhileTheGameIsNotActive) {
    Sim::SetScreen(1024, 768);
    Sim::SetChip(9);
    for (const char* className : {"Medal of Honor Allied Assault", "Q3 Arena"}) {
        TestWindow window({.client = {0, 0, 1024, 768}, .className = className});
        auto flips = [&] {
            const int before = Sim::CallCount("IDirectDrawSurface7::Flip");
            EXPECT_TRUE(SwapBuffers(window.dc));
            return Sim::CallCount("IDirectDrawSurface7::Flip") > before;
        };
        EXPECT_TRUE(flips()) << className;
        Sim::Deliver(window.window, WM_ACTIVATEAPP, FALSE);
        EXPECT_FALSE(flips()) << className;
        Sim::Deliver(window.window, WM_ACTIVATEAPP, TRUE);
        EXPECT_TRUE(flips()) << className;
    }
}

}  // namespace
