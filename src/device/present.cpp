// Swaps: the back buffer to the screen, and the window's visible part.
#include <algorithm>

#include "context/context.h"
#include "device/fsaa.h"
#include "device/stereo.h"
#include "device/surfaces.h"
#include "glcore/glcore.h"

uint32_t FrameCounter;

// From client coordinates.
static RECT OnScreen(const DrawableRecord* drawable, const RECT& area) {
    return {area.left + drawable->x, area.top + drawable->y, area.right + drawable->x, area.bottom + drawable->y};
}

// ---- Clip list -----------------------------------------------------------------------------------------------------

void SetClipRects(DrawableBuffers* buffers, uint32_t count, const RECT* rects) {
    WglFree(buffers->clipRects);
    buffers->clipRects = static_cast<RECT*>(WglCalloc(std::max(count, 1u), sizeof(RECT)));
    buffers->clipRectCount = buffers->clipRects ? count : 0;
    std::copy_n(rects, buffers->clipRectCount, buffers->clipRects);
}

// From rectangles on the screen to the part of the client area that contexts draw to.
static void BuildClipRects(DrawableRecord* drawable, RGNDATA* region) {
    auto* rects = reinterpret_cast<RECT*>(region->Buffer);
    const RECT& part = drawable->swapRect;
    for (DWORD i = 0; i < region->rdh.nCount; ++i) {
        auto clampX = [&](LONG x) { return std::max(part.left, std::min(x - drawable->x, part.right)); };
        auto clampY = [&](LONG y) { return std::max(part.top, std::min(y - drawable->y, part.bottom)); };
        rects[i] = {clampX(rects[i].left), clampY(rects[i].top), clampX(rects[i].right), clampY(rects[i].bottom)};
    }
    const RECT empty = {};
    SetClipRects(&drawable->buffers, std::max(region->rdh.nCount, DWORD(1)), region->rdh.nCount ? rects : &empty);
}

// The visible rectangles of a window within a part of the screen: all of it when there is no list. Null after a
// failure, which is reported.
static RGNDATA* ReadClipList(IDirectDrawClipper* clipper, RECT part) {
    for (;;) {  // the list may grow between the two calls
        DWORD size = 0;
        if (!CheckDDraw(clipper->GetClipList(&part, nullptr, &size), "DDraw: UpdateClipList: GetClipList (1)")) {
            return nullptr;
        }
        auto* region = static_cast<RGNDATA*>(WglCalloc(1, std::max(size_t(size), sizeof(RGNDATA) + sizeof part)));
        if (region && !size) {
            region->rdh.nCount = 1;
            memcpy(region->Buffer, &part, sizeof part);
        }
        const HRESULT result = !region || !size ? DD_OK : clipper->GetClipList(&part, region, &size);
        if (result != DDERR_REGIONTOOSMALL) {
            CheckDDraw(result, "DDraw: UpdateClipList: GetClipList (2)");
            return region;
        }
        WglFree(region);
    }
}

void UpdateClipList(DrawableBuffers* buffers) {
    DrawableRecord* drawable = buffers->owner;
    DrawableLock lock(buffers);
    if (ExclusiveFlipMode(buffers) && Chosen.flipNoClip) {
        if (drawable->swapRectSet) {
            SetClipRects(buffers, 1, &drawable->swapRect);
        }
        return;
    }
    buffers->front.update(&buffers->front, buffers);  // makes the clipper if that failed before
    IDirectDrawClipper* clipper = buffers->front.side.clipper;
    BOOL changed = FALSE;
    if (!clipper || !CheckDDraw(clipper->IsClipListChanged(&changed), "DDraw: UpdateClipList: IsClipListChanged") ||
        (!changed && !drawable->swapRectSet)) {
        return;
    }
    RGNDATA* region = ReadClipList(clipper, OnScreen(drawable, drawable->swapRect));
    if (region) {
        BuildClipRects(drawable, region);
        WglFree(region);
    }
    drawable->swapRectSet = !region || !buffers->clipRects;  // without memory for it the next one tries again
}

