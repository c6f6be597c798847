// From clip coordinates to the window, and where fragments may land: viewport, depth range, scissor, clip planes.
#include <algorithm>

#include "device/device.h"
#include "glcore/matrix.h"
#include "icd/entries.h"

// ---- Viewport and depth range --------------------------------------------------------------------------------------

// The row 0 of a window that counts its rows from the top, as the top edge's coordinate.
static float TopEdge(const WindowTransform& window) {
    return float(window.drawableHeight) - window.epsilon;
}

// Vertices are placed among the rows of a supersampled image; what feedback answers are the window's own.
static int PlaceRows(const GLContext* context) {
    return context->renderMode == GL_RENDER ? ImageRows(context) : 1;
}

void ApplyViewport(GLContext* context) {
    const ViewportState& viewport = context->state.viewport;
    WindowTransform& window = context->window;
    const float halfWidth = viewport.width * 0.5f, halfHeight = viewport.height * 0.5f;
    window.scale[0] = halfWidth;
    window.center[0] = viewport.x + halfWidth + window.originXF;
    if (window.yInverted) {
        window.scale[1] = -halfHeight;
        window.center[1] = TopEdge(window) - (viewport.y + halfHeight) + window.originYF;
    } else {
        window.scale[1] = halfHeight;
        window.center[1] = viewport.y + window.originYF + halfHeight;
    }
    context->codegen.dirty |= CodeDirtyPlaces;
    if (const int rows = PlaceRows(context); rows != 1) {
        window.center[1] = (window.center[1] - window.originYF) * float(rows) + window.originYF;
        window.scale[1] *= float(rows);
    }
}

float ToOwnRow(const GLContext* context, float y) {
    const int rows = PlaceRows(context);
    return rows == 1 ? y : (y - context->window.originYF) / float(rows) + context->window.originYF;
}

void APIENTRY ExecViewport(GLint x, GLint y, GLsizei width, GLsizei height) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ViewportState& viewport = context->state.viewport;
    if (viewport.x == x && viewport.y == y && viewport.width == width && viewport.height == height) {
        return;
    }
    if (width < 0 || height < 0) {
        SetGLError(GL_INVALID_VALUE);
        return;
    }
    viewport.x = x;
    viewport.y = y;
    viewport.width = std::min(width, context->limits.viewportWidth);
    viewport.height = std::min(height, context->limits.viewportHeight);
    HwApplyViewport(context);
    MarkDirty(context, DIRTY_SCISSOR | DIRTY_VIEWPORT);
}

void SetDepthRange(GLContext* context, double zNear, double zFar) {
    ViewportState& viewport = context->state.viewport;
    const auto toRange = [](double z) { return std::min(std::max(0.0, z), 1.0); };  // what is no number becomes 0
    viewport.zNear = zNear = toRange(zNear);
    viewport.zFar = zFar = toRange(zFar);
    context->window.scale[2] = float((zFar - zNear) * 0.5);
    context->window.center[2] = float(zNear) + context->window.scale[2];  // as the chip finds it
    context->codegen.dirty |= CodeDirtyPlaces;
}

void ReapplyDepthRange(GLContext* context) {
    SetDepthRange(context, context->state.viewport.zNear, context->state.viewport.zFar);
}

void APIENTRY ExecDepthRange(GLclampd zNear, GLclampd zFar) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SetDepthRange(context, zNear, zFar);
        MarkDirty(context, DIRTY_DEPTH | DIRTY_VIEWPORT);
    }
}

float UnbiasWindowX(const GLContext* context, float x) {
    return x - context->window.originXF;
}

float BiasWindowY(const GLContext* context, float y) {
    const WindowTransform& window = context->window;
    return (window.yInverted ? TopEdge(window) - y : y) + window.originYF;
}

float UnbiasWindowY(const GLContext* context, float y) {
    const WindowTransform& window = context->window;
    return window.yInverted ? TopEdge(window) - (y - window.originYF) : y - window.originYF;
}

// ---- Scissor and clip box ------------------------------------------------------------------------------------------

