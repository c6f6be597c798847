// The registers of the chip's transform and lighting.
#pragma once

#include "context/context.h"

void EmitViewportRegs(GLContext* context);
void EmitMatrixRegs(GLContext* context);  // projection x modelview, and modelview alone
void EmitNormalMatrixRegs(GLContext* context);
void EmitMaterialRegs(GLContext* context);
void EmitLightRegs(GLContext* context);
void EmitLightModelRegs(GLContext* context);

// Builds the control words and takes up changed lights.
void ValidateHwLighting(GLContext* context);
