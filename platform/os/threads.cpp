// Threads, their environment blocks and thread-local slots.
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <future>
#include <optional>
#include <set>
#include <system_error>
#include <thread>

#include "os/kernel.h"

// Gives each thread a page that programs read as its environment block, and keeps last errors,
// thread ids and thread-local slots there. A Thread record ties the page to its thread and stands
// in Records while the thread lives: the main thread enters at load, others through the replaced
// _M_start_thread or on first need. TlsAlloc goes through that set under the mutex to clear a slot
// everywhere, while TlsGetValue and TlsSetValue touch the calling thread's record without the
// mutex. CreateThread adds an event that is signalled when the thread has ended.
__thread unsigned char ThreadEnvironmentBlock[0x1000] __attribute__((tls_model("initial-exec"), aligned(16)));

namespace Os {

void (*ThreadNotice)(bool starts);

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
// Programs read these fields by offset. The sums need four-byte pointers: slots9x starts at 0x88
// and takes 64 * 4 = 0x100 bytes, and 0xC88 more lead to 0xE10.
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
    // Doesn't check the range; callers keep the index below SlotCount. Index 70 lands in
    // furtherSlots[6], while index 6 lies in the block, in the array that belongs to the simulated
    // platform.
    void*& Slot(DWORD index) {
        if (index >= BlockSlots) {
            return furtherSlots[index - BlockSlots];
        }
        const bool isNt = System().platformId == VER_PLATFORM_WIN32_NT;
        return isNt ? environment->slotsNt[index] : environment->slots9x[index];
    }
};

// The mutex guards both the set and the taken flags.
struct Records {
    std::mutex mutex;
    std::set<Thread*> threads;
    std::array<bool, SlotCount> slotsTaken{};
};

// Made on first use, because PrepareMainThread may run before ordinary statics exist, and not
// destroyed, because threads may still leave the set while the process exits.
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

// Waits for a TlsAlloc that is walking the set, so that it doesn't write into a record that is
// gone.
Thread::~Thread() {
    std::lock_guard guard(TheRecords().mutex);
    TheRecords().threads.erase(this);
}

Thread& ThisThread() {
    thread_local Thread thread;
    return thread;
}

__attribute__((constructor)) void PrepareMainThread() {
    ThisThread();
}

// Set on the starting thread and read there by _M_start_thread; threads that the body itself
// starts see false and are noticed.
thread_local bool StartsUnnoticed;

// A thread may end in the midst of its work, by pthread_exit.
struct NoticedLife {
    NoticedLife() { ThreadNotice(true); }
    ~NoticedLife() { ThreadNotice(false); }
};

// Signals a thread's end when all that it had is gone, its windows too: keys are destroyed last.
const pthread_key_t EndKey = [] {
    pthread_key_t key;
    pthread_key_create(
        &key, [](void* ended) { Signal(**std::unique_ptr<ObjectPointer>(static_cast<ObjectPointer*>(ended))); });
    return key;
}();

}  // namespace

void RunUnnoticedThread(const std::function<void()>& body) {
    StartsUnnoticed = true;
    std::thread thread(body);
    StartsUnnoticed = false;
    thread.join();
}

}  // namespace Os

using namespace Os;

// Stands before the C++ library's own function: the system tells libraries of every thread, whoever starts it.
void std::thread::_M_start_thread(_State_ptr state, void (*)()) {
    struct Start {
        _State_ptr state;
        bool isNoticed;
    };
    auto run = [](void* argument) -> void* {
        const std::unique_ptr<Start> start(static_cast<Start*>(argument));
        // Comes before the notice, so that the slots exist when ThreadNotice runs and outlive its
        // second call: locals are destroyed before thread_local objects.
        ThisThread();
        std::optional<NoticedLife> life;
        if (start->isNoticed) {
            life.emplace();
        }
        start->state->_M_run();
        return nullptr;
    };
    auto start = std::make_unique<Start>(std::move(state), !StartsUnnoticed);
    if (const int error = pthread_create(&_M_id._M_thread, nullptr, run, start.get())) {
        throw std::system_error(error, std::generic_category());
    }
    // The new thread owns the block by now and may have freed it already; after a failed start the
    // unique_ptr frees it instead.
    start.release();
}

DWORD WINAPI GetLastError(void) {
    return ThisEnvironment().lastError;
}

void WINAPI SetLastError(DWORD error) {
    ThisEnvironment().lastError = error;
}

DWORD WINAPI GetCurrentThreadId(void) {
    // Zero means that the thread has no record yet, as when plain pthread_create started it.
    if (!ThisEnvironment().threadId) {
        ThisThread();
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
        // Set before the program's code runs, so that a pthread_exit within it signals the event
        // too.
        pthread_setspecific(EndKey, new ObjectPointer(ended));
        id.set_value(GetCurrentThreadId());
        start(parameter);
    }).detach();
    // Waits until the thread runs and knows its id, which the caller gets on return.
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
            // TlsFree leaves old values behind, so a reused index is cleared in each registered
            // thread. Later threads start with zeroed slots.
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
    // Null is a valid slot value; the cleared error tells it from a failure.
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
