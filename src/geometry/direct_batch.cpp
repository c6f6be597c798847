#include <algorithm>

#include "device/device.h"
#include "geometry/immediate_batch.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"
#include "hwemit/hwemit.h"

constexpr int PartSize = 2048;  // vertices that get their indices at once

// ---- The vertex data -----------------------------------------------------------------------------------------------

static uint32_t WordsOfVertex(const GLContext* context) {
    return context->device.agp.vertexBytes / 4;
}

// Where glVertex may write up to before somebody has to look.
static void SetWriteLimit(GLContext* context) {
    const AgpCommandBuffer& agp = context->device.agp;
    const auto room = std::max<ptrdiff_t>(agp.limit - agp.cursor, 0);
    const auto part = static_cast<ptrdiff_t>(PartSize * WordsOfVertex(context));
    ImmediateBatch& batch = context->geometry.batch;
    batch.writeLimit = batch.cursor + std::min(room, part);
}

static void OpenPrimitive(GLContext* context) {
    DeviceState& device = context->device;
    AgpCommandBuffer& agp = device.agp;
    ImmediateBatch& batch = context->geometry.batch;
    device.directVertexMode = true;
    device.beginObjectPrim(context, context->hw.primCodes[ClassOfMode(context->geometry.mode)]);
    device.directVertexMode = false;
    device.writeCursor = Config.directAGP ? &agp.cursor : &agp.stagingCursor;
    batch.first = uint32_t(agp.cursor - agp.dataStart) / WordsOfVertex(context);
    if (batch.first > 0xFFFF - PartSize) {  // indices have 16 bits
        ClosePrimitive(context);
        return OpenPrimitive(context);
    }
    batch.count = batch.drawn = 0;
    batch.cursor = *device.writeCursor;
    SetWriteLimit(context);
}

// Tells the buffer how far the vertices go. They may be written beside it, and copied when the primitive closes.
static void CommitVertices(GLContext* context) {
    AgpCommandBuffer& agp = context->device.agp;
    *context->device.writeCursor = context->geometry.batch.cursor;
    if (!Config.directAGP) {
        agp.cursor = agp.dataStart + (agp.stagingCursor - agp.stagingMark);
    }
}

// ---- Indices -------------------------------------------------------------------------------------------------------

struct InOrder {
    uint32_t operator[](int vertex) const { return uint32_t(vertex); }
};

class BatchIndices : public IndexWriter<InOrder> {
public:
    explicit BatchIndices(GLContext* context) : IndexWriter(context, context->geometry.batch.first, {}) {}
    void TrianglePair(int i) {
        AddPair(PairOf(i - 2, i - 1));
        AddPair(PairOf(i, i));
        AddPair(PairOf(i - 1, i + 1));
    }

private:
    // A sum that a loop can carry on.
    uint32_t PairOf(int first, int second) const { return base * 0x10001 + uint32_t(first) + (uint32_t(second) << 16); }
};

static void DrawComplete(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    CommitVertices(context);
    batch.drawn = ForEachPrimitive(context->geometry.mode, batch.drawn, batch.count, BatchIndices(context));
}

// ---- The batch -----------------------------------------------------------------------------------------------------

void OpenDirectBatch(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    batch.stale = false;
    OpenPrimitive(context);
    batch.form = WordsOfVertex(context) == 4 ? BatchForm::DirectPlain : BatchForm::Direct;
}

struct SharedVertices {
    int count;
    int list[3];
};

// The vertices that primitives to come share with those before: among the first `count`, which all have been looked at.
static SharedVertices FindShared(GLenum mode, int count, int drawn) {
    SharedVertices shared = {};
    int first = count - 1;
    switch (mode) {
        case GL_POINTS:
        case GL_LINES:
        case GL_TRIANGLES:
        case GL_QUADS: first = drawn; break;
        case GL_TRIANGLE_STRIP:  // an even number of vertices less keeps the winding
        case GL_QUAD_STRIP: first = count - 2 - (count & 1); break;
        case GL_LINE_STRIP: break;
        default:
            if (count > 1) {
                shared.list[shared.count++] = 0;
            }
    }
    for (int i = std::max(first, 0); i < count; ++i) {
        shared.list[shared.count++] = i;
    }
    return shared;
}

