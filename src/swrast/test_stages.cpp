// The depth and stencil tests of spans and line runs. A stencil value is a byte, in a buffer of its own or in a word of
// the depth buffer.
#include "swrast/corners.h"
#include "swrast/swrast.h"

// A line's cursor that also keeps to the elements of the depth and stencil buffers.
struct LineBufferCursor : LineCursor {
    uint8_t *depth, *stencil;
    int32_t depthStep[2], stencilStep[2];

    explicit LineBufferCursor(GLContext* context) : LineCursor(context) {
        AddressSpan(context, x, y);
        depth = context->raster.span.depthAddress;
        stencil = context->raster.span.stencilAddress;
        for (int carry = 0; carry < 2; ++carry) {
            depthStep[carry] = ByteStep(context->buffers.depth, line.xStep[carry], line.yStep[carry]);
            stencilStep[carry] = ByteStep(context->buffers.stencil, line.xStep[carry], line.yStep[carry]);
        }
    }
    void Step() {
        const bool carry = LineCursor::Step();
        depth += depthStep[carry];
        stencil += stencilStep[carry];
    }
};

// Adds the depth as it is stored.
template <class Cursor> struct DepthCursor : Cursor {
    const DepthRangeRecord range;
    int64_t z, groupStep, value, valueStep;
    int32_t left = 32;

    explicit DepthCursor(GLContext* context)
        : Cursor(context),
          range(*static_cast<const DepthRangeRecord*>(context->buffers.depth.record->glData)),
          z(context->raster.span.z),
          groupStep(int64_t(uint64_t(context->raster.span.zStep) * 32)),
          value(z >> range.shift),
          valueStep(context->raster.span.zStep >> range.shift) {}
    uint32_t Stored() const { return uint32_t(std::clamp<int64_t>(value, 0, range.maximum)) + range.bias; }
    void Step() {
        Cursor::Step();
        value = AddFixed(value, valueStep);
        if (--left == 0) {  // the step is cut off: start again from the whole depth
            left = 32;
            z = AddFixed(z, groupStep);
            value = z >> range.shift;
        }
    }
};

template <class Cursor, bool Masked> static bool TestDepth(GLContext* context) {
    const DepthCompareProc passes = context->raster.procs.depthCompare;
    return TestRun<Masked>(context->raster.span, DepthCursor<Cursor>(context),
                           [=](auto& at, int) { return passes(at.Stored(), at.depth); });
}

template <class Cursor, bool Masked> static bool TestStencil(GLContext* context) {
    const SwStencilBuffer& buffer = context->buffers.stencil;
    return TestRun<Masked>(context->raster.span, Cursor(context), [&](auto& at, int) {
        const bool passes = buffer.testTable[*at.stencil];
        if (!passes) {
            *at.stencil = buffer.failTable[*at.stencil];
        }
        return passes;
    });
}

template <class Cursor, bool Masked> static bool TestDepthAfterStencil(GLContext* context) {
    const DepthCompareProc passes = context->raster.procs.depthCompare;
    const SwStencilBuffer& buffer = context->buffers.stencil;
    return TestRun<Masked>(context->raster.span, DepthCursor<Cursor>(context), [&](auto& at, int) {
        const bool pass = passes(at.Stored(), at.depth);
        *at.stencil = (pass ? buffer.depthPassTable : buffer.depthFailTable)[*at.stencil];
        return pass;
    });
}

// There is no depth test: everything passes it.
template <class Cursor, bool Masked> static bool PassStencil(GLContext* context) {
    SpanState& span = context->raster.span;
    const uint8_t* passed = context->buffers.stencil.depthPassTable;
    Cursor at(context);
    for (int i = 0; i < span.length; ++i, at.Step()) {
        if (!Masked || IsLive(span, i)) {
            *at.stencil = passed[*at.stencil];
        }
    }
    return false;
}

const StagePair DepthTestSpan = {TestDepth<SpanCursor, false>, TestDepth<SpanCursor, true>};
const StagePair StencilTestSpan = {TestStencil<SpanCursor, false>, TestStencil<SpanCursor, true>};
const StagePair DepthStencilTestSpan = {TestDepthAfterStencil<SpanCursor, false>,
                                        TestDepthAfterStencil<SpanCursor, true>};
const StagePair StencilPassSpan = {PassStencil<SpanCursor, false>, PassStencil<SpanCursor, true>};

const StagePair DepthTestLineRun = {TestDepth<LineBufferCursor, false>, TestDepth<LineBufferCursor, true>};
const StagePair StencilTestLineRun = {TestStencil<LineBufferCursor, false>, TestStencil<LineBufferCursor, true>};
const StagePair DepthStencilTestLineRun = {TestDepthAfterStencil<LineBufferCursor, false>,
                                           TestDepthAfterStencil<LineBufferCursor, true>};
const StagePair StencilPassLineRun = {PassStencil<LineBufferCursor, false>, PassStencil<LineBufferCursor, true>};
