// The depth and stencil tests of spans and line runs. A stencil value is a byte, in a buffer of its own or in a word of
// the depth buffer.
#include <emmintrin.h>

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

// StoredDepth of four fragments at once.
static __m128i StoredFloats(__m128i z, DepthFloat format) {
    const __m128i lowered = z ^ _mm_set1_epi32(INT32_MIN), least = _mm_set1_epi32(LeastExponent(format) + (32 << 20));
    const __m128d first = _mm_cvtepi32_pd(lowered) + 0x1p31;
    const __m128d second = _mm_cvtepi32_pd(_mm_unpackhi_epi64(lowered, lowered)) + 0x1p31;
    const __m128i upperHalves =
        _mm_castps_si128(_mm_shuffle_ps(_mm_castpd_ps(first), _mm_castpd_ps(second), _MM_SHUFFLE(3, 1, 3, 1)));
    const __m128i tooSmall = _mm_cmplt_epi32(upperHalves, least), isOne = _mm_cmpeq_epi32(z, _mm_set1_epi32(-1));
    const __m128i leadingBits = _mm_srli_epi32(_mm_sub_epi32(upperHalves, least), 20 - format.mantissaBits);
    return _mm_sub_epi32(_mm_andnot_si128(tooSmall, leadingBits), isOne);  // 1 follows the largest fraction
}

// The depths of up to 32 fragments in a row as elements hold them.
static void StoreDepths(DepthWords words, int64_t z, int64_t step, int count, uint32_t depths[32]) {
    constexpr int64_t farthest = 0xFFFFFFFF;
    auto isDepth = [](int64_t value) { return value >= 0 && value <= farthest; };
    const bool allFit = step >= -farthest && step <= farthest && isDepth(z) && isDepth(z + step * (count - 1));
    for (int i = 0; i < count && allFit; ++i) {
        depths[i] = uint32_t(z) + uint32_t(step) * uint32_t(i);
    }
    for (int i = 0; i < count && !allFit; ++i, z = AddFixed(z, step)) {
        depths[i] = ClampDepth(z);
    }
    const DepthFloat format = FloatOf(words);
    for (int i = 0; i < count; i += 4) {
        auto* four = reinterpret_cast<__m128i*>(depths + i);
        const __m128i whole = _mm_loadu_si128(four);
        _mm_storeu_si128(four,
                         format.exponentBits ? StoredFloats(whole, format) : _mm_srli_epi32(whole, DepthShift(words)));
    }
}

static uint32_t TestDepths(DepthTestProc test, SpanCursor& at, const uint32_t* depths, int count, uint32_t tested) {
    void* const elements = at.depth;
    at.depth += at.depthStep * count;
    return test(depths, count, tested, elements);
}
static uint32_t TestDepths(DepthTestProc test, LineBufferCursor& at, const uint32_t* depths, int count,
                           uint32_t tested) {
    uint32_t passed = 0;
    for (int i = 0; i < count; ++i, at.Step()) {
        passed |= test(depths + i, 1, tested << i, at.depth) >> i;
    }
    return passed;
}

template <class Cursor, bool Masked> static bool TestDepth(GLContext* context) {
    SpanState& span = context->raster.span;
    Cursor at(context);
    int64_t z = span.z;
    uint32_t anyPassed = 0, anyFailed = 0;
    for (int start = 0; start < span.length; start += 32, z = AddFixed(z, int64_t(uint64_t(span.zStep) * 32))) {
        const int count = std::min(32, span.length - start);
        uint32_t depths[32], &mask = span.maskWords[start / 32];
        const uint32_t tested = (Masked ? mask : ~0u) & ~0u << (32 - count);
        StoreDepths(context->buffers.depth.words, z, span.zStep, count, depths);
        mask = TestDepths(context->raster.procs.depthTest, at, depths, count, tested);
        anyPassed |= mask;
        anyFailed |= tested & ~mask;
    }
    span.reject = !anyPassed;
    return Masked ? !anyPassed : anyFailed != 0;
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
    const SpanState& span = context->raster.span;
    uint32_t tested[MaxSpan / 32];
    std::copy_n(span.maskWords, (span.length + 31) / 32, tested);
    const bool result = TestDepth<Cursor, Masked>(context);
    Cursor at(context);
    for (int i = 0; i < span.length; ++i, at.Step()) {
        if (!Masked || tested[i / 32] << i % 32 >> 31) {
            *at.stencil = (IsLive(span, i) ? buffer.depthPassTable : buffer.depthFailTable)[*at.stencil];
        }
    }
    return result;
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
