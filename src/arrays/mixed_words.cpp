// Vertices whose arrays have types and sizes that can't be copied: each attribute is converted on its way.
#include <algorithm>

#include "arrays/vertex_words.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwemit/hwemit.h"

// ---- Converting ----------------------------------------------------------------------------------------------------

namespace {

enum class Form { Pair, Triple, PairWithQ, Normal, Color };  // what reaches the chip

constexpr int WordsOf(Form kind) {
    return kind == Form::Color ? 1 : kind == Form::Pair ? 2 : 3;
}

template <Form Kind, class T, int Size> inline void ConvertElement(const uint8_t* element, uint32_t* out) {
    T given[Size];
    memcpy(given, element, sizeof given);
    if constexpr (Kind == Form::Color && std::is_same_v<T, GLubyte>) {
        const uint32_t alpha = Size == 4 ? given[Size - 1] : 255;
        *out = alpha << 24 | uint32_t(given[0]) << 16 | uint32_t(given[1]) << 8 | given[2];
        return;
    }
    float values[4] = {0, 0, 0, 1};
    for (int i = 0; i < Size; ++i) {
        values[i] = float(Kind == Form::Normal || Kind == Form::Color ? Normalized(given[i]) : given[i]);
    }
    if constexpr (Kind == Form::Color) {
        *out = Size == 3 ? PackColorRGB(values) : PackColorRGBA(values);
        return;
    }
    if constexpr (Kind == Form::PairWithQ) {
        values[2] = values[3];
    }
    for (int i = 0; i < WordsOf(Kind); ++i) {  // a wider copy would wait until all of them are stored
        out[i] = FloatBits(values[i]);
    }
}

template <Form Kind, class T, int Size>
void Convert(const WordSource& source, const uint32_t* elements, uint32_t first, int count, uint32_t* out, int step) {
    const auto* array = static_cast<const uint8_t*>(source.pointer);
    if (elements) {
        for (int i = 0; i < count; ++i, out += step) {
            ConvertElement<Kind, T, Size>(array + elements[i] * source.stride, out);
        }
        return;
    }
    array += first * source.stride;
    for (int i = 0; i < count; ++i, out += step, array += source.stride) {
        ConvertElement<Kind, T, Size>(array, out);
    }
}

void RepeatWord(const WordSource& source, const uint32_t*, uint32_t, int count, uint32_t* out, int step) {
    const auto word = Load<uint32_t>(source.pointer);
    for (int i = 0; i < count; ++i, out += step) {
        *out = word;
    }
}

// An attribute after the other: nothing has to be asked for each vertex.
uint32_t* WriteAttributes(const VertexWords& words, const uint32_t* elements, uint32_t first, int count,
                          uint32_t* out) {
    const auto write = [&](const WordSource& source) {
        if (source.convert) {
            source.convert(source, elements, first, count, out + source.at, words.size);
        }
    };
    for (const WordSource* source : {&words.place, &words.normal, &words.color, &words.secondaryColor}) {
        write(*source);
    }
    std::for_each(std::begin(words.texCoord), std::end(words.texCoord), write);
    return out + count * words.size;
}

uint32_t* WriteRange(const VertexWords& words, uint32_t first, int count, uint32_t* out) {
    return WriteAttributes(words, nullptr, first, count, out);
}
uint32_t* WriteList(const VertexWords& words, const uint32_t* elements, int count, uint32_t* out) {
    return WriteAttributes(words, elements, 0, count, out);
}

// ---- Choice --------------------------------------------------------------------------------------------------------

struct Sizes {
    ConvertProc procs[5];
};
template <Form Kind, class T> constexpr Sizes Coordinates = {nullptr, Convert<Kind, T, 1>, Convert<Kind, T, 2>,
                                                             Convert<Kind, T, 3>, Convert<Kind, T, 4>};
template <class T> constexpr Sizes Normals = {nullptr, nullptr, nullptr, Convert<Form::Normal, T, 3>};
template <class T>
constexpr Sizes Colors = {nullptr, nullptr, nullptr, Convert<Form::Color, T, 3>, Convert<Form::Color, T, 4>};

struct AttributeTable {
    int words;            // that it has in a vertex
    ConvertProc current;  // writes the current value
    Sizes types[11];      // [type - GL_BYTE]
};
constexpr Sizes None = {};
template <Form Kind> constexpr AttributeTable CoordinateTable = {
    WordsOf(Kind),
    Convert<Kind, GLfloat, 4>,
    {None, None, Coordinates<Kind, GLshort>, None, Coordinates<Kind, GLint>, None, Coordinates<Kind, GLfloat>, None,
     None, None, Coordinates<Kind, GLdouble>}};
constexpr AttributeTable NormalTable = {WordsOf(Form::Normal),
                                        Convert<Form::Normal, GLfloat, 3>,
                                        {Normals<GLbyte>, None, Normals<GLshort>, None, Normals<GLint>, None,
                                         Normals<GLfloat>, None, None, None, Normals<GLdouble>}};
constexpr AttributeTable ColorTable = {
    WordsOf(Form::Color),
    RepeatWord,
    {Colors<GLbyte>, Colors<GLubyte>, Colors<GLshort>, Colors<GLushort>, Colors<GLint>, Colors<GLuint>, Colors<GLfloat>,
     None, None, None, Colors<GLdouble>}};

const AttributeTable& TableOfTexture(uint32_t kind) {
    const auto third = ThirdCoordinate(kind);
    return third == 2   ? CoordinateTable<Form::Triple>
           : third == 3 ? CoordinateTable<Form::PairWithQ>
                        : CoordinateTable<Form::Pair>;
}

}  // namespace

VertexWords FindMixedWords(const GLContext* context) {
    const ClientArrayState& client = context->arrays.client;
    const uint32_t enabled = client.enabledMask;
    const CurrentAttribs& current = context->state.current;
    const HwVertexContent content = HwContentOf(context);
    const VertexArrayRecord* place = ArrayInUse(client.vertex, enabled & ArrayVertex);
    if (!place || client.genericMask) {
        return {};
    }
    VertexWords words = {.writeRange = WriteRange, .writeList = WriteList};
    const auto add = [&words](WordSource& source, const AttributeTable& table, const VertexArrayRecord* array,
                              const void* value) {
        source = SourceOf(array, value);
        source.convert = array ? table.types[array->type - GL_BYTE].procs[array->size] : table.current;
        source.at = words.size;
        words.size += table.words;
    };
    add(words.place, CoordinateTable<Form::Triple>, place, nullptr);
    if (content == ContentNormal || content == ContentNormalColor) {
        add(words.normal, NormalTable, ArrayInUse(client.normal, enabled & ArrayNormal), current.normal);
    }
    if (content != ContentNormal) {
        add(words.color, ColorTable, ArrayInUse(client.color, enabled & ArrayColor), &current.packedColor);
    }
    if (content == ContentTwoColors) {
        add(words.secondaryColor, ColorTable, ArrayInUse(client.secondaryColor, enabled & ArraySecondaryColor),
            &current.packedSecondaryColor);
    }
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        add(words.texCoord[unit], TableOfTexture(context->textures.kinds >> 4 * unit & 15),
            ArrayInUse(client.texCoord[unit], client.texCoordMask >> unit & 1), current.texCoord[unit]);
    }
    return words;
}
