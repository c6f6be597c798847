// What the registers of a program are bound to: vertex attributes for each vertex, GL state at validation.
#include <algorithm>

#include "glcore/glcore.h"
#include "vprog/program.h"
#include "vprog/vprog.h"

// ---- Vertex attributes ---------------------------------------------------------------------------------------------

static void Set(float out[4], float x, float y, float z, float w) {
    out[0] = x;
    out[1] = y;
    out[2] = z;
    out[3] = w;
}
static void Copy(float out[4], const float from[4]) {
    memcpy(out, from, sizeof(float) * 4);
}

void RefreshProgramAttribs(GLContext* context, const LoadedProgram& program, const Vertex& vertex) {
    for (int i = 0; i < program.attribCount; ++i) {
        const ProgramBinding& binding = program.attribs[i];
        float* out = context->programs.registers[RegisterAttribs + i];
        switch (binding.token) {
            case BIND_VERTEX_ATTRIB: Copy(out, vertex.generic[binding.selector1]); break;
            case BIND_VERTEX_POSITION: Copy(out, vertex.object); break;
            case BIND_VERTEX_NORMAL: Set(out, vertex.normal[0], vertex.normal[1], vertex.normal[2], 1); break;
            case BIND_VERTEX_COLOR: UnscaleColor(context, out, vertex.colors[binding.selector1 * 2]); break;
            case BIND_VERTEX_FOGCOORD: Set(out, vertex.fogCoord, 0, 0, 1); break;
            case BIND_VERTEX_TEXCOORD: Copy(out, vertex.texCoord[binding.selector1]); break;
            case BIND_VERTEX_WEIGHT: Copy(out, vertex.weights); break;
            default: break;
        }
    }
}

// ---- Matrices ------------------------------------------------------------------------------------------------------

// Gauss-Jordan elimination with the largest pivots. A matrix without an inverse stays as it is.
static void Invert(float m[16]) {
    float rows[4][8];
    for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 4; ++j) {
            rows[i][j] = m[j * 4 + i];
            rows[i][4 + j] = i == j;
        }
    }
    for (int column = 0; column < 4; ++column) {
        int pivot = column;
        for (int i = column + 1; i < 4; ++i) {
            pivot = std::fabs(rows[i][column]) > std::fabs(rows[pivot][column]) ? i : pivot;
        }
        if (rows[pivot][column] == 0) {
            return;
        }
        std::swap(rows[pivot], rows[column]);
        const double scale = 1.0 / rows[column][column];
        std::transform(rows[column], rows[column] + 8, rows[column], [=](float x) { return float(x * scale); });
        for (int i = 0; i < 4; ++i) {
            const double factor = i == column ? 0 : rows[i][column];
            for (int j = 0; factor != 0 && j < 8; ++j) {
                rows[i][j] = float(rows[i][j] - factor * rows[column][j]);
            }
        }
    }
    for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 4; ++j) {
            m[j * 4 + i] = rows[i][4 + j];
        }
    }
}

static void CopyRow(float out[4], const Matrix& matrix, int row, int modifier) {
    float m[16];
    memcpy(m, matrix.m, sizeof m);
    if (modifier == ModifierInverse || modifier == ModifierInverseTranspose) {
        Invert(m);
    }
    const bool transposed = modifier >= ModifierTranspose;
    for (int i = 0; i < 4; ++i) {
        out[i] = transposed ? m[row * 4 + i] : m[i * 4 + row];
    }
}

// The tokens of a matrix run over its rows.
static void ReadMatrixRow(const GLContext* context, const ProgramBinding& binding, float out[4]) {
    const MatrixState& matrices = context->matrices;
    const int row = (binding.token - BIND_MODELVIEW_ROW) % 4;
    const MatrixStackEntry& modelView = *matrices.modelView.top;
    const Matrix* matrix = nullptr;
    switch (binding.token - row) {
        case BIND_MODELVIEW_ROW: matrix = &modelView.matrix; break;
        case BIND_PROJECTION_ROW: matrix = &matrices.projection.top->matrix; break;
        case BIND_MVP_ROW: matrix = &modelView.combined; break;
        case BIND_TEXTURE_MATRIX_ROW: matrix = &matrices.texture[binding.selector1].top->matrix; break;
        case BIND_PROGRAM_MATRIX_ROW: matrix = &matrices.program[binding.selector1].top->matrix; break;
        default: return;
    }
    CopyRow(out, *matrix, row, binding.selector2);
}

// ---- Materials and lights ------------------------------------------------------------------------------------------

static void Multiply(float out[4], const float material[4], const float light[4]) {
    for (int i = 0; i < 3; ++i) {
        out[i] = material[i] * light[i];
    }
    out[3] = material[3];
}

static void ReadMaterial(const GLContext* context, BindingToken token, const MaterialParams& material, float out[4]) {
    switch (token) {
        case BIND_MATERIAL_AMBIENT: return Copy(out, material.ambient);
        case BIND_MATERIAL_DIFFUSE: return Copy(out, material.diffuse);
        case BIND_MATERIAL_SPECULAR: return Copy(out, material.specular);
        case BIND_MATERIAL_EMISSION: return UnscaleColor(context, out, material.emission);
        default: return Set(out, material.shininess, 0, 0, 1);
    }
}

