// Start and end of the error log.
#pragma once

#include "icd/icd.h"

// Decides whether messages go to the file "OGLError.txt": by the environment, else by the registry.
void ReadErrorLogLevel();
void CloseErrorLog();

// A registry value of up to four bytes; 0 when it is missing or longer.
uint32_t ReadRegistryDword(HKEY key, const char* name);
