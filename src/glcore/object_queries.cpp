// Queries that read one object: texture units and objects, lights, materials, evaluator maps, pixel maps, patterns.
#include "glcore/query_result.h"
#include "icd/entries.h"
#include "pixel/pixel.h"
#include "texture/texture.h"

// Fills a result by the context's state, and writes it. `gather` answers nothing for a name that isn't one.
template <class T, class Gather> static void Query(T* params, Gather gather) {
    if (GLContext* context = GetContextOutsideBegin()) {
        QueryResult result;
        gather(context, result);
        result.Write(params);
    }
}

static const TextureUnitState& ActiveUnit(const GLContext* context) {
    return context->state.texture.units[context->state.texture.activeUnit];
}

// ---- Texture units -------------------------------------------------------------------------------------------------

static bool GetCombiner(const TextureEnvState& env, GLenum pname, QueryResult& result) {
    if (pname - GL_SOURCE0_RGB < 3) {
        return result.Int(CombinerSources[env.sourceRgb[pname - GL_SOURCE0_RGB]]);
    }
    if (pname - GL_SOURCE0_ALPHA < 3) {
        return result.Int(CombinerSources[env.sourceAlpha[pname - GL_SOURCE0_ALPHA]]);
    }
    if (pname - GL_OPERAND0_RGB < 3) {
        return result.Int(GL_SRC_COLOR + env.operandRgb[pname - GL_OPERAND0_RGB]);
    }
    if (pname - GL_OPERAND0_ALPHA < 3) {
        return result.Int(GL_SRC_ALPHA + env.operandAlpha[pname - GL_OPERAND0_ALPHA]);
    }
    switch (pname) {
        case GL_COMBINE_RGB: return result.Int(env.combineRgb);
        case GL_COMBINE_ALPHA: return result.Int(env.combineAlpha);
        case GL_RGB_SCALE: return result.Int(env.rgbScale);
        case GL_ALPHA_SCALE: return result.Int(env.alphaScale);
        default: return false;
    }
}

static void GetTexEnv(const GLContext* context, GLenum target, GLenum pname, QueryResult& result) {
    const TextureUnitState& unit = ActiveUnit(context);
    if (target == GL_TEXTURE_ENV && pname == GL_TEXTURE_ENV_MODE) {
        result.Int(unit.env.mode);
    } else if (target == GL_TEXTURE_ENV && pname == GL_TEXTURE_ENV_COLOR) {
        result.UnscaledColor(context, unit.env.color);
    } else if (target == GL_TEXTURE_FILTER_CONTROL && pname == GL_TEXTURE_LOD_BIAS) {
        result.Truncated(unit.lodBias);
    } else if (target == GL_TEXTURE_ENV) {
        GetCombiner(unit.env, pname, result);
    }
}

static void GetTexGen(const GLContext* context, GLenum coord, GLenum pname, QueryResult& result) {
    if (coord < GL_S || coord > GL_Q) {
        return;
    }
    const TexGenState& texGen = ActiveUnit(context).texGen[coord - GL_S];
    if (pname == GL_TEXTURE_GEN_MODE) {
        result.Int(texGen.mode);
    } else if (pname == GL_OBJECT_PLANE) {
        result.Floats(texGen.objectPlane, 4);
    } else if (pname == GL_EYE_PLANE) {
        result.Floats(texGen.eyePlane, 4);
    }
}

// ---- Texture objects -----------------------------------------------------------------------------------------------

