// The implementations behind the dispatch tables: Exec... runs a command, Compile... records it into a display list.
#pragma once

#include "icd/state.h"

#define ENTRY(slot, result, Name, parameters, arguments) \
    result APIENTRY Exec##Name parameters;               \
    result APIENTRY Compile##Name parameters;
#include "icd/gl_entries.inc"
#undef ENTRY
