// Shared memory and the memory of one process.
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <map>
#include <vector>

#include "os/kernel.h"

namespace Os {

namespace {

constexpr uint32_t PageSize = 4096, Granularity = 0x10000;
constexpr size_t LargestBlock = 0x60000000;

struct Region {
    size_t size;
    std::vector<DWORD> protections;  // one for each page; 0 before it is committed
};

struct Records {
    std::mutex mutex;
    std::map<uintptr_t, size_t> views;
    std::map<uintptr_t, Region> regions;
};

Records& TheRecords() {
    static Records& records = *new Records;
    return records;
}

int NativeProtection(DWORD protection) {
    switch (protection) {
        case PAGE_READWRITE: return PROT_READ | PROT_WRITE;
        case PAGE_EXECUTE_READ: return PROT_READ | PROT_EXEC;
        default: return -1;  // there are systems that refuse memory to write to and to run
    }
}

// The region that holds the whole range, with the range's pages as indices; null when there is none.
Region* FindPages(Records& records, uintptr_t address, size_t size, size_t* first, size_t* last) {
    auto found = records.regions.upper_bound(address);
    if (found == records.regions.begin() || !size) {
        return nullptr;
    }
    auto& [base, region] = *--found;
    if (address - base >= region.size || size > region.size - (address - base)) {
        return nullptr;
    }
    *first = (address - base) / PageSize;
    *last = (address - base + size - 1) / PageSize;
    return &region;
}

bool Protect(uintptr_t address, size_t size, int protection) {
    const uintptr_t start = address / PageSize * PageSize;
    return mprotect(reinterpret_cast<void*>(start), address + size - start, protection) == 0;
}

LPVOID FailAllocation(DWORD error) {
    SetLastError(error);
    return nullptr;
}

}  // namespace

}  // namespace Os

using namespace Os;

HANDLE WINAPI CreateFileMappingA(HANDLE file, LPSECURITY_ATTRIBUTES security, DWORD protection, DWORD sizeHigh,
                                 DWORD sizeLow, LPCSTR name) {
    if (FailsWith("CreateFileMappingA", ERROR_ACCESS_DENIED)) {
        return nullptr;
    }
    if (file != INVALID_HANDLE_VALUE || protection != PAGE_READWRITE || !sizeLow) {
        return FailAllocation(ERROR_INVALID_PARAMETER);
    }
    if (sizeHigh || sizeLow > LargestBlock) {
        return FailAllocation(ERROR_NOT_ENOUGH_MEMORY);
    }
    return AddHandle(OpenObject(KernelObject::Mapping, name, sizeLow));
}

HANDLE WINAPI OpenFileMappingA(DWORD access, BOOL inherit, LPCSTR name) {
    if (FailsWith("OpenFileMappingA", ERROR_FILE_NOT_FOUND)) {
        return nullptr;
    }
    return AddHandle(OpenObject(KernelObject::Mapping, name, 0));
}

