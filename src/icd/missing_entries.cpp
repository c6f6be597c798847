// Entry points that the driver doesn't implement yet: they do nothing.
#include "icd/entries.h"

void APIENTRY ExecCompressedTexImage1DARB(GLenum, GLint, GLenum, GLsizei, GLint, GLsizei, const void*) {}
void APIENTRY ExecCompressedTexImage2DARB(GLenum, GLint, GLenum, GLsizei, GLsizei, GLint, GLsizei, const void*) {}
void APIENTRY ExecCompressedTexImage3DARB(GLenum, GLint, GLenum, GLsizei, GLsizei, GLsizei, GLint, GLsizei,
                                          const void*) {}
void APIENTRY ExecCompressedTexSubImage1DARB(GLenum, GLint, GLint, GLsizei, GLenum, GLsizei, const void*) {}
void APIENTRY ExecCompressedTexSubImage2DARB(GLenum, GLint, GLint, GLint, GLsizei, GLsizei, GLenum, GLsizei,
                                             const void*) {}
void APIENTRY ExecCompressedTexSubImage3DARB(GLenum, GLint, GLint, GLint, GLint, GLsizei, GLsizei, GLsizei, GLenum,
                                             GLsizei, const void*) {}
void APIENTRY ExecGetCompressedTexImageARB(GLenum, GLint, void*) {}
void APIENTRY ExecSampleCoverageARB(GLfloat, GLboolean) {}

HPBUFFERARB APIENTRY wglCreatePbufferARB(HDC, int, int, int, const int*) {
    return nullptr;
}
HDC APIENTRY wglGetPbufferDCARB(HPBUFFERARB) {
    return nullptr;
}
int APIENTRY wglReleasePbufferDCARB(HPBUFFERARB, HDC) {
    return 0;
}
BOOL APIENTRY wglDestroyPbufferARB(HPBUFFERARB) {
    return FALSE;
}
BOOL APIENTRY wglQueryPbufferARB(HPBUFFERARB, int, int*) {
    return FALSE;
}
BOOL APIENTRY wglBindTexImageARB(HPBUFFERARB, int) {
    return FALSE;
}
BOOL APIENTRY wglReleaseTexImageARB(HPBUFFERARB, int) {
    return FALSE;
}
BOOL APIENTRY wglSetPbufferAttribARB(HPBUFFERARB, const int*) {
    return FALSE;
}
