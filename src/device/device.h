// The display driver, the chip's command stream and the buffers of windows.
#pragma once

#include "icd/icd.h"

extern const DeviceHookTable DeviceHooks;

// The display driver's chip: family 256, 512, 1024 or 2048, and its model. 0 until the first context is created.
extern uint32_t ChipFamily, ChipModel;

// The process draws to the whole screen and presents by exchanging buffers.
extern bool ExclusiveFlipMode;
// Off while the system is suspended: nothing is submitted.
extern bool SubmissionOn;

enum class DumpEvent { Start = 0, Frame = 1, End = 2 };
void DumpFrameInfo(DumpEvent event);

// Re-creates the drawable's buffers for a new place, size or display mode. Called under no lock or the process lock.
bool ValidateDrawableBuffers(DrawableBuffers* buffers, int x, int y, int width, int height);
// Ends the process with a message when video memory is too small for the window's buffers.
void CheckVideoMemory(HWND window, const Visual& visual);

// ---- Clears --------------------------------------------------------------------------------------------------------

// Brings the command stream to a point where clears may follow: nothing open, the engine's state known.
void PrepareHwClear(GLContext* context);
// Clears depth and stencil together where they share their words; answers the mask of what is left to clear.
GLbitfield ClearPackedDepthStencil(GLContext* context, GLbitfield mask);
// Stencil values lie in the depth buffer's words only from the first use of stencil on.
void EnableStencilInDepthBuffer(GLContext* context);

// ---- Software access to the buffers --------------------------------------------------------------------------------
// Nested calls lock the buffers once; the drawable's lock is entered at each.

void LockBuffers(GLContext* context, uint32_t mask);
void UnlockBuffers(GLContext* context, uint32_t mask);
void LockContextBuffers(GLContext* context);  // those that drawing touches
void UnlockContextBuffers(GLContext* context);
