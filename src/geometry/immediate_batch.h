// The open primitive, for those who add to it: its vertices are records, or lie in the chip's vertex data and are drawn
// by 16-bit indices.
#pragma once

#include "device/device.h"
#include "geometry/primitives.h"

// The window's buffers were made anew since glBegin. The state names the old ones until the next primitive: what is
// left of this one isn't drawn.
inline bool BuffersAreStale(const GLContext* context) {
    return context->device.dropQueue;
}

// Takes up vertices with the current attributes, which arrays can then overwrite; as many as there is room for, but one
// at least.
struct NewRecords {
    Vertex* first;
    int count;
};
NewRecords AddRecords(GLContext* context, int wanted);
// The same for vertices that the caller draws itself, while the batch is empty.
NewRecords PrepareRecords(GLContext* context, int wanted);

void OpenDirectBatch(GLContext* context);
// At the write limit: gives what is complete its indices, and makes room.
void ContinueDirectBatch(GLContext* context);
// The state is about to change: the next vertex goes into a new primitive.
void MarkDirectBatchStale(GLContext* context);
// The rest of the primitive needs more than the data has room for: its vertices become records.
void TakeBackVertices(GLContext* context);
void EndDirectBatch(GLContext* context);

// ---- Vertices that primitives share --------------------------------------------------------------------------------

// Opens a primitive with room for so many vertices, which the caller writes at the answer; null when that is too many.
uint32_t* OpenSharedVertices(GLContext* context, int count);
// Takes them up; answers the index of the first.
uint32_t EndSharedVertices(GLContext* context, uint32_t* end);

// Writes the indices of primitives into the open one. Their vertices have the numbers of a list, counted from a base.
template <class Numbers> class IndexWriter {
public:
    IndexWriter(GLContext* context, uint32_t base, const Numbers& numbers)
        : context(context), base(base), numbers(numbers), next(NextIndex(context)) {}
    ~IndexWriter() { EndIndices(context, next); }
    IndexWriter(const IndexWriter&) = delete;

    void Point(int a) { Add(Index(a)); }
    void Line(int a, int b) { Add(Index(a), Index(b)); }
    void Triangle(int a, int b, int c) { Add(Index(a), Index(b), Index(c)); }
    void TrianglePair(int i) {
        const uint32_t second = Index(i - 1), third = Index(i);
        AddPair(Index(i - 2) | second << 16);
        AddPair(third * 0x10001);
        AddPair(second | uint32_t(Index(i + 1)) << 16);
    }
    void Quad(int a, int b, int c, int d) {
        ForEachHalf(Index(a), Index(b), Index(c), Index(d),
                    [this](uint16_t i, uint16_t j, uint16_t k, HiddenSides) { Add(i, j, k); });
    }

protected:
    uint16_t Index(int vertex) const { return uint16_t(base + numbers[vertex]); }
    void AddPair(uint32_t pair) {
        memcpy(next, &pair, sizeof pair);
        next += 2;
    }
    template <class... Indices> void Add(Indices... indices) { ((*next++ = indices), ...); }

    GLContext* const context;
    const uint32_t base;
    const Numbers numbers;
    uint16_t* next;
};
