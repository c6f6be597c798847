// The generic parts of validation: the enables in one word, the needs of vertices, and what the processor needs to draw
// into the buffers. A context's own validator (ContextProcs::validate) runs them.
#include "device/device.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "swrast/swrast.h"
#include "texture/texture.h"

// ---- The enables in one word ---------------------------------------------------------------------------------------

static bool SumsColors(const GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    const bool separateSpecular = context->state.lighting.model.colorControl == GL_SEPARATE_SPECULAR_COLOR;
    return context->visual.rgba && (LightingOn(context) ? separateSpecular : (enables & EnableColorSum) != 0);
}

static uint32_t ColorModes(const GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    const ColorBufferState& buffer = context->state.colorBuffer;
    uint32_t modes = buffer.drawBuffer == GL_NONE ? RMF_WRITE_MASK : 0u;  // the chip's way to write no colour
    if (!context->visual.rgba) {
        modes |= enables & EnableIndexLogicOp ? RMF_LOGIC_OP : 0u;
        return modes | (buffer.indexMask != uint32_t(context->buffers.front.redMax) ? RMF_WRITE_MASK : 0u);
    }
    modes |= RMF_RGBA;
    modes |= enables & EnableColorLogicOp                                       ? RMF_LOGIC_OP
             : enables & EnableBlend || SeeThrough(context) & StereoTranslucent ? RMF_BLEND
                                                                                : 0u;
    modes |= SumsColors(context) ? RMF_COLOR_SUM : 0u;
    modes |= enables & EnableAlphaTest ? RMF_ALPHA_TEST : 0u;
    const uint8_t* mask = buffer.colorMask;
    if (!mask[0] || !mask[1] || !mask[2] || (context->visual.alphaBits && !mask[3])) {
        modes |= RMF_WRITE_MASK;
    }
    return modes;
}

static uint32_t TextureModes(const GLContext* context) {
    const TextureObjects& textures = context->textures;
    if (textures.activeCount == 0) {
        return SumsColors(context) ? RMF_TEXTURE : 0u;  // which comes last of what textures do to a fragment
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
    uint32_t modes = enables & EnableStencilTest && context->visual.hasStencil ? RMF_STENCIL : 0u;
    if (!(enables & EnableDepthTest) || SeeThrough(context) & StereoTranslucent || !context->visual.hasDepth) {
        return modes;
    }
    modes |= RMF_DEPTH;
    if (polygon.offsetFactor != 0 || polygon.offsetUnits != 0) {
        modes |= enables & EnablePolygonOffsetPoint ? RMF_OFFSET_POINT : 0u;
        modes |= enables & EnablePolygonOffsetLine ? RMF_OFFSET_LINE : 0u;
        modes |= enables & EnablePolygonOffsetFill ? RMF_OFFSET_FILL : 0u;
    }
    return modes;
}

static uint32_t FogModes(const GLContext* context) {
    if (!(context->state.enable.bits & EnableFog)) {
        return 0;
    }
    const bool perFragment = context->textures.activeCount > 0 || context->state.hint.fog == GL_NICEST;
    return perFragment ? RMF_FRAGMENT_FOG : RMF_VERTEX_FOG;
}

static uint32_t ShapeModes(const GLContext* context) {
    const uint32_t enables = context->state.enable.bits;
    uint32_t modes = context->state.lighting.shadeModel == GL_SMOOTH ? RMF_SMOOTH : 0u;
    if (enables & EnableVertexProgram ? enables & EnableProgramTwoSide
                                      : LightingOn(context) && context->state.lighting.model.twoSide) {
        modes |= RMF_TWO_SIDED;
    }
    modes |= enables & EnableCullFace ? RMF_CULL : 0u;
    modes |= enables & EnablePolygonStipple ? RMF_POLYGON_STIPPLE : 0u;
    modes |= StipplesLines(context) ? RMF_LINE_STIPPLE : 0u;
    return modes;
}

static uint32_t BufferModes(const GLContext* context) {
    const BufferRecord* front = context->buffers.front.record;
    const bool dither = context->state.enable.bits & EnableDither && front && front->bytesPerPixel < 3;
    return (dither ? RMF_DITHER : 0u) | (DrawnBuffers(context) & MaskFront ? RMF_FRONT_BUFFER : 0u);
}

void DeriveRasterModes(GLContext* context) {
    static constexpr struct {
        uint32_t groups, modes;
        uint32_t (*derive)(const GLContext*);
    } rows[] = {
        {DIRTY_BLEND | DIRTY_LIGHTING,
         RMF_RGBA | RMF_LOGIC_OP | RMF_BLEND | RMF_COLOR_SUM | RMF_ALPHA_TEST | RMF_WRITE_MASK, ColorModes},
        {DIRTY_TEXTURE | DIRTY_LIGHTING, RMF_TEXTURE | RMF_TEXTURE_LOD | RMF_PERSPECTIVE, TextureModes},
        {DIRTY_DEPTH | DIRTY_POLYGON_OFFSET,
         RMF_DEPTH | RMF_STENCIL | RMF_OFFSET_POINT | RMF_OFFSET_LINE | RMF_OFFSET_FILL, DepthModes},
        {DIRTY_FOG, RMF_FRAGMENT_FOG | RMF_VERTEX_FOG, FogModes},
        {DIRTY_VERTICES | DIRTY_LIGHTING | DIRTY_CULL | DIRTY_POLYGON | DIRTY_LINE,
         RMF_SMOOTH | RMF_TWO_SIDED | RMF_CULL | RMF_POLYGON_STIPPLE | RMF_LINE_STIPPLE, ShapeModes},
        {DIRTY_BUFFERS, RMF_DITHER | RMF_FRONT_BUFFER, BufferModes},
    };
    uint32_t& modes = context->validation.rasterModes;
#pragma GCC unroll 6
    for (const auto& row : rows) {
        if (Changed(context, row.groups)) {
            modes = (modes & ~row.modes) | row.derive(context);
        }
    }
}

// ---- What vertices need --------------------------------------------------------------------------------------------

uint32_t CoordinateNeeds(const GLContext* context) {
    uint32_t needs = 0;
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        const uint32_t enables = HasTexture(context, unit) ? context->state.enable.texUnits[unit] : 0;
        for (int coord = 0; coord < 4; ++coord) {
            if (enables & EnableTexGenS << coord) {
                needs |= TexGenNeeds(context->state.texture.units[unit].texGen[coord].mode);
            }
        }
    }
    return needs;
}

