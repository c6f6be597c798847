// The calls that say where arrays lie, and what validation makes of them.
#include <utility>

#include "arrays/arrays.h"
#include "arrays/converted_vertices.h"
#include "arrays/element_table.h"
#include "arrays/placed_elements.h"
#include "glcore/glcore.h"
#include "icd/entries.h"

// ---- Pointer calls -------------------------------------------------------------------------------------------------

struct SizeRange {
    int least, most;
};

// Stores an array; false, with the error recorded, where the API refuses it.
static bool SetArray(GLContext* context, VertexArrayRecord& array, const ElementTable& table, SizeRange sizes, int size,
                     GLenum type, GLsizei stride, const void* pointer) {
    if (stride < 0 || size < sizes.least || size > sizes.most) {
        SetGLError(GL_INVALID_VALUE);
        return false;
    }
    const ElementProc emit = table.Find(type, size);
    if (!emit) {
        SetGLError(GL_INVALID_ENUM);
        return false;
    }
    array = {.pointer = static_cast<const uint8_t*>(pointer),
             .size = size,
             .type = type,
             .stride = stride ? stride : ElementBytes(type, size),
             .givenStride = stride,
             .emit = emit};
    MarkDirty(context, DIRTY_ARRAYS);
    return true;
}

// One program marks the vertices of what it doesn't want to see.
static void LookForMarks(GLContext* context, const void* pointer) {
    constexpr uint32_t mark = 0x7FFFFFFF;
    if (context->applicationId == AppJediKnight2 && pointer) {
        const auto* words = static_cast<const uint8_t*>(pointer);
        SetBits(context->appPatchFlags, PatchSkipArrays,
                Load<uint32_t>(words + 16) == mark || Load<uint32_t>(words + 32) == mark);
    }
}

void APIENTRY ExecVertexPointer(GLint size, GLenum type, GLsizei stride, const void* pointer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (SetArray(context, context->arrays.client.vertex, VertexElements, {2, 4}, size, type, stride, pointer)) {
        LookForMarks(context, pointer);
    }
}

void APIENTRY ExecNormalPointer(GLenum type, GLsizei stride, const void* pointer) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SetArray(context, context->arrays.client.normal, NormalElements, {3, 3}, 3, type, stride, pointer);
    }
}

void APIENTRY ExecColorPointer(GLint size, GLenum type, GLsizei stride, const void* pointer) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SetArray(context, context->arrays.client.color, ColorElements, {3, 4}, size, type, stride, pointer);
    }
}

void APIENTRY ExecSecondaryColorPointerEXT(GLint size, GLenum type, GLsizei stride, const void* pointer) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SetArray(context, context->arrays.client.secondaryColor, SecondaryColorElements, {3, 4}, size, type, stride,
                 pointer);
    }
}

void APIENTRY ExecFogCoordPointerEXT(GLenum type, GLsizei stride, const void* pointer) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SetArray(context, context->arrays.client.fogCoord, FogCoordElements, {1, 1}, 1, type, stride, pointer);
    }
}

void APIENTRY ExecIndexPointer(GLenum type, GLsizei stride, const void* pointer) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SetArray(context, context->arrays.client.index, IndexElements, {1, 1}, 1, type, stride, pointer);
    }
}

void APIENTRY ExecEdgeFlagPointer(GLsizei stride, const void* pointer) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SetArray(context, context->arrays.client.edgeFlag, EdgeFlagElements, {1, 1}, 1, GL_UNSIGNED_BYTE, stride,
                 pointer);
    }
}

static void SetTexCoordArray(GLContext* context, GLuint unit, GLint size, GLenum type, GLsizei stride,
                             const void* pointer) {
    SetArray(context, context->arrays.client.texCoord[unit], TexCoordElements, {1, 4}, size, type, stride, pointer);
}

void APIENTRY ExecTexCoordPointer(GLint size, GLenum type, GLsizei stride, const void* pointer) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SetTexCoordArray(context, context->arrays.client.clientActiveUnit, size, type, stride, pointer);
    }
}

void APIENTRY ExecMultiTexCoordPointerSGIS(GLenum target, GLint size, GLenum type, GLsizei stride,
                                           const void* pointer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLuint unit = target - GL_TEXTURE0;
    if (unit >= GLuint(context->textureUnits)) {
        return SetGLError(stride < 0 || size < 1 || size > 4 ? GL_INVALID_VALUE : GL_INVALID_ENUM);
    }
    SetTexCoordArray(context, unit, size, type, stride, pointer);
}

// ---- Pointer calls with a count ------------------------------------------------------------------------------------