static void GetTexParameter(GLContext* context, GLenum target, GLenum pname, QueryResult& result) {
    const TextureObject* object = GetBoundTexture(context, target);
    if (!object || IsProxyTarget(target)) {
        return;
    }
    const TextureParams& params = object->params;
    switch (pname) {
        case GL_TEXTURE_WRAP_S: result.Int(params.wrapS); break;
        case GL_TEXTURE_WRAP_T: result.Int(params.wrapT); break;
        case GL_TEXTURE_WRAP_R: result.Int(params.wrapR); break;
        case GL_TEXTURE_MIN_FILTER: result.Int(params.minFilter); break;
        case GL_TEXTURE_MAG_FILTER: result.Int(params.magFilter); break;
        case GL_TEXTURE_BORDER_COLOR: result.Color(params.borderColor); break;
        case GL_TEXTURE_PRIORITY: result.Color(&params.priority, 1); break;
        case GL_TEXTURE_RESIDENT: result.Bool(object->surfaces); break;
        case GL_TEXTURE_MIN_LOD: result.Truncated(params.minLod); break;
        case GL_TEXTURE_MAX_LOD: result.Truncated(params.maxLod); break;
        case GL_TEXTURE_LOD_BIAS: result.Truncated(params.lodBias); break;
        case GL_TEXTURE_BASE_LEVEL: result.Int(params.baseLevel); break;
        case GL_TEXTURE_MAX_LEVEL: result.Int(params.maxLevel); break;
        case GL_GENERATE_MIPMAP: result.Bool(params.generateMipmap); break;
        case GL_TEXTURE_COMPARE_SGIX: result.Bool(params.compareMode); break;
        case GL_DEPTH_TEXTURE_MODE: result.Int(params.depthTextureMode); break;
        case GL_TEXTURE_COMPARE_MODE: result.Int(params.compareMode); break;
        case GL_TEXTURE_COMPARE_FUNC: result.Int(params.compareFunc); break;
        case GL_TEXTURE_COMPARE_OPERATOR_SGIX:
            result.Int(params.compareFunc == GL_GEQUAL ? GL_TEXTURE_GEQUAL_R_SGIX : GL_TEXTURE_LEQUAL_R_SGIX);
            break;
    }
}

static void GetLevelParameter(const TextureObject* object, const TextureLevel& level, GLenum pname,
                              QueryResult& result) {
    const int compressedSize = CompressedImageSize(level);
    const int border = 2 * level.border;
    static constexpr GLenum Sizes[] = {GL_TEXTURE_RED_SIZE,      GL_TEXTURE_GREEN_SIZE,     GL_TEXTURE_BLUE_SIZE,
                                       GL_TEXTURE_ALPHA_SIZE,    GL_TEXTURE_LUMINANCE_SIZE, GL_TEXTURE_INTENSITY_SIZE,
                                       GL_TEXTURE_DEPTH_SIZE_ARB};
    switch (pname) {
        // An axis that the texture doesn't have reads 1, whatever the border.
        case GL_TEXTURE_WIDTH: result.Int(level.width); return;
        case GL_TEXTURE_HEIGHT: result.Int(object->dimension < 2 ? level.height - border : level.height); return;
        case GL_TEXTURE_DEPTH: result.Int(object->dimension == 3 ? level.depth : level.depth - border); return;
        case GL_TEXTURE_INTERNAL_FORMAT: result.Int(level.requestedFormat); return;
        case GL_TEXTURE_BORDER: result.Int(level.border); return;
        case GL_TEXTURE_COMPRESSED: result.Bool(compressedSize); return;
        case GL_TEXTURE_COMPRESSED_IMAGE_SIZE:
            if (!compressedSize) {
                SetGLError(GL_INVALID_OPERATION);
            }
            result.Int(compressedSize);
            return;
    }
    const GLenum* size = std::find(std::begin(Sizes), std::end(Sizes), pname);
    if (size != std::end(Sizes)) {
        result.Int(level.componentBits[size - Sizes]);
    }
}

template <class T> static void QueryTexLevel(GLenum target, GLint level, GLenum pname, T* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const TextureObject* object = GetBoundTexture(context, target);
    if (!object) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (!IsLevelNumber(context, level)) {
        return SetGLError(GL_INVALID_VALUE);
    }
    QueryResult result;
    GetLevelParameter(object, object->faces[TextureFaceOf(target)][level], pname, result);
    result.Write(params);
}

void APIENTRY ExecGetTexImage(GLenum target, GLint level, GLenum format, GLenum type, GLvoid* pixels) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    TextureObject* object = GetBoundTexture(context, target);
    if (!object || IsProxyTarget(target)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (!IsLevelNumber(context, level)) {
        return SetGLError(GL_INVALID_VALUE);
    }
    const bool formatKnown = (format >= GL_DEPTH_COMPONENT && format <= GL_LUMINANCE_ALPHA) || format == GL_ABGR_EXT ||
                             format == GL_BGR || format == GL_BGRA;
    if (!formatKnown || type == GL_BITMAP) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (const GLenum error = CheckPixelType(format, type)) {
        return SetGLError(error);
    }
    const SharedTexturesLock lock(context);
    const TextureLevel& source = object->faces[TextureFaceOf(target)][level];
    if (source.data) {
        ReadTextureLevel(context, object, source, format, type, pixels);
    }
}

