// What glPixelTransfer and glPixelMap do to a row of pixels on its way.
#include <algorithm>
#include <utility>

#include "pixel/packed_types.h"
#include "pixel/span_steps.h"

// ---- Colours -------------------------------------------------------------------------------------------------------

namespace {

// One channel's way from 0 to 1 into the buffer's units.
struct ColorTransfer {
    float scale, bias, max;
    const PixelMapRecord* map;  // null without GL_MAP_COLOR

    ColorTransfer(const GLContext* context, int channel) {
        const PixelModeState& modes = context->state.pixel;
        const PixelMapRecord& record = context->pixel.maps[GL_PIXEL_MAP_R_TO_R - GL_PIXEL_MAP_I_TO_I + channel];
        max = context->buffers.front.max[channel];
        map = modes.mapColor && record.size > 0 ? &record : nullptr;
        const float unit = map ? float(record.size - 1) : max;
        scale = modes.color.scale[channel] * unit;
        bias = modes.color.bias[channel] * unit;
    }
    float operator()(float value) const {
        value = value * scale + bias;
        if (map) {
            return map->values[std::clamp(Truncate<int32_t>(value + 0.5f), 0, map->size - 1)] * max;
        }
        return value > max ? max : value > 0 ? value : 0;
    }
};

}  // namespace

template <int Index> static void TransferColors(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    constexpr const ColorFormat& format = ColorFormats[Index];
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    const ColorTransfer transfers[4] = {{context, 0}, {context, 1}, {context, 2}, {context, 3}};
    for (int i = 0; i < span->count; ++i, from += format.count, to += 4) {
        for (int c = 0; c < 4; ++c) {
            to[c] = format.from[c] < 0 ? context->pixel.fillColor[c] : transfers[c](from[format.from[c]]);
        }
    }
}

// ---- Indices, stencil, depth ---------------------------------------------------------------------------------------

// Shift and offset of indices; a shift is kept within the bits that the buffer has.
static int32_t ShiftIndex(const PixelModeState& modes, float index, int bits) {
    const int32_t value = Truncate<int32_t>(index);
    int shift = modes.indexShift;
    if (shift > bits) {
        shift = std::min(shift & 31, bits);
    }
    const uint32_t shifted = shift >= 0 ? uint32_t(value) << shift : shift > -32 ? uint32_t(value >> -shift) : 0;
    return int32_t(shifted + uint32_t(modes.indexOffset));
}

static const PixelMapRecord& MapOf(const GLContext* context, GLenum name) {
    return context->pixel.maps[name - GL_PIXEL_MAP_I_TO_I];
}

static void TransferSpanIndex(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    const PixelModeState& modes = context->state.pixel;
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    const bool toIndex = span->dst.format == GL_COLOR_INDEX;
    for (int i = 0; i < span->count; ++i) {
        const int32_t index = ShiftIndex(modes, from[i], context->visual.colorBits);
        if (toIndex) {
            const PixelMapRecord& map = MapOf(context, GL_PIXEL_MAP_I_TO_I);
            *to++ = float(modes.mapColor && map.size > 0 ? map.indexes[index & (map.size - 1)] : index);
            continue;
        }
        for (int c = 0; c < 4; ++c) {
            const PixelMapRecord& map = MapOf(context, GLenum(GL_PIXEL_MAP_I_TO_R + c));
            *to++ = map.size > 0 ? map.values[index & (map.size - 1)] * context->buffers.front.max[c] : 0;
        }
    }
}

static void TransferSpanStencil(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    const PixelModeState& modes = context->state.pixel;
    const PixelMapRecord& map = MapOf(context, GL_PIXEL_MAP_S_TO_S);
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    for (int i = 0; i < span->count; ++i) {
        const int32_t value = ShiftIndex(modes, from[i], context->visual.stencilBits);
        to[i] = float(modes.mapStencil && map.size > 0 ? map.indexes[value & (map.size - 1)] : value);
    }
}

static void TransferSpanDepth(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    const PixelModeState& modes = context->state.pixel;
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    for (int i = 0; i < span->count; ++i) {
        const float depth = from[i] * modes.depthScale + modes.depthBias;
        to[i] = depth > 1 ? 1 : depth > 0 ? depth : 0;
    }
}

template <int... Index> static SpanModifier ColorTransferStep(int index, std::integer_sequence<int, Index...>) {
    static constexpr SpanModifier steps[] = {TransferColors<Index>...};
    return steps[index];
}

SpanModifier FindTransferStep(GLenum format) {
    switch (format) {
        case GL_COLOR_INDEX: return TransferSpanIndex;
        case GL_STENCIL_INDEX: return TransferSpanStencil;
        case GL_DEPTH_COMPONENT: return TransferSpanDepth;
    }
    const int index = FindColorFormat(format);
    return index < 0 ? nullptr : ColorTransferStep(index, std::make_integer_sequence<int, ColorFormatCount>());
}

// ---- Scale and bias of R, G, B, A ----------------------------------------------------------------------------------

void PostColorMatrixScaleBias(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    const auto [scale, givenBias] = context->state.pixel.postColorMatrix;
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    float bias[4];
    for (int c = 0; c < 4; ++c) {
        bias[c] = givenBias[c] * context->colorScales.scale[c];
    }
    for (int i = 0; i < span->count; ++i, from += 4, to += 4) {
        for (int c = 0; c < 4; ++c) {
            to[c] = from[c] * scale[c] + bias[c];
        }
    }
}

void ClampSpanRgba(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const float*>(in);
    auto* to = static_cast<float*>(out);
    float max[4] = {1, 1, 1, 1};
    if (span->scaleToBuffer) {
        memcpy(max, context->buffers.front.max, sizeof max);
    }
    for (int i = 0; i < span->count; ++i, from += 4, to += 4) {
        for (int c = 0; c < 4; ++c) {
            to[c] = from[c] > max[c] ? max[c] : from[c] > 0 ? from[c] : 0;
        }
    }
}
