// Windows whose pixel format asks for several samples.
#include <algorithm>
#include <random>
#include <vector>

#include "support/chips.h"
#include "support/second_thread.h"

namespace {

// Numbers of pixel formats, not of samples.
constexpr int TwoSamples = 7, FourSamples = 8;

// The slanted edge climbs 0.75 pixels per column in a square window of 256: from the lower left
// corner to 192 pixels above the bottom at the right. So pixel 250, 250 is white, while 250, 10
// and 10, 10 are black. The clear colour and the white drawing colour stay set for the caller.
void DrawDiagonalHalf() {
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glColor3f(1, 1, 1);
    glBegin(GL_TRIANGLES);
    glVertex2f(-1, -1);
    glVertex2f(1, -1);
    glVertex2f(1, 0.5f);
    glEnd();
}

struct SampleCase {
    const char* name;
    int chip, format;
    int width = 256;
    int withoutFills = 0;  // clears by the 3D engine
};

class Supersampling : public testing::TestWithParam<SampleCase> {};

TEST_P(Supersampling, SmoothsEdgesOfWhatIsShown) {
    Sim::SetChip(GetParam().chip);
    const int width = GetParam().width;
    Sim::SetDriverValue("GL_Disable_2D", GetParam().withoutFills);
    Sim::SetScreen(2048, 600);
    TestWindow window({.client = {0, 0, width, 256}, .pixelFormat = GetParam().format});
    for (int frame = 0; frame < 2; ++frame) {
        DrawDiagonalHalf();
        EXPECT_TRUE(SwapBuffers(window.dc));
        EXPECT_EQ(window.ScreenPixel(width - 6, 250), 0xFFFFFFu);
        EXPECT_EQ(window.ScreenPixel(width - 6, 10), 0u);
        EXPECT_EQ(window.ScreenPixel(10, 10), 0u);
        EXPECT_EQ(window.ScreenPixel(10, 200), 0u);
        // Counts the pixels that are neither black nor white. Without samples there would be none;
        // the upper limit of three a column catches a picture that was blurred as a whole.
        int between = 0;
        for (int x = 0; x < width; ++x) {
            for (int y = 0; y < 256; ++y) {
                const uint32_t pixel = window.ScreenPixel(x, y);
                between += pixel != 0 && pixel != 0xFFFFFF;
            }
        }
        EXPECT_GT(between, 60);
        EXPECT_LT(between, 3 * width);
    }
}

// Many programs let their context go before they swap.
TEST_P(Supersampling, ShowsWhatAFormerContextDrew) {
    Sim::SetChip(GetParam().chip);
    TestWindow window({.client = {0, 0, 256, 256}, .pixelFormat = GetParam().format});
    // The colour changes from yellow to green, so a second swap that showed the earlier picture
    // would be noticed.
    for (const float red : {1, 0}) {
        wglMakeCurrent(window.dc, window.context);
        glClearColor(red, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        wglMakeCurrent(nullptr, nullptr);
        SwapBuffers(window.dc);
        EXPECT_EQ(window.ScreenPixel(9, 9), red == 1 ? 0xFFFF00u : 0x00FF00u);
    }
}

TEST_P(Supersampling, ShowsWhatAnotherThreadDrew) {
    Sim::SetChip(GetParam().chip);
    TestWindow window({.client = {0, 0, 256, 256}, .pixelFormat = GetParam().format});
    // A context can be current in one thread at a time, so it is let go here before the other
    // thread takes it. That thread keeps it while this one swaps.
    wglMakeCurrent(nullptr, nullptr);
    SecondThread drawer;
    drawer.Do([&] { wglMakeCurrent(window.dc, window.context); });
    for (const float red : {1, 0}) {
        drawer.Do([&] {
            glClearColor(red, 1, 0, 1);
            glClear(GL_COLOR_BUFFER_BIT);
            red == 1 ? glFinish() : glFlush();
        });
        SwapBuffers(window.dc);
        EXPECT_EQ(window.ScreenPixel(9, 9), red == 1 ? 0xFFFF00u : 0x00FF00u);
    }
}

// There is nothing to smooth in a window without width; it comes back whole.
TEST_P(Supersampling, OutlivesAnEmptyWindow) {
    Sim::SetChip(GetParam().chip);
    TestWindow window({.client = {0, 0, 256, 256}, .pixelFormat = GetParam().format});
    // The swap must succeed at width 0 too, and drawing at 256 columns must work again after
    // widths of 0 and 1.
    for (int width : {0, 1, 256}) {
        SetWindowPos(window.window, nullptr, 0, 0, width, 256, SWP_NOMOVE);
        glClear(GL_COLOR_BUFFER_BIT);
        glRectf(-1, -1, 1, 1);
        EXPECT_TRUE(SwapBuffers(window.dc));
    }
    EXPECT_EQ(window.ScreenPixel(128, 128), 0xFFFFFFu);
}

TEST_P(Supersampling, StaysAsSharpWhenItIsRead) {
    Sim::SetChip(GetParam().chip);
    TestWindow window({.client = {0, 0, 256, 256}, .pixelFormat = GetParam().format});
    DrawDiagonalHalf();
    std::vector<uint32_t> rows[2];
    for (std::vector<uint32_t>& row : rows) {
        row.resize(256);
        glReadPixels(0, 100, 256, 1, GL_BGRA_EXT, GL_UNSIGNED_BYTE, row.data());
        // Drawing goes on in a corner far from row 100. If reading had replaced the samples by
        // smoothed pixels, smoothing them once more would change the slanted edge in the second
        // row.
        glRectf(0.9f, 0.9f, 1, 1);
    }
    EXPECT_EQ(rows[0], rows[1]);
}

INSTANTIATE_TEST_SUITE_P(Formats, Supersampling,
                         testing::Values(SampleCase{"Two", 7, TwoSamples}, SampleCase{"Four", 7, FourSamples},
                                         SampleCase{"Four2048", 16, FourSamples},
                                         SampleCase{"Wide", 7, FourSamples, 2048},  // more than one blit can shrink
                                         SampleCase{"Wide2048", 16, FourSamples, 2048},
                                         SampleCase{"Drawn", 7, FourSamples, 256, 1},
                                         SampleCase{"Drawn2048", 16, FourSamples, 256, 1}),
                         [](const auto& info) { return info.param.name; });

// However often a program finishes that shows the window itself.
TEST(SupersampledWindow, IsSmoothedOnceAFrame) {
    constexpr uint32_t blit = 0x968A0001;
    TestWindow window({.pixelFormat = FourSamples});
    SwapBuffers(window.dc);
    Sim::ClearStream();
    for (int part = 0; part < 3; ++part) {
        DrawDiagonalHalf();
        glFinish();
        glFlush();
    }
    SwapBuffers(window.dc);
    const auto words = Sim::Stream();
    // The three rounds of finish and flush draw to the back buffer, which nobody sees yet; just
    // the swap has to reduce it, with one blit.
    EXPECT_EQ(std::count(words.begin(), words.end(), blit), 1);
}

// Each window keeps its own kind, whatever the others were given since.
TEST(SupersamplingWindows, MayDiffer) {
    const auto draw = [](const TestWindow& window) {
        wglMakeCurrent(window.dc, window.context);
        DrawDiagonalHalf();
        EXPECT_TRUE(SwapBuffers(window.dc));
        EXPECT_EQ(window.ScreenPixel(250, 250), 0xFFFFFFu);
        EXPECT_EQ(window.ScreenPixel(250, 10), 0u);
        EXPECT_EQ(window.ScreenPixel(10, 10), 0u);
    };
    TestWindow first({.pixelFormat = FourSamples});
    draw(first);
    TestWindow second({.client = {400, 50, 656, 306}, .className = "Second", .pixelFormat = TwoSamples});
    draw(second);
    TestWindow plain({.client = {700, 50, 956, 306}, .className = "Plain"});
    draw(plain);
    // Drawn again after the later windows were made, so its kind must not have been taken from
    // them.
    draw(first);
    SetWindowPos(first.window, nullptr, 100, 50, 256, 260, 0);  // makes its surfaces anew
    EXPECT_TRUE(SwapBuffers(first.dc));
    draw(second);
    const auto surfaces = Sim::Surfaces();  // colour and depth are still twice as high
    // A height of 2 * 260 = 520 fits just the resized first window, so the two found are its
    // colour and depth surfaces.
    EXPECT_EQ(std::count_if(surfaces.begin(), surfaces.end(), [](const auto& s) { return s.height == 2 * 260; }), 2);
}

// Bitmaps, images and feedback are in the window's own pixels.
TEST(SupersampledWindow, HasTextWhereItIsWritten) {
    Sim::SetChip(7);
    TestWindow window({.pixelFormat = FourSamples});
    const uint8_t block[8] = {255, 255, 255, 255, 255, 255, 255, 255};
    // Each row of the letter is a single byte; the default alignment of 4 would step past the
    // eight bytes.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glColor3f(1, 1, 0);
    // The point maps to (0.5 + 1) / 2 * 256 = 192, so the letter covers pixels 192 to 199 both
    // ways and row 200 stays black.
    glRasterPos2f(0.5f, 0.5f);
    glBitmap(8, 8, 0, 0, 0, 0, block);
    EXPECT_EQ(ReadPixel(192, 192) & 0xFFFFFF, 0xFFFF00u);
    EXPECT_EQ(ReadPixel(199, 199) & 0xFFFFFF, 0xFFFF00u);
    EXPECT_EQ(ReadPixel(195, 200) & 0xFFFFFF, 0u);
    float answer[3];
    glFeedbackBuffer(3, GL_2D, answer);
    glRenderMode(GL_FEEDBACK);
    glBegin(GL_POINTS);
    glVertex2f(0.5f, 0.5f);
    glEnd();
    // One token and two coordinates make 3 values. The y of 192 shows that feedback doesn't report
    // positions in the larger surface, where it would be 384.
    EXPECT_EQ(glRenderMode(GL_RENDER), 3);
    EXPECT_EQ(answer[2], 192);
    glRectf(-1, -1, 1, -0.5f);
    EXPECT_EQ(ReadPixel(10, 60) & 0xFFFFFF, 0xFFFF00u);
}

class SupersampledFront : public testing::TestWithParam<int> {};

TEST_P(SupersampledFront, IsDrawnInTheWindowsOwnPixels) {
    Sim::SetChip(GetParam(), 0x80);
    TestWindow window({.pixelFormat = FourSamples});
    DrawDiagonalHalf();
    SwapBuffers(window.dc);
    glDrawBuffer(GL_FRONT);
    glClear(GL_DEPTH_BUFFER_BIT);
    glColor3f(1, 0, 0);
    // Covers the upper left quarter, rows and columns 0 to 127 on the screen, and must end sharply
    // there.
    glRectf(-1, 0, 0, 1);
    glFlush();
    EXPECT_EQ(window.ScreenPixel(10, 10), 0xFF0000u);
    EXPECT_EQ(window.ScreenPixel(127, 127), 0xFF0000u);
    EXPECT_EQ(window.ScreenPixel(128, 127), 0u);
    EXPECT_EQ(window.ScreenPixel(10, 128), 0u);
    glDrawBuffer(GL_BACK);
    // Goes to the back buffer, which has not seen the red quarter drawn to the front. The swap
    // therefore removes that one and shows the diagonal with a red lower right quarter.
    glRectf(0, -1, 1, 0);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(10, 10), 0u);
    EXPECT_EQ(window.ScreenPixel(250, 250), 0xFF0000u);
    EXPECT_EQ(window.ScreenPixel(250, 100), 0xFFFFFFu);
    glLineWidth(GetParam() == 16 ? 2 : 1);  // the older chip leaves everything to the driver then
    glDrawBuffer(GL_FRONT);
    glRectf(0, 0, 1, 1);
    glDrawBuffer(GL_BACK);
    // Four strips of 64 rows from the bottom up, red and yellow in turn; the middle of strip i is
    // at row 224 - 64 * i on the screen. Together they cover all that the back buffer held,
    // whatever the front drawing in between did.
    for (int i = 0; i < 4; ++i) {
        glColor3f(1, float(i & 1), 0);
        glRectf(-1, -1 + float(i) / 2, 1, -0.5f + float(i) / 2);
    }
    SwapBuffers(window.dc);
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(window.ScreenPixel(20, 224 - 64 * i), i & 1 ? 0xFFFF00u : 0xFF0000u);
    }
}

