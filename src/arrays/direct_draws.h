// Draws whose vertices go from the arrays straight into what the chip reads.
#pragma once

#include <algorithm>

#include "arrays/elements.h"
#include "arrays/vertex_words.h"
#include "geometry/immediate_batch.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"

constexpr int RunSize = 144;  // vertices that one test for room covers: whole primitives of every kind

// False where vertices make primitives in their own order: those need no indices.
inline bool SharesVertices(GLenum mode) {
    return mode != GL_POINTS && mode != GL_LINES && mode != GL_TRIANGLES;
}

template <class Elements>
inline uint32_t* WriteRun(const VertexWords& words, const Elements& elements, int first, int count, uint32_t* out) {
    if constexpr (std::is_same_v<Elements, ElementRange>) {
        return words.writeRange(words, elements[first], count, out);
    } else {
        uint32_t run[RunSize];
        for (int i = 0; i < count; ++i) {
            run[i] = elements[first + i];
        }
        return words.writeList(words, run, count, out);
    }
}

// ---- Into the shared buffer ----------------------------------------------------------------------------------------

// Writes locked elements once for many primitives that share them, which are drawn by index. False where none are
// shared, or they have no room.
template <class Elements>
bool DrawLockedElements(GLContext* context, GLenum mode, const VertexWords& words, const Elements& elements) {
    constexpr int partSize = 12000;  // whose indices have room behind one test of the queue
    const ElementRange shared = FindSharedRange(context->arrays, elements);
    if (!shared.count || mode == GL_LINE_LOOP) {
        return false;
    }
    for (int next = 0, end = 0; end < elements.count && !BuffersAreStale(context);) {
        uint32_t* out = OpenSharedVertices(context, shared.count);
        if (!out) {
            return false;
        }
        out = words.writeRange(words, shared.first, shared.count, out);
        const uint32_t first = EndSharedVertices(context, out);
        end = std::min(end + partSize, elements.count);
        next = ForEachPrimitive(mode, next, end, IndexWriter(context, first - shared.first, elements));
    }
    return true;
}

// Goes on as glVertex does in a batch that is drawn by index.
template <class Elements> void FillDirectBatch(GLContext* context, const VertexWords& words, const Elements& elements) {
    ImmediateBatch& batch = context->geometry.batch;
    const auto vertexWords = int(context->device.agp.vertexBytes / 4);
    int done = 0;
    while (done < elements.count && batch.form >= BatchForm::Direct) {
        const int room = batch.cursor < batch.writeLimit ? int(batch.writeLimit - batch.cursor) : 0;
        int count = std::min(RunSize, elements.count - done);
        if (room < count * vertexWords) {
            count = std::max(room / vertexWords, 1);
        }
        batch.cursor = WriteRun(words, elements, done, count, batch.cursor);
        batch.count += count;
        done += count;
        if (batch.cursor >= batch.writeLimit) {
            ContinueDirectBatch(context);
        }
    }
}

// ---- Into packets --------------------------------------------------------------------------------------------------

// Gathers the vertices of primitives, with those that they share written again for each.
template <class Elements> class PacketRuns {
public:
    PacketRuns(GLContext* context, uint32_t code, const VertexWords& words, const Elements& elements)
        : context(context), words(words), elements(elements), code(code) {}
    ~PacketRuns() { Write(); }
    PacketRuns(const PacketRuns&) = delete;

    void Point(int a) { Add(a); }
    void Line(int a, int b) { Add(a, b); }
    void Triangle(int a, int b, int c) { Add(a, b, c); }

private:
    template <class... Vertices> void Add(Vertices... vertices) {
        if (count + int(sizeof...(vertices)) > RunSize) {
            Write();
        }
        ((run[count++] = elements[vertices]), ...);
    }
    void Write() {
        if (count > 0) {
            context->device.beginObjectPrim(context, code);
            uint32_t*& cursor = *context->device.writeCursor;
            cursor = words.writeList(words, run, count, cursor);
            count = 0;
        }
    }

    GLContext* context;
    const VertexWords& words;
    const Elements& elements;
    uint32_t code;
    int count = 0;
    uint32_t run[RunSize];
};

// Points, lines and triangles of their own need no look at each primitive.
template <class Elements> void WriteWholeRuns(GLContext* context, uint32_t code, GLenum mode, const VertexWords& words,
                                              const Elements& elements) {
    const int corners = mode == GL_POINTS ? 1 : mode == GL_LINES ? 2 : 3;
    const int total = elements.count - elements.count % corners;
    for (int done = 0; done < total; done += RunSize) {
        context->device.beginObjectPrim(context, code);
        uint32_t*& cursor = *context->device.writeCursor;
        cursor = WriteRun(words, elements, done, std::min(total - done, RunSize), cursor);
    }
}

template <class Elements>
void WritePackets(GLContext* context, GLenum mode, const VertexWords& words, const Elements& elements) {
    if (BuffersAreStale(context)) {
        return;
    }
    const uint32_t code = context->hw.primCodes[ClassOfMode(mode)];
    if (!SharesVertices(mode)) {
        return WriteWholeRuns(context, code, mode, words, elements);
    }
    PacketRuns<Elements> runs(context, code, words, elements);
    ForEachPrimitive(mode, 0, elements.count, runs);
    if (mode == GL_LINE_LOOP && elements.count > 1) {
        runs.Line(elements.count - 1, 0);
    }
}

// Inside glBegin and glEnd.
template <class Elements>
void DrawWords(GLContext* context, GLenum mode, const VertexWords& words, const Elements& elements) {
    if (context->geometry.batch.form >= BatchForm::Direct) {
        FillDirectBatch(context, words, elements);
    } else {
        WritePackets(context, mode, words, elements);
    }
}
