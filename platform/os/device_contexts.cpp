// Device contexts and what they select.
#include <strings.h>

#include <algorithm>

#include "os/user.h"

namespace Os {

// Keeps a table of device contexts, each recording its window, owning thread and selected objects,
// and serves the GDI calls from it. Each call first asks whether it is to fail, then takes
// UserLock, looks the handle up and works on the record. The helpers that find, add and remove
// records take no lock themselves, so the lock has to cover both the lookup and the use of its
// result. Contexts end in two ways: those from GetDC through ReleaseDC, those that a program
// created through DeleteDC. EscapeHook has to be set before ExtEscape is reached with a live
// handle.
int (*EscapeHook)(HDC dc, int escape, int inputSize, const char* input, int outputSize, char* output);

// Kept until the process ends, like the windows.
static HandleTable<DeviceContext>& DeviceContexts = *new HandleTable<DeviceContext>(0x1010010);

DeviceContext* FindDeviceContext(HDC handle) {
    return DeviceContexts.Find(handle);
}

HDC AddDeviceContext(DWORD type, HWND window) {
    ++Counts.deviceContexts;
    // A memory context has a bitmap from the start, and SelectObject relies on that when it
    // releases the old one. Other contexts have none.
    HGDIOBJ bitmap = type == OBJ_MEMDC ? DefaultBitmap() : nullptr;
    const HGDIOBJ brush = GetStockObject(BLACK_BRUSH);
    // The thread is noted because CloseDeviceContext lets only the thread that got a shared
    // context give it back.
    return DeviceContexts.Add({nullptr, type, window, bitmap, brush, nullptr, 0, GetCurrentThreadId()})->handle;
}

// The count drops without a look at the handle, so callers must know that it is live, or the count
// goes wrong.
void RemoveDeviceContext(HDC handle) {
    --Counts.deviceContexts;
    DeviceContexts.Remove(handle);
}

void RemoveDeviceContextsOf(HWND window) {
    // The handles are gathered first, since removing a record while the loop walks the same table
    // would upset the iteration.
    std::vector<HDC> handles;
    for (const auto& [handle, dc] : DeviceContexts.objects) {
        if (dc.window == window) {
            handles.push_back(dc.handle);
        }
    }
    std::for_each(handles.begin(), handles.end(), RemoveDeviceContext);
}

HDC OpenDeviceContext(HWND window) {
    UserGuard guard(UserLock);
    const Window* record = window ? RequireWindow(window) : &Desktop();
    if (!record) {
        return nullptr;
    }
    // A window with its own context hands out the same handle each time, and nothing is added or
    // counted. Otherwise each call makes a new record that must be released.
    return record->ownDc ? record->ownDc : AddDeviceContext(OBJ_DC, record->handle);
}

bool CloseDeviceContext(HWND window, HDC dc) {
    UserGuard guard(UserLock);
    const Window* record = window ? FindWindow(window) : &Desktop();
    const DeviceContext* context = FindDeviceContext(dc);
    // Memory contexts and those from CreateDCA are refused here, as is a context of another
    // window. A shared context that thread A got and thread B releases gives ERROR_INVALID_HANDLE
    // and stays open.
    if (!record || !context || context->type != OBJ_DC || context->created || context->window != record->handle ||
        (record->ownDc != dc && context->threadId != GetCurrentThreadId())) {
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    // A window's own context outlives its release; the call succeeds and changes nothing.
    if (record->ownDc != dc) {
        RemoveDeviceContext(dc);
    }
    return true;
}

// Under the lock; null when the handle names no device context.
static int* FindPixelFormat(HDC dc) {
    DeviceContext* record = FindDeviceContext(dc);
    if (!record) {
        return nullptr;
    }
    // The format belongs to the window, so all its contexts see the same one. The window's record
    // is used unchecked: a context must not outlive its window.
    return record->type == OBJ_MEMDC ? &record->pixelFormat : &FindWindow(record->window)->pixelFormat;
}

int PixelFormatOf(HDC dc) {
    UserGuard guard(UserLock);
    const int* format = FindPixelFormat(dc);
    return format ? *format : -1;
}

}  // namespace Os

using namespace Os;

void Sim::StorePixelFormat(HDC dc, int format) {
    UserGuard guard(UserLock);
    // An unknown handle is passed over silently. A format stored through a window's context still
    // holds after that context is released.
    if (int* stored = FindPixelFormat(dc)) {
        *stored = format;
    }
}

HDC WINAPI GetDC(HWND window) {
    return FailsWith("GetDC", ERROR_NOT_ENOUGH_MEMORY) ? nullptr : OpenDeviceContext(window);
}

int WINAPI ReleaseDC(HWND window, HDC dc) {
    // A requested failure skips the release, so the context stays open and counted.
    return !FailsWith("ReleaseDC", ERROR_INVALID_HANDLE) && CloseDeviceContext(window, dc);
}

HWND WINAPI WindowFromDC(HDC dc) {
    UserGuard guard(UserLock);
    const DeviceContext* context = FindDeviceContext(dc);
    // A context from CreateDCA carries the desktop's handle inside, but callers are told that it
    // has no window.
    return context && !context->created ? context->window : nullptr;
}

HDC WINAPI CreateDCA(LPCSTR driver, LPCSTR device, LPCSTR port, const void* mode) {
    if (FailsWith("CreateDCA", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    // strcasecmp gives zero for equal names, so "display" passes too. The device, port and mode
    // are ignored.
    if (!driver || strcasecmp(driver, "DISPLAY")) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    UserGuard guard(UserLock);
    const HDC dc = AddDeviceContext(OBJ_DC, Desktop().handle);
    // This mark makes ReleaseDC refuse the context and DeleteDC accept it.
    FindDeviceContext(dc)->created = true;
    return dc;
}

HDC WINAPI CreateCompatibleDC(HDC dc) {
    if (FailsWith("CreateCompatibleDC", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    UserGuard guard(UserLock);
    // Null is allowed. A given context is only checked for existence; nothing is taken over from
    // it.
    if (dc && !FindDeviceContext(dc)) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    return AddDeviceContext(OBJ_MEMDC, nullptr);
}

BOOL WINAPI DeleteDC(HDC dc) {
    if (FailsWith("DeleteDC", ERROR_INVALID_HANDLE)) {
        return FALSE;
    }
    UserGuard guard(UserLock);
    const DeviceContext* context = FindDeviceContext(dc);
    if (!context || (context->type != OBJ_MEMDC && !context->created)) {
        SetLastError(ERROR_INVALID_HANDLE);
        return FALSE;
    }
    // Without this the bitmap would still name the deleted context, and SelectObject would refuse
    // it everywhere else.
    if (GdiObject* bitmap = FindGdiObject(context->bitmap)) {
        bitmap->selectedInto = nullptr;
    }
    RemoveDeviceContext(dc);
    return TRUE;
}

HGDIOBJ WINAPI SelectObject(HDC dc, HGDIOBJ object) {
    if (FailsWith("SelectObject", ERROR_INVALID_HANDLE)) {
        return nullptr;
    }
    UserGuard guard(UserLock);
    DeviceContext* context = FindDeviceContext(dc);
    GdiObject* record = FindGdiObject(object);
    if (!context || !record) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    if (record->type == OBJ_BRUSH) {
        return std::exchange(context->brush, object);
    }
    if (record->type == OBJ_FONT) {
        return std::exchange(context->font, object);
    }
    // What is neither brush nor font is handled as a bitmap. It goes into memory contexts only,
    // and into one at a time: while it is in the first, selecting it into a second gives
    // ERROR_INVALID_PARAMETER.
    if (context->type != OBJ_MEMDC || (record->selectedInto && record->selectedInto != dc)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    // The old bitmap is released before the new one is marked. When both are the same, the other
    // order would leave a selected bitmap marked as free.
    FindGdiObject(context->bitmap)->selectedInto = nullptr;
    // Stock bitmaps are never marked, so many contexts can hold one at once.
    record->selectedInto = record->stock ? nullptr : dc;
    return std::exchange(context->bitmap, object);
}

HGDIOBJ WINAPI GetCurrentObject(HDC dc, UINT type) {
    if (FailsWith("GetCurrentObject", ERROR_INVALID_HANDLE)) {
        return nullptr;
    }
    UserGuard guard(UserLock);
    const DeviceContext* context = FindDeviceContext(dc);
    if (!context) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    // The default bitmap is reported as null here, although SelectObject returns it as the
    // previous object.
    const bool hasBitmap = context->bitmap && context->bitmap != DefaultBitmap();
    return type == OBJ_BRUSH                 ? context->brush
           : type == OBJ_FONT                ? context->font
           : type == OBJ_BITMAP && hasBitmap ? context->bitmap
                                             : nullptr;
}

int WINAPI GetDeviceCaps(HDC dc, int index) {
    if (FailsWith("GetDeviceCaps", ERROR_INVALID_HANDLE)) {
        return 0;
    }
    UserGuard guard(UserLock);
    if (!FindDeviceContext(dc)) {
        return 0;
    }
    const ScreenMode mode = CurrentMode();
    // The answer comes from the screen mode of the moment and is the same for each live context;
    // other indexes give 0.
    return index == HORZRES ? mode.width : index == VERTRES ? mode.height : index == BITSPIXEL ? mode.bits : 0;
}

int WINAPI ExtEscape(HDC dc, int escape, int inputSize, LPCSTR input, int outputSize, LPSTR output) {
    long answer = -1;
    // An error set for this call becomes the return value itself; without one it stays -1.
    if (Fails("ExtEscape", &answer)) {
        return answer;
    }
    {
        // The lock covers only the check and is released before the hook runs.
        UserGuard guard(UserLock);
        if (!FindDeviceContext(dc)) {
            return -1;
        }
    }
    return EscapeHook(dc, escape, inputSize, input, outputSize, output);
}