TEST_P(SupersampledFront, HasWholePixelsAtStraightEdges) {
    Sim::SetChip(GetParam(), 0x80);
    TestWindow window({.pixelFormat = FourSamples});
    glRectf(-1, -1, 1, 1);
    glEnable(GL_SCISSOR_TEST);
    // The box covers columns 50 to 149 and rows 60 to 99 from the bottom, which are rows 156 to
    // 195 from the top. The points below lie directly inside and outside its edges, where a border
    // off by a sample would give a mixed colour.
    glScissor(50, 60, 100, 40);
    glColor3f(0, 1, 0);
    glRectf(-1, -1, 1, 1);
    SwapBuffers(window.dc);
    for (const auto& [x, y] : {std::pair(0, 0), {255, 255}, {49, 170}, {150, 170}, {100, 155}, {100, 196}}) {
        EXPECT_EQ(window.ScreenPixel(x, y), 0xFFFFFFu) << x << ", " << y;
    }
    for (const auto& [x, y] : {std::pair(50, 156), {149, 195}}) {
        EXPECT_EQ(window.ScreenPixel(x, y), 0x00FF00u) << x << ", " << y;
    }
}

INSTANTIATE_TEST_SUITE_P(Chips, SupersampledFront, testing::Values(7, 16, 17),
                         [](const auto& info) { return "Index" + std::to_string(info.param); });

