// Evaluates the enabled maps and draws the results as ordinary vertices.
#include <emmintrin.h>

#include <algorithm>

#include "glcore/glcore.h"
#include "icd/entries.h"

constexpr int MaxEvalOrder = ImplementationLimits{}.evalOrder;

// ---- Bernstein polynomials -----------------------------------------------------------------------------------------

namespace {

// The polynomials of one direction at one parameter; maps of the same order and domain share them.
struct Basis {
    float values[MaxEvalOrder], derivatives[MaxEvalOrder];
    float parameter;
    int order = 0;
    bool derived;

    void Compute(int newOrder, float newParameter, bool derive) {
        if (order == newOrder && parameter == newParameter && (derived || !derive)) {
            return;
        }
        order = newOrder;
        parameter = newParameter;
        derived = derive;
        values[0] = 1;
        for (int degree = 1; degree < order; ++degree) {
            if (derive && degree == order - 1) {
                Derive();
            }
            Raise(degree);
        }
        if (order == 1) {
            derivatives[0] = 0;
        }
    }

private:
    void Raise(int degree) {
        float carry = 0;
        for (int i = 0; i < degree; ++i) {
            const float next = parameter * values[i];
            values[i] = (1 - parameter) * values[i] + carry;
            carry = next;
        }
        values[degree] = carry;
    }
    // From the values of the next lower degree. A constant factor is left out: only the direction counts.
    void Derive() {
        derivatives[0] = -values[0];
        for (int i = 1; i < order - 1; ++i) {
            derivatives[i] = values[i - 1] - values[i];
        }
        derivatives[order - 1] = values[order - 2];
    }
};

// What the maps give for one vertex. The sizes are 0 for what no map gives; numbers beyond them mean nothing.
struct EvaluatedPoint {
    int vertexSize, texCoordSize;
    bool hasNormal, hasColor;
    float vertex[4], texCoord[4], normal[4];
    float color[4];  // the index in the first, without RGBA
};

enum MapIndex {
    MapColor4,
    MapIndexes,
    MapNormal,
    MapTexCoord1,
    MapTexCoord4 = MapTexCoord1 + 3,
    MapVertex3,
    MapVertex4
};

// ---- One point -----------------------------------------------------------------------------------------------------

static __m128 SumRow(const float* point, int components, int order, const float* values) {
    __m128 sum = _mm_setzero_ps();
    for (int i = 0; i < order; ++i, point += components) {
        sum += _mm_set1_ps(values[i]) * _mm_loadu_ps(point);
    }
    return sum;
}

class Evaluator1 {
public:
    Evaluator1(const GLContext* context, float u) : context(context), u(u) {}
    bool IsEnabled(int index) const { return context->state.enable.map1 >> index & 1; }

    void Evaluate(int index, float (&out)[4]) {
        const EvalMap1& map = context->geometry.maps1[index];
        basis.Compute(map.order, (u - map.u1) / (map.u2 - map.u1), false);
        _mm_storeu_ps(out, SumRow(map.points, map.components, map.order, basis.values));
    }
    bool MakeNormalAndVertex(EvaluatedPoint*) { return false; }

private:
    const GLContext* context;
    float u;
    Basis basis;
};

class Evaluator2 {
public:
    Evaluator2(const GLContext* context, float u, float v) : context(context), u(u), v(v) {}
    bool IsEnabled(int index) const { return context->state.enable.map2 >> index & 1; }

    void Evaluate(int index, float (&out)[4]) {
        const EvalMap2& map = Prepare(index, false);
        Sum(map, uBasis.values, vBasis.values, out);
    }

