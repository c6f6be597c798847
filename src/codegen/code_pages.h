// Memory for generated code: pages of their own that are written first and then run, never both at a time.
#pragma once

#include "context/basics.h"

// Data for the code comes first and stays writable. Null when the system has no memory.
void* AllocCodePages(uint32_t dataSize, uint32_t codeSize);
// Where the code goes.
uint8_t* CodeBehind(void* pages, uint32_t dataSize);
// From now on the code runs, and can't be written; false when the system refuses.
bool ProtectCode(void* pages, uint32_t dataSize, uint32_t codeSize);
void FreeCodePages(void* pages);
