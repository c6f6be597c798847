// Vertices that the chip transforms: every word is a copy from the vertex record.
#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwemit/hwemit.h"
#include "hwemit/layouts.h"

constexpr int MaxSets = 3;

// ---- Words ---------------------------------------------------------------------------------------------------------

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

template <HwVertexContent Content, int> struct GeneralLayout {
    static uint32_t* Write(const GLContext* context, uint32_t* out, const Vertex* vertex) {
        out = WriteContent<Content>(out, vertex);
        for (int unit = 0; unit < CoordinateSets(context); ++unit) {
            const uint32_t kind = KindOf(context, unit);
            const float* coords = vertex->texCoord[unit];
            if (kind) {
                out = Copy(out, coords, 2);
            }
            if (const uint32_t third = ThirdCoordinate(kind)) {
                out = Copy(out, &coords[third], 1);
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
    return rows[std::min(sets, MaxSets)][content];
}

void UnpackVertex(const GLContext* context, const uint32_t* words, Vertex* vertex) {
    const HwVertexContent content = HwContentOf(context);
    vertex->flags = VertexEdge;
    memcpy(vertex->object, words, 12);
    vertex->object[3] = 1;
    words += 3;
    if (content == ContentNormal || content == ContentNormalColor) {
        memcpy(vertex->normal, words, 12);
        words += 3;
    }
    if (content != ContentNormal) {
        vertex->packedColor = *words++;
        if (context->hw.brightMaterials) {  // which were all that the chip lit it by
            memcpy(vertex->generic[GenericColor], context->geometry.trackedColor, sizeof vertex->generic[0]);
        } else {
            UnpackColor(vertex->packedColor, vertex->generic[GenericColor]);
        }
    }
    if (content == ContentTwoColors) {
        vertex->packedSecondary = *words++;
    }
    for (int set = 0; set < context->textures.activeCount; ++set, words += 2) {
        memcpy(vertex->texCoord[set], words, 8);
        vertex->texCoord[set][2] = 0;
        vertex->texCoord[set][3] = 1;
    }
}

// ---- Primitives ----------------------------------------------------------------------------------------------------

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

static constexpr VertexFormatDesc BeginFormat(int content) {
    const bool normal = content == ContentNormal || content == ContentNormalColor;
    VertexFormatDesc format = {.flags = normal ? HasNormal : 0};
    for (uint32_t slot = 0; slot < (normal ? 6u : 3u); ++slot) {
        AddWord(&format, slot);
    }
    if (content != ContentNormal) {
        AddWord(&format, 6);
    }
    if (content == ContentTwoColors) {
        AddWord(&format, 7);
    }
    return format;
}
static constexpr PlainFormats<HwVertexContentCount, MaxSets> Formats(BeginFormat);

// The third coordinate of units 0 and 1 has slots of its own behind all others.
static VertexFormatDesc BuildGeneralFormat(const GLContext* context, HwVertexContent content) {
    VertexFormatDesc format = BeginFormat(content);
    for (int unit = 0; unit < CoordinateSets(context); ++unit) {
        const uint32_t kind = KindOf(context, unit), base = 8 + 4 * uint32_t(unit);
        if (!kind) {
            continue;
        }
        AddWord(&format, base);
        AddWord(&format, base + 1);
        if (!(kind & KindPlane)) {
            AddWord(&format, 16 + uint32_t(unit));
            format.flags |= HasThirdCoordinate(unit);
        }
    }
    return format;
}

// ---- Choice --------------------------------------------------------------------------------------------------------

HwEmitters FindObjectEmitters(const GLContext* context, PrimClass primClass) {
    const HwVertexContent content = HwContentOf(context);
    if (ChipFamily == 2048 && AnyUnitOfKind(context, ThreeCoordinateKinds)) {  // the units are looked at one by one
        return {&GeneralRows[content], BuildGeneralFormat(context, content)};
    }
    const int sets = std::min(CoordinateSetsOf(context, primClass), MaxSets);
    return {&FixedRows[sets][content], Formats.Find(content, sets)};
}
