// Lights, light model, materials and fog. Light colours, the model's ambient and material emission are kept in
// colour-buffer units, as the lighting code takes them; the other material colours as given.
#include <emmintrin.h>

#include <algorithm>
#include <utility>

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"

// ---- Lights --------------------------------------------------------------------------------------------------------

// Takes a spot direction into eye coordinates, as a plane through the light.
static void TransformSpotDirection(GLContext* context, int index) {
    LightParams& light = context->state.lighting.lights[index];
    const float* d = light.spotDirection;
    const float* p = light.position;
    const float plane[4] = {d[0], d[1], d[2], IsDirection(p) ? 0 : -(d[0] * p[0] + d[1] * p[1] + d[2] * p[2]) / p[3]};
    const Matrix& inverse = ModelViewWithInverse(context)->inverse;
    inverse.transform4(light.spotDirection, plane, &inverse);
    SpotDirectionChanged(context, index);
}

template <class T> static void SetLight(GLenum name, GLenum pname, const T* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLenum index = name - GL_LIGHT0;
    if (index >= GLenum(MaxLights) || pname < GL_AMBIENT || pname > GL_QUADRATIC_ATTENUATION) {
        return SetGLError(GL_INVALID_ENUM);
    }
    LightParams& light = context->state.lighting.lights[index];
    const float value = float(params[0]);
    switch (pname) {
        case GL_AMBIENT: ScaleColor(context, light.ambient, params); break;
        case GL_DIFFUSE: ScaleColor(context, light.diffuse, params); break;
        case GL_SPECULAR: ScaleColor(context, light.specular, params); break;
        case GL_POSITION: {
            std::transform(params, params + 4, light.position, [](T component) { return float(component); });
            const Matrix& modelView = context->matrices.modelView.top->matrix;
            modelView.transform4(light.eyePosition, light.position, &modelView);
            break;
        }
        case GL_SPOT_DIRECTION:
            std::transform(params, params + 3, light.spotDirection, [](T component) { return float(component); });
            TransformSpotDirection(context, int(index));
            break;
        case GL_SPOT_EXPONENT:
            if (value < 0 || value > 128) {
                return SetGLError(GL_INVALID_VALUE);
            }
            light.spotExponent = value;
            break;
        case GL_SPOT_CUTOFF:
            if (value != 180 && !(value >= 0 && value <= 90)) {
                return SetGLError(GL_INVALID_VALUE);
            }
            light.spotCutoff = value;
            break;
        default:
            if (value < 0) {
                return SetGLError(GL_INVALID_VALUE);
            }
            (pname == GL_CONSTANT_ATTENUATION ? light.constantAttenuation
             : pname == GL_LINEAR_ATTENUATION ? light.linearAttenuation
                                              : light.quadraticAttenuation) = value;
    }
    context->hw.dirty |= REG_DIRTY_LIGHTS;
    MarkDirty(context, DIRTY_LIGHTING | DIRTY_PROGRAM);
}

// The forms with one value take only the parameters that have one.
template <class T> static void SetLightValue(GLenum light, GLenum pname, T param) {
    if (pname < GL_SPOT_EXPONENT || pname > GL_QUADRATIC_ATTENUATION) {
        return SetGLError(GL_INVALID_ENUM);
    }
    SetLight(light, pname, &param);
}

// ---- Light model ---------------------------------------------------------------------------------------------------

template <class T> static void SetLightModel(GLenum pname, const T* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    LightModelParams& model = context->state.lighting.model;
    switch (pname) {
        case GL_LIGHT_MODEL_LOCAL_VIEWER: model.localViewer = params[0] != 0; break;
        case GL_LIGHT_MODEL_TWO_SIDE: model.twoSide = params[0] != 0; break;
        case GL_LIGHT_MODEL_AMBIENT: ScaleColor(context, model.ambient, params); break;
        case GL_LIGHT_MODEL_COLOR_CONTROL:
            if (params[0] != GL_SINGLE_COLOR && params[0] != GL_SEPARATE_SPECULAR_COLOR) {
                return SetGLError(GL_INVALID_ENUM);
            }
            model.colorControl = GLenum(params[0]);
            break;
        default: return SetGLError(GL_INVALID_ENUM);
    }
    context->hw.dirty |= REG_DIRTY_LIGHT_MODEL;
    MarkDirty(context, DIRTY_LIGHTING | DIRTY_PROGRAM);
}

template <class T> static void SetLightModelValue(GLenum pname, T param) {
    if (pname == GL_LIGHT_MODEL_AMBIENT) {
        return SetGLError(GL_INVALID_ENUM);
    }
    SetLightModel(pname, &param);
}

// ---- Materials -----------------------------------------------------------------------------------------------------

