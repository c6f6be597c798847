// The runners of line runs, and the stages that follow a line's path.
#include "swrast/color_words.h"
#include "swrast/runners.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"

// ---- Runners -------------------------------------------------------------------------------------------------------

template <bool FrontAndBack> static void RunRow(GLContext* context, Coverage coverage) {
    // Needs the stages before wideStart to have run already. With two buffers, the stages up to
    // bufferStart run once and the rest once per buffer; with one, they all run in a single pass
    // into the buffer the caller has set.
    const LineProcList& list = context->raster.procs.lineRun;
    if (FrontAndBack) {
        RunBufferStages(context, list, RunStages(context, list, list.wideStart, list.bufferStart, coverage));
    } else {
        RunStages(context, list, list.wideStart, list.count, coverage);
    }
}

// Stipple is the same across the line: the stages behind it see each row of its width.
template <bool FrontAndBack> static void RunWide(GLContext* context) {
    const LineProcList& list = context->raster.procs.lineRun;
    SpanState& span = context->raster.span;
    // Stages before wideStart run once for the whole line. Repeated for each row, the stipple
    // would advance its counters once per row and the rows would show different patterns.
    const Coverage coverage = RunStages(context, list, 0, list.wideStart, Coverage::Whole);
    if (coverage == Coverage::Nothing) {
        return;
    }
    uint32_t mask[MaxSpan / 32];
    // A row's stages may clear bits, as clipping does where only that row leaves the window. Each
    // row therefore starts again from this copy, or it would inherit the gaps of the row before.
    std::copy_n(span.maskWords, MaxSpan / 32, mask);
    for (int row = 0; row < context->raster.line.rows; ++row) {
        std::copy_n(mask, MaxSpan / 32, span.maskWords);
        RunRow<FrontAndBack>(context, coverage);
        // The next row lies one pixel further on the minor axis. The start of the path can be
        // moved alone because cursors step their own copies of position and error.
        ++(context->raster.line.alongY ? span.x : span.y);
    }
}

void RunLineProcs(GLContext* context) {
    const LineProcList& list = context->raster.procs.lineRun;
    // The stores read colorBuffer from the span, so it must be set before the stages run.
    context->raster.span.colorBuffer = context->buffers.draw;
    RunStages(context, list, 0, list.count, Coverage::Whole);
}

void RunLineProcsFrontAndBack(GLContext* context) {
    const LineProcList& list = context->raster.procs.lineRun;
    // RunBufferStages sets colorBuffer for each pass, so stages before bufferStart must not rely
    // on it.
    RunBufferStages(context, list, RunStages(context, list, 0, list.bufferStart, Coverage::Whole));
}

void RunWideLineProcs(GLContext* context) {
    context->raster.span.colorBuffer = context->buffers.draw;
    RunWide<false>(context);
}

void RunWideLineProcsFrontAndBack(GLContext* context) {
    RunWide<true>(context);
}

// ---- Which pixels are drawn ----------------------------------------------------------------------------------------

static bool StippleRun(GLContext* context) {
    // The counters live in the context and outlast the run, so a following segment can take up the
    // pattern where this one ended. With a repeat of 2, fragments 0 and 1 use bit 0, fragments 2
    // and 3 bit 1, and bit 15 is followed by bit 0.
    const LineState& state = context->state.line;
    LineRunState& line = context->raster.line;
    return TestRun<false>(context->raster.span, ColumnCursor(), [&](ColumnCursor, int) {
        const bool on = state.stipplePattern >> line.stippleBit & 1;
        if (++line.stippleRepeat >= state.stippleRepeat) {
            line.stippleRepeat = 0;
            line.stippleBit = (line.stippleBit + 1) & 15;
        }
        return on;
    });
}
// It must see every fragment, as a masked walk skips dropped ones and would leave the counters
// behind. Nothing before it can drop fragments, so the masked list needs only Nop.
const StagePair StippleLineRun = {StippleRun, Nop};  // always the first stage

