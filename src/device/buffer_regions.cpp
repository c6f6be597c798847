// Saved rectangles of a window's buffers. Names are the process's: any context may read, draw and delete every region.
#include "device/buffer_regions.h"

#include <algorithm>

#include "context/context.h"
#include "device/blit2d.h"
#include "device/fsaa.h"
#include "device/surfaces.h"
#include "hwback/hwback.h"
#include "icd/entries.h"

enum RegionType : uint32_t { RegionFront, RegionBack, RegionDepth, RegionStencil, RegionTypeCount };

struct BufferRegion {
    GLuint name;
    uint32_t type;
    int bytesPerPixel;
    int width, height, pitch;  // of the stored rectangle
    uint8_t* pixels;           // null: nothing is stored
    IDirectDrawSurface7* surface;
    void* memory;
    BufferRegion* next;
};

static BufferRegion* Regions;  // under the process lock
static GLuint LastName;

static BufferRegion** FindRegion(GLuint name) {
    BufferRegion** link = &Regions;
    while (*link && (*link)->name != name) {
        link = &(*link)->next;
    }
    return link;
}

// The calling thread's context, or null for the one of threads without any.
static GLContext* CurrentContext() {
    GLContext* context = GetCurrentContext();
    return context && context->buffers.drawable ? context : nullptr;
}

// The stencil values lie in the depth buffer's words.
static BufferRecord* RegionBuffer(GLContext* context, uint32_t type) {
    DrawableBuffers* drawable = context->buffers.drawable;
    const Visual& visual = context->visual;
    switch (type) {
        case RegionFront: return &drawable->front;
        case RegionBack: return visual.doubleBuffer ? &drawable->back : nullptr;
        default: return visual.hasDepth ? &drawable->depth : nullptr;
    }
}

static uint32_t RegionMask(uint32_t type) {
    return type == RegionFront ? MaskFront : type == RegionBack ? MaskBack : MaskDepth;
}

// ---- Storage -------------------------------------------------------------------------------------------------------

static void FreeRegionStorage(BufferRegion* region) {
    if (region->surface) {
        region->surface->Release();
    }
    WglFree(region->memory);
    region->surface = nullptr;
    region->memory = nullptr;
    region->pixels = nullptr;
}

void DeleteBufferRegions() {
    while (BufferRegion* region = Regions) {
        Regions = region->next;
        FreeRegionStorage(region);
        WglFree(region);
    }
}

static bool CreateRegionSurface(BufferRegion* region) {
    DDSURFACEDESC2 description = {.dwSize = sizeof description};
    description.dwFlags = DDSD_CAPS | DDSD_HEIGHT | DDSD_WIDTH;
    description.ddsCaps.dwCaps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_VIDEOMEMORY;
    description.dwWidth = DWORD(region->width);
    description.dwHeight = DWORD(region->height);
    if (GetPrimaryDDraw()->CreateSurface(&description, &region->surface, nullptr) != DD_OK) {
        region->surface = nullptr;
        return false;
    }
    if (region->surface->Lock(nullptr, &description, DDLOCK_WAIT, nullptr) != DD_OK) {
        FreeRegionStorage(region);
        return false;
    }
    region->pixels = static_cast<uint8_t*>(description.lpSurface);
    region->pitch = description.lPitch;
    memset(region->pixels, 0, size_t(region->pitch) * size_t(region->height));
    region->surface->Unlock(nullptr);
    return region->pitch >= region->width * region->bytesPerPixel;
}

// Makes room for a rectangle; only a surface that the 2D engine can copy from and to is of use.
static void AllocRegionStorage(BufferRegion* region, int width, int height, bool byEngine) {
    FreeRegionStorage(region);
    region->width = width;
    region->height = height;
    if (byEngine && CreateRegionSurface(region)) {
        return;
    }
    FreeRegionStorage(region);
    const uint64_t pitch = (uint64_t(region->bytesPerPixel) * uint32_t(width) + 3) & ~uint64_t(3);
    const uint64_t size = pitch * uint32_t(height);
    if (size <= INT32_MAX) {
        region->pitch = int(pitch);
        region->memory = WglMalloc(size_t(size));
        region->pixels = static_cast<uint8_t*>(region->memory);
    }
}

// ---- Copies --------------------------------------------------------------------------------------------------------

// A rectangle that moves between a region and a buffer, in their pixels, rows counted from the top.
struct RegionCopy {
    int regionX, regionY, bufferX, bufferY, width, height;
};

