// Commands of the 2D engine, written into a context's queue.
#pragma once

#include "device/device.h"

// A rectangle of video memory, by the byte offset of its first pixel.
struct BlitSurface {
    uint32_t offset, pitch;
};

struct Blit2DCommand {
    uint32_t header, count;
    uint32_t sourceOffset, sourcePitch, sourcePosition, destPosition;
    uint32_t destOffset, destPitchHeight, widthHeight, control;
    uint32_t last[2];
};
static_assert(sizeof(Blit2DCommand) == 48);

// A copy under the control word of an operation; pixels are counted from the two offsets.
Blit2DCommand BuildBlit(BlitSurface source, BlitSurface dest, int width, int height, uint32_t control);
constexpr uint32_t CopyControl(int bytesPerPixel) {
    return uint32_t(bytesPerPixel) << 15 | 0xCC00;
}
// Room must have been made for it.
void Write2DCommand(GLContext* context, const Blit2DCommand& command);
