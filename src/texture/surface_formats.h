// The layouts of the surfaces from which the chip takes texels, and the way of a level's texels there.
#pragma once

#include <ddraw.h>

#include "texture/formats.h"

struct TexelBox {
    int x, y, z, width, height, depth;
};
// The place of a box in a locked surface, or in a buffer of its own.
struct TexelPlace {
    uint8_t* data;  // the first texel
    size_t rowPitch, slicePitch;
};

struct HwTextureFormat {
    // Converts a box of a level's texels; blocks go whole. The object gives the palette of colour indexes.
    void (*store)(const TextureObject* object, const TextureLevel& level, const TexelBox& box, const TexelPlace& place);
    uint32_t hwFormat;  // for a texture unit's control word
    DDPIXELFORMAT pixelFormat;
};
// The surface layout for a layout of stored texels.
const HwTextureFormat& GetHwTextureFormatRecord(TexelFormat format);
