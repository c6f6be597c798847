#include "icd/contexts.h"

#include <atomic>

#include "context/context.h"
#include "device/device.h"
#include "glcore/glcore.h"
#include "icd/drawables.h"
#include "icd/exports.h"
#include "icd/threads.h"

WglContextRecord NullRecord;

static WglContextRecord* FindContext(DHGLRC handle, const char* function) {
    for (WglContextRecord* record = NullRecord.next; record; record = record->next) {
        if (record->handle == handle) {
            return record;
        }
    }
    ReportSystemError(function, ERROR_INVALID_HANDLE);
    return nullptr;
}

// ---- Current contexts ----------------------------------------------------------------------------------------------

// Takes a context off its drawable; it is current nowhere afterwards.
static void LeaveDrawable(WglContextRecord* record) {
    DrawableRecord* drawable = record->drawable;
    DetachContextFromDrawable(record);
    record->context->buffers.drawable = nullptr;
    record->drawable = nullptr;
    record->ownerThread = NoThread;
    ReleaseDrawable(drawable);
}

static void LeaveThread(WglContextRecord* record) {
    // First, since a window message may arrive while the drawable is released.
    SetCurrentContext(NullContext);
    LeaveDrawable(record);
}

// Lets the calling thread's context go. Between glBegin and glEnd it refuses, and stays current.
static bool ReleaseCurrentContext() {
    GLContext* context = GetCurrentContextAttach();
    if (context == NullContext) {
        return true;
    }
    WglContextRecord* record = context->allocator.owner;
    record->ownerThread = NoThread;  // first, so that it isn't told of its window any more
    if (!context->lifecycle.loseCurrent(context)) {
        record->ownerThread = GetCurrentThreadId();
        return false;
    }
    LeaveThread(record);
    return true;
}

void AbandonCurrentContext() {
    GLContext* context = GetCurrentContext();
    if (!context || context == NullContext) {
        return;
    }
    GlobalLock lock;
    if (context->validation.beginState == InsideBegin) {
        context->dispatchInUse->End();
    }
    if (!ReleaseCurrentContext()) {
        LeaveThread(context->allocator.owner);
    }
}

static void CopyColorDescription(Visual& to, const Visual& from) {
    to.colorIndex = from.colorIndex;
    to.redBits = from.redBits;
    to.greenBits = from.greenBits;
    to.blueBits = from.blueBits;
    to.alphaBits = from.alphaBits;
    to.redMask = from.redMask;
    to.greenMask = from.greenMask;
    to.blueMask = from.blueMask;
    to.alphaMask = from.alphaMask;
    to.colorBits = from.colorBits;
    to.indexBits = from.indexBits;
}

static void FollowVisual(WglContextRecord* record, const Visual& visual) {
    CopyColorDescription(record->visual, visual);
    CopyColorDescription(record->context->visual, visual);
    MarkDirtyOutside(record->context, DIRTY_ALL);
}

// Makes a context current that no thread has. The drawable's reference for it is taken already.
static bool Bind(WglContextRecord* record, DrawableRecord* drawable) {
    record->drawable = drawable;
    RefreshDrawable(drawable);
    const Visual& visual = drawable->buffers.visual;
    if (record->visual.redMask != visual.redMask || record->visual.colorBits != visual.colorBits) {
        FollowVisual(record, visual);  // made in another display mode
    }
    if (!record->context->lifecycle.makeCurrent(record->context)) {
        LeaveThread(record);
        return false;
    }
    SetCurrentContext(record->context);
    record->ownerThread = GetCurrentThreadId();
    AttachContextToDrawable(record);
    return true;
}

