#include "pixel/component_tables.h"

#include <algorithm>
#include <utility>

#include "pixel/packed_types.h"

// Pixels of one to four bytes, and then the packed types.
static constexpr int LayoutCount = 4 + PackedTypeCount;
static constexpr PackedType LayoutOf(int index) {
    return index < 4 ? PackedType{GL_UNSIGNED_BYTE, index + 1, index + 1, {{0, 8}, {8, 8}, {16, 8}, {24, 8}}}
                     : PackedTypes[index - 4];
}

static constexpr bool HasFewBits(const PackedType& layout) {
    return std::all_of(layout.field, layout.field + layout.count, [](PackedField field) { return field.bits <= 8; });
}

bool HasFewBits(GLenum type) {
    const int packed = FindPackedType(type);
    return packed < 0 ? type == GL_UNSIGNED_BYTE : HasFewBits(PackedTypes[packed]);
}

// ---- The step ------------------------------------------------------------------------------------------------------

template <int Index, int To, int... Component> static void LookUp(const ComponentTables& tables, int count,
                                                                  const uint8_t* from, uint8_t* to,
                                                                  std::integer_sequence<int, Component...>) {
    constexpr PackedType layout = LayoutOf(Index);
    for (; count > 0; --count, from += layout.bytes, to += To) {
        uint32_t stored = 0;
        if constexpr (layout.bytes == 3) {  // a copy of three bytes would have to wait for its parts
            stored = Load<uint16_t>(from) | uint32_t(from[2]) << 16;
        } else {
            memcpy(&stored, from, layout.bytes);
        }
        const uint32_t pixel =
            (tables.changes[Component][stored >> layout.field[Component].shift & layout.field[Component].Max()] ^ ... ^
             tables.zeros);
        memcpy(to, &pixel, To);
    }
}

template <int Index, int To> static void LookUpPixels(GLContext*, PixelSpanInfo* span, const void* in, void* out) {
    if constexpr (constexpr PackedType layout = LayoutOf(Index); HasFewBits(layout)) {
        LookUp<Index, To>(*span->tables, span->count, static_cast<const uint8_t*>(in), static_cast<uint8_t*>(out),
                          std::make_integer_sequence<int, layout.count>());
    }
}

template <int... Index> static SpanModifier LookUpStep(int index, int bytes, std::integer_sequence<int, Index...>) {
    static constexpr SpanModifier steps[][4] = {
        {LookUpPixels<Index, 1>, LookUpPixels<Index, 2>, LookUpPixels<Index, 3>, LookUpPixels<Index, 4>}...};
    return steps[index][bytes - 1];
}

// ---- The tables ----------------------------------------------------------------------------------------------------

void ComponentTables::ShortenChain(GLContext* context, PixelSpanInfo* span, RowBuffers& buffers) {
    const PixelImageDesc &src = span->src, &dst = span->dst;
    if (span->modifierCount < 2 || !HasFewBits(src.type) || (src.swapBytes && src.elementBytes > 1) ||
        dst.groupBytes > 4 || dst.type == GL_BITMAP) {
        return;
    }
    const int packed = FindPackedType(src.type), index = packed < 0 ? src.elements - 1 : packed + 4;
    const PackedType layout = LayoutOf(index);
    int values = 0;
    for (int c = 0; c < layout.count; ++c) {
        values += 1 << layout.field[c].bits;
    }
    if (int64_t(span->width) * span->height * span->depth < 2 * values) {
        return;  // the tables would cost more than they save
    }
    for (int c = 0; c < layout.count; ++c) {
        uint32_t row[256], converted[256];
        auto* stored = reinterpret_cast<uint8_t*>(row);
        span->count = 1 << layout.field[c].bits;
        for (int value = 0; value < span->count; ++value) {
            const uint32_t pixel = uint32_t(value) << layout.field[c].shift;
            memcpy(stored + value * layout.bytes, &pixel, size_t(layout.bytes));
        }
        buffers.Run(context, span, row, converted);
        for (int value = 0; value < span->count; ++value) {
            changes[c][value] = 0;
            memcpy(&changes[c][value], reinterpret_cast<uint8_t*>(converted) + value * dst.groupBytes,
                   size_t(dst.groupBytes));
        }
        zeros = changes[c][0];
        std::for_each(changes[c], changes[c] + span->count, [this](uint32_t& pixel) { pixel ^= zeros; });
    }
    span->tables = this;
    span->modifiers[0] = LookUpStep(index, dst.groupBytes, std::make_integer_sequence<int, LayoutCount>());
    span->modifierCount = 1;
}
