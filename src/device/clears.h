// Clears by the engine, for the folder's own files.
#pragma once

#include "device/device.h"

// Clear procedures of the buffer objects of a window's context.
void HwClearFront(SwColorBuffer* buffer);
void HwClearBack(SwColorBuffer* buffer);
void HwClearDepth(SwDepthBuffer* buffer);

// What PrepareHwClear does when no surface is lost.
void BeginClears(GLContext* context);

// Makes both images of a flip chain black, before there is any state.
void ClearFlipImages(GLContext* context);

// Chooses how a context keeps depth, at its first make-current.
void ChooseDepthFormat(GLContext* context, SwDepthBuffer* buffer);
// All contexts of a window agree about the depth buffer's words.
void FollowDepthWords(GLContext* context);
