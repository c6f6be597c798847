// What the stages of spans and line runs share: walking a run through its buffers, and the coverage mask.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <bit>

#include "context/context.h"

// SpanValues as groups of four floats that are worked on together.
using Quad = float __attribute__((vector_size(16), aligned(4)));
enum SpanQuad { ColorQuad, FogQuad, SecondaryQuad, TexCoordQuad, SpanQuadCount = TexCoordQuad + MaxTextureUnits };
static_assert(sizeof(SpanValues) == SpanQuadCount * sizeof(Quad));

inline Quad& QuadOf(float* values) {
    return *reinterpret_cast<Quad*>(values);
}
inline const Quad& QuadOf(const float* values) {
    return *reinterpret_cast<const Quad*>(values);
}
inline Quad& QuadAt(SpanValues& values, int i) {
    return reinterpret_cast<Quad*>(&values)[i];
}
inline const Quad& QuadAt(const SpanValues& values, int i) {
    return reinterpret_cast<const Quad*>(&values)[i];
}

inline Quad Widen(TexelBytes texel) {
    const __m128i zero = {}, bytes = _mm_cvtsi32_si128(Load<int>(&texel));
    return _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_unpacklo_epi8(bytes, zero), zero));
}

inline Quad Alpha(Quad color) {
    return Quad{color[3], color[3], color[3], color[3]};
}

// The polygon stipple from a pixel on, bit 31 first; it repeats every 32 pixels.
inline uint32_t StippleFrom(const GLContext* context, int x, int y) {
    const WindowTransform& window = context->window;
    const int row = window.yInverted ? window.drawableHeight - y + window.originY - 1 : y;
    return std::rotl(context->raster.span.stippleRows[row & 31], x & 31);
}

inline bool IsLive(const SpanState& span, int fragment) {
    return span.maskWords[fragment / 32] << fragment % 32 >> 31;
}

// How far apart two elements of a buffer lie.
inline int32_t ByteStep(const SwBuffer& buffer, int x, int y) {
    return buffer.record ? y * buffer.record->pitchBytes + x * buffer.record->bytesPerPixel : 0;
}

// The element of a buffer for a window position.
inline uint8_t* PixelAddress(const GLContext* context, const SwBuffer& buffer, int x, int y) {
    const WindowTransform& window = context->window;
    return buffer.record->address + ByteStep(buffer, x - window.originX, y - window.originY);
}

// The byte that holds the stencil value: the top one of a depth buffer's word, or one of its own.
inline uint8_t* StencilAddress(const GLContext* context, int x, int y) {
    const SwStencilBuffer& buffer = context->buffers.stencil;
    return PixelAddress(context, buffer, x, y) + (buffer.record->bytesPerPixel - 1);
}

// Walks along a row through the depth and stencil buffers.
struct SpanCursor {
    uint8_t *depth, *stencil;
    int32_t depthStep, stencilStep;

    explicit SpanCursor(const GLContext* context)
        : depth(context->raster.span.depthAddress),
          stencil(context->raster.span.stencilAddress),
          depthStep(depth ? ByteStep(context->buffers.depth, 1, 0) : 0),
          stencilStep(stencil ? ByteStep(context->buffers.stencil, 1, 0) : 0) {}
    void Step() {
        depth += depthStep;
        stencil += stencilStep;
    }
};

// Walks along a line through the window.
struct LineCursor {
    int32_t x, y;
    uint32_t error;
    const LineRunState& line;

    explicit LineCursor(const GLContext* context)
        : x(context->raster.span.x),
          y(context->raster.span.y),
          error(context->raster.line.error),
          line(context->raster.line) {}
    // Answers whether the minor coordinate carried over.
    bool Step() {
        error += line.errorStep;
        const bool carry = error >> 31;
        error &= 0x7FFFFFFF;
        x += line.xStep[carry];
        y += line.yStep[carry];
        return carry;
    }
};

// For stages that look at nothing but the colour column.
struct ColumnCursor {
    void Step() {}
};

// Drops the fragments of a run that `keep` refuses, as a stage of the plain or of the masked list does.
template <bool Masked, class Cursor, class Keep> bool TestRun(SpanState& span, Cursor cursor, Keep keep) {
    int kept = 0;
    for (int start = 0; start < span.length; start += 32) {
        uint32_t mask = Masked ? span.maskWords[start / 32] : ~0u;
        const int end = std::min(start + 32, span.length);
        uint32_t bit = 0x80000000;
        for (int i = start; i < end; ++i, bit >>= 1, cursor.Step()) {
            if (!(mask & bit)) {
                continue;
            }
            if (keep(cursor, i)) {
                ++kept;
            } else {
                mask &= ~bit;
            }
        }
        span.maskWords[start / 32] = mask;
    }
    span.reject = kept == 0;
    return Masked ? kept == 0 : kept < span.length;
}

// ---- Single fragments ----------------------------------------------------------------------------------------------

// How far a vertex lies behind or before the eye: its z, whatever its w.
float EyeDepth(const GLContext*, const Vertex*);
float FogDistance(const GLContext*, const Vertex*);
// Fogs a colour in the buffer's units by a factor, and by a fragment's factor or distance.
void BlendBufferFog(const GLContext*, float color[4], float factor);
void FogBufferColor(const GLContext*, float color[4], float value);
// Puts a fragment's coverage into its alpha, or into the low bits of its index.
void CoverFragment(const GLContext*, float color[4], float coverage);
// Compares a depth with the one in the buffer, and stores it there when it passes.
bool TestDepthAt(GLContext* context, int x, int y, uint32_t z);
