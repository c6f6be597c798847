// Display lists: what other folders call of them.
#pragma once

#include "context/context.h"

bool InitListState(GLContext* context);  // at creation; false when memory ran out
void FreeListState(GLContext* context);
void ShareDisplayLists(GLContext* context, GLContext* source);
