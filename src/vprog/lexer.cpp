// Program text to tokens, and the top level of the grammar.
#include <algorithm>
#include <iterator>

#include "glcore/glcore.h"
#include "vprog/parser.h"

// ---- Errors --------------------------------------------------------------------------------------------------------

void RaiseProgramError(ProgramParser* parser, const char* message) {
    // Keeps the first error. ParseProgram sets errorPosition to -1, so a negative value means that
    // none was raised yet; errors that follow from the first one change neither position nor
    // message. The position is the byte offset of the current token in the text.
    if (parser->errorPosition < 0) {
        parser->errorPosition = int32_t(parser->token.text.data() - parser->text);
        parser->errorString = message;
    }
    // Ends the parse without unwinding: with the cursor at the end, NextProgramToken yields
    // TOKEN_EOF from now on, so the loop over the statements stops, and callers may go on after an
    // error without checking for it.
    parser->cursor = parser->end;
    parser->token.type = TOKEN_EOF;
    SetGLError(GL_INVALID_OPERATION);
}

void RaiseProgramOutOfMemory(ProgramParser* parser) {
    // Set ahead of RaiseProgramError, which sets GL_INVALID_OPERATION: GL reports the error that
    // was recorded first, so the other order would hide the lack of memory.
    SetGLError(GL_OUT_OF_MEMORY);
    RaiseProgramError(parser, "out of memory");
}

// ---- Words ---------------------------------------------------------------------------------------------------------

