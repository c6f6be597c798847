// Listings of what goes to the engine, for whoever looks for a fault.
#pragma once

#include "device/device.h"

void DumpCommandQueue(GLContext* context);
