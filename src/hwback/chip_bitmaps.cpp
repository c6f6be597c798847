// Bitmaps drawn by the chip: each is a texture whose set bits let the raster colour through.
#include <emmintrin.h>

#include <bit>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "pixel/pixel.h"
#include "texture/texture.h"

constexpr int LargestTexture = 2048;
constexpr uint32_t RingSize = 0x100000;

struct BitmapTexture {
    uint32_t width, height, chipAddress;
};

static bool UploadBitmapTexture(GLContext* context, const BitmapParams& params, const GLubyte* bits,
                                BitmapTexture* texture) {
    const uint32_t rowBytes = (uint32_t(params.width) + 7) / 8;
    *texture = {std::bit_ceil(rowBytes * 8), std::bit_ceil(uint32_t(params.height))};
    const StagedTexels staged =
        StageTexels(context, &context->device.bitmaps, texture->width * texture->height * 2, RingSize, false);
    if (!staged.texels) {
        return false;
    }
    texture->chipAddress = staged.chipAddress;
    const __m128i places = _mm_setr_epi16(0x80, 0x40, 0x20, 0x10, 0x08, 0x04, 0x02, 0x01);
    uint8_t* row = staged.texels;
    for (int y = 0; y < params.height; ++y, row += texture->width * 2) {
        auto* texels = reinterpret_cast<__m128i*>(row);
        for (uint32_t i = 0; i < rowBytes; ++i) {
            const __m128i set = _mm_and_si128(_mm_set1_epi16(*bits++), places);
            _mm_storeu_si128(texels + i, _mm_cmpeq_epi16(set, places));
        }
    }
    return true;
}

// ---- Engine state --------------------------------------------------------------------------------------------------

constexpr uint32_t VertexWords = 7;
// Written anew for each bitmap.
constexpr uint32_t OwnGroups = REG_DIRTY_ENABLE0 | REG_DIRTY_ENABLE1 | REG_DIRTY_BUFCTL;

static void SetupBitmapTextureState(GLContext* context, const BitmapTexture& texture) {
    const RegisterImage& image = context->hw.wanted;
    const bool newer = ChipFamily == 2048;
    constexpr uint32_t firstUnit = REG_TEX_UNIT, oneUnit = 1u << 12;
    constexpr uint32_t off0 = ENABLE0_TEXTURE_PLAIN | ENABLE0_FOG | ENABLE0_SECONDARY_COLOR | ENABLE0_CULL |
                              ENABLE0_TEXTURE_UNITS | ENABLE0_CLIP_PLANES;
    constexpr uint32_t off1 = ENABLE1_COMBINERS | ENABLE1_SECONDARY_COLOR | ENABLE1_POLYGON_OFFSET | ENABLE1_MASK_UNITS;
    constexpr uint32_t coarseZ = BUFCTL_UPDATE_COARSE_Z | BUFCTL_TEST_COARSE_Z;
    const struct {
        uint32_t address, value;
    } rows[] = {
        {REG_ENABLE0, (image[REG_ENABLE0] & ~off0) | ENABLE0_TEXTURE | oneUnit},
        {REG_ENABLE1, (image[REG_ENABLE1] & ~off1) | ENABLE1_MASK_UNIT},
        {REG_BUFCTL, (image[REG_BUFCTL] & ~coarseZ) | (newer ? uint32_t(BUFCTL_POLYGON_MODE) : 0u)},
        {firstUnit + TEX_CONTROL, TEXEL_ARGB1555 | TEX_REPEAT_S * 3 | (newer ? 1u : 4u)},
        {firstUnit + TEX_FILTER, 0},
        {firstUnit + TEX_SIZE, texture.width << 12 | texture.height | (newer ? 0x1000000u : 0u)},
        {firstUnit + TEX_BORDER, 0},
        {firstUnit + TEX_ADDRESS, texture.chipAddress},
        {firstUnit + TEX_PITCH, EncodeTexturePitch(texture.width * 2) << 16},
        {REG_VTX_WORDMASK, (1u << VertexWords) - 1},
        {REG_VTX_SLOTS0, 0x09863210},  // x, y, z, 1 / w, colour, s, t
        {REG_PRIM_SETUP, PlacedTrianglesSetup()},
        {REG_VTX_TEXDIM, 0},
        {REG_VTX_SIZE, VertexWords << 20},
    };
    for (const auto& row : rows) {
        WriteRegister(context, row.address, row.value);
    }
    if (newer) {
        WriteRegister(context, REG_VTX_HIGHSLOT, 0);
    }
}

