// Full-scene antialiasing: a window is drawn into a larger image, which the 2D engine reduces into the back buffer.
#pragma once

#include "device/device.h"

// Follows what a window's pixel format asks for, before its buffers are made.
void ChooseAntialiasing(DrawableBuffers* buffers);
// Before the engine draws primitives: brings what it draws to up to date.
void FsaaExpandForHw(GLContext* context);
// The same for the colours and for the depths of all samples.
void FsaaExpandColor(GLContext* context);
void FsaaExpandDepth(GLContext* context);
