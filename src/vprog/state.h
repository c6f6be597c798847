// Vertex programs: what a context carries of them.
#pragma once

#include "context/basics.h"

struct LoadedProgram;
struct NameTable;
struct ProgramObject;

constexpr int MaxProgramMatrices = 8;
constexpr int MaxProgramParams = 96;  // registers, and also the numbers of env and of local parameters
constexpr int MaxProgramAttribs = 16;
constexpr int MaxProgramTemporaries = 12;
constexpr int MaxProgramResults = 15;
constexpr int MaxProgramInstructions = 128;
constexpr int MaxAddressRegisters = 1;
constexpr int MaxVertexUnits = 4;

// The registers of a program, one file behind the other. Loading resolves each operand to its place here.
enum ProgramRegister {
    RegisterTemporaries,
    RegisterAttribs = RegisterTemporaries + MaxProgramTemporaries,
    RegisterParams = RegisterAttribs + MaxProgramAttribs,
    RegisterResults = RegisterParams + MaxProgramParams,
    RegisterAddress = RegisterResults + MaxProgramResults,
    RegisterZero = RegisterAddress + MaxAddressRegisters,  // never written: what lies outside a file reads as this
    ProgramRegisterCount,
};

struct ProgramState {
    ProgramObject* current;         // never null after the context's creation
    ProgramObject* defaultProgram;  // name 0
    LoadedProgram* running;         // of the current one, since the last validation; null: nothing is loaded
    uint32_t projectedUnits;        // bit u for unit u, to which it gives a q other than 1
    float env[MaxProgramParams][4];
    int32_t errorPosition;  // of the last load; -1: none
    const char* errorString;
    NameTable* names;
    float registers[ProgramRegisterCount][4];
};
