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
    explicit BlockRunner(const std::function<void(Assembler&, TnlConstantPool&)>& write)
        : pages(AllocCodePages(sizeof(TnlConstantPool), CodeSize)), pool(*static_cast<TnlConstantPool*>(pages)) {
        uint8_t* bytes = CodeBehind(pages, sizeof(TnlConstantPool));
        Assembler code(bytes, CodeSize);
        EmitForEachGroup(code, pool, [&] { write(code, pool); });
        EXPECT_GT(code.Finish(), 0u);
        EXPECT_TRUE(ProtectCode(pages, sizeof(TnlConstantPool), CodeSize));
        run = reinterpret_cast<void (*)()>(bytes);
    }
    ~BlockRunner() { FreeCodePages(pages); }
    BlockRunner(const BlockRunner&) = delete;

    void Run(Vertex* records, int count) {
        pool.first = records;
        pool.left = count;
        run();
    }
    void Run(std::vector<Vertex>& records) { Run(records.data(), int(records.size())); }

private:
    static constexpr uint32_t CodeSize = 0x8000;
    void* pages;

public:
    TnlConstantPool& pool;

private:
    void (*run)();
};
