// Entry points that the driver doesn't implement yet: they do nothing.
#include "icd/entries.h"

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
