// The primary surface, on which every window of the process shows itself; or a flip chain that one window owns.
#include <algorithm>

#include "device/escapes.h"
#include "device/stereo.h"
#include "device/surfaces.h"

const DrawableBuffers* ExclusiveFlipWindow;

static struct {
    IDirectDrawSurface7* surface;
    uint8_t* address;
    int width, height, bits, pitchBytes;
} Primary;

// The process's address of video memory's first byte; it stays while there is no primary surface.
static uint32_t VideoMemory;

uint32_t GetPrimaryOffset() {
    return VideoMemory;
}

// ---- Creation ------------------------------------------------------------------------------------------------------

enum PrimaryMode { Windowed, FlipChain, StereoFlipChain };

static DDSURFACEDESC2 DescribePrimary(PrimaryMode mode) {
    DDSURFACEDESC2 description = {.dwSize = sizeof description};
    description.dwFlags = DDSD_CAPS;
    description.ddsCaps.dwCaps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE | DDSCAPS_VIDEOMEMORY;
    description.dwReserved = 1;
    if (mode != Windowed) {
        description.dwFlags |= DDSD_BACKBUFFERCOUNT;
        description.dwBackBufferCount = 1;
        description.ddsCaps.dwCaps |= DDSCAPS_COMPLEX | DDSCAPS_FLIP;
    }
    if (mode == StereoFlipChain) {
        description.ddsCaps.dwCaps2 = DDSCAPS2_STEREOSURFACELEFT;
    }
    return description;
}

static bool VynCreateDDrawPrimarySurface(DrawableBuffers* buffers, PrimaryMode mode) {
    IDirectDraw7* ddraw = GetPrimaryDDraw();
    ExclusiveFlipWindow = nullptr;
    if (!CheckDDraw(ddraw->SetCooperativeLevel(nullptr, DDSCL_NORMAL),
                    "VynCreateDDrawPrimarySurface(): SetCooperativeLevel(Normal)")) {
        return false;
    }
    while (ddraw->TestCooperativeLevel() == DDERR_EXCLUSIVEMODEALREADYSET) {  // another program has the screen
        Sleep(1000);
    }
    constexpr DWORD exclusive = DDSCL_FULLSCREEN | DDSCL_NOWINDOWCHANGES | DDSCL_EXCLUSIVE;
    if (mode != Windowed && !CheckDDraw(ddraw->SetCooperativeLevel(buffers->owner->window, exclusive),
                                        "VynCreateDDrawPrimarySurface(): SetCooperativeLevel(Exclusive)")) {
        return false;
    }
    DDSURFACEDESC2 description = DescribePrimary(mode);
    Primary.surface = CreateSurface(buffers, &description, "VynCreateDDrawPrimarySurface(): CreateSurface()");
    ExclusiveFlipWindow = Primary.surface && mode != Windowed ? buffers : nullptr;
    return Primary.surface;
}

// Finds out where the surface lies, and where video memory begins.
static bool VynQueryDDrawPrimarySurface() {
    DDSURFACEDESC2 description = {.dwSize = sizeof description};
    if (!CheckDDraw(Primary.surface->Lock(nullptr, &description, DDLOCK_WAIT, nullptr),
                    "VynQueryDDrawPrimarySurface(): Lock()")) {
        return false;
    }
    Primary.address = static_cast<uint8_t*>(description.lpSurface);
    VideoMemory = AddressWord(Primary.address) - VynExtEscGetVmBase();
    Primary.width = int(description.dwWidth);
    Primary.height = int(description.dwHeight);
    Primary.bits = int(description.ddpfPixelFormat.dwRGBBitCount);
    Primary.pitchBytes = description.lPitch;
    return CheckDDraw(Primary.surface->Unlock(nullptr), "VynQueryDDrawPrimarySurface(): Unlock()");
}

static void ReleasePrimary() {
    if (ExclusiveFlipWindow) {
        SetShareDataBits(false, ShareOwnsScreen);
        NotifyVavArevod(false);
    }
    if (Primary.surface) {
        Primary.surface->Release();
    }
    Primary = {};
    ExclusiveFlipWindow = nullptr;
}

static bool TryPrimary(DrawableBuffers* buffers, PrimaryMode mode) {
    if (VynCreateDDrawPrimarySurface(buffers, mode) && VynQueryDDrawPrimarySurface()) {
        return true;
    }
    ReleasePrimary();
    return false;
}

// Calls a procedure for the others that show themselves on the primary surface.
template <class Function> static void ForEachOtherWindow(const DrawableBuffers* buffers, Function function) {
    ForEachDrawable([&](DrawableRecord* drawable) {
        if (&drawable->buffers != buffers && !drawable->buffers.visual.memoryDC) {
            const DrawableLock lock(&drawable->buffers);
            function(&drawable->buffers);
        }
    });
}

