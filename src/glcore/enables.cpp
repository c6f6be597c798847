// glEnable, glDisable and glIsEnabled, and the switches of client arrays.
#include "device/device.h"
#include "geometry/geometry.h"
#include "glcore/query_result.h"
#include "icd/entries.h"

// ---- Capabilities --------------------------------------------------------------------------------------------------

// Consecutive capabilities with consecutive bits in one word of the enables.
struct Switch {
    GLenum first;
    uint32_t bit;
    uint32_t dirty;
    GLenum count = 1;
    uint32_t EnableState::*word = &EnableState::bits;  // null: the word of the active texture unit
};

constexpr uint32_t VertexColorGroups = DIRTY_LIGHTING | DIRTY_POINT | DIRTY_LINE | DIRTY_POLYGON;

// What applications switch most comes first.
static constexpr Switch Switches[] = {
    {GL_BLEND, EnableBlend, DIRTY_BLEND},
    {GL_DEPTH_TEST, EnableDepthTest, DIRTY_DEPTH},
    {GL_TEXTURE_1D, EnableTexture1D, DIRTY_TEXTURE, 2, nullptr},
    {GL_LIGHTING, EnableLighting, DIRTY_LIGHTING},
    {GL_CULL_FACE, EnableCullFace, DIRTY_CULL},
    {GL_ALPHA_TEST, EnableAlphaTest, DIRTY_BLEND},
    {GL_FOG, EnableFog, DIRTY_FOG | DIRTY_GENERIC},
    {GL_LIGHT0, 1, DIRTY_LIGHTING, MaxLights, &EnableState::lights},
    {GL_SCISSOR_TEST, EnableScissorTest, DIRTY_SCISSOR},
    {GL_STENCIL_TEST, EnableStencilTest, DIRTY_DEPTH | DIRTY_GENERIC},
    {GL_COLOR_MATERIAL, EnableColorMaterial, DIRTY_LIGHTING},
    {GL_NORMALIZE, EnableNormalize, DIRTY_GENERIC},
    {GL_TEXTURE_GEN_S, EnableTexGenS, DIRTY_TRANSFORM | DIRTY_GENERIC, 4, nullptr},
    {GL_TEXTURE_CUBE_MAP, EnableTextureCubeMap, DIRTY_TEXTURE, 1, nullptr},
    {GL_TEXTURE_3D, EnableTexture3D, DIRTY_TEXTURE, 1, nullptr},
    {GL_POLYGON_OFFSET_FILL, EnablePolygonOffsetFill, DIRTY_POLYGON_OFFSET},
    {GL_POLYGON_OFFSET_POINT, EnablePolygonOffsetPoint, DIRTY_POLYGON_OFFSET, 2},
    {GL_LINE_STIPPLE, EnableLineStipple, DIRTY_LINE | DIRTY_TEXTURE},
    {GL_LINE_SMOOTH, EnableLineSmooth, DIRTY_GENERIC},
    {GL_POINT_SMOOTH, EnablePointSmooth, DIRTY_TEXTURE | DIRTY_POINT | DIRTY_GENERIC},
    {GL_POLYGON_SMOOTH, EnablePolygonSmooth, DIRTY_GENERIC},
    {GL_POLYGON_STIPPLE, EnablePolygonStipple, DIRTY_TEXTURE | DIRTY_POLYGON},
    {GL_CLIP_PLANE0, 1, DIRTY_GENERIC, MaxClipPlanes, &EnableState::clipPlanes},
    {GL_DITHER, EnableDither, DIRTY_GENERIC},
    {GL_INDEX_LOGIC_OP, EnableIndexLogicOp, DIRTY_GENERIC},
    {GL_COLOR_LOGIC_OP, EnableColorLogicOp, DIRTY_GENERIC},
    {GL_AUTO_NORMAL, EnableAutoNormal, DIRTY_GENERIC},
    {GL_RESCALE_NORMAL, EnableRescaleNormal, DIRTY_GENERIC},
    {GL_CULL_VERTEX_EXT, EnableCullVertex, DIRTY_GENERIC},
    {GL_COLOR_SUM, EnableColorSum, VertexColorGroups | DIRTY_ARRAYS},
    {GL_VERTEX_PROGRAM_ARB, EnableVertexProgram, VertexColorGroups | DIRTY_FOG | DIRTY_TEXTURE | DIRTY_PROGRAM},
    {GL_VERTEX_PROGRAM_POINT_SIZE, EnableProgramPointSize, DIRTY_PROGRAM | DIRTY_POINT},
    {GL_VERTEX_PROGRAM_TWO_SIDE_ARB, EnableProgramTwoSide, DIRTY_GENERIC},
    {GL_MAP1_COLOR_4, 1, DIRTY_GENERIC, EvalMapCount, &EnableState::map1},
    {GL_MAP2_COLOR_4, 1, DIRTY_GENERIC, EvalMapCount, &EnableState::map2},
    {GL_MULTISAMPLE, 1, DIRTY_GENERIC, 4, &EnableState::multisample},
};

static const Switch* FindSwitch(GLenum cap) {
    for (const Switch& entry : Switches) {
        if (cap - entry.first < entry.count) {
            return &entry;
        }
    }
    return nullptr;
}

static uint32_t& WordOf(GLContext* context, const Switch& entry) {
    EnableState& enable = context->state.enable;
    return entry.word ? enable.*entry.word : enable.texUnits[context->state.texture.activeUnit];
}