static void ReadLight(const GLContext* context, BindingToken token, const LightParams& light, float out[4]) {
    switch (token) {
        case BIND_LIGHT_AMBIENT: return UnscaleColor(context, out, light.ambient);
        case BIND_LIGHT_DIFFUSE: return UnscaleColor(context, out, light.diffuse);
        case BIND_LIGHT_SPECULAR: return UnscaleColor(context, out, light.specular);
        case BIND_LIGHT_POSITION: return Copy(out, light.eyePosition);
        case BIND_LIGHT_ATTENUATION:
            return Set(out, light.constantAttenuation, light.linearAttenuation, light.quadraticAttenuation,
                       light.spotExponent);
        case BIND_LIGHT_SPOT_DIRECTION: {
            constexpr double degree = 3.14159265358979323846 / 180;
            const float* direction = light.spotDirection;
            return Set(out, direction[0], direction[1], direction[2], float(std::cos(light.spotCutoff * degree)));
        }
        default:  // half way between the light and a viewer far away
            NormalizeVector3(out, light.eyePosition);
            out[2] += 1;
            NormalizeVector3(out, out);
            out[3] = 1;
    }
}

static void ReadLightProduct(const GLContext* context, const ProgramBinding& binding, float out[4]) {
    const LightingState& lighting = context->state.lighting;
    const MaterialParams& material = binding.selector2 ? lighting.back : lighting.front;
    const int property = binding.token - BIND_LIGHTPROD_AMBIENT;
    float color[4], light[4];
    ReadMaterial(context, BindingToken(BIND_MATERIAL_AMBIENT + property), material, color);
    ReadLight(context, BindingToken(BIND_LIGHT_AMBIENT + property), lighting.lights[binding.selector1], light);
    Multiply(out, color, light);
}

static void ReadSceneColor(const GLContext* context, const MaterialParams& material, float out[4]) {
    float ambient[4], emission[4];
    UnscaleColor(context, ambient, context->state.lighting.model.ambient);
    UnscaleColor(context, emission, material.emission);
    Multiply(out, material.ambient, ambient);
    for (int i = 0; i < 3; ++i) {
        out[i] += emission[i];
    }
}

// ---- All state -----------------------------------------------------------------------------------------------------

static void ReadState(GLContext* context, const ProgramBinding& binding, float out[4]) {
    const AttribState& state = context->state;
    const BindingToken token = binding.token;
    const int selector = binding.selector1;
    const MaterialParams& material = selector ? state.lighting.back : state.lighting.front;
    if (token >= BIND_MODELVIEW_ROW && token < BIND_PROGRAM_ENV) {
        return ReadMatrixRow(context, binding, out);
    }
    if (token <= BIND_MATERIAL_SHININESS) {
        return ReadMaterial(context, token, material, out);
    }
    if (token <= BIND_LIGHT_HALF) {
        return ReadLight(context, token, state.lighting.lights[selector], out);
    }
    switch (token) {
        case BIND_LIGHTMODEL_AMBIENT: return UnscaleColor(context, out, state.lighting.model.ambient);
        case BIND_LIGHTMODEL_SCENECOLOR: return ReadSceneColor(context, material, out);
        case BIND_LIGHTPROD_AMBIENT:
        case BIND_LIGHTPROD_DIFFUSE:
        case BIND_LIGHTPROD_SPECULAR: return ReadLightProduct(context, binding, out);
        case BIND_TEXGEN_EYE: return Copy(out, state.texture.units[selector].texGen[binding.selector2].eyePlane);
        case BIND_TEXGEN_OBJECT: return Copy(out, state.texture.units[selector].texGen[binding.selector2].objectPlane);
        case BIND_FOG_COLOR: return UnscaleColor(context, out, state.fog.color);
        case BIND_FOG_PARAMS:
            return Set(out, state.fog.density, state.fog.start, state.fog.end, 1 / (state.fog.end - state.fog.start));
        case BIND_CLIP_PLANE: return Copy(out, state.transform.clipPlanes[selector]);
        case BIND_POINT_SIZE: return Set(out, state.point.size, 0, 0, 1);
        case BIND_POINT_ATTENUATION: {
            const float* attenuation = state.point.attenuation;
            return Set(out, attenuation[0], attenuation[1], attenuation[2], 1);
        }
        case BIND_PROGRAM_ENV: return Copy(out, context->programs.env[selector]);
        case BIND_PROGRAM_LOCAL: return Copy(out, context->programs.current->local[selector]);
        default: return Copy(out, context->programs.running->constants[selector].value);
    }
}

// The current object may have been given another program, by this context or by one that shares it.
static void FollowLoadedProgram(GLContext* context) {
    ProgramState& programs = context->programs;
    const NameTableLock lock(programs.names);
    LoadedProgram* loaded = programs.current->loaded;
    if (loaded != programs.running) {
        ReleaseLoadedProgram(programs.running);
        programs.running = loaded;
        if (loaded) {
            InterlockedIncrement(&loaded->refCount);
        }
        for (int unit = 0; unit < context->textureUnits; ++unit) {  // it may leave out the q of its coordinates
            programs.registers[RegisterResults + (ResultTexCoord + unit)][3] = 1;
        }
    }
}

bool ProgramSetsFog(const GLContext* context) {
    const LoadedProgram* program = context->programs.running;
    return context->state.enable.bits & EnableVertexProgram && program && program->writtenResults >> ResultFogCoord & 1;
}

bool ProgramSetsPositions(const GLContext* context) {
    const LoadedProgram* program = context->programs.running;
    return !program || !program->positionInvariant;
}

void ValidateVertexProgram(GLContext* context) {
    if (!(context->state.enable.bits & EnableVertexProgram)) {
        return;
    }
    const bool setFog = ProgramSetsFog(context);
    FollowLoadedProgram(context);
    if (ProgramSetsFog(context) != setFog) {
        context->validation.dirtyGroups |= DIRTY_FOG;
    }
    const LoadedProgram* program = context->programs.running;
    for (int i = 0; program && i < program->paramCount; ++i) {
        ReadState(context, program->params[i], context->programs.registers[RegisterParams + i]);
    }
}
