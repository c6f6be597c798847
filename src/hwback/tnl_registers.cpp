#include "hwback/tnl_registers.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"

static void WriteFloats(GLContext* context, uint32_t address, const float* values, int count) {
    for (int i = 0; i < count; ++i) {
        WriteRegister(context, address + uint32_t(i) * 4, FloatBits(values[i]));
    }
}

// ---- Viewport and matrices -----------------------------------------------------------------------------------------

void EmitViewportRegs(GLContext* context) {
    const ViewportState& viewport = context->state.viewport;
    float scale[3] = {float(viewport.width), -float(viewport.height), float(viewport.zFar - viewport.zNear)};
    float offset[3] = {float(viewport.x), BiasWindowY(context, float(viewport.y)) - context->window.originYF,
                       float(viewport.zNear)};
    const auto rows = float(ImageRows(context));
    scale[1] *= rows;
    offset[0] -= 0.5f;  // the chip counts from the middle of the first pixel
    offset[1] = offset[1] * rows - 0.5f;
    if (Config.viewportDiv) {
        for (int i = 0; i < 2; ++i) {
            scale[i] /= float(Config.viewportDiv);
            offset[i] /= float(Config.viewportDiv);
        }
    }
    if (ChipFamily == 2048) {  // x and y from -w to w, with a bias
        const float bias = Config.snap6Mode ? 196608.0f : 786432.0f;
        for (int i = 0; i < 2; ++i) {
            scale[i] /= 2;
            offset[i] += scale[i] + bias;
        }
    } else if (context->state.enable.bits &
               (EnablePolygonOffsetPoint | EnablePolygonOffsetLine | EnablePolygonOffsetFill)) {
        offset[2] += context->state.polygon.offsetUnits * context->buffers.depth.offsetUnit;
    }
    for (uint32_t i = 0; i < 3; ++i) {
        WriteRegister(context, REG_VIEWPORT + i * 8, FloatBits(scale[i]));
        WriteRegister(context, REG_VIEWPORT + i * 8 + 4, FloatBits(offset[i]));
    }
}

// Some programs place things exactly on the edge of the view, where the chip drops them.
static float MoveOffEdge(float w) {
    for (float edge : {1536.0f, BitsFloat(0x444BA591), BitsFloat(0x43E24630), 1221.8805f}) {
        if (w == edge) {
            return w + 0.0001f;
        }
    }
    return w == BitsFloat(0xC2B504F3) ? w - 0.0002f : w;
}

void EmitMatrixRegs(GLContext* context) {
    const MatrixStackEntry& top = *context->matrices.modelView.top;
    const __m128 halved = AxesFromZero();
#pragma GCC unroll 4
    for (uint32_t column = 0; column < 4; ++column) {
        const __m128 row = _mm_loadu_ps(top.combined.m + column * 4), w = _mm_shuffle_ps(row, row, 0xFF);
        const __m128 middle = _mm_mul_ps(_mm_add_ps(row, w), _mm_set1_ps(0.5f));
        WriteRegisters(context, REG_MATRIX + column * 16,
                       _mm_or_ps(_mm_and_ps(halved, middle), _mm_andnot_ps(halved, row)));
        WriteRegisters(context, REG_MODELVIEW + column * 12, _mm_loadu_ps(top.matrix.m + column * 4), 3);
    }
    if (ChipFamily == 1024 && context->appPatchFlags & PatchMoveOffEdge) {
        WriteRegister(context, REG_MATRIX + 60, FloatBits(MoveOffEdge(top.combined.m[15])));
    }
}

void EmitNormalMatrixRegs(GLContext* context) {
    const MatrixStackEntry* top = ModelViewWithInverse(context);
    const __m128 scale = _mm_set1_ps(context->state.enable.bits & EnableRescaleNormal ? top->normalScale : 1);
    for (uint32_t column = 0; column < 3; ++column) {
        WriteRegisters(context, REG_NORMAL_MATRIX + column * 12,
                       _mm_mul_ps(_mm_loadu_ps(top->inverse.m + column * 4), scale), 3);
    }
}

// ---- Materials -----------------------------------------------------------------------------------------------------

