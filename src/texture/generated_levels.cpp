// GL_GENERATE_MIPMAP: the smaller levels of a texture follow the first one.
#include <algorithm>

#include "glcore/glcore.h"
#include "texture/levels.h"

// Of the texels of the larger level, which axis by axis has twice as many, the even ones remain; and its border.
static int SourceOf(int texel, int size, int border, int largerSize) {
    const int inner = texel - border;
    return inner < 0 ? 0 : inner >= size - 2 * border ? largerSize - 1 : std::min(2 * inner + border, largerSize - 1);
}

template <int Bytes> static void HalveTexels(const TextureLevel& larger, const TextureLevel& level) {
    const int border = level.border;
    uint8_t* out = level.data;
    for (int z = 0; z < level.depth; ++z) {
        const int slice = SourceOf(z, level.depth, border, larger.depth);
        for (int y = 0; y < level.height; ++y) {
            const int row = slice * larger.height + SourceOf(y, level.height, border, larger.height);
            for (int x = 0; x < level.width; ++x, out += Bytes) {
                const int texel = row * larger.width + SourceOf(x, level.width, border, larger.width);
                memcpy(out, larger.data + size_t(texel) * Bytes, Bytes);
            }
        }
    }
}

// Blocks are made anew from every second texel.
static void HalveBlocks(const TextureLevel& larger, const TextureLevel& level) {
    const BlockFormat& blocks = *BlocksOf(level);
    const size_t rowBytes = blocks.RowBytes(larger.width);
    auto* texels = static_cast<uint8_t*>(WglMalloc(size_t(level.width) * size_t(level.height) * 4));
    for (int i = 0; texels && i < level.width * level.height; ++i) {
        const int x = SourceOf(i % level.width, level.width, 0, larger.width);
        const int y = SourceOf(i / level.width, level.height, 0, larger.height);
        const uint8_t* block = larger.data + size_t(y / 4) * rowBytes + size_t(x / 4) * size_t(blocks.blockBytes);
        DecodeS3TCTexel(blocks, block, y % 4 * 4 + x % 4, texels + size_t(i) * 4);
    }
    if (texels) {
        EncodeS3TCImage(blocks, level.data, texels, GL_RGBA, GL_UNSIGNED_BYTE, level.width, level.height);
        WglFree(texels);
    }
}

static void HalveLevel(const TextureLevel& larger, const TextureLevel& level) {
    if (BlocksOf(level)) {
        return HalveBlocks(larger, level);
    }
    switch (level.format->bytesPerTexel) {
        case 1: return HalveTexels<1>(larger, level);
        case 2: return HalveTexels<2>(larger, level);
        case 3: return HalveTexels<3>(larger, level);
        default: return HalveTexels<4>(larger, level);
    }
}

static void GenerateLevels(GLContext* context, TextureObject* object, int face, bool keepLoaded) {
    const int base = object->params.baseLevel;
    if (base >= MaxTextureLevels) {
        return;
    }
    const TextureLevel* larger = &object->faces[face][base];
    const int border = larger->border;
    auto half = [border](int inner) { return std::max(inner / 2, 1) + 2 * border; };
    for (int number = base + 1; larger->data && larger->innerWidth * larger->innerHeight * larger->innerDepth > 1;
         ++number) {
        TextureLevel* level = &object->faces[face][number];
        if (!keepLoaded || !FitsFirstLevel(object, face, number)) {
            if (!AllocTexLevel(context, object, level, number, larger->requestedFormat, half(larger->innerWidth),
                               half(larger->innerHeight), half(larger->innerDepth), border)) {
                return;
            }
            level->calledFormat = larger->calledFormat;
            HalveLevel(*larger, *level);
        }
        larger = level;
    }
}

void LevelChanged(GLContext* context, TextureObject* object, int face, int number) {
    InvalidateTexture(object);
    if (number == object->params.baseLevel && object->params.generateMipmap && !object->isProxy) {
        GenerateLevels(context, object, face, false);
    }
    MarkDirty(context, DIRTY_TEXTURE);
}

void GenerateMissingLevels(GLContext* context, TextureObject* object) {
    for (int face = 0; face < FaceCount(object); ++face) {
        GenerateLevels(context, object, face, true);
    }
}
