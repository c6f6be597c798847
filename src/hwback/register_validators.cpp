// From GL state to the chip's registers: depth, stencil, blending, alpha test, culling, offset; and the words that are
// ready only when all parts are through.
#include <bit>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "swrast/swrast.h"

// ---- Depth and stencil ---------------------------------------------------------------------------------------------

static void ValidateDepthTest(GLContext* context) {
    BuiltWords& built = context->hw.built;
    const DepthState& depth = context->state.depth;
    const bool on = HasMode(context, RMF_DEPTH), writes = on && depth.writeMask;
    SetBits(built.enable0, ENABLE0_DEPTH_TEST, on);
    SetBits(built.enable0, ENABLE0_DEPTH_WRITE, writes);
    if (!on) {
        return;
    }
    const bool lessAsLequal = depth.func == GL_LESS && context->appPatchFlags & PatchLessAsLequal;
    const uint32_t function = lessAsLequal ? GL_LEQUAL - GL_NEVER : depth.func - GL_NEVER;
    built.depth = (built.depth & ~DEPTH_FUNCTION) | (function & 7) << 16;
    if (writes && context->device.coarseZOn) {
        built.bufferControl |= BUFCTL_UPDATE_COARSE_Z;
    } else if (!writes && ChipFamily == 1024) {
        built.bufferControl &= ~uint32_t(BUFCTL_UPDATE_COARSE_Z);
    }
}

static uint32_t StencilActionCode(GLenum action) {
    switch (action) {
        case GL_ZERO: return 1;
        case GL_REPLACE: return 2;
        case GL_INCR: return 3;
        case GL_DECR: return 4;
        case GL_INVERT: return 5;
        case GL_INCR_WRAP_EXT: return 6;
        case GL_DECR_WRAP_EXT: return 7;
        default: return 0;
    }
}

static void ValidateStencilTest(GLContext* context) {
    BuiltWords& built = context->hw.built;
    const StencilState& state = context->state.stencil;
    const bool on = HasMode(context, RMF_STENCIL);
    SetBits(built.enable0, ENABLE0_STENCIL, on);
    SetBits(built.enable1, ENABLE1_DEPTH_MASK, false);
    if (!on) {
        return;
    }
    const uint32_t writeMask = uint32_t(state.writeMask & 0xFF) << 24;
    if (!(built.enable0 & ENABLE0_DEPTH_WRITE)) {  // depth keeps its part of the words
        built.enable0 |= ENABLE0_DEPTH_WRITE;
        built.enable1 |= ENABLE1_DEPTH_MASK;
        SetRegister(context, REG_DEPTH_MASK, writeMask, REG_DIRTY_DEPTH);
    }
    const uint32_t test =
        uint32_t(state.valueMask & 0xFF) | uint32_t(state.reference & 0xFF) << 8 | ((state.func - GL_NEVER) & 7) << 24;
    const uint32_t actions = writeMask | StencilActionCode(state.fail) << 20 |
                             StencilActionCode(state.depthFail) << 16 | StencilActionCode(state.depthPass) << 12;
    SetRegister(context, REG_STENCIL_0, test, REG_DIRTY_STENCIL);
    SetRegister(context, REG_STENCIL_1, actions, REG_DIRTY_STENCIL);
}

void ValidateHwDepthState(GLContext* context) {
    PickDepthTestProc(context);
    ValidateDepthTest(context);
    ValidateStencilTest(context);
}

// ---- Blending and alpha test ---------------------------------------------------------------------------------------

struct BlendFactorRow {
    GLenum factor;
    uint8_t source, destination;
};
static constexpr BlendFactorRow BlendFactors[] = {
    {GL_ZERO, 0, 0},
    {GL_ONE, 1, 1},
    {GL_SRC_COLOR, 2, 2},
    {GL_ONE_MINUS_SRC_COLOR, 3, 3},
    {GL_SRC_ALPHA, 4, 4},
    {GL_ONE_MINUS_SRC_ALPHA, 5, 5},
    {GL_DST_ALPHA, 6, 6},
    {GL_ONE_MINUS_DST_ALPHA, 7, 7},
    {GL_DST_COLOR, 8, 8},
    {GL_ONE_MINUS_DST_COLOR, 9, 9},
    {GL_SRC_ALPHA_SATURATE, 10, 10},
    {GL_CONSTANT_COLOR, 11, 13},
    {GL_ONE_MINUS_CONSTANT_COLOR, 12, 14},
    {GL_CONSTANT_ALPHA, 13, 15},
    {GL_ONE_MINUS_CONSTANT_ALPHA, 14, 16},
};

