// What validation of a chip context consists of, for the folder's own files. Each part builds register images from one
// kind of GL state.
#pragma once

#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/icd.h"

// For glasses that show every other row to one eye, the two images are interleaved: each is half as high, and its rows
// are twice as far apart. Windows that don't show both eyes are drawn as ever.
inline bool Interleaved(const GLContext* context) {
    return Config.stereoMode == 4 && context->device.stereoOn;
}

// Textures: whether the chip can sample and combine those in use, and its texture memory has them all now.
bool PlaceTextures(GLContext* context);
// Makes the words of the texture units and of the combiner.
void ValidateHwTextures(GLContext* context);
bool ChipCombines(const GLContext* context);
int BuildTextureStages(GLContext* context);  // answers how many
// The register of a word of a combiner stage; family 1024 has two words, family 2048 four.
uint32_t StageRegister(int stage, int word);

void ValidateHwStereoState(GLContext* context);
void PickDrawBufferProcsHw(GLContext* context);
void ValidateHwDepthState(GLContext* context);
void ValidateHwBlendState(GLContext* context);
void ValidateHwAlphaTest(GLContext* context);
void ValidateHwFog(GLContext* context);
void ValidateHwCullFace(GLContext* context);
void ValidateHwLineStipple(GLContext* context);
void ValidateHwPolygonOffset(GLContext* context);
void ValidateHwShading(GLContext* context);
void ValidateHwClipPlanes(GLContext* context);
// Compares what was built with what was sent, last of all.
void CommitHwRegisterImages(GLContext* context);
void CommitLightingRegisters(GLContext* context);  // does so for these alone
// Finds what the chip has to be told of now: it gets what it transforms, lights and fogs by only while it does so.
void FindRegistersInUse(GLContext* context);

// Sends what changed of what decides over fragments, before an operation outside a primitive; not the `ownGroups`
// (RegDirtyBit), which the caller writes itself.
void EmitFragmentHwState(GLContext* context, uint32_t ownGroups);

// Writes the image that the emulation in force needs when it isn't there yet; false when there is no memory for it.
bool PlaceEmulationImage(GLContext* context);
// Chooses the emulation for the class of primitives that is drawn.
void ChooseEmulationTexture(GLContext* context);
// The newer chips do it themselves where each line begins the pattern anew.
bool ChipStipplesLines(const GLContext* context);
// Finds the textures in use, the kinds of their coordinates, and whether the driver computes some for the chip.
void ChooseTextureUnits(GLContext* context);
// Points of more than a pixel, which the older chips don't know.
inline bool PointsNeedQuads(const GLContext* context) {
    return ChipFamily < 2048 && HasLargePoints(context);
}
// Whether two triangles take the place of each point or line that is drawn in a mode; faces may consist of them.
inline bool NeedsQuads(const GLContext* context, GLenum mode) {
    const GLenum faces = mode < GL_TRIANGLES ? GLenum(GL_FILL) : context->hw.look.frontMode;
    return (ClassOfMode(mode) == ClassLines || faces == GL_LINE) ? context->state.line.integerWidth != 1
           : (mode == GL_POINTS || faces == GL_POINT)            ? PointsNeedQuads(context)
                                                                 : false;
}
// Whether the driver has to transform those points and lines all the same.
bool LargePrimitivesNeedDriver(const GLContext* context, GLenum mode);
// Decides whether the driver has to transform.
bool NeedSoftwareTnl(GLContext* context);
// Looks what the vertices of a run need that took the transform from the chip.
void ReviewPrimitiveNeeds(GLContext* context, const Vertex* vertices, int count);
// Forgets, between primitives, what none needed for a while, and takes up what the next ones will.
void UpdatePrimitiveNeeds(GLContext* context);
// Finds the classes of primitives that the chip can't draw now.
void ChooseHwPrimFallback(GLContext* context);

// Decides whether the chip draws bitmaps.
void PickHwBitmapProc(GLContext* context);

// Finds how the vertices of the mode get to the chip: written by glVertex, as records, or as triangles that take the
// place of points and lines.
void ChooseVertexRoad(GLContext* context);

// Lets the engine draw only inside a rectangle of the window.
void SetHwClipRect(GLContext* context, const Box& box);
void ClipToClipBox(GLContext* context);  // the context's own

// What draws primitives whose vertices the driver has transformed, and the kind that the chip gets.
void PickWindowPoint(GLContext* context);
void PickWindowLine(GLContext* context);
void PickWindowTriangle(GLContext* context);
// Write two triangles in place of a point or a line into the open primitive.
void EmitPointAsQuad(GLContext* context, const Vertex* a);
void EmitLineAsQuad(GLContext* context, const Vertex* a, const Vertex* b);
// What draws these where the chip transforms.
void DrawPointAsObjectQuad(GLContext* context, Vertex* a);
void DrawLineAsObjectQuad(GLContext* context, Vertex* a, Vertex* b);

// Chooses what draws points, lines and triangles, and how their vertices lie in the command stream.
void PickHwPrimitives(GLContext* context);

void ValidateHwState(GLContext* context);
