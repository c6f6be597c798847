// The set of buffers of a drawable: what its pixel format asks for, made anew when the window or the screen changes.
#include "context/context.h"
#include "device/clears.h"
#include "device/command_queue.h"
#include "device/escapes.h"
#include "device/fsaa.h"
#include "device/stereo.h"
#include "device/surfaces.h"
#include "texture/texture.h"

bool BuffersRevalidated;

static int AccumBits(const Visual& visual) {
    return visual.accumRedBits + visual.accumGreenBits + visual.accumBlueBits + visual.accumAlphaBits;
}

// ---- Installation --------------------------------------------------------------------------------------------------

static void InstallDepthAndStencil(DrawableBuffers* buffers) {
    const Visual& visual = buffers->visual;
    if (visual.hasDepth) {
        InstallDepthBufferProcs(&buffers->depth, buffers, visual.depthBits);
        InstallDepthBufferProcs(&buffers->stereoDepth, buffers, visual.depthBits);
        InstallCoarseZBufferProcs(&buffers->coarseZ, buffers, visual.depthBits);
        InstallCoarseZBufferProcs(&buffers->stereoCoarseZ, buffers, visual.depthBits);
    }
    if (visual.hasStencil && visual.depthBits > 16) {
        InstallPackedStencilProcs(buffers);
    } else if (visual.hasStencil) {
        InstallColorBufferProcs(&buffers->stencil, buffers, visual.stencilBits);
    }
}

static void InstallDDrawBufferProcs(DrawableRecord* drawable) {
    DrawableBuffers* buffers = &drawable->buffers;
    const Visual& visual = buffers->visual;
    drawable->swap = DDrawSwapBuffers;
    buffers->updateClipList = UpdateClipList;
    buffers->yInverted = true;
    InstallPrimaryBufferProcs(buffers);
    if (visual.doubleBuffer) {
        InstallColorBufferProcs(&buffers->back, buffers, visual.colorBits);
        InstallFsaaBufferProcs(buffers);
    }
    if (visual.hasAccum) {
        InstallMemoryBufferProcs(&buffers->accum, buffers, AccumBits(visual));
    }
    InstallDepthAndStencil(buffers);
}

void SetupWindowBuffers(DrawableRecord* drawable) {
    VynExtEscEnable3DWindow(drawable);
    InstallDDrawBufferProcs(drawable);
}

void SetupDibBuffers(DrawableRecord* drawable) {
    DrawableBuffers* buffers = &drawable->buffers;
    const Visual& visual = buffers->visual;
    InitUnmanagedDIB(buffers, visual.colorIndex
                                  ? visual.colorBits
                                  : visual.redBits + visual.greenBits + visual.blueBits + visual.alphaBits);
    if (visual.doubleBuffer) {  // no bitmap can ask for it, but the system may keep such a format from earlier
        InstallMemoryBufferProcs(&buffers->back, buffers, visual.colorBits);
    }
    if (visual.hasAccum) {
        InstallMemoryBufferProcs(&buffers->accum, buffers, AccumBits(visual));
    }
    if (visual.hasDepth) {
        InstallDibBufferProcs(&buffers->depth, buffers, visual.depthBits > 16 ? 32 : visual.depthBits);
    }
    if (visual.hasStencil && visual.depthBits > 16) {
        InstallPackedStencilProcs(buffers);
    } else if (visual.hasStencil) {
        InstallDibBufferProcs(&buffers->stencil, buffers, visual.stencilBits);
    }
}

static void ReleaseBuffers(DrawableBuffers* buffers) {
    // The front buffer last: a flip chain's back buffer hangs on it.
    for (BufferRecord* record :
         {&buffers->back, &buffers->supersampled, &buffers->supersampleScratch, &buffers->accum, &buffers->depth,
          &buffers->stereoDepth, &buffers->coarseZ, &buffers->stereoCoarseZ, &buffers->stencil, &buffers->front}) {
        if (record->release) {
            record->release(record, buffers);
        }
    }
}

