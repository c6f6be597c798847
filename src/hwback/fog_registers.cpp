// Fog, by the chip for each pixel, or by a factor that each vertex brings.
#include <cmath>

#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "swrast/swrast.h"

static int32_t FloatToFixed(float value, int fractionBits) {
    return Truncate<int32_t>(std::ldexp(double(value), fractionBits));
}

// Sign, 7 exponent bits with a bias of 64, 10 mantissa bits.
static uint32_t FloatToFog18(float value) {
    const uint32_t bits = FloatBits(value), exponent = bits >> 23 & 0xFF, sign = bits >> 31 << 17;
    if (exponent < 63) {
        return 0;
    }
    return exponent - 63 > 127 ? sign | 0x1FFFF : sign | (exponent - 63) << 10 | (bits >> 13 & 0x3FF);
}

enum FogForm : uint32_t { FogByVertex = 4u << 24, FogLinear = 5u << 24, FogExp = 6u << 24, FogExp2 = 7u << 24 };

// Farther ranges don't fit into the chip's numbers.
static bool FogIsLinearByPixel(const FogState& fog) {
    return fog.mode == GL_LINEAR && fog.end - fog.start <= 1023 && fog.end <= 4095;
}

static void BuildPixelFogRegs(GLContext* context) {
    const FogState& fog = context->state.fog;
    RegisterImage& image = context->hw.built;
    uint32_t form = fog.mode == GL_EXP2 ? FogExp2 : FogExp;
    float coefficient = fog.density;
    if (FogIsLinearByPixel(fog)) {
        form = FogLinear;
        image[REG_FOG1] = uint32_t(FloatToFixed(fog.end, 6));
        image[REG_FOG2] = uint32_t(FloatToFixed(fog.linearScale, 10));
    } else if (fog.mode == GL_LINEAR) {  // an exponential one comes near
        coefficient = fog.start > 0.333f * fog.end ? 0 : 1.902f * fog.linearScale;
    }
    if (form != FogLinear) {
        image[REG_FOG3] = FloatToFog18(coefficient) & 0x3FFFF;
    }
    image[REG_FOG] = form | uint32_t(fog.byteColor[0]) << 16 | uint32_t(fog.byteColor[1]) << 8 | fog.byteColor[2];
}

static void BuildVertexFogRegs(GLContext* context) {
    constexpr float ln2 = 0.69314718f;
    const FogState& fog = context->state.fog;
    RegisterImage& image = context->hw.built;
    image[REG_FOG] = FogByVertex | RoundChannel255(fog.color[0]) << 16 | RoundChannel255(fog.color[1]) << 8 |
                     RoundChannel255(fog.color[2]);
    uint32_t& control = image[REG_LIGHT_CTL0];
    control = (control & ~0x500000u) | LIGHT_CTL0_FOG;
    float words[3] = {BitsFloat(image[REG_TNL_FOG]), BitsFloat(image[REG_TNL_FOG + 4]),
                      BitsFloat(image[REG_TNL_FOG + 8])};
    switch (fog.mode) {
        case GL_LINEAR:
            control |= LIGHT_CTL0_FOG_LINEAR;
            words[0] = fog.end;
            words[1] = fog.linearScale;
            break;
        case GL_EXP:
            control |= LIGHT_CTL0_FOG_EXP;
            words[2] = -fog.density / ln2;
            break;
        default: control |= LIGHT_CTL0_FOG_EXP2; words[2] = -fog.density * fog.density / ln2;
    }
    for (uint32_t i = 0; i < 3; ++i) {
        const uint32_t address = REG_TNL_FOG + i * 4;
        image[address] = FloatBits(words[i]);
        CommitRegister(context, address, REG_DIRTY_TNL_FOG);
    }
}

// Whether the chip's 10 fraction bits are too few for how fast linear fog thickens.
static bool RoundsSlopeAway(const FogState& fog) {
    const float slope = fog.linearScale, stored = std::ldexp(float(FloatToFixed(slope, 10)), -10);
    return FogIsLinearByPixel(fog) && std::abs(stored - slope) > 0.02f * std::abs(slope);
}

// Whether fog for each pixel is out of reach: the chip takes the distance from the perspective division.
static bool LacksPixelFog(const GLContext* context) {
    return RoundsSlopeAway(context->state.fog) || FogByCoordinate(context) || AnyUnitOfKind(context, KindProjective) ||
           context->matrices.projection.top->matrix.m[11] == 0;
}

void ValidateHwFog(GLContext* context) {
    HwState& hw = context->hw;
    ValidationState& validation = context->validation;
    SetBits(hw.built[REG_ENABLE0], ENABLE0_FOG, context->state.enable.bits & EnableFog);
    if (!(context->state.enable.bits & EnableFog)) {
        hw.built[REG_ENABLE1] |= ENABLE1_VERTEX_FOG;
        SetBits(hw.built[REG_LIGHT_CTL0], 0xF0000, false);
        return;
    }
    if (validation.rasterModes & RMF_FRAGMENT_FOG && LacksPixelFog(context)) {
        validation.rasterModes = (validation.rasterModes & ~uint32_t(RMF_FRAGMENT_FOG)) | RMF_VERTEX_FOG;
    }
    const bool vertexFog = validation.rasterModes & RMF_VERTEX_FOG;
    if (vertexFog != hw.vertexFog) {
        hw.vertexFog = vertexFog;
        validation.dirtyGroups |= DIRTY_VERTICES;
    }
    SetBits(hw.built[REG_LIGHT_CTL0], 0xF0000, false);
    SetBits(hw.built[REG_ENABLE1], ENABLE1_VERTEX_FOG, vertexFog);
    hw.built[REG_ENABLE0] |= ENABLE0_FOG_PERSPECTIVE;
    vertexFog ? BuildVertexFogRegs(context) : BuildPixelFogRegs(context);
}
