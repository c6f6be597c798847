// The matrix stacks and the entry points that change them. The top modelview entry always holds projection x modelview
// in `combined`; a sequence number of each projection matrix tells whether an entry below the top still does.
#include <algorithm>
#include <cmath>

#include "glcore/matrix.h"
#include "icd/entries.h"

// ---- Procedures that depend on a matrix ----------------------------------------------------------------------------

static void PickMatrixProcs(GLContext* context, Matrix* matrix) {
    SetTransformProcs(matrix);
    if (context->state.transform.matrixMode == GL_TEXTURE) {
        PickTexGenProcs(context);  // an identity texture matrix is skipped
    }
}

// Follows up a new product of projection and modelview.
static void CombinedMatrixChanged(GLContext* context) {
    MatrixStackEntry* modelView = context->matrices.modelView.top;
    modelView->combined.type = std::min(modelView->matrix.type, context->matrices.projection.top->matrix.type);
    SetTransformProcs(&modelView->combined);
    MarkDirty(context, DIRTY_TRANSFORM);
}

MatrixStackEntry* ModelViewWithInverse(GLContext* context) {
    MatrixStackEntry* top = context->matrices.modelView.top;
    if (top->inverseStale) {
        InvertMatrix(&top->inverse, &top->matrix);
        const float* m = top->inverse.m;
        const double length = std::sqrt(double(m[2]) * m[2] + double(m[6]) * m[6] + double(m[10]) * m[10]);
        top->normalScale = length == 0 ? 1 : float(1 / length);
        SetInverseTransformProcs(&top->inverse);
        top->inverseStale = false;
    }
    return top;
}

// ---- What a change of each kind of matrix brings with it -----------------------------------------------------------

// A vertex program may read any matrix.
static void MarkProgramMatrices(GLContext* context) {
    if (context->state.enable.bits & EnableVertexProgram) {
        MarkDirty(context, DIRTY_PROGRAM);
    }
}

// Makes the top modelview entry's combined matrix that of the projection in force.
static void CombineWithProjection(GLContext* context) {
    MatrixStackEntry* modelView = context->matrices.modelView.top;
    const MatrixStackEntry* projection = context->matrices.projection.top;
    modelView->projectionSequence = projection->projectionSequence;
    MultMatrix(&modelView->combined, &modelView->matrix, &projection->matrix);
    CombinedMatrixChanged(context);
}

static void ModelViewChanged(GLContext* context) {
    context->matrices.modelView.top->inverseStale = true;
    CombineWithProjection(context);
}

static ProjectionKind KindOfProjection(const Matrix& matrix) {
    const float* m = matrix.m;
    return m[3] != 0 || m[7] != 0      ? ProjectionKind::Other
           : m[11] == 0                ? ProjectionKind::Parallel
           : m[11] == -1 && m[15] == 0 ? ProjectionKind::DividesByDepth
                                       : ProjectionKind::Other;
}

static void ProjectionChanged(GLContext* context) {
    MatrixState& matrices = context->matrices;
    matrices.projection.top->projectionSequence = ++matrices.lastProjectionSequence;
    CombineWithProjection(context);
    const ProjectionKind kind = KindOfProjection(matrices.projection.top->matrix);
    constexpr uint32_t followers = EnableFog | EnableLineStipple | EnablePolygonStipple;
    if (kind != matrices.projectionKind && (context->state.enable.bits & followers || context->device.stereoOn)) {
        MarkDirty(context, DIRTY_FOG);  // the kind of fog depends on it, who stipples, and the second eye's view
    }
    matrices.projectionKind = kind;
}

// The stack of a mode whose changes only need validation, and the group of state to validate.
struct PlainStack {
    MatrixStack* stack;
    int32_t depth;
    uint32_t dirty;
};

static PlainStack PlainStackOfMode(GLContext* context) {
    MatrixState& matrices = context->matrices;
    const ImplementationLimits& limits = context->limits;
    const GLenum mode = context->state.transform.matrixMode;
    if (mode == GL_TEXTURE) {
        return {&matrices.texture[context->state.texture.activeUnit], limits.textureStackDepth, DIRTY_TEXTURE};
    }
    return {&matrices.program[mode - GL_MATRIX0_ARB], limits.programStackDepth, DIRTY_PROGRAM};
}

MatrixStack* StackOfMode(GLContext* context) {
    switch (context->state.transform.matrixMode) {
        case GL_MODELVIEW: return &context->matrices.modelView;
        case GL_PROJECTION: return &context->matrices.projection;
        default: return PlainStackOfMode(context).stack;
    }
}

