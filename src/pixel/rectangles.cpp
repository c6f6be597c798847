// glDrawPixels, glReadPixels and glCopyPixels.
#include <algorithm>

#include "device/device.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "pixel/clipping.h"
#include "pixel/component_tables.h"
#include "pixel/direct_rows.h"
#include "pixel/packed_types.h"
#include "pixel/span_chain.h"
#include "swrast/swrast.h"
#include "texture/texture.h"

// ---- Drawing rows --------------------------------------------------------------------------------------------------

// Working memory of an operation that draws, and the run table in it.
struct DrawBuffers {
    Scratch<int32_t, UsualRow> runTable;
    RowBuffers rows;

    // Minification skips pixels before anything else.
    static int LongestRow(const PixelSpanInfo* span) { return IsMinified(span) ? span->columns.count : span->width; }

    DrawBuffers(GLContext* context, PixelSpanInfo* span)
        : runTable(context, RunTableSize(span)), rows(context, LongestRow(span)) {
        if (runTable.Data() && RunTableSize(span)) {
            BuildRunTable(span, runTable.Data());
        }
    }
    bool Valid() { return runTable.Data() && rows.Valid(); }
};

// Draws the rows of a clipped image. `rowAt` answers the pixels of a source row, counted from the first one that is
// left, and sets the span's count.
template <class RowAt> static void DrawRows(GLContext* context, PixelSpanInfo* span, RowBuffers& buffers, RowAt rowAt) {
    AxisRun& rows = span->rows;
    const void* pixels = nullptr;
    int current = -1;
    for (int i = 0; i < rows.count; ++i, rows.start += rows.direction) {
        const int row = PixelAt(rows, span->zoomY, i, span->height);
        if (row != current) {
            pixels = buffers.Run(context, span, rowAt(row), nullptr);
            current = row;
        }
        span->writer(context, span, pixels);
    }
}

// The destination is the raster position, and zoom applies.
static void DescribeDrawing(GLContext* context, PixelSpanInfo* span, GLenum format) {
    const Vertex& raster = context->state.rasterVertex;
    const PixelModeState& modes = context->state.pixel;
    span->dstX = UnbiasWindowX(context, raster.window[0]);
    span->dstY = UnbiasWindowY(context, raster.window[1]);
    span->rasterZ = Truncate<uint32_t>(FragmentZ(context, raster.window[2]));
    span->zoomX = modes.zoomX;
    span->zoomY = modes.zoomY;
    span->dst.format = format == GL_COLOR_INDEX && context->visual.rgba ? GL_RGBA : format;
    span->dst.type = GL_FLOAT;
    span->dst.elementBytes = 4;
}

// The buffers that drawing pixels of a format touches.
static uint32_t DrawLockMask(const GLContext* context, GLenum format) {
    return format == GL_STENCIL_INDEX     ? uint32_t(MaskStencil)
           : format == GL_DEPTH_COMPONENT ? context->buffers.lockMask | MaskDepth
                                          : context->buffers.lockMask;
}

static void DrawBySteps(GLContext* context, PixelSpanInfo* span) {
    BuildSpanChain(context, span, PixelOperation::Draw);
    DrawBuffers buffers(context, span);
    if (buffers.Valid()) {
        DrawRows(context, span, buffers.rows, [span](int row) {
            span->count = span->width;
            return span->src.start + row * span->src.rowStride;
        });
    }
}

// Draws an image, or a copy of the read buffer, by way of bytes in memory. False: it has to go by steps.
static bool DrawByBytes(GLContext* context, PixelSpanInfo* span, PixelOperation operation) {
    Scratch<uint32_t, UsualRow> image(context, size_t(span->width) * size_t(span->height));
    PixelSpanInfo moving = *span;
    moving.dst = {.format = GL_BGRA,
                  .type = GL_UNSIGNED_BYTE,
                  .base = reinterpret_cast<uint8_t*>(image.Data()),
                  .rowLength = span->width,
                  .alignment = 1};
    ComputeDstImageLayout(&moving);
    if (!image.Data() || (operation == PixelOperation::Copy && !ReadPixelsDirect(context, &moving))) {
        return false;
    }
    if (operation == PixelOperation::Draw) {
        TransferImage(context, &moving);
    }
    span->src = moving.dst;
    span->transferOn = false;
    if (!DrawPixelsDirect(context, span)) {
        DrawBySteps(context, span);
    }
    return true;
}

