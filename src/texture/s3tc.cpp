#include "texture/s3tc.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <climits>

#include "context/basics.h"

constexpr int BlockTexels = 16;  // row by row

// ---- Formats -------------------------------------------------------------------------------------------------------

const BlockFormat* ChooseS3TCEncoder(GLenum internalFormat) {
    switch (internalFormat) {
        case GL_COMPRESSED_RGB_S3TC_DXT1_EXT:
        case GL_COMPRESSED_RGB:
        case GL_RGB_S3TC:
        case GL_RGB4_S3TC: return &Dxt1;
        case GL_COMPRESSED_RGBA_S3TC_DXT1_EXT: return &Dxt1Alpha;
        case GL_COMPRESSED_RGBA_S3TC_DXT3_EXT:
        case GL_RGBA_S3TC:
        case GL_RGBA4_S3TC: return &Dxt3;
        case GL_COMPRESSED_RGBA_S3TC_DXT5_EXT:
        case GL_COMPRESSED_RGBA: return &Dxt5;
        default: return nullptr;
    }
}

// ---- Reading texels ------------------------------------------------------------------------------------------------

namespace {

// Texels as the encoder works on them: colours of 6 bits, alpha of 8.
struct WorkingBlock {
    alignas(16) float red[BlockTexels];
    alignas(16) float green[BlockTexels];
    alignas(16) float blue[BlockTexels];
    uint8_t alpha[BlockTexels];
};

// T is the type of a component.
template <class T, int Components, bool BlueFirst> void ReadTexel(WorkingBlock* block, int texel, const void* pixel) {
    constexpr int bits = 8 * sizeof(T);
    const T* components = static_cast<const T*>(pixel);
    block->red[texel] = float(Load<T>(components + (BlueFirst ? 2 : 0)) >> (bits - 6));
    block->green[texel] = float(Load<T>(components + 1) >> (bits - 6));
    block->blue[texel] = float(Load<T>(components + (BlueFirst ? 0 : 2)) >> (bits - 6));
    block->alpha[texel] = Components == 4 ? uint8_t(Load<T>(components + 3) >> (bits - 8)) : 0xFF;
}

constexpr struct PixelReader {
    GLenum format, type;
    size_t pixelBytes;
    void (*read)(WorkingBlock* block, int texel, const void* pixel);
} PixelReaders[] = {
    {GL_RGB, GL_UNSIGNED_BYTE, 3, ReadTexel<uint8_t, 3, false>},
    {GL_RGB, GL_UNSIGNED_SHORT, 6, ReadTexel<uint16_t, 3, false>},
    {GL_RGBA, GL_UNSIGNED_BYTE, 4, ReadTexel<uint8_t, 4, false>},
    {GL_RGBA, GL_UNSIGNED_SHORT, 8, ReadTexel<uint16_t, 4, false>},
    {GL_BGR, GL_UNSIGNED_SHORT, 6, ReadTexel<uint16_t, 3, true>},
    {GL_BGRA, GL_UNSIGNED_SHORT, 8, ReadTexel<uint16_t, 4, true>},
};

// ---- Encoding ------------------------------------------------------------------------------------------------------

struct Color {
    int red, green, blue;  // 6 bits each
};

Color ColorAt(const WorkingBlock& block, int texel) {
    return {int(block.red[texel]), int(block.green[texel]), int(block.blue[texel])};
}

using Floats = float __attribute__((vector_size(16)));
using Ints = int __attribute__((vector_size(16)));

// The distances of four texels from a colour, in whole steps.
Ints Distances(const WorkingBlock& block, int firstTexel, Color color) {
    const Floats red = _mm_load_ps(block.red + firstTexel) - float(color.red);
    const Floats green = _mm_load_ps(block.green + firstTexel) - float(color.green);
    const Floats blue = _mm_load_ps(block.blue + firstTexel) - float(color.blue);
    return Ints(_mm_cvttps_epi32(_mm_sqrt_ps(red * red + green * green + blue * blue)));
}

int Sum(Ints values) {
    return values[0] + values[1] + values[2] + values[3];
}

// The mean of the four neighbours that differ least.
Color SeedColor(const WorkingBlock& block) {
    Color seed = {};
    int smallest = INT_MAX;
    for (int corner : {0, 1, 2, 4, 5, 6, 8, 9, 10}) {
        WorkingBlock window;
        for (int i = 0; i < 4; ++i) {
            const int texel = corner + i % 2 + i / 2 * 4;
            window.red[i] = block.red[texel];
            window.green[i] = block.green[texel];
            window.blue[i] = block.blue[texel];
        }
        auto mean = [](const float* values) { return int(values[0] + values[1] + values[2] + values[3]) >> 2; };
        const Color color = {mean(window.red), mean(window.green), mean(window.blue)};
        const int sum = Sum(Distances(window, 0, color));
        if (sum < smallest) {
            smallest = sum;
            seed = color;
        }
    }
    return seed;
}

// Two ends of a block's colours, and how well the four colours from one to the other fit.
struct ColorFit {
    Color first, last;
    int error;
    Ints matches[BlockTexels / 4];  // for each texel four times the distance of its nearest colour, plus its index
};

ColorFit FitColors(const WorkingBlock& block, Color first, Color last) {
    auto between = [&](int a, int b) {
        return Color{(a * first.red + b * last.red) / 3, (a * first.green + b * last.green) / 3,
                     (a * first.blue + b * last.blue) / 3};
    };
    const Color palette[] = {first, last, between(2, 1), between(1, 2)};
    ColorFit fit = {first, last, 0, {}};
    for (int index = 0; index < 4; ++index) {
        for (int i = 0; i < BlockTexels / 4; ++i) {
            const Ints match = Distances(block, i * 4, palette[index]) * 4 + index;
            // Both fit into 16 bits.
            fit.matches[i] = index ? Ints(_mm_min_epi16(__m128i(fit.matches[i]), __m128i(match))) : match;
        }
    }
    fit.error = Sum((fit.matches[0] >> 2) + (fit.matches[1] >> 2) + (fit.matches[2] >> 2) + (fit.matches[3] >> 2));
    return fit;
}

// Colours in the order of their stored words. The first end must not be below the last, or the block has three colours.
int OrderOf(Color color) {
    return (color.red & 0x3E) << 16 | color.green << 8 | color.blue;
}

uint16_t StoredColor(Color color) {
    return uint16_t(color.red >> 1 << 11 | color.green << 5 | color.blue >> 1);
}

void EncodeColorBlock(uint8_t* out, const WorkingBlock& block) {
    const Color seed = SeedColor(block);
    ColorFit best = {.error = INT_MAX};
    auto tryEnds = [&](Color first, Color last) {
        const ColorFit fit = FitColors(block, first, last);
        if (fit.error < best.error) {
            best = fit;
        }
    };
    for (int texel = 0; texel < BlockTexels && best.error > 0; ++texel) {
        const Color color = ColorAt(block, texel);
        OrderOf(seed) <= OrderOf(color) ? tryEnds(color, seed) : tryEnds(seed, color);
    }
    if (best.error > 0) {
        const auto [lowRed, highRed] = std::minmax_element(block.red, block.red + BlockTexels);
        const auto [lowGreen, highGreen] = std::minmax_element(block.green, block.green + BlockTexels);
        const auto [lowBlue, highBlue] = std::minmax_element(block.blue, block.blue + BlockTexels);
        tryEnds({int(*highRed), int(*highGreen), int(*highBlue)}, {int(*lowRed), int(*lowGreen), int(*lowBlue)});
    }
    const uint16_t ends[] = {StoredColor(best.first), StoredColor(best.last)};
    memcpy(out, ends, sizeof ends);
    for (int row = 0; row < 4; ++row) {
        const Ints indexes = best.matches[row] & 3;
        out[4 + row] = uint8_t(indexes[0] | indexes[1] << 2 | indexes[2] << 4 | indexes[3] << 6);
    }
}

void EncodeDXT3Alpha(uint8_t* out, const uint8_t* alpha) {
    for (int i = 0; i < 8; ++i) {
        out[i] = uint8_t((alpha[2 * i + 1] & 0xF0) | alpha[2 * i] >> 4);
    }
}

// The alphas that a block's two ends stand for. With the greater end first there are six between them, else four.
std::array<int, 8> AlphaPalette(int first, int last) {
    std::array<int, 8> palette = {first, last};
    const int steps = first > last ? 7 : 5;
    for (int i = 1; i < steps; ++i) {
        palette[size_t(i + 1)] = ((steps - i) * first + i * last) / steps;
    }
    if (steps == 5) {
        palette[7] = 255;
    }
    return palette;
}

void EncodeDXT5Alpha(uint8_t* out, const uint8_t* alpha) {
    const auto [lowest, highest] = std::minmax_element(alpha, alpha + BlockTexels);
    const std::array<int, 8> palette = AlphaPalette(*highest, *lowest);
    uint64_t indexes = 0;
    for (int texel = 0; texel<BlockTexels&& * highest> * lowest; ++texel) {
        const auto nearest = std::min_element(palette.begin(), palette.end(), [&](int a, int b) {
            return std::abs(a - alpha[texel]) < std::abs(b - alpha[texel]);
        });
        indexes |= uint64_t(nearest - palette.begin()) << 3 * texel;
    }
    out[0] = *highest;
    out[1] = *lowest;
    memcpy(out + 2, &indexes, 6);
}

}  // namespace

