// GL's comparison functions, as its tests of alpha, depth and stencil should apply them.
#pragma once

#include <GL/gl.h>

inline bool Passes(GLenum function, double value, double stored) {
    switch (function) {
        case GL_NEVER: return false;
        case GL_LESS: return value < stored;
        case GL_EQUAL: return value == stored;
        case GL_LEQUAL: return value <= stored;
        case GL_GREATER: return value > stored;
        case GL_NOTEQUAL: return value != stored;
        case GL_GEQUAL: return value >= stored;
        default: return true;
    }
}
