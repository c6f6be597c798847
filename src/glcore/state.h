// The GL state machine: one plain record for each attribute group, matrices, validation words, limits.
#pragma once

#include "geometry/state.h"
#include "pixel/state.h"
#include "texture/state.h"
#include "vprog/state.h"

// ---- Matrices ------------------------------------------------------------------------------------------------------

// What a matrix promises of its elements, from the least to the most special; transforms skip those that are 0 or 1.
enum MatrixType : uint32_t {
    MATRIX_GENERAL,
    MATRIX_AFFINE,           // bottom row 0 0 0 1
    MATRIX_2D,               // and z apart from x and y
    MATRIX_SCALE_TRANSLATE,  // and no rotation
    MATRIX_IDENTITY,
};

struct Matrix;
using TransformProc = void (*)(float out[4], const float* in, const Matrix* matrix);

struct Matrix {
    float m[16];  // m[column * 4 + row]
    uint32_t type;
    TransformProc transform3, transform4;
};

struct MatrixStackEntry {
    Matrix matrix;
    Matrix inverse;               // transposed; of modelview entries, valid unless stale
    Matrix combined;              // projection x modelview; of modelview entries
    uint64_t projectionSequence;  // names the projection matrix, or the one that `combined` was made with
    bool inverseStale;
    float normalScale;  // for GL_RESCALE_NORMAL
};

struct MatrixStack {
    MatrixStackEntry *base, *top;
};

// What w is after a projection: the same everywhere, how far a thing lies in front of the eye, or something else.
enum class ProjectionKind : uint8_t { Parallel, DividesByDepth, Other };

struct MatrixState {
    MatrixStack modelView, projection, texture[MaxTextureUnits], color, program[MaxProgramMatrices];
    uint64_t lastProjectionSequence;
    ProjectionKind projectionKind;
};

// ---- Attribute groups ----------------------------------------------------------------------------------------------
// Plain records without pointers: glPushAttrib, glPopAttrib and the copy of a context assign them whole.

struct CurrentAttribs {
    float color[4];
    float index;
    float secondaryColor[4];
    float scaledSecondaryColor[4];
    float fogCoord;
    float scaledColor[4];  // as vertices use it: in colour-buffer units, or the index
    float normal[4];
    float texCoord[MaxTextureUnits][4];
    uint32_t packedColor, packedSecondaryColor;  // 0xAARRGGBB
    float generic[MaxGenericAttribs][4];
};

constexpr float FirstPointSizeMin = 1, FirstPointSizeMax = 64;
struct PointState {
    float size;
    float quantizedSize;  // within the bounds, as is the next one
    int32_t integerSize;
    float sizeMin, sizeMax, fadeThreshold;
    float attenuation[3];
};

struct LineState {
    float width, quantizedWidth;
    int32_t integerWidth;
    uint16_t stipplePattern, stippleRepeat;
};

struct PolygonState {
    GLenum frontMode, backMode;
    GLenum cullFace, frontFace;
    float offsetFactor, offsetUnits;
};

struct PolygonStipple {
    uint8_t rows[32][4];  // leftmost pixel in the highest bit
};

struct LightParams {
    float ambient[4], diffuse[4], specular[4];  // in colour-buffer units
    float position[4], eyePosition[4];
    float spotDirection[4];  // in eye coordinates
    float spotExponent, spotCutoff;
    float constantAttenuation, linearAttenuation, quadraticAttenuation;
};

struct MaterialParams {
    float ambient[4], diffuse[4], specular[4];  // as given
    float emission[4];                          // in colour-buffer units
    float shininess;
    float ambientIndex, specularIndex, diffuseIndex;
};

struct LightModelParams {
    float ambient[4];  // in colour-buffer units
    bool localViewer, twoSide;
    GLenum colorControl;
};

struct LightingState {
    GLenum colorMaterialFace, colorMaterialMode;
    GLenum shadeModel;
    LightModelParams model;
    MaterialParams front, back;
    LightParams lights[MaxLights];
};

struct FogState {
    GLenum mode, coordinateSource;
    float color[4];  // in colour-buffer units
    float density, start, end, linearScale;
    float index;
    float bufferColor[3];  // in the range of the colour buffer's channels
    uint8_t byteColor[3];
};

struct DepthState {
    GLenum func;
    uint8_t writeMask;
    double clear;
};

struct StencilState {
    GLenum func;
    uint16_t clear, reference, valueMask, writeMask;
    GLenum fail, depthFail, depthPass;
    bool operator==(const StencilState&) const = default;
};

struct ViewportState {
    int32_t x, y, width, height;
    double zNear, zFar;
};

struct TransformState {
    GLenum matrixMode;
    float clipPlanes[MaxClipPlanes][4];  // in eye coordinates
};

