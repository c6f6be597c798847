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

// Writes an attribute of `size` components as the chip takes it.
using ConvertProc = uint32_t* (*)(const uint8_t* element, int size, uint32_t* out);

// Where an attribute's words lie, and the bytes from one vertex to the next.
struct WordSource {
    const void* pointer;
    uint32_t stride;
    ConvertProc convert;  // null: the words are copied
    int size;

    bool operator==(const WordSource&) const = default;
};
struct PackedVertices {
    WordSource place, normal, color, texCoord[2];
};
// Draws vertices that lie in memory as the chip takes them, with packed colours, in the open primitive; where a source
// has no address the current value counts. `alone` says that they are all of the primitive. False, with nothing drawn,
// when the state needs more than copies.
bool DrawPackedVertices(GLContext* context, const PackedVertices& vertices, int count, bool alone);

// ---- Life of a context ---------------------------------------------------------------------------------------------
// At creation, or at the first make-current; false when memory ran out. A free takes up whatever was made.

bool InitVertexArrayState(GLContext* context);
void FreeVertexArrayState(GLContext* context);
