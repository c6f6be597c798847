// Takes runs of vertices from the program's coordinates to the window.
#include <emmintrin.h>

#include <cfloat>

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "vprog/vprog.h"

// ---- Four numbers at once ------------------------------------------------------------------------------------------

template <int Lane> static __m128 Splat(__m128 v) {  // the shuffle of integers spares a copy
    return _mm_castsi128_ps(_mm_shuffle_epi32(_mm_castps_si128(v), _MM_SHUFFLE(Lane, Lane, Lane, Lane)));
}

// The sides of the view volume that a point is beyond: for each axis below -w, above w. What is no number is above, and
// so is infinity.
static uint32_t OutcodesOf(__m128 clip, __m128 w) {
    w = _mm_min_ps(_mm_set1_ps(FLT_MAX), w);
    static constexpr uint32_t BelowAxes[8] = {0, 0x10000, 0x40000, 0x50000, 0x100000, 0x110000, 0x140000, 0x150000};
    const int below = _mm_movemask_ps(_mm_cmplt_ps(clip, -w)), above = _mm_movemask_ps(_mm_cmpnle_ps(clip, w));
    return BelowAxes[below & 7] | BelowAxes[above & 7] << 1;
}

// The columns of a matrix that transforms points. Sums run in their order, as in generated code: both give the same
// bits.
struct Columns {
    __m128 x, y, z, origin;

    explicit Columns(const Matrix& matrix)
        : x(_mm_loadu_ps(matrix.m)),
          y(_mm_loadu_ps(matrix.m + 4)),
          z(_mm_loadu_ps(matrix.m + 8)),
          origin(_mm_loadu_ps(matrix.m + 12)) {}
    void RoundAsChip() {
        const __m128 axes = AxesFromZero();
        x = AsChipHasIt(x, axes);
        y = AsChipHasIt(y, axes);
        z = AsChipHasIt(z, axes);
        origin = AsChipHasIt(origin, axes);
    }
    __m128 Transform(const float place[4]) const {
        const __m128 point = _mm_loadu_ps(place);
        return x * Splat<0>(point) + y * Splat<1>(point) + z * Splat<2>(point) + origin * Splat<3>(point);
    }
};

// ---- Places --------------------------------------------------------------------------------------------------------

void FindEyePositions(const GLContext* context, Vertex* vertices, int count) {
    const Columns modelView(context->matrices.modelView.top->matrix);
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        _mm_storeu_ps(vertex->eye, modelView.Transform(vertex->object));
        vertex->flags |= VertexEyePosition;
    }
}

// The application's planes that vertices are beyond.
static uint32_t ClipByUserPlanes(const GLContext* context, Vertex* vertices, int count) {
    if (!context->state.enable.clipPlanes) {
        return 0;
    }
    FindEyePositions(context, vertices, count);
    uint32_t all = 0;
    for (int i = 0; i < MaxClipPlanes; ++i) {
        if (!(context->state.enable.clipPlanes >> i & 1)) {
            continue;
        }
        const float* plane = context->state.transform.clipPlanes[i];
        for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
            const float* eye = vertex->eye;
            const bool outside = plane[0] * eye[0] + plane[1] * eye[1] + plane[2] * eye[2] + plane[3] * eye[3] < 0;
            const uint32_t outcode = outside ? VertexOutsideUserPlane0 << i : 0;
            vertex->flags |= outcode;
            all |= outcode;
        }
    }
    return all;
}

// The way from clip coordinates to the window.
struct ToWindow {
    __m128 scale, center;

    explicit ToWindow(const WindowTransform& window)
        : scale(_mm_setr_ps(window.scale[0], window.scale[1], window.scale[2], 0)),
          center(_mm_setr_ps(window.center[0], window.center[1], window.center[2], 0)) {}
    // Answers the sides of the view volume that the vertex is beyond.
    uint32_t Place(Vertex* vertex, __m128 clip) const {
        const __m128 w = Splat<3>(clip);
        const __m128 inverse = _mm_and_ps(_mm_set1_ps(1) / w, _mm_cmpge_ps(w, _mm_set1_ps(FLT_MIN)));
        const uint32_t outcodes = OutcodesOf(clip, w);
        _mm_storeu_ps(vertex->window, clip * inverse * scale + center);
        vertex->inverseW = _mm_cvtss_f32(inverse);
        vertex->flags |= VertexProjected | outcodes;
        return outcodes;
    }
};

