// Colour tables: of textures whose texels are indexes, and those of the imaging pipeline.
#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "pixel/pixel.h"
#include "texture/levels.h"
#include "texture/texture.h"

constexpr uint64_t MaxTableBytes = 32768;

// ---- Tables --------------------------------------------------------------------------------------------------------

// The imaging targets run from the tables to their proxies.
static bool IsImagingTarget(GLenum target) {
    return target - GL_COLOR_TABLE < 2 * ImagingTableCount;
}
static bool IsProxy(GLenum target) {
    return IsProxyTarget(target) || target - GL_PROXY_COLOR_TABLE < ImagingTableCount;
}

// Null for no target.
static ColorTableRecord* FindTable(GLContext* context, GLenum target) {
    if (IsImagingTarget(target)) {
        return &context->textures.imagingTables[target - GL_COLOR_TABLE];
    }
    const bool isFlat = target == GL_TEXTURE_1D || target == GL_TEXTURE_2D || target == GL_PROXY_TEXTURE_1D ||
                        target == GL_PROXY_TEXTURE_2D;
    return isFlat ? &GetBoundTexture(context, target)->palette : nullptr;
}

void InitColorTables(GLContext* context) {
    for (ColorTableRecord& table : context->textures.imagingTables) {
        table = {.internalFormat = GL_RGBA, .baseFormat = GL_RGBA, .type = GL_FLOAT, .scale = {1, 1, 1, 1}};
    }
}
void FreeColorTables(GLContext* context) {
    for (ColorTableRecord& table : context->textures.imagingTables) {
        context->allocator.release(context, table.data);
        table.data = nullptr;
    }
}

// ---- Checks --------------------------------------------------------------------------------------------------------

// GL_NONE for what a table can't hold.
static GLenum TableBaseFormat(GLenum internalFormat) {
    GLenum base = GL_NONE;
    const bool isOld = internalFormat <= 4, isCompressed = internalFormat >= GL_COMPRESSED_RGB_S3TC_DXT1_EXT;
    if (isOld || isCompressed || !ChooseTexelFormat(internalFormat, &base) || base == GL_COLOR_INDEX ||
        base == GL_DEPTH_COMPONENT) {
        return GL_NONE;
    }
    return base;
}

static GLenum CheckTableFormat(GLenum format, GLenum type) {
    const bool isColor = format != GL_COLOR_INDEX && format != GL_DEPTH_COMPONENT && !CheckPixelFormat(format, GL_BYTE);
    const bool isPackedRgb = type == GL_UNSIGNED_BYTE_3_3_2 || type == GL_UNSIGNED_BYTE_2_3_3_REV ||
                             type == GL_UNSIGNED_SHORT_5_6_5 || type == GL_UNSIGNED_SHORT_5_6_5_REV;
    return !isColor                          ? GL_INVALID_ENUM
           : format == GL_BGR && isPackedRgb ? GL_INVALID_OPERATION
                                             : CheckPixelFormat(format, type);
}

static GLenum CheckColorTable(GLContext* context, GLenum target, GLenum internalFormat, GLsizei width, GLenum format,
                              GLenum type) {
    if (!FindTable(context, target) || !TableBaseFormat(internalFormat)) {
        return GL_INVALID_ENUM;
    }
    return width < 0 || width & (width - 1) ? GL_INVALID_VALUE : CheckTableFormat(format, type);
}

// ---- Loading -------------------------------------------------------------------------------------------------------

static void SetComponentBits(ColorTableRecord* table) {
    const GLenum base = table->baseFormat;
    const bool hasColor = base == GL_RGB || base == GL_RGBA;
    const bool hasAlpha = base == GL_ALPHA || base == GL_RGBA || base == GL_LUMINANCE_ALPHA;
    const bool has[6] = {hasColor,
                         hasColor,
                         hasColor,
                         hasAlpha,
                         base == GL_LUMINANCE || base == GL_LUMINANCE_ALPHA,
                         base == GL_INTENSITY};
    std::transform(has, has + 6, table->componentBits, [](bool on) { return on ? 8 : 0; });
}