// ---- Patterns and planes -------------------------------------------------------------------------------------------

void APIENTRY ExecGetPolygonStipple(GLubyte* mask) {
    if (GLContext* context = GetContextOutsideBegin()) {
        PackStipple(context, context->state.polygonStipple, mask);
    }
}

void APIENTRY ExecGetClipPlane(GLenum plane, GLdouble* equation) {
    Query(equation, [plane](const GLContext* context, QueryResult& result) {
        const GLenum index = plane - GL_CLIP_PLANE0;
        if (index < GLenum(MaxClipPlanes)) {
            result.Floats(context->state.transform.clipPlanes[index], 4);
        }
    });
}

// ---- Lights and materials ------------------------------------------------------------------------------------------

static void GetLight(const GLContext* context, GLenum name, GLenum pname, QueryResult& result) {
    const GLenum index = name - GL_LIGHT0;
    if (index >= GLenum(MaxLights)) {
        return;
    }
    const LightParams& light = context->state.lighting.lights[index];
    switch (pname) {
        case GL_AMBIENT: result.UnscaledColor(context, light.ambient); break;
        case GL_DIFFUSE: result.UnscaledColor(context, light.diffuse); break;
        case GL_SPECULAR: result.UnscaledColor(context, light.specular); break;
        case GL_POSITION: result.Floats(light.eyePosition, 4); break;
        case GL_SPOT_DIRECTION: result.Floats(light.spotDirection, 3); break;
        case GL_SPOT_EXPONENT: result.Float(light.spotExponent); break;
        case GL_SPOT_CUTOFF: result.Float(light.spotCutoff); break;
        case GL_CONSTANT_ATTENUATION: result.Float(light.constantAttenuation); break;
        case GL_LINEAR_ATTENUATION: result.Float(light.linearAttenuation); break;
        case GL_QUADRATIC_ATTENUATION: result.Float(light.quadraticAttenuation); break;
    }
}

static void GetMaterial(const GLContext* context, GLenum face, GLenum pname, QueryResult& result) {
    if (face != GL_FRONT && face != GL_BACK) {
        return;
    }
    const LightingState& lighting = context->state.lighting;
    const MaterialParams& material = face == GL_FRONT ? lighting.front : lighting.back;
    switch (pname) {
        case GL_AMBIENT: result.Color(material.ambient); break;
        case GL_DIFFUSE: result.Color(material.diffuse); break;
        case GL_SPECULAR: result.Color(material.specular); break;
        case GL_EMISSION: result.UnscaledColor(context, material.emission); break;
        case GL_SHININESS: result.Float(material.shininess); break;
        case GL_COLOR_INDEXES: {
            const float indexes[3] = {material.ambientIndex, material.diffuseIndex, material.specularIndex};
            result.Floats(indexes, 3);
            break;
        }
    }
}

#define OBJECT_QUERIES(suffix, T)                                                                               \
    void APIENTRY ExecGetTexEnv##suffix##v(GLenum target, GLenum pname, T* params) {                            \
        Query(params, [=](GLContext* context, QueryResult& r) { GetTexEnv(context, target, pname, r); });       \
    }                                                                                                           \
    void APIENTRY ExecGetTexParameter##suffix##v(GLenum target, GLenum pname, T* params) {                      \
        Query(params, [=](GLContext* context, QueryResult& r) { GetTexParameter(context, target, pname, r); }); \
    }                                                                                                           \
    void APIENTRY ExecGetTexLevelParameter##suffix##v(GLenum target, GLint level, GLenum pname, T* params) {    \
        QueryTexLevel(target, level, pname, params);                                                            \
    }                                                                                                           \
    void APIENTRY ExecGetLight##suffix##v(GLenum light, GLenum pname, T* params) {                              \
        Query(params, [=](GLContext* context, QueryResult& r) { GetLight(context, light, pname, r); });         \
    }                                                                                                           \
    void APIENTRY ExecGetMaterial##suffix##v(GLenum face, GLenum pname, T* params) {                            \
        Query(params, [=](GLContext* context, QueryResult& r) { GetMaterial(context, face, pname, r); });       \
    }
