// The layouts in which the driver keeps texels, and which one an internal format gets.
#pragma once

#include "context/context.h"
#include "texture/s3tc.h"

// Numbers of the layouts; the texture manager's own table goes by them too.
enum TexelFormat : int32_t {
    FormatLuminance8 = 0,
    FormatLuminanceAlpha8 = 1,
    FormatRgb8 = 2,
    FormatXrgb1555 = 4,
    FormatRgba8 = 6,
    FormatArgb4444 = 8,
    FormatAlpha8 = 11,
    FormatIntensity8 = 12,
    FormatIndex8 = 13,
    FormatIndex16 = 14,
    FormatDxt1 = 16,
    FormatDxt3 = 17,
    FormatDxt5 = 18,
    FormatDepth16 = 19,
    FormatDepth24 = 20,
    FormatDepth32 = 21,
};

struct TexelFormatDesc {
    TexelFormat id;
    int32_t componentBits[7];  // R, G, B, A, luminance, intensity, depth
    int32_t bytesPerTexel;
    GLenum storedFormat, storedType;  // as pixel transfers take them
    int32_t alignment;                // of rows
};

// Null for what is no internal format; the base format is then left alone.
const TexelFormatDesc* ChooseTexelFormat(GLenum internalFormat, GLenum* baseFormat);

inline bool IsDepthFormat(GLenum format) {
    return format == GL_DEPTH_COMPONENT || (format >= GL_DEPTH_COMPONENT16 && format <= GL_DEPTH_COMPONENT32);
}
// The blocks that a level consists of; null when it consists of texels.
inline const BlockFormat* BlocksOf(const TextureLevel& level) {
    return ChooseS3TCEncoder(level.requestedFormat);
}
