// After the display mode changed, or another program had the screen: every surface of a window is lost.
#include "context/context.h"
#include "device/clears.h"
#include "device/surfaces.h"
#include "glcore/glcore.h"
#include "swrast/swrast.h"

// Gives a visual the colours of the display mode.
static void FollowDisplayFormat(Visual* visual, const DDPIXELFORMAT& display) {
    const bool hasAlpha = display.dwRGBBitCount == 32;
    visual->colorBits = visual->indexBits = int(display.dwRGBBitCount);
    visual->redMask = display.dwRBitMask;
    visual->greenMask = display.dwGBitMask;
    visual->blueMask = display.dwBBitMask;
    visual->alphaMask = hasAlpha ? 0xFF000000 : 0;
    visual->redBits = __builtin_popcountl(display.dwRBitMask);
    visual->greenBits = __builtin_popcountl(display.dwGBitMask);
    visual->blueBits = __builtin_popcountl(display.dwBBitMask);
    visual->alphaBits = hasAlpha ? 8 : 0;
}

void FollowDisplayMode(DrawableBuffers* buffers) {
    DrawableRecord* drawable = buffers->owner;
    DDSURFACEDESC2 mode = {.dwSize = sizeof mode};
    const Visual& visual = buffers->visual;
    const DDPIXELFORMAT& display = mode.ddpfPixelFormat;
    if (!CheckDDraw(GetPrimaryDDraw()->GetDisplayMode(&mode), "__wglDDrawRestoreBuffer(): GetDisplayMode()") ||
        (display.dwRBitMask == visual.redMask && int(display.dwRGBBitCount) == visual.colorBits) || !visual.rgba) {
        return;
    }
    // The pixel format of that number may have another depth now; the window's contexts keep theirs.
    PixelFormatAttribs attribs;
    const HDC dc = GetDC(drawable->window);  // the drawable's may be given back already, and be the screen's now
    const bool exists = DescribePixelFormatAttribs(dc, &attribs, drawable->pixelFormat);
    ReleaseDC(drawable->window, dc);
    buffers->visual.sampleBuffers = exists ? attribs.sampleBuffers : 0;
    FollowDisplayFormat(&buffers->visual, display);
    UpdateContextsVisual(drawable);
    for (WglContextRecord* record = drawable->attached; record; record = record->nextOnDrawable) {
        record->visual = buffers->visual;
        FollowColorFormat(record->context);
    }
}

void RestoreDrawableSurfaces(DrawableBuffers* buffers) {
    GlobalLock globalLock;
    DrawableLock lock(buffers);
    ValidateDrawableBuffers(buffers);
    GLContext* current = GetCurrentContext();
    const bool insideBegin = current->validation.beginState == InsideBegin;
    if (current->buffers.drawable == buffers && buffers->visual.hasDepth && !insideBegin) {
        // At once: the caller may be about to draw by the processor.
        ValidatePending(current);
        BeginClears(current);
        current->buffers.depth.clear(&current->buffers.depth);
        current->procs.finishEngine(current);
    }
}

// Whether another program had the screen meanwhile. Another window of this process may have made the front buffer anew
// already.
static bool CanRestoreSurfaces(DrawableBuffers* buffers) {
    const DrawableLock lock(buffers);
    const auto isLost = [](const BufferRecord& record) { return record.surface && record.surface->IsLost() != DD_OK; };
    return (isLost(buffers->front) || isLost(buffers->back)) && !SurfacesAreTaken();
}

void RestoreLostSurfaces(GLContext* context) {
    context->device.frameStarts = false;
    const DrawableBuffers* drawable = context->buffers.drawable;
    if (!drawable->width && drawable->owner->width) {  // there was no memory for its buffers
        HwApplyViewport(context);
    }
    if (CanRestoreSurfaces(context->buffers.drawable) || CanShowAgain(context->buffers.drawable)) {
        RestoreDrawableSurfaces(context->buffers.drawable);
    }
}

void StartFrame(GLContext* context) {
    context->device.frameStarts = true;
    MarkDirty(context, 0);
}
