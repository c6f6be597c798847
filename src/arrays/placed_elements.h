// Locked elements whose vertices the driver transforms: once, however many primitives and draws share them.
#pragma once

#include <emmintrin.h>

#include <numeric>

#include "arrays/elements.h"
#include "geometry/immediate_batch.h"
#include "hwback/hwback.h"

struct PlacedElements {
    uint32_t first;
    int capacity;     // in vertices
    uint32_t size;    // words of each
    uint32_t* flags;  // of the vertices: only those inside the view have words
    uint32_t* words;
    // What they were made of besides the arrays. A change of it needs no validation.
    CurrentAttribs current;
    MaterialParams front, back;
};

// Whether vertices of a range lie there as the state wants them.
bool ArePlaced(const GLContext* context, const ElementRange& range);
// Makes room for those of a range; null without memory.
PlacedElements* BeginPlacing(GLContext* context, const ElementRange& range);
void FreePlacedElements(GLContext* context);

// Null without memory. fetch(elements, records) fills in records of vertices.
template <class Fetch>
const PlacedElements* PlaceElements(GLContext* context, const ElementRange& range, const Fetch& fetch) {
    if (ArePlaced(context, range)) {
        return context->arrays.placed;
    }
    PlacedElements* placed = BeginPlacing(context, range);
    for (int done = 0; placed && done < range.count;) {
        const NewRecords records = PrepareRecords(context, range.count - done);
        uint32_t run[TransformBatchSize];
        std::iota(run, run + records.count, range[done]);
        fetch(run, records);
        PackVertices(context, ClassTriangles, records.first, records.count,
                     placed->words + uint32_t(done) * placed->size);
        for (int i = 0; i < records.count; ++i) {
            placed->flags[done + i] = records.first[i].flags;
        }
        done += records.count;
    }
    context->arrays.placedCount = placed ? range.count : 0;
    return placed;
}

// Copies triangles into the open primitive, and has those cut that are in part outside the view.
template <class Elements, class Fetch> class PlacedTriangles {
public:
    PlacedTriangles(GLContext* context, const PlacedElements& placed, const Elements& elements, const Fetch& fetch)
        : context(context),
          flags(placed.flags),
          words(placed.words),
          first(placed.first),
          size(placed.size),
          elements(elements),
          fetch(fetch) {}

    void Open() const { context->device.beginWindowPrim(context, context->hw.primCodes[ClassTriangles]); }
    void Point(int) {}
    void Line(int, int) {}
    void Triangle(int a, int b, int c) {
        const uint32_t i = elements[a] - first, j = elements[b] - first, k = elements[c] - first;
        const uint32_t outcodes = (flags[i] | flags[j] | flags[k]) & VertexClipMask;
        if (!outcodes) {
            uint32_t*& cursor = *context->device.writeCursor;
            cursor = Copy(k, Copy(j, Copy(i, cursor)));
        } else if (!(flags[i] & flags[j] & flags[k] & VertexClipMask)) {
            Cut({elements[a], elements[b], elements[c]});
        }
    }

private:
    // Eight words are the rule, and many have less. The next vertex, or nobody, has the place of those too many.
    uint32_t* Copy(uint32_t vertex, uint32_t* out) const {
        const uint32_t* from = words + vertex * size;
        CopyFour(from, out);
        CopyFour(from + 4, out + 4);
        for (uint32_t i = 8; i < size; i += 4) {
            CopyFour(from + i, out + i);
        }
        return out + size;
    }
    static void CopyFour(const uint32_t* from, uint32_t* to) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
    }
    void Cut(const uint32_t (&corners)[3]) const {
        static constexpr uint8_t numbers[] = {0, 1, 2};
        const NewRecords records = PrepareRecords(context, 3);
        fetch(corners, records);
        RenderSharedTriangles(context, records.first, 3, {numbers, 3});
        Open();
    }

    GLContext* const context;
    const uint32_t *const flags, *const words;
    const uint32_t first, size;
    const Elements elements;
    const Fetch& fetch;
};

// False, with nothing drawn, where no vertices are shared or each primitive needs more than copies.
template <class Elements, class Fetch>
bool DrawPlacedElements(GLContext* context, const Elements& elements, const Fetch& fetch) {
    const GLenum mode = context->geometry.mode;
    if (mode < GL_TRIANGLES || !DriverTransforms(context, ClassTriangles) ||
        !TakesVerticesAsTheyAre(context, ClassTriangles)) {
        return false;
    }
    const ElementRange shared = FindSharedRange(context->arrays, elements);
    const PlacedElements* placed = shared.count ? PlaceElements(context, shared, fetch) : nullptr;
    if (!placed) {
        return false;
    }
    PlacedTriangles triangles(context, *placed, elements, fetch);
    if (!BuffersAreStale(context)) {
        ForEachPart(mode, elements.count, triangles, [&] { triangles.Open(); });
    }
    return true;
}
