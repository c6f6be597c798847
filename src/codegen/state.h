// What a context carries of generated code.
#pragma once

#include <cstdint>

struct TnlConstantPool;

// What the code has to take up anew before the next run, besides the state groups that were validated (DirtyGroup).
enum CodeDirtyBit : uint32_t {
    CodeDirtyPlaces = 0x40000000,     // viewport and depth range
    CodeDirtyMaterials = 0x80000000,  // changed within a primitive, too
};

struct CodegenState {
    TnlConstantPool* pool;  // null: there is no code
    void (*place)();        // the pool says with which vertices
    void (*finish)();
    uint32_t dirty;
    uint32_t needs;  // vertex flags: the pool follows the state only in what vertices need
};
