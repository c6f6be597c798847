// Textures: what other folders call of them.
#pragma once

#include "context/context.h"

// Whether an object has all the levels that its filters read.
bool IsTextureComplete(GLContext* context, TextureObject* object);
// The base format of an object's base level; of its colour table when the level holds indices.
GLenum TextureBaseFormat(const GLContext* context, const TextureObject* object);
