// The register writes that precede a primitive: everything, what changed, or nothing when the open packet can go on.
#include <algorithm>

#include "device/device.h"
#include "hwback/hwback.h"
#include "hwback/tnl_registers.h"
#include "hwback/validators.h"

// The window whose context sent everything last: the engine is as that context left it.
static HWND LastEmitWindow;

static void Send(GLContext* context, uint32_t address) {
    WriteRegister(context, address, context->hw.wanted[address]);
}

static void SendRange(GLContext* context, uint32_t first, int count) {
    for (; count > 0; first += 16, count -= 4) {
        const auto* words = reinterpret_cast<const __m128i*>(&context->hw.wanted[first]);
        WriteRegisters(context, first, _mm_loadu_si128(words), std::min(count, 4));
    }
}

static bool ChipTransforms(const GLContext* context) {
    return !context->hw.softwareTnl;
}

// ---- Buffers -------------------------------------------------------------------------------------------------------

static uint32_t DoublePitch(uint32_t word) {
    return (word & ~BUFFER_PITCH) | (word & BUFFER_PITCH) * 2;
}

static void SendDepthBuffer(GLContext* context) {
    const RegisterImage& wanted = context->hw.wanted;
    const uint32_t pitch = wanted[REG_DEPTH] & BUFFER_PITCH;
    WriteRegister(context, REG_DEPTH, Interleaved(context) ? DoublePitch(wanted[REG_DEPTH]) : wanted[REG_DEPTH]);
    Send(context, REG_DEPTH_MASK);
    Send(context, REG_DEPTH_ADDR);
    if (context->device.stereoOn) {
        WriteRegister(context, REG_DEPTH_STEREO, wanted[REG_DEPTH_MASK]);
        WriteRegister(context, REG_DEPTH_ADDR2,
                      Interleaved(context) ? wanted[REG_DEPTH_ADDR] + pitch : wanted[REG_DEPTH_ADDR2]);
    }
}

static void SendColorBuffer(GLContext* context) {
    const RegisterImage& wanted = context->hw.wanted;
    const uint32_t format = Interleaved(context) ? DoublePitch(wanted[REG_COLORBUF]) : wanted[REG_COLORBUF];
    const uint32_t pitch = wanted[REG_COLORBUF] & BUFFER_PITCH;
    WriteRegister(context, REG_COLORBUF, format);
    Send(context, REG_COLOR_MASK);
    Send(context, REG_COLOR_ADDR);
    if (context->device.stereoOn) {
        WriteRegister(context, REG_COLORBUF2, format);
        WriteRegister(context, REG_COLOR_MASK2, wanted[REG_COLOR_MASK]);
        WriteRegister(context, REG_COLOR_ADDR2,
                      Interleaved(context) ? wanted[REG_COLOR_ADDR] + pitch * 2 : wanted[REG_COLOR_ADDR2]);
    }
}

static void SendClipRect(GLContext* context) {
    Send(context, REG_CLIP_Y);
    Send(context, REG_CLIP_X);
    if (ChipFamily == 2048) {
        SendRange(context, REG_CLIP_FLOAT, 4);
    }
}

static void SendFog(GLContext* context) {
    for (uint32_t address : {REG_FOG, REG_FOG2, REG_FOG1, REG_FOG3}) {
        Send(context, address);
    }
}

// ---- What only family 2048 has -------------------------------------------------------------------------------------

static void SendPointParams(GLContext* context) {
    SendRange(context, REG_POINT_PARAM, 3);
    if (context->hw.wanted[REG_TNL_CTL2048] & TNL_CTL2048_POINT_ATTENUATION) {
        WriteRegister(context, REG_POINT_PARAM3 + 12, FloatBits(1));
        SendRange(context, REG_POINT_PARAM3, 3);
    }
}

static void SendClipPlanes(GLContext* context) {
    Send(context, REG_TNL_CTL2048);
    if (context->hw.wanted[REG_TNL_CTL2048] & TNL_CTL2048_CLIP_PLANES) {
        SendRange(context, REG_CLIP_PLANES, 12);
    }
    if (context->hw.wanted[REG_ENABLE0] & ENABLE0_CLIP_PLANES) {
        for (uint32_t offset : {0x00, 0x20, 0x30, 0x40, 0x50}) {
            Send(context, REG_CLIP_PLANE_CTL + offset);
        }
    }
}