static int RegionRows(const GLContext* context, uint32_t type) {
    return type == RegionFront || type == RegionBack ? 1 : SampleRows(*context->buffers.drawable);
}

// What a buffer has of its window, in the window's pixels.
static RECT BufferedPart(const DrawableBuffers& drawable, uint32_t type) {
    const LONG width = drawable.width, height = drawable.height;
    if (type != RegionFront) {
        return {0, 0, width, height};
    }
    const LONG x = drawable.owner->x, y = drawable.owner->y;
    return {std::max<LONG>(-x, 0), std::max<LONG>(-y, 0), std::min<LONG>(width, drawable.front.width - x),
            std::min<LONG>(height, drawable.front.height - y)};
}

// Puts a copy at a place in the buffer and cuts it to a part of that; every pixel keeps its place in the region.
static bool PlaceWithin(RegionCopy* copy, int64_t bufferX, int64_t bufferY, const RECT& part) {
    const int64_t x0 = std::max<int64_t>(bufferX, part.left), y0 = std::max<int64_t>(bufferY, part.top);
    const int64_t x1 = std::min<int64_t>(bufferX + copy->width, part.right);
    const int64_t y1 = std::min<int64_t>(bufferY + copy->height, part.bottom);
    if (x0 >= x1 || y0 >= y1) {
        return false;
    }
    copy->regionX += int(x0 - bufferX);
    copy->regionY += int(y0 - bufferY);
    copy->bufferX = int(x0);
    copy->bufferY = int(y0);
    copy->width = int(x1 - x0);
    copy->height = int(y1 - y0);
    return true;
}

// From a place in the window, whose rows count from the bottom.
static bool PlaceRegion(const GLContext* context, uint32_t type, RegionCopy* copy, int64_t x, int64_t y) {
    const DrawableBuffers& drawable = *context->buffers.drawable;
    const int rows = RegionRows(context, type);
    const RECT part = BufferedPart(drawable, type);
    return PlaceWithin(copy, x, (drawable.height - y) * rows - copy->height,
                       {part.left, part.top * rows, part.right, part.bottom * rows});
}

static void CopyRect2D(GLContext* context, const BufferRegion* region, const BufferRecord* buffer,
                       const RegionCopy& copy, bool toBuffer) {
    const int size = region->bytesPerPixel;
    const BlitSurface stored = {VideoMemoryOffset(region->pixels + copy.regionY * region->pitch + copy.regionX * size),
                                uint32_t(region->pitch)};
    const BlitSurface drawn = {
        VideoMemoryOffset(buffer->address + copy.bufferY * buffer->pitchBytes + copy.bufferX * size),
        uint32_t(buffer->pitchBytes)};
    PrepareOperation(context);
    Write2DCommand(context, BuildBlit(toBuffer ? stored : drawn, toBuffer ? drawn : stored, copy.width, copy.height,
                                      CopyControl(size)));
}

static void CopyRectMemory(GLContext* context, const BufferRegion* region, const BufferRecord* buffer,
                           const RegionCopy& copy, bool toBuffer) {
    const uint32_t mask = RegionMask(region->type);
    context->procs.finishEngine(context);
    LockBuffers(context, mask);
    const int size = region->bytesPerPixel;
    const int pitch = buffer->pitchBytes / RegionRows(context, region->type);
    for (int row = 0; row < copy.height; ++row) {
        uint8_t* stored = region->pixels + (copy.regionY + row) * region->pitch + copy.regionX * size;
        uint8_t* drawn = buffer->address + (copy.bufferY + row) * pitch + copy.bufferX * size;
        memcpy(toBuffer ? drawn : stored, toBuffer ? stored : drawn, size_t(copy.width) * size_t(size));
    }
    UnlockBuffers(context, mask);
}

static void CopyRegion(GLContext* context, const BufferRegion* region, const BufferRecord* buffer,
                       const RegionCopy& copy, bool toBuffer) {
    if (region->type == RegionBack) {
        FsaaResolveForPixels(context);
    } else if (region->type != RegionFront) {
        FsaaExpandDepth(context);
    }
    auto* copyRect = region->surface && buffer->surface ? CopyRect2D : CopyRectMemory;
    copyRect(context, region, buffer, copy, toBuffer);
}