namespace {

// The value depends on the class: an opcode for instructions, the kind for declarations, the key
// for words that stay TOKEN_IDENTIFIER, and 0 where the class says it all.
struct KeywordEntry {
    std::string_view name;
    TokenClass type;
    uint8_t value;
};

// In the order of their bytes.
constexpr KeywordEntry Keywords[] = {
    {"ABS", TOKEN_VECTOR_OP, OpAbs},
    {"ADD", TOKEN_BINARY_OP, OpAdd},
    {"ADDRESS", TOKEN_DECLARATION, DeclareAddress},
    {"ALIAS", TOKEN_ALIAS, 0},
    {"ARB_position_invariant", TOKEN_OPTION_NAME, 0},
    {"ARL", TOKEN_ARL, OpArl},
    {"ATTRIB", TOKEN_DECLARATION, DeclareAttrib},
    {"DP3", TOKEN_BINARY_OP, OpDp3},
    {"DP4", TOKEN_BINARY_OP, OpDp4},
    {"DPH", TOKEN_BINARY_OP, OpDph},
    {"DST", TOKEN_BINARY_OP, OpDst},
    {"END", TOKEN_END, 0},
    {"EX2", TOKEN_SCALAR_OP, OpEx2},
    {"EXP", TOKEN_SCALAR_OP, OpExp},
    {"FLR", TOKEN_VECTOR_OP, OpFlr},
    {"FRC", TOKEN_VECTOR_OP, OpFrc},
    {"LG2", TOKEN_SCALAR_OP, OpLg2},
    {"LIT", TOKEN_VECTOR_OP, OpLit},
    {"LOG", TOKEN_SCALAR_OP, OpLog},
    {"MAD", TOKEN_TRINARY_OP, OpMad},
    {"MAX", TOKEN_BINARY_OP, OpMax},
    {"MIN", TOKEN_BINARY_OP, OpMin},
    {"MOV", TOKEN_VECTOR_OP, OpMov},
    {"MUL", TOKEN_BINARY_OP, OpMul},
    {"OPTION", TOKEN_OPTION, 0},
    {"OUTPUT", TOKEN_DECLARATION, DeclareOutput},
    {"PARAM", TOKEN_DECLARATION, DeclareParam},
    {"POW", TOKEN_BINARY_SCALAR_OP, OpPow},
    {"RCP", TOKEN_SCALAR_OP, OpRcp},
    {"RSQ", TOKEN_SCALAR_OP, OpRsq},
    {"SGE", TOKEN_BINARY_OP, OpSge},
    {"SLT", TOKEN_BINARY_OP, OpSlt},
    {"SUB", TOKEN_BINARY_OP, OpSub},
    {"SWZ", TOKEN_SWZ, OpSwz},
    {"TEMP", TOKEN_DECLARATION, DeclareTemp},
    {"XPD", TOKEN_BINARY_OP, OpXpd},
    {"ambient", TOKEN_IDENTIFIER, KEY_AMBIENT},
    {"attenuation", TOKEN_IDENTIFIER, KEY_ATTENUATION},
    {"attrib", TOKEN_IDENTIFIER, KEY_ATTRIB},
    {"back", TOKEN_IDENTIFIER, KEY_BACK},
    {"clip", TOKEN_IDENTIFIER, KEY_CLIP},
    {"color", TOKEN_IDENTIFIER, KEY_COLOR},
    {"diffuse", TOKEN_IDENTIFIER, KEY_DIFFUSE},
    {"direction", TOKEN_IDENTIFIER, KEY_DIRECTION},
    {"emission", TOKEN_IDENTIFIER, KEY_EMISSION},
    {"env", TOKEN_IDENTIFIER, KEY_ENV},
    {"eye", TOKEN_IDENTIFIER, KEY_EYE},
    {"fog", TOKEN_IDENTIFIER, KEY_FOG},
    {"fogcoord", TOKEN_IDENTIFIER, KEY_FOGCOORD},
    {"front", TOKEN_IDENTIFIER, KEY_FRONT},
    {"half", TOKEN_IDENTIFIER, KEY_HALF},
    {"inverse", TOKEN_IDENTIFIER, KEY_INVERSE},
    {"invtrans", TOKEN_IDENTIFIER, KEY_INVTRANS},
    {"light", TOKEN_IDENTIFIER, KEY_LIGHT},
    {"lightmodel", TOKEN_IDENTIFIER, KEY_LIGHTMODEL},
    {"lightprod", TOKEN_IDENTIFIER, KEY_LIGHTPROD},
    {"local", TOKEN_IDENTIFIER, KEY_LOCAL},
    {"material", TOKEN_IDENTIFIER, KEY_MATERIAL},
    {"matrix", TOKEN_IDENTIFIER, KEY_MATRIX},
    {"modelview", TOKEN_IDENTIFIER, KEY_MODELVIEW},
    {"mvp", TOKEN_IDENTIFIER, KEY_MVP},
    {"normal", TOKEN_IDENTIFIER, KEY_NORMAL},
    {"object", TOKEN_IDENTIFIER, KEY_OBJECT},
    {"palette", TOKEN_IDENTIFIER, KEY_PALETTE},
    {"params", TOKEN_IDENTIFIER, KEY_PARAMS},
    {"plane", TOKEN_IDENTIFIER, KEY_PLANE},
    {"point", TOKEN_IDENTIFIER, KEY_POINT},
    {"pointsize", TOKEN_IDENTIFIER, KEY_POINTSIZE},
    {"position", TOKEN_IDENTIFIER, KEY_POSITION},
    {"primary", TOKEN_IDENTIFIER, KEY_PRIMARY},
    {"program", TOKEN_IDENTIFIER, KEY_PROGRAM},
    {"projection", TOKEN_IDENTIFIER, KEY_PROJECTION},
    {"q", TOKEN_IDENTIFIER, KEY_Q},
    {"r", TOKEN_IDENTIFIER, KEY_R},
    {"result", TOKEN_IDENTIFIER, KEY_RESULT},
    {"row", TOKEN_IDENTIFIER, KEY_ROW},
    {"s", TOKEN_IDENTIFIER, KEY_S},
    {"scenecolor", TOKEN_IDENTIFIER, KEY_SCENECOLOR},
    {"secondary", TOKEN_IDENTIFIER, KEY_SECONDARY},
    {"shininess", TOKEN_IDENTIFIER, KEY_SHININESS},
    {"size", TOKEN_IDENTIFIER, KEY_SIZE},
    {"specular", TOKEN_IDENTIFIER, KEY_SPECULAR},
    {"spot", TOKEN_IDENTIFIER, KEY_SPOT},
    {"state", TOKEN_IDENTIFIER, KEY_STATE},
    {"t", TOKEN_IDENTIFIER, KEY_T},
    {"texcoord", TOKEN_IDENTIFIER, KEY_TEXCOORD},
    {"texgen", TOKEN_IDENTIFIER, KEY_TEXGEN},
    {"texture", TOKEN_IDENTIFIER, KEY_TEXTURE},
    {"transpose", TOKEN_IDENTIFIER, KEY_TRANSPOSE},
    {"vertex", TOKEN_IDENTIFIER, KEY_VERTEX},
    {"weight", TOKEN_IDENTIFIER, KEY_WEIGHT},
};
constexpr bool ByName(const KeywordEntry& a, const KeywordEntry& b) {
    return a.name < b.name;
}
// ClassifyWord searches by halves and would miss words if an entry stood out of order, so that
// fails the build instead. Capitals sort before small letters, and a prefix before the longer
// word: ADD, ADDRESS, and much later ambient.
static_assert(std::is_sorted(std::begin(Keywords), std::end(Keywords), ByName));

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}
// Plain ASCII ranges, so the locale has no say and bytes above 127 are no letters.
bool IsLetter(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c == '$';
}

}  // namespace

