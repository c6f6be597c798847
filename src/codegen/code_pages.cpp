/*
 * Puts data and code into one block and makes the code part alone executable; rounding the data
 * size up to whole pages keeps the two from sharing a page.
 */
#include "codegen/code_pages.h"

constexpr uint32_t PageSize = 4096;

static uint32_t WholePages(uint32_t size) {
    // 5000 bytes become 8192, and 0 stays 0.
    return (size + PageSize - 1) / PageSize * PageSize;
}

void* AllocCodePages(uint32_t dataSize, uint32_t codeSize) {
    return VirtualAlloc(nullptr, WholePages(dataSize) + codeSize, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE);
}

uint8_t* CodeBehind(void* pages, uint32_t dataSize) {
    return static_cast<uint8_t*>(pages) + WholePages(dataSize);
}

bool ProtectCode(void* pages, uint32_t dataSize, uint32_t codeSize) {
    uint8_t* code = CodeBehind(pages, dataSize);
    DWORD former;
    return VirtualProtect(code, codeSize, PAGE_EXECUTE_READ, &former) &&
           FlushInstructionCache(GetCurrentProcess(), code, codeSize);
}

void FreeCodePages(void* pages) {
    if (pages) {
        VirtualFree(pages, 0, MEM_RELEASE);
    }
}
