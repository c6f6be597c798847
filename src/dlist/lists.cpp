// Display lists: opened, closed, called and named.
#include <algorithm>
#include <iterator>

#include "dlist/dlist.h"
#include "dlist/records.h"
#include "dlist/vertex_runs.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "icd/icd.h"

struct alignas(8) CompiledList : NamedObject {
    const ListRecord* end;  // of the records that follow

    const ListRecord* Records() const { return reinterpret_cast<const ListRecord*>(this + 1); }
};

constexpr uint32_t KeptArena = 256 * 1024;  // bytes that wait for the next list

// ---- Records -------------------------------------------------------------------------------------------------------

bool GrowListArena(GLContext* context, uint64_t size) {
    ListArena& arena = context->lists.arena;
    const uint64_t end = arena.size + size;
    const uint64_t capacity = (std::max<uint64_t>(end + end / 2, 4096) + 7) & ~uint64_t(7);  // as sizes of records
    void* records =
        capacity < INT32_MAX ? context->allocator.reallocate(context, arena.records, size_t(capacity)) : nullptr;
    if (!records) {
        SetGLError(GL_OUT_OF_MEMORY);
        return false;
    }
    arena.records = static_cast<uint8_t*>(records);
    arena.capacity = uint32_t(capacity);
    return true;
}

static void EmptyArena(GLContext* context, uint32_t kept) {
    ListArena& arena = context->lists.arena;
    arena.size = arena.materialsEnd = 0;
    if (arena.capacity > kept) {
        context->allocator.release(context, arena.records);
        arena = {};
    }
}

void FinishListRecord(GLContext* context, const ListRecord* record) {
    context->lists.arena.size += record->size;
    if (context->lists.mode == GL_COMPILE_AND_EXECUTE) {
        record->play(context, record);
    }
}

// ---- Compiling -----------------------------------------------------------------------------------------------------

