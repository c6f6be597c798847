#include <algorithm>
#include <cstdio>

#include "device/device.h"
#include "icd/diagnostics.h"

RegistryConfig Config;
uint32_t StereoFlags;
static uint32_t DumpStartOverride;

// A value "Vyn.3D.NAME" and the field that takes it, cut or converted to the field's type.
struct Setting {
    const char* name;
    void* field;
    void (*store)(void* field, uint32_t value);

    template <class T> constexpr Setting(const char* name, T* field)
        : name(name), field(field), store([](void* field, uint32_t value) { *static_cast<T*>(field) = value; }) {}
};

static constexpr Setting Settings[] = {
    {"GL_Command_Mode", &Config.commandMode},
    {"TexTurboMode", &Config.texTurboMode},
    {"NumTex", &Config.numTex},
    {"QualityTex", &Config.qualityTex},
    {"CoarseZ", &Config.coarseZ},
    {"CoarseZMode", &Config.coarseZMode},
    {"GL_Single_Texture", &Config.singleTexture},
    {"VSyncOff", &Config.vsyncOff},
    {"TnLFunc", &Config.tnlFunc},
    {"AlphaTestPatch", &Config.alphaTestPatch},
    {"FlipNoClip", &Config.flipNoClip},
    {"FSAA", &Config.fsaa},
    {"FSAAMode", &Config.fsaaMode},
    {"GL_Disable_2D", &Config.disable2D},
    {"GL_Disable_Flip", &Config.disableFlip},
    {"GL_Disable_TnL", &Config.disableTnL},
    {"GL_Disable_GamePatch", &Config.disableGamePatch},
    {"GL_Disable_FastCopy", &Config.disableFastCopy},
    {"GL_Disable_Swap", &Config.disableSwap},
    {"GL_Disable_PolyStp", &Config.disablePolyStp},
    {"GL_Disable_LineStp", &Config.disableLineStp},
    {"GL_Disable_ClipPlane", &Config.disableClipPlane},
    {"GL_Disable_LineWidth", &Config.disableLineWidth},
    {"GL_Disable_ResetHw", &Config.disableResetHw},
    {"GL_Texture_LodBiasx10", &Config.textureLodBiasX10},
    {"GL_DumpStart", &Config.dumpStart},
    {"GL_Disable_FastDL", &Config.disableFastDL},
    {"GL_Disable_FastToAGP", &Config.disableFastToAGP},
    {"GL_Direct_AGP", &Config.directAGP},
    {"GL_Vertex_Block_Size", &Config.vertexBlockSize},
    {"StereoMode", &Config.stereoMode},
    {"SScale", &Config.sScale},
    {"SOffset", &Config.sOffset},
    {"SMax", &Config.sMax},
    {"SFunc", &Config.sFunc},
    {"RedBlue", &Config.redBlue},

    {"ExecuteMode", &Config.executeMode},
    {"ViewportDiv", &Config.viewportDiv},
    {"Arbiter0", &Config.arbiter[0]},
    {"Arbiter1", &Config.arbiter[1]},
    {"Arbiter2", &Config.arbiter[2]},
    {"Arbiter3", &Config.arbiter[3]},
    {"Enable0_And", &Config.enable0And},
    {"Enable0_Or", &Config.enable0Or},
    {"Enable1_And", &Config.enable1And},
    {"Enable1_Or", &Config.enable1Or},
    {"LightSet_And", &Config.lightSetAnd},
    {"LightSet_Or", &Config.lightSetOr},
    {"FrontBuffer", &Config.frontBuffer},
    {"TnLGuardBand", &Config.tnlGuardBand},
    {"DumpStart", &DumpStartOverride},
    {"SetupROMSel", &Config.setupROMSel},
    {"SetupROMStage1", &Config.setupROMStage1},
    {"SetupROMStage2", &Config.setupROMStage2},
    {"FillMode", &Config.fillMode},
    {"SNAP6Mode", &Config.snap6Mode},
    {"XYLowR", &Config.xyLowR},
    {"PTS_Drop", &Config.ptsDrop},
    {"P_Drop", &Config.pDrop},
    {"PT_Drop", &Config.ptDrop},
    {"AlphaBlendTurboMode", &Config.alphaBlendTurboMode},
    {"NoColorPerspective", &Config.noColorPerspective},
    {"NoFog", &Config.noFog},
    {"NoFogPerspective", &Config.noFogPerspective},
    {"NoTexCache", &Config.noTexCache},
    {"NoTileZTest", &Config.noTileZTest},
    {"NoLight", &Config.noLight},
    {"ArbiterSafeMode", &Config.arbiterSafeMode},
    {"ArbFavEng", &Config.arbFavEng},
    {"3dDynArb", &Config.dynArb3D},
    {"PSSafeMode", &Config.psSafeMode},
    {"DisablePSPixelNum", &Config.disablePSPixelNum},
    {"LightTurboMode", &Config.lightTurboMode},
    {"DisLTMCrt", &Config.disLTMCrt},
    {"DisableClip", &Config.disableClip},
    {"DisableCull", &Config.disableCull},
    {"DisableReject", &Config.disableReject},
    {"AGPReq", &Config.agpReq},
    {"ChannelASet", &Config.channelASet},
    {"ChannelBSet", &Config.channelBSet},
    {"DumpQueueMode", &Config.dumpQueueMode},
    {"DropCount", &Config.dropCount},
    {"NoAlphaBlend", &Config.noAlphaBlend},
    {"NoTexture", &Config.noTexture},
    {"DisableWaitAGP", &Config.disableWaitAGP},
    {"ZSwizzle", &Config.zSwizzle},
    {"ColorEquNoWrite", &Config.colorEquNoWrite},
    {"ZSwizzleMode", &Config.zSwizzleMode},
    {"NoZTxsMerge", &Config.noZTxsMerge},
    {"ZTestDisable", &Config.zTestDisable},
    {"ZTestFunction", &Config.zTestFunction},
    {"VtxBufBlkSize", &Config.vtxBufBlkSize},
    {"VtxBufBlkShift", &Config.vtxBufBlkShift},
    {"GL_Pixel_Format", &Config.pixelFormat},
};