    // With GL_AUTO_NORMAL the surface gives the normal; without a vertex map there is neither.
    bool MakeNormalAndVertex(EvaluatedPoint* point) {
        if (!(context->state.enable.bits & EnableAutoNormal)) {
            return false;
        }
        const int size = IsEnabled(MapVertex4) ? 4 : IsEnabled(MapVertex3) ? 3 : 0;
        if (size > 0) {
            const EvalMap2& map = Prepare(size == 4 ? MapVertex4 : MapVertex3, true);
            float du[4], dv[4];
            Sum(map, uBasis.values, vBasis.values, point->vertex);
            Sum(map, uBasis.derivatives, vBasis.values, du);
            Sum(map, uBasis.values, vBasis.derivatives, dv);
            if (size == 4) {
                Project(point->vertex, du);
                Project(point->vertex, dv);
            }
            if ((map.u2 < map.u1) != (map.v2 < map.v1)) {  // one domain runs backwards
                std::swap(du, dv);
            }
            const float cross[3] = {du[1] * dv[2] - du[2] * dv[1], du[2] * dv[0] - du[0] * dv[2],
                                    du[0] * dv[1] - du[1] * dv[0]};
            NormalizeVector3(point->normal, cross);
            point->hasNormal = true;
        }
        point->vertexSize = size;
        return true;
    }

private:
    const EvalMap2& Prepare(int index, bool derive) {
        const EvalMap2& map = context->geometry.maps2[index];
        uBasis.Compute(map.uOrder, (u - map.u1) / (map.u2 - map.u1), derive);
        vBasis.Compute(map.vOrder, (v - map.v1) / (map.v2 - map.v1), derive);
        return map;
    }
    static void Sum(const EvalMap2& map, const float* uValues, const float* vValues, float (&out)[4]) {
        const int rowSize = map.vOrder * map.components;
        __m128 sum = _mm_setzero_ps();
        for (int i = 0; i < map.uOrder; ++i) {
            sum += _mm_set1_ps(uValues[i]) * SumRow(map.points + i * rowSize, map.components, map.vOrder, vValues);
        }
        _mm_storeu_ps(out, sum);
    }
    // The derivative of the point's place after the division by w, but for its length.
    static void Project(const float* point, float* derivative) {
        for (int c = 0; c < 3; ++c) {
            derivative[c] = derivative[c] * point[3] - point[c] * derivative[3];
        }
    }

    const GLContext* context;
    float u, v;
    Basis uBasis, vBasis;
};

}  // namespace

