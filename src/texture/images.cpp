// glTexImage, glTexSubImage and the copies from the window.
#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "pixel/pixel.h"
#include "texture/levels.h"
#include "texture/texture.h"

// ---- Checks --------------------------------------------------------------------------------------------------------

GLenum CheckPixelFormat(GLenum format, GLenum type) {
    const bool isColor = (format >= GL_RED && format <= GL_LUMINANCE_ALPHA) || format == GL_ABGR_EXT ||
                         format == GL_BGR || format == GL_BGRA;
    const bool isFormat = isColor || format == GL_COLOR_INDEX || format == GL_DEPTH_COMPONENT;
    if (type == GL_BITMAP) {
        return format == GL_COLOR_INDEX ? GL_NO_ERROR : GL_INVALID_ENUM;
    }
    const GLenum error = CheckPixelType(format, type);
    return !error && !isFormat ? GLenum(GL_INVALID_ENUM) : error;
}

namespace {

// A level and the rectangle of it that a call names. Axes that the call doesn't have are 0 and 1.
struct TextureCall {
    int dimension;
    GLenum target;
    GLint number;
    GLint offset[3];
    GLsizei size[3];
};

}  // namespace

// The object that a call names; a flat one may name a face of a cube map, or the proxy for all of them.
static TextureObject* FindObject(GLContext* context, const TextureCall& call) {
    TextureObject* object = GetBoundTexture(context, call.target);
    return object && (object->dimension == 6 ? 2 : object->dimension) == call.dimension ? object : nullptr;
}

static bool AllowsDepth(GLenum target) {
    return target == GL_TEXTURE_1D || target == GL_TEXTURE_2D || target == GL_PROXY_TEXTURE_1D ||
           target == GL_PROXY_TEXTURE_2D;
}

// The checks answer the error, or GL_NO_ERROR.

static GLenum CheckInternalFormat(GLenum internalFormat, GLenum format, GLenum type) {
    GLenum base = GL_NONE;
    const bool isOldName = internalFormat == GL_RGB_S3TC || internalFormat == GL_RGBA_S3TC;
    if ((!ChooseTexelFormat(internalFormat, &base) && !isOldName) ||
        (base == GL_DEPTH_COMPONENT) != (format == GL_DEPTH_COMPONENT)) {
        return GL_INVALID_ENUM;
    }
    const bool isIndex = format == GL_COLOR_INDEX && type >= GL_BYTE && type <= GL_UNSIGNED_INT;
    return base != GL_COLOR_INDEX || isIndex ? GL_NO_ERROR : GL_INVALID_VALUE;
}

// All but the sides.
static GLenum CheckTexImage(const GLContext* context, const TextureObject* object, const TextureCall& call,
                            GLenum internalFormat, GLint border, GLenum format, GLenum type) {
    GLenum error = object ? CheckPixelFormat(format, type) : GLenum(GL_INVALID_ENUM);
    if (!error && format == GL_DEPTH_COMPONENT && !(AllowsDepth(call.target) && IsDepthFormat(internalFormat))) {
        error = GL_INVALID_ENUM;
    }
    if (!error && !IsLevelNumber(context, call.number)) {
        error = GL_INVALID_VALUE;
    }
    error = error ? error : CheckInternalFormat(internalFormat, format, type);
    return !error && border != 0 && border != 1 ? GLenum(GL_INVALID_VALUE) : error;
}

static GLenum CheckSides(const TextureCall& call, GLint border) {
    for (int axis = 0; axis < call.dimension; ++axis) {
        const int64_t inner = int64_t(call.size[axis]) - 2 * border;
        if (inner < 0 || inner & (inner - 1)) {
            return GL_INVALID_VALUE;
        }
    }
    return GL_NO_ERROR;
}

// ---- Whole levels --------------------------------------------------------------------------------------------------

// Transfers follow the pixel state, which a drawing call may not have taken up yet.
static void TakeUpPixelState(GLContext* context) {
    if (context->validation.dirtyGroups & DIRTY_PIXEL) {
        PickPixelProcs(context);
    }
}

