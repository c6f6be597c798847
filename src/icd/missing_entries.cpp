// Stands in for the entry points that the driver doesn't implement yet: they do nothing. A real definition elsewhere
// replaces the weak one here.
#include "icd/entries.h"

#define ENTRY(slot, result, Name, parameters, arguments)             \
    __attribute__((weak)) result APIENTRY Exec##Name parameters {    \
        return (result)0;                                            \
    }                                                                \
    __attribute__((weak)) result APIENTRY Compile##Name parameters { \
        return (result)0;                                            \
    }
#include "icd/gl_entries.inc"
#undef ENTRY
