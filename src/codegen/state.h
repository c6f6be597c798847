// What a context carries of generated code.
#pragma once

struct TnlConstantPool;

struct CodegenState {
    TnlConstantPool* pool;  // null: no code, the portable procedures do all
    void (*place)();        // the pool says with which vertices
    void (*finish)();
};
