// What variables and operands are bound to: attributes, results, constants, parameters and state.
#include <algorithm>

#include "vprog/parser.h"

namespace {

struct Word {
    Keyword word;
    int value;
};

}  // namespace

// Reads one of some words and answers what stands beside it; any other token is the error given.
template <size_t N> static int ReadWord(ProgramParser* parser, const Word (&words)[N], const char* error) {
    for (const Word& row : words) {
        if (SkipKeyword(parser, row.word)) {
            return row.value;
        }
    }
    RaiseProgramError(parser, error);
    return 0;
}

// A texture unit in brackets; 0 without them.
static uint8_t ReadTextureUnit(ProgramParser* parser) {
    const int units = parser->context->textureUnits;
    return parser->token.type == TOKEN_LBRACKET
               ? uint8_t(ReadBracketedIndex(parser, units, "invalid texture coordinate"))
               : 0;
}

// 'front.' or 'back.' before a property; 0, the front, without them.
static uint8_t ReadFace(ProgramParser* parser) {
    const bool back = IsKeyword(parser, KEY_BACK);
    if (back || IsKeyword(parser, KEY_FRONT)) {
        NextProgramToken(parser);
        ExpectProgramToken(parser, TOKEN_DOT);
    }
    return back;
}

// Goes on behind the '.' before a word that tells which colour. One before components is left to the mask or swizzle.
static bool SkipDotOfColor(ProgramParser* parser) {
    const ProgramToken dot = parser->token;
    const char* const behindDot = parser->cursor;
    if (!SkipToken(parser, TOKEN_DOT)) {
        return false;
    }
    const ProgramToken& word = parser->token;
    if (word.type != TOKEN_IDENTIFIER || word.text.find_first_not_of("xyzw") != std::string_view::npos) {
        return true;
    }
    parser->token = dot;
    parser->cursor = behindDot;
    return false;
}

// ---- Vertex attributes ---------------------------------------------------------------------------------------------

// An attribute of the fixed pipeline and the generic one of the same number can't both be used.
static void MarkAttribute(ProgramParser* parser, int index, bool generic) {
    (generic ? parser->genericAttribs : parser->conventionalAttribs) |= uint16_t(1 << index);
    if (parser->genericAttribs & parser->conventionalAttribs) {
        RaiseProgramError(parser, "invalid vertex attribute binding pair");
    }
}

void ParseVertexAttribBinding(ProgramParser* parser, ProgramBinding* binding) {
    if (!SkipKeyword(parser, KEY_VERTEX)) {
        return RaiseProgramError(parser, "invalid vertex attribute binding");
    }
    ExpectProgramToken(parser, TOKEN_DOT);
    constexpr Word properties[] = {
        {KEY_ATTRIB, BIND_VERTEX_ATTRIB}, {KEY_POSITION, BIND_VERTEX_POSITION}, {KEY_NORMAL, BIND_VERTEX_NORMAL},
        {KEY_COLOR, BIND_VERTEX_COLOR},   {KEY_FOGCOORD, BIND_VERTEX_FOGCOORD}, {KEY_TEXCOORD, BIND_VERTEX_TEXCOORD},
        {KEY_WEIGHT, BIND_VERTEX_WEIGHT},
    };
    binding->file = PROGRAM_FILE_ATTRIBUTE;
    binding->token = BindingToken(ReadWord(parser, properties, "invalid vertex attribute binding item"));
    uint8_t& selector = binding->selector1;
    switch (binding->token) {
        case BIND_VERTEX_ATTRIB:
            selector = uint8_t(ReadBracketedIndex(parser, MaxProgramAttribs, "invalid vertex attribute number"));
            binding->token = selector == 0 ? BIND_VERTEX_POSITION : BIND_VERTEX_ATTRIB;
            return MarkAttribute(parser, selector, true);
        case BIND_VERTEX_POSITION: return MarkAttribute(parser, 0, false);
        case BIND_VERTEX_NORMAL: return MarkAttribute(parser, 2, false);
        case BIND_VERTEX_COLOR:
            if (SkipDotOfColor(parser)) {
                constexpr Word colors[] = {{KEY_PRIMARY, 0}, {KEY_SECONDARY, 1}};
                selector = uint8_t(ReadWord(parser, colors, "invalid color type"));
            }
            return MarkAttribute(parser, 3 + selector, false);
        case BIND_VERTEX_FOGCOORD: return MarkAttribute(parser, 5, false);
        case BIND_VERTEX_TEXCOORD:
            selector = ReadTextureUnit(parser);
            return MarkAttribute(parser, 8 + selector, false);
        case BIND_VERTEX_WEIGHT:  // four weights at a time, and there are no more than four
            if (parser->token.type == TOKEN_LBRACKET) {
                ReadBracketedIndex(parser, 1, "invalid vertex weight number");
            }
            return MarkAttribute(parser, 1, false);
        default: return;  // the error is raised
    }
}

