// Display lists: what a context carries of them.
#pragma once

#include "context/basics.h"

struct NameTable;
struct ListArena;

struct ListState {
    NameTable* names;
    ListArena* arena;
    int32_t callDepth;
    GLenum mode;      // of the open list
    GLuint openList;  // 0: none
};
