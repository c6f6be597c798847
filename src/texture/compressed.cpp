// Levels that are stored in blocks: images that come compressed, and those that the driver compresses itself.
#include <algorithm>

#include "glcore/glcore.h"
#include "icd/entries.h"
#include "pixel/pixel.h"
#include "texture/levels.h"
#include "texture/texture.h"

int CompressedImageSize(const TextureLevel& level) {
    const BlockFormat* blocks = BlocksOf(level);
    return blocks ? int(blocks->ImageBytes(level.width, level.height)) : 0;
}

// ---- Images that the driver compresses -----------------------------------------------------------------------------

// Memory for the texels of a level as bytes R, G, B, A, which the caller frees; null when it ran out, which is
// recorded.
static uint8_t* AllocBytes(GLContext* context, const TextureLevel& level) {
    void* texels = context->allocator.allocate(context, size_t(level.width) * size_t(level.height) * 4 + 1);
    if (!texels) {
        SetGLError(GL_OUT_OF_MEMORY);
    }
    return static_cast<uint8_t*>(texels);
}

// Such bytes as one end of a transfer.
static PixelImageDesc DescribeBytes(uint8_t* texels, int width) {
    return {.format = GL_RGBA, .type = GL_UNSIGNED_BYTE, .base = texels, .rowLength = width, .alignment = 1};
}

// The application's pixels as such bytes.
static uint8_t* ConvertToBytes(GLContext* context, const TextureLevel& level, GLenum format, GLenum type,
                               const void* pixels) {
    uint8_t* texels = AllocBytes(context, level);
    if (texels) {
        PixelSpanInfo span;
        InitUnpackSpanInfo(context, &span, level.width, level.height, 1, format, type, pixels);
        span.dst = DescribeBytes(texels, level.width);
        ComputeSrcImageLayout(&span);
        ComputeDstImageLayout(&span);
        TransferImage(context, &span);
    }
    return texels;
}

void CompressLevel(GLContext* context, const TextureLevel& level, GLenum format, GLenum type, const void* pixels) {
    void* tight = nullptr;
    if (IsS3TCSource(format, type) && !(context->pixel.modes & PixelModifyColor)) {
        tight = UnpackClientImage(context, level.width, level.height, 1, format, type, pixels);
    } else {
        tight = ConvertToBytes(context, level, format, type, pixels);
        format = GL_RGBA;
        type = GL_UNSIGNED_BYTE;
    }
    if (tight) {
        EncodeS3TCImage(*BlocksOf(level), level.data, tight, format, type, level.width, level.height);
        context->allocator.release(context, tight);
    }
}

static uint8_t* Decompress(GLContext* context, const TextureLevel& level) {
    uint8_t* texels = AllocBytes(context, level);
    if (texels) {
        DecompressS3TCImage(*BlocksOf(level), texels, level.data, level.width, level.height);
    }
    return texels;
}

// Runs `move(blocks, texels, height)` for each row of blocks that a corner of a level has.
template <class Move> static void ForEachBlockRow(const TextureLevel& level, const TextureLevel& corner, Move move) {
    const size_t rowBytes = BlocksOf(level)->RowBytes(level.width);
    for (int y = 0; y < corner.height; y += 4) {
        move(level.data + size_t(y / 4) * rowBytes, corner.data + size_t(y) * size_t(corner.width) * 4,
             std::min(4, corner.height - y));
    }
}

TextureLevel OpenTexels(GLContext* context, const TextureLevel& level, int width, int height) {
    const BlockFormat* blocks = BlocksOf(level);
    if (!blocks) {
        return level;
    }
    TextureLevel corner = {.width = std::min((width + 3) & ~3, level.width),
                           .height = std::min((height + 3) & ~3, level.height)};
    corner.format = ChooseTexelFormat(GL_RGBA8, &corner.baseFormat);
    corner.data = AllocBytes(context, corner);
    if (corner.data) {
        ForEachBlockRow(level, corner, [&](const uint8_t* row, uint8_t* texels, int rows) {
            DecompressS3TCImage(*blocks, texels, row, corner.width, rows);
        });
    }
    return corner;
}

void CloseTexels(GLContext* context, const TextureLevel& level, const TextureLevel& texels) {
    if (const BlockFormat* blocks = BlocksOf(level)) {
        ForEachBlockRow(level, texels, [&](uint8_t* row, const uint8_t* from, int rows) {
            EncodeS3TCImage(*blocks, row, from, GL_RGBA, GL_UNSIGNED_BYTE, texels.width, rows);
        });
        context->allocator.release(context, texels.data);
    }
}

