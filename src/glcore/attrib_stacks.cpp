// The attribute stacks, and the copy of state between contexts. One table says what belongs to each group and what has
// to be derived again when the group comes back.
#include <algorithm>

#include "arrays/arrays.h"
#include "device/device.h"
#include "geometry/geometry.h"
#include "glcore/defaults.h"
#include "hwback/hwback.h"
#include "icd/entries.h"
#include "texture/texture.h"

// ---- A saved level -------------------------------------------------------------------------------------------------

struct SavedTexture {
    uint32_t name;
    TextureParams params;
};

struct AttribStackRecord {
    uint32_t mask;  // groups that the level holds
    AttribState state;
    uint32_t edgeFlagBit;
    bool texturesSaved;
    SavedTexture textures[MaxTextureUnits][TextureTargetCount];
};

struct ClientAttribStackRecord {
    uint32_t mask;
    PixelStoreState pack, unpack;
    ClientArrayState arrays;
};

// ---- Groups --------------------------------------------------------------------------------------------------------

template <auto member> static void Copy(AttribState& to, const AttribState& from) {
    to.*member = from.*member;
}

static void CopyAccum(AttribState& to, const AttribState& from) {
    std::copy_n(from.accumClear, 4, to.accumClear);
}

static void CopyCurrent(AttribState& to, const AttribState& from) {
    to.current = from.current;
    to.rasterVertex = from.rasterVertex;
    to.rasterVertex.colors = &to.rasterVertex.frontColor;
    to.rasterValid = from.rasterValid;
}

static void CopyNothing(AttribState&, const AttribState&) {}

// Stencil lies in the depth buffer from its first use on, which may have been another context's.
static void StencilRestored(GLContext* context) {
    if (context->state.enable.bits & EnableStencilTest || context->state.stencil.clear != 0) {
        EnableStencilInDepthBuffer(context);
    }
}

static void TransformRestored(GLContext* context) {
    context->hw.dirty |= REG_DIRTY_NORMAL_MATRIX;  // it rescales
}

static void EnablesRestored(GLContext* context) {
    TransformRestored(context);
    StencilRestored(context);
    ColorMaterialChanged(context);
    HwApplyViewport(context);
}

static void LightingRestored(GLContext* context) {
    context->hw.dirty |= REG_DIRTY_LIGHTS | REG_DIRTY_LIGHT_MODEL;
    for (int light = 0; light < MaxLights; ++light) {
        SpotDirectionChanged(context, light);
    }
    UpdateMaterialState(context, MaterialAll, MaterialAll);
    ColorMaterialChanged(context);
}

static void ViewportRestored(GLContext* context) {
    HwApplyViewport(context);
    ReapplyDepthRange(context);
}

struct AttribGroup {
    uint32_t bit;
    void (*copy)(AttribState& to, const AttribState& from);
    uint32_t enables;  // EnableBit that come with the group
    uint32_t dirty;    // DirtyGroup
    ContextProc restored;
};

