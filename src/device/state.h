// The buffers of a drawable, and what a context carries of its chip.
#pragma once

#include "geometry/state.h"
#include "icd/state.h"

struct DrawableRecord;
struct IDirectDrawClipper;
struct IDirectDrawSurface;
struct IDirectDrawSurface7;

// How the elements of a depth buffer hold a depth: as a fraction of the depth range, or as the chip's unsigned float of
// so many bits of exponent and mantissa. Some leave the top byte to the stencil value.
enum class DepthWords : uint8_t {
    None,
    Integer16,
    Integer24Stencil,
    Integer32,
    Float7_19,
    Float7_17Stencil,
    Float5_19Stencil,
};

// Names a buffer to the lock, unlock and update procedures.
enum BufferMask : uint32_t {
    MaskFront = 1,
    MaskBack = 4,
    MaskAccum = 16,
    MaskDepth = 32,
    MaskStencil = 64,
};

// What an update of a buffer came to.
enum class BufferUpdate : uint8_t { Failed, Done, FellBack };

// What a kind of storage keeps beside the buffer: the rectangle of an open lock, the window's clipper, GDI handles.
struct SideBlock {
    bool partLocked;  // lockRect was locked, else the whole surface
    RECT lockRect;
    IDirectDrawClipper* clipper;
    void* lockScratch;        // stands in for a surface that can't be locked
    uint8_t* surfaceAddress;  // where that surface lies
    bool secondLocked;        // the right eye's image too
    HDC dc;
    HBITMAP bitmap;
    HGDIOBJ formerBitmap;
};

// One buffer of a drawable: its size, where it lies, and the procedures for that kind of storage. An absent one has
// nothing to do.
struct BufferRecord {
    int32_t width, height;
    int32_t bits;
    uint8_t* address;        // of pixel (0, 0) while locked; of the client origin for a window's front buffer
    uint8_t* secondAddress;  // the right eye's image
    int32_t bytesPerPixel;
    int32_t pitchBytes;
    IDirectDrawSurface7* surface;  // null when the buffer lies in system memory
    IDirectDrawSurface7* secondSurface;
    void* memory;  // the unaligned block of a memory buffer
    SideBlock side;
    BufferUpdate (*update)(BufferRecord*, DrawableBuffers*);  // makes the storage anew for the drawable's size
    bool (*lock)(BufferRecord*, DrawableBuffers*);            // false: the surface is lost
    void (*unlock)(BufferRecord*, DrawableBuffers*);
    void (*release)(BufferRecord*, DrawableBuffers*);
    void (*installer)(BufferRecord*, DrawableBuffers*, int bits);  // of the storage that it should have
};

// A window with samples has its picture twice: in the samples that the engine draws, and in its own pixels, which the
// processor draws and the screen shows. Of depth the first of a pixel's rows is the pixel. This tells which is newest.
enum class Newest : uint8_t {
    Samples,
    Both,  // the back buffer has them smoothed, as they are shown and read
    Pixels,
};

// The part of a drawable that a context points to.
struct DrawableBuffers {
    Visual visual;
    int32_t width, height;  // at the last validation
    bool yInverted;         // row 0 is the top row
    uint32_t mask;          // the buffers that the last validation made in their usual storage
    BufferRecord front, back, accum, supersampled, supersampleScratch, depth, stereoDepth, coarseZ, stereoCoarseZ,
        stencil;
    bool fsaa;       // contexts draw into the supersampled buffer,
    bool twiceRows;  // which has two rows for each of the window's, else it is as large
    Newest newestColor, newestDepth;
    DWORD swapThread;      // showed it last, whoever draws
    uint32_t coarseZMode;  // the form of the coarse depth buffers, as Chosen.coarseZMode
    bool flippedBefore;    // until its window left the screen's corner
    bool depthLocked, stencilSharesLock;
    bool imageLost;       // what was drawn went with its surfaces, or never reached them
    bool stencilInDepth;  // a context uses stencil: the depth buffer's words have room for it
    uint32_t clipRectCount;
    RECT* clipRects;  // in client coordinates
    void (*updateClipList)(DrawableBuffers*);
    CRITICAL_SECTION lock;
    DrawableRecord* owner;
};

