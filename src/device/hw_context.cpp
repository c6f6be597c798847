// The life of a context that a chip draws for: creation, make-current and its loss, notices of the window, destruction.
#include "device/hw_context.h"

#include <algorithm>

#include "context/context.h"
#include "device/buffer_access.h"
#include "device/chip.h"
#include "device/clears.h"
#include "device/command_queue.h"
#include "device/engine.h"
#include "device/escapes.h"
#include "device/fsaa.h"
#include "device/stereo.h"
#include "device/surfaces.h"
#include "dlist/dlist.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "swrast/swrast.h"
#include "texture/texture.h"
#include "vprog/vprog.h"

// ---- Creation ------------------------------------------------------------------------------------------------------

static int CountTextureUnits() {
    if (ChipFamily < 2048) {
        return 2;
    }
    if (Chosen.disableTnL) {
        return MaxTextureUnits;
    }
    return Config.numTex ? int(std::min<uint32_t>(Config.numTex, MaxTextureUnits)) : 2;
}

// Whether the chip has no transform unit that the driver uses.
static bool LacksTransform() {
    return ReadsVerticesFromSystemMemory() || ChipModel == ModelQM2;
}

GLContext* CreateHwContext(const AllocatorTable* allocator, const Visual* visual) {
    DetectChip(allocator->owner->dc);
    if (LacksTransform()) {
        Chosen.disableTnL = 1;
    }
    auto* context = static_cast<GLContext*>(allocator->allocateArray(nullptr, 1, sizeof(GLContext)));
    if (!context) {
        return nullptr;
    }
    context->allocator = *allocator;
    context->visual = *visual;
    context->device.processId = GetCurrentProcessId();
    context->textureUnits = CountTextureUnits();
    context->window.originX = context->window.originY = 6144;
    std::fill_n(context->colorScales.scale, 4, 255.0f);
    context->lifecycle = {
        .destroy = DestroyHwContext,
        .loseCurrent = LoseCurrentHw,
        .makeCurrent = MakeCurrentHw,
        .shareObjects = ShareContextObjects,
        .notifyResize = NotifyResizeHw,
    };
    if (!InitGenericContextObjects(context)) {
        DestroyHwContext(context);
        return nullptr;
    }
    WindowMoveRefresh = false;
    return context;
}

bool DestroyHwContext(GLContext* context) {
    DeviceState& device = context->device;
    if (device.engineReady) {
        // Nothing is left to finish with the window gone, or since the context was let go.
        if (HDC dc = context->buffers.drawable ? GetDC(device.window) : nullptr) {
            ReleaseDC(device.window, dc);
            context->procs.finishEngine(context);
        }
        ReleaseCommandQueue(context);
        if (QueueContextCount == 0) {
            VynExtEscDelApMessage(context);
        }
    }
    FreeContextData(context);
    context->allocator.release(context, context);
    return true;
}

bool ShareContextObjects(GLContext* context, GLContext* source) {
    ShareDisplayLists(context, source);
    ShareTextures(context, source);
    SharePrograms(context, source);
    return true;
}

// ---- Make current --------------------------------------------------------------------------------------------------

// Everything that has to exist before a command can be written.
static bool SetUpEngine(GLContext* context) {
    MapRegisterWindow(context);
    const bool withoutQueue = Chosen.commandMode == 4;
    if (!InitCommandQueue(context)) {
        return false;
    }
    EnableEngine(context, withoutQueue ? EnableRequest::MakeCurrentWithoutQueue : EnableRequest::MakeCurrent);
    InitEngine3D(context);
    return true;
}

// Makes the buffer objects that the visual asks for.
static void SetupContextBuffersHw(GLContext* context) {
    BufferState& buffers = context->buffers;
    Visual& visual = context->visual;
    visual.memoryDC = buffers.drawable->visual.memoryDC;
    InitColorBuffer(&buffers.front, context);
    InitColorBuffer(&buffers.back, context);
    if (!visual.memoryDC) {
        buffers.front.clear = HwClearFront;
        buffers.back.clear = HwClearBack;
    }
    FormatAccumBuffer(&buffers.accum, context);
    buffers.depth.zMax = 0x7FFFFF80;  // without a depth buffer
    if (visual.hasDepth || visual.hasStencil) {
        ChooseDepthFormat(context, &buffers.depth);
        if (Config.stereoMode == 1) {
            ChooseDepthFormat(context, &buffers.stereoDepth);
        }
    }
}

static void SetWindowViewport(GLContext* context) {
    const DrawableBuffers* drawable = context->buffers.drawable;
    context->activeDispatch.Viewport(0, 0, drawable->width, drawable->height);
    context->activeDispatch.Scissor(0, 0, drawable->width, drawable->height);
}

// The first time a context is current: its procedures, tables and GL defaults.
static bool InitContextState(GLContext* context) {
    InstallHwContextProcs(context);
    context->activeDispatch = ExecuteDispatchTable;
    context->dispatchInUse = &ExecuteDispatchTable;
    ApplyApplicationPatches(context, context->device.window);
    if (!InitGenericContext(context)) {
        return false;
    }
    WriteChipStrings(context);
    SetWindowViewport(context);
    return true;
}

// Undoes a make-current that failed on its way.
static bool FailMakeCurrent(GLContext* context, GLContext* former) {
    LoseCurrentGeneric(context);
    SetCurrentContext(former);
    return false;
}

bool MakeCurrentHw(GLContext* context) {
    DeviceState& device = context->device;
    GLContext* former = GetCurrentContext();
    SetCurrentContext(context);
    MarkDirty(context, DIRTY_BUFFERS);
    device.frameStarts = false;  // the drawable doesn't know the context yet
    device.window = context->allocator.owner->drawable->window;
    MakeCurrentGeneric(context);
    if (!device.engineReady) {
        if (!SetUpEngine(context)) {
            return FailMakeCurrent(context, former);
        }
        device.engineReady = true;
    }
    if (device.procsReady) {
        FollowWindowBuffers(context);
        FollowColorFormat(context);  // the display mode may have changed meanwhile
        HwApplyViewport(context);    // and the scissor box
        MarkDirty(context, DIRTY_SCISSOR | DIRTY_VIEWPORT | DIRTY_PROGRAM);  // which others may have changed
    } else {
        SetupContextBuffersHw(context);
        if (!InitContextState(context)) {
            return FailMakeCurrent(context, former);
        }
        ScaleStoredColors(context);
        device.procsReady = true;
        if (ExclusiveFlipMode(context->buffers.drawable)) {
            ClearFlipImages(context);
        }
    }
    FollowDepthWords(context);
    ReapplyDepthRange(context);
    ApplyCopiedState(context);
    ValidatePending(context);
    StartFrame(context);

    StereoMakeCurrent();
    return true;
}

bool LoseCurrentHw(GLContext* context) {
    if (context->validation.beginState == InsideBegin) {
        return false;
    }
    StereoLoseCurrent();
    FsaaResolveForReading(context);  // a swap may come without a context
    context->procs.finishEngine(context);
    LetGoTextures(context);
    LoseCurrentGeneric(context);
    return true;
}

// ---- Window changes ------------------------------------------------------------------------------------------------

bool NotifyResizeHw(GLContext* context) {
    if (!RevalidateContextBuffers(context)) {
        return false;
    }
    ApplyViewport(context);
    return true;
}

void HwApplyViewport(GLContext* context) {
    if (DrawableBuffers* drawable = context->buffers.drawable) {
        RefreshDrawable(drawable->owner);
        NotifyResizeHw(context);
    }
}
