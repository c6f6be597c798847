// Ties the buffer objects of a context to the buffers of the drawable on which it is current.
#pragma once

#include "device/device.h"

void MakeCurrentGeneric(GLContext* context);
void LoseCurrentGeneric(GLContext* context);
// Takes up a changed window; false when a buffer object can't.
bool RevalidateContextBuffers(GLContext* context);
void FreeContextBuffers(GLContext* context);
