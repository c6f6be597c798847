// What primitives need that the chip can't do: the driver transforms from there on, until they have done without it for
// a while.
#include "glcore/glcore.h"
#include "hwback/validators.h"

// Vertices. The driver's transform of so many costs more than changing hands twice.
constexpr int Patience = 500;

bool NotePrimitiveNeed(GLContext* context, PrimitiveNeed need) {
    RecentNeeds& recent = context->hw.recent;
    recent.seen |= need;
    if (recent.needs & need) {
        return false;
    }
    recent.needs |= need;
    if (!context->hw.softwareTnl) {
        MarkDirty(context, DIRTY_GENERIC);
    }
    return !context->hw.softwareTnl;
}

void ReviewPrimitiveNeeds(GLContext* context, const Vertex* vertices, int count) {
    RecentNeeds& recent = context->hw.recent;
    for (const Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        recent.seen |= vertex->object[3] != 1 ? NeedPlaceW : 0u;
        recent.seen |= vertex->flags & VertexEdge ? 0u : NeedHiddenEdges;
        for (int unit = 0; unit < context->textures.activeCount; ++unit) {
            recent.seen |= vertex->texCoord[unit][3] != 1 ? NeedTextureQ : 0u;
        }
    }
    recent.vertices += count;
    if (recent.vertices < Patience) {
        return;
    }
    if (recent.needs & ~recent.seen) {
        MarkDirty(context, DIRTY_GENERIC);
    } else {
        recent.seen = 0;
        recent.vertices = 0;
    }
}

void UpdatePrimitiveNeeds(GLContext* context) {
    RecentNeeds& recent = context->hw.recent;
    if (recent.vertices >= Patience && context->validation.beginState != InsideBegin) {
        recent = {.needs = recent.needs & recent.seen};
    }
    if (context->hw.look.frontMode != GL_FILL && !context->geometry.edgeFlagBit) {
        recent.needs |= NeedHiddenEdges;
    }
}