// What was drawn over in the window's own pixels is there for every context of the window.
TEST(SupersampledWindow, HasOneNewestImage) {
    TestWindow window({.pixelFormat = FourSamples});
    const HGLRC second = wglCreateContext(window.dc);
    const GLuint region = ExtensionProc<GLuint(APIENTRY*)(GLenum)>("glNewBufferRegion")(1);
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    // Keeps a red corner of 50 by 50 pixels, which is put back over the blue below. The other
    // context must then draw on that same picture, so the swap shows red, blue and its green
    // together.
    ExtensionProc<void(APIENTRY*)(GLuint, GLint, GLint, GLsizei, GLsizei)>("glReadBufferRegion")(region, 0, 0, 50, 50);
    glClearColor(0, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    ExtensionProc<void(APIENTRY*)(GLuint, GLint, GLint, GLsizei, GLsizei, GLint, GLint)>("glDrawBufferRegion")(
        region, 0, 0, 50, 50, 0, 0);
    wglMakeCurrent(window.dc, second);
    glColor3f(0, 1, 0);
    glRectf(0.5f, 0.5f, 1, 1);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(10, 250), 0xFF0000u);
    EXPECT_EQ(window.ScreenPixel(250, 10), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(128, 128), 0x0000FFu);
    wglMakeCurrent(window.dc, window.context);
    wglDeleteContext(second);
}

