// Threads, their environment blocks and thread-local slots.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <future>
#include <set>
#include <thread>

#include "os/kernel.h"

__thread unsigned char ThreadEnvironmentBlock[0x1000] __attribute__((tls_model("initial-exec"), aligned(16)));

namespace Os {

void (*ThreadNotice)(bool starts, bool releaseContext);

namespace {

constexpr DWORD BlockSlots = 64, SlotCount = 128;

// The environment block as programs find it.
struct Environment {
    char unused1[0x18];
    Environment* self;
    char unused2[8];
    DWORD threadId;
    char unused3[0xC];
    DWORD lastError;
    char unused4[0x50];
    void* slots9x[BlockSlots];
    char unused5[0xC88];
    void* slotsNt[BlockSlots];
};
static_assert(offsetof(Environment, self) == 0x18 && offsetof(Environment, threadId) == 0x24 &&
              offsetof(Environment, lastError) == 0x34 && offsetof(Environment, slots9x) == 0x88 &&
              offsetof(Environment, slotsNt) == 0xE10 && sizeof(Environment) <= sizeof ThreadEnvironmentBlock);

Environment& ThisEnvironment() {
    return *reinterpret_cast<Environment*>(ThreadEnvironmentBlock);
}

struct Thread {
    Environment* environment;
    std::array<void*, SlotCount - BlockSlots> furtherSlots{};  // those that the block has no room for

    Thread();
    ~Thread();
    void*& Slot(DWORD index) {
        if (index >= BlockSlots) {
            return furtherSlots[index - BlockSlots];
        }
        const bool isNt = System().platformId == VER_PLATFORM_WIN32_NT;
        return isNt ? environment->slotsNt[index] : environment->slots9x[index];
    }
};

struct Records {
    std::mutex mutex;
    std::set<Thread*> threads;
    std::array<bool, SlotCount> slotsTaken{};
};

Records& TheRecords() {
    static Records& records = *new Records;
    return records;
}

Thread::Thread() : environment(&ThisEnvironment()) {
    environment->self = environment;
    environment->threadId = static_cast<DWORD>(gettid());
    std::lock_guard guard(TheRecords().mutex);
    TheRecords().threads.insert(this);
}

Thread::~Thread() {
    std::lock_guard guard(TheRecords().mutex);
    TheRecords().threads.erase(this);
}

Thread& ThisThread() {
    thread_local Thread thread;
    return thread;
}

__attribute__((constructor)) void PrepareMainThread() {
    PrepareThread();
}

}  // namespace

void PrepareThread() {
    ThisThread();
}

}  // namespace Os

using namespace Os;

DWORD WINAPI GetLastError(void) {
    return ThisEnvironment().lastError;
}

void WINAPI SetLastError(DWORD error) {
    ThisEnvironment().lastError = error;
}

DWORD WINAPI GetCurrentThreadId(void) {
    if (!ThisEnvironment().threadId) {
        PrepareThread();
    }
    return ThisEnvironment().threadId;
}

HANDLE WINAPI CreateThread(LPSECURITY_ATTRIBUTES security, SIZE_T stackSize, LPTHREAD_START_ROUTINE start,
                           LPVOID parameter, DWORD flags, LPDWORD threadId) {
    if (FailsWith("CreateThread", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    const WaitState running = {0, 0, TRUE};
    const ObjectPointer ended = OpenObject(KernelObject::Event, nullptr, sizeof running, &running);
    if (!ended) {
        return nullptr;
    }
    std::promise<DWORD> id;
    std::future<DWORD> started = id.get_future();
    std::thread([=, id = std::move(id)]() mutable {
        id.set_value(GetCurrentThreadId());
        ThreadNotice(true, true);
        start(parameter);
        ThreadNotice(false, true);
        Signal(*ended);
    }).detach();
    const DWORD newId = started.get();
    if (threadId) {
        *threadId = newId;
    }
    return AddHandle(ended);
}

DWORD WINAPI TlsAlloc(void) {
    if (FailsWith("TlsAlloc", ERROR_NO_SYSTEM_RESOURCES)) {
        return TLS_OUT_OF_INDEXES;
    }
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    for (DWORD index = System().firstTlsIndex; index < SlotCount; ++index) {
        if (!records.slotsTaken[index]) {
            records.slotsTaken[index] = true;
            for (Thread* thread : records.threads) {
                thread->Slot(index) = nullptr;
            }
            ++Counts.tlsSlots;
            return index;
        }
    }
    SetLastError(ERROR_NO_SYSTEM_RESOURCES);
    return TLS_OUT_OF_INDEXES;
}

BOOL WINAPI TlsFree(DWORD index) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    if (index >= SlotCount || !records.slotsTaken[index]) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    records.slotsTaken[index] = false;
    --Counts.tlsSlots;
    return TRUE;
}

LPVOID WINAPI TlsGetValue(DWORD index) {
    if (index >= SlotCount) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    SetLastError(ERROR_SUCCESS);
    return ThisThread().Slot(index);
}

BOOL WINAPI TlsSetValue(DWORD index, LPVOID value) {
    if (FailsWith("TlsSetValue", ERROR_INVALID_PARAMETER)) {
        return FALSE;
    }
    if (index >= SlotCount) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    ThisThread().Slot(index) = value;
    return TRUE;
}
