#include "texture/s3tc.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <climits>

#include "context/basics.h"

constexpr int BlockTexels = 16;  // row by row

// ---- Formats -------------------------------------------------------------------------------------------------------

const BlockFormat* ChooseS3TCEncoder(GLenum internalFormat) {
    static constexpr BlockFormat Dxt1 = {GL_COMPRESSED_RGB_S3TC_DXT1_EXT, 8};
    static constexpr BlockFormat Dxt1Alpha = {GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, 8};
    static constexpr BlockFormat Dxt3 = {GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 16};
    static constexpr BlockFormat Dxt5 = {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 16};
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

bool EncodeS3TCImage(const BlockFormat& blockFormat, uint8_t* blocks, const void* pixels, GLenum format, GLenum type,
                     int width, int height) {
    const auto reader = std::find_if(std::begin(PixelReaders), std::end(PixelReaders), [&](const PixelReader& other) {
        return other.format == format && other.type == type;
    });
    if (reader == std::end(PixelReaders)) {
        return false;
    }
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
    return true;
}

// ---- Decoding ------------------------------------------------------------------------------------------------------

using DecodedBlock = uint8_t[BlockTexels][4];

static void DecodeColorBlock(DecodedBlock out, const uint8_t* block, bool alwaysFourColors) {
    const uint16_t first = Load<uint16_t>(block), last = Load<uint16_t>(block + 2);
    const bool fourColors = alwaysFourColors || first > last;
    uint8_t palette[4][4] = {};
    for (int i = 0; i < 3; ++i) {
        auto widen = [i](int color) {
            return i == 0 ? color >> 11 << 3 : i == 1 ? (color >> 5 & 0x3F) << 2 : (color & 0x1F) << 3;
        };
        const int a = widen(first), b = widen(last);
        palette[0][i] = uint8_t(a);
        palette[1][i] = uint8_t(b);
        palette[2][i] = uint8_t(fourColors ? (2 * a + b) / 3 : (a + b) / 2);
        palette[3][i] = uint8_t(fourColors ? (a + 2 * b) / 3 : 0);
    }
    palette[0][3] = palette[1][3] = palette[2][3] = 0xFF;
    palette[3][3] = fourColors ? 0xFF : 0;
    const uint32_t indexes = Load<uint32_t>(block + 4);
    for (int texel = 0; texel < BlockTexels; ++texel) {
        memcpy(out[texel], palette[indexes >> 2 * texel & 3], 4);
    }
}

static void DecodeDXT3Alpha(DecodedBlock out, const uint8_t* block) {
    for (int texel = 0; texel < BlockTexels; ++texel) {
        out[texel][3] = uint8_t((block[texel / 2] >> texel % 2 * 4 & 0xF) * 17);
    }
}

static void DecodeDXT5Alpha(DecodedBlock out, const uint8_t* block) {
    const std::array<int, 8> palette = AlphaPalette(block[0], block[1]);
    const uint64_t indexes = Load<uint64_t>(block) >> 16;
    for (int texel = 0; texel < BlockTexels; ++texel) {
        out[texel][3] = uint8_t(palette[indexes >> 3 * texel & 7]);
    }
}

void DecompressS3TCImage(const BlockFormat& blockFormat, uint8_t* texels, const uint8_t* blocks, int width,
                         int height) {
    const bool hasAlphas = blockFormat.blockBytes == 16;
    for (int top = 0; top < height; top += 4) {
        for (int left = 0; left < width; left += 4, blocks += blockFormat.blockBytes) {
            DecodedBlock decoded;
            DecodeColorBlock(decoded, blocks + (hasAlphas ? 8 : 0), hasAlphas);
            if (hasAlphas) {
                const bool interpolated = blockFormat.format == GL_COMPRESSED_RGBA_S3TC_DXT5_EXT;
                (interpolated ? DecodeDXT5Alpha : DecodeDXT3Alpha)(decoded, blocks);
            }
            const size_t columns = size_t(std::min(4, width - left));
            for (int row = 0; row < std::min(4, height - top); ++row) {
                memcpy(texels + (size_t(top + row) * size_t(width) + size_t(left)) * 4, decoded[row * 4], columns * 4);
            }
        }
    }
}

template <class Word, class Convert> static void ConvertAll(void* out, size_t count, Convert convert) {
    for (size_t i = 0; i < count; ++i) {
        const Word word = Word(convert(i));
        memcpy(static_cast<Word*>(out) + i, &word, sizeof word);
    }
}

void ExpandDecodedTexels(void* out, GLenum type, const uint8_t* texels, size_t count) {
    const size_t components = count * 4;
    switch (type) {
        case GL_UNSIGNED_SHORT:
            return ConvertAll<uint16_t>(out, components, [&](size_t i) { return texels[i] * 0x101; });
        case GL_UNSIGNED_INT:
            return ConvertAll<uint32_t>(out, components, [&](size_t i) { return texels[i] * 0x01010101u; });
        case GL_FLOAT: return ConvertAll<float>(out, components, [&](size_t i) { return texels[i] * 0.003921569f; });
        case GL_UNSIGNED_SHORT_4_4_4_4:
            return ConvertAll<uint16_t>(out, count, [&](size_t i) {
                const uint8_t* texel = texels + i * 4;
                return texel[0] >> 4 << 12 | texel[1] >> 4 << 8 | (texel[2] & 0xF0) | texel[3] >> 4;
            });
        case GL_UNSIGNED_SHORT_5_5_5_1:
            return ConvertAll<uint16_t>(out, count, [&](size_t i) {
                const uint8_t* texel = texels + i * 4;
                return texel[0] >> 3 << 11 | texel[1] >> 3 << 6 | texel[2] >> 3 << 1 | texel[3] >> 7;
            });
        default: memcpy(out, texels, components);
    }
}