// Some applications ask for more than their chips had room for.
static GLenum PatchInternalFormat(const GLContext* context, GLenum format, bool canCompress) {
    const uint32_t patches = context->appPatchFlags;
    const bool isRgb8 = format == 3 || format == GL_RGB8, isRgba8 = format == 4 || format == GL_RGBA8;
    if (patches & (PatchCompressRgba4 | PatchCompressRgba8)) {
        if (context->state.texture.activeUnit != 0 || !canCompress) {
            return format;
        }
        if (patches & PatchCompressRgba8 && (isRgb8 || isRgba8)) {
            return isRgb8 ? GL_RGB_S3TC : GL_RGBA_S3TC;
        }
        if (patches & PatchCompressRgba4) {
            return format == GL_RGB4 || format == GL_RGB5 ? GL_RGB_S3TC : format == GL_RGBA4 ? GL_RGBA_S3TC : format;
        }
        return format;
    }
    return patches & PatchShortTextures && (isRgb8 || isRgba8) ? isRgb8 ? GL_RGB4 : GL_RGBA4 : format;
}

// Gives a level the size of a call; the stored axes that the call doesn't have are as thick as the border.
static bool AllocCalledLevel(GLContext* context, TextureObject* object, const TextureCall& call, GLenum internalFormat,
                             const BlockFormat* blocks, GLint border) {
    const int flat = 1 + 2 * border;
    TextureLevel* level = &object->faces[TextureFaceOf(call.target)][call.number];
    if (!AllocTexLevel(context, object, level, call.number,
                       blocks ? blocks->format : PlainFormat(context, internalFormat), call.size[0],
                       call.dimension > 1 ? call.size[1] : flat, call.dimension > 2 ? call.size[2] : flat, border)) {
        return false;
    }
    level->calledFormat = internalFormat;
    return true;
}

// Whether an object has other levels that could have been blocks, but are plain since a part of it changed or came from
// the window. Those that come later have to fit them.
static bool HasPlainLevels(const TextureObject* object, const TextureLevel* besides) {
    for (const TextureLevel* levels : object->faces) {
        for (int number = 0; levels && number < MaxTextureLevels; ++number) {
            const TextureLevel& level = levels[number];
            if (&level != besides && level.data && !BlocksOf(level) && ChooseS3TCEncoder(level.calledFormat)) {
                return true;
            }
        }
    }
    return false;
}

// Whether the application leaves it to the driver in which blocks a format is stored, and if at all.
static bool MayChooseBlocks(GLenum internalFormat) {
    const BlockFormat* blocks = ChooseS3TCEncoder(internalFormat);
    return blocks && blocks->format != internalFormat;
}

// The blocks in which a called level is stored; null when it is stored in texels.
static const BlockFormat* ChooseBlocks(const TextureObject* object, const TextureCall& call, GLenum internalFormat,
                                       GLint border) {
    const TextureLevel* level = &object->faces[TextureFaceOf(call.target)][call.number];
    const bool hasToBePlain =
        call.dimension != 2 || border != 0 || (MayChooseBlocks(internalFormat) && HasPlainLevels(object, level));
    return hasToBePlain ? nullptr : ChooseS3TCEncoder(internalFormat);
}

// Follows up a change of the called part.
static void PartChanged(GLContext* context, TextureObject* object, const TextureLevel& level, const TextureCall& call) {
    const TexelBox part = {
        level.border + call.offset[0], level.border + call.offset[1], 0, call.size[0], call.size[1], 1};
    const int face = TextureFaceOf(call.target);
    if (!UploadSubImage(context, object, face, call.number, part)) {
        LevelChanged(context, object, face, call.number);
    }
}

// The whole of a level with its border, as a part.
static TextureCall WholeOf(const TextureCall& call, GLint border) {
    TextureCall whole = call;
    std::fill_n(whole.offset, call.dimension, -border);
    return whole;
}

