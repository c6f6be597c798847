// Texture units: what their registers describe, and colours taken from their images.
#pragma once

#include <cstdint>

#include "card/draw_state.h"

namespace Card {

enum class Wrap : uint8_t { Repeat, Edge, Mirror, Border };

// The images of a unit as the chip stores them: packed pixels, or blocks of 4 x 4 texels.
enum class TexelFormat : uint8_t { Xrgb8888, Argb8888, Argb4444, Xrgb1555, Argb1555, Dxt1, Dxt3, Dxt5 };

struct TextureUnit {
    TexelFormat format;
    bool masks;  // its alpha decides over the fragment; no stage sees it
    bool volume, cube, projective;
    Wrap wrap[3];
    int size[3];
    int lastLevel;
    bool linearTexels, linearLevels, mipmaps;  // where the image is made smaller
    bool linearMagnification;
    float lodBias;
    uint32_t border;  // 0xAARRGGBB
    struct Image {
        const uint8_t* texels;
        uint32_t pitch;
    } images[12];  // levels, or the faces of a cube
    uint32_t slicePitch;
};

// False, with the fault reported, when the registers describe no image that could be read.
bool DecodeTextureUnit(int chipFamily, int index, TextureUnit* unit);

struct TextureCoordinates {
    float s, t, r;
    float lod;  // the logarithm of texels for each pixel, in the largest level
};
// The colour as 0xAARRGGBB.
uint32_t SampleTexture(const TextureUnit& unit, const TextureCoordinates& at);

}  // namespace Card
