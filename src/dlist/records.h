// What a display list consists of: each call as a record that makes it again.
#pragma once

#include <tuple>

#include "context/context.h"

struct ListRecord {
    void (*play)(GLContext*, const ListRecord*);
    uint32_t size;       // of the whole record, a multiple of 8
    uint32_t dataBytes;  // of what the call's pointer led to, behind the arguments
};

// Room for a record at the end of the open list; null, with the error recorded, when memory ran out.
ListRecord* AddListRecord(GLContext* context, uint64_t size);
// Makes the call too, when the list is compiled and executed.
void FinishListRecord(GLContext* context, const ListRecord* record);

template <class Play, class... Args> struct alignas(8) CallRecord : ListRecord {
    std::tuple<Args...> arguments;

    static void Run(GLContext* context, const ListRecord* record) {
        const auto* self = static_cast<const CallRecord*>(record);
        const void* data = self->dataBytes ? self + 1 : nullptr;
        std::apply([&](const Args&... arguments) { Play{}(context, data, arguments...); }, self->arguments);
    }
};

// Records a call that `play(context, data, arguments...)` makes; `fill(copy)` writes its data.
template <class Fill, class Play, class... Args>
void RecordCall(GLContext* context, uint64_t dataBytes, Fill fill, Play, Args... arguments) {
    using Record = CallRecord<Play, Args...>;
    if (ListRecord* memory = AddListRecord(context, sizeof(Record) + dataBytes)) {
        auto* record = new (memory) Record;
        record->play = Record::Run;
        record->size = uint32_t((sizeof(Record) + dataBytes + 7) & ~uint64_t(7));
        record->dataBytes = uint32_t(dataBytes);
        record->arguments = std::tuple<Args...>(arguments...);
        if (dataBytes) {
            fill(record + 1);
        }
        FinishListRecord(context, record);
    }
}

// The entries that execute, also while a list is compiled.
inline const DispatchTable& ExecuteTable(const GLContext* context) {
    return *context->dispatchInUse;
}
