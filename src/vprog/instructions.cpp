// The instructions of a program and their operands.
#include <algorithm>
#include <utility>

#include "vprog/parser.h"

// ---- Components ----------------------------------------------------------------------------------------------------

// The place of a letter in "xyzw"; any other letter is an error.
static int ComponentOf(ProgramParser* parser, char letter) {
    const size_t place = std::string_view("xyzw").find(letter);
    if (place == std::string_view::npos) {
        RaiseProgramError(parser, "invalid component");
        return 0;
    }
    return int(place);
}

// Both limits are inclusive. Numbers and punctuation fail whatever their length, so after a
// success the text holds at least as many letters as asked for.
static bool IsWordOfLength(const ProgramParser* parser, size_t least, size_t most) {
    const ProgramToken& token = parser->token;
    return token.type == TOKEN_IDENTIFIER && token.text.size() >= least && token.text.size() <= most;
}

// Bit 0 stands for x and bit 3 for w, and a missing suffix means all four. ".xz" gives 1 | 4 = 5.
static uint8_t ReadWriteMask(ProgramParser* parser) {
    if (!SkipToken(parser, TOKEN_DOT)) {
        return 15;
    }
    if (!IsWordOfLength(parser, 1, 4)) {
        RaiseProgramError(parser, "invalid writemask");
        return 15;
    }
    uint8_t mask = 0;
    for (const char letter : std::string_view(parser->token.text)) {
        const auto bit = uint8_t(1 << ComponentOf(parser, letter));
        // Letters must come in the order of xyzw without repeats. A bit above the whole mask is
        // higher than each bit already in it, so this one comparison finds both mistakes: ".zx"
        // fails as 1 <= 4 and ".xx" as 1 <= 1.
        if (bit <= mask) {
            RaiseProgramError(parser, "invalid writemask order");
        }
        mask |= bit;
    }
    NextProgramToken(parser);
    return mask;
}

// Takes one letter or four. Without a suffix the operand keeps the order x, y, z, w that
// ReadSource has put there.
static void ReadSwizzle(ProgramParser* parser, ParsedOperand* operand) {
    if (!SkipToken(parser, TOKEN_DOT)) {
        return;
    }
    const std::string_view letters = parser->token.text;
    if (!IsWordOfLength(parser, 1, 4) || letters.size() == 2 || letters.size() == 3) {
        return RaiseProgramError(parser, "invalid swizzle suffix");
    }
    for (size_t i = 0; i < 4; ++i) {
        // The remainder repeats a single letter, so ".y" becomes y, y, y, y, while four letters
        // are taken one by one.
        operand->components[i] = ComponentSelector(ComponentOf(parser, letters[i % letters.size()]));
    }
    NextProgramToken(parser);
}

// The suffix is required here. Its letter fills all four selectors, so whichever component an
// instruction reads holds the scalar.
static void ReadScalarComponent(ProgramParser* parser, ParsedOperand* operand) {
    ExpectProgramToken(parser, TOKEN_DOT);
    if (!IsWordOfLength(parser, 1, 1)) {
        return RaiseProgramError(parser, "invalid component");
    }
    std::fill_n(operand->components, 4, ComponentSelector(ComponentOf(parser, parser->token.text[0])));
    NextProgramToken(parser);
}

// Reads one of the four selectors of an extended swizzle: 0, 1 or a letter, with an optional sign.
static ComponentSelector ReadExtendedSelector(ProgramParser* parser) {
    const bool minus = SkipToken(parser, TOKEN_MINUS);
    if (!minus) {
        SkipToken(parser, TOKEN_PLUS);
    }
    const ProgramToken token = parser->token;
    int selector = 0;
    if (token.type == TOKEN_INTEGER && token.value <= 1) {
        // The sign of a zero is dropped, since there is one selector for zero.
        selector = token.value == 0 ? SelectZero : minus ? SelectMinusOne : SelectOne;
    } else if (IsWordOfLength(parser, 1, SIZE_MAX)) {
        if (token.text.size() > 1) {
            RaiseProgramError(parser, "invalid component");
            return SelectX;
        }
        // Relies on the negated selectors standing in the same order as the plain ones: "-z" gives
        // 2 + SelectMinusX.
        selector = ComponentOf(parser, token.text[0]) + (minus ? SelectMinusX : SelectX);
    } else {
        RaiseProgramError(parser, "invalid extended swizzle selector");
    }
    NextProgramToken(parser);
    return ComponentSelector(selector);
}

