// Triangles that are parts of larger faces: what lies between two of them is no edge.
#pragma once

#include "context/context.h"

// Calls draw() for a triangle of which some sides don't count as edges; each starts at the corner of its number.
struct HiddenSides {
    bool first = false, second = false, third = false;
};
template <class Draw> void DrawWithoutSides(Vertex* a, Vertex* b, Vertex* c, HiddenSides hidden, Draw draw) {
    Vertex* const corners[] = {a, b, c};
    const uint32_t edges[] = {hidden.first ? a->flags & VertexEdge : 0, hidden.second ? b->flags & VertexEdge : 0,
                              hidden.third ? c->flags & VertexEdge : 0};
    for (int i = 0; i < 3; ++i) {
        corners[i]->flags &= ~edges[i];
    }
    draw();
    for (int i = 0; i < 3; ++i) {
        corners[i]->flags |= edges[i];
    }
}