static constexpr AttribGroup Groups[] = {
    {GL_ACCUM_BUFFER_BIT, CopyAccum, 0, 0, Nop},
    {GL_COLOR_BUFFER_BIT, Copy<&AttribState::colorBuffer>,
     EnableAlphaTest | EnableBlend | EnableIndexLogicOp | EnableDither | EnableColorLogicOp, DIRTY_BLEND, Nop},
    {GL_CURRENT_BIT, CopyCurrent, 0, 0, ColorMaterialChanged},
    {GL_DEPTH_BUFFER_BIT, Copy<&AttribState::depth>, EnableDepthTest, DIRTY_DEPTH, Nop},
    {GL_ENABLE_BIT, Copy<&AttribState::enable>, 0, DIRTY_ALL & ~(DIRTY_PIXEL | DIRTY_TRANSFORM | DIRTY_VIEWPORT),
     EnablesRestored},
    {GL_EVAL_BIT, Copy<&AttribState::evalGrid>, EnableAutoNormal, 0, Nop},
    {GL_FOG_BIT, Copy<&AttribState::fog>, EnableFog, DIRTY_FOG | DIRTY_PROGRAM, Nop},
    {GL_HINT_BIT, Copy<&AttribState::hint>, 0, DIRTY_FOG, Nop},
    {GL_LIGHTING_BIT, Copy<&AttribState::lighting>, EnableLighting | EnableColorMaterial,
     DIRTY_LIGHTING | DIRTY_PROGRAM, LightingRestored},
    {GL_LINE_BIT, Copy<&AttribState::line>, EnableLineStipple | EnableLineSmooth, DIRTY_LINE,
     [](GLContext* context) { ForgetEmulationImage(context, Emulation::LineStipple); }},
    {GL_LIST_BIT, Copy<&AttribState::listBase>, 0, 0, Nop},
    {GL_PIXEL_MODE_BIT, Copy<&AttribState::pixel>, 0, DIRTY_PIXEL, Nop},
    {GL_POINT_BIT, Copy<&AttribState::point>, EnablePointSmooth, DIRTY_VERTICES | DIRTY_POINT | DIRTY_PROGRAM, Nop},
    {GL_POLYGON_BIT, Copy<&AttribState::polygon>,
     EnablePolygonSmooth | EnableCullFace | EnablePolygonStipple | EnablePolygonOffsetPoint | EnablePolygonOffsetLine |
         EnablePolygonOffsetFill,
     DIRTY_POLYGON | DIRTY_CULL | DIRTY_POLYGON_OFFSET, Nop},
    {GL_POLYGON_STIPPLE_BIT, Copy<&AttribState::polygonStipple>, EnablePolygonStipple, 0, PolygonStippleChanged},
    {GL_SCISSOR_BIT, Copy<&AttribState::scissor>, EnableScissorTest, DIRTY_SCISSOR, HwApplyViewport},
    {GL_STENCIL_BUFFER_BIT, Copy<&AttribState::stencil>, EnableStencilTest, DIRTY_DEPTH, StencilRestored},
    {GL_TEXTURE_BIT, Copy<&AttribState::texture>, 0, DIRTY_TEXTURE | DIRTY_PROGRAM, Nop},
    {GL_TRANSFORM_BIT, Copy<&AttribState::transform>, EnableNormalize | EnableRescaleNormal,
     DIRTY_GENERIC | DIRTY_PROGRAM, TransformRestored},
    {GL_VIEWPORT_BIT, Copy<&AttribState::viewport>, 0, DIRTY_VIEWPORT | DIRTY_SCISSOR, ViewportRestored},
    {GL_MULTISAMPLE_BIT, CopyNothing, 0, 0, Nop},
};

// The enables that come with a group.
static void CopyGroupEnables(EnableState& to, const EnableState& from, const AttribGroup& group) {
    to.bits = (to.bits & ~group.enables) | (from.bits & group.enables);
    switch (group.bit) {
        case GL_EVAL_BIT:
            to.map1 = from.map1;
            to.map2 = from.map2;
            break;
        case GL_LIGHTING_BIT: to.lights = from.lights; break;
        case GL_TEXTURE_BIT: std::copy_n(from.texUnits, MaxTextureUnits, to.texUnits); break;
        case GL_TRANSFORM_BIT: to.clipPlanes = from.clipPlanes; break;
        case GL_MULTISAMPLE_BIT: to.multisample = from.multisample; break;
    }
}

// ---- Save and restore ----------------------------------------------------------------------------------------------

static void SaveTextures(const GLContext* context, AttribStackRecord* record) {
    // This toolkit pushes everything for each widget; without a texture in use there is nothing it could change.
    record->texturesSaved = !(context->applicationId == AppFltk && context->textures.activeCount == 0);
    if (!record->texturesSaved) {
        return;
    }
    for (int unit = 0; unit < MaxTextureUnits; ++unit) {
        for (int target = 0; target < TextureTargetCount; ++target) {
            if (const TextureObject* object = context->textures.bindings[unit][target]) {
                record->textures[unit][target] = {object->name, object->params};
            }
        }
    }
}

