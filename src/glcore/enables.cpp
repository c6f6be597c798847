// glEnable, glDisable and glIsEnabled, and the switches of client arrays.
#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/entries.h"

// ---- Capabilities --------------------------------------------------------------------------------------------------

// Where a capability has its bit.
enum class SwitchKind { General, TexUnit, Light, ClipPlane, Map1, Map2, Multisample, Unknown };

enum SwitchRule : uint8_t {
    MarksAlways = 0,
    MarksChange = 1,  // a call that changes nothing marks nothing
};

struct Switch {
    SwitchKind kind = SwitchKind::Unknown;
    uint32_t bit = 0;
    uint32_t dirtyOn = 0, dirtyOff = 0;
    SwitchRule rule = MarksAlways;
};

struct SwitchRow {
    GLenum cap;
    Switch entry;
};

constexpr Switch General(uint32_t bit, uint32_t dirty = DIRTY_GENERIC, SwitchRule rule = MarksAlways) {
    return {SwitchKind::General, bit, dirty, dirty, rule};
}
constexpr Switch TexUnit(uint32_t bit, uint32_t dirtyOn, uint32_t dirtyOff) {
    return {SwitchKind::TexUnit, bit, dirtyOn, dirtyOff};
}

constexpr uint32_t ProgramGroups = DIRTY_PROGRAM | DIRTY_LIGHTING | DIRTY_POINT | DIRTY_POLYGON | DIRTY_LINE;

static constexpr SwitchRow SwitchTable[] = {
    {GL_ALPHA_TEST, General(EnableAlphaTest, DIRTY_BLEND)},
    {GL_BLEND, General(EnableBlend, DIRTY_BLEND)},
    {GL_INDEX_LOGIC_OP, General(EnableIndexLogicOp)},
    {GL_DITHER, General(EnableDither)},
    {GL_DEPTH_TEST, General(EnableDepthTest, DIRTY_DEPTH)},
    {GL_FOG, General(EnableFog, DIRTY_FOG, MarksChange)},
    {GL_LIGHTING, General(EnableLighting, DIRTY_LIGHTING)},
    {GL_COLOR_MATERIAL, General(EnableColorMaterial, DIRTY_LIGHTING)},
    {GL_LINE_STIPPLE, General(EnableLineStipple, DIRTY_LINE | DIRTY_TEXTURE, MarksChange)},
    {GL_LINE_SMOOTH, General(EnableLineSmooth)},
    {GL_POINT_SMOOTH, General(EnablePointSmooth, DIRTY_TEXTURE | DIRTY_POINT | DIRTY_GENERIC)},
    {GL_POLYGON_SMOOTH, General(EnablePolygonSmooth)},
    {GL_CULL_FACE, General(EnableCullFace, DIRTY_CULL, MarksChange)},
    {GL_POLYGON_STIPPLE, General(EnablePolygonStipple, DIRTY_TEXTURE | DIRTY_POLYGON)},
    {GL_SCISSOR_TEST, General(EnableScissorTest, DIRTY_SCISSOR, MarksChange)},
    {GL_STENCIL_TEST,
     {SwitchKind::General, EnableStencilTest, DIRTY_DEPTH | DIRTY_GENERIC, DIRTY_DEPTH | DIRTY_GENERIC}},
    {GL_NORMALIZE, General(EnableNormalize)},
    {GL_AUTO_NORMAL, General(EnableAutoNormal)},
    {GL_POLYGON_OFFSET_POINT, General(EnablePolygonOffsetPoint, DIRTY_POLYGON_OFFSET, MarksChange)},
    {GL_POLYGON_OFFSET_LINE, General(EnablePolygonOffsetLine, DIRTY_POLYGON_OFFSET, MarksChange)},
    {GL_POLYGON_OFFSET_FILL, General(EnablePolygonOffsetFill, DIRTY_POLYGON_OFFSET, MarksChange)},
    {GL_COLOR_LOGIC_OP, General(EnableColorLogicOp)},
    {GL_CULL_VERTEX_EXT, General(EnableCullVertex)},
    {GL_RESCALE_NORMAL, General(EnableRescaleNormal)},
    {GL_VERTEX_PROGRAM_ARB, General(EnableVertexProgram, ProgramGroups)},
    {GL_VERTEX_PROGRAM_POINT_SIZE, General(EnableProgramPointSize, DIRTY_PROGRAM | DIRTY_POINT)},
    {GL_VERTEX_PROGRAM_TWO_SIDE_ARB, General(EnableProgramTwoSide, 0)},
    {GL_COLOR_SUM, General(EnableColorSum, DIRTY_ARRAYS | DIRTY_LIGHTING | DIRTY_POINT | DIRTY_POLYGON | DIRTY_LINE)},
    {GL_TEXTURE_1D, TexUnit(EnableTexture1D, DIRTY_TEXTURE, DIRTY_TEXTURE)},
    {GL_TEXTURE_2D, TexUnit(EnableTexture2D, DIRTY_TEXTURE, DIRTY_TEXTURE)},
    {GL_TEXTURE_3D, TexUnit(EnableTexture3D, DIRTY_TEXTURE, DIRTY_TEXTURE)},
    {GL_TEXTURE_CUBE_MAP, TexUnit(EnableTextureCubeMap, DIRTY_TEXTURE, DIRTY_TEXTURE)},
    {GL_TEXTURE_GEN_S, TexUnit(EnableTexGenS, DIRTY_TRANSFORM | DIRTY_GENERIC, DIRTY_GENERIC)},
    {GL_TEXTURE_GEN_T, TexUnit(EnableTexGenT, DIRTY_TRANSFORM | DIRTY_GENERIC, DIRTY_GENERIC)},
    {GL_TEXTURE_GEN_R, TexUnit(EnableTexGenR, DIRTY_GENERIC, DIRTY_GENERIC)},
    {GL_TEXTURE_GEN_Q, TexUnit(EnableTexGenQ, DIRTY_GENERIC, DIRTY_GENERIC)},
};

