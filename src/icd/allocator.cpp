#include <algorithm>

#include "icd/threads.h"

void* WglMalloc(size_t size) {
    return size ? GlobalAlloc(GPTR, size) : nullptr;
}

void* WglCalloc(size_t count, size_t size) {
    size_t bytes;
    return __builtin_mul_overflow(count, size, &bytes) ? nullptr : WglMalloc(bytes);
}

void* WglRealloc(void* block, size_t size) {
    if (!size) {
        WglFree(block);
        return nullptr;
    }
    void* grown = WglMalloc(size);
    if (grown && block) {
        memcpy(grown, block, std::min<size_t>(GlobalSize(block), size));
        WglFree(block);
    }
    return grown;
}

void WglFree(void* block) {
    if (block) {
        GlobalFree(block);
    }
}

const AllocatorTable ContextAllocator = {
    .allocate = [](GLContext*, size_t size) { return WglMalloc(size); },
    .allocateArray = [](GLContext*, size_t count, size_t size) { return WglCalloc(count, size); },
    .reallocate = [](GLContext*, void* block, size_t size) { return WglRealloc(block, size); },
    .release = [](GLContext*, void* block) { WglFree(block); },
};
