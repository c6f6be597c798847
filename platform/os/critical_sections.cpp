// Critical sections: recursive locks of one process that watch the order in which threads take them.
#include <algorithm>
#include <map>
#include <utility>

#include "os/kernel.h"

// A section keeps in LockCount 0 when free, 1 when held and 2 when threads wait for it; in DebugInfo its serial number.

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

static bool TryToTake(CRITICAL_SECTION* section) {
    LONG free = 0;
    return std::atomic_ref(section->LockCount).compare_exchange_strong(free, 1);
}

[[gnu::noinline]] static void WaitFor(CRITICAL_SECTION* section) {
    while (std::atomic_ref(section->LockCount).exchange(2)) {
        WaitForChange(&section->LockCount, 2, 1000);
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
    if (!TryToTake(section)) {
        WaitFor(section);
    }
    SetOwner(section);
}

BOOL WINAPI TryEnterCriticalSection(LPCRITICAL_SECTION section) {
    if (TakeAgain(section)) {
        return TRUE;
    }
    if (!TryToTake(section)) {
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
    if (std::atomic_ref(section->LockCount).exchange(0) == 2) {
        WakeAll(&section->LockCount);
    }
}

void WINAPI DeleteCriticalSection(LPCRITICAL_SECTION section) {
    if (!SerialOf(section)) {
        ReportFault("a critical section that is not initialised is deleted");
        return;
    }
    if (section->LockCount && !ProcessEnds) {  // ExitProcess may be called with locks held
        ReportFault("a critical section is deleted while a thread holds it");
    }
    *section = {};
    --Counts.criticalSections;
}