LPVOID WINAPI MapViewOfFile(HANDLE handle, DWORD access, DWORD offsetHigh, DWORD offsetLow, SIZE_T size) {
    if (FailsWith("MapViewOfFile", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    const ObjectPointer mapping = FindObject(handle, KernelObject::Mapping);
    if (!mapping) {
        return nullptr;
    }
    const auto wholeSize = static_cast<size_t>(lseek(mapping->file, 0, SEEK_END));
    if (offsetHigh || offsetLow % Granularity || offsetLow >= wholeSize) {
        return FailAllocation(ERROR_INVALID_PARAMETER);
    }
    if (size > wholeSize - offsetLow) {
        return FailAllocation(ERROR_ACCESS_DENIED);
    }
    if (!size) {
        size = wholeSize - offsetLow;
    }
    const int protection = access & FILE_MAP_WRITE ? PROT_READ | PROT_WRITE : PROT_READ;
    void* view = mmap(nullptr, size, protection, MAP_SHARED, mapping->file, static_cast<off_t>(offsetLow));
    if (view == MAP_FAILED) {
        return FailAllocation(ERROR_NOT_ENOUGH_MEMORY);
    }
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    records.views[reinterpret_cast<uintptr_t>(view)] = size;
    ++Counts.mappedViews;
    return view;
}

BOOL WINAPI UnmapViewOfFile(LPCVOID view) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    const auto found = records.views.find(reinterpret_cast<uintptr_t>(view));
    if (found == records.views.end()) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    munmap(const_cast<void*>(view), found->second);
    records.views.erase(found);
    --Counts.mappedViews;
    return TRUE;
}

HGLOBAL WINAPI GlobalAlloc(UINT flags, SIZE_T size) {
    if (FailsWith("GlobalAlloc", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    void* block = size > LargestBlock ? nullptr : flags & GMEM_ZEROINIT ? calloc(1, size) : malloc(size);
    if (!block) {
        return FailAllocation(ERROR_NOT_ENOUGH_MEMORY);
    }
    ++Counts.globalBlocks;
    return block;
}

SIZE_T WINAPI GlobalSize(HGLOBAL block) {
    return malloc_usable_size(block);
}

HGLOBAL WINAPI GlobalFree(HGLOBAL block) {
    if (block) {
        free(block);
        --Counts.globalBlocks;
    }
    return nullptr;
}

LPVOID WINAPI VirtualAlloc(LPVOID address, SIZE_T size, DWORD type, DWORD protection) {
    if (FailsWith("VirtualAlloc", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    const int native = NativeProtection(protection);
    if (!size || native < 0 || !(type & (MEM_COMMIT | MEM_RESERVE)) || (address && type & MEM_RESERVE)) {
        return FailAllocation(ERROR_INVALID_PARAMETER);
    }
    if (size > LargestBlock) {
        return FailAllocation(ERROR_NOT_ENOUGH_MEMORY);
    }
    const bool commits = type & MEM_COMMIT;
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    if (!address) {
        const size_t pages = (size + PageSize - 1) / PageSize;
        void* memory = mmap(nullptr, pages * PageSize, commits ? native : PROT_NONE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory == MAP_FAILED) {
            return FailAllocation(ERROR_NOT_ENOUGH_MEMORY);
        }
        records.regions[reinterpret_cast<uintptr_t>(memory)] = {pages * PageSize,
                                                                std::vector<DWORD>(pages, commits ? protection : 0)};
        ++Counts.virtualBlocks;
        return memory;
    }
    size_t first, last;
    const auto start = reinterpret_cast<uintptr_t>(address);
    Region* region = FindPages(records, start, size, &first, &last);
    if (!region || !Protect(start, size, native)) {
        return FailAllocation(ERROR_INVALID_PARAMETER);
    }
    std::fill(region->protections.begin() + first, region->protections.begin() + last + 1, protection);
    return reinterpret_cast<void*>(start / PageSize * PageSize);
}

BOOL WINAPI VirtualFree(LPVOID address, SIZE_T size, DWORD type) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    const auto found = records.regions.find(reinterpret_cast<uintptr_t>(address));
    if (found == records.regions.end() || size || type != MEM_RELEASE) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    munmap(address, found->second.size);
    records.regions.erase(found);
    --Counts.virtualBlocks;
    return TRUE;
}

BOOL WINAPI VirtualProtect(LPVOID address, SIZE_T size, DWORD protection, LPDWORD former) {
    if (FailsWith("VirtualProtect", ERROR_INVALID_PARAMETER)) {
        return FALSE;
    }
    const int native = NativeProtection(protection);
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    size_t first, last;
    const auto start = reinterpret_cast<uintptr_t>(address);
    Region* region = FindPages(records, start, size, &first, &last);
    if (!region || native < 0 || !former || !region->protections[first] || !Protect(start, size, native)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    *former = region->protections[first];
    std::fill(region->protections.begin() + first, region->protections.begin() + last + 1, protection);
    return TRUE;
}

BOOL WINAPI FlushInstructionCache(HANDLE process, LPCVOID address, SIZE_T size) {
    return !FailsWith("FlushInstructionCache", ERROR_ACCESS_DENIED);
}