// Describes a table anew and gives it room for its entries. False: nothing is to be loaded.
static bool SizeTable(GLContext* context, GLenum target, ColorTableRecord* table, GLenum internalFormat,
                      GLsizei width) {
    const GLenum base = TableBaseFormat(internalFormat), type = IsImagingTarget(target) ? GL_FLOAT : GL_UNSIGNED_BYTE;
    const uint64_t size = ImageSizeBytes(width, 1, 1, base, type);
    uint8_t* data = table->data;
    if (size > MaxTableBytes) {
        *table = {.data = data, .scale = {1, 1, 1, 1}};
        if (!IsProxy(target)) {
            SetGLError(GL_TABLE_TOO_LARGE);
        }
        return false;
    }
    if (!IsProxy(target) && size > 0) {
        data = static_cast<uint8_t*>(context->allocator.reallocate(context, data, size_t(size)));
        if (!data) {
            SetGLError(GL_OUT_OF_MEMORY);
            return false;
        }
    }
    *table = {.data = data,
              .width = width,
              .internalFormat = internalFormat,
              .baseFormat = base,
              .type = type,
              .scale = {1, 1, 1, 1}};
    SetComponentBits(table);
    return !IsProxy(target) && width > 0;
}

static void DescribeTable(PixelImageDesc* image, const ColorTableRecord& table) {
    const int skipped = image->skipPixels;
    *image = {.format = table.baseFormat,
              .type = table.type,
              .base = table.data,
              .lsbFirst = true,
              .skipPixels = skipped,
              .rowLength = table.width,
              .imageHeight = 1,
              .alignment = BytesPerElement(table.type)};
}

// Colours go into a table as they are.
static void LayOutForTable(PixelSpanInfo* span) {
    ComputeSrcImageLayout(span);
    ComputeDstImageLayout(span);
    span->scaleToBuffer = span->transferOn = false;
}

static void TableChanged(GLContext* context, GLenum target) {
    if (!IsImagingTarget(target)) {
        InvalidateTexture(GetBoundTexture(context, target));
    }
    MarkDirty(context, DIRTY_GENERIC | DIRTY_PIXEL | DIRTY_TEXTURE);
}

static void LoadEntries(GLContext* context, GLenum target, ColorTableRecord* table, GLsizei start, GLsizei count,
                        GLenum format, GLenum type, const void* entries) {
    if (!entries) {
        return;
    }
    PixelSpanInfo span;
    InitUnpackSpanInfo(context, &span, count, 1, 1, format, type, entries);
    span.dst.skipPixels = start;
    DescribeTable(&span.dst, *table);
    LayOutForTable(&span);
    TransferImage(context, &span);
    TableChanged(context, target);
}

static void LoadColorTable(GLContext* context, GLenum target, GLenum internalFormat, GLsizei width, GLenum format,
                           GLenum type, const void* entries) {
    const TextureChange change(context);
    if (const GLenum error = CheckColorTable(context, target, internalFormat, width, format, type)) {
        return SetGLError(error);
    }
    ColorTableRecord* table = FindTable(context, target);
    if (SizeTable(context, target, table, internalFormat, width)) {
        LoadEntries(context, target, table, 0, width, format, type, entries);
    }
}