// The count is only kept for queries, also where the pointer call itself was refused.
template <class SetPointer>
static void SetCountedArray(VertexArrayRecord ClientArrayState::*array, GLsizei count, SetPointer setPointer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (count < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    setPointer();
    ClientArrayState& client = context->arrays.client;
    (array ? client.*array : client.texCoord[client.clientActiveUnit]).count = count;
}

void APIENTRY ExecVertexPointerEXT(GLint size, GLenum type, GLsizei stride, GLsizei count, const void* pointer) {
    SetCountedArray(&ClientArrayState::vertex, count, [=] { ExecVertexPointer(size, type, stride, pointer); });
}
void APIENTRY ExecNormalPointerEXT(GLenum type, GLsizei stride, GLsizei count, const void* pointer) {
    SetCountedArray(&ClientArrayState::normal, count, [=] { ExecNormalPointer(type, stride, pointer); });
}
void APIENTRY ExecColorPointerEXT(GLint size, GLenum type, GLsizei stride, GLsizei count, const void* pointer) {
    SetCountedArray(&ClientArrayState::color, count, [=] { ExecColorPointer(size, type, stride, pointer); });
}
void APIENTRY ExecIndexPointerEXT(GLenum type, GLsizei stride, GLsizei count, const void* pointer) {
    SetCountedArray(&ClientArrayState::index, count, [=] { ExecIndexPointer(type, stride, pointer); });
}
void APIENTRY ExecTexCoordPointerEXT(GLint size, GLenum type, GLsizei stride, GLsizei count, const void* pointer) {
    SetCountedArray(nullptr, count, [=] { ExecTexCoordPointer(size, type, stride, pointer); });
}
void APIENTRY ExecEdgeFlagPointerEXT(GLsizei stride, GLsizei count, const GLboolean* pointer) {
    SetCountedArray(&ClientArrayState::edgeFlag, count, [=] { ExecEdgeFlagPointer(stride, pointer); });
}

// ---- Generic attributes --------------------------------------------------------------------------------------------

void APIENTRY ExecVertexAttribPointerARB(GLuint index, GLint size, GLenum type, GLboolean normalized, GLsizei stride,
                                         const void* pointer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (index >= MaxGenericAttribs) {
        return SetGLError(GL_INVALID_VALUE);
    }
    VertexArrayRecord& array = context->arrays.client.generic[index];
    if (SetArray(context, array, normalized ? NormalizedGenericElements : GenericElements, {1, 4}, size, type, stride,
                 pointer)) {
        array.normalized = normalized;
    }
}

static void SwitchGenericArray(GLuint index, bool on) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (index >= MaxGenericAttribs) {
        return SetGLError(GL_INVALID_VALUE);
    }
    SetBits(context->arrays.client.genericMask, 1u << index, on);
    MarkDirty(context, DIRTY_ARRAYS);
}
void APIENTRY ExecEnableVertexAttribArrayARB(GLuint index) {
    SwitchGenericArray(index, true);
}
void APIENTRY ExecDisableVertexAttribArrayARB(GLuint index) {
    SwitchGenericArray(index, false);
}

// ---- Interleaved arrays --------------------------------------------------------------------------------------------

// What an element holds, in the order of memory; the sizes count components, 0 where it has none.
struct InterleavedFormat {
    uint8_t texCoordSize, colorSize;
    GLenum colorType;
    bool normal;
    uint8_t vertexSize;
};
static constexpr InterleavedFormat InterleavedFormats[] = {
    {0, 0, 0, false, 2},                 // GL_V2F
    {0, 0, 0, false, 3},                 // GL_V3F
    {0, 4, GL_UNSIGNED_BYTE, false, 2},  // GL_C4UB_V2F
    {0, 4, GL_UNSIGNED_BYTE, false, 3},  // GL_C4UB_V3F
    {0, 3, GL_FLOAT, false, 3},          // GL_C3F_V3F
    {0, 0, 0, true, 3},                  // GL_N3F_V3F
    {0, 4, GL_FLOAT, true, 3},           // GL_C4F_N3F_V3F
    {2, 0, 0, false, 3},                 // GL_T2F_V3F
    {4, 0, 0, false, 4},                 // GL_T4F_V4F
    {2, 4, GL_UNSIGNED_BYTE, false, 3},  // GL_T2F_C4UB_V3F
    {2, 3, GL_FLOAT, false, 3},          // GL_T2F_C3F_V3F
    {2, 0, 0, true, 3},                  // GL_T2F_N3F_V3F
    {2, 4, GL_FLOAT, true, 3},           // GL_T2F_C4F_N3F_V3F
    {4, 4, GL_FLOAT, true, 4},           // GL_T4F_C4F_N3F_V4F
};

static void SwitchArray(GLenum array, bool on) {
    on ? DispatchEnableClientState(array) : DispatchDisableClientState(array);
}

