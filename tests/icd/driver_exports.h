// The driver's exports, called without the loader, and windows for them.
#pragma once

#include "support/test_window.h"

// A window with a pixel format and no context.
struct FormatWindow : TestWindow {
    explicit FormatWindow(int format = 2, WindowOptions options = {}) : TestWindow((options.context = false, options)) {
        EXPECT_TRUE(SetPixelFormat(dc, format, nullptr));
    }
};

using LoaderCallback = void(WINAPI*)(const uint32_t* table);

inline ULONG CreateContext(HDC dc) {
    return Sim::Export<ULONG(WINAPI*)(HDC)>("DrvCreateContext")(dc);
}
// The table: the number of entries, then a procedure for each.
inline const uint32_t* SetContext(HDC dc, ULONG context, LoaderCallback callback = nullptr) {
    return Sim::Export<const uint32_t*(WINAPI*)(HDC, ULONG, LoaderCallback)>("DrvSetContext")(dc, context, callback);
}
inline BOOL ReleaseContext(ULONG context) {
    return Sim::Export<BOOL(WINAPI*)(ULONG)>("DrvReleaseContext")(context);
}
inline BOOL DeleteContext(ULONG context) {
    return Sim::Export<BOOL(WINAPI*)(ULONG)>("DrvDeleteContext")(context);
}
inline BOOL ShareLists(ULONG source, ULONG receiver) {
    return Sim::Export<BOOL(WINAPI*)(ULONG, ULONG)>("DrvShareLists")(source, receiver);
}
inline BOOL CopyContext(ULONG source, ULONG destination, UINT mask) {
    return Sim::Export<BOOL(WINAPI*)(ULONG, ULONG, UINT)>("DrvCopyContext")(source, destination, mask);
}
inline PROC GetProc(const char* name) {
    return Sim::Export<PROC(WINAPI*)(const char*)>("DrvGetProcAddress")(name);
}
inline BOOL SwapWindow(HDC dc) {
    return Sim::Export<BOOL(WINAPI*)(HDC)>("DrvSwapBuffers")(dc);
}