static void ClassifyWord(ProgramToken* token) {
    // lower_bound gives the first entry that is not less, which for an unknown word is merely its
    // neighbour: "color2" lands on "diffuse", and "x" on the end. Hence both tests before the
    // entry is used.
    const KeywordEntry* entry =
        std::lower_bound(std::begin(Keywords), std::end(Keywords), KeywordEntry{token->text}, ByName);
    if (entry != std::end(Keywords) && entry->name == token->text) {
        token->type = entry->type;
        token->value = entry->value;
    } else {
        token->type = TOKEN_IDENTIFIER;
        // KEY_NONE tells a name made up by the program from a word of the language, since both can
        // have the class TOKEN_IDENTIFIER.
        token->value = KEY_NONE;
    }
}

// ---- Numbers -------------------------------------------------------------------------------------------------------

// Answers false with the error raised when no digit follows the exponent's letter.
static bool ReadExponent(ProgramParser* parser, double* value) {
    const char*& cursor = parser->cursor;
    const char* const end = parser->end;
    // Steps over the exponent's letter first, then notes a minus. The sign itself is passed below,
    // where a plus is accepted too.
    const bool negative = ++cursor < end && *cursor == '-';
    if (cursor < end && (*cursor == '+' || *cursor == '-')) {
        ++cursor;
    }
    if (cursor == end || !IsDigit(*cursor)) {
        RaiseProgramError(parser, "Invalid scientific notation.");
        return false;
    }
    int exponent = 0;
    for (; cursor < end && IsDigit(*cursor); ++cursor) {
        // The cap keeps the int from overflowing however many digits follow, while all of them are
        // still consumed. 1000 is beyond the range of a double: 1e5000 reads as 5, 50, 500, 1000,
        // the scale becomes infinite and so does the value, while 1e-5000 gives 0.
        exponent = std::min(exponent * 10 + (*cursor - '0'), 1000);
    }
    double scale = 1;
    // Without the test for zero, 0e999 would multiply 0 by infinity and give NaN. As it is, the
    // scale stays 1 for a zero.
    for (; exponent > 0 && *value != 0; --exponent) {
        scale *= 10;
    }
    *value *= negative ? 1 / scale : scale;
    return true;
}

