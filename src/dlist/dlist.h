// Display lists: what other folders call of them.
#pragma once

#include "context/context.h"

bool InitListState(GLContext* context);  // at creation; false when memory ran out
void FreeListState(GLContext* context);
void ShareDisplayLists(GLContext* context, GLContext* source);

// In place of glBegin, for a draw from arrays that the open list takes up as vertices: when the list runs inside a
// primitive, all of them are refused.
void BeginRecordedDraw(GLContext* context, GLenum mode);