// The back buffer is cleared in the window's own pixels too; a larger fill would leave it.
TEST(SupersampledWindow, ClearsBothBuffersAtOnce) {
    Sim::SetChip(7);
    TestWindow window({.pixelFormat = FourSamples});
    glDrawBuffer(GL_FRONT_AND_BACK);
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glFlush();
    EXPECT_EQ(window.ScreenPixel(0, 0), 0xFF0000u);
    glDrawBuffer(GL_FRONT);
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    // The green went to the front alone, so the swap must bring back the red.
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(0, 0), 0xFF0000u);
    EXPECT_EQ(window.ScreenPixel(255, 255), 0xFF0000u);
    glDrawBuffer(GL_FRONT_AND_BACK);
    glClear(GL_COLOR_BUFFER_BIT);
    // Both buffers are still the target when the window shrinks, so the next clear has to work at
    // the new size.
    SetWindowPos(window.window, nullptr, 0, 0, 200, 200, SWP_NOMOVE | SWP_NOZORDER);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 100), 0x00FF00u);
}

TEST(SupersampledWindow, IsClearedByTheProcessorToo) {
    constexpr int oldestChip = 5;
    Sim::SetChip(oldestChip);
    TestWindow window({.pixelFormat = FourSamples});
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 100), 0xFF0000u);
}

