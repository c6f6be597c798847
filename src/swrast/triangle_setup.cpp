#include "swrast/triangle_setup.h"

#include "glcore/glcore.h"
#include "swrast/color_words.h"

bool TriangleSetup::Place(const Vertex* a, const Vertex* b, const Vertex* c) {
    if (!PlaceCorner(context, a, corners[0]) || !PlaceCorner(context, b, corners[1]) ||
        !PlaceCorner(context, c, corners[2])) {
        return false;
    }
    for (Corner& corner : corners) {
        corner.x += 0.5f;
        corner.y += 0.5f + RowNudge(context->window) + CentreRise(context);
    }
    // Of two at one height the later one comes first.
    top = &corners[0];
    middle = &corners[1];
    bottom = &corners[2];
    auto sort = [](const Corner*& upper, const Corner*& lower) {
        if (lower->y < upper->y || (lower->y == upper->y && lower > upper)) {
            std::swap(upper, lower);
        }
    };
    sort(top, middle);
    sort(middle, bottom);
    sort(top, middle);
    return true;
}

// The sides from the bottom corner, divided by the area: they turn differences of a value into its slopes.
struct CrossFactors {
    float topX, topY, middleX, middleY;
};

static Quad SlopeX(const CrossFactors& factors, Quad top, Quad middle) {
    return top * factors.middleY - middle * factors.topY;
}
static Quad SlopeY(const CrossFactors& factors, Quad top, Quad middle) {
    return middle * factors.topX - top * factors.middleX;
}

static void FindSlopes(const TriangleSetup& setup, const CrossFactors& factors, SpanState& span, int quad) {
    const Quad bottom = QuadAt(setup.bottom->values, quad);
    const Quad top = QuadAt(setup.top->values, quad) - bottom, middle = QuadAt(setup.middle->values, quad) - bottom;
    QuadAt(span.step, quad) = SlopeX(factors, top, middle);
    QuadAt(span.rowStep, quad) = SlopeY(factors, top, middle);
}

void TriangleSetup::Interpolate(const Vertex* a, const Vertex* b, const Vertex* c) {
    const float topX = top->x - bottom->x, topY = top->y - bottom->y;
    const float middleX = middle->x - bottom->x, middleY = middle->y - bottom->y;
    // Doubles hold the area of any sliver, and depths as the chip finds them for the same triangle.
    const double area = double(middleY) * topX - double(topY) * middleX, exactInverse = area == 0 ? 0 : 1 / area;
    const auto inverse = float(exactInverse);
    const CrossFactors factors = {topX * inverse, topY * inverse, middleX * inverse, middleY * inverse};
    longEdgeLeft = area >= 0;

    SpanState& span = context->raster.span;
    if (varying.first < varying.end) {
        FillCornerValues(context, a, a->colors, corners[0]);
        FillCornerValues(context, b, b->colors, corners[1]);
        FillCornerValues(context, c, c->colors, corners[2]);
        for (int i = varying.first; i < varying.end; ++i) {
            FindSlopes(*this, factors, span, i);
        }
    }
    if (!HasMode(context, RMF_INTERP_COLOR)) {
        BufferColor(context, context->geometry.provoking->colors, span.start.color);
        span.flatPixel = PackPixel(*context->buffers.draw, span.start.color);
    }
    const double topZ = top->z - bottom->z, middleZ = middle->z - bottom->z;
    span.zStep = (topZ * middleY - middleZ * topY) * exactInverse;
    zDy = (middleZ * topX - topZ * middleX) * exactInverse;
    span.colorBuffer = context->buffers.draw;
}

void TriangleSetup::SetStart(const Corner& from, float x, float y) {
    const float dx = x - from.x, dy = y - from.y;
    SpanState& span = context->raster.span;
    for (int i = varying.first; i < varying.end; ++i) {
        QuadAt(span.start, i) = QuadAt(from.values, i) + dx * QuadAt(span.step, i) + dy * QuadAt(span.rowStep, i);
    }
    span.z = from.z + dx * span.zStep + dy * zDy;
}

void TriangleSetup::StartSpan(const Corner& from, int x, int y) {
    SetStart(from, float(x) + 1, float(y) + 1);
    AddressSpan(context, x, y);
}
