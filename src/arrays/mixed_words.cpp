// Vertices whose arrays have types and sizes that can't be copied: each attribute is converted on its way.
#include "arrays/vertex_words.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwemit/hwemit.h"

// ---- Converting ----------------------------------------------------------------------------------------------------

namespace {

enum class Form { Pair, Triple, PairWithQ, Normal, Color };  // what reaches the chip

template <class T, Form Kind> uint32_t* Convert(const uint8_t* element, int size, uint32_t* out) {
    float values[4] = {0, 0, 0, 1};
    for (int i = 0; i < size; ++i) {
        const T value = Load<T>(element + size_t(i) * sizeof(T));
        if constexpr (Kind == Form::Normal || Kind == Form::Color) {
            values[i] = float(Normalized(value));
        } else {
            values[i] = float(value);
        }
    }
    if constexpr (Kind == Form::Color) {
        *out = size == 3 ? PackColorRGB(values) : PackColorRGBA(values);
        return out + 1;
    }
    if constexpr (Kind == Form::PairWithQ) {
        values[2] = values[3];
    }
    constexpr int words = Kind == Form::Pair ? 2 : 3;
    memcpy(out, values, words * 4);
    return out + words;
}

uint32_t* CopyWord(const uint8_t* element, int, uint32_t* out) {
    *out = Load<uint32_t>(element);
    return out + 1;
}

template <Form Kind> ConvertProc FindConvertProc(GLenum type) {
    switch (type) {
        case GL_BYTE: return Convert<GLbyte, Kind>;
        case GL_UNSIGNED_BYTE: return Convert<GLubyte, Kind>;
        case GL_SHORT: return Convert<GLshort, Kind>;
        case GL_UNSIGNED_SHORT: return Convert<GLushort, Kind>;
        case GL_INT: return Convert<GLint, Kind>;
        case GL_UNSIGNED_INT: return Convert<GLuint, Kind>;
        case GL_DOUBLE: return Convert<GLdouble, Kind>;
        default: return Convert<GLfloat, Kind>;
    }
}

inline uint32_t* WriteAttribute(const WordSource& source, uint32_t element, uint32_t* out) {
    const auto* first = static_cast<const uint8_t*>(source.pointer);
    return source.convert ? source.convert(first + element * source.stride, source.size, out) : out;
}

uint32_t* WriteElement(const VertexWords& words, uint32_t element, uint32_t* out) {
    out = WriteAttribute(words.place, element, out);
    out = WriteAttribute(words.normal, element, out);
    out = WriteAttribute(words.color, element, out);
    out = WriteAttribute(words.secondaryColor, element, out);
    for (const WordSource& set : words.texCoord) {
        out = WriteAttribute(set, element, out);
    }
    return out;
}

uint32_t* WriteRange(const VertexWords& words, uint32_t first, int count, uint32_t* out) {
    for (int i = 0; i < count; ++i) {
        out = WriteElement(words, first + uint32_t(i), out);
    }
    return out;
}

uint32_t* WriteList(const VertexWords& words, const uint32_t* elements, int count, uint32_t* out) {
    for (int i = 0; i < count; ++i) {
        out = WriteElement(words, elements[i], out);
    }
    return out;
}

// ---- Choice --------------------------------------------------------------------------------------------------------

template <Form Kind> WordSource Converted(const VertexArrayRecord* array, const float* current) {
    WordSource source = SourceOf(array, current);
    source.convert = FindConvertProc<Kind>(array ? array->type : GL_FLOAT);
    source.size = array ? array->size : 4;
    return source;
}

WordSource ConvertedColor(const VertexArrayRecord* array, const uint32_t* current) {
    return array ? Converted<Form::Color>(array, nullptr) : WordSource{current, 0, CopyWord, 1};
}

WordSource ConvertedTexCoord(uint32_t kind, const VertexArrayRecord* array, const float* current) {
    switch (ThirdCoordinate(kind)) {
        case 2: return Converted<Form::Triple>(array, current);
        case 3: return Converted<Form::PairWithQ>(array, current);
        default: return Converted<Form::Pair>(array, current);
    }
}

}  // namespace

VertexWords FindMixedWords(const GLContext* context) {
    const ClientArrayState& client = context->arrays.client;
    const CurrentAttribs& current = context->state.current;
    const HwVertexContent content = HwContentOf(context);
    const VertexArrayRecord* place = ArrayInUse(client.vertex, client.enabledMask & ArrayVertex);
    if (!place || place->size == 4 || client.genericMask) {
        return {};
    }
    VertexWords words = {.writeRange = WriteRange, .writeList = WriteList};
    words.place = Converted<Form::Triple>(place, nullptr);
    if (content == ContentNormal || content == ContentNormalColor) {
        words.normal =
            Converted<Form::Normal>(ArrayInUse(client.normal, client.enabledMask & ArrayNormal), current.normal);
    }
    if (content != ContentNormal) {
        words.color = ConvertedColor(ArrayInUse(client.color, client.enabledMask & ArrayColor), &current.packedColor);
    }
    if (content == ContentTwoColors) {
        words.secondaryColor = ConvertedColor(
            ArrayInUse(client.secondaryColor, client.enabledMask & ArraySecondaryColor), &current.packedSecondaryColor);
    }
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        words.texCoord[unit] = ConvertedTexCoord(context->textures.kinds >> 4 * unit & 15,
                                                 ArrayInUse(client.texCoord[unit], client.texCoordMask >> unit & 1),
                                                 current.texCoord[unit]);
    }
    return words;
}
