// Pbuffers: windows that nobody sees, drawn to like any other, whose images become textures.
#include <ddraw.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "context/context.h"
#include "device/device.h"
#include "glcore/glcore.h"
#include "icd/drawables.h"
#include "icd/entries.h"
#include "icd/pbuffers.h"

struct PbufferRecord {
    PbufferRecord* next;
    uintptr_t handle;
    HWND window;  // null once it ended by itself
    HDC dc;
    int32_t width, height;
    int32_t textureFormat, textureTarget, mipmapTexture, mipmapLevel, cubeMapFace;
};

static PbufferRecord* Pbuffers;  // the newest first; under the process lock
static uintptr_t LastHandle;

constexpr char PbufferClass[] = "MY_PBUFFER_CLASS";
constexpr int LargestSide = 16384;  // that a window can have, with a frame around it

// False when the calling thread can have no context, nor errors.
static bool AttachCaller() {
    GetCurrentContextAttach();
    return GetCurrentContext();
}

template <class Test> static PbufferRecord** Find(Test test) {
    PbufferRecord** link = &Pbuffers;
    while (*link && !test(**link)) {
        link = &(*link)->next;
    }
    return link;
}
static PbufferRecord** Find(HPBUFFERARB pbuffer) {
    return Find([=](const PbufferRecord& record) { return record.handle == reinterpret_cast<uintptr_t>(pbuffer); });
}

bool IsPbuffer(HWND window) {
    char name[sizeof PbufferClass + 1];
    return window && GetClassNameA(window, name, sizeof name) && strcmp(name, PbufferClass) == 0;
}

bool IsNewestPbuffer(HWND window) {
    return window && Pbuffers && Pbuffers->window == window;
}

static DrawableRecord* DrawableOf(const PbufferRecord& pbuffer) {
    return pbuffer.window ? FindDrawable(pbuffer.dc, pbuffer.window) : nullptr;
}

// ---- Windows -------------------------------------------------------------------------------------------------------

// Others may get its handles.
static void ForgetWindow(HWND window) {
    GlobalLock lock;
    if (PbufferRecord* pbuffer = *Find([=](const PbufferRecord& record) { return record.window == window; })) {
        pbuffer->window = nullptr;
        pbuffer->dc = nullptr;
    }
}

void ForgetPbuffersOfThread() {
    GlobalLock lock;
    for (PbufferRecord* pbuffer = Pbuffers; pbuffer; pbuffer = pbuffer->next) {
        if (pbuffer->window && GetWindowThreadProcessId(pbuffer->window, nullptr) == GetCurrentThreadId()) {
            ForgetWindow(pbuffer->window);
        }
    }
}

static LRESULT CALLBACK PbufferWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_DESTROY: ForgetWindow(window); return 0;
        case WM_KEYDOWN:
            if (wParam != VK_ESCAPE) {
                return 0;
            }
            [[fallthrough]];
        case WM_CLOSE: PostQuitMessage(0); return 0;
        default: return DefWindowProcA(window, message, wParam, lParam);
    }
}

static bool RegisterPbufferClass() {
    WNDCLASSEXA windowClass = {.cbSize = sizeof windowClass, .style = CS_VREDRAW | CS_HREDRAW | CS_OWNDC};
    windowClass.lpfnWndProc = PbufferWndProc;
    windowClass.hInstance = GetModuleHandleA(nullptr);
    windowClass.hIcon = LoadIconA(nullptr, IDI_WINLOGO);
    windowClass.hCursor = LoadCursorA(nullptr, IDC_ARROW);
    windowClass.hbrBackground = static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH));
    windowClass.lpszClassName = PbufferClass;
    windowClass.hIconSm = LoadIconA(nullptr, IDI_APPLICATION);
    return RegisterClassExA(&windowClass) || GetLastError() == ERROR_CLASS_ALREADY_EXISTS;
}

