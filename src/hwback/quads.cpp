// Large points and wide lines: two triangles each. A chip that transforms gets them in the program's own coordinates,
// unless that gives another picture than corners in the window.
#include <emmintrin.h>

#include <algorithm>
#include <cmath>

#include "device/device.h"
#include "geometry/geometry.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "hwemit/hwemit.h"
#include "swrast/swrast.h"

// ---- From pixels to the program's coordinates ----------------------------------------------------------------------

static float Dot(const float a[3], const float b[3]) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

static void Cross(float out[3], const float a[3], const float b[3]) {
    for (int i = 0; i < 3; ++i) {
        const int j = (i + 1) % 3, k = (i + 2) % 3;
        out[i] = a[j] * b[k] - a[k] * b[j];
    }
}

// Finds the moves that shift a vertex by a pixel along x and along y, where its w is 1, and leave w and the depth
// alone. False when there are none: in skewed views, and for what is flattened to a plane that is seen at an angle.
static bool FindPixelSteps(GLContext* context) {
    const float* m = context->matrices.modelView.top->combined.m;
    float rows[4][3], across[3];
    for (int i = 0; i < 12; ++i) {
        rows[i % 4][i / 4] = m[i];
    }
    const auto isZero = [](const float row[3]) { return Dot(row, row) == 0; };
    Cross(across, rows[0], rows[1]);
    const float* depth = !isZero(rows[3]) ? rows[3] : !isZero(rows[2]) ? rows[2] : across;
    for (int axis = 0; axis < 2; ++axis) {
        float* step = context->hw.pixelSteps[axis];
        Cross(step, rows[1 - axis], depth);
        const float scale = 1 / (Dot(rows[axis], step) * context->window.scale[axis]);
        for (int i = 0; i < 3; ++i) {
            step[i] *= scale;
        }
        constexpr float smallest = 1e-7f;  // what a depth of 24 bits just tells apart
        if (!std::isfinite(scale) || !(std::fabs(Dot(rows[2], step)) < smallest)) {
            return false;
        }
    }
    return true;
}

// ---- Choice --------------------------------------------------------------------------------------------------------

// The chip cuts at the viewport what the driver's corners reach beyond it.
static bool ShowsMoreThanViewport(const GLContext* context) {
    const WindowTransform& window = context->window;
    const ViewportState& viewport = context->state.viewport;
    const Box& box = window.clipBox;
    const int64_t left = viewport.x, y = viewport.y;
    const int64_t low = window.yInverted ? window.drawableHeight - y - viewport.height : y;
    return box.x0 < left || box.x1 > left + viewport.width || box.y0 < low || box.y1 > low + viewport.height;
}

// Whether the coordinates of the vertices in the view have the digits for a step: it comes out right to a sixteenth of
// a pixel.
static bool AreFineEnough(const GLContext* context, const Vertex* vertices, int count) {
    const float(&steps)[2][4] = context->hw.pixelSteps;
    const float smaller = std::min(Dot(steps[0], steps[0]), Dot(steps[1], steps[1]));
    constexpr float finest = 0x1p-40f;
    return std::all_of(vertices, vertices + count, [=](const Vertex& vertex) {
        const float w = vertex.clip[3];
        return vertex.flags & VertexOutcodes || Dot(vertex.object, vertex.object) * finest < smaller * w * w;
    });
}

namespace {

// Lines that a plane cuts. The driver ends them there, before they get their width.
struct CutLines {
    const Vertex* v;
    bool any = false;

    void Line(int a, int b) {
        const uint32_t first = v[a].flags & VertexOutcodes, second = v[b].flags & VertexOutcodes;
        any |= (first | second) && !(first & second);
    }
    void Point(int) {}
    void Triangle(int a, int b, int c) { Line(a, b), Line(b, c), Line(c, a); }
    void Quad(int a, int b, int c, int d) { Line(a, b), Line(b, c), Line(c, d), Line(d, a); }
};

}  // namespace

