#include "geometry/primitives.h"

static Continuation KeepLast(int drawn, int count, int kept) {
    Continuation result = {drawn, kept, {}};
    for (int i = 0; i < kept; ++i) {
        result.from[i] = count - kept + i;
    }
    return result;
}

Continuation ContinueAfter(GLenum mode, int count) {
    static constexpr int minimum[10] = {1, 2, 2, 2, 3, 3, 3, 4, 4, 3};
    const int odd = count & 1;
    if (count < minimum[mode]) {
        return KeepLast(0, count, count);
    }
    switch (mode) {
        case GL_POINTS: return {count, 0, {}};
        case GL_LINES:
        case GL_TRIANGLES:
        case GL_QUADS: {
            const int rest = count % minimum[mode];
            return KeepLast(count - rest, count, rest);
        }
        case GL_LINE_LOOP:
        case GL_LINE_STRIP: return KeepLast(count, count, 1);
        case GL_TRIANGLE_STRIP:  // after an odd number a triangle without area keeps the winding
            return odd ? Continuation{count, 3, {count - 2, count - 2, count - 1}} : KeepLast(count, count, 2);
        case GL_QUAD_STRIP: return KeepLast(count - odd, count, 2 + odd);
        default: return {count, 2, {0, count - 1}};
    }
}
