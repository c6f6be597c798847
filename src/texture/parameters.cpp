// glTexParameter, glTexEnv and glTexGen.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "glcore/glcore.h"
#include "icd/entries.h"
#include "texture/levels.h"
#include "texture/texture.h"

template <class T> static GLenum ToEnum(T value) {
    return GLenum(Truncate<int32_t>(double(value)));
}
static bool IsOneOf(GLenum value, std::initializer_list<GLenum> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

// ---- glTexParameter ------------------------------------------------------------------------------------------------

// A level of detail as a squared scale factor.
static float LodToRho2(float lod) {
    if (std::fabs(lod) <= 63) {
        const double scale = std::exp2(double(lod));
        return float(scale * scale);
    }
    return lod < 0 ? -FLT_MAX : FLT_MAX;
}

void TextureParamsChanged(GLContext* context, TextureObject* object) {
    object->minLodRho2 = LodToRho2(object->params.minLod);
    object->maxLodRho2 = LodToRho2(object->params.maxLod);
    if (object->surfaces &&
        (FirstLevel(object) != object->firstPlaced || object->params.baseLevel >= object->endPlaced)) {
        InvalidateTexture(object);  // another part of its levels is needed now
    }
    MarkDirty(context, DIRTY_TEXTURE);
}

// The field of a parameter that holds a name, and the names that it may hold; null for other parameters.
static GLenum* EnumParameter(TextureParams& params, GLenum pname, GLenum value, bool* allowed) {
    switch (pname) {
        case GL_TEXTURE_WRAP_S:
        case GL_TEXTURE_WRAP_T:
        case GL_TEXTURE_WRAP_R:
            *allowed = IsOneOf(value, {GL_CLAMP, GL_REPEAT, GL_CLAMP_TO_BORDER, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT});
            return pname == GL_TEXTURE_WRAP_S   ? &params.wrapS
                   : pname == GL_TEXTURE_WRAP_T ? &params.wrapT
                                                : &params.wrapR;
        case GL_TEXTURE_MIN_FILTER:
            *allowed = IsOneOf(value, {GL_NEAREST, GL_LINEAR, GL_NEAREST_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_NEAREST,
                                       GL_NEAREST_MIPMAP_LINEAR, GL_LINEAR_MIPMAP_LINEAR});
            return &params.minFilter;
        case GL_TEXTURE_MAG_FILTER: *allowed = IsOneOf(value, {GL_NEAREST, GL_LINEAR}); return &params.magFilter;
        case GL_DEPTH_TEXTURE_MODE:
            *allowed = IsOneOf(value, {GL_ALPHA, GL_LUMINANCE, GL_INTENSITY});
            return &params.depthTextureMode;
        case GL_TEXTURE_COMPARE_MODE:
            *allowed = IsOneOf(value, {GL_NONE, GL_COMPARE_R_TO_TEXTURE});
            return &params.compareMode;
        case GL_TEXTURE_COMPARE_FUNC: *allowed = value >= GL_NEVER && value <= GL_ALWAYS; return &params.compareFunc;
        default: return nullptr;
    }
}

// The older extension's names of depth comparison.
template <class T> static void TranslateCompareSGIX(GLenum& pname, T& value) {
    if (pname == GL_TEXTURE_COMPARE_SGIX) {
        pname = GL_TEXTURE_COMPARE_MODE;
        value = ToEnum(value) == 0 ? T(GL_NONE) : ToEnum(value) == 1 ? T(GL_COMPARE_R_TO_TEXTURE) : T(-1);
    } else if (pname == GL_TEXTURE_COMPARE_OPERATOR_SGIX) {
        pname = GL_TEXTURE_COMPARE_FUNC;
        value = ToEnum(value) == GL_TEXTURE_LEQUAL_R_SGIX   ? T(GL_LEQUAL)
                : ToEnum(value) == GL_TEXTURE_GEQUAL_R_SGIX ? T(GL_GEQUAL)
                                                            : T(-1);
    }
}

// Stores a parameter; answers the error, or GL_NO_ERROR.
template <class T> static GLenum StoreTexParameter(TextureParams& params, GLenum pname, const T* values) {
    T first = values[0];
    TranslateCompareSGIX(pname, first);
    const GLenum name = ToEnum(first);
    bool allowed = false;
    if (GLenum* field = EnumParameter(params, pname, name, &allowed)) {
        *field = allowed ? name : *field;
        return allowed ? GL_NO_ERROR : GL_INVALID_ENUM;
    }
    switch (pname) {
        case GL_TEXTURE_BORDER_COLOR: ClampColorUnit(params.borderColor, values); return GL_NO_ERROR;
        case GL_TEXTURE_PRIORITY: params.priority = ClampUnit(float(Normalized(first))); return GL_NO_ERROR;
        case GL_TEXTURE_BASE_LEVEL:
        case GL_TEXTURE_MAX_LEVEL:
            if (first < 0) {
                return GL_INVALID_VALUE;
            }
            (pname == GL_TEXTURE_BASE_LEVEL ? params.baseLevel : params.maxLevel) = Truncate<int32_t>(double(first));
            return GL_NO_ERROR;
        case GL_TEXTURE_MIN_LOD: params.minLod = float(first); return GL_NO_ERROR;
        case GL_TEXTURE_MAX_LOD: params.maxLod = float(first); return GL_NO_ERROR;
        case GL_TEXTURE_LOD_BIAS: params.lodBias = float(first); return GL_NO_ERROR;
        case GL_GENERATE_MIPMAP: params.generateMipmap = name & 0xFF; return GL_NO_ERROR;
        default: return GL_INVALID_ENUM;
    }
}

template <class T> static void TexParameter(GLenum target, GLenum pname, const T* values) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    TextureObject* object = GetBoundTexture(context, target);
    if (!object) {
        return SetGLError(GL_INVALID_ENUM);
    }
    const TextureChange change(context);
    if (const GLenum error = StoreTexParameter(object->params, pname, values)) {
        return SetGLError(error);
    }
    if (pname == GL_GENERATE_MIPMAP && object->params.generateMipmap && !object->isProxy) {
        GenerateMissingLevels(context, object);
    }
    TextureParamsChanged(context, object);
}

