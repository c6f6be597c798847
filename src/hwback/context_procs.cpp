// What a context of the chip does its own way.
#include "device/device.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"

void InstallHwContextProcs(GLContext* context) {
    ContextProcs& procs = context->procs;
    procs.validate = ValidateHwState;
    if (context->buffers.drawable->visual.memoryDC) {  // which only the processor draws to
        return;
    }
    procs.finishEngine = FinishHw;
    procs.pickBlend = ValidateHwBlendState;
    procs.pickDrawBuffer = PickDrawBufferProcsHw;
    procs.pickDepth = ValidateHwDepthState;
    procs.pickTextures = ValidateHwTextures;
}
