/*
 * Carries out DirectDraw's surface calls with the processor: it creates, locks, fills, copies,
 * flips, restores and releases surfaces. Creation checks the description, then builds a tree in
 * which a front buffer holds its back buffer and a texture its next mipmap level, and takes memory
 * for each from VideoMemory or from the process. Locks and blits refuse lost surfaces and parts
 * that are locked already, and let the card finish its queue before video memory is touched. A
 * flip swaps the memory of two surfaces and leaves the objects in their roles. Memory goes with
 * the last reference or with the parent.
 */
#include "ddraw/surfaces.h"

#include <unistd.h>

#include <algorithm>
#include <mutex>

#include "card/card.h"
#include "os/os.h"

namespace DirectDraw {

namespace {

std::mutex LocksGuard;  // for the locks of all surfaces
// The primary surface of this process, or null. CreateSurface sets it once the whole surface
// exists, and Retire clears it.
std::atomic<Surface*> Primary;

// Where the rows of a surface lie, in pixels or in bytes of compressed blocks.
struct Layout {
    // For compressed formats width is the bytes in a row of blocks, height the number of such rows
    // and bytesPerPixel 1, so width * bytesPerPixel is the length of a row in either case.
    int width, height, bytesPerPixel;
};

// False for pixel formats that the card doesn't have.
bool LayoutOf(const DDSURFACEDESC2& description, Layout* layout) {
    const DDPIXELFORMAT& format = description.ddpfPixelFormat;
    const int width = static_cast<int>(description.dwWidth), height = static_cast<int>(description.dwHeight);
    if (format.dwFlags & DDPF_FOURCC) {
        // A block covers 4x4 pixels in 8 bytes for DXT1 and in 16 for the others. A 256x256 DXT1
        // texture gives 64 * 8 = 512 bytes by 64 rows. Rounding up leaves a 1x1 mipmap level one
        // whole block.
        const bool small = format.dwFourCC == MAKEFOURCC('D', 'X', 'T', '1');
        *layout = {(width + 3) / 4 * (small ? 8 : 16), (height + 3) / 4, 1};
        // The layout is filled in before the format is known to be good, so it counts only when
        // the answer is true.
        return small || format.dwFourCC == MAKEFOURCC('D', 'X', 'T', '3') ||
               format.dwFourCC == MAKEFOURCC('D', 'X', 'T', '5');
    }
    const DWORD bits = format.dwRGBBitCount;  // a depth buffer's bits stand in the same place
    *layout = {width, height, static_cast<int>(bits / 8)};
    return format.dwFlags & (DDPF_RGB | DDPF_ZBUFFER) && (bits == 8 || bits == 16 || bits == 24 || bits == 32);
}

// Gives a surface its memory, and completes its description with the pitch and the kind of memory
// that it got. On failure the surface stays in its tree without memory, and AddWhole releases the
// tree.
HRESULT TakeMemory(Surface& surface) {
    DDSURFACEDESC2& description = surface.description;
    Layout layout;
    if (!LayoutOf(description, &layout)) {
        return DDERR_INVALIDPIXELFORMAT;
    }
    // CreateSurface limits the width in pixels; this limits the row in bytes, which is longer for
    // more than one byte per pixel.
    if (layout.width * layout.bytesPerPixel > static_cast<int>(VideoMemory::MaxPitch)) {
        return DDERR_TOOBIGWIDTH;
    }
    surface.bytesPerPixel = layout.bytesPerPixel;
    DWORD& caps = description.ddsCaps.dwCaps;
    if (caps & DDSCAPS_SYSTEMMEMORY) {
        // Rows start at multiples of 16 bytes: 100 pixels of 2 bytes are 200 bytes and get a pitch
        // of 208.
        description.lPitch = (layout.width * layout.bytesPerPixel + 15) & ~15;
        surface.ownMemory.resize(static_cast<size_t>(description.lPitch) * static_cast<size_t>(layout.height));
        return DD_OK;
    }
    // Card memory is the default; AGP memory is taken when the caps name it. The caps change in
    // the description itself, so mipmap levels copied from it later go to the same kind of memory.
    caps |= DDSCAPS_VIDEOMEMORY | (caps & DDSCAPS_NONLOCALVIDMEM ? 0 : DDSCAPS_LOCALVIDMEM);
    surface.video = VideoMemory::Allocate(layout.width, layout.height, layout.bytesPerPixel, caps);
    if (!surface.video) {
        return DDERR_OUTOFVIDEOMEMORY;
    }
    surface.video->purpose = description.dwReserved;
    // The allocator chooses the pitch, which can be larger than the row, so addresses have to be
    // computed from this value.
    description.lPitch = surface.video->pitch;
    return DD_OK;
}

// Adds a surface; under a parent it lives as long as that one.
HRESULT Add(const DDSURFACEDESC2& description, MakeSurface make, Surface* parent, Surface** result) {
    // The new object starts with one reference. It belongs to the caller, or to the parent when
    // there is one.
    Surface* const surface = make();
    surface->description = description;
    surface->modeGeneration = Os::CurrentMode().generation;
    ++Os::Counts.surfaces;
    // The surface joins its parent before it has memory. If TakeMemory fails, releasing the root
    // still finds and frees it.
    if (parent) {
        surface->isAttached = true;
        parent->attached.push_back(surface);
    }
    *result = surface;
    return TakeMemory(*surface);
}

// Attaches a back buffer to the front and, for stereo, a left eye to each of the two. Size and
// format come from the front's description; just the caps differ.
HRESULT AddFlipChain(MakeSurface make, Surface* front) {
    DDSURFACEDESC2 description = front->description;
    // Has to be read before the next line overwrites the caps.
    const bool stereo = description.ddsCaps.dwCaps2 & DDSCAPS2_STEREOSURFACELEFT;
    description.ddsCaps = {DDSCAPS_BACKBUFFER | DDSCAPS_FLIP | DDSCAPS_COMPLEX | DDSCAPS_3DDEVICE, 0, 0, 0};
    Surface* back;
    HRESULT result = Add(description, make, front, &back);
    description.ddsCaps = {DDSCAPS_OFFSCREENPLAIN, DDSCAPS2_STEREOSURFACELEFT, 0, 0};
    // Front and back each own their left eye, so FlipSurface can find the pair by looking under
    // both.
    for (Surface* right : {front, back}) {
        Surface* left;
        if (stereo && result == DD_OK) {
            result = Add(description, make, right, &left);
        }
    }
    return result;
}

// Builds a chain in which each level hangs on the one before, as `level` moves on to the surface
// just made. A count of 4 on an 8x2 texture adds 4x1, 2x1 and 1x1, whose own counts are 3, 2 and
// 1.
HRESULT AddMipmaps(MakeSurface make, Surface* level) {
    HRESULT result = DD_OK;
    for (DWORD count = level->description.dwMipMapCount; count > 1 && result == DD_OK; --count) {
        DDSURFACEDESC2 description = level->description;
        description.dwMipMapCount = count - 1;
        description.dwWidth = std::max<DWORD>(description.dwWidth / 2, 1);
        description.dwHeight = std::max<DWORD>(description.dwHeight / 2, 1);
        result = Add(description, make, level, &level);
    }
    return result;
}

// Adds a surface with all that its description attaches to it, or nothing.
HRESULT AddWhole(const DDSURFACEDESC2& description, MakeSurface make, Surface** result) {
    const DWORD caps = description.ddsCaps.dwCaps;
    HRESULT error = Add(description, make, nullptr, result);
    if (error == DD_OK && caps & DDSCAPS_FLIP) {
        error = AddFlipChain(make, *result);
    }
    if (error == DD_OK && caps & DDSCAPS_MIPMAP && description.dwFlags & DDSD_MIPMAPCOUNT) {
        error = AddMipmaps(make, *result);
    }
    // Drops the one reference to the root, which also frees whatever was attached before the
    // failure. The pointer in `result` is dead after that, so callers use it only on DD_OK.
    if (error != DD_OK) {
        ReleaseSurface(*result);
    }
    return error;
}

// Frees the memory of a surface and of all attached ones.
void Retire(Surface& surface) {
    // Set first, so that the ReleaseSurface call that drops the last reference deletes the object
    // and doesn't retire it again.
    surface.isGone = true;
    for (Surface* other : surface.attached) {
        // An attached surface loses its memory with its parent even when somebody else still holds
        // it. Such a holder keeps an object for which StateOf answers DDERR_INVALIDOBJECT.
        Retire(*other);
        ReleaseSurface(other);
    }
    surface.attached.clear();
    if (surface.video) {
        VideoMemory::Free(surface.video);
        surface.video = nullptr;
    }
    SetSurfaceClipper(surface, nullptr);
    // The exchange clears Primary just when it points to this surface. It overwrites its first
    // argument on a mismatch, hence the local copy.
    Surface* primary = &surface;
    Primary.compare_exchange_strong(primary, nullptr);
    --Os::Counts.surfaces;
}

RECT WholeOf(const Surface& surface) {
    return {0, 0, static_cast<LONG>(surface.description.dwWidth), static_cast<LONG>(surface.description.dwHeight)};
}

// Also false for an empty or inverted inner rectangle, so what passes has at least one pixel.
bool Contains(const RECT& outer, const RECT& inner) {
    return inner.left >= outer.left && inner.top >= outer.top && inner.right <= outer.right &&
           inner.bottom <= outer.bottom && inner.left < inner.right && inner.top < inner.bottom;
}

// Right and bottom edges are exclusive: columns 0 to 10 and 10 to 20 touch but don't overlap.
bool Overlap(const RECT& one, const RECT& other) {
    return one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
}

// Locks of every thread count, the caller's own too.
bool IsLocked(const Surface& surface, const RECT& part) {
    std::lock_guard guard(LocksGuard);
    return std::any_of(surface.locks.begin(), surface.locks.end(),
                       [&](const Surface::Held& held) { return Overlap(held.part, part); });
}

// Reads the offset at each call, because a flip gives the surface another one.
uint8_t* AddressOf(Surface& surface, LONG x, LONG y) {
    uint8_t* memory = surface.video ? VideoMemory::Address(surface.video->offset) : surface.ownMemory.data();
    return memory + y * surface.description.lPitch + x * surface.bytesPerPixel;
}

// Queued work comes first. False when it isn't done and the caller doesn't want to wait.
bool CardDone(bool wait) {
    if (wait) {
        Card::Finish();
    }
    return wait || Card::Idle();
}

// Writes the first row pixel by pixel and copies it to the rows below. A pixel takes the leading
// bytes of `value` in memory, which are its low ones on a little-endian machine. The part must not
// be empty, as the first row is written in any case.
void Fill(Surface& surface, const RECT& part, DWORD value) {
    const size_t bytes = static_cast<size_t>(surface.bytesPerPixel);
    const size_t size = static_cast<size_t>(part.right - part.left) * bytes;
    uint8_t* const first = AddressOf(surface, part.left, part.top);
    for (size_t at = 0; at < size; at += bytes) {
        memcpy(first + at, &value, bytes);
    }
    for (LONG y = part.top + 1; y < part.bottom; ++y) {
        memcpy(AddressOf(surface, part.left, y), first, size);
    }
}

}  // namespace

DDSURFACEDESC2 DescribeMode() {
    const Os::ScreenMode mode = Os::CurrentMode();
    DDSURFACEDESC2 description = {};
    description.dwSize = sizeof description;
    description.dwFlags = DDSD_HEIGHT | DDSD_WIDTH | DDSD_PITCH | DDSD_PIXELFORMAT | DDSD_REFRESHRATE;
    description.dwWidth = static_cast<DWORD>(mode.width);
    description.dwHeight = static_cast<DWORD>(mode.height);
    // The pitch comes from the image that shows now, through the hook that the video memory code
    // installs.
    description.lPitch = Os::ScreenImageHook().pitch;
    description.dwRefreshRate = 60;
    DDPIXELFORMAT& format = description.ddpfPixelFormat;
    format.dwSize = sizeof format;
    format.dwFlags = DDPF_RGB | (mode.bits == 8 ? DDPF_PALETTEINDEXED8 : 0);
    format.dwRGBBitCount = static_cast<DWORD>(mode.bits);
    format.dwRBitMask = mode.redMask;
    format.dwGBitMask = mode.greenMask;
    format.dwBBitMask = mode.blueMask;
    return description;
}

// Checks the request from the cheap tests to the ones that depend on other processes, and takes
// memory last. `result` is written only on success.
HRESULT CreateSurface(DDSURFACEDESC2 description, MakeSurface make, Surface** result) {
    const DWORD asked = description.dwFlags, caps = description.ddsCaps.dwCaps;
    const bool isPrimary = caps & DDSCAPS_PRIMARYSURFACE, flips = caps & DDSCAPS_FLIP;
    if (!(asked & DDSD_CAPS) || (!isPrimary && (!(asked & DDSD_WIDTH) || !(asked & DDSD_HEIGHT)))) {
        return DDERR_INVALIDPARAMS;
    }
    if (flips && (!isPrimary || !(asked & DDSD_BACKBUFFERCOUNT) || description.dwBackBufferCount != 1)) {
        return DDERR_INVALIDCAPS;
    }
    // Zero means that nobody owns the screen. Past the next test the owner is nobody or this
    // process, so a flip chain just has to ask whether there is one.
    const int owner = VideoMemory::ScreenOwner();
    if (owner && owner != getpid()) {
        return DDERR_EXCLUSIVEMODEALREADYSET;
    }
    if (flips && !owner) {
        return DDERR_NOEXCLUSIVEMODE;
    }
    const DDSURFACEDESC2 mode = DescribeMode();
    if (isPrimary) {
        if (Primary) {
            return DDERR_PRIMARYSURFACEALREADYEXISTS;
        }
        // A primary surface takes size and format from the display mode, whatever the description
        // says.
        description.dwWidth = mode.dwWidth;
        description.dwHeight = mode.dwHeight;
    }
    if (!description.dwWidth || !description.dwHeight) {
        return DDERR_INVALIDPARAMS;
    }
    // Bounding both sides here keeps the sums in LayoutOf and TakeMemory small.
    if (description.dwWidth > VideoMemory::MaxPitch || description.dwHeight > 0xFFFF) {
        return description.dwWidth > VideoMemory::MaxPitch ? DDERR_TOOBIGWIDTH : DDERR_TOOBIGHEIGHT;
    }
    if (isPrimary || !(asked & DDSD_PIXELFORMAT)) {
        description.ddpfPixelFormat = mode.ddpfPixelFormat;
    }
    description.dwFlags |= DDSD_HEIGHT | DDSD_WIDTH | DDSD_PITCH | DDSD_PIXELFORMAT;
    Surface* surface;
    HRESULT error = AddWhole(description, make, &surface);
    // Textures that name neither kind of card memory may go to either.
    const bool anywhere = caps & DDSCAPS_TEXTURE && !(caps & (DDSCAPS_LOCALVIDMEM | DDSCAPS_NONLOCALVIDMEM));
    if (error == DDERR_OUTOFVIDEOMEMORY && anywhere) {  // AGP memory takes what the card's own has no room for
        // The first try has released everything, so the second starts anew and puts all mipmap
        // levels into AGP memory together.
        description.ddsCaps.dwCaps |= DDSCAPS_NONLOCALVIDMEM;
        error = AddWhole(description, make, &surface);
    }
    if (error != DD_OK) {
        return error;
    }
    if (isPrimary) {
        Primary = surface;
    }
    *result = surface;
    return DD_OK;
}

// The last reference retires the surface, unless its parent did so before; then just the object is
// left to delete.
ULONG ReleaseSurface(Surface* surface) {
    const ULONG left = --surface->references;
    if (!left) {
        if (!surface->isGone) {
            Retire(*surface);
        }
        delete surface;
    }
    return left;
}

// Looks at direct children and not further down, so on a mipmap chain each call goes one level
// deeper. The first match wins.
Surface* FindAttached(const Surface& surface, const DDSCAPS2& caps) {
    const auto found = std::find_if(surface.attached.begin(), surface.attached.end(), [&](const Surface* other) {
        const DDSCAPS2& has = other->description.ddsCaps;
        return (has.dwCaps & caps.dwCaps) == caps.dwCaps && (has.dwCaps2 & caps.dwCaps2) == caps.dwCaps2;
    });
    return found == surface.attached.end() ? nullptr : *found;
}

HRESULT StateOf(const Surface& surface) {
    if (surface.isGone) {
        return DDERR_INVALIDOBJECT;
    }
    return surface.video && VideoMemory::IsLost(*surface.video) ? DDERR_SURFACELOST : DD_OK;
}

HRESULT LockSurface(Surface& surface, const RECT* part, DWORD flags, DDSURFACEDESC2* description) {
    if (const HRESULT state = StateOf(surface); state != DD_OK) {
        return state;
    }
    const RECT whole = WholeOf(surface), area = part ? *part : whole;
    if (!Contains(whole, area)) {
        return DDERR_INVALIDRECT;
    }
    // Surfaces in the process's own memory don't wait for the card.
    if (surface.video && !CardDone(flags & DDLOCK_WAIT)) {
        return DDERR_WASSTILLDRAWING;
    }
    const DWORD threadId = GetCurrentThreadId();
    {
        std::lock_guard guard(LocksGuard);
        // Parts that don't overlap can be locked at the same time, even by different threads.
        for (const Surface::Held& held : surface.locks) {
            if (Overlap(held.part, area)) {
                if (held.threadId == threadId) {
                    Os::ReportFault("a thread locks a surface twice");
                }
                return DDERR_SURFACEBUSY;
            }
        }
        surface.locks.push_back({area, threadId});
    }
    *description = surface.description;
    description->dwFlags |= DDSD_LPSURFACE;
    // Points to the first pixel of the locked part, not of the surface; the pitch is still that of
    // the whole surface.
    description->lpSurface = AddressOf(surface, area.left, area.top);
    return DD_OK;
}

HRESULT UnlockSurface(Surface& surface, const RECT* part) {
    std::lock_guard guard(LocksGuard);
    // Searches from the newest lock back. A given part must equal the locked one exactly, and a
    // lock of the whole surface is kept as its full rectangle.
    const auto found = std::find_if(surface.locks.rbegin(), surface.locks.rend(), [&](const Surface::Held& held) {
        return !part || !memcmp(&held.part, part, sizeof *part);
    });
    if (found == surface.locks.rend()) {
        return DDERR_NOTLOCKED;
    }
    // A reverse iterator's base lies one element behind it, so it takes one step more to erase the
    // lock that was found.
    surface.locks.erase(std::next(found).base());
    return DD_OK;
}

HRESULT BlitSurface(Surface& target, const RECT* to, Surface* source, const RECT* from, DWORD flags,
                    const DDBLTFX* effects) {
    const bool fills = flags & DDBLT_COLORFILL;
    if (fills ? !effects || effects->dwSize != sizeof *effects : !source || source == &target) {
        return DDERR_INVALIDPARAMS;
    }
    // A fill may come with a null source, so the target stands in for it.
    for (const Surface* surface : {&target, fills ? &target : source}) {
        if (const HRESULT state = StateOf(*surface); state != DD_OK) {
            return state;
        }
    }
    const RECT whole = WholeOf(target), area = to ? *to : whole;
    std::vector<RECT> parts = {area};
    if (target.clipper) {
        if (!target.clipper->HasWindow()) {
            return DDERR_NOCLIPLIST;
        }
        parts = target.clipper->VisibleParts(area);
    }
    // The area is tested by itself because a clipper may leave no parts at all, and all_of accepts
    // an empty list. With a clipper the area may reach past the target as long as its visible
    // parts don't.
    if (area.left >= area.right || area.top >= area.bottom ||
        !std::all_of(parts.begin(), parts.end(), [&](const RECT& part) { return Contains(whole, part); })) {
        return DDERR_INVALIDRECT;
    }
    const RECT origin = fills ? area : from ? *from : WholeOf(*source);
    if (!fills) {
        if (!Contains(WholeOf(*source), origin)) {
            return DDERR_INVALIDRECT;
        }
        if (source->bytesPerPixel != target.bytesPerPixel) {
            return DDERR_UNSUPPORTEDFORMAT;
        }
        // Sizes have to match, since rows are copied without scaling.
        if (origin.right - origin.left != area.right - area.left ||
            origin.bottom - origin.top != area.bottom - area.top) {
            return DDERR_NOSTRETCHHW;
        }
    }
    if (IsLocked(target, area) || (!fills && IsLocked(*source, origin))) {
        return DDERR_SURFACEBUSY;
    }
    if (!CardDone(flags & DDBLT_WAIT)) {
        return DDERR_WASSTILLDRAWING;
    }
    // With drawing off the checks above still give their errors, but no pixel changes.
    if (!Card::DrawingOn) {
        return DD_OK;
    }
    for (const RECT& part : parts) {
        if (fills) {
            Fill(target, part, effects->dwFillColor);
            continue;
        }
        const size_t size = static_cast<size_t>((part.right - part.left) * target.bytesPerPixel);
        // Each visible part keeps its distance from the area's corner. With the area at x 100, the
        // source at x 10 and a part at x 120, the copy reads from x 30.
        for (LONG y = part.top; y < part.bottom; ++y) {
            memcpy(AddressOf(target, part.left, y),
                   AddressOf(*source, part.left - area.left + origin.left, y - area.top + origin.top), size);
        }
    }
    return DD_OK;
}

// About one frame at the 60 Hz that DescribeMode answers.
constexpr DWORD RetraceMilliseconds = 16;

HRESULT FlipSurface(Surface& surface, DWORD flags) {
    if (const HRESULT state = StateOf(surface); state != DD_OK) {
        return state;
    }
    Surface* const back = FindAttached(surface, {DDSCAPS_BACKBUFFER, 0, 0, 0});
    if (!back) {
        return DDERR_NOTFLIPPABLE;
    }
    if (VideoMemory::ScreenOwner() != getpid()) {
        return DDERR_NOEXCLUSIVEMODE;
    }
    if (IsLocked(surface, WholeOf(surface)) || IsLocked(*back, WholeOf(*back))) {
        return DDERR_SURFACEBUSY;
    }
    if (!CardDone(flags & DDFLIP_WAIT)) {
        return DDERR_WASSTILLDRAWING;
    }
    if (!(flags & DDFLIP_NOVSYNC)) {  // at the next retrace
        Os::AdvanceClock(RetraceMilliseconds);
    }
    // The front surface now has the back buffer's memory and the other way round. Pointers to
    // either surface stay valid and keep their roles.
    VideoMemory::Exchange(surface.video, back->video);
    constexpr DDSCAPS2 left = {0, DDSCAPS2_STEREOSURFACELEFT, 0, 0};
    if (Surface* const leftFront = FindAttached(surface, left); leftFront && flags & DDFLIP_STEREO) {
        // The back buffer has a left eye whenever the front has one, as AddFlipChain makes both or
        // creation fails.
        VideoMemory::Exchange(leftFront->video, FindAttached(*back, left)->video);
    }
    return DD_OK;
}

HRESULT RestoreSurface(Surface& surface) {
    // Attached surfaces come back with their root and can't be restored alone.
    if (surface.isGone || surface.isAttached) {
        return surface.isGone ? DDERR_INVALIDOBJECT : DDERR_IMPLICITLYCREATED;
    }
    // A surface made in another display mode can't return, as its size and format may no longer
    // fit.
    if (surface.video && surface.modeGeneration != Os::CurrentMode().generation) {
        return DDERR_WRONGMODE;
    }
    const bool flips = surface.description.ddsCaps.dwCaps & DDSCAPS_FLIP;
    if (flips && VideoMemory::ScreenOwner() != getpid()) {
        return DDERR_NOEXCLUSIVEMODE;
    }
    // Walks the tree and stops at the first failure. A lambda can't name itself, so it gets itself
    // as an argument.
    const auto restore = [](const auto& self, Surface& lost) -> bool {
        return (!lost.video || VideoMemory::Restore(lost.video)) &&
               std::all_of(lost.attached.begin(), lost.attached.end(),
                           [&](Surface* other) { return self(self, *other); });
    };
    return restore(restore, surface) ? DD_OK : DDERR_NOEXCLUSIVEMODE;
}

void SetSurfaceClipper(Surface& surface, Clipper* clipper) {
    // The new clipper is held before the old one is let go, so setting the same one again can't
    // free it in between.
    if (clipper) {
        clipper->AddRef();
    }
    if (surface.clipper) {
        surface.clipper->Release();
    }
    surface.clipper = clipper;
}

}  // namespace DirectDraw
