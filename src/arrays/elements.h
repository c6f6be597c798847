// The elements that a draw takes, by the number of the vertex.
#pragma once

#include <algorithm>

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

struct ElementSpan {
    uint32_t first, last;
};

inline ElementSpan SpanOf(const ElementRange& elements) {
    return {elements.first, elements.first + uint32_t(elements.count) - 1};
}
template <class Index> ElementSpan SpanOf(const ElementList<Index>& elements) {
    ElementSpan span = {UINT32_MAX, 0};
    for (GLsizei i = 0; i < elements.count; ++i) {
        span.first = std::min(span.first, elements[i]);
        span.last = std::max(span.last, elements[i]);
    }
    return span;
}
