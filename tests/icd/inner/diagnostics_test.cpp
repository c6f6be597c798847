/*
 * Checks where the driver's messages go. ReadErrorLogLevel has to run first, as the level it reads
 * decides between the debugger and a file, and the file is made only when a message needs it.
 */
#include <gtest/gtest.h>
#include <sim.h>

#include <fstream>

#include "icd/diagnostics.h"

namespace {

std::string LogFile() {
    std::ifstream file("OGLError.txt");
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(ErrorLog, GoesToTheDebuggerWithoutALevel) {
    setenv("__GL_ERROR_LOG", "0", 1);
    Sim::SetRegistryValue("Software\\Generic\\OpenGL", "ErrorLog", 1);  // the environment comes first
    ReadErrorLogLevel();
    ReportSystemError("wglDeleteContext", 6);
    EXPECT_EQ(Sim::DebugOutput(), "WGL Message:System Error: (6):wglDeleteContext\n");
    EXPECT_EQ(GetLastError(), 0xC0070006);
    // Only the low half of the code reaches the last error, here 0, while the text shows it whole.
    ReportSystemError("wglDeleteContext", static_cast<int32_t>(0xC0000000));
    EXPECT_EQ(GetLastError(), 0xC0070000);
    EXPECT_NE(Sim::DebugOutput().find("(-1073741824)"), std::string::npos);
    EXPECT_FALSE(std::ifstream("OGLError.txt"));
}

TEST(ErrorLog, GoesToAFileWithALevel) {
    Sim::SetRegistryValue("Software\\Generic\\OpenGL", "ErrorLog", 1);
    Sim::SetOrdinaryUser(true);
    ReadErrorLogLevel();
    Sim::Fail("CreateFileA");
    WglMessage("one");  // the file can't be made: the next message tries again
    EXPECT_EQ(Sim::DebugOutput(), "WGL Message:one\n");
    Sim::ClearDebugOutput();
    WglMessage("two");
    OglErrorMessage("three");
    // Of the 400 characters 246 are kept, and the line still gets its end.
    WglMessage(std::string(400, 'x').c_str());
    // With a file the WGL messages go there alone, the OGL one to both.
    EXPECT_EQ(Sim::DebugOutput(), "OGL ERR:three\n");
    EXPECT_EQ(LogFile(), "WGL Message:two\nOGL ERR:three\nWGL Message:" + std::string(246, 'x') + "\n");
    CloseErrorLog();
}

}  // namespace
