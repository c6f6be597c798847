// What of a drawn pixel rectangle shows, for the folder's own files.
#pragma once

#include "context/context.h"

// Cuts an image that is drawn to the clip box. False: nothing is left of it.
bool ClipDrawRectangle(GLContext* context, PixelSpanInfo* span);

// Whether several pixels of a row share a column.
inline bool IsMinified(const PixelSpanInfo* span) {
    return span->zoomX > -1 && span->zoomX < 1;
}
inline bool IsMagnified(const PixelSpanInfo* span) {
    return span->zoomX < -1 || span->zoomX > 1;
}

// Entries that the run table of a clipped image needs, and its making.
inline size_t RunTableSize(const PixelSpanInfo* span) {
    return size_t(IsMinified(span) ? span->columns.count : span->width);
}
void BuildRunTable(const GLContext* context, PixelSpanInfo* span, int32_t* table);
