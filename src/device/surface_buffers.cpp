// Off-screen surfaces as buffers of a window: colour, depth, coarse depth.
#include <algorithm>
#include <utility>

#include "device/surfaces.h"

// ---- Common --------------------------------------------------------------------------------------------------------

void SetBufferFormat(BufferRecord* record, int bits) {
    record->bits = bits;
    record->bytesPerPixel = std::max((bits - 1) / 8 + 1, 1);
}

SurfaceLock LockSurface(IDirectDrawSurface7* surface, RECT* part, DDSURFACEDESC2* description) {
    constexpr int busyTries = 2000, otherTries = 50;
    for (int busy = 0, other = 0;;) {
        *description = {.dwSize = sizeof *description};
        const HRESULT result = surface->Lock(part, description, DDLOCK_WAIT, nullptr);
        if (result == DD_OK) {
            return SurfaceLock::Locked;
        }
        if (result == DDERR_SURFACELOST) {
            return SurfaceLock::Lost;
        }
        if (result == DDERR_SURFACEBUSY && ++busy < busyTries) {  // another window draws
            Sleep(1);
        } else if (result == DDERR_SURFACEBUSY || ++other == otherTries) {
            ReportDDrawError("DDraw: LockPrimary: Lock", result);
            return SurfaceLock::Failed;
        }
    }
}

// Null stands for all of the surface.
static RECT* LockedPart(SideBlock& side) {
    return side.partLocked ? &side.lockRect : nullptr;
}

void UseLockScratch(BufferRecord* record, DrawableBuffers* buffers) {
    if (record->pitchBytes == 0) {
        record->pitchBytes = (buffers->width + 16) * record->bytesPerPixel;
    }
    const int height = std::max({record->height, buffers->height, 1});
    record->side.lockScratch = WglCalloc(size_t(height), size_t(record->pitchBytes));
    record->side.surfaceAddress = record->address;
    record->address = static_cast<uint8_t*>(record->side.lockScratch);
}

void LockSecondImage(BufferRecord* record, const void* start) {
    SideBlock& side = record->side;
    DDSURFACEDESC2 description;
    side.secondLocked = record->secondSurface &&
                        LockSurface(record->secondSurface, LockedPart(side), &description) == SurfaceLock::Locked;
    if (side.secondLocked) {
        const auto offset = record->address - static_cast<const uint8_t*>(start);
        record->secondAddress = static_cast<uint8_t*>(description.lpSurface) + offset;
    }
}

static bool LockSurfaceBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    DDSURFACEDESC2 description;
    record->side.partLocked = false;
    const SurfaceLock lock =
        record->surface ? LockSurface(record->surface, nullptr, &description) : SurfaceLock::Failed;
    if (lock == SurfaceLock::Locked) {
        record->address = static_cast<uint8_t*>(description.lpSurface);
        record->pitchBytes = description.lPitch;
        LockSecondImage(record, description.lpSurface);
    } else if (lock == SurfaceLock::Failed) {
        UseLockScratch(record, buffers);
    }
    return lock != SurfaceLock::Lost;
}

void UnlockSurfaceBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    SideBlock& side = record->side;
    if (std::exchange(side.secondLocked, false)) {
        CheckDDraw(record->secondSurface->Unlock(LockedPart(side)), "DDraw: Unlock fail");
    }
    if (side.lockScratch) {
        WglFree(side.lockScratch);
        side.lockScratch = nullptr;
        record->address = side.surfaceAddress;
    } else if (record->surface) {
        CheckDDraw(record->surface->Unlock(LockedPart(side)),
                   record == &buffers->stencil ? "DDraw: Unlock (stencil)" : "DDraw: Unlock fail");
    }
}

void FreeSurfaceBuffer(BufferRecord* record, DrawableBuffers*) {
    if (record->surface) {
        record->surface->Release();
        record->surface = nullptr;
    }
    record->address = record->secondAddress = nullptr;
}

IDirectDrawSurface7* CreateSurface(DrawableBuffers* buffers, DDSURFACEDESC2* description, const char* text,
                                   bool canGiveUp) {
    IDirectDrawSurface7* surface = nullptr;
    HRESULT result = DD_OK;
    const bool isPbuffer = IsPbuffer(buffers->owner->window);
    canGiveUp = canGiveUp && (buffers->fsaa || buffers->visual.stereoActive || isPbuffer);
    // Without a back buffer on the card the processor would draw the window.
    const bool needed = !canGiveUp || (!buffers->back.surface && !isPbuffer);
    const bool found = GetVideoMemory(needed, [&] {
        result = GetPrimaryDDraw()->CreateSurface(description, &surface, nullptr);
        return result != DDERR_OUTOFVIDEOMEMORY;
    });
    if (!found && !canGiveUp) {
        FatalSurfaceError(result);
    }
    return CheckDDraw(result, text) ? surface : nullptr;
}

