// Texture objects: their life, names and bindings.
#include <algorithm>
#include <cfloat>

#include "glcore/glcore.h"
#include "icd/entries.h"
#include "texture/levels.h"
#include "texture/texture.h"

// ---- Objects -------------------------------------------------------------------------------------------------------

static constexpr int DimensionOfTarget[TextureTargetCount] = {1, 2, 3, 6};

static void DestroyTexture(GLContext* context, NamedObject* named) {
    auto* object = static_cast<TextureObject*>(named);
    InvalidateTexture(object);
    for (TextureLevel* levels : object->faces) {
        for (int i = 0; levels && i < MaxTextureLevels; ++i) {
            context->allocator.release(context, levels[i].data);
        }
    }
    context->allocator.release(context, object->faces[0]);
    context->allocator.release(context, object->palette.data);
    context->allocator.release(context, object);
}

// With one reference, the caller's. Null, with the error recorded, when memory ran out.
static TextureObject* CreateTexture(GLContext* context, uint32_t name, int target, bool isProxy) {
    const int faceCount = target == TextureTargetCount - 1 ? TextureFaceCount : 1;
    TextureObject* object;
    TextureLevel* levels = nullptr;
    if (!Allocate(context, object) || !Allocate(context, levels, size_t(faceCount) * MaxTextureLevels)) {
        Release(context, object);
        SetGLError(GL_OUT_OF_MEMORY);
        return nullptr;
    }
    object->refCount = 1;
    object->destroy = DestroyTexture;
    object->name = name;
    object->isProxy = isProxy;
    object->params = {.wrapS = GL_REPEAT,
                      .wrapT = GL_REPEAT,
                      .wrapR = GL_REPEAT,
                      .minFilter = GL_NEAREST_MIPMAP_LINEAR,
                      .magFilter = GL_LINEAR,
                      .priority = 1,
                      .maxLevel = 1000,
                      .minLod = -1000,
                      .maxLod = 1000,
                      .depthTextureMode = GL_LUMINANCE,
                      .compareFunc = GL_LEQUAL};
    object->minLodRho2 = -FLT_MAX;
    object->maxLodRho2 = FLT_MAX;
    object->dimension = DimensionOfTarget[target];
    for (int face = 0; face < faceCount; ++face) {
        object->faces[face] = levels + face * MaxTextureLevels;
    }
    for (int i = 0; i < faceCount * MaxTextureLevels; ++i) {
        levels[i].requestedFormat = 1;
    }
    return object;
}

TextureObject* GetBoundTexture(GLContext* context, GLenum target) {
    const TextureObjects& textures = context->textures;
    TextureObject* const* bound = textures.bindings[context->state.texture.activeUnit];
    switch (target) {
        case GL_TEXTURE_1D: return bound[0];
        case GL_TEXTURE_2D: return bound[1];
        case GL_TEXTURE_3D: return bound[2];
        case GL_PROXY_TEXTURE_1D: return textures.proxies[0];
        case GL_PROXY_TEXTURE_2D: return textures.proxies[1];
        case GL_PROXY_TEXTURE_3D: return textures.proxies[2];
        case GL_PROXY_TEXTURE_CUBE_MAP: return textures.proxies[3];
        default: return target == GL_TEXTURE_CUBE_MAP || IsCubeFace(target) ? bound[3] : nullptr;
    }
}

// ---- Bindings ------------------------------------------------------------------------------------------------------

// The object of a name with a reference for the caller, made when the name has none; null when memory ran out.
static TextureObject* LockTexture(GLContext* context, uint32_t name, int target) {
    NameTable* table = context->textures.names;
    if (NamedObject* found = LockNamedObject(table, name)) {
        return static_cast<TextureObject*>(found);
    }
    const NameTableLock lock(table);
    if (NamedObject* found = LockNamedObject(table, name)) {  // another thread was quicker
        return static_cast<TextureObject*>(found);
    }
    TextureObject* object = CreateTexture(context, name, target, false);
    if (object && StoreNamedObject(context, table, name, object)) {
        LockNamedObject(table, name);
    }
    return object;  // one that couldn't be stored belongs to the binding alone
}

