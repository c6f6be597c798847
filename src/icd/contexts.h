// The context records, for the folder's own files.
#pragma once

#include "icd/icd.h"

// Lets the calling thread's context go, whatever it answers, and makes the null context current; for a thread that
// ends.
void AbandonCurrentContext();
// At the library's end. Leaves the null context, which threads still have.
void DeleteAllContexts();
