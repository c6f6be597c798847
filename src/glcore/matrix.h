// Matrix arithmetic within this folder; glcore.h has what others use.
#pragma once

#include "glcore/glcore.h"

// Identity when the elements are so bit for bit, else general.
MatrixType ClassifyIdentityMatrix(const float elements[16]);
// target = target x factor, with its type.
void MultMatrixTyped(Matrix* target, const Matrix* factor);
// The transforms that suit a matrix's type, and those of a stored inverse.
void SetTransformProcs(Matrix* matrix);
void SetInverseTransformProcs(Matrix* inverse);

// The stacks, with identity matrices; false when memory ran out.
bool AllocMatrixStacks(GLContext* context);
void FreeMatrixStacks(GLContext* context);
