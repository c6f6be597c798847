// The vertex buffer that all processes of the driver share.
#include <algorithm>
#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "support/test_window.h"

namespace {

// The named block in which processes keep account of it, by double words.
struct RingBlock {
    // Indices into words, not bytes: Size at 8 is byte 32 of the block. CurrentSlot to End is the
    // range that a test below overwrites with garbage.
    enum Word { Processes = 0, Contexts = 2, Busy = 4, Valid = 6, Size = 8, CurrentSlot = 12, End = 112 };

    // Opens the block but never creates it, so a driver context has to be there first; otherwise
    // words is null. The open view also keeps the block alive after the last context has gone,
    // which lets tests read what was left in it.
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

// Fills the whole viewport through vertices, unlike Clear, so the picture depends on what the
// engine reads from the ring.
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
    // Held by a pointer so that the window, and with it the only context, can go in the middle of
    // the test.
    auto window = std::make_unique<TestWindow>();
    EXPECT_TRUE(Says("Use Buffer Mode\nUse Buffer Mode\n"));
    const RingBlock block;
    ASSERT_TRUE(block.words);
    // Four megabytes.
    EXPECT_EQ(block.words[RingBlock::Size], 0x400000u);
    EXPECT_EQ(block.words[RingBlock::Valid], 1u);
    EXPECT_EQ(block.words[RingBlock::Processes], 1u);
    EXPECT_EQ(block.words[RingBlock::Contexts], 1u);
    constexpr int contextsGone = 16;
    EXPECT_EQ(Sim::EscapeCount(contextsGone), 0);
    window.reset();
    // The display driver is told once, when the last context goes, and by then the block must no
    // longer count a process or call the buffer valid.
    EXPECT_EQ(Sim::EscapeCount(contextsGone), 1);
    EXPECT_EQ(block.words[RingBlock::Processes], 0u);
    EXPECT_EQ(block.words[RingBlock::Valid], 0u);
    // The buffer has to be set up again from that state.
    TestWindow next;
    DrawQuad(0, 1);
    SwapBuffers(next.dc);
    EXPECT_EQ(next.ScreenPixel(100, 100), 0x00FF00u);
}

// Not a test of its own: SharedRing starts it in a second process, with the flag that lets
// disabled tests run, and reads its exit code.
TEST(BufferRing, DISABLED_SecondProcess) {
    // Makes the search at the end speak of this window alone.
    Sim::ClearDebugOutput();
    TestWindow window({.client = {400, 50, 500, 150}});
    Clear(1, 0);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(50, 50), 0xFF0000u);
    // The exit code carries the answer: 1 for a failed expectation, 2 if this process fell back to
    // packets, 3 if it did not. Leaving here keeps the test runner from replacing it with its own.
    exit(testing::Test::HasFailure() ? 1 : Says("Use Packet Mode\n") ? 2 : 3);
}

// The chip and the exit code expected of the second process: 2 for chip 10, which does not share
// the buffer, and 3 for chip 17.
class SharedRing : public testing::TestWithParam<std::pair<int, int>> {};

TEST_P(SharedRing, IsOnlyForChipsThatCanShareIt) {
    const auto [chip, answer] = GetParam();
    Sim::SetChip(chip, 0x80);
    TestWindow window;
    Clear(0, 1);
    // The first window's context lives on meanwhile, and has to draw properly afterwards.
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
    // As a process would leave it that ended while it held the block. Nobody will ever clear it,
    // so drawing has to give up waiting.
    block.words[RingBlock::Busy] = 1;
    const uint32_t start = Sim::Clock();
    DrawQuad(1, 0);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 100), 0xFF0000u);
    // It waited its full time before it took the block over, and the quad was still drawn.
    EXPECT_GE(Sim::Clock() - start, 10000u);
    // It may have left anything there.
    std::fill(block.words + RingBlock::CurrentSlot, block.words + RingBlock::End, 0xDEADBEEF);
    // Enough frames to go on through the slots; whatever stands in their words must neither stop
    // the drawing nor spoil it.
    for (int i = 0; i < 40; ++i) {
        DrawQuad(0, 1);
        SwapBuffers(window.dc);
        EXPECT_EQ(window.ScreenPixel(100, 100), 0x00FF00u);
    }
}

// With the last process the buffer goes, which another one may be about to join.
TEST(BufferRing, IsNotLeftWhileAnotherProcessIsInIt) {
    Sim::SetChip(10, 0x80);
    auto window = std::make_unique<TestWindow>();
    const RingBlock block;
    block.words[RingBlock::Busy] = 1;
    const uint32_t start = Sim::Clock();
    // Leaving waits just as long for the block, then still marks the buffer as gone.
    window.reset();
    EXPECT_GE(Sim::Clock() - start, 10000u);
    EXPECT_EQ(block.words[RingBlock::Valid], 0u);
}

// All contexts of a process use the buffer, or none: one that can't is refused.
TEST(BufferRing, RefusesAContextThatCantShareIt) {
    Sim::SetChip(10, 0x80);
    TestWindow window;
    TestWindow other({.client = {400, 50, 500, 150}, .className = "Other", .context = false});
    // A context can only be made for a window that has a pixel format, and it has to match the one
    // it is made current on.
    ASSERT_TRUE(SetPixelFormat(other.dc, GetPixelFormat(window.dc), nullptr));
    const HGLRC context = wglCreateContext(other.dc);
    // Fails a single time, so the first attempt is refused and the same call succeeds right after.
    // The refusal must leave the context usable.
    Sim::Fail("MapViewOfFile");
    EXPECT_FALSE(wglMakeCurrent(other.dc, context));
    EXPECT_TRUE(wglMakeCurrent(other.dc, context));
    DrawQuad(1, 0);
    SwapBuffers(other.dc);
    EXPECT_EQ(other.ScreenPixel(50, 50), 0xFF0000u);
    // The first context takes over before the other is deleted, and must still find its share of
    // the buffer.
    EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
    EXPECT_TRUE(wglDeleteContext(context));
    DrawQuad(0, 1);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(100, 100), 0x00FF00u);
}