const DispatchTable* WINAPI DrvSetContext(HDC dc, DHGLRC handle, void(WINAPI* setProcTable)(const DispatchTable*)) {
    constexpr const char* function = "wglDrvCliSetContext";
    auto refuse = [](int32_t code) -> const DispatchTable* {
        ReportSystemError(function, code);
        return nullptr;
    };
    GLContext* current = GetCurrentContextAttach();
    GlobalLock lock;
    const DWORD type = GetObjectType(dc);
    if (type != OBJ_DC && type != OBJ_MEMDC) {
        return nullptr;
    }
    if (!handle) {
        return ReleaseCurrentContext() ? &NullContext->activeDispatch : nullptr;
    }
    WglContextRecord* record = FindContext(handle, function);
    if (!record) {
        return nullptr;
    }
    HWND window = type == OBJ_DC ? WindowFromDC(dc) : nullptr;
    if (!window && !(type == OBJ_MEMDC && GetCurrentObject(dc, OBJ_BITMAP))) {
        return refuse(ERROR_INVALID_HANDLE);
    }
    if (record->ownerThread != NoThread && record->ownerThread != GetCurrentThreadId()) {
        return refuse(ERROR_INVALID_PARAMETER);
    }

    DrawableRecord* drawable = FindDrawable(dc, window);
    if (record->context == current && record->drawable == drawable) {
        return &current->activeDispatch;
    }
    // Looked at before a drawable is made, which would keep the buffers of the wrong format.
    if (record->pixelFormat != (drawable ? drawable->pixelFormat : GetPixelFormat(dc))) {
        return refuse(ERROR_INVALID_PIXEL_FORMAT);
    }
    // Between two display modes a number may mean another depth.
    if (drawable && record->visual.depthBits != drawable->buffers.visual.depthBits) {
        return refuse(ERROR_INVALID_PIXEL_FORMAT);
    }
    if (!drawable) {
        drawable = CreateDrawable(dc, window, *record);
    }
    if (!drawable) {
        return refuse(ERROR_INVALID_HANDLE);
    }
    // Before the former context goes, which may hold the last reference.
    ++drawable->refCount;
    if (!ReleaseCurrentContext()) {
        ReleaseDrawable(drawable);
        return nullptr;
    }
    drawable->dc = dc;
    record->setProcTable = setProcTable;
    return Bind(record, drawable) ? &record->context->activeDispatch : nullptr;
}

BOOL WINAPI DrvReleaseContext(DHGLRC handle) {
    GLContext* current = GetCurrentContextAttach();
    GlobalLock lock;
    return current == NullContext || (current->allocator.owner->handle == handle && ReleaseCurrentContext());
}

void NotifyDispatchTableChanged(GLContext* context, const DispatchTable* table) {
    if (auto* setProcTable = context->allocator.owner->setProcTable) {
        setProcTable(table);
    }
}

// ---- Creation and deletion -----------------------------------------------------------------------------------------

// There are no layer planes, so a layer context draws to what its pixel format describes.
DHGLRC WINAPI DrvCreateLayerContext(HDC dc, int) {
    static DHGLRC lastHandle;
    GetCurrentContextAttach();
    GlobalLock lock;
    auto* record = static_cast<WglContextRecord*>(WglMalloc(sizeof(WglContextRecord)));
    if (!record) {
        ReportSystemError("wglCreateLayerContext", ERROR_NOT_ENOUGH_MEMORY);
        return 0;
    }
    PixelFormatAttribs attribs;
    record->pixelFormat = GetPixelFormat(dc);
    if (!record->pixelFormat || !DescribePixelFormatAttribs(dc, &attribs, record->pixelFormat)) {
        WglFree(record);
        ReportSystemError("wglCreateLayerContext", ERROR_INVALID_PIXEL_FORMAT);
        return 0;
    }
    BuildVisual(&record->visual, attribs);
    if (const DrawableRecord* drawable = FindDrawable(dc, WindowFromDC(dc))) {
        record->visual = drawable->buffers.visual;  // as it was made, perhaps in another display mode
    }
    record->handle = ++lastHandle;
    record->ownerThread = NoThread;
    const DWORD type = GetObjectType(dc);
    if (type == OBJ_DC || type == OBJ_MEMDC) {
        record->dc = CreateDCA("DISPLAY", nullptr, nullptr, nullptr);
    }
    if (record->dc) {
        AllocatorTable allocator = ContextAllocator;
        allocator.owner = record;
        record->context = CreateHwContext(&allocator, &record->visual);
    }
    if (!record->context) {
        DeleteDC(record->dc);
        WglFree(record);
        ReportSystemError("wglCreateContext", int32_t(0xC0000000));
        return 0;
    }
    record->next = NullRecord.next;
    NullRecord.next = record;
    return record->handle;
}

