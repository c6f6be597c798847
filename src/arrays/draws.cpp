// The calls that draw from arrays.
#include <algorithm>

#include "arrays/converted_vertices.h"
#include "arrays/direct_draws.h"
#include "arrays/elements.h"
#include "arrays/record_arrays.h"
#include "dlist/dlist.h"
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

// ---- Records for the driver's transform ----------------------------------------------------------------------------

static bool GathersRecords(const GLContext* context) {
    return context->geometry.batch.form == BatchForm::Records &&
           DriverTransforms(context, ClassOfMode(context->geometry.mode));
}

static void FetchElements(const GLContext* context, const RecordArrays& arrays, const uint32_t* elements,
                          const NewRecords& records) {
    for (int i = 0; i < arrays.count; ++i) {
        arrays.list[i].fetch(context, arrays.list[i], elements, records.count, records.first);
    }
}

// Some triangles of an element list, with each element once.
struct SharedElements {
    uint32_t elements[TransformBatchSize];
    uint8_t corners[6 * TransformBatchSize];
    int count = 0, cornerCount = 0;

    template <class Elements> SharedElements(const Elements& list, int first) {
        uint8_t numbers[256] = {};  // by the low bits of an element: the last one that had them
        for (int i = first; i + 2 < list.count && count + 3 <= TransformBatchSize && cornerCount < int(sizeof corners);
             i += 3) {
            uint8_t* triangle = corners + cornerCount;
            for (int corner = 0; corner < 3; ++corner) {
                const uint32_t element = list[i + corner];
                uint8_t& number = numbers[element % sizeof numbers];
                if (number >= count || elements[number] != element) {
                    number = Add(element);
                }
                triangle[corner] = number;
            }
            // One that is two corners of a triangle is two vertices: each begins a side.
            if (triangle[1] == triangle[0]) {
                triangle[1] = Add(list[i + 1]);
            }
            if (triangle[2] == triangle[0] || triangle[2] == triangle[1]) {
                triangle[2] = Add(list[i + 2]);
            }
            cornerCount += 3;
        }
    }

private:
    uint8_t Add(uint32_t element) {
        elements[count] = element;
        return uint8_t(count++);
    }
};

// Transforms vertices that triangles share once. Answers how many elements it drew: from there on they share none.
template <class Elements>
static int DrawSharedElements(GLContext* context, const RecordArrays& arrays, const Elements& elements) {
    int done = 0;
    while (done < elements.count) {
        const SharedElements shared(elements, done);
        if (shared.count == shared.cornerCount) {
            break;
        }
        const NewRecords records = AddRecords(context, shared.count);
        FetchElements(context, arrays, shared.elements, records);
        if (!BuffersAreStale(context)) {
            RenderSharedTriangles(context, records.first, records.count, {shared.corners, shared.cornerCount});
        }
        context->geometry.batch.count = 0;
        done += shared.cornerCount;
    }
    return done;
}

// The records of vertices that the driver transforms take the arrays as they are. False when some array needs more.
template <class Elements> static bool FillRecords(GLContext* context, const Elements& elements) {
    const RecordArrays arrays = GathersRecords(context) ? FindRecordArrays(context) : RecordArrays{};
    if (!arrays.count) {
        return false;
    }
    int done = 0;
    if constexpr (!std::is_same_v<Elements, ElementRange>) {
        done = context->geometry.mode == GL_TRIANGLES ? DrawSharedElements(context, arrays, elements) : 0;
    }
    while (done < elements.count) {
        const NewRecords records = AddRecords(context, elements.count - done);
        uint32_t run[TransformBatchSize];
        for (int i = 0; i < records.count; ++i) {
            run[i] = elements[done + i];
        }
        FetchElements(context, arrays, run, records);
        done += records.count;
    }
    if (context->state.enable.bits & EnableLighting) {
        context->geometry.batch.colorChanged = true;  // glEnd gives materials that followed an array the current colour
    }
    return true;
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

// False when the state or an array needs more than copies.
template <class Elements> static bool DrawDirectly(GLContext* context, GLenum mode, const Elements& elements) {
    const VertexWords words = context->hw.copiesAttribs ? FindVertexWords(context) : VertexWords{};
    if (words.writeRange) {
        DrawWords(context, mode, words, elements);
    }
    return words.writeRange;
}

// Short runs of no more than places and colours: what follows would cost them more than all else.
static bool DrawPlainVertices(GLContext* context, const PackedVertices& vertices, int count) {
    ImmediateBatch& batch = context->geometry.batch;
    uint32_t* out = batch.cursor;
    if (batch.form != BatchForm::DirectPlain || out >= batch.writeLimit || batch.writeLimit - out <= count * 4) {
        return false;
    }
    const uint32_t* vertex = vertices.first;
    const uint32_t* color = vertices.color ? vertex + vertices.color : &context->state.current.packedColor;
    const uint32_t colorStep = vertices.color ? vertices.words : 0;
    for (int i = 0; i < count; ++i) {
        memcpy(out, vertex, 12);
        out[3] = *color;
        vertex += vertices.words;
        color += colorStep;
        out += 4;
    }
    batch.cursor = out;
    batch.count += count;
    return true;
}

static bool FillRecordsPacked(GLContext* context, const PackedVertices& vertices, int count) {
    if (!GathersRecords(context) || !RecordsTakeAttribs(context)) {
        return false;
    }
    for (int done = 0; done < count;) {
        const NewRecords records = AddRecords(context, count - done);
        FetchPacked(context, vertices, done, records.count, records.first);
        done += records.count;
    }
    return true;
}

bool DrawPackedVertices(GLContext* context, const PackedVertices& vertices, int count, bool alone) {
    if (DrawPlainVertices(context, vertices, count) || FillRecordsPacked(context, vertices, count)) {
        return true;
    }
    const ImmediateBatch& batch = context->geometry.batch;
    const bool takesWords =
        batch.form >= BatchForm::Direct || (batch.form == BatchForm::Records && alone && batch.count == 0);
    VertexWords words;
    if (!takesWords || !context->hw.copiesAttribs || !FindPackedWords(context, vertices, &words)) {
        return false;
    }
    DrawWords(context, context->geometry.mode, words, ElementRange{count, 0});
    return true;
}

// Draws go the first road that takes their arrays: numbers of vertices that lie converted, vertices as the chip reads
// them, records for the driver's own transform, or the entry points, one element after the other.
struct Exec {
    template <class Elements> void operator()(GLContext* context, GLenum mode, const Elements& elements) const {
        if (elements.count == 0 || context->appPatchFlags & PatchSkipArrays) {
            return;
        }
        ValidatePending(context);
        const ArrayState& arrays = context->arrays;
        if (!Exist(arrays, elements) ||
            (mode == GL_TRIANGLES && arrays.converted && DrawConvertedTriangles(context, elements))) {
            return;
        }
        DispatchBegin(mode);
        if (Config.disableFastCopy || (!DrawDirectly(context, mode, elements) && !FillRecords(context, elements))) {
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
