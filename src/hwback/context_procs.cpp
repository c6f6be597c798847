// What a context of the chip does its own way.
#include "device/device.h"
#include "device/engine.h"
#include "device/hw_context.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"

static void HwFlush(GLContext* context) {
    FlushCommandBuffer(context);
}

static void ValidateHwState(GLContext* context) {
    PickUnitTextures(context);
    if (context->procs.validateVertexState(context)) {
        context->procs.validateAndPick(context);
    }
    context->validation.dirtyGroups = context->validation.dirtyTables = 0;
}

void InstallHwContextProcs(GLContext* context) {
    ContextProcs& procs = context->procs;
    procs.flush = HwFlush;
    procs.finish = HwFlush;
    procs.validate = ValidateHwState;
    procs.applyScissor = HwApplyScissor;
    procs.applyViewport = HwApplyViewport;
    if (context->buffers.drawable->visual.memoryDC) {
        return;
    }
    procs.finishEngine = FinishHw;
}
