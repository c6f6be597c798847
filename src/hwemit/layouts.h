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

// Sets of two coordinates, for the units from the first on.
constexpr void AddPlainSets(VertexFormatDesc* format, int sets, uint32_t slotsOfSet) {
    for (uint32_t slot = 8; slot < 8 + uint32_t(sets) * slotsOfSet; slot += slotsOfSet) {
        AddWord(format, slot);
        AddWord(format, slot + 1);
    }
}
