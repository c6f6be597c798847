// Fills triangles row by row.
#include "glcore/glcore.h"
#include "swrast/fill_row.h"
#include "swrast/swrast.h"
#include "swrast/triangle_setup.h"

// The x of an edge, row by row; its fraction counts in units of 2^-31.
struct EdgeWalker {
    int32_t x;
    uint32_t fraction, fractionStep;
    int32_t xStep[2];  // without a carry out of the fraction, and with one

    // Answers whether the fraction carried over.
    bool Step() {
        fraction += fractionStep;
        const bool carry = fraction >> 31;
        fraction &= 0x7FFFFFFF;
        x += xStep[carry];
        return carry;
    }
};

static int Floor(double value) {
    const int towardsZero = int(value);
    return towardsZero - (towardsZero > value);
}

// A pixel whose centre lies on an edge belongs to the triangle on its left, but the chip gives it to the one on its
// right. This moves edges off the centres, further than the rounding of their fractions.
static double EdgeNudge(const GLContext* context) {
    return DrawsBesideChip(context) ? -0x1p-20 : 0x1p-20;
}

// An edge at the centre of a row that it crosses. Triangles that share it walk it alike, from its upper end: each pixel
// along it belongs to one of them.
static EdgeWalker StartEdge(const Corner& from, const Corner& to, int row, double nudge) {
    constexpr double one = 0x80000000;
    const double slope = double(from.x - to.x) / (from.y - to.y);
    const double x = from.x + (row + 1 - from.y) * slope + nudge;
    EdgeWalker edge;
    edge.x = Floor(x);
    edge.fraction = uint32_t(int32_t((x - edge.x) * one));
    edge.xStep[0] = int(slope);
    edge.xStep[1] = edge.xStep[0] + (slope < 0 ? -1 : 1);
    edge.fractionStep = uint32_t(int32_t((slope - edge.xStep[0]) * one));
    return edge;
}

// What one row adds to the start of the span.
struct RowStep {
    SpanValues values;
    double z;
    int32_t depthBytes, stencilBytes;
};

class Filler {
public:
    explicit Filler(TriangleSetup& setup)
        : setup(setup), context(setup.context), span(context->raster.span), edgeNudge(EdgeNudge(context)) {}
    void Fill();

private:
    void StartLeft(const Corner& from, const Corner& to, int row);
    void FillPart(int row, int end);
    // Calls draw(x, y, length) for each span. Uniform ones differ in nothing but their place.
    template <bool Uniform, class DrawSpan> void FillRows(int row, int end, DrawSpan draw);
    template <class Pixel> void FillSolid(int row, int end);
    void StepStart(const RowStep& step);

    TriangleSetup& setup;
    GLContext* context;
    SpanState& span;
    const double edgeNudge;
    EdgeWalker left, right;
    RowStep rowStep[2];  // as the left edge steps without and with a carry
};

void Filler::StartLeft(const Corner& from, const Corner& to, int row) {
    left = StartEdge(from, to, row, edgeNudge);
    setup.StartSpan(from, left.x, row);
    const BufferState& buffers = context->buffers;
    for (int carry = 0; carry < 2; ++carry) {
        const int columns = left.xStep[carry];
        RowStep& step = rowStep[carry];
        for (int i = setup.varying.first; i < setup.varying.end; ++i) {
            QuadAt(step.values, i) = float(columns) * QuadAt(span.step, i) + QuadAt(span.rowStep, i);
        }
        step.z = columns * span.zStep + setup.zDy;
        step.depthBytes = HasMode(context, RMF_DEPTH) ? ByteStep(buffers.depth, columns, 1) : 0;
        step.stencilBytes = HasMode(context, RMF_STENCIL) ? ByteStep(buffers.stencil, columns, 1) : 0;
    }
}

inline void Filler::StepStart(const RowStep& step) {
    for (int i = setup.varying.first; i < setup.varying.end; ++i) {
        QuadAt(span.start, i) += QuadAt(step.values, i);
    }
    span.z += step.z;
    span.depthAddress += step.depthBytes;
    span.stencilAddress += step.stencilBytes;
}

template <bool Uniform, class DrawSpan> void Filler::FillRows(int row, int end, DrawSpan draw) {
    const Box box = context->window.Biased(context->window.clipBox);
    const auto visibleRows = unsigned(box.y1 - box.y0);
    EdgeWalker from = left, to = right;
    for (; row < end; ++row) {
        const int length = to.x - from.x;
        if (length > 0 && unsigned(row - box.y0) < visibleRows) {
            draw(from.x, row, length);
        }
        to.Step();
        const bool carry = from.Step();
        if (!Uniform) {
            StepStart(rowStep[carry]);
        }
    }
    left = from;
    right = to;
}

// One pixel everywhere: without a call for each row.
template <class Pixel> void Filler::FillSolid(int row, int end) {
    const BufferRecord& record = *span.colorBuffer->record;
    const int originX = context->window.originX, originY = context->window.originY;
    const auto pixel = Pixel(span.flatPixel);
    FillRows<true>(row, end, [=, address = record.address, pitch = record.pitchBytes](int x, int y, int length) {
        FillRow(reinterpret_cast<Pixel*>(address + (y - originY) * pitch) + (x - originX), length, pixel);
    });
}

void Filler::FillPart(int row, int end) {
    const ContextProc& run = context->raster.procs.span.run;  // the first span may choose another
    auto runSpan = [&](int x, int y, int length) {
        span.x = x;
        span.y = y;
        span.length = length;
        run(context);
    };
    if (run == StoreSpanFlat32.run) {
        FillSolid<uint32_t>(row, end);
    } else if (run == StoreSpanFlat16.run) {
        FillSolid<uint16_t>(row, end);
    } else {
        FillRows<false>(row, end, runSpan);
    }
}

void Filler::Fill() {
    const Corner &top = *setup.top, &middle = *setup.middle, &bottom = *setup.bottom;
    const float nudge = RowNudge(context->window);
    const int firstRow = Floor(top.y - nudge), middleRow = Floor(middle.y - nudge), endRow = Floor(bottom.y - nudge);
    if (firstRow == endRow) {
        return;
    }
    if (setup.longEdgeLeft) {
        StartLeft(top, bottom, firstRow);
    } else {
        right = StartEdge(top, bottom, firstRow, edgeNudge);
    }
    auto fillPart = [&](const Corner& from, const Corner& to, int first, int end) {
        if (first == end) {
            return;
        }
        if (setup.longEdgeLeft) {
            right = StartEdge(from, to, first, edgeNudge);
        } else {
            StartLeft(from, to, first);
        }
        FillPart(first, end);
    };
    fillPart(top, middle, firstRow, middleRow);
    fillPart(middle, bottom, middleRow, endRow);
}

void SwFillTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    TriangleSetup setup(context);
    if (setup.Place(a, b, c)) {
        setup.Interpolate(a, b, c);
        Filler(setup).Fill();
    }
}
