// The current raster position: a single vertex on the road that vertices take.
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "vprog/vprog.h"

static void StoreObjectPosition(Vertex& vertex, const float* v, int size) {
    vertex.object[0] = v[0];
    vertex.object[1] = v[1];
    vertex.object[2] = size > 2 ? v[2] : 0;
    vertex.object[3] = size > 3 ? v[3] : 1;
}

// The vertex has a new place, of so many components.
static void ForgetDerived(Vertex& vertex, int size) {
    vertex.flags = (vertex.flags & ~(3u << VertexSizeShift | 0x1FFF)) | uint32_t(size - 1) << VertexSizeShift;
}

// Projects the vertex; false when it lies outside the clip volume. The position is then invalid, and queries go on to
// answer the former one.
static bool ProjectRasterVertex(GLContext* context, int size, const Vertex& former) {
    Vertex& vertex = context->state.rasterVertex;
    ForgetDerived(vertex, size);
    const uint32_t outcodes = context->geometry.procs.project[size - 2](context, &vertex);
    context->state.rasterValid = !(outcodes & VertexClipMask);
    if (context->state.rasterValid) {
        vertex.window[1] = ToOwnRow(context, vertex.window[1]);
    } else {
        vertex = former;
    }
    return context->state.rasterValid;
}

static void TakeCurrentColor(GLContext* context) {
    Vertex& vertex = context->state.rasterVertex;
    const CurrentAttribs& current = context->state.current;
    if (context->visual.rgba) {
        ScaleClampColor(context, vertex.frontColor, current.color);  // scaledColor rests while lighting is on
    } else {
        vertex.frontColor[0] = current.index;
    }
}

static void RecordHit(GLContext* context) {
    if (context->renderMode == GL_SELECT) {
        SelectPoint(context, &context->state.rasterVertex);
    }
}

// The driver has to know how to work on a vertex even while the chip does so for all primitives.
static void RefreshVertexProcs(GLContext* context) {
    HwState& hw = context->hw;
    if (!hw.swPathsActive) {
        hw.swPathsActive = true;
        context->validation.dirtyGroups = DIRTY_LIGHTING;
        ValidateVertexProcs(context);
        context->validation.dirtyGroups = 0;
        hw.swPathsActive = false;
    }
}

// By the number of components; drawn vertices may have nothing to finish.
constexpr FinishProc Finish[] = {nullptr, nullptr, FinishVertex2, FinishVertex3, FinishVertex4};

template <int N> static void SetRasterPos(GLContext* context, const float* v) {
    Vertex& vertex = context->state.rasterVertex;
    const CurrentAttribs& current = context->state.current;
    const Matrix& combined = context->matrices.modelView.top->combined;
    const Vertex former = vertex;
    StoreObjectPosition(vertex, v, N);
    (N == 2   ? combined.transform2
     : N == 3 ? combined.transform3
              : combined.transform4)(vertex.clip, vertex.object, &combined);
    if (!ProjectRasterVertex(context, N, former)) {
        return;
    }
    memcpy(vertex.normal, current.normal, sizeof vertex.normal);
    TakeCurrentColor(context);
    memcpy(vertex.texCoord, current.texCoord, sizeof vertex.texCoord);
    vertex.fogCoord = current.fogCoord;

    // Outside a primitive the lighting procedure without the wrappers of drawing serves.
    GeometryProcs& procs = context->geometry.procs;
    const LightingProc drawingLight = procs.light;
    procs.light = procs.lightFull;
    const uint32_t needs =
        context->geometry.needs.base | VertexFrontColor | VertexTexCoords | VertexEyeNormal | VertexEyePosition;
    Finish[N](context, &vertex, needs);
    procs.light = drawingLight;
    RecordHit(context);
}

template <int N> static void SetRasterPosProgram(GLContext* context, const float* v) {
    Vertex& vertex = context->state.rasterVertex;
    const Vertex former = vertex;
    StoreObjectPosition(vertex, v, N);
    context->geometry.batch.copyAttribs(context, &vertex);
    RunVertexProgram(context, &vertex);
    if (!ProjectRasterVertex(context, N, former)) {
        return;
    }
    if (!context->visual.rgba) {
        vertex.frontColor[0] = context->state.current.index;
    }
    Finish[N](context, &vertex, VertexEyePosition | (context->geometry.needs.base & VertexFog));
    RecordHit(context);
}

