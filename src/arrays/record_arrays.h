// Draws whose vertices the driver transforms: its records are filled from the arrays, an attribute at a time.
#pragma once

#include "arrays/arrays.h"

// Reads an attribute of some elements into as many records.
struct RecordArray {
    using FetchProc = void (*)(const GLContext*, const RecordArray&, const uint32_t* elements, int count, Vertex*);

    const VertexArrayRecord* array;
    int unit;
    FetchProc fetch;
};

struct RecordArrays {
    RecordArray list[5 + MaxTextureUnits];
    int count;  // 0: the vertices have to go through the entry points
};

RecordArrays FindRecordArrays(const GLContext* context);

// False while vertices have more attributes than the fixed ones.
bool RecordsTakeAttribs(const GLContext* context);
// The same for packed vertices, all attributes of one after the other.
void FetchPacked(const GLContext* context, const PackedVertices& vertices, int first, int count, Vertex* records);
