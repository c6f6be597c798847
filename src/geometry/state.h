// The vertex record, and what a context carries of the geometry pipeline.
#pragma once

#include "context/basics.h"

constexpr int MaxTextureUnits = 4;
constexpr int MaxLights = 8;
constexpr int MaxClipPlanes = 6;
constexpr int MaxGenericAttribs = 16;
constexpr int GenericColor = 3;  // the attribute that the colour is for a vertex program

enum VertexFlag : uint32_t {
    VertexFrontColor = 0x1,  // derived data that the record holds
    VertexBackColor = 0x2,
    VertexTexCoords = 0x4,
    VertexEyeNormal = 0x8,
    VertexEyePosition = 0x10,
    VertexProjected = 0x20,
    VertexFog = 0x40,
    VertexRepeated = 0x200,  // begins a triangle without area, which only keeps the winding of a strip
    VertexEdge = 0x1000,     // the edge that starts here is a boundary edge
    VertexCulled = 0x2000,
    VertexOutcodes = 0xFFFF0000,
    VertexOutsideUserPlane0 = 0x400000,
    VertexClipMask = VertexOutcodes | VertexCulled,
};

// One vertex of the software path. The order counts: what clipping interpolates lies together, and some neighbours are
// stored at once.
struct Vertex {
    float object[4];
    float normal[4];  // the eye-space normal once VertexEyeNormal is set
    float clip[4];
    uint32_t flags;
    float (*colors)[4];  // the record's own frontColor or backColor; the secondary colour stands two places further
    float fog;           // blend factor
    float fogCoord;
    float window[3];
    float inverseW;
    float eye[4];
    float texCoord[MaxTextureUnits][4];
    float frontColor[4], backColor[4];  // in colour-buffer units; the index in the first float
    float frontSecondary[4], backSecondary[4];
    uint32_t packedColor, packedSecondary;  // 0xAARRGGBB
    float pointSize;
    float unused[5];  // at 512 bytes the vertices of a run would share few lines of the cache
    float generic[MaxGenericAttribs][4];
    float weights[4];
};
static_assert(sizeof(Vertex) == 528);

// Derived data that vertices need, as vertex flags; decided by validation.
struct NeedMasks {
    uint32_t base;         // of every vertex
    uint32_t front, back;  // of a front and of a back face
};

using VertexProc = void (*)(GLContext*, Vertex*);
using LightingProc = void (*)(GLContext*, int face, Vertex* first, int count);
using TexGenProc = void (*)(GLContext*, int unit, Vertex*);
using PointProc = void (*)(GLContext*, Vertex*);
using LineProc = void (*)(GLContext*, Vertex*, Vertex*);
using TriangleProc = void (*)(GLContext*, Vertex*, Vertex*, Vertex*);

// The procedures that the current state needs for vertices and primitives.
struct GeometryProcs {
    uint32_t (*placeRun)(GLContext*, Vertex* first, int count);
    void (*finishRun)(GLContext*, Vertex* first, int count, uint32_t needs);
    LightingProc light, lightFull;  // the last without the fog wrapper, for the raster position
    TexGenProc texGen[MaxTextureUnits];
    VertexProc texCoords;
    float (*fogFactor)(GLContext*, const Vertex*);

    PointProc point;
    LineProc line;
    TriangleProc triangle;

    void (*render[10])(GLContext*, Vertex* first, int count);  // by GL mode: draws a run of records

    ContextProc colorMaterial;  // after every change of the current colour
};

struct FeedbackState {
    bool overflow;
    float *base, *cursor;
    int32_t size;
    GLenum type;
};

struct SelectState {
    bool hitPending;
    uint32_t *names, *nameTop;  // the name stack
    bool overflow;
    uint32_t *base, *cursor;
    int32_t size;
    int32_t hits;
    uint32_t* depthPair;  // of the open hit record
};

// The grids of glMapGrid.
struct EvalGrid {
    float u1, u2;
    int32_t un;
    struct {
        float u1, u2;
        int32_t un;
        float v1, v2;
        int32_t vn;
    } map2;
};

struct EvalMap1 {
    int32_t components, order;
    float u1, u2;
    float* points;
};
struct EvalMap2 {
    int32_t components, uOrder, vOrder;
    float u1, u2, v1, v2;
    float* points;
};
constexpr int EvalMapCount = 9;

struct ExponentTable;
struct ExponentTableCache;
struct LightParams;

// What lighting by the driver derives from an enabled light.
struct LightRecord {
    const LightParams* params;
    bool isSpot;
    bool isDistant;  // infinitely far: the two vectors below hold for all vertices
    float cosCutoff, inverseConstant;
    float spotDirection[3];
    float direction[3], halfVector[3];  // to the light, and halfway to a distant viewer
    float specularLuminance, diffuseLuminance;
    ExponentTable* spotTable;
};

// What a light adds to the colour of a material at full strength; nothing to its alpha.
struct LitColors {
    float ambient[4], diffuse[4], specular[4];
};

// The same of the material of one side.
struct DerivedMaterial {
    uint32_t changed;     // MaterialComponent: what isn't taken up yet
    float sceneColor[4];  // without any light, with the alpha of the diffuse colour
    ExponentTable* shininessTable;
    LitColors lit[MaxLights];  // by the lights that are on
};

constexpr int BatchSize = 36, TransformBatchSize = 108;  // multiples of 2, 3 and 4

enum class BatchForm : uint8_t {
    Closed,
    Records,
    Direct,
    DirectPlain,  // a vertex is no more than a place and a colour
};

// The vertices of an open glBegin. As records they are drawn in batches; where the state allows it they go straight
// into the chip's vertex data, and are drawn by index.
struct ImmediateBatch {
    BatchForm form;
    bool split;        // a part of the line loop or polygon is drawn
    int32_t capacity;  // records: more of them where the driver transforms
    int32_t count;     // records, or vertices in the chip's data
    int32_t lit;       // records: finished before the materials changed
    int32_t drawn;     // direct: vertices whose primitives have their indices
    uint32_t first;    // direct: index of the first vertex
    bool stale;        // direct: the state changed, the next vertex needs a new primitive
    uint32_t* cursor;  // direct: where the next vertex goes
    uint32_t* writeLimit;
    Vertex records[TransformBatchSize + 1];
    Vertex loopStart;
    void (*copyAttribs)(const GLContext*, Vertex*);                // of the current state into a record
    uint32_t* (*packAttribs)(const GLContext*, uint32_t* vertex);  // into the chip's format
    ContextProc colorMaterial;                                     // put off until glEnd
    bool colorChanged;
};

struct GeometryState {
    GeometryProcs procs;
    ImmediateBatch batch;
    GLenum mode;  // of the primitive begun last
    NeedMasks needs;
    LightRecord lights[MaxLights];
    LightRecord* enabledLights[MaxLights];
    int32_t enabledLightCount;
    DerivedMaterial frontMaterial, backMaterial;
    float trackedColor[4];  // the last one that materials took up
    ExponentTableCache* exponentTables;
    Vertex* provoking;     // gives the colour of a flat primitive
    bool lineStarted;      // false: the next segment starts the stipple pattern anew
    uint32_t edgeFlagBit;  // VertexEdge or 0
    Vertex* clipPool;      // 2 x (user planes + 6) records for the clipper
    FeedbackState feedback;
    SelectState select;
    EvalMap1 maps1[EvalMapCount];
    EvalMap2 maps2[EvalMapCount];
};