// The software queue of commands that a flush submits.
struct CommandQueue {
    bool valid;
    void* allocation;
    uint32_t *base, *cursor;
    uint32_t* limit;      // openers flush when the cursor lies beyond it; the rest is reserve
    uint32_t* countWord;  // of the open packet; its payload follows
};

// A block of memory that the processor writes and the chip reads; without a surface it is empty.
struct SurfaceMemoryBlock {
    IDirectDrawSurface* surface;
    uint8_t* address;
    uint32_t chipAddress;  // in video memory the offset from its first byte
    uint32_t size;
};

// This context's part of the vertex buffer that all processes share (or of its own one in system memory).
struct AgpCommandBuffer {
    uint32_t *base, *cursor, *limit;
    uint32_t* end;           // a primitive that needs the room at once may go beyond the limit, up to here
    uint32_t toChipAddress;  // from the process's address of vertex data
    void* stagingAllocation;
    uint32_t *stagingStart, *stagingCursor, *stagingMark;
    void* systemMemory;
    SurfaceMemoryBlock own;  // in place of a slot
    uint8_t slot;            // 0xFF: none of the ring
    bool slotHeld;           // there is memory to write to
    uint32_t* dataStart;     // of the open primitive
    uint32_t vertexBytes;
    uint32_t* reservedBlock;  // register writes that the end of a batched primitive fills in
    uint32_t reservedFormat, reservedSetup;
    uint32_t indexCount;
};

// A ring of texels that the engine has yet to read.
struct TexelStaging {
    SurfaceMemoryBlock memory;
    uint32_t used;  // bytes that the engine may still have to read
    bool refused;   // there is no such memory now
    DWORD refusedAt;
};

struct SharedQueueBlock;

// What the next primitive opened will be; also names the setup word and vertex format that it takes.
enum HwPrimCode : uint8_t {
    PrimNone = 0,
    PrimPoints = 1,
    PrimLines = 2,
    PrimTriangles = 3,
    PrimTrianglesIndexed = 9,  // of vertices that lie elsewhere
};

using BeginPrimProc = void (*)(GLContext*, uint32_t code);
using EndPrimProc = void (*)(GLContext*, bool immediate);

// What a context carries of its chip: the way to the engine and the state of the open primitive.
struct DeviceState {
    bool engineReady;  // the queue and the engine are set up for this context
    bool procsReady;   // so are its procedures, buffers and tables
    uint32_t processId;
    HWND window;
    volatile uint8_t* registerWindow;  // null: the engine can only be asked through the display driver
    uint32_t plainEnable1;             // REG_ENABLE1 as the settings have it, without the application's state
    bool fullStateRequest;             // the engine may have lost its state: send all of it with the next primitive
    bool dropQueue;                    // the surfaces that queued commands name are gone
    bool frameStarts;                  // the next drawing call looks for lost surfaces
    bool coarseZOn, stereoOn;
    bool coarseZValid;      // the coarse depth buffer describes the depth buffer: clears keep it so
    bool directVertexMode;  // the write limit is the configured block, not the slot's end

    uint32_t** writeCursor;  // the cursor that vertex words go to
    CommandQueue queue;
    AgpCommandBuffer agp;
    TexelStaging staging;  // on their way into textures
    TexelStaging bitmaps;  // textures that bitmaps are drawn with
    HANDLE sharedMutex, sharedMapping;
    SharedQueueBlock* shared;
    bool sharedIsPrivate;  // no other process sees the block
    bool bufferMode;

    uint8_t openState;  // 0 nothing open, 1 opened by the last begin, 2 the same primitive goes on
    uint8_t openCode;
    BeginPrimProc beginObjectPrim;  // of vertices that the chip transforms
    BeginPrimProc beginWindowPrim;  // of vertices that the driver has transformed
    EndPrimProc closeHook;          // ends the open primitive
    uint32_t indexedVertices;       // chip address of the vertices that indexed triangles were opened with last
};
