// Computes for single vertices what they lack beside their place in the window.
#include "geometry/geometry.h"
#include "glcore/glcore.h"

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
        FindEyePositions(context, vertex, 1);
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
        procs.light(context, 0, vertex, 1);
    }
    if (missing & VertexBackColor) {
        procs.light(context, 1, vertex, 1);
    }
    vertex->flags |= missing;
}
