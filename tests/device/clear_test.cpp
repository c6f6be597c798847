// Clears: the commands that reach the engine, and what lies in the buffers afterwards.
#include <algorithm>

#include "support/test_window.h"

namespace {

using Surface = Sim::SurfaceInfo;

// The first place of some words in the stream, or past its end.
size_t FindWords(const std::vector<uint32_t>& stream, const std::vector<uint32_t>& words) {
    // A miss gives end(), so the result equals stream.size(), and callers find a hit by comparing
    // less than that size.
    return size_t(std::search(stream.begin(), stream.end(), words.begin(), words.end()) - stream.begin());
}

// Of the largest depth surface: a window's coarse one has the same kind.
uint32_t Depth(int x, int y) {
    const auto surfaces = Sim::Surfaces();
    // Other kinds count as height 0, so a depth surface of any positive height beats them. The
    // list must not be empty, as the result is dereferenced. Rows count from the top, unlike those
    // of glScissor.
    const auto largest = std::max_element(surfaces.begin(), surfaces.end(), [](const Surface& a, const Surface& b) {
        return (a.kind == Surface::Depth ? a.height : 0) < (b.kind == Surface::Depth ? b.height : 0);
    });
    return Sim::SurfacePixel(*largest, x, y);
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
    // Right and bottom are exclusive, so the client area ends at column 739; these pixels touch it
    // on either side and must stay unchanged.
    const uint32_t outside = Sim::ScreenPixel(99, 50), outside2 = Sim::ScreenPixel(740, 529);
    EXPECT_TRUE(SwapBuffers(window.dc));
    const auto stream = Sim::Stream();
    // The fill names the back buffer's offset, its height 480 above its pitch, then 480 and 640 as
    // 0x01E0 and 0x0280, then opaque red as 0xFFFF0000.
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
    // Enabling the test is enough to convert the buffer: depth shrinks to a quarter, 0x02000000 /
    // 4 = 0x00800000, and the top byte becomes a stencil of 0.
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
    // With the depth mask off the depth clear is dropped, so 0x800000 stays and just the stencil
    // byte goes from 5 to 0.
    EXPECT_EQ(Depth(17, 99), 0x00800000u);
    glDepthMask(GL_TRUE);
    glStencilMask(0x0F);
    glClearStencil(0xFF);
    glClear(GL_STENCIL_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glFinish();
    // The mask lets four bits of 0xFF through, which gives 0x0F on top, and depth takes the 0 that
    // glClearDepth set earlier.
    EXPECT_EQ(Depth(17, 99), 0x0F000000u);
}

TEST(Clear, OfStencilThatNobodyUsedKeepsDepth) {
    TestWindow window;
    glClearDepth(0.5);
    glClear(GL_DEPTH_BUFFER_BIT);
    glClear(GL_STENCIL_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(Depth(17, 99), 0x01F80000u);
    // The first use comes in selection mode, where nothing is drawn, and the conversion must still
    // have happened by the next clear. The old depth survives at a quarter: 0x01F80000 / 4 =
    // 0x007E0000.
    glRenderMode(GL_SELECT);
    glEnable(GL_STENCIL_TEST);
    glRenderMode(GL_RENDER);
    glClear(GL_STENCIL_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(Depth(17, 99), 0x007E0000u);
}

TEST(Clear, ConvertsNothingOf16BitDepth) {
    setenv("GLFORCEZBITS", "16", 1);
    TestWindow window;
    glClear(GL_DEPTH_BUFFER_BIT);
    glEnable(GL_STENCIL_TEST);
    glFinish();
    EXPECT_EQ(Depth(0, 0) & 0xFFFF, 0xFFFFu);
}

// The coarse depth buffer, by which the chip rejects whole blocks, has to follow every clear.
struct CoarseCase {
    const char* name;
    int chip, mode;
    uint32_t clearRegister, clearValue;
};

class CoarseDepth : public testing::TestWithParam<CoarseCase> {};

TEST_P(CoarseDepth, FollowsEveryClear) {
    constexpr uint32_t bufferControl = 0x8A84, test = 1u << 28;
    const CoarseCase& coarse = GetParam();
    Sim::SetChip(coarse.chip);
    Sim::SetDriverValue("CoarseZ", 1);
    Sim::SetDriverValue("CoarseZMode", coarse.mode);
    Sim::SetDriverValue("GL_Disable_GamePatch", 1);
    TestWindow window;
    // Returns whether the clear also sent the coarse buffer's command. The stream is emptied
    // first, so that an earlier clear can't answer for this one.
    const auto clear = [&](double depth) {
        Sim::ClearStream();
        glClearDepth(depth);
        glClear(GL_DEPTH_BUFFER_BIT);
        glFinish();
        const auto stream = Sim::Stream();
        return FindWords(stream, {0x36800000 | coarse.clearRegister, coarse.clearValue}) < stream.size();
    };
    const bool exact = coarse.mode == 0;  // holds only the nearest and the farthest depth, on the older chip
    EXPECT_TRUE(clear(1));
    EXPECT_EQ(Depth(9, 9), 0x02000000u);
    // Depth 0.5 lies between the two values that mode 0 can hold on chip 7, so no coarse clear may
    // be sent there; chip 16 takes it in each mode tested.
    EXPECT_EQ(clear(0.5), !exact || coarse.chip == 16);
    EXPECT_EQ(Depth(9, 9), 0x01F80000u);
    EXPECT_TRUE(clear(0));
    EXPECT_EQ(Depth(9, 9), 0u);
    glEnable(GL_SCISSOR_TEST);
    // The box covers rows 8 to 15 from the bottom, which are 240 to 247 from the top. A coarse
    // clear would reach beyond it, so none may be sent; row 248 keeps its 0.
    glScissor(8, 8, 8, 8);
    EXPECT_FALSE(clear(1));
    EXPECT_EQ(Depth(9, 246), 0x02000000u);
    EXPECT_EQ(Depth(9, 248), 0u);
    // A box as large as the window limits nothing, so the coarse clear returns although the
    // scissor test is on.
    glScissor(0, 0, 256, 256);
    EXPECT_TRUE(clear(1));
    EXPECT_EQ(Sim::Register(bufferControl) & test, exact ? test : 0);
    // After this call depth clears do without the coarse buffer and its test bit is off, but the
    // depth itself must still be cleared.
    ExtensionProc<GLuint(APIENTRY*)()>("glBufferRegionEnabled")();
    EXPECT_FALSE(clear(0));
    EXPECT_EQ(Sim::Register(bufferControl) & test, 0u);
    EXPECT_EQ(Depth(9, 9), 0u);
}

// There is none for large images.
TEST(CoarseDepthBuffer, GoesWhenTheWindowGrows) {
    constexpr uint32_t bufferControl = 0x8A84, updateAndTest = 0x18000000;
    Sim::SetChip(16, 0x80);
    Sim::SetDriverValue("CoarseZ", 1);
    Sim::SetDriverValue("GL_Disable_GamePatch", 1);
    TestWindow window({.pixelFormat = 8});
    for (const int size : {256, 1100}) {
        SetWindowPos(window.window, nullptr, 0, 0, size, size, 0);
        glEnable(GL_DEPTH_TEST);
        glClear(GL_DEPTH_BUFFER_BIT);
        glRectf(-1, -1, 1, 1);
        glFinish();
        EXPECT_EQ((Sim::Register(bufferControl) & updateAndTest) != 0, size == 256);
    }
}

INSTANTIATE_TEST_SUITE_P(Modes, CoarseDepth,
                         testing::Values(CoarseCase{"Older0", 7, 0, 0x8D5C, 0x40},
                                         CoarseCase{"Older1", 7, 1, 0x8D5C, 0x40},
                                         CoarseCase{"Newer0", 16, 0, 0x8D60, 0x80000005},
                                         CoarseCase{"Newer1", 16, 1, 0x8D60, 0x80000005},
                                         CoarseCase{"Newer17", 16, 17, 0x8D60, 0x80000005}),
                         [](const auto& info) { return info.param.name; });

TEST(CoarseDepthBuffer, LetsClearsFillWhileTheProgramDrawsOutlines) {
    Sim::SetChip(16, 0x80);
    Sim::SetDriverValue("CoarseZ", 1);
    const TestWindow window({.client = {0, 0, 64, 64}});
    glEnable(GL_STENCIL_TEST);
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    glRectf(-0.5f, -0.5f, 0.5f, 0.5f);
    // The rectangle's edges lie at 16 and 48, so the pixel read at 20, 40 is on no outline. If the
    // clear took over GL_LINE, it would keep its earlier depth instead of 0.25.
    glClearDepth(0.25);
    glClear(GL_DEPTH_BUFFER_BIT);
    float depth = 0;
    glReadPixels(20, 40, 1, 1, GL_DEPTH_COMPONENT, GL_FLOAT, &depth);
    EXPECT_NEAR(depth, 0.25f, 0.001f);
}

TEST(Clear, StaysInTheScissorBox) {
    Sim::SetChip(7);
    TestWindow window({.client = {100, 50, 740, 530}});
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_SCISSOR_TEST);
    glClearColor(0, 0, 1, 1);
    glClearDepth(0);
    // Clipped to the window, this box covers columns 0 to 39 and rows 440 to 479 from the top, so
    // pixel 39, 440 is its corner.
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

TEST(Clear, TakesNoLogicOp) {
    TestWindow window;
    glEnable(GL_COLOR_LOGIC_OP);
    glLogicOp(GL_COPY_INVERTED);
    glClearColor(1, 0, 0, 1);
    // Uses the logic op before the clear, away from the pixel read below. An inverted red would
    // read 0x00FFFF there; blue is left out of the comparison because the mask protects it.
    glRecti(0, 0, 1, 1);
    glColorMask(GL_TRUE, GL_TRUE, GL_FALSE, GL_TRUE);  // clears whole pixels no more
    glClear(GL_COLOR_BUFFER_BIT);
    EXPECT_EQ(ReadPixel(17, 99) & 0xFFFF00, 0xFF0000u);
}

TEST(Clear, OfTheFrontBufferSparesOtherWindows) {
    TestWindow window;
    const WindowOptions onTop = {.client = {150, 100, 200, 150}, .className = "Top", .context = false};
    TestWindow other(onTop);
    const uint32_t covered = other.ScreenPixel(10, 10);
    glDrawBuffer(GL_FRONT);
    glViewport(50, 50, 10, 10);  // bounds no clear
    glClearColor(0, 1, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(window.ScreenPixel(0, 0), 0x00FFFFu);
    EXPECT_EQ(window.ScreenPixel(255, 255), 0x00FFFFu);
    EXPECT_EQ(other.ScreenPixel(10, 10), covered);
}

TEST(Clear, OfTheFrontBufferEndsAtTheScreensEdges) {
    // One window hangs over the top left corner, one over the bottom right, and one lies wholly
    // outside, with no pixel to check.
    for (const RECT& client : {RECT{-50, -30, 100, 100}, {1500, 1100, 1700, 1300}, {2000, 100, 2100, 200}}) {
        TestWindow window({.client = client});
        glDrawBuffer(GL_FRONT);
        glClearColor(0, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glEnable(GL_SCISSOR_TEST);
        // Sixty columns end at screen column -50 + 60 = 10 or 1500 + 60 = 1560, so 9 and 1559 are
        // the last red ones.
        glScissor(0, 0, 60, client.bottom - client.top);
        glClearColor(1, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glFinish();
        if (client.left < 0) {
            EXPECT_EQ(Sim::ScreenPixel(0, 0), 0xFF0000u);
            EXPECT_EQ(Sim::ScreenPixel(9, 99), 0xFF0000u);
            EXPECT_EQ(Sim::ScreenPixel(10, 99), 0x00FF00u);
            EXPECT_NE(Sim::ScreenPixel(100, 99), 0x00FF00u);
        } else if (client.left == 1500) {
            EXPECT_EQ(Sim::ScreenPixel(1559, 1199), 0xFF0000u);
            EXPECT_EQ(Sim::ScreenPixel(1599, 1199), 0x00FF00u);
        }
    }
}

TEST(Clear, ReachesABitmapInMemory) {
    for (const int height : {-50, 50}) {  // from the top, and from the bottom
        TestBitmap bitmap(1, 100, height);
        const HGLRC context = wglCreateContext(bitmap.dc);
        ASSERT_TRUE(wglMakeCurrent(bitmap.dc, context));
        glViewport(20, 20, 10, 10);  // bounds no clear
        glClearColor(0, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | GL_ACCUM_BUFFER_BIT);
        glEnable(GL_SCISSOR_TEST);
        glScissor(0, 0, 10, 10);
        glClearColor(1, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glFinish();
        // A negative height stores the top row first, so OpenGL's bottom row is row 49 in memory,
        // otherwise row 0. The scissored red must lie there, and the opposite row stays green.
        const int bottom = height < 0 ? 49 : 0, top = 49 - bottom;
        EXPECT_EQ(bitmap.pixels[bottom * 100] & 0xFFFFFF, 0xFF0000u) << height;
        EXPECT_EQ(bitmap.pixels[bottom * 100 + 10] & 0xFFFFFF, 0x00FF00u) << height;
        EXPECT_EQ(bitmap.pixels[top * 100] & 0xFFFFFF, 0x00FF00u) << height;
        wglMakeCurrent(nullptr, nullptr);
        wglDeleteContext(context);
    }
}

TEST(Clear, LeavesABitmapOfAnotherDepthAlone) {
    TestBitmap deep(1), flat(1, 64, 64, 8);
    const HGLRC context = wglCreateContext(deep.dc);
    // The context was made for the other bitmap, and this one has 8 bits per pixel. It still
    // becomes current, but the white clear must leave all 1024 words at 0.
    ASSERT_TRUE(wglMakeCurrent(flat.dc, context));
    glClearColor(1, 1, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    EXPECT_EQ(std::count(flat.pixels, flat.pixels + 64 * 64 / 4, 0u), 64 * 64 / 4);
    wglMakeCurrent(nullptr, nullptr);
    wglDeleteContext(context);
}

TEST(Clear, ManyInARowNeedNoPrimitive) {
    TestWindow window({.client = {100, 50, 116, 66}});
    // With no primitive in between, the clears themselves must make room for their commands; the
    // green one shows that the stream still runs.
    for (int i = 0; i < 20000; ++i) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    }
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(9, 9), 0x00FF00u);
}

// Some chips want front buffers on 8-pixel boundaries and draw the rest to the right.
TEST(Clear, ReachesTheLastColumnWhereverTheWindowLies) {
    constexpr int singleBuffered = 5;
    Sim::SetChip(17, 0x80);
    TestWindow window({.client = {103, 50, 203, 150}, .pixelFormat = singleBuffered});
    glEnable(GL_STENCIL_TEST);
    glStencilFunc(GL_EQUAL, 2, 0xFF);
    glClearStencil(2);
    glEnable(GL_DEPTH_TEST);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    // Covers columns 25 to 99, since (-0.5 + 1) / 2 * 100 = 25. It passes just where stencil is 2
    // and depth is beyond 0.5, so white in column 99 proves that both clears got there.
    glRectf(-0.5f, -1, 1, 1);
    glFinish();
    EXPECT_EQ(window.ScreenPixel(24, 50), 0u);
    EXPECT_EQ(window.ScreenPixel(25, 50), 0xFFFFFFu);
    EXPECT_EQ(window.ScreenPixel(99, 50), 0xFFFFFFu);
    float depths[100];
    glReadPixels(0, 50, 100, 1, GL_DEPTH_COMPONENT, GL_FLOAT, depths);
    EXPECT_EQ(depths[24], 1);
    EXPECT_NEAR(depths[25], 0.5, 1e-4);
    EXPECT_NEAR(depths[99], 0.5, 1e-4);
}

struct ClearCase {
    const char* name;
    int chip;
    DWORD commandMode, slotShift;
};
class MaskedClears : public testing::TestWithParam<ClearCase> {};

// They are triangles, which some chips find among the vertices of the primitives around them.
TEST_P(MaskedClears, FindRoomAmongPrimitives) {
    Sim::SetChip(GetParam().chip, 0x80);
    Sim::SetDriverValue("GL_Command_Mode", GetParam().commandMode);
    Sim::SetDriverValue("VtxBufBlkShift", GetParam().slotShift);
    TestWindow window({.client = {0, 0, 16, 16}});
    for (int i = 0; i < 6000; ++i) {
        // The masked clear takes red away from this yellow and leaves green. If it ran before the
        // rectangle, or not at all, yellow would remain.
        glColor3f(1, 1, 0);
        glRectf(-1, -1, 1, 1);
        glColorMask(GL_TRUE, GL_FALSE, GL_TRUE, GL_TRUE);
        glClear(GL_COLOR_BUFFER_BIT);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    }
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(9, 9), 0x00FF00u);
}

INSTANTIATE_TEST_SUITE_P(Memory, MaskedClears,
                         testing::Values(ClearCase{"Slot", 16, 2, 16}, ClearCase{"Packets", 17, 1, 18},
                                         ClearCase{"System", 17, 2, 18}, ClearCase{"SmallestSystem", 18, 2, 16}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
