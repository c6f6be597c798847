#include "arrays/record_draws.h"

#include <emmintrin.h>

#include <algorithm>
#include <numeric>

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"

// ---- Reading -------------------------------------------------------------------------------------------------------

enum class Use { Place, Normal, Color, TrackedColor, PackedColor, SecondaryColor, PackedSecondary, FogCoord, TexCoord };

// A copy of all four at once would have to wait until each of them was stored.
static inline void StoreFour(float to[4], const float values[4]) {
    _mm_storeu_ps(to, _mm_setr_ps(values[0], values[1], values[2], values[3]));
}

template <Use Kind>
static inline void Store(const GLContext* context, const float values[4], int unit, Vertex* record) {
    if constexpr (Kind == Use::Place) {
        StoreFour(record->object, values);
    } else if constexpr (Kind == Use::Normal) {
        StoreFour(record->normal, values);
    } else if constexpr (Kind == Use::FogCoord) {
        record->fogCoord = values[0];
    } else if constexpr (Kind == Use::TrackedColor) {
        StoreFour(record->generic[GenericColor], values);
    } else if constexpr (Kind == Use::TexCoord) {
        StoreFour(record->texCoord[unit], values);
    } else if constexpr (Kind == Use::PackedColor) {
        record->packedColor = PackColorRGBA(values);
    } else if constexpr (Kind == Use::PackedSecondary) {
        record->packedSecondary = PackColorRGBA(values);
    } else {
        float* color = Kind == Use::Color ? record->frontColor : record->frontSecondary;
        for (int i = 0; i < 4; ++i) {
            color[i] = std::min(std::max(values[i], 0.0f), 1.0f) * context->colorScales.scale[i];
        }
    }
}

template <Use Kind, class T, int N> static void Fetch(const GLContext* context, const RecordArray& source,
                                                      const uint32_t* elements, int count, Vertex* records) {
    constexpr bool normalized = Kind != Use::Place && Kind != Use::FogCoord && Kind != Use::TexCoord;
    constexpr bool secondary = Kind == Use::SecondaryColor || Kind == Use::PackedSecondary;
    const auto pointer = reinterpret_cast<uintptr_t>(source.array->pointer);
    const auto stride = uint32_t(source.array->stride);
    for (int i = 0; i < count; ++i) {
        const uintptr_t element = pointer + elements[i] * stride;
        float values[4] = {0, 0, 0, secondary ? 0.0f : 1.0f};
        for (int j = 0; j < N; ++j) {
            const auto value = Load<T>(reinterpret_cast<const void*>(element + size_t(j) * sizeof(T)));
            values[j] = float(normalized ? Normalized(value) : value);
        }
        Store<Kind>(context, values, source.unit, records + i);
    }
}

// ---- Choice --------------------------------------------------------------------------------------------------------

template <Use Kind, class T> static constexpr RecordArray::FetchProc Sizes[5] = {
    nullptr, Fetch<Kind, T, 1>, Fetch<Kind, T, 2>, Fetch<Kind, T, 3>, Fetch<Kind, T, 4>};
// [type - GL_BYTE]; three types are for lists alone.
template <Use Kind> static constexpr const RecordArray::FetchProc* Types[] = {Sizes<Kind, GLbyte>,
                                                                              Sizes<Kind, GLubyte>,
                                                                              Sizes<Kind, GLshort>,
                                                                              Sizes<Kind, GLushort>,
                                                                              Sizes<Kind, GLint>,
                                                                              Sizes<Kind, GLuint>,
                                                                              Sizes<Kind, GLfloat>,
                                                                              nullptr,
                                                                              nullptr,
                                                                              nullptr,
                                                                              Sizes<Kind, GLdouble>};

template <Use Kind> static void Add(RecordArrays& arrays, const VertexArrayRecord& array, bool enabled, int unit = 0) {
    if (enabled && array.pointer) {
        arrays.list[arrays.count++] = {&array, unit, Types<Kind>[array.type - GL_BYTE][array.size]};
    }
}

static bool ChipTransforms(const GLContext* context) {
    return !DriverTransforms(context, ClassOfMode(context->geometry.mode));
}

static bool TakesRecords(const GLContext* context) {
    return context->geometry.batch.form == BatchForm::Records && !(context->state.enable.bits & EnableVertexProgram) &&
           context->visual.rgba;
}

