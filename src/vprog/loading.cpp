// From program text to what the interpreter runs: each variable gets its register, equal bindings share one.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "glcore/glcore.h"
#include "vprog/parser.h"

namespace {

// The different bindings met so far, in the order of their registers: the place in the array is
// the register's index. The limit must not exceed the size of the array, and overflow is the
// message for when it is reached.
struct BindingTable {
    ProgramBinding bindings[MaxProgramParams];
    int count, limit;
    const char* overflow;
};

// Where the variables of a program live.
struct Placement {
    BindingTable attribs = {{}, 0, MaxProgramAttribs, "too many vertex attributes"};
    BindingTable params = {{}, 0, MaxProgramParams, "too many program parameters"};
    ProgramCounts counts = {};
};

}  // namespace

// Gives a binding the register of an equal one, or the next free register. Arrays that are indexed by the address
// register need theirs in a row: there only constants may be equal.
static bool PlaceBinding(ProgramParser* parser, BindingTable& table, ProgramBinding* binding, bool relative) {
    // Constants of a relative array skip the search and get fresh registers, so equal ones may
    // stand side by side. Everything else looks for an equal binding first.
    if (!relative || binding->token != BIND_CONSTANT) {
        for (int i = 0; i < table.count; ++i) {
            const ProgramBinding& other = table.bindings[i];
            if (other.token == binding->token && other.selector1 == binding->selector1 &&
                other.selector2 == binding->selector2) {
                // Sharing would tear a hole into the row of a relative array, so it is an error
                // there. A plain variable just takes the index: if such an array put its second
                // binding at 1, a later variable with the same binding gets 1 as well.
                if (relative) {
                    RaiseProgramError(parser, "same state bound twice in relative addressed arrays");
                }
                binding->index = other.index;
                return !relative;
            }
        }
    }
    if (table.count == table.limit) {
        RaiseProgramError(parser, table.overflow);
        return false;
    }
    binding->index = uint8_t(table.count);
    table.bindings[table.count++] = *binding;
    return true;
}

static bool PlaceElements(ProgramParser* parser, BindingTable& table, ProgramVariable* variable) {
    // An arraySize of 0 marks a plain variable, which counts as one element.
    const int count = variable->arraySize > 0 ? variable->arraySize : 1;
    for (int i = 0; i < count; ++i) {
        if (!PlaceBinding(parser, table, &variable->elements[i], variable->relative)) {
            return false;
        }
    }
    // The first element's register is the base to which TranslateOperand adds its offset in
    // relative addressing.
    variable->binding.index = variable->elements[0].index;
    return true;
}

// The count is a reference into the placement's counts, so it serves both as the next free
// register and as the number reported to the application. These registers are not shared.
static bool PlaceRegister(ProgramParser* parser, ProgramVariable* variable, int& count, int limit,
                          const char* overflow) {
    if (count == limit) {
        RaiseProgramError(parser, overflow);
        return false;
    }
    variable->binding.index = uint8_t(count++);
    return true;
}

static bool PlaceVariable(ProgramParser* parser, Placement& placement, ProgramVariable* variable) {
    switch (variable->binding.file) {
        case PROGRAM_FILE_TEMPORARY:
            return PlaceRegister(parser, variable, placement.counts.temporaries, MaxProgramTemporaries,
                                 "too many temporaries");
        case PROGRAM_FILE_ADDRESS:
            return PlaceRegister(parser, variable, placement.counts.addressRegisters, MaxAddressRegisters,
                                 "too many address registers");
        case PROGRAM_FILE_ATTRIBUTE: return PlaceElements(parser, placement.attribs, variable);
        // Relative arrays already got their registers in the first pass of PlaceVariables.
        case PROGRAM_FILE_PARAMETER: return variable->relative || PlaceElements(parser, placement.params, variable);
        default: return true;
    }
}