// A hidden window with the record's size and a pixel format.
static bool CreatePbufferWindow(PbufferRecord* pbuffer, int format, const PIXELFORMATDESCRIPTOR& descriptor) {
    RECT frame = {0, 0, pbuffer->width, pbuffer->height};
    if (!RegisterPbufferClass() || !AdjustWindowRectEx(&frame, WS_OVERLAPPEDWINDOW, FALSE, WS_EX_CLIENTEDGE)) {
        return false;
    }
    pbuffer->window = CreateWindowExA(WS_EX_CLIENTEDGE, PbufferClass, "OpenGL - Off-Screen Rendering Using P-Buffers",
                                      WS_OVERLAPPEDWINDOW, 0, 0, frame.right - frame.left, frame.bottom - frame.top,
                                      nullptr, nullptr, GetModuleHandleA(nullptr), nullptr);
    if (!pbuffer->window) {
        return false;
    }
    pbuffer->dc = GetDC(pbuffer->window);
    if (!pbuffer->dc || !SetPixelFormat(pbuffer->dc, format, &descriptor)) {
        DestroyWindow(pbuffer->window);
        return false;
    }
    return true;
}

void DeleteAllPbuffers() {
    while (PbufferRecord* pbuffer = Pbuffers) {
        Pbuffers = pbuffer->next;
        if (pbuffer->window) {
            DestroyWindow(pbuffer->window);
        }
        WglFree(pbuffer);
    }
    UnregisterClassA(PbufferClass, GetModuleHandleA(nullptr));  // its procedure goes with the library
}

// ---- Pbuffers ------------------------------------------------------------------------------------------------------

static void ReadAttributes(PbufferRecord* pbuffer, const int* attributes, const PixelFormatAttribs& format) {
    for (; attributes && attributes[0]; attributes += 2) {
        const int value = attributes[1];
        switch (attributes[0]) {
            case WGL_PBUFFER_LARGEST_ARB:
                if (value) {
                    pbuffer->width = format.maxPbufferWidth;
                    pbuffer->height = format.maxPbufferHeight;
                }
                break;
            case WGL_TEXTURE_FORMAT_ARB: pbuffer->textureFormat = value; break;
            case WGL_TEXTURE_TARGET_ARB: pbuffer->textureTarget = value; break;
            case WGL_MIPMAP_TEXTURE_ARB: pbuffer->mipmapTexture = value; break;
        }
    }
}

HPBUFFERARB WINAPI wglCreatePbufferARB(HDC dc, int format, int width, int height, const int* attributes) {
    if (!AttachCaller()) {
        return nullptr;
    }
    PixelFormatAttribs attribs;
    if (width & height & 1) {
        SetGLError(GL_INVALID_VALUE);
        return nullptr;
    }
    if (format < 1 || !DescribePixelFormatAttribs(dc, &attribs, format) || !attribs.drawToPbuffer) {
        return nullptr;
    }
    PbufferRecord pbuffer = {.width = width,
                             .height = height,
                             .textureFormat = WGL_NO_TEXTURE_ARB,
                             .textureTarget = WGL_NO_TEXTURE_ARB,
                             .cubeMapFace = WGL_TEXTURE_CUBE_MAP_POSITIVE_X_ARB};
    ReadAttributes(&pbuffer, attributes, attribs);
    if (std::min(pbuffer.width, pbuffer.height) < 1 || std::max(pbuffer.width, pbuffer.height) > LargestSide) {
        SetGLError(GL_INVALID_VALUE);
        return nullptr;
    }
    auto* record = static_cast<PbufferRecord*>(WglMalloc(sizeof(PbufferRecord)));
    if (!record || !CreatePbufferWindow(&pbuffer, format, attribs.descriptor)) {
        WglFree(record);
        return nullptr;
    }
    GlobalLock lock;
    pbuffer.handle = ++LastHandle;
    pbuffer.next = Pbuffers;
    *record = pbuffer;
    Pbuffers = record;
    return reinterpret_cast<HPBUFFERARB>(pbuffer.handle);
}

