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
}

}  // namespace
