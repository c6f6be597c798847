// The calls that draw from arrays.
#include <algorithm>

#include "arrays/bright_colors.h"
#include "arrays/converted_vertices.h"
#include "arrays/direct_draws.h"
#include "arrays/elements.h"
#include "arrays/record_draws.h"
#include "dlist/dlist.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/entries.h"

// ---- One element after the other -----------------------------------------------------------------------------------

static inline void EmitElement(const ArrayState& arrays, uint32_t element) {
    for (int i = 0; i < arrays.activeCount; ++i) {
        const ActiveArray& array = arrays.active[i];
        array.emit(array.At(element), array.index);
    }
}

// Without vertices only the last element leaves anything behind: the current attributes.
template <class Elements> static void EmitElements(const ArrayState& arrays, const Elements& elements) {
    for (GLsizei i = arrays.drawsVertices ? 0 : std::max(elements.count - 1, 0); i < elements.count; ++i) {
        EmitElement(arrays, elements[i]);
    }
}

void APIENTRY ExecArrayElement(GLint i) {
    GLContext* context = GetCurrentContext();
    if (context->validation.beginState != InsideBegin) {
        ValidatePending(context);
    }
    EmitElement(context->arrays, uint32_t(i));
}

// ---- Checks --------------------------------------------------------------------------------------------------------

// Whether `count` things from an address on lie inside the address space; no array of an application goes beyond.
static bool Exist(const void* address, uint32_t count, int32_t bytes) {
    return reinterpret_cast<uintptr_t>(address) + uint64_t(count) * uint32_t(bytes) <= UINTPTR_MAX;
}

static bool Exist(const ArrayState& arrays, const ElementRange& elements) {
    return std::all_of(arrays.active, arrays.active + arrays.activeCount, [&](const ActiveArray& array) {
        return Exist(array.pointer, elements.first + uint32_t(elements.count) - 1, array.stride);
    });
}
template <class Index> static bool Exist(const ArrayState&, const ElementList<Index>& elements) {
    return elements.indices && Exist(elements.indices, uint32_t(elements.count), sizeof(Index));
}

// The context for a draw; null, with the error recorded, where the API refuses it.
static GLContext* BeginArrayDraw(GLenum mode, GLint first, GLsizei count) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return nullptr;
    }
    if (first < 0 || count < 0 || mode > GL_POLYGON) {
        SetGLError(first < 0 || count < 0 ? GL_INVALID_VALUE : GL_INVALID_ENUM);
        return nullptr;
    }
    return context;
}

// ---- glDrawArrays and glDrawElements -------------------------------------------------------------------------------

// Whether the fourth number of some element isn't `one`.
template <class T, class Elements>
static bool HaveOther(T one, const VertexArrayRecord& array, const Elements& elements) {
    const ActiveArray source = {array.pointer, array.stride};
    for (GLsizei i = 0; i < elements.count; ++i) {
        if (Load<T>(source.At(elements[i]) + 3 * sizeof(T)) != one) {
            return true;
        }
    }
    return false;
}
// Whether some place has a w, or some texture coordinates a q, other than 1.
template <class Elements> static bool HaveOtherW(const VertexArrayRecord& array, const Elements& elements) {
    switch (array.type) {
        case GL_SHORT: return HaveOther<GLshort>(1, array, elements);
        case GL_INT: return HaveOther<uint32_t>(1, array, elements);
        case GL_DOUBLE: return HaveOther<GLdouble>(1, array, elements);
        default: return HaveOther<uint32_t>(FloatBits(1), array, elements);  // cheaper than floats
    }
}

