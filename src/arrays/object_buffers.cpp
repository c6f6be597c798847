// Object buffers: memory of the driver that arrays may lie in, and the array of element numbers.
#include <algorithm>

#include "arrays/arrays.h"
#include "arrays/converted_vertices.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "icd/icd.h"

constexpr GLsizei MaxBufferBytes = 0x2000000;
constexpr uint32_t GrowBuffers = 32;

// ---- Buffers -------------------------------------------------------------------------------------------------------

// Null when nothing has the name.
static ObjectBuffer* FindBuffer(GLContext* context, GLuint name) {
    const ArrayState& arrays = context->arrays;
    return name - 1 < arrays.bufferCapacity && arrays.buffers[name - 1].data ? &arrays.buffers[name - 1] : nullptr;
}

// The context and the buffer for a call that needs one; null, with the error recorded.
static ObjectBuffer* BufferForCall(GLuint name) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return nullptr;
    }
    ObjectBuffer* buffer = FindBuffer(context, name);
    if (!buffer) {
        SetGLError(GL_INVALID_VALUE);
    }
    return buffer;
}

// A record without a buffer; null when memory ran out.
static ObjectBuffer* FindFreeRecord(ArrayState& arrays) {
    ObjectBuffer* end = arrays.buffers + arrays.bufferCapacity;
    ObjectBuffer* record = std::find_if(arrays.buffers, end, [](const ObjectBuffer& buffer) { return !buffer.data; });
    if (record != end) {
        return record;
    }
    const uint32_t former = arrays.bufferCapacity;
    auto* grown = static_cast<ObjectBuffer*>(WglCalloc(former + GrowBuffers, sizeof(ObjectBuffer)));
    if (!grown) {
        return nullptr;
    }
    std::copy_n(arrays.buffers, former, grown);
    WglFree(arrays.buffers);
    arrays.buffers = grown;
    arrays.bufferCapacity = former + GrowBuffers;
    return grown + former;
}

GLuint APIENTRY ExecNewObjectBufferATI(GLsizei size, const void* pointer, GLenum usage) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return 0;
    }
    if (usage != GL_STATIC_ATI && usage != GL_DYNAMIC_ATI) {
        SetGLError(GL_INVALID_ENUM);
        return 0;
    }
    if (size > MaxBufferBytes) {
        return 0;
    }
    ObjectBuffer* record = size > 0 ? FindFreeRecord(context->arrays) : nullptr;
    auto* data = record ? static_cast<uint8_t*>(WglMalloc(size_t(size))) : nullptr;
    if (!data) {
        SetGLError(GL_OUT_OF_MEMORY);
        return 0;
    }
    if (pointer) {
        memcpy(data, pointer, size_t(size));
    }
    *record = {data, uint32_t(size), usage};
    if (!(context->appPatchFlags & PatchObjectBuffersInMemory)) {
        AllocConvertedMemory(context, &record->converted, data, uint32_t(size));
    }
    MarkDirty(context, DIRTY_ARRAYS);  // the table may have moved
    return GLuint(record - context->arrays.buffers) + 1;
}

GLboolean APIENTRY ExecIsObjectBufferATI(GLuint buffer) {
    GLContext* context = GetContextOutsideBegin();
    return context && FindBuffer(context, buffer);
}

void APIENTRY ExecUpdateObjectBufferATI(GLuint name, GLuint offset, GLsizei size, const void* pointer, GLenum) {
    ObjectBuffer* buffer = BufferForCall(name);
    if (!buffer) {
        return;
    }
    if (offset > buffer->size || size < 0 || !pointer) {
        return SetGLError(GL_INVALID_VALUE);
    }
    memcpy(buffer->data + offset, pointer, std::min(uint32_t(size), buffer->size - offset));
    ForgetConvertedVertices(&buffer->converted);
}

