#include "card/renderer.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "card/machine.h"
#include "card/rasterizer.h"
#include "card/transform.h"
#include "card/vertex_layout.h"
#include "ddraw/video_memory.h"
#include "device/registers.h"

namespace Card {

namespace {

constexpr float Farthest = 8192;  // from the start of the surface

// Points may get smaller with their distance.
void DrawWindowPoint(Drawing& drawing, const Vertex& vertex, float distance) {
    const DrawState& state = drawing.state;
    float size = state.pointSize;
    if (state.attenuatePoints) {
        const float* factors = state.pointAttenuation;
        size /= std::sqrt(factors[0] + distance * (factors[1] + distance * factors[2]));
    }
    DrawPoint(drawing, vertex, std::clamp(size, state.pointMinimum, state.pointMaximum));
}

// How much polygon offset adds to the depth of a triangle.
float DepthOffset(const DrawState& state, const Vertex& a, const Vertex& b, const Vertex& c) {
    const float x1 = a.x - c.x, y1 = a.y - c.y, z1 = a.z - c.z, x2 = b.x - c.x, y2 = b.y - c.y, z2 = b.z - c.z;
    const float area = std::fabs(y2 * x1 - y1 * x2);
    const float slope = std::max(std::fabs(y1 * z2 - z1 * y2), std::fabs(z2 * x1 - z1 * x2));
    return state.offsetUnits + (area > 0 ? slope / area * state.offsetFactor : 0);
}

bool IsCulled(const DrawState& state, double area) {
    return state.cull && (area > 0) == state.cullClockwise;
}

// A flat primitive takes the colours of its last vertex and keeps the fog of each.
template <class V> void TakeColors(V& vertex, const float* colors) {
    std::copy_n(colors, static_cast<int>(FogFactor), vertex.attributes);
}

// One way to draw for each kind of vertex.

struct WindowPath {
    using VertexType = Vertex;
    Drawing& drawing;

    void Read(const VertexLayout& layout, const uint32_t* words, Vertex* vertex) const {
        vertex->x = layout.Float(words, SlotX);
        vertex->y = layout.Float(words, SlotY);
        vertex->z = layout.Float(words, SlotZ);
        vertex->inverseW = layout.Float(words, SlotInverseW, 1);
        TakeColorWord(layout.Word(words, SlotColor, ~0u), vertex->attributes);
        TakeColorWord(layout.Word(words, SlotSecondary), vertex->attributes + SecondaryBlue);
        layout.ReadCoordinates(words, vertex->attributes + Coordinates);
        if (!(std::fabs(vertex->x) < Farthest && std::fabs(vertex->y) < Farthest) || !std::isfinite(vertex->z) ||
            !std::isfinite(vertex->inverseW)) {
            Fault("a vertex has no place in any window");
        }
    }

    void Point(const Vertex& vertex) const {
        DrawWindowPoint(drawing, vertex, vertex.inverseW > 0 ? 1 / vertex.inverseW : 0);
    }
    void Line(const Vertex& a, const Vertex& b) const { DrawLine(drawing, a, b); }

    void Triangle(const Vertex& a, const Vertex& b, const Vertex& c) const {
        const DrawState& state = drawing.state;
        if (IsCulled(state, SignedArea(a, b, c))) {
            return;
        }
        if (!state.offset && state.polygonMode == PolygonMode::Fill) {
            DrawTriangle(drawing, a, b, c);
            return;
        }
        Vertex corners[] = {a, b, c};
        const float offset = state.offset ? DepthOffset(state, a, b, c) : 0;
        for (Vertex& corner : corners) {
            corner.z += offset;
            if (!state.smooth) {
                TakeColors(corner, c.attributes);
            }
        }
        switch (state.polygonMode) {
            case PolygonMode::Fill: DrawTriangle(drawing, corners[0], corners[1], corners[2]); break;
            case PolygonMode::Line:
                for (int i = 0; i < 3; ++i) {
                    Line(corners[i], corners[(i + 1) % 3]);
                }
                break;
            case PolygonMode::Point: std::for_each(corners, corners + 3, [&](const Vertex& corner) { Point(corner); });
        }
    }
};

struct ObjectPath {
    using VertexType = TransformedVertex;
    Drawing& drawing;
    const TransformState transform = DecodeTransformState(ChipFamily());