#define TEX_PARAMETER_ENTRIES(suffix, T)                                                                      \
    void APIENTRY ExecTexParameter##suffix##v(GLenum target, GLenum pname, const T* params) {                 \
        TexParameter(target, pname, params);                                                                  \
    }                                                                                                         \
    void APIENTRY ExecTexParameter##suffix(GLenum target, GLenum pname, T param) {                            \
        pname == GL_TEXTURE_BORDER_COLOR ? SetGLError(GL_INVALID_ENUM) : TexParameter(target, pname, &param); \
    }
TEX_PARAMETER_ENTRIES(f, GLfloat)
TEX_PARAMETER_ENTRIES(i, GLint)

// ---- glTexEnv ------------------------------------------------------------------------------------------------------

bool CombinesMissingTexture(const GLContext* context, const TextureEnvState& env) {
    constexpr int32_t firstUnit = 4;
    const auto isMissing = [context](int32_t source) {
        return source >= firstUnit && !HasTexture(context, source - firstUnit);
    };
    return env.mode == GL_COMBINE &&
           (std::any_of(env.sourceRgb, env.sourceRgb + CombinerArgumentCount(env.combineRgb), isMissing) ||
            std::any_of(env.sourceAlpha, env.sourceAlpha + CombinerArgumentCount(env.combineAlpha), isMissing));
}

static int SourceCode(GLenum source) {
    const GLenum* found = std::find(std::begin(CombinerSources), std::end(CombinerSources), source);
    return found == std::end(CombinerSources) ? -1 : int(found - CombinerSources);
}
static int OperandCode(GLenum operand, bool alpha) {
    switch (operand) {
        case GL_SRC_COLOR: return alpha ? -1 : 0;
        case GL_ONE_MINUS_SRC_COLOR: return alpha ? -1 : 1;
        case GL_SRC_ALPHA: return alpha ? 0 : 2;
        case GL_ONE_MINUS_SRC_ALPHA: return alpha ? 1 : 3;
        default: return -1;
    }
}

static GLenum StoreCode(int32_t& field, int code) {
    field = code < 0 ? field : code;
    return code < 0 ? GL_INVALID_ENUM : GL_NO_ERROR;
}

static GLenum StoreCombine(GLenum& field, GLenum mode) {
    mode = mode == GL_DOT3_RGB_EXT ? GL_DOT3_RGB : mode == GL_DOT3_RGBA_EXT ? GL_DOT3_RGBA : mode;
    if (!IsOneOf(mode, {GL_REPLACE, GL_MODULATE, GL_ADD, GL_ADD_SIGNED, GL_INTERPOLATE, GL_SUBTRACT, GL_DOT3_RGB,
                        GL_DOT3_RGBA})) {
        return GL_INVALID_ENUM;
    }
    field = mode;
    return GL_NO_ERROR;
}

