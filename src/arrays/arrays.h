// Client vertex arrays: what other folders call of them.
#pragma once

#include "context/context.h"

// Takes up changed arrays, before anything draws from them.
void ValidateVertexArrays(GLContext* context);