void FreeDrawableBuffers(DrawableRecord* drawable) {
    DrawableLock lock(&drawable->buffers);
    ReleaseBuffers(&drawable->buffers);
}

// ---- Fallback to system memory -------------------------------------------------------------------------------------

// Every later validation tries for the usual storage again.
static BufferUpdate ReinstallBufferAndUpdate(BufferRecord* record, DrawableBuffers* buffers) {
    record->release(record, buffers);
    record->installer(record, buffers, record->bits);
    return record->update(record, buffers);
}

BufferUpdate FallBackToMemory(BufferRecord* record, DrawableBuffers* buffers, const char* text) {
    record->release(record, buffers);
    InstallMemoryBufferProcs(record, buffers, record->bits);
    if (record->update(record, buffers) == BufferUpdate::Failed) {
        ReportDDrawError(text, DDERR_OUTOFMEMORY);
        return BufferUpdate::Failed;
    }
    record->update = ReinstallBufferAndUpdate;
    return BufferUpdate::FellBack;
}

// A back or depth buffer in system memory is presented by the processor.
static void ChooseSwapProc(DrawableBuffers* buffers) {
    buffers->owner->swap = buffers->back.memory || buffers->depth.memory ? CopyBackToFront : DDrawSwapBuffers;
}

// ---- Validation ----------------------------------------------------------------------------------------------------

void ResetAttachedContexts(DrawableBuffers* buffers) {
    if (buffers->owner->attached) {
        VynExtEscWaitEngineIdle(buffers->owner->attached->context);
    }
    for (WglContextRecord* record = buffers->owner->attached; record; record = record->nextOnDrawable) {
        record->context->device.fullStateRequest = true;
        record->context->device.dropQueue = true;
        LetGoTextures(record->context);
    }
    EvictTextures();  // the buffers come first
    MarkContextsDirty(buffers->owner, DIRTY_ALL);
    BuffersRevalidated = true;
}

// Neither video nor system memory is left for a buffer: nothing is drawn, as in a window without a size, until a frame
// begins with memory for it.
static void CloseWindowArea(DrawableBuffers* buffers) {
    buffers->width = buffers->height = 0;
    for (WglContextRecord* record = buffers->owner->attached; record; record = record->nextOnDrawable) {
        record->resized = true;
    }
}

static bool UpdateBuffers(DrawableBuffers* buffers) {
    const Visual& visual = buffers->visual;
    uint32_t mask = 0;
    bool ok = true, haveMemory = true;
    auto update = [&](BufferRecord* record, uint32_t bit) {
        const BufferUpdate result = record->update(record, buffers);
        ok &= result != BufferUpdate::Failed;
        haveMemory &= result != BufferUpdate::Failed || record == &buffers->front;
        mask |= result == BufferUpdate::Done ? bit : 0;
    };
    update(&buffers->front, MaskFront);
    if (visual.doubleBuffer) {
        update(&buffers->back, MaskBack);
        if (buffers->fsaa) {
            buffers->supersampled.update(&buffers->supersampled, buffers);
        }
    }
    if (visual.hasDepth) {
        update(&buffers->depth, MaskDepth);
        if (HasStereoPair(visual)) {
            update(&buffers->stereoDepth, MaskDepth);
        }
        if (Chosen.coarseZ && !visual.memoryDC) {
            buffers->coarseZ.update(&buffers->coarseZ, buffers);
            if (HasStereoPair(visual)) {
                buffers->stereoCoarseZ.update(&buffers->stereoCoarseZ, buffers);
            }
        }
    }
    buffers->accum.address = nullptr;  // made anew when it's used: frames go on without memory for it
    if (visual.hasStencil) {
        update(&buffers->stencil, MaskStencil);
    }
    buffers->mask = mask;
    if (!haveMemory) {
        CloseWindowArea(buffers);
    }
    return ok;
}

void FollowWindowBuffers(GLContext* context) {
    FollowWindowStereo(context);
    if (!context->buffers.drawable->coarseZ.surface) {
        GiveUpCoarseZ(context);
    }
}

