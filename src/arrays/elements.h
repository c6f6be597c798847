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
    constexpr int side = 16 / sizeof(Index);  // compared at once
    Index low[side], high[side];
    std::fill_n(low, side, Index(~Index(0)));
    std::fill_n(high, side, Index(0));
    int i = 0;
    for (; i + side <= elements.count; i += side) {
        Index some[side];
        memcpy(some, static_cast<const uint8_t*>(elements.indices) + size_t(i) * sizeof(Index), sizeof some);
        for (int j = 0; j < side; ++j) {
            low[j] = std::min(low[j], some[j]);
            high[j] = std::max(high[j], some[j]);
        }
    }
    ElementSpan span = {*std::min_element(low, low + side), *std::max_element(high, high + side)};
    for (; i < elements.count; ++i) {
        span.first = std::min(span.first, elements[i]);
        span.last = std::max(span.last, elements[i]);
    }
    return span;
}

// The elements between the lowest and the highest of a list; none when some aren't locked, or the list is shorter.
template <class Elements> ElementRange FindSharedRange(const ArrayState& arrays, const Elements& elements) {
    if (!arrays.locked || std::is_same_v<Elements, ElementRange>) {
        return {};
    }
    const ElementSpan span = SpanOf(elements);
    const auto first = uint32_t(arrays.lockedFirst), count = uint32_t(arrays.lockedCount);
    const bool shared =
        span.first >= first && span.last - first < count && span.last - span.first < uint32_t(elements.count);
    return shared ? ElementRange{GLsizei(span.last - span.first) + 1, span.first} : ElementRange{};
}
