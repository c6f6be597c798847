#include "device/engine.h"

#include "context/context.h"
#include "device/escapes.h"
#include "device/stereo.h"

// ---- The register window -------------------------------------------------------------------------------------------

constexpr uint32_t StatusByte = 0x85CF;
constexpr uint8_t StatusIdle = 0x80;

void MapRegisterWindow(GLContext* context) {
    static volatile uint8_t* window;  // one for the process
    if (!window) {
        AgpMapRequest request = {0, VynExtEscGetEngIo(context), 0};
        if (request.value && MapAgpBuffer(&request)) {
            window = reinterpret_cast<volatile uint8_t*>(uintptr_t(request.value));
        }
    }
    context->device.registerWindow = window;
}

bool IsEngineIdle(const GLContext* context) {
    return context->device.registerWindow[StatusByte] & StatusIdle;
}

uint32_t EngineReadAddress(const GLContext* context) {
    return *reinterpret_cast<volatile uint32_t*>(context->device.registerWindow + REG_VB_ADDR);
}

void WaitEngineIdle(GLContext* context) {
    const DeviceState& device = context->device;
    if (device.registerWindow && device.bufferMode && !IsQM6OrQN3()) {
        const DWORD start = GetTickCount();
        while (!IsEngineIdle(context)) {
            const DWORD waited = GetTickCount() - start;
            if (waited > EnginePollTime) {
                return VynExtEscWaitEngineIdle(context);
            }
            Sleep(waited > EngineSpinTime);
        }
    } else {
        VynExtEscWaitEngineIdle(context);
    }
}

// An engine that got nothing since it was idle needs no other look, which may cost a system call.
void FinishHw(GLContext* context) {
    static std::atomic<uint32_t> idleSince = ~0u;
    FlushCommandBuffer(context);
    const uint32_t submitted = SubmissionCount;  // other threads go on while this one waits
    if (idleSince != submitted) {
        WaitEngineIdle(context);
        idleSince = submitted;
    }
}

// ---- The first registers -------------------------------------------------------------------------------------------

struct InitialRegister {
    uint32_t address;
    uint32_t family1024, family2048;
};

constexpr InitialRegister Same(uint32_t address, uint32_t value) {
    return {address, value, value};
}

static constexpr InitialRegister InitialRegisters[] = {
    {REG_BUFCTL, 0x04000000, 0x84060000},
    Same(REG_BUFCTL1, 0x3F800000),
    {REG_ENABLE0, 0x001000A0, 0x203180A4},
    {REG_ENABLE1, 0x00592140, 0x06802040},
    Same(REG_DEPTH, 0xF0030000),
    Same(REG_DEPTH_MASK, 0xFFFFFFFF),
    Same(REG_COLOR_MASK, 0xFFFFFFFF),
    Same(REG_ALPHA_TEST, 0x07000000),
    Same(REG_COLORBUF, 0x0C000000),
    Same(REG_LINE_STIPPLE, 0x00008000),
    Same(REG_FOG, 0x04000000),
    Same(REG_BLEND_0, 0x00010001),
    Same(REG_CLIP_Y, 0x60000000),
    {REG_CONFIG, 0x00F0F0F0, 0xFE000000},
    {REG_CONFIG + 4, 0x0000F0F0, 0x0000F0F0},
    {REG_CONFIG + 8, 0xF1111F1F, 0xF1111F1F},
    {REG_CONFIG + 12, 0, 0xFE000031},
    {REG_TEX_UNIT, 0x00030004, 0x00030004},
    Same(REG_TEX_UNIT + TexUnitBlock, 0x00030000),
    Same(REG_TEX_UNIT + 2 * TexUnitBlock, 0x00030000),
    Same(REG_TEX_UNIT + 3 * TexUnitBlock, 0x00030000),
    {REG_STAGE_COLOR, 0x60510500, 0x60510500},
    Same(REG_STAGE_COLOR + 4, 0x14515400),
    Same(REG_STAGE_COLOR + 8, 0x14515400),
    Same(REG_STAGE_COLOR + 12, 0x14515400),
    Same(REG_STAGE_ALPHA, 0x18C6A000),
    Same(REG_STAGE_ALPHA + 4, 0x18C6A000),
    Same(REG_STAGE_ALPHA + 8, 0x18C6A000),
    Same(REG_STAGE_ALPHA + 12, 0x18C6A000),
    {REG_TNL_CTL1, 0, 0x00120000},
    {REG_PS_CONFIG, 0, 0xF8000018},
    {REG_DEPTH_CLEAR, 0, 0x0000FFFF},
    Same(REG_LIGHT_CTL0, 0x4000),
    Same(REG_LIGHT_CTL1, 0xFFFFF000),
    Same(REG_POINT_PARAM, 0x3F800000),      // smallest size 1
    Same(REG_POINT_PARAM + 4, 0x42800000),  // largest size 64
    Same(REG_POINT_PARAM + 8, 0x3F800000),
    Same(REG_POINT_PARAM3, 0x3F800000),  // no attenuation
    Same(REG_POINT_PARAM3 + 12, 0x3F800000),
};