TEST(SupersampledWindow, KeepsPixelsUnderWhatIsDrawnLaterAlsoIfWide) {
    constexpr int reducedInHalves = 2048;
    Sim::SetChip(7);
    Sim::SetScreen(reducedInHalves, 600);
    TestWindow window({.client = {0, 0, reducedInHalves, 256}, .pixelFormat = FourSamples});
    glClear(GL_COLOR_BUFFER_BIT);
    const std::vector<uint32_t> green(32 * 32, 0xFF00FF00);
    // Raster position 0, 0 is column 1024 and row 128 from the bottom, so the middle of the image
    // is at column 1024 + 16 and row 256 - 128 - 16 = 112. The rectangle after it lies elsewhere
    // and must not disturb it.
    glRasterPos2f(0, 0);
    glDrawPixels(32, 32, GL_BGRA_EXT, GL_UNSIGNED_BYTE, green.data());
    glRectf(-1, -1, -0.5f, -0.5f);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(reducedInHalves / 2 + 16, 112), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(10, 250), 0xFFFFFFu);
}

TEST(SupersampledWindow, KeepsItsColoursOnAScreenOf24Bits) {
    TestWindow window({.pixelFormat = TwoSamples});
    Sim::ChangeScreenMode(800, 600, Sim::ScreenFormat::Rgb888);
    glClearColor(1, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glClear(GL_DEPTH_BUFFER_BIT);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 100), 0xFFFF00u);
}

TEST(SupersampledWindow, StaysSmoothInAnotherMode) {
    Sim::SetHandleReuse(true);
    // Without a class style the window has no DC of its own, so a released handle can be given out
    // again for the screen.
    TestWindow window({.classStyle = 0, .pixelFormat = FourSamples});
    ReleaseDC(window.window, window.dc);
    const HDC screen = GetDC(nullptr);
    EXPECT_EQ(screen, window.dc);  // the same handle, but other pixel formats
    Sim::SetScreen(1600, 1200, Sim::ScreenFormat::Rgb565);
    window.dc = GetDC(window.window);
    DrawDiagonalHalf();
    EXPECT_TRUE(SwapBuffers(window.dc));
    int between = 0;
    for (int i = 0; i < 256 * 256; ++i) {
        const uint32_t pixel = window.ScreenPixel(i % 256, i / 256);
        between += pixel != 0 && pixel != 0xFFFFFF;
    }
    EXPECT_GT(between, 60);
    ReleaseDC(nullptr, screen);
}

TEST(SupersampledWindow, TellsTheDepthOfItsPixels) {
    Sim::SetChip(7);
    TestWindow window({.pixelFormat = FourSamples});
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_DEPTH_TEST);
    // Fills the lower half at z 0, which is depth 0.5; above it the cleared 1 remains. Rows 120
    // and 136 lie 8 pixels either side of the border at 128, so rows counted in samples would be
    // found out.
    glRectf(-1, -1, 1, 0);
    for (const auto& [y, expected] : {std::pair(10, 0.5f), {120, 0.5f}, {136, 1}, {250, 1}}) {
        float depth = 0;
        glReadPixels(100, y, 1, 1, GL_DEPTH_COMPONENT, GL_FLOAT, &depth);
        EXPECT_NEAR(depth, expected, 0.001f) << y;
    }
}

