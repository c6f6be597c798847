// The 3D engine: its register window, its first state, and waiting for it.
#pragma once

#include "device/device.h"

// Maps the engine's registers into the process; without them the engine is asked through the display driver.
void MapRegisterWindow(GLContext* context);
// Sends the registers that every context starts from.
void InitEngine3D(GLContext* context);

// In milliseconds: how long the engine is polled without a pause, and until the display driver waits for it.
constexpr DWORD EngineSpinTime = 10, EnginePollTime = 2000;

bool IsEngineIdle(const GLContext* context);
// The chip address that the engine reads vertices at.
uint32_t EngineReadAddress(const GLContext* context);
void WaitEngineIdle(GLContext* context);