static void DrawPixels(GLContext* context, GLsizei width, GLsizei height, GLenum format, GLenum type,
                       const void* pixels) {
    const uint32_t mask = DrawLockMask(context, format);
    const TextureReading textures(context);
    LockBuffers(context, mask);
    PixelSpanInfo span = {.width = width, .height = height, .depth = 1};
    DescribeDrawing(context, &span, format);
    DescribeClientImage(context, &span, format, type, pixels);
    if (pixels && ClipDrawRectangle(context, &span)) {
        ComputeSrcImageLayout(&span);
        const bool inBytes = FindColorFormat(span.dst.format) >= 0 && HasFewBits(span.src.type) && CopiesBytes(context);
        if (!DrawPixelsDirect(context, &span) && !(inBytes && DrawByBytes(context, &span, PixelOperation::Draw))) {
            DrawBySteps(context, &span);
        }
    }
    UnlockBuffers(context, mask);
}

// ---- Reading rows --------------------------------------------------------------------------------------------------

static uint32_t ReadLockMask(const GLContext* context, GLenum format) {
    return format == GL_STENCIL_INDEX     ? uint32_t(MaskStencil)
           : format == GL_DEPTH_COMPONENT ? uint32_t(MaskDepth)
                                          : context->buffers.readBits;
}

static void ReadPixels(GLContext* context, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type,
                       void* pixels) {
    const BufferReading reading(context, ReadLockMask(context, format));
    PixelSpanInfo span;
    InitFramebufferReadSpan(context, &span, x, y, width, height);
    DescribePackedImage(context, &span, format, type, pixels);
    if (!pixels || !ClipReadRectangle(context, &span)) {
        return;
    }
    ComputeDstImageLayout(&span);
    const bool isSum = format == GL_LUMINANCE || format == GL_LUMINANCE_ALPHA;
    if (isSum || !ReadPixelsDirect(context, &span)) {
        BuildSpanChain(context, &span, PixelOperation::Read);
        MoveFramebufferRows(context, &span);
    }
}

// ---- Copying rows --------------------------------------------------------------------------------------------------

// Cuts the source to the window and the destination to the clip box, each by what the other loses.
static bool ClipCopyRectangle(GLContext* context, PixelSpanInfo* span) {
    if (!ClipReadRectangle(context, span)) {
        return false;
    }
    span->dstX += double(span->dst.skipPixels) * span->zoomX;
    span->dstY += double(span->dst.skipRows) * span->zoomY;
    if (!ClipDrawRectangle(context, span)) {
        return false;
    }
    span->readX += span->src.skipPixels;
    span->readY += context->window.yInverted ? -span->src.skipRows : span->src.skipRows;
    return true;
}

// Whether drawing changes pixels that are still to be read.
static bool CopyOverlaps(const GLContext* context, const PixelSpanInfo* span) {
    auto meets = [](const AxisRun& run, int64_t first, int64_t count) {
        const int low = run.direction > 0 ? run.start : run.start - run.count + 1;
        return low < first + count && low + run.count > first;
    };
    const int64_t lowestRow = context->window.yInverted ? span->readY - span->height + 1 : span->readY;
    return meets(span->columns, span->readX, span->width) && meets(span->rows, lowestRow, span->height);
}

static void CopyBySteps(GLContext* context, PixelSpanInfo* span) {
    BuildSpanChain(context, span, PixelOperation::Copy);
    DrawBuffers buffers(context, span);
    // An image that covers itself is read whole before anything is drawn.
    const int savedRows = CopyOverlaps(context, span) ? span->height : 1;
    const int components = FindColorFormat(span->dst.format) < 0 ? 1 : 4;
    const size_t rowSize = size_t(DrawBuffers::LongestRow(span)) * size_t(components);
    Scratch<float, size_t(UsualRow) * 4> saved(context, rowSize * size_t(savedRows));
    if (!buffers.Valid() || !saved.Data()) {
        return;
    }
    const int64_t firstRow = span->readY;
    auto read = [&](int row, float* to) {
        span->readY = firstRow + (context->window.yInverted ? -row : row);
        span->count = span->width;
        span->reader(context, span, to);
    };
    for (int row = 0; row < savedRows && savedRows > 1; ++row) {
        read(row, saved.Data() + size_t(row) * rowSize);
    }
    DrawRows(context, span, buffers.rows, [&](int row) {
        float* pixels = saved.Data() + (savedRows > 1 ? size_t(row) * rowSize : 0);
        if (savedRows == 1) {
            read(row, pixels);
        }
        return pixels;
    });
}