TEST(SupersampledWindow, HidesWhatTheProcessorDrawsBehindOthers) {
    Sim::SetChip(7);
    TestWindow window({.pixelFormat = FourSamples});
    // Draws from the lower left corner to right and top; a larger z lies farther away, as no
    // projection is set.
    const auto quad = [](float right, float top, float z) {
        glBegin(GL_QUADS);
        glVertex3f(-1, -1, z);
        glVertex3f(right, -1, z);
        glVertex3f(right, top, z);
        glVertex3f(-1, top, z);
        glEnd();
    };
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_DEPTH_TEST);
    glColor3f(1, 0, 0);
    quad(1, 0, 0);
    const std::vector<uint32_t> green(16, 0xFF00FF00);
    constexpr int bordered = 1;  // which the chip can't draw
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 4, 4, bordered, GL_RGBA, GL_UNSIGNED_BYTE, green.data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glEnable(GL_TEXTURE_2D);
    quad(0, 1, 0.5f);
    glDisable(GL_TEXTURE_2D);
    glColor3f(0, 0, 1);
    // Blue lies behind both and may show just in the upper right quarter. For that the textured
    // quad must have been tested against the red one's depth and must have left its own.
    quad(1, 1, 0.8f);
    SwapBuffers(window.dc);
    for (int y : {10, 11, 120}) {
        EXPECT_EQ(window.ScreenPixel(60, y), 0x00FF00u) << y;
        EXPECT_EQ(window.ScreenPixel(200, y), 0x0000FFu) << y;
    }
    for (int y : {135, 136, 245}) {
        EXPECT_EQ(window.ScreenPixel(60, y), 0xFF0000u) << y;
    }
}

TEST(SupersampledWindow, ClearsDepthForBothBuffers) {
    Sim::SetChip(7);
    TestWindow window({.pixelFormat = FourSamples});
    glEnable(GL_STENCIL_TEST);
    glEnable(GL_DEPTH_TEST);
    glClearDepth(0);
    // The back is cleared to depth 0 and then the front to 1. A rectangle at 0.5 passes in the
    // back buffer just if the second clear also reached the depth used there.
    for (const GLenum buffer : {GL_BACK, GL_FRONT}) {
        glDrawBuffer(buffer);
        glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        glClearDepth(1);
    }
    glDrawBuffer(GL_BACK);
    glStencilFunc(GL_EQUAL, 0, 0xFF);
    glColor3f(0, 1, 0);
    glRectf(-1, -1, 1, 1);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 10), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(100, 250), 0x00FF00u);
}

// ---- One picture, drawn in turn by the engine and by the processor -------------------------------------------------

class SampledPicture : public ChipTest {};

// With two samples it is smoothed where it is shown and read, not where the processor goes on with it.
TEST_P(SampledPicture, IsSmoothedOnce) {
    TestWindow window({.client = {100, 50, 164, 114}, .pixelFormat = TwoSamples});
    glOrtho(0, 64, 0, 64, -1, 1);
    const std::vector<uint8_t> letter(8 * 4, 255);
    std::vector<uint32_t> rows[2];
    // Both rounds show the same line, the second after three turns of bitmap, read and rectangle.
    // The letters and small rectangles lie at columns 4 to 11 and 60 to 61, outside the 24 to 39
    // compared, so a difference there means that the line was smoothed again.
    for (const int letters : {0, 3}) {
        glClear(GL_COLOR_BUFFER_BIT);
        glRecti(32, 0, 33, 64);
        for (int i = 0; i < letters; ++i) {
            glRasterPos2i(4, 4 + 8 * i);
            glBitmap(8, 8, 0, 0, 0, 0, letter.data());
            uint32_t pixel;
            glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);
            glRecti(60, 8 * i, 62, 8 * i + 2);
        }
        SwapBuffers(window.dc);
        for (int x = 24; x < 40; ++x) {
            rows[letters > 0].push_back(window.ScreenPixel(x, 50));
        }
    }
    EXPECT_EQ(rows[0], rows[1]);
}

