// Vertices that glVertex writes into the chip's vertex data, drawn by 16-bit indices.
#pragma once

#include "context/context.h"

// The window's buffers were made anew since glBegin. The state names the old ones until the next primitive: what is
// left of this one isn't drawn.
inline bool BuffersAreStale(const GLContext* context) {
    return context->device.dropQueue;
}

// Takes up vertices with the current attributes, which arrays can then overwrite; as many as there is room for, but one
// at least.
struct NewRecords {
    Vertex* first;
    int count;
};
NewRecords AddRecords(GLContext* context, int wanted);

void OpenDirectBatch(GLContext* context);
// At the write limit: gives what is complete its indices, and makes room.
void ContinueDirectBatch(GLContext* context);
// The state is about to change: the next vertex goes into a new primitive.
void MarkDirectBatchStale(GLContext* context);
// The driver lights what is left of the primitive: its vertices become records again.
void TakeBackVertices(GLContext* context);
void EndDirectBatch(GLContext* context);

// Whether a batch that was just opened or continued takes so many more vertices at once.
bool HasRoomInBatch(const GLContext* context, int vertices);
// Draws triangles by the numbers of vertices, counted from the batch's first.
void DrawBatchTriangles(GLContext* context, const uint16_t* vertices, int count);
