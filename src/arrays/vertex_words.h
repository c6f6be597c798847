// Writes elements of arrays as the chip takes vertices that it transforms, without a record between.
#pragma once

#include "arrays/arrays.h"

// An array that gives an attribute; null where the current value counts.
inline const VertexArrayRecord* ArrayInUse(const VertexArrayRecord& array, uint32_t enabled) {
    return enabled && array.pointer ? &array : nullptr;
}
inline WordSource SourceOf(const VertexArrayRecord* array, const void* current) {
    return array ? WordSource{array->pointer, uint32_t(array->stride)} : WordSource{current, 0};
}

// What the arrays and the current attributes give, for a state in which the chip takes copies of them.
VertexWords FindVertexWords(const GLContext* context);
inline const VertexWords& CurrentWords(GLContext* context) {
    ArrayState& arrays = context->arrays;
    if (!arrays.wordsFound) {
        arrays.words = FindVertexWords(context);
        arrays.wordsFound = true;
    }
    return arrays.words;
}
// The same for arrays of any types and sizes.
VertexWords FindMixedWords(const GLContext* context);
// The same for packed vertices; fills in no more than the procedures use. False when the state needs more than copies.
bool FindPackedWords(const GLContext* context, const PackedVertices& vertices, VertexWords* words);