// Follows up a change of the current mode's matrix.
static void MatrixChanged(GLContext* context) {
    PickMatrixProcs(context, &StackOfMode(context)->top->matrix);
    MarkProgramMatrices(context);
    switch (context->state.transform.matrixMode) {
        case GL_MODELVIEW: return ModelViewChanged(context);
        case GL_PROJECTION: return ProjectionChanged(context);
        default: return MarkDirty(context, PlainStackOfMode(context).dirty);
    }
}

// ---- Push, pop and identity ----------------------------------------------------------------------------------------

// Answers false, with the error recorded, when the stack is full.
static bool Push(MatrixStack* stack, int depth) {
    if (stack->top + 1 >= stack->base + depth) {
        SetGLError(GL_STACK_OVERFLOW);
        return false;
    }
    stack->top[1] = stack->top[0];
    ++stack->top;
    return true;
}

static bool Pop(MatrixStack* stack) {
    if (stack->top == stack->base) {
        SetGLError(GL_STACK_UNDERFLOW);
        return false;
    }
    --stack->top;
    return true;
}

// A popped projection, or a modelview entry saved under another one, combines anew; an equal number spares the product.
static void CombineAfterPop(GLContext* context) {
    MatrixStackEntry* modelView = context->matrices.modelView.top;
    if (modelView->projectionSequence == context->matrices.projection.top->projectionSequence) {
        CombinedMatrixChanged(context);
    } else {
        CombineWithProjection(context);
    }
}

void APIENTRY ExecPushMatrix(void) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    MatrixState& matrices = context->matrices;
    switch (context->state.transform.matrixMode) {
        case GL_MODELVIEW: Push(&matrices.modelView, context->limits.modelViewStackDepth); break;
        case GL_PROJECTION: Push(&matrices.projection, context->limits.projectionStackDepth); break;
        default: {
            const PlainStack plain = PlainStackOfMode(context);
            Push(plain.stack, plain.depth);
        }
    }
}

void APIENTRY ExecPopMatrix(void) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    MarkProgramMatrices(context);
    MatrixState& matrices = context->matrices;
    switch (context->state.transform.matrixMode) {
        case GL_MODELVIEW:
            if (Pop(&matrices.modelView)) {
                CombineAfterPop(context);
            }
            break;
        case GL_PROJECTION:
            if (Pop(&matrices.projection)) {
                CombineAfterPop(context);
            }
            break;
        default: {
            const PlainStack plain = PlainStackOfMode(context);
            if (Pop(plain.stack)) {
                PickMatrixProcs(context, &plain.stack->top->matrix);
                MarkDirty(context, plain.dirty);
            }
        }
    }
}

void APIENTRY ExecLoadIdentity(void) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    MakeIdentityMatrix(&StackOfMode(context)->top->matrix);
    MatrixChanged(context);
    if (context->state.transform.matrixMode == GL_MODELVIEW) {
        ModelViewWithInverse(context);  // known at no cost; a singular matrix will keep it
    }
}

// ---- Load and multiply ---------------------------------------------------------------------------------------------

void APIENTRY ExecMatrixMode(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (mode != GL_MODELVIEW && mode != GL_PROJECTION && mode != GL_TEXTURE &&
        mode - GL_MATRIX0_ARB >= GLenum(MaxProgramMatrices)) {
        SetGLError(GL_INVALID_ENUM);
        return;
    }
    context->state.transform.matrixMode = mode;
}

// Where an element of the application's array belongs in a matrix.
enum class Order { Columns, Rows };

template <Order order, class T> static Matrix MatrixOf(const T* elements) {
    Matrix matrix = {};
    for (int i = 0; i < 16; ++i) {
        matrix.m[order == Order::Columns ? i : i % 4 * 4 + i / 4] = float(elements[i]);
    }
    return matrix;
}

template <Order order, class T> static void LoadMatrix(const T* elements) {
    if (GLContext* context = GetContextOutsideBegin()) {
        Matrix matrix = MatrixOf<order>(elements);
        if (std::is_same_v<T, GLfloat>) {
            matrix.type = ClassifyIdentityMatrix(matrix.m);
        }
        CopyMatrix(&StackOfMode(context)->top->matrix, &matrix);
        MatrixChanged(context);
    }
}

