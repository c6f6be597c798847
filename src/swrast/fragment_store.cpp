// Fragments that come one at a time: their tests, in GL's order, and their store.
#include "glcore/glcore.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"

// ---- Alpha test ----------------------------------------------------------------------------------------------------

void BuildAlphaTestTable(GLContext* context) {
    const ColorBufferState& state = context->state.colorBuffer;
    AlphaTestTable& table = context->raster.alphaTest;
    table.toLevel = 255 * context->buffers.front.inverseMax[3];
    if (table.function == state.alphaFunc && table.reference == state.alphaRef) {
        return;
    }
    table.function = state.alphaFunc;
    table.reference = state.alphaRef;
    for (int level = 0; level < 256; ++level) {
        table.passes[level] = Passes(state.alphaFunc, level, Truncate<int>(state.alphaRef * 255));
    }
}

// ---- Tests and store -----------------------------------------------------------------------------------------------

template <bool Alpha, bool Stencil, bool Depth>
static void TestAndStore(SwColorBuffer* buffer, const Fragment* fragment) {
    GLContext* context = buffer->context;
    const WindowTransform& window = context->window;
    if (!window.pixelBox.Contains(fragment->x - window.originX, fragment->y - window.originY) ||
        (Alpha && !context->raster.alphaTest.Passes(fragment->color[3]))) {
        return;
    }
    const SwStencilBuffer& tables = context->buffers.stencil;
    uint8_t* stencil = Stencil ? StencilAddress(context, fragment->x, fragment->y) : nullptr;
    if (Stencil && !tables.testTable[*stencil]) {
        *stencil = tables.failTable[*stencil];
        return;
    }
    const bool nearer = !Depth || TestDepthAt(context, fragment->x, fragment->y, fragment->z);
    if (Stencil) {
        *stencil = (nearer ? tables.depthPassTable : tables.depthFailTable)[*stencil];
    }
    if (nearer) {
        context->raster.procs.storeFragmentColor(buffer, fragment);
    }
}

static void StoreInOneBuffer(SwColorBuffer* buffer, const Fragment* fragment) {
    buffer->store(buffer, fragment->x, fragment->y, 1, &fragment->color);
}

static void StoreInBothBuffers(SwColorBuffer* buffer, const Fragment* fragment) {
    BufferState& buffers = buffer->context->buffers;
    StoreInOneBuffer(&buffers.front, fragment);
    StoreInOneBuffer(&buffers.back, fragment);
}

void PickFragmentStoreProcs(GLContext* context) {
    constexpr decltype(RasterProcs::storeFragment) procs[2][2][2] = {
        {{TestAndStore<false, false, false>, TestAndStore<false, false, true>},
         {TestAndStore<false, true, false>, TestAndStore<false, true, true>}},
        {{TestAndStore<true, false, false>, TestAndStore<true, false, true>},
         {TestAndStore<true, true, false>, TestAndStore<true, true, true>}},
    };
    const bool alpha = HasMode(context, RMF_ALPHA_TEST) && context->visual.rgba;
    RasterProcs& raster = context->raster.procs;
    raster.storeFragment = procs[alpha][HasMode(context, RMF_STENCIL)][HasMode(context, RMF_DEPTH)];
    raster.storeFragmentColor = context->buffers.frontAndBack ? StoreInBothBuffers : StoreInOneBuffer;
}
