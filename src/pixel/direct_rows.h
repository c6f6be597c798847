// Rectangles that need no more than a copy, for the folder's own files. The span is clipped and laid out at its memory
// end, and the buffers are locked. False: the steps have to do it.
#pragma once

#include "context/context.h"

// Whether images of bytes are copied, as long as no zoom applies.
bool CopiesBytes(const GLContext* context);
bool DrawPixelsDirect(GLContext* context, const PixelSpanInfo* span);
bool ReadPixelsDirect(GLContext* context, PixelSpanInfo* span);
