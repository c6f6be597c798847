// Feedback: primitives go into the application's buffer as they would be drawn.
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"

static void Append(GLContext* context, float value) {
    FeedbackState& feedback = context->geometry.feedback;
    if (feedback.overflow || feedback.cursor - feedback.base >= feedback.size) {
        feedback.overflow = true;
    } else {
        *feedback.cursor++ = value;
    }
}

static void AppendVertex(GLContext* context, Vertex* vertex) {
    const GLenum type = context->geometry.feedback.type;
    Append(context, UnbiasWindowX(context, vertex->window[0]));
    Append(context, UnbiasWindowY(context, vertex->window[1]));
    if (type == GL_2D) {
        return;
    }
    Append(context, vertex->window[2]);
    if (type == GL_4D_COLOR_TEXTURE) {
        Append(context, vertex->clip[3]);
    }
    if (type != GL_3D) {
        const float* color = *vertex->colors;
        Append(context, context->visual.rgba ? color[0] * context->colorScales.inverse[0] : color[0]);
        for (int c = 1; c < 4 && context->visual.rgba; ++c) {
            Append(context, color[c] * context->colorScales.inverse[c]);
        }
    }
    if (type == GL_3D_COLOR_TEXTURE || type == GL_4D_COLOR_TEXTURE) {
        FinishVertex(context, vertex, context->geometry.needs.base | VertexTexCoords);
        for (float coordinate : vertex->texCoord[0]) {
            Append(context, coordinate);
        }
    }
}

static void AppendLine(GLContext* context, Vertex* a, Vertex* b) {
    Append(context, context->geometry.lineStarted ? GL_LINE_TOKEN : GL_LINE_RESET_TOKEN);
    context->geometry.lineStarted = true;
    AppendVertex(context, a);
    AppendVertex(context, b);
}

void FeedbackPixels(GLContext* context, GLenum token) {
    Append(context, float(token));
    AppendVertex(context, &context->state.rasterVertex);
}

void FeedbackPoint(GLContext* context, Vertex* vertex) {
    Append(context, GL_POINT_TOKEN);
    AppendVertex(context, vertex);
}

void FeedbackLine(GLContext* context, Vertex* a, Vertex* b) {
    float(*colors)[4] = a->colors;
    if (!HasMode(context, RMF_SMOOTH)) {
        a->colors = b->colors;
    }
    AppendLine(context, a, b);
    a->colors = colors;
}

// Points the vertices at the colours that the face shows, and computes them.
static void ChooseFaceColors(GLContext* context, Vertex* const (&vertices)[3], int face) {
    const GeometryState& geometry = context->geometry;
    const bool back = face == 1 && HasMode(context, RMF_TWO_SIDED);
    const uint32_t needs = back ? geometry.needs.back : geometry.needs.front;
    if (HasMode(context, RMF_SMOOTH)) {
        for (Vertex* vertex : vertices) {
            vertex->colors = back ? &vertex->backColor : &vertex->frontColor;
            FinishVertex(context, vertex, geometry.needs.base | needs);
        }
        return;
    }
    Vertex* provoking = geometry.provoking;
    for (Vertex* vertex : vertices) {
        vertex->colors = back ? &provoking->backColor : &provoking->frontColor;
    }
    constexpr uint32_t colorNeeds = VertexFrontColor | VertexBackColor | VertexEyeNormal | VertexEyePosition;
    FinishVertex(context, provoking, needs & colorNeeds);
    for (Vertex* vertex : vertices) {
        FinishVertex(context, vertex, geometry.needs.base);
    }
}

void FeedbackTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    const RasterState& raster = context->raster;
    const int face = FaceOf(context, SignedArea(a, b, c));
    if (face == raster.culledFace) {
        return;
    }
    Vertex* const vertices[3] = {a, b, c};
    ChooseFaceColors(context, vertices, face);
    constexpr int points = 0, lines = 1;
    const int mode = raster.facePolygonMode[face];
    if (mode > lines) {
        Append(context, GL_POLYGON_TOKEN);
        Append(context, 3);
    }
    for (int i = 0; i < 3; ++i) {
        Vertex* vertex = vertices[i];
        if (mode > lines) {
            AppendVertex(context, vertex);
        } else if (vertex->flags & VertexEdge) {
            mode == points ? FeedbackPoint(context, vertex) : AppendLine(context, vertex, vertices[(i + 1) % 3]);
        }
    }
    for (Vertex* vertex : vertices) {
        vertex->colors = &vertex->frontColor;
    }
}

void APIENTRY ExecFeedbackBuffer(GLsizei size, GLenum type, GLfloat* buffer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (type < GL_2D || type > GL_4D_COLOR_TEXTURE) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (size < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (context->renderMode == GL_FEEDBACK) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    context->geometry.feedback = {.base = buffer, .cursor = buffer, .size = buffer ? size : 0, .type = type};
}

void APIENTRY ExecPassThrough(GLfloat token) {
    GLContext* context = GetContextOutsideBegin();
    if (context && context->renderMode == GL_FEEDBACK) {
        Append(context, GL_PASS_THROUGH_TOKEN);
        Append(context, token);
    }
}
