// The depth and stencil tests of spans and line runs. A stencil value is a byte, in a buffer of its own or in a word of
// the depth buffer.
#include "swrast/corners.h"
#include "swrast/depth_words.h"
#include "swrast/swrast.h"

// A line's cursor that also keeps to the elements of the depth and stencil buffers.
struct LineBufferCursor : LineCursor {
    uint8_t *depth, *stencil;
    int32_t depthStep[2] = {}, stencilStep[2] = {};  // 0 for a buffer that isn't tested

    explicit LineBufferCursor(GLContext* context) : LineCursor(context) {
        AddressSpan(context, x, y);
        depth = context->raster.span.depthAddress;
        stencil = context->raster.span.stencilAddress;
        for (int carry = 0; carry < 2; ++carry) {
            if (depth) {
                depthStep[carry] = ByteStep(context->buffers.depth, line.xStep[carry], line.yStep[carry]);
            }
            if (stencil) {
                stencilStep[carry] = ByteStep(context->buffers.stencil, line.xStep[carry], line.yStep[carry]);
            }
        }
    }
    void Step() {
        const bool carry = LineCursor::Step();
        depth += depthStep[carry];
        stencil += stencilStep[carry];
    }
};

// The depths of a run as a buffer of fractions holds them. Their step is cut off, so each 32 fragments start again from
// the whole depth.
class FractionSteps {
public:
    FractionSteps(const SpanState& span, DepthWords words)
        : shift(DepthShift(words)),
          farthest(LargestZ(words) >> shift),
          z(span.z),
          groupStep(int64_t(uint64_t(span.zStep) * 32)),
          value(z >> shift),
          step(span.zStep >> shift) {}
    uint32_t Stored() const { return uint32_t(std::clamp<int64_t>(value, 0, farthest)); }
    void Step() {
        value = AddFixed(value, step);
        if (--left == 0) {
            left = 32;
            z = AddFixed(z, groupStep);
            value = z >> shift;
        }
    }

private:
    int shift;
    uint32_t farthest;
    int64_t z, groupStep, value, step;
    int left = 32;
};

// The same of a buffer of floats.
class FloatSteps {
public:
    FloatSteps(const SpanState& span, DepthWords words) : words(words), z(span.z), step(span.zStep) {}
    uint32_t Stored() const { return StoredDepth(words, ClampDepth(z)); }
    void Step() { z = AddFixed(z, step); }

private:
    DepthWords words;
    int64_t z, step;
};

template <class Cursor, class Steps> struct DepthCursor : Cursor {
    Steps z;

    explicit DepthCursor(GLContext* context) : Cursor(context), z(context->raster.span, context->buffers.depth.words) {}
    void Step() {
        Cursor::Step();
        z.Step();
    }
};

// Keeps the fragments for which keep(cursor, passed) is true.
template <class Cursor, bool Masked, class Keep> static bool TestDepths(GLContext* context, Keep keep) {
    const DepthCompareProc passes = context->raster.procs.depthCompare;
    auto test = [=](auto& at, int) { return keep(at, passes(at.z.Stored(), at.depth)); };
    SpanState& span = context->raster.span;
    return FloatOf(context->buffers.depth.words).exponentBits
               ? TestRun<Masked>(span, DepthCursor<Cursor, FloatSteps>(context), test)
               : TestRun<Masked>(span, DepthCursor<Cursor, FractionSteps>(context), test);
}

template <class Cursor, bool Masked> static bool TestDepth(GLContext* context) {
    return TestDepths<Cursor, Masked>(context, [](auto&, bool passed) { return passed; });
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
    const SwStencilBuffer& buffer = context->buffers.stencil;
    return TestDepths<Cursor, Masked>(context, [&](auto& at, bool passed) {
        *at.stencil = (passed ? buffer.depthPassTable : buffer.depthFailTable)[*at.stencil];
        return passed;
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
