#include "arrays/vertex_words.h"

#include <algorithm>

#include "hwback/hwback.h"

// ---- Writing -------------------------------------------------------------------------------------------------------

enum class ColorWord { None, Packed, Bytes };  // bytes lie in the order R G B A

namespace {

// One attribute on its way through a range, or at any element.
template <int Words> struct Attribute {
    uintptr_t address;
    uint32_t stride;

    explicit Attribute(const WordSource& source, uint32_t element = 0)
        : address(reinterpret_cast<uintptr_t>(source.pointer) + element * source.stride), stride(source.stride) {}
    uint32_t* Copy(uint32_t* out) const {
        memcpy(out, reinterpret_cast<const void*>(address), Words * 4);
        return out + Words;
    }
    void Next() { address += stride; }
};

template <bool Normal, ColorWord Color, int Sets> struct Element {
    Attribute<3> place, normal;
    Attribute<1> color;
    Attribute<2> texCoord0, texCoord1;

    explicit Element(const VertexWords& words, uint32_t element)
        : place(words.place, element),
          normal(words.normal, element),
          color(words.color, element),
          texCoord0(words.texCoord[0], element),
          texCoord1(words.texCoord[1], element) {}

    uint32_t* Write(uint32_t* out) const {
        out = place.Copy(out);
        out = Normal ? normal.Copy(out) : out;
        if constexpr (Color != ColorWord::None) {
            color.Copy(out);
            if constexpr (Color == ColorWord::Bytes) {
                const uint32_t bytes = *out;
                *out = __builtin_bswap32(bytes << 8 | bytes >> 24);
            }
            ++out;
        }
        out = Sets > 0 ? texCoord0.Copy(out) : out;
        return Sets > 1 ? texCoord1.Copy(out) : out;
    }
    void Next() {
        place.Next();
        normal.Next();
        color.Next();
        texCoord0.Next();
        texCoord1.Next();
    }
};

}  // namespace

template <bool Normal, ColorWord Color, int Sets>
static uint32_t* WriteRange(const VertexWords& words, uint32_t first, int count, uint32_t* out) {
    for (Element<Normal, Color, Sets> element(words, first); count > 0; --count) {
        out = element.Write(out);
        element.Next();
    }
    return out;
}

template <bool Normal, ColorWord Color, int Sets>
static uint32_t* WriteList(const VertexWords& words, const uint32_t* elements, int count, uint32_t* out) {
    for (int i = 0; i < count; ++i) {
        out = Element<Normal, Color, Sets>(words, elements[i]).Write(out);
    }
    return out;
}

struct WriteProcs {
    WriteRangeProc range;
    WriteListProc list;
};
template <bool Normal, ColorWord Color>
static constexpr WriteProcs WriteRow[3] = {{WriteRange<Normal, Color, 0>, WriteList<Normal, Color, 0>},
                                           {WriteRange<Normal, Color, 1>, WriteList<Normal, Color, 1>},
                                           {WriteRange<Normal, Color, 2>, WriteList<Normal, Color, 2>}};

static const WriteProcs* FindRow(HwVertexContent content, bool bytes) {
    switch (content) {
        case ContentColor: return bytes ? WriteRow<false, ColorWord::Bytes> : WriteRow<false, ColorWord::Packed>;
        case ContentNormal: return WriteRow<true, ColorWord::None>;
        case ContentNormalColor: return bytes ? WriteRow<true, ColorWord::Bytes> : WriteRow<true, ColorWord::Packed>;
        default: return nullptr;
    }
}

// ---- Sources -------------------------------------------------------------------------------------------------------

// False when the array has to be converted.
static bool FindSource(WordSource* source, const VertexArrayRecord& array, bool enabled, GLenum type, int size,
                       const void* current) {
    if (!enabled || !array.pointer) {
        *source = {current, 0};
        return true;
    }
    *source = {array.pointer, uint32_t(array.stride)};
    return array.type == type && array.size == size;
}

VertexWords FindVertexWords(const GLContext* context) {
    const ClientArrayState& client = context->arrays.client;
    const CurrentAttribs& current = context->state.current;
    const uint32_t enabled = client.enabledMask;
    const HwVertexContent content = HwContentOf(context);
    const int sets = context->textures.activeCount;
    VertexWords words = {};
    const bool bytes = enabled & ArrayColor && client.color.pointer;
    const WriteProcs* row = FindRow(content, bytes);
    bool plain = row && sets <= 2 && !client.genericMask && context->arrays.drawsVertices &&
                 FindSource(&words.place, client.vertex, true, GL_FLOAT, 3, nullptr) &&
                 FindSource(&words.normal, client.normal, enabled & ArrayNormal, GL_FLOAT, 3, current.normal) &&
                 FindSource(&words.color, client.color, bytes, GL_UNSIGNED_BYTE, 4, &current.packedColor);
    for (int unit = 0; plain && unit < sets; ++unit) {
        plain = FindSource(&words.texCoord[unit], client.texCoord[unit], client.texCoordMask >> unit & 1, GL_FLOAT, 2,
                           current.texCoord[unit]);
    }
    if (plain) {
        words.writeRange = row[sets].range;
        words.writeList = row[sets].list;
    }
    return words;
}
