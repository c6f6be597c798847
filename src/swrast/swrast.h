// The software rasterizer: the procedures that validation chooses from.
#pragma once

#include "context/context.h"

// ---- Points, lines, triangles --------------------------------------------------------------------------------------

void SwRenderPoint(GLContext*, Vertex*);
void SwRenderPointAntialiased(GLContext*, Vertex*);
// The size that a point has from its program or by its distance, or else shares with all.
float FindPointSize(const GLContext*, const Vertex*, float common);

void SwRenderLine(GLContext*, Vertex*, Vertex*);
void SwRenderLineAntialiased(GLContext*, Vertex*, Vertex*);
// Where the ends of a line lie in the stipple pattern, whose length is 1, and goes on behind it; false: it has no
// pixel.
bool PlaceInStipple(GLContext*, const Vertex* a, const Vertex* b, float places[2]);

void SwRenderTriangleSmooth(GLContext*, Vertex*, Vertex*, Vertex*);
void SwRenderTriangleFlat(GLContext*, Vertex*, Vertex*, Vertex*);
void SwRenderTriangleAnyMode(GLContext*, Vertex*, Vertex*, Vertex*);
void SwRenderTriangleEdges(GLContext*, Vertex*, Vertex*, Vertex*);
void SwRenderTrianglePoints(GLContext*, Vertex*, Vertex*, Vertex*);
void SwFillTriangle(GLContext*, Vertex*, Vertex*, Vertex*);
void SwFillTriangleAntialiased(GLContext*, Vertex*, Vertex*, Vertex*);
void DiscardTriangle(GLContext*, Vertex*, Vertex*, Vertex*);

// ---- Stages of spans and line runs ---------------------------------------------------------------------------------

extern const StagePair ClipSpanToClipBox;
extern const StagePair StippleSpan;
extern const StagePair ShadeSpanSmooth, ShadeSpanFlat;
extern const StagePair TextureSpan;
extern const StagePair FogSpan, FogSpanNicest;
extern const StagePair AlphaTestSpan;
extern const StagePair DepthTestSpan;
extern const StagePair StencilTestSpan, DepthStencilTestSpan, StencilPassSpan;
extern const StagePair StoreSpan;
// Shades and stores at once, where fragments replace the pixels; for pixels of 2 and of 4 bytes.
struct DirectStore {
    StagePair stage;
    ContextProc run;  // for spans that have no other stage
};
extern const DirectStore StoreSpanFlat16, StoreSpanFlat32, StoreSpanSmooth32;

extern const StagePair StippleLineRun;
extern const StagePair ClipLineRun;
extern const StagePair CoverLineRunAntialiased;
extern const StagePair DepthTestLineRun;
extern const StagePair StencilTestLineRun, DepthStencilTestLineRun, StencilPassLineRun;
extern const StagePair StoreLineRun;
extern const StagePair StoreLineRunIndex8, StoreLineRunIndex8Flat, StoreLineRunIndex8Dither;
extern const StagePair StoreLineRunRGB16, StoreLineRunRGB16Flat, StoreLineRunRGB16Dither;
extern const StagePair StoreLineRunRGB32, StoreLineRunRGB32Flat;

// Tests and stores neighbouring fragments of one depth. Their colours are in the span's column.
void StoreFragmentRow(GLContext*, int x, int y, int count, uint32_t z);
void RunSpanProcs(GLContext*);
void RunSpanProcsFrontAndBack(GLContext*);
void RunLineProcs(GLContext*);
void RunLineProcsFrontAndBack(GLContext*);
void RunWideLineProcs(GLContext*);
void RunWideLineProcsFrontAndBack(GLContext*);

// ---- Fog, texturing, fragments -------------------------------------------------------------------------------------