// Pbuffers lie nowhere on the screen, and leave it to a window.
static bool GetsScreenForItself(DrawableBuffers* buffers) {
    bool alone = !IsPbuffer(buffers->owner->window);
    ForEachOtherWindow(buffers, [&](DrawableBuffers* other) { alone &= IsPbuffer(other->owner->window); });
    return alone && ChooseExclusiveFlipMode(buffers);
}

static bool CreatePrimary(DrawableBuffers* buffers) {
    Visual& visual = buffers->visual;
    bool created = false;
    if (GetsScreenForItself(buffers)) {
        created = HasStereoPair(visual) && TryPrimary(buffers, StereoFlipChain);
        visual.stereoActive = created || Config.stereoMode != 1 ? visual.stereoActive : 0;
        created = created || TryPrimary(buffers, FlipChain);
    }
    constexpr int tries = 10;
    for (int i = 0; i < tries && !created; ++i) {
        if (i > 0) {
            Sleep(1000);
        }
        created = TryPrimary(buffers, Windowed);
    }
    return created;
}

// ---- Front buffers on it -------------------------------------------------------------------------------------------

static void FollowPrimary(BufferRecord* record) {
    record->width = Primary.width;
    record->height = Primary.height;
    SetBufferFormat(record, Primary.bits);
    record->pitchBytes = Primary.pitchBytes;
}

static void SetFrontAddress(DrawableBuffers* buffers) {
    const DrawableRecord& owner = *buffers->owner;
    BufferRecord& front = buffers->front;
    front.address = Primary.address;
    if (!ExclusiveFlipMode(buffers) && Primary.address) {
        front.address += front.bytesPerPixel * owner.x + front.pitchBytes * owner.y;
    }
}

// Makes the primary surface the drawable's front buffer.
static void ShowOnPrimary(DrawableBuffers* buffers) {
    buffers->front.surface = Primary.surface;
    buffers->mask |= MaskFront;
    FollowPrimary(&buffers->front);
    SetFrontAddress(buffers);
    if (ExclusiveFlipMode(buffers)) {
        DetachFlipSurfaces(buffers);  // or what it had as an ordinary window
        FollowPrimary(&buffers->back);
        AttachFlipSurfaces(buffers);
    }
}

// Without a primary surface a window still has a format, and draws into nothing.
static void ShowNowhere(DrawableBuffers* buffers) {
    buffers->mask &= ~uint32_t(MaskFront);  // the engine would draw where the former one was
    buffers->front.width = buffers->width;
    buffers->front.height = buffers->height;
    SetBufferFormat(&buffers->front, std::max(buffers->visual.colorBits, 8));
    buffers->front.pitchBytes = buffers->width * buffers->front.bytesPerPixel;
}

// ---- The front buffer's procedures ---------------------------------------------------------------------------------

static BufferUpdate UpdatePrimaryBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    IDirectDrawClipper*& clipper = record->side.clipper;
    if (clipper || !record->surface) {
        return record->surface ? BufferUpdate::Done : BufferUpdate::FellBack;
    }
    if (!CheckDDraw(GetPrimaryDDraw()->CreateClipper(0, &clipper, nullptr), "Update: CreateClipper")) {
        clipper = nullptr;
        return BufferUpdate::Failed;
    }
    if (!CheckDDraw(clipper->SetHWnd(0, buffers->owner->window), "Update: SetHWND")) {
        clipper->Release();
        clipper = nullptr;
        return BufferUpdate::Failed;
    }
    return BufferUpdate::Done;
}

// The client area on the screen, cut to the screen.
static RECT VisibleClient(const DrawableBuffers* buffers) {
    const RECT& client = buffers->owner->client;
    const LONG width = buffers->front.width, height = buffers->front.height;
    return {std::clamp<LONG>(client.left, 0, width), std::clamp<LONG>(client.top, 0, height),
            std::clamp<LONG>(client.right, 0, width), std::clamp<LONG>(client.bottom, 0, height)};
}

// A child window may have moved without a message of its own.
static void FollowChildWindow(DrawableRecord* drawable) {
    if (drawable->hasParent) {
        UpdateDrawableGeometry(drawable);
    }
}

