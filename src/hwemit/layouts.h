// Building blocks of the emitters and of the formats that tell the chip what they write.
#pragma once

#include "device/device.h"
#include "hwemit/hwemit.h"

// ---- Words ---------------------------------------------------------------------------------------------------------

inline uint32_t* Copy(uint32_t* out, const void* words, int count) {
    memcpy(out, words, size_t(count) * 4);
    return out + count;
}

// ---- Primitives ----------------------------------------------------------------------------------------------------

template <class Layout, class... Vertices> inline void Emit(GLContext* context, Vertices... vertices) {
    uint32_t*& cursor = *context->device.writeCursor;
    uint32_t* out = cursor;
    ((out = Layout::Write(context, out, vertices)), ...);
    cursor = out;
}

template <class Layout> void EmitPoint(GLContext* context, Vertex* a) {
    Emit<Layout>(context, a);
}
template <class Layout> void EmitLine(GLContext* context, Vertex* a, Vertex* b) {
    Emit<Layout>(context, a, b);
}
template <class Layout> void EmitTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    Emit<Layout>(context, a, b, c);
}

template <class Layout>
uint32_t* WriteVertices(const GLContext* context, uint32_t* out, const Vertex* vertices, int count) {
    for (const Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        out = Layout::Write(context, out, vertex);
    }
    return out;
}

template <class Layout>
constexpr EmitterRow Row = {EmitPoint<Layout>, EmitLine<Layout>, EmitTriangle<Layout>, WriteVertices<Layout>};

// ---- Formats -------------------------------------------------------------------------------------------------------

// Adds a word that feeds a slot of the chip.
constexpr void AddWord(VertexFormatDesc* format, uint32_t slot) {
    const uint32_t word = format->size >> 20;
    format->size += 1u << 20;
    format->words |= 1u << word;
    format->highSlots |= slot >= 16 ? 1u << word : 0u;
    format->slots[word / 8] |= (slot & 15) << 4 * (word % 8);
}

// The formats of vertices that begin in one of some ways and go on with sets of two coordinates, for the units from the
// first on.
template <int Beginnings, int MaxSets> class PlainFormats {
public:
    explicit constexpr PlainFormats(VertexFormatDesc (*begin)(int beginning)) {
        for (int newer = 0; newer < 2; ++newer) {
            const uint32_t slotsOfSet = newer ? 4 : 2;
            for (int i = 0; i < Beginnings; ++i) {
                VertexFormatDesc format = begin(i);
                for (int sets = 0; sets <= MaxSets; ++sets) {
                    rows[newer][i][sets] = format;
                    AddWord(&format, 8 + uint32_t(sets) * slotsOfSet);
                    AddWord(&format, 9 + uint32_t(sets) * slotsOfSet);
                }
            }
        }
    }
    const VertexFormatDesc& Find(int beginning, int sets) const { return rows[ChipFamily == 2048][beginning][sets]; }

private:
    VertexFormatDesc rows[2][Beginnings][MaxSets + 1] = {};  // by chip family
};
