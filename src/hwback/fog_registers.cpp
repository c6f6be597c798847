// Fog, by the chip for each pixel, or by a factor that each vertex brings.
#include <cmath>

#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "swrast/swrast.h"

constexpr int FogEndBits = 6, FogSlopeBits = 10;  // of the fractions in the chip's numbers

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

static void BuildPixelFogRegs(GLContext* context) {
    const FogState& fog = context->state.fog;
    auto set = [context](uint32_t address, uint32_t word) { SetRegister(context, address, word, REG_DIRTY_FOG); };
    uint32_t form = fog.mode == GL_EXP2 ? FogExp2 : FogExp;
    if (fog.mode == GL_LINEAR) {
        form = FogLinear;
        set(REG_FOG1, uint32_t(FloatToFixed(fog.end, FogEndBits)));
        set(REG_FOG2, uint32_t(FloatToFixed(fog.linearScale, FogSlopeBits)));
    } else {
        set(REG_FOG3, FloatToFog18(fog.density) & 0x3FFFF);
    }
    set(REG_FOG, form | uint32_t(fog.byteColor[0]) << 16 | uint32_t(fog.byteColor[1]) << 8 | fog.byteColor[2]);
}

static void BuildVertexFogRegs(GLContext* context) {
    constexpr float ln2 = 0.69314718f;
    const FogState& fog = context->state.fog;
    SetRegister(context, REG_FOG,
                FogByVertex | RoundChannel255(fog.color[0]) << 16 | RoundChannel255(fog.color[1]) << 8 |
                    RoundChannel255(fog.color[2]),
                REG_DIRTY_FOG);
    uint32_t& control = context->hw.built.lighting;
    control = (control & ~LIGHT_CTL0_NO_FOG) | LIGHT_CTL0_FOG;
    auto set = [context](uint32_t word, float value) {
        SetRegister(context, REG_TNL_FOG + word * 4, FloatBits(value), REG_DIRTY_TNL_FOG);
    };
    switch (fog.mode) {
        case GL_LINEAR:
            control |= LIGHT_CTL0_FOG_LINEAR;
            set(0, fog.end);
            set(1, fog.linearScale);
            break;
        case GL_EXP:
            control |= LIGHT_CTL0_FOG_EXP;
            set(2, -fog.density / ln2);
            break;
        default: control |= LIGHT_CTL0_FOG_EXP2; set(2, -fog.density * fog.density / ln2);
    }
}

// Whether the chip has numbers for where linear fog is thickest, and for how fast it gets there.
static bool HasNumbersFor(const FogState& fog) {
    if (fog.mode != GL_LINEAR) {
        return true;
    }
    const auto lost = [](float value, int fractionBits) {
        return std::abs(value - std::ldexp(float(FloatToFixed(value, fractionBits)), -fractionBits));
    };
    const float slope = std::abs(fog.linearScale);
    return fog.end <= 4095 && lost(fog.end, FogEndBits) * slope <= 0.02f && lost(slope, FogSlopeBits) <= 0.02f * slope;
}

// Whether fog for each pixel is out of reach: the chip takes the distance from the perspective division.
static bool LacksPixelFog(const GLContext* context) {
    return !HasNumbersFor(context->state.fog) || FogByCoordinate(context) || AnyUnitOfKind(context, KindProjective) ||
           context->hw.recent.needs & NeedVertexFog ||
           context->matrices.projectionKind != ProjectionKind::DividesByDepth;
}

void ValidateHwFog(GLContext* context) {
    HwState& hw = context->hw;
    ValidationState& validation = context->validation;
    const bool on = context->state.enable.bits & EnableFog;
    SetBits(hw.built.enable0, ENABLE0_FOG, on);
    SetBits(hw.built.lighting, LIGHT_CTL0_FOG_FORM, false);
    if (!on) {
        hw.built.enable1 |= ENABLE1_VERTEX_FOG;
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
    SetBits(hw.built.enable1, ENABLE1_VERTEX_FOG, vertexFog);
    // The older family has one w for all, and a projected texture's q is in it.
    const bool ownW = ChipFamily == 2048 || !AnyUnitOfKind(context, KindProjective);
    SetBits(hw.built.enable0, ENABLE0_FOG_PERSPECTIVE, ownW);
    vertexFog ? BuildVertexFogRegs(context) : BuildPixelFogRegs(context);
}
