// Vertices that are converted for the chip once. From then on draws send element numbers alone.
#pragma once

#include <algorithm>

#include "arrays/elements.h"
#include "device/device.h"

// Takes memory for vertices that only change when the driver is told. False when there is none.
bool AllocConvertedMemory(GLContext* context, ConvertedMemory* memory, const void* source, uint32_t size);
// Once the engine has drawn what it has to read there.
void FreeConvertedMemory(GLContext* context, ConvertedMemory* memory);
// Takes a new block for one that the system took away; false when there is none.
bool KeepConvertedBlock(GLContext* context, ConvertedMemory* memory);
// The source may have changed.
void ForgetConvertedVertices(ConvertedMemory* memory);

// That of the vertex array; null when every draw has to read it.
ConvertedMemory* FindConvertedMemory(GLContext* context);
// The chip's address of element 0, with the elements of a span converted; 0 when the draw has to go the ordinary
// way.
uint32_t PrepareConvertedVertices(GLContext* context, ElementSpan span);

template <class Elements> bool DrawConvertedTriangles(GLContext* context, const Elements& elements) {
    constexpr int partSize = 39999;
    const int total = elements.count - elements.count % 3;
    const uint32_t vertices = PrepareConvertedVertices(context, SpanOf(elements));
    if (!vertices) {
        return false;
    }
    for (int done = 0; done < total;) {
        OpenIndexedTriangles(context, vertices);
        uint16_t* next = NextIndex(context);
        for (const int end = std::min(done + partSize, total); done < end; done += 3) {
            next[0] = uint16_t(elements[done]);
            next[1] = uint16_t(elements[done + 1]);
            next[2] = uint16_t(elements[done + 2]);
            next += 3;
        }
        EndIndices(context, next);
    }
    return true;
}