// Multiplies the current matrix; a modelview one takes its combined matrix along without a product of its own.
template <class Multiply> static void MultCurrentMatrix(GLContext* context, Multiply multiply) {
    MatrixStackEntry* top = StackOfMode(context)->top;
    multiply(&top->matrix);
    if (context->state.transform.matrixMode != GL_MODELVIEW) {
        return MatrixChanged(context);
    }
    PickMatrixProcs(context, &top->matrix);
    top->inverseStale = true;
    MarkProgramMatrices(context);
    multiply(&top->combined);
    CombinedMatrixChanged(context);
}

static void MultCurrentMatrixBy(GLContext* context, const Matrix& factor) {
    MultCurrentMatrix(context, [&factor](Matrix* target) { MultMatrixTyped(target, &factor); });
}

template <Order order, class T> static void MultiplyMatrix(const T* elements) {
    if (GLContext* context = GetContextOutsideBegin()) {
        MultCurrentMatrixBy(context, MatrixOf<order>(elements));
    }
}

void APIENTRY ExecLoadMatrixf(const GLfloat* m) {
    LoadMatrix<Order::Columns>(m);
}
void APIENTRY ExecLoadMatrixd(const GLdouble* m) {
    LoadMatrix<Order::Columns>(m);
}
void APIENTRY ExecLoadTransposeMatrixfARB(const GLfloat* m) {
    LoadMatrix<Order::Rows>(m);
}
void APIENTRY ExecLoadTransposeMatrixdARB(const GLdouble* m) {
    LoadMatrix<Order::Rows>(m);
}
void APIENTRY ExecMultMatrixf(const GLfloat* m) {
    MultiplyMatrix<Order::Columns>(m);
}
void APIENTRY ExecMultMatrixd(const GLdouble* m) {
    MultiplyMatrix<Order::Columns>(m);
}
void APIENTRY ExecMultTransposeMatrixfARB(const GLfloat* m) {
    MultiplyMatrix<Order::Rows>(m);
}
void APIENTRY ExecMultTransposeMatrixdARB(const GLdouble* m) {
    MultiplyMatrix<Order::Rows>(m);
}

// ---- Rotate, scale, translate --------------------------------------------------------------------------------------

void APIENTRY ExecRotatef(GLfloat angle, GLfloat x, GLfloat y, GLfloat z) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const float axis[3] = {x, y, z};
    float n[3];
    NormalizeVector3(n, axis);
    const double radians = double(angle) * 0.017453292f;
    const double s = std::sin(radians), c = std::cos(radians), t = 1 - c;

    Matrix rotation;
    MakeIdentityMatrix(&rotation);
    rotation.m[0] = float(n[0] * n[0] + (1 - double(n[0]) * n[0]) * c);
    rotation.m[1] = float(n[0] * n[1] * t + n[2] * s);
    rotation.m[2] = float(n[0] * n[2] * t - n[1] * s);
    rotation.m[4] = float(n[0] * n[1] * t - n[2] * s);
    rotation.m[5] = float(n[1] * n[1] + (1 - double(n[1]) * n[1]) * c);
    rotation.m[6] = float(n[1] * n[2] * t + n[0] * s);
    rotation.m[8] = float(n[0] * n[2] * t + n[1] * s);
    rotation.m[9] = float(n[1] * n[2] * t - n[0] * s);
    rotation.m[10] = float(n[2] * n[2] + (1 - double(n[2]) * n[2]) * c);
    rotation.type = x == 0 && y == 0 ? MATRIX_2D : MATRIX_AFFINE;
    MultCurrentMatrixBy(context, rotation);
}

void APIENTRY ExecScalef(GLfloat x, GLfloat y, GLfloat z) {
    if (GLContext* context = GetContextOutsideBegin()) {
        MultCurrentMatrix(context, [=](Matrix* target) {
            const float factors[3] = {x, y, z};
            for (int i = 0; i < 12; ++i) {
                target->m[i] *= factors[i / 4];
            }
            target->type = std::min<uint32_t>(target->type, MATRIX_SCALE_TRANSLATE);
        });
    }
}

void APIENTRY ExecTranslatef(GLfloat x, GLfloat y, GLfloat z) {
    if (GLContext* context = GetContextOutsideBegin()) {
        MultCurrentMatrix(context, [=](Matrix* target) {
            float* m = target->m;
            for (int row = 0; row < 4; ++row) {
                m[12 + row] = float(double(m[row]) * x + double(m[4 + row]) * y + double(m[8 + row]) * z + m[12 + row]);
            }
            target->type = std::min<uint32_t>(target->type, MATRIX_SCALE_TRANSLATE);
        });
    }
}

