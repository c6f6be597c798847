// Pixel formats, layer planes and the exchange of buffers.
#include <algorithm>
#include <tuple>

#include "loader/driver.h"
#include "os/os.h"

using namespace Loader;

int WINAPI DescribePixelFormat(HDC dc, int format, UINT size, LPPIXELFORMATDESCRIPTOR descriptor) {
    return HasDriver() ? Driver.DrvDescribePixelFormat(dc, format, size, descriptor) : 0;
}

// Zero always comes with a last error, which wglCreateLayerContext and wglMakeCurrent pass on to
// the program without setting their own. A negative format from Os means a bad handle, 0 that none
// is set yet.
int WINAPI GetPixelFormat(HDC dc) {
    const int format = Os::PixelFormatOf(dc);
    if (format <= 0) {
        SetLastError(format ? ERROR_INVALID_HANDLE : ERROR_INVALID_PIXEL_FORMAT);
        return 0;
    }
    return format;
}

// A window keeps its first format. The driver may call this function and the others from inside.
BOOL WINAPI SetPixelFormat(HDC dc, int format, const PIXELFORMATDESCRIPTOR*) {
    const int current = Os::PixelFormatOf(dc);
    if (current && current != format) {
        SetLastError(current < 0 ? ERROR_INVALID_HANDLE : ERROR_INVALID_PIXEL_FORMAT);
        return FALSE;
    }
    // Asking again for the format already set succeeds without a call to the driver.
    if (current) {
        return TRUE;
    }
    if (!HasDriver() || !Driver.DrvSetPixelFormat(dc, format)) {
        return FALSE;
    }
    // Stored only once the driver has agreed, so after a refusal the program can still try another
    // format.
    Sim::StorePixelFormat(dc, format);
    return TRUE;
}

// Bits that are asked for and missing weigh more than those that nobody asked for.
static int Distance(int offered, int wanted) {
    // With 24 bits wanted, 32 offered give 8 and 16 offered give 1008.
    return offered < wanted ? 1000 + wanted - offered : offered - wanted;
}

// First drops the formats whose flags or pixel type don't fit, then takes the one with the
// smallest distance. On a tie the lower number wins.
int WINAPI ChoosePixelFormat(HDC dc, const PIXELFORMATDESCRIPTOR* wanted) {
    constexpr DWORD Needed =
        PFD_DRAW_TO_WINDOW | PFD_DRAW_TO_BITMAP | PFD_SUPPORT_GDI | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER | PFD_STEREO;
    // A bit in `ignored` excuses a difference in either direction, whether the format lacks the
    // feature or has it unasked.
    DWORD ignored = wanted->dwFlags & PFD_DOUBLEBUFFER_DONTCARE ? PFD_DOUBLEBUFFER : 0;
    ignored |= wanted->dwFlags & PFD_STEREO_DONTCARE ? PFD_STEREO : 0;
    // Every capability must be there when it's asked for; both kinds of buffering must be as asked.
    auto fits = [&](const PIXELFORMATDESCRIPTOR& offered) {
        const DWORD missing = wanted->dwFlags & ~offered.dwFlags & Needed;
        // A double-buffered format is thus refused to a program that asks for neither double
        // buffering nor "don't care".
        const DWORD unwanted = offered.dwFlags & ~wanted->dwFlags & (PFD_DOUBLEBUFFER | PFD_STEREO);
        return !((missing | unwanted) & ~ignored) && offered.iPixelType == wanted->iPixelType;
    };
    int best = 0;
    // Has no meaning until `best` is set; the loop tests `best` first.
    std::tuple<int, int, int, int, int, int, int> bestDistance;
    PIXELFORMATDESCRIPTOR offered;
    // Without a descriptor the answer is the number of formats. It is 0 without a driver, and the
    // loop is skipped.
    const int count = DescribePixelFormat(dc, 1, sizeof offered, nullptr);
    for (int format = 1; format <= count; ++format) {
        if (!DescribePixelFormat(dc, format, sizeof offered, &offered) || !fits(offered)) {
            continue;
        }
        // When depth doesn't matter, the offered depth counts as the wanted one, so it adds
        // neither a lack nor a distance.
        const int depth = wanted->dwFlags & PFD_DEPTH_DONTCARE ? offered.cDepthBits : wanted->cDepthBits;
        auto lacks = [](int offered, int wanted) { return wanted && !offered; };
        // Counts the kinds of buffer that are wanted but absent altogether. Having too few bits is
        // not a lack here, only a distance.
        const int missing = lacks(offered.cDepthBits, depth) + lacks(offered.cStencilBits, wanted->cStencilBits) +
                            lacks(offered.cAlphaBits, wanted->cAlphaBits) +
                            lacks(offered.cAccumBits, wanted->cAccumBits) +
                            lacks(offered.cAuxBuffers, wanted->cAuxBuffers);
        // Tuples compare from left to right, so a later item decides only when all before it are
        // equal. A format without the wanted stencil loses to one that has it, however well its
        // colours match.
        const auto distance = std::make_tuple(
            missing, Distance(offered.cColorBits, wanted->cColorBits), Distance(offered.cDepthBits, depth),
            Distance(offered.cStencilBits, wanted->cStencilBits), Distance(offered.cAlphaBits, wanted->cAlphaBits),
            Distance(offered.cAccumBits, wanted->cAccumBits), Distance(offered.cAuxBuffers, wanted->cAuxBuffers));
        if (!best || distance < bestDistance) {
            best = format;
            bestDistance = distance;
        }
    }
    if (!best) {
        SetLastError(ERROR_INVALID_PIXEL_FORMAT);
    }
    return best;
}

BOOL WINAPI SwapBuffers(HDC dc) {
    return HasDriver() && Driver.DrvSwapBuffers(dc);
}

BOOL WINAPI wglSwapLayerBuffers(HDC dc, UINT planes) {
    return HasDriver() && Driver.DrvSwapLayerBuffers(dc, planes);
}

BOOL WINAPI wglDescribeLayerPlane(HDC dc, int format, int plane, UINT size, LPLAYERPLANEDESCRIPTOR descriptor) {
    return HasDriver() && Driver.DrvDescribeLayerPlane(dc, format, plane, size, descriptor);
}

int WINAPI wglGetLayerPaletteEntries(HDC dc, int plane, int start, int count, COLORREF* colors) {
    return HasDriver() ? Driver.DrvGetLayerPaletteEntries(dc, plane, start, count, colors) : 0;
}

int WINAPI wglSetLayerPaletteEntries(HDC dc, int plane, int start, int count, const COLORREF* colors) {
    return HasDriver() ? Driver.DrvSetLayerPaletteEntries(dc, plane, start, count, colors) : 0;
}

BOOL WINAPI wglRealizeLayerPalette(HDC dc, int plane, BOOL realize) {
    return HasDriver() && Driver.DrvRealizeLayerPalette(dc, plane, realize);
}
