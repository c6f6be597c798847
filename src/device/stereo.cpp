#include "device/stereo.h"

#include "context/context.h"
#include "device/escapes.h"
#include "device/surfaces.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "icd/icd.h"

// ---- Who gets the screen -------------------------------------------------------------------------------------------

static bool CoversScreen(const DrawableRecord& drawable) {
    RECT window;
    GetWindowRect(drawable.window, &window);
    const HDC screen = GetDC(nullptr);  // the window's own may be given back already
    const LONG width = GetDeviceCaps(screen, HORZRES), height = GetDeviceCaps(screen, VERTRES);
    ReleaseDC(nullptr, screen);
    if (!(AppHwFlags & HwFlipAtAnySize) && (window.right != width || window.bottom != height)) {
        return false;
    }
    POINT origin = {};
    ClientToScreen(drawable.window, &origin);
    return window.left == 0 && window.top == 0 && origin.x == 0 && origin.y == 0;
}

static bool HasNoFrame(HWND window) {
    const auto style = DWORD(GetWindowLongA(window, GWL_STYLE));
    return style & WS_POPUP || !(style & (WS_CAPTION | WS_VSCROLL | WS_HSCROLL));
}

bool ChooseExclusiveFlipMode(DrawableBuffers* buffers) {
    const DrawableRecord& drawable = *buffers->owner;
    ApplyApplicationPatches(nullptr, drawable.window);
    if (Chosen.disableFlip || !AppFlipAllowed || FlipSuspended ||
        (WindowMoveRefresh && ApplicationId == AppHomeworld)) {
        return false;
    }
    Visual& visual = buffers->visual;
    visual.stereoScale = Config.sScale;
    visual.stereoOffset = Config.sOffset;
    visual.stereoFunction = Config.sFunc;
    if (!visual.doubleBuffer || GetParent(drawable.window) || !CoversScreen(drawable) || !HasNoFrame(drawable.window)) {
        return false;
    }
    if (Config.stereoMode) {
        buffers->fsaa = false;
        SetShareDataBits(true, ShareOwnsScreen);
        visual.stereoActive = 1;
    }
    return true;
}

// ---- The flip chain's surfaces -------------------------------------------------------------------------------------

struct AttachTexts {
    const char *attach, *lock, *unlock;
};
static constexpr AttachTexts PrimaryTexts = {"Stereo__wglInitDDrawPrimary: DDraw GetAttachedSurface",
                                             "Stereo__wglInitDDrawPrimary: DDraw Lock",
                                             "Stereo__wglInitDDrawPrimary: DDraw Unlock"};
static constexpr AttachTexts BackTexts = {"Stereo__wglInitDDraw: DDraw GetAttachedSurface",
                                          "Stereo__wglInitDDraw: DDraw Lock", "Stereo__wglInitDDraw: DDraw Unlock"};

// Finds a surface that hangs on another one, and where it lies; fills it when it is to be drawn to.
static bool AttachSurface(IDirectDrawSurface7* parent, DDSCAPS2 caps, bool fill, const AttachTexts& texts,
                          IDirectDrawSurface7** surface, DDSURFACEDESC2* description) {
    if (!CheckDDraw(parent->GetAttachedSurface(&caps, surface), texts.attach)) {
        *surface = nullptr;
        return false;
    }
    *description = {.dwSize = sizeof *description};
    if (!CheckDDraw((*surface)->Lock(nullptr, description, DDLOCK_WAIT, nullptr), texts.lock)) {
        (*surface)->Release();
        *surface = nullptr;
        return false;
    }
    if (fill) {
        memset(description->lpSurface, 0xFF, size_t(description->lPitch) * description->dwHeight);
    }
    return CheckDDraw((*surface)->Unlock(nullptr), texts.unlock);
}

static void AttachLeftEye(BufferRecord* record, bool fill) {
    DDSURFACEDESC2 description;
    if (AttachSurface(record->surface, {.dwCaps2 = DDSCAPS2_STEREOSURFACELEFT}, fill, PrimaryTexts,
                      &record->secondSurface, &description)) {
        record->secondAddress = static_cast<uint8_t*>(description.lpSurface);
    }
}

