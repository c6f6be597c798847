#include "texture/levels.h"

#include <algorithm>

#include "glcore/glcore.h"
#include "pixel/pixel.h"
#include "texture/texture.h"

void DescribeTexLevel(PixelImageDesc* image, const TextureObject* object, const TextureLevel& level) {
    *image = {.format = level.format->storedFormat,
              .type = level.format->storedType,
              .base = level.data,
              .lsbFirst = true,
              .skipRows = object->dimension == 1 ? level.border : 0,  // the texels of one with a border are in row 1
              .rowLength = level.width,
              .imageHeight = level.height,
              .alignment = level.format->alignment};
}

// All but the memory of its texels.
static void DescribeLevel(TextureLevel* level, GLenum internalFormat, int width, int height, int depth, int border) {
    level->format = ChooseTexelFormat(internalFormat, &level->baseFormat);
    level->width = width;
    level->height = height;
    level->depth = depth;
    level->innerWidth = width - 2 * border;
    level->innerHeight = height - 2 * border;
    level->innerDepth = depth - 2 * border;
    level->border = border;
    level->requestedFormat = internalFormat;
    memcpy(level->componentBits, level->format->componentBits, sizeof level->componentBits);
    level->fetch = FindTexelFetch(level->format->id);
}

// Bytes for the texels of a level, which is never without memory.
static uint64_t StorageSize(GLenum internalFormat, int width, int height, int depth) {
    if (const BlockFormat* blocks = ChooseS3TCEncoder(internalFormat)) {
        return blocks->ImageBytes(width, height) + 1;
    }
    GLenum baseFormat;
    const int texel = ChooseTexelFormat(internalFormat, &baseFormat)->bytesPerTexel;
    return uint64_t(width) * uint64_t(height) * uint64_t(depth) * uint64_t(texel) + 1;
}

static bool Resize(GLContext* context, TextureLevel* level, uint64_t size) {
    if (size == uint64_t(level->storageSize)) {
        return true;
    }
    void* data = size < INT32_MAX ? context->allocator.reallocate(context, level->data, size_t(size)) : nullptr;
    if (!data) {
        context->allocator.release(context, level->data);
        *level = {.requestedFormat = 1};
        MarkDirty(context, DIRTY_TEXTURE);
        SetGLError(GL_OUT_OF_MEMORY);
        return false;
    }
    level->data = static_cast<uint8_t*>(data);
    level->storageSize = int32_t(size);
    return true;
}

bool AllocTexLevel(GLContext* context, TextureObject* object, TextureLevel* level, int number, GLenum internalFormat,
                   int width, int height, int depth, int border) {
    const bool fits = std::max({width, height, depth}) - 2 * border <= context->limits.textureSize >> number;
    const uint64_t size = StorageSize(internalFormat, width, height, depth);
    if (object->isProxy) {
        if (fits && size < INT32_MAX) {
            DescribeLevel(level, internalFormat, width, height, depth, border);
        } else {
            *level = {};  // how a proxy tells that there is no room
        }
        return false;
    }
    if (!fits) {
        SetGLError(GL_INVALID_VALUE);
        return false;
    }
    if (level->data && level->requestedFormat == internalFormat && level->border == border && level->width == width &&
        level->height == height && level->depth == depth) {
        return true;  // only its texels change
    }
    InvalidateTexture(object);
    object->evictedInVain = 0;
    if (!Resize(context, level, size)) {
        return false;
    }
    DescribeLevel(level, internalFormat, width, height, depth, border);
    return true;
}

// Whether a level is what a larger one becomes after so many steps. None follows one of a single texel.
static bool Follows(const TextureLevel& level, const TextureLevel& larger, int steps) {
    auto halved = [steps](int size) { return std::max(size >> steps, 1); };
    const int largestSide = std::max({larger.innerWidth, larger.innerHeight, larger.innerDepth});
    return largestSide >> steps && level.data && larger.data && level.format == larger.format &&
           level.border == larger.border && level.innerWidth == halved(larger.innerWidth) &&
           level.innerHeight == halved(larger.innerHeight) && level.innerDepth == halved(larger.innerDepth);
}

