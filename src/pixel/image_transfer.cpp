// Moves images between memory and memory, and out of the framebuffer: what textures, colour tables and glReadPixels do.
#include <algorithm>

#include "pixel/component_tables.h"
#include "pixel/direct_rows.h"
#include "pixel/span_chain.h"

static void MoveImage(GLContext* context, PixelSpanInfo* span, RowBuffers& buffers, const uint8_t* from, uint8_t* to) {
    for (int row = 0; row < span->height; ++row) {
        span->count = span->width;
        buffers.Run(context, span, from + row * span->src.rowStride, to + row * span->dst.rowStride);
    }
}

void TransferImage(GLContext* context, PixelSpanInfo* span) {
    BuildSpanChain(context, span, PixelOperation::ImageToImage);
    RowBuffers buffers(context, std::max(span->width, 256));
    if (!buffers.Valid()) {
        return;
    }
    ComponentTables tables;
    tables.ShortenChain(context, span, buffers);
    for (int image = 0; image < span->depth; ++image) {
        MoveImage(context, span, buffers, span->src.start + image * span->src.imageStride,
                  span->dst.start + image * span->dst.imageStride);
    }
}

void MoveFramebufferRows(GLContext* context, PixelSpanInfo* span) {
    RowBuffers buffers(context, span->width);
    if (!buffers.Valid() || !span->reader) {
        return;
    }
    const int step = context->window.yInverted ? -1 : 1;
    for (int row = 0; row < span->height; ++row, span->readY += step) {
        uint8_t* to = span->dst.start + row * span->dst.rowStride;
        span->count = span->width;
        if (span->modifierCount == 0) {
            span->reader(context, span, to);
        } else {
            span->reader(context, span, buffers.First());
            buffers.Run(context, span, buffers.First(), to);
        }
    }
}

void TransferFramebufferToImage(GLContext* context, PixelSpanInfo* span) {
    if (!ReadPixelsDirect(context, span)) {
        BuildSpanChain(context, span, PixelOperation::FramebufferToImage);
        MoveFramebufferRows(context, span);
    }
}