// ---- Bookkeeping of a frame ----------------------------------------------------------------------------------------

// The calling thread's context, when it draws to this drawable.
static GLContext* ContextOn(const DrawableRecord* drawable) {
    GLContext* context = GetCurrentContext();
    return context->buffers.drawable == &drawable->buffers ? context : nullptr;
}

static void OnSwapFrame(GLContext* context) {
    ++FrameCounter;
    const bool dumpStarts = Chosen.dumpStart && --Chosen.dumpStart == 0;
    if (dumpStarts) {
        ChooseSubmission();
    }
    if (FrameCounter > Config.dropCount) {
        Chosen.pDrop = Chosen.ptsDrop = Chosen.ptDrop = 0;
    }
    if (!context) {
        return;
    }
    if (dumpStarts) {  // the first submission sets the engine up from nothing
        MarkDirty(context, DIRTY_ALL);
        context->device.fullStateRequest = true;
    }
    if (!Chosen.ptDrop) {
        context->hw.built.enable1 &= ~uint32_t(ENABLE1_PT_DROP);
    }
    if (context->appPatchFlags & PatchFinishBeforeSwap) {
        context->procs.finishEngine(context);
    }
}

// ---- Presenting ----------------------------------------------------------------------------------------------------

// The part of the window that the application wants to see on the screen; empty when none of it lies in the window.
static RECT HintedPart(const DrawableRecord* drawable) {
    const RECT& bound = drawable->swapRegion->rdh.rcBound;
    return {std::max<LONG>(bound.left, 0), std::max<LONG>(bound.top, 0), std::min<LONG>(bound.right, drawable->width),
            std::min<LONG>(bound.bottom, drawable->height)};
}

static HRESULT BlitToScreen(DrawableRecord* drawable, RECT part) {
    if (part.left >= part.right || part.top >= part.bottom) {
        return DD_OK;
    }
    RECT onScreen = OnScreen(drawable, part);
    DrawableBuffers& buffers = drawable->buffers;
    return buffers.front.surface->Blt(&onScreen, buffers.back.surface, &part, DDBLT_WAIT, nullptr);
}

static HRESULT BlitWindow(DrawableRecord* drawable) {
    const HRESULT result = BlitToScreen(drawable, {0, 0, drawable->width, drawable->height});
    CheckDDraw(result, "Stereo__wglDDrawDDrawSwapBuffers: DDraw Blt");
    return result;
}

// Another thread than the one that draws may show the window, or the same one when it has let its context go.
static DWORD FlipFlags(const DrawableBuffers* buffers, const GLContext* context) {
    if (const WglContextRecord* first = buffers->owner->attached; !context && first) {
        context = first->context;
    }
    if (context ? context->device.stereoOn : buffers->visual.stereoActive != 0) {
        return DDFLIP_WAIT | DDFLIP_STEREO;
    }
    const bool atRetrace = AppHwFlags & HwFlipAtRetrace || (context && context->swapInterval != 0);
    return atRetrace ? DDFLIP_WAIT : DDFLIP_WAIT | DDFLIP_NOVSYNC;
}

static void ExchangeFlipImages(DrawableBuffers* buffers, bool bothEyes) {
    std::swap(buffers->front.address, buffers->back.address);
    if (bothEyes) {
        std::swap(buffers->front.secondAddress, buffers->back.secondAddress);
    }
    if (buffers->newestColor == Newest::Both) {  // the back buffer has another one now
        buffers->newestColor = Newest::Samples;
    }
    MarkContextsDirty(buffers->owner, DIRTY_BUFFERS);  // they choose anew where they draw
}