// ---- Results -------------------------------------------------------------------------------------------------------

static uint8_t ReadColorResult(ProgramParser* parser) {
    if (!SkipDotOfColor(parser)) {
        return ResultColor;
    }
    constexpr Word colors[] = {{KEY_PRIMARY, ResultColor}, {KEY_SECONDARY, ResultSecondary}};
    if (!IsKeyword(parser, KEY_FRONT) && !IsKeyword(parser, KEY_BACK)) {
        return uint8_t(ReadWord(parser, colors, "invalid color result"));
    }
    const int face = SkipKeyword(parser, KEY_FRONT) ? 0 : ResultBackColor - ResultColor;
    SkipKeyword(parser, KEY_BACK);
    return uint8_t(face + (SkipDotOfColor(parser) ? ReadWord(parser, colors, "invalid color type") : ResultColor));
}

void ParseResultBinding(ProgramParser* parser, ProgramBinding* binding) {
    if (!SkipKeyword(parser, KEY_RESULT)) {
        return RaiseProgramError(parser, "invalid result binding");
    }
    ExpectProgramToken(parser, TOKEN_DOT);
    if (parser->positionInvariant && IsKeyword(parser, KEY_POSITION)) {  // which isn't the program's to give
        return RaiseProgramError(parser, "invalid result binding");
    }
    constexpr Word properties[] = {{KEY_POSITION, ResultPosition},
                                   {KEY_COLOR, ResultColor},
                                   {KEY_FOGCOORD, ResultFogCoord},
                                   {KEY_POINTSIZE, ResultPointSize},
                                   {KEY_TEXCOORD, ResultTexCoord}};
    binding->file = PROGRAM_FILE_RESULT;
    binding->token = BIND_RESULT;
    binding->index = uint8_t(ReadWord(parser, properties, "invalid result binding"));
    if (binding->index == ResultColor) {
        binding->index = ReadColorResult(parser);
    } else if (binding->index == ResultTexCoord) {
        binding->index = uint8_t(binding->index + ReadTextureUnit(parser));
    }
}

// ---- Constants -----------------------------------------------------------------------------------------------------

static int AddConstant(ProgramParser* parser, const ProgramConstant& constant) {
    int index = 0;
    while (index < parser->constantCount &&
           !std::equal(constant.value, constant.value + 4, parser->constants[index].value)) {
        ++index;
    }
    if (index == MaxProgramParams) {
        RaiseProgramError(parser, "too many constants");
        return 0;
    }
    if (index == parser->constantCount) {
        parser->constants[parser->constantCount++] = constant;
    }
    return index;
}

static float ReadSignedNumber(ProgramParser* parser) {
    const double sign = SkipToken(parser, TOKEN_MINUS) ? -1 : 1;
    if (sign > 0) {
        SkipToken(parser, TOKEN_PLUS);
    }
    const ProgramToken number = parser->token;
    if (number.type != TOKEN_INTEGER && number.type != TOKEN_FLOAT) {
        RaiseProgramError(parser, "invalid constant");
        return 0;
    }
    NextProgramToken(parser);
    return float(sign * number.number);
}

static bool StartsConstant(const ProgramParser* parser) {
    switch (parser->token.type) {
        case TOKEN_INTEGER:
        case TOKEN_FLOAT:
        case TOKEN_LBRACE:
        case TOKEN_PLUS:
        case TOKEN_MINUS: return true;
        default: return false;
    }
}

