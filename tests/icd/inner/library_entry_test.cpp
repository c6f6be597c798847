// The library's start under failing system functions, and what its message hook does for the whole process.
#include <gtest/gtest.h>
#include <sim.h>

#include "device/device.h"
#include "icd/exports.h"
#include "icd/threads.h"

namespace {

BOOL Notify(DWORD reason) {
    return DllMain(GetModuleHandleA(nullptr), reason, nullptr);
}

TEST(LibraryEntry, UndoesAFailedStart) {
    const struct {
        const char* function;
        int skip;
    } failures[] = {
        {"GetVersionExA", 0}, {"TlsAlloc", 0},          {"TlsAlloc", 1},     {"GlobalAlloc", 0},
        {"GlobalAlloc", 1},   {"SetWindowsHookExA", 0}, {"LoadLibraryA", 0},
    };
    Sim::OpenObjects before = Sim::Open();
    for (auto [function, skip] : failures) {
        SCOPED_TRACE(std::string(function) + " after " + std::to_string(skip));
        Sim::Fail(function, skip);
        EXPECT_FALSE(Notify(DLL_PROCESS_ATTACH));
        Sim::StopFailing(function);
        // The system sends this after a refused load.
        EXPECT_TRUE(Notify(DLL_PROCESS_DETACH));
        EXPECT_EQ(Sim::Open(), before) << Sim::Describe(Sim::Open());
    }
    EXPECT_TRUE(Notify(DLL_PROCESS_ATTACH));
    EXPECT_TRUE(Notify(DLL_PROCESS_DETACH));
    EXPECT_EQ(Sim::Open(), before) << Sim::Describe(Sim::Open());
}

// The thread environment block holds 64 slots, at another place on the 9x family.
TEST(LibraryEntry, NeedsSlotsThatItCanReadItself) {
    for (DWORD platform : {VER_PLATFORM_WIN32_NT, VER_PLATFORM_WIN32_WINDOWS}) {
        Sim::SetPlatformId(platform);
        Sim::SetFirstTlsIndex(63);
        EXPECT_FALSE(Notify(DLL_PROCESS_ATTACH));
        Sim::SetFirstTlsIndex(62);
        ASSERT_TRUE(Notify(DLL_PROCESS_ATTACH));
        EXPECT_EQ(GetCurrentContext(), NullContext);
        EXPECT_EQ(TlsGetValue(62), NullContext);
        EXPECT_TRUE(Notify(DLL_PROCESS_DETACH));
    }
}

TEST(LibraryEntry, HoldsSubmissionWhileTheMachineSleeps) {
    ASSERT_TRUE(Notify(DLL_PROCESS_ATTACH));
    const struct {
        WPARAM event;
        bool submissionOn;
    } events[] = {
        {PBT_APMQUERYSUSPEND, false},      {PBT_APMRESUMECRITICAL, true},     {PBT_APMQUERYSTANDBY, false},
        {PBT_APMRESUMESTANDBY, true},      {PBT_APMSTANDBY, false},           {PBT_APMRESUMESUSPEND, true},
        {PBT_APMSUSPEND, false},           {PBT_APMQUERYSUSPENDFAILED, true}, {PBT_APMQUERYSTANDBY, false},
        {PBT_APMQUERYSTANDBYFAILED, true}, {PBT_APMQUERYSUSPEND, false},      {9, false},
    };
    for (auto [event, submissionOn] : events) {
        CWPSTRUCT message = {0, event, WM_POWERBROADCAST, nullptr};
        WindowHookProc(HC_ACTION, 0, reinterpret_cast<LPARAM>(&message));
        EXPECT_EQ(SubmissionOn, submissionOn) << event;
    }
    // A negative code is for other hooks only.
    CWPSTRUCT resume = {0, PBT_APMRESUMESUSPEND, WM_POWERBROADCAST, nullptr};
    WindowHookProc(-1, 0, reinterpret_cast<LPARAM>(&resume));
    EXPECT_FALSE(SubmissionOn);
    // A message may still come when the thread has left the library.
    EXPECT_TRUE(Notify(DLL_THREAD_DETACH));
    CWPSTRUCT message = {0, 0, WM_PAINT, nullptr};
    EXPECT_EQ(WindowHookProc(HC_ACTION, 0, reinterpret_cast<LPARAM>(&message)), 0);
    EXPECT_TRUE(Notify(DLL_THREAD_DETACH));
    EXPECT_TRUE(Notify(DLL_PROCESS_DETACH));
}

}  // namespace