static uint32_t LightingNeeds(const GLContext* context) {
    const LightingState& lighting = context->state.lighting;
    if (!LightingOn(context)) {
        return 0;
    }
    if (lighting.model.localViewer) {
        return VertexEyePosition | VertexEyeNormal;
    }
    for (int i = 0; i < MaxLights; ++i) {
        if (context->state.enable.lights >> i & 1 && !IsDirection(lighting.lights[i].eyePosition)) {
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
    if (enable.clipPlanes || DistanceSizesPoints(context)) {
        needs.base |= VertexEyePosition;
    }
    needs.front = needs.back = needs.base | LightingNeeds(context);
    if (LightingOn(context) || modes & (RMF_SMOOTH | RMF_VERTEX_FOG)) {
        needs.front |= VertexFrontColor;
        needs.back |= modes & RMF_TWO_SIDED ? VertexBackColor : VertexFrontColor;
    }
}

void ValidateVertexProcs(GLContext* context) {
    DeriveNeedMasks(context);
    ValidateLighting(context);
    PickTexGenProcs(context);
    if (context->renderMode == GL_SELECT) {  // places and depths are all that counts, and what cuts them
        NeedMasks& needs = context->geometry.needs;
        needs.front = needs.back = context->state.enable.clipPlanes ? VertexEyePosition : 0u;
    }
    PickRunProcs(context);
}

// ---- The pickers ---------------------------------------------------------------------------------------------------

static void PickColorBuffers(GLContext* context) {
    PickColorBufferProcs(context, &context->buffers.front);
    if (context->visual.doubleBuffer) {
        PickColorBufferProcs(context, &context->buffers.back);
    }
}

void PickPixelStores(GLContext* context) {
    PickColorBuffers(context);
    PickLineRunProcs(context);
    context->raster.procs.span.run = LazyPickSpanProcs;
}

void ValidateBuffers(GLContext* context) {
    PickDrawBufferProcs(context);
    PickColorBuffers(context);
    PickFragmentStoreProcs(context);
}

void BuildTestTables(GLContext* context) {
    if (context->visual.hasStencil) {
        BuildStencilTables(context);
    }
    BuildAlphaTestTable(context);
}

static void PreparePixels(GLContext* context) {
    context->procs.finishEngine(context);
    ValidateBuffers(context);
    BuildTestTables(context);
    PickTextureProcs(context);
    PickBlendProcs(context);
    PickDepthTestProc(context);
    PickPixelProcs(context);
}

void PreparePixelReading(GLContext* context) {
    FsaaResolveForReading(context);
    PreparePixels(context);
}

void PreparePixelCommand(GLContext* context) {
    const bool toBack = context->buffers.drawBits & MaskBack;
    (toBack ? FsaaResolveForPixels : FsaaResolveForReading)(context);
    PreparePixels(context);
}

void LazyPickSpanProcs(GLContext* context) {
    PickSpanProcs(context);
    context->raster.procs.span.run(context);
}
