// Loads the driver's library and tells it of threads, as the system's library loader does.
#include "loader/driver.h"

#include <dlfcn.h>

#include <atomic>
#include <mutex>
#include <utility>

#include "os/os.h"

namespace Loader {

DriverProcs Driver;

namespace {

enum class State { Unloaded, Loaded, Refused };
std::atomic<State> DriverState;
void* Library;
HINSTANCE Instance;

// Held while DllMain runs, which may come back to the loader.
std::recursive_mutex& LoadLock = *new std::recursive_mutex;
using LoadGuard = std::lock_guard<std::recursive_mutex>;

template <class Function> bool Find(Function& function, const char* name) {
    function = reinterpret_cast<Function>(dlsym(Library, name));
    return function != nullptr;
}

bool FindProcs() {
#define FIND(name) Find(Driver.name, #name)
    return FIND(DllMain) && FIND(DrvValidateVersion) && FIND(DrvDescribePixelFormat) && FIND(DrvSetPixelFormat) &&
           FIND(DrvCreateContext) && FIND(DrvCreateLayerContext) && FIND(DrvSetContext) && FIND(DrvReleaseContext) &&
           FIND(DrvDeleteContext) && FIND(DrvShareLists) && FIND(DrvCopyContext) && FIND(DrvGetProcAddress) &&
           FIND(DrvSwapBuffers) && FIND(DrvSwapLayerBuffers) && FIND(DrvDescribeLayerPlane) &&
           FIND(DrvGetLayerPaletteEntries) && FIND(DrvSetLayerPaletteEntries) && FIND(DrvRealizeLayerPalette);
#undef FIND
}

// The driver lies beside this library.
void* OpenLibrary() {
    Dl_info self;
    dladdr(&DriverState, &self);
    const std::string path = self.dli_fname;
    void* library = dlopen((path.substr(0, path.rfind('/') + 1) + "vyngl.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        fprintf(stderr, "%s\n", dlerror());
    }
    return library;
}

void CloseLibrary() {
    Driver = {};
    if (Library) {
        dlclose(std::exchange(Library, nullptr));
    }
}

bool Load() {
    Library = OpenLibrary();
    if (!Library || !FindProcs()) {
        CloseLibrary();
        return false;
    }
    Dl_info image;
    dladdr(reinterpret_cast<void*>(Driver.DllMain), &image);
    Instance = static_cast<HINSTANCE>(image.dli_fbase);
    if (Driver.DllMain(Instance, DLL_PROCESS_ATTACH, nullptr) && Driver.DrvValidateVersion(1)) {
        return true;
    }
    // The system sends this notice after a refused load too.
    Driver.DllMain(Instance, DLL_PROCESS_DETACH, nullptr);
    CloseLibrary();
    return false;
}

// The system stops all other threads first. Here they go on, so the driver stays as it is while one of them may be in
// it.
void DetachAtExit() {
    LoadGuard guard(LoadLock);
    Os::SavePicture(true);
    if (DriverState.exchange(State::Refused) == State::Loaded && !OtherThreadsDraw()) {
        ForgetContexts();
        Driver.DllMain(Instance, DLL_PROCESS_DETACH, &DriverState);
    }
}

void LeaveContext(bool release) {
    if (release) {
        ReleaseCurrent();
    }
    ForgetCurrent();
}

void NoticeThread(bool starts, bool releaseContext) {
    if (!starts) {
        LeaveContext(releaseContext);
    }
    LoadGuard guard(LoadLock);
    if (DriverState == State::Loaded) {
        Driver.DllMain(Instance, starts ? DLL_THREAD_ATTACH : DLL_THREAD_DETACH, nullptr);
    }
}

const bool IsNoticed = [] {
    Os::ThreadNotice = [](bool starts) { NoticeThread(starts, true); };
    return true;
}();

}  // namespace

bool HasDriver() {
    if (DriverState != State::Unloaded) {
        return DriverState == State::Loaded;
    }
    LoadGuard guard(LoadLock);
    if (DriverState == State::Unloaded) {
        DriverState = Load() ? State::Loaded : State::Refused;
        // After what the driver itself has registered, so that it runs before.
        static const int registered = atexit(DetachAtExit);
        (void)registered;
    }
    return DriverState == State::Loaded;
}

}  // namespace Loader

using namespace Loader;

bool Sim::LoadDriver() {
    return HasDriver();
}

void Sim::UnloadDriver() {
    LoadGuard guard(LoadLock);
    if (DriverState.exchange(State::Unloaded) == State::Loaded) {
        ForgetContexts();
        Driver.DllMain(Instance, DLL_PROCESS_DETACH, nullptr);
        CloseLibrary();
    }
}

void* Sim::DriverExport(const char* name) {
    return HasDriver() ? dlsym(Library, name) : nullptr;
}

void Sim::RunThread(const std::function<void()>& body, bool notify, bool releaseContext) {
    Os::RunUnnoticedThread([&] {
        if (notify) {
            NoticeThread(true, releaseContext);
        }
        body();
        if (notify) {
            NoticeThread(false, releaseContext);
        } else {
            LeaveContext(releaseContext);
        }
    });
}