static void SendPolygonOffset(GLContext* context) {
    const PolygonState& polygon = context->state.polygon;
    const float units = polygon.offsetUnits * context->buffers.depth.offsetUnit;
    WriteRegister(context, REG_POLY_OFFSET_FACTOR, FloatBits(polygon.offsetFactor) & ~0xFu);
    WriteRegister(context, REG_POLY_OFFSET_UNITS, FloatBits(units) & ~0xFu);
}

// ---- Textures ------------------------------------------------------------------------------------------------------

static void SendUnit(GLContext* context, uint32_t unit, uint32_t dirty) {
    const uint32_t block = REG_TEX_UNIT + unit * TexUnitBlock, control = context->hw.wanted[block + TEX_CONTROL];
    static constexpr struct {
        uint32_t bit, offset;
    } words[] = {{TEX_DIRTY_CONTROL, TEX_CONTROL},
                 {TEX_DIRTY_FILTER, TEX_FILTER},
                 {TEX_DIRTY_SIZE, TEX_SIZE},
                 {TEX_DIRTY_BORDER, TEX_BORDER}};
#pragma GCC unroll 4
    for (const auto& word : words) {
        if (dirty & word.bit) {
            Send(context, block + word.offset);
        }
    }
    if (int(unit) == context->textures.activeCount) {  // an emulation's
        WriteRegister(context, block + TEX_DEFAULT0, 0x80808080);
        WriteRegister(context, block + TEX_DEFAULT1, 0);
    }
    if (dirty & TEX_DIRTY_CONSTANT) {
        Send(context, ChipFamily == 2048 ? REG_STAGE_GLOBAL + unit * 4 : uint32_t(REG_STAGE_CTL));
    }
    if (dirty & (TEX_DIRTY_IMAGES | TEX_DIRTY_CONTROL)) {  // which tells how many of them are sent
        const int images = control & TEX_CUBE ? TextureFaceCount : int(control >> 8 & 15) + 1;
        SendRange(context, block + TEX_ADDRESS, images);
        SendRange(context, block + TEX_PITCH, (images + 1) / 2);
        if (control & TEX_VOLUME) {
            Send(context, block + TEX_WRAP_R);
        }
    }
}

static void SendTextures(GLContext* context, uint32_t units, uint32_t stages) {
    for (uint32_t unit = 0, dirty = units; dirty; ++unit, dirty >>= 8) {
        if (dirty & 0xFF) {
            SendUnit(context, unit, dirty & 0xFF);
        }
    }
    for (uint32_t left = stages; left; left &= left - 1) {
        const int bit = __builtin_ctz(left);
        Send(context, StageRegister(bit % 8, bit / 8));
    }
    context->hw.texDirty &= ~units;
    context->hw.stageDirty &= ~stages;
}

// ---- Everything ----------------------------------------------------------------------------------------------------

// While the start of a dump is awaited, a program can have the engine left alone.
static bool HoldsBack() {
    return Chosen.dumpStart && Config.disableResetHw;
}

