// Client vertex arrays: what other folders call of them.
#pragma once

#include "context/context.h"

// Takes up changed arrays, before anything draws from them.
void ValidateVertexArrays(GLContext* context);

// Arrays that lie in a buffer have no address any more.
void DetachArrays(ClientArrayState& client, const ObjectBuffer& buffer);

void FreeObjectBuffers(GLContext* context);

// After glFinish the application may write to its vertex array range.
void FinishVertexArrayRange(GLContext* context);

// Vertices that lie in memory as the chip takes them: the position first, colours packed.
struct PackedVertices {
    const uint32_t* first;
    uint8_t words;                       // of each
    uint8_t normal, color, texCoord[2];  // where in a vertex they lie; 0 where the current value counts
    uint8_t floatColor;                  // the colour once more as four floats, if not 0
    const uint16_t* repeats;             // how far before each lies the same one, or 0; null where few are repeated
};
// Draws them in the open primitive. `alone` says that they are all of it. False, with nothing drawn, when the state
// needs them one by one.
bool DrawPackedVertices(GLContext* context, const PackedVertices& vertices, int count, bool alone);

// ---- Life of a context ---------------------------------------------------------------------------------------------

void InitVertexArrayState(GLContext* context);  // at the first make-current
void FreeVertexArrayState(GLContext* context);
