// The generic half of validation: the enables in one word, the needs of vertices, and the pickers in their order, each
// only when its group of state changed. A context's own validator (ContextProcs::validate) drives it.
#include "arrays/arrays.h"
#include "device/device.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "swrast/swrast.h"
#include "vprog/vprog.h"

// ---- The enables in one word ---------------------------------------------------------------------------------------

static uint32_t ColorModes(const GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    const ColorBufferState& buffer = context->state.colorBuffer;
    uint32_t modes = 0;
    if (!context->visual.rgba) {
        modes |= enables & EnableIndexLogicOp ? RMF_LOGIC_OP : 0u;
        return modes | (buffer.indexMask != uint32_t(context->buffers.front.redMax) ? RMF_WRITE_MASK : 0u);
    }
    modes |= RMF_RGBA;
    if (enables & EnableColorLogicOp) {
        modes |= RMF_LOGIC_OP;
    } else if (enables & EnableBlend) {
        modes |= RMF_BLEND | RMF_ALPHA_NEEDED;
    }
    const bool separateSpecular = context->state.lighting.model.colorControl == GL_SEPARATE_SPECULAR_COLOR;
    if (enables & EnableLighting ? separateSpecular : (enables & EnableColorSum) != 0) {
        modes |= RMF_COLOR_SUM;
    }
    if (enables & EnableAlphaTest) {
        modes |= RMF_ALPHA_TEST | RMF_ALPHA_NEEDED;
    }
    const bool hasAlpha = context->visual.alphaBits != 0;
    if (hasAlpha) {
        modes |= RMF_ALPHA_NEEDED;
    }
    const uint8_t* mask = buffer.colorMask;
    if (!mask[0] || !mask[1] || !mask[2] || (hasAlpha && !mask[3])) {
        modes |= RMF_WRITE_MASK;
    }
    return modes;
}

static uint32_t TextureModes(const GLContext* context) {
    const TextureObjects& textures = context->textures;
    if (textures.activeCount == 0) {
        return 0;
    }
    uint32_t modes = RMF_TEXTURE;
    for (int unit = 0; unit < textures.activeCount; ++unit) {
        const TextureObject* object = textures.current[unit];
        if (object && object->params.minFilter != object->params.magFilter) {
            modes |= RMF_TEXTURE_LOD;
        }
    }
    if (context->state.hint.perspective != GL_FASTEST || modes & RMF_TEXTURE_LOD) {
        modes |= RMF_PERSPECTIVE;
    }
    return modes;
}

static uint32_t DepthModes(const GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    const PolygonState& polygon = context->state.polygon;
    if (!(enables & EnableDepthTest) || !context->visual.hasDepth) {
        return 0;
    }
    uint32_t modes = RMF_DEPTH | RMF_DEPTH_VALUES;
    if (polygon.offsetFactor != 0 || polygon.offsetUnits != 0) {
        modes |= enables & EnablePolygonOffsetPoint ? RMF_OFFSET_POINT : 0u;
        modes |= enables & EnablePolygonOffsetLine ? RMF_OFFSET_LINE : 0u;
        modes |= enables & EnablePolygonOffsetFill ? RMF_OFFSET_FILL : 0u;
    }
    return modes;
}

static uint32_t BuildRasterModes(const GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    const GLenum drawBuffer = context->state.colorBuffer.drawBuffer;
    uint32_t modes = ColorModes(context) | TextureModes(context) | DepthModes(context);
    if (context->state.lighting.shadeModel == GL_SMOOTH) {
        modes |= RMF_SMOOTH | RMF_INTERP_COLOR;
    }
    const BufferRecord* front = context->buffers.front.record;
    if (enables & EnableDither && front && front->bytesPerPixel < 3) {
        modes |= RMF_DITHER;
    }
    if (enables & EnableStencilTest && context->visual.hasStencil) {
        modes |= RMF_STENCIL;
    }
    if (enables & EnableVertexProgram ? enables & EnableProgramTwoSide
                                      : enables & EnableLighting && context->state.lighting.model.twoSide) {
        modes |= RMF_TWO_SIDED;
    }
    if (enables & EnableFog) {
        const bool perFragment = modes & RMF_TEXTURE || context->state.hint.fog == GL_NICEST;
        modes |= perFragment ? uint32_t(RMF_FRAGMENT_FOG) : RMF_VERTEX_FOG | RMF_INTERP_COLOR;
    }
    modes |= enables & EnableCullFace ? RMF_CULL : 0u;
    modes |= enables & EnablePolygonStipple ? RMF_POLYGON_STIPPLE : 0u;
    modes |= enables & EnableLineStipple ? RMF_LINE_STIPPLE : 0u;
    modes |= DrawnBuffers(context) & MaskFront ? RMF_FRONT_BUFFER : 0u;
    modes |= drawBuffer == GL_NONE ? RMF_WRITE_MASK : 0u;  // the chip's way to write no colour
    return modes;
}