static void FreeBuffer(GLContext* context, ObjectBuffer* buffer) {
    FreeConvertedMemory(context, &buffer->converted);
    WglFree(buffer->data);
    *buffer = {};
}

void APIENTRY ExecDeleteObjectBufferATI(GLuint name) {
    if (ObjectBuffer* buffer = BufferForCall(name)) {
        GLContext* context = GetCurrentContext();
        DetachArrays(context->arrays.client, *buffer);
        DetachSavedArrays(context, *buffer);
        FreeBuffer(context, buffer);
        MarkDirty(context, DIRTY_ARRAYS);
    }
}

template <class T> static void GetObjectBuffer(GLuint name, GLenum pname, T* params) {
    const ObjectBuffer* buffer = BufferForCall(name);
    if (!buffer) {
        return;
    }
    switch (pname) {
        case GL_OBJECT_BUFFER_SIZE_ATI: *params = T(buffer->size); return;
        case GL_OBJECT_BUFFER_USAGE_ATI: *params = T(buffer->usage); return;
        default: SetGLError(GL_INVALID_ENUM);
    }
}
void APIENTRY ExecGetObjectBufferfvATI(GLuint buffer, GLenum pname, GLfloat* params) {
    GetObjectBuffer(buffer, pname, params);
}
void APIENTRY ExecGetObjectBufferivATI(GLuint buffer, GLenum pname, GLint* params) {
    GetObjectBuffer(buffer, pname, params);
}

void FreeObjectBuffers(GLContext* context) {
    ArrayState& arrays = context->arrays;
    for (uint32_t i = 0; i < arrays.bufferCapacity; ++i) {
        FreeBuffer(context, &arrays.buffers[i]);
    }
    WglFree(arrays.buffers);
    arrays.buffers = nullptr;
    arrays.bufferCapacity = 0;
}

// ---- Arrays in buffers ---------------------------------------------------------------------------------------------

static VertexArrayRecord* FindArray(ClientArrayState& client, GLenum array) {
    switch (array) {
        case GL_VERTEX_ARRAY: return &client.vertex;
        case GL_NORMAL_ARRAY: return &client.normal;
        case GL_COLOR_ARRAY: return &client.color;
        case GL_INDEX_ARRAY: return &client.index;
        case GL_TEXTURE_COORD_ARRAY: return &client.texCoord[client.clientActiveUnit];
        case GL_EDGE_FLAG_ARRAY: return &client.edgeFlag;
        case GL_ELEMENT_ARRAY_ATI: return &client.element;
        default: return nullptr;
    }
}

static void SetPointer(GLenum array, GLint size, GLenum type, GLsizei stride, const uint8_t* pointer) {
    switch (array) {
        case GL_VERTEX_ARRAY: return ExecVertexPointer(size, type, stride, pointer);
        case GL_NORMAL_ARRAY: return ExecNormalPointer(type, stride, pointer);
        case GL_COLOR_ARRAY: return ExecColorPointer(size, type, stride, pointer);
        case GL_INDEX_ARRAY: return ExecIndexPointer(type, stride, pointer);
        case GL_TEXTURE_COORD_ARRAY: return ExecTexCoordPointer(size, type, stride, pointer);
        case GL_EDGE_FLAG_ARRAY: return ExecEdgeFlagPointer(stride, pointer);
        default: return ExecElementPointerATI(type, pointer);
    }
}

void APIENTRY ExecArrayObjectATI(GLenum array, GLint size, GLenum type, GLsizei stride, GLuint name, GLuint offset) {
    const ObjectBuffer* buffer = BufferForCall(name);
    if (!buffer) {
        return;
    }
    VertexArrayRecord* record = FindArray(GetCurrentContext()->arrays.client, array);
    if (offset > buffer->size || (array == GL_ELEMENT_ARRAY_ATI && (size || stride))) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (!record) {
        return SetGLError(GL_INVALID_ENUM);
    }
    SetPointer(array, size, type, stride, buffer->data + offset);
    record->bufferName = name;
    record->bufferOffset = offset;
}

