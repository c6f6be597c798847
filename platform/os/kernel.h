// What the kernel services share among themselves.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "os/os.h"

namespace Os {

// The part of the system's state that all processes of the machine see.
struct SystemState {
    std::atomic<uint64_t> microseconds;  // the virtual clock
    std::atomic<DWORD> platformId;
    std::atomic<DWORD> firstTlsIndex;
    std::atomic<bool> wow64, ordinaryUser;
};
SystemState& System();
extern std::atomic<bool> ProcessEnds;  // ExitProcess was called

// A name of the program's as the name of one file: never another folder, whatever the name holds.
std::string FileName(std::string_view name);
// The folders of the machine for named objects and for the registry.
std::string ObjectFolder();
std::string RegistryFolder();
// Writes what an installed driver has.
void InstallRegistry();

// What threads wait for: a mutex or an event. It lies in shared memory when the object has a name.
struct WaitState {
    std::atomic<int> word;  // mutex: the thread that has it, or 0; event: counts its changes, odd while set
    int depth;              // mutex: how often its thread has taken it
    BOOL manualReset;       // event: stays set when a thread has waited for it
};

// What a handle stands for.
struct KernelObject {
    enum Kind { Mutex = 1, Event = 2, Mapping = 4, File = 8, Device = 16 } kind;
    int file = -1;               // holds the object's data; its lock on a named object counts as one use
    std::string path;            // of a named object
    WaitState* state = nullptr;  // of a mutex or an event
    DeviceProcs device{};

    explicit KernelObject(Kind kind) : kind(kind) {}
    ~KernelObject();
};
using ObjectPointer = std::shared_ptr<KernelObject>;

// Finds a named object or makes one of a size, as the last error then tells; size 0 only finds. Without a name the
// object is a new private one. `start` is the new object's state, else it is zeroed.
ObjectPointer OpenObject(KernelObject::Kind kind, const char* name, size_t size, const WaitState* start = nullptr);
// Null for a null object.
HANDLE AddHandle(ObjectPointer object);
// The object of a handle; null and ERROR_INVALID_HANDLE when it is none of these kinds.
ObjectPointer FindObject(HANDLE handle, int kinds);
void Signal(KernelObject& event);

}  // namespace Os
