// Rectangles of a window's buffers, saved and drawn back.
#include "support/test_window.h"

namespace {

using Surface = Sim::SurfaceInfo;

// The kinds of region that create takes. The first test also passes 4, which is refused with the
// name 0.
constexpr GLenum FrontRegion = 0, BackRegion = 1, DepthRegion = 2;

// The extension's functions; a context must be current when this is made.
struct RegionCalls {
    using Rectangle = void(APIENTRY*)(GLuint, GLint, GLint, GLsizei, GLsizei);
    using Draw = void(APIENTRY*)(GLuint, GLint, GLint, GLsizei, GLsizei, GLint, GLint);
    // The member's own type names the type of the address looked up, so each signature stands here
    // just once. The look-up runs while the object is being made, which is why the context has to
    // be current by then.
    GLuint(APIENTRY* create)(GLenum) = ExtensionProc<decltype(create)>("glNewBufferRegion");
    void(APIENTRY* destroy)(GLuint) = ExtensionProc<decltype(destroy)>("glDeleteBufferRegion");
    Rectangle read = ExtensionProc<Rectangle>("glReadBufferRegion");
    Draw draw = ExtensionProc<Draw>("glDrawBufferRegion");

    // The scissor box limits glClear to the rectangle, with x and y from the lower left corner. It
    // writes colour to whatever draw buffer is current, leaves depth alone, and leaves the scissor
    // test off and the clear colour changed.
    static void Fill(int x, int y, int width, int height, float red, float green, float blue) {
        glEnable(GL_SCISSOR_TEST);
        glScissor(x, y, width, height);
        glClearColor(red, green, blue, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glDisable(GL_SCISSOR_TEST);
    }
    // Counted from the bottom.
    static uint32_t Back(int x, int y) {
        // Drawing still under way would not be in the surface yet.
        glFinish();
        const Surface back = Sim::FindSurface(Surface::BackBuffer);
        // The surface's rows run from the top: with a height of 128, y = 0 is row 127. The mask
        // drops the byte above the three colours.
        return Sim::SurfacePixel(back, x, back.height - 1 - y) & 0xFFFFFF;
    }
};

struct SmallWindow {
    TestWindow window{{.client = {100, 50, 228, 178}}};
};
// The order of the bases matters: they are made from left to right, so the window's context is
// current when RegionCalls looks up its functions.
struct RegionTest : testing::Test, SmallWindow, RegionCalls {};

class SavedRegion : public RegionTest, public testing::WithParamInterface<bool> {};

TEST_P(SavedRegion, ComesBackWhereItIsDrawn) {
    // Names count up from 1 across the kinds, and the calls below rely on the back region being 1.
    EXPECT_EQ(create(BackRegion), 1u);
    EXPECT_EQ(create(DepthRegion), 2u);
    EXPECT_EQ(create(4), 0u);
    Fill(0, 0, 128, 128, 0, 0, 1);
    Fill(8, 8, 16, 16, 1, 0, 0);
    Fill(8, 8, 1, 1, 0, 1, 0);  // marks the lower left corner
    // This comes after the regions are made and before the read, so that what fails is the storage
    // for the pixels. The expectations below are the same with and without the failure.
    if (GetParam()) {
        Sim::Fail("IDirectDraw7::CreateSurface", 0, -1);
    }
    read(1, 8, 8, 16, 16);
    Fill(0, 0, 128, 128, 0, 0, 0);
    // The first four numbers are a rectangle within the saved pixels, the last two the place in
    // the window. It covers columns 40 to 55 and rows 24 to 39, with the green mark at (40, 24).
    draw(1, 0, 0, 16, 16, 40, 24);
    EXPECT_EQ(Back(40, 24), 0x00FF00u);
    EXPECT_EQ(Back(55, 39), 0xFF0000u);
    EXPECT_EQ(Back(41, 24), 0xFF0000u);
    // One pixel beyond each of the four edges, then the place that was read from, which must stay
    // black.
    for (const auto& [x, y] : {std::pair{39, 24}, {40, 23}, {56, 39}, {55, 40}, {8, 8}}) {
        EXPECT_EQ(Back(x, y), 0u) << x << ' ' << y;
    }
    // Takes the saved pixels (1, 1) to (2, 2), which miss the green mark, to (0, 0) to (1, 1); (2,
    // 2) is already outside.
    draw(1, 1, 1, 2, 2, 0, 0);  // a part of it
    EXPECT_EQ(Back(1, 1), 0xFF0000u);
    EXPECT_EQ(Back(2, 2), 0u);
    destroy(1);
    draw(1, 0, 0, 16, 16, 100, 100);
    EXPECT_EQ(Back(100, 100), 0u);
}

INSTANTIATE_TEST_SUITE_P(Storage, SavedRegion, testing::Bool(),
                         [](const auto& info) { return info.param ? "SystemMemory" : "VideoMemory"; });

TEST_F(RegionTest, TouchesNothingOutsideBufferAndStore) {
    const GLuint region = create(BackRegion), front = create(FrontRegion);
    Fill(0, 0, 128, 128, 1, 1, 1);
    // The largest int, so that x + width or a count of bytes would overflow if simply added or
    // multiplied.
    constexpr int big = 0x7FFFFFFF;
    for (const auto& [x, y, width, height] : {std::array{-10, -10, 20, 20},
                                              {120, 120, 20, 20},
                                              {big, big, big, big},
                                              {-big, 0, 16, 16},
                                              {0, 0, big, 1},
                                              {0, 0, 1, big},
                                              {5, 5, -1, 3},
                                              {0, 0, 0, 0}}) {
        // Nothing is expected of these reads but that they return; the rectangles lie partly or
        // wholly outside the 128 by 128 window, or are empty or negative.
        read(region, x, y, width, height);
        read(front, x, y, width, height);
    }
    // Gives the region a known store of 20 by 20. Window pixel (0, 0) lands at (10, 10) in it, so
    // just the quarter from (10, 10) to (19, 19) holds white.
    read(region, -10, -10, 20, 20);
    Fill(0, 0, 128, 128, 0, 0, 0);
    // Rectangles that leave the store are refused whole, not cut. The third shows it: 18 + 4 is
    // more than 20, and cutting it would put the white pixel (18, 18) at (50, 50). The last two
    // lie within the store, but their targets are far outside the window.
    for (const auto& [x, y, width, height, toX, toY] : {std::array{0, 0, 21, 20, 50, 50},
                                                        {-1, 0, 4, 4, 50, 50},
                                                        {18, 18, 4, 4, 50, 50},
                                                        {0, 0, big, big, 50, 50},
                                                        {big, big, 2, 2, 50, 50},
                                                        {0, 0, 20, 20, big, big},
                                                        {0, 0, 20, 20, -big, -big}}) {
        draw(region, x, y, width, height, toX, toY);
    }
    EXPECT_EQ(Back(50, 50), 0u);
    draw(region, 0, 0, 20, 20, 118, 118);  // the upper right quarter was saved; only the lower left one fits
    EXPECT_EQ(Back(127, 127), 0u);
    // The target reaches from 123 to 132 and is cut at the window's edge: store pixel (10, 10)
    // lands on 123 and (14, 14) on 127.
    draw(region, 10, 10, 10, 10, 123, 123);
    EXPECT_EQ(Back(123, 123), 0xFFFFFFu);
    EXPECT_EQ(Back(127, 127), 0xFFFFFFu);
    EXPECT_EQ(Back(122, 123), 0u);
}

TEST_F(RegionTest, OutlivesItsBufferButNotItsMemory) {
    const GLuint region = create(BackRegion);
    Fill(0, 0, 128, 128, 1, 0, 0);
    read(region, 0, 0, 50, 50);
    // The window grows, so its buffers no longer have the size they had at the read, yet the saved
    // pixels must still be drawn.
    SetWindowPos(window.window, nullptr, 100, 50, 160, 160, 0);
    draw(region, 0, 0, 50, 50, 0, 0);
    EXPECT_EQ(Back(10, 10), 0xFF0000u);
    Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Xrgb8888);
    PumpMessages();
    SwapBuffers(window.dc);
    Fill(0, 0, 160, 160, 0, 0, 1);
    // The mode change took the saved pixels away. Drawing the region now does nothing, so the blue
    // stays where red was saved.
    draw(region, 0, 0, 50, 50, 0, 0);
    EXPECT_EQ(Back(10, 10), 0x0000FFu);
}

TEST_F(RegionTest, TakesUpTheColorsOfANewDisplayMode) {
    // Made before the mode changes and filled after it, so the store has to follow the format at
    // the read.
    const GLuint region = create(BackRegion);
    Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Rgb565);
    PumpMessages();
    SwapBuffers(window.dc);
    Fill(0, 0, 128, 128, 1, 0, 0);
    read(region, 0, 0, 50, 50);
    Fill(0, 0, 128, 128, 0, 0, 1);
    draw(region, 0, 0, 50, 50, 0, 0);
    EXPECT_EQ(ReadPixel(10, 10) & 0xFFFFFF, 0xFF0000u);
}

