#include "texture/surface_formats.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "device/registers.h"
#include "texture/texture.h"

// ---- One texel -----------------------------------------------------------------------------------------------------

static uint32_t Gray(uint32_t value) {
    return value * 0x010101;
}
static uint32_t FromLuminance(const uint8_t* texel) {
    return 0xFF000000 | Gray(texel[0]);
}
static uint32_t FromLuminanceAlpha(const uint8_t* texel) {
    return uint32_t(texel[1]) << 24 | Gray(texel[0]);
}
static uint32_t FromRgb(const uint8_t* texel) {
    return 0xFF000000 | uint32_t(texel[0]) << 16 | uint32_t(texel[1]) << 8 | texel[2];
}
static uint32_t FromRgba(const uint8_t* texel) {
    const uint32_t word = Load<uint32_t>(texel);
    return (word & 0xFF00FF00) | (word & 0xFF) << 16 | (word >> 16 & 0xFF);
}
static uint32_t FromAlpha(const uint8_t* texel) {
    return uint32_t(texel[0]) << 24;
}
static uint32_t FromIntensity(const uint8_t* texel) {
    return texel[0] * 0x01010101u;
}
// The highest byte of a depth goes to the colour, the next one to alpha.
template <class Depth, int Bits> static uint32_t FromDepth(const uint8_t* texel) {
    const uint32_t depth = Load<Depth>(texel);
    return (depth >> (Bits - 16) & 0xFF) << 24 | Gray(depth >> (Bits - 8) & 0xFF);
}

// ---- A box of texels -----------------------------------------------------------------------------------------------

// Runs `storeRow(out, texels)` for each row of a box; `bytes` is the size of a stored texel.
template <class StoreRow> static void ForEachRow(const TextureLevel& level, const TexelBox& box,
                                                 const TexelPlace& place, size_t bytes, StoreRow storeRow) {
    for (int z = 0; z < box.depth; ++z) {
        for (int y = 0; y < box.height; ++y) {
            const size_t row = size_t(box.z + z) * size_t(level.height) + size_t(box.y + y);
            storeRow(place.data + size_t(z) * place.slicePitch + size_t(y) * place.rowPitch,
                     level.data + (row * size_t(level.width) + size_t(box.x)) * bytes);
        }
    }
}

template <size_t Bytes, uint32_t (*Convert)(const uint8_t*)>
static void ConvertTexels(const TextureObject*, const TextureLevel& level, const TexelBox& box,
                          const TexelPlace& place) {
    ForEachRow(level, box, place, Bytes, [width = box.width](uint8_t* out, const uint8_t* texels) {
        for (int x = 0; x < width; ++x) {
            reinterpret_cast<uint32_t*>(out)[x] = Convert(texels + size_t(x) * Bytes);
        }
    });
}

static void CopyWords(const TextureObject*, const TextureLevel& level, const TexelBox& box, const TexelPlace& place) {
    ForEachRow(level, box, place, 2,
               [&box](uint8_t* out, const uint8_t* texels) { memcpy(out, texels, size_t(box.width) * 2); });
}

static void CopyBlocks(const TextureObject*, const TextureLevel& level, const TexelBox&, const TexelPlace& place) {
    const size_t rowBytes = BlocksOf(level)->RowBytes(level.width);
    for (size_t row = 0; row < size_t(level.height + 3) / 4; ++row) {
        memcpy(place.data + row * place.rowPitch, level.data + row * rowBytes, rowBytes);
    }
}

// The entries of a palette lie there like texels of its base format.
static constexpr struct PaletteFormat {
    GLenum baseFormat;
    size_t entryBytes;
    uint32_t (*convert)(const uint8_t*);
} PaletteFormats[] = {
    {GL_LUMINANCE, 1, FromLuminance},
    {GL_LUMINANCE_ALPHA, 2, FromLuminanceAlpha},
    {GL_RGB, 3, FromRgb},
    {GL_RGBA, 4, FromRgba},
    {GL_ALPHA, 1, FromAlpha},
    {GL_INTENSITY, 1, FromIntensity},
};

