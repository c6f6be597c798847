// Full-scene antialiasing: a window is drawn into a larger image, which the 2D engine reduces into the back buffer.
#pragma once

#include "device/device.h"

// Where the newest image is, in a context's `fsaaImageState`.
enum FsaaImage : uint8_t {
    FsaaInBackBuffer = 2,  // reduced, and maybe drawn over there: expand it before the engine draws again
    FsaaSupersampled = 9,
};

// Follows what a window's pixel format asks for, before its buffers are made.
void ChooseAntialiasing(DrawableBuffers* buffers);
// Reduces the image for a present or a clear of the back buffer.
void FsaaResolveForSwap(GLContext* context);
