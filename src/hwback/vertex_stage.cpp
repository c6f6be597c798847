#include "hwback/vertex_stage.h"

#include "glcore/glcore.h"
#include "hwback/hwback.h"

static float Dot(const float* a, const float* b, int count) {
    float sum = 0;
    for (int i = 0; i < count; ++i) {
        sum += a[i] * b[i];
    }
    return sum;
}

// ---- What generation needs -----------------------------------------------------------------------------------------

static void ComputeWindowPosition(const GLContext* context, Vertex* vertex) {
    const Matrix& combined = context->matrices.modelView.top->combined;
    combined.transform3(vertex->clip, vertex->object, &combined);
    const float w = vertex->clip[3], inverse = w == 0 ? 0 : 1 / w;
    vertex->window[0] = (vertex->clip[0] * inverse + 1) * float(context->state.viewport.width) * 0.5f;
    vertex->window[1] = -(vertex->clip[1] * inverse + 1) * float(context->state.viewport.height) * 0.5f;
}

static void ComputeEyeNormal(GLContext* context, const Vertex* vertex, float normal[4]) {
    const MatrixStackEntry* top = ModelViewWithInverse(context);
    top->inverse.transform3(normal, vertex->normal, &top->inverse);
    if (context->state.enable.bits & EnableNormalize) {
        NormalizeVector3(normal, normal);
    } else if (context->state.enable.bits & EnableRescaleNormal) {
        for (int i = 0; i < 3; ++i) {
            normal[i] *= top->normalScale;
        }
    }
}

// ---- Generation ----------------------------------------------------------------------------------------------------

struct GenerationInput {
    const Vertex* vertex;
    float normal[4], reflection[3];
    float sphereScale;  // 1 / m
};

static void ComputeReflection(GenerationInput* input) {
    float eye[3];
    NormalizeVector3(eye, input->vertex->eye);
    const float twice = 2 * Dot(eye, input->normal, 3);
    float* r = input->reflection;
    for (int i = 0; i < 3; ++i) {
        r[i] = eye[i] - twice * input->normal[i];
    }
    const float m = 2 * sqrtf(r[0] * r[0] + r[1] * r[1] + (r[2] + 1) * (r[2] + 1));
    input->sphereScale = m == 0 ? 0 : 1 / m;
}

static float Generate(const GenerationInput& input, const TexGenState& gen, int coordinate) {
    switch (gen.mode) {
        case GL_EYE_LINEAR: return Dot(input.vertex->eye, gen.eyePlane, 4);
        case GL_OBJECT_LINEAR: return Dot(input.vertex->object, gen.objectPlane, 4);
        case GL_SPHERE_MAP: return input.reflection[coordinate & 1] * input.sphereScale + 0.5f;
        case GL_NORMAL_MAP: return input.normal[coordinate % 3];
        default: return input.reflection[coordinate % 3];
    }
}

static void GenerateTexCoords(const GLContext* context, const GenerationInput& input, Vertex* vertex) {
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        const uint32_t enables = context->state.enable.texUnits[unit];
        for (int coordinate = 0; coordinate < 4; ++coordinate) {
            if (enables & EnableTexGenS << coordinate) {
                vertex->texCoord[unit][coordinate] =
                    Generate(input, context->state.texture.units[unit].texGen[coordinate], coordinate);
            }
        }
    }
}

// ---- Texture matrices ----------------------------------------------------------------------------------------------

static void TransformTexCoords(const GLContext* context, Vertex* vertex) {
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        const uint8_t mode = context->hw.texMatrixMode[unit];
        if (!mode) {
            continue;
        }
        const float* m = context->matrices.texture[unit].top->matrix.m;
        float* coords = vertex->texCoord[unit];
        const float in[4] = {coords[0], coords[1], coords[2], coords[3]};
        const bool transformed[4] = {true, true, (mode & TexMatrixR) != 0, (mode & TexMatrixQ) != 0};
        for (int row = 0; row < 4; ++row) {
            if (transformed[row]) {
                coords[row] = m[row] * in[0] + m[row + 4] * in[1] + m[row + 8] * in[2] + m[row + 12] * in[3];
            }
        }
    }
}

// ---- Coordinates of the emulations ---------------------------------------------------------------------------------

static void ComputeEmulationCoords(const GLContext* context, Vertex* vertex) {
    float* coords = vertex->texCoord[context->textures.activeCount];
    if (context->hw.emulation == Emulation::PolygonStipple) {  // the pattern repeats every 32 pixels
        coords[0] = vertex->window[0] / 32;
        coords[1] = vertex->window[1] / 32;
    } else if (context->hw.emulation == Emulation::DepthCompare) {  // a 16-bit depth, by its two bytes
        const float depth = vertex->texCoord[0][2] / vertex->texCoord[0][3];
        coords[1] = depth - truncf(depth);
        coords[0] = 256 * depth - truncf(256 * depth);
    }
}

void TransformHwVertices(GLContext* context, Vertex* vertices, int count) {
    const uint32_t needs = context->hw.vertexStageNeeds;
    const Matrix& modelView = context->matrices.modelView.top->matrix;
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        if (vertex->flags & VertexTexCoords) {  // kept from the batch before
            continue;
        }
        vertex->flags |= VertexTexCoords;
        GenerationInput input = {.vertex = vertex};
        if (needs & StageEyePosition) {
            modelView.transform3(vertex->eye, vertex->object, &modelView);
        }
        if (needs & StageWindowPosition) {
            ComputeWindowPosition(context, vertex);
        }
        if (needs & StageEyeNormal) {
            ComputeEyeNormal(context, vertex, input.normal);
        }
        if ((needs & (StageEyePosition | StageEyeNormal)) == (StageEyePosition | StageEyeNormal)) {
            ComputeReflection(&input);
        }
        if (needs) {
            GenerateTexCoords(context, input, vertex);
        }
        if (context->hw.emulation != Emulation::None) {
            ComputeEmulationCoords(context, vertex);
        }
        TransformTexCoords(context, vertex);
    }
}
