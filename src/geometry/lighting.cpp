// Lighting of single vertices by the driver, and what it derives from lights and materials beforehand.
#include <emmintrin.h>

#include <algorithm>

#include "geometry/exponent_tables.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"

// ---- Vectors -------------------------------------------------------------------------------------------------------

static float Dot3(const float a[3], const float b[3]) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

// Scales a vector to length 1, by two Newton steps from a guess at the reciprocal root.
static void NormalizeFast(float v[3]) {
    const float x = Dot3(v, v);
    if (x == 1) {
        return;
    }
    float scale = 0;
    if (x > 0) {
        const float y = BitsFloat(0x5F375A00 - (FloatBits(x) >> 1));
        const float rest = 3 - y * y * x;
        scale = 0.0625f * y * rest * (12 - rest * rest * (y * y * x));
    }
    for (int i = 0; i < 3; ++i) {
        v[i] *= scale;
    }
}

// From a point to a light that isn't infinitely far; the point may be.
static void FindWayToLight(float out[3], const float point[4], const float light[4]) {
    const float lightScale = point[3] != 0 ? 1 / light[3] : 0, pointScale = point[3] != 0 ? 1 / point[3] : 1;
    for (int i = 0; i < 3; ++i) {
        out[i] = lightScale * light[i] - pointScale * point[i];
    }
}

// ---- Derived values ------------------------------------------------------------------------------------------------

static float Luminance(const float color[3]) {
    return 0.30f * color[0] + 0.59f * color[1] + 0.11f * color[2];
}

static void HoldTable(GLContext* context, ExponentTable*& table, float exponent) {
    if (!table || table->exponent != exponent) {
        ExponentTable* former = table;
        table = AcquireExponentTable(context, exponent);
        ReleaseExponentTable(context, former);
    }
}

static void PrecomputeLight(GLContext* context, LightRecord* record, const LightParams& light) {
    record->params = &light;
    record->isSpot = light.spotCutoff != 180;
    if (record->isSpot) {
        record->cosCutoff = cosf(light.spotCutoff * 0.017453292f);
        HoldTable(context, record->spotTable, light.spotExponent);
    }
    if (light.constantAttenuation != 0) {
        record->inverseConstant = 1 / light.constantAttenuation;
    }
    record->specularLuminance = Luminance(light.specular);
    record->diffuseLuminance = Luminance(light.diffuse);
    record->isDistant = light.eyePosition[3] == 0;
    if (record->isDistant) {
        NormalizeVector3(record->direction, light.eyePosition);
        const float toViewer[3] = {record->direction[0], record->direction[1], record->direction[2] + 1};
        NormalizeVector3(record->halfVector, toViewer);
    }
}

void SpotDirectionChanged(GLContext* context, int light) {
    NormalizeVector3(context->geometry.lights[light].spotDirection,
                     context->state.lighting.lights[light].spotDirection);
}

static void PrecomputeLights(GLContext* context) {
    GeometryState& geometry = context->geometry;
    geometry.enabledLightCount = 0;
    for (int i = 0; i < MaxLights; ++i) {
        if (context->state.enable.lights >> i & 1) {
            PrecomputeLight(context, &geometry.lights[i], context->state.lighting.lights[i]);
            geometry.enabledLights[geometry.enabledLightCount++] = &geometry.lights[i];
        }
    }
}

static void ComputeLitColors(const GLContext* context, DerivedMaterial* derived, const MaterialParams& material) {
    for (int light = 0; light < context->geometry.enabledLightCount; ++light) {
        const LightParams& params = *context->geometry.enabledLights[light]->params;
        LitColors& lit = derived->lit[light];
        for (int i = 0; i < 3; ++i) {
            lit.ambient[i] = params.ambient[i] * material.ambient[i];
            lit.diffuse[i] = params.diffuse[i] * material.diffuse[i];
            lit.specular[i] = params.specular[i] * material.specular[i];
        }
    }
}

// Inline it would cost each vertex the registers that it takes.
[[gnu::noinline]] static void ComputeDerivedMaterial(GLContext* context, DerivedMaterial* derived,
                                                     const MaterialParams& material) {
    if (derived->changed & MaterialShininess) {
        HoldTable(context, derived->shininessTable, material.shininess);
    }
    if (derived->changed & (MaterialAmbient | MaterialDiffuse | MaterialSpecular)) {
        ComputeLitColors(context, derived, material);
    }
    derived->changed = 0;
    const float* ambient = context->state.lighting.model.ambient;
    for (int i = 0; i < 3; ++i) {
        derived->sceneColor[i] = ambient[i] * material.ambient[i] + material.emission[i];
    }
    derived->sceneColor[3] = std::clamp(material.diffuse[3], 0.0f, 1.0f) * context->colorScales.scale[3];
}

