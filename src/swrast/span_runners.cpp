// Runs spans through the stages that validation chose.
#include "swrast/runners.h"
#include "swrast/swrast.h"

void RunSpanProcs(GLContext* context) {
    const SpanProcList& list = context->raster.procs.span;
    RunStages(context, list, 0, list.count, Coverage::Whole);
}

void RunSpanProcsFrontAndBack(GLContext* context) {
    const SpanProcList& list = context->raster.procs.span;
    const Coverage coverage = RunStages(context, list, 0, list.bufferStart, Coverage::Whole);
    RunBufferStages(context, list, coverage);
}
