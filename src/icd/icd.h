// The window-system layer: threads, contexts and drawables, pixel formats, dispatch, configuration, diagnostics.
#pragma once

#include "device/state.h"
#include "icd/state.h"

// ---- Threads and locks ---------------------------------------------------------------------------------------------

// Byte offset of the context slot in the thread environment block.
extern uint32_t ContextSlotOffset;

// The calling thread's context; null on a thread that was never attached. No call into the system.
inline GLContext* GetCurrentContext() {
    return *reinterpret_cast<GLContext**>(reinterpret_cast<char*>(NtCurrentTeb()) + ContextSlotOffset);
}
void SetCurrentContext(GLContext* context);
// Attaches the thread first when it never was; exported functions use this form.
GLContext* GetCurrentContextAttach();

// The process-wide lock of the thread, context and drawable lists and the pixel-format table. Recursive. Taken before a
// drawable's lock, never inside one.
struct GlobalLock {
    GlobalLock();
    ~GlobalLock();
    GlobalLock(const GlobalLock&) = delete;
};

// Locks of the process in which nobody waits for another one: for texture memory and for the ring of vertex slots. The
// system lets a thread that ends the process pass when it stopped the others while they held them.
extern CRITICAL_SECTION TextureMemorySection, VertexRingSection;

struct SectionLock {
    explicit SectionLock(CRITICAL_SECTION* section) : section(section) { EnterCriticalSection(section); }
    ~SectionLock() { LeaveCriticalSection(section); }
    SectionLock(const SectionLock&) = delete;
    CRITICAL_SECTION* section;
};

extern HINSTANCE ModuleHandle;
extern bool IsWindows9x;
extern bool FlipSuspended;      // the application lost the screen while it flipped
extern bool WindowMoveRefresh;  // buffers are being validated because a window moved

// Zero-filled memory without a context; size 0 gives null.
void* WglMalloc(size_t size);
void* WglCalloc(size_t count, size_t size);
void* WglRealloc(void* block, size_t size);
void WglFree(void* block);

// ---- Diagnostics ---------------------------------------------------------------------------------------------------

void WglMessage(const char* text);
void OglErrorMessage(const char* text);
// Logs the failure of an entry point and sets the thread's last error to the code with 0xC0070000 added.
void ReportSystemError(const char* function, int32_t code);

// ---- Configuration -------------------------------------------------------------------------------------------------

// The settings "Vyn.3D.*" under the display driver's registry key, read at process attach. A field has its value's name
// without "GL_"; 0 stands for a missing value and then for the default.
struct RegistryConfig {
    uint32_t texTurboMode, numTex, qualityTex;
    uint8_t singleTexture, vsyncOff, alphaTestPatch;
    uint8_t disable2D, disableGamePatch, disableFastCopy, disableSwap, disablePolyStp, disableLineStp, disableClipPlane,
        disableLineWidth, disableResetHw;
    uint8_t disableFastDL, directAGP;
    uint32_t vertexBlockSize;
    uint32_t stereoMode;
    float sScale, sOffset;
    uint32_t sFunc;

    // Tuning of the 3D engine
    uint32_t viewportDiv, arbiter[4];
    uint32_t enable0And, enable0Or, enable1And, enable1Or, lightSetAnd, lightSetOr;
    uint32_t frontBuffer, tnlGuardBand, setupROMSel, setupROMStage1, setupROMStage2, fillMode, snap6Mode, xyLowR;
    uint32_t noColorPerspective, noFog, noFogPerspective, noTexCache, noTileZTest, noLight;
    uint32_t arbiterSafeMode, arbFavEng, dynArb3D, psSafeMode, disablePSPixelNum, lightTurboMode, disLTMCrt;
    uint32_t disableClip, disableCull, disableReject, agpReq, channelASet, channelBSet, dropCount;
    uint32_t noAlphaBlend, noTexture, disableWaitAGP, zSwizzle, colorEquNoWrite, zSwizzleMode, noZTxsMerge;
    uint32_t zTestDisable, zTestFunction, vtxBufBlkSize, vtxBufBlkShift;

    bool wow64;  // a 32-bit process on a 64-bit system: escapes use their wide layouts
};
extern const RegistryConfig& Config;

// What begins as a setting, too, and then follows the chip, the application and what happens.
struct ProcessChoices {
    uint32_t commandMode;  // 1 packets, 2 buffer, 4 no queue; the first context of the process decides it for good
    uint8_t coarseZ;       // wanted for new depth buffers, in this form:
    uint32_t coarseZMode;
    uint8_t disableFlip, flipNoClip, disableTnL, disableFastToAGP;
    uint32_t tnlFunc, textureLodBiasX10;
    uint32_t pixelFormat;  // bytes: 0 depth bits wanted, 1 stencil bits, 3 depth as the colour; 0 takes all formats
    uint32_t dumpStart;    // frames until the dump starts and submission is armed again
    uint32_t dumpQueueMode;
    uint32_t pDrop, ptsDrop, ptDrop;  // until frame Config.dropCount
};
extern ProcessChoices Chosen;