HDC WINAPI wglGetPbufferDCARB(HPBUFFERARB pbuffer) {
    GlobalLock lock;
    const PbufferRecord* record = *Find(pbuffer);
    return record ? record->dc : nullptr;
}

int WINAPI wglReleasePbufferDCARB(HPBUFFERARB pbuffer, HDC dc) {
    GlobalLock lock;
    const PbufferRecord* record = *Find(pbuffer);
    return record && record->dc == dc && ReleaseDC(record->window, dc);
}

BOOL WINAPI wglDestroyPbufferARB(HPBUFFERARB pbuffer) {
    GlobalLock lock;
    const PbufferRecord* record = *Find(pbuffer);
    if (!record || (record->window && !DestroyWindow(record->window))) {
        return FALSE;
    }
    PbufferRecord** link = Find(pbuffer);  // the window's end may have run code of the application
    if (PbufferRecord* gone = *link) {
        *link = gone->next;
        WglFree(gone);
    }
    return TRUE;
}

BOOL WINAPI wglSetPbufferAttribARB(HPBUFFERARB pbuffer, const int* attributes) {
    GlobalLock lock;
    PbufferRecord* record = *Find(pbuffer);
    for (; record && attributes && attributes[0]; attributes += 2) {
        const int value = attributes[1];
        if (attributes[0] == WGL_MIPMAP_LEVEL_ARB) {
            record->mipmapLevel = value;
        } else if (attributes[0] == WGL_CUBE_MAP_FACE_ARB && value >= WGL_TEXTURE_CUBE_MAP_POSITIVE_X_ARB &&
                   value <= WGL_TEXTURE_CUBE_MAP_NEGATIVE_Z_ARB) {
            record->cubeMapFace = value;
        }
    }
    return record != nullptr;
}

// ---- Images --------------------------------------------------------------------------------------------------------

// False: the surface is lost.
static bool LockBackBuffer(DrawableBuffers* buffers) {
    BufferRecord& back = buffers->back;
    return !back.lock || back.lock(&back, buffers);
}
static void UnlockBackBuffer(DrawableBuffers* buffers) {
    BufferRecord& back = buffers->back;
    if (back.unlock) {
        back.unlock(&back, buffers);
    }
}

static bool IsLost(const PbufferRecord& pbuffer) {
    DrawableRecord* drawable = DrawableOf(pbuffer);
    if (!drawable) {
        return false;  // no context was current on it
    }
    DrawableLock lock(&drawable->buffers);
    if (drawable->buffers.imageLost) {
        return true;
    }
    if (!LockBackBuffer(&drawable->buffers)) {
        ReportDDrawError("VynCreateDDrawSurface(): Lock()", DDERR_SURFACELOST);
        return true;
    }
    UnlockBackBuffer(&drawable->buffers);
    return false;
}

BOOL WINAPI wglQueryPbufferARB(HPBUFFERARB pbuffer, int attribute, int* value) {
    GlobalLock lock;
    const PbufferRecord* record = *Find(pbuffer);
    if (!record || !value) {
        return FALSE;
    }
    switch (attribute) {
        case WGL_PBUFFER_WIDTH_ARB: *value = record->width; return TRUE;
        case WGL_PBUFFER_HEIGHT_ARB: *value = record->height; return TRUE;
        case WGL_PBUFFER_LOST_ARB: *value = IsLost(*record); return TRUE;
        case WGL_TEXTURE_FORMAT_ARB: *value = record->textureFormat; return TRUE;
        case WGL_TEXTURE_TARGET_ARB: *value = record->textureTarget; return TRUE;
        case WGL_MIPMAP_TEXTURE_ARB: *value = record->mipmapTexture; return TRUE;
        case WGL_MIPMAP_LEVEL_ARB: *value = record->mipmapLevel; return TRUE;
        case WGL_CUBE_MAP_FACE_ARB: *value = record->cubeMapFace; return TRUE;
        default: return FALSE;
    }
}