// Takes over a new surface: notes where it lies, and fills it with a byte. Without a number of bits it asks the
// surface.
static bool DescribeSurface(BufferRecord* record, IDirectDrawSurface7* surface, int bits, int fillByte,
                            const char* lockText, const char* unlockText) {
    record->surface = surface;
    DDSURFACEDESC2 description = {.dwSize = sizeof description};
    if (!CheckDDraw(surface->Lock(nullptr, &description, DDLOCK_WAIT, nullptr), lockText)) {
        return false;
    }
    SetBufferFormat(record, bits ? bits : int(description.ddpfPixelFormat.dwRGBBitCount));
    record->pitchBytes = description.lPitch;
    record->address = static_cast<uint8_t*>(description.lpSurface);
    if (fillByte >= 0) {
        memset(description.lpSurface, fillByte, size_t(description.lPitch) * description.dwHeight);
    }
    return CheckDDraw(surface->Unlock(nullptr), unlockText);
}

static DDSURFACEDESC2 DescribeNewSurface(int width, int height, DWORD flags, DWORD caps) {
    DDSURFACEDESC2 description = {.dwSize = sizeof description};
    description.dwFlags = DDSD_CAPS | DDSD_HEIGHT | DDSD_WIDTH | flags;
    description.dwWidth = DWORD(std::max(width, 1));
    description.dwHeight = DWORD(std::max(height, 1));
    description.ddsCaps.dwCaps = caps | DDSCAPS_3DDEVICE | DDSCAPS_VIDEOMEMORY;
    description.dwReserved = 1;
    return description;
}

static void ResetGeometry(BufferRecord* record, int bits) {
    record->width = record->height = 0;
    record->address = record->secondAddress = nullptr;
    record->pitchBytes = 0;
    SetBufferFormat(record, bits);
}

// ---- Colour --------------------------------------------------------------------------------------------------------

bool VynCreateDDrawSurface(DrawableBuffers* buffers, BufferRecord* record) {
    constexpr int fillByte = 0xFF;
    if (!buffers->front.surface) {  // nor does the engine know where video memory begins
        return false;
    }
    DDSURFACEDESC2 description = DescribeNewSurface(record->width, record->height, 0, DDSCAPS_OFFSCREENPLAIN);
    if (IsNewestPbuffer(buffers->owner->window)) {
        description.dwReserved = 5;
    }
    IDirectDrawSurface7* surface = CreateSurface(buffers, &description, "VynCreateDDrawSurface(): CreateSurface ()");
    const int bits = record == &buffers->stencil ? 8 : 0;
    return surface && DescribeSurface(record, surface, bits, fillByte, "VynCreateDDrawSurface(): Lock()",
                                      "VynCreateDDrawSurface(): Unlock()");
}

static BufferUpdate UpdateColorSurfaceBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    if (ExclusiveFlipMode(buffers) && record == &buffers->back) {  // the flip chain's own
        record->width = buffers->front.width;
        record->height = buffers->front.height;
        return record->surface ? BufferUpdate::Done
                               : FallBackToMemory(record, buffers, "DDraw: Update: UpdateFallback");
    }
    FreeSurfaceBuffer(record, buffers);
    record->width = buffers->width;
    record->height = buffers->height;
    if (VynCreateDDrawSurface(buffers, record)) {
        return BufferUpdate::Done;
    }
    ReportDDrawError("DDraw: Update: Create", DDERR_GENERIC);
    return FallBackToMemory(record, buffers, "DDraw: Update: UpdateFallback");
}

void InstallColorBufferProcs(BufferRecord* record, DrawableBuffers* buffers, int bits) {
    if (!(ExclusiveFlipMode(buffers) && record == &buffers->back)) {
        ResetGeometry(record, bits);
    }
    record->update = UpdateColorSurfaceBuffer;
    record->lock = LockSurfaceBuffer;
    record->unlock = UnlockSurfaceBuffer;
    record->release = FreeSurfaceBuffer;
    record->installer = InstallColorBufferProcs;
}

// ---- Depth ---------------------------------------------------------------------------------------------------------

static int StoredDepthBits(int bits) {
    return bits > 16 ? 32 : bits;
}

// The depth surface that a colour buffer of the drawable's size needs.
static SIZE DepthSurfaceSize(const DrawableBuffers* buffers) {
    int width = buffers->width, height = buffers->height;
    if (buffers->visual.depthBits == 24) {  // rows of whole 16 bytes
        width = (width + 3) & ~3;
    }
    if (Config.zSwizzle) {
        width = (width + 7) & ~7;
        height = (height + 3) & ~3;
    }
    if (buffers->fsaa && buffers->twiceRows && buffers->visual.doubleBuffer) {
        height *= 2;
    }
    return {width + (IsQM6OrQN3() && !ExclusiveFlipMode(buffers) ? 8 : 0), height};
}