// Goes on in a new primitive. The newest vertices may not have been looked at yet.
static void ReopenPrimitive(GLContext* context, int newest) {
    ImmediateBatch& batch = context->geometry.batch;
    const GLenum mode = context->geometry.mode;
    SharedVertices shared = FindShared(mode, batch.count - newest, batch.drawn);
    // Lists and quadrilaterals begin at their first vertex; the others have drawn what these vertices complete.
    const bool fromFirst = mode == GL_POINTS || mode == GL_LINES || mode == GL_TRIANGLES || mode >= GL_QUADS;
    const int drawn = fromFirst && mode != GL_POLYGON ? 0 : shared.count;

    const size_t words = WordsOfVertex(context);
    uint32_t vertices[4][16];
    const uint32_t* written = batch.cursor - size_t(batch.count) * words;
    int count = 0;
    for (; count < shared.count; ++count) {
        memcpy(vertices[count], written + size_t(shared.list[count]) * words, words * 4);
    }
    if (newest) {
        memcpy(vertices[count++], written + size_t(batch.count - 1) * words, words * 4);
    }
    ClosePrimitive(context);
    OpenPrimitive(context);
    for (int i = 0; i < count; ++i) {
        memcpy(batch.cursor, vertices[i], words * 4);
        batch.cursor += words;
    }
    batch.count = count;
    batch.drawn = drawn;
}

// Drops the rest of a primitive that was submitted from outside, as by SwapBuffers, or has no buffers any more.
static bool GiveUpLostBatch(GLContext* context) {
    DeviceState& device = context->device;
    if (device.agp.reservedBlock && !BuffersAreStale(context)) {
        return false;
    }
    ImmediateBatch& batch = context->geometry.batch;
    batch.form = BatchForm::Closed;
    batch.count = 0;
    device.writeCursor = &device.agp.cursor;
    return true;
}

void MarkDirectBatchStale(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    if (GiveUpLostBatch(context)) {
        return;
    }
    DrawComplete(context);
    batch.stale = true;
    batch.writeLimit = nullptr;
}

void TakeBackVertices(GLContext* context) {
    if (GiveUpLostBatch(context)) {
        return;
    }
    DrawComplete(context);
    context->device.writeCursor = &context->device.agp.cursor;
    ImmediateBatch& batch = context->geometry.batch;
    const size_t words = WordsOfVertex(context);
    const uint32_t* first = batch.cursor - size_t(batch.count) * words;
    const auto takeBack = [&](int index, Vertex* record) {
        UnpackVertex(context, first + size_t(index) * words, record);
    };
    const Continuation next = ContinueAfter(context->geometry.mode, batch.count);
    batch.split = next.drawn > 0;
    if (batch.count > 0) {
        takeBack(0, &batch.loopStart);
    }
    for (int i = 0; i < next.kept; ++i) {
        takeBack(next.from[i], &batch.records[i]);
    }
    batch.count = next.kept;
    batch.form = BatchForm::Records;
}

void ContinueDirectBatch(GLContext* context) {
    const DeviceState& device = context->device;
    ImmediateBatch& batch = context->geometry.batch;
    if (GiveUpLostBatch(context)) {
        return;
    }
    if (batch.stale) {
        batch.stale = false;
        return ReopenPrimitive(context, 1);
    }
    DrawComplete(context);
    const bool full = device.agp.cursor >= device.agp.limit || device.queue.cursor > device.queue.limit ||
                      batch.first + uint32_t(batch.count) + PartSize > 0xFFFF;
    if (full) {
        ReopenPrimitive(context, 0);
    } else {
        SetWriteLimit(context);
    }
}

void EndDirectBatch(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    if (GiveUpLostBatch(context)) {
        return;
    }
    DrawComplete(context);
    if (context->geometry.mode == GL_LINE_LOOP && batch.count > 1) {
        BatchIndices(context).Line(batch.count - 1, 0);
    }
    context->device.writeCursor = &context->device.agp.cursor;
}

// ---- Vertices that primitives share --------------------------------------------------------------------------------

uint32_t* OpenSharedVertices(GLContext* context, int count) {
    const AgpCommandBuffer& agp = context->device.agp;
    const ImmediateBatch& batch = context->geometry.batch;
    const auto fits = [&] {
        return int64_t(count) * WordsOfVertex(context) <= agp.end - agp.cursor &&
               batch.first + uint32_t(count) <= 0xFFFF;
    };
    OpenPrimitive(context);
    for (const ContextProc makeRoom : {ClosePrimitive, FlushCommandBuffer}) {
        if (!fits()) {
            makeRoom(context);
            OpenPrimitive(context);
        }
    }
    if (fits()) {
        return batch.cursor;
    }
    context->device.writeCursor = &context->device.agp.cursor;
    return nullptr;
}

uint32_t EndSharedVertices(GLContext* context, uint32_t* end) {
    context->geometry.batch.cursor = end;
    CommitVertices(context);
    context->device.writeCursor = &context->device.agp.cursor;
    return context->geometry.batch.first;
}
