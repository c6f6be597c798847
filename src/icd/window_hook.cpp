// What happens to windows, their thread's application, the screen and the machine's power, as messages tell it.
#include "device/device.h"
#include "icd/drawables.h"
#include "icd/threads.h"

bool FlipSuspended, WindowMoveRefresh;

// Calls a procedure for every drawable of the window and of the windows inside it.
template <class Function> static void ForEachDrawable(HWND window, Function function) {
    ForEachDrawable([&](DrawableRecord* drawable) {
        if (IsInside(drawable, window)) {
            function(drawable);
        }
    });
}

static void ValidateWindow(DrawableRecord* drawable) {
    ValidateDrawableBuffers(&drawable->buffers);
}

// An application that flips gives the screen back while another one is active.
static void OnActivateApp(bool active) {
    GlobalLock lock;
    if (active ? !FlipSuspended : !ExclusiveFlipWindow) {
        return;
    }
    FlipSuspended = !active;
    ForEachDrawable([](DrawableRecord* drawable) {
        if (drawable->window) {
            ValidateWindow(drawable);
        }
    });
}

// Validating buffers may move a window, which comes here again on the same thread.
static void OnWindowPosChanged(HWND window) {
    static bool running;
    GlobalLock lock;
    if (running) {
        return;
    }
    running = true;
    ForEachDrawable(window, [](DrawableRecord* drawable) {
        WindowMoveRefresh = true;
        RefreshDrawable(drawable);
        WindowMoveRefresh = false;
    });
    running = false;
}

static void OnDisplayChange(HWND window, WPARAM bits, LPARAM size) {
    static bool running;
    static WPARAM lastBits;
    static LPARAM lastSize;
    GlobalLock lock;
    if (running) {
        return;
    }
    running = true;
    ForEachDrawable(window, ValidateWindow);
    if (bits != lastBits || size != lastSize) {
        lastBits = bits;
        lastSize = size;
        InvalidatePixelFormatTable();
    }
    running = false;
}

// Nothing reaches the engine while the machine sleeps. Every submission afterwards brings its whole state, as always.
static void OnPowerBroadcast(WPARAM event) {
    GlobalLock lock;  // other threads may make contexts, whose first submission never waits
    switch (event) {
        case PBT_APMQUERYSUSPEND:
        case PBT_APMQUERYSTANDBY:
        case PBT_APMSUSPEND:
        case PBT_APMSTANDBY: MachineSleeps = true; break;
        case PBT_APMQUERYSUSPENDFAILED:
        case PBT_APMQUERYSTANDBYFAILED:
        case PBT_APMRESUMECRITICAL:
        case PBT_APMRESUMESUSPEND:
        case PBT_APMRESUMESTANDBY: MachineSleeps = false; break;
    }
    ChooseSubmission();
}

LRESULT CALLBACK WindowHookProc(int code, WPARAM wParam, LPARAM lParam) {
    if (code >= 0) {
        const auto& message = *reinterpret_cast<const CWPSTRUCT*>(lParam);
        HWND window = message.hwnd;
        switch (message.message) {
            case WM_DESTROY: ForEachDrawable(window, DrawableWindowCloses); break;
            case WM_NCDESTROY: ForEachDrawable(window, DrawableWindowDestroyed); break;
            case WM_ACTIVATEAPP: OnActivateApp(message.wParam != 0); break;
            case WM_WINDOWPOSCHANGED: OnWindowPosChanged(window); break;
            case WM_DISPLAYCHANGE: OnDisplayChange(window, message.wParam, message.lParam); break;
            case WM_POWERBROADCAST: OnPowerBroadcast(message.wParam); break;
        }
    }
    return CallNextHookEx(CurrentThreadHook(), code, wParam, lParam);
}
