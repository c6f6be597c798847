// Textures of the driver's own, through which the chip stipples lines and polygons, rounds points and compares depths.
// Each pattern is written when it is needed, to a place in a ring: commands that wait may still read the former ones.
#include <ddraw.h>

#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"

constexpr uint32_t RingSize = 0x10000;

// Part of a disc in each texel, as alpha: its upper left quarter, the others are mirrored.
static constexpr uint8_t Disc[8][8] = {
    {0x00, 0x00, 0x00, 0x00, 0x30, 0x97, 0xDB, 0xFB}, {0x00, 0x00, 0x09, 0x9A, 0xFE, 0xFF, 0xFF, 0xFF},
    {0x00, 0x09, 0xBF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, {0x00, 0x9A, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
    {0x2E, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, {0x98, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
    {0xDB, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, {0xFB, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
};

static void WriteDisc(const GLContext*, uint8_t* texels) {
    auto* out = reinterpret_cast<uint32_t*>(texels);
    for (int y = 0; y < 16; ++y) {
        for (int x = 0; x < 16; ++x) {
            *out++ = uint32_t(Disc[std::min(y, 15 - y)][std::min(x, 15 - x)]) << 24;
        }
    }
}

static void WriteLinePattern(const GLContext* context, uint8_t* texels) {
    auto* out = reinterpret_cast<uint16_t*>(texels);
    for (int i = 0; i < 16; ++i) {
        *out++ = context->state.line.stipplePattern >> i & 1 ? 0xFFFF : 0;
    }
}

static void WritePolygonPattern(const GLContext* context, uint8_t* texels) {
    auto* out = reinterpret_cast<uint16_t*>(texels);
    for (uint32_t row : context->raster.span.stippleRows) {
        for (int i = 31; i >= 0; --i) {
            *out++ = row >> i & 1 ? 0xFFFF : 0;
        }
    }
}

// All numbers of 16 bits, as the depths of a texture lie there: the high byte in the colours, which is the same in a
// row, and the low one in alpha. Before and behind them lie rows of the least and the greatest, for what is nearer or
// farther than depths can be.
static void WriteRamp(const GLContext*, uint8_t* texels) {
    auto* out = reinterpret_cast<uint32_t*>(texels);
    for (int number = -0x8000; number < 0x18000; ++number) {
        const auto depth = uint32_t(std::clamp(number, 0, 0xFFFF));
        *out++ = depth << 24 | (depth >> 8) * 0x010101;
    }
}

static constexpr struct {
    EmulationImage image;
    void (*write)(const GLContext*, uint8_t* texels);
    TexelStaging EmulationTextures::*memory = &EmulationTextures::ring;
} Contents[EmulationCount] = {
    {},
    {{.layout = TEXEL_ARGB8888, .pitch = 64, .width = 16, .height = 16}, WriteDisc},
    {{.layout = TEXEL_ARGB1555, .pitch = 32, .width = 16, .height = 1}, WriteLinePattern},
    {{.layout = TEXEL_ARGB1555, .pitch = 64, .width = 32, .height = 32}, WritePolygonPattern},
    {{.layout = TEXEL_ARGB8888, .pitch = 1024, .width = 256, .height = 512}, WriteRamp, &EmulationTextures::ramp},
};

void ForgetEmulationImage(GLContext* context, Emulation emulation) {
    context->hw.emulationTextures.images[int(emulation)] = {};
    MarkDirty(context, DIRTY_TEXTURE);
}

bool PlaceEmulationImage(GLContext* context) {
    EmulationTextures& textures = context->hw.emulationTextures;
    const auto& content = Contents[int(context->hw.emulation)];
    TexelStaging& memory = textures.*content.memory;
    const auto forgetAll = [&textures] { std::fill_n(textures.images, EmulationCount, EmulationImage{}); };
    if (memory.memory.surface && memory.memory.surface->IsLost() != DD_OK) {
        context->procs.finishEngine(context);
        forgetAll();
    }
    EmulationImage& image = textures.images[int(context->hw.emulation)];
    if (image.chipAddress) {
        return true;
    }
    const uint32_t bytes = content.image.pitch * content.image.height;
    const StagedTexels staged = StageTexels(context, &memory, bytes, std::max(bytes, RingSize), false);
    if (!staged.texels) {
        return false;
    }
    if (memory.used == bytes) {  // it began anew, over the other textures
        forgetAll();
    }
    content.write(context, staged.texels);
    image = content.image;
    image.chipAddress = staged.chipAddress;
    return true;
}
