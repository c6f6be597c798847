#include "device/device.h"
#include "icd/contexts.h"
#include "icd/diagnostics.h"
#include "icd/drawables.h"
#include "icd/exports.h"
#include "icd/null_context.h"
#include "icd/pbuffers.h"
#include "icd/threads.h"

HINSTANCE ModuleHandle;
bool IsWindows9x;
bool LibraryAttached;

// Also undoes an attach that failed half-way; the system sends the notice after a refused load too.
static bool ProcessDetach() {
    if (!LibraryAttached) {
        return true;
    }
    LibraryAttached = false;
    DumpFrameInfo(DumpEvent::End);
    DeleteAllPbuffers();
    DeleteAllContexts();
    DeleteAllDrawables();
    DetachDevice();
    const bool detached = FreeThreadSlots();
    FreeNullContext();
    CloseErrorLog();
    DeleteProcessLocks();
    return detached;
}

static bool ProcessAttach(HINSTANCE instance) {
    ModuleHandle = instance;
    OSVERSIONINFOA version = {sizeof version};
    if (!GetVersionExA(&version)) {
        return false;
    }
    IsWindows9x = version.dwPlatformId == VER_PLATFORM_WIN32_WINDOWS;
    ReadErrorLogLevel();
    if (!AllocateThreadSlots()) {
        return false;
    }
    CreateProcessLocks();
    LibraryAttached = true;
    const bool ready = CreateNullContext() && AttachThread() && AttachDevice();
    if (!ready) {
        ProcessDetach();
    }
    return ready;
}

BOOL WINAPI DllMain(HINSTANCE instance, DWORD reason, void*) {
    switch (reason) {
        case DLL_PROCESS_ATTACH:
            if (!ProcessAttach(instance)) {
                return FALSE;
            }
            ReadRegistryConfig();
            DumpFrameInfo(DumpEvent::Start);
            return TRUE;
        case DLL_THREAD_ATTACH: return AttachThread();
        case DLL_THREAD_DETACH: return DetachThread();
        case DLL_PROCESS_DETACH: return ProcessDetach();
        default: return TRUE;
    }
}