static void RestoreTextures(GLContext* context, const AttribStackRecord* record) {
    if (!record->texturesSaved) {
        return;
    }
    const TextureChange change(context);
    for (int unit = 0; unit < MaxTextureUnits; ++unit) {
        for (int target = 0; target < TextureTargetCount; ++target) {
            TextureObject*& binding = context->textures.bindings[unit][target];
            if (!binding) {
                continue;
            }
            const SavedTexture& saved = record->textures[unit][target];
            if (binding->name != saved.name) {
                BindTextureCore(context, unit, target, saved.name);
            }
            if (binding->name == saved.name) {  // unless there was no memory for the object
                binding->params = saved.params;
                TextureParamsChanged(context, binding);
            }
        }
    }
}

static void CopyGroups(AttribState& to, const AttribState& from, uint32_t mask) {
    for (const AttribGroup& group : Groups) {
        if (mask & group.bit) {
            group.copy(to, from);
            CopyGroupEnables(to.enable, from.enable, group);
        }
    }
}

// Adds the mask's groups of a context to a record.
static void SaveGroups(const GLContext* context, AttribStackRecord* record, uint32_t mask) {
    CopyGroups(record->state, context->state, mask);
    if (mask & GL_CURRENT_BIT) {
        record->edgeFlagBit = context->geometry.edgeFlagBit;
        float& rasterY = record->state.rasterVertex.window[1];
        rasterY = UnbiasWindowY(context, rasterY);  // the window that takes it up may have another height
    }
    if (mask & GL_TEXTURE_BIT) {
        SaveTextures(context, record);
    }
    record->mask |= mask;
}

static void RestoreGroups(GLContext* context, const AttribStackRecord* record) {
    const uint32_t mask = record->mask;
    CopyGroups(context->state, record->state, mask);
    if (mask & GL_CURRENT_BIT) {
        context->geometry.edgeFlagBit = record->edgeFlagBit;
        float& rasterY = context->state.rasterVertex.window[1];
        rasterY = BiasWindowY(context, rasterY);
    }
    if (mask & GL_TEXTURE_BIT) {
        RestoreTextures(context, record);
    }
    for (const AttribGroup& group : Groups) {  // when all state is back: what is derived reads several groups
        if (mask & group.bit) {
            group.restored(context);
            MarkDirty(context, group.dirty);
        }
    }
    MarkDirty(context, DIRTY_GENERIC);
}

// ---- The server stack ----------------------------------------------------------------------------------------------

// Takes the next level of a stack, whose record stays with it; null, with the error recorded, when there is none.
template <class Record> static Record* PushLevel(GLContext* context, AttribStack<Record>& stack) {
    if (stack.depth == AttribStackDepth) {
        SetGLError(GL_STACK_OVERFLOW);
        return nullptr;
    }
    Record*& record = stack.levels[stack.depth];
    if (!record && !Allocate(context, record, 1)) {
        SetGLError(GL_OUT_OF_MEMORY);
        return nullptr;
    }
    ++stack.depth;
    record->mask = 0;
    return record;
}

template <class Record> static const Record* PopLevel(AttribStack<Record>& stack) {
    if (stack.depth == 0) {
        SetGLError(GL_STACK_UNDERFLOW);
        return nullptr;
    }
    return stack.levels[--stack.depth];
}

void APIENTRY ExecPushAttrib(GLbitfield mask) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (AttribStackRecord* record = PushLevel(context, context->stacks.server)) {
        SaveGroups(context, record, mask);
    }
}

void APIENTRY ExecPopAttrib(void) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (const AttribStackRecord* record = PopLevel(context->stacks.server)) {
        RestoreGroups(context, record);
    }
}

