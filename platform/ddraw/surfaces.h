// Surfaces as both versions of the interface see them. Version 1 has shorter records, which are the start of the
// others.
#pragma once

#include <ddraw.h>

#include <atomic>
#include <vector>

#include "ddraw/clipper.h"
#include "ddraw/video_memory.h"

namespace DirectDraw {

struct Surface {
    virtual ~Surface() = default;

    std::atomic<ULONG> references = 1;
    DDSURFACEDESC2 description = {};        // without the address
    int bytesPerPixel = 0;                  // 1 for compressed textures, whose rows are rows of blocks
    int modeGeneration = 0;                 // of the display mode that it was made in
    VideoMemory::Surface* video = nullptr;  // null when it lies in the process's own memory
    std::vector<uint8_t> ownMemory;
    std::vector<Surface*> attached;  // back buffer, left eye and next mipmap level: made and gone with this one
    bool isAttached = false;
    bool isGone = false;  // its memory is free, but somebody holds a reference
    struct Held {
        RECT part;
        DWORD threadId;
    };
    std::vector<Held> locks;
    Clipper* clipper = nullptr;
};

using MakeSurface = Surface* (*)();

// Creates a surface with all that its description attaches to it. `make` makes an object with the right interface.
HRESULT CreateSurface(DDSURFACEDESC2 description, MakeSurface make, Surface** result);
// Answers the references that are left.
ULONG ReleaseSurface(Surface* surface);
// The attached surface that has all of these capabilities, or null.
Surface* FindAttached(const Surface& surface, const DDSCAPS2& caps);

// DD_OK for a surface that can be used.
HRESULT StateOf(const Surface& surface);
HRESULT LockSurface(Surface& surface, const RECT* part, DWORD flags, DDSURFACEDESC2* description);
// `part` null takes the lock that was taken last.
HRESULT UnlockSurface(Surface& surface, const RECT* part);
HRESULT BlitSurface(Surface& target, const RECT* to, Surface* source, const RECT* from, DWORD flags,
                    const DDBLTFX* effects);
HRESULT FlipSurface(Surface& surface, DWORD flags);
HRESULT RestoreSurface(Surface& surface);
void SetSurfaceClipper(Surface& surface, Clipper* clipper);

// The display mode as a description, with size, pitch and pixel format.
DDSURFACEDESC2 DescribeMode();

}  // namespace DirectDraw
