// Takes the state that generated code works with into its pool.
#include "codegen/constants.h"

#include <emmintrin.h>

#include <bit>

#include "geometry/exponent_tables.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "texture/texture.h"

// Spreads each number over the four lanes of its entry, so that one instruction can apply it to
// four vertices. The aligned store needs entries on 16-byte boundaries.
template <int N> static void Take(Lanes (&to)[N], const float* from, float scale = 1) {
    for (int i = 0; i < N; ++i) {
        _mm_store_ps(to[i].v, _mm_set1_ps(from[i] * scale));
    }
}

// The matrix lies column by column, the pool row by row: row 1, column 3 comes from m[13]. A
// target with fewer rows or columns takes the upper left part.
template <int Rows, int Columns> static void Take(Lanes (&to)[Rows][Columns], const Matrix& matrix, float scale = 1) {
#pragma GCC unroll 4
    for (int row = 0; row < Rows; ++row) {
#pragma GCC unroll 4
        for (int column = 0; column < Columns; ++column) {
            _mm_store_ps(to[row][column].v, _mm_set1_ps(matrix.m[4 * column + row] * scale));
        }
    }
}

void TakeUpPlaces(GLContext* context, TnlConstantPool& pool) {
    const MatrixStackEntry* top = context->matrices.modelView.top;
    // A copy, because its columns are changed below for the pool alone and the matrix on the stack
    // must keep its values.
    Matrix combined = top->combined;
    for (int column = 0; column < 4; ++column) {
        float* at = combined.m + 4 * column;
        _mm_storeu_ps(at, AsChipHasIt(_mm_loadu_ps(at), AxesFromZero()));
    }
    Take(pool.combined, combined);
    Take(pool.modelView, top->matrix);
    Take(pool.windowScale, context->window.scale);
    Take(pool.windowCenter, context->window.center);
    pool.clipPlanesOn = context->state.enable.clipPlanes;
    // Clearing the lowest set bit steps through the planes that are on: 0b101 takes planes 0 and
    // 2. The others keep what the pool held before, so clipPlanesOn decides which entries count.
    for (uint32_t left = pool.clipPlanesOn; left; left &= left - 1) {
        const int plane = std::countr_zero(left);
        Take(pool.clipPlanes[plane], context->state.transform.clipPlanes[plane]);
    }
}

void TakeUpNormals(GLContext* context, TnlConstantPool& pool) {
    const MatrixStackEntry* top = ModelViewWithInverse(context);
    const uint32_t enables = context->state.enable.bits;
    pool.normalizeOn = (enables & EnableNormalize) != 0;
    // The factor for rescaling is multiplied into the matrix here; normalizing stays a separate
    // switch, as it depends on each normal.
    Take(pool.normalMatrix, top->inverse, enables & EnableRescaleNormal ? top->normalScale : 1);
}

// ---- Lighting ------------------------------------------------------------------------------------------------------

static void TakeLight(TnlLight& to, const LightRecord& record, bool localViewer) {
    const LightParams& light = *record.params;
    to.spotOn = record.isSpot;
    to.distantOn = record.isDistant;
    // Zero only for a distant light without a spot and with a distant viewer. Its direction and
    // half vector are the same for each vertex, and EmitLighting then takes them straight from
    // here.
    to.followsVertexOn = record.isSpot || !record.isDistant || localViewer;
    // Divides the place of a near light by its w: (2, 4, 6, 2) becomes (1, 2, 3). EmitWayToLight
    // subtracts an eye position that is divided too. A distant light keeps its numbers, and its w
    // is not divided by.
    Take(to.position, light.eyePosition, record.isDistant ? 1 : 1 / light.eyePosition[3]);
    Take(to.direction, record.direction);
    Take(to.halfVector, record.halfVector);
    Take(to.spotDirection, record.spotDirection);
    to.spotExponent = Splat(light.spotExponent);
    to.cosCutoff = Splat(record.cosCutoff);
    to.attenuation[0] = Splat(light.constantAttenuation);
    to.attenuation[1] = Splat(light.linearAttenuation);
    to.attenuation[2] = Splat(light.quadraticAttenuation);
    Take(to.ambient, light.ambient);
    Take(to.diffuse, light.diffuse);
    Take(to.specular, light.specular);
}

static void TakeMaterial(TnlMaterial& to, const MaterialParams& material, const DerivedMaterial& derived,
                         uint32_t tracked) {
    Take(to.ambient, material.ambient);
    Take(to.diffuse, material.diffuse);
    Take(to.specular, material.specular);
    Take(to.emission, material.emission);
    Take(to.sceneColor, derived.sceneColor);
    to.alpha = Splat(derived.sceneColor[3]);
    to.shininess = Splat(material.shininess);
    const float* specular = material.specular;
    // A black specular colour gives no highlight, unless it follows the vertices: then its present
    // value says nothing about the one that EmitTracking puts in.
    const bool shines = tracked & MaterialSpecular || specular[0] != 0 || specular[1] != 0 || specular[2] != 0;
    // No cosine reaches INFINITY, so the comparison in EmitReflection fails in each lane and the
    // costly power is skipped.
    to.threshold = Splat(shines && derived.shininessTable ? derived.shininessTable->threshold : INFINITY);
    to.tracked = tracked;
}

