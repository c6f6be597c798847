// The parser of program text: a recursive descent with one token of look-ahead. Every rule reads the current token and
// goes on to the next; after the first error the token is the end of the text, so that all rules run out.
#pragma once

#include <string_view>

#include "vprog/program.h"

enum TokenClass : uint8_t {
    TOKEN_IDENTIFIER,
    TOKEN_OPTION_NAME,
    TOKEN_ALIAS,
    TOKEN_ARL,
    TOKEN_BINARY_OP,
    TOKEN_BINARY_SCALAR_OP,
    TOKEN_DECLARATION,
    TOKEN_END,
    TOKEN_OPTION,
    TOKEN_SCALAR_OP,
    TOKEN_SWZ,
    TOKEN_TRINARY_OP,
    TOKEN_VECTOR_OP,
    TOKEN_INTEGER,
    TOKEN_FLOAT,
    TOKEN_DOT,
    TOKEN_DOTDOT,
    TOKEN_COMMA,
    TOKEN_SEMICOLON,
    TOKEN_LBRACKET,
    TOKEN_RBRACKET,
    TOKEN_LBRACE,
    TOKEN_RBRACE,
    TOKEN_PLUS,
    TOKEN_MINUS,
    TOKEN_EQUALS,
    TOKEN_EOF,
};

// The words that properties have. They are ordinary names wherever no property is expected.
enum Keyword : uint8_t {
    KEY_NONE,
    KEY_AMBIENT,
    KEY_ATTENUATION,
    KEY_ATTRIB,
    KEY_BACK,
    KEY_CLIP,
    KEY_COLOR,
    KEY_DIFFUSE,
    KEY_DIRECTION,
    KEY_EMISSION,
    KEY_ENV,
    KEY_EYE,
    KEY_FOG,
    KEY_FOGCOORD,
    KEY_FRONT,
    KEY_HALF,
    KEY_INVERSE,
    KEY_INVTRANS,
    KEY_LIGHT,
    KEY_LIGHTMODEL,
    KEY_LIGHTPROD,
    KEY_LOCAL,
    KEY_MATERIAL,
    KEY_MATRIX,
    KEY_MODELVIEW,
    KEY_MVP,
    KEY_NORMAL,
    KEY_OBJECT,
    KEY_PALETTE,
    KEY_PARAMS,
    KEY_PLANE,
    KEY_POINT,
    KEY_POINTSIZE,
    KEY_POSITION,
    KEY_PRIMARY,
    KEY_PROGRAM,
    KEY_PROJECTION,
    KEY_Q,
    KEY_R,
    KEY_RESULT,
    KEY_ROW,
    KEY_S,
    KEY_SCENECOLOR,
    KEY_SECONDARY,
    KEY_SHININESS,
    KEY_SIZE,
    KEY_SPECULAR,
    KEY_SPOT,
    KEY_STATE,
    KEY_T,
    KEY_TEXCOORD,
    KEY_TEXGEN,
    KEY_TEXTURE,
    KEY_TRANSPOSE,
    KEY_VERTEX,
    KEY_WEIGHT,
};
enum DeclarationKind : uint8_t { DeclareTemp, DeclareAttrib, DeclareParam, DeclareOutput, DeclareAddress };

struct ProgramToken {
    TokenClass type;
    uint32_t value;  // keyword, opcode or DeclarationKind of a word; of a number the integer
    double number;
    std::string_view text;
};

struct ProgramVariable {
    ProgramVariable* next;  // in the order of their declaration
    ProgramVariable* nextOfHash;
    std::string_view name;     // empty for what an instruction binds in place
    ProgramVariable* target;   // of an alias
    int arraySize;             // 0: no array
    int count;                 // elements bound so far
    bool relative;             // indexed by the address register: its elements need registers in a row
    ProgramBinding* elements;  // its own binding, but for arrays
    ProgramBinding binding;
};

struct ParsedOperand {
    ProgramVariable* variable;
    ComponentSelector components[4];
    bool negate, relative;
    int index;  // of an array's element, or the offset of a relative one
};

struct ParsedInstruction {
    ProgramOpcode opcode;
    ProgramVariable* destination;
    uint8_t writeMask;
    ParsedOperand sources[3];
};

struct ProgramParser {
    GLContext* context;
    const char *text, *cursor, *end;
    ProgramToken token;
    int32_t errorPosition;  // -1: none
    const char* errorString;

    static constexpr int HashSize = 1024;
    ProgramVariable *variables, **lastVariable;  // named ones
    ProgramVariable *anonymous, **lastAnonymous;
    ProgramVariable* byHash[HashSize];

    bool positionInvariant;
    uint16_t conventionalAttribs, genericAttribs;  // in use; an attribute can't be both
    ParsedInstruction instructions[MaxProgramInstructions];
    int instructionCount;
    ProgramConstant constants[MaxProgramParams];
    int constantCount;
};

// ---- Tokens --------------------------------------------------------------------------------------------------------

void NextProgramToken(ProgramParser* parser);
// Records the first error, at the current token, and ends the text.
void RaiseProgramError(ProgramParser* parser, const char* message);
void RaiseProgramOutOfMemory(ProgramParser* parser);
// Goes on when the token is of a class; otherwise that is an error.
bool ExpectProgramToken(ProgramParser* parser, TokenClass type);

inline bool IsKeyword(const ProgramParser* parser, Keyword keyword) {
    return parser->token.type == TOKEN_IDENTIFIER && parser->token.value == keyword;
}
// Goes on when the token is of a class.
inline bool SkipToken(ProgramParser* parser, TokenClass type) {
    const bool found = parser->token.type == type;
    if (found) {
        NextProgramToken(parser);
    }
    return found;
}
inline bool SkipKeyword(ProgramParser* parser, Keyword keyword) {
    const bool found = IsKeyword(parser, keyword);
    if (found) {
        NextProgramToken(parser);
    }
    return found;
}
// Reads an integer below a limit; anything else is the error given, and answers 0.
int ReadProgramIndex(ProgramParser* parser, int limit, const char* message);
// The same in brackets.
int ReadBracketedIndex(ProgramParser* parser, int limit, const char* message);

// ---- Variables -----------------------------------------------------------------------------------------------------

// The variable that the current token names, aliases followed; null when there is none. No name at all is an error.
ProgramVariable* LookupProgramVariable(ProgramParser* parser);
ProgramVariable* CreateAnonymousVariable(ProgramParser* parser);  // null when memory ran out
// Where the next binding of a variable goes: reset, and the next element of an array.
ProgramBinding* NextBindingSlot(ProgramParser* parser, ProgramVariable* variable);

// ---- Rules ---------------------------------------------------------------------------------------------------------

void ParseDeclaration(ProgramParser* parser);
void ParseInstruction(ProgramParser* parser, ParsedInstruction* instruction);
void ParseVertexAttribBinding(ProgramParser* parser, ProgramBinding* binding);
void ParseResultBinding(ProgramParser* parser, ProgramBinding* binding);
// Constants, program parameters and state. Ranges fill several elements of an array.
void ParseParameterBinding(ProgramParser* parser, ProgramVariable* variable, bool ranges);

bool ParseProgramText(ProgramParser* parser);