// Finds the last pixel without walking the run, which must hold at least one fragment. Neither
// coordinate ever turns back along a line, so with both ends in the box the pixels between are in
// it too.
static bool HasBothEnds(const GLContext* context, const Box& box) {
    const SpanState& span = context->raster.span;
    const LineRunState& line = context->raster.line;
    const uint32_t steps = uint32_t(span.length - 1);
    const bool backwards = (line.alongY ? line.xStep : line.yStep)[1] < 0;
    // The error is a 31-bit fraction, so the whole part of the distance walked counts the carries.
    // With error 0, errorStep 0x40000000 and 3 steps, walked is 0xC0000000: one carry and two
    // plain steps. Going backwards a carry happens on falling below zero, hence the negated step
    // and the complement of the error. 64 bits keep the product from overflowing.
    const uint64_t walked = backwards ? uint64_t(0 - line.errorStep) * steps + (0x7FFFFFFF - line.error)
                                      : uint64_t(line.errorStep) * steps + line.error;
    const int carries = int(walked >> 31), others = int(steps) - carries;
    return box.Contains(span.x, span.y) && box.Contains(span.x + carries * line.xStep[1] + others * line.xStep[0],
                                                        span.y + carries * line.yStep[1] + others * line.yStep[0]);
}

template <bool Masked> static bool ClipRun(GLContext* context) {
    const Box box = context->window.Biased(context->window.clipBox);
    // False means that nothing was dropped in the plain list and that something is left in the
    // masked one, so a line wholly inside skips the walk in both.
    return !HasBothEnds(context, box) &&
           TestRun<Masked>(context->raster.span, LineCursor(context),
                           [=](const LineCursor& at, int) { return box.Contains(at.x, at.y); });
}
const StagePair ClipLineRun = {ClipRun<false>, ClipRun<true>};

// ---- Smooth lines --------------------------------------------------------------------------------------------------

struct CoverageCursor : LineCursor {
    float along, across;

    explicit CoverageCursor(const GLContext* context) : LineCursor(context), along(line.along), across(line.across) {}
    // Hides the base's Step, which isn't virtual; TestRun calls this one because it takes the
    // cursor's exact type. The carry picks the step that matches the pixel's move, keeping both
    // distances in line with x and y.
    void Step() {
        const bool carry = LineCursor::Step();
        along += line.alongStep[carry];
        across += line.acrossStep[carry];
    }
};

// The pattern at a distance along the line, blended between the two pixels that it lies on.
static float StippleCoverage(const GLContext* context, float along) {
    const LineState& state = context->state.line;
    // The clamp keeps the position from falling below the counters' place at the start, so it is
    // never negative and the casts below round down. Position 2.25 with a repeat of 1 takes 0.75
    // of bit 2 and 0.25 of bit 3.
    const float position = std::max(along, 0.5f) + context->raster.line.stippleStart;
    const float pixel = std::floor(position), part = position - pixel;
    auto bitAt = [&](float at) {
        return float(state.stipplePattern >> (int(at / float(state.stippleRepeat)) & 15) & 1);
    };
    return (1 - part) * bitAt(pixel) + part * bitAt(pixel + 1);
}

static float CoverLine(const GLContext* context, float along, float across) {
    const LineRunState& line = context->raster.line;
    const float halfWidth = context->state.line.quantizedWidth * 0.5f - 0.5f;
    // Fades over one pixel at each edge: at width 3, a centre 1 pixel from the middle gets 1, one
    // at 1.5 gets 0.5 and one at 2 gets 0.
    const float width = std::min(1.0f, halfWidth + 1 - std::fabs(across));
    const float start = std::min(1.0f, along + 0.5f), end = std::min(1.0f, line.length + 0.5f - along);
    // Each factor is tested by itself, since two negative ones would multiply to a positive
    // coverage.
    return width > 0 && start > 0 && end > 0 ? width * start * end : 0;
}

template <bool Masked> static bool CoverRun(GLContext* context) {
    const bool stippled = context->validation.rasterModes & RMF_LINE_STIPPLE;
    SpanState& span = context->raster.span;
    return TestRun<Masked>(span, CoverageCursor(context), [&](const CoverageCursor& at, int i) {
        float coverage = CoverLine(context, at.along, at.across);
        if (stippled) {
            coverage *= StippleCoverage(context, at.along);
        }
        // Changes the stored colour in place, so a second pass over the same colours would scale
        // alpha twice. A coverage of 0 does no harm here, as the fragment is dropped next.
        CoverFragment(context, span.fragmentColors[i], coverage);
        return coverage > 0;
    });
}
const StagePair CoverLineRunAntialiased = {CoverRun<false>, CoverRun<true>};