void TakeUpLights(GLContext* context, TnlConstantPool& pool) {
    const GeometryState& geometry = context->geometry;
    const LightModelParams& model = context->state.lighting.model;
    pool.localViewerOn = model.localViewer;
    pool.separateSpecularOn = model.colorControl != GL_SINGLE_COLOR;
    static constexpr float toDistantViewer[3] = {0, 0, 1};
    // The direction for a viewer infinitely far away. With a local viewer EmitToViewer writes over
    // it for each group, so it has to be set again here when the viewer becomes distant.
    Take(pool.toViewer, toDistantViewer);
    Take(pool.modelAmbient, model.ambient);
    pool.lightCount = uint32_t(geometry.enabledLightCount);
    // Lights that are on are packed without gaps, whatever their numbers in GL, since the
    // generated loop steps from one entry to the next.
    for (uint32_t i = 0; i < pool.lightCount; ++i) {
        TakeLight(pool.lights[i], *geometry.enabledLights[i], model.localViewer);
    }
}

void TakeUpMaterials(GLContext* context, TnlConstantPool& pool) {
    const LightingState& lighting = context->state.lighting;
    TakeMaterial(pool.materials[0], lighting.front, DeriveMaterial(context, 0), TrackedComponents(context, 0));
    // EmitColorMaterial joins the bits of both sides to see whether it has to load colours. Bits
    // left from an earlier state would make it load them for nothing.
    pool.materials[1].tracked = 0;
    if (context->geometry.needs.back & VertexBackColor) {
        TakeMaterial(pool.materials[1], lighting.back, DeriveMaterial(context, 1), TrackedComponents(context, 1));
    }
}

// ---- Fog and texture coordinates -----------------------------------------------------------------------------------

void TakeUpFog(GLContext* context, TnlConstantPool& pool) {
    const FogState& fog = context->state.fog;
    pool.fogCoordOn = fog.coordinateSource == GL_FOG_COORDINATE_EXT;
    // With neither this flag nor the next one set, EmitFog computes plain exponential fog.
    pool.fogLinearOn = fog.mode == GL_LINEAR;
    pool.fogSquaredOn = fog.mode == GL_EXP2;
    pool.fogDensity = Splat(fog.density);
    pool.fogEnd = Splat(fog.end);
    pool.fogScale = Splat(fog.linearScale);
}

// The values that a coordinate is generated from.
static const Lanes* SourceOf(const TnlConstantPool& pool, GLenum mode, int coordinate) {
    // The result points into the pool, whose values are computed later, group by group, so the
    // pool must stay where it is. The linear modes get the start of a whole vector for the product
    // with a plane, the others a single component.
    switch (mode) {
        case GL_EYE_LINEAR: return pool.eye;
        case GL_OBJECT_LINEAR: return pool.object;
        // The masks and remainders keep the index inside the vector for coordinates that a mode
        // doesn't define: Q, number 3, reads component 1 here and component 0 below.
        case GL_SPHERE_MAP: return &pool.sphere[coordinate & 1];
        case GL_NORMAL_MAP: return &pool.normal[coordinate % 3];
        default: return &pool.reflection[coordinate % 3];
    }
}

void TakeUpTexCoords(GLContext* context, TnlConstantPool& pool) {
    // Cleared first, because the loop only ever adds to them: one coordinate of one unit is enough
    // to set them.
    pool.objectOn = pool.reflectionOn = false;
    for (int i = 0; i < MaxTextureUnits; ++i) {
        TnlTextureUnit& unit = pool.units[i];
        const bool inUse = HasTexture(context, i);
        const Matrix& matrix = context->matrices.texture[i].top->matrix;
        Take(unit.matrix, matrix);
        unit.matrixOn = matrix.type != MATRIX_IDENTITY;
        // A unit with an identity matrix and no generated coordinates has nothing to compute.
        unit.workOn = inUse && unit.matrixOn;
        for (int coordinate = 0; coordinate < 4; ++coordinate) {
            TnlCoordinate& to = unit.coordinates[coordinate];
            const TexGenState& texGen = context->state.texture.units[i].texGen[coordinate];
            // Null means that the coordinate isn't generated. The plane and its switch then keep
            // old values, so the source has to be looked at first.
            to.source = nullptr;
            // The enable bits of S, T, R and Q follow one another; coordinate 2 tests
            // EnableTexGenS << 2.
            if (inUse && context->state.enable.texUnits[i] & EnableTexGenS << coordinate) {
                unit.workOn = true;
                to.source = SourceOf(pool, texGen.mode, coordinate);
                to.planeOn = texGen.mode == GL_EYE_LINEAR || texGen.mode == GL_OBJECT_LINEAR;
                Take(to.plane, texGen.mode == GL_EYE_LINEAR ? texGen.eyePlane : texGen.objectPlane);
                pool.objectOn |= texGen.mode == GL_OBJECT_LINEAR;
                // Sphere map coordinates are worked out from the reflected vector, so they ask for
                // it too.
                pool.reflectionOn |= texGen.mode == GL_SPHERE_MAP || texGen.mode == GL_REFLECTION_MAP;
            }
        }
    }
}
