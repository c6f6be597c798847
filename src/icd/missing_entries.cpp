// Stands in for the entry points that the driver doesn't implement yet: they do nothing. A real definition elsewhere
// replaces the weak one here.
#include "icd/entries.h"

#define MISSING(result, name, parameters)                   \
    __attribute__((weak)) result APIENTRY name parameters { \
        return (result)0;                                   \
    }

#define ENTRY(slot, result, Name, parameters, arguments) MISSING(result, Exec##Name, parameters)
#include "icd/gl_entries.inc"
#undef ENTRY

MISSING(HPBUFFERARB, wglCreatePbufferARB, (HDC, int, int, int, const int*))
MISSING(HDC, wglGetPbufferDCARB, (HPBUFFERARB))
MISSING(int, wglReleasePbufferDCARB, (HPBUFFERARB, HDC))
MISSING(BOOL, wglDestroyPbufferARB, (HPBUFFERARB))
MISSING(BOOL, wglQueryPbufferARB, (HPBUFFERARB, int, int*))
MISSING(BOOL, wglBindTexImageARB, (HPBUFFERARB, int))
MISSING(BOOL, wglReleaseTexImageARB, (HPBUFFERARB, int))
MISSING(BOOL, wglSetPbufferAttribARB, (HPBUFFERARB, const int*))
