// Texels in all their forms. They become bytes R, G, B, A; what a format lacks is 0, or 255 for alpha.
#include <algorithm>

#include "pixel/pixel.h"
#include "swrast/swrast.h"
#include "texture/formats.h"
#include "texture/texture.h"

namespace {

TexelBytes FromComponents(GLenum baseFormat, const uint8_t* c) {
    switch (baseFormat) {
        case GL_ALPHA: return {{0, 0, 0, c[0]}};
        case GL_LUMINANCE: return {{c[0], c[0], c[0], 255}};
        case GL_LUMINANCE_ALPHA: return {{c[0], c[0], c[0], c[1]}};
        case GL_INTENSITY: return {{c[0], c[0], c[0], c[0]}};
        case GL_RGB: return {{c[0], c[1], c[2], 255}};
        case GL_RGBA: return {{c[0], c[1], c[2], c[3]}};
        default: return {};
    }
}

int ComponentCount(GLenum baseFormat) {
    return baseFormat == GL_RGBA ? 4 : baseFormat == GL_RGB ? 3 : baseFormat == GL_LUMINANCE_ALPHA ? 2 : 1;
}

// Of a texture with a palette the entry; in a window of colour indexes the index itself.
TexelBytes FromIndex(const TextureObject* object, uint32_t index) {
    if (object->effectiveBaseFormat == GL_COLOR_INDEX) {
        return {{uint8_t(index)}};
    }
    const ColorTableRecord& table = object->palette;
    const uint32_t entry = index & uint32_t(table.width - 1);
    return FromComponents(table.baseFormat, table.data + entry * uint32_t(ComponentCount(table.baseFormat)));
}

// What a depth's leading bits or its comparison give, as the colour that the object wants of it.
TexelBytes FromDepth(const TextureObject* object, uint8_t value) {
    const uint8_t components[4] = {value, value, value, value};
    return FromComponents(object->effectiveBaseFormat, components);
}
TexelBytes FromDepth(const TextureObject* object, uint32_t depth, int bits) {
    return FromDepth(object, uint8_t(depth >> (bits - 8)));
}

// A field of n bits as a byte.
template <int N> uint8_t Expand(uint32_t field) {
    return uint8_t(double(field & ((1 << N) - 1)) * (255.0f / ((1 << N) - 1)));
}

template <TexelFormat Format> TexelBytes Decode(const TextureObject* object, const uint8_t* data) {
    switch (Format) {
        case FormatLuminance8: return FromComponents(GL_LUMINANCE, data);
        case FormatLuminanceAlpha8: return FromComponents(GL_LUMINANCE_ALPHA, data);
        case FormatRgb8: return FromComponents(GL_RGB, data);
        case FormatRgba8: return FromComponents(GL_RGBA, data);
        case FormatAlpha8: return FromComponents(GL_ALPHA, data);
        case FormatIntensity8: return FromComponents(GL_INTENSITY, data);
        case FormatXrgb1555: {
            const uint32_t word = Load<uint16_t>(data);
            return {{Expand<5>(word >> 10), Expand<5>(word >> 5), Expand<5>(word), 255}};
        }
        case FormatArgb4444: {
            const uint32_t word = Load<uint16_t>(data);
            return {{Expand<4>(word >> 8), Expand<4>(word >> 4), Expand<4>(word), Expand<4>(word >> 12)}};
        }
        case FormatIndex8: return FromIndex(object, *data);
        case FormatDepth16: return FromDepth(object, Load<uint16_t>(data), 16);
        case FormatDepth24: return FromDepth(object, Load<uint32_t>(data), 24);
        case FormatDepth32: return FromDepth(object, Load<uint32_t>(data), 32);
        default: return FromIndex(object, Load<uint16_t>(data));
    }
}

template <TexelFormat Format, int Bytes> void Fetch(const TextureLevel& level, const TextureObject* object,
                                                    const int32_t* numbers, int count, TexelBytes* texels) {
    const uint8_t* const data = level.data;
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i) {
        texels[i] = Decode<Format>(object, data + numbers[i] * Bytes);
    }
}

template <const BlockFormat& Blocks> void FetchCompressed(const TextureLevel& level, const TextureObject*,
                                                          const int32_t* numbers, int count, TexelBytes* texels) {
    for (int i = 0; i < count; ++i) {
        const int row = numbers[i] / level.width, column = numbers[i] % level.width;
        const size_t block = size_t(row / 4) * Blocks.RowBytes(level.width) + size_t(column / 4 * Blocks.blockBytes);
        uint8_t* texel = texels[i].b;
        DecodeS3TCTexel(Blocks, level.data + block, row % 4 * 4 + column % 4, texel);
        texel[0] += texel[0] >> 5;  // the decoded fields fill their byte, as the chip has them
        texel[1] += texel[1] >> 6;
        texel[2] += texel[2] >> 5;
    }
}

}  // namespace

TexelFetch FindTexelFetch(TexelFormat format) {
    switch (format) {
        case FormatLuminance8: return Fetch<FormatLuminance8, 1>;
        case FormatLuminanceAlpha8: return Fetch<FormatLuminanceAlpha8, 2>;
        case FormatRgb8: return Fetch<FormatRgb8, 3>;
        case FormatXrgb1555: return Fetch<FormatXrgb1555, 2>;
        case FormatRgba8: return Fetch<FormatRgba8, 4>;
        case FormatArgb4444: return Fetch<FormatArgb4444, 2>;
        case FormatAlpha8: return Fetch<FormatAlpha8, 1>;
        case FormatIntensity8: return Fetch<FormatIntensity8, 1>;
        case FormatIndex8: return Fetch<FormatIndex8, 1>;
        case FormatIndex16: return Fetch<FormatIndex16, 2>;
        case FormatDxt1: return FetchCompressed<Dxt1>;
        case FormatDxt3: return FetchCompressed<Dxt3>;
        case FormatDxt5: return FetchCompressed<Dxt5>;
        case FormatDepth16: return Fetch<FormatDepth16, 2>;
        case FormatDepth24: return Fetch<FormatDepth24, 4>;
        case FormatDepth32: return Fetch<FormatDepth32, 4>;
        default: return Nop;
    }
}

void CompareTexels(const TextureLevel& level, const TextureObject* object, const int32_t* numbers,
                   const float* references, int count, TexelBytes* texels) {
    const int bytes = level.format->bytesPerTexel;
    const int bits = level.format->componentBits[6];
    const double most = bits == 32 ? LargestOf32Bits : double(~0u >> (32 - bits));
    for (int i = 0; i < count; ++i) {
        uint32_t depth = 0;
        if (numbers[i] < 0) {
            depth = Truncate<uint32_t>(double(object->params.borderColor[0]) * most);
        } else {
            memcpy(&depth, level.data + numbers[i] * bytes, size_t(bytes));
            depth = std::min(depth, uint32_t(most));  // depth buffers of whole numbers have more for 1
        }
        const auto reference = Truncate<uint32_t>(double(ClampUnit(references[i])) * most + 0.5);
        texels[i] = FromDepth(object, Passes(object->params.compareFunc, reference, depth) ? 255 : 0);
    }
}
