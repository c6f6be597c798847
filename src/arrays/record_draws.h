// Draws whose vertices the driver works on.
#pragma once

#include "arrays/elements.h"
#include "arrays/placed_elements.h"
#include "arrays/record_arrays.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"

// The triangles of some primitives in an element list, with each element once. `Size`: elements of a primitive, 3 or 4.
template <int Size> struct SharedElements {
    uint32_t elements[TransformBatchSize];
    uint8_t corners[6 * TransformBatchSize];
    int count = 0, cornerCount = 0;
    int end;  // of the primitives in the list

    template <class Elements> SharedElements(const Elements& list, int first) : end(first) {
        uint8_t numbers[256] = {};  // by the low bits of an element: the last one that had them
        for (; end + Size <= list.count && count + Size <= TransformBatchSize && cornerCount + 6 <= int(sizeof corners);
             end += Size) {
            int corner[Size];
#pragma GCC unroll 4
            for (int i = 0; i < Size; ++i) {
                const uint32_t element = list[end + i];
                int number = numbers[element % sizeof numbers];
                if (number >= count || elements[number] != element) {
                    number = Add(element);
                    numbers[element % sizeof numbers] = uint8_t(number);
                }
#pragma GCC unroll 4
                for (int j = 0; j < i; ++j) {
                    if (corner[j] == number) {  // one that is two corners is two vertices: each begins a side
                        number = Add(element);
                    }
                }
                corner[i] = number;
            }
            if constexpr (Size == 3) {
                AddTriangle(corner[0], corner[1], corner[2]);
            } else {
                ForEachHalf(corner[0], corner[1], corner[2], corner[3],
                            [this](int a, int b, int c, HiddenSides) { AddTriangle(a, b, c); });
            }
        }
    }

private:
    int Add(uint32_t element) {
        elements[count] = element;
        return count++;
    }
    void AddTriangle(int a, int b, int c) {
        uint8_t* triangle = corners + cornerCount;
        triangle[0] = uint8_t(a);
        triangle[1] = uint8_t(b);
        triangle[2] = uint8_t(c);
        cornerCount += 3;
    }
};

template <int Size, class Elements, class Fetch>
int DrawSharedPrimitives(GLContext* context, const Elements& elements, const Fetch& fetch) {
    int done = 0;
    while (done < elements.count) {
        const SharedElements<Size> shared(elements, done);
        if (shared.count >= shared.end - done) {
            break;
        }
        const NewRecords records = PrepareRecords(context, shared.count);
        fetch(shared.elements, records);
        if (!BuffersAreStale(context)) {
            RenderSharedTriangles(context, records.first, records.count, {shared.corners, shared.cornerCount});
        }
        done = shared.end;
    }
    return done;
}

// Works once on vertices that triangles or quadrilaterals share; fetch(elements, records) fills them in. Answers how
// many elements it drew: from there on they share none.
template <class Elements, class Fetch>
int DrawSharedElements(GLContext* context, const Elements& elements, const Fetch& fetch) {
    if (context->hw.makesQuads) {  // of outlines or corners, which have to be looked at first
        return 0;
    }
    switch (context->geometry.mode) {
        case GL_TRIANGLES: return DrawSharedPrimitives<3>(context, elements, fetch);
        case GL_QUADS:  // as triangles, which would show their diagonals otherwise
            return FillsAllFaces(context) ? DrawSharedPrimitives<4>(context, elements, fetch) : 0;
        default: return 0;
    }
}

// The records of vertices that the driver works on take the arrays as they are. False when some array needs more.
template <class Elements> bool FillRecords(GLContext* context, const Elements& elements) {
    const RecordArrays arrays = FindRecordArrays(context);
    if (!arrays.count) {
        return false;
    }
    const auto fetch = [&](const uint32_t* run, const NewRecords& records) {
        FetchElements(context, arrays, run, records);
    };
    int done = 0;
    if constexpr (!std::is_same_v<Elements, ElementRange>) {
        done = DrawPlacedElements(context, elements, fetch) ? elements.count
                                                            : DrawSharedElements(context, elements, fetch);
    }
    while (done < elements.count) {
        const NewRecords records = AddRecords(context, elements.count - done);
        uint32_t run[TransformBatchSize];
        for (int i = 0; i < records.count; ++i) {
            run[i] = elements[done + i];
        }
        fetch(run, records);
        done += records.count;
    }
    if (LightingOn(context) && DriverTransforms(context, ClassOfMode(context->geometry.mode))) {
        context->geometry.batch.colorChanged = true;  // glEnd gives materials that followed an array the current colour
    }
    return true;
}