static const PixelReader* FindReader(GLenum format, GLenum type) {
    return std::find_if(std::begin(PixelReaders), std::end(PixelReaders),
                        [&](const PixelReader& reader) { return reader.format == format && reader.type == type; });
}

bool IsS3TCSource(GLenum format, GLenum type) {
    return FindReader(format, type) != std::end(PixelReaders);
}

void EncodeS3TCImage(const BlockFormat& blockFormat, uint8_t* blocks, const void* pixels, GLenum format, GLenum type,
                     int width, int height) {
    const PixelReader* reader = FindReader(format, type);
    for (int top = 0; top < height; top += 4) {
        for (int left = 0; left < width; left += 4) {
            WorkingBlock block;
            for (int texel = 0; texel < BlockTexels; ++texel) {
                // Beyond the image its last column and row go on.
                const int x = std::min(left + texel % 4, width - 1), y = std::min(top + texel / 4, height - 1);
                const size_t pixel = size_t(y) * size_t(width) + size_t(x);
                reader->read(&block, texel, static_cast<const uint8_t*>(pixels) + pixel * reader->pixelBytes);
            }
            if (blockFormat.blockBytes == 16) {
                const bool interpolated = blockFormat.format == GL_COMPRESSED_RGBA_S3TC_DXT5_EXT;
                (interpolated ? EncodeDXT5Alpha : EncodeDXT3Alpha)(blocks, block.alpha);
                blocks += 8;
            }
            EncodeColorBlock(blocks, block);
            blocks += 8;
        }
    }
}