// The capabilities that come in ranges.
static constexpr struct {
    GLenum first, count;
    SwitchKind kind;
    uint32_t dirty;
    SwitchRule rule;
} SwitchRanges[] = {
    {GL_LIGHT0, MaxLights, SwitchKind::Light, DIRTY_LIGHTING, MarksChange},
    {GL_CLIP_PLANE0, MaxClipPlanes, SwitchKind::ClipPlane, DIRTY_GENERIC, MarksChange},
    {GL_MAP1_COLOR_4, EvalMapCount, SwitchKind::Map1, DIRTY_GENERIC, MarksAlways},
    {GL_MAP2_COLOR_4, EvalMapCount, SwitchKind::Map2, DIRTY_GENERIC, MarksAlways},
    {GL_MULTISAMPLE, 4, SwitchKind::Multisample, 0, MarksAlways},
};

static Switch FindSwitch(GLenum cap) {
    for (const SwitchRow& row : SwitchTable) {
        if (row.cap == cap) {
            return row.entry;
        }
    }
    for (const auto& range : SwitchRanges) {
        if (cap - range.first < range.count) {
            return {range.kind, 1u << (cap - range.first), range.dirty, range.dirty, range.rule};
        }
    }
    return {};
}

static bool TestBit(const GLContext* context, const Switch& entry) {
    const EnableState& enable = context->state.enable;
    switch (entry.kind) {
        case SwitchKind::General: return enable.appBits & entry.bit;
        case SwitchKind::TexUnit: return enable.texUnits[context->state.texture.activeUnit] & entry.bit;
        case SwitchKind::Light: return enable.lights & entry.bit;
        case SwitchKind::ClipPlane: return enable.clipPlanes & entry.bit;
        case SwitchKind::Map1: return enable.map1 & entry.bit;
        case SwitchKind::Map2: return enable.map2 & entry.bit;
        case SwitchKind::Multisample: return enable.multisample & entry.bit;
        default: return false;
    }
}

template <class Word> static void PutBits(Word& word, uint32_t bits, bool on) {
    word = Word(on ? word | bits : word & ~bits);
}

static void PutBit(GLContext* context, const Switch& entry, bool on) {
    EnableState& enable = context->state.enable;
    switch (entry.kind) {
        case SwitchKind::General: PutBits(enable.bits, entry.bit, on); return PutBits(enable.appBits, entry.bit, on);
        case SwitchKind::TexUnit: return PutBits(enable.texUnits[context->state.texture.activeUnit], entry.bit, on);
        case SwitchKind::Light: return PutBits(enable.lights, entry.bit, on);
        case SwitchKind::ClipPlane:
            context->hw.generatedCodeDirty |= TnlDirtyClipPlanes;
            return PutBits(enable.clipPlanes, entry.bit, on);
        case SwitchKind::Map1: return PutBits(enable.map1, entry.bit, on);
        case SwitchKind::Map2: return PutBits(enable.map2, entry.bit, on);
        case SwitchKind::Multisample: return PutBits(enable.multisample, entry.bit, on);
        default: return;
    }
}

// The configuration can keep some capabilities off.
static bool IsBarred(GLenum cap, const Switch& entry) {
    return (cap == GL_DEPTH_TEST && Config.zTestDisable) || (cap == GL_LINE_STIPPLE && Config.disableLineStp) ||
           (cap == GL_POLYGON_STIPPLE && Config.disablePolyStp) ||
           (entry.kind == SwitchKind::ClipPlane && Config.disableClipPlane);
}

void UpdateVertexNeedFlags(GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    const LightModelParams& model = context->state.lighting.model;
    const struct {
        bool on;
        uint32_t flag;
    } needs[] = {
        {(enables & EnableLighting) != 0, TnlNeedLighting},
        {(enables & EnableNormalize) != 0, TnlNeedNormalize},
        {(enables & EnableRescaleNormal) != 0, TnlNeedRescale},
        {(enables & EnableColorMaterial) != 0, TnlNeedColorMaterial},
        {model.localViewer, TnlNeedLocalViewer},
        {model.twoSide, TnlNeedTwoSide},
        {model.colorControl == GL_SEPARATE_SPECULAR_COLOR, TnlNeedSeparateSpecular},
    };
    for (const auto& need : needs) {
        PutBits(context->hw.tnlNeeds, need.flag, need.on);
    }
}

