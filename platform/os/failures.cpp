// Calls that fail on request, counts of what is open, and the faults that the strict parts report.
#include <cstdio>
#include <map>
#include <utility>

#include "os/os.h"

namespace Os {

// Decides for each simulated call whether it fails, and keeps the counts and faults that can be
// asked for afterwards. The Sim functions write settings into a record found by name; a call
// reaches the same record through Fails, FailsWith or MethodFails. These go through a table keyed
// by the addresses of the name literals, so that after the first call from a place no string is
// built and no lock is needed to find the record. One mutex guards the rest of the settings and
// the list of faults.
Counters Counts;

namespace {

struct Function {
    // Atomic because MethodFails uses both before it takes the mutex. A times of 0 means no
    // failures, a positive one is counted down, and a negative one never runs out.
    std::atomic<int> calls = 0, times = 0;
    int skip = 0;
    long error = 0;
    std::function<void()> before;  // happens in place of a failure
};

// Used until the last moment of the process, so none of it is ever destroyed.
struct Records {
    std::mutex mutex;
    // Entries are never erased and a map does not move them, so references to a Function stay good
    // after the mutex is released.
    std::map<std::string, Function, std::less<>> functions;
    bool collecting = false;
    std::vector<std::string> faults;
};

Records& TheRecords() {
    static Records& records = *new Records;
    return records;
}

// The caller holds the mutex. A missing name is added, so a failure can be set before the function
// is first called.
Function& Find(Records& records, std::string_view name) {
    const auto found = records.functions.find(name);
    return found != records.functions.end() ? found->second : records.functions[std::string(name)];
}

// The names come from literals: each pair of addresses is looked up once.
struct Place {
    // Compared as addresses, not as text. Equal names at two addresses take two places but share
    // one Function, since Find goes by the text.
    const char *interface, *name;
    Function* function;
};
// Slots are filled and never emptied. There must be no more than 1024 different pairs, or the
// search for another would not end.
std::atomic<const Place*> Places[1024];

Function& FindPlace(const char* interface, const char* name) {
    const uintptr_t hash = reinterpret_cast<uintptr_t>(interface) + reinterpret_cast<uintptr_t>(name);
    // Tries slot after slot from the hash on: 5000 starts at 5000 % 1024 = 904, then 905, and
    // after 1023 comes 0.
    for (size_t i = hash;; ++i) {
        std::atomic<const Place*>& slot = Places[i % std::size(Places)];
        const Place* place = slot.load(std::memory_order_acquire);
        if (!place) {
            Records& records = TheRecords();
            std::lock_guard guard(records.mutex);
            // Read again under the mutex, as another thread may have filled the slot meanwhile,
            // perhaps with another pair; then the comparison below sends the search on.
            place = slot;
            if (!place) {  // nor did another thread just fill it
                // A method is filed as "Interface::name", a plain function under its name alone.
                // Sim::Fail needs the same text.
                Function& function = Find(records, interface ? std::string(interface) + "::" + name : name);
                slot = place = new Place{interface, name, &function};
            }
        }
        if (place->interface == interface && place->name == name) {
            return *place->function;
        }
    }
}

}  // namespace

bool MethodFails(const char* interface, const char* name, long* error) {
    Function& function = FindPlace(interface, name);
    ++function.calls;
    // The usual way out, without the mutex. The call has been counted by then, whether it fails or
    // not.
    if (!function.times) {
        return false;
    }
    std::unique_lock guard(TheRecords().mutex);
    // With skip 2 and times 1, the first two calls pass, the third fails and brings times to 0,
    // and the fourth leaves above.
    if (function.skip > 0) {
        --function.skip;
        return false;
    }
    if (function.times > 0) {
        --function.times;
    }
    // Taken out of the record, so it runs once. The mutex is released first, because the event may
    // itself make simulated calls or change settings, which would lock it again.
    if (const auto before = std::exchange(function.before, nullptr)) {
        guard.unlock();
        before();
        return false;
    }
    // An error of 0 leaves the caller's own default in place.
    if (error && function.error) {
        *error = function.error;
    }
    return true;
}

bool Fails(const char* name, long* error) {
    return MethodFails(nullptr, name, error);
}

bool FailsWith(const char* function, DWORD usual) {
    // The usual error applies unless the setting names another. The last error is touched only on
    // failure.
    long error = static_cast<long>(usual);
    if (!Fails(function, &error)) {
        return false;
    }
    SetLastError(static_cast<DWORD>(error));
    return true;
}

// Returns only while faults are collected, so callers need a sensible way on after it; otherwise
// the process aborts.
void ReportFault(const std::string& text) {
    Records& records = TheRecords();
    {
        std::lock_guard guard(records.mutex);
        if (records.collecting) {
            records.faults.push_back(text);
            return;
        }
    }
    fprintf(stderr, "FAULT: %s\n", text.c_str());
    abort();
}

}  // namespace Os

using namespace Os;

void Sim::Fail(std::string_view function, int skip, int times, long error) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    Function& found = Find(records, function);
    // Replaces the earlier setting whole, a pending event included; the count of calls goes on.
    found.skip = skip;
    found.times = times;
    found.error = error;
    found.before = nullptr;
}

void Sim::Before(std::string_view function, int skip, std::function<void()> event) {
    // Comes before the lock, since Fail takes the same mutex, which is not recursive, and before
    // the event is stored, since Fail clears it.
    Fail(function, skip);
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    Find(records, function).before = std::move(event);
}

void Sim::StopFailing(std::string_view function) {
    Fail(function, 0, 0);
}

int Sim::CallCount(std::string_view function) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    // Includes calls that failed or ran an event. A name never seen gives 0.
    return Find(records, function).calls;
}

void Sim::CollectFaults(bool collect) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    // Switching this off keeps the faults gathered so far until TakeFaults hands them over.
    records.collecting = collect;
}

std::vector<std::string> Sim::TakeFaults() {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    return std::exchange(records.faults, {});
}

Sim::OpenObjects Sim::Open() {
    // Filled by position, so the order must match the fields of OpenObjects; a swap of two counts
    // would still compile.
    return {Counts.hooks,        Counts.deviceContexts,    Counts.gdiObjects,       Counts.windowClasses,
            Counts.windows,      Counts.registryKeys,      Counts.handles,          Counts.mappedViews,
            Counts.globalBlocks, Counts.virtualBlocks,     Counts.criticalSections, Counts.tlsSlots,
            Counts.libraries,    Counts.directDrawObjects, Counts.surfaces,         Counts.clippers};
}

std::string Sim::Describe(const OpenObjects& counts) {
    const std::pair<const char*, int> rows[] = {
        {"hooks", counts.hooks},
        {"device contexts", counts.deviceContexts},
        {"GDI objects", counts.gdiObjects},
        {"window classes", counts.windowClasses},
        {"windows", counts.windows},
        {"registry keys", counts.registryKeys},
        {"handles", counts.handles},
        {"mapped views", counts.mappedViews},
        {"global blocks", counts.globalBlocks},
        {"virtual blocks", counts.virtualBlocks},
        {"critical sections", counts.criticalSections},
        {"thread-local slots", counts.tlsSlots},
        {"libraries", counts.libraries},
        {"DirectDraw objects", counts.directDrawObjects},
        {"surfaces", counts.surfaces},
        {"clippers", counts.clippers},
    };
    std::string text;
    for (const auto& [name, count] : rows) {
        // Zero counts are left out: two windows and one handle give "2 windows, 1 handles".
        if (count) {
            text += (text.empty() ? "" : ", ") + std::to_string(count) + " " + name;
        }
    }
    return text.empty() ? "nothing" : text;
}
