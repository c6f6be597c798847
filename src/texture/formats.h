// The layouts in which the driver keeps texels, and which one an internal format gets.
#pragma once

#include "context/context.h"
#include "texture/s3tc.h"

enum TexelFormat : int32_t {
    FormatLuminance8,
    FormatLuminanceAlpha8,
    FormatRgb8,
    FormatXrgb1555,
    FormatRgba8,
    FormatArgb4444,
    FormatAlpha8,
    FormatIntensity8,
    FormatIndex8,
    FormatIndex16,
    FormatDxt1,
    FormatDxt3,
    FormatDxt5,
    FormatDepth16,
    FormatDepth24,
    FormatDepth32,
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

// What reads a level of a layout for the processor.
using TexelFetch = decltype(TextureLevel::fetch);
TexelFetch FindTexelFetch(TexelFormat format);

inline bool IsDepthFormat(GLenum format) {
    return format == GL_DEPTH_COMPONENT || (format >= GL_DEPTH_COMPONENT16 && format <= GL_DEPTH_COMPONENT32);
}
// The blocks that a level consists of; null when it consists of texels.
inline const BlockFormat* BlocksOf(const TextureLevel& level) {
    return ChooseS3TCEncoder(level.requestedFormat);
}
// Whether the application chose the format of a level's blocks, and may count on it.
inline bool KeepsBlocks(const TextureLevel& level) {
    return BlocksOf(level) && level.requestedFormat == level.calledFormat;
}
