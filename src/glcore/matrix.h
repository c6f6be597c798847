// Matrix arithmetic within this folder; glcore.h has what others use.
#pragma once

#include "glcore/glcore.h"

void MakeIdentityMatrix(Matrix* matrix);
void CopyMatrix(Matrix* destination, const Matrix* source);      // elements and type, not the transform procedures
void MultMatrix(Matrix* out, const Matrix* a, const Matrix* b);  // b x a; out may be b
void InvertMatrix(Matrix* destination, const Matrix* source);    // gives the transposed inverse
void TransposeMatrix(float out[16], const float in[16]);
void TransformPlane(float out[4], const float v[4], const Matrix& matrix);  // row vector x matrix
// Identity when the elements are so bit for bit, else general.
MatrixType ClassifyIdentityMatrix(const float elements[16]);
// target = target x factor, with its type.
void MultMatrixTyped(Matrix* target, const Matrix* factor);
// The transforms that suit a matrix's type, and those of a stored inverse.
void SetTransformProcs(Matrix* matrix);
void SetInverseTransformProcs(Matrix* inverse);

MatrixStack* StackOfMode(GLContext* context);  // that matrix calls act on

// The stacks, with identity matrices; false when memory ran out.
bool AllocMatrixStacks(GLContext* context);
void FreeMatrixStacks(GLContext* context);
