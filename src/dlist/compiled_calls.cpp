// The entries while a list is compiled. A call whose arguments say it all is recorded as it stands; those that lead to
// more than a few values follow in a file of their own, and replace the ones here.
#include <algorithm>
#include <string_view>

#include "dlist/records.h"
#include "icd/entries.h"
#include "icd/icd.h"

// ---- What pointers lead to -----------------------------------------------------------------------------------------

int ValuesOfParameter(GLenum name) {
    switch (name) {
        case GL_AMBIENT:
        case GL_DIFFUSE:
        case GL_SPECULAR:
        case GL_EMISSION:
        case GL_AMBIENT_AND_DIFFUSE:
        case GL_POSITION:
        case GL_LIGHT_MODEL_AMBIENT:
        case GL_FOG_COLOR:
        case GL_TEXTURE_ENV_COLOR:
        case GL_TEXTURE_BORDER_COLOR:
        case GL_OBJECT_PLANE:
        case GL_EYE_PLANE: return 4;
        case GL_COLOR_INDEXES:
        case GL_SPOT_DIRECTION:
        case GL_POINT_DISTANCE_ATTENUATION: return 3;
        default: return 1;
    }
}

// By the name of the entry: glColor3fv takes 3. 0 where it doesn't say.
static constexpr int ValuesOfEntry(std::string_view name) {
    if (name.find("Matrix") != name.npos) {
        return 16;
    }
    if (name == "ClipPlane") {
        return 4;
    }
    const size_t digit = name.find_last_of("1234");
    return digit == name.npos ? 0 : name[digit] - '0';
}

// How many values a call's pointer leads to; `said` is what its name says.
template <class T> static int CountValues(int said, const T*) {
    return said ? said : 1;
}
static int CountValues(int said, GLenum parameter) {
    return said ? said : ValuesOfParameter(parameter);
}
template <class T> static int CountValues(int said, GLenum first, const T*) {
    return CountValues(said, first);
}
template <class T> static int CountValues(int said, GLenum, GLenum parameter, const T*) {
    return CountValues(said, parameter);
}
// Compressed images say their size before they come.
template <class... Args> static int CountValues(int, Args... arguments) {
    if constexpr (sizeof...(Args) > 3) {
        const auto all = std::tuple(arguments...);
        if constexpr (std::is_same_v<std::tuple_element_t<sizeof...(Args) - 1, decltype(all)>, const void* const>) {
            return std::max(int(std::get<sizeof...(Args) - 2>(all)), 0);
        }
    }
    return 0;
}

// ---- Vertices ------------------------------------------------------------------------------------------------------

constexpr uint32_t GivesNamedTexCoord = GivesTexCoord0 | GivesTexCoord1;  // by the call's first argument

// What an entry gives a vertex, by its name. The others, as those with more coordinates, stay calls.
static constexpr uint32_t PartsOfEntry(std::string_view name) {
    constexpr struct {
        std::string_view start;
        uint32_t parts;
    } table[] = {
        {"Vertex2", GivesVertex},
        {"Vertex3", GivesVertex},
        {"Normal3", GivesNormal},
        {"Color3ub", GivesColor},
        {"Color4ub", GivesColor},
        {"Color3", GivesColor | GivesFloatColor},
        {"Color4", GivesColor | GivesFloatColor},
        {"TexCoord1", GivesTexCoord0},
        {"TexCoord2", GivesTexCoord0},
    };
    for (const auto& row : table) {
        if (name.starts_with(row.start)) {
            return row.parts;
        }
    }
    const bool multi = name.starts_with("MultiTexCoord1") || name.starts_with("MultiTexCoord2");
    return multi && name.ends_with("ARB") ? GivesNamedTexCoord
           : name == "Begin"              ? BeginsPrimitive
           : name == "End"                ? EndsPrimitive
                                          : 0;
}

template <class... Args> static uint32_t PartOfUnit(const GLContext* context, GLenum texture, Args...) {
    const uint32_t unit = texture - GL_TEXTURE0;
    return unit < 2 && int(unit) < context->textureUnits ? GivesTexCoord0 << unit : 0;
}

// ---- Recording -----------------------------------------------------------------------------------------------------

// The arguments of a recorded call: its pointer leads to the copy.
template <class T> static T Resolve(T value, const void*) {
    return value;
}
template <class T> static const T* Resolve(const T*, const void* data) {
    return static_cast<const T*>(data);
}

template <auto Entry> struct PlayEntry {
    template <class... Args>
    void operator()(GLContext* context, [[maybe_unused]] const void* data, Args... arguments) const {
        (ExecuteTable(context).*Entry)(Resolve(arguments, data)...);
    }
};

template <auto Entry, uint32_t Parts, int Values, class... Args> static void Record(Args... arguments) {
    GLContext* context = GetCurrentContext();
    const void* data = nullptr;
    size_t valueSize = 0;
    (
        [&] {
            if constexpr (std::is_pointer_v<Args>) {
                using Value = std::remove_cv_t<std::remove_pointer_t<Args>>;
                data = arguments;
                valueSize = sizeof(std::conditional_t<std::is_void_v<Value>, char, Value>);
            }
        }(),
        ...);
    const size_t bytes = data ? valueSize * size_t(CountValues(Values, arguments...)) : 0;
    uint32_t parts = Parts;
    if constexpr (Parts == GivesNamedTexCoord) {
        parts = PartOfUnit(context, arguments...);
    } else if constexpr (Parts == BeginsPrimitive) {
        parts = PartsOfBegin(arguments...);
    }
    RecordPart(
        context, uint16_t(parts), bytes, [=](void* copy) { memcpy(copy, data, bytes); }, PlayEntry<Entry>{},
        arguments...);
}

#define ENTRY(slot, result, Name, parameters, arguments)                                                            \
    __attribute__((weak)) result APIENTRY Compile##Name parameters {                                                \
        [](auto... a) { Record<&DispatchTable::Name, PartsOfEntry(#Name), ValuesOfEntry(#Name)>(a...); } arguments; \
        return result();                                                                                            \
    }
#define IMMEDIATE(slot, result, Name, parameters, arguments)
#include "icd/gl_entries.inc"
#undef ENTRY
