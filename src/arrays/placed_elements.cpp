#include "arrays/placed_elements.h"

static bool AreSame(const void* a, const void* b, size_t bytes) {
    return memcmp(a, b, bytes) == 0;
}

bool ArePlaced(const GLContext* context, const ElementRange& range) {
    const ArrayState& arrays = context->arrays;
    const PlacedElements* placed = arrays.placed;
    const AttribState& state = context->state;
    return arrays.placedCount > 0 && range.first >= placed->first &&
           range.first + uint32_t(range.count) <= placed->first + uint32_t(arrays.placedCount) &&
           AreSame(&placed->current, &state.current, sizeof state.current) &&
           AreSame(&placed->front, &state.lighting.front, sizeof placed->front) &&
           AreSame(&placed->back, &state.lighting.back, sizeof placed->back);
}

void FreePlacedElements(GLContext* context) {
    ArrayState& arrays = context->arrays;
    if (arrays.placed) {
        Release(context, arrays.placed->flags);
        Release(context, arrays.placed);
    }
    arrays.placedCount = 0;
}

PlacedElements* BeginPlacing(GLContext* context, const ElementRange& range) {
    constexpr int mostVertices = 1 << 20, copyReserve = 3;  // words behind the last vertex that are read with it
    if (range.count > mostVertices) {
        return nullptr;
    }
    ArrayState& arrays = context->arrays;
    const uint32_t size = context->hw.formats[ClassTriangles].size >> 20;
    if (!arrays.placed || arrays.placed->capacity < range.count || arrays.placed->size != size) {
        FreePlacedElements(context);
        if (!Allocate(context, arrays.placed) ||
            !Allocate(context, arrays.placed->flags, size_t(range.count) * (size + 1) + copyReserve)) {
            FreePlacedElements(context);
            return nullptr;
        }
        arrays.placed->capacity = range.count;
        arrays.placed->size = size;
    }
    PlacedElements* placed = arrays.placed;
    placed->first = range.first;
    placed->words = placed->flags + placed->capacity;
    placed->current = context->state.current;
    placed->front = context->state.lighting.front;
    placed->back = context->state.lighting.back;
    arrays.placedCount = 0;
    return placed;
}
