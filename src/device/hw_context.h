// The procedures through which the window-system layer drives a context of the chip.
#pragma once

#include "device/device.h"

bool DestroyHwContext(GLContext* context);
bool MakeCurrentHw(GLContext* context);
bool LoseCurrentHw(GLContext* context);  // refused between glBegin and glEnd
bool ShareContextObjects(GLContext* context, GLContext* source);
// The window changed its place or size, or is gone.
bool NotifyResizeHw(GLContext* context);
