// The kernel services of the platform: what programs and the driver rely on.
#include <gtest/gtest.h>
#include <sim.h>

#include <filesystem>
#include <fstream>

namespace {

struct Shared {
    LONG values[4];
};

// Tests that run in two processes start their own program with one test and an argument for it in the environment.
int StartTest(const char* test) {
    return Sim::StartProcess({"--gtest_also_run_disabled_tests", std::string("--gtest_filter=") + test});
}

Shared* View(HANDLE mapping) {
    return static_cast<Shared*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0));
}

HANDLE CreateShared(DWORD* error) {
    const HANDLE mapping =
        CreateFileMappingA(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, sizeof(Shared), "Shared block");
    *error = GetLastError();
    return mapping;
}

}  // namespace

TEST(Kernel, DISABLED_OtherProcess) {
    const HANDLE mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, "Shared block");
    ASSERT_NE(mapping, nullptr);
    Shared* shared = View(mapping);
    EXPECT_EQ(InterlockedExchange(&shared->values[0], 7), 5);
    const HANDLE mutex = OpenMutexA(SYNCHRONIZE, FALSE, "Shared mutex");
    EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_TIMEOUT);
    const HANDLE event = CreateEventA(nullptr, FALSE, FALSE, "Shared event");
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    SetEvent(event);
    EXPECT_EQ(WaitForSingleObject(mutex, INFINITE), WAIT_OBJECT_0);
    shared->values[1] = 9;
    Sleep(40);
    SetEvent(event);
    abort();  // with everything held and open
}

TEST(Kernel, ProcessesShareNamedObjects) {
    DWORD error;
    HANDLE mapping = CreateShared(&error);
    EXPECT_EQ(error, ERROR_SUCCESS);
    Shared* shared = View(mapping);
    EXPECT_EQ(shared->values[0], 0);
    shared->values[0] = 5;
    const HANDLE mutex = CreateMutexA(nullptr, TRUE, "Shared mutex");
    const HANDLE event = CreateEventA(nullptr, FALSE, FALSE, "Shared event");

    const int process = StartTest("Kernel.DISABLED_OtherProcess");
    EXPECT_EQ(WaitForSingleObject(event, INFINITE), WAIT_OBJECT_0);
    EXPECT_EQ(shared->values[0], 7);
    EXPECT_EQ(shared->values[1], 0);
    EXPECT_TRUE(ReleaseMutex(mutex));
    EXPECT_EQ(WaitForSingleObject(event, INFINITE), WAIT_OBJECT_0);
    EXPECT_EQ(shared->values[1], 9);
    EXPECT_EQ(Sim::Clock(), 40u);

    // The mapping lives on with this process's handle, and ends with it.
    EXPECT_EQ(Sim::WaitProcess(process), 128 + 6);
    EXPECT_EQ(WaitForSingleObject(mutex, INFINITE), WAIT_ABANDONED);
    const HANDLE second = CreateShared(&error);
    EXPECT_EQ(error, ERROR_ALREADY_EXISTS);
    CloseHandle(second);
    CloseHandle(mapping);
    EXPECT_EQ(OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, "Shared block"), nullptr);
    mapping = CreateShared(&error);
    EXPECT_EQ(error, ERROR_SUCCESS);
    EXPECT_EQ(View(mapping)->values[0], 0);
    EXPECT_EQ(shared->values[0], 7);
}