void DetachArrays(ClientArrayState& client, const ObjectBuffer& buffer) {
    auto detach = [&buffer](VertexArrayRecord& array) {
        if (array.pointer >= buffer.data && array.pointer <= buffer.data + buffer.size) {
            array.pointer = nullptr;
            array.bufferName = array.bufferOffset = 0;
        }
    };
    for (VertexArrayRecord* array :
         {&client.vertex, &client.normal, &client.color, &client.index, &client.edgeFlag, &client.element}) {
        detach(*array);
    }
    std::for_each(std::begin(client.texCoord), std::end(client.texCoord), detach);
}

ConvertedMemory* FindConvertedMemory(GLContext* context) {
    ArrayState& arrays = context->arrays;
    const VertexArrayRecord& vertex = arrays.client.vertex;
    ConvertedMemory& range = arrays.varMemory;
    const bool inRange =
        arrays.varFlags & VarInUse && vertex.pointer >= range.source && vertex.pointer < range.source + range.size;
    ObjectBuffer* buffer = FindBuffer(context, vertex.bufferName);
    ConvertedMemory* memory = inRange ? &range : buffer ? &buffer->converted : nullptr;
    return memory && KeepConvertedBlock(context, memory) ? memory : nullptr;
}

template <class T> static void GetArrayObject(GLenum array, GLenum pname, T* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const VertexArrayRecord* record = FindArray(context->arrays.client, array);
    if (record && pname == GL_ARRAY_OBJECT_BUFFER_ATI) {
        *params = T(record->bufferName);
    } else if (record && pname == GL_ARRAY_OBJECT_OFFSET_ATI) {
        *params = T(record->bufferOffset);
    } else {
        SetGLError(GL_INVALID_ENUM);
    }
}
void APIENTRY ExecGetArrayObjectfvATI(GLenum array, GLenum pname, GLfloat* params) {
    GetArrayObject(array, pname, params);
}
void APIENTRY ExecGetArrayObjectivATI(GLenum array, GLenum pname, GLint* params) {
    GetArrayObject(array, pname, params);
}

// There are no variants: these calls do nothing.
void APIENTRY ExecVariantArrayObjectATI(GLuint, GLenum, GLsizei, GLuint, GLuint) {}
void APIENTRY ExecGetVariantArrayObjectfvATI(GLuint, GLenum, GLfloat*) {}
void APIENTRY ExecGetVariantArrayObjectivATI(GLuint, GLenum, GLint*) {}

// ---- The array of element numbers ----------------------------------------------------------------------------------

void APIENTRY ExecElementPointerATI(GLenum type, const void* pointer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (type != GL_UNSIGNED_BYTE && type != GL_UNSIGNED_SHORT && type != GL_UNSIGNED_INT) {
        return SetGLError(GL_INVALID_ENUM);
    }
    context->arrays.client.element = {.pointer = static_cast<const uint8_t*>(pointer), .type = type};
}

// Null, with the error recorded, where the API refuses to draw.
static const VertexArrayRecord* ElementsToDraw() {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return nullptr;
    }
    const ClientArrayState& client = context->arrays.client;
    if (!(client.enabledMask & (ArrayVertex | ArrayElement))) {
        SetGLError(GL_INVALID_OPERATION);
        return nullptr;
    }
    return &client.element;
}

void APIENTRY ExecDrawElementArrayATI(GLenum mode, GLsizei count) {
    if (const VertexArrayRecord* elements = ElementsToDraw()) {
        DispatchDrawElements(mode, count, elements->type, elements->pointer);
    }
}
void APIENTRY ExecDrawRangeElementArrayATI(GLenum mode, GLuint start, GLuint end, GLsizei count) {
    if (const VertexArrayRecord* elements = ElementsToDraw()) {
        DispatchDrawRangeElementsEXT(mode, start, end, count, elements->type, elements->pointer);
    }
}