    void Read(const VertexLayout& layout, const uint32_t* words, TransformedVertex* vertex) const {
        Transform(transform, layout, words, vertex);
    }

    void Point(const TransformedVertex& vertex) const {
        Vertex point;
        if (!vertex.outside && Project(transform, vertex, &point)) {
            DrawWindowPoint(drawing, point, std::fabs(vertex.eyeDistance));
        }
    }

    // A line draws the pixels that it leaves, so one that was cut at the edge of the viewport ends a little behind
    // that.
    void LeaveLastPixel(const Vertex& start, Vertex& end) const {
        constexpr float behind = 0.125f;
        const bool steep = std::fabs(end.y - start.y) >= std::fabs(end.x - start.x);
        float& major = steep ? end.y : end.x;
        const auto fromCenter = static_cast<float>(major - transform.center[steep]);
        if (std::fabs(fromCenter) >= std::fabs(transform.scale[steep])) {
            major += std::copysign(behind, fromCenter);
        }
    }

    void ClippedLine(uint32_t outside, ClipVertex a, ClipVertex b, float depthOffset) const {
        const bool leaves = std::any_of(b.distances, b.distances + PlaneCount, [](float at) { return at < 0; });
        Vertex from, to;
        if ((!outside || ClipLine(outside, &a, &b)) && Project(transform, a, &from) && Project(transform, b, &to)) {
            if (leaves) {
                LeaveLastPixel(from, to);
            }
            from.z += depthOffset;
            to.z += depthOffset;
            DrawLine(drawing, from, to);
        }
    }

    void Line(const TransformedVertex& a, const TransformedVertex& b) const {
        if (a.outside & b.outside) {
            return;
        }
        ClipVertex first = a;
        if (!drawing.state.smooth) {
            TakeColors(first, b.attributes);
        }
        ClippedLine(a.outside | b.outside, first, b, drawing.state.offset ? drawing.state.offsetUnits : 0);
    }

    void Triangle(const TransformedVertex& a, const TransformedVertex& b, const TransformedVertex& c) const {
        const DrawState& state = drawing.state;
        if (a.outside & b.outside & c.outside) {
            return;
        }
        const double area = SignedArea(transform, a, b, c);
        if (IsCulled(state, area)) {
            return;
        }
        const TransformedVertex* sources[] = {&a, &b, &c};
        ClipVertex corners[MaxCorners];
        for (int i = 0; i < 3; ++i) {
            corners[i] = *sources[i];
            const TransformedVertex& colors = state.smooth ? *sources[i] : c;
            TakeColors(corners[i], area > 0 ? colors.otherColors : colors.attributes);
        }
        const uint32_t outside = a.outside | b.outside | c.outside;
        if (state.polygonMode == PolygonMode::Fill) {
            Fill(corners, outside ? ClipPolygon(outside, corners, 3) : 3);
        } else {
            DrawCorners(corners, sources, outside);
        }
    }

    void Fill(const ClipVertex* corners, int count) const {
        Vertex vertices[MaxCorners];
        for (int i = 0; i < count; ++i) {
            if (!Project(transform, corners[i], &vertices[i])) {
                return;
            }
        }
        for (int i = 2; i < count; ++i) {
            Vertex corners[] = {vertices[0], vertices[i - 1], vertices[i]};
            const float offset =
                drawing.state.offset ? DepthOffset(drawing.state, corners[0], corners[1], corners[2]) : 0;
            std::for_each(corners, corners + 3, [offset](Vertex& corner) { corner.z += offset; });
            DrawTriangle(drawing, corners[0], corners[1], corners[2]);
        }
    }

    float OffsetOf(const ClipVertex* corners) const {
        Vertex points[3];
        bool inFront = true;
        for (int i = 0; i < 3; ++i) {
            inFront &= Project(transform, corners[i], &points[i]);
        }
        const DrawState& state = drawing.state;
        return !state.offset ? 0 : inFront ? DepthOffset(state, points[0], points[1], points[2]) : state.offsetUnits;
    }

