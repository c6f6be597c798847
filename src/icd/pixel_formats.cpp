// The pixel formats offered for the present screen. Every one with two buffers is followed by its two variants with
// antialiasing, which only the WGL extensions describe in full.
#include <GL/wglext.h>

#include <algorithm>
#include <cstdlib>
#include <initializer_list>

#include "device/device.h"
#include "icd/drawables.h"
#include "icd/exports.h"

// ---- The table -----------------------------------------------------------------------------------------------------

struct ScreenFormat {
    int bits;  // of a pixel; 0 when it can't be found out
    uint32_t red, green, blue;
};

static ScreenFormat ProbeScreen(HDC dc) {
    HBITMAP bitmap = CreateCompatibleBitmap(dc, 1, 1);
    if (!bitmap) {
        return {};
    }
    struct {
        BITMAPINFOHEADER header;
        uint32_t colors[260];
    } info = {.header = {.biSize = sizeof info.header}};
    // The first call fills in the header, the second what stands behind it.
    bool known = true;
    for (int call = 0; call < 2; ++call) {
        known &= GetDIBits(dc, bitmap, 0, 1, nullptr, reinterpret_cast<BITMAPINFO*>(&info), DIB_RGB_COLORS) != 0;
    }
    DeleteObject(bitmap);
    if (!known) {
        return {};
    }

    const int bits = info.header.biBitCount;
    if (info.header.biCompression == BI_BITFIELDS) {
        return {bits, info.colors[0], info.colors[1], info.colors[2]};
    }
    return bits == 16 ? ScreenFormat{bits, 0x7C00, 0x3E0, 0x1F} : ScreenFormat{bits, 0xFF0000, 0xFF00, 0xFF};
}

struct PixelFormat {
    PIXELFORMATDESCRIPTOR descriptor;
    int samples;  // 0 without antialiasing
};

struct FormatTable {
    PixelFormat formats[MaxPixelFormats];
    int count;
};

// Under the process lock.
static FormatTable WindowFormats;
static FormatTable ScreenFormats;  // a program that has seen them may choose from them for any window
static bool TableStale = true;     // the windows'

struct DepthFormat {
    BYTE depthBits, stencilBits;
};
static constexpr DepthFormat DepthFormats[] = {{16, 0}, {24, 8}, {32, 0}};

constexpr PIXELFORMATDESCRIPTOR EmptyFormat = {.nSize = sizeof(PIXELFORMATDESCRIPTOR),
                                               .nVersion = 1,
                                               .iPixelType = PFD_TYPE_RGBA,
                                               .cAccumBits = 64,
                                               .cAccumRedBits = 16,
                                               .cAccumGreenBits = 16,
                                               .cAccumBlueBits = 16,
                                               .cAccumAlphaBits = 16};

static PIXELFORMATDESCRIPTOR DescribeFormat(int screenBits, DepthFormat depth, bool doubleBuffer) {
    PIXELFORMATDESCRIPTOR format = EmptyFormat;
    format.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | (doubleBuffer ? PFD_DOUBLEBUFFER : PFD_SUPPORT_GDI);
    format.cColorBits = BYTE(screenBits);
    format.cDepthBits = depth.depthBits;
    format.cStencilBits = depth.stencilBits;
    if (screenBits == 16) {
        format.cRedBits = format.cBlueBits = 5;
        format.cGreenBits = 6;
        format.cRedShift = 11;
        format.cGreenShift = 5;
    } else {
        format.dwFlags |= doubleBuffer ? PFD_SWAP_COPY : 0;
        format.cRedBits = format.cGreenBits = format.cBlueBits = format.cAlphaBits = 8;
        format.cRedShift = 16;
        format.cGreenShift = 8;
        format.cAlphaShift = 24;
    }
    return format;
}

