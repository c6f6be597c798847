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
// The blocks in which an image of an internal format is stored; null when it is stored in texels.
const BlockFormat* ChooseS3TCEncoder(GLenum internalFormat);

// Encodes an image whose rows lie without gaps. False: pixels of this format and type are not taken.
bool EncodeS3TCImage(const BlockFormat& blockFormat, uint8_t* blocks, const void* pixels, GLenum format, GLenum type,
                     int width, int height);
// Decodes blocks to bytes R, G, B, A, in rows without gaps.
void DecompressS3TCImage(const BlockFormat& blockFormat, uint8_t* texels, const uint8_t* blocks, int width, int height);
// Widens or packs decoded texels into what glGetTexImage answers in a type.
void ExpandDecodedTexels(void* out, GLenum type, const uint8_t* texels, size_t count);