static void ParseConstant(ProgramParser* parser, ProgramBinding* binding) {
    ProgramConstant constant = {{0, 0, 0, 1}};
    if (SkipToken(parser, TOKEN_LBRACE)) {
        int count = 0;
        do {
            constant.value[count++] = ReadSignedNumber(parser);
        } while (count < 4 && SkipToken(parser, TOKEN_COMMA));
        ExpectProgramToken(parser, TOKEN_RBRACE);
    } else {
        std::fill_n(constant.value, 4, ReadSignedNumber(parser));
    }
    binding->token = BIND_CONSTANT;
    binding->selector1 = uint8_t(AddConstant(parser, constant));
}

// ---- Ranges --------------------------------------------------------------------------------------------------------

// Reads an index, and a last one behind '..' where ranges are allowed.
static int ReadRange(ProgramParser* parser, int limit, bool ranges, int* last, const char* numberError,
                     const char* rangeError) {
    const int first = *last = ReadProgramIndex(parser, limit, numberError);
    if (ranges && SkipToken(parser, TOKEN_DOTDOT)) {
        *last = ReadProgramIndex(parser, limit, numberError);
        if (*last < first) {
            RaiseProgramError(parser, rangeError);
        }
    }
    return first;
}

// Gives the elements behind the first of a range their bindings: each that of the one before, one further on.
template <class Next> static void FillRange(ProgramParser* parser, ProgramVariable* variable,
                                            const ProgramBinding* first, int count, Next next) {
    ProgramBinding binding = *first;
    for (int i = 1; i < count && parser->errorPosition < 0; ++i) {
        next(binding);
        *NextBindingSlot(parser, variable) = binding;
    }
}

static void ParseProgramParameter(ProgramParser* parser, ProgramVariable* variable, ProgramBinding* binding,
                                  bool ranges) {
    ExpectProgramToken(parser, TOKEN_DOT);
    constexpr Word kinds[] = {{KEY_ENV, BIND_PROGRAM_ENV}, {KEY_LOCAL, BIND_PROGRAM_LOCAL}};
    binding->token = BindingToken(ReadWord(parser, kinds, "invalid program parameter type"));
    ExpectProgramToken(parser, TOKEN_LBRACKET);
    int last = 0;
    binding->selector1 =
        uint8_t(ReadRange(parser, MaxProgramParams, ranges, &last,
                          binding->token == BIND_PROGRAM_ENV ? "invalid program environment parameter number"
                                                             : "invalid program local parameter number",
                          "invalid program parameter range"));
    ExpectProgramToken(parser, TOKEN_RBRACKET);
    FillRange(parser, variable, binding, last - binding->selector1 + 1, [](ProgramBinding& next) { ++next.selector1; });
}

// ---- Matrices ------------------------------------------------------------------------------------------------------

static void ReadMatrix(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word matrices[] = {{KEY_MODELVIEW, BIND_MODELVIEW_ROW},
                                 {KEY_PROJECTION, BIND_PROJECTION_ROW},
                                 {KEY_MVP, BIND_MVP_ROW},
                                 {KEY_TEXTURE, BIND_TEXTURE_MATRIX_ROW},
                                 {KEY_PALETTE, BIND_PALETTE_ROW},
                                 {KEY_PROGRAM, BIND_PROGRAM_MATRIX_ROW}};
    ExpectProgramToken(parser, TOKEN_DOT);
    binding->token = BindingToken(ReadWord(parser, matrices, "invalid matrix property"));
    uint8_t& selector = binding->selector1;
    switch (binding->token) {
        case BIND_MODELVIEW_ROW:
            if (parser->token.type == TOKEN_LBRACKET) {
                selector = uint8_t(ReadBracketedIndex(parser, MaxVertexUnits, "invalid modelview matrix number"));
            }
            break;
        case BIND_TEXTURE_MATRIX_ROW: selector = ReadTextureUnit(parser); break;
        case BIND_PALETTE_ROW: ReadBracketedIndex(parser, 0, "invalid palette matrix number"); break;  // there are none
        case BIND_PROGRAM_MATRIX_ROW:
            selector = uint8_t(ReadBracketedIndex(parser, MaxProgramMatrices, "invalid program matrix number"));
            break;
        default: break;
    }
}

