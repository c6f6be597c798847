// glRenderMode: drawing, or feeding back and selecting what would be drawn.
#include "glcore/glcore.h"
#include "icd/entries.h"

// What the mode being left produced; -1 when its buffer overflowed.
static GLint RenderModeResult(const GLContext* context) {
    const FeedbackState& feedback = context->geometry.feedback;
    const SelectState& select = context->geometry.select;
    switch (context->renderMode) {
        case GL_FEEDBACK: return feedback.overflow ? -1 : feedback.cursor - feedback.base;
        case GL_SELECT: return select.overflow ? -1 : select.hits;
        default: return 0;
    }
}

GLint APIENTRY ExecRenderMode(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return 0;
    }
    if (mode != GL_RENDER && mode != GL_FEEDBACK && mode != GL_SELECT) {
        SetGLError(GL_INVALID_ENUM);
        return 0;
    }
    GLint result = RenderModeResult(context);
    context->renderMode = mode;
    ApplyViewport(context);
    MarkDirty(context, DIRTY_GENERIC);

    FeedbackState& feedback = context->geometry.feedback;
    SelectState& select = context->geometry.select;
    if ((mode == GL_FEEDBACK && !feedback.base) || (mode == GL_SELECT && !select.base)) {
        SetGLError(GL_INVALID_OPERATION);  // the mode stays all the same; its first value overflows
    } else if (mode == GL_FEEDBACK) {
        feedback.cursor = feedback.base;
        feedback.overflow = false;
    } else if (mode == GL_SELECT) {
        select.cursor = select.base;
        select.overflow = false;
        select.nameTop = select.names;
        select.hitPending = false;
        select.hits = 0;
        select.depthPair = nullptr;
    }
    return result;
}
