// The maps and grids of the evaluators.

#include <algorithm>

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"

// By map index, that is a target less the first one of its dimension.
static constexpr struct {
    int components;
    float point[4];
} MapDefaults[EvalMapCount] = {
    {4, {1, 1, 1, 1}}, {1, {1}},          {3, {0, 0, 1}}, {1, {0}},          {2, {0, 0}},
    {3, {0, 0, 0}},    {4, {0, 0, 0, 1}}, {3, {0, 0, 0}}, {4, {0, 0, 0, 1}},
};

int MapTargetComponents(GLenum target) {
    const GLenum map1 = target - GL_MAP1_COLOR_4, map2 = target - GL_MAP2_COLOR_4;
    return map1 < EvalMapCount ? MapDefaults[map1].components : map2 < EvalMapCount ? MapDefaults[map2].components : -1;
}

// Gives a map room for its points; false when memory ran out, and the old ones stay. Evaluation reads four numbers at
// once: three more lie behind the last point.
static bool ResizePoints(GLContext* context, float*& points, int count) {
    auto* resized =
        static_cast<float*>(context->allocator.reallocate(context, points, size_t(count + 3) * sizeof(float)));
    if (!resized) {
        return false;
    }
    points = resized;
    std::fill_n(points + count, 3, 0.0f);
    return true;
}

bool InitEvaluatorState(GLContext* context) {
    for (int i = 0; i < EvalMapCount; ++i) {
        const auto& row = MapDefaults[i];
        EvalMap1& map1 = context->geometry.maps1[i];
        EvalMap2& map2 = context->geometry.maps2[i];
        map1 = {row.components, 1, 0, 1, map1.points};
        map2 = {row.components, 1, 1, 0, 1, 0, 1, map2.points};
        if (!ResizePoints(context, map1.points, row.components) ||
            !ResizePoints(context, map2.points, row.components)) {
            return false;
        }
        std::copy_n(row.point, row.components, map1.points);
        std::copy_n(row.point, row.components, map2.points);
    }
    context->state.evalGrid = {0, 1, 1, {0, 1, 1, 0, 1, 1}};
    return true;
}

void FreeEvaluatorState(GLContext* context) {
    for (int i = 0; i < EvalMapCount; ++i) {
        for (float** points : {&context->geometry.maps1[i].points, &context->geometry.maps2[i].points}) {
            context->allocator.release(context, *points);
            *points = nullptr;
        }
    }
}

// ---- Maps ----------------------------------------------------------------------------------------------------------

static bool IsOrder(const GLContext* context, GLint order) {
    return order >= 1 && order <= context->limits.evalOrder;
}

template <class T> static void DefineMap1(GLenum target, T u1, T u2, GLint stride, GLint order, const T* points) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLenum index = target - GL_MAP1_COLOR_4;
    if (index >= EvalMapCount) {
        return SetGLError(GL_INVALID_ENUM);
    }
    EvalMap1& map = context->geometry.maps1[index];
    const int components = map.components;
    if (float(u1) == float(u2) || !IsOrder(context, order) || stride < components) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (!ResizePoints(context, map.points, components * order)) {
        return SetGLError(GL_OUT_OF_MEMORY);
    }
    map.order = order;
    map.u1 = float(u1);
    map.u2 = float(u2);
    for (int i = 0; i < order; ++i) {
        std::copy_n(points + ptrdiff_t(i) * stride, components, map.points + i * components);
    }
}

template <class T> static void DefineMap2(GLenum target, T u1, T u2, GLint uStride, GLint uOrder, T v1, T v2,
                                          GLint vStride, GLint vOrder, const T* points) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLenum index = target - GL_MAP2_COLOR_4;
    if (index >= EvalMapCount) {
        return SetGLError(GL_INVALID_ENUM);
    }
    EvalMap2& map = context->geometry.maps2[index];
    const int components = map.components;
    if (float(u1) == float(u2) || float(v1) == float(v2) || !IsOrder(context, uOrder) || !IsOrder(context, vOrder) ||
        uStride < components || vStride < components) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (!ResizePoints(context, map.points, components * uOrder * vOrder)) {
        return SetGLError(GL_OUT_OF_MEMORY);
    }
    map = {components, uOrder, vOrder, float(u1), float(u2), float(v1), float(v2), map.points};
    float* to = map.points;
    for (int i = 0; i < uOrder; ++i) {
        for (int j = 0; j < vOrder; ++j, to += components) {
            std::copy_n(points + ptrdiff_t(i) * uStride + ptrdiff_t(j) * vStride, components, to);
        }
    }
}

// ---- Grids ---------------------------------------------------------------------------------------------------------

template <class T> static void SetGrid1(GLint un, T u1, T u2) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (un <= 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    EvalGrid& grid = context->state.evalGrid;
    grid.u1 = float(u1);
    grid.u2 = float(u2);
    grid.un = un;
}

template <class T> static void SetGrid2(GLint un, T u1, T u2, GLint vn, T v1, T v2) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (un <= 0 || vn <= 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    context->state.evalGrid.map2 = {float(u1), float(u2), un, float(v1), float(v2), vn};
}

#define MAP_ENTRIES(suffix, T)                                                                                        \
    void APIENTRY ExecMap1##suffix(GLenum target, T u1, T u2, GLint stride, GLint order, const T* points) {           \
        DefineMap1(target, u1, u2, stride, order, points);                                                            \
    }                                                                                                                 \
    void APIENTRY ExecMap2##suffix(GLenum target, T u1, T u2, GLint ustride, GLint uorder, T v1, T v2, GLint vstride, \
                                   GLint vorder, const T* points) {                                                   \
        DefineMap2(target, u1, u2, ustride, uorder, v1, v2, vstride, vorder, points);                                 \
    }                                                                                                                 \
    void APIENTRY ExecMapGrid1##suffix(GLint un, T u1, T u2) {                                                        \
        SetGrid1(un, u1, u2);                                                                                         \
    }                                                                                                                 \
    void APIENTRY ExecMapGrid2##suffix(GLint un, T u1, T u2, GLint vn, T v1, T v2) {                                  \
        SetGrid2(un, u1, u2, vn, v1, v2);                                                                             \
    }
MAP_ENTRIES(f, GLfloat)
MAP_ENTRIES(d, GLdouble)