// ---- Registers -----------------------------------------------------------------------------------------------------

// The variable of a name, with the errors of an unknown one and of one that lives elsewhere.
static ProgramVariable* ReadVariable(ProgramParser* parser, std::initializer_list<ProgramFile> files,
                                     const char* wrongFile) {
    ProgramVariable* variable = LookupProgramVariable(parser);
    if (!variable) {
        RaiseProgramError(parser, "undefined variable");
        return nullptr;
    }
    if (std::find(files.begin(), files.end(), variable->binding.file) == files.end()) {
        RaiseProgramError(parser, wrongFile);
        return nullptr;
    }
    // The parser goes on only after both checks, so on an error the current token is still the
    // name in question. The returned variable is the target if the name was an alias.
    NextProgramToken(parser);
    return variable;
}

// The x component is the only one accepted. The variable isn't returned, so callers that need it
// must look it up before this call.
static void ReadAddressRegister(ProgramParser* parser, const char* wrongComponent) {
    ReadVariable(parser, {PROGRAM_FILE_ADDRESS}, "invalid address register type");
    ExpectProgramToken(parser, TOKEN_DOT);
    if (parser->token.type != TOKEN_IDENTIFIER || parser->token.text != "x") {
        return RaiseProgramError(parser, wrongComponent);
    }
    NextProgramToken(parser);
}

static void ReadDestination(ProgramParser* parser, ParsedInstruction* instruction) {
    if (parser->token.type != TOKEN_IDENTIFIER) {
        return RaiseProgramError(parser, "invalid destination register");
    }
    if (IsKeyword(parser, KEY_RESULT)) {
        // A result named in place gets a variable of its own, so that later code finds the
        // destination in the same form as a declared one.
        instruction->destination = CreateAnonymousVariable(parser);
        if (instruction->destination) {
            ParseResultBinding(parser, &instruction->destination->binding);
        }
    } else {
        instruction->destination =
            ReadVariable(parser, {PROGRAM_FILE_TEMPORARY, PROGRAM_FILE_RESULT}, "invalid destination register type");
    }
    instruction->writeMask = ReadWriteMask(parser);
}

// A constant index is held against the size of the array. With an address register, the index is
// only a signed offset to be added when the program runs, so the array size can't be checked here.
static void ReadArrayIndex(ProgramParser* parser, ParsedOperand* operand) {
    ProgramVariable* array = operand->variable;
    ExpectProgramToken(parser, TOKEN_LBRACKET);
    if (parser->token.type == TOKEN_INTEGER) {
        operand->index = ReadProgramIndex(parser, array->arraySize, "invalid array index");
    } else {
        ReadAddressRegister(parser, "invalid address component");
        // Both the operand and the array are marked, as the array is now used with an index known
        // only when the program runs.
        operand->relative = array->relative = true;
        if (SkipToken(parser, TOKEN_PLUS)) {
            operand->index = ReadProgramIndex(parser, 64, "invalid relative offset");
        } else if (SkipToken(parser, TOKEN_MINUS)) {
            // The limit is one higher than for plus, as ARB_vertex_program allows offsets from -64
            // to 63.
            operand->index = -ReadProgramIndex(parser, 65, "invalid relative offset");
        }
    }
    ExpectProgramToken(parser, TOKEN_RBRACKET);
}

