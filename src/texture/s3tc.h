// Compressed images: blocks of 4 x 4 texels, as the S3TC extensions publish them.
#pragma once

#include <GL/glext.h>

#include <cstddef>
#include <cstdint>

struct BlockFormat {
    GLenum format;  // one of the four DXT formats
    int blockBytes;

    size_t RowBytes(int width) const { return size_t(width + 3) / 4 * size_t(blockBytes); }
    size_t ImageBytes(int width, int height) const { return RowBytes(width) * (size_t(height + 3) / 4); }
};
inline constexpr BlockFormat Dxt1 = {GL_COMPRESSED_RGB_S3TC_DXT1_EXT, 8};
inline constexpr BlockFormat Dxt1Alpha = {GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, 8};
inline constexpr BlockFormat Dxt3 = {GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 16};
inline constexpr BlockFormat Dxt5 = {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 16};
// The blocks in which an image of an internal format is stored; null when it is stored in texels.
const BlockFormat* ChooseS3TCEncoder(GLenum internalFormat);

// Whether pixels of a format and a type can be encoded.
bool IsS3TCSource(GLenum format, GLenum type);
// Encodes an image of such pixels, whose rows lie without gaps.
void EncodeS3TCImage(const BlockFormat& blockFormat, uint8_t* blocks, const void* pixels, GLenum format, GLenum type,
                     int width, int height);
// Decodes one of a block's 16 texels, counted row by row, to bytes R, G, B, A.
void DecodeS3TCTexel(const BlockFormat& blockFormat, const uint8_t* block, int texel, uint8_t* rgba);
// Decodes all blocks of an image, in rows without gaps.
void DecompressS3TCImage(const BlockFormat& blockFormat, uint8_t* texels, const uint8_t* blocks, int width, int height);
// Widens or packs decoded texels into GL_RGBA pixels of a type.
void ExpandDecodedTexels(void* out, GLenum type, const uint8_t* texels, size_t count);
