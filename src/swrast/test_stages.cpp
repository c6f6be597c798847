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

// Four depths from 0 to 2^32 as floats of the buffer.
static __m128i StoredFloats(__m128d first, __m128d second, DepthFloat format) {
    const __m128i least = _mm_set1_epi32(LeastExponent(format) + (32 << 20));
    const __m128i upperHalves =
        _mm_castps_si128(_mm_shuffle_ps(_mm_castpd_ps(first), _mm_castpd_ps(second), _MM_SHUFFLE(3, 1, 3, 1)));
    const __m128i tooSmall = _mm_cmplt_epi32(upperHalves, least);
    const __m128i leadingBits = _mm_srli_epi32(_mm_sub_epi32(upperHalves, least), 20 - format.mantissaBits);
    return _mm_andnot_si128(tooSmall, leadingBits);
}

// Two such depths without their fractions.
static __m128i WholeDepths(__m128d z) {
    const __m128d lowered = _mm_min_pd(z, _mm_set1_pd(0xFFFFFFFF)) - 0x1p31;
    const __m128i towardsZero = _mm_cvttpd_epi32(lowered);
    const __m128d isAbove = _mm_cmpgt_pd(_mm_cvtepi32_pd(towardsZero), lowered);
    const __m128i floor =
        _mm_add_epi32(towardsZero, _mm_shuffle_epi32(_mm_castpd_si128(isAbove), _MM_SHUFFLE(3, 1, 2, 0)));
    return floor ^ _mm_set1_epi32(INT32_MIN);
}

// The depths of up to 32 fragments in a row as elements hold them.
static void StoreDepths(DepthWords words, double z, double step, int count, uint32_t depths[32]) {
    const DepthFloat format = FloatOf(words);
    const __m128d firstTwo = _mm_setr_pd(z, z + step);
    const auto pairAt = [=](int i) {  // what is no number becomes 0
        const __m128d pair = firstTwo + _mm_set1_pd(step * i);
        return _mm_min_pd(_mm_max_pd(pair, _mm_setzero_pd()), _mm_set1_pd(0x1p32));
    };
    for (int i = 0; i < count; i += 4) {
        const __m128d first = pairAt(i), second = pairAt(i + 2);
        const __m128i stored =
            format.exponentBits
                ? StoredFloats(first, second, format)
                : _mm_srli_epi32(_mm_unpacklo_epi64(WholeDepths(first), WholeDepths(second)), DepthShift(words));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(depths + i), stored);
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
    double z = span.z;
    uint32_t anyPassed = 0, anyFailed = 0;
    for (int start = 0; start < span.length; start += 32, z += span.zStep * 32) {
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
