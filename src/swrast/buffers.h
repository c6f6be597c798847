// What the buffer objects have in common.
#pragma once

#include <algorithm>

#include "swrast/swrast.h"

// Takes up the format of the context's pixels.
void FormatColorBuffer(SwColorBuffer* buffer, const GLContext* context);

// Changes the elements of a rectangle by a function of the old value.
template <class Element, class Function>
void ForEachElement(const BufferRecord* record, const Box& box, Function function) {
    for (int y = box.y0; y < box.y1 && record->address; ++y) {  // there is none when memory was short
        auto* row = reinterpret_cast<Element*>(record->address + y * record->pitchBytes);
        std::transform(row + box.x0, row + std::max(box.x0, box.x1), row + box.x0, function);
    }
}
