// The variables of a program and the statements that declare them.
#include <cstdlib>

#include "vprog/parser.h"

// ---- Variables -----------------------------------------------------------------------------------------------------

static ProgramVariable*& HashSlot(ProgramParser* parser, std::string_view name) {
    // Unsigned arithmetic wraps, so a name of any length is fine, and the cast to uint8_t keeps
    // bytes above 127 from counting as negative. The upper half is folded in so that high bits
    // also affect the slot. "ab" gives 97 * 31 + 98 = 3105. The slot is returned by reference
    // because AppendNamedVariable replaces the head of its chain.
    uint32_t hash = 0;
    for (const char c : name) {
        hash = hash * 31 + uint8_t(c);
    }
    return parser->byHash[(hash ^ hash >> 16) % ProgramParser::HashSize];
}

// Walks the chain of names that share a slot and ends at null for an unknown one. An alias is
// returned as itself here; LookupProgramVariable is what follows it to its target.
static ProgramVariable* FindVariable(ProgramParser* parser, std::string_view name) {
    ProgramVariable* variable = HashSlot(parser, name);
    while (variable && variable->name != name) {
        variable = variable->nextOfHash;
    }
    return variable;
}

// Adds to the end of a list in constant time: last points at the null link that the new variable
// fills, and then moves on to that variable's own next. Being a reference, it updates the parser's
// field. When memory runs out, the list is left as it was.
static ProgramVariable* AppendVariable(ProgramParser* parser, ProgramVariable**& last) {
    auto* variable = static_cast<ProgramVariable*>(calloc(1, sizeof(ProgramVariable)));
    if (!variable) {
        RaiseProgramOutOfMemory(parser);
        return nullptr;
    }
    variable->binding = {};
    // A variable that is no array is its own single element, so elements can be read for both
    // kinds.
    variable->elements = &variable->binding;
    *last = variable;
    last = &variable->next;
    return variable;
}

// Doesn't look for duplicates, so callers must call FindVariable first. The new variable becomes
// the head of its hash chain.
static ProgramVariable* AppendNamedVariable(ProgramParser* parser, std::string_view name) {
    ProgramVariable* variable = AppendVariable(parser, parser->lastVariable);
    if (variable) {
        ProgramVariable*& slot = HashSlot(parser, name);
        variable->name = name;
        variable->nextOfHash = slot;
        slot = variable;
    }
    return variable;
}

// The variable has no name and enters no hash chain, so no lookup by name can find it. It serves
// operands that are written out in place.
ProgramVariable* CreateAnonymousVariable(ProgramParser* parser) {
    return AppendVariable(parser, parser->lastAnonymous);
}

static bool IsName(ProgramParser* parser) {
    if (parser->token.type != TOKEN_IDENTIFIER) {
        RaiseProgramError(parser, "invalid variable name");
        return false;
    }
    return true;
}

ProgramVariable* LookupProgramVariable(ProgramParser* parser) {
    ProgramVariable* variable = IsName(parser) ? FindVariable(parser, parser->token.text) : nullptr;
    // One step is enough: DeclareAlias resolves its target through this function, so a target is
    // never an alias itself. After "a" is declared, b = a and then c = b leave both b and c
    // pointing at a.
    return variable && variable->target ? variable->target : variable;
}

// Hands out the place for one more binding, cleared. An array gives its elements in order and
// counts them; a plain variable gives the same place each time. When an array is full, the error
// is raised and its own binding is returned, so the caller can still write through the pointer.
ProgramBinding* NextBindingSlot(ProgramParser* parser, ProgramVariable* variable) {
    ProgramBinding* slot = &variable->binding;
    if (variable->arraySize > 0) {
        if (variable->count < variable->arraySize) {
            slot = &variable->elements[variable->count++];
        } else {
            RaiseProgramError(parser, "too many array initializers");
        }
    }
    *slot = {};
    return slot;
}

// ---- Statements ----------------------------------------------------------------------------------------------------

// Makes a variable of the current token and goes on to the next; null after an error.
static ProgramVariable* DeclareVariable(ProgramParser* parser) {
    // This refers to the parser's current token, not to a copy, so it must not be read after
    // NextProgramToken.
    const ProgramToken& name = parser->token;
    if (name.type != TOKEN_IDENTIFIER) {
        RaiseProgramError(parser, "internal error");
    } else if (name.value == KEY_PROGRAM || name.value == KEY_RESULT || name.value == KEY_STATE ||
               name.value == KEY_VERTEX) {
        RaiseProgramError(parser, "reserved variable name");
    } else if (FindVariable(parser, name.text)) {
        RaiseProgramError(parser, "redeclared variable name");
    } else if (ProgramVariable* variable = AppendNamedVariable(parser, name.text)) {
        NextProgramToken(parser);
        return variable;
    }
    return nullptr;
}