enum StereoFlag : uint32_t {
    StereoWireframe = 1u << 6,  // the display tool shows what lies behind
    StereoTranslucent = 1u << 7,
    StereoSeeThrough = StereoWireframe | StereoTranslucent,
    StereoClearAll = 1u << 8,  // the next colour clear leaves nothing of the old image
};
extern uint32_t StereoFlags;

void ReadRegistryConfig();
// The path of the display driver's key below HKEY_LOCAL_MACHINE, at least 256 characters; empty when it isn't there.
void GetDisplayDriverKey(char* path);
// A registry value of up to four bytes; 0 when it is missing or longer.
uint32_t ReadRegistryDword(HKEY key, const char* name);

// ---- Applications --------------------------------------------------------------------------------------------------

enum ApplicationIds : uint32_t {
    AppNone = 0,
    AppQuake2 = 1,
    AppQuake3 = 2,
    AppHalfLife = 3,
    AppHomeworld = 5,
    AppMdk2 = 6,
    AppWheelOfTime = 7,
    AppVglGeneric = 8,
    AppDarkstar = 9,
    AppOni = 10,
    AppViewPortWindow = 11,
    AppGraphicsClass = 12,
    AppUnrealTournament = 13,
    AppDescent3 = 14,
    AppConformTest = 15,
    AppDesktop = 16,
    AppSpecOps = 17,
    AppScreenSaver = 19,
    AppScreenSaverPreview = 20,
    App4x4Evolution = 21,
    AppWizardry8 = 22,
    AppWolfenstein = 23,
    AppGlut = 24,
    AppNGenius2 = 25,
    AppGLExcess = 26,
    AppGLWin = 27,
    AppJediKnight2 = 28,
    AppGLperf = 29,
    AppExtReme = 30,
    AppSoldierOfFortune = 31,
    AppSoldierOfFortune2 = 32,
    AppStressTest = 33,
    AppProjectEarth = 34,
    AppRich6 = 35,
    AppNeverwinter = 36,
    AppAfxWindow = 37,
    AppViewperf6 = 38,
    AppViewperf7 = 39,
    AppMedalOfHonor = 40,
    AppPersDraw = 41,
    AppBblitGame = 42,
    AppOpenGvs = 43,
    AppWorldToolKit = 44,
    AppDoom = 45,
    AppCallOfDuty = 46,
    AppInfoWindow = 47,
    AppUnrealTournament2003 = 48,
    AppFltk = 49,
    AppWinTmp = 50,
    AppMaddoxRts = 51,
};
enum AppHwFlag : uint32_t {
    HwNoCoarseZ1024 = 1u << 1,
    HwFixedPointDepth = 1u << 2,
    HwShortDepthExponent = 1u << 4,
    HwFlipAtRetrace = 1u << 30,
    HwFlipAtAnySize = 1u << 31,
};
extern uint32_t ApplicationId;  // of the process: the last window recognised
extern uint32_t AppHwFlags;     // hardware workarounds for it, as AppHwFlag
extern bool PreferDepth32;      // offer the 32-bit formats with the deepest depth buffer first
extern bool AppFlipAllowed;     // exclusive page flipping is allowed for it

// Recognises the window's application, and sets the context's workarounds for it; without a context, the process's
// settings.
void ApplyApplicationPatches(GLContext* context, HWND window);

// ---- Pixel formats -------------------------------------------------------------------------------------------------

constexpr int MaxPixelFormats = 12;

// One pixel format as context creation and the WGL extensions read it.
struct PixelFormatAttribs {
    PIXELFORMATDESCRIPTOR descriptor;
    int32_t formatCount;
    uint8_t drawToWindow, drawToBitmap;
    uint32_t acceleration;
    uint8_t needPalette, needSystemPalette, swapLayerBuffers;
    uint32_t swapMethod;
    int32_t overlays, underlays;
    uint8_t transparent;
    uint32_t transparentValue;
    uint8_t shareDepth, shareStencil, shareAccum;
    uint8_t supportGDI, supportOpenGL, doubleBuffer, stereo;
    uint32_t pixelType;
    // In the order of the descriptor's bytes from cColorBits to cAuxBuffers.
    int32_t colorBits, redBits, redShift, greenBits, greenShift, blueBits, blueShift, alphaBits, alphaShift;
    int32_t accumBits, accumRedBits, accumGreenBits, accumBlueBits, accumAlphaBits, depthBits, stencilBits, auxBuffers;
    int32_t sampleBuffers, samples;
    int32_t drawToPbuffer, maxPbufferPixels, maxPbufferWidth, maxPbufferHeight;
    int32_t bindToTextureRGB, bindToTextureRGBA;
};

// Describes a format, counted from 1; answers the number of formats, 0 when there is no such format.
int DescribePixelFormatAttribs(HDC dc, PixelFormatAttribs* attribs, int format);
// The formats offered may be others from now on.
void InvalidatePixelFormatTable();
void BuildVisual(Visual* visual, const PixelFormatAttribs& attribs);

// ---- Contexts ------------------------------------------------------------------------------------------------------

constexpr uint32_t NoThread = 0xFFFFFFFF;

