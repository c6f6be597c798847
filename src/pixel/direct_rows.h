// Rectangles that need no more than a copy, for the folder's own files. The span is clipped and laid out at its memory
// end, and the buffers are locked. False: the steps have to do it.
#pragma once

#include "context/context.h"

bool DrawPixelsDirect(GLContext* context, const PixelSpanInfo* span);
bool ReadPixelsDirect(GLContext* context, const PixelSpanInfo* span);
