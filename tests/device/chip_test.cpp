// Which chip the display driver names, what the driver makes of it, and how it starts its engine.
#include <fstream>
#include <sstream>

#include <GL/glext.h>

#include "support/test_window.h"

namespace {

// Values of registers are checked in place, by the address that the chip has for them.
constexpr uint32_t Enable0 = 0x8B00, Enable1 = 0x8B04, DepthControl = 0x8B08, TransformControl = 0x9404;

struct ChipCase {
    int index, answer;  // answer: of the escape, 1 for its own
    const char *renderer, *version;
};

class ChipTable : public testing::TestWithParam<ChipCase> {};

TEST_P(ChipTable, NamesTheRenderer) {
    const ChipCase& chip = GetParam();
    Sim::SetChip(chip.index);
    if (chip.answer != 1) {
        // Replaces the answer that the chip would give. Chip 16 then gets version 1.2.1 instead of
        // 1.3.0, like the unlisted chip 99.
        Sim::SetEscapeAnswer(15, chip.answer);
    }
    TestWindow window;
    EXPECT_STREQ(reinterpret_cast<const char*>(glGetString(GL_RENDERER)), chip.renderer);
    EXPECT_STREQ(reinterpret_cast<const char*>(glGetString(GL_VERSION)), chip.version);
}

INSTANTIATE_TEST_SUITE_P(All, ChipTable,
                         testing::Values(ChipCase{5, 1, "Generic", "1.1.0"}, ChipCase{7, 1, "Tarvo VGA", "1.2.1"},
                                         ChipCase{12, 1, "QM2/QM5 VGA", "1.2.1"}, ChipCase{16, 1, "Tarvo VGA", "1.3.0"},
                                         ChipCase{19, 1, "QN3 VGA", "1.3.0"}, ChipCase{20, 1, "QN2 VGA", "1.2.1"},
                                         ChipCase{99, 1, "Tarvo VGA", "1.2.1"}, ChipCase{16, -1, "Tarvo VGA", "1.2.1"}),
                         [](const auto& info) {
                             // Chip 16 occurs twice, and test names have to be unique, hence the
                             // ending for a failed answer.
                             return "Index" + std::to_string(info.param.index) +
                                    (info.param.answer < 0 ? "Failure" : "");
                         });

TEST(Chip, StaysKnownWhenTheDisplayDriverFailsLater) {
    Sim::SetChip(16);
    TestWindow first;
    // If the second window's context went by this failure, its version would be 1.2.1, as in the
    // table above.
    Sim::SetEscapeAnswer(15, -1);
    TestWindow second;
    EXPECT_STREQ(reinterpret_cast<const char*>(glGetString(GL_VERSION)), "1.3.0");
}

// A setting of 0 leaves the driver's value unset. Then chip 16 has 2 units and chip 19 has 4; a
// setting may raise that, but 7 ends at 4.
struct UnitCase {
    int index, setting, units;
};
class TextureUnits : public testing::TestWithParam<UnitCase> {};

TEST_P(TextureUnits, FollowChipAndSetting) {
    Sim::SetChip(GetParam().index);
    if (GetParam().setting) {
        Sim::SetDriverValue("NumTex", GetParam().setting);
    }
    TestWindow window;
    GLint units = 0;
    glGetIntegerv(GL_MAX_TEXTURE_UNITS_ARB, &units);
    EXPECT_EQ(units, GetParam().units);
}

INSTANTIATE_TEST_SUITE_P(All, TextureUnits,
                         testing::Values(UnitCase{16, 0, 2}, UnitCase{16, 3, 3}, UnitCase{16, 7, 4},
                                         UnitCase{19, 0, 4}));

// ---- The first make-current ----------------------------------------------------------------------------------------

class FirstMakeCurrent : public testing::TestWithParam<bool> {};

TEST_P(FirstMakeCurrent, SetsTheEngineUpOnce) {
    Sim::SetWow64(GetParam());
    Sim::SetChip(7);
    TestWindow window;
    EXPECT_EQ(Sim::Register(Enable0), 0x001000A0u);
    EXPECT_EQ(Sim::Register(Enable1), 0x00592140u);
    EXPECT_EQ(Sim::Register(DepthControl), 0xF0030000u);
    EXPECT_EQ(Sim::Register(TransformControl), 0x0002A808u);
    const std::string output = Sim::DebugOutput();
    EXPECT_NE(output.find("Cmd Queue len = 512K\n"), std::string::npos);
    EXPECT_NE(output.find("Use Packet Mode\n"), std::string::npos);
    // Counted before the context is released and made current again: that must not set the engine
    // up a second time.
    const int enables = Sim::EscapeCount(13);
    EXPECT_GT(enables, 0);
    EXPECT_TRUE(wglMakeCurrent(nullptr, nullptr));
    EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
    EXPECT_EQ(Sim::EscapeCount(13), enables);

    Sim::ClearEscapes();
    glClear(GL_COLOR_BUFFER_BIT);
    glFlush();
    const auto escapes = Sim::Escapes();
    ASSERT_EQ(escapes.size(), 1u);
    // The same fields lie at other places in the longer layout: the count of words at 6 instead of
    // 4, the last one checked at 14 instead of 9.
    EXPECT_EQ(escapes[0].words.size(), GetParam() ? 16u : 10u);
    EXPECT_GT(escapes[0].words[GetParam() ? 6 : 4], 0u);  // the count of words
    // Zero while drawing to the back buffer; on the front buffer the same word holds an address,
    // as checked below.
    EXPECT_EQ(escapes[0].words[GetParam() ? 14 : 9], 0u);
    glFlush();
    EXPECT_EQ(Sim::EscapeCount(12), 1);  // nothing more to submit

    // On the front buffer it also says where the window's handle for 3D drawing lies.
    glDrawBuffer(GL_FRONT);
    glClear(GL_COLOR_BUFFER_BIT);
    glFlush();
    const auto toFront = Sim::Escapes().back().words;
    EXPECT_EQ(toFront[0], 22u);
    const auto* handle = reinterpret_cast<const uint32_t*>(uintptr_t(toFront[GetParam() ? 14 : 9]));
    ASSERT_TRUE(handle);
    // The handle is the lower 24 bits of the window's own, with 0x3D in the byte above.
    EXPECT_EQ(*handle, 0x3D000000u | (uint32_t(uintptr_t(window.window)) & 0xFFFFFF));
}

INSTANTIATE_TEST_SUITE_P(Layouts, FirstMakeCurrent, testing::Bool(),
                         [](const auto& info) { return info.param ? "Wow64" : "Plain"; });

// One program has a shorter range of depths from its first primitive on.
TEST(DepthRange, FollowsTheProgram) {
    constexpr uint32_t bufferControl = 0x8A84, ownRange = 0x10000;
    for (const char* title : {"Viewperf", "Viewperf v6.1.2"}) {
        // Tells the two titles apart by the character after "Viewperf": the end of the first
        // string, which is 0, or the space before the version in the second.
        const bool shorter = title[8];
        const TestWindow window({.title = title, .className = "tkLibWClass"});
        glEnable(GL_DEPTH_TEST);
        glRectf(-1, -1, 1, 1);
        glFinish();
        EXPECT_EQ((Sim::Register(bufferControl) & ownRange) != 0, shorter);
        // The bits of a float: 0x3F800000 is 1, and 0x3F7FFF00 is 1 - 1/65536, just below it.
        EXPECT_EQ(Sim::Register(bufferControl + 4), shorter ? 0x3F7FFF00u : 0x3F800000u);
        // The rectangle must show with either range.
        EXPECT_EQ(ReadPixel(9, 9) & 0xFFFFFF, 0xFFFFFFu);
    }
}

// ---- A display driver that doesn't answer --------------------------------------------------------------------------

class DeadDriver : public testing::TestWithParam<int> {};

TEST_P(DeadDriver, LeavesEveryCallAnEnd) {
    Sim::SetEscapeAnswer(-1, GetParam());
    {
        // The inner block ends the window before the output is read, so taking it down has to come
        // to an end as well.
        TestWindow window;
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glBegin(GL_TRIANGLES);
        glVertex2f(0, 0);
        glVertex2f(1, 0);
        glVertex2f(0, 1);
        glEnd();
        glFinish();
        SwapBuffers(window.dc);
    }
    // A display driver returns 0 for an escape that it doesn't know and a negative number for one
    // that failed.
    const char* message = GetParam() == 0 ? "CMD_DISPATCH Escape Not Supported\n" : "CMD_DISPATCH Escape Failed\n";
    EXPECT_NE(Sim::DebugOutput().find(message), std::string::npos);
}

INSTANTIATE_TEST_SUITE_P(Answers, DeadDriver, testing::Values(0, -1),
                         [](const auto& info) { return info.param ? "Failed" : "NotSupported"; });

TEST(Engine, WorksWithoutItsRegisterWindow) {
    Sim::SetChip(10, 0x80);
    // With this chip and value the buffer is used in other tests; without the registers the driver
    // has to fall back to packets and still draw.
    Sim::Fail("DeviceIoControl", 0, -1);
    TestWindow window;
    EXPECT_NE(Sim::DebugOutput().find("Use Packet Mode\n"), std::string::npos);
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(5, 5), 0x00FF00u);
}

