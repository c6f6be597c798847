// Writes elements of arrays as the chip takes vertices that it transforms, without a record between.
#pragma once

#include "context/context.h"

// Where an attribute's words lie: an array, or the current value with a stride of 0.
struct WordSource {
    const void* pointer;
    uint32_t stride;

    bool operator==(const WordSource&) const = default;
};

struct VertexWords;
using WriteRangeProc = uint32_t* (*)(const VertexWords&, uint32_t first, int count, uint32_t* out);
using WriteListProc = uint32_t* (*)(const VertexWords&, const uint32_t* elements, int count, uint32_t* out);

struct VertexWords {
    WordSource place, normal, color, texCoord[2];
    WordSource third[2];        // the r or q of a set that has one
    WriteRangeProc writeRange;  // null: some array isn't of words that can be copied
    WriteListProc writeList;

    bool operator==(const VertexWords&) const = default;
};

// What the arrays and the current attributes give, for a state in which the chip takes copies of them.
VertexWords FindVertexWords(const GLContext* context);