static const BlendFactorRow& FindBlendFactor(GLenum factor) {
    for (const BlendFactorRow& row : BlendFactors) {
        if (row.factor == factor) {
            return row;
        }
    }
    return BlendFactors[0];
}

static uint32_t BlendEquationCode(GLenum equation) {
    switch (equation) {
        case GL_FUNC_SUBTRACT: return 1;
        case GL_MAX: return 2;
        case GL_MIN: return 3;
        case GL_FUNC_REVERSE_SUBTRACT:
            return ChipFamily == 2048 ? 5 : 0;  // the older family leaves it to the processor
        default: return 0;
    }
}

void ValidateHwBlendState(GLContext* context) {
    if (ProcessorDrawsSome(context)) {
        PickBlendProcs(context);
    }
    const bool on = HasMode(context, RMF_BLEND);
    SetBits(context->hw.built.enable0, ENABLE0_BLEND, on);
    uint32_t factors = 0x100000;
    if (on) {
        const FaceLook& look = context->hw.look;
        factors |= BlendEquationCode(context->state.colorBuffer.blendEquation) << 24 |
                   uint32_t(FindBlendFactor(look.blendDestination).destination) << 4 |
                   FindBlendFactor(look.blendSource).source;
        // The driver has the constant as 0xRRGGBBAA.
        SetRegister(context, REG_BLEND_1, std::rotr(look.blendColor, 8), REG_DIRTY_BLEND);
    }
    SetRegister(context, REG_BLEND_0, factors, REG_DIRTY_BLEND);
}

void ValidateHwAlphaTest(GLContext* context) {
    const bool on = HasMode(context, RMF_ALPHA_TEST);
    SetBits(context->hw.built.enable0, ENABLE0_ALPHA_TEST, on);
    if (on) {
        const ColorBufferState& state = context->state.colorBuffer;
        const auto reference = Truncate<uint32_t>(state.alphaRef * context->colorScales.scale[3]);
        SetRegister(context, REG_ALPHA_TEST, reference << 16 | ((state.alphaFunc - GL_NEVER) & 7) << 24,
                    REG_DIRTY_ALPHA_TEST);
    }
}

// ---- Polygons and lines --------------------------------------------------------------------------------------------

void ValidateHwCullFace(GLContext* context) {
    HwState& hw = context->hw;
    const PolygonState& polygon = context->state.polygon;
    const bool on = context->state.enable.bits & EnableCullFace;
    // A counter-clockwise triangle has a positive area, unless the rows run from the top.
    const bool positiveIsFront = (polygon.frontFace == GL_CCW) != context->window.yInverted;
    RasterState& raster = context->raster;
    raster.facingOfSign[0] = positiveIsFront;
    raster.facingOfSign[1] = !positiveIsFront;
    raster.culledFace = !on ? 2 : polygon.cullFace == GL_BACK;
    if (on) {
        // The face to cull is the one that runs counter-clockwise on the screen.
        const bool ccw = (polygon.cullFace == GL_FRONT) == (polygon.frontFace == GL_CCW);
        SetBits(hw.setupWords[ClassTriangles], SETUP_CULL_CCW, ccw);
        hw.reopenRequest = true;
    }
    SetBits(hw.built.enable0, ENABLE0_CULL, on);
    SetRegisterBits(context, REG_TNL_CTL1, TNL_CTL1_KEEP_ALL_FACES, !on, REG_DIRTY_TNL_CTL1);
    if (context->state.lighting.model.twoSide) {
        context->validation.dirtyGroups |= DIRTY_LIGHTING;
    }
}

void ValidateHwPolygonOffset(GLContext* context) {
    context->hw.dirty |= ChipFamily == 2048 ? REG_DIRTY_POLY_OFFSET : REG_DIRTY_VIEWPORT;
}