// ---- Listings ------------------------------------------------------------------------------------------------------

std::string ReadFile(const char* name) {
    std::stringstream text;
    text << std::ifstream(name).rdbuf();
    return text.str();
}

class Dump : public testing::TestWithParam<int> {};

TEST_P(Dump, ListsCommands) {
    Sim::SetChip(7);
    Sim::SetDriverValue("DumpQueueMode", GetParam());
    {
        TestWindow window;
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(GL_POINTS);
        glVertex2f(0, 0);
        glEnd();
        SwapBuffers(window.dc);
    }
    // The listing is read after the window has gone and the driver is unloaded, so that it is
    // complete.
    Sim::UnloadDriver();
    const std::string text = ReadFile(GetParam() == 1 ? "DumpQ1.txt" : "DumpQ3.txt");
    // Searching backwards from position 0 can match only at the very start.
    EXPECT_EQ(text.rfind("Framecount: 0\n", 0), 0u);
    const size_t blit = text.find("\n2D command 968a0005\n(");
    ASSERT_NE(blit, std::string::npos);
    // The opening bracket and six entries of nine characters each, 55 in all.
    EXPECT_EQ(text.find(")\n", blit) - text.find('(', blit), 1u + 6 * 9);
    const size_t packet = text.find("Packet command");
    ASSERT_NE(packet, std::string::npos);
    const size_t end = text.find("DWORD.", packet) + 6;
    // Both modes name the packet and its length; only mode 1 goes on with its contents in
    // brackets.
    EXPECT_EQ(text[end] == '\n' && text[end + 1] == '(', GetParam() == 1);
}

