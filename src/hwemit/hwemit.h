// Emitters: each writes the vertices of one primitive into the command stream, in the layout that the chip was told.
// They test nothing and make no room; all that is settled when the primitive opens.
#pragma once

#include "geometry/primitives.h"
#include "hwback/hwback.h"

struct EmitterRow {
    PointProc point;
    LineProc line;
    TriangleProc triangle;
    WriteVerticesProc vertices;
};
struct HwEmitters {
    const EmitterRow* row;
    VertexFormatDesc format;
};

// The number of the coordinate that a unit of some kind takes besides s and t: r, q, or 0 for none.
constexpr uint32_t ThirdCoordinate(uint32_t kind) {
    return !kind || kind & KindPlane ? 0 : kind & KindVolume ? 2 : kind & KindProjective ? 3 : 2;
}

// Writes the current attributes behind a position, as the emitters for vertices that the chip transforms do.
using PackProc = uint32_t* (*)(const GLContext*, uint32_t* out);
PackProc FindPackProc(HwVertexContent content, int sets);
// Makes a record of a vertex that was written so.
void UnpackVertex(const GLContext* context, const uint32_t* words, Vertex* vertex);

// For vertices that the chip transforms.
HwEmitters FindObjectEmitters(const GLContext* context, PrimClass primClass);
// For vertices that the driver transformed.
HwEmitters FindWindowEmitters(const GLContext* context, PrimClass primClass);

// Vertices of a run as the chip takes them, packed once however many primitives share them.
struct PackedRun {
    int size;  // words of a vertex: its format says how many
    uint32_t words[(TransformBatchSize + 1) * (6 + 3 * MaxTextureUnits)];
};
// Draws all that the run makes in a GL mode, or the triangles that share its vertices.
void CopyRun(GLContext* context, GLenum mode, const PackedRun& packed, int count, const TriangleCorners& corners);
// Adds one of its points, lines or triangles to the open primitive.
template <class... Numbers> void CopyPrimitive(GLContext* context, const PackedRun& packed, Numbers... vertices) {
    uint32_t*& cursor = *context->device.writeCursor;
    for (int vertex : {vertices...}) {
        memcpy(cursor, packed.words + vertex * packed.size, size_t(packed.size) * 4);
        cursor += packed.size;
    }
}