void APIENTRY ExecInterleavedArrays(GLenum format, GLsizei stride, const void* pointer) {
    if (!GetContextOutsideBegin()) {
        return;
    }
    if (stride < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (format < GL_V2F || format > GL_T4F_C4F_N3F_V4F) {
        return SetGLError(GL_INVALID_ENUM);
    }
    const InterleavedFormat& row = InterleavedFormats[format - GL_V2F];
    const int texCoordBytes = row.texCoordSize * 4,
              colorBytes = row.colorType == GL_FLOAT ? row.colorSize * 4 : row.colorSize,
              normalBytes = row.normal ? 12 : 0;
    const auto* element = static_cast<const uint8_t*>(pointer);
    const uint8_t *color = element + texCoordBytes, *normal = color + colorBytes, *vertex = normal + normalBytes;
    if (stride == 0) {
        stride = texCoordBytes + colorBytes + normalBytes + row.vertexSize * 4;
    }
    SwitchArray(GL_EDGE_FLAG_ARRAY, false);
    SwitchArray(GL_INDEX_ARRAY, false);
    SwitchArray(GL_TEXTURE_COORD_ARRAY, row.texCoordSize);
    if (row.texCoordSize) {
        DispatchTexCoordPointer(row.texCoordSize, GL_FLOAT, stride, element);
    }
    SwitchArray(GL_COLOR_ARRAY, row.colorSize);
    if (row.colorSize) {
        DispatchColorPointer(row.colorSize, row.colorType, stride, color);
    }
    SwitchArray(GL_NORMAL_ARRAY, row.normal);
    if (row.normal) {
        DispatchNormalPointer(GL_FLOAT, stride, normal);
    }
    SwitchArray(GL_VERTEX_ARRAY, true);
    DispatchVertexPointer(row.vertexSize, GL_FLOAT, stride, vertex);
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

void APIENTRY ExecLockArraysEXT(GLint first, GLsizei count) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (first < 0 || count < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    ArrayState& arrays = context->arrays;
    if (arrays.locked) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    arrays.locked = true;
    arrays.lockedFirst = first;
    arrays.lockedCount = count;
    MarkDirty(context, DIRTY_ARRAYS);
}

void APIENTRY ExecUnlockArraysEXT(void) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ArrayState& arrays = context->arrays;
    if (!arrays.locked) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    arrays.locked = false;
    arrays.lockedFirst = arrays.lockedCount = 0;
    MarkDirty(context, DIRTY_ARRAYS);
}

// ---- Validation ----------------------------------------------------------------------------------------------------

void ValidateVertexArrays(GLContext* context) {
    ArrayState& arrays = context->arrays;
    const ClientArrayState& client = arrays.client;
    arrays.activeCount = 0;
    auto use = [&](const VertexArrayRecord& array, bool enabled, GLuint index = 0) {
        const bool active = enabled && array.pointer;
        if (active) {
            arrays.active[arrays.activeCount++] = {array.pointer, array.stride, index, array.emit};
        }
        return active;
    };
    use(client.normal, client.enabledMask & ArrayNormal);
    arrays.colorsAreFloats = use(client.color, client.enabledMask & ArrayColor) && client.color.type >= GL_FLOAT;
    use(client.secondaryColor, client.enabledMask & ArraySecondaryColor);
    use(client.fogCoord, client.enabledMask & ArrayFogCoord);
    const uint32_t formerUnits = std::exchange(arrays.unitsWithQ, 0);
    for (GLuint unit = 0; unit < GLuint(context->textureUnits); ++unit) {
        const bool active = use(client.texCoord[unit], client.texCoordMask >> unit & 1, GL_TEXTURE0 + unit);
        arrays.unitsWithQ |= uint32_t(active && client.texCoord[unit].size == 4) << unit;
    }
    if (arrays.unitsWithQ != formerUnits) {
        context->validation.dirtyGroups |= DIRTY_TEXTURE;
    }
    use(client.index, client.enabledMask & ArrayIndex);
    use(client.edgeFlag, client.enabledMask & ArrayEdgeFlag);
    for (GLuint i = 1; i < MaxGenericAttribs; ++i) {
        use(client.generic[i], client.genericMask >> i & 1, i);
    }
    // Attribute 0 is the vertex.
    arrays.drawsVertices =
        use(client.generic[0], client.genericMask & 1) || use(client.vertex, client.enabledMask & ArrayVertex);
    arrays.placesHaveW = arrays.drawsVertices && !(client.genericMask & 1) && client.vertex.size == 4 &&
                         !(context->appPatchFlags & PatchFourComponentVertices);
    arrays.converted = FindConvertedMemory(context);
}

// ---- Life of a context ---------------------------------------------------------------------------------------------

void InitVertexArrayState(GLContext* context) {
    ClientArrayState& client = context->arrays.client;
    auto set = [](VertexArrayRecord& array, int size, GLenum type) {
        array.size = size;
        array.type = type;
    };
    set(client.vertex, 3, GL_FLOAT);
    set(client.normal, 3, GL_FLOAT);
    set(client.color, 4, GL_FLOAT);
    set(client.index, 1, GL_FLOAT);
    set(client.edgeFlag, 1, GL_UNSIGNED_BYTE);
    for (VertexArrayRecord& array : client.texCoord) {
        set(array, 4, GL_FLOAT);
    }
    for (VertexArrayRecord& array : client.generic) {
        set(array, 4, GL_FLOAT);
    }
}

void FreeVertexArrayState(GLContext* context) {
    FreeObjectBuffers(context);
    FreeConvertedMemory(context, &context->arrays.varMemory);
    FreePlacedElements(context);
}
