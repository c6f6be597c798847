// What of a drawn pixel rectangle shows, for the folder's own files.
#pragma once

#include "context/context.h"

// Cuts an image that is drawn to what may change of the window. False: nothing is left of it.
bool ClipDrawRectangle(GLContext* context, PixelSpanInfo* span);
// Which of the `count` pixels that are left of a direction a column or row shows, counted from the run's start.
int PixelAt(const AxisRun& run, float zoom, int index, int count);

// Whether several pixels of a row share a column.
inline bool IsMinified(const PixelSpanInfo* span) {
    return span->zoomX > -1 && span->zoomX < 1;
}
inline bool IsMagnified(const PixelSpanInfo* span) {
    return span->zoomX < -1 || span->zoomX > 1;
}

// Entries that the run table of a clipped image needs, and its making. Other images have none.
inline size_t RunTableSize(const PixelSpanInfo* span) {
    return size_t(IsMinified(span) ? span->columns.count : IsMagnified(span) ? span->width : 0);
}
void BuildRunTable(PixelSpanInfo* span, int32_t* table);
