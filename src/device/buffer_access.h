// Ties the buffer objects of a context to the buffers of the drawable on which it is current.
#pragma once

#include "device/device.h"

void MakeCurrentGeneric(GLContext* context);
void LoseCurrentGeneric(GLContext* context);
// Takes up a changed window; false for a context that is current on none.
bool RevalidateContextBuffers(GLContext* context);