// ---- The client stack ----------------------------------------------------------------------------------------------

void APIENTRY ExecPushClientAttrib(GLbitfield mask) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ClientAttribStackRecord* record = PushLevel(context, context->stacks.client);
    if (!record) {
        return;
    }
    record->mask = mask;
    if (mask & GL_CLIENT_PIXEL_STORE_BIT) {
        record->pack = context->pixel.pack;
        record->unpack = context->pixel.unpack;
    }
    if (mask & GL_CLIENT_VERTEX_ARRAY_BIT) {
        record->arrays = context->arrays.client;
    }
}

void APIENTRY ExecPopClientAttrib(void) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const ClientAttribStackRecord* record = PopLevel(context->stacks.client);
    if (!record) {
        return;
    }
    if (record->mask & GL_CLIENT_PIXEL_STORE_BIT) {
        context->pixel.pack = record->pack;
        context->pixel.unpack = record->unpack;
    }
    if (record->mask & GL_CLIENT_VERTEX_ARRAY_BIT) {
        context->arrays.client = record->arrays;
    }
    MarkDirty(context, DIRTY_GENERIC | DIRTY_ARRAYS);
}

void DetachSavedArrays(GLContext* context, const ObjectBuffer& buffer) {
    const AttribStack<ClientAttribStackRecord>& stack = context->stacks.client;
    std::for_each(stack.levels, stack.levels + stack.depth,
                  [&](ClientAttribStackRecord* level) { DetachArrays(level->arrays, buffer); });
}

// ---- Copies between contexts ---------------------------------------------------------------------------------------
// What is derived of the state needs the context to be current: a copy waits on its destination until then.

bool CopyContextState(GLContext* destination, GLContext* source, uint32_t mask) {
    if (!source->device.procsReady) {
        return false;  // a context that was never current has no state yet
    }
    if (source == destination) {
        return true;  // what it has still to take up is newer than its state
    }
    AttribStackRecord*& copied = destination->stacks.copied;
    if (!copied && !Allocate(destination, copied, 1)) {
        return false;
    }
    SaveGroups(source, copied, mask);
    if (const AttribStackRecord* waiting = source->stacks.copied) {  // the source has not taken up its own copy yet
        const uint32_t newer = mask & waiting->mask;
        CopyGroups(copied->state, waiting->state, newer);
        copied->edgeFlagBit = newer & GL_CURRENT_BIT ? waiting->edgeFlagBit : copied->edgeFlagBit;
        if (newer & GL_TEXTURE_BIT) {
            copied->texturesSaved = waiting->texturesSaved;
            memcpy(copied->textures, waiting->textures, sizeof copied->textures);
        }
    }
    return true;
}

void ApplyCopiedState(GLContext* context) {
    AttribStackRecord*& copied = context->stacks.copied;
    if (!copied) {
        return;
    }
    if (!context->visual.doubleBuffer) {  // the other context may have drawn to a back buffer
        ColorBufferState& colors = copied->state.colorBuffer;
        PixelModeState& pixel = copied->state.pixel;
        if (colors.drawBuffer != GL_NONE) {
            colors.drawBuffer = colors.requestedDrawBuffer = GL_FRONT;
        }
        pixel.readBuffer = pixel.requestedReadBuffer = GL_FRONT;
    }
    RestoreGroups(context, copied);
    Release(context, copied);
}

// ---- End -----------------------------------------------------------------------------------------------------------

template <class Record> static void FreeLevels(GLContext* context, AttribStack<Record>& stack) {
    for (Record*& record : stack.levels) {
        Release(context, record);
    }
}

void FreeAttribStacks(GLContext* context) {
    AttribStacks& stacks = context->stacks;
    FreeLevels(context, stacks.server);
    FreeLevels(context, stacks.client);
    Release(context, stacks.copied);
}