bool ChipTakesQuads(GLContext* context, GLenum mode, Vertex* vertices, int count) {
    if (!FindPixelSteps(context) || ShowsMoreThanViewport(context)) {
        return false;
    }
    const uint32_t outcodes = PlaceRun(context, vertices, count);
    CutLines lines = {vertices};
    if (outcodes) {
        ForEachPrimitive(mode, 0, count, lines);
        if (mode == GL_LINE_LOOP) {
            lines.Line(count - 1, 0);
        }
    }
    return !lines.any && AreFineEnough(context, vertices, count);
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

// Moves a vertex by some pixels, in the coordinates that the chip gets.
static __m128 FindMove(const HwState& hw, const Vertex* vertex, float x, float y) {
    if (hw.softwareTnl) {
        return _mm_setr_ps(x, y, 0, 0);
    }
    const __m128 toRight = _mm_loadu_ps(hw.pixelSteps[0]), down = _mm_loadu_ps(hw.pixelSteps[1]);
    return (toRight * _mm_set1_ps(x) + down * _mm_set1_ps(y)) * _mm_set1_ps(vertex->clip[3]);
}

// A vertex as the chip gets it, around which two corners lie.
struct QuadEnd {
    uint32_t words[8 + 3 * MaxTextureUnits];  // with the place first
    int size;
    __m128 place, firstWords;

    QuadEnd(const GLContext* context, const Vertex* vertex) {
        const HwState& hw = context->hw;
        size = int(hw.writeVertices[ClassTriangles](context, words, vertex, 1) - words);
        firstWords = _mm_loadu_ps(reinterpret_cast<const float*>(words));
        place = hw.softwareTnl ? firstWords : _mm_loadu_ps(vertex->object);
    }
    // The first four words of a corner: x, y and z move.
    __m128 Corner(__m128 move) const {
        const __m128 moved = place + move, lastOfBoth = _mm_unpackhi_ps(moved, firstWords);
        return _mm_shuffle_ps(moved, lastOfBoth, _MM_SHUFFLE(3, 0, 1, 0));
    }
};

// The face that isn't culled, or else the front, which has the colours of points and lines.
static bool ShowsClockwiseFaces(const GLContext* context) {
    return context->state.enable.bits & EnableCullFace ? context->hw.setupWords[ClassTriangles] & SETUP_CULL_CCW
                                                       : context->state.polygon.frontFace == GL_CW;
}

// The corners run clockwise on the screen, the first two around a. The last two give a flat colour.
static void EmitQuad(GLContext* context, const QuadEnd& a, const QuadEnd& b, const __m128 (&corners)[4]) {
    static constexpr uint8_t orders[2][6] = {{1, 0, 3, 1, 3, 2}, {0, 1, 2, 0, 2, 3}};
    uint32_t* out = *context->device.writeCursor;
    for (const uint8_t number : orders[ShowsClockwiseFaces(context)]) {
        const uint32_t* words = number < 2 ? a.words : b.words;
        _mm_storeu_ps(reinterpret_cast<float*>(out), corners[number]);
        for (int i = 4; i < a.size; ++i) {
            out[i] = words[i];
        }
        out += a.size;
    }
    *context->device.writeCursor = out;
}

void EmitPointAsQuad(GLContext* context, const Vertex* a) {
    const float size = FindPointSize(context, a, float(context->state.point.integerSize));
    const float half = std::max(size, 1.0f) * 0.5f;  // a smaller one may fall between the centres of pixels
    const QuadEnd end(context, a);
    const __m128 up = FindMove(context->hw, a, half, -half), down = FindMove(context->hw, a, half, half);
    EmitQuad(context, end, end, {end.Corner(-down), end.Corner(up), end.Corner(down), end.Corner(-up)});
}

void EmitLineAsQuad(GLContext* context, const Vertex* a, const Vertex* b) {
    const float half = float(context->state.line.integerWidth) * 0.5f;
    const float dx = b->window[0] - a->window[0], dy = b->window[1] - a->window[1];
    const bool alongY = std::fabs(dy) > std::fabs(dx);
    const float x = alongY ? std::copysign(half, dy) : 0, y = alongY ? 0 : -std::copysign(half, dx);
    const QuadEnd first(context, a), second(context, b);
    const __m128 moveA = FindMove(context->hw, a, x, y), moveB = FindMove(context->hw, b, x, y);
    EmitQuad(context, first, second,
             {first.Corner(-moveA), first.Corner(moveA), second.Corner(moveB), second.Corner(-moveB)});
}

// ---- For the chip to transform -------------------------------------------------------------------------------------

static void OpenForFaces(GLContext* context) {
    if (context->geometry.mode >= GL_TRIANGLES) {  // a run of them makes more than there is room for at once
        context->device.beginObjectPrim(context, PrimTriangles);
    }
}

void DrawPointAsObjectQuad(GLContext* context, Vertex* a) {
    if (a->flags & VertexOutcodes) {
        return;
    }
    if (DistanceSizesPoints(context)) {
        FinishVertex(context, a, VertexEyePosition);
    }
    OpenForFaces(context);
    EmitPointAsQuad(context, a);
}

void DrawLineAsObjectQuad(GLContext* context, Vertex* a, Vertex* b) {
    if (!((a->flags | b->flags) & VertexOutcodes)) {
        OpenForFaces(context);
        EmitLineAsQuad(context, a, b);
    }
}