// Nobody draws from what is written then.
TEST(BufferRing, OutlivesTheWindow) {
    Sim::SetChip(10, 0x80);
    // The window declared last is current, so the one destroyed below is the one being drawn to,
    // and the other stays for the check at the end.
    TestWindow other({.client = {400, 50, 500, 150}, .className = "Other"}), window;
    DrawQuad(1, 0);
    SwapBuffers(window.dc);
    DestroyWindow(window.window);
    // That makes 4.8 million vertices, all at one point. With its window gone the context must not
    // wait for slots that no drawing would ever free.
    for (int i = 0; i < 16000; ++i) {  // more than all the memory behind the ring
        glBegin(GL_TRIANGLES);
        for (int vertex = 0; vertex < 300; ++vertex) {
            glColor3f(1, float(vertex & 1), 0);
            glVertex2f(0, 0);
        }
        glEnd();
    }
    wglMakeCurrent(other.dc, other.context);
    DrawQuad(0, 1);
    SwapBuffers(other.dc);
    EXPECT_EQ(other.ScreenPixel(50, 50), 0x00FF00u);
}

// Each case has more threads than slots, 20 for 16 and 4 for 2, so some have to wait until
// another's frame ends.
struct ThreadCase {
    int chip, slots, threads;
};
class ManyThreads : public testing::TestWithParam<ThreadCase> {};

// Each holds a slot from its first primitive to the end of its frame.
TEST_P(ManyThreads, KeepTheirVertices) {
    Sim::SetChip(GetParam().chip, 0x80);
    Sim::SetDriverValue("VtxBufBlkSize", GetParam().slots);
    std::atomic<int> ready = 0;
    const auto draw = [&](int number) {
        // Eight windows to a row, 70 pixels apart and 64 wide: number 9 lies at (70, 70). None
        // covers another, so each thread reads its own pixels.
        const int x = number % 8 * 70, y = number / 8 * 70;
        TestWindow window({.client = {x, y, x + 64, y + 64}, .className = "Thread"});
        // Holds everyone back until all the windows exist, so that the frames compete for the
        // slots.
        for (++ready; ready < GetParam().threads;) {
            Sleep(1);
        }
        // Odd numbers draw yellow and even ones red, so a neighbour's vertices would show.
        const auto green = float(number & 1);
        for (int frame = 0; frame < 10; ++frame) {
            Clear(0, 0);
            glColor3f(1, green, 0);
            for (int i = 0; i < 16; ++i) {
                // Sixteen strips, each an eighth of the range from -1 to 1 and so 4 pixels wide;
                // the check below takes one column from each.
                glRectf(-1 + float(i) / 8, -1, -1 + float(i + 1) / 8, 1);
                // Invites the other threads in between the primitives of one frame.
                std::this_thread::yield();
            }
            SwapBuffers(window.dc);
            for (int column = 0; column < 64; column += 4) {
                EXPECT_EQ(window.ScreenPixel(column, 20), number & 1 ? 0xFFFF00u : 0xFF0000u) << column;
            }
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < GetParam().threads; ++i) {
        threads.emplace_back(draw, i);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

INSTANTIATE_TEST_SUITE_P(Slots, ManyThreads, testing::Values(ThreadCase{16, 16, 20}, ThreadCase{10, 2, 4}),
                         [](const auto& info) { return "With" + std::to_string(info.param.slots); });

class SlowEngine : public testing::TestWithParam<int> {};

TEST_P(SlowEngine, FindsItsVerticesUnchanged) {
    Sim::SetChip(10, 0x80);
    TestWindow window;
    glEnable(GL_BLEND);
    // Adding red to red stays at full red, so an overlap of two strips does no harm, while a strip
    // with the wrong vertices leaves a gap.
    glBlendFunc(GL_ONE, GL_ONE);
    glClear(GL_COLOR_BUFFER_BIT);
    Sim::SetEngineDelayed(GetParam());
    for (int i = 0; i < 40; ++i) {
        // Forty strips of 0.05 fill the width of 2; each is about 6.4 pixels wide.
        const float x = -1 + float(i) / 20;
        glColor3f(1, 0, 0);
        glBegin(GL_QUADS);
        glVertex2f(x, -1);
        glVertex2f(x + 0.05f, -1);
        glVertex2f(x + 0.05f, 1);
        glVertex2f(x, 1);
        glEnd();
        // Sends each strip off by itself, so later vertices are written while the engine may still
        // have earlier ones to read.
        glFlush();
    }
    SwapBuffers(window.dc);
    // Lets the engine catch up with everything, so that the second swap shows the finished
    // picture.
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
        // The windows reach from 100 to 356 and from 500 to 756, so neither hides the other.
        TestWindow window({.client = {left, 50, left + 256, 306}, .className = className});
        for (int i = 0; i < 50; ++i) {
            Clear(1, 0);
            glEnable(GL_STENCIL_TEST);
            glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            DrawQuad(0, 1);
            glDrawBuffer(GL_FRONT);
            // Red goes straight to the screen between the quad and the swap; the swap must cover
            // it with the green quad from the back buffer.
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
