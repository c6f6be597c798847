// The software buffer objects of a context, and the state of the software rasterizer.
#pragma once

#include "device/state.h"
#include "glcore/state.h"
#include "texture/state.h"

constexpr int MaxSpan = 2080;  // the width of the largest viewport, and what rounding adds at both ends

// One fragment for the single-fragment store procedures.
struct Fragment {
    int32_t x, y;    // window coordinates with the origin's bias
    uint32_t z;      // 32-bit fraction of the depth range
    float color[4];  // in colour-buffer units; the index in the first
};

// The head of every software buffer object: ties the context to one buffer of its drawable while it is current there.
struct SwBuffer {
    GLContext* context;
    BufferRecord* record;
};

// A stage of a span or line run. True: it left a partial coverage mask, go on with the masked list.
using SpanStage = bool (*)(GLContext*);

struct SwColorBuffer : SwBuffer {
    int32_t redMax, greenMax, blueMax, alphaMax;  // of the stored channels; redMax is the index mask in index mode
    float max[4], inverseMax[4];                  // R, G, B, A
    int32_t redShift, greenShift, blueShift, alphaShift;
    uint32_t writeMask, keepMask;  // pixel bits that a store changes, and takes from the destination
    // Neighbouring pixels of a row, colours in the buffer's units. Nothing is stored where other windows lie over the
    // buffer, and 0 is read there. Stores blend, dither, combine and mask as the state says.
    void (*store)(SwColorBuffer*, int x, int y, int count, const float (*colors)[4]);
    void (*fetch)(const SwColorBuffer*, int x, int y, int count, float (*colors)[4]);
    void (*clear)(SwColorBuffer*);
};

struct SwDepthBuffer : SwBuffer {
    DepthWords words;
    uint32_t zMax;     // the largest depth of a fragment
    float offsetUnit;  // the depth fraction of one polygon-offset unit
    void (*clear)(SwDepthBuffer*);
};

struct SwStencilBuffer : SwBuffer {
    // By stored value: whether it passes, and what becomes of it after the tests.
    uint8_t testTable[256], failTable[256], depthFailTable[256], depthPassTable[256];
    bool tablesBuilt;
    StencilState builtFor;
};

struct SwAccumBuffer : SwBuffer {
    float scale[4], inverseScale[4];
};

// The buffer objects of a context. Whoever reads or writes their pixels locks them: LockBuffers.
struct BufferState {
    SwColorBuffer front, back;
    SwStencilBuffer stencil;
    SwDepthBuffer depth, stereoDepth;
    SwAccumBuffer accum;
    DrawableBuffers* drawable;  // on which the context is current

    SwColorBuffer* draw;
    SwColorBuffer* read;
    bool frontAndBack;
    uint32_t lockMask;  // the buffers that drawing touches, as BufferMask
    uint32_t drawBits, readBits;
    int32_t lockNesting;
};

// What primitives interpolate beside depth, in groups of four floats that are worked on together.
struct SpanValues {
    float color[4];                      // R, G, B, A in colour-buffer units; the index in the first
    float fog;                           // the factor, or the distance with a GL_NICEST hint; times 1 / w
    float inverseW, unusedFog[2];        // by which the fog is divided at each fragment
    float secondary[3], unusedColor;     // R, G, B that come on top of textures
    float texCoord[MaxTextureUnits][4];  // s, t, r, q

    float Fog() const { return fog / inverseW; }
};

// A run of fragments on one row, or along a line. Depth goes from 0 to 2^32, and may leave that range.
struct SpanState {
    int32_t x, y;
    int32_t length;
    double z, zStep;
    SpanValues start, step, rowStep;  // the last leads to the row below; 0 along lines
    uint32_t flatPixel;               // the start's colour as the buffer holds it, while the colour doesn't vary
    uint8_t* depthAddress;
    uint8_t* stencilAddress;  // of the byte that holds the stencil value
    float (*fragmentColors)[4];
    uint32_t* maskWords;  // bit 31 first
    uint32_t stippleRows[32];
    bool reject;
    SwColorBuffer* colorBuffer;
};

// The path of a line: a fragment for each pixel of its major axis. The other coordinate has a fraction in units of
// 2^-31; steps come in pairs, without a carry out of the fraction and with one.
struct LineRunState {
    bool alongY;   // the major axis
    int32_t rows;  // the runs side by side that make up the line's width
    uint32_t error, errorStep;
    int32_t xStep[2], yStep[2];
    int32_t stippleBit, stippleRepeat;  // the pattern's bit in use, and the fragments that had it
    // Antialiased: the distances of the run's first pixel from the line's first vertex, along the line and across.
    float along, across, alongStep[2], acrossStep[2];
    float length;
    float stippleStart;  // the pattern's position at the first vertex, in pixels
};

// A stage in its form for whole runs, and the one for runs with a partial coverage mask.
struct StagePair {
    SpanStage plain, masked;
};

template <int N> struct StageList {
    SpanStage stages[N], masked[N];
    int32_t count;
    int32_t bufferStart;  // the first stage that depends on the colour buffer
    ContextProc run;
};

struct SpanProcList : StageList<15> {};

struct LineProcList : StageList<16> {
    int32_t wideStart;  // the first stage that each row of a wide line repeats
};

// Blends up to so many fragments with their pixels.
constexpr int MaxBlendRun = 64;
using BlendProc = void (*)(const GLContext*, const float (*source)[4], const float (*destination)[4], float (*out)[4],
                           int count);

// Tests the depths of up to 32 fragments in a row and stores what passes. Bit 31 stands for the first fragment, also in
// the answer.
using DepthTestProc = uint32_t (*)(const uint32_t* depths, int count, uint32_t tested, void* elements);

// Finds the texels of a unit for some fragments in a row. They have the coordinates of the first and the steps of the
// span; null for one that stands alone.
constexpr int MaxTextureRun = 64;
using TextureSampler = void (*)(GLContext*, int unit, const float coords[4], const SpanState* span, int count,
                                TexelBytes* texels);
struct TextureBlend;
using TextureEnvProc = void (*)(TextureBlend&);

// The procedures that the current state needs for fragments.
struct RasterProcs {
    SpanProcList span;
    StageList<4> fragmentRow;  // what StoreFragmentRow runs
    LineProcList lineRun;
    TriangleProc trianglePoints, triangleEdges, fill;
    void (*storeFragment)(SwColorBuffer*, const Fragment*);
    void (*storeFragmentColor)(SwColorBuffer*, const Fragment*);
    DepthTestProc depthTest;

    BlendProc blend;

    TextureSampler unitSample[MaxTextureUnits];
    TextureEnvProc unitEnv[MaxTextureUnits];
    float unitLodScale[MaxTextureUnits];  // the bias of its levels, as a squared factor
};

// The alpha test for each of 256 levels.
struct AlphaTestTable {
    bool passes[256];
    float toLevel;    // from a colour buffer's units
    GLenum function;  // for which it was built
    float reference;

    bool Passes(float alpha) const {
        const float level = alpha * toLevel;
        return passes[!(level > 0) ? 0 : level < 255 ? int(level) : 255];  // a NaN is 0
    }
};

struct RasterState {
    RasterProcs procs;
    SpanState span;
    LineRunState line;
    uint8_t facingOfSign[2];     // the face of a negative and of a positive area: 0 front, 1 back
    uint8_t culledFace;          // 0 front, 1 back, 2 none
    uint8_t facePolygonMode[2];  // 0 point, 1 line, 2 fill
    AlphaTestTable alphaTest;
};
