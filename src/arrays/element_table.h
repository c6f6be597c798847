// Which types and sizes each kind of array may have, and how its elements reach the entry points.
#pragma once

#include "arrays/state.h"

struct ElementTable {
    ElementProc entries[11][5];  // [type - GL_BYTE][size]; an empty entry means that the API refuses the pair

    ElementProc Find(GLenum type, int size) const {
        return type >= GL_BYTE && type <= GL_DOUBLE ? entries[type - GL_BYTE][size] : nullptr;
    }
};

extern const ElementTable VertexElements, NormalElements, ColorElements, SecondaryColorElements, FogCoordElements,
    IndexElements, TexCoordElements, EdgeFlagElements, GenericElements, NormalizedGenericElements;

// The bytes of a tightly packed element.
int ElementBytes(GLenum type, int size);