static bool PlaceVariables(ProgramParser* parser, Placement& placement) {
    // Relative arrays go first, while no plain variable holds a parameter register. Otherwise a
    // variable bound to X could sit at 0, and an array of Y, X, Z would want 1, 0, 2, which is no
    // row.
    for (ProgramVariable* variable = parser->variables; variable; variable = variable->next) {
        if (variable->relative && !PlaceElements(parser, placement.params, variable)) {
            return false;
        }
    }
    for (ProgramVariable* first : {parser->variables, parser->anonymous}) {
        for (ProgramVariable* variable = first; variable; variable = variable->next) {
            // A variable with a target gets no register of its own.
            if (!variable->target && !PlaceVariable(parser, placement, variable)) {
                return false;
            }
        }
    }
    return true;
}

// ---- The executable program ----------------------------------------------------------------------------------------

static uint8_t RegisterOf(const ProgramBinding& binding) {
    // Indexed by binding.file, so the order must follow the PROGRAM_FILE constants. All files
    // share one numbering: the base of the file plus the index within it.
    static constexpr uint8_t files[] = {RegisterTemporaries, RegisterAttribs, RegisterParams, RegisterResults,
                                        RegisterAddress};
    return uint8_t(files[binding.file] + binding.index);
}

static ProgramOperand TranslateOperand(const ParsedOperand& parsed) {
    // Instructions with fewer than three sources leave the rest without a variable; those become
    // empty operands.
    if (!parsed.variable) {
        return {};
    }
    const ProgramVariable& variable = *parsed.variable;
    // A fixed index is resolved here, through the element itself, because the elements of such an
    // array may share registers and need not be in a row: with registers 4, 2, 5, index 1 means 2.
    // Relative operands keep the base and carry the index as offset, which must fit an int8_t.
    const bool element = variable.arraySize > 0 && !parsed.relative;
    ProgramOperand operand = {.reg = RegisterOf(element ? variable.elements[parsed.index] : variable.binding),
                              .form = parsed.negate || parsed.relative ? OperandForm::Unusual : OperandForm::Register,
                              .negate = parsed.negate,
                              .relative = parsed.relative,
                              .offset = int8_t(parsed.relative ? parsed.index : 0)};
    for (int i = 0; i < 4; ++i) {
        const ComponentSelector selector = operand.components[i] = parsed.components[i];
        // The form can only rise, which relies on OperandForm being ordered Register, Components,
        // Unusual. Selectors 0, 1, 2, 3 leave it at Register; 1, 1, 1, 1 raises it to Components
        // at the first, and the match at the second does not lower it again.
        operand.form = std::max(operand.form, selector > SelectW ? OperandForm::Unusual
                                              : selector != i    ? OperandForm::Components
                                                                 : OperandForm::Register);
    }
    return operand;
}

static ProgramInstruction TranslateInstruction(const ParsedInstruction& parsed) {
    ProgramInstruction instruction = {parsed.opcode, RegisterOf(parsed.destination->binding), parsed.writeMask, {}};
    for (int i = 0; i < 3; ++i) {
        instruction.sources[i] = TranslateOperand(parsed.sources[i]);
    }
    return instruction;
}

// Copies an array to the cursor in the block, and moves the cursor behind it.
template <class T> static const T* PutIntoBlock(uint8_t*& cursor, const T* from, int count) {
    T* to = reinterpret_cast<T*>(cursor);
    memcpy(to, from, size_t(count) * sizeof(T));
    cursor += size_t(count) * sizeof(T);
    return to;
}