static void LoadColorSubTable(GLContext* context, GLenum target, GLsizei start, GLsizei count, GLenum format,
                              GLenum type, const void* entries) {
    const TextureChange change(context);
    ColorTableRecord* table = FindTable(context, target);
    if (!table || IsProxy(target)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (start < 0 || count < 0 || count > table->width - start) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (const GLenum error = CheckTableFormat(format, type)) {
        return SetGLError(error);
    }
    LoadEntries(context, target, table, start, count, format, type, entries);
}

void APIENTRY ExecColorTableEXT(GLenum target, GLenum internalFormat, GLsizei width, GLenum format, GLenum type,
                                const GLvoid* table) {
    if (GLContext* context = GetContextOutsideBegin()) {
        LoadColorTable(context, target, internalFormat, width, format, type, table);
    }
}
void APIENTRY ExecColorSubTableEXT(GLenum target, GLsizei start, GLsizei count, GLenum format, GLenum type,
                                   const GLvoid* data) {
    if (GLContext* context = GetContextOutsideBegin()) {
        LoadColorSubTable(context, target, start, count, format, type, data);
    }
}

void APIENTRY ExecCopyColorTableEXT(GLenum target, GLenum internalformat, GLint x, GLint y, GLsizei width) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const TextureChange change(context);
    ValidatePending(context);
    if (const GLenum error = CheckColorTable(context, target, internalformat, width, GL_RGBA, GL_FLOAT)) {
        return SetGLError(error);
    }
    if (IsProxy(target)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    ColorTableRecord* table = FindTable(context, target);
    if (!SizeTable(context, target, table, internalformat, width)) {
        return;
    }
    PreparePixelReading(context);
    const BufferReading reading(context, context->buffers.readBits);
    PixelSpanInfo span;
    InitFramebufferReadSpan(context, &span, x, y, width, 1);
    if (ClipReadRectangle(context, &span)) {
        DescribeTable(&span.dst, *table);
        LayOutForTable(&span);
        span.scaleToBuffer = true;  // what is read comes in the buffer's units
        TransferFramebufferToImage(context, &span);
    }
    TableChanged(context, target);
}

// ---- Queries -------------------------------------------------------------------------------------------------------

void APIENTRY ExecGetColorTableEXT(GLenum target, GLenum format, GLenum type, GLvoid* data) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const SharedTexturesLock lock(context);
    const ColorTableRecord* table = FindTable(context, target);
    if (!table || IsProxy(target)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (const GLenum error = CheckTableFormat(format, type)) {
        return SetGLError(error);
    }
    if (table->width == 0 || !table->data || !data) {
        return;
    }
    PixelSpanInfo span;
    InitPackSpanInfo(context, &span, table->width, 1, 1, format, type, data);
    DescribeTable(&span.src, *table);
    const GLenum base = table->baseFormat;  // luminance and intensity are answered as red
    span.src.format = base == GL_LUMINANCE || base == GL_INTENSITY ? GLenum(GL_RED)
                      : base == GL_LUMINANCE_ALPHA                 ? FormatTableLuminanceAlpha
                                                                   : base;
    LayOutForTable(&span);
    TransferImage(context, &span);
}

template <class T> static void GetTableParameter(GLenum target, GLenum pname, T* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (!params) {
        return SetGLError(GL_INVALID_VALUE);
    }
    const ColorTableRecord* table = FindTable(context, target);
    const bool isFactor = pname == GL_COLOR_TABLE_SCALE || pname == GL_COLOR_TABLE_BIAS;
    if (!table || (isFactor && IsProxy(target))) {
        return SetGLError(GL_INVALID_ENUM);
    }
    const GLenum size = pname - GL_COLOR_TABLE_RED_SIZE;
    if (isFactor) {
        std::copy_n(pname == GL_COLOR_TABLE_SCALE ? table->scale : table->bias, 4, params);
    } else if (pname == GL_COLOR_TABLE_FORMAT) {
        *params = T(table->internalFormat);
    } else if (pname == GL_COLOR_TABLE_WIDTH) {
        *params = T(table->width);
    } else if (size < 6) {
        *params = T(table->componentBits[size]);
    } else {
        SetGLError(GL_INVALID_ENUM);
    }
}
void APIENTRY ExecGetColorTableParameterivEXT(GLenum target, GLenum pname, GLint* params) {
    GetTableParameter(target, pname, params);
}
void APIENTRY ExecGetColorTableParameterfvEXT(GLenum target, GLenum pname, GLfloat* params) {
    GetTableParameter(target, pname, params);
}