INSTANTIATE_TEST_SUITE_P(Modes, Dump, testing::Values(1, 3));

// The processor draws to both buffers at once.
TEST(EngineWaits, ComeOnlyAfterSubmissions) {
    Sim::SetChip(7);
    const TestWindow window;
    glDrawBuffer(GL_FRONT_AND_BACK);
    // Takes the first wait, for whatever was submitted before, ahead of the counting.
    glRectf(0, 0, 1, 1);
    Sim::ClearEscapes();
    for (int i = 0; i < 5; ++i) {
        glRectf(0, 0, 1, 1);
    }
    // With nothing submitted in between, the processor can go on drawing without asking for the
    // engine again.
    EXPECT_EQ(Sim::EscapeCount(11), 0);
    glDrawBuffer(GL_BACK);
    // The engine draws this one, so the next rectangle for both buffers has to wait, and just
    // once.
    glRectf(-1, -1, 0, 0);
    glDrawBuffer(GL_FRONT_AND_BACK);
    glRectf(0, 0, 1, 1);
    EXPECT_EQ(Sim::EscapeCount(11), 1);
}

TEST(DumpStart, LeavesTheEngineAloneUntilThen) {
    Sim::SetDriverValue("DumpQueueMode", 11);  // a file for each frame
    Sim::SetDriverValue("GL_DumpStart", 2);
    {
        TestWindow window;
        // Taken after the window is made, which may submit something itself.
        const int submissions = Sim::EscapeCount(12);
        glClearColor(0, 1, 0, 1);
        for (int frame = 0; frame < 2; ++frame) {
            // Holds at the start of both frames, so the whole first frame, with its clear, its
            // power messages and its swap, reached the engine with nothing.
            EXPECT_EQ(Sim::EscapeCount(12), submissions);
            glClear(GL_COLOR_BUFFER_BIT);
            Sim::Deliver(window.window, WM_POWERBROADCAST, 0);  // the machine would like to sleep, but doesn't
            Sim::Deliver(window.window, WM_POWERBROADCAST, 2);
            SwapBuffers(window.dc);
        }
        // The second frame did get to the engine, and its clear is on the screen.
        EXPECT_EQ(window.ScreenPixel(9, 9), 0x00FF00u);
    }
    Sim::UnloadDriver();
    // The first frame's file has its heading and no commands, since nothing was submitted; the
    // second one's lists them.
    EXPECT_EQ(ReadFile("f_00001.txt"), "Framecount: 1\n");
    EXPECT_NE(ReadFile("f_00002.txt").find("2D command"), std::string::npos);
}

}  // namespace
