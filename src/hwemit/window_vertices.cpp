// Vertices that the driver has transformed, lit and fogged: place in the window, colours, texture coordinates.
#include <algorithm>
#include <cfloat>

#include "device/device.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"
#include "hwemit/hwemit.h"
#include "hwemit/layouts.h"

// ---- Words ---------------------------------------------------------------------------------------------------------

static uint32_t* WritePlace(const GLContext* context, uint32_t* out, const Vertex* vertex, float inverseW) {
    const float place[4] = {vertex->window[0] - (context->window.originXF + 0.5f) + context->hw.vertexXOffset,
                            vertex->window[1] - (context->window.originYF + 0.5f), vertex->window[2], inverseW};
    return Copy(out, place, 4);
}

// The second word has the highlights, and the fog factor on top.
template <bool Specular, bool Fog> static uint32_t* WriteColors(uint32_t* out, const Vertex* vertex) {
    *out++ = PackColorRGBA255(vertex->colors[0]);
    if constexpr (Specular || Fog) {
        *out++ = (Specular ? PackColorRGBA255(vertex->colors[2]) & 0xFFFFFF : 0) |
                 (Fog ? RoundChannel255(vertex->fog * 255) << 24 : 0);
    }
    return out;
}

template <bool Specular, bool Fog, int Sets> struct PlainLayout {
    static uint32_t* Write(const GLContext* context, uint32_t* out, const Vertex* vertex) {
        out = WriteColors<Specular, Fog>(WritePlace(context, out, vertex, vertex->inverseW), vertex);
        for (int set = 0; set < Sets; ++set) {
            out = Copy(out, vertex->texCoord[set], 2);
        }
        return out;
    }
};

// A pattern alone runs evenly over the window: nothing is divided by w.
template <bool Specular, bool Fog, int> struct EmulationLayout {
    static uint32_t* Write(const GLContext* context, uint32_t* out, const Vertex* vertex) {
        out = WriteColors<Specular, Fog>(WritePlace(context, out, vertex, 1), vertex);
        return Copy(out, vertex->texCoord[0], 2);
    }
};

// Family 1024 divides by w alone: the first set's q moves into it.
template <bool Specular, bool Fog, int Sets> struct ProjectiveLayout {
    static uint32_t* Write(const GLContext* context, uint32_t* out, const Vertex* vertex) {
        const float *coords = vertex->texCoord[0], q = coords[3], divided[2] = {coords[0] / q, coords[1] / q};
        const float inverseW = std::min(std::max(-FLT_MAX, vertex->inverseW * q), FLT_MAX);  // a number whatever q is
        out = WriteColors<Specular, Fog>(WritePlace(context, out, vertex, inverseW), vertex);
        out = Copy(out, divided, 2);
        for (int set = 1; set < Sets; ++set) {
            out = Copy(out, vertex->texCoord[set], 2);
        }
        return out;
    }
};

template <bool Specular, bool Fog, int> struct MixedLayout {
    static uint32_t* Write(const GLContext* context, uint32_t* out, const Vertex* vertex) {
        out = PlainLayout<Specular, Fog, 0>::Write(context, out, vertex);
        for (int unit = 0; unit < CoordinateSets(context); ++unit) {
            const uint32_t third = ThirdCoordinate(KindOf(context, unit));
            out = Copy(out, vertex->texCoord[unit], 2);
            if (third) {
                out = Copy(out, &vertex->texCoord[unit][third], 1);
            }
        }
        return out;
    }
};

// ---- Choice --------------------------------------------------------------------------------------------------------

#define ROWS_FOR(Layout, sets)                                                                           \
    {                                                                                                    \
        Row<Layout<false, false, sets>>, Row<Layout<true, false, sets>>, Row<Layout<false, true, sets>>, \
            Row<Layout<true, true, sets>>                                                                \
    }
static constexpr EmitterRow PlainRows[5][4] = {ROWS_FOR(PlainLayout, 0), ROWS_FOR(PlainLayout, 1),
                                               ROWS_FOR(PlainLayout, 2), ROWS_FOR(PlainLayout, 3),
                                               ROWS_FOR(PlainLayout, 4)};