RecordArrays FindRecordArrays(const GLContext* context) {
    const ClientArrayState& client = context->arrays.client;
    const uint32_t enabled = client.enabledMask, state = context->state.enable.bits;
    const bool lighting = LightingOn(context);
    if (!TakesRecords(context) || !client.vertex.pointer || !(enabled & ArrayVertex) || client.genericMask ||
        enabled & ArrayEdgeFlag) {
        return {};
    }
    RecordArrays arrays = {};
    Add<Use::Place>(arrays, client.vertex, true);
    Add<Use::Normal>(arrays, client.normal, enabled & ArrayNormal);
    const bool colored = enabled & ArrayColor && (!lighting || state & EnableColorMaterial),
               highlighted = enabled & ArraySecondaryColor && state & EnableColorSum;
    Add<Use::Color>(arrays, client.color, colored && !lighting);
    Add<Use::TrackedColor>(arrays, client.color, colored && lighting);
    Add<Use::SecondaryColor>(arrays, client.secondaryColor, highlighted);
    if (ChipTransforms(context)) {  // it takes colours packed; the driver may take over in the middle
        Add<Use::PackedColor>(arrays, client.color, colored);
        Add<Use::PackedSecondary>(arrays, client.secondaryColor, highlighted);
    }
    Add<Use::FogCoord>(arrays, client.fogCoord, enabled & ArrayFogCoord);
    for (int unit = 0; unit < RecordTexCoordCount(context); ++unit) {
        Add<Use::TexCoord>(arrays, client.texCoord[unit], client.texCoordMask >> unit & 1, unit);
    }
    return arrays;
}

void FetchElements(const GLContext* context, const RecordArrays& arrays, const uint32_t* elements,
                   const NewRecords& records) {
    for (int i = 0; i < arrays.count; ++i) {
        arrays.list[i].fetch(context, arrays.list[i], elements, records.count, records.first);
    }
}

// ---- Packed vertices -----------------------------------------------------------------------------------------------

static void FetchColor(const GLContext* context, const PackedVertices& vertices, const uint32_t* vertex,
                       Vertex* record) {
    const bool lit = LightingOn(context);
    record->packedColor = vertex[vertices.color];
    if (!lit && ChipTransforms(context)) {
        return;
    }
    float color[4];
    if (vertices.floatColor) {
        memcpy(color, vertex + vertices.floatColor, sizeof color);
    } else {
        const uint32_t packed = vertex[vertices.color];
        for (int i = 0; i < 4; ++i) {
            color[i] = float(Normalized(GLubyte(packed >> (i < 3 ? 16 - 8 * i : 24))));
        }
    }
    lit ? Store<Use::TrackedColor>(context, color, 0, record) : Store<Use::Color>(context, color, 0, record);
}

static void FetchPacked(const GLContext* context, const PackedVertices& vertices, const uint32_t* elements,
                        const NewRecords& records) {
    const bool tracked = context->state.enable.bits & EnableColorMaterial;
    const bool colored = vertices.color && (!LightingOn(context) || tracked);
    for (int i = 0; i < records.count; ++i) {
        const uint32_t* vertex = vertices.first + elements[i] * vertices.words;
        Vertex* record = records.first + i;
        memcpy(record->object, vertex, 12);
        if (vertices.normal) {
            memcpy(record->normal, vertex + vertices.normal, 12);
        }
        if (colored) {
            FetchColor(context, vertices, vertex, record);
        }
        for (int unit = 0; unit < 2; ++unit) {
            if (vertices.texCoord[unit]) {
                float coordinates[4] = {0, 0, 0, 1};
                memcpy(coordinates, vertex + vertices.texCoord[unit], 8);
                Store<Use::TexCoord>(context, coordinates, unit, record);
            }
        }
    }
}

namespace {

struct PackedElements {
    const uint16_t* repeats;
    int count;

    uint32_t operator[](int i) const { return uint32_t(i - repeats[i]); }
};

}  // namespace

bool FillRecordsPacked(GLContext* context, const PackedVertices& vertices, int count) {
    if (!TakesRecords(context)) {
        return false;
    }
    const auto fetch = [&](const uint32_t* elements, const NewRecords& records) {
        FetchPacked(context, vertices, elements, records);
    };
    const bool shared = vertices.repeats && context->geometry.batch.count == 0;
    int done = shared ? DrawSharedElements(context, PackedElements{vertices.repeats, count}, fetch) : 0;
    while (done < count) {
        const NewRecords records = AddRecords(context, count - done);
        uint32_t run[TransformBatchSize];
        std::iota(run, run + records.count, uint32_t(done));
        fetch(run, records);
        done += records.count;
    }
    return true;
}
