// The pickers of vertex and primitive procedures: each reads the validated state and stores what drawing will call.
#include <algorithm>
#include <bit>
#include <utility>

#include "codegen/codegen.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "swrast/swrast.h"
#include "texture/texture.h"

// ---- Vertices ------------------------------------------------------------------------------------------------------

// Generated code does most of what the procedures for runs do.
void PickRunProcs(GLContext* context) {
    GeometryProcs& procs = context->geometry.procs;
    const bool program = context->state.enable.bits & EnableVertexProgram, code = context->codegen.pool;
    procs.placeRun = program ? PlaceRunByProgram : code ? PlaceRunByCode : PlaceRun;
    const bool codeFinishes = code && !program && context->visual.rgba &&
                              context->hw.emulation != Emulation::DepthComparison &&
                              !HasPerspective(context->matrices.modelView.top->matrix);
    procs.finishRun = codeFinishes ? FinishRunByCode : FinishRun;
    if (!context->geometry.needs.front) {
        procs.finishRun = Nop;
    }
}

void PickFogProcs(GLContext* context) {
    const bool linear = context->state.fog.mode == GL_LINEAR;
    context->geometry.procs.fogFactor = linear ? ComputeFogFactorLinear : ComputeFogFactor;
}

static TexGenProc FindTexGenProc(const GLContext* context, int unit) {
    const uint32_t coords =
        context->state.enable.texUnits[unit] & (EnableTexGenS | EnableTexGenT | EnableTexGenR | EnableTexGenQ);
    if (!coords) {
        return TexCoordCopy;
    }
    const TexGenState* texGen = context->state.texture.units[unit].texGen;
    if (coords == (EnableTexGenS | EnableTexGenT) && texGen[0].mode == texGen[1].mode) {
        switch (texGen[0].mode) {
            case GL_EYE_LINEAR: return TexGenEyeLinearST;
            case GL_OBJECT_LINEAR: return TexGenObjectLinearST;
            case GL_SPHERE_MAP: return TexGenSphereMapST;
        }
    }
    return TexGenGeneral;
}

void PickTexGenProcs(GLContext* context) {
    GeometryProcs& procs = context->geometry.procs;
    const bool comparesDepth = context->hw.emulation == Emulation::DepthComparison;
    bool anyWork = comparesDepth;
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        procs.texGen[unit] = FindTexGenProc(context, unit);
        const bool asGiven =
            procs.texGen[unit] == TexCoordCopy && context->matrices.texture[unit].top->matrix.type == MATRIX_IDENTITY;
        if (asGiven || !HasTexture(context, unit)) {
            procs.texGen[unit] = Nop;
        } else {
            anyWork = true;
        }
    }
    procs.texCoords = comparesDepth ? TexCoordAllUnitsCompared : TexCoordAllUnits;

    NeedMasks& needs = context->geometry.needs;
    const bool hadNeeds = needs.front != 0;
    for (uint32_t* mask : {&needs.base, &needs.front, &needs.back}) {
        *mask = (*mask & ~uint32_t(VertexTexCoords)) | (anyWork ? uint32_t(VertexTexCoords) : 0);
    }
    if ((needs.front != 0) != hadNeeds) {
        PickRunProcs(context);  // vertices are finished only when they need anything
    }
}

// ---- Points --------------------------------------------------------------------------------------------------------

static PointProc FindPointProc(const GLContext* context) {
    if (context->renderMode == GL_FEEDBACK) {
        return FeedbackPoint;
    }
    if (context->renderMode == GL_SELECT) {
        return SelectPoint;
    }
    const bool round = ProgramSizesPoints(context) || context->state.enable.bits & EnablePointSmooth;
    return round ? SwRenderPointAntialiased : SwRenderPoint;
}

void PickPointProcs(GLContext* context) {
    context->raster.procs.trianglePoints = SwRenderTrianglePoints;
    context->geometry.procs.point = FindPointProc(context);
}

// ---- Triangles -----------------------------------------------------------------------------------------------------

static TriangleProc FindTriangleProc(const GLContext* context) {
    const PolygonState& polygon = context->state.polygon;
    if (HasMode(context, RMF_CULL) && polygon.cullFace == GL_FRONT_AND_BACK) {
        return DiscardTriangle;
    }
    if (context->renderMode == GL_FEEDBACK) {
        return FeedbackTriangle;
    }
    if (context->renderMode == GL_SELECT) {
        return SelectTriangle;
    }
    if (!FillsAllFaces(context)) {
        return SwRenderTriangleAnyMode;
    }
    return HasMode(context, RMF_SMOOTH) ? SwRenderTriangleSmooth : SwRenderTriangleFlat;
}

