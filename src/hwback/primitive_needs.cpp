// What primitives need that the chip can't do: the driver transforms from there on, until they have done without it for
// a while.
#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/validators.h"

// Vertices. The driver's transform of so many costs as much as changing hands twice.
constexpr int Patience = 100;

bool NotePrimitiveNeed(GLContext* context, PrimitiveNeed need) {
    RecentNeeds& recent = context->hw.recent;
    recent.verticesSince[__builtin_ctz(need)] = 0;
    if (recent.needs & need || Chosen.disableTnL) {  // the driver transforms in any case
        return false;
    }
    recent.needs |= need;
    if (!context->hw.softwareTnl) {
        MarkDirty(context, DIRTY_GENERIC);
    }
    return !context->hw.softwareTnl;
}

bool NotePlaceW(GLContext* context) {
    const bool takesOver = NotePrimitiveNeed(context, NeedPlaceW);
    // When the driver takes over behind a projected texture, fog comes back to the pixels.
    const bool fogReturns = takesOver && HasMode(context, RMF_VERTEX_FOG) && AnyUnitOfKind(context, KindProjective);
    if (!HasMode(context, RMF_FRAGMENT_FOG) && !fogReturns) {
        return takesOver;
    }
    RecentNeeds& recent = context->hw.recent;
    recent.needs |= NeedVertexFog;
    recent.verticesSince[__builtin_ctz(NeedVertexFog)] = Patience - 1;  // other primitives would look different
    MarkDirty(context, DIRTY_GENERIC);
    return true;
}

static uint32_t FindNeeds(const GLContext* context, const Vertex* vertices, int count) {
    const bool byColor = LightsByColor(context);
    uint32_t needs = 0;
    for (const Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        needs |= vertex->object[3] != 1 ? NeedPlaceW : 0u;
        needs |= vertex->flags & VertexEdge ? 0u : NeedHiddenEdges;
        needs |= byColor && DifferBrightly(vertex->generic[GenericColor], context->state.current.color)
                     ? NeedBrightColors
                     : 0u;
        for (int unit = 0; unit < context->textures.activeCount; ++unit) {
            needs |= vertex->texCoord[unit][3] != 1 ? NeedTextureQ : 0u;
        }
    }
    return needs;
}

void ReviewPrimitiveNeeds(GLContext* context, const Vertex* vertices, int count) {
    RecentNeeds& recent = context->hw.recent;
    const uint32_t seen = FindNeeds(context, vertices, count);
    for (int i = 0; i < PrimitiveNeedCount; ++i) {
        int32_t& since = recent.verticesSince[i];
        since = seen >> i & 1 ? 0 : std::min(since + count, Patience);
        if (recent.needs >> i & 1 && since == Patience) {
            MarkDirty(context, DIRTY_GENERIC);
        }
    }
}

bool ForgetPrimitiveNeeds(GLContext* context, int vertices, uint32_t kept) {
    RecentNeeds& recent = context->hw.recent;
    kept |= context->geometry.edgeFlagBit ? 0u : NeedHiddenEdges;
    if (!(recent.needs & ~kept) || vertices < Patience) {
        return false;
    }
    recent.needs &= kept;
    MarkDirty(context, DIRTY_GENERIC);
    return true;
}

void UpdatePrimitiveNeeds(GLContext* context) {
    RecentNeeds& recent = context->hw.recent;
    for (int i = 0; i < PrimitiveNeedCount && context->validation.beginState != InsideBegin; ++i) {
        if (recent.verticesSince[i] == Patience) {
            recent.needs &= ~(1u << i);
            recent.verticesSince[i] = 0;
        }
    }
    if (context->hw.look.frontMode != GL_FILL && !context->geometry.edgeFlagBit) {
        recent.needs |= NeedHiddenEdges;
    }
}