// Has those textures projected whose coordinates in this draw need it. Where nothing shows it, they stay so for some
// vertices more: a change costs as much as those do.
template <class Elements> static void FollowTextureQ(GLContext* context, const Elements& elements) {
    constexpr GLsizei patience = 100;
    ArrayState& arrays = context->arrays;
    const uint32_t units = arrays.unitsWithQ & context->textures.texturedUnits, former = arrays.projectedUnits;
    uint32_t projected = former & ~units;
    for (int unit = 0; units >> unit; ++unit) {
        if (units >> unit & 1 && HaveOtherW(arrays.client.texCoord[unit], elements)) {
            projected |= 1u << unit;
        }
    }
    if (projected == former) {
        arrays.verticesWithoutQ = 0;
        return;
    }
    const bool shows = context->state.enable.bits & EnableFog || ProcessorDrawsSome(context);
    arrays.verticesWithoutQ += std::min(elements.count, patience);
    if (!shows && arrays.verticesWithoutQ < patience) {
        projected |= former;
    }
    if (projected != former) {
        arrays.projectedUnits = projected;
        arrays.verticesWithoutQ = 0;
        MarkDirty(context, DIRTY_TEXTURE);
        ValidatePending(context);
    }
}

// What vertices from arrays may need: materials don't change between them, and each draw follows their q.
static uint32_t PossibleNeeds(const ArrayState& arrays) {
    return (arrays.placesHaveW ? NeedPlaceW : 0u) | (arrays.colorsAreFloats ? NeedBrightColors : 0u) |
           (arrays.client.enabledMask & ArrayEdgeFlag ? NeedHiddenEdges : 0u);
}

// False when the state or an array needs more than copies.
template <class Elements> static bool DrawDirectly(GLContext* context, GLenum mode, const Elements& elements) {
    if (!context->hw.copiesAttribs || Config.disableFastCopy || !CurrentWords(context).writeRange) {
        return false;
    }
    constexpr GLsizei shortDraw = 12;  // for which indices cost more than some vertices that are written again
    const VertexWords& words = CurrentWords(context);
    const bool takesIndices = context->hw.directAllowed;
    if (takesIndices && DrawLockedElements(context, mode, words, elements)) {
        return true;
    }
    if (takesIndices && SharesVertices(mode) && elements.count > shortDraw) {
        DispatchBegin(mode);
        FillDirectBatch(context, words, elements);
        DispatchEnd();
    } else {
        WritePackets(context, mode, words, elements);
    }
    return true;
}

// Draws go the first road that takes their arrays: numbers of vertices that lie converted, vertices as the chip reads
// them, records that the driver works on, or the entry points, one element after the other.
struct Exec {
    template <class Elements> void operator()(GLContext* context, GLenum mode, const Elements& elements) const {
        if (elements.count == 0 || context->appPatchFlags & PatchSkipArrays) {
            return;
        }
        ValidateForMode(context, mode);
        const ArrayState& arrays = context->arrays;
        if (!Exist(arrays, elements)) {
            return;
        }
        if (context->hw.recent.needs && ForgetPrimitiveNeeds(context, elements.count, PossibleNeeds(arrays))) {
            ValidatePending(context);
        }
        if (arrays.unitsWithQ && !(context->state.enable.bits & EnableVertexProgram)) {
            FollowTextureQ(context, elements);
        }
        if (arrays.placesHaveW && PlaceWMatters(context) && HaveOtherW(arrays.client.vertex, elements)) {
            NotePlaceW(context);
            ValidatePending(context);
        }
        const OwnColors ownColors(context);
        if (mode == GL_TRIANGLES && arrays.converted && DrawConvertedTriangles(context, elements)) {
            return;
        }
        // Converted vertices have none.
        if (!context->hw.softwareTnl && HaveBrightColors(context, elements)) {
            NotePrimitiveNeed(context, NeedBrightColors);
            ValidatePending(context);
        }
        if (DrawDirectly(context, mode, elements)) {
            return;
        }
        DispatchBegin(mode);
        if (Config.disableFastCopy || !FillRecords(context, elements)) {
            EmitElements(arrays, elements);
        }
        DispatchEnd();
    }
};

