// The way into generated code: writes it, keeps its pool up to date, and hands it runs of vertices.
#include "codegen/blocks.h"
#include "codegen/code_pages.h"
#include "codegen/codegen.h"
#include "device/device.h"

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
    return state.place && ProtectCode(&pool, sizeof pool, CodeSize);
}

void InitGeneratedCode(GLContext* context) {
    CodegenState& state = context->codegen;
    if (!WantsCode()) {
        return;
    }
    state.pool = static_cast<TnlConstantPool*>(AllocCodePages(sizeof(TnlConstantPool), CodeSize));
    if (!state.pool) {
        return;
    }
    if (!WriteCode(state)) {
        return FreeGeneratedCode(context);
    }
    state.pool->object[3] = Splat(1);
    state.dirty = ~0u;
}

void FreeGeneratedCode(GLContext* context) {
    FreeCodePages(context->codegen.pool);
    context->codegen = {};
}

// ---- State ---------------------------------------------------------------------------------------------------------

static void TakeMatrix(Lanes (&to)[4][4], const Matrix& matrix) {
    for (int i = 0; i < 16; ++i) {
        to[i % 4][i / 4] = Splat(matrix.m[i]);
    }
}

static void TakeUpPlaces(const GLContext* context, TnlConstantPool& pool) {
    const MatrixStackEntry* top = context->matrices.modelView.top;
    TakeMatrix(pool.combined, top->combined);
    TakeMatrix(pool.modelView, top->matrix);
    for (int axis = 0; axis < 3; ++axis) {
        pool.windowScale[axis] = Splat(context->window.scale[axis]);
        pool.windowCenter[axis] = Splat(context->window.center[axis]);
    }
    pool.clipPlanesOn = context->state.enable.clipPlanes;
    for (int i = 0; i < MaxClipPlanes; ++i) {
        for (int j = 0; j < 4; ++j) {
            pool.clipPlanes[i][j] = Splat(context->state.transform.clipPlanes[i][j]);
        }
    }
}

// Each part of the pool follows some groups of state.
static void TakeUpState(GLContext* context) {
    CodegenState& state = context->codegen;
    TnlConstantPool& pool = *state.pool;
    const uint32_t dirty = state.dirty;
    if (dirty & (uint32_t{CodeDirtyPlaces} | DIRTY_GENERIC)) {
        TakeUpPlaces(context, pool);
    }
    state.dirty = 0;
}

// ---- Runs ----------------------------------------------------------------------------------------------------------

uint32_t PlaceRunByCode(GLContext* context, Vertex* vertices, int count) {
    const CodegenState& state = context->codegen;
    if (state.dirty) {
        TakeUpState(context);
    }
    TnlConstantPool& pool = *state.pool;
    pool.allOutcodes = 0;
    if (count > 0) {
        pool.first = vertices;
        pool.left = count;
        state.place();
    }
    return pool.allOutcodes;
}
