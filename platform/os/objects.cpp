// Handles, and the objects that threads wait for: mutexes and events, with a name for all processes of the machine.
#include <fcntl.h>
#include <linux/futex.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <optional>
#include <utility>

#include "os/kernel.h"
#include "os/machine_lock.h"

namespace Os {

namespace {

// The mutex guards both the map and the last number. The map holds shared pointers, so an object
// lives on after its handle is closed for as long as a wait still holds it.
struct Handles {
    std::mutex mutex;
    std::map<uintptr_t, ObjectPointer> objects;
    uintptr_t last = 0;
};

Handles& TheHandles() {
    // Allocated and never freed, so code that runs during the exit of the process can still use
    // the table.
    static Handles& handles = *new Handles;
    return handles;
}

// Held while named objects come and go.
struct NamesLock {
    // An flock belongs to one opening of a file. Each NamesLock opens the folder anew, so it keeps
    // out other threads of this process as well as other processes.
    int folder = open(ObjectFolder().c_str(), O_RDONLY | O_CLOEXEC);

    NamesLock() { flock(folder, LOCK_EX); }
    ~NamesLock() { close(folder); }
};

// Every handle holds a lock of its own on the object's file, which is gone when the process dies.
bool IsInUse(int file) {
    // When the try succeeds, this file is left with the exclusive lock, so callers must hold
    // NamesLock and then remove or close the file.
    return flock(file, LOCK_EX | LOCK_NB) != 0;
}

// Needs NamesLock held. Size 0 opens an existing object and makes none. The last error is part of
// the result: OpenObject reads ERROR_ALREADY_EXISTS from it to tell an old file from a new one.
int OpenNamedFile(const std::string& path, size_t size) {
    int file = open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (file >= 0 && !IsInUse(file)) {
        // Views of the old object may live on, so a new one gets a new file.
        unlink(path.c_str());
        // With -1 in `file`, the code below goes on as if the name had not been found.
        close(std::exchange(file, -1));
    }
    if (file >= 0) {
        SetLastError(size ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
    } else if (size) {
        file = open(path.c_str(), O_RDWR | O_CLOEXEC | O_CREAT | O_EXCL, 0600);
        SetLastError(file >= 0 ? ERROR_SUCCESS : ERROR_INVALID_PARAMETER);
    } else {
        SetLastError(ERROR_FILE_NOT_FOUND);
    }
    return file;
}

// Blocks while the word holds the value, until a wake or for some milliseconds.
void WaitForChange(const void* word, int value, int milliseconds) {
    // The nanoseconds must stay below one second: 1500 ms become 1 s and 500000000 ns.
    const timespec time = {milliseconds / 1000, milliseconds % 1000 * 1000000};
    // The kernel compares the word with the value before it sleeps, so a change made just before
    // this call isn't missed. The private flag is left out because waiters may sit in other
    // processes.
    syscall(SYS_futex, word, FUTEX_WAIT, value, &time, nullptr, 0);
}

void WakeAll(const void* word) {
    syscall(SYS_futex, word, FUTEX_WAKE, INT32_MAX, nullptr, nullptr, 0);
}

// False when the event isn't set, or another thread resets it first.
bool Reset(WaitState& event) {
    // An odd word means set. Adding 1 clears the lowest bit and carries into the rest, so the word
    // never returns to its former value at once: 0, set 1, reset 2, set 3, reset 4.
    int word = event.word;
    return word & 1 && event.word.compare_exchange_strong(word, word + 1);
}

// One try to get what the thread waits for. `first` is the word as the wait began: an event with manual reset may
// have been set and reset since.
DWORD Take(KernelObject& object, int self, int first) {
    WaitState& state = *object.state;
    if (object.kind == KernelObject::Event) {
        // For manual reset, a wait that began at 4 still succeeds if the event went to 5 and then
        // 6, since an even word changes only by being set. Otherwise the thread must win the reset
        // itself, so one set lets one thread through.
        const bool isSet = state.manualReset ? first & 1 || state.word != first : Reset(state);
        return isSet ? WAIT_OBJECT_0 : WAIT_TIMEOUT;
    }
    // A mutex's word is 0 when free, else the owner's thread id. A failed exchange writes the id
    // it met into `found`, which the checks below use.
    int found = 0;
    if (state.word.compare_exchange_strong(found, self)) {
        state.depth = 1;
        return WAIT_OBJECT_0;
    }
    // The owner may take the mutex again; each take needs a ReleaseMutex of its own.
    if (found == self) {
        ++state.depth;
        return WAIT_OBJECT_0;
    }
    // Exchanging against the ended owner's id lets just one of several waiters inherit the mutex.
    // The others then find the new owner.
    if (HasEnded(found) && state.word.compare_exchange_strong(found, self)) {
        state.depth = 1;
        return WAIT_ABANDONED;
    }
    return WAIT_TIMEOUT;
}

}  // namespace

KernelObject::~KernelObject() {
    if (state) {
        munmap(state, sizeof(WaitState));
    }
    if (!path.empty()) {
        // Check and removal happen under one lock, or another process could open the file between
        // them and keep an object that nobody else can find by name.
        NamesLock lock;
        if (!IsInUse(file)) {
            unlink(path.c_str());
        }
        // Closed while the names are still locked, so the next one to look at this file doesn't
        // meet the lock of an object that is going away.
        close(file);
    } else if (file >= 0) {
        close(file);
    }
}

// A size makes the object or opens the existing one; size 0 only opens by name. On failure the
// result is null and the last error says why. `start` must be null for a mapping, which has no
// wait state.
ObjectPointer OpenObject(KernelObject::Kind kind, const char* name, size_t size, const WaitState* start) {
    auto object = std::make_shared<KernelObject>(kind);
    // A second NamesLock in the same thread would wait for the first forever, so the order of
    // these two declarations matters.
    std::optional<NamesLock> lock;  // ends before a refused object, which takes it too
    if (name) {
        lock.emplace();
        // The kind is part of the file name, so a mutex and an event of the same name are separate
        // objects.
        const std::string path = ObjectFolder() + "/" + std::to_string(kind) + " " + FileName(name);
        object->file = OpenNamedFile(path, size);
        if (object->file < 0) {
            return nullptr;
        }
        // Set only once the file is open, because the destructor takes a path as the sign of a
        // named file to clean up.
        object->path = path;
        // This shared lock is what IsInUse finds in other handles' objects. It must be taken
        // before the names are unlocked, or the file would look abandoned.
        flock(object->file, LOCK_SH);
    } else if (size) {
        object->file = memfd_create("object", MFD_CLOEXEC);
        SetLastError(ERROR_SUCCESS);
    } else {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    // Nothing since the file was opened may change the last error, which still tells whether the
    // file was there before.
    const bool isNew = size && GetLastError() != ERROR_ALREADY_EXISTS;
    bool isMade = !isNew || ftruncate(object->file, static_cast<off_t>(size)) == 0;
    if (isMade && kind != KernelObject::Mapping) {
        void* state = mmap(nullptr, sizeof(WaitState), PROT_READ | PROT_WRITE, MAP_SHARED, object->file, 0);
        isMade = state != MAP_FAILED;
        object->state = isMade ? static_cast<WaitState*>(state) : nullptr;
    }
    if (!isMade) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    // Done while the names are still locked, so whoever opens the name next finds the state filled
    // in. An existing object keeps its state: asking for initial ownership of it has no effect.
    if (isNew && start) {
        object->state->word = start->word.load();
        object->state->depth = start->depth;
        object->state->manualReset = start->manualReset;
    }
    return object;
}

// Passes null on, with the last error that OpenObject left.
HANDLE AddHandle(ObjectPointer object) {
    if (!object) {
        return nullptr;
    }
    Handles& handles = TheHandles();
    std::lock_guard guard(handles.mutex);
    // Handles run 4, 8, 12 and so on. A closed number isn't given out again, so a stale handle is
    // refused instead of reaching another object.
    handles.last += 4;
    handles.objects[handles.last] = std::move(object);
    ++Counts.handles;
    return reinterpret_cast<HANDLE>(handles.last);
}

// `kinds` is a mask of the kinds the caller accepts; a handle of another kind is refused like an
// unknown one. The returned pointer keeps the object alive even if another thread closes the
// handle meanwhile.
ObjectPointer FindObject(HANDLE handle, int kinds) {
    Handles& handles = TheHandles();
    std::lock_guard guard(handles.mutex);
    const auto found = handles.objects.find(reinterpret_cast<uintptr_t>(handle));
    if (found == handles.objects.end() || !(found->second->kind & kinds)) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    return found->second;
}

void Signal(KernelObject& event) {
    // Setting a set event leaves the word as it is, 5 stays 5. The word changes before the wake,
    // so woken threads find the event set.
    event.state->word |= 1;
    WakeAll(&event.state->word);
}

}  // namespace Os

using namespace Os;

BOOL WINAPI CloseHandle(HANDLE handle) {
    // The last reference may run the object's destructor, which can wait for the names of the
    // whole machine. That must not hold up the handle table.
    ObjectPointer closed;  // ends after the lock
    Handles& handles = TheHandles();
    std::lock_guard guard(handles.mutex);
    const auto found = handles.objects.find(reinterpret_cast<uintptr_t>(handle));
    if (found == handles.objects.end()) {
        SetLastError(ERROR_INVALID_HANDLE);
        return FALSE;
    }
    closed = std::move(found->second);
    handles.objects.erase(found);
    --Counts.handles;
    return TRUE;
}

HANDLE WINAPI CreateMutexA(LPSECURITY_ATTRIBUTES security, BOOL initialOwner, LPCSTR name) {
    if (FailsWith("CreateMutexA", ERROR_ACCESS_DENIED)) {
        return nullptr;
    }
    const int owner = initialOwner ? static_cast<int>(GetCurrentThreadId()) : 0;
    // An owned mutex starts with depth 1, so one ReleaseMutex frees it.
    const WaitState start = {owner, owner != 0, FALSE};
    return AddHandle(OpenObject(KernelObject::Mutex, name, sizeof start, &start));
}

HANDLE WINAPI OpenMutexA(DWORD access, BOOL inherit, LPCSTR name) {
    if (FailsWith("OpenMutexA", ERROR_FILE_NOT_FOUND)) {
        return nullptr;
    }
    return AddHandle(OpenObject(KernelObject::Mutex, name, 0));
}

BOOL WINAPI ReleaseMutex(HANDLE handle) {
    const ObjectPointer mutex = FindObject(handle, KernelObject::Mutex);
    if (!mutex) {
        return FALSE;
    }
    WaitState& state = *mutex->state;
    // Only the thread itself puts its id into the word after creation or takes it out, so this
    // comparison can't be overtaken by another thread.
    if (state.word != static_cast<int>(GetCurrentThreadId())) {
        SetLastError(ERROR_NOT_OWNER);
        return FALSE;
    }
    // The depth is finished with before the word becomes 0, since from then on another thread may
    // own the mutex and write the depth.
    if (--state.depth == 0) {
        state.word = 0;
        WakeAll(&state.word);
    }
    return TRUE;
}

HANDLE WINAPI CreateEventA(LPSECURITY_ATTRIBUTES security, BOOL manualReset, BOOL initialState, LPCSTR name) {
    if (FailsWith("CreateEventA", ERROR_ACCESS_DENIED)) {
        return nullptr;
    }
    const WaitState start = {initialState != FALSE, 0, manualReset};
    return AddHandle(OpenObject(KernelObject::Event, name, sizeof start, &start));
}

BOOL WINAPI SetEvent(HANDLE handle) {
    const ObjectPointer event = FindObject(handle, KernelObject::Event);
    if (event) {
        Signal(*event);
    }
    return event != nullptr;
}

BOOL WINAPI ResetEvent(HANDLE handle) {
    const ObjectPointer event = FindObject(handle, KernelObject::Event);
    if (event) {
        // The result isn't needed: resetting an event that isn't set also counts as success.
        Reset(*event->state);
    }
    return event != nullptr;
}

DWORD WINAPI WaitForSingleObject(HANDLE handle, DWORD milliseconds) {
    if (FailsWith("WaitForSingleObject", ERROR_INVALID_HANDLE)) {
        return WAIT_FAILED;
    }
    const ObjectPointer object = FindObject(handle, KernelObject::Mutex | KernelObject::Event);
    if (!object) {
        return WAIT_FAILED;
    }
    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    // The word is read once here, so that Take can tell a manual event that was set and reset
    // while this thread slept.
    const int self = static_cast<int>(GetCurrentThreadId()), first = object->state->word;
    for (;;) {
        // Read before the try: if the word changes after it, WaitForChange returns at once instead
        // of sleeping through the change.
        const int seen = object->state->word;
        const DWORD result = Take(*object, self, first);
        if (result != WAIT_TIMEOUT) {
            return result;
        }
        // Tested after the try, so a wait of 0 ms still makes one attempt. The limit runs in real
        // time, in sleeps of at most 10 ms: 25 ms take about three.
        if (milliseconds != INFINITE && Clock::now() - start >= std::chrono::milliseconds(milliseconds)) {
            // The simulated clock moves by the whole wait on a time-out; a wait that succeeds
            // leaves it alone.
            AdvanceClock(milliseconds);
            return WAIT_TIMEOUT;
        }
        // Not for long: nobody wakes this thread when the one that has the mutex dies.
        WaitForChange(&object->state->word, seen, static_cast<int>(std::clamp<DWORD>(milliseconds, 1, 10)));
    }
}
