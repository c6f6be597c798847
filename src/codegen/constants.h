// What generated code needs of the GL state. Each takes up one part of it, whole.
#pragma once

#include "codegen/pool.h"

void TakeUpPlaces(GLContext* context, TnlConstantPool& pool);
void TakeUpNormals(GLContext* context, TnlConstantPool& pool);
void TakeUpLights(GLContext* context, TnlConstantPool& pool);
void TakeUpMaterials(GLContext* context, TnlConstantPool& pool);
void TakeUpFog(GLContext* context, TnlConstantPool& pool);
void TakeUpTexCoords(GLContext* context, TnlConstantPool& pool);