// What a program may do between two swaps, each at whole pixels.
void DoSomething(std::minstd_rand& random) {
    // Drops the low eight bits and gives a number from 0 to count - 1.
    const auto below = [&random](unsigned count) { return int(random() >> 8) % int(count); };
    // The initialisers run from left to right, so a seed gives the same values in both windows. A
    // shape may reach x 47 + 60 = 107, past the window's 64 pixels.
    const int step = below(10), x = below(48), y = below(48), width = 1 + below(60), height = 1 + below(60);
    const float z = -float(1 + below(9)) / 10;
    glColor3f(float(below(2)), float(below(2)), 1);
    below(3) ? glEnable(GL_DEPTH_TEST) : glDisable(GL_DEPTH_TEST);
    const auto draw = [=] {
        glBegin(GL_QUADS);
        glVertex3f(float(x), float(y), z);
        glVertex3f(float(x + width), float(y), z);
        glVertex3f(float(x + width), float(y + height), z);
        glVertex3f(float(x), float(y + height), z);
        glEnd();
    };
    static const std::vector<uint8_t> bits(16 * 4, 255);
    switch (step) {
        case 0:  // the processor's, for the border of the texture
            glEnable(GL_TEXTURE_2D);
            draw();
            return glDisable(GL_TEXTURE_2D);
        case 1: glRasterPos3f(float(x), float(y), z); return glBitmap(16, 16, 0, 0, 0, 0, bits.data());
        case 2: glRasterPos3f(float(x), float(y), z); return glCopyPixels(8, 0, 20, 20, GL_COLOR);
        // The chosen buffer stays for later steps, across frames too, until case 3 or 4 comes up
        // again.
        case 3: return glDrawBuffer(below(3) ? GL_FRONT : GL_FRONT_AND_BACK);
        case 4: return glDrawBuffer(GL_BACK);
        case 5:
            glEnable(GL_SCISSOR_TEST);
            glScissor(x, y, width, height);
            glClear(below(2) ? GL_COLOR_BUFFER_BIT : GL_DEPTH_BUFFER_BIT);
            return glDisable(GL_SCISSOR_TEST);
        default: return draw();
    }
}

std::vector<uint32_t> DrawRandomly(int pixelFormat, unsigned seed) {
    TestWindow window({.client = {103, 50, 167, 114}, .pixelFormat = pixelFormat});
    const std::vector<uint32_t> texels(16, 0xFF00FF00);
    // The size of 4 includes the border of 1 on both sides.
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 4, 4, 1, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glOrtho(0, 64, 0, 64, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    std::minstd_rand random(seed);
    std::vector<uint32_t> shown;
    for (int frame = 0; frame < 3; ++frame) {
        for (int step = 0; step < 8; ++step) {
            DoSomething(random);
        }
        // The middle frame is finished without a swap, so what was drawn to the front shows up in
        // the comparison while the back buffer goes on into the next frame.
        frame == 1 ? glFinish() : void(SwapBuffers(window.dc));
        for (int pixel = 0; pixel < 64 * 64; ++pixel) {
            shown.push_back(window.ScreenPixel(pixel % 64, pixel / 64));
        }
    }
    return shown;
}

TEST_P(SampledPicture, IsThatOfAWindowWithoutSamples) {
    // All shapes have whole pixels, so smoothing has nothing to mix and both windows must match in
    // all 3 * 64 * 64 = 12288 pixels; a failure tells its seed, with which the steps can be
    // repeated.
    for (unsigned seed = 1; seed <= 40; ++seed) {
        EXPECT_TRUE(DrawRandomly(FourSamples, seed) == DrawRandomly(0, seed)) << seed;
    }
}

FOR_EACH_CHIP(SampledPicture);
FOR_OTHER_CHIPS(SampledPicture);

TEST(SupersamplingFallback, LivesWithoutTheLargeSurface) {
    constexpr long outOfVideoMemory = long(0x8876017C);
    Sim::SetChip(7);
    // The screen is made twice and the back buffer once.
    Sim::Fail("IDirectDraw7::CreateSurface", 3, 1, outOfVideoMemory);
    TestWindow window({.pixelFormat = FourSamples});
    DrawDiagonalHalf();
    EXPECT_TRUE(SwapBuffers(window.dc));
    // The picture may come without samples then, so just pixels away from the slanted edge are
    // checked.
    EXPECT_EQ(window.ScreenPixel(250, 250), 0xFFFFFFu);
    EXPECT_EQ(window.ScreenPixel(250, 10), 0u);
}

}  // namespace