// The default material, for both sides: ambient, specular, diffuse, emission, shininess.
static void BuildMaterials(RegisterImage& image) {
    for (uint32_t side : {REG_MATERIAL_A, REG_MATERIAL_B}) {
        for (uint32_t channel = 0; channel < 3; ++channel) {
            image[side + channel * 4] = FloatBits(0.2f);
            image[side + (8 + channel) * 4] = FloatBits(0.8f);
        }
        image[side + 16 * 4] = FloatBits(-1);
    }
}

// ---- Tuning by the configuration -----------------------------------------------------------------------------------

struct TuningRow {
    uint32_t RegistryConfig::*setting;
    uint32_t address;
    uint32_t set, clear;  // bits, when the setting is on
};

static constexpr TuningRow Tuning[] = {
    {&RegistryConfig::colorEquNoWrite, REG_BUFCTL, 0x800, 0},
    {&RegistryConfig::zSwizzle, REG_BUFCTL, 0x1000, 0},
    {&RegistryConfig::setupROMSel, REG_BUFCTL, 0x2000, 0},
    {&RegistryConfig::noZTxsMerge, REG_BUFCTL, 0x20000000, 0},
    {&RegistryConfig::xyLowR, REG_BUFCTL, 0x80000000, 0},
    {&RegistryConfig::disableClip, REG_TNL_CTL1, 0x3F0, 0},
    {&RegistryConfig::disableCull, REG_TNL_CTL1, TNL_CTL1_KEEP_ALL_FACES, 0},
    {&RegistryConfig::disableReject, REG_TNL_CTL1, 0x4, 0},
    {&RegistryConfig::noColorPerspective, REG_ENABLE0, 0, ENABLE0_COLOR_PERSPECTIVE},
    {&RegistryConfig::noFog, REG_ENABLE0, 0, ENABLE0_FOG},
    {&RegistryConfig::noFogPerspective, REG_ENABLE0, 0, ENABLE0_FOG_PERSPECTIVE},
    {&RegistryConfig::noTexCache, REG_ENABLE0, 0, 1u << 7},
    {&RegistryConfig::dynArb3D, REG_ENABLE1, 0x100, 0},
    {&RegistryConfig::arbiterSafeMode, REG_ENABLE1, 0x400000, 0},
    {&RegistryConfig::arbFavEng, REG_ENABLE1, 0x200, 0},
    {&RegistryConfig::noTileZTest, REG_ENABLE1, 0, ENABLE1_TILE_Z_TEST},
    {&RegistryConfig::psSafeMode, REG_PS_CONFIG, 0x02000000, 0},
    {&RegistryConfig::disablePSPixelNum, REG_PS_CONFIG, 0, 0xF8000000},
    {&RegistryConfig::disLTMCrt, REG_TNL_CTL2048, 0x4000, 0},
    {&RegistryConfig::lightTurboMode, REG_TNL_CTL2048, 0x2000, 0},
};

static void TuneGuardBand(RegisterImage& image) {
    const uint32_t band = Config.tnlGuardBand < 2 ? 0 : Config.tnlGuardBand < 4 ? 1 : 2;
    if (ChipFamily == 1024) {
        image[REG_TNL_CTL1] = (image[REG_TNL_CTL1] & ~(0xFFu << 11)) | band * 0x55 << 11;  // four fields of two bits
    } else if (ChipFamily == 2048) {
        image[REG_TNL_CTL1] = (image[REG_TNL_CTL1] & ~(3u << 17)) | band << 17;
    }
}

static void ApplyTuning(RegisterImage& image) {
    image[REG_ENABLE0] = (image[REG_ENABLE0] | Config.enable0Or) & Config.enable0And;
    image[REG_ENABLE1] = (image[REG_ENABLE1] | Config.enable1Or) & Config.enable1And;
    image[REG_LIGHT_CTL0] = (image[REG_LIGHT_CTL0] | Config.lightSetOr) & Config.lightSetAnd;
    for (uint32_t i = 0; i < 4; ++i) {
        if (Config.arbiter[i]) {
            image[REG_CONFIG + i * 4] = Config.arbiter[i];
        }
    }
    for (const TuningRow& row : Tuning) {
        if (Config.*row.setting) {
            image[row.address] = (image[row.address] | row.set) & ~row.clear;
        }
    }
    TuneGuardBand(image);
    if (Config.zSwizzle && Config.zSwizzleMode) {
        image[REG_DEPTH] |= 0x08000000;
    }
    if (Config.setupROMSel) {
        image[REG_BUFCTL2] |= (Config.setupROMStage2 & 0xF) << 4 | (Config.setupROMStage1 & 0xF);
    }
    if (ChipFamily == 2048) {
        image[REG_CONFIG] = (image[REG_CONFIG] & 0xFFFFFF) | Config.channelASet << 24;
        image[REG_CONFIG + 12] = (image[REG_CONFIG + 12] & 0xFFFFFF) | Config.channelBSet << 24;
    }
}

