#include "texture/formats.h"

#include <algorithm>
#include <iterator>

static constexpr TexelFormatDesc Formats[] = {
    {FormatLuminance8, {0, 0, 0, 0, 8}, 1, GL_RED, GL_UNSIGNED_BYTE, 1},
    {FormatLuminanceAlpha8, {0, 0, 0, 8, 8}, 2, FormatTableLuminanceAlpha, GL_UNSIGNED_BYTE, 1},
    {FormatRgb8, {8, 8, 8}, 3, GL_RGB, GL_UNSIGNED_BYTE, 1},
    {FormatXrgb1555, {5, 5, 5}, 2, GL_RGB, TexelXrgb1555, 2},
    {FormatRgba8, {8, 8, 8, 8}, 4, GL_RGBA, GL_UNSIGNED_BYTE, 1},
    {FormatArgb4444, {4, 4, 4, 4}, 2, GL_RGBA, TexelArgb4444, 2},
    {FormatAlpha8, {0, 0, 0, 8}, 1, GL_ALPHA, GL_UNSIGNED_BYTE, 1},
    {FormatIntensity8, {0, 0, 0, 0, 0, 8}, 1, GL_RED, GL_UNSIGNED_BYTE, 1},
    {FormatIndex8, {}, 1, GL_COLOR_INDEX, GL_UNSIGNED_BYTE, 1},
    {FormatIndex16, {}, 2, GL_COLOR_INDEX, GL_UNSIGNED_SHORT, 2},
    // Levels of blocks have room for their texels too.
    {FormatDxt1, {8, 8, 8}, 3, GL_RGB, GL_UNSIGNED_BYTE, 1},
    {FormatDxt3, {8, 8, 8, 8}, 4, GL_RGBA, GL_UNSIGNED_BYTE, 1},
    {FormatDxt5, {8, 8, 8, 8}, 4, GL_RGBA, GL_UNSIGNED_BYTE, 1},
    {FormatDepth16, {0, 0, 0, 0, 0, 0, 16}, 2, GL_DEPTH_COMPONENT16, GL_UNSIGNED_SHORT, 2},
    {FormatDepth24, {0, 0, 0, 0, 0, 0, 24}, 4, GL_DEPTH_COMPONENT24, GL_UNSIGNED_INT, 4},
    {FormatDepth32, {0, 0, 0, 0, 0, 0, 32}, 4, GL_DEPTH_COMPONENT32, GL_UNSIGNED_INT, 4},
};

// Ranges of internal formats; some names run without a gap.
static constexpr struct {
    GLenum first, last;
    GLenum baseFormat;
    TexelFormat id;
} InternalFormats[] = {
    {1, 1, GL_LUMINANCE, FormatLuminance8},
    {GL_LUMINANCE, GL_LUMINANCE, GL_LUMINANCE, FormatLuminance8},
    {GL_LUMINANCE4, GL_LUMINANCE16, GL_LUMINANCE, FormatLuminance8},
    {GL_COMPRESSED_LUMINANCE, GL_COMPRESSED_LUMINANCE, GL_LUMINANCE, FormatLuminance8},
    {2, 2, GL_LUMINANCE_ALPHA, FormatLuminanceAlpha8},
    {GL_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, FormatLuminanceAlpha8},
    {GL_LUMINANCE4_ALPHA4, GL_LUMINANCE16_ALPHA16, GL_LUMINANCE_ALPHA, FormatLuminanceAlpha8},
    {GL_COMPRESSED_LUMINANCE_ALPHA, GL_COMPRESSED_LUMINANCE_ALPHA, GL_LUMINANCE_ALPHA, FormatLuminanceAlpha8},
    {3, 3, GL_RGB, FormatRgb8},
    {GL_R3_G3_B2, GL_R3_G3_B2, GL_RGB, FormatRgb8},
    {GL_RGB8, GL_RGB16, GL_RGB, FormatRgb8},
    {GL_COMPRESSED_RGB, GL_COMPRESSED_RGB, GL_RGB, FormatRgb8},
    {GL_RGB, GL_RGB, GL_RGB, FormatXrgb1555},
    {GL_RGB4, GL_RGB5, GL_RGB, FormatXrgb1555},
    {4, 4, GL_RGBA, FormatRgba8},
    {GL_RGBA, GL_RGBA, GL_RGBA, FormatRgba8},
    {GL_RGBA2, GL_RGBA2, GL_RGBA, FormatRgba8},
    {GL_RGBA4, GL_RGBA4, GL_RGBA, FormatArgb4444},
    {GL_RGB5_A1, GL_RGBA16, GL_RGBA, FormatRgba8},
    {GL_COMPRESSED_RGBA, GL_COMPRESSED_RGBA, GL_RGBA, FormatRgba8},
    {GL_ALPHA, GL_ALPHA, GL_ALPHA, FormatAlpha8},
    {GL_ALPHA4, GL_ALPHA16, GL_ALPHA, FormatAlpha8},
    {GL_COMPRESSED_ALPHA, GL_COMPRESSED_ALPHA, GL_ALPHA, FormatAlpha8},
    {GL_INTENSITY, GL_INTENSITY16, GL_INTENSITY, FormatIntensity8},
    {GL_COMPRESSED_INTENSITY, GL_COMPRESSED_INTENSITY, GL_INTENSITY, FormatIntensity8},
    {GL_COLOR_INDEX1_EXT, GL_COLOR_INDEX8_EXT, GL_COLOR_INDEX, FormatIndex8},
    {GL_COLOR_INDEX12_EXT, GL_COLOR_INDEX16_EXT, GL_COLOR_INDEX, FormatIndex16},
    {GL_COMPRESSED_RGB_S3TC_DXT1_EXT, GL_COMPRESSED_RGB_S3TC_DXT1_EXT, GL_COMPRESSED_RGB, FormatDxt1},
    {GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, GL_COMPRESSED_RGBA, FormatDxt1},
    {GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, GL_COMPRESSED_RGBA, FormatDxt3},
    {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, GL_COMPRESSED_RGBA, FormatDxt5},
    {GL_DEPTH_COMPONENT, GL_DEPTH_COMPONENT, GL_DEPTH_COMPONENT, FormatDepth16},
    {GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, FormatDepth16},
    {GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, FormatDepth24},
    {GL_DEPTH_COMPONENT32, GL_DEPTH_COMPONENT32, GL_DEPTH_COMPONENT, FormatDepth32},
};

const TexelFormatDesc* ChooseTexelFormat(GLenum internalFormat, GLenum* baseFormat) {
    for (const auto& row : InternalFormats) {
        if (internalFormat >= row.first && internalFormat <= row.last) {
            *baseFormat = row.baseFormat;
            return std::find_if(std::begin(Formats), std::end(Formats),
                                [&row](const TexelFormatDesc& format) { return format.id == row.id; });
        }
    }
    return nullptr;
}
