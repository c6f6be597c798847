// Stands in for procedures that the driver doesn't have yet: they do nothing. Whoever brings one deletes its line here.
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

void MarkTexUnitProjective(GLContext*, int) {}
void UpdateLineStippleTexture(GLContext*) {}
void UpdatePolygonStippleTexture(GLContext*) {}
void CreateSmoothPointTexture(GLContext*) {}

void TransformLightsToObject(GLContext*) {}
void ValidateVertexArrays(GLContext*) {}

void SampleNearest1D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
void SampleNearest2D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
void SampleNearest3D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
void SampleLinear1D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
void SampleLinear2D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
void SampleLinear3D(const TextureObject*, const TextureLevel*, float, float, float, TexelBytes*) {}
void FilterNearest(const TextureObject*, TexelBytes*, float, float, float, float) {}
void FilterLinear(const TextureObject*, TexelBytes*, float, float, float, float) {}
void FilterNearestMipmapNearest(const TextureObject*, TexelBytes*, float, float, float, float) {}
void FilterLinearMipmapNearest(const TextureObject*, TexelBytes*, float, float, float, float) {}
void FilterNearestMipmapLinear(const TextureObject*, TexelBytes*, float, float, float, float) {}
void FilterLinearMipmapLinear(const TextureObject*, TexelBytes*, float, float, float, float) {}
void SampleTextureOneFilter(GLContext*, TextureObject*, int, float*, float, float, float, float) {}
void SampleTextureMinMag(GLContext*, TextureObject*, int, float*, float, float, float, float) {}
void SampleTextureMipmap(GLContext*, TextureObject*, int, float*, float, float, float, float) {}
TextureEnvProc FindTextureEnvProc(GLenum, GLenum) {
    return Nop;
}
void TextureFragment(GLContext*, float*, const float (*)[4], const float*) {}
float ZeroRhoLine(GLContext*, int, float, float, float, float) {
    return 0;
}
float ComputeRhoLine(GLContext*, int, float, float, float, float) {
    return 0;
}
float ZeroRhoPolygon(GLContext*, int, const SpanSlopes&, float, float, float, float) {
    return 0;
}
float ComputeRhoPolygon(GLContext*, int, const SpanSlopes&, float, float, float, float) {
    return 0;
}

void DrawBitmapAsTexture(GLContext*, GLsizei, GLsizei, GLfloat, GLfloat, GLfloat, GLfloat, const GLubyte*) {}
bool InitListState(GLContext*) {
    return true;
}
bool InitVertexArrayState(GLContext*) {
    return true;
}
void FreeListState(GLContext*) {}
void FreeVertexArrayState(GLContext*) {}
void ResolveArrayObjects(GLContext*) {}
void BuildArrayLayoutLookup() {}
void ReleaseProcessTextures() {}
void ShareDisplayLists(GLContext*, GLContext*) {}

TexelFetch FindTexelFetch(int, bool, bool) {
    return Nop;
}
bool InitTextureManager(GLContext*) {
    return true;
}
void FreeTextureManager(GLContext*) {}
void ShareTextureManager(GLContext*, GLContext*) {}
bool MakeTextureResident(GLContext*, TextureObject*) {
    return true;
}
void InvalidateTexture(GLContext*, TextureObject*) {}
bool UploadSubImage(GLContext*, TextureObject*, int, int) {
    return false;
}
void ForgetTexture(GLContext*, TextureObject*) {}
void CompressTexImage(GLContext*, TextureObject*, int, int, GLenum, int, int, int, GLenum, GLenum, const void*, bool) {}
void CompressTexSubImage(GLContext*, TextureObject*, int, int, int, int, int, int, GLenum, GLenum, const void*, bool) {}
