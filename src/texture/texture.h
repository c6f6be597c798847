// Textures: what other folders call of them.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <iterator>
#include <optional>

#include "context/context.h"
#include "icd/icd.h"

// The sources of combiners, by their codes.
constexpr GLenum CombinerSources[] = {GL_TEXTURE,  GL_CONSTANT, GL_PRIMARY_COLOR, GL_PREVIOUS,
                                      GL_TEXTURE0, GL_TEXTURE1, GL_TEXTURE2,      GL_TEXTURE3};
static_assert(std::size(CombinerSources) == 4 + MaxTextureUnits);

// Whether an object has all the levels that its filters read.
bool IsTextureComplete(const TextureObject* object);
// The base format of an object's base level; of its colour table when the level holds indices.
GLenum TextureBaseFormat(const TextureObject* object);

// Compares texels of a depth texture, by their numbers, with as many references: white where that holds, else black.
// Those with a number below 0 have the border's depth.
void CompareTexels(const TextureLevel&, const TextureObject*, const int32_t* numbers, const float* references,
                   int count, TexelBytes* texels);
// The border colour as a texel of a base format: red, green, blue and alpha.
std::array<float, 4> BorderTexel(const TextureObject* object, GLenum baseFormat);

inline const TextureLevel& BaseLevel(const TextureObject* object) {
    return object->faces[0][std::min(object->params.baseLevel, MaxTextureLevels - 1)];
}

// Whether its texels are depths that r is compared with.
inline bool ComparesDepth(const TextureObject* object) {
    return BaseLevel(object).baseFormat == GL_DEPTH_COMPONENT &&
           object->params.compareMode == GL_COMPARE_R_TO_TEXTURE && object->dimension < 3;
}

// Whether textures have a level of such a number.
inline bool IsLevelNumber(const GLContext* context, GLint number) {
    return number >= 0 && number < context->limits.textureLevels;
}
inline bool IsMipmapFilter(GLenum filter) {
    return filter != GL_NEAREST && filter != GL_LINEAR;
}
// Whether a unit has a texture of its own.
inline bool HasTexture(const GLContext* context, int unit) {
    return context->textures.texturedUnits >> unit & 1;
}
// How many arguments a function of the combiner takes.
inline int CombinerArgumentCount(GLenum function) {
    return function == GL_REPLACE ? 1 : function == GL_INTERPOLATE ? 3 : 2;
}
// Whether an environment combines the texture of a unit that has none: then it leaves colours alone.
bool CombinesMissingTexture(const GLContext* context, const TextureEnvState& env);
// How many levels smaller a unit in use takes its texture than its size on the screen says.
float TextureLevelBias(const GLContext* context, int unit);

// The last of the levels that fit together from the base level on.
int HighestTextureLevel(const TextureObject* object);

// Binds the object of a name to a unit's target, by index: 1D, 2D, 3D, cube map.
void BindTextureCore(GLContext* context, int unit, int target, uint32_t name);
// Before units choose anew: lets go of those that only the last primitive needed.
void ReleaseOutgoingTextures(GLContext* context);
// Brings an object into texture memory; false: the processor has to draw with it. Others may have to leave for it, but
// none that a unit uses now.
bool MakeTextureResident(GLContext* context, TextureObject* object);
// The context has no commands left that name textures: what it alone kept in texture memory is freed.
void LetGoTextures(GLContext* context);
// Makes all textures of the process leave texture memory.
void EvictTextures();
// The same, and frees their memory at once, but for what other threads draw with.
void FreeTextureMemory();
// The chip's code for the layout that a level's texels have in texture memory.
uint32_t HwTexelCode(const TextureLevel& level);
// Follows up a change of an object's parameters that didn't come through glTexParameter.
void TextureParamsChanged(GLContext* context, TextureObject* object);

// The object that a target names on the active unit, proxies and cube-map faces included; null for no target.
TextureObject* GetBoundTexture(GLContext* context, GLenum target);
inline bool IsProxyTarget(GLenum target) {
    return target == GL_PROXY_TEXTURE_1D || target == GL_PROXY_TEXTURE_2D || target == GL_PROXY_TEXTURE_3D ||
           target == GL_PROXY_TEXTURE_CUBE_MAP;
}
// The face of a cube map that a target names; 0 for every other target.
inline int TextureFaceOf(GLenum target) {
    const GLenum face = target - GL_TEXTURE_CUBE_MAP_POSITIVE_X;
    return face < GLenum(TextureFaceCount) ? int(face) : 0;
}
// Bytes of a level that is stored in blocks; 0 for every other one.
int CompressedImageSize(const TextureLevel& level);
// Writes a level's image to the application's memory under the pack state.
void ReadTextureLevel(GLContext* context, TextureObject* object, const TextureLevel& level, GLenum format, GLenum type,
                      void* pixels);

// ---- Several threads -----------------------------------------------------------------------------------------------
// Contexts that share textures may use them at once. Each holds the others off while it chooses, reads or changes them:
// by the process lock, as this comes before a drawable's. Without sharing there is nothing to do.

class SharedTexturesLock {
public:
    explicit SharedTexturesLock(GLContext* context) : context(context) {
        ++context->textures.openCalls;  // before the look: whoever shares them now waits for this call
        std::atomic_signal_fence(std::memory_order_seq_cst);
        if (context->textures.shared) {
            --context->textures.openCalls;
            lock.emplace();
        }
    }
    ~SharedTexturesLock() { context->textures.openCalls -= !lock; }

protected:
    GLContext* context;

private:
    std::optional<GlobalLock> lock;
};

// For the processor's drawing: the context's textures may have changed since they were chosen.
class TextureReading : SharedTexturesLock {
public:
    explicit TextureReading(GLContext* context);
};

// Lets the others choose theirs anew afterwards.
class TextureChange : SharedTexturesLock {
public:
    using SharedTexturesLock::SharedTexturesLock;
    ~TextureChange();
};

// ---- Life of a context ---------------------------------------------------------------------------------------------
// At creation, or at the first make-current; false when memory ran out. A free takes up whatever was made.

bool InitTextureState(GLContext* context);
void InitTextureUnits(GLContext* context);
void FreeTextureState(GLContext* context);
void ShareTextures(GLContext* context, GLContext* source);  // names, objects and the manager of their memory
