// How a change of the current colour reaches unlit vertices, or the materials that follow it.
#include "geometry/geometry.h"
#include "glcore/glcore.h"

void ScaleCurrentColor(GLContext* context) {
    ScaleClampColor(context, context->state.current.scaledColor, context->state.current.color);
}

// Answers which components follow the colour.
static uint32_t FollowColor(const GLContext* context, MaterialParams* material, const float color[4]) {
    switch (context->state.lighting.colorMaterialMode) {
        case GL_AMBIENT: memcpy(material->ambient, color, sizeof material->ambient); return MaterialAmbient;
        case GL_DIFFUSE: memcpy(material->diffuse, color, sizeof material->diffuse); return MaterialDiffuse;
        case GL_SPECULAR: memcpy(material->specular, color, sizeof material->specular); return MaterialSpecular;
        case GL_EMISSION: ScaleColor(context, material->emission, color); return MaterialEmission;
        default:
            memcpy(material->ambient, color, sizeof material->ambient);
            memcpy(material->diffuse, color, sizeof material->diffuse);
            return MaterialAmbient | MaterialDiffuse;
    }
}

void TrackColor(GLContext* context, const float color[4]) {
    memcpy(context->geometry.trackedColor, color, sizeof context->geometry.trackedColor);
    LightingState& lighting = context->state.lighting;
    const GLenum face = lighting.colorMaterialFace;
    const uint32_t front = face == GL_BACK ? 0 : FollowColor(context, &lighting.front, color);
    const uint32_t back = face == GL_FRONT ? 0 : FollowColor(context, &lighting.back, color);
    UpdateMaterialState(context, front, back);
}

static void ApplyColorMaterial(GLContext* context) {
    TrackColor(context, context->state.current.color);
    if (!(context->state.enable.bits & EnableLighting)) {
        ScaleCurrentColor(context);
    }
}

void PickColorMaterialProcs(GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    context->geometry.procs.colorMaterial = !context->visual.rgba           ? ContextProc(Nop)
                                            : enables & EnableColorMaterial ? ApplyColorMaterial
                                            : enables & EnableLighting      ? ContextProc(Nop)
                                                                            : ScaleCurrentColor;
}
