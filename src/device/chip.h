// Which chip drives the display, and what follows from it.
#pragma once

#include "device/device.h"

// Asks the display driver, and sets ChipFamily and ChipModel. The answer is the same for the life of the process.
void DetectChip(HDC dc);
// Writes the chip's vendor, renderer and version strings over the generic ones.
void WriteChipStrings(GLContext* context);