// Other windows may cover this one.
static void CopyToScreen(GLContext* context, const BufferRegion* region, const BufferRecord* buffer,
                         const RegionCopy& copy) {
    DrawableBuffers* drawable = context->buffers.drawable;
    LockBuffers(context, MaskFront);
    {
        const WholeWindowClip clip(drawable);
        for (uint32_t i = 0; i < drawable->clipRectCount; ++i) {
            RegionCopy piece = copy;
            if (PlaceWithin(&piece, copy.bufferX, copy.bufferY, drawable->clipRects[i])) {
                CopyRegion(context, region, buffer, piece, true);
            }
        }
    }
    UnlockBuffers(context, MaskFront);
}

// ---- Entry points --------------------------------------------------------------------------------------------------

GLuint APIENTRY glBufferRegionEnabled() {
    Chosen.coarseZ = 0;  // copies of the depth buffer would leave it behind
    if (GLContext* context = CurrentContext()) {
        GiveUpCoarseZ(context);
    }
    return 1;
}

GLuint APIENTRY glNewBufferRegion(GLenum type) {
    GLContext* context = CurrentContext();
    const BufferRecord* buffer = context && type < RegionTypeCount ? RegionBuffer(context, type) : nullptr;
    if (!buffer) {
        return 0;
    }
    GlobalLock lock;
    auto* region = static_cast<BufferRegion*>(WglMalloc(sizeof(BufferRegion)));
    if (!region) {
        return 0;
    }
    region->name = ++LastName;
    region->type = type;
    region->bytesPerPixel = buffer->bytesPerPixel;
    region->next = Regions;
    Regions = region;
    return region->name;
}

void APIENTRY glDeleteBufferRegion(GLuint name) {
    GLContext* context = CurrentContext();
    if (!context) {
        return;
    }
    GlobalLock lock;
    BufferRegion** link = FindRegion(name);
    if (BufferRegion* region = *link) {
        context->procs.finishEngine(context);  // which may still copy
        *link = region->next;
        FreeRegionStorage(region);
        WglFree(region);
    }
}

void APIENTRY glReadBufferRegion(GLuint name, GLint x, GLint y, GLsizei width, GLsizei height) {
    GLContext* context = CurrentContext();
    constexpr GLsizei largest = 1 << 20;  // more than memory holds
    if (!context || width <= 0 || height <= 0 || width > largest || height > largest) {
        return;
    }
    TakeUpNewBuffers(context);
    GlobalLock lock;
    BufferRegion* region = *FindRegion(name);
    const BufferRecord* buffer = region ? RegionBuffer(context, region->type) : nullptr;
    if (!buffer) {
        return;
    }
    region->bytesPerPixel = buffer->bytesPerPixel;  // which the display mode may have changed
    context->procs.finishEngine(context);
    RegionCopy copy = {.width = width, .height = height * RegionRows(context, region->type)};
    AllocRegionStorage(region, copy.width, copy.height, buffer->surface && ChipDraws(context));
    if (region->pixels && PlaceRegion(context, region->type, &copy, x, y)) {
        CopyRegion(context, region, buffer, copy, false);
        FlushCommandBuffer(context);  // what is queued is dropped with the window's buffers
    }
}

void APIENTRY glDrawBufferRegion(GLuint name, GLint x, GLint y, GLsizei width, GLsizei height, GLint xDest,
                                 GLint yDest) {
    GLContext* context = CurrentContext();
    if (!context || width <= 0 || height <= 0 || x < 0 || y < 0) {
        return;
    }
    TakeUpNewBuffers(context);
    GlobalLock lock;
    const BufferRegion* region = *FindRegion(name);
    const BufferRecord* buffer = region && region->pixels ? RegionBuffer(context, region->type) : nullptr;
    if (!buffer || buffer->bytesPerPixel != region->bytesPerPixel) {
        return;
    }
    const int rows = RegionRows(context, region->type);
    const bool lost = region->surface && region->surface->IsLost() != DD_OK;
    if (lost || width > region->width - x || height > region->height / rows - y) {
        return;
    }
    RegionCopy copy = {.regionX = x, .width = width, .height = height * rows};
    copy.regionY = region->height - y * rows - copy.height;
    if (!PlaceRegion(context, region->type, &copy, xDest, yDest)) {
        return;
    }
    if (region->type >= RegionDepth && context->device.coarseZOn) {  // the window is older than glBufferRegionEnabled
        GiveUpCoarseZ(context);
    }
    if (region->type == RegionFront) {
        CopyToScreen(context, region, buffer, copy);
    } else {
        CopyRegion(context, region, buffer, copy, true);
    }
}