const DerivedMaterial& DeriveMaterial(GLContext* context, int face) {
    GeometryState& geometry = context->geometry;
    const LightingState& lighting = context->state.lighting;
    DerivedMaterial& derived = face == 0 ? geometry.frontMaterial : geometry.backMaterial;
    if (derived.changed) {
        ComputeDerivedMaterial(context, &derived, face == 0 ? lighting.front : lighting.back);
    }
    return derived;
}

void UpdateMaterialState(GLContext* context, uint32_t front, uint32_t back) {
    context->geometry.frontMaterial.changed |= front;
    context->geometry.backMaterial.changed |= back;
    context->codegen.dirty |= CodeDirtyMaterials;
    if (context->state.enable.bits & EnableVertexProgram) {  // which may read them
        MarkDirty(context, DIRTY_PROGRAM);
    }
}

// ---- One vertex ----------------------------------------------------------------------------------------------------

// What lighting reads and writes for one side of a vertex.
struct Side {
    const MaterialParams& material;
    const DerivedMaterial& derived;
    float normal[3];
    float *color, *secondary;
};

static Side SideOf(GLContext* context, int face, Vertex* vertex) {
    const LightingState& lighting = context->state.lighting;
    const DerivedMaterial& derived = DeriveMaterial(context, face);
    const float* n = vertex->normal;
    if (face == 0) {
        return {lighting.front, derived, {n[0], n[1], n[2]}, vertex->frontColor, vertex->frontSecondary};
    }
    return {lighting.back, derived, {-n[0], -n[1], -n[2]}, vertex->backColor, vertex->backSecondary};
}

// How a light reaches a vertex.
struct Incidence {
    float attenuation;  // 0: not at all
    float direction[3], halfVector[3];
};

static float DistanceAttenuation(const LightRecord& record, float distance2) {
    const LightParams& light = *record.params;
    if (light.linearAttenuation == 0 && light.quadraticAttenuation == 0) {
        return record.inverseConstant;
    }
    const float d = sqrtf(distance2);
    const float denominator =
        light.constantAttenuation + (light.quadraticAttenuation * d + light.linearAttenuation) * d;
    return denominator == 0 ? 0 : 1 / denominator;
}

static float SpotAttenuation(const LightRecord& record, const float toLight[3]) {
    const float cosine = -Dot3(toLight, record.spotDirection);
    return cosine < record.cosCutoff ? 0 : LookUpPower(record.spotTable, cosine);
}

static Incidence FindIncidence(const GLContext* context, const LightRecord& record, const Vertex* vertex) {
    Incidence result = {1, {}, {}};
    if (record.isDistant) {
        std::copy_n(record.direction, 3, result.direction);
    } else {
        FindWayToLight(result.direction, vertex->eye, record.params->eyePosition);
        result.attenuation = DistanceAttenuation(record, Dot3(result.direction, result.direction));
        NormalizeFast(result.direction);
    }
    if (record.isSpot) {
        result.attenuation *= SpotAttenuation(record, result.direction);
    }
    const bool localViewer = context->state.lighting.model.localViewer;
    if (record.isDistant && !localViewer) {
        std::copy_n(record.halfVector, 3, result.halfVector);
        return result;
    }
    float toViewer[3] = {0, 0, 1};
    if (localViewer) {
        for (int i = 0; i < 3; ++i) {
            toViewer[i] = -vertex->eye[i];
        }
        NormalizeFast(toViewer);
    }
    for (int i = 0; i < 3; ++i) {
        result.halfVector[i] = result.direction[i] + toViewer[i];
    }
    if (Dot3(result.halfVector, result.halfVector) < 1e-8f) {  // opposite each other: what is left are roundings
        std::fill_n(result.halfVector, 3, 0.0f);
    }
    NormalizeFast(result.halfVector);
    return result;
}

static void StoreClamped(float out[4], __m128 color, __m128 largest) {
    _mm_storeu_ps(out, _mm_min_ps(_mm_max_ps(color, _mm_setzero_ps()), largest));
}