// Whether a value of the setting "GL_Pixel_Format" lets a format pass.
static bool IsWanted(int screenBits, DepthFormat depth, uint32_t wanted) {
    const uint32_t depthBits = wanted & 0xFF, stencilBits = wanted >> 8 & 0xFF;
    return (!depthBits || depth.depthBits == depthBits) && (!stencilBits || depth.stencilBits == stencilBits) &&
           (!(wanted >> 24) || depth.depthBits == screenBits);
}

static void BuildTable(FormatTable* table, const ScreenFormat& screen, uint32_t wanted) {
    if (screen.bits != 16 && screen.bits != 32) {
        return;
    }
    table->count = 0;
    const ScreenFormat drawable =
        screen.bits == 16 ? ScreenFormat{16, 0xF800, 0x7E0, 0x1F} : ScreenFormat{32, 0xFF0000, 0xFF00, 0xFF};
    if (screen.red != drawable.red || screen.green != drawable.green || screen.blue != drawable.blue) {
        return;
    }
    const bool deepestFirst = PreferDepth32 && screen.bits == 32;
    for (int i = 0; i < 3; ++i) {
        const DepthFormat depth = DepthFormats[deepestFirst ? 2 - i : i];
        if (IsWanted(screen.bits, depth, wanted)) {
            table->formats[table->count++] = {DescribeFormat(screen.bits, depth, false), 0};
            for (int samples : {0, 2, 4}) {
                table->formats[table->count++] = {DescribeFormat(screen.bits, depth, true), samples};
            }
        }
    }
}

static const FormatTable& RefreshTable(HDC dc) {
    static HDC lastDC;  // of a window
    static int lastBits;
    const ScreenFormat screen = ProbeScreen(dc);
    HWND window = WindowFromDC(dc);
    // A look at the screen, which has only 16 bits of depth, changes nothing for the application's windows.
    if (window == GetDesktopWindow() && !Config.disableGamePatch) {
        BuildTable(&ScreenFormats, screen, 16);
        return ScreenFormats;
    }
    if (TableStale || dc != lastDC || screen.bits != lastBits) {
        TableStale = false;
        lastDC = dc;
        lastBits = screen.bits;
        ApplyApplicationPatches(nullptr, window);
        BuildTable(&WindowFormats, screen, Chosen.pixelFormat);
    }
    if (ApplicationId == AppScreenSaver && !ScreenFormats.count) {
        WindowFormats.count = 0;
    }
    return WindowFormats;
}

// Copies a format, counted from 0, when there is such a one; answers the number of formats.
static int CopyFormat(HDC dc, int index, PixelFormat* format) {
    GlobalLock lock;
    const FormatTable& table = RefreshTable(dc);
    if (index >= 0 && index < table.count) {
        *format = table.formats[index];
    }
    return table.count;
}

void InvalidatePixelFormatTable() {
    GlobalLock lock;
    TableStale = true;
}

// ---- For contexts and the WGL extensions ---------------------------------------------------------------------------

static uint32_t SwapMethod(DWORD flags) {
    return flags & PFD_SWAP_EXCHANGE ? WGL_SWAP_EXCHANGE_ARB
           : flags & PFD_SWAP_COPY   ? WGL_SWAP_COPY_ARB
                                     : WGL_SWAP_UNDEFINED_ARB;
}