// Three channels from 0 to 255, and an alpha that is a whole number.
static __m128i MaterialWords(const float color[4]) {
    const __m128 full = _mm_set1_ps(255), channels = _mm_loadu_ps(color);
    const __m128 clamped = _mm_min_ps(_mm_max_ps(channels, _mm_setzero_ps()), _mm_set1_ps(1));
    const __m128i alpha = _mm_setr_epi32(0, 0, 0, -1);
    return _mm_or_si128(_mm_andnot_si128(alpha, _mm_castps_si128(_mm_mul_ps(channels, full))),
                        _mm_and_si128(alpha, _mm_cvttps_epi32(_mm_mul_ps(clamped, full))));
}

static void SendMaterial(GLContext* context, uint32_t block, const MaterialParams& material, bool changedOnly) {
    float emission[4];
    UnscaleColor(context, emission, material.emission);
    const float* const colors[] = {material.diffuse, material.ambient, material.specular, emission};
    uint32_t address = block;
    for (const float* color : colors) {
        const __m128i words = MaterialWords(color);
        auto* sent = reinterpret_cast<__m128i*>(&context->hw.wanted[address]);
        if (!changedOnly || _mm_movemask_epi8(_mm_cmpeq_epi32(words, _mm_loadu_si128(sent))) != 0xFFFF) {
            _mm_storeu_si128(sent, words);
            WriteRegisters(context, address, words);
        }
        address += 16;
    }
    const uint32_t shininess = FloatBits(material.shininess);
    if (!changedOnly || context->hw.wanted[address] != shininess) {
        context->hw.wanted[address] = shininess;
        WriteRegister(context, address, shininess);
    }
}

void EmitMaterialRegs(GLContext* context) {
    const bool changedOnly = std::exchange(context->hw.materialsSent, true);
    const LightingState& lighting = context->state.lighting;
    const uint32_t control = context->hw.wanted[REG_TNL_CTL0];
    const bool frontIsA = !(control & TNL_CTL0_FRONT_IS_CCW);  // block A colours clockwise faces
    SendMaterial(context, REG_MATERIAL_A, frontIsA ? lighting.front : lighting.back, changedOnly);
    if (control & TNL_CTL0_TWO_SIDE || !changedOnly) {
        SendMaterial(context, REG_MATERIAL_B, frontIsA ? lighting.back : lighting.front, changedOnly);
    }
}

// ---- Lights --------------------------------------------------------------------------------------------------------

// Where the registers of a light block lie; a vector's components stand `stride` bytes apart.
struct LightBlock {
    uint32_t size, stride;
    uint32_t direction, ambient, specular, diffuse, range, attenuation, exponent, cosCutoff, spotRange;
};
static constexpr LightBlock LightBlock1024 = {0x80, 8, 0x18, 0x30, 0x3C, 0x48, 0x54, 0x58, 0x64, 0x68, 0x6C};
static constexpr LightBlock LightBlock2048 = {0x60, 4, 0x0C, 0x18, 0x24, 0x30, 0x3C, 0x40, 0x4C, 0x50, 0x54};

enum class LightKind { Positional, Spot, Directional };
static LightKind KindOfLight(const LightParams& light) {
    return IsDirection(light.eyePosition) ? LightKind::Directional
           : light.spotCutoff != 180.0f   ? LightKind::Spot
                                          : LightKind::Positional;
}

// A directional light comes from one side: the whole scene lies at one place of its cone.
static float StrengthInCone(const LightParams& light) {
    if (light.spotCutoff == 180) {
        return 1;
    }
    float toLight[3], axis[3];
    NormalizeVector3(toLight, light.eyePosition);
    NormalizeVector3(axis, light.spotDirection);
    const float cosine = -(toLight[0] * axis[0] + toLight[1] * axis[1] + toLight[2] * axis[2]);
    return cosine < cosf(light.spotCutoff * 0.017453292f) ? 0 : powf(std::max(cosine, 0.0f), light.spotExponent);
}