// ---- Initialisation ------------------------------------------------------------------------------------------------

static void BuildImage(GLContext* context, RegisterImage& image) {
    image = {};
    for (const InitialRegister& row : InitialRegisters) {
        image[row.address] = ChipFamily == 2048 ? row.family2048 : row.family1024;
    }
    if (ApplicationId == AppViewperf6) {  // the context learns of it only later
        image[REG_BUFCTL1] = 0x3F7FFF00;
        image[REG_BUFCTL] |= 0x10000;
    }
    if (ChipFamily == 2048) {
        image[REG_BUFCTL2] = Config.texTurboMode << 30;
    }
    const bool narrow = context->buffers.drawable->width < 1024;
    image[REG_TNL_CTL1] |= !DrawsSamples(context) && narrow ? 0x55008 : 0x2A808;
    BuildMaterials(image);
    ApplyTuning(image);
    context->device.plainEnable1 = image[REG_ENABLE1];
    image[REG_ENABLE1] |= Chosen.ptDrop ? ENABLE1_PT_DROP : 0u;
}

static void SendImage(GLContext* context, const RegisterImage& image) {
    static constexpr uint32_t First[] = {REG_BUFCTL,     REG_ENABLE0,    REG_ENABLE1,    REG_CLIP_Y,   REG_DEPTH,
                                         REG_DEPTH_MASK, REG_COLOR_MASK, REG_ALPHA_TEST, REG_COLORBUF, REG_LINE_STIPPLE,
                                         REG_FOG,        REG_BLEND_0,    REG_BLEND_1,    REG_STAGE_CTL};
    static constexpr uint32_t Last[] = {REG_TNL_CTL0, REG_TNL_CTL1,   REG_LIGHT_CTL0, REG_LIGHT_CTL1,
                                        REG_CONFIG,   REG_CONFIG + 4, REG_CONFIG + 8};
    static constexpr uint32_t Family2048[] = {REG_CONFIG + 12,     REG_BUFCTL2,          REG_TNL_CTL2048,
                                              REG_PS_CONFIG,       REG_DEPTH_CLEAR,      REG_POINT_PARAM,
                                              REG_POINT_PARAM + 4, REG_POINT_PARAM + 8,  REG_POINT_PARAM3 + 12,
                                              REG_POINT_PARAM3,    REG_POINT_PARAM3 + 4, REG_POINT_PARAM3 + 8};
    auto send = [&](uint32_t address) { WriteRegister(context, address, image[address]); };
    for (uint32_t address : First) {
        send(address);
    }
    for (uint32_t unit = 0; unit < MaxTextureUnits; ++unit) {
        for (uint32_t word = 0; word < 3; ++word) {
            send(REG_TEX_UNIT + unit * TexUnitBlock + word * 4);
        }
        send(REG_STAGE_COLOR + unit * 4);
        send(REG_STAGE_ALPHA + unit * 4);
    }
    for (uint32_t address : Last) {
        send(address);
    }
    if (ChipFamily == 2048) {
        for (uint32_t address : Family2048) {
            send(address);
        }
    }
}

void InitEngine3D(GLContext* context) {
    DeviceState& device = context->device;
    if (ChipFamily >= 512) {
        EnableEngine(context, EnableRequest::Engine);
    }
    device.coarseZOn =
        context->buffers.drawable->coarseZ.surface && !(ChipFamily < 2048 && AppHwFlags & HwNoCoarseZ1024);
    device.coarseZValid = device.coarseZOn;
    RegisterImage& image = context->hw.wanted;
    BuildImage(context, image);
    SetUpEngineStereo(context);
    SendImage(context, image);
    context->hw.built = {
        .enable0 = image[REG_ENABLE0],
        .enable1 = image[REG_ENABLE1],
        .bufferControl = image[REG_BUFCTL],
        .depth = image[REG_DEPTH],
        .colorBuffer = image[REG_COLORBUF],
        .transform = image[REG_TNL_CTL0],
        .lighting = image[REG_LIGHT_CTL0],
        .lightKinds = image[REG_LIGHT_CTL1],
    };

    SelectHwPrimFuncs(context);
    HwPrimFuncs.endSequenceA(context);
    HwPrimFuncs.endSequenceB(context);
    SubmissionOn = true;
    FlushCommandBuffer(context);
    ChooseSubmission();
    context->validation.dirtyGroups = DIRTY_ALL;
}
