// The one record of a rendering context, put together from the folders' state records. It never moves.
#pragma once

#include "arrays/state.h"
#include "codegen/state.h"
#include "device/state.h"
#include "dlist/state.h"
#include "geometry/state.h"
#include "glcore/state.h"
#include "hwback/state.h"
#include "icd/state.h"
#include "pixel/state.h"
#include "swrast/state.h"
#include "texture/state.h"
#include "vprog/state.h"

// What a context has without a chip; the null context of threads without one is this alone.
struct GenericContext {
    AllocatorTable allocator;
    ContextLifecycleProcs lifecycle;
    int32_t swapInterval;
    Visual visual;

    AttribState state;
    ValidationState validation;
    GLenum renderMode;
    GLenum error;  // the first since glGetError
    static constexpr ImplementationLimits limits = {};
    int32_t textureUnits;  // reported; a context always has MaxTextureUnits records
    ColorScales colorScales;
    WindowTransform window;
    CullVertexState cullVertex;
    MatrixState matrices;
    AttribStacks stacks;
    ContextStrings strings;
    ContextProcs procs;

    GeometryState geometry;
    BufferState buffers;
    RasterState raster;
    PixelState pixel;
    ArrayState arrays;
    TextureObjects textures;
    ListState lists;
    ProgramState programs;

    DispatchTable activeDispatch;        // the loader calls through this one
    const DispatchTable* dispatchInUse;  // the entries that execute, also while a list is compiled
};

struct GLContext : GenericContext {
    uint32_t applicationId;  // whose workarounds it has, one of ApplicationIds
    uint32_t appPatchFlags;  // AppPatchFlag bits
    DeviceState device;
    HwState hw;
    CodegenState codegen;
};

// Zeroed memory of the context; true when there was some.
template <class T> bool Allocate(GLContext* context, T*& pointer, size_t count = 1) {
    pointer = static_cast<T*>(context->allocator.allocateArray(context, count, sizeof(T)));
    return pointer != nullptr;
}

template <class T> void Release(GLContext* context, T*& pointer) {
    context->allocator.release(context, pointer);
    pointer = nullptr;
}