static void DeclareRegisters(ProgramParser* parser, ProgramFile file, BindingToken token) {
    do {
        ProgramVariable* variable = DeclareVariable(parser);
        if (!variable) {
            return;
        }
        variable->binding.file = file;
        variable->binding.token = token;
    } while (SkipToken(parser, TOKEN_COMMA));
}

// Called with the opening bracket already taken, so the current token is either the size or the
// closing bracket.
static void DeclareParameterArray(ProgramParser* parser, ProgramVariable* array) {
    const bool sized = parser->token.type == TOKEN_INTEGER;
    // An array without a size gets the largest capacity first and is cut down to its count after
    // the list has been read.
    array->arraySize = MaxProgramParams + 1;
    if (sized) {
        if (parser->token.value < 1 || parser->token.value > MaxProgramParams) {
            return RaiseProgramError(parser, "invalid parameter array size");
        }
        array->arraySize = int(parser->token.value);
        NextProgramToken(parser);
    }
    array->elements = static_cast<ProgramBinding*>(calloc(size_t(array->arraySize), sizeof(ProgramBinding)));
    if (!array->elements) {
        // Back to a plain variable, so that arraySize never promises elements that were not
        // allocated.
        array->arraySize = 0;
        array->elements = &array->binding;
        return RaiseProgramOutOfMemory(parser);
    }
    ExpectProgramToken(parser, TOKEN_RBRACKET);
    ExpectProgramToken(parser, TOKEN_EQUALS);
    ExpectProgramToken(parser, TOKEN_LBRACE);
    do {
        ParseParameterBinding(parser, array, true);
    } while (SkipToken(parser, TOKEN_COMMA));
    if (!sized) {
        array->arraySize = array->count;
    } else if (array->count != array->arraySize) {
        // Only too few bindings end up here, such as two for a size of 3. One too many is caught
        // by NextBindingSlot, which doesn't count it.
        RaiseProgramError(parser, "array size and binding count mismatch");
    }
    ExpectProgramToken(parser, TOKEN_RBRACE);
}

static void DeclareBoundVariable(ProgramParser* parser, DeclarationKind kind) {
    ProgramVariable* variable = DeclareVariable(parser);
    if (!variable) {
        return;
    }
    if (kind == DeclareParam) {
        // Set on the variable itself because an array keeps its bindings in elements, while
        // ReadVariable judges the kind of a variable by this field.
        variable->binding.file = PROGRAM_FILE_PARAMETER;
        if (SkipToken(parser, TOKEN_LBRACKET)) {
            return DeclareParameterArray(parser, variable);
        }
    }
    ExpectProgramToken(parser, TOKEN_EQUALS);
    switch (kind) {
        case DeclareAttrib: return ParseVertexAttribBinding(parser, &variable->binding);
        case DeclareOutput: return ParseResultBinding(parser, &variable->binding);
        default: return ParseParameterBinding(parser, variable, false);
    }
}

static void DeclareAlias(ProgramParser* parser) {
    if (!IsName(parser)) {
        return;
    }
    // Taken before the parser moves on, since the alias is added only after its target has been
    // read.
    const std::string_view name = parser->token.text;
    if (FindVariable(parser, name)) {
        return RaiseProgramError(parser, "redeclared variable name");
    }
    NextProgramToken(parser);
    ExpectProgramToken(parser, TOKEN_EQUALS);
    ProgramVariable* target = LookupProgramVariable(parser);  // an alias isn't known yet where it names itself
    if (!target) {
        return RaiseProgramError(parser, "undefined variable binding in alias");
    }
    if (ProgramVariable* alias = AppendNamedVariable(parser, name)) {
        alias->target = target;
        NextProgramToken(parser);
    }
}

void ParseDeclaration(ProgramParser* parser) {
    // A copy, because the next call replaces the parser's token while the kind of the statement is
    // still needed. An alias is told by its token type, the other declarations by the token's
    // value.
    const ProgramToken statement = parser->token;
    NextProgramToken(parser);
    if (statement.type == TOKEN_ALIAS) {
        return DeclareAlias(parser);
    }
    switch (DeclarationKind(statement.value)) {
        case DeclareTemp: return DeclareRegisters(parser, PROGRAM_FILE_TEMPORARY, BIND_TEMPORARY);
        case DeclareAddress: return DeclareRegisters(parser, PROGRAM_FILE_ADDRESS, BIND_ADDRESS);
        default: return DeclareBoundVariable(parser, DeclarationKind(statement.value));
    }
}
