// Fills triangles with smooth edges: each row has fragments of their own where the triangle covers pixels in part, and
// one span between them.
#include "glcore/glcore.h"
#include "swrast/swrast.h"
#include "swrast/triangle_setup.h"

// Doubles: of a thin triangle's edges, floats would find every place inside.
struct Point {
    double x, y;
};

// Tells on which side of an edge the triangle lies.
struct EdgeFunction {
    double a, b, c;
    bool inside;  // the sign that the third corner has

    EdgeFunction(Point p, Point q, Point third) {
        if (q.y < p.y || (q.y == p.y && q.x < p.x)) {
            std::swap(p, q);  // triangles that share the edge find the same
        }
        a = p.y - q.y;
        b = q.x - p.x;
        c = (q.y - p.y) * p.x - (q.x - p.x) * p.y;
        inside = IsPositive(third);
    }
    bool IsPositive(Point at) const { return a * at.x + b * at.y + c > 0; }
    bool HasInside(Point at) const { return IsPositive(at) == inside; }
};

// What of a pixel is covered, and where the middle of that lies.
struct Coverage {
    float part;
    float x, y;
};

class SmoothFiller {
public:
    SmoothFiller(TriangleSetup& setup, const Point corners[3])
        : setup(setup),
          context(setup.context),
          span(context->raster.span),
          corners{corners[0], corners[1], corners[2]},
          edges{{corners[0], corners[1], corners[2]},
                {corners[1], corners[2], corners[0]},
                {corners[2], corners[0], corners[1]}},
          gridSize(context->state.hint.polygonSmooth == GL_NICEST ? 8 : 4) {}
    void Fill();

private:
    struct Extent {
        int first, last;
    };
    Extent FindColumns(int row) const;
    Coverage Cover(int x, int y) const;
    bool DrawFringe(int x, int y);
    void FillRow(int row);

    TriangleSetup& setup;
    GLContext* context;
    SpanState& span;
    const Point corners[3];
    const EdgeFunction edges[3];
    const int gridSize;  // samples along a pixel's side
};

// The pixels that a row of the triangle touches.
SmoothFiller::Extent SmoothFiller::FindColumns(int row) const {
    double least = INFINITY, most = -INFINITY;
    for (int i = 0; i < 3; ++i) {
        Point p = corners[i], q = corners[(i + 1) % 3];
        if (q.y < p.y) {
            std::swap(p, q);
        }
        if (q.y < row || p.y > row + 1) {
            continue;
        }
        const double slope = p.y == q.y ? 0 : (q.x - p.x) / (q.y - p.y);
        const double from = p.y < row ? p.x + (row - p.y) * slope : p.x;
        const double to = q.y > row + 1 ? p.x + (row + 1 - p.y) * slope : q.x;
        least = std::min({least, from, to});
        most = std::max({most, from, to});
    }
    const Box box = context->window.Biased(context->window.clipBox);
    return {std::max(Truncate<int>(std::floor(least)), box.x0), std::min(Truncate<int>(std::floor(most)), box.x1 - 1)};
}

Coverage SmoothFiller::Cover(int x, int y) const {
    const double spacing = 1.0 / gridSize;
    Point low = {INFINITY, INFINITY}, high = {-INFINITY, -INFINITY};
    int count = 0;
    for (int row = 0; row < gridSize; ++row) {
        for (int column = 0; column < gridSize; ++column) {
            const Point at = {x + (column + 0.5) * spacing, y + (row + 0.5) * spacing};
            if (edges[0].HasInside(at) && edges[1].HasInside(at) && edges[2].HasInside(at)) {
                ++count;
                low = {std::min(low.x, at.x), std::min(low.y, at.y)};
                high = {std::max(high.x, at.x), std::max(high.y, at.y)};
            }
        }
    }
    return {float(count) / float(gridSize * gridSize), float((low.x + high.x) / 2), float((low.y + high.y) / 2)};
}

// Draws a pixel that is covered in part. False: the whole of it is covered, and nothing drawn.
bool SmoothFiller::DrawFringe(int x, int y) {
    const Coverage coverage = Cover(x, y);
    if (coverage.part == 1) {
        return false;
    }
    const bool stippled = HasMode(context, RMF_POLYGON_STIPPLE) && !(StippleFrom(context, x, y) >> 31);
    if (coverage.part == 0 || stippled) {
        return true;
    }
    setup.SetStart(*setup.top, coverage.x + 0.5f, coverage.y + 0.5f);
    Fragment fragment = {.x = x, .y = y, .z = ClampDepth(span.z)};
    std::copy_n(span.start.color, 4, fragment.color);
    if (HasMode(context, RMF_TEXTURE)) {
        TextureFragments(context, &fragment.color, 1, span.start.texCoord, &span);
        AddSecondary(context, span.start.secondary, fragment.color);
    }
    if (FindFogMethod(context) >= FogMethod::Factors) {
        FogBufferColor(context, fragment.color, span.start.Fog());
    }
    CoverFragment(context, fragment.color, coverage.part);
    context->raster.procs.storeFragment(context->buffers.draw, &fragment);
    return true;
}

void SmoothFiller::FillRow(int row) {
    auto [first, last] = FindColumns(row);
    while (first <= last && DrawFringe(first, row)) {
        ++first;
    }
    while (first < last && DrawFringe(last, row)) {
        --last;
    }
    if (first <= last) {
        setup.StartSpan(*setup.top, first, row);
        span.x = first;
        span.y = row;
        span.length = last - first + 1;
        context->raster.procs.span.run(context);
    }
}

void SmoothFiller::Fill() {
    const Box box = context->window.Biased(context->window.clipBox);
    const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y});
    const int end = std::min(int(std::floor(bottom)) + 1, box.y1);
    for (int row = std::max(int(std::floor(top)), box.y0); row < end; ++row) {
        FillRow(row);
    }
}

void SwFillTriangleAntialiased(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    TriangleSetup setup(context);
    if (!setup.Place(a, b, c)) {
        return;
    }
    const double grid = 1 << context->limits.subpixelBits;
    Point corners[3];
    for (int i = 0; i < 3; ++i) {
        const Corner& corner = setup.corners[i];
        corners[i] = {std::trunc((corner.x - 0.5) * grid) / grid, std::trunc((corner.y - 0.5) * grid) / grid};
    }
    const Point p = {corners[0].x - corners[2].x, corners[0].y - corners[2].y};
    const Point q = {corners[1].x - corners[2].x, corners[1].y - corners[2].y};
    if (p.x * q.y != p.y * q.x) {
        setup.Interpolate(a, b, c);
        SmoothFiller(setup, corners).Fill();
    }
}
