#include "texture/texture_surfaces.h"

#include <algorithm>
#include <bit>

#include "device/device.h"
#include "texture/levels.h"
#include "texture/surface_formats.h"

constexpr int LargestSide = 2048;
constexpr int BusyTries = 10;  // while the display mode changes

// ---- Form ----------------------------------------------------------------------------------------------------------

bool HasSurfaceForm(const TextureObject* object) {
    const int number = FirstLevel(object);
    const TextureLevel& first = object->faces[0][number];
    if (!first.data || first.border != 0) {
        return false;  // the chip knows no borders
    }
    for (int face = 1; face < FaceCount(object); ++face) {
        if (!FitsFirstLevel(object, face, number)) {
            return false;
        }
    }
    return true;
}

// How many levels lie in surfaces, from the first on. Of a cube map and of a 3D texture the chip reads one alone.
static int CountLevels(const TextureObject* object, int first) {
    int end = first + 1;
    while (object->dimension <= 2 && end < MaxTextureLevels && FitsFirstLevel(object, 0, end)) {
        ++end;
    }
    return end - first;
}

// The slices of a 3D texture lie one below the other; several rows of a slice share one of the surface.
static int RowsInOne(const TextureLevel& level) {
    int rows = 1;
    while (level.height / rows % 2 == 0 && level.width * rows * 2 <= LargestSide) {
        rows *= 2;
    }
    return rows;
}

// ---- Creation ------------------------------------------------------------------------------------------------------

static DDSURFACEDESC DescribeSurface(const TextureObject* object) {
    const int number = FirstLevel(object);
    const TextureLevel& first = object->faces[0][number];
    const int levels = CountLevels(object, number), rows = object->dimension == 3 ? RowsInOne(first) : 1;
    DDSURFACEDESC description = {.dwSize = sizeof description};
    description.dwFlags = DDSD_CAPS | DDSD_HEIGHT | DDSD_WIDTH | DDSD_PIXELFORMAT;
    const int smallest = BlocksOf(first) ? 4 : 1;
    description.dwWidth = DWORD(std::max(first.width * rows, smallest));
    description.dwHeight = DWORD(std::max(first.height / rows * first.depth, smallest));
    description.dwReserved = 1;
    description.ddpfPixelFormat = GetHwTextureFormatRecord(first.format->id).pixelFormat;
    description.ddsCaps.dwCaps = DDSCAPS_TEXTURE | DDSCAPS_VIDEOMEMORY;
    if (levels > 1) {
        description.dwFlags |= DDSD_MIPMAPCOUNT;
        description.dwMipMapCount = DWORD(levels);
        description.ddsCaps.dwCaps |= DDSCAPS_COMPLEX | DDSCAPS_MIPMAP;
    }
    return description;
}

HRESULT CreateTextureSurfaces(const TextureObject* object, FaceSurfaces& faces) {
    DDSURFACEDESC description = DescribeSurface(object);
    IDirectDraw* ddraw = GetTextureDDraw();
    HRESULT result = ddraw ? DD_OK : DDERR_NODIRECTDRAWSUPPORT;
    for (int face = 0; result == DD_OK && face < FaceCount(object); ++face) {
        int tries = 0;
        do {
            result = ddraw->CreateSurface(&description, &faces[face], nullptr);
        } while ((result == DDERR_UNSUPPORTEDMODE || result == DDERR_SURFACELOST) && ++tries < BusyTries);
    }
    if (result != DD_OK) {
        ReleaseTextureSurfaces(faces);
        ReportDDrawError("DDraw: Allocate: Create", result);
    }
    return result;
}

void ReleaseTextureSurfaces(FaceSurfaces& faces) {
    for (IDirectDrawSurface*& surface : faces) {
        if (surface) {
            surface->Release();
            surface = nullptr;
        }
    }
}

// ---- Texels --------------------------------------------------------------------------------------------------------

void StoreTexels(const TextureObject* object, const TextureLevel& level, const TexelBox& box) {
    const HwTextureFormat& format = GetHwTextureFormatRecord(level.format->id);
    const TexelPlacement& place = level.placement;
    uint8_t* first = place.texels + size_t(box.z) * place.slicePitch + size_t(box.y) * place.pitch +
                     size_t(box.x) * format.pixelFormat.dwRGBBitCount / 8;
    format.store(object, level, box, {first, place.pitch, place.slicePitch});
}

// A pitch reaches the chip as nine bits and a shift.
static bool IsChipPitch(uint32_t pitch) {
    return pitch >> std::countr_zero(pitch | 1u << 15) < 512;
}

// Notes where a locked surface has a level; false when the chip can't read it there.
static bool PlaceLevel(GLContext* context, const TextureObject* object, TextureLevel* level,
                       const DDSURFACEDESC& locked) {
    TexelPlacement& place = level->placement;
    place = {.texels = static_cast<uint8_t*>(locked.lpSurface), .pitch = uint32_t(locked.lPitch)};
    if (object->dimension == 3) {
        const int rows = RowsInOne(*level);
        place.slicePitch = place.pitch * uint32_t(level->height / rows);
        place.pitch /= uint32_t(rows);
    }
    place.chipPitch = uint16_t(EncodeTexturePitch(place.pitch));
    place.chipSlicePitch = uint16_t(EncodeTexturePitch(place.slicePitch));
    place.inAgp = locked.ddsCaps.dwCaps & DDSCAPS_NONLOCALVIDMEM;
    place.chipAddress = place.inAgp ? GetAgpPhysicalAddress(context, place.texels) : VideoMemoryOffset(place.texels);
    return place.chipAddress && IsChipPitch(place.pitch) && IsChipPitch(place.slicePitch);
}

static bool FillLevel(GLContext* context, const TextureObject* object, TextureLevel* level,
                      IDirectDrawSurface* surface) {
    DDSURFACEDESC locked = {.dwSize = sizeof locked};
    if (!CheckDDraw(surface->Lock(nullptr, &locked, DDLOCK_WAIT | DDLOCK_NOSYSLOCK, nullptr),
                    "ddtexmgr#1201.DDraw: Lock:")) {
        return false;
    }
    const bool placed = PlaceLevel(context, object, level, locked);
    if (placed) {
        StoreTexels(object, *level, WholeLevel(*level));
    }
    return CheckDDraw(surface->Unlock(nullptr), "ddtexmgr#1242.DDraw: Unlock:") && placed;
}

// The next smaller level of a surface, which lives as long as that one; null after a failure.
static IDirectDrawSurface* NextLevel(IDirectDrawSurface* surface) {
    DDSCAPS caps = {DDSCAPS_TEXTURE | DDSCAPS_MIPMAP};
    IDirectDrawSurface* next = nullptr;
    if (!CheckDDraw(surface->GetAttachedSurface(&caps, &next), "ddtexmgr#1251.DDraw: GetAttachedSurface:")) {
        return nullptr;
    }
    next->Release();
    return next;
}

bool FillTextureSurfaces(GLContext* context, TextureObject* object, const FaceSurfaces& faces) {
    const int first = FirstLevel(object), end = first + CountLevels(object, first);
    for (int face = 0; face < FaceCount(object); ++face) {
        IDirectDrawSurface* surface = faces[face];
        for (int number = first; number < end; ++number) {
            surface = number == first ? surface : NextLevel(surface);
            if (!surface || !FillLevel(context, object, &object->faces[face][number], surface)) {
                return false;
            }
        }
    }
    object->firstPlaced = first;
    object->endPlaced = end;
    return true;
}