TEST_F(RegionTest, SparesWindowsInFront) {
    const GLuint region = create(FrontRegion);
    Fill(0, 0, 128, 128, 1, 0, 0);
    // Fill draws to the back buffer here; the swap brings the red to the screen, where the front
    // region reads it.
    SwapBuffers(window.dc);
    read(region, 0, 0, 50, 50);
    Fill(0, 0, 128, 128, 0, 0, 0);
    SwapBuffers(window.dc);
    // Its left edge is at column 20 of the first window, so it hides columns 20 to 49 of the
    // rectangle drawn next.
    const TestWindow cover({.client = {120, 50, 228, 178}, .className = "Cover", .context = false});
    draw(region, 0, 0, 50, 50, 0, 0);
    glFinish();
    // ScreenPixel counts rows from the top, so row 120 is 7 from the bottom, within the 50 rows
    // drawn. Column 10 is uncovered; column 30 is beneath the other window and must not turn red.
    EXPECT_EQ(window.ScreenPixel(10, 120), 0xFF0000u);
    EXPECT_EQ(window.ScreenPixel(30, 120), 0u);
}

TEST(FrontRegion, EndsAtTheScreensEdges) {
    // The window is 100 by 100, with 20 columns and 10 rows beyond the screen's left and upper
    // edges.
    TestWindow window({.client = {-20, -10, 80, 90}});
    RegionCalls calls;
    const GLuint region = calls.create(FrontRegion);
    glDrawBuffer(GL_FRONT);
    RegionCalls::Fill(0, 0, 100, 100, 0, 1, 0);
    calls.read(region, 0, 0, 100, 100);
    RegionCalls::Fill(0, 0, 100, 100, 0, 0, 1);
    // Window columns 0 to 49 are screen columns -20 to 29, so green ends at 29 and blue begins at
    // 30.
    calls.draw(region, 0, 0, 50, 100, 0, 0);
    glFinish();
    EXPECT_EQ(Sim::ScreenPixel(0, 0), 0x00FF00u);
    EXPECT_EQ(Sim::ScreenPixel(29, 89), 0x00FF00u);
    EXPECT_EQ(Sim::ScreenPixel(30, 89), 0x0000FFu);
    EXPECT_EQ(Sim::ScreenPixel(79, 0), 0x0000FFu);
}