static void EmitLight(GLContext* context, uint32_t base, const LightBlock& block, const LightParams& light) {
    auto vector = [&](uint32_t offset, const float* v) {
        for (uint32_t i = 0; i < 3; ++i) {
            WriteRegister(context, base + offset + i * block.stride, FloatBits(v[i]));
        }
    };
    auto single = [&](uint32_t offset, float value) { WriteRegister(context, base + offset, FloatBits(value)); };
    const LightKind kind = KindOfLight(light);
    const float strength = kind == LightKind::Directional ? StrengthInCone(light) : 1;
    auto color = [&](uint32_t offset, const float scaled[4]) {
        float channels[4];
        UnscaleColor(context, channels, scaled);
        for (float& channel : channels) {
            channel *= strength;
        }
        WriteFloats(context, base + offset, channels, 3);
    };
    const float* place = light.eyePosition;
    float direction[3];
    if (kind == LightKind::Directional) {
        NormalizeVector3(direction, place);
        vector(block.direction, direction);
        vector(0, ChipFamily == 2048 ? direction : place);
    } else {
        const float scale = 1 / place[3], position[3] = {place[0] * scale, place[1] * scale, place[2] * scale};
        const float attenuation[3] = {light.constantAttenuation, light.linearAttenuation, light.quadraticAttenuation};
        vector(0, position);
        WriteRegister(context, base + block.range, 0x7F7FFFFF);  // without end
        WriteFloats(context, base + block.attenuation, attenuation, 3);
        if (ChipFamily == 2048) {
            WriteRegister(context, base + 0x5C, 0x5F7FFFFF);
        }
    }
    if (kind == LightKind::Spot) {
        NormalizeVector3(direction, light.spotDirection);
        for (float& component : direction) {
            component = -component;
        }
        vector(block.direction, direction);
        single(block.cosCutoff, cosf(light.spotCutoff * 0.017453292f));
        single(block.exponent, light.spotExponent);
        single(block.spotRange, 0);
        single(block.spotRange + 4, 1);
    }
    color(block.ambient, light.ambient);
    color(block.specular, light.specular);
    color(block.diffuse, light.diffuse);
}

void EmitLightRegs(GLContext* context) {
    const LightBlock& block = ChipFamily == 2048 ? LightBlock2048 : LightBlock1024;
    uint32_t base = REG_LIGHT;
    for (uint32_t left = context->state.enable.lights; left; left &= left - 1, base += block.size) {
        EmitLight(context, base, block, context->state.lighting.lights[std::countr_zero(left)]);
    }
}

void EmitLightModelRegs(GLContext* context) {
    float ambient[4];
    UnscaleColor(context, ambient, context->state.lighting.model.ambient);
    WriteFloats(context, REG_LIGHT_MODEL_AMBIENT, ambient, 3);
}

// ---- Control words -------------------------------------------------------------------------------------------------

// Tells the kinds of the enabled lights.
static void ValidateLights(GLContext* context) {
    HwState& hw = context->hw;
    const uint32_t lights = context->state.enable.lights;
    uint32_t &control0 = hw.built.lighting, &control1 = hw.built.lightKinds;
    control0 &= ~uint32_t(LIGHT_CTL0_LIGHTS);
    control1 &= 0xFFFF;
    int count = 0;
    for (uint32_t left = lights; left; left &= left - 1, ++count) {
        const LightKind kind = KindOfLight(context->state.lighting.lights[std::countr_zero(left)]);
        control0 |= 1u << count;
        control1 |= kind == LightKind::Directional ? 0x80000000 >> 2 * count
                    : kind == LightKind::Spot      ? 0x40000000 >> 2 * count
                                                   : 0;
    }
    if (std::exchange(hw.lights, lights) != lights) {  // others have the places now
        hw.dirty |= REG_DIRTY_LIGHTS;
    }
}

struct ColorMaterialRow {
    GLenum mode;
    uint32_t vertexColor;  // cleared in the first lighting word
    uint32_t code2048;
};
static constexpr ColorMaterialRow ColorMaterialRows[] = {
    {GL_AMBIENT, 1u << 25, 0x2A2},
    {GL_DIFFUSE, 1u << 31 | 1u << 21, 0xA8},
    {GL_SPECULAR, 1u << 29 | 1u << 23, 0x22A},
    {GL_EMISSION, 1u << 27, 0x28A},
    {GL_AMBIENT_AND_DIFFUSE, 1u << 31 | 1u << 25 | 1u << 21, 0xA0},
};

