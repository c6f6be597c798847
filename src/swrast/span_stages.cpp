// The stages of spans that need no buffer but the colour column and the mask.
#include "glcore/glcore.h"
#include "swrast/corners.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"

// ---- Where fragments may land --------------------------------------------------------------------------------------

// The row lies inside the clip box. The right end is cut off, the left one masked.
static bool ClipSpan(GLContext* context) {
    SpanState& span = context->raster.span;
    const Box box = context->window.Biased(context->window.clipBox);
    if (span.x + span.length <= box.x0 || span.x >= box.x1) {
        span.reject = true;
        return true;
    }
    span.length = std::min(span.length, box.x1 - span.x);
    const int hidden = box.x0 - span.x;
    if (hidden <= 0) {
        return false;
    }
    const int words = (span.length + 31) / 32;
    std::fill_n(span.maskWords, words, ~0u);
    std::fill_n(span.maskWords, hidden / 32, 0u);
    span.maskWords[hidden / 32] = ~0u >> hidden % 32;
    return true;
}
const StagePair ClipSpanToClipBox = {ClipSpan, Nop};  // always the first stage

template <bool Masked> static bool Stipple(GLContext* context) {
    SpanState& span = context->raster.span;
    const uint32_t pattern = StippleFrom(context, span.x, span.y);
    for (int i = 0; i < (span.length + 31) / 32; ++i) {
        span.maskWords[i] = Masked ? span.maskWords[i] & pattern : pattern;
    }
    span.reject = pattern == 0;
    return !Masked || span.reject;
}
const StagePair StippleSpan = {Stipple<false>, Stipple<true>};

// ---- Colours -------------------------------------------------------------------------------------------------------

// An index is the first of four components; the others do no harm.
template <bool Smooth> static bool Shade(GLContext* context) {
    SpanState& span = context->raster.span;
    Quad color = QuadAt(span.start, ColorQuad);
    const Quad step = Smooth ? QuadAt(span.step, ColorQuad) : Quad{};
#pragma GCC unroll 4
    for (int i = 0; i < span.length; ++i, color += step) {
        reinterpret_cast<Quad&>(span.fragmentColors[i]) = color;
    }
    return false;
}
const StagePair ShadeSpanSmooth = {Shade<true>, Shade<true>};
const StagePair ShadeSpanFlat = {Shade<false>, Shade<false>};

template <bool Masked> static bool Texture(GLContext* context) {
    static_assert(MaxTextureRun % 32 == 0);  // whole words of the mask
    SpanState& span = context->raster.span;
    SpanValues at = span.start;
    for (int first = 0; first < span.length; first += MaxTextureRun) {
        const int count = std::min(MaxTextureRun, span.length - first);
        float(*colors)[4] = span.fragmentColors + first;
        const uint32_t* mask = span.maskWords + first / 32;
        if (!Masked || std::any_of(mask, mask + (count + 31) / 32, [](uint32_t word) { return word != 0; })) {
            TextureFragments(context, colors, count, at.texCoord, &span);
        }
        for (int i = 0; i < count && HasMode(context, RMF_COLOR_SUM); ++i) {
            AddSecondary(context, at.secondary, colors[i]);
            QuadAt(at, SecondaryQuad) += QuadAt(span.step, SecondaryQuad);
        }
        for (int unit = 0; unit < context->textures.activeCount; ++unit) {
            QuadAt(at, TexCoordQuad + unit) += float(count) * QuadAt(span.step, TexCoordQuad + unit);
        }
    }
    return false;
}
const StagePair TextureSpan = {Texture<false>, Texture<true>};

// ---- Alpha test ----------------------------------------------------------------------------------------------------

template <bool Masked> static bool TestAlpha(GLContext* context) {
    SpanState& span = context->raster.span;
    const AlphaTestTable& test = context->raster.alphaTest;
    return TestRun<Masked>(span, ColumnCursor(),
                           [&](ColumnCursor, int i) { return test.Passes(span.fragmentColors[i][3]); });
}
const StagePair AlphaTestSpan = {TestAlpha<false>, TestAlpha<true>};