static bool VynCreateDDrawDepthSurface(DrawableBuffers* buffers, BufferRecord* record) {
    const int bits = StoredDepthBits(buffers->visual.depthBits);
    DDPIXELFORMAT format = {.dwSize = sizeof format};
    const HRESULT result =
        buffers->front.surface ? buffers->front.surface->GetPixelFormat(&format) : DDERR_INVALIDOBJECT;
    if (!CheckDDraw(result, "VynCreateDDrawDepthSurface(): GetPixelFormat")) {
        return false;
    }
    const SIZE size = DepthSurfaceSize(buffers);
    record->width = size.cx;
    record->height = size.cy;
    const bool byteDisplay = format.dwRGBBitCount == 8;  // depth surfaces don't exist there: a plain one of that size
    DDSURFACEDESC2 description = byteDisplay
                                     ? DescribeNewSurface(size.cx * bits / 8, size.cy, 0, DDSCAPS_OFFSCREENPLAIN)
                                     : DescribeNewSurface(size.cx, size.cy, DDSD_PIXELFORMAT, DDSCAPS_ZBUFFER);
    format.dwFlags = DDPF_ZBUFFER;
    format.dwZBufferBitDepth = format.dwRGBBitCount == 32 ? 32 : DWORD(bits);
    description.ddpfPixelFormat = format;
    IDirectDrawSurface7* surface =
        CreateSurface(buffers, &description, "VynCreateDDrawDepthSurface(): CreateSurface (depth)");
    return surface && DescribeSurface(record, surface, bits, -1, "VynCreateDDrawDepthSurface(): Lock()",
                                      "VynCreateDDrawDepthSurface(): Unlock()");
}

static BufferUpdate UpdateDepthSurfaceBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    FreeSurfaceBuffer(record, buffers);
    if (VynCreateDDrawDepthSurface(buffers, record)) {
        return BufferUpdate::Done;
    }
    if (buffers->fsaa || buffers->visual.stereoActive) {  // the surface may fit without
        buffers->fsaa = false;
        buffers->visual.stereoActive = 0;
        DestroyFsaaSurfaces(buffers);
        FreeSurfaceBuffer(record, buffers);
        if (VynCreateDDrawDepthSurface(buffers, record)) {
            return BufferUpdate::Done;
        }
    }
    return FallBackToMemory(record, buffers, "DDraw: UpdateDepth: UpdateFallback");
}

// The processor has the first row of each pixel.
static bool LockFirstRows(BufferRecord* record, DrawableBuffers* buffers) {
    const bool locked = LockSurfaceBuffer(record, buffers);
    record->pitchBytes *= locked ? SampleRows(*buffers) : 1;
    return locked;
}

static void UnlockFirstRows(BufferRecord* record, DrawableBuffers* buffers) {
    record->pitchBytes /= SampleRows(*buffers);
    UnlockSurfaceBuffer(record, buffers);
}

static bool LockDepthSurfaceBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    if (!LockFirstRows(record, buffers)) {
        return false;
    }
    buffers->depthLocked |= record == &buffers->depth;
    return true;
}

static void UnlockDepthSurfaceBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    buffers->depthLocked &= record != &buffers->depth;
    UnlockFirstRows(record, buffers);
}

void InstallDepthBufferProcs(BufferRecord* record, DrawableBuffers*, int bits) {
    ResetGeometry(record, StoredDepthBits(bits));
    record->update = UpdateDepthSurfaceBuffer;
    record->lock = LockDepthSurfaceBuffer;
    record->unlock = UnlockDepthSurfaceBuffer;
    record->release = FreeSurfaceBuffer;
    record->installer = InstallDepthBufferProcs;
}

// ---- Stencil that shares the depth buffer's words ------------------------------------------------------------------

static BufferUpdate UpdatePackedStencilBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    const BufferRecord& depth = buffers->depth;
    record->surface = depth.surface;
    record->address = depth.address;
    record->width = depth.width;
    record->height = depth.height;
    record->pitchBytes = depth.pitchBytes;
    SetBufferFormat(record, depth.bits);
    return depth.surface ? BufferUpdate::Done : BufferUpdate::FellBack;
}

static bool LockPackedStencilBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    const BufferRecord& depth = buffers->depth;
    buffers->stencilSharesLock = buffers->depthLocked || !depth.surface;
    if (!buffers->stencilSharesLock) {
        return LockFirstRows(record, buffers);
    }
    record->address = depth.address;
    record->pitchBytes = depth.pitchBytes;
    return true;
}

