// How a change of the current colour reaches unlit vertices, or the materials that follow it.
#include "geometry/geometry.h"
#include "glcore/glcore.h"

// For vertices without lighting, which take it as it is.
static void ScaleCurrentColor(GLContext* context) {
    ScaleClampColor(context, context->state.current.scaledColor, context->state.current.color);
}

static void FollowColor(GLContext* context, MaterialParams* material, DerivedMaterial* derived) {
    const float* color = context->state.current.color;
    const GLenum mode = context->state.lighting.colorMaterialMode;
    const bool both = mode == GL_AMBIENT_AND_DIFFUSE;
    if (mode == GL_AMBIENT || both) {
        memcpy(material->ambient, color, sizeof material->ambient);
    }
    if (mode == GL_DIFFUSE || both) {
        memcpy(material->diffuse, color, sizeof material->diffuse);
        ComputeDiffuseAlpha(context, derived, *material);
    }
    if (mode == GL_SPECULAR) {
        memcpy(material->specular, color, sizeof material->specular);
    }
    if (mode == GL_EMISSION) {
        ScaleColor(context, material->emission, color);
    }
    if (mode == GL_AMBIENT || mode == GL_EMISSION || both) {
        ComputeSceneColor(context, derived, *material);
    }
}

static void ApplyColorMaterial(GLContext* context) {
    context->hw.tnlDirtyBits |= TnlDirtyColorMaterial;
    LightingState& lighting = context->state.lighting;
    if (lighting.colorMaterialFace != GL_BACK) {
        FollowColor(context, &lighting.front, &context->geometry.frontMaterial);
    }
    if (lighting.colorMaterialFace != GL_FRONT) {
        FollowColor(context, &lighting.back, &context->geometry.backMaterial);
    }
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