static void TexImage(GLContext* context, const TextureCall& call, GLenum internalFormat, GLint border, GLenum format,
                     GLenum type, const void* pixels) {
    const TextureChange change(context);
    TakeUpPixelState(context);
    TextureObject* object = FindObject(context, call);
    GLenum error = CheckTexImage(context, object, call, internalFormat, border, format, type);
    error = error ? error : CheckSides(call, border);
    if (error) {
        return SetGLError(error);
    }
    const BlockFormat* blocks = ChooseBlocks(object, call, internalFormat, border);
    TextureLevel* level = &object->faces[TextureFaceOf(call.target)][call.number];
    if (!AllocCalledLevel(context, object, call, internalFormat, blocks, border)) {
        return;
    }
    if (pixels && blocks) {
        CompressLevel(context, *level, format, type, pixels);
    } else if (pixels) {
        PixelSpanInfo span;
        InitUnpackSpanInfo(context, &span, call.size[0], call.size[1], call.size[2], format, type, pixels);
        DescribeTexLevel(&span.dst, object, *level);
        ComputeSrcImageLayout(&span);
        ComputeDstImageLayout(&span);
        TransferImage(context, &span);
    }
    PartChanged(context, object, *level, WholeOf(call, border));
}

void APIENTRY ExecTexImage1D(GLenum target, GLint level, GLint internalformat, GLsizei width, GLint border,
                             GLenum format, GLenum type, const GLvoid* pixels) {
    if (GLContext* context = GetContextOutsideBegin()) {
        TexImage(context, {1, target, level, {}, {width, 1, 1}}, GLenum(internalformat), border, format, type, pixels);
    }
}
void APIENTRY ExecTexImage2D(GLenum target, GLint level, GLint internalformat, GLsizei width, GLsizei height,
                             GLint border, GLenum format, GLenum type, const GLvoid* pixels) {
    if (GLContext* context = GetContextOutsideBegin()) {
        const GLenum stored =
            PatchInternalFormat(context, GLenum(internalformat), border == 0 && IsS3TCSource(format, type));
        TexImage(context, {2, target, level, {}, {width, height, 1}}, stored, border, format, type, pixels);
    }
}
void APIENTRY ExecTexImage3DEXT(GLenum target, GLint level, GLenum internalformat, GLsizei width, GLsizei height,
                                GLsizei depth, GLint border, GLenum format, GLenum type, const GLvoid* pixels) {
    if (GLContext* context = GetContextOutsideBegin()) {
        pixels = SkipImages(context->pixel.unpack, width, height, format, type, pixels);
        TexImage(context, {3, target, level, {}, {width, height, depth}}, internalformat, border, format, type, pixels);
    }
}

// ---- Parts of levels -----------------------------------------------------------------------------------------------

static GLenum CheckPart(const TextureLevel& level, const TextureCall& call) {
    const int sizes[3] = {level.innerWidth, level.innerHeight, level.innerDepth};
    for (int axis = 0; axis < call.dimension; ++axis) {
        const int64_t end = int64_t(call.offset[axis]) + call.size[axis];
        if (call.size[axis] < 0 || call.offset[axis] < -level.border || end > sizes[axis] + level.border) {
            return GL_INVALID_VALUE;
        }
    }
    return GL_NO_ERROR;
}

// The level that a call changes a part of; null after an error, which is recorded.
static TextureLevel* FindSubImage(GLContext* context, TextureObject* object, const TextureCall& call, GLenum format,
                                  GLenum type) {
    GLenum error = object && !object->isProxy ? CheckPixelFormat(format, type) : GLenum(GL_INVALID_ENUM);
    if (!error &&
        ((format == GL_DEPTH_COMPONENT && !AllowsDepth(call.target)) || (type == GL_BITMAP && call.dimension == 3))) {
        error = GL_INVALID_ENUM;
    }
    if (!error && !IsLevelNumber(context, call.number)) {
        error = GL_INVALID_VALUE;
    }
    TextureLevel* level = error ? nullptr : &object->faces[TextureFaceOf(call.target)][call.number];
    if (level) {
        error = level->data ? CheckPart(*level, call) : GLenum(GL_INVALID_OPERATION);
    }
    if (error) {
        SetGLError(error);
        return nullptr;
    }
    return level;
}

