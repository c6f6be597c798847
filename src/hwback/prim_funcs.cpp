// The procedures of the process's chip.
#include "device/device.h"
#include "hwback/hwback.h"

HwPrimFuncTable HwPrimFuncs = {{Nop, Nop}, {Nop, Nop}, Nop, Nop, 0};

void SelectHwPrimFuncs() {
    if (ChipFamily != 1024 && ChipFamily != 2048) {
        return;
    }
    if (Chosen.commandMode == 2) {
        HwPrimFuncs = {{BeginPrimAgp, BeginPrimAgp2}, {EndPrimAgp, EndPrimAgp2}};
    } else {
        HwPrimFuncs = {{BeginPrimInline, BeginPrimInline2}, {EndPrimInline, EndPrimInline}};
    }
    if (ChipFamily == 1024) {
        HwPrimFuncs.endSequenceA = EmitFlushMarker1024;
        HwPrimFuncs.endSequenceB = EmitFlushToggle1024;
        HwPrimFuncs.setupBits = Chosen.commandMode == 2 ? 0x4000 : 0x4080;
    } else {
        HwPrimFuncs.endSequenceA = EmitFlushMarker2048;
        HwPrimFuncs.endSequenceB = EmitFlushToggle2048;
    }
}