template <class Evaluator> static EvaluatedPoint EvaluatePoint(const GLContext* context, Evaluator&& evaluator) {
    EvaluatedPoint point;
    point.hasNormal = false;
    if (!evaluator.MakeNormalAndVertex(&point)) {
        point.hasNormal = evaluator.IsEnabled(MapNormal);
        if (point.hasNormal) {
            evaluator.Evaluate(MapNormal, point.normal);
        }
        point.vertexSize = evaluator.IsEnabled(MapVertex4) ? 4 : evaluator.IsEnabled(MapVertex3) ? 3 : 0;
        if (point.vertexSize > 0) {
            evaluator.Evaluate(point.vertexSize == 4 ? MapVertex4 : MapVertex3, point.vertex);
        }
    }
    const int colorMap = context->visual.rgba ? MapColor4 : MapIndexes;
    point.hasColor = evaluator.IsEnabled(colorMap);
    if (point.hasColor) {
        evaluator.Evaluate(colorMap, point.color);
    }
    point.texCoordSize = 4;
    while (point.texCoordSize > 0 && !evaluator.IsEnabled(MapTexCoord1 + point.texCoordSize - 1)) {
        --point.texCoordSize;
    }
    if (point.texCoordSize > 0) {
        evaluator.Evaluate(MapTexCoord1 + point.texCoordSize - 1, point.texCoord);
    }
    return point;
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

// Makes a point's attributes current and gives its vertex, as an application would.
static void IssuePoint(GLContext* context, const EvaluatedPoint& point) {
    if (point.hasColor) {
        context->visual.rgba ? ExecColor4fv(point.color) : ExecIndexfv(point.color);
    }
    switch (point.texCoordSize) {
        case 1: ExecTexCoord1fv(point.texCoord); break;
        case 2: ExecTexCoord2fv(point.texCoord); break;
        case 3: ExecTexCoord3fv(point.texCoord); break;
        case 4: ExecTexCoord4fv(point.texCoord); break;
    }
    if (point.hasNormal) {
        ExecNormal3fv(point.normal);
    }
    const float* v = point.vertex;
    if (point.vertexSize == 3) {
        context->dispatchInUse->Vertex3fv(v);
    } else if (point.vertexSize == 4 && v[3] > 0) {  // the chip can go on with rational surfaces
        context->dispatchInUse->Vertex3f(v[0] / v[3], v[1] / v[3], v[2] / v[3]);
    } else if (point.vertexSize == 4) {
        context->dispatchInUse->Vertex4fv(v);
    }
}

namespace {

// The current attributes that evaluation changes are the application's again at the end.
class KeepAttribs {
public:
    explicit KeepAttribs(GLContext* context) : context(context), kept(context->state.current) {}
    ~KeepAttribs() {
        CurrentAttribs& current = context->state.current;
        memcpy(current.normal, kept.normal, sizeof kept.normal);
        memcpy(current.texCoord[0], kept.texCoord[0], sizeof kept.texCoord[0]);
        current.index = kept.index;
        if (memcmp(current.color, kept.color, sizeof kept.color) != 0) {
            ExecColor4fv(kept.color);
        }
        current.packedColor = kept.packedColor;
    }

private:
    GLContext* context;
    CurrentAttribs kept;
};

}  // namespace

static void EvalCoord1(float u) {
    GLContext* context = GetCurrentContext();
    const KeepAttribs keep(context);
    IssuePoint(context, EvaluatePoint(context, Evaluator1(context, u)));
}
static void EvalCoord2(float u, float v) {
    GLContext* context = GetCurrentContext();
    const KeepAttribs keep(context);
    IssuePoint(context, EvaluatePoint(context, Evaluator2(context, u, v)));
}

#define EVAL_COORD_ENTRIES(suffix, T)                     \
    void APIENTRY ExecEvalCoord1##suffix(T u) {           \
        EvalCoord1(float(u));                             \
    }                                                     \
    void APIENTRY ExecEvalCoord1##suffix##v(const T* u) { \
        EvalCoord1(float(*u));                            \
    }                                                     \
    void APIENTRY ExecEvalCoord2##suffix(T u, T v) {      \
        EvalCoord2(float(u), float(v));                   \
    }                                                     \
    void APIENTRY ExecEvalCoord2##suffix##v(const T* u) { \
        EvalCoord2(float(u[0]), float(u[1]));             \
    }
EVAL_COORD_ENTRIES(f, GLfloat)
EVAL_COORD_ENTRIES(d, GLdouble)

// ---- Grids ---------------------------------------------------------------------------------------------------------

// The last line of a grid lies exactly at its end.
static float GridValue(int i, float first, float last, int count) {
    return i == count ? last : first + float(i) * ((last - first) / float(count));
}
static float GridU1(const GLContext* context, int i) {
    const EvalGrid& grid = context->state.evalGrid;
    return GridValue(i, grid.u1, grid.u2, grid.un);
}
static EvaluatedPoint EvaluateGridPoint(const GLContext* context, int i, int j) {
    const auto& grid = context->state.evalGrid.map2;
    return EvaluatePoint(
        context, Evaluator2(context, GridValue(i, grid.u1, grid.u2, grid.un), GridValue(j, grid.v1, grid.v2, grid.vn)));
}

void APIENTRY ExecEvalPoint1(GLint i) {
    EvalCoord1(GridU1(GetCurrentContext(), i));
}
void APIENTRY ExecEvalPoint2(GLint i, GLint j) {
    GLContext* context = GetCurrentContext();
    const KeepAttribs keep(context);
    IssuePoint(context, EvaluateGridPoint(context, i, j));
}

static GLContext* BeginMesh() {
    GLContext* context = GetContextOutsideBegin();
    if (context) {
        ValidatePending(context);
    }
    return context;
}

