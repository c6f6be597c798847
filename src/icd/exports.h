// The functions that the system's OpenGL loader looks up by name.
#pragma once

#include "icd/icd.h"

using DHGLRC = ULONG;  // the driver's handle of a context

#pragma GCC visibility push(default)
extern "C" {
BOOL WINAPI DllMain(HINSTANCE instance, DWORD reason, void* reserved);
BOOL WINAPI DrvValidateVersion(ULONG version);
int WINAPI DrvDescribePixelFormat(HDC dc, int format, UINT size, PIXELFORMATDESCRIPTOR* descriptor);
BOOL WINAPI DrvSetPixelFormat(HDC dc, int format);
DHGLRC WINAPI DrvCreateContext(HDC dc);
DHGLRC WINAPI DrvCreateLayerContext(HDC dc, int plane);
const DispatchTable* WINAPI DrvSetContext(HDC dc, DHGLRC handle, void(WINAPI* setProcTable)(const DispatchTable*));
BOOL WINAPI DrvReleaseContext(DHGLRC handle);
BOOL WINAPI DrvDeleteContext(DHGLRC handle);
BOOL WINAPI DrvShareLists(DHGLRC source, DHGLRC receiver);
BOOL WINAPI DrvCopyContext(DHGLRC source, DHGLRC destination, UINT mask);
PROC WINAPI DrvGetProcAddress(const char* name);
BOOL WINAPI DrvSwapBuffers(HDC dc);
BOOL WINAPI DrvSwapLayerBuffers(HDC dc, UINT planes);
BOOL WINAPI DrvDescribeLayerPlane(HDC dc, int format, int plane, UINT size, LAYERPLANEDESCRIPTOR* descriptor);
int WINAPI DrvGetLayerPaletteEntries(HDC dc, int plane, int start, int count, COLORREF* colors);
int WINAPI DrvSetLayerPaletteEntries(HDC dc, int plane, int start, int count, COLORREF* colors);
BOOL WINAPI DrvRealizeLayerPalette(HDC dc, int plane, BOOL realize);
}
#pragma GCC visibility pop
