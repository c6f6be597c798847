#include "arrays/vertex_words.h"

#include <algorithm>

#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwemit/hwemit.h"

// ---- Writing -------------------------------------------------------------------------------------------------------

enum class ColorWord { None, Packed, Bytes, Floats3, Floats4 };  // bytes lie in the order R G B A

namespace {

// One attribute on its way through a range, or at any element. The source of one without words isn't looked at.
template <int Words> struct Attribute {
    uintptr_t address;
    uint32_t stride;

    explicit Attribute(const WordSource& source, uint32_t element)
        : address(Words ? reinterpret_cast<uintptr_t>(source.pointer) + element * source.stride : 0),
          stride(Words ? source.stride : 0) {}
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

enum SetForm { NoSet, PairSet, TripleSet };  // what a texture unit takes: nothing, s and t, or one more

template <SetForm Form> struct CoordinateSet {
    Attribute<Form == NoSet ? 0 : 2> pair;
    Attribute<Form == TripleSet ? 1 : 0> third;

    CoordinateSet(const VertexWords& words, int unit, uint32_t element)
        : pair(words.texCoord[unit], element), third(words.third[unit], element) {}
    uint32_t* Copy(uint32_t* out) const { return third.Copy(pair.Copy(out)); }
    void Next() {
        pair.Next();
        third.Next();
    }
};

template <bool Normal, ColorWord Color, SetForm Set0, SetForm Set1> struct Element {
    Attribute<3> place;
    Attribute<Normal ? 3 : 0> normal;
    Attribute<Color == ColorWord::None ? 0 : 1> color;
    CoordinateSet<Set0> set0;
    CoordinateSet<Set1> set1;

    explicit Element(const VertexWords& words, uint32_t element)
        : place(words.place, element),
          normal(words.normal, element),
          color(words.color, element),
          set0(words, 0, element),
          set1(words, 1, element) {}

    uint32_t* Write(uint32_t* out) const {
        out = normal.Copy(place.Copy(out));
        if constexpr (Color != ColorWord::None) {
            *out++ = ReadColor<Color>(reinterpret_cast<const void*>(color.address));
        }
        return set1.Copy(set0.Copy(out));
    }
    void Next() {
        place.Next();
        normal.Next();
        color.Next();
        set0.Next();
        set1.Next();
    }
};

}  // namespace

template <bool Normal, ColorWord Color, SetForm Set0, SetForm Set1>
static uint32_t* WriteRange(const VertexWords& words, uint32_t first, int count, uint32_t* out) {
    for (Element<Normal, Color, Set0, Set1> element(words, first); count > 0; --count) {
        out = element.Write(out);
        element.Next();
    }
    return out;
}

template <bool Normal, ColorWord Color, SetForm Set0, SetForm Set1>
static uint32_t* WriteList(const VertexWords& words, const uint32_t* elements, int count, uint32_t* out) {
    for (int i = 0; i < count; ++i) {
        out = Element<Normal, Color, Set0, Set1>(words, elements[i]).Write(out);
    }
    return out;
}

struct WriteProcs {
    WriteRangeProc range;
    WriteListProc list;
};
template <bool Normal, ColorWord Color, SetForm Set0, SetForm Set1>
static constexpr WriteProcs Write = {WriteRange<Normal, Color, Set0, Set1>, WriteList<Normal, Color, Set0, Set1>};

// [form of the first set][of the second]
template <bool Normal, ColorWord Color> static constexpr WriteProcs WriteRows[3][3] = {
    {Write<Normal, Color, NoSet, NoSet>},
    {Write<Normal, Color, PairSet, NoSet>, Write<Normal, Color, PairSet, PairSet>,
     Write<Normal, Color, PairSet, TripleSet>},
    {Write<Normal, Color, TripleSet, NoSet>, Write<Normal, Color, TripleSet, PairSet>,
     Write<Normal, Color, TripleSet, TripleSet>}};
using WriteTable = const WriteProcs (*)[3];

// [kind of the colour]; an array of another kind has to be converted.
template <bool Normal> static constexpr WriteTable ColorTables[] = {
    nullptr, WriteRows<Normal, ColorWord::Packed>, WriteRows<Normal, ColorWord::Bytes>,
    WriteRows<Normal, ColorWord::Floats3>, WriteRows<Normal, ColorWord::Floats4>};

static WriteTable FindTable(HwVertexContent content, ColorWord color) {
    switch (content) {
        case ContentColor: return ColorTables<false>[int(color)];
        case ContentNormal: return WriteRows<true, ColorWord::None>;
        case ContentNormalColor: return ColorTables<true>[int(color)];
        default: return nullptr;
    }
}

// ---- Sources -------------------------------------------------------------------------------------------------------

static bool IsPlain(const VertexArrayRecord* array, int size) {
    return !array || (array->type == GL_FLOAT && array->size == size);
}

static ColorWord ColorWordOf(const VertexArrayRecord* array) {
    if (!array) {
        return ColorWord::Packed;
    }
    if (array->type == GL_UNSIGNED_BYTE && array->size == 4) {
        return ColorWord::Bytes;
    }
    return IsPlain(array, 3) ? ColorWord::Floats3 : IsPlain(array, 4) ? ColorWord::Floats4 : ColorWord::None;
}

// Fills in where a unit's coordinates lie; answers NoSet when they can't be copied.
static SetForm FindCoordinates(const GLContext* context, int unit, VertexWords* words) {
    static constexpr float missing[] = {0, 1};  // r and q
    const ClientArrayState& client = context->arrays.client;
    const VertexArrayRecord* array = ArrayInUse(client.texCoord[unit], client.texCoordMask >> unit & 1);
    if (array && (array->type != GL_FLOAT || array->size < 2)) {
        return NoSet;
    }
    words->texCoord[unit] = SourceOf(array, context->state.current.texCoord[unit]);
    const auto third = ThirdCoordinate(context->textures.kinds >> 4 * unit & 15);
    if (!third) {
        return PairSet;
    }
    if (array && array->size <= int(third)) {
        words->third[unit] = {&missing[third - 2], 0};
    } else {
        const WordSource& pair = words->texCoord[unit];
        words->third[unit] = {static_cast<const float*>(pair.pointer) + third, pair.stride};
    }
    return TripleSet;
}

VertexWords FindVertexWords(const GLContext* context) {
    const ClientArrayState& client = context->arrays.client;
    const CurrentAttribs& current = context->state.current;
    const HwVertexContent content = HwContentOf(context);
    const int sets = context->textures.activeCount;
    const VertexArrayRecord *place = ArrayInUse(client.vertex, client.enabledMask & ArrayVertex),
                            *normal = ArrayInUse(client.normal, client.enabledMask & ArrayNormal),
                            *color = ArrayInUse(client.color, client.enabledMask & ArrayColor);
    const WriteTable table = FindTable(content, ColorWordOf(color));
    const bool needsNormal = content == ContentNormal || content == ContentNormalColor,
               needsColor = content != ContentNormal;
    if (!table || sets > 2 || client.genericMask || !place || !IsPlain(place, 3) ||
        (needsNormal && !IsPlain(normal, 3))) {
        return FindMixedWords(context);
    }
    VertexWords words = {.place = SourceOf(place, nullptr),
                         .normal = needsNormal ? SourceOf(normal, current.normal) : WordSource(),
                         .color = needsColor ? SourceOf(color, &current.packedColor) : WordSource()};
    SetForm forms[2] = {};
    for (int unit = 0; unit < sets; ++unit) {
        forms[unit] = FindCoordinates(context, unit, &words);
        if (!forms[unit]) {
            return FindMixedWords(context);
        }
    }
    const WriteProcs& procs = table[forms[0]][forms[1]];
    words.writeRange = procs.range;
    words.writeList = procs.list;
    return words;
}

bool FindPackedWords(const GLContext* context, const PackedVertices& vertices, VertexWords* words) {
    const CurrentAttribs& current = context->state.current;
    const HwVertexContent content = HwContentOf(context);
    const WriteTable table = FindTable(content, ColorWord::Packed);
    const int sets = context->textures.activeCount;
    if (!table || sets > 2 || AnyUnitOfKind(context, ThreeCoordinateKinds)) {
        return false;
    }
    const auto fill = [&vertices](WordSource& source, uint8_t at, const void* value) {
        source.pointer = at ? vertices.first + at : value;
        source.stride = at ? vertices.words * 4u : 0;
    };
    words->place.pointer = vertices.first;
    words->place.stride = vertices.words * 4u;
    if (content != ContentColor) {
        fill(words->normal, vertices.normal, current.normal);
    }
    if (content != ContentNormal) {
        fill(words->color, vertices.color, &current.packedColor);
    }
    for (int unit = 0; unit < sets; ++unit) {
        fill(words->texCoord[unit], vertices.texCoord[unit], current.texCoord[unit]);
    }
    const WriteProcs& procs = table[sets > 0][sets > 1];
    words->writeRange = procs.range;
    words->writeList = procs.list;
    return true;
}
