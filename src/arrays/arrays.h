// Client vertex arrays: what other folders call of them.
#pragma once

#include "context/context.h"

// Takes up changed arrays, before anything draws from them.
void ValidateVertexArrays(GLContext* context);

// Gives arrays that name an object buffer their address in it.
void ResolveArrayObjects(GLContext* context);

void FreeObjectBuffers(GLContext* context);

// The application may write to its vertex array range again.
void ForgetVertexArrayRange(GLContext* context);

// ---- Life of a context ---------------------------------------------------------------------------------------------
// At creation, or at the first make-current; false when memory ran out. A free takes up whatever was made.

bool InitVertexArrayState(GLContext* context);
void FreeVertexArrayState(GLContext* context);
