// Critical sections: recursive locks of one process that watch the order in which threads take them.
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <utility>

#include "os/kernel.h"

// Threads get a section in the order in which they ask for it: one that leaves it and asks again at once comes last.
// The lower half of LockCount counts those that hold it or wait, the upper half says whose turn it is. Both change in
// one step when a thread leaves, since the next one may free the section. DebugInfo has its serial number.

namespace Os {

namespace {

struct HeldSections {
    uintptr_t serials[32];
    size_t count;
};
thread_local HeldSections Held;

struct Orders {
    std::mutex mutex;
    // The second section was entered while the first was held, and always within these others.
    std::map<std::pair<uintptr_t, uintptr_t>, std::vector<uintptr_t>> taken;
};

Orders& TheOrders() {
    static Orders& orders = *new Orders;
    return orders;
}

uintptr_t SerialOf(const CRITICAL_SECTION* section) {
    return reinterpret_cast<uintptr_t>(section->DebugInfo);
}

uint16_t ThreadsIn(LONG lockCount) {
    return static_cast<uint16_t>(lockCount);
}

uint16_t TurnIn(LONG lockCount) {
    return static_cast<uint16_t>(lockCount >> 16);
}

HANDLE ThisOwner() {
    return &Held;  // of each thread its own
}

inline bool TakeAgain(CRITICAL_SECTION* section) {
    if (!SerialOf(section)) {
        ReportFault("a critical section that is not initialised is entered");
    }
    if (std::atomic_ref(section->OwningThread).load(std::memory_order_relaxed) != ThisOwner()) {
        return false;
    }
    ++section->RecursionCount;
    return true;
}

void SetOwner(CRITICAL_SECTION* section) {
    std::atomic_ref(section->OwningThread).store(ThisOwner(), std::memory_order_relaxed);
    section->RecursionCount = 1;
    if (Held.count < std::size(Held.serials)) {
        Held.serials[Held.count++] = SerialOf(section);
    }
}

// For sections that are left in another order than the opposite one.
[[gnu::noinline]] void Forget(uintptr_t serial) {
    uintptr_t* end = Held.serials + Held.count;
    Held.count = static_cast<size_t>(std::remove(Held.serials, end, serial) - Held.serials);
}

// Two threads that take two sections in opposite orders can stop each other for good, unless both do so within a third.
[[gnu::noinline]] void CheckOrder(uintptr_t serial) {
    Orders& orders = TheOrders();
    bool isWrong = false;
    {
        std::lock_guard guard(orders.mutex);
        for (size_t i = 0; i < Held.count; ++i) {
            const uintptr_t *outer = Held.serials, *held = Held.serials + i;
            std::vector<uintptr_t>& within = orders.taken.try_emplace({*held, serial}, outer, held).first->second;
            std::erase_if(within, [&](uintptr_t other) { return std::find(outer, held, other) == held; });
            const auto opposite = orders.taken.find({serial, *held});
            isWrong |= opposite != orders.taken.end() &&
                       std::find_first_of(within.begin(), within.end(), opposite->second.begin(),
                                          opposite->second.end()) == within.end();
        }
    }
    if (isWrong) {
        ReportFault("two critical sections are entered in both orders");
    }
}

}  // namespace

}  // namespace Os

using namespace Os;

void WINAPI InitializeCriticalSection(LPCRITICAL_SECTION section) {
    static std::atomic<uintptr_t> lastSerial;
    *section = {};
    section->DebugInfo = reinterpret_cast<void*>(++lastSerial);
    ++Counts.criticalSections;
}

// Sleeps for a turn, or wakes who does. Turns share 32 bits, so that hardly a thread is woken for nothing.
static void CallFutex(CRITICAL_SECTION* section, int operation, int value, uint16_t turn) {
    syscall(SYS_futex, &section->LockCount, operation, value, nullptr, nullptr, 1u << turn % 32);
}

[[gnu::noinline]] static void WaitFor(CRITICAL_SECTION* section, uint16_t turn) {
    const std::atomic_ref lockCount(section->LockCount);
    for (LONG seen = lockCount; TurnIn(seen) != turn; seen = lockCount) {
        CallFutex(section, FUTEX_WAIT_BITSET, seen, turn);
    }
}

// Programs count on a free one costing next to nothing.
void WINAPI EnterCriticalSection(LPCRITICAL_SECTION section) {
    if (TakeAgain(section)) {
        return;
    }
    if (Held.count) {
        CheckOrder(SerialOf(section));
    }
    const LONG found = std::atomic_ref(section->LockCount)++;
    if (ThreadsIn(found)) {
        WaitFor(section, TurnIn(found) + ThreadsIn(found));
    }
    SetOwner(section);
}

BOOL WINAPI TryEnterCriticalSection(LPCRITICAL_SECTION section) {
    if (TakeAgain(section)) {
        return TRUE;
    }
    const std::atomic_ref lockCount(section->LockCount);
    LONG found = lockCount;
    if (ThreadsIn(found) || !lockCount.compare_exchange_strong(found, found + 1)) {
        return FALSE;
    }
    SetOwner(section);
    return TRUE;
}

void WINAPI LeaveCriticalSection(LPCRITICAL_SECTION section) {
    if (section->OwningThread != ThisOwner()) {
        ReportFault("a critical section is left by a thread that does not hold it");
        return;
    }
    if (--section->RecursionCount) {
        return;
    }
    if (Held.count && Held.serials[Held.count - 1] == SerialOf(section)) {
        --Held.count;
    } else {
        Forget(SerialOf(section));
    }
    std::atomic_ref(section->OwningThread).store(nullptr, std::memory_order_relaxed);
    const LONG found = std::atomic_ref(section->LockCount).fetch_add(0x10000 - 1);  // the next turn, a thread less
    if (ThreadsIn(found) > 1) {
        CallFutex(section, FUTEX_WAKE_BITSET, INT32_MAX, TurnIn(found) + 1);
    }
}

void WINAPI DeleteCriticalSection(LPCRITICAL_SECTION section) {
    if (!SerialOf(section)) {
        ReportFault("a critical section that is not initialised is deleted");
        return;
    }
    if (ThreadsIn(section->LockCount) && !ProcessEnds) {  // ExitProcess may be called with locks held
        ReportFault("a critical section is deleted while a thread holds it");
    }
    *section = {};
    --Counts.criticalSections;
}
