// Blocks of memory that the chip reads, in texture surfaces of DirectDraw.
#include <algorithm>

#include "context/context.h"
#include "device/surfaces.h"

constexpr uint32_t BlockPitch = 4096;

static DDSURFACEDESC DescribeBlock(uint32_t size, bool inAgp) {
    DDSURFACEDESC description = {.dwSize = sizeof description};
    description.dwFlags = DDSD_CAPS | DDSD_HEIGHT | DDSD_WIDTH | DDSD_PIXELFORMAT;
    description.dwWidth = BlockPitch / 4;
    description.dwHeight = std::max<DWORD>(size / BlockPitch + (size % BlockPitch != 0), 1);
    description.dwReserved = 1;
    description.ddsCaps.dwCaps =
        DDSCAPS_TEXTURE | DDSCAPS_VIDEOMEMORY | (inAgp ? DDSCAPS_NONLOCALVIDMEM : DDSCAPS_LOCALVIDMEM);
    DDPIXELFORMAT& format = description.ddpfPixelFormat;
    format.dwSize = sizeof format;
    format.dwFlags = DDPF_RGB | DDPF_ALPHAPIXELS;
    format.dwRGBBitCount = 32;
    format.dwRBitMask = 0x00FF0000;
    format.dwGBitMask = 0x0000FF00;
    format.dwBBitMask = 0x000000FF;
    format.dwRGBAlphaBitMask = 0xFF000000;
    return description;
}

// Its address stays good while the surface isn't lost.
static bool LocateBlock(GLContext* context, SurfaceMemoryBlock* block, bool inAgp) {
    DDSURFACEDESC locked = {.dwSize = sizeof locked};
    if (block->surface->Lock(nullptr, &locked, DDLOCK_WAIT, nullptr) != DD_OK) {
        return false;
    }
    block->address = static_cast<uint8_t*>(locked.lpSurface);
    block->size = locked.dwHeight * uint32_t(locked.lPitch);
    block->chipAddress = inAgp ? GetAgpPhysicalAddress(context, block->address) : VideoMemoryOffset(block->address);
    const bool asAsked = locked.ddsCaps.dwCaps & (inAgp ? DDSCAPS_NONLOCALVIDMEM : DDSCAPS_LOCALVIDMEM);
    return block->surface->Unlock(nullptr) == DD_OK && asAsked && (!inAgp || block->chipAddress);
}

bool AllocSurfaceMemory(GLContext* context, SurfaceMemoryBlock* block, uint32_t size, bool inAgp) {
    *block = {};
    DDSURFACEDESC description = DescribeBlock(size, inAgp);
    IDirectDraw* ddraw = GetTextureDDraw();
    if (!ddraw || ddraw->CreateSurface(&description, &block->surface, nullptr) != DD_OK) {
        block->surface = nullptr;
        return false;
    }
    if (LocateBlock(context, block, inAgp)) {
        return true;
    }
    block->surface->Release();
    *block = {};
    return false;
}

bool FreeSurfaceMemory(SurfaceMemoryBlock* block) {
    if (!block->surface || block->surface->Release() != 0) {
        return false;
    }
    *block = {};
    return true;
}