struct ScissorState {
    int32_t x, y, width, height;
};

struct ColorBufferState {
    GLenum alphaFunc;
    float alphaRef;
    GLenum blendSource, blendDestination;
    float blendColor[4];        // in colour-buffer units
    uint32_t packedBlendColor;  // 0xRRGGBBAA
    GLenum blendEquation;
    GLenum logicOp;
    float clearColor[4];
    float clearIndex;
    uint32_t indexMask;
    uint8_t colorMask[4];
    GLenum drawBuffer, requestedDrawBuffer;
};

struct HintState {
    GLenum perspective, pointSmooth, lineSmooth, polygonSmooth, fog, textureCompression, generateMipmap;
};

enum EnableBit : uint32_t {
    EnableAlphaTest = 0x1,
    EnableBlend = 0x2,
    EnableIndexLogicOp = 0x4,
    EnableDither = 0x8,
    EnableDepthTest = 0x10,
    EnableFog = 0x20,
    EnableLighting = 0x40,
    EnableColorMaterial = 0x80,
    EnableLineStipple = 0x100,
    EnableLineSmooth = 0x200,
    EnablePointSmooth = 0x400,
    EnablePolygonSmooth = 0x800,
    EnableCullFace = 0x1000,
    EnablePolygonStipple = 0x2000,
    EnableScissorTest = 0x4000,
    EnableStencilTest = 0x8000,
    EnableNormalize = 0x10000,
    EnableAutoNormal = 0x20000,
    EnablePolygonOffsetPoint = 0x40000,
    EnablePolygonOffsetLine = 0x80000,
    EnablePolygonOffsetFill = 0x100000,
    EnableColorLogicOp = 0x200000,
    EnableCullVertex = 0x400000,
    EnableRescaleNormal = 0x800000,
    EnableVertexProgram = 0x1000000,
    EnableProgramPointSize = 0x2000000,
    EnableProgramTwoSide = 0x4000000,
    EnableColorSum = 0x8000000,
};

enum TexUnitEnableBit : uint32_t {
    EnableTexture1D = 0x1,
    EnableTexture2D = 0x2,
    EnableTexture3D = 0x4,
    EnableTextureCubeMap = 0x8,
    EnableTexGenS = 0x10,
    EnableTexGenT = 0x20,
    EnableTexGenR = 0x40,
    EnableTexGenQ = 0x80,
};

struct EnableState {
    uint32_t bits;  // EnableBit
    uint32_t texUnits[MaxTextureUnits];
    uint32_t lights, clipPlanes, map1, map2, multisample;
};

// Everything that glPushAttrib can save.
struct AttribState {
    CurrentAttribs current;
    Vertex rasterVertex;  // the current raster position; its colour pointer always names its own front colour
    bool rasterValid;
    PointState point;
    LineState line;
    PolygonState polygon;
    PolygonStipple polygonStipple;
    PixelModeState pixel;
    LightingState lighting;
    FogState fog;
    DepthState depth;
    float accumClear[4];
    StencilState stencil;
    ViewportState viewport;
    TransformState transform;
    EnableState enable;
    ColorBufferState colorBuffer;
    HintState hint;
    EvalGrid evalGrid;
    uint32_t listBase;
    TextureState texture;
    ScissorState scissor;
};

struct AttribStackRecord;
struct ClientAttribStackRecord;

constexpr int AttribStackDepth = 16;

template <class Record> struct AttribStack {
    Record* levels[AttribStackDepth];  // each stays once it has been allocated
    int depth;
};

struct AttribStacks {
    AttribStack<AttribStackRecord> server;
    AttribStack<ClientAttribStackRecord> client;
    AttribStackRecord* copied;  // from another context; taken up at the next make-current
};

// ---- Validation ----------------------------------------------------------------------------------------------------

enum BeginState : uint32_t { StateValid = 0, InsideBegin = 1, NeedsValidation = 2 };

enum DirtyGroup : uint32_t {
    DIRTY_GENERIC = 0x1,  // every picker
    DIRTY_LINE = 0x2,
    DIRTY_POLYGON = 0x4,
    DIRTY_POINT = 0x8,
    DIRTY_PIXEL = 0x10,
    DIRTY_LIGHTING = 0x20,
    DIRTY_DEPTH = 0x80,
    DIRTY_SCISSOR = 0x100,
    DIRTY_ARRAYS = 0x200,
    DIRTY_TRANSFORM = 0x400,
    DIRTY_TEXTURE = 0x800,
    DIRTY_BLEND = 0x1000,
    DIRTY_FOG = 0x2000,
    DIRTY_CULL = 0x4000,
    DIRTY_POLYGON_OFFSET = 0x8000,
    DIRTY_VIEWPORT = 0x10000,
    DIRTY_PROGRAM = 0x20000,   // constants of the vertex stage
    DIRTY_BUFFERS = 0x40000,   // where it draws
    DIRTY_VERTICES = 0x80000,  // what vertices bring for a fragment
    DIRTY_STAGES = 0x100000,   // how texels colour it
    DIRTY_ALL = 0x1FFFFF,
};

