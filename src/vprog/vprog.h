// Vertex programs: what other folders call of them.
#pragma once

#include "context/context.h"

// Runs the current program: reads the vertex's attributes, writes its clip position where the program sets it, colours
// and texture coordinates.
void RunVertexProgram(GLContext* context, Vertex* vertex);
// Takes up a change of the program, or of state that it reads.
void ValidateVertexProgram(GLContext* context);

// Whether the vertices get their distance in the fog from the program, whatever the source that is set.
bool ProgramSetsFog(const GLContext* context);
// Whether it sets the places of vertices; otherwise they stand, bit by bit, where they would without it.
bool ProgramSetsPositions(const GLContext* context);

bool InitProgramState(GLContext* context);  // at creation; false when memory ran out
void FreeProgramState(GLContext* context);
void SharePrograms(GLContext* context, GLContext* source);
