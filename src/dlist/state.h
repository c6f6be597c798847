// Display lists: what a context carries of them.
#pragma once

#include "context/basics.h"

struct NameTable;
struct VertexRun;

// The records of the open list. They may move, and hold no addresses of their own.
struct ListArena {
    uint8_t* records;
    uint32_t size, capacity;
    uint32_t materials, materialsEnd;  // where the last record of materials lies; 0: there is none
};

struct ListState {
    NameTable* names;
    ListArena arena;
    int32_t callDepth;
    GLenum mode;           // of the open list
    GLuint openList;       // 0: none
    VertexRun* packedRun;  // takes the vertices of a list that is being closed
};
