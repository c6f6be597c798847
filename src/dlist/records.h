// What a display list consists of: each call as a record that makes it again.
#pragma once

#include <tuple>

#include "context/context.h"
#include "glcore/glcore.h"

// What a call means for the vertices of a primitive.
enum CallPart : uint16_t {
    GivesVertex = 0x1,
    GivesNormal = 0x2,
    GivesColor = 0x4,
    GivesFloatColor = 0x8,  // and not in bytes
    GivesTexCoord0 = 0x10,  // two coordinates at most
    GivesTexCoord1 = 0x20,
    VertexParts = 0x3F,
    BeginsPrimitive = 0x40,
    EndsPrimitive = 0x80,
    BeginsMesh = 0x100,  // of triangles or quadrilaterals, which may share vertices
    BeginsDraw = 0x200,  // once the list is closed, the record holds all up to the end of its primitive
};

constexpr uint32_t PartsOfBegin(GLenum mode) {
    return BeginsPrimitive | (mode == GL_TRIANGLES || mode == GL_QUADS ? BeginsMesh : 0);
}

// Takes its arguments in registers: lists are played for their speed.
#define PLAY_CALL __attribute__((regparm(2)))

struct ListRecord {
    void(PLAY_CALL* play)(GLContext*, const ListRecord*);
    uint32_t size;   // of the whole record, a multiple of 8
    uint16_t parts;  // CallPart
    bool hasData;    // what the call's pointer led to lies behind the arguments

    const ListRecord* Next() const {
        return reinterpret_cast<const ListRecord*>(reinterpret_cast<const uint8_t*>(this) + size);
    }
};

// Makes room at the end of the open list; false, with the error recorded, when memory ran out.
bool GrowListArena(GLContext* context, uint64_t size);
// Room for a record; null when memory ran out.
inline ListRecord* AddListRecord(GLContext* context, uint64_t size) {
    const ListArena& arena = context->lists.arena;
    if (size > arena.capacity - arena.size && !GrowListArena(context, size)) {
        return nullptr;
    }
    return reinterpret_cast<ListRecord*>(arena.records + arena.size);
}
// Makes the call too, when the list is compiled and executed.
void FinishListRecord(GLContext* context, const ListRecord* record);

template <class Play, class... Args> struct alignas(8) CallRecord : ListRecord {
    std::tuple<Args...> arguments;

    static void PLAY_CALL Run(GLContext* context, const ListRecord* record) {
        const auto* self = static_cast<const CallRecord*>(record);
        const void* data = self->hasData ? self + 1 : nullptr;
        std::apply([&](const Args&... arguments) { Play{}(context, data, arguments...); }, self->arguments);
    }
};

// Records a call that `play(context, data, arguments...)` makes; `fill(copy)` writes its data.
template <class Fill, class Play, class... Args>
void RecordPart(GLContext* context, uint16_t parts, uint64_t dataBytes, Fill fill, Play, Args... arguments) {
    using Record = CallRecord<Play, Args...>;
    if (ListRecord* memory = AddListRecord(context, sizeof(Record) + dataBytes)) {
        auto* record = new (memory) Record;
        record->play = Record::Run;
        record->size = uint32_t((sizeof(Record) + dataBytes + 7) & ~uint64_t(7));
        record->parts = parts;
        record->hasData = dataBytes != 0;
        record->arguments = std::tuple<Args...>(arguments...);
        if (dataBytes) {
            fill(record + 1);
        }
        FinishListRecord(context, record);
    }
}
template <class Fill, class Play, class... Args>
void RecordCall(GLContext* context, uint64_t dataBytes, Fill fill, Play play, Args... arguments) {
    RecordPart(context, 0, dataBytes, fill, play, arguments...);
}
// Records a refused call: its error comes when the list is called.
inline void RecordError(GLContext* context, GLenum error) {
    RecordCall(
        context, 0, [](void*) {}, [](GLContext*, const void*, GLenum error) { SetGLError(error); }, error);
}

// How many values a parameter of lights, materials, fog or textures has; 1 for what is no name.
int ValuesOfParameter(GLenum name);

// The entries that execute, also while a list is compiled.
inline const DispatchTable& ExecuteTable(const GLContext* context) {
    return *context->dispatchInUse;
}
