// The chip's registers as a context wants them, and what was sent.
#pragma once

#include "device/registers.h"
#include "device/state.h"

// The registers that a change marks for sending.
enum RegDirtyBit : uint32_t {
    REG_DIRTY_ENABLE0 = 1u << 0,
    REG_DIRTY_ENABLE1 = 1u << 1,
    REG_DIRTY_DEPTH = 1u << 2,
    REG_DIRTY_ALPHA_TEST = 1u << 3,
    REG_DIRTY_COLORBUF = 1u << 4,
    REG_DIRTY_STEREO = 1u << 6,
    REG_DIRTY_STENCIL = 1u << 7,
    REG_DIRTY_FOG = 1u << 8,
    REG_DIRTY_BLEND = 1u << 9,
    REG_DIRTY_CLIP = 1u << 11,
    REG_DIRTY_LIGHT_MODEL = 1u << 14,
    REG_DIRTY_LIGHTS = 1u << 15,
    REG_DIRTY_TNL_CTL0 = 1u << 16,
    REG_DIRTY_TNL_CTL1 = 1u << 17,
    REG_DIRTY_LIGHT_CTL0 = 1u << 18,
    REG_DIRTY_LIGHT_CTL1 = 1u << 19,
    REG_DIRTY_MATRICES = 1u << 20,
    REG_DIRTY_NORMAL_MATRIX = 1u << 22,
    REG_DIRTY_VIEWPORT = 1u << 23,
    REG_DIRTY_MATERIAL = 1u << 24,
    REG_DIRTY_TNL_FOG = 1u << 26,
    REG_DIRTY_BUFCTL = 1u << 27,
    REG_DIRTY_POLY_OFFSET = 1u << 29,
    REG_DIRTY_POINT_PARAM = 1u << 30,
    REG_DIRTY_TNL = 0x07FFC000,  // all of the chip's transform and lighting
};

// The words of a texture unit, eight bits for each unit.
enum TexDirtyBit : uint32_t {
    TEX_DIRTY_CONTROL = 1 << 0,
    TEX_DIRTY_FILTER = 1 << 1,
    TEX_DIRTY_SIZE = 1 << 2,
    TEX_DIRTY_CONSTANT = 1 << 3,  // of the combiner
    TEX_DIRTY_BORDER = 1 << 4,
    TEX_DIRTY_IMAGES = 1 << 5,  // addresses and pitches
};

enum PrimClass { ClassPoints, ClassLines, ClassTriangles, PrimClassCount };
constexpr PrimClass ClassOfMode(GLenum mode) {
    return mode == GL_POINTS ? ClassPoints : mode < GL_TRIANGLES ? ClassLines : ClassTriangles;
}

// What a vertex has besides places, colours, s and t.
constexpr uint32_t HasNormal = 1;
constexpr uint32_t HasThirdCoordinate(int unit) {
    return 0x40400000u >> 2 * unit;
}

// How the vertices of a class lie in the command stream, as the chip's registers take it.
struct VertexFormatDesc {
    uint32_t flags;      // HasNormal, HasThirdCoordinate
    uint32_t size;       // dwords of a vertex << 20
    uint32_t highSlots;  // words that go to slots from 16 on
    uint32_t words;      // one bit for each
    uint32_t slots[4];   // four bits a word
};

// Writes vertices as the chip takes them, and answers where it stopped.
using WriteVerticesProc = uint32_t* (*)(const GLContext*, uint32_t* out, const Vertex* first, int count);
using QuadProc = void (*)(GLContext*, Vertex*, Vertex*, Vertex*, Vertex*);

// What the chip draws through a texture of the driver's own, on the unit behind those in use.
enum class Emulation : uint8_t { None, SmoothPoints, LineStipple, PolygonStipple, DepthComparison };
constexpr int EmulationCount = 5;
// Those that run evenly over the window.
constexpr bool IsPattern(Emulation emulation) {
    return emulation != Emulation::None && emulation != Emulation::DepthComparison;
}

// Such a texture, as its unit is told of it.
struct EmulationImage {
    uint32_t chipAddress;  // 0 while it has to be written; a byte offset in video memory
    uint32_t layout;       // TexelCode
    uint32_t pitch, width, height;
};

