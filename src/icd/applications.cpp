// Recognises applications by their windows, and what the driver does differently for them.
#include "context/context.h"
#include "device/device.h"

uint32_t ApplicationId, AppHwFlags;
bool PreferDepth32, AppFlipAllowed;

// ---- Recognising a window ------------------------------------------------------------------------------------------

using TextTest = bool (*)(const char* text, const char* wanted);

static bool Any(const char*, const char*) {
    return true;
}
static bool Is(const char* text, const char* wanted) {
    return lstrcmpiA(text, wanted) == 0;
}
static bool IsExactly(const char* text, const char* wanted) {
    return strcmp(text, wanted) == 0;
}
static bool Contains(const char* text, const char* wanted) {
    return strstr(text, wanted) != nullptr;
}
static bool Begins(const char* text, const char* wanted) {
    return _strnicmp(text, wanted, strlen(wanted)) == 0;
}
static bool BeginsExactly(const char* text, const char* wanted) {
    return strncmp(text, wanted, strlen(wanted)) == 0;
}
static bool HasAsLetter23(const char* text, const char* wanted) {
    return text[22] && strchr(wanted, text[22]);
}

struct Rule {
    ApplicationIds id;
    TextTest classTest;
    const char* className;
    TextTest titleTest = Any;
    const char* title = "";
};

// The first rule that holds decides.
static constexpr Rule Rules[] = {
    {AppQuake2, Is, "Quake 2"},
    {AppQuake3, Contains, "Arena"},
    {AppQuake3, Is, "quack 3: Arena"},
    {AppQuake3, Is, "Quake 3: Arena"},
    {AppWolfenstein, Is, "Wolfenstein"},
    {AppHalfLife, Is, "Half-Life"},
    {AppSoldierOfFortune, Is, "SoF"},
    {AppSoldierOfFortune2, Is, "SoldierofFortune2Class", Begins, "Soldier of Fortune 2"},
    {AppSoldierOfFortune2, Is, "Soldier of Fortune 2"},
    {AppHomeworld, Is, "Homeworld"},
    {AppHomeworld, Is, "Cataclysm"},
    {AppMdk2, IsExactly, "mdk2class"},
    {AppVglGeneric, Is, "VglGenericClass"},
    {AppDarkstar, Is, "Darkstar Window Class"},
    {AppOni, Is, "ONI "},
    {AppViewPortWindow, Is, "ViewPort Window"},
    {AppGraphicsClass, Is, "GraphicsClass"},
    {AppWizardry8, Is, "Wizardry 8"},
    {AppWheelOfTime, Is, "WOTUnreal"},
    {AppWheelOfTime, Is, "WOTUnrealWWindowsViewportWindow"},
    {AppUnrealTournament, Begins, "UNREALTOURNAMEN"},
    {AppDescent3, BeginsExactly, "Descent 3"},
    {AppDesktop, Is, "#32769"},
    {App4x4Evolution, Is, "4x4 Evolution"},
    {AppMaddoxRts, Is, "MaddoxRtsWndClassW"},
    {AppScreenSaver, Is, "ScreenSaverClass", Is, ""},
    {AppScreenSaverPreview, Is, "WindowsScreenSaverClass", Is, "Preview"},
    {AppScreenSaverPreview, Is, "WindowsScreenSaverClass", Is, "Screen Saver"},
    {AppConformTest, Is, "ctkLibWClass", Is, "Conform Test"},
    {AppConformTest, Begins, "glDCTDetectionWindow"},
    {AppConformTest, Begins, "OGL Test Ap", Begins, "OGL Test Ap"},
    {AppSpecOps, Is, "OpenGL", Is, "SpecOps"},
    {AppGLExcess, Is, "OpenGL", Is, "GL-Excess"},
    {AppStressTest, Is, "OpenGL", Contains, "Overdraw Stress Test"},
    {AppStressTest, Is, "OpenGL", Contains, "Alpha Blending Performance"},
    {AppViewperf6, Is, "tkLibWClass", Is, "Viewperf v6.1.2"},
    {AppViewperf7, Is, "tkLibWClass", Is, "SPECviewperf v7.0"},
    {AppGLperf, Is, "tkLibWClass", Is, "GLperf"},
    {AppGlut, Is, "GLUT", Is, "GLUT"},
    {AppNGenius2, Is, "NGenius", Is, "NGenius II"},
    {AppJediKnight2, Begins, "Jedi Knight 2", Begins, "Jedi Knight 2"},
    {AppGLWin, Is, "GLWIN", Is, "GLWin"},
    {AppExtReme, Is, "GLWIN", Is, "GL_EXT_reme"},
    {AppProjectEarth, Is, "Project Earth", Is, "Project Earth"},
    {AppRich6, Is, "rich6_win", Is, "rich6_win"},
    {AppNeverwinter, Is, "Render Window", Begins, "Neverwinter Night"},
    {AppAfxWindow, Is, "Afx:400000:20"},
    {AppMedalOfHonor, Begins, "Medal of Honor Allied Assault"},
    {AppPersDraw, Is, "PersDraw7Cls"},
    {AppBblitGame, Is, "BBLIT Game"},
    {AppOpenGvs, Is, "OpenGVS_fbf"},
    {AppWinTmp, Is, "win_tmp"},
    {AppOpenGvs, Is, "OpenGVS", HasAsLetter23, "fm"},
    {AppWorldToolKit, Is, "WTK", Is, "WorldToolKit"},
    {AppInfoWindow, Is, "OpenGL Info Window", Is, "OpenGL Info Window"},
    {AppDoom, Is, "DOOM", Is, "Doom"},
    {AppCallOfDuty, Is, "Call of Duty", Is, "Call of Duty"},
    {AppUnrealTournament2003, Is, "ut2003UnrealWWindowsViewportWindow", Is, "Unreal Tournament 2003"},
    {AppFltk, Is, "FLTK"},
};

