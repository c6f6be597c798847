#include "glcore/name_table.h"

#include <algorithm>
#include <utility>

constexpr uint32_t MaxName = 0xFFFFFFFF;
constexpr uint32_t MaxMergedRange = 1024;  // ranges with objects grow together up to here
constexpr uint32_t ObjectBlock = 16;       // names that get room for objects at once

// ---- The tree ------------------------------------------------------------------------------------------------------

static NameTableNode* NewNode(GLContext* context) {
    return static_cast<NameTableNode*>(context->allocator.allocate(context, sizeof(NameTableNode)));
}

static NamedObject** NewObjectArray(GLContext* context, uint32_t count) {
    return static_cast<NamedObject**>(context->allocator.allocateArray(context, count, sizeof(NamedObject*)));
}

static void FreeNode(GLContext* context, NameTableNode* node) {
    context->allocator.release(context, node->objects);
    context->allocator.release(context, node);
}

NameTableNode* FindNameLeaf(const NameTable* table, uint32_t name) {
    NameTableNode* node = table->root;
    if (!node || node->last < name) {
        return nullptr;
    }
    while (node->children[0]) {
        NameTableNode** child = node->children;
        while ((*child)->last < name) {
            ++child;
        }
        node = *child;
    }
    return node;
}

// The leaf that holds a name.
static NameTableNode* FindName(const NameTable* table, uint32_t name) {
    NameTableNode* leaf = FindNameLeaf(table, name);
    return leaf && leaf->first <= name ? leaf : nullptr;
}

// Appends a node's children to a row; answers the new count.
static int AppendChildren(NameTableNode** row, int count, const NameTableNode* node) {
    for (NameTableNode* child : node->children) {
        if (child) {
            row[count++] = child;
        }
    }
    return count;
}

// Brings the largest names up to date from a node's parent to the root.
static void UpdateLastNames(NameTableNode* node) {
    while ((node = node->parent)) {
        for (const NameTableNode* child : node->children) {
            if (child) {
                node->last = child->last;
            }
        }
    }
}

// Gives a node its children, and brings the largest names up to date from there to the root.
static void SetChildren(NameTableNode* node, NameTableNode* const* row, int count) {
    for (int i = 0; i < 3; ++i) {
        node->children[i] = i < count ? row[i] : nullptr;
    }
    for (int i = 0; i < count; ++i) {
        row[i]->parent = node;
    }
    UpdateLastNames(row[0]);
}

// Puts a node right before or after another one of its level; full nodes above are split. False, with the tree as it
// was, when memory ran out.
static bool InsertBeside(GLContext* context, NameTable* table, NameTableNode* neighbour, NameTableNode* added,
                         bool after) {
    NameTableNode* parent = neighbour->parent;
    if (!parent) {
        parent = NewNode(context);
        if (!parent) {
            return false;
        }
        parent->children[0] = neighbour;
        table->root = parent;
    }
    NameTableNode* row[4];
    int count = AppendChildren(row, 0, parent);
    NameTableNode** place = std::find(row, row + count, neighbour) + after;
    std::copy_backward(place, row + count, row + count + 1);
    *place = added;
    if (++count == 4) {
        NameTableNode* upper = NewNode(context);
        if (!upper || !InsertBeside(context, table, parent, upper, true)) {
            context->allocator.release(context, upper);
            return false;
        }
        SetChildren(upper, row + 2, 2);
        count = 2;
    }
    SetChildren(parent, row, count);
    return true;
}

static NameTableNode* NewLeaf(GLContext* context, uint32_t first, uint32_t last) {
    NameTableNode* leaf = NewNode(context);
    if (leaf) {
        leaf->first = first;
        leaf->last = last;
    }
    return leaf;
}

// Adds a range that no leaf holds yet, without objects; null when memory ran out.
static NameTableNode* AddLeaf(GLContext* context, NameTable* table, uint32_t first, uint32_t last) {
    NameTableNode* leaf = NewLeaf(context, first, last);
    if (leaf && !table->root) {
        table->root = leaf;
    } else if (leaf) {
        NameTableNode* neighbour = FindNameLeaf(table, std::min(last, table->root->last));
        if (!InsertBeside(context, table, neighbour, leaf, last > neighbour->last)) {
            FreeNode(context, leaf);
            return nullptr;
        }
    }
    return leaf;
}

