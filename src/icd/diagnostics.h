// Start and end of the error log.
#pragma once

#include "icd/icd.h"

// Decides whether messages go to the file "OGLError.txt": by the environment, else by the registry.
void ReadErrorLogLevel();
void CloseErrorLog();