void APIENTRY ExecRotated(GLdouble angle, GLdouble x, GLdouble y, GLdouble z) {
    ExecRotatef(float(angle), float(x), float(y), float(z));
}
void APIENTRY ExecScaled(GLdouble x, GLdouble y, GLdouble z) {
    ExecScalef(float(x), float(y), float(z));
}
void APIENTRY ExecTranslated(GLdouble x, GLdouble y, GLdouble z) {
    ExecTranslatef(float(x), float(y), float(z));
}

// ---- Projections ---------------------------------------------------------------------------------------------------

void APIENTRY ExecFrustum(GLdouble left, GLdouble right, GLdouble bottom, GLdouble top, GLdouble zNear, GLdouble zFar) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const float dx = float(right - left), dy = float(top - bottom), dz = float(zFar - zNear);
    if (zNear <= 0 || zFar <= 0 || dx == 0 || dy == 0 || dz == 0) {
        SetGLError(GL_INVALID_VALUE);
        return;
    }
    Matrix frustum;
    MakeIdentityMatrix(&frustum);
    frustum.m[0] = float(2 * zNear / dx);
    frustum.m[5] = float(2 * zNear / dy);
    frustum.m[8] = float((right + left) / dx);
    frustum.m[9] = float((top + bottom) / dy);
    frustum.m[10] = float(-(zFar + zNear) / dz);
    frustum.m[11] = -1;
    frustum.m[14] = float(-2 * zFar * zNear / dz);
    frustum.m[15] = 0;
    frustum.type = MATRIX_GENERAL;
    MultCurrentMatrixBy(context, frustum);
}

void APIENTRY ExecOrtho(GLdouble left, GLdouble right, GLdouble bottom, GLdouble top, GLdouble zNear, GLdouble zFar) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const double dx = right - left, dy = top - bottom, dz = zFar - zNear;
    if (dx == 0 || dy == 0 || dz == 0) {
        SetGLError(GL_INVALID_VALUE);
        return;
    }
    Matrix ortho;
    MakeIdentityMatrix(&ortho);
    ortho.m[0] = float(2 / dx);
    ortho.m[5] = float(2 / dy);
    ortho.m[10] = float(-2 / dz);
    ortho.m[12] = float(-(right + left) / dx);
    ortho.m[13] = float(-(top + bottom) / dy);
    ortho.m[14] = float(-(zFar + zNear) / dz);
    ortho.type = MATRIX_SCALE_TRANSLATE;
    MultCurrentMatrixBy(context, ortho);
}

// ---- Life ----------------------------------------------------------------------------------------------------------

static bool AllocStack(GLContext* context, MatrixStack* stack, int depth) {
    if (!stack->base && !Allocate(context, stack->base, size_t(depth))) {
        return false;
    }
    stack->top = stack->base;
    MakeIdentityMatrix(&stack->top->matrix);
    SetTransformProcs(&stack->top->matrix);
    return true;
}

template <class Function> static bool ForEachStack(GLContext* context, Function function) {
    MatrixState& matrices = context->matrices;
    const ImplementationLimits& limits = context->limits;
    bool ok = function(&matrices.modelView, limits.modelViewStackDepth) &&
              function(&matrices.projection, limits.projectionStackDepth) &&
              function(&matrices.color, limits.colorStackDepth);
    for (MatrixStack& stack : matrices.texture) {
        ok = ok && function(&stack, limits.textureStackDepth);
    }
    for (MatrixStack& stack : matrices.program) {
        ok = ok && function(&stack, limits.programStackDepth);
    }
    return ok;
}

bool AllocMatrixStacks(GLContext* context) {
    if (!ForEachStack(context, [=](MatrixStack* stack, int depth) { return AllocStack(context, stack, depth); })) {
        return false;
    }
    context->state.transform.matrixMode = GL_MODELVIEW;
    MatrixStackEntry* modelView = context->matrices.modelView.top;
    MakeIdentityMatrix(&modelView->combined);
    SetTransformProcs(&modelView->combined);
    modelView->inverseStale = true;
    ModelViewWithInverse(context);
    return true;
}

void FreeMatrixStacks(GLContext* context) {
    ForEachStack(context, [=](MatrixStack* stack, int) {
        context->allocator.release(context, stack->base);
        *stack = {};
        return true;
    });
}
