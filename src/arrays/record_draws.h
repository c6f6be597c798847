// Draws whose vertices the driver transforms.
#pragma once

#include "arrays/elements.h"
#include "arrays/placed_elements.h"
#include "arrays/record_arrays.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"

// Some triangles of an element list, with each element once.
struct SharedElements {
    uint32_t elements[TransformBatchSize];
    uint8_t corners[6 * TransformBatchSize];
    int count = 0, cornerCount = 0;

    template <class Elements> SharedElements(const Elements& list, int first) {
        uint8_t numbers[256] = {};  // by the low bits of an element: the last one that had them
        for (int i = first; i + 2 < list.count && count + 3 <= TransformBatchSize && cornerCount < int(sizeof corners);
             i += 3) {
            uint8_t* triangle = corners + cornerCount;
            for (int corner = 0; corner < 3; ++corner) {
                const uint32_t element = list[i + corner];
                uint8_t& number = numbers[element % sizeof numbers];
                if (number >= count || elements[number] != element) {
                    number = Add(element);
                }
                triangle[corner] = number;
            }
            // One that is two corners of a triangle is two vertices: each begins a side.
            if (triangle[1] == triangle[0]) {
                triangle[1] = Add(list[i + 1]);
            }
            if (triangle[2] == triangle[0] || triangle[2] == triangle[1]) {
                triangle[2] = Add(list[i + 2]);
            }
            cornerCount += 3;
        }
    }

private:
    uint8_t Add(uint32_t element) {
        elements[count] = element;
        return uint8_t(count++);
    }
};

// Transforms vertices that triangles share once; fetch(elements, records) fills them in. Answers how many elements it
// drew: from there on they share none.
template <class Elements, class Fetch>
int DrawSharedElements(GLContext* context, const Elements& elements, const Fetch& fetch) {
    int done = 0;
    while (context->geometry.mode == GL_TRIANGLES && done < elements.count) {
        const SharedElements shared(elements, done);
        if (shared.count == shared.cornerCount) {
            break;
        }
        const NewRecords records = AddRecords(context, shared.count);
        fetch(shared.elements, records);
        if (!BuffersAreStale(context)) {
            RenderSharedTriangles(context, records.first, records.count, {shared.corners, shared.cornerCount});
        }
        context->geometry.batch.count = 0;
        done += shared.cornerCount;
    }
    return done;
}

// The records of vertices that the driver transforms take the arrays as they are. False when some array needs more.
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
    if (LightingOn(context)) {
        context->geometry.batch.colorChanged = true;  // glEnd gives materials that followed an array the current colour
    }
    return true;
}