DHGLRC WINAPI DrvCreateContext(HDC dc) {
    return DrvCreateLayerContext(dc, 0);
}

// Destroys a context that is current nowhere.
static bool DeleteRecord(WglContextRecord* record) {
    if (!record->context->lifecycle.destroy(record->context)) {
        ReportSystemError("wglDeleteContext", int32_t(0xC0000000));
        return false;
    }
    WglContextRecord* previous = &NullRecord;
    while (previous->next != record) {
        previous = previous->next;
    }
    previous->next = record->next;
    DeleteDC(record->dc);
    WglFree(record);
    return true;
}

BOOL WINAPI DrvDeleteContext(DHGLRC handle) {
    if (!LibraryAttached) {
        return TRUE;
    }
    GetCurrentContextAttach();
    GlobalLock lock;
    WglContextRecord* record = FindContext(handle, "wglDeleteContext");
    if (!record) {
        return FALSE;
    }
    if (record->ownerThread != NoThread && (record->ownerThread != GetCurrentThreadId() || !ReleaseCurrentContext())) {
        return FALSE;
    }
    return DeleteRecord(record);
}

void DeleteAllContexts() {
    GlobalLock lock;
    AbandonCurrentContext();
    while (WglContextRecord* record = NullRecord.next) {
        if (record->drawable) {  // still current on another thread
            LeaveDrawable(record);
        }
        if (!DeleteRecord(record)) {
            return;
        }
    }
}

// ---- Several contexts ----------------------------------------------------------------------------------------------

// Whether the context's thread is in a call that takes its objects for its own.
static bool HasOpenCalls(DHGLRC handle) {
    bool open = false;
    ForEachContext([&](WglContextRecord* record) {
        open |= record->handle == handle && std::atomic_ref(record->context->textures.openCalls).load() > 0;
    });
    return open;
}

static bool ShareLists(DHGLRC source, DHGLRC receiver) {
    constexpr const char* function = "DrvShareLists";
    const GlobalLock lock;
    WglContextRecord* from = FindContext(source, function);
    WglContextRecord* to = from ? FindContext(receiver, function) : nullptr;
    if (!to) {
        return false;
    }
    const bool inUse = to->ownerThread != NoThread && to->ownerThread != GetCurrentThreadId();
    if (from != to && (inUse || !from->context->lifecycle.shareObjects(to->context, from->context))) {
        ReportSystemError(function, ERROR_INVALID_PARAMETER);
        return false;
    }
    return true;
}

BOOL WINAPI DrvShareLists(DHGLRC source, DHGLRC receiver) {
    GetCurrentContextAttach();
    if (!ShareLists(source, receiver)) {
        return FALSE;
    }
    while (HasOpenCalls(source)) {
        Sleep(1);
    }
    return TRUE;
}

BOOL WINAPI DrvCopyContext(DHGLRC source, DHGLRC destination, UINT mask) {
    constexpr const char* function = "DrvCopyContext";
    GetCurrentContextAttach();
    GlobalLock lock;
    WglContextRecord* from = FindContext(source, function);
    WglContextRecord* to = from ? FindContext(destination, function) : nullptr;
    if (!to) {
        return FALSE;
    }
    constexpr UINT attributeGroups = 0xFFFFF;
    if (mask & ~attributeGroups) {
        ReportSystemError(function, ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    if (to->ownerThread != NoThread) {
        ReportSystemError(function, ERROR_ACCESS_DENIED);
        return FALSE;
    }
    return to->context->lifecycle.copyState(to->context, from->context, mask);
}

void UpdateContextsVisual(const DrawableRecord* drawable) {
    ForEachContext([drawable](WglContextRecord* record) {
        if (!record->drawable || record->drawable == drawable) {
            FollowVisual(record, drawable->buffers.visual);
        }
    });
}
