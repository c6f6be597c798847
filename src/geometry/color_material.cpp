// How a change of the current colour reaches unlit vertices, or the materials that follow it.
#include "geometry/geometry.h"
#include "glcore/glcore.h"

// For vertices without lighting, which take it as it is.
static void ScaleCurrentColor(GLContext* context) {
    ScaleClampColor(context, context->state.current.scaledColor, context->state.current.color);
}

// Answers which components follow the colour.
static uint32_t FollowColor(const GLContext* context, MaterialParams* material) {
    const float* color = context->state.current.color;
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

static void ApplyColorMaterial(GLContext* context) {
    context->hw.tnlDirtyBits |= TnlDirtyColorMaterial;
    LightingState& lighting = context->state.lighting;
    const GLenum face = lighting.colorMaterialFace;
    const uint32_t front = face == GL_BACK ? 0 : FollowColor(context, &lighting.front);
    const uint32_t back = face == GL_FRONT ? 0 : FollowColor(context, &lighting.back);
    UpdateMaterialState(context, front, back);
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
