// Writes elements of arrays as the chip takes vertices that it transforms, without a record between.
#pragma once

#include "arrays/arrays.h"

// Writes an attribute of some elements as the chip takes it, each `step` words behind the one before. They are those of
// a list, or all from the first on.
struct WordSource;
using ConvertProc = void (*)(const WordSource& source, const uint32_t* elements, uint32_t first, int count,
                             uint32_t* out, int step);

// Where an attribute's words lie, and the bytes from one vertex to the next.
struct WordSource {
    const void* pointer;
    uint32_t stride;
    ConvertProc convert;  // null: the words are copied
    int at;               // where in a vertex they go, if they are converted

    bool operator==(const WordSource&) const = default;
};

struct VertexWords;
using WriteRangeProc = uint32_t* (*)(const VertexWords&, uint32_t first, int count, uint32_t* out);
using WriteListProc = uint32_t* (*)(const VertexWords&, const uint32_t* elements, int count, uint32_t* out);

// Arrays, or current values with a stride of 0.
struct VertexWords {
    WordSource place, normal, color, secondaryColor, texCoord[MaxTextureUnits];
    WordSource third[2];        // the r or q of a set that has one
    int size;                   // in words, of a vertex with attributes that are converted
    WriteRangeProc writeRange;  // null: the vertices have to go through the entry points
    WriteListProc writeList;

    bool operator==(const VertexWords&) const = default;
};

// An array that gives an attribute; null where the current value counts.
inline const VertexArrayRecord* ArrayInUse(const VertexArrayRecord& array, uint32_t enabled) {
    return enabled && array.pointer ? &array : nullptr;
}
inline WordSource SourceOf(const VertexArrayRecord* array, const void* current) {
    return array ? WordSource{array->pointer, uint32_t(array->stride)} : WordSource{current, 0};
}

// What the arrays and the current attributes give, for a state in which the chip takes copies of them.
VertexWords FindVertexWords(const GLContext* context);
// The same for arrays of any types and sizes.
VertexWords FindMixedWords(const GLContext* context);
// The same for packed vertices; fills in no more than the procedures use. False when the state needs more than copies.
bool FindPackedWords(const GLContext* context, const PackedVertices& vertices, VertexWords* words);
