// Runs parts of generated code on records of their own.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "codegen/blocks.h"
#include "codegen/code_pages.h"

// The pool is zeroed; a test fills what its parts read.
class BlockRunner {
public:
    // One allocation holds the pool, with the code behind it. EmitForEachGroup calls write to fill
    // the body of its loop, and ProtectCode comes after the assembler has finished writing. The
    // pool reference is bound to pages, which therefore has to be declared before it.
    explicit BlockRunner(const std::function<void(Assembler&, TnlConstantPool&)>& write)
        : pages(AllocCodePages(sizeof(TnlConstantPool), CodeSize)), pool(*static_cast<TnlConstantPool*>(pages)) {
        code = CodeBehind(pages, sizeof(TnlConstantPool));
        Assembler assembler(code, CodeSize);
        EmitForEachGroup(assembler, pool, [&] { write(assembler, pool); });
        EXPECT_GT(assembler.Finish(), 0u);
        EXPECT_TRUE(ProtectCode(pages, sizeof(TnlConstantPool), CodeSize));
    }
    ~BlockRunner() { FreeCodePages(pages); }
    BlockRunner(const BlockRunner&) = delete;

    void Run(Vertex* records, int count) {
        pool.first = records;
        pool.left = count;
        // The caller's registers survive.
        auto eax = reinterpret_cast<uintptr_t>(code);
        uint32_t ebx = 1, esi = 2, edi = 3;
        // ebp may be the frame pointer, so it is saved by hand. It holds 4 during the call, and
        // what it holds afterwards leaves through eax, which brought the address in. The pop has
        // to wait for that copy.
        asm volatile("push %%ebp\n mov $4, %%ebp\n call *%%eax\n mov %%ebp, %%eax\n pop %%ebp"
                     : "+a"(eax), "+b"(ebx), "+S"(esi), "+D"(edi)
                     :
                     : "ecx", "edx", "memory", "xmm0", "xmm1", "xmm2", "xmm3", "xmm4", "xmm5", "xmm6", "xmm7");
        EXPECT_TRUE(ebx == 1 && esi == 2 && edi == 3 && eax == 4);
    }
    void Run(std::vector<Vertex>& records) { Run(records.data(), int(records.size())); }

private:
    static constexpr uint32_t CodeSize = 0x8000;
    void* pages;
    uint8_t* code;

public:
    TnlConstantPool& pool;
};

// Records that end where memory ends, and that have nothing in front of them either.
class GuardedRecords {
public:
    // Reserves one more page on either side of the records and commits only what lies between, so
    // that an access beyond them faults. Records of 5000 bytes would get two pages; atEnd then
    // starts them 3192 bytes in, so that they end at the boundary.
    explicit GuardedRecords(int count, bool atEnd) {
        const size_t size = size_t(count) * sizeof(Vertex), pages = (size + PageSize - 1) / PageSize * PageSize;
        block = static_cast<uint8_t*>(VirtualAlloc(nullptr, pages + 2 * PageSize, MEM_RESERVE, PAGE_READWRITE));
        VirtualAlloc(block + PageSize, pages, MEM_COMMIT, PAGE_READWRITE);
        first = reinterpret_cast<Vertex*>(block + PageSize + (atEnd ? pages - size : 0));
    }
    ~GuardedRecords() { VirtualFree(block, 0, MEM_RELEASE); }
    GuardedRecords(const GuardedRecords&) = delete;

    Vertex* first;

private:
    static constexpr size_t PageSize = 4096;
    uint8_t* block;
};
