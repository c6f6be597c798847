// How images lie in memory: their rows, their first pixel, and tight copies of them.
#include <algorithm>

#include "glcore/glcore.h"
#include "pixel/packed_types.h"
#include "pixel/span_chain.h"

static int ElementsPerPixel(GLenum format, GLenum type) {
    if (FindPackedType(type) >= 0) {
        return 1;
    }
    const int color = FindColorFormat(format);
    return color < 0 ? 1 : ColorFormats[color].count;
}

int BytesPerElement(GLenum type) {
    if (const int packed = FindPackedType(type); packed >= 0) {
        return PackedTypes[packed].bytes;
    }
    switch (type) {
        case GL_BYTE:
        case GL_UNSIGNED_BYTE:
        case GL_BITMAP: return 1;
        case GL_SHORT:
        case GL_UNSIGNED_SHORT: return 2;
        case GL_INT:
        case GL_UNSIGNED_INT:
        case GL_FLOAT: return 4;
        default: return 0;
    }
}

GLenum CheckPixelType(GLenum format, GLenum type) {
    if (type < GL_BYTE || !BytesPerElement(type)) {  // the driver's own types come first
        return GL_INVALID_ENUM;
    }
    const int packed = FindPackedType(type), color = FindColorFormat(format);
    const bool fits = packed < 0 || (color >= 0 && ColorFormats[color].count == PackedTypes[packed].count);
    return fits ? GL_NO_ERROR : GL_INVALID_OPERATION;
}

// ---- Layout --------------------------------------------------------------------------------------------------------

static void TakeStore(PixelImageDesc* image, const PixelStoreState& store, int width, int height) {
    image->swapBytes = store.swapBytes;
    image->lsbFirst = store.lsbFirst;
    image->skipPixels = store.skipPixels;
    image->skipRows = store.skipRows;
    image->rowLength = store.rowLength > 0 ? store.rowLength : width;
    image->imageHeight = store.imageHeight > 0 ? store.imageHeight : height;
    image->alignment = store.alignment;
}

static void InitSpanInfo(PixelSpanInfo* span, int width, int height, int depth) {
    *span = {};
    span->zoomX = span->zoomY = 1;
    span->width = width;
    span->height = height;
    span->depth = depth;
}

void DescribeClientImage(GLContext* context, PixelSpanInfo* span, GLenum format, GLenum type, const void* pixels) {
    span->src.format = format;
    span->src.type = type;
    span->src.base = static_cast<uint8_t*>(const_cast<void*>(pixels));
    TakeStore(&span->src, context->pixel.unpack, span->width, span->height);
}

void InitUnpackSpanInfo(GLContext* context, PixelSpanInfo* span, int width, int height, int depth, GLenum format,
                        GLenum type, const void* pixels) {
    InitSpanInfo(span, width, height, depth);
    DescribeClientImage(context, span, format, type, pixels);
}

void DescribePackedImage(GLContext* context, PixelSpanInfo* span, GLenum format, GLenum type, void* pixels) {
    span->dst.format = format;
    span->dst.type = type;
    span->dst.base = static_cast<uint8_t*>(pixels);
    TakeStore(&span->dst, context->pixel.pack, span->width, span->height);
}

void InitPackSpanInfo(GLContext* context, PixelSpanInfo* span, int width, int height, int depth, GLenum format,
                      GLenum type, void* pixels) {
    InitSpanInfo(span, width, height, depth);
    DescribePackedImage(context, span, format, type, pixels);
}

static uint64_t RoundUp(uint64_t size, int alignment) {
    return (size + uint64_t(alignment) - 1) & ~uint64_t(alignment - 1);
}

// Words of four bytes are bytes as well, which more roads take.
static void SplitWords(PixelImageDesc* image) {
    if (image->type == GL_UNSIGNED_INT_8_8_8_8 && image->format != GL_BGRA) {
        image->format = image->format == GL_RGBA ? GL_ABGR_EXT : GL_RGBA;
        image->type = GL_UNSIGNED_BYTE;
    } else if (image->type == GL_UNSIGNED_INT_8_8_8_8_REV) {
        image->type = GL_UNSIGNED_BYTE;
    }
}

static void LayOut(PixelImageDesc* image) {
    if (!image->swapBytes) {
        SplitWords(image);
    }
    image->elements = ElementsPerPixel(image->format, image->type);
    image->elementBytes = BytesPerElement(image->type);
    image->groupBytes = image->elements * image->elementBytes;
    const bool bits = image->type == GL_BITMAP;
    const auto length = uint64_t(image->rowLength);
    const uint64_t row = RoundUp(bits ? (length + 7) / 8 : length * uint64_t(image->groupBytes), image->alignment);
    const uint64_t plane = row * uint64_t(image->imageHeight);
    uint64_t offset = row * uint64_t(image->skipRows);
    offset += bits ? uint64_t(image->skipPixels / 8)
                   : plane * uint64_t(image->skipImages) + uint64_t(image->skipPixels) * uint64_t(image->groupBytes);
    image->bitOffset = bits ? image->skipPixels % 8 : 0;
    image->rowStride = ptrdiff_t(row);
    image->imageStride = ptrdiff_t(plane);
    image->start = reinterpret_cast<uint8_t*>(uintptr_t(image->base) + uintptr_t(offset));
}

uint8_t* SkipImages(const PixelStoreState& store, int width, int height, GLenum format, GLenum type,
                    const void* pixels) {
    PixelImageDesc image = {.format = format, .type = type, .base = static_cast<uint8_t*>(const_cast<void*>(pixels))};
    TakeStore(&image, store, width, height);
    image.skipPixels = image.skipRows = 0;
    image.skipImages = pixels ? store.skipImages : 0;
    LayOut(&image);
    return image.start;
}

