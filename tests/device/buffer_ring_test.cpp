// The vertex buffer that all processes of the driver share.
#include <algorithm>
#include <memory>
#include <thread>

#include "support/test_window.h"

namespace {

// The named block in which processes keep account of it, by double words.
struct RingBlock {
    enum Word { Processes = 0, Contexts = 2, Busy = 4, Valid = 6, Size = 8, CurrentSlot = 12, End = 112 };

    RingBlock() {
        mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, "Vyn Mapping File Object");
        words = static_cast<uint32_t*>(mapping ? MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0) : nullptr);
    }
    ~RingBlock() {
        UnmapViewOfFile(words);
        CloseHandle(mapping);
    }
    HANDLE mapping;
    uint32_t* words;
};

void DrawQuad(float red, float green) {
    glColor3f(red, green, 0);
    glBegin(GL_QUADS);
    glVertex2f(-1, -1);
    glVertex2f(1, -1);
    glVertex2f(1, 1);
    glVertex2f(-1, 1);
    glEnd();
}

void Clear(float red, float green) {
    glClearColor(red, green, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
}

bool Says(const std::string& text) {
    return Sim::DebugOutput().find(text) != std::string::npos;
}

}  // namespace

TEST(BufferRing, BelongsToTheContextsThatAreThere) {
    Sim::SetChip(10, 0x80);
    auto window = std::make_unique<TestWindow>();
    EXPECT_TRUE(Says("Use Buffer Mode\nUse Buffer Mode\n"));
    const RingBlock block;
    ASSERT_TRUE(block.words);
    EXPECT_EQ(block.words[RingBlock::Size], 0x400000u);
    EXPECT_EQ(block.words[RingBlock::Valid], 1u);
    EXPECT_EQ(block.words[RingBlock::Processes], 1u);
    EXPECT_EQ(block.words[RingBlock::Contexts], 1u);
    constexpr int contextsGone = 16;
    EXPECT_EQ(Sim::EscapeCount(contextsGone), 0);
    window.reset();
    EXPECT_EQ(Sim::EscapeCount(contextsGone), 1);
    EXPECT_EQ(block.words[RingBlock::Processes], 0u);
    EXPECT_EQ(block.words[RingBlock::Valid], 0u);
    TestWindow next;
    DrawQuad(0, 1);
    SwapBuffers(next.dc);
    EXPECT_EQ(next.ScreenPixel(100, 100), 0x00FF00u);
}

TEST(BufferRing, DISABLED_SecondProcess) {
    Sim::ClearDebugOutput();
    TestWindow window({.client = {400, 50, 500, 150}});
    Clear(1, 0);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(50, 50), 0xFF0000u);
    exit(testing::Test::HasFailure() ? 1 : Says("Use Packet Mode\n") ? 2 : 3);
}

class SharedRing : public testing::TestWithParam<std::pair<int, int>> {};

TEST_P(SharedRing, IsOnlyForChipsThatCanShareIt) {
    const auto [chip, answer] = GetParam();
    Sim::SetChip(chip, 0x80);
    TestWindow window;
    Clear(0, 1);
    EXPECT_EQ(Sim::WaitProcess(Sim::StartProcess(
                  {"--gtest_also_run_disabled_tests", "--gtest_filter=BufferRing.DISABLED_SecondProcess"})),
              answer);
    Clear(0, 1);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 100), 0x00FF00u);
}

INSTANTIATE_TEST_SUITE_P(Chips, SharedRing, testing::Values(std::pair{10, 2}, std::pair{17, 3}),
                         [](const auto& info) { return "Index" + std::to_string(info.param.first); });

TEST(BufferRing, GoesOnAfterAProcessDiedInIt) {
    Sim::SetChip(10, 0x80);
    TestWindow window;
    const RingBlock block;
    block.words[RingBlock::Busy] = 1;
    const uint32_t start = Sim::Clock();
    DrawQuad(1, 0);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 100), 0xFF0000u);
    EXPECT_GE(Sim::Clock() - start, 10000u);
    // It may have left anything there.
    std::fill(block.words + RingBlock::CurrentSlot, block.words + RingBlock::End, 0xDEADBEEF);
    for (int i = 0; i < 40; ++i) {
        DrawQuad(0, 1);
        SwapBuffers(window.dc);
        EXPECT_EQ(window.ScreenPixel(100, 100), 0x00FF00u);
    }
}

// All contexts of a process use the buffer, or none: one that can't is refused.
TEST(BufferRing, RefusesAContextThatCantShareIt) {
    Sim::SetChip(10, 0x80);
    TestWindow window;
    TestWindow other({.client = {400, 50, 500, 150}, .className = "Other", .context = false});
    ASSERT_TRUE(SetPixelFormat(other.dc, GetPixelFormat(window.dc), nullptr));
    const HGLRC context = wglCreateContext(other.dc);
    Sim::Fail("MapViewOfFile");
    EXPECT_FALSE(wglMakeCurrent(other.dc, context));
    EXPECT_TRUE(wglMakeCurrent(other.dc, context));
    DrawQuad(1, 0);
    SwapBuffers(other.dc);
    EXPECT_EQ(other.ScreenPixel(50, 50), 0xFF0000u);
    EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
    EXPECT_TRUE(wglDeleteContext(context));
    DrawQuad(0, 1);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 100), 0x00FF00u);
}

class SlowEngine : public testing::TestWithParam<int> {};

TEST_P(SlowEngine, FindsItsVerticesUnchanged) {
    Sim::SetChip(10, 0x80);
    TestWindow window;
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE);
    glClear(GL_COLOR_BUFFER_BIT);
    Sim::SetEngineDelayed(GetParam());
    for (int i = 0; i < 40; ++i) {
        const float x = -1 + float(i) / 20;
        glColor3f(1, 0, 0);
        glBegin(GL_QUADS);
        glVertex2f(x, -1);
        glVertex2f(x + 0.05f, -1);
        glVertex2f(x + 0.05f, 1);
        glVertex2f(x, 1);
        glEnd();
        glFlush();
    }
    SwapBuffers(window.dc);
    Sim::FinishEngine();
    SwapBuffers(window.dc);
    for (int x = 0; x < 256; ++x) {
        EXPECT_EQ(window.ScreenPixel(x, 128), 0xFF0000u) << x;
    }
}

INSTANTIATE_TEST_SUITE_P(Words, SlowEngine, testing::Values(40, 0));  // 0: it stands still until it is waited for

class TwoThreads : public testing::TestWithParam<uint32_t> {};

// Each with a window of its own; what the processor does to one window's buffers is none of the other's business.
TEST_P(TwoThreads, DrawAtOnce) {
    Sim::SetChip(10, GetParam());
    const auto draw = [](int left, const char* className) {
        TestWindow window({.client = {left, 50, left + 256, 306}, .className = className});
        for (int i = 0; i < 50; ++i) {
            Clear(1, 0);
            glEnable(GL_STENCIL_TEST);
            glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            DrawQuad(0, 1);
            glDrawBuffer(GL_FRONT);
            Clear(1, 0);
            glDrawBuffer(GL_BACK);
            SwapBuffers(window.dc);
            EXPECT_EQ(window.ScreenPixel(100, 100), 0x00FF00u);
        }
    };
    std::thread other(draw, 500, "Other");
    draw(100, "First");
    other.join();
}

INSTANTIATE_TEST_SUITE_P(Queues, TwoThreads, testing::Values(0x40, 0x80),
                         [](const auto& info) { return info.param == 0x40 ? "Packets" : "Buffer"; });