void ValidateHwLineStipple(GLContext* context) {
    const LineState& line = context->state.line;
    const bool on = StipplesLines(context) && ChipStipplesLines(context);
    SetBits(context->hw.built.enable1, ENABLE1_LINE_STIPPLE, on);
    const uint32_t word = 0x8000 | (on ? uint32_t(line.stipplePattern) << 16 | uint32_t(line.stippleRepeat - 1) : 0);
    SetRegister(context, REG_LINE_STIPPLE, word, REG_DIRTY_STEREO);  // of the same group
}

// ---- Clip rectangle ------------------------------------------------------------------------------------------------

// An empty one lets nothing through.
void SetHwClipRect(GLContext* context, const Box& box) {
    HwState& hw = context->hw;
    auto [x0, y0, x1, y1] = box;
    if (DrawsSamples(context)) {
        y0 *= ImageRows(context);
        y1 *= ImageRows(context);
    } else if (Interleaved(context)) {
        y1 /= 2;
    }
    if (x1 <= x0 || y1 <= y0) {  // nothing passes: the first column lies behind the last one
        x0 = y0 = 1;
        x1 = y1 = 1;
    }
    const int offset = int(hw.vertexXOffset);
    x0 += offset;
    x1 += offset;
    const uint32_t xWord = uint32_t(x0) << 13 | uint32_t(offset) << 28 | uint32_t(x1 - 1);
    const uint32_t yWord = uint32_t(y0) << 13 | uint32_t(y1 - 1);
    if (xWord == hw.wanted[REG_CLIP_X] && yWord == hw.wanted[REG_CLIP_Y]) {
        return;
    }
    hw.wanted[REG_CLIP_X] = xWord;
    hw.wanted[REG_CLIP_Y] = yWord;
    const int edges[] = {y0, y1 - 1, x0, x1 - 1};
    for (uint32_t i = 0; i < 4; ++i) {
        hw.wanted[REG_CLIP_FLOAT + i * 4] = FloatBits(float(edges[i]));
    }
    hw.dirty |= REG_DIRTY_CLIP;
}

void ClipToClipBox(GLContext* context) {
    SetHwClipRect(context, context->window.clipBox);
}

// ---- Last of all ---------------------------------------------------------------------------------------------------

void ValidateHwShading(GLContext* context) {
    HwState& hw = context->hw;
    if (ChipFamily == 2048) {
        constexpr uint32_t offset = RMF_OFFSET_POINT | RMF_OFFSET_LINE | RMF_OFFSET_FILL;
        const bool offsets = !hw.softwareTnl && HasMode(context, offset);
        SetBits(hw.built.enable0, ENABLE0_COLOR_PERSPECTIVE,
                hw.built.enable1 & ENABLE1_VERTEX_FOG && !offsets && !HasMode(context, RMF_SMOOTH));
    }
    const bool dither = HasMode(context, RMF_DITHER) &&
                        !(context->appPatchFlags & PatchNoDitherWithBlend && hw.built.enable0 & ENABLE0_BLEND);
    SetBits(hw.built.enable0, ENABLE0_DITHER, dither);
}

// Bits of a register that settings force, for whoever tests the chip.
struct ForcedBits {
    uint32_t cleared, set;
};

struct ForcedRegisters {
    ForcedBits enable0, enable1, bufferControl, transform, lighting;
};

static const ForcedRegisters& Forced() {
    auto when = [](uint32_t setting, uint32_t bits) { return setting ? bits : 0; };
    static const ForcedRegisters forced = {
        .enable0 = {when(Config.noFog, ENABLE0_FOG) | when(Config.noFogPerspective, ENABLE0_FOG_PERSPECTIVE) |
                    when(Config.noColorPerspective, ENABLE0_COLOR_PERSPECTIVE) |
                    when(Config.noAlphaBlend, ENABLE0_BLEND) |
                    when(Config.noTexture, ENABLE0_TEXTURE | ENABLE0_TEXTURE_UNITS)},
        .enable1 = {when(Config.noTexture, ENABLE1_COMBINERS)},
        .bufferControl = {when(Config.noTexture, BUFCTL_TEXTURE) | when(Config.fillMode, BUFCTL_POLYGON_MODE),
                          (Config.fillMode & 3) << 17},
        .transform = {when(Config.noLight, TNL_CTL0_LIGHTING & ~TNL_CTL0_SECONDARY_COLOR)},
        .lighting = {when(Config.noLight, LIGHT_CTL0_LIGHTING) | ~Config.lightSetAnd,
                     Config.lightSetOr & Config.lightSetAnd},
    };
    return forced;
}