template <class Index> static void StoreIndexes(const TextureObject* object, const TextureLevel& level,
                                                const TexelBox& box, const TexelPlace& place) {
    const ColorTableRecord& palette = object->palette;
    const auto format =
        std::find_if(std::begin(PaletteFormats), std::end(PaletteFormats),
                     [&palette](const PaletteFormat& other) { return other.baseFormat == palette.baseFormat; });
    if (!palette.data || palette.width <= 0 || format == std::end(PaletteFormats)) {
        return;
    }
    const size_t lastEntry = size_t(palette.width) - 1;  // all ones: the width is a power of two
    ForEachRow(level, box, place, sizeof(Index), [&](uint8_t* out, const uint8_t* texels) {
        for (int x = 0; x < box.width; ++x) {
            const size_t entry = Load<Index>(texels + size_t(x) * sizeof(Index)) & lastEntry;
            reinterpret_cast<uint32_t*>(out)[x] = format->convert(palette.data + entry * format->entryBytes);
        }
    });
}

// ---- The table -----------------------------------------------------------------------------------------------------

constexpr DDPIXELFORMAT Argb8888 = {32, DDPF_RGB, 0, {32}, {0x00FF0000}, {0x0000FF00}, {0x000000FF}, {0xFF000000}};
constexpr DDPIXELFORMAT Argb4444 = {32, DDPF_RGB | DDPF_ALPHAPIXELS, 0, {16}, {0x0F00}, {0x00F0}, {0x000F}, {0xF000}};
constexpr DDPIXELFORMAT Xrgb1555 = {32, DDPF_RGB, 0, {16}, {0x7C00}, {0x03E0}, {0x001F}, {0xF000}};
constexpr DDPIXELFORMAT Blocks(char kind) {
    return {32, DDPF_FOURCC, MAKEFOURCC('D', 'X', 'T', kind)};
}

static constexpr struct {
    TexelFormat id;
    HwTextureFormat format;
} TextureFormatTable[] = {
    {FormatLuminance8, {ConvertTexels<1, FromLuminance>, TEXEL_XRGB8888, Argb8888}},
    {FormatLuminanceAlpha8, {ConvertTexels<2, FromLuminanceAlpha>, TEXEL_ARGB8888, Argb8888}},
    {FormatRgb8, {ConvertTexels<3, FromRgb>, TEXEL_XRGB8888, Argb8888}},
    {FormatXrgb1555, {CopyWords, TEXEL_XRGB1555, Xrgb1555}},
    {FormatRgba8, {ConvertTexels<4, FromRgba>, TEXEL_ARGB8888, Argb8888}},
    {FormatArgb4444, {CopyWords, TEXEL_ARGB4444, Argb4444}},
    {FormatAlpha8, {ConvertTexels<1, FromAlpha>, TEXEL_ARGB8888, Argb8888}},
    {FormatIntensity8, {ConvertTexels<1, FromIntensity>, TEXEL_ARGB8888, Argb8888}},
    {FormatIndex8, {StoreIndexes<uint8_t>, TEXEL_ARGB8888, Argb8888}},
    {FormatIndex16, {StoreIndexes<uint16_t>, TEXEL_ARGB8888, Argb8888}},
    {FormatDxt1, {CopyBlocks, TEXEL_DXT1, Blocks('1')}},
    {FormatDxt3, {CopyBlocks, TEXEL_DXT3, Blocks('3')}},
    {FormatDxt5, {CopyBlocks, TEXEL_DXT5, Blocks('5')}},
    {FormatDepth16, {ConvertTexels<2, FromDepth<uint16_t, 16>>, TEXEL_ARGB8888, Argb8888}},
    {FormatDepth24, {ConvertTexels<4, FromDepth<uint32_t, 24>>, TEXEL_ARGB8888, Argb8888}},
    {FormatDepth32, {ConvertTexels<4, FromDepth<uint32_t, 32>>, TEXEL_ARGB8888, Argb8888}},
};

static_assert([] {
    TexelFormat next = FormatLuminance8;
    return std::all_of(std::begin(TextureFormatTable), std::end(TextureFormatTable),
                       [&next](const auto& row) { return row.id == std::exchange(next, TexelFormat(next + 1)); });
}());

const HwTextureFormat& GetHwTextureFormatRecord(TexelFormat format) {
    return TextureFormatTable[format].format;
}

uint32_t HwTexelCode(const TextureLevel& level) {
    return GetHwTextureFormatRecord(level.format->id).hwFormat;
}
