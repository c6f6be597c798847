// Stands in for the parts of the window-system layer that aren't there yet, so that the library loads. A real
// definition elsewhere replaces the weak one here.
#include "icd/exports.h"

#define WEAK __attribute__((weak))

// Pixel formats and applications
WEAK uint32_t ApplicationId, AppHwFlags;
WEAK bool PreferDepth32, AppFlipAllowed;
WEAK void ApplyApplicationPatches(GLContext*, HWND, uint32_t) {}
WEAK int DescribePixelFormatHw(HDC, PIXELFORMATDESCRIPTOR*, int) {
    return 0;
}
WEAK void InvalidatePixelFormatTable() {}
WEAK int DescribePixelFormatAttribs(HDC, PixelFormatAttribs*, int) {
    return 0;
}
WEAK void BuildVisual(Visual*, const PixelFormatAttribs&) {}
WEAK int WINAPI DrvDescribePixelFormat(HDC, int, UINT, PIXELFORMATDESCRIPTOR*) {
    return 0;
}
WEAK BOOL WINAPI DrvSetPixelFormat(HDC, int) {
    return FALSE;
}
WEAK BOOL WINAPI DrvDescribeLayerPlane(HDC, int, int, UINT, LAYERPLANEDESCRIPTOR*) {
    return FALSE;
}
WEAK int WINAPI DrvGetLayerPaletteEntries(HDC, int, int, int, COLORREF*) {
    return 0;
}
WEAK int WINAPI DrvSetLayerPaletteEntries(HDC, int, int, int, COLORREF*) {
    return 0;
}
WEAK BOOL WINAPI DrvRealizeLayerPalette(HDC, int, BOOL) {
    return FALSE;
}
WEAK BOOL WINAPI DrvValidateVersion(ULONG) {
    return TRUE;
}
