// Pixel rectangles: what other folders call of them.
#pragma once

#include "context/context.h"

// Reads a 32 x 32 bit pattern from the application's memory under the unpack state.
void UnpackStipple(GLContext* context, const GLubyte* mask, PolygonStipple* pattern);
// Writes one under the pack state.
void PackStipple(GLContext* context, const PolygonStipple& pattern, GLubyte* mask);

void DrawPixelsGeneric(GLContext*, GLsizei width, GLsizei height, GLenum format, GLenum type, const void* pixels,
                       bool tight);
void ReadPixelsGeneric(GLContext*, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type,
                       void* pixels);
void CopyPixelsGeneric(GLContext*, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format);
void RasterizeBitmapSw(GLContext*, GLsizei width, GLsizei height, GLfloat xOrigin, GLfloat yOrigin, GLfloat xMove,
                       GLfloat yMove, const GLubyte* bits);

// ---- Life of a context ---------------------------------------------------------------------------------------------
// At creation, or at the first make-current; false when memory ran out. A free takes up whatever was made.

bool InitPixelState(GLContext* context);
void FreePixelState(GLContext* context);
