// The way of a texture's texels into the chip's layouts, into compressed blocks and to the processor's pixels, beside
// memcpy of as many texels.
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "../measure.h"
#include "texture/s3tc.h"
#include "texture/surface_formats.h"

// Each benchmark prepares its input and looks up its format before the loop, then handles a whole
// 256 x 256 image, 65536 texels, in every iteration. Store, Compress and Fetch start from the
// picture that Pixels makes, Decompress from made-up blocks. Memcpy moves the same picture at four
// bytes a texel and is what the others name to Measure. No result is read, so ClobberMemory keeps
// the writes from being optimized away.
constexpr int Size = 256;

// A picture with some noise: four bytes a texel, and smooth from one to the next.
static std::vector<uint8_t> Pixels() {
    // The fixed seed gives every run and every benchmark the same picture.
    std::mt19937 random(1);
    std::vector<uint8_t> pixels(Size * Size * 4);
    for (size_t i = 0; i < pixels.size(); ++i) {
        // The value rises by one every 4 texels and once more each row, plus noise of 0 to 7, and
        // wraps at 256. Byte 1040, texel 4 of row 1, is 65 + 1 = 66 before the noise.
        pixels[i] = uint8_t(i / 16 + i / (Size * 4) + random() % 8);
    }
    return pixels;
}

static void Memcpy(benchmark::State& state) {
    const std::vector<uint8_t> pixels = Pixels();
    std::vector<uint8_t> copy(pixels.size());
    for (auto _ : Measure(state, "", Size * Size)) {
        memcpy(copy.data(), pixels.data(), pixels.size());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Memcpy);

static void Store(benchmark::State& state, TexelFormat id) {
    std::vector<uint8_t> pixels = Pixels();
    // Room for four bytes a texel, which agrees with the pitch of Size * 4 passed below.
    std::vector<uint32_t> surface(Size * Size);
    const TextureLevel level = {.data = pixels.data(), .width = Size, .height = Size, .depth = 1};
    const HwTextureFormat& format = GetHwTextureFormatRecord(id);
    for (auto _ : Measure(state, "Memcpy", Size * Size)) {
        format.store(nullptr, level, {0, 0, 0, Size, Size, 1},
                     {reinterpret_cast<uint8_t*>(surface.data()), Size * 4, 0});
        benchmark::ClobberMemory();
    }
}
BENCHMARK_CAPTURE(Store, Rgba, FormatRgba8);
BENCHMARK_CAPTURE(Store, Rgb, FormatRgb8);
BENCHMARK_CAPTURE(Store, Luminance, FormatLuminance8);

static void Compress(benchmark::State& state, GLenum internalFormat) {
    const std::vector<uint8_t> pixels = Pixels();
    const BlockFormat& format = *ChooseS3TCEncoder(internalFormat);
    // Blocks cover 4 x 4 texels, 8 bytes each for DXT1 and 16 for DXT5: 32768 and 65536 bytes for
    // this image.
    std::vector<uint8_t> blocks(format.ImageBytes(Size, Size));
    for (auto _ : Measure(state, "Memcpy", Size * Size)) {
        EncodeS3TCImage(format, blocks.data(), pixels.data(), GL_RGBA, GL_UNSIGNED_BYTE, Size, Size);
        benchmark::ClobberMemory();
    }
}
BENCHMARK_CAPTURE(Compress, Dxt1, GL_COMPRESSED_RGB_S3TC_DXT1_EXT);
BENCHMARK_CAPTURE(Compress, Dxt5, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT);

static void Decompress(benchmark::State& state) {
    const BlockFormat& format = *ChooseS3TCEncoder(GL_COMPRESSED_RGBA_S3TC_DXT5_EXT);
    // All blocks are alike, so this measures decoding at one fixed pattern and not over varied
    // content.
    const std::vector<uint8_t> blocks(format.ImageBytes(Size, Size), 0xB5);
    std::vector<uint8_t> texels(Size * Size * 4);
    for (auto _ : Measure(state, "Memcpy", Size * Size)) {
        DecompressS3TCImage(format, texels.data(), blocks.data(), Size, Size);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Decompress);

static void Fetch(benchmark::State& state, TexelFormat format) {
    // The same bytes are read as whatever the format says, even as DXT5 blocks. Four bytes a texel
    // is the most that is needed, so smaller formats use only the front of the buffer.
    std::vector<uint8_t> pixels = Pixels();
    std::vector<int32_t> numbers(Size * Size);
    // The texels are asked for by number, here all of them in order and in a single call.
    std::iota(numbers.begin(), numbers.end(), 0);
    std::vector<TexelBytes> texels(numbers.size());
    const TextureLevel level = {.data = pixels.data(), .width = Size, .height = Size, .depth = 1};
    const TexelFetch fetch = FindTexelFetch(format);
    for (auto _ : Measure(state, "Memcpy", Size * Size)) {
        fetch(level, nullptr, numbers.data(), int(numbers.size()), texels.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK_CAPTURE(Fetch, Rgba, FormatRgba8);
BENCHMARK_CAPTURE(Fetch, Rgb, FormatRgb8);
BENCHMARK_CAPTURE(Fetch, Luminance, FormatLuminance8);
BENCHMARK_CAPTURE(Fetch, Dxt5, FormatDxt5);

BENCHMARK_MAIN();
