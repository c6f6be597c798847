// The kernel services of the platform: what programs and the driver rely on.
#include <gtest/gtest.h>
#include <signal.h>
#include <sim.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <iterator>
#include <thread>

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
    Shared* fresh = View(mapping);
    EXPECT_EQ(fresh->values[0], 0);
    EXPECT_EQ(shared->values[0], 7);
    for (Shared* view : {shared, fresh}) {
        UnmapViewOfFile(view);
    }
    for (HANDLE handle : {mapping, mutex, event}) {
        CloseHandle(handle);
    }
}

TEST(Kernel, DISABLED_WaitingProcess) {
    const HANDLE event = CreateEventA(nullptr, TRUE, FALSE, "Shared event");
    raise(SIGSTOP);
    EXPECT_EQ(WaitForSingleObject(event, 10000), WAIT_OBJECT_0);
    CloseHandle(event);
}

// The process that waits stands still while the event is set. It stops itself first: one that still starts can miss a
// stop from outside.
TEST(Kernel, EventsReleaseAllThatWaitWhenTheyAreSet) {
    const HANDLE event = CreateEventA(nullptr, TRUE, FALSE, "Shared event");
    const int process = StartTest("Kernel.DISABLED_WaitingProcess");
    int status = -1;
    while (waitpid(process, &status, WUNTRACED) == process && WIFSTOPPED(status)) {
        SetEvent(event);
        ResetEvent(event);
        kill(process, SIGCONT);
        usleep(1000);
        kill(process, SIGSTOP);
    }
    EXPECT_EQ(status, 0);
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
    CloseHandle(event);
}

TEST(Kernel, ThreadLocalSlotsLieInTheEnvironmentBlock) {
    const auto word = [](size_t offset) {
        return *reinterpret_cast<void**>(reinterpret_cast<char*>(NtCurrentTeb()) + offset);
    };
    int first = 0, second = 0;
    for (const auto& [platform, offset] :
         {std::pair(VER_PLATFORM_WIN32_NT, 0xE10), {VER_PLATFORM_WIN32_WINDOWS, 0x88}}) {
        Sim::SetPlatformId(platform);
        Sim::SetFirstTlsIndex(3);
        const DWORD slot = TlsAlloc();
        EXPECT_EQ(slot, 3u);
        TlsSetValue(slot, &first);
        EXPECT_EQ(word(offset + 4 * slot), &first);
        EXPECT_EQ(word(0x18), NtCurrentTeb());
        Sim::RunThread([&] {
            EXPECT_EQ(word(0x18), NtCurrentTeb());
            EXPECT_EQ(TlsGetValue(slot), nullptr);
            TlsSetValue(slot, &second);
            EXPECT_EQ(word(offset + 4 * slot), &second);
            // A slot that is taken again is empty on every thread.
            TlsFree(slot);
            EXPECT_EQ(TlsAlloc(), slot);
            EXPECT_EQ(TlsGetValue(slot), nullptr);
        });
        EXPECT_EQ(TlsGetValue(slot), nullptr);
        TlsFree(slot);
    }
    Sim::SetFirstTlsIndex(64);
    const DWORD outside = TlsAlloc();
    EXPECT_EQ(outside, 64u);
    TlsSetValue(outside, &first);
    EXPECT_EQ(TlsGetValue(outside), &first);
    TlsFree(outside);
}

TEST(Kernel, ThreadsRunAndSignalTheirEnd) {
    struct Work {
        HANDLE mutex;
        int count;
    } work = {CreateMutexA(nullptr, FALSE, nullptr), 0};
    const auto body = [](void* parameter) WINAPI -> DWORD {
        auto* work = static_cast<Work*>(parameter);
        for (int i = 0; i < 1000; ++i) {
            WaitForSingleObject(work->mutex, INFINITE);
            WaitForSingleObject(work->mutex, INFINITE);
            ++work->count;
            ReleaseMutex(work->mutex);
            ReleaseMutex(work->mutex);
        }
        return 0;
    };
    HANDLE threads[4];
    DWORD ids[4];
    for (int i = 0; i < 4; ++i) {
        threads[i] = CreateThread(nullptr, 0, body, &work, 0, &ids[i]);
        EXPECT_NE(ids[i], GetCurrentThreadId());
    }
    for (const HANDLE thread : threads) {
        EXPECT_EQ(WaitForSingleObject(thread, INFINITE), WAIT_OBJECT_0);
        EXPECT_TRUE(CloseHandle(thread));
        EXPECT_FALSE(CloseHandle(thread));
    }
    EXPECT_EQ(work.count, 4000);
    EXPECT_FALSE(ReleaseMutex(work.mutex));
    CloseHandle(work.mutex);
}