void APIENTRY ExecEvalMesh1(GLenum mode, GLint i1, GLint i2) {
    GLContext* context = BeginMesh();
    if (!context) {
        return;
    }
    if (mode != GL_POINT && mode != GL_LINE) {
        return SetGLError(GL_INVALID_ENUM);
    }
    const KeepAttribs keep(context);
    context->dispatchInUse->Begin(mode == GL_POINT ? GL_POINTS : GL_LINE_STRIP);
    for (int64_t i = i1; i <= i2; ++i) {
        IssuePoint(context, EvaluatePoint(context, Evaluator1(context, GridU1(context, int(i)))));
    }
    context->dispatchInUse->End();
}

namespace {

// The points of two neighbouring rows of a mesh, each evaluated once. Those of very long rows are evaluated each time.
class MeshRows {
public:
    MeshRows(GLContext* context, int j1, int j2) : context(context), j1(j1), j2(j2) {}

    void Evaluate(int i) {
        const int64_t end = std::min(int64_t(j2) + 1, int64_t(j1) + MaxKept);
        for (int64_t j = j1; j < end; ++j) {
            points[i & 1][j - j1] = EvaluateGridPoint(context, i, int(j));
        }
    }
    void Issue(int i, int j) {
        const int64_t column = int64_t(j) - j1;
        IssuePoint(context, column < MaxKept ? points[i & 1][column] : EvaluateGridPoint(context, i, j));
    }

private:
    static constexpr int MaxKept = 512;
    GLContext* context;
    int j1, j2;
    EvaluatedPoint points[2][MaxKept];
};

}  // namespace

static void DrawMeshPoints(GLContext* context, int i1, int i2, int j1, int j2) {
    context->dispatchInUse->Begin(GL_POINTS);
    for (int64_t i = i1; i <= i2; ++i) {
        for (int64_t j = j1; j <= j2; ++j) {
            IssuePoint(context, EvaluateGridPoint(context, int(i), int(j)));
        }
    }
    context->dispatchInUse->End();
}

static void DrawMeshStrip(GLContext* context, MeshRows& rows, int i, int j1, int j2) {
    context->dispatchInUse->Begin(GL_QUAD_STRIP);
    for (int64_t j = j2; j >= j1; --j) {
        rows.Issue(i, int(j));
        rows.Issue(i + 1, int(j));
    }
    context->dispatchInUse->End();
}

// Each edge once: those along row i and those from there to the next row.
static void DrawMeshCorners(GLContext* context, MeshRows& rows, int i, int j1, int j2) {
    for (int64_t j = j1; j <= j2; ++j) {
        context->dispatchInUse->Begin(GL_LINE_STRIP);
        if (j < j2) {
            rows.Issue(i, int(j) + 1);
        }
        rows.Issue(i, int(j));
        rows.Issue(i + 1, int(j));
        context->dispatchInUse->End();
    }
}

void APIENTRY ExecEvalMesh2(GLenum mode, GLint i1, GLint i2, GLint j1, GLint j2) {
    GLContext* context = BeginMesh();
    if (!context) {
        return;
    }
    if (mode != GL_POINT && mode != GL_LINE && mode != GL_FILL) {
        return SetGLError(GL_INVALID_ENUM);
    }
    const KeepAttribs keep(context);
    if (mode == GL_POINT) {
        return DrawMeshPoints(context, i1, i2, j1, j2);
    }
    MeshRows rows(context, j1, j2);
    rows.Evaluate(i1);
    for (int i = i1; i < i2; ++i) {
        rows.Evaluate(i + 1);
        mode == GL_FILL ? DrawMeshStrip(context, rows, i, j1, j2) : DrawMeshCorners(context, rows, i, j1, j2);
    }
    if (mode == GL_LINE) {
        const int last = std::max(i1, i2);
        context->dispatchInUse->Begin(GL_LINE_STRIP);
        for (int64_t j = j2; j >= j1; --j) {
            rows.Issue(last, int(j));
        }
        context->dispatchInUse->End();
    }
}
