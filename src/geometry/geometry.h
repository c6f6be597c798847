// The geometry pipeline: what other folders call of it.
#pragma once

#include <algorithm>

#include "context/context.h"

// ---- Lighting ------------------------------------------------------------------------------------------------------

enum MaterialComponent : uint32_t {
    MaterialAmbient = 0x1,
    MaterialDiffuse = 0x2,
    MaterialSpecular = 0x4,
    MaterialEmission = 0x8,
    MaterialShininess = 0x10,
    MaterialIndexes = 0x20,
    MaterialAll = 0x3F,
};

// What lighting reads of the material of a face, brought up to date.
const DerivedMaterial& DeriveMaterial(GLContext* context, int face);
// Follows up a change of materials.
void UpdateMaterialState(GLContext* context, uint32_t front, uint32_t back);
// Takes up a light's new spot direction in eye coordinates.
void SpotDirectionChanged(GLContext* context, int light);
// What follows the current colour in the material of a face, as MaterialComponent.
uint32_t TrackedComponents(const GLContext* context, int face);
// Gives a colour to the materials that follow the current one.
void TrackColor(GLContext* context, const float color[4]);
// Gives the current colour to vertices without lighting.
void ScaleCurrentColor(GLContext* context);
// Chooses how a change of the current colour reaches the materials.
void PickColorMaterialProcs(GLContext* context);

void ValidateLighting(GLContext* context);

// ---- Vertex procedures that validation chooses from ----------------------------------------------------------------

// From clip coordinates to the window; answers the vertex's outcodes.
uint32_t ProjectVertex(GLContext*, Vertex*);

// Computes what a vertex still lacks of some derived data.
void ComputeMissing(GLContext*, Vertex*, uint32_t missing);
inline void FinishVertex(GLContext* context, Vertex* vertex, uint32_t needs) {
    if (const uint32_t missing = needs & ~vertex->flags) {
        ComputeMissing(context, vertex, missing);
    }
}

// Twice the area of a triangle on the window; positive when it runs counter-clockwise in the buffer's coordinates.
inline float SignedArea(const Vertex* a, const Vertex* b, const Vertex* c) {
    return (a->window[0] - c->window[0]) * (b->window[1] - c->window[1]) -
           (a->window[1] - c->window[1]) * (b->window[0] - c->window[0]);
}
// The face that a triangle of such an area shows: 0 front, 1 back.
inline int FaceOf(const GLContext* context, float area) {
    return context->raster.facingOfSign[!(area < 0)];
}

void TexGenGeneral(GLContext*, int unit, Vertex*);
void TexGenEyeLinearST(GLContext*, int unit, Vertex*);
void TexGenObjectLinearST(GLContext*, int unit, Vertex*);
void TexGenSphereMapST(GLContext*, int unit, Vertex*);
void TexCoordCopy(GLContext*, int unit, Vertex*);
void TexCoordAllUnits(GLContext*, Vertex*);
void TexCoordAllUnitsCompared(GLContext*, Vertex*);  // and for the chip's comparison of depths

// To the same bits wherever they are asked for: the program's clip planes cut by them.
void FindEyePositions(const GLContext* context, Vertex* vertices, int count);

// What a context's procs.placeRun and procs.finishRun may be; generated code does the same. New vertices go from the
// program's coordinates to the window; the answer is the outcodes that any of them has.
uint32_t PlaceRun(GLContext* context, Vertex* vertices, int count);
uint32_t PlaceRunByProgram(GLContext* context, Vertex* vertices, int count);
// Computes what vertices still lack of some derived data.
void FinishRun(GLContext* context, Vertex* vertices, int count, uint32_t needs);

// How far lines may reach over the edge of the viewport, in pixels.
constexpr float LineOvershoot = 0.125f;

// Draw what lies inside every clip plane, when something is outside.
void ClipAndRenderLine(GLContext*, Vertex*, Vertex*);
void ClipTriangle(GLContext*, Vertex*, Vertex*, Vertex*, uint32_t clipCode);
void PickBatchProcs(GLContext* context);

// The units whose coordinates a vertex record carries; feedback tells those of the first with or without a texture.
inline int RecordTexCoordCount(const GLContext* context) {
    return std::max(context->textures.activeCount, int(context->renderMode == GL_FEEDBACK));
}

void FeedbackPoint(GLContext*, Vertex*);
void FeedbackLine(GLContext*, Vertex*, Vertex*);
void FeedbackTriangle(GLContext*, Vertex*, Vertex*, Vertex*);
void FeedbackPixels(GLContext*, GLenum token);  // a command that draws pixels at the raster position
void SelectPoint(GLContext*, Vertex*);
void SelectLine(GLContext*, Vertex*, Vertex*);
void SelectTriangle(GLContext*, Vertex*, Vertex*, Vertex*);

// ---- Immediate mode ------------------------------------------------------------------------------------------------

// Takes up the state for primitives of a mode.
void ValidateForMode(GLContext* context, GLenum mode);
// Draws the vertices gathered so far by the open primitive, before a change of the materials that light them.
void FlushImmediateBatch(GLContext* context);
// A unit got a coordinate q other than 1, which vertices have to bring from now on.
void ProjectTexture(GLContext* context, int unit);
// The vertex program gives the coming vertices a q other than 1 for these units, one bit for each, and for no others.
void FollowProgramQ(GLContext* context, uint32_t units);
// The vertices from now on begin edges that are no boundaries, and the chip outlines faces whole.
void HideEdges(GLContext* context);

// The components of an evaluator's map; -1 for no target.
int MapTargetComponents(GLenum target);

// ---- Life of a context ---------------------------------------------------------------------------------------------
// At creation, or at the first make-current; false when memory ran out. A free takes up whatever was made.

bool InitEvaluatorState(GLContext* context);
void FreeEvaluatorState(GLContext* context);
void InitLightingState(GLContext* context);
void FreeLightingState(GLContext* context);
void InitBatchPath(GLContext* context);  // of immediate mode