static void ReadSourceRegister(ProgramParser* parser, ParsedOperand* operand) {
    const ProgramToken& token = parser->token;
    const bool isNumber = token.type == TOKEN_INTEGER || token.type == TOKEN_FLOAT || token.type == TOKEN_LBRACE;
    if (!isNumber && token.type != TOKEN_IDENTIFIER) {
        return RaiseProgramError(parser, "invalid source register");
    }
    const bool isAttrib = IsKeyword(parser, KEY_VERTEX);
    // Literals and the vertex, program and state bindings can stand in an instruction without a
    // declaration. Each use gets an anonymous variable to carry its binding.
    if (isNumber || isAttrib || IsKeyword(parser, KEY_PROGRAM) || IsKeyword(parser, KEY_STATE)) {
        operand->variable = CreateAnonymousVariable(parser);
        if (operand->variable) {
            isAttrib ? ParseVertexAttribBinding(parser, &operand->variable->binding)
                     : ParseParameterBinding(parser, operand->variable, false);
        }
        return;
    }
    operand->variable = ReadVariable(parser, {PROGRAM_FILE_TEMPORARY, PROGRAM_FILE_ATTRIBUTE, PROGRAM_FILE_PARAMETER},
                                     "invalid source register type");
    // Inline operands have returned by now, so only a declared array takes an index.
    if (operand->variable && operand->variable->arraySize > 0) {
        ReadArrayIndex(parser, operand);
    }
}

// ---- Statements ----------------------------------------------------------------------------------------------------

enum class SourceForm { Vector, Scalar, Extended };

static void ReadSource(ProgramParser* parser, ParsedOperand* operand, SourceForm form) {
    ExpectProgramToken(parser, TOKEN_COMMA);
    // The sign is taken before the register, so "-2.0" arrives as the constant 2.0 with negate
    // set.
    operand->negate = SkipToken(parser, TOKEN_MINUS);
    if (!operand->negate) {
        SkipToken(parser, TOKEN_PLUS);
    }
    // Must come before the suffix is read, because ReadSwizzle writes nothing when there is none.
    for (int i = 0; i < 4; ++i) {
        operand->components[i] = ComponentSelector(i);
    }
    ReadSourceRegister(parser, operand);
    if (form == SourceForm::Vector) {
        return ReadSwizzle(parser, operand);
    }
    if (form == SourceForm::Scalar) {
        return ReadScalarComponent(parser, operand);
    }
    // The extended form has no dot: its four selectors follow the register, each after a comma.
    for (ComponentSelector& component : operand->components) {
        ExpectProgramToken(parser, TOKEN_COMMA);
        component = ReadExtendedSelector(parser);
    }
}

void ParseInstruction(ProgramParser* parser, ParsedInstruction* instruction) {
    const ProgramToken keyword = parser->token;
    *instruction = {.opcode = ProgramOpcode(keyword.value)};
    NextProgramToken(parser);
    if (keyword.type == TOKEN_ARL) {
        // Looked up before the register is read, since ReadAddressRegister moves past the name and
        // returns nothing. Its x is the sole component written, hence the mask of 1.
        instruction->destination = LookupProgramVariable(parser);
        ReadAddressRegister(parser, "invalid address writemask");
        instruction->writeMask = 1;
    } else {
        ReadDestination(parser, instruction);
    }
    // The token type alone decides how many sources follow and how their components are written.
    // The default covers operations with one vector source.
    const auto [count, form] = [&]() -> std::pair<int, SourceForm> {
        switch (keyword.type) {
            case TOKEN_SCALAR_OP:
            case TOKEN_ARL: return {1, SourceForm::Scalar};
            case TOKEN_BINARY_SCALAR_OP: return {2, SourceForm::Scalar};
            case TOKEN_BINARY_OP: return {2, SourceForm::Vector};
            case TOKEN_TRINARY_OP: return {3, SourceForm::Vector};
            case TOKEN_SWZ: return {1, SourceForm::Extended};
            default: return {1, SourceForm::Vector};
        }
    }();
    for (int i = 0; i < count; ++i) {
        ReadSource(parser, &instruction->sources[i], form);
    }
    // A cross product has no w, so XPD leaves that of its destination alone: a full mask of 15
    // becomes 7.
    if (instruction->opcode == OpXpd) {
        instruction->writeMask &= 7;
    }
}
