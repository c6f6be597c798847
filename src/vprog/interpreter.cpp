// Runs the current vertex program, one vertex at a time, with all four components at once.
#include <algorithm>
#include <array>

#include "glcore/glcore.h"
#include "vprog/program.h"
#include "vprog/vprog.h"

#pragma GCC diagnostic ignored "-Wpsabi"  // no other file takes these types

namespace {

using Value = float __attribute__((vector_size(16)));
// What takes more than one step is computed in double precision and rounded at its end.
using Wide = double __attribute__((vector_size(32)));
using Bits = int32_t __attribute__((vector_size(16)));

constexpr Value Zero = {}, One = {1, 1, 1, 1};
// Turns natural functions into base 2: exp(x * Ln2) is 2 to the power x, and log(x) / Ln2 is the
// logarithm to base 2.
constexpr double Ln2 = 0.693147180559945309417;

// The components that a write mask lets through.
constexpr auto WriteMasks = [] {
    // Runs over 16 masks of four components. A set bit becomes -1, which is all ones, so Store can
    // use a row as a bit mask. Mask 5 gives -1, 0, -1, 0.
    std::array<std::array<int32_t, 4>, 16> masks = {};
    for (int i = 0; i < 64; ++i) {
        masks[i / 4][i % 4] = -(i / 4 >> i % 4 & 1);
    }
    return masks;
}();

// Rounds once and repeats the result, because a scalar result goes to all four components and the
// write mask picks among them.
Value All(double value) {
    const auto rounded = float(value);
    return Value{rounded, rounded, rounded, rounded};
}

Value Floor(Value a) {
    return Value{std::floor(a[0]), std::floor(a[1]), std::floor(a[2]), std::floor(a[3])};
}

// Takes the diffuse term from x, the base of the specular term from y and its exponent from w; z
// isn't used. (0.5, 0.5, 0, 2) gives (1, 0.5, 0.25, 1).
Value Light(Value t) {
    const double power = std::min(std::max(double(t[3]), -128.0), 128.0);
    const double diffuse = t[0] < 0 ? 0 : t[0], angle = t[1] < 0 ? 0 : t[1];
    // A base of zero is handled apart: its logarithm is minus infinity, and times an exponent of 0
    // that would be NaN instead of the 1 wanted here.
    const double specular = diffuse == 0 ? 0 : angle == 0 ? power == 0 : std::exp(power * std::log(angle));
    return Value{1, float(diffuse), float(specular), 1};
}

}  // namespace

// What lies outside the parameters reads as zero.
static int RelativeRegister(const ProgramOperand& operand, const float (*registers)[4]) {
    const double address = registers[RegisterAddress][0];
    // Added in 64 bits, so that an address near the limits of int32_t can't overflow. A register
    // of RegisterParams + 5 with offset -2 and address 3 gives RegisterParams + 6.
    const int64_t place = int64_t(operand.reg) + operand.offset + Truncate<int32_t>(address);
    // Comparing the address with itself is false only for NaN, which therefore reads as zero too.
    return address == address && place >= RegisterParams && place < RegisterResults ? int(place) : int(RegisterZero);
}

// Depends on the order of the enumeration: the plain components are 0 to 3, the negated ones
// follow each other in the same order, and SelectMinusOne comes after them.
static float SelectComponent(const float value[4], ComponentSelector selector) {
    return selector <= SelectW        ? value[selector]
           : selector == SelectZero   ? 0
           : selector == SelectOne    ? 1
           : selector <= SelectMinusW ? -value[selector - SelectMinusX]
                                      : -1;
}

// Handles relative addressing, negation and the selectors beyond the four plain ones. Negation
// applies to what was selected, so a negated selector in a negated operand gives the plain value.
// It is kept out of line so that Fetch stays small where it is inlined.
[[gnu::noinline]] static Value FetchUnusual(const ProgramOperand& operand, const float (*registers)[4]) {
    const float* value = registers[operand.relative ? RelativeRegister(operand, registers) : operand.reg];
    const ComponentSelector* from = operand.components;
    const Value selected = {SelectComponent(value, from[0]), SelectComponent(value, from[1]),
                            SelectComponent(value, from[2]), SelectComponent(value, from[3])};
    return operand.negate ? -selected : selected;
}

// The first two forms ignore negate, relative and the special selectors, so an operand that uses
// one of these must have another form. Register also ignores the components and loads them in
// their stored order.
[[gnu::always_inline]] static inline Value Fetch(const ProgramOperand& operand, const float (*registers)[4]) {
    const float* value = registers[operand.reg];
    const ComponentSelector* from = operand.components;
    return operand.form == OperandForm::Register ? Load<Value>(value)
           : operand.form == OperandForm::Components
               ? Value{value[from[0]], value[from[1]], value[from[2]], value[from[3]]}
               : FetchUnusual(operand, registers);
}

// Merges bit patterns, not numbers, so the components kept don't change at all. With mask 5, x and
// z come from the result while y and w stay.
static void Store(const ProgramInstruction& instruction, float (*registers)[4], Value result) {
    float* to = registers[instruction.reg];
    const auto mask = Load<Bits>(&WriteMasks[instruction.writeMask]);
    const auto merged = (Bits(result) & mask) | (Load<Bits>(to) & ~mask);
    memcpy(to, &merged, sizeof merged);
}

