#include "hwback/vertex_stage.h"

#include "geometry/geometry.h"
#include "hwback/hwback.h"

// The pattern of stippled polygons repeats every 32 pixels.
static void ComputeStippleCoords(const GLContext* context, Vertex* vertex) {
    const Matrix& combined = context->matrices.modelView.top->combined;
    combined.transform3(vertex->clip, vertex->object, &combined);
    const float w = vertex->clip[3], inverse = w == 0 ? 0 : 1 / w;
    float* coords = vertex->texCoord[context->textures.activeCount];
    coords[0] = (vertex->clip[0] * inverse + 1) * float(context->state.viewport.width) * 0.5f / 32;
    coords[1] = -(vertex->clip[1] * inverse + 1) * float(context->state.viewport.height) * 0.5f / 32;
}

void TransformHwVertices(GLContext* context, Vertex* vertices, int count) {
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        if (vertex->flags & VertexTexCoords) {  // kept from the batch before
            continue;
        }
        float normal[3];  // goes to the chip as it is
        memcpy(normal, vertex->normal, sizeof normal);
        FinishVertex3(context, vertex, context->hw.vertexStageNeeds);
        memcpy(vertex->normal, normal, sizeof normal);
        vertex->flags &= ~uint32_t(VertexEyeNormal);
        if (context->hw.emulation == Emulation::PolygonStipple) {
            ComputeStippleCoords(context, vertex);
        }
    }
}
