// The drawable records, for the folder's own files.
#pragma once

#include "icd/icd.h"

constexpr int MaxDrawablesOfWindow = 19;

// Collects the drawables of a window and of the windows inside it, and a null behind the last; for a memory device
// context those that have it. Under the process lock.
void FindDrawablesOfWindow(HDC dc, HWND window, DrawableRecord* (&list)[MaxDrawablesOfWindow + 1]);
// Drops the window's own reference and tells the contexts.
void DrawableWindowDestroyed(DrawableRecord* drawable, HWND destroyed);
void NotifyDrawablePaletteChanged(DrawableRecord* drawable);
// At the library's end.
void DeleteAllDrawables();