int FirstLevel(const TextureObject* object) {
    const TextureLevel* levels = object->faces[0];
    int first = std::min(object->params.baseLevel, MaxTextureLevels - 1);
    while (first > 0 && object->dimension < 3 && Follows(levels[first], levels[first - 1], 1)) {
        --first;
    }
    return first;
}

bool FitsFirstLevel(const TextureObject* object, int face, int number) {
    const int first = FirstLevel(object);
    return number >= first && Follows(object->faces[face][number], object->faces[0][first], number - first);
}

static bool AllFacesFit(const TextureObject* object, int number) {
    for (int face = 0; face < FaceCount(object); ++face) {
        if (number >= MaxTextureLevels || !FitsFirstLevel(object, face, number)) {
            return false;
        }
    }
    return true;
}

int HighestTextureLevel(const TextureObject* object) {
    int level = object->params.baseLevel;
    while (AllFacesFit(object, level + 1)) {
        ++level;
    }
    return level;
}

bool IsTextureComplete(const TextureObject* object) {
    const TextureLevel& base = BaseLevel(object);
    const GLenum palette = object->palette.baseFormat;
    return base.width > 0 && base.height > 0 && base.depth > 0 && AllFacesFit(object, object->params.baseLevel) &&
           (base.baseFormat != GL_COLOR_INDEX || (palette && object->palette.width > 0 && object->palette.data));
}

GLenum TextureBaseFormat(const TextureObject* object) {
    const GLenum format = BaseLevel(object).baseFormat;
    switch (format) {
        case GL_COLOR_INDEX: return object->palette.baseFormat;
        case GL_COMPRESSED_RGB: return GL_RGB;
        case GL_COMPRESSED_RGBA: return GL_RGBA;
        case GL_DEPTH_COMPONENT: return object->params.depthTextureMode;
        default: return format;
    }
}

float TextureLevelBias(const GLContext* context, int unit) {
    const TextureParams& params = context->textures.current[unit]->params;
    if (!IsMipmapFilter(params.minFilter)) {
        return 0;
    }
    const float bias = params.lodBias + context->state.texture.units[unit].lodBias, most = context->limits.lodBias;
    return std::clamp(bias, -most, most) + float(Chosen.textureLodBiasX10) * 0.1f;
}

std::array<float, 4> BorderTexel(const TextureObject* object, GLenum baseFormat) {
    const auto [red, green, blue, alpha] = object->params.borderColor;
    switch (baseFormat) {
        case GL_ALPHA: return {0, 0, 0, alpha};
        case GL_LUMINANCE: return {red, red, red, 1};
        case GL_LUMINANCE_ALPHA: return {red, red, red, alpha};
        case GL_INTENSITY: return {red, red, red, red};
        case GL_RGB: return {red, green, blue, 1};
        default: return {red, green, blue, alpha};
    }
}

void ReadTextureLevel(GLContext* context, TextureObject* object, const TextureLevel& level, GLenum format, GLenum type,
                      void* pixels) {
    if (!FitsLevel(level, format)) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (!pixels) {
        return;
    }
    if (BlocksOf(level)) {
        return ReadCompressedLevel(context, level, format, type, pixels);
    }
    const int height = object->dimension == 1 ? 1 : level.height, depth = object->dimension == 3 ? level.depth : 1;
    PixelSpanInfo span;
    if (object->dimension == 3) {
        pixels = SkipImages(context->pixel.pack, level.width, height, format, type, pixels);
    }
    InitPackSpanInfo(context, &span, level.width, height, depth, format, type, pixels);
    DescribeTexLevel(&span.src, object, level);
    ComputeSrcImageLayout(&span);
    ComputeDstImageLayout(&span);
    span.transferOn = false;
    TransferImage(context, &span);
}