static void CommitForced(GLContext* context, uint32_t address, uint32_t& word, const ForcedBits& bits,
                         uint32_t dirtyBit) {
    word = (word & ~bits.cleared) | bits.set;
    SetRegister(context, address, word, dirtyBit);
}

void ValidateHwClipPlanes(GLContext* context) {
    BuiltWords& built = context->hw.built;
    const uint32_t planes = context->state.enable.clipPlanes;
    const bool byChip = planes && !context->hw.softwareTnl && ChipFamily == 2048;
    constexpr uint32_t planeUnit = ENABLE0_TEXTURE | 1u << 12;  // the planes take the texture unit that nobody uses
    if (built.enable0 & ENABLE0_CLIP_PLANES && context->textures.activeCount == 0) {
        built.enable0 &= ~planeUnit;
    }
    SetBits(built.enable0, ENABLE0_CLIP_PLANES, byChip);
    SetRegisterBits(context, REG_TNL_CTL2048, TNL_CTL2048_CLIP_PLANES, byChip, REG_DIRTY_ENABLE1);
    if (!byChip) {
        return;
    }
    built.enable0 |= planeUnit;
    built.enable1 &= ~uint32_t(ENABLE1_COMBINERS);
    auto set = [context](uint32_t address, uint32_t value) { SetRegister(context, address, value, REG_DIRTY_ENABLE1); };
    set(REG_CLIP_PLANE_CTL, 0x1000000);
    set(REG_CLIP_PLANE_CTL + 0x20, 0x30000000);
    set(REG_CLIP_PLANE_CTL + 0x30, 0x40000000);
    float words[12] = {};  // a plane of zeros lets everything through
    uint32_t column = 0;
    for (int i = 0; i < MaxClipPlanes && column < 3; ++i) {
        if (planes >> i & 1) {
            for (uint32_t row = 0; row < 4; ++row) {
                words[column + row * 3] = context->state.transform.clipPlanes[i][row];
            }
            ++column;
        }
    }
    for (uint32_t i = 0; i < 12; ++i) {
        set(REG_CLIP_PLANES + i * 4, FloatBits(words[i]));
    }
}

void CommitLightingRegisters(GLContext* context) {
    BuiltWords& built = context->hw.built;
    CommitForced(context, REG_TNL_CTL0, built.transform, Forced().transform, REG_DIRTY_TNL_CTL0);
    CommitForced(context, REG_LIGHT_CTL0, built.lighting, Forced().lighting, REG_DIRTY_LIGHT_CTL0);
    SetRegister(context, REG_LIGHT_CTL1, built.lightKinds, REG_DIRTY_LIGHT_CTL1);
}

void CommitHwRegisterImages(GLContext* context) {
    const ForcedRegisters& forced = Forced();
    BuiltWords& built = context->hw.built;
    if (ChipFamily == 2048 && Config.alphaTestPatch && context->buffers.drawable->coarseZMode & 1 &&
        HasMode(context, RMF_ALPHA_TEST)) {
        built.bufferControl &= ~uint32_t(BUFCTL_UPDATE_COARSE_Z);
    }
    CommitForced(context, REG_ENABLE0, built.enable0, forced.enable0, REG_DIRTY_ENABLE0);
    CommitForced(context, REG_ENABLE1, built.enable1, forced.enable1, REG_DIRTY_ENABLE1);
    CommitForced(context, REG_BUFCTL, built.bufferControl, forced.bufferControl, REG_DIRTY_BUFCTL);
    if (Changed(context, DIRTY_DEPTH | DIRTY_BUFFERS)) {
        SetRegister(context, REG_DEPTH, built.depth, REG_DIRTY_DEPTH);
    }
    if (Changed(context, DIRTY_LIGHTING | DIRTY_FOG)) {
        CommitLightingRegisters(context);
    }
}