constexpr int TextSize = 256;

// Sends no message: the window's thread may wait for the process lock that the caller holds.
static void ReadTitle(HWND window, char (&title)[TextSize]) {
    WCHAR wide[TextSize] = {};
    InternalGetWindowText(window, wide, TextSize);
    for (int i = 0; i < TextSize; ++i) {
        title[i] = wide[i] < 0x100 ? char(wide[i]) : '?';
    }
}

// A window that no rule knows leaves the application as it is.
static void DetectApplication(HWND window) {
    char className[TextSize] = {}, title[TextSize];
    GetClassNameA(window, className, TextSize);
    ReadTitle(window, title);
    for (const Rule& rule : Rules) {
        if (rule.classTest(className, rule.className) && rule.titleTest(title, rule.title)) {
            ApplicationId = rule.id;
            break;
        }
    }
    if (ApplicationId == AppInfoWindow) {
        Chosen.disableTnL = 1;
    }
}

// ---- Workarounds of a context --------------------------------------------------------------------------------------

struct PatchRow {
    ApplicationIds id;
    uint32_t set, clear = 0;
};

constexpr uint32_t ArenaPatches =
    PatchShortTextures | PatchCompressRgba4 | PatchCompressRgba8 | PatchNoFallback | PatchMoveOffEdge;
constexpr uint32_t ViewperfPatches = PatchChipClipPlanes | PatchNoSetupBit5;

