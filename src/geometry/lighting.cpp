// Lighting of single vertices by the driver, and what it derives from lights and materials beforehand.
#include <emmintrin.h>

#include <algorithm>

#include "geometry/exponent_tables.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"

// ---- Vectors -------------------------------------------------------------------------------------------------------
// Formulas stand here once for single vertices and for four at a time: Number is float or Four.

using Four = float __attribute__((vector_size(16)));

namespace {

template <class Number> struct Vectors {
    Number x, y, z;

    Vectors operator+(const Vectors& other) const { return {x + other.x, y + other.y, z + other.z}; }
    Vectors operator-(const Vectors& other) const { return {x - other.x, y - other.y, z - other.z}; }
    Vectors operator-() const { return {-x, -y, -z}; }
    Vectors operator*(Number scale) const { return {x * scale, y * scale, z * scale}; }
};

}  // namespace

// The same for all vertices.
template <class Number> static Number Splat(float value) {
    return value - Number{};  // minus 0 changes nothing, and costs nothing
}
template <class Number> static Vectors<Number> Splat(const float v[3]) {
    return {Splat<Number>(v[0]), Splat<Number>(v[1]), Splat<Number>(v[2])};
}

template <class Number> static Number Dot3(const Vectors<Number>& a, const Vectors<Number>& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

static float SquareRoot(float x) {
    return sqrtf(x);
}
static Four SquareRoot(Four x) {
    return _mm_sqrt_ps(x);
}

static float GuessInverseRoot(float x) {
    return BitsFloat(0x5F375A00 - (FloatBits(x) >> 1));
}
static Four GuessInverseRoot(Four x) {
    using Bits = uint32_t __attribute__((vector_size(16)));
    return Four(0x5F375A00 - (Bits(x) >> 1));
}

// What scales vectors to length 1, by the squares of their lengths: two Newton steps from a guess at the reciprocal
// root. 0 for a vector without length.
template <class Number> static Number InverseLengths(Number x) {
    const Number y = GuessInverseRoot(x), product = y * y * x, rest = 3.0f - product;
    const Number scale = 0.0625f * y * rest * (12.0f - rest * rest * product);
    return x == 1.0f ? 1.0f : x > 0.0f ? scale : 0.0f;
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
    record->isDistant = IsDirection(light.eyePosition);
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

// ---- One vertex or four --------------------------------------------------------------------------------------------

// Reads a vector that the vertex has; its last number apart.
static Vectors<float> Gather(const Vertex* vertex, int, const float (Vertex::*field)[4], float* w) {
    const float* v = vertex->*field;
    *w = v[3];
    return {v[0], v[1], v[2]};
}

// Of up to four vertices; the last one stands for what is missing.
static Vectors<Four> Gather(const Vertex* vertices, int count, const float (Vertex::*field)[4], Four* w) {
    __m128 rows[4];
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
        rows[i] = _mm_loadu_ps(vertices[std::min(i, count - 1)].*field);
    }
    _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
    *w = rows[3];
    return {rows[0], rows[1], rows[2]};
}

namespace {

// What lighting reads of the side of some vertices.
template <class Number> struct LitVertices {
    Vectors<Number> normal, eye, toViewer;
    Number w;  // of the place in eye coordinates; 0: infinitely far

    LitVertices(const GLContext* context, int face, const Vertex* vertices, int count) {
        normal = Gather(vertices, count, &Vertex::normal, &w) * Splat<Number>(face == 0 ? 1 : -1);
        eye = Gather(vertices, count, &Vertex::eye, &w);
        toViewer = {Number{}, Number{}, Splat<Number>(1)};
        if (context->state.lighting.model.localViewer) {
            toViewer = -eye * InverseLengths(Dot3(eye, eye));
        }
    }
};

// How a light reaches each of them.
struct Incidence {
    float attenuation[4];  // 0: not at all
    float cosine[4], highlightCosine[4];
};

}  // namespace

template <class Number> static void Store(float* out, Number values) {
    memcpy(out, &values, sizeof values);
}

template <class Number> static Number DistanceAttenuation(const LightRecord& record, Number distance2) {
    const LightParams& light = *record.params;
    if (light.linearAttenuation == 0 && light.quadraticAttenuation == 0) {
        return Splat<Number>(record.inverseConstant);
    }
    const Number d = SquareRoot(distance2);
    const Number denominator =
        light.constantAttenuation + (light.quadraticAttenuation * d + light.linearAttenuation) * d;
    return denominator != 0.0f ? 1.0f / denominator : 0.0f;
}

template <class Number>
static void WeakenBySpot(const LightRecord& record, const Vectors<Number>& toLight, float (&attenuation)[4]) {
    constexpr int count = sizeof(Number) / sizeof(float);
    float cosines[count];
    Store(cosines, -Dot3(toLight, Splat<Number>(record.spotDirection)));
    for (int i = 0; i < count; ++i) {
        attenuation[i] *= cosines[i] < record.cosCutoff ? 0 : LookUpPower(record.spotTable, cosines[i]);
    }
}

template <class Number>
static Vectors<Number> FindHalfVectors(const Vectors<Number>& toLight, const Vectors<Number>& toViewer) {
    const Vectors<Number> sum = toLight + toViewer;
    const Number squares = Dot3(sum, sum);
    return sum * (squares < 1e-8f ? 0.0f : InverseLengths(squares));  // opposite: what is left are roundings
}

template <class Number> static void FindIncidence(const GLContext* context, const LightRecord& record,
                                                  const LitVertices<Number>& vertices, Incidence* out) {
    Vectors<Number> toLight = Splat<Number>(record.direction);
    Number attenuation = Splat<Number>(1);
    if (!record.isDistant) {
        const float* light = record.params->eyePosition;
        const Number w = vertices.w, lightScale = w != 0.0f ? 1 / light[3] : 0.0f;
        const Vectors<Number> place = vertices.eye * (w != 0.0f ? 1.0f / w : 1.0f);
        const Vectors<Number> way = Splat<Number>(light) * lightScale - place;
        const Number distance2 = Dot3(way, way);
        attenuation = DistanceAttenuation(record, distance2);
        toLight = way * InverseLengths(distance2);
    }
    Store(out->attenuation, attenuation);
    if (record.isSpot) {
        WeakenBySpot(record, toLight, out->attenuation);
    }
    const bool isFixed = record.isDistant && !context->state.lighting.model.localViewer;
    const Vectors<Number> halfVector =
        isFixed ? Splat<Number>(record.halfVector) : FindHalfVectors(toLight, vertices.toViewer);
    Store(out->cosine, Dot3(vertices.normal, toLight));
    Store(out->highlightCosine, Dot3(vertices.normal, halfVector));
}

// ---- One vertex ----------------------------------------------------------------------------------------------------

// What lighting reads and writes for one side of a vertex.
struct Side {
    const MaterialParams& material;
    const DerivedMaterial& derived;
    float *color, *secondary;
};

static Side SideOf(GLContext* context, int face, Vertex* vertex) {
    const LightingState& lighting = context->state.lighting;
    const DerivedMaterial& derived = DeriveMaterial(context, face);
    return face == 0 ? Side{lighting.front, derived, vertex->frontColor, vertex->frontSecondary}
                     : Side{lighting.back, derived, vertex->backColor, vertex->backSecondary};
}

static void StoreClamped(float out[4], __m128 color, __m128 largest) {
    _mm_storeu_ps(out, _mm_min_ps(_mm_max_ps(color, _mm_setzero_ps()), largest));
}

// The incidence of each light has the vertex at some place.
static void LightVertexRGBA(GLContext* context, int face, Vertex* vertex, const Incidence* incidences, int at) {
    const Side side = SideOf(context, face, vertex);
    const bool separate = context->state.lighting.model.colorControl != GL_SINGLE_COLOR;
    const __m128 largest = _mm_loadu_ps(context->colorScales.scale);
    __m128 color = _mm_loadu_ps(side.derived.sceneColor), highlight = _mm_setr_ps(0, 0, 0, largest[3]);
    for (int i = 0; i < context->geometry.enabledLightCount; ++i) {
        const Incidence& incidence = incidences[i];
        const float attenuation = incidence.attenuation[at], cosine = incidence.cosine[at];
        if (attenuation == 0) {
            continue;
        }
        const LitColors& lit = side.derived.lit[i];
        color += _mm_loadu_ps(lit.ambient) * _mm_set1_ps(attenuation);
        if (cosine > 0) {
            const float power = LookUpPower(side.derived.shininessTable, incidence.highlightCosine[at]);
            color += _mm_loadu_ps(lit.diffuse) * _mm_set1_ps(cosine * attenuation);
            (separate ? highlight : color) += _mm_loadu_ps(lit.specular) * _mm_set1_ps(power * attenuation);
        }
    }
    StoreClamped(side.color, color, largest);
    if (separate) {
        StoreClamped(side.secondary, highlight, largest);
    }
}

// The materials follow the colour that was current when the vertex was given.
static void LightVertexTracked(GLContext* context, int face, Vertex* vertex, const Incidence* incidences, int at) {
    const float* color = vertex->generic[GenericColor];
    if (memcmp(color, context->geometry.trackedColor, sizeof vertex->generic[0]) != 0) {
        TrackColor(context, color);
    }
    LightVertexRGBA(context, face, vertex, incidences, at);
}

static void LightVertexIndex(GLContext* context, int face, Vertex* vertex, const Incidence* incidences, int at) {
    const Side side = SideOf(context, face, vertex);
    float diffuse = 0, specular = 0;
    for (int i = 0; i < context->geometry.enabledLightCount; ++i) {
        const LightRecord& record = *context->geometry.enabledLights[i];
        const Incidence& incidence = incidences[i];
        const float attenuation = incidence.attenuation[at], cosine = incidence.cosine[at];
        if (cosine > 0) {
            const float power = LookUpPower(side.derived.shininessTable, incidence.highlightCosine[at]);
            diffuse += cosine * record.diffuseLuminance * attenuation;
            specular += power * record.specularLuminance * attenuation;
        }
    }
    const MaterialParams& material = side.material;
    const float index = material.ambientIndex +
                        (1 - specular) * diffuse * (material.diffuseIndex - material.ambientIndex) +
                        specular * (material.specularIndex - material.ambientIndex);
    side.color[0] = specular >= 1 ? material.specularIndex : std::min(index, material.specularIndex);
}

// Fog of colour indexes.
static void FogVertexIndex(GLContext* context, int face, Vertex* vertex) {
    float& index = face == 0 ? vertex->frontColor[0] : vertex->backColor[0];
    const float last = float((1u << context->visual.colorBits) - 1);
    index = std::min(index + (1 - vertex->fog) * context->state.fog.index, last);
}

static void LightVertexIndexFog(GLContext* context, int face, Vertex* vertex, const Incidence* incidences, int at) {
    LightVertexIndex(context, face, vertex, incidences, at);
    FogVertexIndex(context, face, vertex);
}

// ---- Runs ----------------------------------------------------------------------------------------------------------

using LightVertex = void(GLContext*, int face, Vertex*, const Incidence*, int at);

// No more than a Number holds.
template <class Number, LightVertex Light>
static void LightFew(GLContext* context, int face, Vertex* vertices, int count) {
    const GeometryState& geometry = context->geometry;
    const LitVertices<Number> few(context, face, vertices, count);
    Incidence incidences[MaxLights];
    for (int i = 0; i < geometry.enabledLightCount; ++i) {
        FindIncidence(context, *geometry.enabledLights[i], few, &incidences[i]);
    }
    for (int i = 0; i < count; ++i) {
        Light(context, face, vertices + i, incidences, i);
    }
}

// All in one function: calls between its parts would make single vertices dearer by a fifth.
template <LightVertex Light>
[[gnu::flatten]] static void LightRun(GLContext* context, int face, Vertex* vertices, int count) {
    for (; count > 1; vertices += 4, count -= 4) {
        LightFew<Four, Light>(context, face, vertices, std::min(count, 4));
    }
    if (count == 1) {
        LightFew<float, Light>(context, face, vertices, 1);
    }
}

static void FogRunIndex(GLContext* context, int face, Vertex* vertices, int count) {
    for (int i = 0; i < count; ++i) {
        FogVertexIndex(context, face, vertices + i);
    }
}

// ---- Validation ----------------------------------------------------------------------------------------------------

static void PickLightingProc(GLContext* context) {
    GeometryProcs& procs = context->geometry.procs;
    const bool on = LightingOn(context), rgba = context->visual.rgba;
    const uint32_t fogged = RMF_VERTEX_FOG | RMF_SMOOTH;
    const bool fogIndex =
        !rgba && (context->validation.rasterModes & fogged) == fogged && context->renderMode == GL_RENDER;
    procs.lightFull = !on ? LightingProc(Nop) : rgba ? LightRun<LightVertexRGBA> : LightRun<LightVertexIndex>;
    const bool tracked = on && rgba && context->state.enable.bits & EnableColorMaterial;
    procs.light = tracked     ? LightRun<LightVertexTracked>
                  : !fogIndex ? procs.lightFull
                  : on        ? LightRun<LightVertexIndexFog>
                              : FogRunIndex;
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
