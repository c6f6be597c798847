// What a context carries of the window-system layer: its memory procedures, its lifecycle procedures, the description
// of its buffers, and the tables through which every OpenGL call comes.
#pragma once

#include "context/basics.h"

struct DrawableBuffers;
struct WglContextRecord;

// Eight words at the start of every context, copied whole. The context may be null in the memory procedures.
struct AllocatorTable {
    void* (*allocate)(GLContext*, size_t size);                     // zero-filled
    void* (*allocateArray)(GLContext*, size_t count, size_t size);  // zero-filled
    void* (*reallocate)(GLContext*, void* block, size_t size);      // the new part zero-filled
    void (*release)(GLContext*, void* block);
    void (*warning)(GLContext*, const char* text);
    void (*fatalError)(GLContext*, const char* text);  // ends the process
    DrawableBuffers* (*drawableBuffers)(GLContext*);   // of the drawable on which the context is current, or null
    WglContextRecord* owner;
};
static_assert(sizeof(AllocatorTable) == 8 * 4);

// How the window-system layer drives a context. An empty slot is skipped.
struct ContextLifecycleProcs {
    bool (*destroy)(GLContext*);
    bool (*loseCurrent)(GLContext*);
    bool (*makeCurrent)(GLContext*);
    bool (*shareObjects)(GLContext* receiver, GLContext* source);
    bool (*copyState)(GLContext* destination, GLContext* source, uint32_t attributeMask);
    void (*beforeSwap)(GLContext*);
    bool (*notifyResize)(GLContext*);
    bool (*notifyWindowDestroyed)(GLContext*);
    struct DispatchTable* (*dispatchTable)(GLContext*);
    ContextProc empty[2];
};

// The buffers that a pixel format asks for.
struct Visual {
    uint8_t rgba, colorIndex;
    uint8_t doubleBuffer, stereo;
    uint8_t hasAccum, hasDepth, hasStencil;
    int32_t redBits, greenBits, blueBits, alphaBits;
    uint32_t redMask, greenMask, blueMask, alphaMask;
    int32_t colorBits, indexBits;
    int32_t accumRedBits, accumGreenBits, accumBlueBits, accumAlphaBits;
    int32_t depthBits, stencilBits;
    // Filled when exclusive mode and stereo are chosen for the window.
    uint32_t stereoActive;
    float stereoScale, stereoOffset;
    uint32_t stereoMax, stereoFunction;
    uint32_t stereoUnused[2];
    int32_t memoryDC;  // the drawable is a memory device context
    int32_t sampleBuffers, samples;
};

// The loader reads the count and the first 336 procedures.
struct DispatchTable {
    uint32_t count;
#define ENTRY(slot, result, Name, parameters, arguments) result(APIENTRY* Name) parameters;
#include "icd/gl_entries.inc"
#undef ENTRY
    uint32_t zeros[3];
};
static_assert(sizeof(DispatchTable) == 568 * 4);

constexpr uint32_t LoaderEntryCount = 336;
constexpr uint32_t EntryCount = 564;

// A context's workarounds for the application that it belongs to. Bits without a name here have theirs where they are
// read.
enum AppPatchFlag : uint32_t {
    PatchNoMultitexture = 1u << 3,
    PatchDecompressTextures = 3u << 6,
    PatchStencilInDepth = 1u << 12,  // set once stencil values lie in the depth buffer's words
    PatchClearByVertexPath = 1u << 13,
    PatchObjectBuffersInMemory = 1u << 22,
    PatchNoStereoFunction = 1u << 28,
    PatchFlushAfterClear = 1u << 29,
    PatchFinishBeforeSwap = 1u << 30,
};
