// The least that the window-system layer asks of a back end: contexts without a chip, windows without buffers.
#include "context/context.h"
#include "device/device.h"


bool ExclusiveFlipMode;
bool SubmissionOn = true;

static HMODULE DirectDraw;

static bool ProcessAttach(uint32_t) {
    DirectDraw = LoadLibraryA("DDRAW.DLL");
    return DirectDraw != nullptr;
}

static bool ProcessDetach(uint32_t) {
    if (DirectDraw) {
        FreeLibrary(DirectDraw);
        DirectDraw = nullptr;
    }
    return true;
}

static bool MakeCurrent(GLContext* context) {
    if (!context->dispatchInUse) {
        context->dispatchInUse = &context->activeDispatch;
        context->activeDispatch = ExecuteDispatchTable;
        context->compileDispatch = CompileDispatchTable;
        SetCurrentContext(context);
        ApplyApplicationPatches(context, context->allocator.owner->drawable->window, 0);
    }
    return true;
}

static GLContext* CreateContext(const AllocatorTable* allocator, const Visual* visual) {
    auto* context = static_cast<GLContext*>(allocator->allocateArray(nullptr, 1, sizeof(GLContext)));
    if (!context) {
        return nullptr;
    }
    context->allocator = *allocator;
    context->visual = *visual;
    context->lifecycle = {
        .destroy =
            [](GLContext* context) {
                context->allocator.release(context, context);
                return true;
            },
        .loseCurrent = [](GLContext*) { return true; },
        .makeCurrent = MakeCurrent,
        .shareObjects = [](GLContext*, GLContext*) { return true; },
        .copyState = [](GLContext*, GLContext*, uint32_t) { return true; },
        .dispatchTable = [](GLContext* context) { return &context->activeDispatch; },
    };
    return context;
}

const DeviceHookTable DeviceHooks = {
    .capabilities = 0x24,
    .processAttach = ProcessAttach,
    .processDetach = ProcessDetach,
    .describePixelFormat = DescribePixelFormatHw,
    .invalidatePixelFormats = InvalidatePixelFormatTable,
    .createContext = CreateContext,
    .setupWindowBuffers = [](DrawableRecord*) { return true; },
    .setupMemoryBuffers = [](DrawableRecord*) { return true; },
};

void DumpFrameInfo(DumpEvent) {}

bool ValidateDrawableBuffers(DrawableBuffers*, int, int, int, int) {
    return true;
}

void CheckVideoMemory(HWND, const Visual&) {}
