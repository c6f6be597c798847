#include "arrays/element_table.h"

#include "glcore/glcore.h"
#include "icd/entries.h"

// ---- Reading -------------------------------------------------------------------------------------------------------

template <int N, class T> static inline void Pass(void(APIENTRY* entry)(const T*), const uint8_t* element, GLuint) {
    T values[N];
    memcpy(values, element, sizeof values);
    entry(values);
}
template <int N, class T>
static inline void Pass(void(APIENTRY* entry)(GLuint, const T*), const uint8_t* element, GLuint index) {
    T values[N];
    memcpy(values, element, sizeof values);
    entry(index, values);
}
template <int N, auto Entry> static void Take(const uint8_t* element, GLuint index) {
    Pass<N>(Entry, element, index);
}

template <int N, class T, bool Normalize> static void TakeGeneric(const uint8_t* element, GLuint index) {
    float values[4] = {0, 0, 0, 1};
    for (int i = 0; i < N; ++i) {
        const auto value = Load<T>(element + size_t(i) * sizeof(T));
        values[i] = float(Normalize ? Normalized(value) : value);
    }
    DispatchVertexAttrib4fvARB(index, values);
}

// ---- Tables --------------------------------------------------------------------------------------------------------
// Types run from GL_BYTE to GL_DOUBLE; three of them, counts of bytes, are for lists alone.

#define NO_TYPE \
    {}
#define BYTE_COUNT_TYPES \
    {}, {}, {}

#define VERTEX_ROW(s) \
    { nullptr, nullptr, Take<2, DispatchVertex2##s##v>, Take<3, DispatchVertex3##s##v>, Take<4, DispatchVertex4##s##v> }
const ElementTable VertexElements = {
    {NO_TYPE, NO_TYPE, VERTEX_ROW(s), NO_TYPE, VERTEX_ROW(i), NO_TYPE, VERTEX_ROW(f), BYTE_COUNT_TYPES, VERTEX_ROW(d)}};

#define NORMAL_ROW(s) \
    { nullptr, nullptr, nullptr, Take<3, DispatchNormal3##s##v> }
const ElementTable NormalElements = {{NORMAL_ROW(b), NO_TYPE, NORMAL_ROW(s), NO_TYPE, NORMAL_ROW(i), NO_TYPE,
                                      NORMAL_ROW(f), BYTE_COUNT_TYPES, NORMAL_ROW(d)}};

#define COLOR_ROW(s) \
    { nullptr, nullptr, nullptr, Take<3, DispatchColor3##s##v>, Take<4, DispatchColor4##s##v> }
const ElementTable ColorElements = {{COLOR_ROW(b), COLOR_ROW(ub), COLOR_ROW(s), COLOR_ROW(us), COLOR_ROW(i),
                                     COLOR_ROW(ui), COLOR_ROW(f), BYTE_COUNT_TYPES, COLOR_ROW(d)}};

#define SECONDARY_ROW(s) \
    { nullptr, nullptr, nullptr, Take<3, DispatchSecondaryColor3##s##vEXT> }
const ElementTable SecondaryColorElements = {{SECONDARY_ROW(b), SECONDARY_ROW(ub), SECONDARY_ROW(s), SECONDARY_ROW(us),
                                              SECONDARY_ROW(i), SECONDARY_ROW(ui), SECONDARY_ROW(f), BYTE_COUNT_TYPES,
                                              SECONDARY_ROW(d)}};

const ElementTable FogCoordElements = {{NO_TYPE,
                                        NO_TYPE,
                                        NO_TYPE,
                                        NO_TYPE,
                                        NO_TYPE,
                                        NO_TYPE,
                                        {nullptr, Take<1, DispatchFogCoordfvEXT>},
                                        BYTE_COUNT_TYPES,
                                        {nullptr, Take<1, DispatchFogCoorddvEXT>}}};

#define INDEX_ROW(s) \
    { nullptr, Take<1, DispatchIndex##s##v> }
const ElementTable IndexElements = {{NO_TYPE, INDEX_ROW(ub), INDEX_ROW(s), NO_TYPE, INDEX_ROW(i), NO_TYPE, INDEX_ROW(f),
                                     BYTE_COUNT_TYPES, INDEX_ROW(d)}};

#define TEX_COORD_ROW(s)                                                                             \
    {                                                                                                \
        nullptr, Take<1, DispatchMultiTexCoord1##s##vARB>, Take<2, DispatchMultiTexCoord2##s##vARB>, \
            Take<3, DispatchMultiTexCoord3##s##vARB>, Take<4, DispatchMultiTexCoord4##s##vARB>       \
    }
const ElementTable TexCoordElements = {{NO_TYPE, NO_TYPE, TEX_COORD_ROW(s), NO_TYPE, TEX_COORD_ROW(i), NO_TYPE,
                                        TEX_COORD_ROW(f), BYTE_COUNT_TYPES, TEX_COORD_ROW(d)}};

const ElementTable EdgeFlagElements = {{NO_TYPE, {nullptr, Take<1, DispatchEdgeFlagv>}}};

#define GENERIC_ROW(T)                                                                                     \
    {                                                                                                      \
        nullptr, TakeGeneric<1, T, Normalize>, TakeGeneric<2, T, Normalize>, TakeGeneric<3, T, Normalize>, \
            TakeGeneric<4, T, Normalize>                                                                   \
    }
template <bool Normalize> constexpr ElementTable GenericTable = {
    {GENERIC_ROW(GLbyte), GENERIC_ROW(GLubyte), GENERIC_ROW(GLshort), GENERIC_ROW(GLushort), GENERIC_ROW(GLint),
     GENERIC_ROW(GLuint), GENERIC_ROW(GLfloat), BYTE_COUNT_TYPES, GENERIC_ROW(GLdouble)}};
const ElementTable GenericElements = GenericTable<false>, NormalizedGenericElements = GenericTable<true>;

int ElementBytes(GLenum type, int size) {
    static constexpr uint8_t bytes[] = {1, 1, 2, 2, 4, 4, 4, 0, 0, 0, 8};
    return bytes[type - GL_BYTE] * size;
}