int DescribePixelFormatAttribs(HDC dc, PixelFormatAttribs* attribs, int number) {
    PixelFormat format = {};
    const int count = CopyFormat(dc, std::max(number, 0) - 1, &format);
    *attribs = {.formatCount = count};
    if (number < 1 || number > count) {
        return number < 1 ? count : 0;
    }
    const PIXELFORMATDESCRIPTOR& descriptor = format.descriptor;
    auto has = [&descriptor](DWORD flag) { return uint8_t((descriptor.dwFlags & flag) != 0); };
    const bool doubleBuffer = has(PFD_DOUBLEBUFFER);
    *attribs = {
        .descriptor = descriptor,
        .formatCount = count,
        .drawToWindow = has(PFD_DRAW_TO_WINDOW),
        .drawToBitmap = has(PFD_DRAW_TO_BITMAP),
        .acceleration = WGL_FULL_ACCELERATION_ARB,
        .needPalette = has(PFD_NEED_PALETTE),
        .needSystemPalette = has(PFD_NEED_SYSTEM_PALETTE),
        .swapLayerBuffers = has(PFD_SWAP_LAYER_BUFFERS),
        .swapMethod = SwapMethod(descriptor.dwFlags),
        .shareDepth = 1,
        .shareStencil = 1,
        .shareAccum = 1,
        .supportGDI = has(PFD_SUPPORT_GDI),
        .supportOpenGL = has(PFD_SUPPORT_OPENGL),
        .doubleBuffer = doubleBuffer,
        .stereo = has(PFD_STEREO),
        .pixelType = WGL_TYPE_RGBA_ARB,
        .colorBits = descriptor.cColorBits,
        .redBits = descriptor.cRedBits,
        .redShift = descriptor.cRedShift,
        .greenBits = descriptor.cGreenBits,
        .greenShift = descriptor.cGreenShift,
        .blueBits = descriptor.cBlueBits,
        .blueShift = descriptor.cBlueShift,
        .alphaBits = descriptor.cAlphaBits,
        .alphaShift = descriptor.cAlphaShift,
        .accumBits = descriptor.cAccumBits,
        .accumRedBits = descriptor.cAccumRedBits,
        .accumGreenBits = descriptor.cAccumGreenBits,
        .accumBlueBits = descriptor.cAccumBlueBits,
        .accumAlphaBits = descriptor.cAccumAlphaBits,
        .depthBits = descriptor.cDepthBits,
        .stencilBits = descriptor.cStencilBits,
        .auxBuffers = descriptor.cAuxBuffers,
        .sampleBuffers = format.samples != 0,
        .samples = format.samples,
        .drawToPbuffer = doubleBuffer,
        .maxPbufferPixels = doubleBuffer ? 512 * 512 : 0,
        .maxPbufferWidth = doubleBuffer ? 512 : 0,
        .maxPbufferHeight = doubleBuffer ? 512 : 0,
        .bindToTextureRGB = 1,
        .bindToTextureRGBA = 1,
    };
    return count;
}

// The depth bits that the environment asks for instead of the format's; anything that no depth buffer has is ignored.
static int32_t ForcedDepthBits(int32_t depthBits) {
    const char* text = getenv("GLFORCEZBITS");
    const int forced = text ? atoi(text) : 0;
    return forced == 16 || forced == 24 || forced == 32 ? forced : depthBits;
}

void BuildVisual(Visual* visual, const PixelFormatAttribs& attribs) {
    auto mask = [](int32_t bits, int32_t shift) { return ((1u << bits) - 1) << shift; };
    *visual = {
        .rgba = attribs.pixelType == WGL_TYPE_RGBA_ARB,
        .colorIndex = attribs.pixelType == WGL_TYPE_COLORINDEX_ARB,
        .doubleBuffer = attribs.doubleBuffer,
        .stereo = attribs.stereo,
        .hasAccum = attribs.accumBits != 0,
        .hasDepth = attribs.depthBits != 0,
        .hasStencil = attribs.stencilBits != 0,
        .redBits = attribs.redBits,
        .greenBits = attribs.greenBits,
        .blueBits = attribs.blueBits,
        .alphaBits = attribs.alphaBits,
        .redMask = mask(attribs.redBits, attribs.redShift),
        .greenMask = mask(attribs.greenBits, attribs.greenShift),
        .blueMask = mask(attribs.blueBits, attribs.blueShift),
        .alphaMask = mask(attribs.alphaBits, attribs.alphaShift),
        .colorBits = attribs.colorBits,
        .indexBits = attribs.colorBits,
        .accumRedBits = attribs.accumRedBits,
        .accumGreenBits = attribs.accumGreenBits,
        .accumBlueBits = attribs.accumBlueBits,
        .accumAlphaBits = attribs.accumAlphaBits,
        .depthBits = ForcedDepthBits(attribs.depthBits),
        .stencilBits = attribs.stencilBits,
        .sampleBuffers = attribs.sampleBuffers,
        .samples = attribs.samples,
    };
}

