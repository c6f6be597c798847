// The buffers of a drawable, and what a context carries of its chip.
#pragma once

#include "icd/state.h"

struct DrawableRecord;
struct IDirectDrawClipper;
struct IDirectDrawSurface7;

// Names a buffer to the lock, unlock and update procedures.
enum BufferMask : uint32_t {
    MaskFront = 1,
    MaskBack = 4,
    MaskAccum = 16,
    MaskDepth = 32,
    MaskStencil = 64,
};

struct BufferRecord;
// Gives a record the procedures for one kind of storage.
using BufferInstaller = void (*)(BufferRecord*, DrawableBuffers*, int bits);

// What an update of a buffer came to.
enum class BufferUpdate : uint8_t { Failed = 0, Done = 1, FellBack = 0x10 };

// Words that a buffer's own procedures keep: the rectangle of an open lock, the front buffer's clipper, GDI handles.
struct SideBlock {
    RECT* lockedRect;  // null for the whole surface
    RECT lockRect;
    IDirectDrawClipper* clipper;
    HDC dc;
    HBITMAP bitmap;
    HGDIOBJ formerBitmap;
};

// One buffer of a drawable: its size, where it lies, and the procedures for that kind of storage. An absent procedure
// has nothing to do.
struct BufferRecord {
    int32_t width, height;
    int32_t bits;
    uint8_t* address;        // of pixel (0, 0) while locked; of the client origin for a window's front buffer
    uint8_t* secondAddress;  // the right eye's image, or the second image of a supersampled buffer
    uint32_t size;           // of a memory buffer's block
    int32_t bytesPerPixel, bytesPerPixelLog2;
    int32_t pitchPixels, pitchBytes;
    IDirectDrawSurface7* surface;
    IDirectDrawSurface7* secondSurface;
    void* memory;  // the unaligned block of a memory buffer
    BufferUpdate (*update)(BufferRecord*, int x, int y, int width, int height, DrawableBuffers*, uint32_t mask);
    void (*lock)(BufferRecord*, DrawableBuffers*);
    void (*unlock)(BufferRecord*, DrawableBuffers*);
    void (*fill)(BufferRecord*, DrawableBuffers*, uint32_t value, int x, int y, int width, int height);
    void (*release)(BufferRecord*, DrawableBuffers*);
    SideBlock* side;
    // The GL side hangs its own data here.
    void (*freeGLData)(BufferRecord*);
    void* glData;
    BufferInstaller installer;  // of the storage it should have
    BufferInstaller fallback;   // for when that can't be had
};

// The part of a drawable that a context points to.
struct DrawableBuffers {
    Visual* visual;
    int32_t width, height, x, y;  // at the last validation
    bool yInverted;               // row 0 is the top row
    uint32_t mask;                // the buffers that the last validation made in their usual storage
    BufferRecord front, back, accum, supersampled, supersampleScratch, depth, stereoDepth, coarseZ, stereoCoarseZ,
        stencil;
    uint32_t clipRectCount;
    RECT* clipRects;  // in client coordinates
    CRITICAL_SECTION* lock;

    void* (*allocate)(size_t size);
    void* (*allocateArray)(size_t count, size_t size);
    void* (*reallocate)(void* block, size_t size);
    void (*releaseMemory)(void* block);
    bool (*addSwapRect)(DrawableBuffers*, int x, int y, int width, int height);
    void (*setSwapRect)(DrawableBuffers*, int x, int y, int width, int height);
    void (*updateClipList)(DrawableBuffers*);
    bool (*revalidate)(DrawableBuffers*);
    void (*geometry)(DrawableBuffers*, int* x, int* y, int* width, int* height);
    void (*lockFor)(DrawableBuffers*, GLContext*);
    void (*unlock)(DrawableBuffers*);
    DrawableRecord* owner;
    void (*resizeBuffers)(DrawableBuffers*);  // installed by make-current
};
