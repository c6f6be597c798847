// What a context carries of the window-system layer: its memory procedures, its lifecycle procedures, the description
// of its buffers, and the tables through which every OpenGL call comes.
#pragma once

#include "context/basics.h"

struct DrawableBuffers;
struct WglContextRecord;

// What a context is created with. It may be null in the procedures.
struct AllocatorTable {
    void* (*allocate)(GLContext*, size_t size);                     // zero-filled
    void* (*allocateArray)(GLContext*, size_t count, size_t size);  // zero-filled
    void* (*reallocate)(GLContext*, void* block, size_t size);      // the new part zero-filled
    void (*release)(GLContext*, void* block);
    WglContextRecord* owner;
};

// How the window-system layer drives a context.
struct ContextLifecycleProcs {
    bool (*destroy)(GLContext*);
    bool (*loseCurrent)(GLContext*);
    bool (*makeCurrent)(GLContext*);
    bool (*shareObjects)(GLContext* receiver, GLContext* source);
    bool (*copyState)(GLContext* destination, GLContext* source, uint32_t attributeMask);
    bool (*notifyResize)(GLContext*);  // the window has another size, or is gone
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
    uint32_t stereoFunction;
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

// A context's workarounds for the application that it belongs to, and for its chip.
enum AppPatchFlag : uint32_t {
    PatchTextureBufctl = 1u << 0,     // set bit 22 of REG_BUFCTL while several texture units are in use
    PatchOneTextureBufctl = 1u << 1,  // and with one unit already
    PatchNoMultitexture = 1u << 3,    // the extension string leaves it out
    PatchShortTextures = 1u << 4,     // store textures of 8 bits a channel with 4
    PatchAllProjective = 1u << 5,     // treat every texture coordinate as projective
    PatchCompressRgba4 = 1u << 6,     // store textures of 4 and 5 bits a channel compressed,
    PatchCompressRgba8 = 1u << 7,     // and those of 8 bits
    PatchNoFallback = 1u << 8,        // the chip draws every primitive, whatever the state
    PatchMoveOffEdge = 1u << 9,
    PatchLessAsLequal = 1u << 10,
    PatchNoDitherWithBlend = 1u << 11,
    PatchStencilInDepth = 1u << 12,  // set once stencil values lie in the depth buffer's words
    PatchClearByVertexPath = 1u << 13,
    PatchNoMipmaps = 1u << 21,
    PatchObjectBuffersInMemory = 1u << 22,
    PatchFourComponentVertices = 1u << 23,  // the chip transforms those of arrays without a look at their w,
    PatchChipClipPlanes = 1u << 24,         // and untextured ones with user clip planes
    PatchNoSetupBit5 = 1u << 25,
    PatchNoStereoFunction = 1u << 28,
    PatchFlushAfterClear = 1u << 29,
    PatchFinishBeforeSwap = 1u << 30,
    PatchSkipArrays = 1u << 31,  // set while the vertex array holds marks instead of positions
};
