#include "hwback/vertex_stage.h"

#include "geometry/geometry.h"
#include "hwback/hwback.h"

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
    }
}