void PickTriangleProcs(GLContext* context) {
    const FaceLook& look = context->hw.look;
    context->raster.facePolygonMode[0] = look.frontMode & 0xF;
    context->raster.facePolygonMode[1] = look.backMode & 0xF;
    RasterProcs& raster = context->raster.procs;
    raster.fill = context->state.enable.bits & EnablePolygonSmooth ? SwFillTriangleAntialiased : SwFillTriangle;
    context->geometry.procs.triangle = FindTriangleProc(context);
}

// ---- Textures ------------------------------------------------------------------------------------------------------

// The highest target that a unit has enabled, as an index of its bindings.
static int EnabledTarget(uint32_t unitEnables) {
    static_assert(EnableTextureCubeMap == 8);
    return FloorLog2(unitEnables & 0xF);
}

// Units without a texture take that of the next one.
static void FillGaps(TextureObjects& textures) {
    for (int unit = textures.activeCount - 2; unit >= 0; --unit) {
        if (!textures.current[unit]) {
            textures.current[unit] = textures.current[unit + 1];
            textures.kinds |= textures.kinds >> 4 & 15u << (unit * 4);
        }
    }
}

void PickUnitTextures(GLContext* context) {
    static constexpr TexUnitKind KindOfTarget[TextureTargetCount] = {KindPlane, KindPlane, KindVolume, KindCube};
    TextureObjects& textures = context->textures;
    if (textures.anyOutgoing) {
        ReleaseOutgoingTextures(context);
    }
    uint32_t textured = 0, kinds = 0;
    std::fill_n(textures.current, MaxTextureUnits, nullptr);
    for (int unit = 0; unit < context->textureUnits; ++unit) {
        const uint32_t enables = context->state.enable.texUnits[unit];
        if (!(enables & 0xF)) {
            continue;
        }
        const int target = EnabledTarget(enables);
        TextureObject* object = textures.bindings[unit][target];
        if (!object || !IsTextureComplete(object)) {
            continue;
        }
        textured |= 1u << unit;
        textures.current[unit] = object;
        const GLenum format = TextureBaseFormat(object);
        if (std::exchange(textures.baseFormats[unit], format) != format) {
            context->validation.dirtyGroups |= DIRTY_STAGES;
        }
        kinds |= KindOfTarget[target] << (unit * 4);
    }
    textures.kinds = kinds;
    textures.activeCount = std::bit_width(textured);
    if (textured & (textured + 1)) {
        FillGaps(textures);
    }
    if (std::exchange(textures.texturedUnits, textured) != textured) {
        context->validation.dirtyGroups |= DIRTY_VERTICES | DIRTY_STAGES;  // coordinates are made where a texture is
    }
}

void PickTextureProcs(GLContext* context) {
    RasterProcs& raster = context->raster.procs;
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        TextureObject* object = context->textures.current[unit];
        const TextureParams& params = object->params;
        const bool nearestLevel =
            params.minFilter == GL_NEAREST_MIPMAP_NEAREST || params.minFilter == GL_NEAREST_MIPMAP_LINEAR;
        object->lodCrossover = params.magFilter == GL_LINEAR && nearestLevel ? 2 : 1;
        const float highest = std::clamp(params.baseLevel + params.maxLod, float(params.baseLevel),
                                         float(std::max(params.baseLevel, params.maxLevel)));
        object->maxLevelF = std::clamp(highest, 0.0f, float(HighestTextureLevel(object)));
        object->effectiveBaseFormat = TextureBaseFormat(object);
        const TextureEnvState& env = context->state.texture.units[unit].env;
        raster.unitEnv[unit] = FindTextureEnvProc(env.mode, object->effectiveBaseFormat);
        raster.unitSample[unit] = FindTextureSampler(HasTexture(context, unit) ? object : nullptr);
        if (!HasTexture(context, unit) || CombinesMissingTexture(context, env)) {
            raster.unitEnv[unit] = Nop;
        }
        raster.unitLodScale[unit] = std::exp2(2 * TextureLevelBias(context, unit));
    }
}