static void LightVertexRGBA(GLContext* context, int face, Vertex* vertex) {
    const Side side = SideOf(context, face, vertex);
    const bool separate = context->state.lighting.model.colorControl != GL_SINGLE_COLOR;
    const __m128 largest = _mm_loadu_ps(context->colorScales.scale);
    __m128 color = _mm_loadu_ps(side.derived.sceneColor), highlight = _mm_setr_ps(0, 0, 0, largest[3]);
    for (int i = 0; i < context->geometry.enabledLightCount; ++i) {
        const Incidence incidence = FindIncidence(context, *context->geometry.enabledLights[i], vertex);
        if (incidence.attenuation == 0) {
            continue;
        }
        const LitColors& lit = side.derived.lit[i];
        color += _mm_loadu_ps(lit.ambient) * _mm_set1_ps(incidence.attenuation);
        const float cosine = Dot3(side.normal, incidence.direction);
        if (cosine > 0) {
            const float power = LookUpPower(side.derived.shininessTable, Dot3(side.normal, incidence.halfVector));
            color += _mm_loadu_ps(lit.diffuse) * _mm_set1_ps(cosine * incidence.attenuation);
            (separate ? highlight : color) += _mm_loadu_ps(lit.specular) * _mm_set1_ps(power * incidence.attenuation);
        }
    }
    StoreClamped(side.color, color, largest);
    if (separate) {
        StoreClamped(side.secondary, highlight, largest);
    }
}

// The materials follow the colour that was current when the vertex was given.
static void LightVertexTracked(GLContext* context, int face, Vertex* vertex) {
    const float* color = vertex->generic[GenericColor];
    if (memcmp(color, context->geometry.trackedColor, sizeof vertex->generic[0]) != 0) {
        TrackColor(context, color);
    }
    LightVertexRGBA(context, face, vertex);
}

static void LightVertexIndex(GLContext* context, int face, Vertex* vertex) {
    const Side side = SideOf(context, face, vertex);
    float diffuse = 0, specular = 0;
    for (int i = 0; i < context->geometry.enabledLightCount; ++i) {
        const LightRecord& record = *context->geometry.enabledLights[i];
        const Incidence incidence = FindIncidence(context, record, vertex);
        const float cosine = Dot3(side.normal, incidence.direction);
        if (cosine > 0) {
            const float power = LookUpPower(side.derived.shininessTable, Dot3(side.normal, incidence.halfVector));
            diffuse += cosine * record.diffuseLuminance * incidence.attenuation;
            specular += power * record.specularLuminance * incidence.attenuation;
        }
    }
    const MaterialParams& material = side.material;
    const float index = material.ambientIndex +
                        (1 - specular) * diffuse * (material.diffuseIndex - material.ambientIndex) +
                        specular * (material.specularIndex - material.ambientIndex);
    side.color[0] = specular >= 1 ? material.specularIndex : std::min(index, material.specularIndex);
}

// ---- Fog of colour indexes -----------------------------------------------------------------------------------------

static void FogVertexIndex(GLContext* context, int face, Vertex* vertex) {
    float& index = face == 0 ? vertex->frontColor[0] : vertex->backColor[0];
    const float last = float((1u << context->visual.colorBits) - 1);
    index = std::min(index + (1 - vertex->fog) * context->state.fog.index, last);
}

static void LightVertexIndexFog(GLContext* context, int face, Vertex* vertex) {
    LightVertexIndex(context, face, vertex);
    FogVertexIndex(context, face, vertex);
}

// ---- Validation ----------------------------------------------------------------------------------------------------

static void PickLightingProc(GLContext* context) {
    GeometryProcs& procs = context->geometry.procs;
    const bool on = LightingOn(context), rgba = context->visual.rgba;
    const uint32_t fogged = RMF_VERTEX_FOG | RMF_SMOOTH;
    const bool fogIndex =
        !rgba && (context->validation.rasterModes & fogged) == fogged && context->renderMode == GL_RENDER;
    procs.lightFull = !on ? LightingProc(Nop) : rgba ? LightVertexRGBA : LightVertexIndex;
    const bool tracked = on && rgba && context->state.enable.bits & EnableColorMaterial;
    procs.light = tracked     ? LightVertexTracked
                  : !fogIndex ? procs.lightFull
                  : on        ? LightVertexIndexFog
                              : FogVertexIndex;
    if (!on && !fogIndex) {  // finished vertices need no colour of their own
        NeedMasks& needs = context->geometry.needs;
        for (uint32_t* mask : {&needs.front, &needs.back}) {
            *mask &= ~uint32_t(VertexFrontColor | VertexBackColor);
        }
    }
}

void ValidateLighting(GLContext* context) {
    if (context->validation.dirtyGroups & DIRTY_LIGHTING) {
        PrecomputeLights(context);
        context->geometry.frontMaterial.changed = context->geometry.backMaterial.changed = MaterialAll;
    }
    PickLightingProc(context);
}

void InitLightingState(GLContext* context) {
    for (int i = 0; i < MaxLights; ++i) {
        SpotDirectionChanged(context, i);
    }
}

void FreeLightingState(GLContext* context) {
    for (LightRecord& light : context->geometry.lights) {
        ReleaseExponentTable(context, light.spotTable);
    }
    ReleaseExponentTable(context, context->geometry.frontMaterial.shininessTable);
    ReleaseExponentTable(context, context->geometry.backMaterial.shininessTable);
    DestroyExponentTableCache(context);
}
