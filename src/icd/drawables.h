// The drawable records, for the folder's own files. All of it under the process lock.
#pragma once

#include "icd/icd.h"

// The drawable of a window, or of a memory device context when there is no window.
DrawableRecord* FindDrawable(HDC dc, HWND window);
// Makes the drawable that such contexts need, with the window's reference alone; null without memory or buffers.
DrawableRecord* CreateDrawable(HDC dc, HWND window, const WglContextRecord& context);
// Drops one reference; the last one frees the drawable. True when it did.
bool ReleaseDrawable(DrawableRecord* drawable);
// At the library's end.
void DeleteAllDrawables();

// Puts a context that became current among those that hear what happens to the window, and takes it out again.
void AttachContextToDrawable(WglContextRecord* context);
void DetachContextFromDrawable(WglContextRecord* context);

// Whether its window is this one or lies inside it.
bool IsInside(const DrawableRecord* drawable, HWND ancestor);
// The window is told of its end, and may still draw to clean up; then it is gone. Both tell the contexts, and free the
// drawable unless it is current somewhere.
void DrawableWindowCloses(DrawableRecord* drawable);
void DrawableWindowDestroyed(DrawableRecord* drawable);
// The windows of the calling thread end with it, without a message.
void DropDrawablesOfThread();