// Expects the cursor on a digit, or on a dot with a digit behind it. The token's text keeps just
// the first character, enough to place an error. For "2.5e1" the value goes 2, 2.5, 25, and the
// class is TOKEN_FLOAT although the result is whole.
static void ReadNumber(ProgramParser* parser) {
    const char*& cursor = parser->cursor;
    const char* const end = parser->end;
    double value = 0;
    bool whole = true;
    for (; cursor < end && IsDigit(*cursor); ++cursor) {
        value = value * 10 + (*cursor - '0');
    }
    // A dot followed by another belongs to a range: "0..3" must read as 0, TOKEN_DOTDOT, 3. A lone
    // dot is taken even without digits behind it, so "1." is a float.
    if (cursor < end && *cursor == '.' && !(cursor + 1 < end && cursor[1] == '.')) {
        whole = false;
        double scale = 0.1;
        for (++cursor; cursor < end && IsDigit(*cursor); ++cursor, scale *= 0.1) {
            value += (*cursor - '0') * scale;
        }
    }
    if (cursor < end && (*cursor == 'E' || *cursor == 'e')) {
        whole = false;
        if (!ReadExponent(parser, &value)) {
            return;
        }
    }
    // Without this test, "3x" would fall apart into a number and a word.
    if (cursor < end && IsLetter(*cursor)) {
        return RaiseProgramError(parser, "invalid suffix on number");
    }
    parser->token.number = value;
    // The way to uint32_t and back decides the class: 4294967296 does not fit, so the two differ
    // and it becomes TOKEN_FLOAT, which ReadProgramIndex refuses.
    parser->token.value = Truncate<uint32_t>(value);
    parser->token.type = whole && parser->token.value == value ? TOKEN_INTEGER : TOKEN_FLOAT;
}

// ---- Tokens --------------------------------------------------------------------------------------------------------

static void SkipSpace(ProgramParser* parser) {
    const char*& cursor = parser->cursor;
    for (; cursor < parser->end; ++cursor) {
        if (*cursor == '#') {
            // Stops on the line break, which the outer loop then steps over.
            while (cursor < parser->end && *cursor != '\n' && *cursor != '\r') {
                ++cursor;
            }
            // The outer loop's increment would carry the cursor past the end, where the test for
            // cursor == end in NextProgramToken no longer holds.
            if (cursor == parser->end) {
                return;
            }
        } else if (*cursor != ' ' && *cursor != '\t' && *cursor != '\n' && *cursor != '\r') {
            return;
        }
    }
}

// Replaces parser->token, the single token on which the grammar decides. The text is bounded by
// parser->end and needs no terminating nul.
void NextProgramToken(ProgramParser* parser) {
    SkipSpace(parser);
    ProgramToken& token = parser->token;
    const char*& cursor = parser->cursor;
    if (cursor == parser->end) {
        token.type = TOKEN_EOF;  // an error here is reported at the last token
        return;
    }
    const char* const start = cursor;
    // Set before anything can fail, so that an error below is placed at this character and not at
    // the token before. Words widen it afterwards.
    token.text = {start, 1};
    const char next = start + 1 < parser->end ? start[1] : '\0';
    if (IsLetter(*start)) {
        while (cursor < parser->end && (IsLetter(*cursor) || IsDigit(*cursor))) {
            ++cursor;
        }
        token.text = {start, size_t(cursor - start)};
        return ClassifyWord(&token);
    }
    // Needs the look at the next character: ".5" is a number, while the dot in ".x" is a mark of
    // its own.
    if (IsDigit(*start) || (*start == '.' && IsDigit(next))) {
        return ReadNumber(parser);
    }
    if (*start == '.' && next == '.') {
        cursor += 2;
        token.type = TOKEN_DOTDOT;
        return;
    }
    // Two lists in step: the place of a character in marks picks its class, so both must change
    // together. A ';' is found at 2, which gives TOKEN_SEMICOLON.
    constexpr std::string_view marks = ".,;[]{}+-=";
    constexpr TokenClass classes[] = {TOKEN_DOT,    TOKEN_COMMA,  TOKEN_SEMICOLON, TOKEN_LBRACKET, TOKEN_RBRACKET,
                                      TOKEN_LBRACE, TOKEN_RBRACE, TOKEN_PLUS,      TOKEN_MINUS,    TOKEN_EQUALS};
    const size_t mark = marks.find(*start);
    if (mark == std::string_view::npos) {
        return RaiseProgramError(parser, "invalid character");
    }
    ++cursor;
    token.type = classes[mark];
}

bool ExpectProgramToken(ProgramParser* parser, TokenClass type) {
    if (parser->token.type != type) {
        RaiseProgramError(parser, "unexpected token");
        return false;
    }
    NextProgramToken(parser);
    return true;
}

