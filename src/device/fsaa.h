// Full-scene antialiasing: a window is drawn into a larger image, which the 2D engine reduces into the back buffer.
#pragma once

#include "device/device.h"

// Follows what a window's pixel format asks for, before its buffers are made.
void ChooseAntialiasing(DrawableBuffers* buffers);
// Makes the supersampled image current before the engine draws.
void FsaaExpandForHw(GLContext* context);
// Reduces the image for a present or a clear of the back buffer.
void FsaaResolveForSwap(GLContext* context);
