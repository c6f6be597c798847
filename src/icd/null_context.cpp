#include "icd/null_context.h"
#include "context/context.h"
#include "icd/threads.h"

GLContext* NullContext;

bool CreateNullContext() {
    auto* context = static_cast<GenericContext*>(WglMalloc(sizeof(GenericContext)));
    if (!context) {
        return false;
    }
    context->allocator = ContextAllocator;
    context->allocator.owner = &NullRecord;
    context->activeDispatch = NoOpDispatchTable;
    NullContext = static_cast<GLContext*>(context);
    return true;
}

void FreeNullContext() {
    WglFree(NullContext);
    NullContext = nullptr;
}
