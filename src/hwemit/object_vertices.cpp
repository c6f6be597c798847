// Vertices that the chip transforms: every word is a copy from the vertex record.
#include "device/device.h"
#include "hwemit/hwemit.h"

constexpr int MaxSets = 3;

// ---- Words ---------------------------------------------------------------------------------------------------------

static inline uint32_t* Copy(uint32_t* out, const void* words, int count) {
    memcpy(out, words, size_t(count) * 4);
    return out + count;
}

template <HwVertexContent Content> static inline uint32_t* WriteContent(uint32_t* out, const Vertex* vertex) {
    out = Copy(out, vertex->object, 3);
    if constexpr (Content == ContentNormal || Content == ContentNormalColor) {
        out = Copy(out, vertex->normal, 3);
    }
    if constexpr (Content != ContentNormal) {
        *out++ = vertex->packedColor;
    }
    if constexpr (Content == ContentTwoColors) {
        *out++ = vertex->packedSecondary;
    }
    return out;
}

template <HwVertexContent Content, int Sets> struct FixedLayout {
    static inline uint32_t* Write(const GLContext*, uint32_t* out, const Vertex* vertex) {
        out = WriteContent<Content>(out, vertex);
        for (int set = 0; set < Sets; ++set) {
            out = Copy(out, vertex->texCoord[set], 2);
        }
        return out;
    }
};

// The kind of a unit's coordinates; the one behind those in use is an emulation's.
static uint32_t KindOf(const GLContext* context, int unit) {
    return unit == context->textures.activeCount ? uint32_t(KindPlane) : context->textures.kinds >> 4 * unit & 15;
}

static int SetsToSend(const GLContext* context) {
    return context->textures.activeCount + (context->hw.emulationUnitOn ? 1 : 0);
}

template <HwVertexContent Content, int> struct GeneralLayout {
    static uint32_t* Write(const GLContext* context, uint32_t* out, const Vertex* vertex) {
        out = WriteContent<Content>(out, vertex);
        for (int unit = 0; unit < SetsToSend(context); ++unit) {
            const uint32_t kind = KindOf(context, unit);
            const float* coords = vertex->texCoord[unit];
            if (kind) {
                out = Copy(out, coords, 2);
            }
            if (kind && !(kind & KindPlane)) {
                out = Copy(out, kind == KindProjective || kind == (KindProjective | KindCube) ? coords + 3 : coords + 2,
                           1);
            }
        }
        return out;
    }
};

// ---- Current attributes --------------------------------------------------------------------------------------------

template <HwVertexContent Content, int Sets> static uint32_t* PackAttribs(const GLContext* context, uint32_t* out) {
    const CurrentAttribs& current = context->state.current;
    if constexpr (Content == ContentNormal || Content == ContentNormalColor) {
        out = Copy(out, current.normal, 3);
    }
    if constexpr (Content != ContentNormal) {
        *out++ = current.packedColor;
    }
    if constexpr (Content == ContentTwoColors) {
        *out++ = current.packedSecondaryColor;
    }
    for (int set = 0; set < Sets; ++set) {
        out = Copy(out, current.texCoord[set], 2);
    }
    return out;
}

template <int Sets> static constexpr PackProc PackRow[HwVertexContentCount] = {
    PackAttribs<ContentColor, Sets>, PackAttribs<ContentNormal, Sets>, PackAttribs<ContentNormalColor, Sets>,
    PackAttribs<ContentTwoColors, Sets>};

PackProc FindPackProc(HwVertexContent content, int sets) {
    static constexpr const PackProc* rows[MaxSets + 1] = {PackRow<0>, PackRow<1>, PackRow<2>, PackRow<3>};
    return rows[sets][content];
}

// ---- Primitives ----------------------------------------------------------------------------------------------------

template <class Layout, class... Vertices> static inline void Emit(GLContext* context, Vertices... vertices) {
    uint32_t*& cursor = *context->device.writeCursor;
    uint32_t* out = cursor;
    ((out = Layout::Write(context, out, vertices)), ...);
    cursor = out;
}

template <class Layout> static void EmitPoint(GLContext* context, Vertex* a) {
    Emit<Layout>(context, a);
}
template <class Layout> static void EmitLine(GLContext* context, Vertex* a, Vertex* b) {
    Emit<Layout>(context, a, b);
}
template <class Layout> static void EmitTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    Emit<Layout>(context, a, b, c);
}

