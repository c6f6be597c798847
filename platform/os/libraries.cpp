// The system's libraries that programs load by name.
#include <strings.h>

#include <deque>

#include "os/kernel.h"

namespace Os {

namespace {

struct Library {
    std::string name;
    std::vector<Export> exports;
    int uses = 0;
};

struct Libraries {
    std::mutex mutex;
    std::deque<Library> all;  // a handle is an address in it
};

Libraries& TheLibraries() {
    static Libraries& libraries = *new Libraries;
    return libraries;
}

// The program itself, as GetModuleHandleA names it.
Library Program;

Library* FindByName(Libraries& libraries, std::string name) {
    if (name.find('.') == std::string::npos) {
        name += ".dll";
    }
    for (Library& library : libraries.all) {
        if (!strcasecmp(library.name.c_str(), name.c_str())) {
            return &library;
        }
    }
    return nullptr;
}

Library* FindByHandle(Libraries& libraries, HMODULE handle) {
    for (Library& library : libraries.all) {
        if (reinterpret_cast<HMODULE>(&library) == handle) {
            return &library;
        }
    }
    return nullptr;
}

BOOL WINAPI IsWow64Process(HANDLE process, BOOL* result) {
    if (FailsWith("IsWow64Process", ERROR_ACCESS_DENIED)) {
        return FALSE;
    }
    *result = System().wow64;
    return TRUE;
}

// The kernel's library is loaded in every process.
__attribute__((constructor)) void RegisterKernel() {
    const Export exports[] = {{"IsWow64Process", reinterpret_cast<void*>(IsWow64Process)}};
    RegisterLibrary("kernel32.dll", exports, std::size(exports));
    TheLibraries().all.back().uses = 1;
}

}  // namespace

void RegisterLibrary(const char* name, const Export* exports, size_t count) {
    Libraries& libraries = TheLibraries();
    std::lock_guard guard(libraries.mutex);
    libraries.all.push_back({name, {exports, exports + count}});
}

}  // namespace Os

using namespace Os;

HMODULE WINAPI LoadLibraryA(LPCSTR name) {
    if (FailsWith("LoadLibraryA", ERROR_MOD_NOT_FOUND)) {
        return nullptr;
    }
    Libraries& libraries = TheLibraries();
    std::lock_guard guard(libraries.mutex);
    Library* library = name ? FindByName(libraries, name) : nullptr;
    if (!library) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return nullptr;
    }
    ++library->uses;
    ++Counts.libraries;
    return reinterpret_cast<HMODULE>(library);
}

BOOL WINAPI FreeLibrary(HMODULE handle) {
    Libraries& libraries = TheLibraries();
    std::lock_guard guard(libraries.mutex);
    Library* library = FindByHandle(libraries, handle);
    if (!library || !library->uses) {
        SetLastError(ERROR_INVALID_HANDLE);
        return FALSE;
    }
    --library->uses;
    --Counts.libraries;
    return TRUE;
}

FARPROC WINAPI GetProcAddress(HMODULE handle, LPCSTR name) {
    if (FailsWith("GetProcAddress", ERROR_PROC_NOT_FOUND)) {
        return nullptr;
    }
    Libraries& libraries = TheLibraries();
    std::lock_guard guard(libraries.mutex);
    if (const Library* library = FindByHandle(libraries, handle)) {
        for (const Export& entry : library->exports) {
            if (!strcmp(entry.name, name)) {
                return reinterpret_cast<FARPROC>(entry.address);
            }
        }
    }
    SetLastError(ERROR_PROC_NOT_FOUND);
    return nullptr;
}

HMODULE WINAPI GetModuleHandleA(LPCSTR name) {
    if (!name) {
        return reinterpret_cast<HMODULE>(&Program);
    }
    Libraries& libraries = TheLibraries();
    std::lock_guard guard(libraries.mutex);
    Library* library = FindByName(libraries, name);
    if (!library || !library->uses) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return nullptr;
    }
    return reinterpret_cast<HMODULE>(library);
}
