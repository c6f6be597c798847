// What every folder builds on.
#pragma once

#include <GL/glext.h>
#include <windows.h>

#include <cmath>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <limits>
#include <type_traits>

struct GLContext;

// A procedure that the current state needs; the context holds it and drawing calls it without a test.
using ContextProc = void (*)(GLContext*);

// Stands in a procedure slot that has nothing to do. Converts to every procedure type; its result is zero.
struct NopType {
    template <class R, class... A> using Proc = R (*)(A...);
    template <class R, class... A> constexpr operator Proc<R, A...>() const {
        return [](A...) -> R { return R(); };
    }
};
inline constexpr NopType Nop;

// What a name table stores begins with this: a texture, a display list, a vertex program.
struct NamedObject {
    int32_t refCount;  // the table's reference, and one for each use
    void (*destroy)(GLContext*, NamedObject*);
};

// Converts towards zero; a value outside the type's range gives its nearest end, NaN gives 0.
template <class Integer> inline Integer Truncate(double value) {
    constexpr double low = std::numeric_limits<Integer>::min(), high = std::numeric_limits<Integer>::max();
    if (!(value > low)) {
        return value <= low ? std::numeric_limits<Integer>::min() : Integer(0);
    }
    return value < high ? static_cast<Integer>(value) : std::numeric_limits<Integer>::max();
}
// Rounds to the nearest integer, halves away from zero, and saturates like Truncate.
template <class Integer> inline Integer Round(double value) {
    return Truncate<Integer>(value < 0 ? value - 0.5 : value + 0.5);
}

// A NaN gives 0.
inline float ClampUnit(float value) {
    return value > 1 ? 1 : value > 0 ? value : 0;
}

template <class Word> inline void SetBits(Word& word, uint32_t bits, bool on) {
    word = Word(on ? word | bits : word & ~bits);
}

// Reads a value from an address without alignment.
template <class T> inline T Load(const void* address) {
    T value;
    memcpy(&value, address, sizeof value);
    return value;
}

inline uint32_t FloatBits(float value) {
    return Load<uint32_t>(&value);
}
inline float BitsFloat(uint32_t bits) {
    return Load<float>(&bits);
}