// The next primitive brings its own state.
static void RestoreBitmapTextureState(GLContext* context) {
    context->hw.dirty |= OwnGroups;
    context->hw.texDirty |= 0xFF;  // of the first unit
    context->hw.reopenRequest = true;
    ClipToClipBox(context);
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

static uint32_t PackBitmapColor(GLContext* context) {
    const float(&plain)[4] = *context->state.rasterVertex.colors;
    if (context->textures.activeCount == 0 && !(context->state.enable.bits & EnableFog)) {
        return PackColorRGBA255(plain);
    }
    const TextureReading textures(context);
    float color[4];
    FindBitmapColor(context, color);
    for (int c = 0; c < 4; ++c) {
        color[c] /= context->colorScales.toBuffer[c];
    }
    return PackColorRGBA255(color);
}

// The corners lie between pixels, so that each pixel's centre meets the centre of its texel.
static void WriteQuad(GLContext* context, const BitmapParams& params, const BitmapPlace& place,
                      const BitmapTexture& texture, uint32_t color) {
    const float left = float(place.x - context->window.originX) - 0.5f, right = left + float(params.width);
    const float bottom = float(place.y - context->window.originY) + 0.5f, top = bottom - float(params.height);
    const float s = float(params.width) / float(texture.width), t = float(params.height) / float(texture.height);
    const float corners[4][4] = {{left, bottom, 0, 0}, {left, top, 0, t}, {right, top, s, t}, {right, bottom, s, 0}};
    const uint32_t depth = FloatBits(context->state.rasterVertex.window[2]);
    WritePacketHeader(context, 6 * VertexWords);
    uint32_t* out = context->device.queue.cursor;
    for (int corner : {0, 1, 2, 0, 2, 3}) {
        const float* at = corners[corner];
        const uint32_t words[VertexWords] = {FloatBits(at[0]), FloatBits(at[1]), depth, FloatBits(1), color,
                                             FloatBits(at[2]), FloatBits(at[3])};
        memcpy(out, words, sizeof words);
        out += VertexWords;
    }
    context->device.queue.cursor = out;
    PadCommandBuffer8(context);
    HwPrimFuncs.endSequenceA(context);
    HwPrimFuncs.endSequenceB(context);
}

static bool IsVisible(const GLContext* context, const BitmapParams& params, const BitmapPlace& place) {
    const Box box = context->window.Biased(context->window.pixelBox);
    return place.x < box.x1 && place.x + params.width > box.x0 && place.y >= box.y0 && place.y - params.height < box.y1;
}

static void DrawBitmapAsTexture(GLContext* context, const BitmapParams& params, const GLubyte* bits) {
    if (!context->state.rasterValid) {
        return;
    }
    const BitmapPlace place = PlaceOfBitmap(context, params);
    if (bits && IsVisible(context, params, place)) {
        BitmapTexture texture;
        const bool fits = params.width <= LargestTexture && params.height <= LargestTexture;
        if (!fits || !UploadBitmapTexture(context, params, bits, &texture)) {
            return RasterizeBitmapSw(context, params, bits);
        }
        const uint32_t color = PackBitmapColor(context);
        SetHwClipRect(context, context->window.pixelBox);
        EmitFragmentHwState(context, OwnGroups);
        SetupBitmapTextureState(context, texture);
        WriteQuad(context, params, place, texture, color);
        RestoreBitmapTextureState(context);
    }
    MoveRasterPosition(context, params.xMove, params.yMove);
}

// Validation leaves out what the processor needs for textures while the chip draws everything.
static void DrawFirstBitmap(GLContext* context, const BitmapParams& params, const GLubyte* bits) {
    PickTextureProcs(context);
    context->pixel.bitmap = DrawBitmapAsTexture;
    DrawBitmapAsTexture(context, params, bits);
}

void PickHwBitmapProc(GLContext* context) {
    const bool byChip = !HasMode(context, RMF_FRONT_BUFFER) && !DrawsSamples(context) && !context->device.stereoOn &&
                        context->renderMode == GL_RENDER && !FallsBack(context, PrimTriangles) &&
                        context->applicationId != AppConformTest;
    context->pixel.bitmap = byChip ? DrawFirstBitmap : RasterizeBitmapSw;
}