static bool MakeWindowBuffers(DrawableBuffers* buffers) {
    FollowDisplayMode(buffers);
    ChooseAntialiasing(buffers);
    buffers->coarseZMode = Chosen.coarseZMode;
    const bool keepSurfaces = ApplicationId == AppWheelOfTime && !ExclusiveFlipWindow && WindowMoveRefresh;
    if (!keepSurfaces) {
        ReleaseBuffers(buffers);
        SetupWindowBuffers(buffers->owner);
    }
    const bool ok = UpdateBuffers(buffers);
    ChooseSwapProc(buffers);
    buffers->newestColor = buffers->newestDepth = Newest::Samples;
    buffers->owner->swapRegion->rdh.nCount = 0;  // its rectangles were parts of the old image
    return ok;
}

// The display mode may change between its query and the last surface.
static bool AreOfOneMode(const DrawableBuffers* buffers) {
    const int bits = buffers->visual.colorBits;
    return buffers->front.bits == bits && (!buffers->back.surface || buffers->back.bits == bits);
}

bool ValidateDrawableBuffers(DrawableBuffers* buffers) {
    GlobalLock globalLock;
    DrawableLock lock(buffers);
    ResetAttachedContexts(buffers);
    if (buffers->visual.memoryDC) {
        ReleaseBuffers(buffers);
        SetupDibBuffers(buffers->owner);
        return UpdateBuffers(buffers);
    }
    buffers->imageLost |= buffers->back.address != nullptr;
    bool ok = MakeWindowBuffers(buffers);
    for (int tries = 0; tries < 3 && !AreOfOneMode(buffers); ++tries) {
        ok = MakeWindowBuffers(buffers);
    }
    return ok;
}

// ---- Video memory --------------------------------------------------------------------------------------------------

namespace {

// While it lives no texture is in texture memory: other threads wait, and lose what they haven't sent to the engine.
struct EmptyTextureMemory {
    EmptyTextureMemory() {
        ForEachDrawable([](DrawableRecord* drawable) { EnterCriticalSection(&drawable->buffers.lock); });
        EnterCriticalSection(&TextureMemorySection);
        ForEachDrawable([](DrawableRecord* drawable) { ResetAttachedContexts(&drawable->buffers); });
    }
    ~EmptyTextureMemory() {
        LeaveCriticalSection(&TextureMemorySection);
        ForEachDrawable([](DrawableRecord* drawable) { LeaveCriticalSection(&drawable->buffers.lock); });
    }
    const GlobalLock globalLock;
};

}  // namespace

bool GetVideoMemory(bool needed, const std::function<bool()>& ask) {
    if (ask()) {
        return true;
    }
    FreeTextureMemory();
    if (ask()) {
        return true;
    }
    if (!needed) {
        return false;
    }
    const EmptyTextureMemory empty;
    return ask();
}

static bool HasVideoMemory(uint64_t bytes) {
    DDSCAPS2 caps = {.dwCaps = DDSCAPS_VIDEOMEMORY | DDSCAPS_LOCALVIDMEM};
    DWORD total = 0, available = 0;
    return GetPrimaryDDraw()->GetAvailableVidMem(&caps, &total, &available) != DD_OK || available > bytes;
}

void RequireVideoMemory(HWND window, const Visual& visual) {
    RECT area;
    GetWindowRect(window, &area);
    const int colorBytes = visual.doubleBuffer && visual.rgba ? visual.colorBits / 8 : 0;
    const int depthBytes = visual.hasDepth ? visual.depthBits / 8 : 0;
    const uint64_t pixels = uint64_t(area.right - area.left) * uint64_t(area.bottom - area.top);
    const uint64_t bytes = pixels * uint64_t(colorBytes + depthBytes);
    if (!IsPbuffer(window) && !GetVideoMemory(true, [=] { return HasVideoMemory(bytes); })) {
        FatalSurfaceError(DDERR_OUTOFVIDEOMEMORY);
    }
}