GLenum PlainFormat(const GLContext* context, GLenum calledFormat) {
    const BlockFormat* blocks = ChooseS3TCEncoder(calledFormat);
    // The names that the driver gives to what nobody asked to compress: that is to save memory.
    const bool isShort = CompressesUnasked(context) && (calledFormat == GL_RGB_S3TC || calledFormat == GL_RGBA_S3TC);
    return !blocks ? calledFormat : blocks == &Dxt1 ? isShort ? GL_RGB4 : GL_RGB8 : isShort ? GL_RGBA4 : GL_RGBA8;
}

// False when memory ran out, which is recorded; the level is then as it was.
static bool StorePlainLevel(GLContext* context, TextureObject* object, TextureLevel* level, int number) {
    uint8_t* texels = Decompress(context, *level);
    if (!texels) {
        return false;
    }
    TextureLevel plain = {.calledFormat = level->calledFormat};
    const GLenum format = PlainFormat(context, level->calledFormat);
    if (AllocTexLevel(context, object, &plain, number, format, level->width, level->height, 1, 0)) {
        PixelSpanInfo span = {.width = level->width, .height = level->height, .depth = 1};
        span.src = DescribeBytes(texels, level->width);
        DescribeTexLevel(&span.dst, object, plain);
        ComputeSrcImageLayout(&span);
        ComputeDstImageLayout(&span);
        span.transferOn = false;
        TransferImage(context, &span);
        context->allocator.release(context, level->data);
        *level = plain;
    }
    context->allocator.release(context, texels);
    return plain.data;
}

void StoreDecompressedTexture(GLContext* context, TextureObject* object) {
    for (TextureLevel* levels : object->faces) {
        for (int number = 0; levels && number < MaxTextureLevels; ++number) {
            if (BlocksOf(levels[number]) && !StorePlainLevel(context, object, &levels[number], number)) {
                return;  // mostly at the largest, so that the levels still fit together
            }
        }
    }
}

static void ReadOtherFormat(GLContext* context, const TextureLevel& level, GLenum format, GLenum type, void* pixels) {
    if (uint8_t* texels = Decompress(context, level)) {
        PixelSpanInfo span;
        InitPackSpanInfo(context, &span, level.width, level.height, 1, format, type, pixels);
        span.src = DescribeBytes(texels, level.width);
        ComputeSrcImageLayout(&span);
        ComputeDstImageLayout(&span);
        span.transferOn = false;
        TransferImage(context, &span);
        context->allocator.release(context, texels);
    }
}

void ReadCompressedLevel(GLContext* context, const TextureLevel& level, GLenum format, GLenum type, void* pixels) {
    if (format != GL_RGBA) {
        return ReadOtherFormat(context, level, format, type, pixels);
    }
    uint8_t* texels = Decompress(context, level);
    void* expanded = texels ? context->allocator.allocate(
                                  context, size_t(ImageSizeBytes(level.width, level.height, 1, format, type)) + 1)
                            : nullptr;
    if (expanded) {
        ExpandDecodedTexels(expanded, type, texels, size_t(level.width) * size_t(level.height));
        PackClientImage(context, level.width, level.height, format, type, expanded, pixels);
    } else {
        SetGLError(GL_OUT_OF_MEMORY);
    }
    context->allocator.release(context, expanded);
    context->allocator.release(context, texels);
}

// ---- Images that come compressed -----------------------------------------------------------------------------------

// The error of an image's format or size, or GL_NO_ERROR.
static GLenum CheckCompressedImage(const GLContext* context, GLenum format, int width, int height, int imageSize) {
    const BlockFormat* blocks = ChooseS3TCEncoder(format);
    if (!blocks || blocks->format != format) {
        return GL_INVALID_ENUM;
    }
    const int largest = context->limits.textureSize;
    const bool sizesFit = width >= 0 && width <= largest && height >= 0 && height <= largest;
    return sizesFit && blocks->ImageBytes(width, height) == size_t(imageSize) ? GL_NO_ERROR : GL_INVALID_VALUE;
}

// Only flat textures and the faces of cube maps are stored in blocks.
static GLenum CheckCompressedLevel(const GLContext* context, GLenum target, int number) {
    if (target != GL_TEXTURE_2D && !IsCubeFace(target)) {
        return GL_INVALID_ENUM;
    }
    return IsLevelNumber(context, number) ? GL_NO_ERROR : GL_INVALID_VALUE;
}