void AttachFlipSurfaces(DrawableBuffers* buffers) {
    BufferRecord *front = &buffers->front, *back = &buffers->back;
    const bool stereo = HasStereoPair(buffers->visual);
    if (stereo) {
        AttachLeftEye(front, false);
    }
    DDSURFACEDESC2 description;
    if (AttachSurface(front->surface, {.dwCaps = DDSCAPS_BACKBUFFER}, true, BackTexts, &back->surface, &description)) {
        back->address = static_cast<uint8_t*>(description.lpSurface);
        back->pitchBytes = description.lPitch;
        if (stereo) {
            AttachLeftEye(back, true);
        }
    }
}

void DetachFlipSurfaces(DrawableBuffers* buffers) {
    for (IDirectDrawSurface7** surface :
         {&buffers->back.secondSurface, &buffers->back.surface, &buffers->front.secondSurface}) {
        if (*surface) {
            (*surface)->Release();
            *surface = nullptr;
        }
    }
    buffers->back.address = buffers->back.secondAddress = buffers->front.secondAddress = nullptr;
}

// ---- Keys that leave the screen ------------------------------------------------------------------------------------

static HHOOK KeyHook;

static LRESULT CALLBACK StereoKeyHookProc(int code, WPARAM wParam, LPARAM lParam) {
    auto* message = reinterpret_cast<MSG*>(lParam);
    const bool leaves = message->message == WM_SYSKEYUP || message->message == WM_DISPLAYCHANGE;
    if (ExclusiveFlipWindow && code >= 0 && leaves && (message->wParam == VK_TAB || message->wParam == VK_ESCAPE)) {
        message->message = WM_USER;
        return 0;
    }
    return CallNextHookEx(KeyHook, code, wParam, lParam);
}

constexpr int HookError = 0x45A;

void StereoMakeCurrent() {
    if (!ExclusiveFlipWindow || KeyHook) {
        return;
    }
    KeyHook = SetWindowsHookExA(WH_GETMESSAGE, StereoKeyHookProc, ModuleHandle, GetCurrentThreadId());
    if (!KeyHook) {
        ReportSystemError("StereoMakeCurrent: Quake", HookError);
    }
}

void StereoLoseCurrent() {
    if (!KeyHook) {
        return;
    }
    if (UnhookWindowsHookEx(KeyHook)) {
        KeyHook = nullptr;
    } else {
        ReportSystemError("StereoLoseCurrent: Quake", HookError);
    }
}

// ---- Words shared with the display driver --------------------------------------------------------------------------

constexpr uint32_t StereoShown = 1u << 5;  // of the second word

void SetShareDataBits(bool set, uint32_t bits) {
    ShareDataWords[0] = set ? ShareDataWords[0] | bits : ShareDataWords[0] & ~bits;
    VynExtEscWriteShareData();
}

static bool OpenDriverKey(HKEY* key) {
    char path[256];
    GetDisplayDriverKey(path);
    return path[0] && RegOpenKeyExA(HKEY_LOCAL_MACHINE, path, 0, KEY_READ, key) == ERROR_SUCCESS;
}

void NotifyVavArevod(bool on) {
    constexpr UINT stereoChanged = 0x83E7;
    ShareDataWords[1] = on ? ShareDataWords[1] | StereoShown : ShareDataWords[1] & ~StereoShown;
    if (HKEY key; OpenDriverKey(&key)) {
        const uint32_t handle = ReadRegistryDword(key, "Vyn.Utility.VAVArevod");
        const auto window = reinterpret_cast<HWND>(uintptr_t(handle));
        if (window && IsWindow(window)) {
            PostMessageA(window, stereoChanged, 0, 0);
        }
        RegCloseKey(key);
    }
    VynExtEscWriteShareData();
}

// ---- Stereo in the engine ------------------------------------------------------------------------------------------

static void WriteStereoRegisters(GLContext* context, uint32_t function, float scale, float offset) {
    const uint32_t values[] = {function, FloatBits(scale), FloatBits(offset)};
    for (uint32_t i = 0; i < 3; ++i) {
        context->hw.wanted[REG_STEREO + i * 4] = values[i];
        WriteRegister(context, REG_STEREO + i * 4, values[i]);
    }
}

