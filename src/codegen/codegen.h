// Machine code that transforms, lights and fogs four vertices at a time, written for each context. It does what
// PlaceRun and FinishRun do, which stay in use where it can't be had.
#pragma once

#include "context/context.h"

// At the first make-current. Without memory for code there is none.
void InitGeneratedCode(GLContext* context);
void FreeGeneratedCode(GLContext* context);

uint32_t PlaceRunByCode(GLContext* context, Vertex* vertices, int count);
// For colours with red, green and blue, and a modelview matrix without perspective.
void FinishRunByCode(GLContext* context, Vertex* vertices, int count, uint32_t needs);