OBJECT_QUERIES(f, GLfloat)
OBJECT_QUERIES(i, GLint)

#define TEX_GEN_QUERY(suffix, T)                                                                         \
    void APIENTRY ExecGetTexGen##suffix##v(GLenum coord, GLenum pname, T* params) {                      \
        Query(params, [=](GLContext* context, QueryResult& r) { GetTexGen(context, coord, pname, r); }); \
    }
TEX_GEN_QUERY(f, GLfloat)
TEX_GEN_QUERY(i, GLint)
TEX_GEN_QUERY(d, GLdouble)

// ---- Evaluator maps ------------------------------------------------------------------------------------------------

template <class T> static void WriteFloats(const float* values, int count, T* out) {
    std::transform(values, values + count, out, [](float value) {
        if constexpr (std::is_integral_v<T>) {
            return Round<T>(value);
        } else {
            return T(value);
        }
    });
}

template <class T> static void GetMap(GLenum target, GLenum query, T* out) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GeometryState& geometry = context->geometry;
    const bool oneDimensional = target - GL_MAP1_COLOR_4 < GLenum(EvalMapCount);
    if (!oneDimensional && target - GL_MAP2_COLOR_4 >= GLenum(EvalMapCount)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    EvalMap2 map;  // a one-dimensional map is one with a single row
    if (oneDimensional) {
        const EvalMap1& map1 = geometry.maps1[target - GL_MAP1_COLOR_4];
        map = {map1.components, map1.order, 1, map1.u1, map1.u2, 0, 0, map1.points};
    } else {
        map = geometry.maps2[target - GL_MAP2_COLOR_4];
    }
    const int axes = oneDimensional ? 1 : 2;
    switch (query) {
        case GL_COEFF:
            if (map.points) {
                WriteFloats(map.points, map.components * map.uOrder * map.vOrder, out);
            }
            break;
        case GL_ORDER: {
            const float orders[2] = {float(map.uOrder), float(map.vOrder)};
            WriteFloats(orders, axes, out);
            break;
        }
        case GL_DOMAIN: {
            const float domain[4] = {map.u1, map.u2, map.v1, map.v2};
            WriteFloats(domain, 2 * axes, out);
            break;
        }
        default: SetGLError(GL_INVALID_ENUM);
    }
}

void APIENTRY ExecGetMapfv(GLenum target, GLenum query, GLfloat* v) {
    GetMap(target, query, v);
}
void APIENTRY ExecGetMapdv(GLenum target, GLenum query, GLdouble* v) {
    GetMap(target, query, v);
}
void APIENTRY ExecGetMapiv(GLenum target, GLenum query, GLint* v) {
    GetMap(target, query, v);
}

// ---- Pixel maps ----------------------------------------------------------------------------------------------------

// Colours from 0 to 1 fill the range of an unsigned type.
template <class T> static T MapValue(float value) {
    if constexpr (std::is_integral_v<T>) {
        return Round<T>(std::clamp<double>(value, 0, 1) * std::numeric_limits<T>::max());
    } else {
        return value;
    }
}

template <class T> static void GetPixelMap(GLenum name, T* values) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLenum index = name - GL_PIXEL_MAP_I_TO_I;
    if (index >= GLenum(PixelMapCount)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    const PixelMapRecord& map = context->pixel.maps[index];
    const bool holdsIndexes = name == GL_PIXEL_MAP_I_TO_I || name == GL_PIXEL_MAP_S_TO_S;
    for (int i = 0; i < map.size; ++i) {
        values[i] = holdsIndexes ? T(map.indexes[i]) : MapValue<T>(map.values[i]);
    }
}

void APIENTRY ExecGetPixelMapfv(GLenum map, GLfloat* values) {
    GetPixelMap(map, values);
}
void APIENTRY ExecGetPixelMapuiv(GLenum map, GLuint* values) {
    GetPixelMap(map, values);
}
void APIENTRY ExecGetPixelMapusv(GLenum map, GLushort* values) {
    GetPixelMap(map, values);
}