void APIENTRY ExecScissor(GLint x, GLint y, GLsizei width, GLsizei height) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (width < 0 || height < 0) {
        SetGLError(GL_INVALID_VALUE);
        return;
    }
    ScissorState& scissor = context->state.scissor;
    if (scissor.x != x || scissor.y != y || scissor.width != width || scissor.height != height) {
        scissor = {x, y, width, height};
        MarkDirty(context, DIRTY_SCISSOR);
    }
}

// What of a viewport or scissor box lies in the drawable.
template <class Rectangle> static Box PartInside(const WindowTransform& window, const Rectangle& rectangle) {
    const int64_t width = window.drawableWidth, height = window.drawableHeight;
    const int64_t left = rectangle.x, right = left + rectangle.width;
    const int64_t low = window.yInverted ? height - rectangle.y - rectangle.height : rectangle.y;
    auto within = [](int64_t place, int64_t end) { return int(std::clamp<int64_t>(place, 0, end)); };
    const Box box = {within(left, width), within(low, height), within(right, width),
                     within(low + rectangle.height, height)};
    return box.IsEmpty() ? Box{} : box;
}

// Whether points and lines at the edge of the viewport may stand out into the drawable. The card takes no places that
// lie far away, though nothing would show.
static bool IsInReach(const WindowTransform& window, const ViewportState& viewport) {
    constexpr int reach = 64;
    const struct {
        int64_t x, y, width, height;
    } around = {int64_t(viewport.x) - reach, int64_t(viewport.y) - reach, viewport.width + 2 * reach,
                viewport.height + 2 * reach};
    return !PartInside(window, around).IsEmpty();
}

void ComputeClipBox(GLContext* context) {
    WindowTransform& window = context->window;
    const ViewportState& viewport = context->state.viewport;
    const bool scissorOn = context->state.enable.bits & EnableScissorTest;
    window.pixelBox =
        scissorOn ? PartInside(window, context->state.scissor) : Box{0, 0, window.drawableWidth, window.drawableHeight};
    const bool inViewport = !scissorOn && context->applicationId != AppGraphicsClass;
    window.clipBox = inViewport ? PartInside(window, viewport) : IsInReach(window, viewport) ? window.pixelBox : Box{};
    if (DrawableBuffers* drawable = context->buffers.drawable) {
        const Box& box = window.pixelBox;
        SetSwapRect(drawable, {box.x0, box.y0, box.x1, box.y1});
    }
    const bool inside = viewport.x >= window.clipBox.x0 && viewport.x + int64_t(viewport.width) <= window.clipBox.x1;
    if (inside != window.viewportInClipBox) {
        window.viewportInClipBox = inside;
        context->raster.procs.span.run = LazyPickSpanProcs;
    }
}

// ---- User clip planes and vertex culling ---------------------------------------------------------------------------

void APIENTRY ExecClipPlane(GLenum plane, const GLdouble* equation) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLenum index = plane - GL_CLIP_PLANE0;
    if (index >= GLenum(MaxClipPlanes)) {
        SetGLError(GL_INVALID_ENUM);
        return;
    }
    const float objectPlane[4] = {float(equation[0]), float(equation[1]), float(equation[2]), float(equation[3])};
    const Matrix& inverse = ModelViewWithInverse(context)->inverse;
    inverse.transform4(context->state.transform.clipPlanes[index], objectPlane, &inverse);
    const bool programOn = context->state.enable.bits & EnableVertexProgram;  // may read the planes
    MarkDirty(context, programOn ? DIRTY_GENERIC | DIRTY_PROGRAM : DIRTY_GENERIC);
}

void UpdateCullVertexPosition(GLContext* context) {
    if (!(context->state.enable.bits & EnableCullVertex)) {
        return;
    }
    CullVertexState& cull = context->cullVertex;
    if (cull.useObject) {
        memcpy(cull.position, cull.objectPosition, sizeof cull.position);
        return;
    }
    const MatrixStackEntry* modelView = ModelViewWithInverse(context);
    const bool direction = cull.eyePosition[3] == 0;
    TransformPlane(cull.position, cull.eyePosition, direction ? modelView->matrix : modelView->inverse);
    if (direction) {
        cull.position[3] = 0;
    }
}