// With one reference, the caller's; null after an error.
static LoadedProgram* TranslateProgram(ProgramParser* parser) {
    Placement placement;
    if (!PlaceVariables(parser, placement)) {
        return nullptr;
    }
    const int count = parser->instructionCount, length = int(parser->end - parser->text);
    // One block holds it all, so one free releases it. The sum must match what is put in below: 3
    // instructions, 2 attribs, 5 params and 100 bytes of text need 4 instruction slots, 7 bindings
    // and 100 bytes behind the header and constants. The text comes last, as its odd length would
    // upset the alignment of the rest.
    const size_t size = sizeof(LoadedProgram) + size_t(parser->constantCount) * sizeof(ProgramConstant) +
                        size_t(count + 1) * sizeof(ProgramInstruction) +
                        size_t(placement.attribs.count + placement.params.count) * sizeof(ProgramBinding) +
                        size_t(length);
    auto* program = static_cast<LoadedProgram*>(calloc(1, size));
    if (!program) {
        RaiseProgramOutOfMemory(parser);
        return nullptr;
    }
    auto* cursor = reinterpret_cast<uint8_t*>(program + 1);
    program->refCount = 1;
    program->constants = PutIntoBlock(cursor, parser->constants, parser->constantCount);
    // Room is set aside here and filled in place further down, since the instructions are
    // translated one by one rather than copied.
    auto* instructions = reinterpret_cast<ProgramInstruction*>(cursor);
    cursor += size_t(count + 1) * sizeof(ProgramInstruction);
    program->attribs = PutIntoBlock(cursor, placement.attribs.bindings, placement.attribs.count);
    program->params = PutIntoBlock(cursor, placement.params.bindings, placement.params.count);
    program->text = PutIntoBlock(cursor, parser->text, length);
    program->length = length;
    for (int i = 0; i < count; ++i) {
        const ProgramBinding& destination = parser->instructions[i].destination->binding;
        instructions[i] = TranslateInstruction(parser->instructions[i]);
        // One bit for each result register written, gathered from the zero that calloc left:
        // results 0 and 3 give 1 | 8 = 9. The index has to stay below 32.
        program->writtenResults |= destination.file == PROGRAM_FILE_RESULT ? 1u << destination.index : 0;
    }
    // Takes the extra slot behind the last instruction. It is not part of the count reported.
    instructions[count].opcode = OpEnd;
    program->instructions = instructions;
    program->counts = placement.counts;
    program->counts.instructions = count;
    program->attribCount = placement.attribs.count;
    program->paramCount = placement.params.count;
    program->positionInvariant = parser->positionInvariant;
    return program;
}

static void FreeVariables(ProgramVariable* variable) {
    while (variable) {
        ProgramVariable* next = variable->next;
        // A plain variable's elements point at its own binding, inside the block freed below; just
        // an array has memory of its own there.
        if (variable->elements != &variable->binding) {
            free(variable->elements);
        }
        free(variable);
        variable = next;
    }
}

void ReleaseLoadedProgram(LoadedProgram* program) {
    // The object and a context that runs the program hold separate references, and whoever drops
    // the last one frees the block. The decrement is atomic because they may be on different
    // threads.
    if (program && InterlockedDecrement(&program->refCount) == 0) {
        free(program);
    }
}

static LoadedProgram* ParseProgram(GLContext* context, const char* text, GLsizei length) {
    auto* parser = static_cast<ProgramParser*>(calloc(1, sizeof(ProgramParser)));
    if (!parser) {
        SetGLError(GL_OUT_OF_MEMORY);
        return nullptr;
    }
    parser->context = context;
    parser->text = parser->cursor = text;
    parser->end = text + length;
    // Has to be negative before parsing starts, as RaiseProgramError records an error only then.
    parser->errorPosition = -1;
    parser->errorString = "";
    // The tails start at the heads' own links, so appending to an empty list is no special case.
    parser->lastVariable = &parser->variables;
    parser->lastAnonymous = &parser->anonymous;
    LoadedProgram* program = ParseProgramText(parser) ? TranslateProgram(parser) : nullptr;
    // Copied after both steps, since TranslateProgram can fail as well. The message is kept by
    // pointer and outlives the parser, so it must be a string literal or last as long.
    context->programs.errorPosition = parser->errorPosition;
    context->programs.errorString = parser->errorString;
    FreeVariables(parser->variables);
    FreeVariables(parser->anonymous);
    free(parser);
    return program;
}

void LoadProgram(GLContext* context, ProgramObject* program, const char* text, GLsizei length) {
    LoadedProgram* next = ParseProgram(context, text, length);
    // Taken after the parse, which needs nothing from the table. It guards the swap against the
    // queries of other contexts that share these names and read loaded under the same lock.
    const NameTableLock lock(context->programs.names);
    // A failed load leaves the counts as they were, while loaded becomes null below.
    if (next) {
        program->counts = next->counts;
    }
    // Drops just the object's reference to the former program; a context that still runs it keeps
    // it alive.
    ReleaseLoadedProgram(std::exchange(program->loaded, next));
}
