#include "icd/drawables.h"

#include <GL/wglext.h>

#include <algorithm>

#include "context/context.h"
#include "device/device.h"
#include "glcore/glcore.h"
#include "icd/exports.h"
#include "icd/threads.h"

DrawableRecord* Drawables;

// ---- Life of a drawable --------------------------------------------------------------------------------------------

static size_t SwapRegionSize(uint32_t capacity) {
    return sizeof(RGNDATA) + capacity * sizeof(RECT);
}

static void DestroyDrawable(DrawableRecord* drawable) {
    FreeDrawableBuffers(drawable);
    DeleteCriticalSection(&drawable->buffers.lock);
    WglFree(drawable->buffers.clipRects);
    WglFree(drawable->swapRegion);
    WglFree(drawable);
}

// Of windows that ended where the hook didn't see it.
static void DropDrawablesWithoutWindow() {
    ForEachDrawable([](DrawableRecord* drawable) {
        if (drawable->window && !IsWindow(drawable->window)) {
            DrawableWindowDestroyed(drawable);
        }
    });
}

// What happens to a window, or to one that it lies in, is told on that one's thread, which may never call OpenGL.
static void FollowMessages(HWND window) {
    for (; window; window = GetParent(window)) {
        DWORD processId = 0;
        const DWORD threadId = GetWindowThreadProcessId(window, &processId);
        if (processId == GetCurrentProcessId()) {
            HookThread(threadId);
        }
    }
}

DrawableRecord* CreateDrawable(HDC dc, HWND window, const WglContextRecord& context) {
    DropDrawablesWithoutWindow();
    auto* drawable = static_cast<DrawableRecord*>(WglMalloc(sizeof(DrawableRecord)));
    if (!drawable) {
        return nullptr;
    }
    drawable->refCount = window ? 1 : 0;
    drawable->dc = dc;
    drawable->window = window;
    drawable->hasParent = window && GetParent(window);
    drawable->pixelFormat = context.pixelFormat;
    drawable->swap = Nop;

    DrawableBuffers& buffers = drawable->buffers;
    buffers.visual = context.visual;
    buffers.visual.memoryDC = !window;
    buffers.updateClipList = Nop;
    buffers.owner = drawable;
    InitializeCriticalSection(&buffers.lock);

    drawable->swapCapacity = 4;
    drawable->swapRegion = static_cast<RGNDATA*>(WglMalloc(SwapRegionSize(drawable->swapCapacity)));
    if (!drawable->swapRegion) {
        DestroyDrawable(drawable);
        return nullptr;
    }
    window ? SetupWindowBuffers(drawable) : SetupDibBuffers(drawable);
    FollowMessages(window);
    drawable->swapRegion->rdh = {.dwSize = sizeof(RGNDATAHEADER), .iType = RDH_RECTANGLES};
    drawable->next = Drawables;
    Drawables = drawable;
    return drawable;
}

bool ReleaseDrawable(DrawableRecord* drawable) {
    if (--drawable->refCount > 0) {
        return false;
    }
    DrawableRecord** link = &Drawables;
    while (*link != drawable) {
        link = &(*link)->next;
    }
    *link = drawable->next;
    DestroyDrawable(drawable);
    return true;
}

void DeleteAllDrawables() {
    GlobalLock lock;
    while (Drawables) {
        ReleaseDrawable(Drawables);
    }
}

DrawableRecord* FindDrawable(HDC dc, HWND window) {
    for (DrawableRecord* drawable = Drawables; drawable; drawable = drawable->next) {
        if (window ? drawable->window == window : !drawable->window && drawable->dc == dc) {
            return drawable;
        }
    }
    return nullptr;
}

// ---- Contexts on a drawable ----------------------------------------------------------------------------------------

void AttachContextToDrawable(WglContextRecord* context) {
    DrawableRecord* drawable = context->drawable;
    DrawableLock lock(&drawable->buffers);
    context->nextOnDrawable = drawable->attached;
    drawable->attached = context;
    context->resized = true;
}

void DetachContextFromDrawable(WglContextRecord* context) {
    DrawableRecord* drawable = context->drawable;
    DrawableLock lock(&drawable->buffers);
    for (WglContextRecord** link = &drawable->attached; *link; link = &(*link)->nextOnDrawable) {
        if (*link == context) {
            *link = context->nextOnDrawable;
            return;
        }
    }
}

