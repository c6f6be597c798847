// Single texels of a level, as bytes R, G, B, A; what a format lacks is 0, or 255 for alpha.
#include <algorithm>

#include "glcore/glcore.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"
#include "texture/formats.h"
#include "texture/texture.h"

namespace {

// ---- Components ----------------------------------------------------------------------------------------------------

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

// The leading bits of a depth, as the colour that the object wants of it.
TexelBytes FromDepth(const TextureObject* object, uint32_t depth, int bits) {
    const auto component = uint8_t(depth >> (bits - 8));
    return FromComponents(object->effectiveBaseFormat, &component);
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

// ---- Places --------------------------------------------------------------------------------------------------------

void FetchBorder(const TextureObject* object, TexelBytes* texel) {
    const std::array<float, 4> color = BorderTexel(object, object->effectiveBaseFormat);
    std::transform(color.begin(), color.end(), texel->b, [](float value) { return Truncate<uint8_t>(value * 255); });
}

// Whatever index a broken coordinate gave: beyond the stored texels lies the border colour.
template <TexelFormat Format, int Bytes>
void Fetch(const TextureLevel* level, const TextureObject* object, int image, int row, int column, TexelBytes* texel) {
    const int border = level->border, imageBorder = object->dimension == 3 ? border : 0;
    const int64_t s = int64_t(column) + border, t = int64_t(row) + border, r = int64_t(image) + imageBorder;
    if (s < 0 || s >= level->width || t < 0 || t >= level->height || r < 0 || r >= level->depth) {
        FetchBorder(object, texel);
    } else {
        *texel = Decode<Format>(object, level->data + (r * level->imageSize + t * level->width + s) * Bytes);
    }
}

template <const BlockFormat& Blocks> void FetchFromBlock(const TextureLevel* level, const TextureObject* object, int,
                                                         int row, int column, TexelBytes* texel) {
    if (column < 0 || column >= level->width || row < 0 || row >= level->height) {
        FetchBorder(object, texel);
    } else {
        const size_t block = size_t(row / 4) * Blocks.RowBytes(level->width) + size_t(column / 4 * Blocks.blockBytes);
        DecodeS3TCTexel(Blocks, level->data + block, row % 4 * 4 + column % 4, texel->b);
        texel->b[0] += texel->b[0] >> 5;  // the decoded fields fill their byte, as the chip has them
        texel->b[1] += texel->b[1] >> 6;
        texel->b[2] += texel->b[2] >> 5;
    }
}

}  // namespace

TexelFetch FindTexelFetch(int format) {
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
        case FormatDxt1: return FetchFromBlock<Dxt1>;
        case FormatDxt3: return FetchFromBlock<Dxt3>;
        case FormatDxt5: return FetchFromBlock<Dxt5>;
        case FormatDepth16: return Fetch<FormatDepth16, 2>;
        case FormatDepth24: return Fetch<FormatDepth24, 4>;
        case FormatDepth32: return Fetch<FormatDepth32, 4>;
        default: return Nop;
    }
}

void CompareTexel(const TextureLevel* level, const TextureObject* object, int row, int column, float r,
                  TexelBytes* texel) {
    const int border = level->border, bytes = level->format->bytesPerTexel;
    const double most = double(~0u >> (32 - level->format->componentBits[6]));
    uint32_t depth = 0;
    if (column < -border || column >= level->width - border || row < -border || row >= level->height - border) {
        depth = Truncate<uint32_t>(double(object->params.borderColor[0]) * most);
    } else {
        memcpy(&depth, level->data + ((row + border) * level->width + column + border) * bytes, size_t(bytes));
    }
    const auto reference = Truncate<uint32_t>(double(ClampUnit(r)) * most + 0.5);
    const uint8_t result = Passes(object->params.compareFunc, reference, depth) ? 255 : 0;
    *texel = FromComponents(object->effectiveBaseFormat, &result);
}
