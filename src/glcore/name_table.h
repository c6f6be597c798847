// The tree behind a name table.
#pragma once

#include "glcore/glcore.h"

// A node of a 2-3 tree whose leaves are ranges of names: disjoint, ascending and all at the same depth.
struct NameTableNode {
    NameTableNode* parent;
    NameTableNode* children[3];  // two or three, in order; none in a leaf
    uint32_t last;               // the largest name below
    // Of leaves:
    uint32_t first;
    NamedObject** objects;  // one for each name, or null; no array while the whole range has none
};

struct NameTable {
    NameTableNode* root;
    int32_t refCount;
    CRITICAL_SECTION lock;
};

// The first leaf that ends at a name or after it.
NameTableNode* FindNameLeaf(const NameTable* table, uint32_t name);
