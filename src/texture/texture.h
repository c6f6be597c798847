// Textures: what other folders call of them.
#pragma once

#include "context/context.h"

// Whether an object has all the levels that its filters read.
bool IsTextureComplete(GLContext* context, TextureObject* object);
// The base format of an object's base level; of its colour table when the level holds indices.
GLenum TextureBaseFormat(const GLContext* context, const TextureObject* object);

// Binds the object of a name to a unit's target, by index: 1D, 2D, 3D, cube map.
void BindTextureCore(GLContext* context, int unit, int target, uint32_t name);
// Follows up a change of an object's parameters that didn't come through glTexParameter.
void TextureParamsChanged(GLContext* context, TextureObject* object);

// ---- Life of a context ---------------------------------------------------------------------------------------------
// At creation, or at the first make-current; false when memory ran out. A free takes up whatever was made.

bool InitTextureState(GLContext* context);
bool InitTextureUnits(GLContext* context);
void FreeTextureState(GLContext* context);