struct EmitterRow {
    PointProc point;
    LineProc line;
    TriangleProc triangle;
};

template <class Layout> static constexpr EmitterRow Row = {EmitPoint<Layout>, EmitLine<Layout>, EmitTriangle<Layout>};

#define ROWS_FOR(Layout, sets)                                                                                    \
    {                                                                                                             \
        Row<Layout<ContentColor, sets>>, Row<Layout<ContentNormal, sets>>, Row<Layout<ContentNormalColor, sets>>, \
            Row<Layout<ContentTwoColors, sets>>                                                                   \
    }
static constexpr EmitterRow FixedRows[MaxSets + 1][HwVertexContentCount] = {
    ROWS_FOR(FixedLayout, 0), ROWS_FOR(FixedLayout, 1), ROWS_FOR(FixedLayout, 2), ROWS_FOR(FixedLayout, 3)};
static constexpr EmitterRow GeneralRows[HwVertexContentCount] = ROWS_FOR(GeneralLayout, 0);
#undef ROWS_FOR

// ---- Formats -------------------------------------------------------------------------------------------------------

// Adds a word that feeds a slot of the chip.
static void AddWord(VertexFormatDesc* format, uint32_t slot) {
    const uint32_t word = format->size >> 20;
    format->size += 1u << 20;
    format->words |= 1u << word;
    format->highSlots |= slot >= 16 ? 1u << word : 0u;
    format->slots[word / 8] |= (slot & 15) << 4 * (word % 8);
}

static VertexFormatDesc BuildFormat(HwVertexContent content, int sets) {
    static constexpr uint32_t codes[] = {0x42, 0x13, 0x53, 0xC2};
    VertexFormatDesc format = {.code = codes[content] | uint32_t(sets) << 8};
    const bool normal = content == ContentNormal || content == ContentNormalColor;
    for (uint32_t slot = 0; slot < (normal ? 6u : 3u); ++slot) {
        AddWord(&format, slot);
    }
    if (content != ContentNormal) {
        AddWord(&format, 6);
    }
    if (content == ContentTwoColors) {
        AddWord(&format, 7);
    }
    const uint32_t step = ChipFamily == 2048 ? 4 : 2;
    for (uint32_t set = 0; set < uint32_t(sets); ++set) {
        AddWord(&format, 8 + step * set);
        AddWord(&format, 9 + step * set);
    }
    return format;
}

// The third coordinate of units 0 and 1 has slots of its own behind all others.
static VertexFormatDesc BuildGeneralFormat(const GLContext* context, HwVertexContent content) {
    VertexFormatDesc format = BuildFormat(content, 0);
    const int sets = SetsToSend(context);
    for (int unit = 0; unit < sets; ++unit) {
        const uint32_t kind = KindOf(context, unit), base = 8 + 4 * uint32_t(unit);
        if (!kind) {
            continue;
        }
        AddWord(&format, base);
        AddWord(&format, base + 1);
        if (!(kind & KindPlane)) {
            AddWord(&format, 16 + uint32_t(unit));
            format.code |= 0x40400000u >> 2 * unit;
        }
    }
    format.code |= uint32_t(sets) << 8;
    return format;
}

// ---- Choice --------------------------------------------------------------------------------------------------------

template <class Proc> static HwEmitter<Proc> Find(const GLContext* context, HwVertexContent content, int sets,
                                                  bool general, Proc EmitterRow::*proc) {
    return general ? HwEmitter<Proc>{GeneralRows[content].*proc, BuildGeneralFormat(context, content)}
                   : HwEmitter<Proc>{FixedRows[sets][content].*proc, BuildFormat(content, sets)};
}

HwEmitter<PointProc> FindPointEmitterHw(const GLContext* context, HwVertexContent content, int sets, bool general) {
    return Find(context, content, sets, general, &EmitterRow::point);
}
HwEmitter<LineProc> FindLineEmitterHw(const GLContext* context, HwVertexContent content, int sets, bool general) {
    return Find(context, content, sets, general, &EmitterRow::line);
}
HwEmitter<TriangleProc> FindTriangleEmitterHw(const GLContext* context, HwVertexContent content, int sets,
                                              bool general) {
    return Find(context, content, sets, general, &EmitterRow::triangle);
}