static void TellContexts(DrawableRecord* drawable) {
    for (WglContextRecord* context = drawable->attached; context; context = context->nextOnDrawable) {
        context->resized = true;
    }
}

void LockDrawable(DrawableBuffers* buffers, GLContext* context) {
    EnterCriticalSection(&buffers->lock);
    WglContextRecord* record = context->allocator.owner;
    if (record->resized && record->ownerThread != NoThread) {
        record->resized = false;
        context->lifecycle.notifyResize(context);
    }
}

void UnlockDrawable(DrawableBuffers* buffers) {
    LeaveCriticalSection(&buffers->lock);
}

// ---- Place and size ------------------------------------------------------------------------------------------------

void MarkContextsDirty(DrawableRecord* drawable, uint32_t groups) {
    for (WglContextRecord* record = drawable->attached; record; record = record->nextOnDrawable) {
        MarkDirtyOutside(record->context, groups);
    }
}

static SIZE ScreenSize(HDC dc) {
    return {GetDeviceCaps(dc, HORZRES), GetDeviceCaps(dc, VERTRES)};
}

void UpdateDrawableGeometry(DrawableRecord* drawable) {
    SIZE screen = ScreenSize(drawable->dc);
    if (!screen.cx || !screen.cy) {
        HDC screenDC = GetDC(nullptr);
        screen = ScreenSize(screenDC);
        ReleaseDC(nullptr, screenDC);
    }
    POINT origin = {};
    RECT client = {};
    if (drawable->window) {
        ClientToScreen(drawable->window, &origin);
        GetClientRect(drawable->window, &client);
    }
    const bool moved = origin.x != drawable->x || origin.y != drawable->y;
    BufferRecord& front = drawable->buffers.front;
    if (moved && front.address) {
        front.address += (origin.x - drawable->x) * front.bytesPerPixel + (origin.y - drawable->y) * front.pitchBytes;
    }
    drawable->x = origin.x;
    drawable->y = origin.y;
    const bool onScreen = !IsPbuffer(drawable->window);
    drawable->width = onScreen ? std::min(client.right, screen.cx) : client.right;
    drawable->height = onScreen ? std::min(client.bottom, screen.cy) : client.bottom;
    drawable->client = {origin.x, origin.y, origin.x + drawable->width, origin.y + drawable->height};
    if (moved) {
        drawable->swapRectSet = true;
        MarkContextsDirty(drawable, DIRTY_BUFFERS);  // last: they choose anew where they draw
    }
}

// A window that has the screen for itself can flip only in the screen's corner. True when it left that, or came back:
// it needs other buffers.
static bool FollowCorner(DrawableRecord* drawable) {
    DrawableBuffers& buffers = drawable->buffers;
    const bool away = drawable->x || drawable->y;
    const bool changes = away ? ExclusiveFlipMode(&buffers) : buffers.flippedBefore;
    if (changes) {
        buffers.flippedBefore = away;
    }
    return changes;
}

void RefreshDrawable(DrawableRecord* drawable) {
    GlobalLock globalLock;
    DrawableBuffers& buffers = drawable->buffers;
    DrawableLock lock(&buffers);
    UpdateDrawableGeometry(drawable);
    const int width = drawable->width, height = drawable->height;
    const bool flippingChanges = FollowCorner(drawable);
    if (width && height && width == buffers.width && height == buffers.height && !flippingChanges) {
        return;
    }
    buffers.width = width;
    buffers.height = height;
    ValidateDrawableBuffers(&buffers);
    TellContexts(drawable);
}

// ---- Messages to windows -------------------------------------------------------------------------------------------

bool IsInside(const DrawableRecord* drawable, HWND ancestor) {
    HWND window = drawable->window;
    while (window && window != ancestor) {
        window = GetParent(window);
    }
    return window;
}