uint32_t ReadRegistryDword(HKEY key, const char* name) {
    DWORD value = 0, size = sizeof value;
    bool read = RegQueryValueExA(key, name, nullptr, nullptr, reinterpret_cast<BYTE*>(&value), &size) == ERROR_SUCCESS;
    return read ? value : 0;
}

void GetDisplayDriverKey(char* path) {
    constexpr size_t rootLength = 18;  // of "\Registry\Machine\"
    path[0] = 0;
    HKEY key;
    if (RegOpenKeyExA(HKEY_LOCAL_MACHINE, "HARDWARE\\DEVICEMAP\\VIDEO", 0, KEY_READ, &key) != ERROR_SUCCESS) {
        return;
    }
    char value[256] = {};
    DWORD size = sizeof value - 1;  // the registry's text need not end in a zero
    LSTATUS status = RegQueryValueExA(key, "\\Device\\Video0", nullptr, nullptr, reinterpret_cast<BYTE*>(value), &size);
    RegCloseKey(key);
    if (status == ERROR_SUCCESS && strlen(value) > rootLength) {
        strcpy(path, value + rootLength);
    }
}

static void ReadSettings() {
    char path[256];
    GetDisplayDriverKey(path);
    HKEY key;
    if (!path[0] || RegOpenKeyExA(HKEY_LOCAL_MACHINE, path, 0, KEY_QUERY_VALUE, &key) != ERROR_SUCCESS) {
        return;
    }
    for (const Setting& setting : Settings) {
        char name[64];
        snprintf(name, sizeof name, "Vyn.3D.%s", setting.name);
        setting.store(setting.field, ReadRegistryDword(key, name));
    }
    RegCloseKey(key);
}

