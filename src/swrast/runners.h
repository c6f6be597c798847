// Runs fragments through a list of stages.
#pragma once

#include "context/context.h"

// What the stages so far left of a run.
enum class Coverage : uint8_t { Nothing, Partial, Whole };

// Stages test nothing until one of them drops a fragment; from there on they look at the mask.
template <int N>
inline Coverage RunStages(GLContext* context, const StageList<N>& list, int first, int end, Coverage coverage) {
    int stage = first;
    if (coverage == Coverage::Whole) {
        context->raster.span.reject = false;
        while (stage < end && !list.stages[stage](context)) {
            ++stage;
        }
        if (stage == end) {
            return Coverage::Whole;
        }
        if (context->raster.span.reject) {
            return Coverage::Nothing;
        }
        ++stage;
    }
    for (; stage < end; ++stage) {
        if (list.masked[stage](context)) {
            return Coverage::Nothing;
        }
    }
    return Coverage::Partial;
}

// Stores what is left of a run in the front and in the back buffer.
template <int N> void RunBufferStages(GLContext* context, const StageList<N>& list, Coverage coverage) {
    if (coverage != Coverage::Nothing) {
        for (SwColorBuffer* buffer : {&context->buffers.front, &context->buffers.back}) {
            context->raster.span.colorBuffer = buffer;
            RunStages(context, list, list.bufferStart, list.count, coverage);
        }
    }
}