struct DrawableRecord;

// One for each rendering context of the loader.
struct WglContextRecord {
    WglContextRecord* next;
    WglContextRecord* nextOnDrawable;
    GLContext* context;
    Visual visual;
    uint32_t ownerThread;  // on which it is current, else NoThread
    bool resized;          // its window was, or went; told when the drawable is locked next
    uint32_t handle;
    HDC dc;  // its way to the card, which no window or thread takes along
    int32_t pixelFormat;
    void(WINAPI* setProcTable)(const DispatchTable*);
    DrawableRecord* drawable;  // on which it is current
};
// Heads the list of records and owns the null context; never freed.
extern WglContextRecord NullRecord;

// Tells the loader that the context's active table changed.
void NotifyDispatchTableChanged(GLContext* context, const DispatchTable* table);
// After a change of the display mode: gives a drawable's colours to its contexts and to those that are current nowhere,
// and marks all their state. Others keep the colours of their own buffers until those are made anew.
void UpdateContextsVisual(const DrawableRecord* drawable);
// Calls a procedure for every context of the process, under the process lock.
template <class Function> void ForEachContext(Function function) {
    GlobalLock lock;
    for (WglContextRecord* record = NullRecord.next; record; record = record->next) {
        function(record);
    }
}

// ---- Drawables -----------------------------------------------------------------------------------------------------

// A window, or a memory device context, on which a context was made current.
struct DrawableRecord {
    DrawableRecord* next;
    int32_t refCount;  // one for the window, one for each context that is current on it
    WglContextRecord* attached;
    HDC dc;                 // with which it was last made current or swapped
    HWND window;            // null for a memory device context, and after the window went
    int32_t x, y;           // the client area's origin on the screen
    RECT client;            // the client area on the screen
    int32_t width, height;  // of the client area; on the screen at most that one's
    int32_t pixelFormat;
    RGNDATA* swapRegion;  // rectangles in window coordinates, rows from the top
    uint32_t swapCapacity;
    RECT swapRect;     // the part that contexts draw to
    bool swapRectSet;  // since the clip list was last updated
    bool hasParent;
    bool windowGone;  // the window's own reference is dropped
    bool (*swap)(DrawableRecord*);
    uint32_t handle3D;  // the display driver writes these two; it is given their addresses
    uint64_t handle3DWide;
    DrawableBuffers buffers;
};

// Holds a drawable's lock.
struct DrawableLock : SectionLock {
    explicit DrawableLock(DrawableBuffers* buffers) : SectionLock(&buffers->lock) {}
};
// The same lock, taken for a context: tells it first what happened to the window since.
void LockDrawable(DrawableBuffers* buffers, GLContext* context);
void UnlockDrawable(DrawableBuffers* buffers);

// Calls a procedure for every drawable of the process, under the process lock; it may free that drawable.
extern DrawableRecord* Drawables;
template <class Function> void ForEachDrawable(Function function) {
    GlobalLock lock;
    for (DrawableRecord *next, *drawable = Drawables; drawable; drawable = next) {
        next = drawable->next;
        function(drawable);
    }
}

// Marks groups of state of all its contexts, with which other threads may be drawing.
void MarkContextsDirty(DrawableRecord* drawable, uint32_t groups);
// Reads the window's place and size anew, under the drawable's lock.
void UpdateDrawableGeometry(DrawableRecord* drawable);
// The same; re-creates the buffers and tells the contexts when the window needs others. Not under the drawable's lock.
void RefreshDrawable(DrawableRecord* drawable);

bool IsPbuffer(HWND window);
// Whether a window is the pbuffer that was created last. Under the process lock.
bool IsNewestPbuffer(HWND window);

// Adds a rectangle, its rows counted from the bottom, to the region that the next swap presents; false without memory.
bool AddSwapRect(DrawableBuffers* buffers, int x, int y, int width, int height);
// Sets the part that contexts draw to.
void SetSwapRect(DrawableBuffers* buffers, const RECT& part);
// While it lives, the clip list covers all that is visible of the window: what reads it reaches beyond the part that
// contexts draw to. Under the drawable's lock, and that of the front buffer, which brings the list up to date.
struct WholeWindowClip {
    explicit WholeWindowClip(DrawableBuffers* buffers);
    ~WholeWindowClip();
    WholeWindowClip(const WholeWindowClip&) = delete;
    DrawableBuffers* buffers;
    RECT drawnPart;
    bool narrower;
};

// ---- Dispatch ------------------------------------------------------------------------------------------------------

extern const DispatchTable ExecuteDispatchTable, CompileDispatchTable, NoOpDispatchTable;
extern GLContext* NullContext;

// Copies a table, and tells the loader when the destination is the current context's active one (also when source and
// destination are the same: its entries were rewritten in place).
void InstallDispatchTable(const DispatchTable* source, DispatchTable* destination);

// The entry points as the application would call them: through the current context's active table.
#define ENTRY(slot, result, Name, parameters, arguments) result APIENTRY Dispatch##Name parameters;
#include "icd/gl_entries.inc"
#undef ENTRY
