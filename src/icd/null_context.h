// The null context, for the folder's own files.
#pragma once

#include "icd/icd.h"

// The context of threads without one; its active table does nothing. False when there is no memory.
bool CreateNullContext();
void FreeNullContext();
