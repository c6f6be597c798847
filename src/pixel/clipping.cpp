// Cuts pixel rectangles to what can be read and drawn, and finds the columns that zoomed pixels cover.
#include "pixel/clipping.h"

#include <algorithm>

#include "pixel/pixel.h"

// ---- Reading -------------------------------------------------------------------------------------------------------

void InitFramebufferReadSpan(GLContext* context, PixelSpanInfo* span, int x, int y, int width, int height) {
    const WindowTransform& window = context->window;
    *span = {};
    span->zoomX = span->zoomY = 1;
    span->width = width;
    span->height = height;
    span->depth = 1;
    span->readX = int64_t(x) + window.originX;
    span->readY =
        window.yInverted ? int64_t(window.drawableHeight) + window.originY - y - 1 : int64_t(window.originY) + y;
    span->src.format = context->visual.rgba ? GL_RGBA : GL_COLOR_INDEX;
    span->src.type = GL_FLOAT;
    span->src.elementBytes = 4;
}

namespace {

// What is left of pixels `first` to `first + count` between two bounds.
struct Cut {
    int64_t skipped, left;

    Cut(int64_t first, int64_t count, int64_t low, int64_t high) {
        skipped = std::max<int64_t>(low - first, 0);
        left = std::min(first + count, high) - first - skipped;
    }
};

}  // namespace

bool ClipReadRectangle(GLContext* context, PixelSpanInfo* span) {
    const WindowTransform& window = context->window;
    const int64_t right = int64_t(window.originX) + window.drawableWidth;
    const int64_t top = int64_t(window.originY) + window.drawableHeight;
    const Cut columns(span->readX, span->width, window.originX, right);
    // Where rows run from the top, the first one read is the last one in memory: count from there.
    const Cut rows = window.yInverted ? Cut(-span->readY, span->height, 1 - top, 1 - int64_t(window.originY))
                                      : Cut(span->readY, span->height, window.originY, top);
    if (columns.left <= 0 || rows.left <= 0) {
        return false;
    }
    span->readX += columns.skipped;
    span->readY += window.yInverted ? -rows.skipped : rows.skipped;
    span->dst.skipPixels += int32_t(columns.skipped);
    span->dst.skipRows += int32_t(rows.skipped);
    span->width = int32_t(columns.left);
    span->height = int32_t(rows.left);
    return true;
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

// Cuts one direction of an image of `count` pixels, each `zoom` wide, to the clip box. The position moves to where the
// run table and the rows count from.
static bool ClipAxis(float& position, float zoom, int32_t& count, int32_t& skip, int low, int high, float epsilon,
                     AxisRun* run) {
    if (!std::isfinite(position) || !std::isfinite(zoom) || zoom == 0 || low >= high) {
        return false;
    }
    const float half = 0.5f - epsilon;
    const float lowCenter = float(low) + 0.5f, highCenter = float(high) - half;
    const float end = position + float(count) * zoom;
    float first, last;
    if (zoom > 0) {
        first = position > lowCenter ? std::floor(position + half) + 0.5f : lowCenter;
        last = end < highCenter ? std::floor(end + half) - half : highCenter;
    } else {
        first = position < highCenter ? std::floor(position + half) - half : highCenter;
        last = end > lowCenter ? std::floor(end + half) + 0.5f : lowCenter;
    }
    const int skipped = Truncate<int32_t>((first - position) / zoom), cut = Truncate<int32_t>((end - last) / zoom);
    if (skipped >= count || cut >= count - skipped) {
        return false;
    }
    run->direction = zoom > 0 ? 1 : -1;
    run->start = Truncate<int32_t>(first);
    run->end = Truncate<int32_t>(last) + run->direction;
    run->count = (run->end - run->start) * run->direction;
    position += float(skipped) * zoom + (zoom > 0 ? half : half - 1);
    skip += skipped;
    count -= skipped + cut;
    return run->count > 0;
}

bool ClipDrawRectangle(GLContext* context, PixelSpanInfo* span) {
    const Box box = context->window.Biased(context->window.pixelBox);
    const float epsilon = context->window.epsilon;
    return ClipAxis(span->dstX, span->zoomX, span->width, span->src.skipPixels, box.x0, box.x1, epsilon,
                    &span->columns) &&
           ClipAxis(span->dstY, span->zoomY, span->height, span->src.skipRows, box.y0, box.y1, epsilon, &span->rows);
}

void BuildRunTable(const GLContext* context, PixelSpanInfo* span, int32_t* table) {
    span->runTable = table;
    const AxisRun& columns = span->columns;
    if (IsMinified(span)) {
        // The pixel at each column's centre. The position has half a column added already.
        const double half = 0.5 - context->window.epsilon;
        const double position = span->dstX - (span->zoomX > 0 ? half : half - 1);
        for (int i = 0; i < columns.count; ++i) {
            const double place = (columns.start + i * columns.direction + 0.5 - position) / span->zoomX;
            table[i] = std::clamp(Truncate<int32_t>(place), 0, span->width - 1);
        }
        return;
    }
    auto columnAfter = [span](int pixel) { return Truncate<int32_t>(span->dstX + (pixel + 1.0) * span->zoomX); };
    int column = columns.start;
    for (int pixel = 0; pixel < span->width; ++pixel) {
        const int next = pixel < span->width - 1 ? columnAfter(pixel) : columns.end;
        table[pixel] = std::max((next - column) * columns.direction, 0);
        column = next;
    }
}
