// The procedures through which the window-system layer drives a context of the chip.
#pragma once

#include "device/device.h"

GLContext* CreateHwContext(const AllocatorTable* allocator, const Visual* visual);
bool DestroyHwContext(GLContext* context);
bool MakeCurrentHw(GLContext* context);
bool LoseCurrentHw(GLContext* context);  // refused between glBegin and glEnd
bool ShareContextObjects(GLContext* context, GLContext* source);
// The window changed its place or size, or is gone.
bool NotifyResizeHw(GLContext* context);

// After a change of the viewport or the scissor box: also takes up a window that was resized meanwhile.
bool HwApplyViewport(GLContext* context);
void HwApplyScissor(GLContext* context);

// Tells the engine where it finds a front buffer that is drawn to, which is only known while it is locked.
void FollowFrontBuffer(GLContext* context);
// On the chips that want colour buffers on 8-pixel boundaries the rest of a front buffer's address moves into the
// vertices.
void SetBufferBaseOffset(GLContext* context, bool toFront);
