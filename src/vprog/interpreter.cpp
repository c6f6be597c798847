// Runs the current vertex program, one vertex at a time.
#include <algorithm>

#include "glcore/glcore.h"
#include "vprog/program.h"
#include "vprog/vprog.h"

namespace {

// Sums and products are computed in double precision and rounded when they are stored.
struct Value {
    double x, y, z, w;

    explicit Value(double all) : x(all), y(all), z(all), w(all) {}
    Value(double x, double y, double z, double w) : x(x), y(y), z(z), w(w) {}
};

template <class Function> Value Each(const Value& a, Function function) {
    return {function(a.x), function(a.y), function(a.z), function(a.w)};
}
template <class Function> Value Each(const Value& a, const Value& b, Function function) {
    return {function(a.x, b.x), function(a.y, b.y), function(a.z, b.z), function(a.w, b.w)};
}

double Dot3(const Value& a, const Value& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

Value Light(Value t) {
    t.w = std::min(std::max(t.w, -128.0), 128.0);
    t.x = t.x < 0 ? 0 : t.x;
    t.y = t.y < 0 ? 0 : t.y;
    const double specular = t.x == 0 ? 0 : t.y == 0 ? t.w == 0 : float(std::exp(t.w * std::log(t.y)));
    return {1, t.x, specular, 1};
}

constexpr double Ln2 = 0.693147180559945309417;

}  // namespace

// What lies outside the parameters reads as zero.
static int RelativeRegister(const ProgramOperand& operand, const float (*registers)[4]) {
    const double address = registers[RegisterAddress][0];
    const int64_t place = int64_t(operand.reg) + operand.offset + Truncate<int32_t>(address);
    return address == address && place >= RegisterParams && place < RegisterResults ? int(place) : int(RegisterZero);
}

static float SelectComponent(const float value[4], ComponentSelector selector) {
    return selector <= SelectW        ? value[selector]
           : selector == SelectZero   ? 0
           : selector == SelectOne    ? 1
           : selector <= SelectMinusW ? -value[selector - SelectMinusX]
                                      : -1;
}

[[gnu::noinline]] static Value FetchUnusual(const ProgramOperand& operand, const float (*registers)[4]) {
    const float* value = registers[operand.relative ? RelativeRegister(operand, registers) : operand.reg];
    const ComponentSelector* from = operand.components;
    const double sign = operand.negate ? -1 : 1;
    return {SelectComponent(value, from[0]) * sign, SelectComponent(value, from[1]) * sign,
            SelectComponent(value, from[2]) * sign, SelectComponent(value, from[3]) * sign};
}

// Inline, so that an instruction reads only the components that it uses.
[[gnu::always_inline]] static inline Value Fetch(const ProgramOperand& operand, const float (*registers)[4]) {
    if (operand.unusual) {
        return FetchUnusual(operand, registers);
    }
    const float* value = registers[operand.reg];
    const ComponentSelector* from = operand.components;
    return {value[from[0]], value[from[1]], value[from[2]], value[from[3]]};
}

static void Store(const ProgramInstruction& instruction, float (*registers)[4], const Value& result) {
    float* to = registers[instruction.reg];
    const int mask = instruction.writeMask;
    if (mask & 1) {
        to[0] = float(result.x);
    }
    if (mask & 2) {
        to[1] = float(result.y);
    }
    if (mask & 4) {
        to[2] = float(result.z);
    }
    if (mask & 8) {
        to[3] = float(result.w);
    }
}

static Value Execute(const ProgramInstruction& instruction, const float (*registers)[4]) {
    const ProgramOperand* sources = instruction.sources;
    const Value a = Fetch(sources[0], registers);
    auto b = [&] { return Fetch(sources[1], registers); };
    switch (instruction.opcode) {
        case OpAbs: return Each(a, [](double x) { return std::fabs(x); });
        case OpAdd: return Each(a, b(), [](double x, double y) { return x + y; });
        case OpArl: return Value(std::floor(a.x));
        case OpDp3: return Value(Dot3(a, b()));
        case OpDp4: {
            const Value other = b();
            return Value(Dot3(a, other) + a.w * other.w);
        }
        case OpDph: {
            const Value other = b();
            return Value(Dot3(a, other) + other.w);
        }
        case OpDst: {
            const Value other = b();
            return {1, a.y * other.y, a.z, other.w};
        }
        case OpEx2: return Value(std::exp(a.x * Ln2));
        case OpExp: {
            const double whole = std::floor(a.x);
            return {std::exp(whole * Ln2), a.x - whole, std::exp(a.x * Ln2), 1};
        }
        case OpFlr: return Each(a, [](double x) { return std::floor(x); });
        case OpFrc: return Each(a, [](double x) { return x - std::floor(x); });
        case OpLg2: return Value(std::log(a.x) / Ln2);
        case OpLit: return Light(a);
        case OpLog: {
            const double value = std::fabs(a.x), whole = std::floor(std::log2(value));
            return {whole, value / std::exp(whole * Ln2), std::log(value) / Ln2, 1};
        }
        case OpMad: {
            const Value product = Each(a, b(), [](double x, double y) { return x * y; });
            return Each(product, Fetch(sources[2], registers), [](double x, double y) { return x + y; });
        }
        case OpMax: return Each(a, b(), [](double x, double y) { return x > y ? x : y; });
        case OpMin: return Each(a, b(), [](double x, double y) { return x > y ? y : x; });
        case OpMul: return Each(a, b(), [](double x, double y) { return x * y; });
        case OpPow: return Value(std::exp(b().x * std::log(a.x)));
        case OpRcp: return Value(1 / a.x);
        case OpRsq: return Value(1 / std::sqrt(std::fabs(a.x)));
        case OpSge: return Each(a, b(), [](double x, double y) { return x < y ? 0.0 : 1.0; });
        case OpSlt: return Each(a, b(), [](double x, double y) { return x < y ? 1.0 : 0.0; });
        case OpSub: return Each(a, b(), [](double x, double y) { return x - y; });
        case OpXpd: {
            const Value other = b();
            return {a.y * other.z - a.z * other.y, a.z * other.x - a.x * other.z, a.x * other.y - a.y * other.x, 0};
        }
        default: return a;  // MOV, and SWZ, which is all in its operand
    }
}

static void RunProgram(const ProgramInstruction* instruction, float (*registers)[4]) {
    for (; instruction->opcode != OpEnd; ++instruction) {
        Store(*instruction, registers, Execute(*instruction, registers));
    }
}

// ---- Results -------------------------------------------------------------------------------------------------------

// A NaN passes.
static void StoreColor(const GLContext* context, float to[4], const float from[4]) {
    for (int i = 0; i < 4; ++i) {
        const float scale = context->colorScales.scale[i], value = from[i] * scale;
        to[i] = value < 0 ? 0 : value > scale ? scale : value;
    }
}

static void StoreResults(GLContext* context, const LoadedProgram& program, Vertex* vertex) {
    const float(*results)[4] = context->programs.registers + RegisterResults;
    auto isWritten = [&program](int result) { return program.writtenResults >> result & 1; };
    for (int unit = 0; unit < context->limits.textureUnits; ++unit) {
        memcpy(vertex->texCoord[unit], results[ResultTexCoord + unit], sizeof vertex->texCoord[unit]);
    }
    StoreColor(context, *vertex->colors, results[ResultColor]);
    if (isWritten(ResultSecondary)) {
        StoreColor(context, vertex->colors[2], results[ResultSecondary]);
    }
    if (context->state.enable.bits & EnableProgramTwoSide) {
        StoreColor(context, vertex->backColor, results[ResultBackColor]);
        StoreColor(context, vertex->backSecondary, results[ResultBackSecondary]);
    }
    if (isWritten(ResultFogCoord)) {
        vertex->fogCoord = results[ResultFogCoord][0];
    }
    const float* sizes = context->limits.pointSizeRange;
    vertex->pointSize = std::clamp(results[ResultPointSize][0], sizes[0], sizes[1]);
    if (program.positionInvariant) {
        const Matrix& combined = context->matrices.modelView.top->combined;
        combined.transform4(vertex->clip, vertex->object, &combined);
    } else {
        memcpy(vertex->clip, results[ResultPosition], sizeof vertex->clip);
    }
}

void RunVertexProgram(GLContext* context, Vertex* vertex) {
    const LoadedProgram* program = context->programs.running;
    if (!program) {  // outside of every clip plane: the vertex draws nothing
        SetGLError(GL_INVALID_OPERATION);
        constexpr float outside[4] = {2, 2, 2, 1};
        memcpy(vertex->clip, outside, sizeof outside);
        return;
    }
    RefreshProgramAttribs(context, *program, *vertex);
    RunProgram(program->instructions, context->programs.registers);
    StoreResults(context, *program, vertex);
}
