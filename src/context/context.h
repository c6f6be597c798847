// The one record of a rendering context, put together from the folders' state records. It never moves.
#pragma once

#include "device/state.h"
#include "icd/state.h"

// What a context has without a chip; the null context of threads without one is this alone.
struct GenericContext {
    AllocatorTable allocator;  // first
    ContextLifecycleProcs lifecycle;
    int32_t swapInterval;
    Visual visual;

    DispatchTable* dispatchInUse;  // the execute-side table: activeDispatch, or savedDispatch while a list is compiled
    DispatchTable compileDispatch;
    DispatchTable activeDispatch;  // the loader calls through this one
    DispatchTable savedDispatch;   // the execute-side entries while a list is compiled
};

struct GLContext : GenericContext {
    uint32_t applicationId;
    uint32_t appPatchFlags;  // AppPatchFlag bits
};
