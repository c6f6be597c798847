// Texture coordinates that the driver computes: generated, transformed, and those of the depth comparison.
#include <emmintrin.h>

#include "geometry/geometry.h"
#include "glcore/glcore.h"

static float Dot4(const float a[4], const float b[4]) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
}

// Sums run in the order of the columns, as in generated code.
static void TransformByMatrix(const GLContext* context, int unit, float coords[4]) {
    const float* m = context->matrices.texture[unit].top->matrix.m;
    __m128 sum = _mm_loadu_ps(m) * _mm_set1_ps(coords[0]);
    for (int i = 1; i < 4; ++i) {
        sum += _mm_loadu_ps(m + i * 4) * _mm_set1_ps(coords[i]);
    }
    _mm_storeu_ps(coords, sum);
}

// ---- Reflection ----------------------------------------------------------------------------------------------------

// The way from the eye to the vertex, thrown back by the surface.
static void ComputeReflection(const Vertex* vertex, float reflection[3]) {
    float eye[4];
    NormalizeVector3(eye, vertex->eye);
    const float* normal = vertex->normal;
    const float twice = 2 * (eye[0] * normal[0] + eye[1] * normal[1] + eye[2] * normal[2]);
    for (int i = 0; i < 3; ++i) {
        reflection[i] = eye[i] - twice * normal[i];
    }
}

static void ComputeSphereCoords(const float r[3], float coords[2]) {
    const float m = 2 * sqrtf(r[0] * r[0] + r[1] * r[1] + (r[2] + 1) * (r[2] + 1));
    const float scale = m == 0 ? 0 : 1 / m;
    coords[0] = r[0] * scale + 0.5f;
    coords[1] = r[1] * scale + 0.5f;
}

// ---- One unit ------------------------------------------------------------------------------------------------------

void TexGenGeneral(GLContext* context, int unit, Vertex* vertex) {
    const TexGenState* texGen = context->state.texture.units[unit].texGen;
    const uint32_t enables = context->state.enable.texUnits[unit];
    float* coords = vertex->texCoord[unit];
    float reflection[3], sphere[2];
    bool reflected = false;
    for (int i = 0; i < 4; ++i) {
        if (!(enables & EnableTexGenS << i)) {
            continue;
        }
        const GLenum mode = texGen[i].mode;
        if ((mode == GL_SPHERE_MAP || mode == GL_REFLECTION_MAP) && !reflected) {
            ComputeReflection(vertex, reflection);
            ComputeSphereCoords(reflection, sphere);
            reflected = true;
        }
        switch (mode) {
            case GL_EYE_LINEAR: coords[i] = Dot4(texGen[i].eyePlane, vertex->eye); break;
            case GL_OBJECT_LINEAR: coords[i] = Dot4(texGen[i].objectPlane, vertex->object); break;
            case GL_SPHERE_MAP: coords[i] = sphere[i & 1]; break;
            case GL_NORMAL_MAP: coords[i] = vertex->normal[i % 3]; break;
            case GL_REFLECTION_MAP: coords[i] = reflection[i % 3]; break;
        }
    }
    TransformByMatrix(context, unit, coords);
}

void TexGenEyeLinearST(GLContext* context, int unit, Vertex* vertex) {
    const TexGenState* texGen = context->state.texture.units[unit].texGen;
    vertex->texCoord[unit][0] = Dot4(texGen[0].eyePlane, vertex->eye);
    vertex->texCoord[unit][1] = Dot4(texGen[1].eyePlane, vertex->eye);
    TransformByMatrix(context, unit, vertex->texCoord[unit]);
}

void TexGenObjectLinearST(GLContext* context, int unit, Vertex* vertex) {
    const TexGenState* texGen = context->state.texture.units[unit].texGen;
    vertex->texCoord[unit][0] = Dot4(texGen[0].objectPlane, vertex->object);
    vertex->texCoord[unit][1] = Dot4(texGen[1].objectPlane, vertex->object);
    TransformByMatrix(context, unit, vertex->texCoord[unit]);
}

void TexGenSphereMapST(GLContext* context, int unit, Vertex* vertex) {
    float reflection[3];
    ComputeReflection(vertex, reflection);
    ComputeSphereCoords(reflection, vertex->texCoord[unit]);
    TransformByMatrix(context, unit, vertex->texCoord[unit]);
}

void TexCoordCopy(GLContext* context, int unit, Vertex* vertex) {
    TransformByMatrix(context, unit, vertex->texCoord[unit]);
}

// ---- All units -----------------------------------------------------------------------------------------------------

void TexCoordAllUnits(GLContext* context, Vertex* vertex) {
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        context->geometry.procs.texGen[unit](context, unit, vertex);
    }
}

// And those of an image of all depths, 256 to a row: s turns once for each row, and t goes through the rows, which are
// the middle half of the image. A depth lies a little behind the start of its texel, so that rounding doesn't lead to
// the one before; 1 lies in the last one.
void TexCoordAllUnitsCompared(GLContext* context, Vertex* vertex) {
    TexCoordAllUnits(context, vertex);
    const float* shadow = vertex->texCoord[context->hw.shadowUnit];
    float* coords = vertex->texCoord[context->textures.activeCount];
    coords[0] = (shadow[2] * 65535.9f + shadow[3] * 0.08f) / 256;
    coords[1] = coords[0] / 512 + shadow[3] / 4;
    coords[3] = shadow[3];
}