namespace {

// Widens a component of a pixel to a byte; one that the pixels lack is 255.
class Channel {
public:
    explicit Channel(uint32_t mask)
        : shift(mask ? std::countr_zero(mask) : 0), max(mask >> shift), scale(max ? (255 << 16) / max + 1 : 0) {}
    uint32_t operator()(uint32_t pixel) const { return max ? (pixel >> shift & max) * scale >> 16 : 255; }

private:
    int shift;
    uint32_t max, scale;
};

}  // namespace

// Copies what was drawn, as words of alpha, red, green and blue, the lowest row first. Where there is nothing the image
// stays as it is.
static void ReadImage(GLContext* context, DrawableRecord* drawable, uint32_t* image, int width, int height) {
    DrawableBuffers* buffers = &drawable->buffers;
    if (context->buffers.drawable == buffers) {
        FsaaResolveForReading(context);
    }
    context->procs.finishEngine(context);
    DrawableLock lock(buffers);
    if (!LockBackBuffer(buffers)) {
        return RestoreDrawableSurfaces(buffers);
    }
    const BufferRecord& back = buffers->back;
    const Visual& visual = buffers->visual;
    const Channel alpha(visual.alphaMask), red(visual.redMask), green(visual.greenMask), blue(visual.blueMask);
    const int columns = std::min({width, buffers->width, back.width});
    const int rows = std::min({height, buffers->height, back.height});
    for (int row = 0; row < rows; ++row, image += width) {
        const uint8_t* from = back.address + (rows - 1 - row) * back.pitchBytes;
        for (int column = 0; column < columns; ++column, from += back.bytesPerPixel) {
            uint32_t pixel = 0;
            memcpy(&pixel, from, size_t(back.bytesPerPixel));
            image[column] = alpha(pixel) << 24 | red(pixel) << 16 | green(pixel) << 8 | blue(pixel);
        }
    }
    UnlockBackBuffer(buffers);
}

// Loads an image into the texture that is bound, whatever the state of pixel storage. False after an error.
static bool LoadTexture(GLContext* context, const PbufferRecord& pbuffer, const uint32_t* image) {
    const GLenum format = pbuffer.textureFormat == WGL_TEXTURE_RGB_ARB ? GL_RGB : GL_RGBA;
    const PixelStoreState unpack = std::exchange(context->pixel.unpack, PixelStoreState{.alignment = 1});
    const GLenum formerError = std::exchange(context->error, GL_NO_ERROR);
    ExecTexImage2D(GL_TEXTURE_2D, 0, GLint(format), pbuffer.width, pbuffer.height, 0, GL_BGRA, GL_UNSIGNED_BYTE, image);
    context->pixel.unpack = unpack;
    const bool loaded = context->error == GL_NO_ERROR;
    if (formerError) {
        context->error = formerError;
    }
    return loaded;
}

BOOL WINAPI wglBindTexImageARB(HPBUFFERARB pbuffer, int) {
    GLContext* context = AttachCaller() ? GetContextOutsideBegin() : nullptr;
    GlobalLock lock;
    const PbufferRecord* record = *Find(pbuffer);
    if (!record || !context || context == NullContext) {
        return FALSE;
    }
    if (record->textureTarget < WGL_TEXTURE_CUBE_MAP_ARB || record->textureTarget > WGL_TEXTURE_2D_ARB) {
        SetGLError(GL_INVALID_ENUM);
        return FALSE;
    }
    auto* image = static_cast<uint32_t*>(WglCalloc(size_t(record->width) * size_t(record->height), sizeof(uint32_t)));
    if (!image) {
        SetGLError(GL_OUT_OF_MEMORY);
        return FALSE;
    }
    if (DrawableRecord* drawable = DrawableOf(*record)) {
        ReadImage(context, drawable, image, record->width, record->height);
    }
    const bool loaded = LoadTexture(context, *record, image);
    WglFree(image);
    return loaded;
}

// The texture has a copy of its own.
BOOL WINAPI wglReleaseTexImageARB(HPBUFFERARB pbuffer, int) {
    GlobalLock lock;
    return *Find(pbuffer) != nullptr;
}
