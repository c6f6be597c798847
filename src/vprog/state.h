// Vertex programs: what a context carries of them.
#pragma once

#include "context/basics.h"

struct NameTable;
struct ProgramObject;

constexpr int MaxProgramMatrices = 8;
constexpr int MaxProgramParams = 96;

struct ProgramState {
    ProgramObject *current, *list, *defaultProgram;
    float env[MaxProgramParams][4];
    int32_t errorPosition;
    const char* errorString;
    NameTable* names;
    bool pointSizeOn;
};