// The list records the calls that an application would make with glArrayElement.
struct Compile {
    template <class Elements> void operator()(GLContext* context, GLenum mode, const Elements& elements) const {
        ValidatePending(context);
        if (elements.count == 0 || Exist(context->arrays, elements)) {
            BeginRecordedDraw(context, mode);
            EmitElements(context->arrays, elements);
            DispatchEnd();
        }
    }
};

template <class Draw> static void DrawArrays(GLenum mode, GLint first, GLsizei count, Draw draw) {
    if (GLContext* context = BeginArrayDraw(mode, first, count)) {
        draw(context, mode, ElementRange{count, uint32_t(first)});
    }
}

template <class Draw>
static void DrawElements(GLenum mode, GLsizei count, GLenum type, const void* indices, Draw draw) {
    GLContext* context = BeginArrayDraw(mode, 0, count);
    if (!context) {
        return;
    }
    switch (type) {
        case GL_UNSIGNED_BYTE: return draw(context, mode, ElementList<GLubyte>{count, indices});
        case GL_UNSIGNED_SHORT: return draw(context, mode, ElementList<GLushort>{count, indices});
        case GL_UNSIGNED_INT: return draw(context, mode, ElementList<GLuint>{count, indices});
        default: SetGLError(GL_INVALID_ENUM);
    }
}

template <class Draw> static void DrawRangeElements(GLenum mode, GLuint start, GLuint end, GLsizei count, GLenum type,
                                                    const void* indices, Draw draw) {
    if (end < start) {
        return SetGLError(GL_INVALID_VALUE);
    }
    DrawElements(mode, count, type, indices, draw);
}

#define DRAW_ENTRIES(Way)                                                                                      \
    void APIENTRY Way##DrawArrays(GLenum mode, GLint first, GLsizei count) {                                   \
        DrawArrays(mode, first, count, Way{});                                                                 \
    }                                                                                                          \
    void APIENTRY Way##DrawArraysEXT(GLenum mode, GLint first, GLsizei count) {                                \
        DrawArrays(mode, first, count, Way{});                                                                 \
    }                                                                                                          \
    void APIENTRY Way##DrawElements(GLenum mode, GLsizei count, GLenum type, const void* indices) {            \
        DrawElements(mode, count, type, indices, Way{});                                                       \
    }                                                                                                          \
    void APIENTRY Way##DrawRangeElementsEXT(GLenum mode, GLuint start, GLuint end, GLsizei count, GLenum type, \
                                            const void* indices) {                                             \
        DrawRangeElements(mode, start, end, count, type, indices, Way{});                                      \
    }
DRAW_ENTRIES(Exec)
DRAW_ENTRIES(Compile)

void APIENTRY ExecArrayElementEXT(GLint i) {
    ExecArrayElement(i);
}
void APIENTRY CompileArrayElement(GLint i) {
    ExecArrayElement(i);
}
void APIENTRY CompileArrayElementEXT(GLint i) {
    ExecArrayElement(i);
}

// ---- Several draws at once -----------------------------------------------------------------------------------------

template <class Draw>
static void DrawEach(GLenum mode, const GLsizei* count, const void* starts, GLsizei primcount, Draw draw) {
    if (mode > GL_POLYGON) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (primcount < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    for (GLsizei i = 0; count && starts && i < primcount; ++i) {
        if (count[i] > 0) {
            draw(i);
        }
    }
}

void APIENTRY ExecMultiDrawArraysEXT(GLenum mode, const GLint* first, const GLsizei* count, GLsizei primcount) {
    DrawEach(mode, count, first, primcount, [=](GLsizei i) { DispatchDrawArrays(mode, first[i], count[i]); });
}
void APIENTRY ExecMultiDrawElementsEXT(GLenum mode, const GLsizei* count, GLenum type, const void* const* indices,
                                       GLsizei primcount) {
    DrawEach(mode, count, indices, primcount,
             [=](GLsizei i) { DispatchDrawElements(mode, count[i], type, indices[i]); });
}
