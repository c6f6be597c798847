// The WGL extensions for pixel formats and the swap interval.
#include <GL/wglext.h>

#include <algorithm>
#include <climits>
#include <initializer_list>

#include "context/context.h"
#include "icd/entries.h"
#include "icd/icd.h"

const char* WINAPI wglGetExtensionsStringEXT() {
    return "WGL_ARB_extensions_string WGL_ARB_multisample WGL_ARB_pixel_format WGL_EXT_extensions_string "
           "WGL_EXT_pixel_format WGL_EXT_swap_control WGL_ARB_pbuffer WGL_ARB_render_texture";
}

const char* WINAPI wglGetExtensionsStringARB(HDC) {
    return wglGetExtensionsStringEXT();
}

// ---- Attributes of pixel formats -----------------------------------------------------------------------------------

template <auto field> static int64_t Read(const PixelFormatAttribs& attribs) {
    return attribs.*field;
}

// A request is compared as the highest of these steps that it reaches; below the lowest it stays as it is.
template <int... steps> static double Step(double request) {
    for (int step : std::initializer_list<int>{steps...}) {
        if (request >= step) {
            return step;
        }
    }
    return request;
}

struct Attribute {
    int id;
    int64_t (*read)(const PixelFormatAttribs& attribs);
    double (*clampRequest)(double request) = Step<>;
};

using A = PixelFormatAttribs;
static constexpr Attribute Attributes[] = {
    {WGL_NUMBER_PIXEL_FORMATS_ARB, Read<&A::formatCount>},
    {WGL_DRAW_TO_WINDOW_ARB, Read<&A::drawToWindow>},
    {WGL_DRAW_TO_BITMAP_ARB, Read<&A::drawToBitmap>},
    {WGL_ACCELERATION_ARB, Read<&A::acceleration>},
    {WGL_NEED_PALETTE_ARB, Read<&A::needPalette>},
    {WGL_NEED_SYSTEM_PALETTE_ARB, Read<&A::needSystemPalette>},
    {WGL_SWAP_LAYER_BUFFERS_ARB, Read<&A::swapLayerBuffers>},
    {WGL_SWAP_METHOD_ARB, Read<&A::swapMethod>},
    {WGL_NUMBER_OVERLAYS_ARB, Read<&A::overlays>, Step<0>},
    {WGL_NUMBER_UNDERLAYS_ARB, Read<&A::underlays>, Step<0>},
    {WGL_TRANSPARENT_ARB, Read<&A::transparent>},
    {WGL_TRANSPARENT_VALUE_EXT, Read<&A::transparentValue>},
    {WGL_SHARE_DEPTH_ARB, Read<&A::shareDepth>},
    {WGL_SHARE_STENCIL_ARB, Read<&A::shareStencil>},
    {WGL_SHARE_ACCUM_ARB, Read<&A::shareAccum>},
    {WGL_SUPPORT_GDI_ARB, Read<&A::supportGDI>},
    {WGL_SUPPORT_OPENGL_ARB, Read<&A::supportOpenGL>},
    {WGL_DOUBLE_BUFFER_ARB, Read<&A::doubleBuffer>},
    {WGL_STEREO_ARB, Read<&A::stereo>},
    {WGL_PIXEL_TYPE_ARB, Read<&A::pixelType>},
    {WGL_COLOR_BITS_ARB, Read<&A::colorBits>, Step<32, 16>},
    {WGL_RED_BITS_ARB, Read<&A::redBits>, Step<8, 5>},
    {WGL_RED_SHIFT_ARB, Read<&A::redShift>},
    {WGL_GREEN_BITS_ARB, Read<&A::greenBits>, Step<8, 6>},
    {WGL_GREEN_SHIFT_ARB, Read<&A::greenShift>},
    {WGL_BLUE_BITS_ARB, Read<&A::blueBits>, Step<8, 5>},
    {WGL_BLUE_SHIFT_ARB, Read<&A::blueShift>},
    {WGL_ALPHA_BITS_ARB, Read<&A::alphaBits>, Step<8, 0>},
    {WGL_ALPHA_SHIFT_ARB, Read<&A::alphaShift>},
    {WGL_ACCUM_BITS_ARB, Read<&A::accumBits>, Step<64>},
    {WGL_ACCUM_RED_BITS_ARB, Read<&A::accumRedBits>, Step<16>},
    {WGL_ACCUM_GREEN_BITS_ARB, Read<&A::accumGreenBits>, Step<16>},
    {WGL_ACCUM_BLUE_BITS_ARB, Read<&A::accumBlueBits>, Step<16>},
    {WGL_ACCUM_ALPHA_BITS_ARB, Read<&A::accumAlphaBits>, Step<16>},
    {WGL_DEPTH_BITS_ARB, Read<&A::depthBits>, Step<32, 24, 16>},
    {WGL_STENCIL_BITS_ARB, Read<&A::stencilBits>, Step<8, 0>},
    {WGL_AUX_BUFFERS_ARB, Read<&A::auxBuffers>, Step<0>},
    {WGL_DRAW_TO_PBUFFER_ARB, Read<&A::drawToPbuffer>},
    {WGL_MAX_PBUFFER_PIXELS_ARB, Read<&A::maxPbufferPixels>},
    {WGL_MAX_PBUFFER_WIDTH_ARB, Read<&A::maxPbufferWidth>},
    {WGL_MAX_PBUFFER_HEIGHT_ARB, Read<&A::maxPbufferHeight>},
    {WGL_SAMPLE_BUFFERS_ARB, Read<&A::sampleBuffers>, Step<1>},
    {WGL_SAMPLES_ARB, Read<&A::samples>, Step<4, 2>},
    {WGL_BIND_TO_TEXTURE_RGB_ARB, Read<&A::bindToTextureRGB>},
    {WGL_BIND_TO_TEXTURE_RGBA_ARB, Read<&A::bindToTextureRGBA>},
};

