// How a change of the current colour reaches unlit vertices, or the materials that follow it.
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"

void ScaleCurrentColor(GLContext* context) {
    ScaleClampColor(context, context->state.current.scaledColor, context->state.current.color);
}

uint32_t TrackedComponents(const GLContext* context, int face) {
    const LightingState& lighting = context->state.lighting;
    const GLenum otherFace = face == 0 ? GL_BACK : GL_FRONT;
    if (!(context->state.enable.bits & EnableColorMaterial) || lighting.colorMaterialFace == otherFace) {
        return 0;
    }
    switch (lighting.colorMaterialMode) {
        case GL_AMBIENT: return MaterialAmbient;
        case GL_DIFFUSE: return MaterialDiffuse;
        case GL_SPECULAR: return MaterialSpecular;
        case GL_EMISSION: return MaterialEmission;
        default: return MaterialAmbient | MaterialDiffuse;
    }
}

static void FollowColor(const GLContext* context, MaterialParams* material, uint32_t components, const float color[4]) {
    const auto follow = [&](MaterialComponent component, float(&to)[4]) {
        if (components & component) {
            memcpy(to, color, sizeof to);
        }
    };
    follow(MaterialAmbient, material->ambient);
    follow(MaterialDiffuse, material->diffuse);
    follow(MaterialSpecular, material->specular);
    if (components & MaterialEmission) {
        ScaleColor(context, material->emission, color);
    }
}

void TrackColor(GLContext* context, const float color[4]) {
    memcpy(context->geometry.trackedColor, color, sizeof context->geometry.trackedColor);
    LightingState& lighting = context->state.lighting;
    const uint32_t front = TrackedComponents(context, 0), back = TrackedComponents(context, 1);
    FollowColor(context, &lighting.front, front, color);
    FollowColor(context, &lighting.back, back, color);
    UpdateMaterialState(context, front, back);
}

static void ApplyColorMaterial(GLContext* context) {
    TrackColor(context, context->state.current.color);
    if (!LightingOn(context)) {
        ScaleCurrentColor(context);
    } else if (context->hw.brightMaterials || IsBright(context->state.current.color)) {
        FollowBrightColor(context);
    }
}

void PickColorMaterialProcs(GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    context->geometry.procs.colorMaterial = !context->visual.rgba           ? ContextProc(Nop)
                                            : enables & EnableColorMaterial ? ApplyColorMaterial
                                            : LightingOn(context)           ? ContextProc(Nop)
                                                                            : ScaleCurrentColor;
}