int ReadProgramIndex(ProgramParser* parser, int limit, const char* message) {
    // A copy, because NextProgramToken overwrites the parser's token before the value is returned.
    const ProgramToken token = parser->token;
    // The limit is exclusive and must not be negative, as the cast would make it huge. With a
    // limit of 4, the indices 0 to 3 pass. A failure answers 0, which is in range for any positive
    // limit.
    if (token.type != TOKEN_INTEGER || token.value >= uint32_t(limit)) {
        RaiseProgramError(parser, message);
        return 0;
    }
    NextProgramToken(parser);
    return int(token.value);
}

int ReadBracketedIndex(ProgramParser* parser, int limit, const char* message) {
    // The results can be ignored: after a missing bracket the token is TOKEN_EOF, so the index
    // fails too and comes out as 0, and the first error stays the one reported.
    ExpectProgramToken(parser, TOKEN_LBRACKET);
    const int index = ReadProgramIndex(parser, limit, message);
    ExpectProgramToken(parser, TOKEN_RBRACKET);
    return index;
}

// ---- The top level -------------------------------------------------------------------------------------------------

static void ParseHeader(ProgramParser* parser) {
    constexpr std::string_view header = "!!ARBvp1.0";
    const std::string_view text(parser->text, size_t(parser->end - parser->text));
    size_t same = 0;
    while (same < header.size() && same < text.size() && text[same] == header[same]) {
        ++same;
    }
    const bool complete = same == header.size();
    // An empty text at the first byte that differs, from which RaiseProgramError takes the
    // position. "!!ARBfp1.0" agrees in 5 bytes, so its error stands at 5.
    parser->token.text = text.substr(complete ? 0 : same, 0);  // when nothing follows, errors stand at the start
    if (!complete) {
        return RaiseProgramError(parser, "invalid header");
    }
    parser->cursor += header.size();
    NextProgramToken(parser);
}

static void ParseOptions(ProgramParser* parser) {
    // Options have their place here, ahead of the statements: ParseStatement refuses TOKEN_OPTION.
    // An error in the loop leaves TOKEN_EOF behind, which ends it.
    while (SkipToken(parser, TOKEN_OPTION)) {
        if (parser->token.type != TOKEN_OPTION_NAME) {
            return RaiseProgramError(parser, "invalid option name");
        }
        parser->positionInvariant = true;  // the only option that there is
        NextProgramToken(parser);
        ExpectProgramToken(parser, TOKEN_SEMICOLON);
    }
}

static void ParseStatement(ProgramParser* parser) {
    switch (parser->token.type) {
        case TOKEN_ALIAS:
        case TOKEN_DECLARATION: ParseDeclaration(parser); break;
        case TOKEN_ARL:
        case TOKEN_BINARY_OP:
        case TOKEN_BINARY_SCALAR_OP:
        case TOKEN_SCALAR_OP:
        case TOKEN_SWZ:
        case TOKEN_TRINARY_OP:
        case TOKEN_VECTOR_OP:
            // Checked before the slot is taken, since the next line hands out an element of a
            // fixed array and counts it at once.
            if (parser->instructionCount == MaxProgramInstructions) {
                return RaiseProgramError(parser, "too many instructions");
            }
            ParseInstruction(parser, &parser->instructions[parser->instructionCount++]);
            break;
        default: return RaiseProgramError(parser, "invalid statement");
    }
    // Either consumes a semicolon or raises an error, so each turn of the loop in ParseProgramText
    // gets further or ends it.
    ExpectProgramToken(parser, TOKEN_SEMICOLON);
}

bool ParseProgramText(ProgramParser* parser) {
    ParseHeader(parser);
    ParseOptions(parser);
    while (parser->token.type != TOKEN_END && parser->token.type != TOKEN_EOF) {
        ParseStatement(parser);
    }
    // Kept before ExpectProgramToken steps over the END. Errors raised later, such as too many
    // temporaries, are then placed at the END.
    const ProgramToken last = parser->token;
    if (ExpectProgramToken(parser, TOKEN_END) && parser->token.type != TOKEN_EOF) {
        RaiseProgramError(parser, "unexpected token");
    }
    parser->token.text = last.text;  // where errors of the whole are reported
    // Most of the grammar returns nothing, so the recorded position is what tells success from
    // failure.
    return parser->errorPosition < 0;
}