TEST(Kernel, CriticalSectionsAreTakenInOneOrderUnlessWithinAnother) {
    Sim::CollectFaults(true);
    CRITICAL_SECTION outer, left, right;
    for (CRITICAL_SECTION* section : {&outer, &left, &right}) {
        InitializeCriticalSection(section);
    }
    auto enter = [](std::initializer_list<CRITICAL_SECTION*> sections) {
        std::for_each(sections.begin(), sections.end(), EnterCriticalSection);
        std::for_each(sections.begin(), sections.end(), LeaveCriticalSection);
        return Sim::TakeFaults().size();
    };
    EXPECT_EQ(enter({&outer, &left, &right}), 0u);
    EXPECT_EQ(enter({&outer, &right, &left}), 0u);  // one thread at a time
    EXPECT_EQ(enter({&left, &right}), 1u);
    for (CRITICAL_SECTION* section : {&outer, &left, &right}) {
        DeleteCriticalSection(section);
    }
}

// A thread that leaves a section and asks for it again at once comes after the one that waits.
TEST(Kernel, CriticalSectionsGoToThreadsInTheOrderInWhichTheyAsk) {
    CRITICAL_SECTION section;
    InitializeCriticalSection(&section);
    for (int i = 0; i < 20; ++i) {
        EnterCriticalSection(&section);
        const LONG held = section.LockCount;
        bool hadIt = false;
        std::thread other([&] {
            EnterCriticalSection(&section);
            hadIt = true;
            LeaveCriticalSection(&section);
        });
        while (std::atomic_ref(section.LockCount) == held) {  // changes when the other asks
            std::this_thread::yield();
        }
        LeaveCriticalSection(&section);
        EnterCriticalSection(&section);
        EXPECT_TRUE(hadIt);
        LeaveCriticalSection(&section);
        other.join();
    }
    DeleteCriticalSection(&section);
}

TEST(Kernel, CriticalSectionsReportTheirMisuse) {
    Sim::CollectFaults(true);
    CRITICAL_SECTION first, second;
    InitializeCriticalSection(&first);
    InitializeCriticalSection(&second);
    EnterCriticalSection(&first);
    EnterCriticalSection(&first);
    EnterCriticalSection(&second);
    Sim::RunThread([&] { EXPECT_FALSE(TryEnterCriticalSection(&first)); });
    LeaveCriticalSection(&first);
    LeaveCriticalSection(&second);
    Sim::RunThread([&] { EXPECT_FALSE(TryEnterCriticalSection(&first)); });
    LeaveCriticalSection(&first);
    EXPECT_TRUE(Sim::TakeFaults().empty());

    EnterCriticalSection(&second);
    EnterCriticalSection(&first);
    EXPECT_EQ(Sim::TakeFaults().size(), 1u);  // the other order
    LeaveCriticalSection(&second);
    DeleteCriticalSection(&first);
    EXPECT_EQ(Sim::TakeFaults().size(), 1u);  // still held
    DeleteCriticalSection(&second);
    EnterCriticalSection(&second);
    EXPECT_EQ(Sim::TakeFaults().size(), 1u);  // no longer there
}

TEST(Kernel, CallsFailAsAsked) {
    Sim::Fail("GlobalAlloc", 1, 2);
    const HGLOBAL block = GlobalAlloc(GPTR, 100);
    EXPECT_GE(GlobalSize(block), 100u);
    EXPECT_EQ(static_cast<char*>(block)[99], 0);
    EXPECT_EQ(GlobalAlloc(GPTR, 1), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_NOT_ENOUGH_MEMORY);
    EXPECT_EQ(GlobalAlloc(GPTR, 1), nullptr);
    const HGLOBAL last = GlobalAlloc(GPTR, 1);
    EXPECT_NE(last, nullptr);
    EXPECT_EQ(Sim::CallCount("GlobalAlloc"), 4);
    EXPECT_EQ(Sim::Describe(Sim::Open()), "2 global blocks");
    GlobalFree(block);
    GlobalFree(last);

    Sim::Fail("CreateFileA", 0, -1, ERROR_SHARING_VIOLATION);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(CreateFileA("log", GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr), INVALID_HANDLE_VALUE);
        EXPECT_EQ(GetLastError(), ERROR_SHARING_VIOLATION);
    }
    Sim::StopFailing("CreateFileA");
    const HANDLE file = CreateFileA("log", GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr);
    EXPECT_NE(file, INVALID_HANDLE_VALUE);
    EXPECT_EQ(CreateFileA("log", GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr), INVALID_HANDLE_VALUE);
    DWORD written;
    EXPECT_TRUE(WriteFile(file, "text", 4, &written, nullptr));
    CloseHandle(file);
    std::ifstream stream(Sim::MachineFolder() + "/log");
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(stream), {}), "text");
}

