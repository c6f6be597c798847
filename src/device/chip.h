// Which chip drives the display, and what follows from it.
#pragma once

#include "device/device.h"

// Asks the display driver, and sets ChipFamily and ChipModel. The answer is the same for the life of the process.
void DetectChip(HDC dc);
// Writes the chip's vendor, renderer and version strings over the generic ones.
void WriteChipStrings(GLContext* context);

enum ChipModels : uint32_t {
    ModelQN1 = 1025,
    ModelQM1 = 1026,
    ModelQM2 = 1027,  // also QM3 and QM5
    ModelQM7 = 1028,
    ModelQN2 = 1029,
    ModelQX4 = 2048,
    ModelQM6 = 2049,
    ModelQN3 = 2050,
};

// The integrated chips that read vertices from system memory; they keep the configured queue mode and may join a buffer
// that another process uses.
inline bool ReadsVerticesFromSystemMemory() {
    return ChipModel == ModelQM7 || ChipModel == ModelQN2 || ChipModel == ModelQM6 || ChipModel == ModelQN3;
}
// The chips without a transform unit that the driver uses.
inline bool LacksTransform() {
    return ReadsVerticesFromSystemMemory() || ChipModel == ModelQM2;
}
// The newest integrated chips: no status byte to poll, colour buffers on 8-pixel boundaries.
inline bool IsQM6OrQN3() {
    return ChipModel == ModelQM6 || ChipModel == ModelQN3;
}
