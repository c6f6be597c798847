// Readies single vertices for use by the driver: their place in the window at once, all else when it is asked for.
#include "geometry/geometry.h"
#include "glcore/glcore.h"

// ---- Projection ----------------------------------------------------------------------------------------------------

// Two bits for each axis: below -w, above w. What is no number is above, and so is infinity.
static uint32_t FindOutcodes(const float clip[4]) {
    const float w = std::min(clip[3], FLT_MAX);
    uint32_t outcodes = 0;
    for (int axis = 0; axis < 3; ++axis) {
        outcodes |= uint32_t(clip[axis] < -w) << (16 + 2 * axis) | uint32_t(!(clip[axis] <= w)) << (17 + 2 * axis);
    }
    return outcodes;
}

void PlaceInWindow(const GLContext* context, Vertex* vertex, float inverseW) {
    for (int axis = 0; axis < 3; ++axis) {
        vertex->window[axis] =
            vertex->clip[axis] * inverseW * context->window.scale[axis] + context->window.center[axis];
    }
}

// The application's planes that the vertex is beyond.
static uint32_t FindUserOutcodes(GLContext* context, Vertex* vertex) {
    FinishVertex(context, vertex, VertexEyePosition);
    uint32_t outcodes = 0;
    for (int i = 0; i < MaxClipPlanes; ++i) {
        const float *plane = context->state.transform.clipPlanes[i], *eye = vertex->eye;
        const bool on = context->state.enable.clipPlanes >> i & 1;
        if (on && plane[0] * eye[0] + plane[1] * eye[1] + plane[2] * eye[2] + plane[3] * eye[3] < 0) {
            outcodes |= VertexOutsideUserPlane0 << i;
        }
    }
    return outcodes;
}

uint32_t ProjectVertex(GLContext* context, Vertex* vertex) {
    const uint32_t userOutcodes = context->state.enable.clipPlanes ? FindUserOutcodes(context, vertex) : 0;
    const uint32_t outcodes = userOutcodes | FindOutcodes(vertex->clip);
    vertex->flags |= VertexProjected;
    vertex->inverseW = InverseOf(vertex->clip[3]);
    if (!outcodes) {
        PlaceInWindow(context, vertex, vertex->inverseW);
    }
    return outcodes;
}

// ---- What is asked for ---------------------------------------------------------------------------------------------

static void TransformNormal(GLContext* context, Vertex* vertex) {
    const MatrixStackEntry* top = ModelViewWithInverse(context);
    float* normal = vertex->normal;
    const float* object = vertex->object;
    if (top->inverse.type == MATRIX_GENERAL) {  // the plane through the vertex is what transforms
        const float distance = normal[0] * object[0] + normal[1] * object[1] + normal[2] * object[2];
        normal[3] = object[3] == 0 ? 0 : -distance / object[3];
    }
    top->inverse.transform3(normal, normal, &top->inverse);
    if (context->state.enable.bits & EnableNormalize) {
        NormalizeVector3(normal, normal);
    } else if (context->state.enable.bits & EnableRescaleNormal) {
        for (int i = 0; i < 3; ++i) {
            normal[i] *= top->normalScale;
        }
    }
}

// The order matters: each step reads what those before it made.
void ComputeMissing(GLContext* context, Vertex* vertex, uint32_t missing) {
    const GeometryProcs& procs = context->geometry.procs;
    if (missing & VertexEyePosition) {
        const Matrix& modelView = context->matrices.modelView.top->matrix;
        modelView.transform4(vertex->eye, vertex->object, &modelView);
    }
    if (missing & VertexEyeNormal) {
        TransformNormal(context, vertex);
    }
    if (missing & VertexFog) {
        vertex->fog = procs.fogFactor(context, vertex);
    }
    if (missing & VertexTexCoords) {
        procs.texCoords(context, vertex);
    }
    if (missing & VertexFrontColor) {
        procs.light(context, 0, vertex);
    }
    if (missing & VertexBackColor) {
        procs.light(context, 1, vertex);
    }
    vertex->flags |= missing;
}