static HRESULT Flip(DrawableBuffers* buffers, GLContext* context) {
    const DWORD flags = FlipFlags(buffers, context);
    HRESULT result;
    do {
        result = buffers->front.surface->Flip(nullptr, flags);
    } while (result == DDERR_WASSTILLDRAWING || result == DDERR_SURFACEBUSY);
    if (result == DD_OK) {
        ExchangeFlipImages(buffers, flags & DDFLIP_STEREO);
        return DD_OK;
    }
    if (result != DDERR_SURFACELOST) {
        ReportDDrawError("Stereo__wglDDrawDDrawSwapBuffers: DDraw Flip", result);
    }
    return DDERR_SURFACELOST;  // restoring the surfaces is the way out of every failure
}

static HRESULT Present(DrawableRecord* drawable, GLContext* context) {
    DrawableBuffers* buffers = &drawable->buffers;
    if (drawable->swapRegion->rdh.nCount) {
        return BlitToScreen(drawable, HintedPart(drawable));
    }
    if (!drawable->width || !drawable->height) {
        return DD_OK;
    }
    const HRESULT result = ExclusiveFlipMode(buffers) ? Flip(buffers, context) : BlitWindow(drawable);
    if (result == DD_OK && context) {
        RefreshStereoSettings(drawable, context);
    }
    return result;
}

bool DDrawSwapBuffers(DrawableRecord* drawable) {
    DrawableBuffers* buffers = &drawable->buffers;
    GLContext* context = ContextOn(drawable);
    OnSwapFrame(context);
    if (Config.disableSwap) {
        return true;
    }
    DumpFrameInfo(DumpEvent::Frame);
    GlobalLock globalLock;
    DrawableLock lock(buffers);
    buffers->swapThread = GetCurrentThreadId();
    if (context) {
        LockDrawable(buffers, context);  // tells it of a resize, once a frame
        UnlockDrawable(buffers);
        FsaaResolveForReading(context);
        FlushCommandBuffer(context);  // which is all that a window with one buffer needs
    }
    if (!buffers->front.surface || !buffers->back.surface) {
        return false;
    }
    buffers->updateClipList(buffers);
    if (IDirectDrawClipper* clipper = buffers->front.side.clipper) {
        CheckDDraw(buffers->front.surface->SetClipper(clipper), "Update: SetClipper");
    }
    const HRESULT result = Present(drawable, context);
    if (result == DDERR_SURFACELOST) {
        RestoreDrawableSurfaces(buffers);
        return true;
    }
    return CheckDDraw(result, "DDraw: SwapBuffers: Blt");
}

bool CopyBackToFront(DrawableRecord* drawable) {
    DrawableBuffers* buffers = &drawable->buffers;
    if (GLContext* context = ContextOn(drawable)) {
        context->procs.finishEngine(context);
    }
    GlobalLock globalLock;
    DrawableLock lock(buffers);
    BufferRecord *front = &buffers->front, *back = &buffers->back;
    if (!front->surface) {
        return false;
    }
    if (!back->width || !back->height) {
        return true;
    }
    if (!front->lock(front, buffers)) {
        RestoreDrawableSurfaces(buffers);
        return true;
    }
    if (back->lock && !back->lock(back, buffers)) {
        front->unlock(front, buffers);
        RestoreDrawableSurfaces(buffers);
        return true;
    }
    const WholeWindowClip clip(buffers);
    for (uint32_t i = 0; i < buffers->clipRectCount; ++i) {
        RECT part = buffers->clipRects[i];
        part.left = std::max<LONG>(part.left, 0);
        part.top = std::max<LONG>(part.top, 0);
        part.right = std::min<LONG>(part.right, std::min(back->width, drawable->width));
        part.bottom = std::min<LONG>(part.bottom, std::min(back->height, drawable->height));
        for (LONG row = part.top; row < part.bottom && part.left < part.right; ++row) {
            memcpy(front->address + row * front->pitchBytes + part.left * front->bytesPerPixel,
                   back->address + row * back->pitchBytes + part.left * back->bytesPerPixel,
                   size_t(part.right - part.left) * size_t(front->bytesPerPixel));
        }
    }
    if (back->unlock) {
        back->unlock(back, buffers);
    }
    front->unlock(front, buffers);
    return true;
}