// Stores a parameter of the environment; answers the error, or GL_NO_ERROR.
template <class T>
static GLenum StoreTexEnv(const GLContext* context, TextureEnvState& env, GLenum pname, const T* values) {
    const GLenum name = ToEnum(values[0]);
    if (pname - GL_SOURCE0_RGB < 3) {
        return StoreCode(env.sourceRgb[pname - GL_SOURCE0_RGB], SourceCode(name));
    }
    if (pname - GL_SOURCE0_ALPHA < 3) {
        return StoreCode(env.sourceAlpha[pname - GL_SOURCE0_ALPHA], SourceCode(name));
    }
    if (pname - GL_OPERAND0_RGB < 3) {
        return StoreCode(env.operandRgb[pname - GL_OPERAND0_RGB], OperandCode(name, false));
    }
    if (pname - GL_OPERAND0_ALPHA < 3) {
        return StoreCode(env.operandAlpha[pname - GL_OPERAND0_ALPHA], OperandCode(name, true));
    }
    switch (pname) {
        case GL_TEXTURE_ENV_MODE:
            if (!IsOneOf(name, {GL_ADD, GL_BLEND, GL_REPLACE, GL_MODULATE, GL_DECAL, GL_COMBINE})) {
                return GL_INVALID_ENUM;
            }
            env.mode = name;
            return GL_NO_ERROR;
        case GL_TEXTURE_ENV_COLOR: ScaleClampColor(context, env.color, values); return GL_NO_ERROR;
        case GL_COMBINE_RGB: return StoreCombine(env.combineRgb, name);
        case GL_COMBINE_ALPHA: return StoreCombine(env.combineAlpha, name);
        case GL_RGB_SCALE:
        case GL_ALPHA_SCALE: {
            const float scale = float(values[0]);
            if (scale != 1 && scale != 2 && scale != 4) {
                return GL_INVALID_VALUE;
            }
            (pname == GL_RGB_SCALE ? env.rgbScale : env.alphaScale) = int32_t(scale);
            return GL_NO_ERROR;
        }
        default: return GL_INVALID_ENUM;
    }
}

template <class T> static void TexEnv(GLenum target, GLenum pname, const T* values) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    TextureUnitState& unit = context->state.texture.units[context->state.texture.activeUnit];
    GLenum error = GL_INVALID_ENUM;
    if (target == GL_TEXTURE_FILTER_CONTROL && pname == GL_TEXTURE_LOD_BIAS) {
        unit.lodBias = float(values[0]);
        error = GL_NO_ERROR;
    } else if (target == GL_TEXTURE_ENV) {
        error = StoreTexEnv(context, unit.env, pname, values);
    }
    if (error) {
        return SetGLError(error);
    }
    MarkDirty(context, DIRTY_TEXTURE | DIRTY_STAGES);
}

#define TEX_ENV_ENTRIES(suffix, T)                                                                   \
    void APIENTRY ExecTexEnv##suffix##v(GLenum target, GLenum pname, const T* params) {              \
        TexEnv(target, pname, params);                                                               \
    }                                                                                                \
    void APIENTRY ExecTexEnv##suffix(GLenum target, GLenum pname, T param) {                         \
        pname == GL_TEXTURE_ENV_COLOR ? SetGLError(GL_INVALID_ENUM) : TexEnv(target, pname, &param); \
    }
TEX_ENV_ENTRIES(f, GLfloat)
TEX_ENV_ENTRIES(i, GLint)

// ---- glTexGen ------------------------------------------------------------------------------------------------------

template <class T> static void TexGen(GLenum coord, GLenum pname, const T* values) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (coord - GL_S >= 4 || (pname != GL_TEXTURE_GEN_MODE && pname != GL_OBJECT_PLANE && pname != GL_EYE_PLANE)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    TexGenState& texGen = context->state.texture.units[context->state.texture.activeUnit].texGen[coord - GL_S];
    if (pname == GL_TEXTURE_GEN_MODE) {
        const GLenum mode = ToEnum(values[0]);
        if (!IsOneOf(mode, {GL_EYE_LINEAR, GL_OBJECT_LINEAR, GL_NORMAL_MAP, GL_REFLECTION_MAP}) &&
            !(mode == GL_SPHERE_MAP && coord <= GL_T)) {
            return SetGLError(GL_INVALID_ENUM);
        }
        texGen.mode = mode;
    } else {
        float plane[4];
        std::transform(values, values + 4, plane, [](T value) { return float(value); });
        if (pname == GL_OBJECT_PLANE) {
            memcpy(texGen.objectPlane, plane, sizeof plane);
        } else {  // the inverse is stored transposed: so the plane comes out in eye coordinates
            const Matrix& inverse = ModelViewWithInverse(context)->inverse;
            inverse.transform4(texGen.eyePlane, plane, &inverse);
        }
    }
    MarkDirty(context, DIRTY_GENERIC | DIRTY_PROGRAM);
}

#define TEX_GEN_ENTRIES(suffix, T)                                                                 \
    void APIENTRY ExecTexGen##suffix##v(GLenum coord, GLenum pname, const T* params) {             \
        TexGen(coord, pname, params);                                                              \
    }                                                                                              \
    void APIENTRY ExecTexGen##suffix(GLenum coord, GLenum pname, T param) {                        \
        pname == GL_TEXTURE_GEN_MODE ? TexGen(coord, pname, &param) : SetGLError(GL_INVALID_ENUM); \
    }
TEX_GEN_ENTRIES(f, GLfloat)
TEX_GEN_ENTRIES(d, GLdouble)
TEX_GEN_ENTRIES(i, GLint)