void APIENTRY ExecCompressedTexImage2DARB(GLenum target, GLint level, GLenum internalformat, GLsizei width,
                                          GLsizei height, GLint border, GLsizei imageSize, const GLvoid* data) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    GLenum error = CheckCompressedImage(context, internalformat, width, height, imageSize);
    error = error ? error : CheckCompressedLevel(context, target, level);
    if (!error && border != 0) {
        error = border == 1 ? GL_INVALID_OPERATION : GL_INVALID_VALUE;
    }
    if (!error && (width & (width - 1) || height & (height - 1))) {
        error = GL_INVALID_VALUE;
    }
    if (error) {
        return SetGLError(error);
    }
    const TextureChange change(context);
    TextureObject* object = GetBoundTexture(context, target);
    TextureLevel* stored = &object->faces[TextureFaceOf(target)][level];
    if (AllocTexLevel(context, object, stored, level, internalformat, width, height, 1, 0)) {
        stored->calledFormat = internalformat;
        if (data) {
            memcpy(stored->data, data, size_t(imageSize));
        }
    }
    LevelChanged(context, object, TextureFaceOf(target), level);
}

void APIENTRY ExecCompressedTexSubImage2DARB(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLsizei width,
                                             GLsizei height, GLenum format, GLsizei imageSize, const GLvoid* data) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (width < 0 || height < 0) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    GLenum error = CheckCompressedImage(context, format, width, height, imageSize);
    error = error ? error : CheckCompressedLevel(context, target, level);
    if (error) {
        return SetGLError(error);
    }
    const TextureChange change(context);
    TextureObject* object = GetBoundTexture(context, target);
    const TextureLevel& stored = object->faces[TextureFaceOf(target)][level];
    if (!stored.data || stored.requestedFormat != format) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (xoffset != 0 || yoffset != 0 || width != stored.width || height != stored.height) {
        return SetGLError(GL_INVALID_VALUE);  // a level changes as a whole
    }
    if (data) {
        memcpy(stored.data, data, size_t(imageSize));
    }
    LevelChanged(context, object, TextureFaceOf(target), level);
}

// Other textures can't be compressed: the right size is all that a call can get right.
static void RefuseCompressedImage(GLenum format, int width, int height, int imageSize) {
    if (GLContext* context = GetContextOutsideBegin()) {
        const GLenum error = CheckCompressedImage(context, format, width, height, imageSize);
        SetGLError(error ? error : GL_INVALID_ENUM);
    }
}
void APIENTRY ExecCompressedTexImage1DARB(GLenum, GLint, GLenum internalformat, GLsizei width, GLint, GLsizei imageSize,
                                          const GLvoid*) {
    RefuseCompressedImage(internalformat, width, 1, imageSize);
}
void APIENTRY ExecCompressedTexImage3DARB(GLenum, GLint, GLenum internalformat, GLsizei width, GLsizei height, GLsizei,
                                          GLint, GLsizei imageSize, const GLvoid*) {
    RefuseCompressedImage(internalformat, width, height, imageSize);
}
void APIENTRY ExecCompressedTexSubImage1DARB(GLenum, GLint, GLint, GLsizei, GLenum, GLsizei, const GLvoid*) {
    if (GetContextOutsideBegin()) {
        SetGLError(GL_INVALID_ENUM);
    }
}
void APIENTRY ExecCompressedTexSubImage3DARB(GLenum, GLint, GLint, GLint, GLint, GLsizei, GLsizei, GLsizei, GLenum,
                                             GLsizei, const GLvoid*) {
    if (GetContextOutsideBegin()) {
        SetGLError(GL_INVALID_ENUM);
    }
}

void APIENTRY ExecGetCompressedTexImageARB(GLenum target, GLint level, GLvoid* img) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const TextureObject* object = GetBoundTexture(context, target);
    if (!object || object->isProxy) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (!IsLevelNumber(context, level)) {
        return SetGLError(GL_INVALID_VALUE);
    }
    const SharedTexturesLock lock(context);
    const TextureLevel& stored = object->faces[TextureFaceOf(target)][level];
    if (!BlocksOf(stored)) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (img) {
        memcpy(img, stored.data, size_t(CompressedImageSize(stored)));
    }
}
