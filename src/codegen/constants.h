// What generated code needs of the GL state. Each takes up one part of it, whole.
#pragma once

#include "codegen/pool.h"

void TakeUpNormals(GLContext* context, TnlConstantPool& pool);
void TakeUpLighting(const GLContext* context, TnlConstantPool& pool);
void TakeUpFog(const GLContext* context, TnlConstantPool& pool);
void TakeUpTexCoords(const GLContext* context, TnlConstantPool& pool);