float ComputeFogFactor(GLContext*, const Vertex*);
float ComputeFogFactorLinear(GLContext*, const Vertex*);
// Whether vertices bring their distance with them.
bool FogByCoordinate(const GLContext*);
// Where colours meet the fog: at the vertices, or at each fragment by what spans interpolate.
enum class FogMethod : uint8_t { None, Vertices, Factors, Distances };
FogMethod FindFogMethod(const GLContext*);
// Gives fragments the fog of a vertex.
void FogFragments(GLContext*, float (*colors)[4], int count, const Vertex* place);

// What samples an object with its parameters as they are; null for a unit that has none.
TextureSampler FindTextureSampler(const TextureObject*);

// The environment procedure for a mode and a base format of the texture; never null.
TextureEnvProc FindTextureEnvProc(GLenum mode, GLenum baseFormat);

// Gives up to MaxTextureRun fragments the colours that all textures make of their own, as TextureSampler finds texels;
// without a span all have the same coordinates.
void TextureFragments(GLContext*, float (*colors)[4], int count, const float (*coords)[4], const SpanState* span);

void PickFragmentStoreProcs(GLContext*);
void PickBlendProcs(GLContext*);
// Chooses how a buffer stores and reads pixels.
void PickColorBufferProcs(GLContext*, SwColorBuffer*);

// ---- Stored depths -------------------------------------------------------------------------------------------------

// A depth from 0 to 1 as the elements of a depth buffer hold it, and back; the stencil value is left out.
uint32_t EncodeDepth(DepthWords words, double depth);
double DecodeDepth(DepthWords words, uint32_t stored);
// A depth from 0 to 1 as a fragment of such a buffer has it, saturated.
uint32_t WindowZ(DepthWords words, double depth);
// The depth of a vertex or raster position as fragments have it, with a fraction. A little more, so that depths with an
// exact form in the buffer aren't rounded to just below it.
inline double FragmentZ(const GLContext* context, float windowZ) {
    return double(windowZ) * float(context->buffers.depth.zMax) * (1 + 0x1p-41);
}

// ---- Tests of fragments --------------------------------------------------------------------------------------------

// The comparison of the alpha, stencil and depth tests.
template <class T> constexpr bool Passes(GLenum function, T value, T other) {
    switch (function) {
        case GL_NEVER: return false;
        case GL_LESS: return value < other;
        case GL_EQUAL: return value == other;
        case GL_LEQUAL: return value <= other;
        case GL_GREATER: return value > other;
        case GL_NOTEQUAL: return value != other;
        case GL_GEQUAL: return value >= other;
        default: return true;
    }
}
void BuildAlphaTestTable(GLContext* context);
void BuildStencilTables(GLContext* context);

// ---- Buffers -------------------------------------------------------------------------------------------------------

// Neighbouring elements of a row, at a window position. The buffers are locked.
void FetchDepths(const SwDepthBuffer* buffer, int x, int y, int count, float* depths);  // from 0 to 1
void FetchStencils(const GLContext* context, int x, int y, int count, uint8_t* values);
void StoreStencils(GLContext* context, int x, int y, int count, const uint8_t* values);  // under the write mask

// Buffer objects for the visual of a context, at its first make-current.
void InitColorBuffer(SwColorBuffer* buffer, GLContext* context);
void InitDepthBuffer(SwDepthBuffer* buffer, DepthWords words);
// Take up another format, without touching the tie to the drawable.
void FollowColorFormat(GLContext* context);  // and what colours of the state are in it
void FormatDepthBuffer(SwDepthBuffer* buffer, DepthWords words);
void FormatAccumBuffer(SwAccumBuffer* buffer, const GLContext* context);

uint32_t SwPackClearColor(const SwColorBuffer* buffer);  // the clear colour as a pixel
// Clear a rectangle. The buffers are locked.
void SwClearColor(SwColorBuffer* buffer, const Box& box);
void SwClearDepth(SwDepthBuffer* buffer, const Box& box);
// What glClear does.
void ClearStencilBuffer(SwStencilBuffer* buffer);
void ClearAccumBuffer(SwAccumBuffer* buffer);
