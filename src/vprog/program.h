// A loaded vertex program, for the folder's own files.
#pragma once

#include "context/context.h"

enum ProgramOpcode : uint8_t {
    OpAbs,
    OpAdd,
    OpArl,
    OpDp3,
    OpDp4,
    OpDph,
    OpDst,
    OpEx2,
    OpExp,
    OpFlr,
    OpFrc,
    OpLg2,
    OpLit,
    OpLog,
    OpMad,
    OpMax,
    OpMin,
    OpMov,
    OpMul,
    OpPow,
    OpRcp,
    OpRsq,
    OpSge,
    OpSlt,
    OpSub,
    OpSwz,
    OpXpd,
    OpEnd,
};

enum ProgramFile : uint8_t {
    PROGRAM_FILE_TEMPORARY,
    PROGRAM_FILE_ATTRIBUTE,
    PROGRAM_FILE_PARAMETER,
    PROGRAM_FILE_RESULT,
    PROGRAM_FILE_ADDRESS,
    PROGRAM_FILE_NONE,  // not bound yet
};

// What a register holds. The two selectors tell which one: a unit, light, face, plane, parameter ...
enum BindingToken : uint8_t {
    BIND_TEMPORARY,
    BIND_VERTEX_ATTRIB,
    BIND_VERTEX_POSITION,
    BIND_VERTEX_NORMAL,
    BIND_VERTEX_COLOR,
    BIND_VERTEX_FOGCOORD,
    BIND_VERTEX_TEXCOORD,
    BIND_VERTEX_WEIGHT,
    BIND_MATERIAL_AMBIENT,
    BIND_MATERIAL_DIFFUSE,
    BIND_MATERIAL_SPECULAR,
    BIND_MATERIAL_EMISSION,
    BIND_MATERIAL_SHININESS,
    BIND_LIGHT_AMBIENT,
    BIND_LIGHT_DIFFUSE,
    BIND_LIGHT_SPECULAR,
    BIND_LIGHT_POSITION,
    BIND_LIGHT_ATTENUATION,
    BIND_LIGHT_SPOT_DIRECTION,
    BIND_LIGHT_HALF,
    BIND_LIGHTMODEL_AMBIENT,
    BIND_LIGHTMODEL_SCENECOLOR,
    BIND_LIGHTPROD_AMBIENT,
    BIND_LIGHTPROD_DIFFUSE,
    BIND_LIGHTPROD_SPECULAR,
    BIND_TEXGEN_EYE,
    BIND_TEXGEN_OBJECT,
    BIND_FOG_COLOR,
    BIND_FOG_PARAMS,
    BIND_CLIP_PLANE,
    BIND_POINT_SIZE,
    BIND_POINT_ATTENUATION,
    BIND_MODELVIEW_ROW,  // each of the matrices has four, one for each row
    BIND_PROJECTION_ROW = BIND_MODELVIEW_ROW + 4,
    BIND_MVP_ROW = BIND_PROJECTION_ROW + 4,
    BIND_TEXTURE_MATRIX_ROW = BIND_MVP_ROW + 4,
    BIND_PALETTE_ROW = BIND_TEXTURE_MATRIX_ROW + 4,
    BIND_PROGRAM_MATRIX_ROW = BIND_PALETTE_ROW + 4,
    BIND_PROGRAM_ENV = BIND_PROGRAM_MATRIX_ROW + 4,
    BIND_PROGRAM_LOCAL,
    BIND_CONSTANT,
    BIND_RESULT,
    BIND_ADDRESS,
    BIND_NONE,
};
enum MatrixModifier : uint8_t { ModifierNone, ModifierInverse, ModifierTranspose, ModifierInverseTranspose };

enum ProgramResult {
    ResultPosition,
    ResultColor,
    ResultSecondary,
    ResultBackColor,
    ResultBackSecondary,
    ResultFogCoord,
    ResultPointSize,
    ResultTexCoord,
};

struct ProgramBinding {
    ProgramFile file = PROGRAM_FILE_NONE;
    BindingToken token = BIND_NONE;
    uint8_t selector1 = 0, selector2 = 0;
    uint8_t index = 0;  // of the register in its file
};

struct ProgramConstant {
    float value[4];
};

// What a component of a source is taken from.
enum ComponentSelector : uint8_t {
    SelectX,
    SelectY,
    SelectZ,
    SelectW,
    SelectZero,
    SelectOne,
    SelectMinusX,
    SelectMinusY,
    SelectMinusZ,
    SelectMinusW,
    SelectMinusOne,
};

// The least that reading an operand takes.
enum class OperandForm : uint8_t { Register, Components, Unusual };  // as it is; chosen; whatever an operand can be

// Registers are places in the register file of the context.
struct ProgramOperand {
    uint8_t reg;  // when relative, that of the array's first element
    OperandForm form;
    bool negate;
    bool relative;  // to the address register
    int8_t offset;  // when relative
    ComponentSelector components[4];
};

struct ProgramInstruction {
    ProgramOpcode opcode;
    uint8_t reg;
    uint8_t writeMask;  // 1 x, 2 y, 4 z, 8 w
    ProgramOperand sources[3];
};

struct ProgramCounts {
    int32_t instructions, temporaries, addressRegisters;
};

// What a text became. It never changes: contexts that share the object may run it while one of them loads the next.
struct LoadedProgram {
    int32_t refCount;
    bool positionInvariant;
    uint32_t writtenResults;  // one bit for each
    ProgramCounts counts;
    int32_t attribCount, paramCount;
    const ProgramInstruction* instructions;  // the last one is OpEnd
    const ProgramBinding *attribs, *params;
    const ProgramConstant* constants;
    const char* text;
    GLsizei length;
};

struct ProgramObject : NamedObject {
    uint32_t name;
    GLsizei length;
    GLenum format;
    ProgramCounts counts;  // of the last text that was right
    float local[MaxProgramParams][4];
    LoadedProgram* loaded;  // null when the last text was wrong; under the lock of the names
};

// Loads text into an object; the outcome stands in the object and in the context's error position and string.
void LoadProgram(GLContext* context, ProgramObject* program, const char* text, GLsizei length);
void ReleaseLoadedProgram(LoadedProgram* program);  // or null

// Fill the registers that hold vertex attributes, for each vertex, and those that hold state, at validation.
void RefreshProgramAttribs(GLContext* context, const LoadedProgram& program, const Vertex& vertex);
