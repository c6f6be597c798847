// The geometry pipeline: what other folders call of it.
#pragma once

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

// Derives what lighting by software needs of changed materials, while the software lights anything.
void UpdateMaterialState(GLContext* context, uint32_t front, uint32_t back);
// Takes up a light's new spot direction in eye coordinates.
void SpotDirectionChanged(GLContext* context, int light);
// Chooses how a change of the current colour reaches the materials.
void PickColorMaterialProcs(GLContext* context);

// ---- Immediate mode ------------------------------------------------------------------------------------------------

// Draws the vertices gathered so far by the open primitive, before the state that they need changes.
void FlushImmediateBatch(GLContext* context);