static void RemoveChild(NameTableNode* parent, NameTableNode* child) {
    NameTableNode* row[3];
    const int count = AppendChildren(row, 0, parent);
    SetChildren(parent, row, int(std::remove(row, row + count, child) - row));
}

// Takes a leaf out of the tree; the leaf itself stays.
static void RemoveLeaf(GLContext* context, NameTable* table, NameTableNode* leaf) {
    NameTableNode* node = leaf->parent;
    if (!node) {
        table->root = nullptr;
        return;
    }
    RemoveChild(node, leaf);
    // A node left with one child shares the children of a neighbour, or becomes one with it.
    while (!node->children[1]) {
        NameTableNode* parent = node->parent;
        if (!parent) {
            table->root = node->children[0];
            table->root->parent = nullptr;
            FreeNode(context, node);
            return;
        }
        NameTableNode** left = std::find(parent->children, parent->children + 3, node);
        left -= left != parent->children;
        NameTableNode *lower = left[0], *upper = left[1], *row[4];
        const int count = AppendChildren(row, AppendChildren(row, 0, lower), upper);
        if (count == 4) {
            SetChildren(lower, row, 2);
            SetChildren(upper, row + 2, 2);
            return;
        }
        SetChildren(lower, row, count);
        RemoveChild(parent, upper);
        FreeNode(context, upper);
        node = parent;
    }
}

// ---- Ranges --------------------------------------------------------------------------------------------------------

// Parts a leaf before a name inside it; answers the upper part, null when memory ran out.
static NameTableNode* SplitLeaf(GLContext* context, NameTable* table, NameTableNode* leaf, uint32_t name) {
    NameTableNode* upper = NewLeaf(context, name, leaf->last);
    if (!upper) {
        return nullptr;
    }
    if (leaf->objects) {
        const uint32_t count = leaf->last - name + 1;
        upper->objects = NewObjectArray(context, count);
        if (upper->objects) {
            std::copy_n(leaf->objects + (name - leaf->first), count, upper->objects);
        }
    }
    if (!leaf->objects != !upper->objects || !InsertBeside(context, table, leaf, upper, true)) {
        FreeNode(context, upper);
        return nullptr;
    }
    leaf->last = name - 1;
    UpdateLastNames(leaf);
    return upper;
}

// Makes a part of a leaf's range a leaf of its own; null when memory ran out.
static NameTableNode* CutLeaf(GLContext* context, NameTable* table, NameTableNode* leaf, uint32_t first,
                              uint32_t last) {
    if (leaf->first < first) {
        leaf = SplitLeaf(context, table, leaf, first);
    }
    if (leaf && leaf->last > last && !SplitLeaf(context, table, leaf, last + 1)) {
        return nullptr;
    }
    return leaf;
}

// Makes one leaf of two that touch, when neither holds objects, or both do and not too many.
static void MergeLeaves(GLContext* context, NameTable* table, NameTableNode* lower, NameTableNode* upper) {
    if (!lower->objects != !upper->objects) {
        return;
    }
    if (lower->objects) {
        const uint32_t lowerCount = upper->first - lower->first, count = upper->last - lower->first + 1;
        if (count > MaxMergedRange) {
            return;
        }
        void* objects = context->allocator.reallocate(context, lower->objects, count * sizeof(NamedObject*));
        if (!objects) {
            return;
        }
        lower->objects = static_cast<NamedObject**>(objects);
        std::copy_n(upper->objects, count - lowerCount, lower->objects + lowerCount);
    }
    const uint32_t last = upper->last;
    RemoveLeaf(context, table, upper);
    FreeNode(context, upper);
    lower->last = last;
    UpdateLastNames(lower);
}

// Joins a leaf with those that touch it.
static void CoalesceLeaf(GLContext* context, NameTable* table, NameTableNode* leaf) {
    NameTableNode* next = leaf->last < MaxName ? FindName(table, leaf->last + 1) : nullptr;
    if (next) {
        MergeLeaves(context, table, leaf, next);
    }
    NameTableNode* previous = leaf->first ? FindName(table, leaf->first - 1) : nullptr;
    if (previous) {
        MergeLeaves(context, table, previous, leaf);
    }
}

// ---- Tables --------------------------------------------------------------------------------------------------------

NameTableLock::NameTableLock(NameTable* table) : table(table) {
    EnterCriticalSection(&table->lock);
}

NameTableLock::~NameTableLock() {
    LeaveCriticalSection(&table->lock);
}