static void CopyPixels(GLContext* context, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format) {
    const TextureReading textures(context);
    const BufferReading reading(context, ReadLockMask(context, format), DrawLockMask(context, format));
    PixelSpanInfo span;
    InitFramebufferReadSpan(context, &span, x, y, width, height);
    DescribeDrawing(context, &span, format);
    if (!ClipCopyRectangle(context, &span)) {
        return;
    }
    span.scaleToBuffer = span.transferOn = true;
    const BufferRecord* record = context->buffers.read->record;
    const bool inBytes = span.dst.format == GL_RGBA && record && record->bytesPerPixel == 4 &&
                         !(context->pixel.modes & PixelModifyColor);  // which may give what lies between them
    if (!(inBytes && DrawByBytes(context, &span, PixelOperation::Copy))) {
        CopyBySteps(context, &span);
    }
}

// ---- Entry points --------------------------------------------------------------------------------------------------

static bool IsReadableColor(GLenum format) {
    return FindColorFormat(format) >= 0 && format != GL_INTENSITY && format != FormatTableLuminanceAlpha;
}

// The error of a format and a type, or GL_NO_ERROR.
static GLenum CheckFormat(const GLContext* context, GLenum format, GLenum type, bool reading) {
    const bool isIndex = format == GL_COLOR_INDEX || format == GL_STENCIL_INDEX;
    const Visual& visual = context->visual;
    if ((format == GL_COLOR_INDEX && reading && visual.rgba) || (format == GL_STENCIL_INDEX && !visual.hasStencil) ||
        (format == GL_DEPTH_COMPONENT && reading && !visual.hasDepth) ||
        (IsReadableColor(format) && !reading && !visual.rgba)) {
        return GL_INVALID_OPERATION;
    }
    if (!isIndex && format != GL_DEPTH_COMPONENT && !IsReadableColor(format)) {
        return GL_INVALID_ENUM;
    }
    if (type == GL_BITMAP && !isIndex) {
        return reading ? GL_INVALID_OPERATION : GL_INVALID_ENUM;
    }
    return CheckPixelType(format, type);
}

// What every pixel command does first: the calling thread's context with its state valid, or null with the error
// recorded.
static GLContext* BeginPixelCommand(GLsizei width, GLsizei height) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return nullptr;
    }
    ValidatePending(context);
    if (width < 0 || height < 0) {
        SetGLError(GL_INVALID_VALUE);
        return nullptr;
    }
    return context;
}

// Depth buffers make room for stencil values at their first use.
static void PrepareFormat(GLContext* context, GLenum format, ContextProc prepare = PreparePixelCommand) {
    if (format == GL_STENCIL_INDEX) {
        EnableStencilInDepthBuffer(context);
    }
    prepare(context);
}

void APIENTRY ExecReadPixels(GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type,
                             GLvoid* pixels) {
    GLContext* context = BeginPixelCommand(width, height);
    if (!context) {
        return;
    }
    if (const GLenum error = CheckFormat(context, format, type, true)) {
        return SetGLError(error);
    }
    PrepareFormat(context, format, PreparePixelReading);
    ReadPixels(context, x, y, width, height, format, type, pixels);
}

// Whether a command that draws at the raster position has pixels to draw; feedback gets its token here.
static bool DrawsPixels(GLContext* context, GLenum token) {
    if (context->state.rasterValid && context->renderMode == GL_FEEDBACK) {
        FeedbackPixels(context, token);
    }
    return context->state.rasterValid && context->renderMode == GL_RENDER;
}

void APIENTRY ExecDrawPixels(GLsizei width, GLsizei height, GLenum format, GLenum type, const GLvoid* pixels) {
    GLContext* context = BeginPixelCommand(width, height);
    if (!context) {
        return;
    }
    if (const GLenum error = CheckFormat(context, format, type, false)) {
        return SetGLError(error);
    }
    if (DrawsPixels(context, GL_DRAW_PIXEL_TOKEN)) {
        PrepareFormat(context, format);
        DrawPixels(context, width, height, format, type, pixels);
    }
}

void APIENTRY ExecCopyPixels(GLint x, GLint y, GLsizei width, GLsizei height, GLenum type) {
    GLContext* context = BeginPixelCommand(width, height);
    if (!context) {
        return;
    }
    const Visual& visual = context->visual;
    GLenum format = GL_NONE;
    switch (type) {
        case GL_COLOR: format = visual.rgba ? GL_RGBA : GL_COLOR_INDEX; break;
        case GL_DEPTH: format = visual.hasDepth ? GL_DEPTH_COMPONENT : GL_NONE; break;
        case GL_STENCIL: format = visual.hasStencil ? GL_STENCIL_INDEX : GL_NONE; break;
        default: return SetGLError(GL_INVALID_ENUM);
    }
    if (format == GL_NONE) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (DrawsPixels(context, GL_COPY_PIXEL_TOKEN)) {
        PrepareFormat(context, format);
        CopyPixels(context, x, y, width, height, format);
    }
}