static bool LockPrimaryBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    FollowChildWindow(buffers->owner);
    SideBlock& side = record->side;
    side.lockRect = VisibleClient(buffers);
    side.partLocked = side.lockRect.right > side.lockRect.left && side.lockRect.bottom > side.lockRect.top;
    SurfaceLock lock = SurfaceLock::Failed;
    DDSURFACEDESC2 description;
    if (record->surface && side.partLocked) {
        lock = LockSurface(record->surface, &side.lockRect, &description);
    }
    if (lock == SurfaceLock::Lost) {
        return false;
    }
    if (lock == SurfaceLock::Locked) {
        record->pitchBytes = description.lPitch;
        const RECT& client = buffers->owner->client;
        record->address = static_cast<uint8_t*>(description.lpSurface) +
                          record->bytesPerPixel * (client.left - side.lockRect.left) +
                          record->pitchBytes * (client.top - side.lockRect.top);
        LockSecondImage(record, description.lpSurface);
    } else if (side.partLocked || !record->surface) {
        side.partLocked = false;
        UseLockScratch(record, buffers);
    }
    buffers->updateClipList(buffers);
    return true;
}

static void UnlockPrimaryBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    if (record->side.partLocked || record->side.lockScratch) {
        UnlockSurfaceBuffer(record, buffers);
    }
}

static void FreePrimaryBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    GlobalLock globalLock;
    if (record->side.clipper) {
        record->side.clipper->Release();
        record->side.clipper = nullptr;
    }
    record->address = nullptr;
    if (!record->surface) {
        return;
    }
    record->surface = nullptr;
    bool shown = false;
    ForEachOtherWindow(buffers, [&](DrawableBuffers* other) { shown |= other->front.surface != nullptr; });
    if (ExclusiveFlipMode(buffers)) {  // others are pbuffers, which need no screen
        DetachFlipSurfaces(buffers);
        ForEachOtherWindow(buffers, [](DrawableBuffers* other) { other->front.surface = nullptr; });
    }
    if (ExclusiveFlipMode(buffers) || !shown) {
        ReleasePrimary();
    }
}

// The primary surface is lost, or of the wrong kind for a new window. All windows of the process show themselves on the
// new one; meanwhile they draw into nothing. Pbuffers draw on, unless their own surfaces are lost with it.
static void ReplacePrimary(DrawableBuffers* buffers) {
    const bool allLost = Primary.surface->IsLost() != DD_OK;
    const auto reset = [allLost](DrawableBuffers* other) {
        if (allLost || !IsPbuffer(other->owner->window)) {
            ResetAttachedContexts(other);
        }
    };
    DrawableBuffers* flipping = nullptr;
    ForEachOtherWindow(buffers, [&](DrawableBuffers* other) {
        reset(other);
        if (ExclusiveFlipMode(other)) {
            DetachFlipSurfaces(other);
            flipping = other;
        }
        other->front.surface = nullptr;
    });
    ReleasePrimary();
    const auto show = CreatePrimary(buffers) ? ShowOnPrimary : ShowNowhere;
    show(buffers);
    ForEachOtherWindow(buffers, [&](DrawableBuffers* other) {
        show(other);
        reset(other);  // which may have taken up that there is none
    });
    if (flipping) {
        ValidateDrawableBuffers(flipping);  // which needs a back buffer of its own
    }
}

// Whether the primary surface can't serve a drawable: it is lost, or of the wrong kind for a window.
static bool IsPrimaryUnfit(DrawableBuffers* buffers) {
    const bool wrongKind = !IsPbuffer(buffers->owner->window) && (ExclusiveFlipWindow || GetsScreenForItself(buffers));
    return wrongKind || Primary.surface->IsLost() != DD_OK;
}

void InstallPrimaryBufferProcs(DrawableBuffers* buffers) {
    BufferRecord* front = &buffers->front;
    front->update = UpdatePrimaryBuffer;
    front->lock = LockPrimaryBuffer;
    front->unlock = UnlockPrimaryBuffer;
    front->release = FreePrimaryBuffer;
    buffers->visual.stereoActive = 0;
    const GlobalLock globalLock;
    if (Primary.surface && IsPrimaryUnfit(buffers)) {
        ReplacePrimary(buffers);
    } else if (Primary.surface || CreatePrimary(buffers)) {
        ShowOnPrimary(buffers);
    } else {
        ShowNowhere(buffers);
    }
}

static bool ShowsNowhere(const DrawableBuffers* buffers) {
    const BufferRecord& front = buffers->front;
    return front.release == FreePrimaryBuffer && !front.surface && !IsPbuffer(buffers->owner->window);
}

bool CanShowAgain(DrawableBuffers* buffers) {
    if (!ShowsNowhere(buffers) || SurfacesAreTaken()) {
        return false;
    }
    const GlobalLock globalLock;  // another window may be about to make one for all
    return ShowsNowhere(buffers) && (Primary.surface || TryPrimary(buffers, Windowed));
}