// Null for an attribute that isn't offered.
static const Attribute* FindAttribute(int id) {
    for (const Attribute& attribute : Attributes) {
        if (attribute.id == id) {
            return &attribute;
        }
    }
    return nullptr;
}

static BOOL Refuse() {
    SetLastError(ERROR_INVALID_FUNCTION);
    return FALSE;
}

template <class T> static BOOL GetAttributes(HDC dc, int format, UINT count, const int* ids, T* values) {
    PixelFormatAttribs attribs;
    if (!dc || !DescribePixelFormatAttribs(dc, &attribs, format)) {
        return Refuse();
    }
    for (int i = 0; i < int(count); ++i) {
        const Attribute* attribute = FindAttribute(ids[i]);
        if (!attribute) {
            return Refuse();
        }
        values[i] = T(attribute->read(attribs));
    }
    return TRUE;
}

BOOL WINAPI wglGetPixelFormatAttribivARB(HDC dc, int format, int, UINT count, const int* ids, int* values) {
    return GetAttributes(dc, format, count, ids, values);
}

BOOL WINAPI wglGetPixelFormatAttribfvARB(HDC dc, int format, int, UINT count, const int* ids, FLOAT* values) {
    return GetAttributes(dc, format, count, ids, values);
}

// ---- Choosing a pixel format ---------------------------------------------------------------------------------------

// How much of the wanted bits or samples a format lacks, from 0 to 1. No format has more than the highest step. What
// has no steps, like the number of buffers, is as wanted or not: who asks for one never exchanges two.
static double MissingShare(const Attribute& attribute, double value, double request) {
    if (attribute.clampRequest == Step<>) {
        return value != request;
    }
    const double wanted = std::min(request, attribute.clampRequest(INT_MAX));
    return value < wanted ? (wanted - value) / wanted : 0;
}

// A list of pairs, attribute and value, up to the attribute 0; may be null.
template <class T> struct Requests {
    const T* pairs;

    bool AllKnown() const {
        for (const T* pair = pairs; pair && pair[0]; pair += 2) {
            if (!FindAttribute(Truncate<int>(pair[0]))) {
                return false;
            }
        }
        return true;
    }

    bool Has(int id) const {
        for (const T* pair = pairs; pair && pair[0]; pair += 2) {
            if (Truncate<int>(pair[0]) == id) {
                return true;
            }
        }
        return false;
    }

    // How many of them a format meets, but first of all how little it lacks: a program that wants a stencil and takes
    // the first format has to get one, if need be with less depth.
    int Score(const PixelFormatAttribs& attribs) const {
        const bool pbuffer = Has(WGL_DRAW_TO_PBUFFER_ARB);  // which needs two buffers, whatever else is asked for
        int score = 0;
        for (const T* pair = pairs; pair && pair[0]; pair += 2) {
            const Attribute& attribute = *FindAttribute(Truncate<int>(pair[0]));
            const double request = pbuffer && attribute.id == WGL_DOUBLE_BUFFER_ARB ? 1 : pair[1];
            const auto value = double(attribute.read(attribs));
            score += value == attribute.clampRequest(request);
            score -= int(1000 * MissingShare(attribute, value, request));
        }
        return score;
    }
};

// Excludes no format: those that lack the least come first, then those that meet more requests.
BOOL WINAPI wglChoosePixelFormatARB(HDC dc, const int* intRequests, const FLOAT* floatRequests, UINT maximum,
                                    int* formats, UINT* count) {
    const Requests<int> ints = {intRequests};
    const Requests<FLOAT> floats = {floatRequests};
    PixelFormatAttribs attribs;
    const int total = dc ? DescribePixelFormatAttribs(dc, &attribs, 0) : 0;
    if (count) {
        *count = UINT(total);
    }
    if (!total || !ints.AllKnown() || !floats.AllKnown()) {
        return Refuse();
    }

    struct Candidate {
        int format, score;
    } candidates[MaxPixelFormats];
    for (int i = 0; i < total; ++i) {
        if (!DescribePixelFormatAttribs(dc, &attribs, i + 1)) {
            return Refuse();
        }
        const Candidate candidate = {i + 1, ints.Score(attribs) + floats.Score(attribs)};
        int place = i;
        for (; place > 0 && candidates[place - 1].score < candidate.score; --place) {
            candidates[place] = candidates[place - 1];
        }
        candidates[place] = candidate;
    }
    for (UINT i = 0; formats && i < std::min(maximum, UINT(total)); ++i) {
        formats[i] = candidates[i].format;
    }
    return TRUE;
}

// ---- Swap interval -------------------------------------------------------------------------------------------------

BOOL WINAPI wglSwapIntervalEXT(int interval) {
    GLContext* context = GetCurrentContextAttach();
    if (interval < 0) {
        SetLastError(ERROR_INVALID_DATA);
        return FALSE;
    }
    if (context == NullContext) {
        SetLastError(ERROR_DC_NOT_FOUND);
        return FALSE;
    }
    context->swapInterval = Config.vsyncOff ? 0 : interval;
    return TRUE;
}

int WINAPI wglGetSwapIntervalEXT() {
    GLContext* context = GetCurrentContextAttach();
    if (context == NullContext) {
        SetLastError(ERROR_DC_NOT_FOUND);
        return 0;
    }
    return context->swapInterval;
}
