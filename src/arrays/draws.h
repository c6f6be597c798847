// The elements that a draw takes, by the number of the vertex.
#pragma once

#include "context/context.h"

struct ElementRange {
    GLsizei count;
    uint32_t first;

    uint32_t operator[](GLsizei i) const { return first + uint32_t(i); }
};

// Indices may lie at any address.
template <class Index> struct ElementList {
    GLsizei count;
    const void* indices;

    uint32_t operator[](GLsizei i) const {
        return Load<Index>(static_cast<const uint8_t*>(indices) + size_t(i) * sizeof(Index));
    }
};
