// The way into generated code: writes it, keeps its pool up to date, and hands it runs of vertices.
#include "codegen/blocks.h"
#include "codegen/code_pages.h"
#include "codegen/codegen.h"
#include "codegen/constants.h"
#include "device/device.h"
#include "geometry/geometry.h"

constexpr uint32_t CodeSize = 0x8000;

// ---- Life ----------------------------------------------------------------------------------------------------------

// One chip has it without being asked.
static bool WantsCode() {
    const uint32_t choice = Chosen.tnlFunc || ChipModel != ModelQM6 ? Chosen.tnlFunc : 2;
    return ChipFamily == 2048 && Chosen.disableTnL && choice == 2;
}

// Null when it doesn't fit.
template <class Write> static auto WriteProcedure(uint8_t*& code, const uint8_t* end, Write write) {
    Assembler assembler(code, uint32_t(end - code));
    write(assembler);
    const auto start = assembler.Finish() ? reinterpret_cast<void (*)()>(code) : nullptr;
    code += assembler.Finish();
    return start;
}

static bool WriteCode(CodegenState& state) {
    TnlConstantPool& pool = *state.pool;
    uint8_t* code = CodeBehind(&pool, sizeof pool);
    const uint8_t* end = code + CodeSize;
    state.place = WriteProcedure(code, end, [&](Assembler& assembler) {
        EmitForEachGroup(assembler, pool, [&] { EmitPositions(assembler, pool); });
    });
    state.finish = WriteProcedure(code, end, [&](Assembler& assembler) {
        EmitForEachGroup(assembler, pool, [&] {
            EmitEyePositions(assembler, pool);
            EmitNormals(assembler, pool);
            EmitFog(assembler, pool);
            EmitTexCoords(assembler, pool);
            EmitColorMaterial(assembler, pool);
            EmitLighting(assembler, pool);
            EmitMarkFinished(assembler, pool);
        });
    });
    return state.place && state.finish && ProtectCode(&pool, sizeof pool, CodeSize);
}

void InitGeneratedCode(GLContext* context) {
    CodegenState& state = context->codegen;
    if (state.pool || !WantsCode()) {  // a make-current that failed has made it
        return;
    }
    state.pool = static_cast<TnlConstantPool*>(AllocCodePages(sizeof(TnlConstantPool), CodeSize));
    if (!state.pool) {
        return;
    }
    if (!WriteCode(state)) {
        return FreeGeneratedCode(context);
    }
    state.dirty = ~0u;
}

void FreeGeneratedCode(GLContext* context) {
    FreeCodePages(context->codegen.pool);
    context->codegen = {};
}

// ---- State ---------------------------------------------------------------------------------------------------------

// Each part of the pool follows some groups of state while vertices need it.
static void TakeUpState(GLContext* context) {
    constexpr uint32_t places = uint32_t(CodeDirtyPlaces) | DIRTY_TRANSFORM, materials = CodeDirtyMaterials,
                       colors = VertexFrontColor | VertexBackColor;
    static constexpr struct {
        uint32_t needs, groups;
        void (*takeUp)(GLContext*, TnlConstantPool&);
    } parts[] = {
        {VertexProjected, places | DIRTY_GENERIC, TakeUpPlaces},
        {VertexEyeNormal, places | DIRTY_GENERIC, TakeUpNormals},
        {colors, DIRTY_LIGHTING, TakeUpLights},
        {colors, materials | DIRTY_LIGHTING, TakeUpMaterials},
        {VertexFog, DIRTY_FOG, TakeUpFog},
        {VertexTexCoords, DIRTY_TEXTURE | DIRTY_GENERIC, TakeUpTexCoords},
    };
    CodegenState& state = context->codegen;
    const uint32_t needs = context->geometry.needs.front | context->geometry.needs.back | VertexProjected;
    for (const auto& part : parts) {
        const uint32_t needed = part.needs & needs;
        if (needed && (state.dirty & part.groups || needed & ~state.needs)) {
            part.takeUp(context, *state.pool);
        }
    }
    state.needs = needs;
    state.dirty = 0;
}

// ---- Runs ----------------------------------------------------------------------------------------------------------

static void Run(GLContext* context, void (*code)(), Vertex* first, int count) {
    if (context->codegen.dirty) {
        TakeUpState(context);
    }
    context->codegen.pool->first = first;
    context->codegen.pool->left = count;
    code();
}

uint32_t PlaceRunByCode(GLContext* context, Vertex* vertices, int count) {
    if (count == 0) {
        return 0;
    }
    TnlConstantPool& pool = *context->codegen.pool;
    pool.allOutcodes = 0;
    Run(context, context->codegen.place, vertices, count);
    return pool.allOutcodes;
}

void FinishRunByCode(GLContext* context, Vertex* vertices, int count, uint32_t needs) {
    // Some data replaces what it is made from. Vertices of a batch before may have it.
    const auto isBegun = [](const Vertex* vertex) { return vertex->flags & (VertexEyeNormal | VertexTexCoords); };
    context->codegen.pool->needs = needs;
    for (Vertex* const end = vertices + count; vertices < end;) {
        Vertex* const first = vertices;
        while (vertices < end && !isBegun(vertices)) {
            ++vertices;
        }
        if (vertices > first) {
            Run(context, context->codegen.finish, first, int(vertices - first));
        } else {
            FinishVertex(context, vertices++, needs);
        }
    }
}
