// Runs spans through the stages that validation chose.
#include "swrast/corners.h"
#include "swrast/depth_words.h"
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

void StoreFragmentRow(GLContext* context, int x, int y, int count, uint32_t z) {
    SpanState& span = context->raster.span;
    span.x = x;
    span.y = y;
    span.length = count;
    span.z = SpanDepth(z);
    span.zStep = 0;
    span.colorBuffer = context->buffers.draw;
    AddressSpan(context, x, y);
    const StageList<4>& list = context->raster.procs.fragmentRow;
    if (context->buffers.frontAndBack) {
        RunBufferStages(context, list, RunStages(context, list, 0, list.bufferStart, Coverage::Whole));
    } else {
        RunStages(context, list, 0, list.count, Coverage::Whole);
    }
}
