// How vertices make primitives: written here once, for all that draws runs of them.
#pragma once

#include <algorithm>

#include "geometry/state.h"

// The sides of a triangle that don't count as edges; each starts at the corner of its number.
struct HiddenSides {
    bool first = false, second = false, third = false;
};

// Calls draw(a, b, c, hidden) for the halves of a quadrilateral whose corners run around it. Whatever draws it, and
// however it is shaded, it is halved here: passes over one shape have to find the same depths. Both halves end in the
// vertex that gives a flat colour.
template <class Corner, class Draw>
[[gnu::always_inline]] inline void ForEachHalf(Corner a, Corner b, Corner c, Corner d, Draw draw) {
    draw(a, b, d, HiddenSides{.second = true});
    draw(b, c, d, HiddenSides{.third = true});
}

// Calls a sink for each primitive that is complete with a vertex from `first` on, of `count` vertices by number.
// Answers where the next call goes on when more vertices have come. The last vertex of a triangle gives its flat
// colour.
//
// A sink has Point(a), Line(a, b) and Triangle(a, b, c). It may have Quad(a, b, c, d), whose corners run around it, or
// gets its halves; and TrianglePair(i) for the two triangles of a strip that end in i and i + 1. A loop's last line,
// back to its start, is left to the caller.
template <class Sink>
[[gnu::always_inline]] inline int ForEachPrimitive(GLenum mode, int first, int count, Sink&& sink) {
    const auto quad = [&sink](int a, int b, int c, int d) {
        if constexpr (requires { sink.Quad(a, b, c, d); }) {
            sink.Quad(a, b, c, d);
        } else {
            ForEachHalf(a, b, c, d, [&sink](int i, int j, int k, HiddenSides) { sink.Triangle(i, j, k); });
        }
    };
    int i = first;
    switch (mode) {
        case GL_POINTS:
            for (; i < count; ++i) {
                sink.Point(i);
            }
            return i;
        case GL_LINES:
            for (; i + 1 < count; i += 2) {
                sink.Line(i, i + 1);
            }
            return i;
        case GL_LINE_LOOP:
        case GL_LINE_STRIP:
            for (i = std::max(i, 1); i < count; ++i) {
                sink.Line(i - 1, i);
            }
            return i;
        case GL_TRIANGLES:
            for (; i + 2 < count; i += 3) {
                sink.Triangle(i, i + 1, i + 2);
            }
            return i;
        case GL_TRIANGLE_STRIP:  // every second one runs the other way
            i = std::max(i, 2);
            if (i & 1 && i < count) {
                sink.Triangle(i - 1, i - 2, i);
                ++i;
            }
            for (; i + 1 < count; i += 2) {
                if constexpr (requires { sink.TrianglePair(i); }) {
                    sink.TrianglePair(i);
                } else {
                    sink.Triangle(i - 2, i - 1, i);
                    sink.Triangle(i, i - 1, i + 1);
                }
            }
            if (i < count) {
                sink.Triangle(i - 2, i - 1, i);
                ++i;
            }
            return i;
        case GL_TRIANGLE_FAN:
            for (i = std::max(i, 2); i < count; ++i) {
                sink.Triangle(0, i - 1, i);
            }
            return i;
        case GL_POLYGON:  // has the colour of its first vertex
            for (i = std::max(i, 2); i < count; ++i) {
                sink.Triangle(i - 1, i, 0);
            }
            return i;
        case GL_QUADS:
            for (; i + 3 < count; i += 4) {
                quad(i, i + 1, i + 2, i + 3);
            }
            return i;
        default:
            for (; i + 3 < count; i += 2) {
                quad(i + 2, i, i + 1, i + 3);
            }
            return i;
    }
}

// The same for all of a run, with open() each time before so many vertices that a command buffer has room for what they
// make.
template <class Sink, class Open> inline void ForEachPart(GLenum mode, int count, Sink& sink, Open open) {
    for (int next = 0, end = 0; end < count;) {
        end = std::min(end + BatchSize, count);
        open();
        next = ForEachPrimitive(mode, next, end, sink);
    }
}

// Triangles that share vertices: the numbers of their corners in a run.
struct TriangleCorners {
    const uint8_t* numbers;  // null: the run's vertices make primitives in their own order
    int count;
};

template <class Sink, class Open> inline void ForEachPart(const TriangleCorners& corners, Sink& sink, Open open) {
    for (int i = 0; i < corners.count; i += 3) {
        if (i % BatchSize == 0) {
            open();
        }
        sink.Triangle(corners.numbers[i], corners.numbers[i + 1], corners.numbers[i + 2]);
    }
}

// Calls draw() for a triangle of which some sides don't count as edges.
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

// What a batch that is drawn before its primitive ends leaves for the next one.
struct Continuation {
    int drawn;  // vertices that this batch draws
    int kept;
    int from[3];  // their numbers in it
};

Continuation ContinueAfter(GLenum mode, int count);