// The configuration can keep some capabilities off.
static bool IsBarred(GLenum cap) {
    switch (cap) {
        case GL_DEPTH_TEST: return Config.zTestDisable;
        case GL_LINE_STIPPLE: return Config.disableLineStp;
        case GL_POLYGON_STIPPLE: return Config.disablePolyStp;
        default: return cap - GL_CLIP_PLANE0 < GLenum(MaxClipPlanes) && Config.disableClipPlane;
    }
}

void ColorMaterialChanged(GLContext* context) {
    PickColorMaterialProcs(context);
    context->geometry.procs.colorMaterial(context);
    context->hw.dirty |= REG_DIRTY_MATERIAL;
}

// What a capability needs beyond its bit and its marks.
static void SwitchChanged(GLContext* context, GLenum cap, bool on) {
    switch (cap) {
        case GL_VERTEX_PROGRAM_ARB:  // which takes lighting away
        case GL_COLOR_MATERIAL:
        case GL_LIGHTING: ColorMaterialChanged(context); break;
        case GL_RESCALE_NORMAL: context->hw.dirty |= REG_DIRTY_NORMAL_MATRIX; break;
        case GL_CULL_FACE:
            if (context->state.polygon.cullFace == GL_FRONT_AND_BACK) {
                MarkDirty(context, DIRTY_POLYGON);  // another triangle procedure
            }
            break;
        case GL_STENCIL_TEST:
            if (on) {
                EnableStencilInDepthBuffer(context);
            }
            break;
        case GL_SCISSOR_TEST: HwApplyViewport(context); break;
    }
}

// A call that changes nothing costs no validation.
static void SetSwitch(GLenum cap, bool on) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (cap >= GL_VERTEX_ARRAY && cap <= GL_EDGE_FLAG_ARRAY) {
        return on ? DispatchEnableClientState(cap) : DispatchDisableClientState(cap);
    }
    const Switch* entry = FindSwitch(cap);
    if (!entry) {
        return SetGLError(GL_INVALID_ENUM);
    }
    uint32_t& word = WordOf(context, *entry);
    const uint32_t bit = entry->bit << (cap - entry->first);
    if (((word & bit) != 0) == on || (on && IsBarred(cap))) {
        return;
    }
    SetBits(word, bit, on);
    MarkDirty(context, entry->dirty);
    SwitchChanged(context, cap, on);
}

void APIENTRY ExecEnable(GLenum cap) {
    SetSwitch(cap, true);
}
void APIENTRY ExecDisable(GLenum cap) {
    SetSwitch(cap, false);
}

// ---- Client arrays -------------------------------------------------------------------------------------------------

static constexpr struct ArraySwitch {
    GLenum array;
    uint32_t mask;
} ArraySwitches[] = {
    {GL_VERTEX_ARRAY, ArrayVertex},
    {GL_NORMAL_ARRAY, ArrayNormal},
    {GL_COLOR_ARRAY, ArrayColor},
    {GL_SECONDARY_COLOR_ARRAY_EXT, ArraySecondaryColor},
    {GL_TEXTURE_COORD_ARRAY, ArrayTexCoord},
    {GL_EDGE_FLAG_ARRAY, ArrayEdgeFlag},
    {GL_INDEX_ARRAY, ArrayIndex},
    {GL_FOG_COORDINATE_ARRAY_EXT, ArrayFogCoord},
    {GL_ELEMENT_ARRAY_ATI, ArrayElement},
};

static const ArraySwitch* FindArraySwitch(GLenum array) {
    for (const ArraySwitch& entry : ArraySwitches) {
        if (entry.array == array) {
            return &entry;
        }
    }
    return nullptr;
}

static void SetArraySwitch(GLenum array, bool on) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ClientArrayState& client = context->arrays.client;
    if (array == GL_VERTEX_ARRAY_RANGE_NV) {
        SetBits(context->arrays.varFlags, on ? VarValid | VarInUse : VarInUse, on);
    } else if (const ArraySwitch* entry = FindArraySwitch(array)) {
        bool any = on;
        if (array == GL_TEXTURE_COORD_ARRAY) {
            SetBits(client.texCoordMask, 1u << client.clientActiveUnit, on);
            any = client.texCoordMask != 0;
        }
        SetBits(client.enabledMask, entry->mask, any);
    } else {
        return SetGLError(GL_INVALID_ENUM);
    }
    MarkDirty(context, DIRTY_ARRAYS);
}

void APIENTRY ExecEnableClientState(GLenum array) {
    SetArraySwitch(array, true);
}
void APIENTRY ExecDisableClientState(GLenum array) {
    SetArraySwitch(array, false);
}

// ---- Queries -------------------------------------------------------------------------------------------------------

bool GetSwitch(GLContext* context, GLenum cap, QueryResult& result) {
    const ClientArrayState& client = context->arrays.client;
    if (cap == GL_VERTEX_ARRAY_RANGE_NV) {
        return result.Bool(context->arrays.varFlags & VarInUse);
    }
    if (cap == GL_TEXTURE_COORD_ARRAY) {
        return result.Bool(client.texCoordMask >> client.clientActiveUnit & 1);
    }
    if (const ArraySwitch* array = FindArraySwitch(cap)) {
        return result.Bool(client.enabledMask & array->mask);
    }
    const Switch* entry = FindSwitch(cap);
    return entry && result.Bool(WordOf(context, *entry) & entry->bit << (cap - entry->first));
}

GLboolean APIENTRY ExecIsEnabled(GLenum cap) {
    GLboolean on = GL_FALSE;
    if (GLContext* context = GetContextOutsideBegin()) {
        QueryResult result;
        GetSwitch(context, cap, result);
        result.Write(&on);
    }
    return on;
}