uint32_t ProjectVertex(GLContext* context, Vertex* vertex) {
    return ClipByUserPlanes(context, vertex, 1) | ToWindow(context->window).Place(vertex, _mm_loadu_ps(vertex->clip));
}

uint32_t PlaceRun(GLContext* context, Vertex* vertices, int count) {
    Columns combined(context->matrices.modelView.top->combined);
    combined.RoundAsChip();
    const ToWindow toWindow(context->window);
    uint32_t all = ClipByUserPlanes(context, vertices, count);
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        const __m128 clip = combined.Transform(vertex->object);
        _mm_storeu_ps(vertex->clip, clip);
        all |= toWindow.Place(vertex, clip);
    }
    return all;
}

uint32_t PlaceRunByProgram(GLContext* context, Vertex* vertices, int count) {
    const bool byProgram = ProgramSetsPositions(context);
    uint32_t all = 0;
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        RunVertexProgram(context, vertex);
        vertex->flags |= VertexFrontColor | VertexBackColor | VertexTexCoords | VertexEyeNormal;  // there is no more
        if (byProgram) {
            all |= ProjectVertex(context, vertex);
        }
    }
    return byProgram ? all : PlaceRun(context, vertices, count);
}

// ---- Normals -------------------------------------------------------------------------------------------------------

static __m128 Normalize(__m128 v) {
    const __m128 squares = v * v;
    const __m128 length2 = Splat<0>(squares) + Splat<1>(squares) + Splat<2>(squares);
    return _mm_and_ps(v / _mm_sqrt_ps(length2), _mm_cmpgt_ps(length2, _mm_setzero_ps()));
}

// For matrices without perspective.
static void TransformNormals(GLContext* context, Vertex* vertices, int count) {
    const MatrixStackEntry* top = ModelViewWithInverse(context);
    const float* m = top->inverse.m;
    const uint32_t enables = context->state.enable.bits;
    const __m128 scale = _mm_set1_ps(enables & EnableRescaleNormal ? top->normalScale : 1);
    const __m128 x = _mm_loadu_ps(m) * scale, y = _mm_loadu_ps(m + 4) * scale, z = _mm_loadu_ps(m + 8) * scale;
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        if (vertex->flags & VertexEyeNormal) {
            continue;
        }
        const float* normal = vertex->normal;
        const __m128 eye = x * _mm_set1_ps(normal[0]) + y * _mm_set1_ps(normal[1]) + z * _mm_set1_ps(normal[2]);
        _mm_storeu_ps(vertex->normal, enables & EnableNormalize ? Normalize(eye) : eye);
        vertex->flags |= VertexEyeNormal;
    }
}

// Computes the colours of a side that vertices still lack.
static void FinishColors(GLContext* context, int face, Vertex* vertices, int count, VertexFlag color) {
    for (int end, i = 0; i < count; i = end + 1) {
        for (end = i; end < count && !(vertices[end].flags & color); ++end) {
            vertices[end].flags |= color;
        }
        if (end > i) {
            context->geometry.procs.light(context, face, vertices + i, end - i);
        }
    }
}

void FinishRun(GLContext* context, Vertex* vertices, int count, uint32_t needs) {
    if (needs & VertexEyePosition) {
        FindEyePositions(context, vertices, count);
    }
    if (needs & VertexEyeNormal && !HasPerspective(context->matrices.modelView.top->matrix)) {
        TransformNormals(context, vertices, count);
    }
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        FinishVertex(context, vertex, needs & ~uint32_t(VertexFrontColor | VertexBackColor));
    }
    if (needs & VertexFrontColor) {
        FinishColors(context, 0, vertices, count, VertexFrontColor);
    }
    if (needs & VertexBackColor) {
        FinishColors(context, 1, vertices, count, VertexBackColor);
    }
}
