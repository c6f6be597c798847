// Version, time, the end of the process and what it tells a debugger.
#include <sched.h>
#include <unistd.h>

#include <cstdio>
#include <utility>

#include "os/kernel.h"

namespace Os {

std::atomic<bool> ProcessEnds;

void (*WaitHook)();

void Wait() {
    WaitHook();
}

void AdvanceClock(DWORD milliseconds) {
    // Multiplied in 64 bits, since 5000000 ms would already overflow 32 bits as microseconds.
    System().microseconds += 1000ull * milliseconds;
}

namespace {

// The mutex guards both members. It must not be held while the callback runs, because the callback
// may call functions here that take it.
struct Records {
    std::mutex mutex;
    std::function<void(DWORD)> onSleep;
    std::string debugOutput;
};

Records& TheRecords() {
    static Records& records = *new Records;
    return records;
}

// Looking at the clock takes a microsecond, so that a program that waits for it without a Sleep gets on.
uint64_t LookAtClock() {
    // Gives the time before the step. A loop that does nothing but call GetTickCount sees it rise
    // by 1 after about 1000 calls.
    return System().microseconds++;
}

}  // namespace

}  // namespace Os

using namespace Os;

BOOL WINAPI GetVersionExA(LPOSVERSIONINFOA version) {
    if (FailsWith("GetVersionExA", ERROR_INSUFFICIENT_BUFFER)) {
        return FALSE;
    }
    // The caller must fill in the structure's size beforehand; too small a one is refused before
    // anything is written.
    if (version->dwOSVersionInfoSize < sizeof *version) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return FALSE;
    }
    const DWORD platform = System().platformId;
    // NT reports itself as 5.1, which is Windows XP, and other platforms as 4.10, which is Windows
    // 98.
    const bool isNt = platform == VER_PLATFORM_WIN32_NT;
    version->dwMajorVersion = isNt ? 5 : 4;
    version->dwMinorVersion = isNt ? 1 : 10;
    version->dwBuildNumber = isNt ? 2600 : 2222;
    version->dwPlatformId = platform;
    snprintf(version->szCSDVersion, sizeof version->szCSDVersion, "%s", isNt ? "Service Pack 2" : " A ");
    return TRUE;
}

HANDLE WINAPI GetCurrentProcess(void) {
    return INVALID_HANDLE_VALUE;
}

DWORD WINAPI GetCurrentProcessId(void) {
    return static_cast<DWORD>(getpid());
}

void WINAPI ExitProcess(UINT code) {
    // Set before exit, which runs exit handlers and static destructors, so that they can tell the
    // process is ending.
    Os::ProcessEnds = true;
    exit(static_cast<int>(code));
}

void WINAPI Sleep(DWORD milliseconds) {
    Records& records = TheRecords();
    std::function<void(DWORD)> callback;
    {
        std::lock_guard guard(records.mutex);
        // Copied, so that another thread may replace the callback while this one runs it.
        callback = records.onSleep;
    }
    if (callback) {
        callback(milliseconds);
    }
    Wait();
    // The clock moves only after the callback and the card's work, which still see the time at
    // which the sleep began.
    AdvanceClock(milliseconds);
    if (milliseconds) {
        // The real pause is the same for any length, so long sleeps cost a test hardly any time.
        usleep(20);  // threads and processes that this one waits for need real time
    } else {
        sched_yield();
    }
}

DWORD WINAPI GetTickCount(void) {
    // The cast lets the count wrap to 0 after 2^32 ms, about 49.7 days.
    return static_cast<DWORD>(LookAtClock() / 1000);
}

BOOL WINAPI QueryPerformanceCounter(LARGE_INTEGER* count) {
    count->QuadPart = static_cast<LONGLONG>(LookAtClock());
    return TRUE;
}

BOOL WINAPI QueryPerformanceFrequency(LARGE_INTEGER* frequency) {
    // One count is one microsecond, matching what QueryPerformanceCounter returns.
    frequency->QuadPart = 1000000;
    return TRUE;
}

void WINAPI OutputDebugStringA(LPCSTR text) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    records.debugOutput += text ? text : "";
}

int WINAPI lstrcmpiA(LPCSTR first, LPCSTR second) {
    if (!first || !second) {
        // Null sorts before any string and equals null: a null first argument gives 0 - 1 = -1.
        return (first != nullptr) - (second != nullptr);
    }
    return strcasecmp(first, second);
}

std::string Sim::DebugOutput() {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    return records.debugOutput;
}

void Sim::ClearDebugOutput() {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    records.debugOutput.clear();
}

uint32_t Sim::Clock() {
    // Reads the clock without moving it, so a test can look without changing what the program
    // sees.
    return static_cast<uint32_t>(System().microseconds / 1000);
}

void Sim::OnSleep(std::function<void(DWORD)> callback) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    // Replaces the earlier callback; an empty function turns it off.
    records.onSleep = std::move(callback);
}

void Sim::SetPlatformId(DWORD id) {
    System().platformId = id;
}

void Sim::SetWow64(bool on) {
    System().wow64 = on;
}

void Sim::SetFirstTlsIndex(DWORD index) {
    System().firstTlsIndex = index;
}

void Sim::SetOrdinaryUser(bool on) {
    // Makes RegOpenKeyExA refuse any access beyond reading.
    System().ordinaryUser = on;
}