static Value Execute(const ProgramInstruction& instruction, const float (*registers)[4]) {
    const ProgramOperand* sources = instruction.sources;
    const Value a = Fetch(sources[0], registers);
    // A second source is fetched only by the opcodes that call this, so the others never look at
    // an operand they don't have.
    const auto b = [&] { return Fetch(sources[1], registers); };
    const auto widen = [](Value value) __attribute__((always_inline)) {
        return __builtin_convertvector(value, Wide);
    };
    switch (instruction.opcode) {
        case OpAbs: return Value(Bits(a) & 0x7FFFFFFF);
        case OpAdd: return a + b();
        // Rounds down, not toward zero: -1.5 becomes -2. The address stays a float holding a whole
        // number until RelativeRegister converts it.
        case OpArl: return All(std::floor(a[0]));
        case OpDp3: {
            const Wide products = widen(a) * widen(b());
            return All(products[0] + products[1] + products[2]);
        }
        case OpDp4: {
            const Wide products = widen(a) * widen(b());
            return All(products[0] + products[1] + products[2] + products[3]);
        }
        case OpDph: {
            const Value other = b();
            const Wide products = widen(a) * widen(other);
            // The w of the first source counts as 1, so the second source's w is added as it is
            // and the fourth product is ignored.
            return All(products[0] + products[1] + products[2] + other[3]);
        }
        case OpDst: {
            const Value other = b();
            return Value{1, a[1] * other[1], a[2], other[3]};
        }
        case OpEx2: return All(std::exp(a[0] * Ln2));
        // Gives the power of the whole part, the fraction and the full power: 3.5 yields 8, 0.5
        // and about 11.31.
        case OpExp: {
            const double x = a[0], whole = std::floor(x);
            return Value{float(std::exp(whole * Ln2)), float(x - whole), float(std::exp(x * Ln2)), 1};
        }
        case OpFlr: return Floor(a);
        case OpFrc: return a - Floor(a);
        case OpLg2: return All(std::log(double(a[0])) / Ln2);
        case OpLit: return Light(a);
        // Splits the magnitude into exponent and mantissa: 12 yields 3, then 12 / 8 = 1.5, then
        // about 3.585 for the full logarithm.
        case OpLog: {
            const double value = std::fabs(a[0]), whole = std::floor(std::log2(value));
            return Value{float(whole), float(value / std::exp(whole * Ln2)), float(std::log(value) / Ln2), 1};
        }
        // Product and sum are both made in double precision, so the result is rounded to float
        // once.
        case OpMad: return __builtin_convertvector(widen(a) * widen(b()) + widen(Fetch(sources[2], registers)), Value);
        // A comparison with NaN is false, so MAX then gives its second source and MIN its first.
        case OpMax: {
            const Value other = b();
            return a > other ? a : other;
        }
        case OpMin: {
            const Value other = b();
            return a > other ? other : a;
        }
        case OpMul: return a * b();
        // Both sources are scalars repeated in all components, so the first one is enough. A
        // negative base gives NaN, as it has no real logarithm.
        case OpPow: return All(std::exp(b()[0] * std::log(double(a[0]))));
        case OpRcp: return All(1 / double(a[0]));
        case OpRsq: return All(1 / std::sqrt(std::fabs(double(a[0]))));
        // SGE is tested as the opposite of SLT, so with a NaN it gives 1 where SLT gives 0.
        case OpSge: return a < b() ? Zero : One;
        case OpSlt: return a < b() ? One : Zero;
        case OpSub: return a - b();
        // (1, 0, 0) and (0, 1, 0) give (0, 0, 1). The w returned is only a filler, since
        // ParseInstruction takes w out of the write mask.
        case OpXpd: {
            const Wide x = widen(a), y = widen(b());
            return Value{float(x[1] * y[2] - x[2] * y[1]), float(x[2] * y[0] - x[0] * y[2]),
                         float(x[0] * y[1] - x[1] * y[0]), 0};
        }
        default: return a;  // MOV, and SWZ, which is all in its operand
    }
}

// There are no jumps, and OpEnd is the only thing that stops the loop, so each program must end
// with it. Execute has read all its sources before Store writes, so an instruction may overwrite
// its own source.
static void RunProgram(const ProgramInstruction* instruction, float (*registers)[4]) {
    for (; instruction->opcode != OpEnd; ++instruction) {
        Store(*instruction, registers, Execute(*instruction, registers));
    }
}

// ---- Results -------------------------------------------------------------------------------------------------------

// A NaN passes.
static void StoreColor(const GLContext* context, float to[4], const float from[4]) {
    // The scale is also the upper limit, so this clamps the color to the range 0 to 1 after
    // scaling: with a scale of 255, 0.5 gives 127.5 and 2 gives 255.
    const auto scale = Load<Value>(context->colorScales.scale);
    const Value color = Load<Value>(from) * scale, clamped = color < Zero ? Zero : color > scale ? scale : color;
    memcpy(to, &clamped, sizeof clamped);
}

static void StoreResults(GLContext* context, const LoadedProgram& program, Vertex* vertex) {
    const float(*results)[4] = context->programs.registers + RegisterResults;
    // Secondary color and fog keep what the vertex already had if the program doesn't write them.
    // Texture coordinates, primary color and point size are taken from their registers either way.
    auto isWritten = [&program](int result) { return program.writtenResults >> result & 1; };
    for (int unit = 0; unit < context->textureUnits; ++unit) {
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
    // With a position-invariant program, the clip position already in the vertex is left in place.
    if (!program.positionInvariant) {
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
    // The order matters: the attributes must be in the registers before the program reads them,
    // and the results are taken from the same registers afterwards. These belong to the context,
    // so one context can run only one vertex at a time.
    RefreshProgramAttribs(context, *program, *vertex);
    RunProgram(program->instructions, context->programs.registers);
    StoreResults(context, *program, vertex);
}