// ---- Stores --------------------------------------------------------------------------------------------------------

template <bool Masked> static bool StoreRun(GLContext* context) {
    const SpanState& span = context->raster.span;
    SwColorBuffer* buffer = span.colorBuffer;
    LineCursor at(context);
    for (int i = 0; i < span.length; ++i, at.Step()) {
        if (!Masked || IsLive(span, i)) {
            // Stores one pixel per call, because neighbouring fragments of a line may lie in
            // different rows.
            buffer->store(buffer, at.x, at.y, 1, span.fragmentColors + i);
        }
    }
    // In either list false lets the run go on to the next stage; a store drops nothing.
    return false;
}
const StagePair StoreLineRun = {StoreRun<false>, StoreRun<true>};

struct Index8 {
    using Pixel = uint8_t;
    // The index is in the first component; the others are ignored.
    static Pixel Pack(const SwColorBuffer&, const float color[4], float dither) {
        return Pixel(RoundComponent(color[0] + dither, 0x400000));
    }
};

template <class Word> struct RGB {
    using Pixel = Word;
    static Pixel Pack(const SwColorBuffer& buffer, const float color[4], float dither) {
        return Pixel(PackPixel<sizeof(Word)>(buffer, color, dither));
    }
};

// A line's cursor that keeps to the pixels of a buffer.
struct PixelCursor : LineCursor {
    uint8_t* pixel;
    int32_t pixelStep[2];

    // Needs a buffer with a record. The base is built first, so x and y are ready for the address.
    PixelCursor(const GLContext* context, const SwColorBuffer& buffer)
        : LineCursor(context), pixel(PixelAddress(context, buffer, x, y)) {
        for (int carry = 0; carry < 2; ++carry) {
            // For a pitch of 1024 and 4 bytes per pixel, a line going right and down steps by 4
            // bytes without a carry and by 1028 with one.
            pixelStep[carry] = ByteStep(buffer, line.xStep[carry], line.yStep[carry]);
        }
    }
    void Step() { pixel += pixelStep[LineCursor::Step()]; }
};

enum class Shading { Varies, Flat, Dithered };

// For fragments that replace whole pixels.
template <class Format, Shading Kind, bool Masked> static bool StoreDirect(GLContext* context) {
    const SpanState& span = context->raster.span;
    const SwColorBuffer buffer = *span.colorBuffer;  // a copy, which the pixels can't change
    // Flat runs use this value throughout, even when the mask drops fragment 0, so that colour
    // must be filled in regardless.
    auto pixel = Format::Pack(buffer, span.fragmentColors[0], 0);
    PixelCursor at(context, buffer);
    for (int i = 0; i < span.length; ++i, at.Step()) {
        if (Masked && !IsLive(span, i)) {
            // The loop's own step still runs, so dropped fragments keep the cursor in place.
            continue;
        }
        if (Kind != Shading::Flat) {
            // The offset depends on the window position, which is why the cursor keeps x and y as
            // well as the address.
            const float dither = Kind == Shading::Dithered ? DitherOffset(at.x, at.y) : 0;
            pixel = Format::Pack(buffer, span.fragmentColors[i], dither);
        }
        memcpy(at.pixel, &pixel, sizeof pixel);
    }
    return false;
}
template <class Format, Shading Kind>
constexpr StagePair Direct = {StoreDirect<Format, Kind, false>, StoreDirect<Format, Kind, true>};

const StagePair StoreLineRunIndex8 = Direct<Index8, Shading::Varies>;
const StagePair StoreLineRunIndex8Flat = Direct<Index8, Shading::Flat>;
const StagePair StoreLineRunIndex8Dither = Direct<Index8, Shading::Dithered>;
const StagePair StoreLineRunRGB16 = Direct<RGB<uint16_t>, Shading::Varies>;
const StagePair StoreLineRunRGB16Flat = Direct<RGB<uint16_t>, Shading::Flat>;
const StagePair StoreLineRunRGB16Dither = Direct<RGB<uint16_t>, Shading::Dithered>;
const StagePair StoreLineRunRGB32 = Direct<RGB<uint32_t>, Shading::Varies>;
const StagePair StoreLineRunRGB32Flat = Direct<RGB<uint32_t>, Shading::Flat>;