static void ValidateColorMaterial(GLContext* context) {
    const LightingState& lighting = context->state.lighting;
    const bool on = context->state.enable.bits & EnableColorMaterial && lighting.colorMaterialFace != GL_BACK &&
                    !context->hw.brightMaterials;
    uint32_t &control = context->hw.built.lighting, &kinds = context->hw.built.lightKinds;
    uint32_t code = 0x2AA;
    control |= LIGHT_CTL0_MATERIAL_COLORS;
    SetBits(control, LIGHT_CTL0_VERTEX_COLOR, on);
    for (const ColorMaterialRow& row : ColorMaterialRows) {
        if (on && row.mode == lighting.colorMaterialMode) {
            control &= ~row.vertexColor;
            code = row.code2048;
        }
    }
    if (ChipFamily == 2048) {
        kinds = (kinds & 0xFFFF0000) | code;
    }
}

// True when the chip finds what follows the colour in another place than before.
static bool ChooseBrightMaterials(GLContext* context) {
    HwState& hw = context->hw;
    const bool bright = !hw.softwareTnl && LightsByColor(context) && IsBright(context->state.current.color);
    hw.dirty |= bright ? REG_DIRTY_MATERIAL : 0u;
    return std::exchange(hw.brightMaterials, bright) != bright;
}

void FollowBrightColor(GLContext* context) {
    if (ChooseBrightMaterials(context)) {
        ValidateColorMaterial(context);
        CommitLightingRegisters(context);
    }
}

static void SetSecondaryColor(GLContext* context, bool on) {
    BuiltWords& built = context->hw.built;
    if (on != ((built.enable1 & ENABLE1_SECONDARY_COLOR) != 0)) {
        context->validation.dirtyGroups |= DIRTY_STAGES;  // some chips add it there
    }
    SetBits(built.enable1, ENABLE1_SECONDARY_COLOR, on);
    SetBits(built.enable0, ENABLE0_SECONDARY_COLOR, on && ChipFamily == 2048);
}

void ValidateHwLighting(GLContext* context) {
    const LightModelParams& model = context->state.lighting.model;
    const bool byChip = !context->hw.softwareTnl;
    const bool colorSum = context->state.enable.bits & EnableColorSum;
    const bool separateSpecular = model.colorControl != GL_SINGLE_COLOR;
    uint32_t &transform = context->hw.built.transform, &control = context->hw.built.lighting;
    ChooseBrightMaterials(context);
    transform = ChipFamily < 2048 ? 0x20 : 0;
    SetSecondaryColor(context, LightingOn(context) ? separateSpecular : colorSum);
    SetBits(control, LIGHT_CTL0_TWO_VERTEX_COLORS, byChip && colorSum && !LightingOn(context));
    if (byChip && LightingOn(context)) {
        transform |= TNL_CTL0_LIGHTING;
        SetBits(transform, TNL_CTL0_SINGLE_COLOR, !separateSpecular);
        SetBits(transform, TNL_CTL0_TWO_SIDE | TNL_CTL0_PICK_SIDE, model.twoSide);
        SetBits(transform, TNL_CTL0_FRONT_IS_CCW, model.twoSide && context->state.polygon.frontFace != GL_CW);
        control |= LIGHT_CTL0_LIGHTING;
        SetBits(control, LIGHT_CTL0_LOCAL_VIEWER, model.localViewer);
        SetBits(control, LIGHT_CTL0_NORMALIZE, context->state.enable.bits & EnableNormalize);
        ValidateColorMaterial(context);
        ValidateLights(context);
    } else {
        control &= ~uint32_t(LIGHT_CTL0_LIGHTING | LIGHT_CTL0_LOCAL_VIEWER | LIGHT_CTL0_NORMALIZE);
        control |= LIGHT_CTL0_VERTEX_COLOR;
        SetBits(transform, TNL_CTL0_SECONDARY_COLOR, byChip && colorSum);
    }
    // The sides' materials change places.
    if ((transform ^ context->hw.wanted[REG_TNL_CTL0]) & (TNL_CTL0_TWO_SIDE | TNL_CTL0_FRONT_IS_CCW)) {
        context->hw.dirty |= REG_DIRTY_MATERIAL;
    }
}
