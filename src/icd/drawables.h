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

constexpr int MaxDrawablesOfWindow = 19;
// Collects the drawables of a window and of the windows inside it, and a null behind the last.
void FindDrawablesOfWindow(HWND window, DrawableRecord* (&list)[MaxDrawablesOfWindow + 1]);
// Drops the window's own reference and tells the contexts.
void DrawableWindowDestroyed(DrawableRecord* drawable);
void NotifyDrawablePaletteChanged(DrawableRecord* drawable);
