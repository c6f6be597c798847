// After the display mode changed, or another program had the screen: every surface of a window is lost.
#include "context/context.h"
#include "device/buffers.h"
#include "device/surfaces.h"
#include "swrast/swrast.h"

static int CountMaskBits(uint32_t mask) {
    return __builtin_popcount(mask);
}

static int MaskShift(uint32_t mask) {
    return mask ? __builtin_ctz(mask) : 0;
}

// Gives a pixel format the colours of the display mode.
static void FollowDisplayFormat(PixelFormatAttribs* attribs, const DDPIXELFORMAT& display) {
    attribs->colorBits = int(display.dwRGBBitCount);
    attribs->redBits = CountMaskBits(display.dwRBitMask);
    attribs->greenBits = CountMaskBits(display.dwGBitMask);
    attribs->blueBits = CountMaskBits(display.dwBBitMask);
    attribs->alphaBits = attribs->colorBits == 32 ? 8 : 0;
    attribs->redShift = MaskShift(display.dwRBitMask);
    attribs->greenShift = MaskShift(display.dwGBitMask);
    attribs->blueShift = MaskShift(display.dwBBitMask);
    attribs->alphaShift = attribs->colorBits == 32 ? 24 : 0;

    PIXELFORMATDESCRIPTOR& descriptor = attribs->descriptor;
    descriptor.cColorBits = BYTE(attribs->colorBits);
    descriptor.cRedBits = BYTE(attribs->redBits);
    descriptor.cGreenBits = BYTE(attribs->greenBits);
    descriptor.cBlueBits = BYTE(attribs->blueBits);
    descriptor.cAlphaBits = BYTE(attribs->alphaBits);
    descriptor.cRedShift = BYTE(attribs->redShift);
    descriptor.cGreenShift = BYTE(attribs->greenShift);
    descriptor.cBlueShift = BYTE(attribs->blueShift);
    descriptor.cAlphaShift = BYTE(attribs->alphaShift);
}

void FollowDisplayMode(DrawableBuffers* buffers) {
    DrawableRecord* drawable = buffers->owner;
    DDSURFACEDESC2 mode = {.dwSize = sizeof mode};
    if (!CheckDDraw(GetPrimaryDDraw()->GetDisplayMode(&mode), "__wglDDrawRestoreBuffer(): GetDisplayMode()") ||
        mode.ddpfPixelFormat.dwRBitMask == buffers->visual.redMask || !buffers->visual.rgba) {
        return;
    }
    PixelFormatAttribs attribs;
    if (!DescribePixelFormatAttribs(drawable->dc, &attribs, drawable->pixelFormat)) {
        return;
    }
    FollowDisplayFormat(&attribs, mode.ddpfPixelFormat);
    BuildVisual(&buffers->visual, attribs);
    UpdateContextsVisual(buffers->visual);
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
    if (current->buffers.drawable == buffers && buffers->visual.hasDepth) {
        // At once: the caller may be about to draw by the processor.
        FlushCommandBuffer(current);
        current->buffers.depth.clear(&current->buffers.depth);
        current->procs.finishEngine(current);
    }
}
