// The DirectDraw surfaces in which the chip finds a texture.
#pragma once

#include "texture/surface_formats.h"

// One for each face; the smaller levels of a flat texture are attached to the first.
using FaceSurfaces = IDirectDrawSurface* [TextureFaceCount];

// Whether the chip can take the texels of a texture from surfaces at all.
bool HasSurfaceForm(const TextureObject* object);
// Makes the surfaces, all or none.
HRESULT CreateTextureSurfaces(const TextureObject* object, FaceSurfaces& faces);
void ReleaseTextureSurfaces(FaceSurfaces& faces);
// Stores all texels in the surfaces and notes in the levels where they lie.
bool FillTextureSurfaces(GLContext* context, TextureObject* object, const FaceSurfaces& faces);
inline TexelBox WholeLevel(const TextureLevel& level) {
    return {0, 0, 0, level.width, level.height, level.depth};
}
// Stores a box of a level's texels where it lies; the engine must be done with the old ones.
void StoreTexels(const TextureObject* object, const TextureLevel& level, const TexelBox& box);