void ColorMaterialChanged(GLContext* context) {
    context->procs.pickColorMaterial(context);
    context->geometry.procs.colorMaterial(context);
}

// What a capability needs beyond its bit and its marks.
static void SwitchChanged(GLContext* context, GLenum cap, bool on) {
    switch (cap) {
        case GL_BLEND:
            if (context->visual.rgba) {
                PutBits(context->validation.rasterModes, RMF_BLEND, on);
            }
            break;
        case GL_COLOR_MATERIAL: context->hw.dirty |= REG_DIRTY_MATERIAL; [[fallthrough]];
        case GL_LIGHTING:
            UpdateVertexNeedFlags(context);
            ColorMaterialChanged(context);
            break;
        case GL_NORMALIZE:
        case GL_RESCALE_NORMAL: UpdateVertexNeedFlags(context); break;
        case GL_CULL_FACE:
            if (context->state.polygon.cullFace == GL_FRONT_AND_BACK) {
                MarkDirty(context, DIRTY_POLYGON);  // another triangle procedure
            }
            break;
        case GL_POINT_SMOOTH:
            if (on) {
                CreateSmoothPointTexture(context);
            }
            break;
        case GL_SCISSOR_TEST: context->procs.applyScissor(context); break;
        default: break;
    }
}

static void SetSwitch(GLenum cap, bool on) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (cap >= GL_VERTEX_ARRAY && cap <= GL_EDGE_FLAG_ARRAY) {
        return on ? DispatchEnableClientState(cap) : DispatchDisableClientState(cap);
    }
    const Switch entry = FindSwitch(cap);
    if (entry.kind == SwitchKind::Unknown) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if ((on && IsBarred(cap, entry)) || (entry.rule == MarksChange && TestBit(context, entry) == on)) {
        return;
    }
    if (cap == GL_STENCIL_TEST && on) {
        EnableStencilInDepthBuffer(context);
    }
    PutBit(context, entry, on);
    if (const uint32_t dirty = on ? entry.dirtyOn : entry.dirtyOff) {
        MarkDirty(context, dirty);
    }
    SwitchChanged(context, cap, on);
}

void APIENTRY ExecEnable(GLenum cap) {
    SetSwitch(cap, true);
}
void APIENTRY ExecDisable(GLenum cap) {
    SetSwitch(cap, false);
}

// ---- Client arrays -------------------------------------------------------------------------------------------------

// An array's bits in the three masks that the array code reads.
static constexpr struct ArraySwitch {
    GLenum array;
    uint32_t mask, fields, fast;
} ArraySwitches[] = {
    {GL_VERTEX_ARRAY, ArrayVertex, 0xFF, 0x10},
    {GL_NORMAL_ARRAY, ArrayNormal, 0xF00, 0x20},
    {GL_COLOR_ARRAY, ArrayColor, 0xF000, 0xC0},
    {GL_SECONDARY_COLOR_ARRAY_EXT, ArraySecondaryColor, 0xF0000, 0},
    {GL_TEXTURE_COORD_ARRAY, ArrayTexCoord, 0x7F00000, 0},
    {GL_EDGE_FLAG_ARRAY, ArrayEdgeFlag, 0x8000000, 0},
    {GL_INDEX_ARRAY, ArrayIndex, 0x30000000, 0},
    {GL_FOG_COORDINATE_ARRAY_EXT, ArrayFogCoord, 0xC0000000, 0},
    {GL_ELEMENT_ARRAY_ATI, ArrayElement, 0, 0},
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
        PutBits(context->arrays.varFlags, on ? VarValid | VarInUse : VarInUse, on);
    } else if (const ArraySwitch* entry = FindArraySwitch(array)) {
        bool any = on;
        if (array == GL_TEXTURE_COORD_ARRAY) {
            PutBits(client.texCoordMask, 1u << client.clientActiveUnit, on);
            PutBits(client.fastEnableMask, 1u << client.clientActiveUnit, on);
            any = client.texCoordMask != 0;
        }
        PutBits(client.enabledMask, entry->mask, any);
        PutBits(client.enabledFields, entry->fields, any);
        PutBits(client.fastEnableMask, entry->fast, any);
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

// ---- Query ---------------------------------------------------------------------------------------------------------

GLboolean APIENTRY ExecIsEnabled(GLenum cap) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return GL_FALSE;
    }
    const ClientArrayState& client = context->arrays.client;
    if (cap == GL_VERTEX_ARRAY_RANGE_NV) {
        return (context->arrays.varFlags & VarInUse) != 0;
    }
    if (cap == GL_TEXTURE_COORD_ARRAY) {
        return client.texCoordMask >> client.clientActiveUnit & 1;
    }
    if (const ArraySwitch* entry = FindArraySwitch(cap)) {
        return (client.enabledMask & entry->mask) != 0;
    }
    const Switch entry = FindSwitch(cap);
    if (entry.kind == SwitchKind::Unknown) {
        SetGLError(GL_INVALID_ENUM);
    }
    return TestBit(context, entry);
}