void EmitFullHwState(GLContext* context) {
    if (HoldsBack()) {
        return;
    }
    HwState& hw = context->hw;
    SendRange(context, REG_CONFIG, ChipFamily == 2048 ? 4 : 3);
    if (ChipFamily == 2048) {
        SendPointParams(context);
        Send(context, REG_PS_CONFIG);
        SendClipPlanes(context);
        SendPolygonOffset(context);
        Send(context, REG_BUFCTL2);
    }
    Send(context, REG_ENABLE0);
    Send(context, REG_ENABLE1);
    WriteRegister(context, REG_VTX_SIZE1, 0);
    SendDepthBuffer(context);
    // Also what is off now: switched on, it isn't sent again unless it changed.
    Send(context, REG_ALPHA_TEST);
    SendColorBuffer(context);
    if (hw.wanted[REG_ENABLE1] & ENABLE1_LINE_STIPPLE) {
        Send(context, REG_LINE_STIPPLE);
    }
    if (context->device.stereoOn) {
        SendRange(context, REG_STEREO, 3);
    }
    SendFog(context);
    SendRange(context, REG_STENCIL_0, 2);
    SendRange(context, REG_BLEND_0, 2);
    SendClipRect(context);
    SendRange(context, REG_BUFCTL, 2);
    if (context->device.coarseZOn) {
        SendRange(context, REG_COARSE_Z, 4);
        Send(context, REG_DEPTH_CLEAR);
    }
    context->device.fullStateRequest = false;
    LastEmitWindow = context->device.window;
    // The next primitive brings the rest.
    hw.texDirty = ~0u;
    hw.stageDirty = ChipFamily == 2048 ? ~0u : 0xFFFF;
    hw.dirty = REG_DIRTY_TNL;
    hw.materialsSent = false;
    hw.reopenRequest = true;
}

// ---- What changed --------------------------------------------------------------------------------------------------

static void SendChangedTransform(GLContext* context, uint32_t dirty) {
    if (dirty & REG_DIRTY_VIEWPORT) {
        EmitViewportRegs(context);
    }
    if (dirty & REG_DIRTY_MATRICES) {
        EmitMatrixRegs(context);
    }
    if (dirty & REG_DIRTY_NORMAL_MATRIX) {
        EmitNormalMatrixRegs(context);
    }
    if (dirty & REG_DIRTY_MATERIAL) {
        EmitMaterialRegs(context);
    }
    constexpr struct {
        uint32_t bit, address;
    } controls[] = {{REG_DIRTY_TNL_CTL0, REG_TNL_CTL0},
                    {REG_DIRTY_TNL_CTL1, REG_TNL_CTL1},
                    {REG_DIRTY_LIGHT_CTL0, REG_LIGHT_CTL0},
                    {REG_DIRTY_LIGHT_CTL1, REG_LIGHT_CTL1}};
    for (const auto& control : controls) {
        if (dirty & control.bit) {
            Send(context, control.address);
        }
    }
    if (dirty & REG_DIRTY_TNL_FOG) {
        SendRange(context, REG_TNL_FOG, 3);
    }
    if (dirty & REG_DIRTY_LIGHT_MODEL) {
        EmitLightModelRegs(context);
    }
    if (dirty & REG_DIRTY_LIGHTS) {
        EmitLightRegs(context);
    }
}

static void SendChangedFragmentState(GLContext* context, uint32_t dirty) {
    if (ChipFamily == 2048) {
        SendClipPlanes(context);
        if (dirty & REG_DIRTY_POINT_PARAM) {
            SendPointParams(context);
        }
        if (dirty & REG_DIRTY_POLY_OFFSET) {
            SendPolygonOffset(context);
        }
        Send(context, REG_BUFCTL2);
    }
    if (context->hw.wanted[REG_ENABLE1] & ENABLE1_LINE_STIPPLE) {
        Send(context, REG_LINE_STIPPLE);
    }
    if (dirty & REG_DIRTY_ENABLE0) {
        Send(context, REG_ENABLE0);
    }
    if (dirty & REG_DIRTY_ENABLE1) {
        Send(context, REG_ENABLE1);
    }
    if (dirty & REG_DIRTY_DEPTH) {
        SendDepthBuffer(context);
    }
    Send(context, REG_DEPTH_MASK);
    if (dirty & REG_DIRTY_ALPHA_TEST) {
        Send(context, REG_ALPHA_TEST);
    }
    if (dirty & REG_DIRTY_COLORBUF) {
        SendColorBuffer(context);
    }
    if (dirty & REG_DIRTY_STEREO) {
        SendRange(context, REG_STEREO, 3);
    }
    if (dirty & REG_DIRTY_FOG) {
        SendFog(context);
    }
    if (dirty & REG_DIRTY_STENCIL) {
        SendRange(context, REG_STENCIL_0, 2);
    }
    if (dirty & REG_DIRTY_BLEND) {
        SendRange(context, REG_BLEND_0, 2);
    }
    if (dirty & REG_DIRTY_CLIP) {
        SendClipRect(context);
    }
    if (dirty & REG_DIRTY_BUFCTL) {
        Send(context, REG_BUFCTL);
        if (context->device.coarseZOn) {
            SendRange(context, REG_COARSE_Z, 4);
        }
    }
}

