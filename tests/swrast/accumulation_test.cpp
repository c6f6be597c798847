// The accumulation buffer, over a window that the chip draws into.
#include "support/chips.h"

namespace {

void Fill(int red, int green, int blue) {
    // A clear rather than a primitive, so blending and the depth test don't matter here, but the
    // scissor and the colour mask do.
    glClearColor(float(red) / 255, float(green) / 255, float(blue) / 255, 1);
    glClear(GL_COLOR_BUFFER_BIT);
}

TEST(Accumulation, AveragesImages) {
    for (const auto format : {Sim::ScreenFormat::Xrgb8888, Sim::ScreenFormat::Rgb565}) {
        Sim::ChangeScreenMode(1600, 1200, format);
        TestWindow window({.client = {100, 50, 164, 114}});
        // Dithering would spread the values of the 16-bit format beyond the tolerance below.
        glDisable(GL_DITHER);
        glViewport(8, 8, 8, 8);  // bounds nothing
        Fill(200, 200, 0);
        glAccum(GL_LOAD, 0.5f);
        Fill(100, 200, 0);
        glAccum(GL_ACCUM, 0.5f);
        // Blue that is left in the result would show that the return didn't replace the picture.
        Fill(0, 0, 255);
        glAccum(GL_RETURN, 1);
        SwapBuffers(window.dc);
        // Half of 200 and half of 100 make 150, which is 0x96. Eight bits must hold this exactly;
        // with five bits the levels are about 8 apart, so less than that is allowed. The three
        // places lie outside the small viewport.
        const int step = format == Sim::ScreenFormat::Xrgb8888 ? 1 : 8;
        for (const POINT pixel : {POINT{0, 0}, {5, 50}, {63, 63}}) {
            EXPECT_LT(Distance(window.ScreenPixel(pixel.x, pixel.y), 0x96C800), step);
        }
    }
}

TEST(Accumulation, Operations) {
    TestWindow window({.client = {100, 50, 164, 114}});
    constexpr struct {
        GLenum operation;
        float value;
        uint32_t result;  // of (100, 50, 200), returned whole
    } rows[] = {
        {GL_LOAD, 1, 0x6432C8},    {GL_LOAD, 0, 0},           {GL_ACCUM, 0.25f, 0x7D3FFA},
        {GL_MULT, 0.5f, 0x321964}, {GL_MULT, 0, 0},           {GL_MULT, -1, 0},
        {GL_ADD, 0.2f, 0x9765FB},  {GL_ADD, -0.2f, 0x310095}, {GL_RETURN, 2, 0x6432C8},  // changes the picture alone
    };
    // Each row starts from (100, 50, 200) again. Adding 0.2 adds 51 to each channel: 151, 101 and
    // 251, or 0x9765FB. Adding -0.2 takes green to -1, which returns as 0. Accumulating a quarter
    // more gives green 62.5, hence the tolerance of 1.
    for (const auto& row : rows) {
        Fill(100, 50, 200);
        glAccum(GL_LOAD, 1);
        glAccum(row.operation, row.value);
        glAccum(GL_RETURN, 1);
        EXPECT_LE(Distance(DrawnPicture().At(5, 5), row.result), 1)
            << std::hex << row.operation << ' ' << row.value << ": " << DrawnPicture().At(5, 5);
    }
    // The last row left the accumulation buffer at (100, 50, 200). Doubled, blue would be 400 and
    // stops at 255.
    glAccum(GL_RETURN, 2);
    EXPECT_LE(Distance(DrawnPicture().At(5, 5), 0xC864FF), 1);
}

TEST(Accumulation, ComesBackAsItWas) {
    TestWindow window({.client = {100, 50, 164, 114}});
    // 0.2 and 0.4 of 255 are 0x33 and 0x66; the negative blue comes back as 0.
    glClearAccum(0.2f, 0.4f, -0.6f, 1);
    glClear(GL_ACCUM_BUFFER_BIT);
    Fill(255, 255, 255);
    // State that is for primitives.
    glEnable(GL_BLEND);
    // If the return obeyed this blending or the depth test, the picture would stay white.
    glBlendFunc(GL_ZERO, GL_ONE);
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_NEVER);
    glAccum(GL_RETURN, 1);
    EXPECT_EQ(DrawnPicture().Count(0x336600), 64 * 64);
    // State that is for all that is drawn.
    Fill(255, 255, 255);
    glEnable(GL_SCISSOR_TEST);
    // Covers columns 8 to 39 and rows 16 to 23. Green is masked and keeps its 0xFF.
    glScissor(8, 16, 32, 8);
    glColorMask(GL_TRUE, GL_FALSE, GL_TRUE, GL_TRUE);
    glAccum(GL_RETURN, 1);
    const Picture picture = DrawnPicture();
    EXPECT_EQ(picture.Count(0x33FF00), 32 * 8);
    EXPECT_EQ(picture.At(8, 16), 0x33FF00u);
    EXPECT_EQ(picture.At(39, 23), 0x33FF00u);
    glDisable(GL_SCISSOR_TEST);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDrawBuffer(GL_FRONT_AND_BACK);
    glAccum(GL_RETURN, 1);
    EXPECT_EQ(DrawnPicture().Count(0x336600), 64 * 64);
    // The front buffer is on the screen without a swap.
    EXPECT_EQ(window.ScreenPixel(0, 0), 0x336600u);
    EXPECT_EQ(window.ScreenPixel(63, 63), 0x336600u);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST(Accumulation, Refuses) {
    TestWindow window({.client = {100, 50, 164, 114}});
    Fill(10, 20, 30);
    // GL_ADD is the last of the five operations, so the next number is none.
    glAccum(GL_ADD + 1, 1);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM));
    glBegin(GL_POINTS);
    glAccum(GL_RETURN, 1);
    // The error can be asked for only after glEnd, since glGetError is itself not allowed before
    // it.
    glEnd();
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    glRenderMode(GL_SELECT);
    glAccum(GL_RETURN, 1);
    glRenderMode(GL_RENDER);
    // None of the three calls may have touched the picture.
    EXPECT_EQ(DrawnPicture().Count(0x0A141E), 64 * 64);
}

}  // namespace
