// Stands in for procedures that the driver doesn't have yet: they do nothing. A real definition elsewhere replaces the
// weak one here.
#include "arrays/arrays.h"
#include "device/device.h"
#include "dlist/dlist.h"
#include "geometry/geometry.h"
#include "hwback/hwback.h"
#include "pixel/pixel.h"
#include "swrast/swrast.h"
#include "texture/levels.h"
#include "texture/texture.h"
#include "vprog/vprog.h"

#define MISSING __attribute__((weak))

MISSING void MarkTexUnitProjective(GLContext*, int) {}
MISSING void UpdateLineStippleTexture(GLContext*) {}
MISSING void UpdatePolygonStippleTexture(GLContext*) {}
MISSING void CreateSmoothPointTexture(GLContext*) {}

MISSING void TransformLightsToObject(GLContext*) {}
MISSING void PickClipInterpProcs(GLContext*) {}
MISSING void ValidateVertexArrays(GLContext*) {}
MISSING void LazyRenderPoint(GLContext*, Vertex*) {}
MISSING void LazyRenderLine(GLContext*, Vertex*, Vertex*) {}
MISSING void LazyRenderTriangle(GLContext*, Vertex*, Vertex*, Vertex*) {}
MISSING void ClipTriangle(GLContext*, Vertex*, Vertex*, Vertex*, uint32_t) {}

MISSING void SampleNearest1D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
MISSING void SampleNearest2D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
MISSING void SampleNearest3D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
MISSING void SampleLinear1D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
MISSING void SampleLinear2D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
MISSING void SampleLinear3D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
MISSING void FilterNearest(const TextureObject*, TexelBytes*, float, float, float, float) {}
MISSING void FilterLinear(const TextureObject*, TexelBytes*, float, float, float, float) {}
MISSING void FilterNearestMipmapNearest(const TextureObject*, TexelBytes*, float, float, float, float) {}
MISSING void FilterLinearMipmapNearest(const TextureObject*, TexelBytes*, float, float, float, float) {}
MISSING void FilterNearestMipmapLinear(const TextureObject*, TexelBytes*, float, float, float, float) {}
MISSING void FilterLinearMipmapLinear(const TextureObject*, TexelBytes*, float, float, float, float) {}
MISSING void SampleTextureOneFilter(GLContext*, TextureObject*, int, float*, float, float, float, float) {}
MISSING void SampleTextureMinMag(GLContext*, TextureObject*, int, float*, float, float, float, float) {}
MISSING void SampleTextureMipmap(GLContext*, TextureObject*, int, float*, float, float, float, float) {}
MISSING TextureEnvProc FindTextureEnvProc(GLenum, GLenum) {
    return Nop;
}
MISSING void TextureFragment(GLContext*, float*, const float (*)[4], const float*) {}
MISSING float ZeroRhoLine(GLContext*, int, float, float, float, float) {
    return 0;
}
MISSING float ComputeRhoLine(GLContext*, int, float, float, float, float) {
    return 0;
}
MISSING float ZeroRhoPolygon(GLContext*, int, const SpanSlopes&, float, float, float, float) {
    return 0;
}
MISSING float ComputeRhoPolygon(GLContext*, int, const SpanSlopes&, float, float, float, float) {
    return 0;
}

MISSING void DrawBitmapAsTexture(GLContext*, GLsizei, GLsizei, GLfloat, GLfloat, GLfloat, GLfloat, const GLubyte*) {}
MISSING bool InitListState(GLContext*) {
    return true;
}
MISSING bool InitVertexArrayState(GLContext*) {
    return true;
}
MISSING void FreeListState(GLContext*) {}
MISSING void FreeVertexArrayState(GLContext*) {}
MISSING void ResolveArrayObjects(GLContext*) {}
MISSING void BuildArrayLayoutLookup() {}
MISSING void ReleaseProcessTextures() {}
MISSING void ShareDisplayLists(GLContext*, GLContext*) {}

MISSING TexelFetch FindTexelFetch(int, bool, bool) {
    return Nop;
}
MISSING bool InitTextureManager(GLContext*) {
    return true;
}
MISSING void FreeTextureManager(GLContext*) {}
MISSING void ShareTextureManager(GLContext*, GLContext*) {}
MISSING bool MakeTextureResident(GLContext*, TextureObject*) {
    return true;
}
MISSING void InvalidateTexture(GLContext*, TextureObject*) {}
MISSING bool UploadSubImage(GLContext*, TextureObject*, int, int) {
    return false;
}
MISSING void ForgetTexture(GLContext*, TextureObject*) {}
MISSING void CompressTexImage(GLContext*, TextureObject*, int, int, GLenum, int, int, int, GLenum, GLenum, const void*,
                              bool) {}
MISSING void CompressTexSubImage(GLContext*, TextureObject*, int, int, int, int, int, int, GLenum, GLenum, const void*,
                                 bool) {}
