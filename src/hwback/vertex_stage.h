// Texture coordinates that the driver computes for vertices that the chip transforms.
#pragma once

#include "context/context.h"

void TransformHwVertices(GLContext* context, Vertex* vertices, int count);
