// From GL state to the chip's registers: depth, stencil, blending, alpha test, culling, offset; and the comparison that
// finds what has to be sent.
#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "swrast/swrast.h"

// ---- Depth and stencil ---------------------------------------------------------------------------------------------

static void ValidateDepthTest(GLContext* context) {
    RegisterImage& image = context->hw.built;
    const DepthState& depth = context->state.depth;
    const bool on = HasMode(context, RMF_DEPTH), writes = on && depth.writeMask;
    SetBits(image[REG_ENABLE0], ENABLE0_DEPTH_TEST, on);
    SetBits(image[REG_ENABLE0], ENABLE0_DEPTH_WRITE, writes);
    if (!on) {
        return;
    }
    const bool lessAsLequal = depth.func == GL_LESS && context->appPatchFlags & PatchLessAsLequal;
    const uint32_t function = lessAsLequal ? GL_LEQUAL - GL_NEVER : depth.func - GL_NEVER;
    image[REG_DEPTH] = (image[REG_DEPTH] & ~0x70000u) | (function & 7) << 16;
    if (writes && context->device.coarseZOn) {
        image[REG_BUFCTL] |= BUFCTL_UPDATE_COARSE_Z;
    } else if (!writes && ChipFamily == 1024) {
        image[REG_BUFCTL] &= ~uint32_t(BUFCTL_UPDATE_COARSE_Z);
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
    RegisterImage& image = context->hw.built;
    const StencilState& state = context->state.stencil;
    const bool on = HasMode(context, RMF_STENCIL);
    SetBits(image[REG_ENABLE0], ENABLE0_STENCIL, on);
    SetBits(image[REG_ENABLE1], ENABLE1_DEPTH_MASK, false);
    if (!on) {
        return;
    }
    const uint32_t writeMask = uint32_t(state.writeMask & 0xFF) << 24;
    if (!(image[REG_ENABLE0] & ENABLE0_DEPTH_WRITE)) {  // depth keeps its part of the words
        image[REG_ENABLE0] |= ENABLE0_DEPTH_WRITE;
        image[REG_ENABLE1] |= ENABLE1_DEPTH_MASK;
        SetRegister(context, REG_DEPTH_MASK, writeMask, REG_DIRTY_DEPTH);
    }
    image[REG_STENCIL_0] =
        uint32_t(state.valueMask & 0xFF) | uint32_t(state.reference & 0xFF) << 8 | ((state.func - GL_NEVER) & 7) << 24;
    image[REG_STENCIL_1] = writeMask | StencilActionCode(state.fail) << 20 | StencilActionCode(state.depthFail) << 16 |
                           StencilActionCode(state.depthPass) << 12;
    CommitRegister(context, REG_STENCIL_0, REG_DIRTY_STENCIL);
    CommitRegister(context, REG_STENCIL_1, REG_DIRTY_STENCIL);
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
    HwState& hw = context->hw;
    if (ProcessorDrawsSome(context)) {
        PickBlendProcs(context);
    }
    const bool on = HasMode(context, RMF_BLEND);
    SetBits(hw.built[REG_ENABLE0], ENABLE0_BLEND, on);
    hw.built[REG_BLEND_0] = 0x100000;
    if (!on) {
        return CommitRegister(context, REG_BLEND_0, REG_DIRTY_BLEND);
    }
    const ColorBufferState& state = context->state.colorBuffer;
    hw.built[REG_BLEND_0] |= BlendEquationCode(state.blendEquation) << 24 |
                             uint32_t(FindBlendFactor(state.blendDestination).destination) << 4 |
                             FindBlendFactor(state.blendSource).source;
    // The state has the constant as 0xRRGGBBAA.
    hw.built[REG_BLEND_1] = state.packedBlendColor >> 8 | state.packedBlendColor << 24;
    CommitRegister(context, REG_BLEND_0, REG_DIRTY_BLEND);
    CommitRegister(context, REG_BLEND_1, REG_DIRTY_BLEND);
}

void ValidateHwAlphaTest(GLContext* context) {
    RegisterImage& image = context->hw.built;
    const bool on = HasMode(context, RMF_ALPHA_TEST);
    SetBits(image[REG_ENABLE0], ENABLE0_ALPHA_TEST, on);
    if (on) {
        const ColorBufferState& state = context->state.colorBuffer;
        const auto reference = Truncate<uint32_t>(state.alphaRef * context->colorScales.scale[3]);
        image[REG_ALPHA_TEST] = reference << 16 | ((state.alphaFunc - GL_NEVER) & 7) << 24;
        CommitRegister(context, REG_ALPHA_TEST, REG_DIRTY_ALPHA_TEST);
    }
}

// ---- Polygons and lines --------------------------------------------------------------------------------------------

void ValidateHwCullFace(GLContext* context) {
    HwState& hw = context->hw;
    const PolygonState& polygon = context->state.polygon;
    const bool on = context->state.enable.bits & EnableCullFace;
    context->raster.culledFace = !on ? 2 : polygon.cullFace == GL_BACK;
    if (on) {
        // The face to cull is the one that runs counter-clockwise on the screen.
        const bool ccw = (polygon.cullFace == GL_FRONT) == (polygon.frontFace == GL_CCW);
        SetBits(hw.setupWords[ClassTriangles], SETUP_CULL_CCW, ccw);
        hw.reopenRequest = true;
    }
    SetBits(hw.built[REG_ENABLE0], ENABLE0_CULL, on);
    SetBits(hw.built[REG_TNL_CTL1], TNL_CTL1_KEEP_ALL_FACES, !on);
    CommitRegister(context, REG_ENABLE0, REG_DIRTY_ENABLE0);
    CommitRegister(context, REG_TNL_CTL1, REG_DIRTY_TNL_CTL1);
    if (context->state.lighting.model.twoSide) {
        context->validation.dirtyGroups |= DIRTY_LIGHTING;
    }
}

void ValidateHwPolygonOffset(GLContext* context) {
    context->hw.dirty |= ChipFamily == 2048 ? REG_DIRTY_POLY_OFFSET : REG_DIRTY_VIEWPORT;
}

void ValidateHwLineStipple(GLContext* context) {
    HwState& hw = context->hw;
    const LineState& line = context->state.line;
    const bool on = context->state.enable.bits & EnableLineStipple && ChipStipplesLines(context);
    SetBits(hw.built[REG_ENABLE1], ENABLE1_LINE_STIPPLE, on);
    const uint32_t word = 0x8000 | (on ? uint32_t(line.stipplePattern) << 16 | uint32_t(line.stippleRepeat - 1) : 0);
    SetRegister(context, REG_LINE_STIPPLE, word, REG_DIRTY_STEREO);  // of the same group
}

// ---- Clip rectangle ------------------------------------------------------------------------------------------------

// An empty one lets nothing through.
void SetHwClipRect(GLContext* context, int x0, int y0, int x1, int y1) {
    HwState& hw = context->hw;
    if (context->device.fsaaOn) {
        y0 *= ImageRows(context);
        y1 *= ImageRows(context);
    } else if (Interleaved()) {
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
    const WindowTransform& window = context->window;
    const auto& box = window.clipBox;
    SetHwClipRect(context, box.x0 - window.originX, box.y0 - window.originY, box.x1 - window.originX,
                  box.y1 - window.originY);
}

// ---- Last of all ---------------------------------------------------------------------------------------------------

void ValidateHwShading(GLContext* context) {
    HwState& hw = context->hw;
    if (ChipFamily == 2048) {
        constexpr uint32_t offset = RMF_OFFSET_POINT | RMF_OFFSET_LINE | RMF_OFFSET_FILL;
        const bool offsets = !hw.softwareTnl && HasMode(context, offset);
        SetBits(hw.built[REG_ENABLE0], ENABLE0_COLOR_PERSPECTIVE | ENABLE0_FOG_PERSPECTIVE,
                hw.built[REG_ENABLE1] & ENABLE1_VERTEX_FOG && !offsets && !HasMode(context, RMF_SMOOTH));
    }
    const bool dither = HasMode(context, RMF_DITHER) &&
                        !(context->appPatchFlags & PatchNoDitherWithBlend && hw.built[REG_ENABLE0] & ENABLE0_BLEND);
    SetBits(hw.built[REG_ENABLE0], ENABLE0_DITHER, dither);
}

// Bits of a register that settings force, for whoever tests the chip.
struct ForcedBits {
    uint32_t cleared, set;
};

struct ForcedRegisters {
    ForcedBits enable0, enable1, bufferControl, transform, lighting;
};

static ForcedRegisters FindForcedBits() {
    auto when = [](uint32_t setting, uint32_t bits) { return setting ? bits : 0; };
    return {
        .enable0 = {when(Config.noFog, ENABLE0_FOG) | when(Config.noFogPerspective, ENABLE0_FOG_PERSPECTIVE) |
                    when(Config.noColorPerspective, ENABLE0_COLOR_PERSPECTIVE) |
                    when(Config.noAlphaBlend, ENABLE0_BLEND) |
                    when(Config.noTexture, ENABLE0_TEXTURE | ENABLE0_TEXTURE_UNITS)},
        .enable1 = {when(Config.noTexture, ENABLE1_COMBINERS)},
        .bufferControl = {when(Config.noTexture, 0x400000) | when(Config.fillMode, BUFCTL_POLYGON_MODE),
                          (Config.fillMode & 3) << 17},
        .transform = {when(Config.noLight, 4)},
        .lighting = {when(Config.noLight, LIGHT_CTL0_LIGHTING) | ~Config.lightSetAnd,
                     Config.lightSetOr & Config.lightSetAnd},
    };
}

static void CommitForced(GLContext* context, uint32_t address, const ForcedBits& bits, uint32_t dirtyBit) {
    uint32_t& word = context->hw.built[address];
    word = (word & ~bits.cleared) | bits.set;
    SetRegister(context, address, word, dirtyBit);
}

void ValidateHwClipPlanes(GLContext* context) {
    HwState& hw = context->hw;
    RegisterImage& image = hw.built;
    const uint32_t planes = context->state.enable.clipPlanes;
    const bool byChip = planes && !hw.softwareTnl && ChipFamily == 2048;
    constexpr uint32_t planeUnit = ENABLE0_TEXTURE | 1u << 12;  // the planes take the texture unit that nobody uses
    if (image[REG_ENABLE0] & ENABLE0_CLIP_PLANES && context->textures.activeCount == 0) {
        image[REG_ENABLE0] &= ~planeUnit;
    }
    SetBits(image[REG_ENABLE0], ENABLE0_CLIP_PLANES, byChip);
    SetBits(image[REG_TNL_CTL2048], 0x6E0, byChip);
    if (!byChip) {
        return;
    }
    image[REG_ENABLE0] |= planeUnit;
    image[REG_ENABLE1] &= ~uint32_t(ENABLE1_COMBINERS);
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

void CommitHwRegisterImages(GLContext* context) {
    static const ForcedRegisters forced = FindForcedBits();
    RegisterImage& image = context->hw.built;
    if (ChipFamily == 2048 && Config.alphaTestPatch && context->buffers.drawable->coarseZMode & 1 &&
        HasMode(context, RMF_ALPHA_TEST)) {
        image[REG_BUFCTL] &= ~uint32_t(BUFCTL_UPDATE_COARSE_Z);
    }
    CommitForced(context, REG_ENABLE0, forced.enable0, REG_DIRTY_ENABLE0);
    CommitForced(context, REG_ENABLE1, forced.enable1, REG_DIRTY_ENABLE1);
    CommitForced(context, REG_BUFCTL, forced.bufferControl, REG_DIRTY_BUFCTL);
    if (Changed(context, DIRTY_DEPTH | DIRTY_BUFFERS)) {
        CommitRegister(context, REG_DEPTH, REG_DIRTY_DEPTH);
        CommitRegister(context, REG_DEPTH_ADDR, REG_DIRTY_DEPTH);
    }
    if (Changed(context, DIRTY_LIGHTING | DIRTY_FOG)) {
        CommitForced(context, REG_TNL_CTL0, forced.transform, REG_DIRTY_TNL_CTL0);
        CommitForced(context, REG_LIGHT_CTL0, forced.lighting, REG_DIRTY_LIGHT_CTL0);
        CommitRegister(context, REG_LIGHT_CTL1, REG_DIRTY_LIGHT_CTL1);
    }
    if (Changed(context, DIRTY_FOG) && image[REG_ENABLE0] & ENABLE0_FOG) {
        for (uint32_t address : {REG_FOG, REG_FOG1, REG_FOG2, REG_FOG3}) {
            CommitRegister(context, address, REG_DIRTY_FOG);
        }
    }
}