// The called part of a level as the destination of a transfer.
static void DescribeSubLevel(PixelSpanInfo* span, const TextureObject* object, const TextureLevel& level,
                             const TextureCall& call) {
    const PixelImageDesc clipped = span->dst;  // a source cut at its left or lower edge lands further in
    DescribeTexLevel(&span->dst, object, level);
    span->dst.skipPixels = level.border + call.offset[0] + clipped.skipPixels;
    span->dst.skipRows = level.border + call.offset[1] + clipped.skipRows;
    span->dst.skipImages = object->dimension == 3 ? level.border + call.offset[2] : 0;
}

// Makes the called part of a level ready for new texels. Blocks whose format the application chose stay, and change
// from the level's corner on. Others would lose colours with each change beside them: their texture becomes a plain
// one. False after an error, which is recorded.
static bool PreparePart(GLContext* context, TextureObject* object, const TextureLevel& level, const TextureCall& call) {
    if (KeepsBlocks(level) && !CompressesUnasked(context)) {
        const bool isCorner = call.offset[0] == 0 && call.offset[1] == 0;
        if (!isCorner) {
            SetGLError(GL_INVALID_OPERATION);
        }
        return isCorner;
    }
    if (BlocksOf(level)) {
        StoreDecompressedTexture(context, object);
    }
    return !BlocksOf(level);
}

static void TexSubImage(GLContext* context, const TextureCall& call, GLenum format, GLenum type, const void* pixels) {
    const TextureChange change(context);
    TakeUpPixelState(context);
    TextureObject* object = FindObject(context, call);
    TextureLevel* level = FindSubImage(context, object, call, format, type);
    if (!level) {
        return;
    }
    if (!FitsLevel(*level, format)) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    const bool isWhole = call.size[0] == level->width && call.size[1] == level->height;
    if ((!isWhole || CompressesUnasked(context)) && !PreparePart(context, object, *level, call)) {
        return;
    }
    if (pixels && isWhole && BlocksOf(*level)) {
        CompressLevel(context, *level, format, type, pixels);
    } else if (pixels) {
        const TextureLevel texels = OpenTexels(context, *level, call.size[0], call.size[1]);
        if (!texels.data) {
            return;
        }
        PixelSpanInfo span;
        InitUnpackSpanInfo(context, &span, call.size[0], call.size[1], call.size[2], format, type, pixels);
        DescribeSubLevel(&span, object, texels, call);
        ComputeSrcImageLayout(&span);
        ComputeDstImageLayout(&span);
        TransferImage(context, &span);
        CloseTexels(context, *level, texels);
    }
    PartChanged(context, object, *level, call);
}

void APIENTRY ExecTexSubImage1D(GLenum target, GLint level, GLint xoffset, GLsizei width, GLenum format, GLenum type,
                                const GLvoid* pixels) {
    if (GLContext* context = GetContextOutsideBegin()) {
        TexSubImage(context, {1, target, level, {xoffset}, {width, 1, 1}}, format, type, pixels);
    }
}
void APIENTRY ExecTexSubImage2D(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLsizei width, GLsizei height,
                                GLenum format, GLenum type, const GLvoid* pixels) {
    if (GLContext* context = GetContextOutsideBegin()) {
        TexSubImage(context, {2, target, level, {xoffset, yoffset}, {width, height, 1}}, format, type, pixels);
    }
}
void APIENTRY ExecTexSubImage3DEXT(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLint zoffset,
                                   GLsizei width, GLsizei height, GLsizei depth, GLenum format, GLenum type,
                                   const GLvoid* pixels) {
    if (GLContext* context = GetContextOutsideBegin()) {
        pixels = SkipImages(context->pixel.unpack, width, height, format, type, pixels);
        TexSubImage(context, {3, target, level, {xoffset, yoffset, zoffset}, {width, height, depth}}, format, type,
                    pixels);
    }
}

// ---- Copies from the window ----------------------------------------------------------------------------------------