bool ValidateVertexState(GLContext* context) {
    ValidationState& validation = context->validation;
    if (validation.dirtyGroups & DIRTY_TRANSFORM) {
        UpdateCullVertexPosition(context);
    }
    if (validation.dirtyGroups & DIRTY_ARRAYS) {
        ValidateVertexArrays(context);
    }
    if (validation.dirtyGroups & DIRTY_CULL) {
        ValidateHwCullFace(context);
    }
    validation.dirtyGroups &= ~uint32_t(DIRTY_TRANSFORM | DIRTY_ARRAYS | DIRTY_CULL);
    if (!validation.dirtyGroups && !validation.dirtyTables) {
        return false;
    }
    validation.rasterModes = BuildRasterModes(context);
    context->procs.pickDrawBuffer(context);
    return true;
}

// ---- What vertices need --------------------------------------------------------------------------------------------

uint32_t CoordinateNeeds(const GLContext* context) {
    uint32_t needs = 0;
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        for (int coord = 0; coord < 4; ++coord) {
            if (context->state.enable.texUnits[unit] & EnableTexGenS << coord) {
                needs |= TexGenNeeds(context->state.texture.units[unit].texGen[coord].mode);
            }
        }
    }
    return needs;
}

static uint32_t LightingNeeds(const GLContext* context) {
    const LightingState& lighting = context->state.lighting;
    if (!(context->state.enable.bits & EnableLighting)) {
        return 0;
    }
    if (lighting.model.localViewer) {
        return VertexEyePosition | VertexEyeNormal;
    }
    for (int i = 0; i < context->limits.lights; ++i) {
        if (context->state.enable.lights >> i & 1 && lighting.lights[i].eyePosition[3] != 0) {
            return VertexEyeNormal | VertexEyePosition;
        }
    }
    return VertexEyeNormal;
}

static void DeriveNeedMasks(GLContext* context) {
    const EnableState& enable = context->state.enable;
    const uint32_t modes = context->validation.rasterModes;
    NeedMasks& needs = context->geometry.needs;
    needs.base = CoordinateNeeds(context);
    if (enable.bits & EnableFog) {
        needs.base |= VertexEyePosition | (modes & RMF_VERTEX_FOG ? VertexFog : 0u);
    }
    if (enable.clipPlanes) {
        needs.base |= VertexEyePosition;
    }
    needs.front = needs.back = needs.base | LightingNeeds(context);
    if (enable.bits & EnableLighting || modes & (RMF_SMOOTH | RMF_VERTEX_FOG)) {
        needs.front |= VertexFrontColor;
        needs.back |= modes & RMF_TWO_SIDED ? VertexBackColor : VertexFrontColor;
    }
}

// ---- The pickers ---------------------------------------------------------------------------------------------------

static void ValidateBuffers(GLContext* context) {
    BufferState& buffers = context->buffers;
    buffers.front.pick(context, &buffers.front);
    if (context->visual.doubleBuffer) {
        buffers.back.pick(context, &buffers.back);
    }
    if (context->visual.hasStencil) {
        buffers.stencil.validate(context);
    }
    BuildAlphaTestTable(context);
    context->procs.pickFragmentStore(context);
}

void PreparePixelCommand(GLContext* context) {
    FsaaResolveForPixels(context);
    context->procs.finishEngine(context);
    ValidateBuffers(context);
    PickTextureProcs(context);
    PickBlendProcs(context);
    PickDepthTestProc(context);
    context->procs.pickPixels(context);
}

void LazyPickSpanProcs(GLContext* context) {
    context->procs.pickSpans(context);
    context->raster.procs.span.run(context);
}

void ValidateAndPickProcs(GLContext* context) {
    const ContextProcs& procs = context->procs;
    const uint32_t dirty = context->validation.dirtyGroups;
    const bool full = dirty & (DIRTY_GENERIC | DIRTY_LIGHTING);
    if (full) {
        DeriveNeedMasks(context);
        ValidateBuffers(context);
        ValidateLighting(context);
        UpdateCullVertexPosition(context);
        procs.pickColorMaterial(context);
        procs.pickTextures(context);
        procs.pickTexGen(context);
        procs.pickBlend(context);
        procs.pickFog(context);
        procs.pickBitmap(context);
    }
    ValidateHwPlacement(context);
    if (dirty & (DIRTY_DEPTH | DIRTY_BLEND)) {
        if (!full) {
            ValidateBuffers(context);
        }
        procs.pickDepth(context);
    }
    constexpr uint32_t everyPrimitive = DIRTY_GENERIC | DIRTY_LIGHTING | DIRTY_DEPTH;
    if (dirty & (everyPrimitive | DIRTY_POINT)) {
        procs.pickPoints(context);
    }
    if (dirty & (everyPrimitive | DIRTY_LINE)) {
        procs.pickLines(context);
        ValidateHwLineStipple(context);
    }
    if (dirty & (everyPrimitive | DIRTY_POLYGON)) {
        procs.pickProject(context);
        context->raster.procs.span.run = LazyPickSpanProcs;
        procs.pickTriangles(context);
    }
    if (dirty & (DIRTY_GENERIC | DIRTY_LIGHTING | DIRTY_PIXEL | DIRTY_DEPTH | DIRTY_BLEND)) {
        procs.pickPixels(context);
    }
    if (full) {
        procs.pickArrays(context);
    }
    if (dirty & DIRTY_PROGRAM) {
        ValidateVertexProgram(context);
    }
}
