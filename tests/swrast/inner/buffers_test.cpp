// What fragments come to in the buffers that the processor draws to.
#include "support/software_context.h"

namespace {

TEST(SoftwareBuffers, AreCleared) {
    SoftwareContext test;
    test.gl.ClearColor(1, 0, 0, 1);
    test.gl.ClearDepth(0.5);
    test.gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    EXPECT_EQ(test.Count(0xFFFF0000), 64 * 64);
    EXPECT_EQ(test.Depth(3, 3), 0x1F80000u);
    EXPECT_EQ(test.Depth(63, 63), 0x1F80000u);
}

TEST(SoftwareBuffers, TakeEveryPixelOnce) {
    SoftwareContext test;
    test.gl.Enable(GL_BLEND);
    test.gl.BlendFunc(GL_ONE, GL_ONE);
    const float value = 64 / 255.0f;
    test.Rectangle(8, 8, 24, 24, 0.5f, value, value, value, value);
    EXPECT_EQ(test.Count(0x40404040), 256);
    EXPECT_EQ(test.Count(0), 64 * 64 - 256);
    test.gl.Disable(GL_BLEND);
    test.Triangle(test.At(1, 1), test.At(5.25f, 1), test.At(1, 5.25f));
    EXPECT_EQ(test.Count(0xFFFFFFFF), 10);
    for (int row = 1; row <= 4; ++row) {
        EXPECT_EQ(test.Pixel(5 - row, row), 0xFFFFFFFF);
        EXPECT_EQ(test.Pixel(6 - row, row), 0u);
    }
}

}  // namespace
