#include <algorithm>
#include <cstdio>

#include "icd/icd.h"

static RegistryConfig Settings;
const RegistryConfig& Config = Settings;
ProcessChoices Chosen;
uint32_t StereoFlags;
static uint32_t DumpStartOverride, ExecuteMode;  // what others follow from

// A value "Vyn.3D.NAME" and the field that takes it, cut or converted to the field's type.
struct Setting {
    const char* name;
    void* field;
    void (*store)(void* field, uint32_t value);

    template <class T> constexpr Setting(const char* name, T* field)
        : name(name), field(field), store([](void* field, uint32_t value) { *static_cast<T*>(field) = value; }) {}
};

static constexpr Setting SettingTable[] = {
    {"GL_Command_Mode", &Chosen.commandMode},
    {"TexTurboMode", &Settings.texTurboMode},
    {"NumTex", &Settings.numTex},
    {"QualityTex", &Settings.qualityTex},
    {"CoarseZ", &Chosen.coarseZ},
    {"CoarseZMode", &Chosen.coarseZMode},
    {"GL_Single_Texture", &Settings.singleTexture},
    {"VSyncOff", &Settings.vsyncOff},
    {"TnLFunc", &Chosen.tnlFunc},
    {"AlphaTestPatch", &Settings.alphaTestPatch},
    {"FlipNoClip", &Chosen.flipNoClip},
    {"GL_Disable_2D", &Settings.disable2D},
    {"GL_Disable_Flip", &Chosen.disableFlip},
    {"GL_Disable_TnL", &Chosen.disableTnL},
    {"GL_Disable_GamePatch", &Settings.disableGamePatch},
    {"GL_Disable_FastCopy", &Settings.disableFastCopy},
    {"GL_Disable_Swap", &Settings.disableSwap},
    {"GL_Disable_PolyStp", &Settings.disablePolyStp},
    {"GL_Disable_LineStp", &Settings.disableLineStp},
    {"GL_Disable_ClipPlane", &Settings.disableClipPlane},
    {"GL_Disable_LineWidth", &Settings.disableLineWidth},
    {"GL_Disable_ResetHw", &Settings.disableResetHw},
    {"GL_Texture_LodBiasx10", &Chosen.textureLodBiasX10},
    {"GL_DumpStart", &Chosen.dumpStart},
    {"GL_Disable_FastDL", &Settings.disableFastDL},
    {"GL_Disable_FastToAGP", &Chosen.disableFastToAGP},
    {"GL_Direct_AGP", &Settings.directAGP},
    {"GL_Vertex_Block_Size", &Settings.vertexBlockSize},
    {"StereoMode", &Settings.stereoMode},
    {"SScale", &Settings.sScale},
    {"SOffset", &Settings.sOffset},
    {"SFunc", &Settings.sFunc},

    {"ExecuteMode", &ExecuteMode},
    {"ViewportDiv", &Settings.viewportDiv},
    {"Arbiter0", &Settings.arbiter[0]},
    {"Arbiter1", &Settings.arbiter[1]},
    {"Arbiter2", &Settings.arbiter[2]},
    {"Arbiter3", &Settings.arbiter[3]},
    {"Enable0_And", &Settings.enable0And},
    {"Enable0_Or", &Settings.enable0Or},
    {"Enable1_And", &Settings.enable1And},
    {"Enable1_Or", &Settings.enable1Or},
    {"LightSet_And", &Settings.lightSetAnd},
    {"LightSet_Or", &Settings.lightSetOr},
    {"FrontBuffer", &Settings.frontBuffer},
    {"TnLGuardBand", &Settings.tnlGuardBand},
    {"DumpStart", &DumpStartOverride},
    {"SetupROMSel", &Settings.setupROMSel},
    {"SetupROMStage1", &Settings.setupROMStage1},
    {"SetupROMStage2", &Settings.setupROMStage2},
    {"FillMode", &Settings.fillMode},
    {"SNAP6Mode", &Settings.snap6Mode},
    {"XYLowR", &Settings.xyLowR},
    {"PTS_Drop", &Chosen.ptsDrop},
    {"P_Drop", &Chosen.pDrop},
    {"PT_Drop", &Chosen.ptDrop},
    {"NoColorPerspective", &Settings.noColorPerspective},
    {"NoFog", &Settings.noFog},
    {"NoFogPerspective", &Settings.noFogPerspective},
    {"NoTexCache", &Settings.noTexCache},
    {"NoTileZTest", &Settings.noTileZTest},
    {"NoLight", &Settings.noLight},
    {"ArbiterSafeMode", &Settings.arbiterSafeMode},
    {"ArbFavEng", &Settings.arbFavEng},
    {"3dDynArb", &Settings.dynArb3D},
    {"PSSafeMode", &Settings.psSafeMode},
    {"DisablePSPixelNum", &Settings.disablePSPixelNum},
    {"LightTurboMode", &Settings.lightTurboMode},
    {"DisLTMCrt", &Settings.disLTMCrt},
    {"DisableClip", &Settings.disableClip},
    {"DisableCull", &Settings.disableCull},
    {"DisableReject", &Settings.disableReject},
    {"AGPReq", &Settings.agpReq},
    {"ChannelASet", &Settings.channelASet},
    {"ChannelBSet", &Settings.channelBSet},
    {"DumpQueueMode", &Chosen.dumpQueueMode},
    {"DropCount", &Settings.dropCount},
    {"NoAlphaBlend", &Settings.noAlphaBlend},
    {"NoTexture", &Settings.noTexture},
    {"DisableWaitAGP", &Settings.disableWaitAGP},
    {"ZSwizzle", &Settings.zSwizzle},
    {"ColorEquNoWrite", &Settings.colorEquNoWrite},
    {"ZSwizzleMode", &Settings.zSwizzleMode},
    {"NoZTxsMerge", &Settings.noZTxsMerge},
    {"ZTestDisable", &Settings.zTestDisable},
    {"ZTestFunction", &Settings.zTestFunction},
    {"VtxBufBlkSize", &Settings.vtxBufBlkSize},
    {"VtxBufBlkShift", &Settings.vtxBufBlkShift},
    {"GL_Pixel_Format", &Chosen.pixelFormat},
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
    for (const Setting& setting : SettingTable) {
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
    Default(Settings.viewportDiv, 1u);
    Default(Settings.tnlGuardBand, 2u);
    for (uint32_t* mask : {&Settings.enable0And, &Settings.enable1And, &Settings.lightSetAnd}) {
        Default(*mask, 0xFFFFFFFFu);
    }
    Default(Settings.channelASet, 254u);
    Default(Settings.channelBSet, 254u);

    // All processes share a table of 128 slots; more, or larger ones, don't fit it.
    Default(Settings.vtxBufBlkSize, 16u);
    Default(Settings.vtxBufBlkShift, 18u);
    Settings.vtxBufBlkSize = std::min(Settings.vtxBufBlkSize, 128u);
    Settings.vtxBufBlkShift = std::clamp(Settings.vtxBufBlkShift, 16u, 22u);

    if (DumpStartOverride) {
        Chosen.dumpStart = DumpStartOverride;
    } else if (ExecuteMode) {
        Chosen.dumpStart = 0xFFFFFFFF;
    }
    Default(Settings.disableWaitAGP, 2u);
    if (Settings.disableWaitAGP == 0xFFFFFFFF) {
        Settings.disableWaitAGP = 0;
    }
}

static void ApplyStereoRules() {
    StereoFlags = 0;
    switch (Settings.stereoMode) {
        case 1: Settings.sFunc = 0x200000F0; break;
        case 4: Settings.sFunc = 0x400000F0; break;
        default: Settings.stereoMode = 0; return;
    }
    Chosen.coarseZ = 0;
}

static void ApplyCoarseZRules() {
    switch (Chosen.coarseZMode) {
        case 0: Chosen.coarseZMode = 1; break;
        case 1: Chosen.coarseZMode = 2; break;
        case 16: Chosen.coarseZMode = 3; break;
        case 17: Chosen.coarseZMode = 4; break;
        default: Chosen.coarseZ = 0;
    }
}

void ReadRegistryConfig() {
    Settings = {};
    Chosen = {};
    Settings.wow64 = IsWow64();
    ReadSettings();
    ApplyTuningRules();
    Default(Chosen.commandMode, 2u);
    ApplyStereoRules();
    if (Chosen.dumpStart) {
        Chosen.disableFlip = 1;
    }
    if (!Settings.texTurboMode) {
        Settings.texTurboMode = 1;
    } else if (Settings.texTurboMode == 0x3C4A9E21) {
        Settings.texTurboMode = 0;
    }
    ApplyCoarseZRules();
    Default(Settings.vertexBlockSize, 32768u);
    if (Settings.vertexBlockSize > 0x40000) {
        Settings.vertexBlockSize = 0x3C000;
    }
}