// The open primitive is still drawn with what the unit had.
static bool StaysInUse(const GLContext* context, int unit, const TextureObject* object) {
    const TextureObjects& textures = context->textures;
    return context->validation.beginState == InsideBegin && object == textures.current[unit] &&
           !textures.outgoing[unit];
}

void ReleaseOutgoingTextures(GLContext* context) {
    for (TextureObject*& object : context->textures.outgoing) {
        if (object) {
            UnlockNamedObject(context, object);
            object = nullptr;
        }
    }
    context->textures.anyOutgoing = false;
}

void BindTextureCore(GLContext* context, int unit, int target, uint32_t name) {
    TextureObject*& binding = context->textures.bindings[unit][target];
    TextureObject* object = name == 0 ? context->textures.defaults[target] : LockTexture(context, name, target);
    if (!object) {
        return;
    }
    if (object->dimension != DimensionOfTarget[target]) {
        UnlockNamedObject(context, object);
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (binding && binding->name != 0) {  // default objects live as long as the context
        if (StaysInUse(context, unit, binding)) {
            context->textures.outgoing[unit] = binding;
            context->textures.anyOutgoing = true;
        } else {
            UnlockNamedObject(context, binding);
        }
    }
    binding = object;
}

void APIENTRY ExecBindTexture(GLenum target, GLuint texture) {
    GLContext* context = GetCurrentContext();
    int index;
    switch (target) {
        case GL_TEXTURE_1D: index = 0; break;
        case GL_TEXTURE_2D: index = 1; break;
        case GL_TEXTURE_3D: index = 2; break;
        case GL_TEXTURE_CUBE_MAP: index = 3; break;
        default: return SetGLError(GL_INVALID_ENUM);
    }
    const uint32_t unit = context->state.texture.activeUnit;
    TextureObject* const& binding = context->textures.bindings[unit][index];
    const TextureObject* former = binding;
    BindTextureCore(context, int(unit), index, texture);
    // Many programs bind before each primitive. A texture that found no place in memory may find one now.
    if (binding != former || !binding->surfaces) {
        MarkDirty(context, DIRTY_TEXTURE);
    }
}

// ---- Names ---------------------------------------------------------------------------------------------------------

static GLContext* BeginNameCall(GLsizei n) {
    GLContext* context = GetContextOutsideBegin();
    if (context && n < 0) {
        SetGLError(GL_INVALID_VALUE);
        return nullptr;
    }
    return context;
}

void APIENTRY ExecGenTextures(GLsizei n, GLuint* textures) {
    GLContext* context = BeginNameCall(n);
    if (context && n > 0 && textures) {
        GenNames(context, context->textures.names, uint32_t(n), textures);
    }
}

void APIENTRY ExecDeleteTextures(GLsizei n, const GLuint* textures) {
    GLContext* context = BeginNameCall(n);
    for (GLsizei i = 0; context && textures && i < n; ++i) {
        const GLuint name = textures[i];
        if (name == 0) {
            continue;
        }
        for (int unit = 0; unit < MaxTextureUnits; ++unit) {
            for (int target = 0; target < TextureTargetCount; ++target) {
                const TextureObject* bound = context->textures.bindings[unit][target];
                if (bound && bound->name == name) {
                    BindTextureCore(context, unit, target, 0);
                    MarkDirty(context, DIRTY_GENERIC);
                }
            }
        }
        DeleteNameRange(context, context->textures.names, name, 1);
    }
}

void APIENTRY ExecPrioritizeTextures(GLsizei n, const GLuint* textures, const GLclampf* priorities) {
    GLContext* context = BeginNameCall(n);
    for (GLsizei i = 0; context && i < n; ++i) {
        NamedObject* object = textures[i] ? LockNamedObject(context->textures.names, textures[i]) : nullptr;
        if (object) {
            static_cast<TextureObject*>(object)->params.priority = ClampUnit(priorities[i]);
            UnlockNamedObject(context, object);
        }
    }
}

// Whether the levels that the minification filter reads are there.
static bool HasLevels(const TextureObject* object) {
    const TextureLevel* levels = object->faces[0];
    for (int i = object->params.baseLevel; i < MaxTextureLevels; ++i) {
        if (!levels[i].data) {
            return false;
        }
        if (!IsMipmapFilter(object->params.minFilter) || (levels[i].width == 1 && levels[i].height == 1)) {
            return true;
        }
    }
    return true;
}

GLboolean APIENTRY ExecAreTexturesResident(GLsizei n, const GLuint* textures, GLboolean* residences) {
    GLContext* context = BeginNameCall(n);
    if (!context || n == 0) {
        return GL_FALSE;
    }
    GLboolean all = GL_TRUE;
    for (GLsizei i = 0; i < n; ++i) {
        NamedObject* named = textures[i] ? LockNamedObject(context->textures.names, textures[i]) : nullptr;
        if (!named) {
            SetGLError(GL_INVALID_VALUE);
            return GL_FALSE;
        }
        auto* object = static_cast<TextureObject*>(named);
        residences[i] = IsTextureComplete(object) && HasLevels(object);
        all = GLboolean(all && residences[i]);
        UnlockNamedObject(context, named);
    }
    return all;
}

GLboolean APIENTRY ExecIsTexture(GLuint texture) {
    GLContext* context = GetContextOutsideBegin();
    NamedObject* object = context && texture ? LockNamedObject(context->textures.names, texture) : nullptr;
    UnlockNamedObject(context, object);
    return object != nullptr;
}

// ---- Life of a context ---------------------------------------------------------------------------------------------

bool InitTextureState(GLContext* context) {
    TextureObjects& textures = context->textures;
    if (!textures.names) {
        textures.names = CreateNameTable(context);
    }
    for (int target = 0; target < TextureTargetCount; ++target) {
        textures.defaults[target] = CreateTexture(context, 0, target, false);
        textures.proxies[target] = CreateTexture(context, 0, target, true);
        if (!textures.defaults[target] || !textures.proxies[target]) {
            return false;
        }
    }
    InitColorTables(context);
    return textures.names;
}

void InitTextureUnits(GLContext* context) {
    for (int unit = 0; unit < MaxTextureUnits; ++unit) {
        for (int target = 0; target < TextureTargetCount; ++target) {
            BindTextureCore(context, unit, target, 0);
        }
        TextureUnitState& state = context->state.texture.units[unit];
        state = {.env = {.mode = GL_MODULATE,
                         .combineRgb = GL_MODULATE,
                         .combineAlpha = GL_MODULATE,
                         .sourceRgb = {0, 3, 1},
                         .sourceAlpha = {0, 3, 1},
                         .operandRgb = {0, 0, 2},
                         .rgbScale = 1,
                         .alphaScale = 1}};
        for (TexGenState& texGen : state.texGen) {
            texGen.mode = GL_EYE_LINEAR;
        }
        state.texGen[0].eyePlane[0] = state.texGen[0].objectPlane[0] = 1;
        state.texGen[1].eyePlane[1] = state.texGen[1].objectPlane[1] = 1;
    }
}

void FreeTextureState(GLContext* context) {
    TextureObjects& textures = context->textures;
    for (auto& bindings : textures.bindings) {
        for (TextureObject*& binding : bindings) {
            if (binding && binding->name != 0) {
                UnlockNamedObject(context, binding);
            }
            binding = nullptr;
        }
    }
    ReleaseOutgoingTextures(context);
    for (int target = 0; target < TextureTargetCount; ++target) {
        UnlockNamedObject(context, textures.defaults[target]);
        UnlockNamedObject(context, textures.proxies[target]);
        textures.defaults[target] = textures.proxies[target] = nullptr;
    }
    std::fill_n(textures.current, MaxTextureUnits, nullptr);
    ReleaseNameTable(context, textures.names);
    FreeColorTables(context);
    LetGoTextures(context);
}
