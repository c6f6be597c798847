// The driver's library and its entry points.
#pragma once

#include <windows.h>

#include "loader/gl_table.h"

namespace Loader {

using DHGLRC = ULONG;  // the driver's handle of a context

struct DriverProcs {
    BOOL(WINAPI* DllMain)(HINSTANCE instance, DWORD reason, void* reserved);
    BOOL(WINAPI* DrvValidateVersion)(ULONG version);
    int(WINAPI* DrvDescribePixelFormat)(HDC dc, int format, UINT size, PIXELFORMATDESCRIPTOR* descriptor);
    BOOL(WINAPI* DrvSetPixelFormat)(HDC dc, int format);
    DHGLRC(WINAPI* DrvCreateContext)(HDC dc);
    DHGLRC(WINAPI* DrvCreateLayerContext)(HDC dc, int plane);
    const GlTable*(WINAPI* DrvSetContext)(HDC dc, DHGLRC context, void(WINAPI* setTable)(const GlTable*));
    BOOL(WINAPI* DrvReleaseContext)(DHGLRC context);
    BOOL(WINAPI* DrvDeleteContext)(DHGLRC context);
    BOOL(WINAPI* DrvShareLists)(DHGLRC source, DHGLRC receiver);
    BOOL(WINAPI* DrvCopyContext)(DHGLRC source, DHGLRC destination, UINT mask);
    PROC(WINAPI* DrvGetProcAddress)(const char* name);
    BOOL(WINAPI* DrvSwapBuffers)(HDC dc);
    BOOL(WINAPI* DrvSwapLayerBuffers)(HDC dc, UINT planes);
    BOOL(WINAPI* DrvDescribeLayerPlane)(HDC dc, int format, int plane, UINT size, LAYERPLANEDESCRIPTOR* descriptor);
    int(WINAPI* DrvGetLayerPaletteEntries)(HDC dc, int plane, int start, int count, COLORREF* colors);
    int(WINAPI* DrvSetLayerPaletteEntries)(HDC dc, int plane, int start, int count, const COLORREF* colors);
    BOOL(WINAPI* DrvRealizeLayerPalette)(HDC dc, int plane, BOOL realize);
};
extern DriverProcs Driver;

// Loads the driver at the first call. False when there is none that works; `Driver` must not be used then.
bool HasDriver();

// Releases the thread's current context; false when the driver refuses. A context that the thread goes on to work with
// is `taken`, and stays out of reach for others.
bool ReleaseCurrent(const Context* taken = nullptr);
// Forgets what is current on the calling thread, without a word to the driver.
void ForgetCurrent(const Context* taken = nullptr);
bool OtherThreadsDraw();  // have a context current
// Forgets all contexts, on all threads.
void ForgetContexts();

}  // namespace Loader
