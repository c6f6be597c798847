// Clears: the commands that reach the engine, and what lies in the buffers afterwards.
#include <algorithm>

#include "support/test_window.h"

namespace {

using Surface = Sim::SurfaceInfo;

// The first place of some words in the stream, or past its end.
size_t FindWords(const std::vector<uint32_t>& stream, const std::vector<uint32_t>& words) {
    return size_t(std::search(stream.begin(), stream.end(), words.begin(), words.end()) - stream.begin());
}

uint32_t Depth(int x, int y) {
    return Sim::SurfacePixel(Sim::FindSurface(Surface::Depth), x, y);
}


TEST(Clear, FillsTheBackBufferAndASwapShowsIt) {
    Sim::SetChip(7);
    TestWindow window({.client = {100, 50, 740, 530}});
    glClear(GL_COLOR_BUFFER_BIT);  // the engine's whole state goes first
    glFlush();
    const Surface back = Sim::FindSurface(Surface::BackBuffer);
    Sim::ClearStream();
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    const uint32_t outside = Sim::ScreenPixel(99, 50), outside2 = Sim::ScreenPixel(740, 529);
    EXPECT_TRUE(SwapBuffers(window.dc));
    const auto stream = Sim::Stream();
    EXPECT_LT(FindWords(stream, {0x968A0005, 0x62100006, 0, back.offset, 480u << 16 | uint32_t(back.pitch), 0x01E00280,
                                 0xFFFF0000, 0x0002F000}),
              stream.size());
    EXPECT_EQ(Sim::ScreenPixel(100, 50), 0xFF0000u);
    EXPECT_EQ(Sim::ScreenPixel(739, 529), 0xFF0000u);
    EXPECT_EQ(Sim::ScreenPixel(99, 50), outside);
    EXPECT_EQ(Sim::ScreenPixel(740, 529), outside2);
}

TEST(Clear, KeepsStencilInTheDepthWordsFromItsFirstUseOn) {
    Sim::SetChip(7);
    TestWindow window;
    glClear(GL_DEPTH_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(Depth(0, 0), 0x02000000u);
    EXPECT_EQ(Depth(255, 255), 0x02000000u);
    glEnable(GL_STENCIL_TEST);
    glFinish();
    EXPECT_EQ(Depth(0, 0), 0x00800000u);
    glClearStencil(5);
    glClear(GL_STENCIL_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(Depth(17, 99), 0x05800000u);
    glDepthMask(GL_FALSE);
    glClearStencil(0);
    glClearDepth(0);
    glClear(GL_STENCIL_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(Depth(17, 99), 0x00800000u);
    glDepthMask(GL_TRUE);
    glStencilMask(0x0F);
    glClearStencil(0xFF);
    glClear(GL_STENCIL_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(Depth(17, 99), 0x0F000000u);
}

TEST(Clear, ConvertsNothingOf16BitDepth) {
    setenv("GLFORCEZBITS", "16", 1);
    TestWindow window;
    glClear(GL_DEPTH_BUFFER_BIT);
    glEnable(GL_STENCIL_TEST);
    glFinish();
    EXPECT_EQ(Depth(0, 0) & 0xFFFF, 0xFFFFu);
}

TEST(Clear, StaysInTheScissorBox) {
    Sim::SetChip(7);
    TestWindow window({.client = {100, 50, 740, 530}});
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_SCISSOR_TEST);
    glClearColor(0, 0, 1, 1);
    glClearDepth(0);
    glScissor(-10, -10, 50, 50);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glScissor(700, 0, 50, 50);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glFinish();
    const Surface back = Sim::FindSurface(Surface::BackBuffer);
    EXPECT_EQ(Sim::SurfacePixel(back, 39, 440), 0xFF0000FFu);
    EXPECT_EQ(Sim::SurfacePixel(back, 40, 440), 0u);
    EXPECT_EQ(Sim::SurfacePixel(back, 39, 439), 0u);
    EXPECT_EQ(Depth(39, 440), 0u);
    EXPECT_EQ(Depth(40, 440), 0x02000000u);
    EXPECT_EQ(Depth(639, 479), 0x02000000u);
}

TEST(Clear, ObeysTheColorMask) {
    TestWindow window;
    glClearColor(1, 1, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glColorMask(GL_TRUE, GL_FALSE, GL_TRUE, GL_TRUE);
    glClearColor(0, 0, 0, 0);
    glClear(GL_COLOR_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(Sim::SurfacePixel(Sim::FindSurface(Surface::BackBuffer), 3, 3), 0x0000FF00u);
}

TEST(Clear, OfTheFrontBufferSparesOtherWindows) {
    TestWindow window;
    const WindowOptions onTop = {.client = {150, 100, 200, 150}, .className = "Top", .context = false};
    TestWindow other(onTop);
    const uint32_t covered = other.ScreenPixel(10, 10);
    glDrawBuffer(GL_FRONT);
    glClearColor(0, 1, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(window.ScreenPixel(0, 0), 0x00FFFFu);
    EXPECT_EQ(window.ScreenPixel(255, 255), 0x00FFFFu);
    EXPECT_EQ(other.ScreenPixel(10, 10), covered);
}

TEST(Clear, ManyInARowNeedNoPrimitive) {
    TestWindow window;
    for (int i = 0; i < 20000; ++i) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    }
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(9, 9), 0x00FF00u);
}

}  // namespace