struct EmulationTextures {
    TexelStaging ring, ramp;  // of patterns; of what depths are compared with
    EmulationImage images[EmulationCount];
};

// Words that several parts of validation put together; what they make is wanted when all are through.
struct BuiltWords {
    uint32_t enable0, enable1, bufferControl;
    uint32_t depth, colorBuffer;               // format, pitch, function
    uint32_t transform, lighting, lightKinds;  // REG_TNL_CTL0, REG_LIGHT_CTL0, REG_LIGHT_CTL1
};

// How faces are filled and blended: as the application asks, or as the stereo display tool does.
struct FaceLook {
    GLenum frontMode, backMode;
    GLenum blendSource, blendDestination;
    uint32_t blendColor;  // 0xRRGGBBAA
};

// What the vertices of a primitive may need that the chip can't do.
enum PrimitiveNeed : uint32_t {
    NeedMaterials = 1,      // that change between the vertices of a lit primitive
    NeedHiddenEdges = 2,    // of faces that are drawn as outlines or corners
    NeedPlaceW = 4,         // other than 1
    NeedTextureQ = 8,       // the same, of some unit; newer chips only need more room for it
    NeedVertexFog = 16,     // in place of fog for each pixel; for one primitive
    NeedBrightColors = 32,  // above 1 among others, for lit materials that follow them
};
constexpr int PrimitiveNeedCount = 6;

// The driver transforms for as long as vertices go on needing it.
struct RecentNeeds {
    uint32_t needs;                             // PrimitiveNeed
    int32_t verticesSince[PrimitiveNeedCount];  // that have done without each
};

struct HwState {
    RegisterImage wanted;  // what is sent, when its group is dirty
    BuiltWords built;
    uint32_t dirty;       // RegDirtyBit
    uint32_t texDirty;    // TexDirtyBit
    uint32_t stageDirty;  // word w of stage s of the combiner: bit 8w + s
    struct {
        uint32_t groups, texWords, stageWords;
    } inUse;             // bits of the three; what else is dirty waits
    bool materialsSent;  // since everything was sent last: then only what changed
    int32_t stageCount;  // in use
    uint16_t fallback;   // one bit for each code of primitives that the software draws
    bool drawsColors;    // see ChipDraws
    bool lacksMemory;    // for textures: later frames ask for it again
    DWORD askedAt;       // when one last did

    bool softwareTnl;      // the driver transforms, not the chip
    bool brightMaterials;  // see FollowBrightColor
    RecentNeeds recent;
    bool reopenRequest;  // the next primitive can't go on with the open packet
    bool setUpForPolygons;
    VertexFormatDesc formats[PrimClassCount];
    uint32_t setupWords[PrimClassCount];
    uint8_t primCodes[PrimClassCount];  // HwPrimCode that a class is drawn with
    // Write the vertices that the driver has transformed: of one primitive, or of a run for each class.
    PointProc emitPoint;
    LineProc emitLine;
    TriangleProc emitTriangle;
    WriteVerticesProc writeVertices[PrimClassCount];
    QuadProc quad;           // draws one quadrilateral
    bool makesQuads;         // of this mode's points or lines, for the chip to transform
    bool quadsInWindow;      // the open primitive needs them there, see ChipTakesQuads
    float pixelSteps[2][4];  // for them: moves in the program's coordinates, see FindPixelSteps
    bool copiesAttribs;      // the chip takes the attributes of vertices as they are, in this mode
    bool directAllowed;      // glVertex may write into the chip's vertex data
    Emulation emulation;     // for the class of primitives that is drawn
    int32_t shadowUnit;      // whose texture a depth comparison is for
    EmulationTextures emulationTextures;

    // Texture coordinates that the driver computes although the chip transforms.
    bool vertexStageOn;
    uint32_t vertexStageNeeds;  // as vertex flags

    FaceLook look;
    uint32_t lights;  // one bit for each that the chip has
    bool vertexFog;   // the last choice
    // Chips that want colour buffers on 8-pixel boundaries draw this much further to the right.
    float vertexXOffset;
};