// Fills the called part of a level from the read buffer; what lies outside the window stays as it was.
static void CopyToLevel(GLContext* context, TextureObject* object, const TextureLevel& level, const TextureCall& call,
                        GLint x, GLint y) {
    PreparePixelReading(context);
    const uint32_t mask = level.baseFormat == GL_DEPTH_COMPONENT ? uint32_t(MaskDepth) : context->buffers.readBits;
    const BufferReading reading(context, mask);
    PixelSpanInfo span;
    InitFramebufferReadSpan(context, &span, x, y, call.size[0], call.size[1]);
    const TextureLevel texels =
        ClipReadRectangle(context, &span) ? OpenTexels(context, level, call.size[0], call.size[1]) : TextureLevel();
    if (texels.data) {
        DescribeSubLevel(&span, object, texels, call);
        ComputeSrcImageLayout(&span);
        ComputeDstImageLayout(&span);
        TransferFramebufferToImage(context, &span);
        CloseTexels(context, level, texels);
    }
}

static void CopyTexImage(const TextureCall& call, GLenum internalFormat, GLint x, GLint y, GLint border) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const TextureChange change(context);
    ValidatePending(context);
    const GLenum format = IsDepthFormat(internalFormat) ? GL_DEPTH_COMPONENT : GL_RGBA;
    TextureObject* object = FindObject(context, call);
    GLenum error = CheckTexImage(context, object, call, internalFormat, border, format, GL_FLOAT);
    if (!error && (object->isProxy || internalFormat <= 4)) {
        error = GL_INVALID_ENUM;
    }
    error = error ? error : CheckSides(call, border);
    if (error) {
        return SetGLError(error);
    }
    if (AllocCalledLevel(context, object, call, internalFormat, nullptr, border)) {
        if (MayChooseBlocks(internalFormat)) {
            StoreDecompressedTexture(context, object);  // so that the other levels still fit this one
        }
        TextureLevel* level = &object->faces[TextureFaceOf(call.target)][call.number];
        const TextureCall whole = WholeOf(call, border);
        CopyToLevel(context, object, *level, whole, x, y);
        PartChanged(context, object, *level, whole);
    }
}

static void CopyTexSubImage(const TextureCall& call, GLint x, GLint y) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const TextureChange change(context);
    ValidatePending(context);
    TextureObject* object = FindObject(context, call);
    TextureLevel* level = FindSubImage(context, object, call, GL_RGBA, GL_FLOAT);
    if (!level) {
        return;
    }
    if (level->baseFormat == GL_COLOR_INDEX && context->visual.rgba) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (!PreparePart(context, object, *level, call)) {
        return;
    }
    CopyToLevel(context, object, *level, call, x, y);
    PartChanged(context, object, *level, call);
}

void APIENTRY ExecCopyTexImage1D(GLenum target, GLint level, GLenum internalformat, GLint x, GLint y, GLsizei width,
                                 GLint border) {
    CopyTexImage({1, target, level, {}, {width, 1, 1}}, internalformat, x, y, border);
}
void APIENTRY ExecCopyTexImage2D(GLenum target, GLint level, GLenum internalformat, GLint x, GLint y, GLsizei width,
                                 GLsizei height, GLint border) {
    CopyTexImage({2, target, level, {}, {width, height, 1}}, internalformat, x, y, border);
}
void APIENTRY ExecCopyTexSubImage1D(GLenum target, GLint level, GLint xoffset, GLint x, GLint y, GLsizei width) {
    CopyTexSubImage({1, target, level, {xoffset}, {width, 1, 1}}, x, y);
}
void APIENTRY ExecCopyTexSubImage2D(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLint x, GLint y,
                                    GLsizei width, GLsizei height) {
    CopyTexSubImage({2, target, level, {xoffset, yoffset}, {width, height, 1}}, x, y);
}
void APIENTRY ExecCopyTexSubImage3DEXT(GLenum target, GLint level, GLint xoffset, GLint yoffset, GLint zoffset, GLint x,
                                       GLint y, GLsizei width, GLsizei height) {
    CopyTexSubImage({3, target, level, {xoffset, yoffset, zoffset}, {width, height, 1}}, x, y);
}
