// Stands in for the parts of the window-system layer that aren't there yet, so that the library loads. A real
// definition elsewhere replaces the weak one here.
#include "context/context.h"
#include "icd/contexts.h"
#include "icd/dispatch.h"
#include "icd/drawables.h"
#include "icd/exports.h"

#define WEAK __attribute__((weak))

// Contexts
WEAK void AbandonCurrentContext() {}
WEAK void DeleteAllContexts() {}
WEAK DHGLRC WINAPI DrvCreateContext(HDC) {
    return 0;
}
WEAK DHGLRC WINAPI DrvCreateLayerContext(HDC, int) {
    return 0;
}
WEAK const DispatchTable* WINAPI DrvSetContext(HDC, DHGLRC, void(WINAPI*)(const DispatchTable*)) {
    return nullptr;
}
WEAK BOOL WINAPI DrvReleaseContext(DHGLRC) {
    return FALSE;
}
WEAK BOOL WINAPI DrvDeleteContext(DHGLRC) {
    return FALSE;
}
WEAK BOOL WINAPI DrvShareLists(DHGLRC, DHGLRC) {
    return FALSE;
}
WEAK BOOL WINAPI DrvCopyContext(DHGLRC, DHGLRC, UINT) {
    return FALSE;
}

// Drawables
WEAK void FindDrawablesOfWindow(HDC, HWND, DrawableRecord* (&list)[MaxDrawablesOfWindow + 1]) {
    list[0] = nullptr;
}
WEAK void DrawableWindowDestroyed(DrawableRecord*, HWND) {}
WEAK void NotifyDrawablePaletteChanged(DrawableRecord*) {}
WEAK void DeleteAllDrawables() {}
WEAK void RefreshDrawable(DrawableRecord*) {}
WEAK BOOL WINAPI DrvSwapBuffers(HDC) {
    return FALSE;
}
WEAK BOOL WINAPI DrvSwapLayerBuffers(HDC, UINT) {
    return FALSE;
}

// Dispatch
extern const DispatchTable ExecuteDispatchTable WEAK = {}, CompileDispatchTable WEAK = {}, NoOpDispatchTable WEAK = {};
WEAK GLContext* NullContext;
static GenericContext NullStorage;
WEAK bool CreateNullContext() {
    NullContext = static_cast<GLContext*>(&NullStorage);
    return true;
}
WEAK void FreeNullContext() {}
WEAK PROC WINAPI DrvGetProcAddress(const char*) {
    return nullptr;
}
WEAK BOOL WINAPI DrvValidateVersion(ULONG) {
    return TRUE;
}
#define ENTRY(slot, result, Name, parameters, arguments) \
    WEAK result APIENTRY Dispatch##Name parameters {     \
        return (result)0;                                \
    }
#include "icd/gl_entries.inc"
#undef ENTRY

// Pixel formats and applications
WEAK uint32_t ApplicationId, AppHwFlags;
WEAK bool PreferDepth32, AppFlipAllowed;
WEAK void ApplyApplicationPatches(GLContext*, HWND, uint32_t) {}
WEAK int DescribePixelFormatHw(HDC, PIXELFORMATDESCRIPTOR*, int) {
    return 0;
}
WEAK void InvalidatePixelFormatTable() {}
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
