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

int PixelAt(const AxisRun& run, float zoom, int index, int count) {
    const double pixel = (run.offset + index) / std::fabs(zoom);
    return std::clamp(Truncate<int32_t>(zoom > 0 ? pixel : std::ceil(pixel) - 1), 0, count - 1);
}

// Cuts one direction of an image of `count` pixels to what it covers from `low` to `high`. Pixels own the centres on
// their lower and left edges.
static bool ClipAxis(double place, float zoom, int32_t& count, int32_t& skip, int low, int high, AxisRun* run) {
    if (!std::isfinite(place) || !std::isfinite(zoom) || zoom == 0) {
        return false;
    }
    const double end = place + double(count) * zoom;
    auto firstBehind = [=](double edge) { return std::clamp(Truncate<int32_t>(std::ceil(edge - 0.5)), low, high); };
    const int first = firstBehind(std::min(place, end)), last = firstBehind(std::max(place, end)) - 1;
    if (first > last) {
        return false;
    }
    *run = {.start = zoom > 0 ? first : last, .count = last - first + 1, .direction = zoom > 0 ? 1 : -1};
    run->offset = std::fabs(run->start + 0.5 - place);
    const int skipped = PixelAt(*run, zoom, 0, count);
    count = PixelAt(*run, zoom, run->count - 1, count) - skipped + 1;
    skip += skipped;
    run->offset -= skipped * double(std::fabs(zoom));
    return true;
}

bool ClipDrawRectangle(GLContext* context, PixelSpanInfo* span) {
    const WindowTransform& window = context->window;
    const Box& box = window.pixelBox;
    const int height = window.drawableHeight;
    const int bottom = window.yInverted ? height - box.y1 : box.y0, top = window.yInverted ? height - box.y0 : box.y1;
    if (!ClipAxis(span->dstX, span->zoomX, span->width, span->src.skipPixels, box.x0, box.x1, &span->columns) ||
        !ClipAxis(span->dstY, span->zoomY, span->height, span->src.skipRows, bottom, top, &span->rows)) {
        return false;
    }
    if (window.yInverted) {
        span->rows.start = height - 1 - span->rows.start;
        span->rows.direction = -span->rows.direction;
    }
    span->columns.start += window.originX;
    span->rows.start += window.originY;
    return true;
}

void BuildRunTable(PixelSpanInfo* span, int32_t* table) {
    span->runTable = table;
    if (IsMagnified(span)) {
        std::fill_n(table, span->width, 0);
    }
    for (int column = 0; column < span->columns.count; ++column) {
        const int pixel = PixelAt(span->columns, span->zoomX, column, span->width);
        if (IsMinified(span)) {
            table[column] = pixel;
        } else {
            ++table[pixel];
        }
    }
}
