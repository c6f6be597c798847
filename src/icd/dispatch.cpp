// The procedures behind every OpenGL call. What a call does changes by changing the entries of the context's active
// table, never by a test in an entry point.
#include "context/context.h"
#include "icd/entries.h"
#include "icd/icd.h"

const DispatchTable ExecuteDispatchTable = {
    LoaderEntryCount,
#define ENTRY(slot, result, Name, parameters, arguments) Exec##Name,
#include "icd/gl_entries.inc"
#undef ENTRY
};

const DispatchTable CompileDispatchTable = {
    LoaderEntryCount,
#define ENTRY(slot, result, Name, parameters, arguments) Compile##Name,
#define IMMEDIATE(slot, result, Name, parameters, arguments) Exec##Name,
#include "icd/gl_entries.inc"
#undef ENTRY
};

// The stubs answer 0 even where the entry has no result, so that no caller sees what the register held.
#define ENTRY(slot, result, Name, parameters, arguments) \
    static int APIENTRY NoOp##Name parameters {          \
        return 0;                                        \
    }
#include "icd/gl_entries.inc"
#undef ENTRY

const DispatchTable NoOpDispatchTable = {
    LoaderEntryCount,
#define ENTRY(slot, result, Name, parameters, arguments) (result(APIENTRY*) parameters)(void*) NoOp##Name,
#include "icd/gl_entries.inc"
#undef ENTRY
};

void InstallDispatchTable(const DispatchTable* source, DispatchTable* destination) {
    if (source != destination) {
        *destination = *source;
    }
    GLContext* context = GetCurrentContext();
    if (context && destination == &context->activeDispatch) {
        NotifyDispatchTableChanged(context, source);
    }
}

// A thread that is older than the library has an empty slot until it calls an exported function.
static inline GLContext* CurrentOrNullContext() {
    GLContext* context = GetCurrentContext();
    return context ? context : NullContext;
}

#define ENTRY(slot, result, Name, parameters, arguments)              \
    result APIENTRY Dispatch##Name parameters {                       \
        return CurrentOrNullContext()->activeDispatch.Name arguments; \
    }
#include "icd/gl_entries.inc"
#undef ENTRY
