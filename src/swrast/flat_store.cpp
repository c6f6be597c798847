// Stores spans of one colour.
#include "swrast/flat_store.h"

#include "swrast/runs.h"
#include "swrast/swrast.h"

template <class Pixel, bool Masked> static bool StoreFlat(GLContext* context) {
    const SpanState& span = context->raster.span;
    auto* row = reinterpret_cast<Pixel*>(PixelAddress(context, *span.colorBuffer, span.x, span.y));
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

template <class Pixel> static void RunFlat(GLContext* context) {
    StoreFlat<Pixel, false>(context);
}

const FlatStore StoreSpanFlat16 = {{StoreFlat<uint16_t, false>, StoreFlat<uint16_t, true>}, RunFlat<uint16_t>};
const FlatStore StoreSpanFlat32 = {{StoreFlat<uint32_t, false>, StoreFlat<uint32_t, true>}, RunFlat<uint32_t>};