void APIENTRY ExecNewList(GLuint list, GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (mode != GL_COMPILE && mode != GL_COMPILE_AND_EXECUTE) {
        return SetGLError(GL_INVALID_ENUM);
    }
    ListState& lists = context->lists;
    if (lists.openList) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (list == 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    InstallDispatchTable(&CompileDispatchTable, &context->activeDispatch);
    lists.openList = list;
    lists.mode = mode;
}

static void DestroyList(GLContext* context, NamedObject* list) {
    context->allocator.release(context, list);
}

void APIENTRY ExecEndList() {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ListState& lists = context->lists;
    if (!lists.openList) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    const ListArena& arena = lists.arena;
    const auto* first = reinterpret_cast<const ListRecord*>(arena.records);
    const auto* end = reinterpret_cast<const ListRecord*>(arena.records + arena.size);
    const uint64_t size = sizeof(CompiledList) + PackedSize(first, end);
    auto* list =
        static_cast<CompiledList*>(size < INT32_MAX ? context->allocator.allocate(context, size_t(size)) : nullptr);
    if (list) {
        list->refCount = 1;
        list->destroy = DestroyList;
        list->end = reinterpret_cast<const ListRecord*>(reinterpret_cast<const uint8_t*>(list) + size);
        PackRecords(context, first, end, list + 1);
        if (!StoreNamedObject(context, lists.names, lists.openList, list)) {
            DestroyList(context, list);
        }
    } else {
        SetGLError(GL_OUT_OF_MEMORY);  // the name keeps the list that it had
    }
    InstallDispatchTable(&ExecuteDispatchTable, &context->activeDispatch);
    lists.openList = 0;
    EmptyArena(context, KeptArena);
}

// ---- Calling -------------------------------------------------------------------------------------------------------

static void PlayRecords(GLContext* context, const ListRecord* record, const ListRecord* end) {
    for (; record != end; record = record->Next()) {
        record->play(context, record);
    }
}

struct alignas(8) DrawRecord : ListRecord {
    GLenum mode;
};

static void PLAY_CALL PlayDraw(GLContext* context, const ListRecord* record) {
    const auto* draw = static_cast<const DrawRecord*>(record);
    if (context->validation.beginState == InsideBegin) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    ExecuteTable(context).Begin(draw->mode);
    PlayRecords(context, draw + 1, draw->Next());
}

void BeginRecordedDraw(GLContext* context, GLenum mode) {
    if (ListRecord* memory = AddListRecord(context, sizeof(DrawRecord))) {
        const auto parts = uint16_t(PartsOfBegin(mode) | BeginsDraw);
        FinishListRecord(context, new (memory) DrawRecord{{PlayDraw, sizeof(DrawRecord), parts, false}, mode});
    }
}

// A list that is called in another, or deleted while it runs, stays until its end. What calls itself too deep calls
// nothing more until the outermost list has ended.
static void PlayList(GLContext* context, NamedObject* object) {
    if (!object) {
        return;
    }
    int32_t& depth = context->lists.callDepth;
    if (depth < context->limits.listNesting) {
        const bool outermost = depth++ == 0;
        const auto* list = static_cast<const CompiledList*>(object);
        PlayRecords(context, list->Records(), list->end);
        depth = outermost ? 0 : depth - 1;
    } else {
        depth = 2 * context->limits.listNesting;
    }
    UnlockNamedObject(context, object);
}

void APIENTRY ExecCallList(GLuint list) {
    GLContext* context = GetCurrentContext();
    if (list == 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    PlayList(context, LockNamedObject(context->lists.names, list));
}

void APIENTRY CompileCallList(GLuint list) {
    RecordCall(
        GetCurrentContext(), 0, [](void*) {},
        [](GLContext*, const void*, GLuint list) { list ? ExecCallList(list) : SetGLError(GL_INVALID_ENUM); }, list);
}

// The bytes of a name, or 0 for no type.
static uint32_t NameSize(GLenum type) {
    switch (type) {
        case GL_BYTE:
        case GL_UNSIGNED_BYTE: return 1;
        case GL_SHORT:
        case GL_UNSIGNED_SHORT:
        case GL_2_BYTES: return 2;
        case GL_3_BYTES: return 3;
        case GL_INT:
        case GL_UNSIGNED_INT:
        case GL_FLOAT:
        case GL_4_BYTES: return 4;
        default: return 0;
    }
}

void APIENTRY ExecCallLists(GLsizei n, GLenum type, const void* names) {
    GLContext* context = GetCurrentContext();
    const uint32_t size = NameSize(type);
    if (n < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (!size) {
        return SetGLError(GL_INVALID_ENUM);
    }
    const auto* next = static_cast<const uint8_t*>(names);
    for (uint32_t left = next ? uint32_t(n) : 0; left > 0;) {
        NamedObject* objects[64];
        const uint32_t count = std::min<uint32_t>(left, std::size(objects));
        LockNamedObjectBatch(context->lists.names, count, type, context->state.listBase, next, objects);
        for (uint32_t i = 0; i < count; ++i) {
            PlayList(context, objects[i]);
        }
        left -= count;
        next += count * size;
    }
}

void APIENTRY CompileCallLists(GLsizei n, GLenum type, const void* names) {
    const uint64_t bytes = n > 0 && names ? uint64_t(uint32_t(n)) * NameSize(type) : 0;
    RecordCall(
        GetCurrentContext(), bytes, [=](void* copy) { memcpy(copy, names, size_t(bytes)); },
        [](GLContext* context, const void* data, GLsizei n, GLenum type) {
            ExecuteTable(context).CallLists(n, type, data);
        },
        n, type);
}

// ---- Names ---------------------------------------------------------------------------------------------------------

void APIENTRY ExecListBase(GLuint base) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->state.listBase = base;
    }
}

GLuint APIENTRY ExecGenLists(GLsizei range) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return 0;
    }
    if (range < 0) {
        SetGLError(GL_INVALID_VALUE);
        return 0;
    }
    return range ? ReserveNames(context, context->lists.names, uint32_t(range)) : 0;
}

GLboolean APIENTRY ExecIsList(GLuint list) {
    GLContext* context = GetContextOutsideBegin();
    return context && IsName(context->lists.names, list);
}

void APIENTRY ExecDeleteLists(GLuint list, GLsizei range) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (range < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    DeleteNameRange(context, context->lists.names, list, uint32_t(range));
}

// ---- Life of a context ---------------------------------------------------------------------------------------------

bool InitListState(GLContext* context) {
    if (!context->lists.names) {
        context->lists.names = CreateNameTable(context);
    }
    return context->lists.names;
}

void FreeListState(GLContext* context) {
    ReleaseNameTable(context, context->lists.names);
    EmptyArena(context, 0);
}

void ShareDisplayLists(GLContext* context, GLContext* source) {
    if (context->lists.names != source->lists.names) {
        ReleaseNameTable(context, context->lists.names);
        context->lists.names = ShareNameTable(source->lists.names);
    }
}
