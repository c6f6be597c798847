// The DirectDraw surfaces behind a window's buffers, for the folder's own files. All of it under the drawable's lock;
// what concerns the primary surface also under the process lock.
#pragma once

#include <ddraw.h>

#include <functional>

#include "device/device.h"

// ---- DirectDraw ----------------------------------------------------------------------------------------------------

IDirectDraw7* GetPrimaryDDraw();
[[noreturn]] void FatalSurfaceError(HRESULT error);

// ---- The primary surface -------------------------------------------------------------------------------------------

void InstallPrimaryBufferProcs(DrawableBuffers* buffers);
// Whether there is a primary surface for a window that had to do without one. Tries once, and doesn't wait.
bool CanShowAgain(DrawableBuffers* buffers);

// ---- Surfaces ------------------------------------------------------------------------------------------------------

void SetBufferFormat(BufferRecord* record, int bits);

enum class SurfaceLock { Locked, Lost, Failed };
// Locks a surface, or a part of it; waits for a busy one.
SurfaceLock LockSurface(IDirectDrawSurface7* surface, RECT* part, DDSURFACEDESC2* description);
// Zeroed memory stands in for a surface that can't be locked, until the unlock.
void UseLockScratch(BufferRecord* record, DrawableBuffers* buffers);
// Locks the second eye's image, if there is one, like the first eye's, whose locked part begins at `start`.
void LockSecondImage(BufferRecord* record, const void* start);
void UnlockSurfaceBuffer(BufferRecord* record, DrawableBuffers* buffers);
void FreeSurfaceBuffer(BufferRecord* record, DrawableBuffers* buffers);

// Creates a surface; running out of video memory ends the process, unless supersampling or stereo can be given up.
IDirectDrawSurface7* CreateSurface(DrawableBuffers* buffers, DDSURFACEDESC2* description, const char* text,
                                   bool canGiveUp = true);
// Off-screen colour surface of the record's size.
bool VynCreateDDrawSurface(DrawableBuffers* buffers, BufferRecord* record);

// ---- Records -------------------------------------------------------------------------------------------------------

void InstallColorBufferProcs(BufferRecord* record, DrawableBuffers* buffers, int bits);
void InstallDepthBufferProcs(BufferRecord* record, DrawableBuffers* buffers, int bits);
void InstallPackedStencilProcs(DrawableBuffers* buffers);
void InstallCoarseZBufferProcs(BufferRecord* record, DrawableBuffers* buffers, int bits);
void InstallMemoryBufferProcs(BufferRecord* record, DrawableBuffers* buffers, int bits);
void InstallDibBufferProcs(BufferRecord* record, DrawableBuffers* buffers, int bits);
void InitUnmanagedDIB(DrawableBuffers* buffers, int bits);

// Puts a record whose surface can't be had into system memory, until the next validation.
BufferUpdate FallBackToMemory(BufferRecord* record, DrawableBuffers* buffers, const char* text);

// Surfaces that a window shows or draws to are about to go: the engine finishes with them, what is queued for them is
// dropped, and the contexts take up everything anew.
void ResetAttachedContexts(DrawableBuffers* buffers);
// Asks for video memory, and again when textures made room; false when all was in vain. Where it's needed, those that
// other threads draw with leave, too, at the price of their frames.
bool GetVideoMemory(bool needed, const std::function<bool()>& ask);
// What couldn't be made for a window isn't used by a context on it.
void FollowWindowBuffers(GLContext* context);

// ---- Lost surfaces -------------------------------------------------------------------------------------------------

// Another program has the screen, and with it the memory of the surfaces.
bool SurfacesAreTaken();
// Gives a drawable and its contexts the colours of the display mode, when that changed.
void FollowDisplayMode(DrawableBuffers* buffers);

// ---- Presenting ----------------------------------------------------------------------------------------------------

bool DDrawSwapBuffers(DrawableRecord* drawable);
bool CopyBackToFront(DrawableRecord* drawable);
void UpdateClipList(DrawableBuffers* buffers);
// Stores what of a drawable can be seen.
void SetClipRects(DrawableBuffers* buffers, uint32_t count, const RECT* rects);

// ---- Texel copies --------------------------------------------------------------------------------------------------

void ReleaseTexelStaging(TexelStaging* staging);

// ---- Supersampling -------------------------------------------------------------------------------------------------

void InstallFsaaBufferProcs(DrawableBuffers* buffers);
void DestroyFsaaSurfaces(DrawableBuffers* buffers);