static constexpr EmitterRow ProjectiveRows[2][4] = {ROWS_FOR(ProjectiveLayout, 1), ROWS_FOR(ProjectiveLayout, 2)};
static constexpr EmitterRow MixedRows[4] = ROWS_FOR(MixedLayout, 0);
static constexpr EmitterRow EmulationRows[4] = ROWS_FOR(EmulationLayout, 1);
#undef ROWS_FOR

// The second word has highlights or fog.
static constexpr VertexFormatDesc BeginFormat(int hasSecondWord) {
    VertexFormatDesc format = {};
    for (uint32_t slot : {0, 1, 2, 3, 6}) {
        AddWord(&format, slot);
    }
    if (hasSecondWord) {
        AddWord(&format, 7);
    }
    return format;
}
static constexpr PlainFormats<2, MaxTextureUnits> Formats(BeginFormat);

static VertexFormatDesc BuildMixedFormat(const GLContext* context, bool hasSecondWord) {
    VertexFormatDesc format = BeginFormat(hasSecondWord);
    for (int unit = 0; unit < CoordinateSets(context); ++unit) {
        const uint32_t base = 8 + 4 * uint32_t(unit), third = ThirdCoordinate(KindOf(context, unit));
        AddWord(&format, base);
        AddWord(&format, base + 1);
        if (third) {
            AddWord(&format, base + third);
            format.flags |= HasThirdCoordinate(unit);
        }
    }
    return format;
}

HwEmitters FindWindowEmitters(const GLContext* context, PrimClass primClass) {
    const int second = (HasMode(context, RMF_COLOR_SUM) ? 1 : 0) + (HasMode(context, RMF_VERTEX_FOG) ? 2 : 0);
    const bool pattern = IsPattern(context->hw.emulation);
    if (pattern && !NeedsW(context)) {
        return {&EmulationRows[second], Formats.Find(second != 0, 1)};
    }
    if (ChipFamily == 2048 && (pattern || AnyUnitOfKind(context, ThreeCoordinateKinds))) {
        return {&MixedRows[second], BuildMixedFormat(context, second != 0)};
    }
    const int sets = std::min(CoordinateSetsOf(context, primClass), MaxTextureUnits);
    const bool projective = sets > 0 && sets <= 2 && AnyUnitOfKind(context, KindProjective);
    return {projective ? &ProjectiveRows[sets - 1][second] : &PlainRows[sets][second], Formats.Find(second != 0, sets)};
}

// ---- Runs ----------------------------------------------------------------------------------------------------------

namespace {

// Copies vertices of so many words into the open primitive; 0 for any other number.
template <int Words> struct VertexCopies {
    uint32_t** cursor;
    const PackedRun& packed;

    void Point(int a) { Add(a); }
    void Line(int a, int b) { Add(a, b); }
    void Triangle(int a, int b, int c) { Add(a, b, c); }

private:
    template <class... Vertices> void Add(Vertices... vertices) {
        uint32_t* out = *cursor;
        const int size = Words ? Words : packed.size;
        ((out = Copy(out, packed.words + vertices * size, size)), ...);
        *cursor = out;
    }
};

}  // namespace

template <int Words> static void CopyRunOf(GLContext* context, GLenum mode, const PackedRun& packed, int count,
                                           const TriangleCorners& corners) {
    const uint32_t code = context->hw.primCodes[ClassOfMode(mode)];
    VertexCopies<Words> copies = {context->device.writeCursor, packed};
    const auto open = [=] { context->device.beginWindowPrim(context, code); };
    if (corners.numbers) {
        return ForEachPart(corners, copies, open);
    }
    ForEachPart(mode, count, copies, open);
    if (mode == GL_LINE_LOOP) {
        copies.Line(count - 1, 0);
    }
}

void CopyRun(GLContext* context, GLenum mode, const PackedRun& packed, int count, const TriangleCorners& corners) {
    static constexpr void (*procs[])(GLContext*, GLenum, const PackedRun&, int, const TriangleCorners&) = {
        CopyRunOf<5>, CopyRunOf<6>, CopyRunOf<7>, CopyRunOf<8>, CopyRunOf<9>, CopyRunOf<10>};
    (packed.size <= 10 ? procs[packed.size - 5] : CopyRunOf<0>)(context, mode, packed, count, corners);
}
