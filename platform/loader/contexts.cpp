// The wgl* functions: contexts, and which of them is current on a thread.
#include <algorithm>
#include <map>
#include <mutex>

#include "loader/driver.h"
#include "os/os.h"

namespace Loader {

struct Context {
    HGLRC handle;
    DHGLRC driverHandle;  // 0 once the driver is gone
    int pixelFormat;
    Thread* thread;  // on which it is current, or which is at work on it
};

namespace {

constexpr DWORD ERROR_BUSY = 170;

Sim::LoaderOptions Options;

// Guards the contexts; never held while the driver runs.
std::mutex& ContextLock = *new std::mutex;
using ContextGuard = std::lock_guard<std::mutex>;
std::map<HGLRC, Context>& Contexts = *new std::map<HGLRC, Context>;
uintptr_t LastHandle = 0x10000;

// Under the lock. Null, with the last error, when the handle names no context.
Context* Find(HGLRC handle) {
    auto found = Contexts.find(handle);
    if (found == Contexts.end() || !found->second.driverHandle) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    return &found->second;
}

// Keeps other threads away from a context. Null, with the last error, when one of them has it.
Context* Take(HGLRC handle) {
    ContextGuard guard(ContextLock);
    Context* context = Find(handle);
    if (context && context->thread && context->thread != &CurrentThread) {
        SetLastError(ERROR_BUSY);
        return nullptr;
    }
    if (context) {
        context->thread = &CurrentThread;
    }
    return context;
}

void GiveBack(Context* context) {
    ContextGuard guard(ContextLock);
    if (context->thread == &CurrentThread && context != CurrentThread.context) {
        context->thread = nullptr;
    }
}

// Other threads may have the former context from now on, unless it is the `taken` one.
void SetCurrent(HDC dc, Context* context, const Context* taken) {
    ContextGuard guard(ContextLock);
    if (CurrentThread.context && CurrentThread.context != taken) {
        CurrentThread.context->thread = nullptr;
    }
    CurrentThread.context = context;
    CurrentThread.dc = context ? dc : nullptr;
}

// The driver calls this whenever another table is in force on the calling thread.
void WINAPI UseTable(const GlTable* table) {
    if (!Options.copyTable && table->count == GlFunctionCount) {
        CurrentThread.table = table;
        return;
    }
    if (table->count != GlFunctionCount) {
        CurrentThread.copy = NothingTable;
    }
    memcpy(&CurrentThread.copy, table, (1 + table->count) * sizeof(ULONG));
    CurrentThread.table = &CurrentThread.copy;
}

// Makes a context current in the driver, or none for null.
bool SetContext(HDC dc, Context* context) {
    const GlTable* table = Driver.DrvSetContext(dc, context ? context->driverHandle : 0, UseTable);
    if (!table || (table->count != GlFunctionCount && table->count != OldGlFunctionCount)) {
        return false;
    }
    SetCurrent(dc, context, context);
    UseTable(table);
    return true;
}

}  // namespace

void ForgetCurrent(const Context* taken) {
    SetCurrent(nullptr, nullptr, taken);
    CurrentThread.table = &NothingTable;
}

bool OtherThreadsDraw() {
    ContextGuard guard(ContextLock);
    return std::any_of(Contexts.begin(), Contexts.end(),
                       [](const auto& entry) { return entry.second.thread && entry.second.thread != &CurrentThread; });
}

void ForgetContexts() {
    ContextGuard guard(ContextLock);
    for (auto& [handle, context] : Contexts) {
        if (context.thread) {
            context.thread->table = &NothingTable;
            context.thread->context = nullptr;
            context.thread->dc = nullptr;
        }
        context.driverHandle = 0;
    }
}

bool ReleaseCurrent(const Context* taken) {
    if (CurrentThread.context && !Driver.DrvReleaseContext(CurrentThread.context->driverHandle)) {
        return false;
    }
    ForgetCurrent(taken);
    return true;
}

}  // namespace Loader

using namespace Loader;

Sim::LoaderOptions& Sim::Loader() {
    return Options;
}

ULONG Sim::DriverHandle(HGLRC handle) {
    ContextGuard guard(ContextLock);
    const Context* context = Find(handle);
    return context ? context->driverHandle : 0;
}

HGLRC WINAPI wglCreateContext(HDC dc) {
    return wglCreateLayerContext(dc, 0);
}

HGLRC WINAPI wglCreateLayerContext(HDC dc, int plane) {
    const int format = GetPixelFormat(dc);
    if (!format || !HasDriver()) {
        return nullptr;
    }
    const DHGLRC driverHandle = plane ? Driver.DrvCreateLayerContext(dc, plane) : Driver.DrvCreateContext(dc);
    if (!driverHandle) {
        return nullptr;
    }
    ContextGuard guard(ContextLock);
    auto handle = reinterpret_cast<HGLRC>(++LastHandle);
    Contexts[handle] = {handle, driverHandle, format, nullptr};
    return handle;
}

BOOL WINAPI wglDeleteContext(HGLRC handle) {
    Context* context = Take(handle);
    if (!context || (context == CurrentThread.context && !ReleaseCurrent(context))) {
        return FALSE;
    }
    if (!Driver.DrvDeleteContext(context->driverHandle)) {
        GiveBack(context);
        return FALSE;
    }
    ContextGuard guard(ContextLock);
    Contexts.erase(handle);
    return TRUE;
}

BOOL WINAPI wglMakeCurrent(HDC dc, HGLRC handle) {
    if (!handle) {
        return Options.setNullHandle && HasDriver() ? SetContext(dc, nullptr) : ReleaseCurrent();
    }
    Context* context = Take(handle);
    if (!context) {
        return FALSE;
    }
    const int format = GetPixelFormat(dc);
    if (format && format != context->pixelFormat) {
        SetLastError(ERROR_INVALID_PIXEL_FORMAT);
    } else if (format && (context == CurrentThread.context || ReleaseCurrent())) {
        if (SetContext(dc, context)) {
            return TRUE;
        }
        ReleaseCurrent(context);  // nothing is current after a failure, in the driver too
    }
    GiveBack(context);
    return FALSE;
}

HGLRC WINAPI wglGetCurrentContext() {
    return CurrentThread.context ? CurrentThread.context->handle : nullptr;
}

HDC WINAPI wglGetCurrentDC() {
    return CurrentThread.dc;
}

BOOL WINAPI wglShareLists(HGLRC first, HGLRC second) {
    const DHGLRC source = Sim::DriverHandle(first), receiver = Sim::DriverHandle(second);
    return source && receiver && Driver.DrvShareLists(source, receiver);
}

BOOL WINAPI wglCopyContext(HGLRC first, HGLRC second, UINT mask) {
    const DHGLRC source = Sim::DriverHandle(first), destination = Sim::DriverHandle(second);
    return source && destination && Driver.DrvCopyContext(source, destination, mask);
}

PROC WINAPI wglGetProcAddress(LPCSTR name) {
    if (!CurrentThread.context) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    return HasDriver() ? Driver.DrvGetProcAddress(name) : nullptr;
}
