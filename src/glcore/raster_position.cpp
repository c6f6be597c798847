// The current raster position: a single vertex on the road that vertices take.
#include <algorithm>

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/entries.h"
#include "vprog/vprog.h"

// Projects the vertex; false when it lies outside the clip volume. The position is then invalid, and queries go on to
// answer the former one.
static bool ProjectRasterVertex(GLContext* context, const Vertex& former) {
    Vertex& vertex = context->state.rasterVertex;
    vertex.flags = 0;
    const uint32_t outcodes = ProjectVertex(context, &vertex);
    context->state.rasterValid = !outcodes;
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
    if (!DriverTransformsSome(context)) {
        context->validation.dirtyGroups = DIRTY_LIGHTING;
        ValidateVertexProcs(context);
        context->validation.dirtyGroups = 0;
    }
}

static void PlaceRasterVertex(GLContext* context, const float position[4]) {
    Vertex& vertex = context->state.rasterVertex;
    const Matrix& combined = context->matrices.modelView.top->combined;
    memcpy(vertex.object, position, sizeof vertex.object);
    combined.transform4(vertex.clip, vertex.object, &combined);
}

static void SetRasterPos(GLContext* context, const float position[4]) {
    Vertex& vertex = context->state.rasterVertex;
    const CurrentAttribs& current = context->state.current;
    const Vertex former = vertex;
    PlaceRasterVertex(context, position);
    if (!ProjectRasterVertex(context, former)) {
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
    FinishVertex(context, &vertex, needs);
    procs.light = drawingLight;
    RecordHit(context);
}

static void SetRasterPosProgram(GLContext* context, const float position[4]) {
    Vertex& vertex = context->state.rasterVertex;
    const Vertex former = vertex;
    PlaceRasterVertex(context, position);
    context->geometry.batch.copyAttribs(context, &vertex);
    RunVertexProgram(context, &vertex);
    if (!ProjectRasterVertex(context, former)) {
        return;
    }
    if (!context->visual.rgba) {
        vertex.frontColor[0] = context->state.current.index;
    }
    FinishVertex(context, &vertex, VertexEyePosition | (context->geometry.needs.base & VertexFog));
    RecordHit(context);
}

static void SetWindowPosition(GLContext* context, const float position[4]) {
    Vertex& vertex = context->state.rasterVertex;
    const ViewportState& range = context->state.viewport;
    vertex.window[0] = position[0] + context->window.originXF;
    vertex.window[1] = BiasWindowY(context, position[1]);
    const float z = position[2];
    vertex.window[2] = float(!(z > 0) ? range.zNear
                             : z >= 1 ? range.zFar
                                      : range.zNear + double(z) * (float(range.zFar) - range.zNear));
    vertex.inverseW = 1;
    vertex.clip[3] = 1;
    vertex.flags = 0;
    vertex.eye[2] = 0;  // the raster distance
    vertex.eye[3] = 1;
    vertex.fogCoord = context->state.current.fogCoord;
    context->state.rasterValid = true;
    TakeCurrentColor(context);
    memcpy(vertex.texCoord, context->state.current.texCoord, sizeof vertex.texCoord);
    FinishVertex(context, &vertex, context->geometry.needs.base & VertexFog);
    RecordHit(context);
}

// ---- Entry points --------------------------------------------------------------------------------------------------

// Has set(context, position) take the given components; the others are 0, 0 and 1.
template <int N, class T, class Set> static void SetPosition(const T* v, Set set) {
    if (GLContext* context = GetContextOutsideBegin()) {
        ValidatePending(context);
        RefreshVertexProcs(context);
        float position[4] = {0, 0, 0, 1};
        std::transform(v, v + N, position, [](T component) { return float(component); });
        set(context, position);
    }
}

template <int N, class T> static void RasterPos(const T* v) {
    SetPosition<N>(v, [](GLContext* context, const float position[4]) {
        const bool byProgram = context->state.enable.bits & EnableVertexProgram;
        (byProgram ? SetRasterPosProgram : SetRasterPos)(context, position);
    });
}

template <int N, class T> static void WindowPos(const T* v) {
    SetPosition<N>(v, SetWindowPosition);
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
