// Small commands: finish and flush, the choice of texture units, point parameters, glBitmap.
#include "arrays/arrays.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/entries.h"
#include "pixel/pixel.h"

void APIENTRY ExecFinish(void) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->procs.finish(context);
        ForgetVertexArrayRange(context);
    }
}

void APIENTRY ExecFlush(void) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->procs.flush(context);
    }
}

// ---- Texture units -------------------------------------------------------------------------------------------------

static void SelectUnit(GLContext* context, uint32_t& activeUnit, GLenum texture) {
    if (texture - GL_TEXTURE0 >= GLenum(context->limits.textureUnits)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    activeUnit = texture - GL_TEXTURE0;
    MarkDirty(context, DIRTY_TEXTURE);
}

void APIENTRY ExecActiveTextureARB(GLenum texture) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SelectUnit(context, context->state.texture.activeUnit, texture);
    }
}

void APIENTRY ExecClientActiveTextureARB(GLenum texture) {
    if (GLContext* context = GetContextOutsideBegin()) {
        SelectUnit(context, context->arrays.client.clientActiveUnit, texture);
    }
}

void APIENTRY ExecSelectTextureSGIS(GLenum texture) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLenum unit = texture - FirstTextureSGIS;
    if (unit >= MaxTextureUnits) {
        SetGLError(GL_INVALID_ENUM);
    } else if (unit >= GLenum(context->limits.textureUnits)) {
        SetGLError(GL_INVALID_OPERATION);
    } else {
        SelectUnit(context, context->state.texture.activeUnit, GL_TEXTURE0 + unit);
    }
}

void APIENTRY ExecSelectTextureCoordSetSGIS(GLenum texture) {
    ExecSelectTextureSGIS(texture);
}

// ---- Point parameters ----------------------------------------------------------------------------------------------
// Stored as given; a name that isn't one is ignored, and so is the threshold, as no point fades.

void APIENTRY ExecPointParameterfvARB(GLenum pname, const GLfloat* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    PointState& point = context->state.point;
    switch (pname) {
        case GL_POINT_SIZE_MIN: point.sizeMin = params[0]; break;
        case GL_POINT_SIZE_MAX: point.sizeMax = params[0]; break;
        case GL_POINT_DISTANCE_ATTENUATION: memcpy(point.attenuation, params, sizeof point.attenuation); break;
        default: return;
    }
    MarkDirty(context, DIRTY_POINT);
}

void APIENTRY ExecPointParameterfARB(GLenum pname, GLfloat param) {
    if (pname == GL_POINT_DISTANCE_ATTENUATION) {
        GetContextOutsideBegin();  // for its error alone
        return;
    }
    ExecPointParameterfvARB(pname, &param);
}

// ---- Bitmaps -------------------------------------------------------------------------------------------------------

void APIENTRY ExecBitmap(GLsizei width, GLsizei height, GLfloat xOrigin, GLfloat yOrigin, GLfloat xMove, GLfloat yMove,
                         const GLubyte* bitmap) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ValidatePending(context);
    if (width < 0 || height < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    RenderBitmap(context, {width, height, xOrigin, yOrigin, xMove, yMove}, bitmap);
}