static constexpr PatchRow Patches[] = {
    {AppQuake2, PatchNoMultitexture},
    {AppHalfLife, PatchNoMultitexture},
    {AppSoldierOfFortune, PatchNoMultitexture},
    {AppQuake3, ArenaPatches, PatchNoDitherWithBlend},
    {AppWolfenstein, ArenaPatches, PatchNoDitherWithBlend},
    {AppJediKnight2, ArenaPatches, PatchNoDitherWithBlend},
    {AppMdk2, PatchShortTextures | PatchNoFallback},
    {AppWheelOfTime, PatchShortTextures | PatchNoStereoFunction},
    {AppUnrealTournament, PatchShortTextures | PatchNoStereoFunction},
    {AppVglGeneric, PatchShortTextures | PatchNoFallback | PatchLessAsLequal},
    {AppDarkstar, PatchNoMipmaps},
    {AppOni, PatchAllProjective},
    {AppSpecOps, PatchAllProjective},
    {AppExtReme, PatchAllProjective},
    {AppBblitGame, PatchAllProjective},
    {AppDescent3, PatchAllProjective},
    {AppViewPortWindow, PatchShortTextures | PatchNoFallback},
    {AppGraphicsClass, PatchFlushAfterClear},
    {AppConformTest, 0, PatchTextureBufctl},
    {AppDesktop, 0, PatchTextureBufctl},
    {AppGLExcess, PatchShortTextures},
    {AppSoldierOfFortune2, PatchCompressRgba4 | PatchCompressRgba8, PatchNoDitherWithBlend},
    {AppRich6, PatchLessAsLequal},
    {AppNeverwinter, PatchFlushAfterClear | PatchFinishBeforeSwap},
    {AppViewperf6, ViewperfPatches},
    {AppViewperf7, ViewperfPatches},
    {AppMedalOfHonor, PatchFinishBeforeSwap},
    {AppDoom, PatchObjectBuffersInMemory | PatchFourComponentVertices, PatchNoDitherWithBlend},
};

static uint32_t ChoosePatches(const GLContext* context) {
    uint32_t flags = PatchNoDitherWithBlend;
    if (context->buffers.drawable->width > 640) {
        flags |= PatchTextureBufctl | PatchOneTextureBufctl;
    }
    if (Config.singleTexture) {
        flags |= PatchNoMultitexture;
    }
    if (ReadsVerticesFromSystemMemory()) {
        flags |= PatchClearByVertexPath;
    }
    for (const PatchRow& row : Patches) {
        if (row.id == ApplicationId) {
            flags = (flags & ~row.clear) | row.set;
        }
    }
    if (Config.qualityTex) {
        flags &= ~(PatchShortTextures | PatchCompressRgba4 | PatchCompressRgba8);
    }
    return flags;
}

static void PatchContext(GLContext* context) {
    context->applicationId = ApplicationId;
    context->appPatchFlags = ChoosePatches(context);
    if (context->appPatchFlags & PatchAllProjective) {
        Chosen.disableFastToAGP = 1;
    }
    switch (ApplicationId) {
        case AppGraphicsClass:
        case AppConformTest:
        case AppDesktop:
            if (IsQM6OrQN3()) {
                Chosen.tnlFunc = 1;
            }
            break;
        case AppDescent3: AppFlipAllowed = true; break;
        case AppWorldToolKit:
            Chosen.coarseZ = 0;
            Chosen.disableFastToAGP = 1;
            AppHwFlags = HwFixedPointDepth;
            break;
    }
}

// ---- Settings of the process ---------------------------------------------------------------------------------------

enum Choices : uint32_t {
    UseCoarseZ = 1,
    DeepestFirst = 2,
    MayFlip = 4,
    FullScreenGame = UseCoarseZ | DeepestFirst | MayFlip,
    FlipUnclipped = 8,
    NeverFlip = 16,
    NoTransform = 32,
    NoFastToAgp = 64,
};
// Values of Chosen.pixelFormat.
constexpr uint32_t Depth16 = 16, DepthAsColor = 0x1000000;

// A zero leaves a setting as it is.
struct SettingsRow {
    ApplicationIds id;
    uint32_t choices, pixelFormat = 0, hwFlags = 0, coarseZMode = 0;
};

