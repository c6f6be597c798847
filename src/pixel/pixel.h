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

// ---- Images ---------------------------------------------------------------------------------------------------------
// Whoever moves an image describes both ends, lays them out, and calls a transfer procedure of the context.

int ElementsPerPixel(GLenum format, GLenum type);
int BytesPerElement(GLenum type);  // 0 for no type

// Describe an image of the application, under its unpack state (not when `tight`) or its pack state.
void InitUnpackSpanInfo(GLContext* context, PixelSpanInfo* span, int width, int height, int depth, GLenum format,
                        GLenum type, const void* pixels, bool tight);
void InitPackSpanInfo(GLContext* context, PixelSpanInfo* span, int width, int height, int depth, GLenum format,
                      GLenum type, void* pixels);
// Describes the floats of a colour table as a source.
void DescribeTableImage(PixelImageDesc* image, int width, int height, GLenum baseFormat, const float* data);

// Describes a rectangle of the read buffer as the source, and cuts it to the window. False: nothing is left of it.
void InitFramebufferReadSpan(GLContext* context, PixelSpanInfo* span, int x, int y, int width, int height);
bool ClipReadRectangle(GLContext* context, PixelSpanInfo* span);

// Compute strides and the first pixel of an end; reset the span's flags.
void ComputeSrcImageLayout(PixelSpanInfo* span);
void ComputeDstImageLayout(PixelSpanInfo* span);

// Copies an image out of the application's memory into tight rows, as display lists keep it. Null when there is none
// or memory ran out. The caller frees it with the context's allocator.
void* UnpackClientImage(GLContext* context, int width, int height, int depth, GLenum format, GLenum type,
                        const void* pixels);
// Bytes of such an image.
uint64_t ImageSizeBytes(int width, int height, int depth, GLenum format, GLenum type);

// ---- Life of a context ---------------------------------------------------------------------------------------------
// At creation, or at the first make-current; false when memory ran out. A free takes up whatever was made.

bool InitPixelState(GLContext* context);
void FreePixelState(GLContext* context);