// Where the engine draws into larger surfaces, colours come from the reduced image and depth from all of its pixels.
TEST(SupersampledRegion, ComesBackWhole) {
    constexpr int fourSamples = 8;
    Sim::SetChip(7);
    TestWindow window({.client = {100, 50, 228, 178}, .pixelFormat = fourSamples});
    RegionCalls calls;
    const GLuint color = calls.create(BackRegion), depth = calls.create(DepthRegion);
    RegionCalls::Fill(0, 0, 128, 128, 0, 1, 0);
    glClearDepth(0);
    glClear(GL_DEPTH_BUFFER_BIT);
    // Colour is saved for the left half and depth for the lower half, so that each can be told
    // apart in the result.
    calls.read(color, 0, 0, 64, 128);
    calls.read(depth, 0, 0, 128, 64);
    RegionCalls::Fill(0, 0, 128, 128, 0, 0, 1);
    glClearDepth(1);
    glClear(GL_DEPTH_BUFFER_BIT);
    calls.draw(color, 0, 0, 64, 128, 0, 0);
    calls.draw(depth, 0, 0, 128, 64, 0, 0);
    glEnable(GL_DEPTH_TEST);
    glColor3f(1, 0, 0);
    glBegin(GL_QUADS);  // hidden in the lower half
    // Covers columns 96 to 127 at a depth of 0.5. That fails against the 0 brought back below and
    // passes against the 1 above.
    glVertex2f(0.5f, -1);
    glVertex2f(1, -1);
    glVertex2f(1, 1);
    glVertex2f(0.5f, 1);
    glEnd();
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(0, 0), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(62, 126), 0x00FF00u);
    EXPECT_EQ(window.ScreenPixel(66, 126), 0x0000FFu);
    EXPECT_EQ(window.ScreenPixel(120, 66), 0x0000FFu);
    EXPECT_EQ(window.ScreenPixel(120, 61), 0xFF0000u);
}

// The chip would go on to reject blocks by the depths that they had before.
TEST(DepthRegion, EndsTheCoarseDepthOfOlderWindows) {
    constexpr uint32_t bufferControl = 0x8A84, updateAndTest = 0x18000000;
    Sim::SetChip(7);
    Sim::SetDriverValue("CoarseZ", 1);
    Sim::SetDriverValue("GL_Disable_GamePatch", 1);
    // The window made last is current, so the older one has to be made current again before
    // RegionCalls is made.
    const TestWindow older({.client = {0, 0, 64, 64}}), newer({.client = {64, 0, 128, 64}, .className = "Newer"});
    ExtensionProc<GLuint(APIENTRY*)()>("glBufferRegionEnabled")();
    wglMakeCurrent(older.dc, older.context);
    const RegionCalls calls;
    const GLuint region = calls.create(DepthRegion);
    glEnable(GL_DEPTH_TEST);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    calls.read(region, 0, 0, 32, 64);
    glClearDepth(0);
    glClear(GL_DEPTH_BUFFER_BIT);
    // Lies at 0.5 behind a depth of 0, so nothing shows; it makes the engine draw with the coarse
    // test on.
    glRectf(-1, -1, 1, 1);  // hidden
    glFinish();
    EXPECT_NE(Sim::Register(bufferControl) & updateAndTest, 0u);
    // Puts a depth of 1 back in the left 32 columns, which the coarse depths know nothing of. The
    // same rectangle then shows up to column 31, and from 32 on it stays hidden.
    calls.draw(region, 0, 0, 32, 64, 0, 0);
    glRectf(-1, -1, 1, 1);
    glFinish();
    EXPECT_EQ(Sim::Register(bufferControl) & updateAndTest, 0u);
    EXPECT_EQ(ReadPixel(31, 32) & 0xFFFFFF, 0xFFFFFFu);
    EXPECT_EQ(ReadPixel(32, 32) & 0xFFFFFF, 0u);
}

}  // namespace