template <class T> static GLenum CheckMaterialArgs(GLenum face, GLenum pname, const T* params) {
    if (face != GL_FRONT && face != GL_BACK && face != GL_FRONT_AND_BACK) {
        return GL_INVALID_ENUM;
    }
    switch (pname) {
        case GL_SHININESS: return params[0] < 0 || params[0] > 128 ? GL_INVALID_VALUE : GL_NO_ERROR;
        case GL_AMBIENT:
        case GL_DIFFUSE:
        case GL_SPECULAR:
        case GL_EMISSION:
        case GL_AMBIENT_AND_DIFFUSE:
        case GL_COLOR_INDEXES: return GL_NO_ERROR;
        default: return GL_INVALID_ENUM;
    }
}

// What a call gives, as materials hold it.
template <class T> static void ReadMaterial(const GLContext* context, GLenum pname, const T* params, float value[4]) {
    switch (pname) {
        case GL_SHININESS: value[0] = float(params[0]); break;
        case GL_COLOR_INDEXES: std::transform(params, params + 3, value, [](T index) { return float(index); }); break;
        case GL_EMISSION: ScaleColor(context, value, params); break;
        default: std::transform(params, params + 4, value, [](T component) { return float(Normalized(component)); });
    }
}

// Answers the component's bit when the colour differs.
static inline uint32_t ChangeColor(float stored[4], const float color[4], uint32_t component) {
    const __m128 value = _mm_loadu_ps(color), former = _mm_loadu_ps(stored);
    _mm_storeu_ps(stored, value);
    return _mm_movemask_ps(_mm_cmpneq_ps(value, former)) ? component : 0;
}

// Answers the components that changed, as MaterialComponent bits.
static uint32_t ChangeMaterial(MaterialParams& material, GLenum pname, const float value[4]) {
    switch (pname) {
        case GL_AMBIENT: return ChangeColor(material.ambient, value, MaterialAmbient);
        case GL_DIFFUSE: return ChangeColor(material.diffuse, value, MaterialDiffuse);
        case GL_SPECULAR: return ChangeColor(material.specular, value, MaterialSpecular);
        case GL_EMISSION: return ChangeColor(material.emission, value, MaterialEmission);
        case GL_SHININESS: return std::exchange(material.shininess, value[0]) != value[0] ? MaterialShininess : 0u;
        case GL_COLOR_INDEXES:
            material.ambientIndex = value[0];
            material.diffuseIndex = value[1];
            material.specularIndex = value[2];
            return MaterialIndexes;
        default:
            return ChangeColor(material.ambient, value, MaterialAmbient) |
                   ChangeColor(material.diffuse, value, MaterialDiffuse);
    }
}

// Vertices already given keep the old materials.
template <class Set> [[gnu::noinline]] static void FlushBeforeChange(GLContext* context, const Set& set) {
    MaterialParams front = context->state.lighting.front, back = context->state.lighting.back;
    if (set(front, back) != std::pair(0u, 0u)) {
        FlushImmediateBatch(context);
    }
}

// Legal between glBegin and glEnd. `set(front, back)` answers what it changed in front and behind.
template <class Set> static inline void ChangeMaterials(GLContext* context, const Set& set) {
    if (context->validation.beginState == InsideBegin) {
        FlushBeforeChange(context, set);
    }
    const auto [front, back] = set(context->state.lighting.front, context->state.lighting.back);
    if (!(front | back)) {
        return;
    }
    context->hw.dirty |= REG_DIRTY_MATERIAL;
    UpdateMaterialState(context, front, back);
    if (context->state.enable.bits & EnableColorMaterial && context->visual.rgba &&
        (TrackedComponents(context, 0) & front || TrackedComponents(context, 1) & back)) {
        TrackColor(context, context->state.current.color);  // which has the last word
    }
}

template <class T> static void SetMaterial(GLenum face, GLenum pname, const T* params) {
    if (const GLenum error = CheckMaterialArgs(face, pname, params)) {
        return SetGLError(error);
    }
    GLContext* context = GetCurrentContext();
    float value[4];
    ReadMaterial(context, pname, params, value);
    ChangeMaterials(context, [&](MaterialParams& front, MaterialParams& back) {
        return std::pair(face == GL_BACK ? 0 : ChangeMaterial(front, pname, value),
                         face == GL_FRONT ? 0 : ChangeMaterial(back, pname, value));
    });
}

GLenum CheckMaterialCall(const MaterialCall& call) {
    return CheckMaterialArgs(call.face, call.pname, call.params);
}

void SetMaterials(GLContext* context, const MaterialCall* calls, int count) {
    ChangeMaterials(context, [=](MaterialParams& front, MaterialParams& back) {
        std::pair changed(0u, 0u);
        for (const MaterialCall* call = calls; call < calls + count; ++call) {
            const float* value = call->params;
            float emission[4];
            if (call->pname == GL_EMISSION) {
                ScaleColor(context, emission, value);
                value = emission;
            }
            changed.first |= call->face == GL_BACK ? 0 : ChangeMaterial(front, call->pname, value);
            changed.second |= call->face == GL_FRONT ? 0 : ChangeMaterial(back, call->pname, value);
        }
        return changed;
    });
}

template <class T> static void SetMaterialValue(GLenum face, GLenum pname, T param) {
    if (pname != GL_SHININESS) {
        return SetGLError(GL_INVALID_ENUM);
    }
    SetMaterial(face, pname, &param);
}

