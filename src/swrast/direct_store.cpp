// Shades and stores spans at once, where fragments replace the pixels.
#include "swrast/color_words.h"
#include "swrast/fill_row.h"
#include "swrast/swrast.h"

template <class Pixel> static Pixel* FirstPixel(const GLContext* context) {
    const SpanState& span = context->raster.span;
    return reinterpret_cast<Pixel*>(PixelAddress(context, *span.colorBuffer, span.x, span.y));
}

template <class Pixel, bool Masked> static bool StoreFlat(GLContext* context) {
    const SpanState& span = context->raster.span;
    auto* row = FirstPixel<Pixel>(context);
    const auto pixel = Pixel(span.flatPixel);
    if (!Masked) {
        FillRow(row, span.length, pixel);
        return false;
    }
    for (int i = 0; i < span.length; ++i) {
        if (IsLive(span, i)) {
            row[i] = pixel;
        }
    }
    return false;
}

// The channels in the order of a pixel's bytes, in fixed point with 16 bits of fraction.
static Block FixedChannels(const float color[4], float rounding) {
    const __m128 scaled = _mm_mul_ps(_mm_add_ps(_mm_loadu_ps(color), _mm_set1_ps(rounding)), _mm_set1_ps(0x10000));
    return _mm_shuffle_epi32(_mm_cvttps_epi32(scaled), _MM_SHUFFLE(3, 0, 1, 2));
}

template <bool Masked> static bool StoreSmooth(GLContext* context) {
    const SpanState& span = context->raster.span;
    auto* row = FirstPixel<uint32_t>(context);
    const Block step = FixedChannels(span.step.color, 0), fourSteps = _mm_slli_epi32(step, 2);
    const Block bits = _mm_set1_epi32(int(ChannelBits(*span.colorBuffer)));
    Block next[4] = {FixedChannels(span.start.color, 0.5f)};
    for (int i = 1; i < 4; ++i) {
        next[i] = _mm_add_epi32(next[i - 1], step);
    }
    for (int i = 0; i < span.length; i += 4) {
        const Block first = _mm_packs_epi32(_mm_srai_epi32(next[0], 16), _mm_srai_epi32(next[1], 16));
        const Block second = _mm_packs_epi32(_mm_srai_epi32(next[2], 16), _mm_srai_epi32(next[3], 16));
        const Block pixels = _mm_and_si128(_mm_packus_epi16(first, second), bits);
        for (Block& channels : next) {
            channels = _mm_add_epi32(channels, fourSteps);
        }
        if (!Masked && i + 4 <= span.length) {
            _mm_storeu_si128(reinterpret_cast<Block*>(row + i), pixels);
            continue;
        }
        uint32_t each[4];
        memcpy(each, &pixels, sizeof each);
        for (int k = i; k < std::min(i + 4, span.length); ++k) {
            if (!Masked || IsLive(span, k)) {
                row[k] = each[k - i];
            }
        }
    }
    return false;
}

template <SpanStage Stage> static void RunOnly(GLContext* context) {
    Stage(context);
}
template <SpanStage Plain, SpanStage Masked> constexpr DirectStore Direct = {{Plain, Masked}, RunOnly<Plain>};

const DirectStore StoreSpanFlat16 = Direct<StoreFlat<uint16_t, false>, StoreFlat<uint16_t, true>>;
const DirectStore StoreSpanFlat32 = Direct<StoreFlat<uint32_t, false>, StoreFlat<uint32_t, true>>;
const DirectStore StoreSpanSmooth32 = Direct<StoreSmooth<false>, StoreSmooth<true>>;