NameTable* CreateNameTable(GLContext* context) {
    auto table = static_cast<NameTable*>(context->allocator.allocate(context, sizeof(NameTable)));
    if (!table) {
        SetGLError(GL_OUT_OF_MEMORY);
        return nullptr;
    }
    table->refCount = 1;
    InitializeCriticalSection(&table->lock);
    return table;
}

NameTable* ShareNameTable(NameTable* table) {
    InterlockedIncrement(&table->refCount);
    return table;
}

static void ReleaseObjects(GLContext* context, NameTableNode* leaf) {
    if (leaf->objects) {
        std::for_each_n(leaf->objects, leaf->last - leaf->first + 1,
                        [context](NamedObject* object) { UnlockNamedObject(context, object); });
    }
}

static void FreeTree(GLContext* context, NameTableNode* node) {
    for (NameTableNode* child : node->children) {
        if (child) {
            FreeTree(context, child);
        }
    }
    ReleaseObjects(context, node);
    FreeNode(context, node);
}

void ReleaseNameTable(GLContext* context, NameTable*& table) {
    if (table && InterlockedDecrement(&table->refCount) == 0) {
        if (table->root) {
            FreeTree(context, table->root);
        }
        DeleteCriticalSection(&table->lock);
        context->allocator.release(context, table);
    }
    table = nullptr;
}

// ---- Names ---------------------------------------------------------------------------------------------------------

// Takes the lowest gap that is wide enough, and there the names next to a range without objects, which then grows.
uint32_t ReserveNames(GLContext* context, NameTable* table, uint32_t count) {
    NameTableLock lock(table);
    uint64_t start = 1;  // of the gap between two leaves
    NameTableNode *before = nullptr, *after;
    for (;;) {
        after = start <= MaxName ? FindNameLeaf(table, uint32_t(start)) : nullptr;
        const uint64_t end = after ? after->first : uint64_t(MaxName) + 1;
        if (start + count <= end) {
            break;
        }
        if (!after) {
            return 0;
        }
        before = after;
        start = uint64_t(after->last) + 1;
    }

    NameTableNode* leaf = before;
    auto first = uint32_t(start);
    if (before && !before->objects) {
        before->last += count;
        UpdateLastNames(before);
    } else if (after && !after->objects) {
        first = after->first -= count;
        leaf = after;
    } else {
        leaf = AddLeaf(context, table, first, first + count - 1);
        if (!leaf) {
            SetGLError(GL_OUT_OF_MEMORY);
            return 0;
        }
    }
    CoalesceLeaf(context, table, leaf);
    return first;
}

void GenNames(GLContext* context, NameTable* table, uint32_t count, GLuint* names) {
    if (!names || !count) {
        return;
    }
    const uint32_t first = ReserveNames(context, table, count);
    if (!first) {
        SetGLError(GL_OUT_OF_MEMORY);
        return;
    }
    for (uint32_t i = 0; i < count; ++i) {
        names[i] = first + i;
    }
}

bool IsName(NameTable* table, uint32_t name) {
    NameTableLock lock(table);
    return FindName(table, name) != nullptr;
}

void DeleteNameRange(GLContext* context, NameTable* table, uint32_t first, uint32_t count) {
    if (!count) {
        return;
    }
    const uint32_t last = count > MaxName - first ? MaxName : first + count - 1;
    NameTableNode* removed = nullptr;  // linked by their parents
    {
        NameTableLock lock(table);
        for (;;) {
            NameTableNode* leaf = FindNameLeaf(table, first);
            if (!leaf || leaf->first > last) {
                break;
            }
            leaf = CutLeaf(context, table, leaf, std::max(first, leaf->first), std::min(last, leaf->last));
            if (!leaf) {
                SetGLError(GL_OUT_OF_MEMORY);
                break;
            }
            RemoveLeaf(context, table, leaf);
            leaf->parent = removed;
            removed = leaf;
        }
    }
    // The end of an object can take long, and can come back to the table.
    while (removed) {
        NameTableNode* leaf = std::exchange(removed, removed->parent);
        ReleaseObjects(context, leaf);
        FreeNode(context, leaf);
    }
}

// ---- Objects -------------------------------------------------------------------------------------------------------

