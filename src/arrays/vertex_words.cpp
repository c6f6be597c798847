#include "arrays/vertex_words.h"

#include <algorithm>

#include "hwback/hwback.h"

// ---- Writing -------------------------------------------------------------------------------------------------------

enum class ColorWord { None, Packed, Bytes, Floats3, Floats4 };  // bytes lie in the order R G B A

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

template <ColorWord Kind> uint32_t ReadColor(const void* color) {
    if constexpr (Kind == ColorWord::Floats3 || Kind == ColorWord::Floats4) {
        float values[4];
        memcpy(values, color, Kind == ColorWord::Floats3 ? 12 : 16);
        return Kind == ColorWord::Floats3 ? PackColorRGB(values) : PackColorRGBA(values);
    }
    const auto word = Load<uint32_t>(color);
    return Kind == ColorWord::Bytes ? __builtin_bswap32(word << 8 | word >> 24) : word;
}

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
            *out++ = ReadColor<Color>(reinterpret_cast<const void*>(color.address));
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

// [kind of the colour]; an array of another kind has to be converted.
template <bool Normal> static constexpr const WriteProcs* ColorRows[] = {
    nullptr, WriteRow<Normal, ColorWord::Packed>, WriteRow<Normal, ColorWord::Bytes>,
    WriteRow<Normal, ColorWord::Floats3>, WriteRow<Normal, ColorWord::Floats4>};

static const WriteProcs* FindRow(HwVertexContent content, ColorWord color) {
    switch (content) {
        case ContentColor: return ColorRows<false>[int(color)];
        case ContentNormal: return WriteRow<true, ColorWord::None>;
        case ContentNormalColor: return ColorRows<true>[int(color)];
        default: return nullptr;
    }
}

// ---- Sources -------------------------------------------------------------------------------------------------------

namespace {

// An array, or null where the current value counts.
struct Source {
    const VertexArrayRecord* array;

    Source(const VertexArrayRecord& record, bool enabled) : array(enabled && record.pointer ? &record : nullptr) {}
    bool IsPlain(int size) const { return !array || (array->type == GL_FLOAT && array->size == size); }
    WordSource Or(const void* current) const {
        return array ? WordSource{array->pointer, uint32_t(array->stride)} : WordSource{current, 0};
    }
    ColorWord Color() const {
        if (!array) {
            return ColorWord::Packed;
        }
        if (array->type == GL_UNSIGNED_BYTE && array->size == 4) {
            return ColorWord::Bytes;
        }
        return IsPlain(3) ? ColorWord::Floats3 : IsPlain(4) ? ColorWord::Floats4 : ColorWord::None;
    }
};

}  // namespace

VertexWords FindVertexWords(const GLContext* context) {
    const ClientArrayState& client = context->arrays.client;
    const CurrentAttribs& current = context->state.current;
    const HwVertexContent content = HwContentOf(context);
    const int sets = context->textures.activeCount;
    const Source place(client.vertex, client.enabledMask & ArrayVertex),
        normal(client.normal, client.enabledMask & ArrayNormal), color(client.color, client.enabledMask & ArrayColor);
    const WriteProcs* row = FindRow(content, color.Color());
    const bool needsNormal = content == ContentNormal || content == ContentNormalColor,
               needsColor = content != ContentNormal;
    if (!row || sets > 2 || client.genericMask || !place.array || !place.IsPlain(3) ||
        (needsNormal && !normal.IsPlain(3))) {
        return {};
    }
    VertexWords words = {.place = place.Or(nullptr),
                         .normal = needsNormal ? normal.Or(current.normal) : WordSource(),
                         .color = needsColor ? color.Or(&current.packedColor) : WordSource()};
    for (int unit = 0; unit < sets; ++unit) {
        const Source texCoord(client.texCoord[unit], client.texCoordMask >> unit & 1);
        if (!texCoord.IsPlain(2)) {
            return {};
        }
        words.texCoord[unit] = texCoord.Or(current.texCoord[unit]);
    }
    words.writeRange = row[sets].range;
    words.writeList = row[sets].list;
    return words;
}