static void EmitChangedHwRegs(GLContext* context, uint32_t dirty) {
    if (HoldsBack()) {
        return;
    }
    if (dirty & ~uint32_t(REG_DIRTY_TNL)) {
        SendChangedFragmentState(context, dirty);
    }
    if (dirty & REG_DIRTY_TNL) {
        SendChangedTransform(context, dirty);
    }
}

// ---- Before a primitive --------------------------------------------------------------------------------------------

static bool EngineStateUnknown(const GLContext* context) {
    return context->device.fullStateRequest || LastEmitWindow != context->device.window;
}

void EmitFragmentHwState(GLContext* context, uint32_t ownGroups) {
    PrepareOperation(context);
    if (EngineStateUnknown(context)) {
        return EmitFullHwState(context);
    }
    const uint32_t dirty = context->hw.dirty & ~(REG_DIRTY_TNL | ownGroups);
    if (dirty) {
        EmitChangedHwRegs(context, dirty);
        context->hw.dirty &= ~dirty;
    }
}

void FindRegistersInUse(GLContext* context) {
    HwState& hw = context->hw;
    constexpr uint32_t lighting =
        REG_DIRTY_NORMAL_MATRIX | REG_DIRTY_MATERIAL | REG_DIRTY_LIGHT_MODEL | REG_DIRTY_LIGHTS;
    const uint32_t control = hw.wanted[REG_LIGHT_CTL0], units = hw.wanted[REG_ENABLE0] >> 12 & 7;
    hw.inUse.groups = ~(!ChipTransforms(context) ? uint32_t(REG_DIRTY_TNL)
                                                 : (control & LIGHT_CTL0_LIGHTING ? 0u : lighting) |
                                                       (control & LIGHT_CTL0_FOG ? 0u : REG_DIRTY_TNL_FOG));
    hw.inUse.texWords = units < 4 ? (1u << 8 * units) - 1 : ~0u;
    hw.inUse.stageWords = ((1u << hw.stageCount) - 1) * 0x01010101;
}

// Sends what is due, with the open packet closed. False when there is nothing and the packet goes on.
static bool SendPendingState(GLContext* context, uint32_t code) {
    DeviceState& device = context->device;
    HwState& hw = context->hw;
    const bool all = EngineStateUnknown(context);
    if (all) {
        ClosePrimitive(context);
        EmitFullHwState(context);
    }
    const uint32_t dirty = hw.dirty & hw.inUse.groups;
    const uint32_t units = hw.texDirty & hw.inUse.texWords, stages = hw.stageDirty & hw.inUse.stageWords;
    if (!all && !(dirty | units | stages) && device.openCode == code && !hw.reopenRequest) {
        device.openState = device.openState ? 2 : 1;
        return false;
    }
    constexpr uint32_t matrices = REG_DIRTY_MATRICES | REG_DIRTY_NORMAL_MATRIX;
    if (device.openState && dirty && !(dirty & ~matrices) && !(units | stages)) {
        device.closeHook(context, true);  // the engine need not run dry for them
    } else if (!all) {
        ClosePrimitive(context);
    }
    if (dirty) {
        EmitChangedHwRegs(context, dirty);
        hw.dirty &= ~dirty;
    }
    if (units | stages) {
        SendTextures(context, units, stages);
    }
    return true;
}

static PrimClass ClassOf(uint32_t code) {
    return code == PrimPoints ? ClassPoints : code == PrimLines ? ClassLines : ClassTriangles;
}

static bool DrawsPolygons(const GLContext* context) {
    return context->geometry.mode >= GL_TRIANGLES;
}

// The chip offsets the depth of polygons in the mode that it draws them in.
static bool OffsetsPolygons(const GLContext* context) {
    const GLenum mode = context->hw.look.frontMode;
    const uint32_t flag = mode == GL_FILL ? RMF_OFFSET_FILL : mode == GL_LINE ? RMF_OFFSET_LINE : RMF_OFFSET_POINT;
    return ChipTransforms(context) && DrawsPolygons(context) && context->validation.rasterModes & flag;
}