// ---- Decoding ------------------------------------------------------------------------------------------------------

// A colour between the stored ends of a block, or one of them.
static void DecodeColor(const uint8_t* block, int texel, bool alwaysFourColors, uint8_t* rgba) {
    const uint16_t first = Load<uint16_t>(block), last = Load<uint16_t>(block + 2);
    const uint32_t index = Load<uint32_t>(block + 4) >> 2 * texel & 3;
    const bool fourColors = alwaysFourColors || first > last;
    const int a[3] = {first >> 11 << 3, (first >> 5 & 0x3F) << 2, (first & 0x1F) << 3};
    const int b[3] = {last >> 11 << 3, (last >> 5 & 0x3F) << 2, (last & 0x1F) << 3};
    for (int i = 0; i < 3; ++i) {
        const int between = fourColors ? (2 * a[i] + b[i]) / 3 : (a[i] + b[i]) / 2;
        const int colors[4] = {a[i], b[i], between, fourColors ? (a[i] + 2 * b[i]) / 3 : 0};
        rgba[i] = uint8_t(colors[index]);
    }
    rgba[3] = fourColors || index < 3 ? 0xFF : 0;
}

void DecodeS3TCTexel(const BlockFormat& blockFormat, const uint8_t* block, int texel, uint8_t* rgba) {
    const bool hasAlphas = blockFormat.blockBytes == 16;
    DecodeColor(block + (hasAlphas ? 8 : 0), texel, hasAlphas, rgba);
    if (blockFormat.format == GL_COMPRESSED_RGBA_S3TC_DXT3_EXT) {
        rgba[3] = uint8_t((block[texel / 2] >> texel % 2 * 4 & 0xF) * 17);
    } else if (hasAlphas) {
        const uint64_t indexes = Load<uint64_t>(block) >> 16;
        rgba[3] = uint8_t(AlphaPalette(block[0], block[1])[indexes >> 3 * texel & 7]);
    }
}

