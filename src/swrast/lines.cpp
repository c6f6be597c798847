// Lines: the path of a segment through the window, its values, and the runs side by side that make up its width.
#include <algorithm>

#include "glcore/glcore.h"
#include "swrast/corners.h"
#include "swrast/swrast.h"

// A segment with its axes named by their part in it: the major one, along which each pixel has one fragment, and the
// other.
struct Segment {
    Corner ends[2];
    float major[2], minor[2];
    bool alongY;
    int direction;  // along the major axis
    float length;   // there
    float slope;    // of the minor coordinate, a pixel further along
    // The distance from the first end to the centre of the run's first pixel, along the major axis.
    float firstOffset;
};

static bool PlaceSegment(const GLContext* context, const Vertex* a, const Vertex* b, Segment& segment) {
    Corner *first = &segment.ends[0], *second = &segment.ends[1];
    if (!PlaceCorner(context, a, *first) || !PlaceCorner(context, b, *second)) {
        return false;
    }
    const float dx = second->x - first->x, dy = second->y - first->y;
    if (dx == 0 && dy == 0) {
        return false;
    }
    segment.alongY = std::fabs(dx) <= std::fabs(dy);
    for (int i = 0; i < 2; ++i) {
        const Corner& end = segment.ends[i];
        segment.major[i] = segment.alongY ? end.y : end.x;
        segment.minor[i] = segment.alongY ? end.x : end.y;
    }
    const float major = segment.alongY ? dy : dx, minor = segment.alongY ? dx : dy;
    segment.direction = major > 0 ? 1 : -1;
    segment.length = std::fabs(major);
    segment.slope = minor / segment.length;
    return true;
}

// Starts a run at a pixel of the major axis and a place on the other.
static void StartRun(GLContext* context, const Segment& segment, int major, float minor) {
    constexpr float one = 0x80000000;
    SpanState& span = context->raster.span;
    LineRunState& line = context->raster.line;
    const int pixel = int(std::floor(minor)), across = segment.slope > 0 ? 1 : -1;
    line.error = std::min(uint32_t((minor - float(pixel)) * one), 0x7FFFFFFFu);
    line.errorStep = uint32_t(int64_t(segment.slope * one));
    line.alongY = segment.alongY;
    (segment.alongY ? span.y : span.x) = major;
    (segment.alongY ? span.x : span.y) = pixel;
    int32_t(&majorStep)[2] = segment.alongY ? line.yStep : line.xStep;
    int32_t(&minorStep)[2] = segment.alongY ? line.xStep : line.yStep;
    majorStep[0] = majorStep[1] = segment.direction;
    minorStep[0] = 0;
    minorStep[1] = across;
}

// ---- Values --------------------------------------------------------------------------------------------------------

static void Interpolate(GLContext* context, Segment& segment, const Vertex* a, const Vertex* b) {
    SpanState& span = context->raster.span;
    auto& [first, second] = segment.ends;
    const VaryingQuads varying(context);
    if (varying.first < varying.end) {
        const Vertex* firstColor = HasMode(context, RMF_SMOOTH) ? a : b;
        FillCornerValues(context, a, firstColor->colors, first);
        FillCornerValues(context, b, b->colors, second);
    }
    const float inverse = 1 / segment.length, offset = segment.firstOffset;
    for (int i = varying.first; i < varying.end; ++i) {
        const Quad step = (QuadAt(second.values, i) - QuadAt(first.values, i)) * inverse;
        QuadAt(span.step, i) = step;
        QuadAt(span.rowStep, i) = Quad{};
        QuadAt(span.start, i) = QuadAt(first.values, i) + step * (i == ColorQuad ? 0 : offset);
    }
    if (!HasMode(context, RMF_INTERP_COLOR)) {
        BufferColor(context, b->colors, span.start.color);
    }
    span.zStep = (second.z - first.z) / segment.length;
    const float rise = RowNudge(context->window) + CentreRise(context);
    span.z = first.z + span.zStep * (segment.alongY ? offset - rise * float(segment.direction) : offset);
}

static void StartStipple(GLContext* context) {
    if (HasMode(context, RMF_LINE_STIPPLE) && !context->geometry.lineStarted) {
        context->geometry.lineStarted = true;
        context->raster.line.stippleBit = context->raster.line.stippleRepeat = 0;
    }
}

// ---- Lines of whole pixels -----------------------------------------------------------------------------------------

// A coordinate as the nearest centre of a pixel and the way from there.
struct NearestCenter {
    int pixel;
    float offset;

    explicit NearestCenter(float value)
        : pixel(int(std::lrint(value + 0.5f)) - 1), offset(value + 0.5f - float(pixel + 1)) {}
};

// The first pixel whose diamond a segment leaves, or that ends it.
static int FindDiamondExit(const Segment& segment, int end) {
    const NearestCenter major(segment.major[end]), minor(segment.minor[end]);
    const bool beyond = float(segment.direction) * major.offset + std::fabs(minor.offset) > 0.5f;
    return major.pixel + (beyond ? segment.direction : 0);
}