template <int N> static void SetWindowPos(GLContext* context, const float* v) {
    Vertex& vertex = context->state.rasterVertex;
    const ViewportState& range = context->state.viewport;
    vertex.window[0] = v[0] + context->window.originXF;
    vertex.window[1] = BiasWindowY(context, v[1]);
    const float z = N > 2 ? v[2] : 0;
    vertex.window[2] = float(z <= 0   ? range.zNear
                             : z >= 1 ? range.zFar
                                      : range.zNear + double(z) * (float(range.zFar) - range.zNear));
    vertex.inverseW = 1;
    vertex.clip[3] = 1;
    ForgetDerived(vertex, N);
    vertex.eye[2] = 0;  // the raster distance
    context->state.rasterValid = true;
    TakeCurrentColor(context);
    memcpy(vertex.texCoord, context->state.current.texCoord, sizeof vertex.texCoord);
    Finish[N](context, &vertex, context->geometry.needs.base & VertexFog);
    RecordHit(context);
}

// ---- Entry points --------------------------------------------------------------------------------------------------

template <class T, size_t N> static GLContext* Prepare(const T* v, float (&coords)[N]) {
    GLContext* context = GetContextOutsideBegin();
    if (context) {
        ValidatePending(context);
    }
    for (size_t i = 0; i < N; ++i) {
        coords[i] = float(v[i]);
    }
    return context;
}

template <int N, class T> static void RasterPos(const T* v) {
    float coords[N];
    if (GLContext* context = Prepare(v, coords)) {
        RefreshVertexProcs(context);
        const bool byProgram = context->state.enable.bits & EnableVertexProgram;
        (byProgram ? SetRasterPosProgram<N> : SetRasterPos<N>)(context, coords);
    }
}

template <int N, class T> static void WindowPos(const T* v) {
    float coords[N];
    if (GLContext* context = Prepare(v, coords)) {
        RefreshVertexProcs(context);
        SetWindowPos<N>(context, coords);
    }
}

#define POSITION_ENTRIES(suffix, T)                            \
    void APIENTRY ExecRasterPos2##suffix(T x, T y) {           \
        const T v[] = {x, y};                                  \
        RasterPos<2>(v);                                       \
    }                                                          \
    void APIENTRY ExecRasterPos3##suffix(T x, T y, T z) {      \
        const T v[] = {x, y, z};                               \
        RasterPos<3>(v);                                       \
    }                                                          \
    void APIENTRY ExecRasterPos4##suffix(T x, T y, T z, T w) { \
        const T v[] = {x, y, z, w};                            \
        RasterPos<4>(v);                                       \
    }                                                          \
    void APIENTRY ExecRasterPos2##suffix##v(const T* v) {      \
        RasterPos<2>(v);                                       \
    }                                                          \
    void APIENTRY ExecRasterPos3##suffix##v(const T* v) {      \
        RasterPos<3>(v);                                       \
    }                                                          \
    void APIENTRY ExecRasterPos4##suffix##v(const T* v) {      \
        RasterPos<4>(v);                                       \
    }                                                          \
    void APIENTRY ExecWindowPos2##suffix##ARB(T x, T y) {      \
        const T v[] = {x, y};                                  \
        WindowPos<2>(v);                                       \
    }                                                          \
    void APIENTRY ExecWindowPos3##suffix##ARB(T x, T y, T z) { \
        const T v[] = {x, y, z};                               \
        WindowPos<3>(v);                                       \
    }                                                          \
    void APIENTRY ExecWindowPos2##suffix##vARB(const T* v) {   \
        WindowPos<2>(v);                                       \
    }                                                          \
    void APIENTRY ExecWindowPos3##suffix##vARB(const T* v) {   \
        WindowPos<3>(v);                                       \
    }
POSITION_ENTRIES(s, GLshort)
POSITION_ENTRIES(i, GLint)
POSITION_ENTRIES(f, GLfloat)
POSITION_ENTRIES(d, GLdouble)