void DecompressS3TCImage(const BlockFormat& blockFormat, uint8_t* texels, const uint8_t* blocks, int width,
                         int height) {
    for (int y = 0; y < height; ++y) {
        const uint8_t* row = blocks + size_t(y / 4) * blockFormat.RowBytes(width);
        for (int x = 0; x < width; ++x, texels += 4) {
            DecodeS3TCTexel(blockFormat, row + x / 4 * blockFormat.blockBytes, y % 4 * 4 + x % 4, texels);
        }
    }
}

// Runs `convert(i)` for each word of a result.
template <class Word, class Convert> static void ConvertAll(void* out, size_t count, Convert convert) {
    for (size_t i = 0; i < count; ++i) {
        const Word word = Word(convert(i));
        memcpy(static_cast<Word*>(out) + i, &word, sizeof word);
    }
}

// A texel in one word, the leading bits of each component.
static uint32_t PackTexel(const uint8_t* rgba, const std::array<int, 4>& bits) {
    uint32_t word = 0;
    for (int count : bits) {
        word = word << count | uint32_t(*rgba++ * 0x101 >> (16 - count));
    }
    return word;
}

void ExpandDecodedTexels(void* out, GLenum type, const uint8_t* texels, size_t count) {
    const size_t components = count * 4;
    auto pack = [texels](const std::array<int, 4>& bits) {
        return [=](size_t i) { return PackTexel(texels + i * 4, bits); };
    };
    auto packReversed = [texels](const std::array<int, 4>& bits) {
        return [=](size_t i) {
            const uint8_t* rgba = texels + i * 4;
            const uint8_t abgr[] = {rgba[3], rgba[2], rgba[1], rgba[0]};
            return PackTexel(abgr, bits);
        };
    };
    switch (type) {
        case GL_BYTE: return ConvertAll<int8_t>(out, components, [&](size_t i) { return texels[i] >> 1; });
        case GL_SHORT: return ConvertAll<int16_t>(out, components, [&](size_t i) { return texels[i] * 0x101 >> 1; });
        case GL_UNSIGNED_SHORT:
            return ConvertAll<uint16_t>(out, components, [&](size_t i) { return texels[i] * 0x101; });
        case GL_INT:
            return ConvertAll<int32_t>(out, components, [&](size_t i) { return texels[i] * 0x01010101u >> 1; });
        case GL_UNSIGNED_INT:
            return ConvertAll<uint32_t>(out, components, [&](size_t i) { return texels[i] * 0x01010101u; });
        case GL_FLOAT: return ConvertAll<float>(out, components, [&](size_t i) { return texels[i] * 0.003921569f; });
        case GL_UNSIGNED_SHORT_4_4_4_4: return ConvertAll<uint16_t>(out, count, pack({4, 4, 4, 4}));
        case GL_UNSIGNED_SHORT_5_5_5_1: return ConvertAll<uint16_t>(out, count, pack({5, 5, 5, 1}));
        case GL_UNSIGNED_INT_8_8_8_8: return ConvertAll<uint32_t>(out, count, pack({8, 8, 8, 8}));
        case GL_UNSIGNED_INT_10_10_10_2: return ConvertAll<uint32_t>(out, count, pack({10, 10, 10, 2}));
        case GL_UNSIGNED_SHORT_4_4_4_4_REV: return ConvertAll<uint16_t>(out, count, packReversed({4, 4, 4, 4}));
        case GL_UNSIGNED_SHORT_1_5_5_5_REV: return ConvertAll<uint16_t>(out, count, packReversed({1, 5, 5, 5}));
        case GL_UNSIGNED_INT_2_10_10_10_REV: return ConvertAll<uint32_t>(out, count, packReversed({2, 10, 10, 10}));
        default: memcpy(out, texels, components);
    }
}