// ---- The loader's functions ----------------------------------------------------------------------------------------

BOOL WINAPI DrvValidateVersion(ULONG version) {
    return version <= 1;
}

// Nobody who compares descriptors shall take a variant with antialiasing.
static PIXELFORMATDESCRIPTOR ShownDescriptor(const PixelFormat& format) {
    PIXELFORMATDESCRIPTOR shown = EmptyFormat;
    shown.dwFlags = PFD_DRAW_TO_WINDOW | PFD_DOUBLEBUFFER | PFD_SWAP_COPY;
    return format.samples ? shown : format.descriptor;
}

int WINAPI DrvDescribePixelFormat(HDC dc, int number, UINT size, PIXELFORMATDESCRIPTOR* descriptor) {
    PixelFormat format = {};
    const int count = CopyFormat(dc, std::max(number, 0) - 1, &format);
    if ((ApplicationId == AppWinTmp && !ScreenFormats.count) || (descriptor && (number < 1 || number > count))) {
        return 0;
    }
    if (descriptor) {
        const PIXELFORMATDESCRIPTOR shown = ShownDescriptor(format);
        memcpy(descriptor, &shown, std::min<size_t>(size, sizeof shown));
    }
    return count;
}

static bool HasDrawable(HDC dc, HWND window) {
    GlobalLock lock;
    DrawableRecord* drawable = FindDrawable(dc, window);
    if (drawable && window && !GetPixelFormat(dc)) {  // of an older window that had the same handle
        DrawableWindowDestroyed(drawable);
        return false;
    }
    return drawable;
}

BOOL WINAPI DrvSetPixelFormat(HDC dc, int format) {
    HWND window = WindowFromDC(dc);
    if (HasDrawable(dc, window)) {
        return FALSE;  // it keeps the format that it was made with
    }
    const DWORD type = GetObjectType(dc);
    const DWORD drawTo = type == OBJ_DC ? PFD_DRAW_TO_WINDOW : type == OBJ_MEMDC ? PFD_DRAW_TO_BITMAP : 0;
    PIXELFORMATDESCRIPTOR descriptor;
    PixelFormatAttribs attribs;
    if (!DescribePixelFormat(dc, format, sizeof descriptor, &descriptor) || !(descriptor.dwFlags & drawTo) ||
        !DescribePixelFormatAttribs(dc, &attribs, format)) {
        return FALSE;
    }
    Visual visual;
    BuildVisual(&visual, attribs);
    RequireVideoMemory(window, visual);
    return TRUE;
}

// ---- Layer planes: there are none ----------------------------------------------------------------------------------

// Plane 0 is the window itself, which these functions don't describe.
static bool IsLayerPlane(int plane, const char* function) {
    if (!plane) {
        ReportSystemError(function, ERROR_INVALID_PIXEL_FORMAT);
    }
    return plane != 0;
}

BOOL WINAPI DrvDescribeLayerPlane(HDC, int format, int plane, UINT, LAYERPLANEDESCRIPTOR*) {
    GetCurrentContextAttach();
    return IsLayerPlane(format ? plane : 0, "wglDescribeLayerPlane");
}

int WINAPI DrvGetLayerPaletteEntries(HDC dc, int plane, int, int, COLORREF*) {
    return IsLayerPlane(plane, "wglGetLayerPaletteEntries") && GetObjectType(dc) == OBJ_DC;
}

int WINAPI DrvSetLayerPaletteEntries(HDC, int plane, int, int, COLORREF*) {
    IsLayerPlane(plane, "wglSetLayerPaletteEntries");
    return 0;
}

BOOL WINAPI DrvRealizeLayerPalette(HDC dc, int plane, BOOL) {
    return IsLayerPlane(plane, "wglRealizeLayerPalette") && GetObjectType(dc) == OBJ_DC;
}