// Drops the window's own reference, once, and tells the contexts; true when the drawable went with it.
static bool DropWindowReference(DrawableRecord* drawable) {
    if (drawable->windowGone) {
        return false;
    }
    drawable->windowGone = true;
    {
        DrawableLock lock(&drawable->buffers);
        TellContexts(drawable);
    }
    if (ReleaseDrawable(drawable)) {
        return true;
    }
    DrawableLock lock(&drawable->buffers);
    drawable->x = drawable->y = drawable->width = drawable->height = 0;
    return false;
}

// A new window may get the same handles.
static void ForgetHandles(DrawableRecord* drawable) {
    DrawableLock lock(&drawable->buffers);
    drawable->window = nullptr;
    drawable->dc = nullptr;
}

void DrawableWindowCloses(DrawableRecord* drawable) {
    if (!DropWindowReference(drawable) && ApplicationId != AppVglGeneric) {
        ForgetHandles(drawable);
    }
}

void DrawableWindowDestroyed(DrawableRecord* drawable) {
    if (!DropWindowReference(drawable)) {
        ForgetHandles(drawable);
    }
}

void DropDrawablesOfThread() {
    ForEachDrawable([](DrawableRecord* drawable) {
        if (drawable->window && GetWindowThreadProcessId(drawable->window, nullptr) == GetCurrentThreadId()) {
            DrawableWindowDestroyed(drawable);
        }
    });
}

// ---- Swaps ---------------------------------------------------------------------------------------------------------

bool AddSwapRect(DrawableBuffers* buffers, int x, int y, int width, int height) {
    DrawableLock lock(buffers);
    DrawableRecord* drawable = buffers->owner;
    if (drawable->swapRegion->rdh.nCount == drawable->swapCapacity) {
        auto* grown =
            static_cast<RGNDATA*>(WglRealloc(drawable->swapRegion, SwapRegionSize(2 * drawable->swapCapacity)));
        if (!grown) {
            return false;
        }
        drawable->swapRegion = grown;
        drawable->swapCapacity *= 2;
    }
    RGNDATAHEADER& header = drawable->swapRegion->rdh;
    const LONG bottom = drawable->height - y;
    const RECT rectangle = {x, bottom - height, x + width, bottom};
    RECT& bound = header.rcBound;
    bound = !header.nCount ? rectangle
                           : RECT{std::min(bound.left, rectangle.left), std::min(bound.top, rectangle.top),
                                  std::max(bound.right, rectangle.right), std::max(bound.bottom, rectangle.bottom)};
    reinterpret_cast<RECT*>(drawable->swapRegion->Buffer)[header.nCount++] = rectangle;
    header.nRgnSize = header.nCount * sizeof(RECT);
    return true;
}

void SetSwapRect(DrawableBuffers* buffers, const RECT& part) {
    buffers->owner->swapRect = part;
    buffers->owner->swapRectSet = true;
    buffers->updateClipList(buffers);
}

WholeWindowClip::WholeWindowClip(DrawableBuffers* buffers) : buffers(buffers), drawnPart(buffers->owner->swapRect) {
    const RECT whole = {0, 0, buffers->owner->width, buffers->owner->height};
    narrower = memcmp(&drawnPart, &whole, sizeof whole) != 0;
    if (narrower) {
        SetSwapRect(buffers, whole);
    }
}

WholeWindowClip::~WholeWindowClip() {
    if (narrower) {
        SetSwapRect(buffers, drawnPart);
    }
}

BOOL WINAPI DrvSwapBuffers(HDC dc) {
    GetCurrentContextAttach();
    if (!GetCurrentContext()) {  // the thread couldn't be attached
        return FALSE;
    }
    GlobalLock globalLock;
    HWND window = WindowFromDC(dc);
    DrawableRecord* drawable = window ? FindDrawable(dc, window) : nullptr;
    if (!drawable) {
        return FALSE;
    }
    drawable->dc = dc;
    const bool presented = drawable->swap(drawable);
    if (GetCurrentContext()->buffers.drawable == &drawable->buffers) {
        StartFrame(GetCurrentContext());
    }
    DrawableLock lock(&drawable->buffers);
    drawable->swapRegion->rdh.nCount = 0;
    return presented;
}

BOOL WINAPI DrvSwapLayerBuffers(HDC dc, UINT planes) {
    if (planes & WGL_SWAP_MAIN_PLANE) {
        DrvSwapBuffers(dc);
    }
    return TRUE;
}
