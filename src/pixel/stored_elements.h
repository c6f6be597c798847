// The elements of a row as an image stores them: bytes swapped, at any address.
#pragma once

#include "context/context.h"

template <class T, bool Swap> inline void CopyElement(const uint8_t* from, uint8_t* to) {
    T element = Load<T>(from);
    if constexpr (Swap && sizeof(T) == 2) {
        element = __builtin_bswap16(element);
    } else if constexpr (Swap && sizeof(T) == 4) {
        element = __builtin_bswap32(element);
    }
    memcpy(to, &element, sizeof element);
}

// Copies all elements of the row; the image tells how many a pixel has.
template <class T, bool Swap, PixelImageDesc PixelSpanInfo::*Image>
void CopyElements(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    const auto* from = static_cast<const uint8_t*>(in);
    auto* to = static_cast<uint8_t*>(out);
    const size_t size = size_t(span->count) * size_t((span->*Image).groupBytes);
    for (size_t i = 0; i < size; i += sizeof(T)) {
        CopyElement<T, Swap>(from + i, to + i);
    }
}
