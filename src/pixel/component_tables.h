// A short cut for images of few bits: what the steps make of a component depends on no other, so that its values can be
// looked up.
#pragma once

#include "pixel/span_chain.h"

// For each value of each component the bits of a pixel that it changes in what a pixel of zeros becomes.
struct ComponentTables {
    uint32_t zeros;
    uint32_t changes[4][256];

    // Where an image is large enough, has the chain look its pixels up here, in one step.
    void ShortenChain(GLContext* context, PixelSpanInfo* span, RowBuffers& buffers);
};

// Whether no component of a type has more than eight bits.
bool HasFewBits(GLenum type);