void APIENTRY ExecColorMaterial(GLenum face, GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const bool valid = mode == GL_EMISSION || mode == GL_AMBIENT || mode == GL_DIFFUSE || mode == GL_SPECULAR ||
                       mode == GL_AMBIENT_AND_DIFFUSE;
    if (!valid || (face != GL_FRONT && face != GL_BACK && face != GL_FRONT_AND_BACK)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    context->state.lighting.colorMaterialFace = face;
    context->state.lighting.colorMaterialMode = mode;
    if (context->state.enable.bits & EnableColorMaterial) {
        ColorMaterialChanged(context);
        MarkDirty(context, DIRTY_LIGHTING);
    }
}

// ---- Fog -----------------------------------------------------------------------------------------------------------

static void SetFogColor(GLContext* context, const float color[4]) {
    FogState& fog = context->state.fog;
    std::copy_n(color, 4, fog.color);
    for (int i = 0; i < 3; ++i) {
        fog.bufferColor[i] = color[i] * context->colorScales.toBuffer[i];
        fog.byteColor[i] = Truncate<uint8_t>(color[i] * context->colorScales.inverse[i] * 255);
    }
}

template <class T> static void SetFog(GLenum pname, const T* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    FogState& fog = context->state.fog;
    const FogState before = fog;
    switch (pname) {
        case GL_FOG_MODE: {
            const GLenum mode = GLenum(Truncate<GLint>(params[0]));
            if (mode != GL_EXP && mode != GL_EXP2 && mode != GL_LINEAR) {
                return SetGLError(GL_INVALID_ENUM);
            }
            fog.mode = mode;
            break;
        }
        case GL_FOG_DENSITY:
            if (params[0] < 0) {
                return SetGLError(GL_INVALID_VALUE);
            }
            fog.density = float(params[0]);
            break;
        case GL_FOG_START: fog.start = float(params[0]); break;
        case GL_FOG_END: fog.end = float(params[0]); break;
        case GL_FOG_INDEX: {
            const uint32_t mask = uint32_t((uint64_t(1) << context->visual.indexBits) - 1);
            fog.index = float(uint32_t(Truncate<GLint>(params[0])) & mask);
            break;
        }
        case GL_FOG_COLOR: {
            float color[4];
            ScaleClampColor(context, color, params);
            SetFogColor(context, color);
            break;
        }
        case GL_FOG_COORDINATE_SOURCE_EXT: {
            const GLenum source = GLenum(Truncate<GLint>(params[0]));
            if (source != GL_FOG_COORDINATE && source != GL_FRAGMENT_DEPTH) {
                return SetGLError(GL_INVALID_ENUM);
            }
            fog.coordinateSource = source;
            break;
        }
        default: return SetGLError(GL_INVALID_ENUM);
    }
    fog.linearScale = fog.end == fog.start ? 0 : 1 / (fog.end - fog.start);
    if (memcmp(&fog, &before, sizeof fog) != 0) {  // applications set it for every frame
        // Vertices that the driver fogs have a procedure for each mode.
        const uint32_t generic = fog.mode != before.mode ? uint32_t(DIRTY_GENERIC) : 0;
        MarkDirty(context, generic | DIRTY_FOG | DIRTY_PROGRAM);
    }
}

template <class T> static void SetFogValue(GLenum pname, T param) {
    if (pname == GL_FOG_COLOR) {
        return SetGLError(GL_INVALID_ENUM);
    }
    SetFog(pname, &param);
}

// ---- Entry points --------------------------------------------------------------------------------------------------

#define LIGHTING_ENTRIES(suffix, T)                                                     \
    void APIENTRY ExecLight##suffix##v(GLenum light, GLenum pname, const T* params) {   \
        SetLight(light, pname, params);                                                 \
    }                                                                                   \
    void APIENTRY ExecLight##suffix(GLenum light, GLenum pname, T param) {              \
        SetLightValue(light, pname, param);                                             \
    }                                                                                   \
    void APIENTRY ExecLightModel##suffix##v(GLenum pname, const T* params) {            \
        SetLightModel(pname, params);                                                   \
    }                                                                                   \
    void APIENTRY ExecLightModel##suffix(GLenum pname, T param) {                       \
        SetLightModelValue(pname, param);                                               \
    }                                                                                   \
    void APIENTRY ExecMaterial##suffix##v(GLenum face, GLenum pname, const T* params) { \
        SetMaterial(face, pname, params);                                               \
    }                                                                                   \
    void APIENTRY ExecMaterial##suffix(GLenum face, GLenum pname, T param) {            \
        SetMaterialValue(face, pname, param);                                           \
    }                                                                                   \
    void APIENTRY ExecFog##suffix##v(GLenum pname, const T* params) {                   \
        SetFog(pname, params);                                                          \
    }                                                                                   \
    void APIENTRY ExecFog##suffix(GLenum pname, T param) {                              \
        SetFogValue(pname, param);                                                      \
    }
LIGHTING_ENTRIES(f, GLfloat)
LIGHTING_ENTRIES(i, GLint)
