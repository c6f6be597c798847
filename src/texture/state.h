// Texture objects, bindings and the state of texture units.
//
// Texels lie twice: in the levels of their object, where calls change them and the processor samples them, and from the
// first use by the chip on in surfaces of texture memory. A change of a part follows in the surfaces at once
// (uploads.cpp); any other gives them up, and the next use fills new ones (residency.cpp).
#pragma once

#include "geometry/state.h"

struct NameTable;
struct PixelSpanInfo;
struct TexelFormatDesc;
struct TextureObject;
struct TextureSurfaces;

constexpr int TextureTargetCount = 4;  // 1D, 2D, 3D, cube map
constexpr int TextureFaceCount = 6;
constexpr int MaxTextureLevels = 12;

// Bytes R, G, B, A of a texel; luminance, intensity and index in the first.
struct TexelBytes {
    uint8_t b[4];
};

// Where a level of a resident object lies in texture memory.
struct TexelPlacement {
    uint8_t* texels;  // the processor's address, good until the surfaces are lost or given up
    uint32_t pitch, slicePitch;
    uint16_t chipPitch, chipSlicePitch;  // as texture units take them
    uint32_t chipAddress;                // a byte offset in video memory, or an address of AGP memory
    bool inAgp;
};

struct TextureLevel {
    uint8_t* data;                 // null: the level isn't defined
    int32_t width, height, depth;  // with the border
    int32_t innerWidth, innerHeight, innerDepth;
    int32_t border;
    GLenum requestedFormat, baseFormat;
    GLenum calledFormat;  // what the call named; the requested format follows from it
    int32_t storageSize;
    int32_t componentBits[7];  // R, G, B, A, luminance, intensity, depth
    const TexelFormatDesc* format;
    TexelPlacement placement;
    // Reads texels by their numbers, counted with the border.
    void (*fetch)(const TextureLevel&, const TextureObject*, const int32_t* numbers, int count, TexelBytes* texels);
};

// What glTexParameter sets; glPushAttrib saves it for each bound object.
struct TextureParams {
    GLenum wrapS, wrapT, wrapR, minFilter, magFilter;
    float borderColor[4];
    float priority;
    int32_t baseLevel, maxLevel;
    float minLod, maxLod, lodBias;
    bool generateMipmap;
    GLenum depthTextureMode, compareMode, compareFunc;
};

// A colour table: of a texture whose texels are indexes, or one of the imaging pipeline's, which are only stored.
struct ColorTableRecord {
    uint8_t* data;  // the components of the base format, bytes for textures and else floats
    int32_t width;  // entries; a power of two
    GLenum internalFormat, baseFormat, type;
    int32_t componentBits[6];  // R, G, B, A, luminance, intensity
    float scale[4], bias[4];
};
constexpr int ImagingTableCount = 3;  // and as many proxies

struct TextureObject : NamedObject {
    uint32_t name;
    bool isProxy;  // described by glTexImage, without texels
    TextureParams params;
    int32_t dimension;                      // 1, 2, 3, or 6 for a cube map
    TextureLevel* faces[TextureFaceCount];  // MaxTextureLevels each; only the first but for cube maps
    ColorTableRecord palette;
    TextureSurfaces* surfaces;       // that hold its texels as they are now, or null
    uint32_t users;                  // the contexts whose commands may name them, by their bits
    uint32_t checkedFrame;           // when it was last made sure of that they are there
    int32_t evictedInVain;           // how many others once left texture memory, and it found no room all the same
    int32_t firstPlaced, endPlaced;  // the levels that its surfaces hold, up to the second
    uint32_t placements;             // counts the times that it got surfaces: the chip's addresses are new
    float maxLevelF;
    float minLodRho2, maxLodRho2;  // the level range as squared scale factors
    float lodCrossover;
    GLenum effectiveBaseFormat;
};

struct TexGenState {
    GLenum mode;
    float eyePlane[4], objectPlane[4];
};

struct TextureEnvState {
    GLenum mode;
    float color[4];  // in colour-buffer units
    GLenum combineRgb, combineAlpha;
    int32_t sourceRgb[3], sourceAlpha[3];  // 0 texture, 1 constant, 2 primary, 3 previous, 4 + u the texture of unit u
    int32_t operandRgb[3], operandAlpha[3];  // 0 colour, 1 one minus, 2 alpha, 3 one minus; for alpha 0 and 1
    int32_t rgbScale, alphaScale;
};

struct TextureUnitState {
    TexGenState texGen[4];  // S, T, R, Q
    TextureEnvState env;
    float lodBias;
};

// The GL_TEXTURE_BIT group of glPushAttrib; the parameters of the bound objects are saved beside it.
struct TextureState {
    uint32_t activeUnit;
    TextureUnitState units[MaxTextureUnits];
};

// The kinds of coordinates that a unit takes: one or more.
enum TexUnitKind : uint32_t { KindPlane = 1, KindVolume = 2, KindCube = 4, KindProjective = 8 };
constexpr uint32_t ThreeCoordinateKinds = KindVolume | KindCube | KindProjective;

struct TextureObjects {
    uint32_t userBit;     // names the context among those that use texture memory; 0 until it does
    bool shared;          // with other contexts, or once were
    uint32_t openCalls;   // that began while nobody shared the textures
    uint32_t clearances;  // counts the times that it let go of what other textures had before
    TextureObject* defaults[TextureTargetCount];
    TextureObject* proxies[TextureTargetCount];
    TextureObject* bindings[MaxTextureUnits][TextureTargetCount];
    TextureObject* current[MaxTextureUnits];   // the object in use, chosen by validation; null: the unit isn't
    TextureObject* outgoing[MaxTextureUnits];  // in use, but bound no more since a call inside the open primitive
    bool anyOutgoing;
    NameTable* names;
    ColorTableRecord imagingTables[2 * ImagingTableCount];  // the second half are the proxies

    // Units in use, from unit 0 on. The chip knows no gaps: a unit without a texture has the next one's, and leaves
    // colours alone.
    int32_t activeCount;
    uint32_t texturedUnits;               // one bit for each that has a texture of its own
    GLenum baseFormats[MaxTextureUnits];  // of the objects in use
    uint32_t kinds;                       // TexUnitKind of the units in use, four bits for each
};