static void UnlockPackedStencilBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    if (!buffers->stencilSharesLock) {
        UnlockFirstRows(record, buffers);
    }
    buffers->stencilSharesLock = false;
}

void InstallPackedStencilProcs(DrawableBuffers* buffers) {
    BufferRecord* record = &buffers->stencil;
    ResetGeometry(record, 8);
    record->surface = nullptr;
    record->update = UpdatePackedStencilBuffer;
    record->lock = LockPackedStencilBuffer;
    record->unlock = UnlockPackedStencilBuffer;
    record->release = nullptr;
}

// ---- Coarse depth --------------------------------------------------------------------------------------------------
// One entry for each block of 8 x 4 pixels, by which the chip rejects whole blocks.

struct CoarseZSize {
    int width, height, entryBytes;
};

// How the entries of family 1024 lie in memory decides how much of it there must be.
static void FitLayout1024(CoarseZSize* size) {
    const int larger = std::max(size->width, size->height);
    int bits = 31 - __builtin_clz(uint32_t(larger));
    bits += (larger & (larger - 1)) != 0;
    int other = 0;
    for (int bit = bits - 1; bit >= bits / 2; --bit) {
        other = 2 * other + ((size->height - 1) >> bit & 1);
        other = 2 * other + ((size->width - 1) >> bit & 1);
    }
    other = ((bits & 1 ? other / 2 : other) + 4) & ~3;
    size->width = other & 0x100 ? other : 1 << bits;
    size->height = other & 0x100 ? 1 << bits : other;
}

static int RoundUpToPowerOfTwo(int value) {
    return value <= 1 ? 1 : 1 << (32 - __builtin_clz(uint32_t(value - 1)));
}

static CoarseZSize ComputeCoarseZSize(int width, int height, uint32_t mode) {
    CoarseZSize size = {(((width + 7) >> 3) + 3) & ~3, (((height + 3) >> 2) + 3) & ~3, mode & 1 ? 8 : 4};
    if (mode >= 3 && ChipFamily == 1024 && size.width && size.height) {
        FitLayout1024(&size);
    } else if (mode >= 3 && ChipFamily == 2048) {
        size.width = RoundUpToPowerOfTwo(size.width);
        size.height = RoundUpToPowerOfTwo(size.height);
    }
    return size;
}

static bool VynCreateDDrawCoarseZSurface(DrawableBuffers* buffers, BufferRecord* record) {
    const BufferRecord& source = buffers->depth;
    if (buffers->fsaa && ChipFamily == 2048 && source.height >= 2048) {
        return false;
    }
    IDirectDrawSurface7* depthSurface = buffers->depth.surface;
    if (!depthSurface) {
        ReportDDrawError("VynCreateDDrawCoarseZSurface(): No Depth Handle!", DDERR_INVALIDOBJECT);
        return false;
    }
    DDPIXELFORMAT format = {.dwSize = sizeof format};
    if (!CheckDDraw(depthSurface->GetPixelFormat(&format), "VynCreateDDrawCoarseZSurface(): GetPixelFormat()")) {
        return false;
    }
    const int bits = int(format.dwZBufferBitDepth);
    const CoarseZSize size = ComputeCoarseZSize(source.width, source.height, buffers->coarseZMode);
    DDSURFACEDESC2 description = DescribeNewSurface((size.entryBytes >> (bits >> 4)) * size.width, size.height,
                                                    DDSD_PIXELFORMAT, DDSCAPS_ZBUFFER);
    description.ddpfPixelFormat = format;
    if (ChipFamily == 2048 && size.width >= 512) {
        description.dwReserved = 3;
    }
    IDirectDrawSurface7* surface =
        CreateSurface(buffers, &description, "VynCreateDDrawCoarseZSurface(): CreateSurface()", false);
    record->width = size.width;
    record->height = size.height;
    return surface &&
           DescribeSurface(record, surface, bits, buffers->coarseZMode & 1 ? 0 : 0xFF,
                           "VynCreateDDrawCoarseZSurface(): Lock()", "VynCreateDDrawCoarseZSurface(): Unlock()");
}

static BufferUpdate UpdateCoarseZBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    FreeSurfaceBuffer(record, buffers);
    if (VynCreateDDrawCoarseZSurface(buffers, record)) {
        return BufferUpdate::Done;
    }
    FreeSurfaceBuffer(record, buffers);
    return BufferUpdate::Failed;
}

void InstallCoarseZBufferProcs(BufferRecord* record, DrawableBuffers*, int bits) {
    ResetGeometry(record, StoredDepthBits(bits));
    record->update = UpdateCoarseZBuffer;
    record->lock = nullptr;
    record->unlock = nullptr;
    record->release = FreeSurfaceBuffer;
    record->installer = InstallCoarseZBufferProcs;
}