TEST(Kernel, RegistryAnswers) {
    const auto query = [](const char* key, const char* name, std::string* data, REGSAM access = KEY_READ) {
        HKEY open;
        LSTATUS status = RegOpenKeyExA(HKEY_LOCAL_MACHINE, key, 0, access, &open);
        if (status == ERROR_SUCCESS) {
            DWORD type, size = data->size();
            status = RegQueryValueExA(open, name, nullptr, &type, reinterpret_cast<BYTE*>(data->data()), &size);
            data->resize(size);
            RegCloseKey(open);
        }
        return status;
    };
    std::string path(255, 0);
    EXPECT_EQ(query("HARDWARE\\DEVICEMAP\\VIDEO", "\\Device\\Video0", &path), ERROR_SUCCESS);
    EXPECT_EQ(path, std::string("\\Registry\\Machine\\") + Sim::DriverKey + '\0');
    const char* key = path.c_str() + 18;

    std::string value(4, 0);
    EXPECT_EQ(query(key, "Vyn.3D.NumTex", &value), ERROR_FILE_NOT_FOUND);
    value.resize(4);
    Sim::SetDriverValue("NumTex", 3);
    EXPECT_EQ(query(key, "vyn.3d.numtex", &value), ERROR_SUCCESS);
    EXPECT_EQ(value, std::string("\3\0\0\0", 4));
    value.resize(2);
    EXPECT_EQ(query(key, "Vyn.3D.NumTex", &value), ERROR_MORE_DATA);
    EXPECT_EQ(value.size(), 4u);
    EXPECT_EQ(Sim::KeyOpenCount(Sim::DriverKey), 3);

    Sim::SetOrdinaryUser(true);
    EXPECT_EQ(query(key, "Vyn.3D.NumTex", &value, KEY_ALL_ACCESS), ERROR_ACCESS_DENIED);
    EXPECT_EQ(query(key, "Vyn.3D.NumTex", &value, KEY_QUERY_VALUE), ERROR_SUCCESS);
    Sim::RemoveRegistryKey(Sim::DriverKey);
    EXPECT_EQ(query(key, "Vyn.3D.NumTex", &value), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(query("..\\..", "", &value), ERROR_FILE_NOT_FOUND);
}

TEST(Kernel, LibrariesAndMemory) {
    const HMODULE kernel = LoadLibraryA("KERNEL32");
    const auto isWow64 = reinterpret_cast<BOOL(WINAPI*)(HANDLE, BOOL*)>(
        reinterpret_cast<void*>(GetProcAddress(kernel, "IsWow64Process")));
    ASSERT_NE(isWow64, nullptr);
    BOOL answer = FALSE;
    Sim::SetWow64(true);
    EXPECT_TRUE(isWow64(GetCurrentProcess(), &answer) && answer);
    EXPECT_EQ(GetProcAddress(kernel, "NoSuchFunction"), nullptr);
    EXPECT_TRUE(FreeLibrary(kernel));
    EXPECT_EQ(LoadLibraryA("nosuch.dll"), nullptr);
    EXPECT_NE(GetModuleHandleA(nullptr), nullptr);

    auto* code = static_cast<BYTE*>(VirtualAlloc(nullptr, 0x3000, MEM_RESERVE, PAGE_READWRITE));
    ASSERT_EQ(VirtualAlloc(code + 0x1000, 1, MEM_COMMIT, PAGE_READWRITE), code + 0x1000);
    const BYTE returnSeven[] = {0xB8, 7, 0, 0, 0, 0xC3};
    memcpy(code + 0x1000, returnSeven, sizeof returnSeven);
    DWORD former;
    EXPECT_FALSE(VirtualProtect(code + 0x1000, 0x1000, PAGE_EXECUTE_READWRITE, &former));
    EXPECT_TRUE(VirtualProtect(code + 0x1000, 0x1000, PAGE_EXECUTE_READ, &former));
    EXPECT_TRUE(FlushInstructionCache(GetCurrentProcess(), code + 0x1000, 0x1000));
    EXPECT_EQ(former, DWORD{PAGE_READWRITE});
    EXPECT_EQ(reinterpret_cast<int (*)()>(code + 0x1000)(), 7);
    EXPECT_FALSE(VirtualProtect(code + 0x2000, 0x1001, PAGE_READWRITE, &former));
    EXPECT_EQ(Sim::Open().virtualBlocks, 1);
    EXPECT_TRUE(VirtualFree(code, 0, MEM_RELEASE));
    EXPECT_EQ(Sim::Open().virtualBlocks, 0);
    EXPECT_FALSE(VirtualFree(code, 0, MEM_RELEASE));
}

TEST(Kernel, SleepMovesTheClockAndRunsTheTest) {
    std::vector<DWORD> sleeps;
    Sim::OnSleep([&](DWORD milliseconds) { sleeps.push_back(milliseconds + GetTickCount()); });
    const DWORD start = GetTickCount();
    Sleep(100);
    Sleep(0);
    EXPECT_EQ(sleeps, (std::vector<DWORD>{start + 100, start + 100}));
    EXPECT_EQ(GetTickCount(), start + 100);
    OutputDebugStringA("one\n");
    OutputDebugStringA("two");
    EXPECT_EQ(Sim::DebugOutput(), "one\ntwo");
}