static constexpr SettingsRow Settings[] = {
    {AppQuake3, FullScreenGame | FlipUnclipped, Depth16},
    {AppWheelOfTime, FullScreenGame},
    {AppUnrealTournament, FullScreenGame},
    {AppViewperf7, FullScreenGame},
    {AppDoom, FullScreenGame},
    {AppVglGeneric, FullScreenGame, Depth16},
    {AppViewPortWindow, FullScreenGame, Depth16, HwNoCoarseZ1024},
    {AppGraphicsClass, 0, 0, 0, 4},
    {AppConformTest, NeverFlip, Depth16},
    {AppExtReme, 0, Depth16},
    {AppStressTest, 0, Depth16},
    {AppScreenSaver, NoTransform | NeverFlip, DepthAsColor},
    {AppScreenSaverPreview, NoTransform | NeverFlip, DepthAsColor},
    {App4x4Evolution, 0, 0, HwFlipAtAnySize},
    {AppWizardry8, NeverFlip},
    {AppWolfenstein, FullScreenGame | FlipUnclipped, DepthAsColor, 0, 4},
    {AppNGenius2, FullScreenGame, DepthAsColor},
    {AppGLExcess, NeverFlip, Depth16},
    {AppJediKnight2, FullScreenGame, Depth16},
    {AppSoldierOfFortune2, 0, 0, HwFlipAtRetrace},
    {AppNeverwinter, 0, 0, HwNoCoarseZ1024 | HwShortDepthExponent},
    {AppViewperf6, UseCoarseZ, Depth16},
    {AppMedalOfHonor, 0, 0, 0, 4},
    {AppWorldToolKit, NoFastToAgp, 0, HwFixedPointDepth},
};

template <class T> static void SetIf(bool condition, T& setting, uint32_t value) {
    if (condition) {
        setting = T(value);
    }
}

static void ApplySettings(const SettingsRow& row) {
    SetIf(row.choices & UseCoarseZ, Chosen.coarseZ, 1);
    SetIf(row.choices & DeepestFirst, PreferDepth32, 1);
    SetIf(row.choices & MayFlip, AppFlipAllowed, 1);
    SetIf(row.choices & FlipUnclipped, Chosen.flipNoClip, 1);
    SetIf(row.choices & NeverFlip, Chosen.disableFlip, 1);
    SetIf(row.choices & NoTransform, Chosen.disableTnL, 1);
    SetIf(row.choices & NoFastToAgp, Chosen.disableFastToAGP, 1);
    SetIf(row.pixelFormat, Chosen.pixelFormat, row.pixelFormat);
    SetIf(row.hwFlags, AppHwFlags, row.hwFlags);
    SetIf(row.coarseZMode, Chosen.coarseZMode, row.coarseZMode);
}

static void PatchProcess() {
    Chosen.coarseZ = 0;
    for (const SettingsRow& row : Settings) {
        if (row.id == ApplicationId) {
            ApplySettings(row);
        }
    }
    switch (ApplicationId) {
        case AppVglGeneric: Chosen.textureLodBiasX10 = 4; break;
        case AppViewperf6:
            if (ChipFamily == 1024) {
                Chosen.coarseZMode = 1;
            } else {
                AppHwFlags = HwFixedPointDepth;
            }
            break;
        case AppMedalOfHonor:
            if (ChipModel % 16 != 0) {
                OutputDebugStringA("Page flipping is on for this application\n");
                AppFlipAllowed = true;
            } else if (ChipFamily != 0) {
                Chosen.disableFlip = 1;
            }
            break;
    }
    if (Config.stereoMode == 4) {
        Chosen.coarseZ = 0;
    }
}

void ApplyApplicationPatches(GLContext* context, HWND window) {
    DetectApplication(window);
    if (Config.disableGamePatch) {
        if (context) {
            context->applicationId = AppNone;
            context->appPatchFlags = 0;
        }
    } else if (context) {
        PatchContext(context);
    } else {
        PatchProcess();
    }
}