static void SetUp2048(GLContext* context, uint32_t* setup, uint32_t* flags) {
    HwState& hw = context->hw;
    *setup |= SetupSettings2048() | (ChipTransforms(context) ? 0u : uint32_t(SETUP2048_PLACED));
    if (hw.wanted[REG_ENABLE0] & ENABLE0_CLIP_PLANES) {
        *flags |= HasThirdCoordinate(0);
    }
    SetBits(hw.built.enable1, ENABLE1_POLYGON_OFFSET, OffsetsPolygons(context));
    if ((hw.built.enable1 ^ hw.wanted[REG_ENABLE1]) & ENABLE1_POLYGON_OFFSET) {
        hw.wanted[REG_ENABLE1] ^= ENABLE1_POLYGON_OFFSET;
        Send(context, REG_ENABLE1);
    }
    const uint32_t filled = DrawsPolygons(context) ? 0u : uint32_t(BUFCTL_POLYGON_MODE);
    WriteRegister(context, REG_BUFCTL, hw.wanted[REG_BUFCTL] | filled);
}

static void SetUpPrimitive(GLContext* context, uint32_t code) {
    DeviceState& device = context->device;
    HwState& hw = context->hw;
    hw.reopenRequest = false;
    hw.setUpForPolygons = DrawsPolygons(context);
    device.openCode = uint8_t(code);
    device.openState = 1;
    const PrimClass primClass = ClassOf(code);
    uint32_t setup = hw.setupWords[primClass];
    const VertexFormatDesc& format = hw.formats[primClass];
    if (ChipFamily > 1024 && context->appPatchFlags & PatchNoSetupBit5) {
        setup &= ~uint32_t(SETUP_ALWAYS);
    }
    if (Config.frontBuffer) {
        WriteRegister(context, REG_COLOR_ADDR, 0);
    }
    uint32_t flags = format.flags;
    if (ChipFamily == 2048) {
        SetUp2048(context, &setup, &flags);
    }
    hw.wanted[REG_PRIM_SETUP] = setup;
    hw.wanted[REG_VTX_SIZE] = format.size;
    Send(context, REG_PRIM_SETUP);
    if (ChipFamily == 2048) {
        WriteRegister(context, REG_VTX_HIGHSLOT, format.highSlots);
    }
    WriteRegister(context, REG_VTX_TEXDIM, flags);
    WriteRegister(context, REG_VTX_SIZE, format.size | Config.agpReq << 28);
    WriteRegister(context, REG_VTX_WORDMASK, format.words);
    WriteRegister(context, REG_VTX_SLOTS0, format.slots[0]);
    WriteRegister(context, REG_VTX_SLOTS1, format.slots[1]);
    if (format.words >> 16) {
        WriteRegister(context, REG_VTX_SLOTS2, format.slots[2]);
        WriteRegister(context, REG_VTX_SLOTS3, format.slots[3]);
    }
    HwPrimFuncs.endSequenceB(context);
}

// Family 2048 lights two sides only of polygons.
static void FollowTwoSide(GLContext* context) {
    HwState& hw = context->hw;
    const uint32_t dropped = DrawsPolygons(context) ? 0u : uint32_t(TNL_CTL0_PICK_SIDE);
    const uint32_t control = hw.built.transform & ~dropped;
    if (hw.wanted[REG_TNL_CTL0] != control) {
        hw.wanted[REG_TNL_CTL0] = control;
        hw.dirty |= REG_DIRTY_TNL_CTL0;
    }
}

void EmitDirtyHwState(GLContext* context, uint32_t code) {
    if (code == PrimNone) {
        context->device.openState = 1;
        return;
    }
    HwState& hw = context->hw;
    if (ChipFamily == 2048) {
        FollowTwoSide(context);
        hw.reopenRequest |= hw.setUpForPolygons != DrawsPolygons(context);  // outlines are lines too
    }
    if (SendPendingState(context, code)) {
        SetUpPrimitive(context, code);
    }
}