static void ParseMatrix(ProgramParser* parser, ProgramVariable* variable, ProgramBinding* binding, bool ranges) {
    ReadMatrix(parser, binding);
    bool hasRow = SkipToken(parser, TOKEN_DOT);
    if (hasRow) {
        if (parser->token.type != TOKEN_IDENTIFIER) {
            return RaiseProgramError(parser, "invalid matrix modifier");
        }
        binding->selector2 = SkipKeyword(parser, KEY_INVERSE)     ? ModifierInverse
                             : SkipKeyword(parser, KEY_TRANSPOSE) ? ModifierTranspose
                             : SkipKeyword(parser, KEY_INVTRANS)  ? ModifierInverseTranspose
                                                                  : ModifierNone;
        hasRow = binding->selector2 == ModifierNone || SkipToken(parser, TOKEN_DOT);
    }
    int first = 0, last = 3;
    if (hasRow) {
        if (!SkipKeyword(parser, KEY_ROW)) {
            return RaiseProgramError(parser, "invalid matrix row selector");
        }
        ExpectProgramToken(parser, TOKEN_LBRACKET);
        first = ReadRange(parser, 4, ranges, &last, "invalid matrix row number", "invalid matrix row range");
        ExpectProgramToken(parser, TOKEN_RBRACKET);
    } else if (!ranges) {
        return RaiseProgramError(parser, "missing matrix row selector");
    }
    binding->token = BindingToken(binding->token + first);
    FillRange(parser, variable, binding, last - first + 1,
              [](ProgramBinding& next) { next.token = BindingToken(next.token + 1); });
}

// ---- State ---------------------------------------------------------------------------------------------------------

// Reads '.' and a property's word.
template <size_t N> static BindingToken ReadProperty(ProgramParser* parser, const Word (&words)[N], const char* error) {
    ExpectProgramToken(parser, TOKEN_DOT);
    return BindingToken(ReadWord(parser, words, error));
}

static void ParseMaterial(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word properties[] = {{KEY_AMBIENT, BIND_MATERIAL_AMBIENT},
                                   {KEY_DIFFUSE, BIND_MATERIAL_DIFFUSE},
                                   {KEY_SPECULAR, BIND_MATERIAL_SPECULAR},
                                   {KEY_EMISSION, BIND_MATERIAL_EMISSION},
                                   {KEY_SHININESS, BIND_MATERIAL_SHININESS}};
    ExpectProgramToken(parser, TOKEN_DOT);
    binding->selector1 = ReadFace(parser);
    binding->token = BindingToken(ReadWord(parser, properties, "invalid material property"));
}

static void ParseLight(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word properties[] = {{KEY_AMBIENT, BIND_LIGHT_AMBIENT},         {KEY_DIFFUSE, BIND_LIGHT_DIFFUSE},
                                   {KEY_SPECULAR, BIND_LIGHT_SPECULAR},       {KEY_POSITION, BIND_LIGHT_POSITION},
                                   {KEY_ATTENUATION, BIND_LIGHT_ATTENUATION}, {KEY_HALF, BIND_LIGHT_HALF},
                                   {KEY_SPOT, BIND_LIGHT_SPOT_DIRECTION}};
    binding->selector1 = uint8_t(ReadBracketedIndex(parser, MaxLights, "invalid light number"));
    binding->token = ReadProperty(parser, properties, "invalid light property");
    if (binding->token == BIND_LIGHT_SPOT_DIRECTION) {
        constexpr Word direction[] = {{KEY_DIRECTION, 0}};
        ReadProperty(parser, direction, "invalid spot light property");
    }
}

static void ParseLightModel(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word properties[] = {{KEY_SCENECOLOR, BIND_LIGHTMODEL_SCENECOLOR},
                                   {KEY_AMBIENT, BIND_LIGHTMODEL_AMBIENT}};
    ExpectProgramToken(parser, TOKEN_DOT);
    const bool hasFace = IsKeyword(parser, KEY_FRONT) || IsKeyword(parser, KEY_BACK);
    binding->selector1 = ReadFace(parser);
    if (hasFace && IsKeyword(parser, KEY_AMBIENT)) {
        return RaiseProgramError(parser, "invalid light model property");
    }
    binding->token = BindingToken(ReadWord(parser, properties, "invalid light model property"));
}

