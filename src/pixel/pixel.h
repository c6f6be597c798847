// Pixel rectangles: what other folders call of them.
#pragma once

#include "context/context.h"

// Reads a 32 x 32 bit pattern from the application's memory under the unpack state.
void UnpackStipple(GLContext* context, const GLubyte* mask, PolygonStipple* pattern);
