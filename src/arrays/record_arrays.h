// Fills the records of vertices that the driver works on from the arrays, an attribute at a time.
#pragma once

#include "arrays/arrays.h"
#include "geometry/immediate_batch.h"

// Reads an attribute of some elements into as many records.
struct RecordArray {
    using FetchProc = void (*)(const GLContext*, const RecordArray&, const uint32_t* elements, int count, Vertex*);

    const VertexArrayRecord* array;
    int unit;
    FetchProc fetch;
};

struct RecordArrays {
    RecordArray list[7 + MaxTextureUnits];
    int count;
};

// What fills the records of the open primitive; none when its vertices have to go through the entry points.
RecordArrays FindRecordArrays(const GLContext* context);
void FetchElements(const GLContext* context, const RecordArrays& arrays, const uint32_t* elements,
                   const NewRecords& records);

// Adds packed vertices to the open primitive; false, with nothing done, when they have to go another way.
bool FillRecordsPacked(GLContext* context, const PackedVertices& vertices, int count);
