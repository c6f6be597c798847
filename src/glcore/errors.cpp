#include "glcore/glcore.h"
#include "icd/entries.h"

void SetGLError(GLenum code) {
    GLContext* context = GetCurrentContext();
    if (context->error == GL_NO_ERROR) {
        context->error = code;
    }
}

GLenum APIENTRY ExecGetError(void) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return GL_NO_ERROR;
    }
    GLenum error = context->error;
    context->error = GL_NO_ERROR;
    return error;
}