// The enables as pickers and rasterizer read them, in one word.
enum RasterModeFlag : uint32_t {
    RMF_RGBA = 0x1,
    RMF_DEPTH = 0x4,
    RMF_TEXTURE = 0x8,
    RMF_POLYGON_STIPPLE = 0x10,
    RMF_STENCIL = 0x20,
    RMF_DITHER = 0x40,
    RMF_LOGIC_OP = 0x80,
    RMF_BLEND = 0x100,
    RMF_ALPHA_TEST = 0x200,
    RMF_TWO_SIDED = 0x400,
    RMF_WRITE_MASK = 0x800,
    RMF_FRAGMENT_FOG = 0x1000,
    RMF_VERTEX_FOG = 0x2000,
    RMF_LINE_STIPPLE = 0x8000,
    RMF_CULL = 0x10000,
    RMF_SMOOTH = 0x20000,
    RMF_OFFSET_POINT = 0x40000,
    RMF_OFFSET_LINE = 0x80000,
    RMF_OFFSET_FILL = 0x100000,
    RMF_FRONT_BUFFER = 0x400000,
    RMF_PERSPECTIVE = 0x2000000,
    RMF_TEXTURE_LOD = 0x4000000,
    RMF_COLOR_SUM = 0x10000000,
    RMF_INTERP_COLOR = RMF_SMOOTH | RMF_VERTEX_FOG,
};

struct ValidationState {
    uint32_t beginState;     // BeginState
    uint32_t dirtyGroups;    // DirtyGroup
    uint32_t rasterModes;    // RasterModeFlag
    uint32_t markedOutside;  // groups that other threads marked; read and written atomically
};

// What differs between contexts that the chip draws for and those of the processor alone.
struct ContextProcs {
    ContextProc finishEngine;  // submits everything and waits until the engine is idle
    ContextProc validate;      // run by the next drawing call after a state change
    ContextProc pickBlend, pickTextures, pickDrawBuffer, pickDepth;
};

// ---- Limits and constants ------------------------------------------------------------------------------------------

// As glGet answers them. The number of texture units is not among them: it depends on the chip.
struct ImplementationLimits {
    int32_t viewportWidth = 2048, viewportHeight = 2048;
    int32_t textureLevels = MaxTextureLevels, textureSize = 1 << (MaxTextureLevels - 1);
    float lodBias = 2;
    int32_t subpixelBits = 3;
    float pointSizeRange[2] = {0.5f, 10}, pointSizeGranularity = 0.125f;
    float lineWidthRange[2] = {0.5f, 10}, lineWidthGranularity = 0.125f;
    int32_t evalOrder = 30, pixelMapTable = 65536;
    int32_t modelViewStackDepth = 32, projectionStackDepth = 6, textureStackDepth = 10, colorStackDepth = 10;
    int32_t programStackDepth = 1, nameStackDepth = 128, listNesting = 64;
};

// A rectangle of a drawable in its own pixels, rows as it counts them, half open.
struct Box {
    int32_t x0, y0, x1, y1;
    bool IsEmpty() const { return x0 >= x1 || y0 >= y1; }
    bool Contains(int x, int y) const { return x >= x0 && x < x1 && y >= y0 && y < y1; }
};

// Window coordinates carry a bias, so that all on the screen are positive floats of one magnitude.
struct WindowTransform {
    int32_t originX, originY;
    float originXF, originYF;
    float epsilon;              // the smallest step that changes the origin as a float
    float scale[3], center[3];  // window = normalised device coordinate x scale + center
    int32_t drawableWidth, drawableHeight;
    bool yInverted;          // rows run from the top
    Box clipBox;             // where primitives may go: the scissor box, or without one the viewport
    Box pixelBox;            // where images, bitmaps and clears may: the scissor box or everything
    bool viewportInClipBox;  // from left to right: spans need no clipping

    // In window coordinates, as fragments have them.
    Box Biased(const Box& box) const {
        return {box.x0 + originX, box.y0 + originY, box.x1 + originX, box.y1 + originY};
    }
};

// Colours in the state are stored in colour-buffer units: 0 to scale for each of R, G, B, A.
struct ColorScales {
    float scale[4], inverse[4];
    float toBuffer[4];  // channel maximum / scale
};

struct CullVertexState {
    float eyePosition[4], objectPosition[4];
    bool useObject;     // the object position was the last one given
    float position[4];  // in object coordinates, derived
};

struct ContextStrings {
    char vendor[64], renderer[128], version[64];
    char* extensions;
};