static void DrawBothEyes(GLContext* context, bool on) {
    const Visual& visual = context->visual;
    context->device.stereoOn = on;
    WriteStereoRegisters(context, on ? visual.stereoFunction : 0, on ? visual.stereoScale : 0,
                         on ? visual.stereoOffset : 0);
}

static void SwitchStereo(GLContext* context, bool on) {
    NotifyVavArevod(on);
    DrawBothEyes(context, on);
}

// Takes up what was chosen for the window.
static void FollowWindowVisual(GLContext* context) {
    Visual& visual = context->visual;
    const Visual& window = context->buffers.drawable->visual;
    visual.stereoActive = window.stereoActive;
    visual.stereoScale = window.stereoScale;
    visual.stereoOffset = window.stereoOffset;
    visual.stereoFunction = window.stereoFunction | (ChipFamily >= 1024 ? 0x04000000u : 0u);
    if (context->appPatchFlags & PatchNoStereoFunction) {
        visual.stereoFunction &= ~0x20000000u;
    }
}

void SetUpEngineStereo(GLContext* context) {
    FollowWindowVisual(context);
    if (context->visual.stereoActive) {
        SwitchStereo(context, true);
        RegisterImage& image = context->hw.wanted;
        image[REG_ENABLE1] |= ENABLE1_STEREO;
        WriteRegister(context, REG_COLOR_MASK2, image[REG_COLOR_MASK2] = image[REG_COLOR_MASK]);
        WriteRegister(context, REG_COLORBUF2, image[REG_COLORBUF2] = image[REG_COLORBUF]);
    }
}

// ---- Changes while the program runs --------------------------------------------------------------------------------

void FollowWindowStereo(GLContext* context) {
    if (context->visual.stereoActive != context->buffers.drawable->visual.stereoActive) {
        FollowWindowVisual(context);
        PrepareOperation(context);
        DrawBothEyes(context, context->visual.stereoActive);
        MarkDirty(context, DIRTY_ALL);
    }
}

static void ReadSeeThrough(HKEY key) {
    const uint32_t mode = ReadRegistryDword(key, "Vyn.3D.SeeThrough");
    StereoFlags &= ~uint32_t(StereoSeeThrough);
    StereoFlags |= mode == 1 ? StereoTranslucent : mode == 2 ? StereoWireframe : 0u;
}

static void TakeUpSettings(DrawableRecord* drawable, GLContext* context, HKEY key) {
    ReadSeeThrough(key);
    MarkDirty(context, DIRTY_GENERIC | DIRTY_POLYGON | DIRTY_BLEND | DIRTY_DEPTH);
    Visual& visual = context->visual;
    auto read = [key](const char* name) {
        const uint32_t value = ReadRegistryDword(key, name);
        return value ? float(value) : 1.0f;
    };
    visual.stereoScale = drawable->buffers.visual.stereoScale = read("Vyn.3D.SScale");
    visual.stereoOffset = drawable->buffers.visual.stereoOffset = read("Vyn.3D.SOffset");
    if (context->device.stereoOn) {
        WriteStereoRegisters(context, visual.stereoFunction, visual.stereoScale, visual.stereoOffset);
    }
    SetShareDataBits(false, ShareSettingsChanged);
}

void RefreshStereoSettings(DrawableRecord* drawable, GLContext* context) {
    if (!context->visual.stereoActive) {
        return;
    }
    HKEY key;
    if (ShareDataWords[0] & (ShareToggleStereo | ShareSettingsChanged) && OpenDriverKey(&key)) {
        PrepareOperation(context);
        if (ShareDataWords[0] & ShareSettingsChanged) {
            TakeUpSettings(drawable, context, key);
        }
        if (ShareDataWords[0] & ShareToggleStereo) {
            SwitchStereo(context, !(context->device.stereoOn && ShareDataWords[1] & StereoShown));
            SetShareDataBits(false, ShareToggleStereo);
            MarkDirty(context, DIRTY_ALL);  // the buffers of the second eye changed places meanwhile
        }
        RegCloseKey(key);
    }
    if (StereoFlags & StereoSeeThrough) {
        StereoFlags |= StereoClearAll;
        ExecClearColor(0, 0, 0, 0);
        ExecClear(GL_COLOR_BUFFER_BIT);
    }
}
