// The implementations behind the dispatch tables, and the functions that applications get by name only.
#pragma once

#include <GL/wglext.h>

#include "icd/state.h"

// Exec... runs a command, Compile... records it into a display list.
#define ENTRY(slot, result, Name, parameters, arguments) \
    result APIENTRY Exec##Name parameters;               \
    result APIENTRY Compile##Name parameters;
#define IMMEDIATE(slot, result, Name, parameters, arguments) result APIENTRY Exec##Name parameters;
#include "icd/gl_entries.inc"
#undef ENTRY

// The ...EXT names of the pixel-format functions are the same functions.
const char* WINAPI wglGetExtensionsStringARB(HDC dc);
const char* WINAPI wglGetExtensionsStringEXT();
BOOL WINAPI wglSwapIntervalEXT(int interval);
int WINAPI wglGetSwapIntervalEXT();
BOOL WINAPI wglGetPixelFormatAttribivARB(HDC dc, int format, int plane, UINT count, const int* ids, int* values);
BOOL WINAPI wglGetPixelFormatAttribfvARB(HDC dc, int format, int plane, UINT count, const int* ids, FLOAT* values);
BOOL WINAPI wglChoosePixelFormatARB(HDC dc, const int* intRequests, const FLOAT* floatRequests, UINT maximum,
                                    int* formats, UINT* count);

void* WINAPI wglAllocateMemoryNV(GLsizei size, GLfloat readFrequency, GLfloat writeFrequency, GLfloat priority);
void WINAPI wglFreeMemoryNV(void* memory);

HPBUFFERARB WINAPI wglCreatePbufferARB(HDC dc, int format, int width, int height, const int* attributes);
HDC WINAPI wglGetPbufferDCARB(HPBUFFERARB pbuffer);
int WINAPI wglReleasePbufferDCARB(HPBUFFERARB pbuffer, HDC dc);
BOOL WINAPI wglDestroyPbufferARB(HPBUFFERARB pbuffer);
BOOL WINAPI wglQueryPbufferARB(HPBUFFERARB pbuffer, int attribute, int* value);
BOOL WINAPI wglBindTexImageARB(HPBUFFERARB pbuffer, int buffer);
BOOL WINAPI wglReleaseTexImageARB(HPBUFFERARB pbuffer, int buffer);
BOOL WINAPI wglSetPbufferAttribARB(HPBUFFERARB pbuffer, const int* attributes);

GLuint APIENTRY glBufferRegionEnabled();
GLuint APIENTRY glNewBufferRegion(GLenum type);
void APIENTRY glDeleteBufferRegion(GLuint region);
void APIENTRY glReadBufferRegion(GLuint region, GLint x, GLint y, GLsizei width, GLsizei height);
void APIENTRY glDrawBufferRegion(GLuint region, GLint x, GLint y, GLsizei width, GLsizei height, GLint xDest,
                                 GLint yDest);