// A leaf with room for an object under a name, which may lie in a leaf without objects. Null when memory ran out; the
// same names are then in use as before.
static NameTableNode* MakeObjectLeaf(GLContext* context, NameTable* table, NameTableNode* leaf, uint32_t name) {
    uint32_t low = name, high = name;
    if (leaf) {
        // A block around the name; what would be left of the range at either end is worth no leaf when it is short.
        const uint32_t first = leaf->first, last = leaf->last;
        low = name - first > ObjectBlock / 2 ? name - ObjectBlock / 2 : first;
        high = last - low >= ObjectBlock ? low + ObjectBlock - 1 : last;
        low = low - first < ObjectBlock ? first : low;
        high = last - high < ObjectBlock ? last : high;
    }
    NamedObject** objects = NewObjectArray(context, high - low + 1);
    if (objects) {
        leaf = leaf ? CutLeaf(context, table, leaf, low, high) : AddLeaf(context, table, name, name);
        if (leaf) {
            leaf->objects = objects;
            return leaf;
        }
        context->allocator.release(context, objects);
    }
    return nullptr;
}

bool StoreNamedObject(GLContext* context, NameTable* table, uint32_t name, NamedObject* object) {
    NamedObject* old = nullptr;
    {
        NameTableLock lock(table);
        NameTableNode* leaf = FindName(table, name);
        if (object && !(leaf && leaf->objects)) {
            leaf = MakeObjectLeaf(context, table, leaf, name);
        } else if (!leaf) {
            leaf = AddLeaf(context, table, name, name);
        }
        if (!leaf) {
            SetGLError(GL_OUT_OF_MEMORY);
            return false;
        }
        if (leaf->objects) {
            old = std::exchange(leaf->objects[name - leaf->first], object);
        }
        CoalesceLeaf(context, table, leaf);
    }
    UnlockNamedObject(context, old);
    return true;
}

static NamedObject* LockObject(const NameTableNode* leaf, uint32_t name) {
    NamedObject* object = leaf && leaf->objects ? leaf->objects[name - leaf->first] : nullptr;
    if (object) {
        InterlockedIncrement(&object->refCount);
    }
    return object;
}

NamedObject* LockNamedObject(NameTable* table, uint32_t name) {
    NameTableLock lock(table);
    return LockObject(FindName(table, name), name);
}

// `Decode` reads the number at an address.
template <int Size, class Decode> static void LockBatch(const NameTable* table, uint32_t count, uint32_t base,
                                                        const void* names, NamedObject** objects, Decode decode) {
    auto bytes = static_cast<const uint8_t*>(names);
    const NameTableNode* leaf = nullptr;
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t name = base + decode(bytes + i * Size);
        if (!leaf || name < leaf->first || name > leaf->last) {
            leaf = FindName(table, name);
        }
        objects[i] = LockObject(leaf, name);
    }
}

void LockNamedObjectBatch(NameTable* table, uint32_t count, GLenum type, uint32_t base, const void* names,
                          NamedObject** objects) {
    NameTableLock lock(table);
    auto run = [=]<class T>(T) {
        LockBatch<sizeof(T)>(table, count, base, names, objects,
                             [](const uint8_t* element) { return uint32_t(Load<T>(element)); });
    };
    switch (type) {
        case GL_BYTE: return run(GLbyte());
        case GL_UNSIGNED_BYTE: return run(GLubyte());
        case GL_SHORT: return run(GLshort());
        case GL_UNSIGNED_SHORT: return run(GLushort());
        case GL_INT:
        case GL_UNSIGNED_INT: return run(GLuint());
        case GL_FLOAT:  // the sum is cut to an integer, not the element
            return LockBatch<4>(table, count, 0, names, objects, [base](const uint8_t* element) {
                return uint32_t(Truncate<int64_t>(double(base) + Load<GLfloat>(element)));
            });
        case GL_2_BYTES:
            return LockBatch<2>(table, count, base, names, objects,
                                [](const uint8_t* b) { return uint32_t(b[0] << 8 | b[1]); });
        case GL_3_BYTES:
            return LockBatch<3>(table, count, base, names, objects,
                                [](const uint8_t* b) { return uint32_t(b[0] << 16 | b[1] << 8 | b[2]); });
        case GL_4_BYTES:
            return LockBatch<4>(table, count, base, names, objects, [](const uint8_t* b) {
                return uint32_t(b[0]) << 24 | uint32_t(b[1] << 16 | b[2] << 8 | b[3]);
            });
    }
}

void UnlockNamedObject(GLContext* context, NamedObject* object) {
    if (object && InterlockedDecrement(&object->refCount) == 0) {
        object->destroy(context, object);
    }
}