void SwRenderLine(GLContext* context, Vertex* a, Vertex* b) {
    Segment segment;
    if (!PlaceSegment(context, a, b, segment)) {
        return;
    }
    const int first = FindDiamondExit(segment, 0), end = FindDiamondExit(segment, 1);
    const int count = (end - first) * segment.direction;
    if (count <= 0) {
        return;
    }
    const int width = context->state.line.integerWidth;
    segment.firstOffset = (float(first) + 0.5f - segment.major[0]) * float(segment.direction);
    const float middle = segment.minor[0] + segment.firstOffset * segment.slope;
    StartRun(context, segment, first, middle + 0.5f - float(width) / 2);
    Interpolate(context, segment, a, b);
    StartStipple(context);
    context->raster.span.length = count;
    context->raster.line.rows = width;
    context->raster.procs.lineRun.run(context);
}

// ---- Smooth lines --------------------------------------------------------------------------------------------------

// Moves the start of a run along the line.
static void MoveStart(GLContext* context, int direction) {
    SpanState& span = context->raster.span;
    LineRunState& line = context->raster.line;
    line.error += direction > 0 ? line.errorStep : 0 - line.errorStep;
    const bool carry = line.error >> 31;
    line.error &= 0x7FFFFFFF;
    span.x += direction * line.xStep[carry];
    span.y += direction * line.yStep[carry];
    line.along += float(direction) * line.alongStep[carry];
    line.across += float(direction) * line.acrossStep[carry];
}

// The pattern goes on behind a smooth segment as if it had a fragment for each pixel of its length.
static void AdvanceStipple(GLContext* context, float length) {
    const int repeat = context->state.line.stippleRepeat;
    LineRunState& line = context->raster.line;
    const int position = line.stippleBit * repeat + line.stippleRepeat + int(std::ceil(length));
    line.stippleBit = position / repeat % 16;
    line.stippleRepeat = position % repeat;
}

bool PlaceInStipple(GLContext* context, const Vertex* a, const Vertex* b, float places[2]) {
    Segment segment;
    if (!PlaceSegment(context, a, b, segment)) {
        return false;
    }
    const int first = FindDiamondExit(segment, 0), end = FindDiamondExit(segment, 1);
    const int count = std::max((end - first) * segment.direction, 0);
    StartStipple(context);
    const LineRunState& line = context->raster.line;
    const auto repeat = float(context->state.line.stippleRepeat);
    // A single pixel has a single place: its centre may lie beyond the ends. The chip may find one where none is here.
    const bool isLong = count > 1;
    const float offset = isLong ? (float(first) + 0.5f - segment.major[0]) * float(segment.direction) : 0;
    const float start = float(line.stippleBit) * repeat + float(line.stippleRepeat) + 0.5f - offset;
    places[0] = start / (16 * repeat);
    places[1] = (start + (isLong ? segment.length : 0)) / (16 * repeat);
    AdvanceStipple(context, float(count));
    return true;
}

void SwRenderLineAntialiased(GLContext* context, Vertex* a, Vertex* b) {
    Segment segment;
    if (!PlaceSegment(context, a, b, segment)) {
        return;
    }
    const auto& [from, to] = segment.ends;
    const float length = std::hypot(to.x - from.x, to.y - from.y);
    const float ux = (to.x - from.x) / length, uy = (to.y - from.y) / length;
    const int first = int(std::floor(segment.major[0]));
    segment.firstOffset = (float(first) + 0.5f - segment.major[0]) * float(segment.direction);
    const float height = std::ceil(context->state.line.quantizedWidth * length / segment.length);
    StartRun(context, segment, first, segment.minor[0] + segment.firstOffset * segment.slope - height / 2);
    Interpolate(context, segment, a, b);
    StartStipple(context);

    SpanState& span = context->raster.span;
    LineRunState& line = context->raster.line;
    for (int carry = 0; carry < 2; ++carry) {
        const auto x = float(line.xStep[carry]), y = float(line.yStep[carry]);
        line.alongStep[carry] = x * ux + y * uy;
        line.acrossStep[carry] = y * ux - x * uy;
    }
    const float x = float(span.x) + 0.5f - from.x, y = float(span.y) + 0.5f - from.y;
    line.along = x * ux + y * uy;
    line.across = y * ux - x * uy;
    line.length = length;
    line.stippleStart = float(line.stippleBit * context->state.line.stippleRepeat + line.stippleRepeat) - 0.5f;
    for (int rows = int(height) + 1; rows > 0; --rows) {
        while (line.along > -0.5f) {
            MoveStart(context, -1);
        }
        while (line.along <= -0.5f) {
            MoveStart(context, 1);
        }
        span.length = int(std::ceil(segment.length)) + 1;
        context->raster.procs.lineRun.run(context);
        (segment.alongY ? span.x : span.y) += 1;
        line.along += segment.alongY ? ux : uy;
        line.across += segment.alongY ? -uy : ux;
    }
    if (HasMode(context, RMF_LINE_STIPPLE)) {
        AdvanceStipple(context, length);
    }
}