    // The outline or the corners of a triangle.
    void DrawCorners(const ClipVertex* corners, const TransformedVertex* const* sources, uint32_t outside) const {
        const float offset = OffsetOf(corners);
        for (int i = 0; i < 3; ++i) {
            Vertex point;
            if (drawing.state.polygonMode == PolygonMode::Line) {
                ClippedLine(outside, corners[i], corners[(i + 1) % 3], offset);
            } else if (!sources[i]->outside && Project(transform, corners[i], &point)) {
                point.z += offset;
                DrawWindowPoint(drawing, point, std::fabs(corners[i].eyeDistance));
            }
        }
    }
};

// Puts the primitives together; `at` answers the vertex with a number from 0 to `count` - 1.
template <class Path, class At> void Assemble(const Path& path, uint32_t count, const At& at) {
    const DrawState& state = path.drawing.state;
    const auto step = state.assembly == Assembly::List ? static_cast<uint32_t>(state.kind) + 1 : 1;
    switch (state.kind) {
        case PrimitiveKind::Points:
            for (uint32_t i = 0; i < count; ++i) {
                path.Point(at(i));
            }
            break;
        case PrimitiveKind::Lines:
            for (uint32_t i = 0; i + 1 < count; i += step) {
                path.Line(at(i), at(i + 1));
            }
            break;
        case PrimitiveKind::Triangles:
            for (uint32_t i = 0; i + 2 < count; i += step) {
                if (state.assembly == Assembly::Fan) {
                    path.Triangle(at(0), at(i + 1), at(i + 2));
                } else if (state.assembly == Assembly::Strip && i % 2) {
                    path.Triangle(at(i + 1), at(i), at(i + 2));
                } else {
                    path.Triangle(at(i), at(i + 1), at(i + 2));
                }
            }
    }
}

struct Indices {
    const uint16_t* first;
    uint32_t count;
};

template <class Path> void DrawOn(Drawing& drawing, const VertexLayout& layout, const uint32_t* words,
                                  uint32_t vertexCount, const Indices* indices) {
    const Path path = {drawing};
    std::vector<typename Path::VertexType> vertices(vertexCount);
    for (uint32_t i = 0; i < vertexCount; ++i) {
        path.Read(layout, words + i * layout.words, &vertices[i]);
    }
    if (indices) {
        Assemble(
            path, indices->count, [&](uint32_t i) -> const auto& { return vertices[indices->first[i]]; });
    } else {
        Assemble(
            path, vertexCount, [&](uint32_t i) -> const auto& { return vertices[i]; });
    }
}

// Each unit has to get the coordinates that its image is looked up by.
bool HasCoordinates(const VertexLayout& layout, const Drawing& drawing) {
    for (int i = 0; i < drawing.unitCount; ++i) {
        const TextureUnit& unit = drawing.units[i];
        const int8_t* words = layout.coordinateWords[i];
        if (words[0] < 0 || words[1] < 0 || ((unit.volume || unit.cube) && words[2] < 0) ||
            (unit.projective && words[3] < 0)) {
            Fault("vertices without coordinates for texture unit " + std::to_string(i));
            return false;
        }
    }
    return true;
}

void Draw(const VertexLayout& layout, const uint32_t* words, uint32_t vertexCount, const Indices* indices) {
    const DrawState state = DecodeDrawState(ChipFamily());
    const uint32_t count = indices ? indices->count : vertexCount;
    if (state.assembly == Assembly::List && count % (static_cast<uint32_t>(state.kind) + 1)) {
        Fault(std::to_string(count) + " vertices end in the middle of a primitive");
        return;
    }
    Drawing drawing;
    if (!PrepareDrawing(state, &drawing) || !HasCoordinates(layout, drawing)) {
        return;
    }
    if (layout.objectSpace) {
        DrawOn<ObjectPath>(drawing, layout, words, vertexCount, indices);
    } else {
        DrawOn<WindowPath>(drawing, layout, words, vertexCount, indices);
    }
}

// The chips before family 1024 have no 3D engine that the driver uses.
bool HasEngine() {
    return ChipFamily() >= 1024;
}

// Surfaces may keep their vertices; those in the shared command buffer hold for one submission.
void RememberVertices(uint32_t address, uint32_t size) {
    const VideoMemory::Surface* block = VideoMemory::Find(address, size);
    if (size && block && !block->caps) {
        MemoryRange& range = State().readVertices;
        range = range.end ? MemoryRange{std::min(range.first, address), std::max(range.end, address + size)}
                          : MemoryRange{address, address + size};
    }
}

// The vertex data in memory, or null with the fault reported.
const uint32_t* BufferedVertices(uint64_t bytes) {
    const uint32_t address = RegisterWord(REG_VB_ADDR);
    if (address < VideoMemory::Size) {
        return reinterpret_cast<const uint32_t*>(SurfaceMemory(address, bytes, "vertices"));
    }
    const uint8_t* data = bytes <= ~0u ? SystemMemory(address, static_cast<uint32_t>(bytes)) : nullptr;
    if (!data || address % 4) {
        Fault(std::to_string(bytes) + " bytes of vertices at " + Hex(address) + " are not in AGP memory");
        return nullptr;
    }
    RememberVertices(address, static_cast<uint32_t>(bytes));
    return reinterpret_cast<const uint32_t*>(data);
}

void DrawWords(const VertexLayout& layout, const uint32_t* vertices, uint32_t words) {
    if (words % layout.words) {
        Fault(std::to_string(words) + " words of vertices with " + std::to_string(layout.words) + " each");
        return;
    }
    Draw(layout, vertices, words / layout.words, nullptr);
}

}  // namespace

void DrawInline(const uint32_t* vertices, uint32_t words) {
    VertexLayout layout;
    if (HasEngine() && DecodeVertexLayout(ChipFamily(), &layout)) {
        DrawWords(layout, vertices, words);
    }
}

void DrawBuffer() {
    VertexLayout layout;
    if (!HasEngine() || !DecodeVertexLayout(ChipFamily(), &layout)) {
        return;
    }
    const uint32_t words = ChipFamily() == 2048 ? Bits(RegisterWord(REG_VTX_SIZE), 0, 20) * layout.words
                                                : Bits(RegisterWord(REG_VB_COUNT), 0, 30);
    if (const uint32_t* vertices = BufferedVertices(uint64_t{words} * 4)) {
        DrawWords(layout, vertices, words);
    }
}

void DrawIndexed(const uint32_t* words, uint32_t wordCount) {
    VertexLayout layout;
    if (!HasEngine() || !DecodeVertexLayout(ChipFamily(), &layout)) {
        return;
    }
    const Indices indices{reinterpret_cast<const uint16_t*>(words), Bits(RegisterWord(REG_VTX_SIZE), 0, 20)};
    if ((indices.count + 1) / 2 != wordCount) {
        Fault(std::to_string(indices.count) + " indices in " + std::to_string(wordCount) + " words");
        return;
    }
    if (!indices.count) {
        return;
    }
    const uint32_t vertexCount = *std::max_element(indices.first, indices.first + indices.count) + 1u;
    if (const uint32_t* vertices = BufferedVertices(uint64_t{vertexCount} * layout.words * 4)) {
        Draw(layout, vertices, vertexCount, &indices);
    }
}

void ClearDepthSurface(uint32_t value) {
    const uint32_t offset = RegisterWord(REG_DEPTH_ADDR) * 4;
    const VideoMemory::Surface* surface = VideoMemory::Find(offset, 1);
    if (!surface) {
        Fault("depth buffer at offset " + std::to_string(offset) + " is in no live surface");
        return;
    }
    const int bytes = Bits(RegisterWord(REG_DEPTH), 20, 7) ? 4 : 2;  // format 0 has 16 bits
    FillPixels(VideoMemory::Base() + surface->offset, surface->size / static_cast<uint32_t>(bytes), bytes, value);
}

}  // namespace Card