static void ResetFlags(PixelSpanInfo* span) {
    span->scaleToBuffer = span->transferOn = true;
}
void ComputeSrcImageLayout(PixelSpanInfo* span) {
    LayOut(&span->src);
    ResetFlags(span);
}
void ComputeDstImageLayout(PixelSpanInfo* span) {
    LayOut(&span->dst);
    ResetFlags(span);
}

// ---- Tight copies --------------------------------------------------------------------------------------------------
// Rows follow each other without gaps; those of bitmaps start on a new byte, with the first pixel in its top bit.

uint64_t ImageSizeBytes(int width, int height, int depth, GLenum format, GLenum type) {
    const auto pixels = uint64_t(width);
    const uint64_t row = type == GL_BITMAP ? (pixels + 7) / 8
                                           : pixels * uint64_t(ElementsPerPixel(format, type) * BytesPerElement(type));
    uint64_t size = 0;
    return __builtin_mul_overflow(row * uint64_t(height), uint64_t(depth), &size) ? UINT64_MAX : size;
}

static uint8_t ReverseBits(uint8_t byte) {
    byte = uint8_t((byte & 0x55) << 1 | (byte >> 1 & 0x55));
    byte = uint8_t((byte & 0x33) << 2 | (byte >> 2 & 0x33));
    return uint8_t(byte << 4 | byte >> 4);
}

static void CopyBits(const PixelImageDesc& image, const uint8_t* from, int width, uint8_t* to) {
    if (!image.lsbFirst && image.bitOffset == 0) {
        const int last = (width - 1) / 8;
        memcpy(to, from, size_t(last) + 1);
        to[last] &= uint8_t(0xFF00u >> (width - last * 8));
        return;
    }
    auto read = [&](int byte) { return image.lsbFirst ? ReverseBits(from[byte]) : from[byte]; };
    for (int bit = 0; bit < width; bit += 8) {
        const int left = std::min(width - bit, 8);
        const int byte = bit / 8;
        uint32_t pair = uint32_t(read(byte)) << 8;
        if (image.bitOffset + left > 8) {
            pair |= read(byte + 1);
        }
        to[byte] = uint8_t(pair << image.bitOffset >> 8 & 0xFF00u >> left);
    }
}

static void CopyBytes(const PixelImageDesc& image, const uint8_t* from, size_t size, uint8_t* to) {
    if (image.swapBytes && image.elementBytes > 1) {
        for (size_t i = 0; i < size; ++i) {
            to[i] = from[i ^ size_t(image.elementBytes - 1)];
        }
    } else {
        memcpy(to, from, size);
    }
}

void* UnpackClientImage(GLContext* context, int width, int height, int depth, GLenum format, GLenum type,
                        const void* pixels) {
    const uint64_t size = ImageSizeBytes(width, height, depth, format, type);
    if (!pixels || size == 0) {
        return nullptr;
    }
    void* copy = size <= PTRDIFF_MAX ? context->allocator.allocate(context, size_t(size)) : nullptr;
    if (!copy) {
        SetGLError(GL_OUT_OF_MEMORY);
        return nullptr;
    }
    CopyClientImage(context, width, height, depth, format, type, pixels, copy);
    return copy;
}

void CopyClientImage(GLContext* context, int width, int height, int depth, GLenum format, GLenum type,
                     const void* pixels, void* copy) {
    PixelSpanInfo span;
    InitUnpackSpanInfo(context, &span, width, height, depth, format, type, pixels);
    ComputeSrcImageLayout(&span);
    const bool bits = type == GL_BITMAP;
    const size_t rowSize = bits ? (size_t(width) + 7) / 8 : size_t(width) * size_t(span.src.groupBytes);
    auto* to = static_cast<uint8_t*>(copy);
    for (int image = 0; image < depth; ++image) {
        const uint8_t* from = span.src.start + image * span.src.imageStride;
        for (int row = 0; row < height; ++row, to += rowSize) {
            const uint8_t* rowStart = from + row * span.src.rowStride;
            bits ? CopyBits(span.src, rowStart, width, to) : CopyBytes(span.src, rowStart, rowSize, to);
        }
    }
}

void PackClientImage(GLContext* context, int width, int height, GLenum format, GLenum type, const void* copy,
                     void* pixels) {
    PixelSpanInfo span;
    InitPackSpanInfo(context, &span, width, height, 1, format, type, pixels);
    ComputeDstImageLayout(&span);
    const size_t rowSize = size_t(width) * size_t(span.dst.groupBytes);
    for (int row = 0; row < height; ++row) {
        CopyBytes(span.dst, static_cast<const uint8_t*>(copy) + size_t(row) * rowSize, rowSize,
                  span.dst.start + row * span.dst.rowStride);
    }
}

// ---- Polygon stipple -----------------------------------------------------------------------------------------------

void UnpackStipple(GLContext* context, const GLubyte* mask, PolygonStipple* pattern) {
    CopyClientImage(context, 32, 32, 1, GL_COLOR_INDEX, GL_BITMAP, mask, pattern->rows);
}

void PackStipple(GLContext* context, const PolygonStipple& pattern, GLubyte* mask) {
    PixelSpanInfo span;
    InitPackSpanInfo(context, &span, 32, 32, 1, GL_COLOR_INDEX, GL_BITMAP, mask);
    ComputeDstImageLayout(&span);
    const int flip = span.dst.lsbFirst ? 0 : 7;
    for (int row = 0; row < 32; ++row) {
        uint8_t* to = span.dst.start + row * span.dst.rowStride;
        for (int column = 0; column < 32; ++column) {
            const int bit = column + span.dst.bitOffset;
            SetBits(to[bit / 8], 1u << (bit % 8 ^ flip), pattern.rows[row][column / 8] & 0x80 >> column % 8);
        }
    }
}