static void ParseLightProduct(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word properties[] = {{KEY_AMBIENT, BIND_LIGHTPROD_AMBIENT},
                                   {KEY_DIFFUSE, BIND_LIGHTPROD_DIFFUSE},
                                   {KEY_SPECULAR, BIND_LIGHTPROD_SPECULAR}};
    binding->selector1 = uint8_t(ReadBracketedIndex(parser, MaxLights, "invalid light number"));
    ExpectProgramToken(parser, TOKEN_DOT);
    binding->selector2 = ReadFace(parser);
    binding->token = BindingToken(ReadWord(parser, properties, "invalid light product property"));
}

static void ParseTexGen(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word planes[] = {{KEY_EYE, BIND_TEXGEN_EYE}, {KEY_OBJECT, BIND_TEXGEN_OBJECT}};
    constexpr Word coordinates[] = {{KEY_S, 0}, {KEY_T, 1}, {KEY_R, 2}, {KEY_Q, 3}};
    binding->selector1 = ReadTextureUnit(parser);
    binding->token = ReadProperty(parser, planes, "invalid texgen property");
    ExpectProgramToken(parser, TOKEN_DOT);
    const bool isWord = parser->token.type == TOKEN_IDENTIFIER;
    binding->selector2 =
        uint8_t(ReadWord(parser, coordinates, isWord ? "invalid texgen coord" : "invalid texgen coordinate"));
}

static void ParseFog(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word properties[] = {{KEY_COLOR, BIND_FOG_COLOR}, {KEY_PARAMS, BIND_FOG_PARAMS}};
    binding->token = ReadProperty(parser, properties, "invalid fog property");
}

static void ParseClipPlane(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word properties[] = {{KEY_PLANE, BIND_CLIP_PLANE}};
    binding->selector1 = uint8_t(ReadBracketedIndex(parser, MaxClipPlanes, "invalid clip plane number"));
    binding->token = ReadProperty(parser, properties, "invalid clip plane property");
}

static void ParsePoint(ProgramParser* parser, ProgramBinding* binding) {
    constexpr Word properties[] = {{KEY_SIZE, BIND_POINT_SIZE}, {KEY_ATTENUATION, BIND_POINT_ATTENUATION}};
    binding->token = ReadProperty(parser, properties, "invalid point property");
}

static void ParseState(ProgramParser* parser, ProgramVariable* variable, ProgramBinding* binding, bool ranges) {
    static constexpr struct {
        Keyword word;
        void (*parse)(ProgramParser*, ProgramBinding*);
    } categories[] = {
        {KEY_MATERIAL, ParseMaterial},      {KEY_LIGHT, ParseLight},   {KEY_LIGHTMODEL, ParseLightModel},
        {KEY_LIGHTPROD, ParseLightProduct}, {KEY_TEXGEN, ParseTexGen}, {KEY_FOG, ParseFog},
        {KEY_CLIP, ParseClipPlane},         {KEY_POINT, ParsePoint},
    };
    ExpectProgramToken(parser, TOKEN_DOT);
    if (SkipKeyword(parser, KEY_MATRIX)) {
        return ParseMatrix(parser, variable, binding, ranges);
    }
    for (const auto& category : categories) {
        if (SkipKeyword(parser, category.word)) {
            return category.parse(parser, binding);
        }
    }
    RaiseProgramError(parser, "invalid state binding");
}

void ParseParameterBinding(ProgramParser* parser, ProgramVariable* variable, bool ranges) {
    const bool isParameter = IsKeyword(parser, KEY_PROGRAM);
    if (!isParameter && !IsKeyword(parser, KEY_STATE) && !StartsConstant(parser)) {
        return RaiseProgramError(parser, "invalid parameter binding");
    }
    ProgramBinding* binding = NextBindingSlot(parser, variable);
    binding->file = PROGRAM_FILE_PARAMETER;
    if (SkipToken(parser, TOKEN_IDENTIFIER)) {
        (isParameter ? ParseProgramParameter : ParseState)(parser, variable, binding, ranges);
    } else {
        ParseConstant(parser, binding);
    }
}