static bool IsWow64() {
    HMODULE kernel = LoadLibraryA("kernel32.dll");
    if (!kernel) {
        OutputDebugStringA(" Can't load kernel32.dll \n");
        return false;
    }
    BOOL wow64 = FALSE;
    auto isWow64Process = reinterpret_cast<BOOL(WINAPI*)(HANDLE, BOOL*)>(GetProcAddress(kernel, "IsWow64Process"));
    if (isWow64Process) {
        isWow64Process(GetCurrentProcess(), &wow64);
    } else {
        OutputDebugStringA(" Load kernel32.dll succeess but there is no IsWow64Process function exist. \n");
    }
    FreeLibrary(kernel);
    return wow64;
}

template <class T> static void Default(T& field, T value) {
    if (!field) {
        field = value;
    }
}

static void ApplyTuningRules() {
    Default(Config.viewportDiv, 1u);
    Default(Config.tnlGuardBand, 2u);
    for (uint32_t* mask : {&Config.enable0And, &Config.enable1And, &Config.lightSetAnd}) {
        Default(*mask, 0xFFFFFFFFu);
    }
    Default(Config.channelASet, 254u);
    Default(Config.channelBSet, 254u);

    // All processes share a table of 128 slots; more, or larger ones, don't fit it.
    Default(Config.vtxBufBlkSize, 16u);
    Default(Config.vtxBufBlkShift, 18u);
    Config.vtxBufBlkSize = std::min(Config.vtxBufBlkSize, 128u);
    Config.vtxBufBlkShift = std::clamp(Config.vtxBufBlkShift, 16u, 22u);

    if (DumpStartOverride) {
        Config.dumpStart = DumpStartOverride;
    } else if (Config.executeMode) {
        Config.dumpStart = 0xFFFFFFFF;
    }
    Default(Config.disableWaitAGP, 2u);
    if (Config.disableWaitAGP == 0xFFFFFFFF) {
        Config.disableWaitAGP = 0;
    }
}

static void ApplyStereoRules() {
    StereoFlags = 0;
    if (!Config.stereoMode) {
        return;
    }
    Config.sMax = 240;
    Config.coarseZ = 0;
    if (Config.stereoMode == 1) {
        Config.sFunc = 0x200000F0;
        if (Config.redBlue) {
            StereoFlags |= 0x10;
        }
    } else if (Config.stereoMode == 4) {
        Config.sFunc = 0x400000F0;
    }
}

static void ApplyCoarseZRules() {
    switch (Config.coarseZMode) {
        case 0: Config.coarseZMode = 1; break;
        case 1: Config.coarseZMode = 2; break;
        case 16: Config.coarseZMode = 3; break;
        case 17: Config.coarseZMode = 4; break;
        default: Config.coarseZ = 0;
    }
}

static void ApplyAntialiasingRules() {
    if (!Config.fsaa) {
        return;
    }
    switch (Config.fsaaMode) {
        case 0:
        case 2:
        case 16:
        case 18: Config.fsaaMode = 0; break;
        case 1:
        case 4:
        case 17: break;
        case 19:
            if (ChipFamily >= 2048) {
                break;
            }
            [[fallthrough]];
        default: Config.fsaa = 0;
    }
}

void ReadRegistryConfig() {
    Config = {};
    Config.wow64 = IsWow64();
    ReadSettings();
    ApplyTuningRules();
    Default(Config.commandMode, 2u);
    ApplyStereoRules();
    if (Config.dumpStart) {
        Config.disableFlip = 1;
    }
    if (!Config.texTurboMode) {
        Config.texTurboMode = 1;
    } else if (Config.texTurboMode == 0x3C4A9E21) {
        Config.texTurboMode = 0;
    }
    ApplyCoarseZRules();
    ApplyAntialiasingRules();
    Default(Config.vertexBlockSize, 32768u);
    if (Config.vertexBlockSize > 0x40000) {
        Config.vertexBlockSize = 0x3C000;
    }
}
