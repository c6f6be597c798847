// Runs of vertices that the driver transforms: clipped, and drawn by the chip or by the processor.
#include <algorithm>
#include <cmath>

#include "device/device.h"
#include "geometry/geometry.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/render_runs.h"
#include "hwback/validators.h"
#include "hwemit/hwemit.h"
#include "texture/texture.h"

// ---- Vertices ------------------------------------------------------------------------------------------------------

// Marks the vertices whose normals turn them away from the eye, or towards it. Primitives without others aren't drawn.
static uint32_t CullVertices(const GLContext* context, Vertex* vertices, int count) {
    const float* eye = context->cullVertex.position;
    const GLenum culled = context->state.polygon.cullFace;
    uint32_t flags = 0;
    for (Vertex* vertex = vertices; vertex < vertices + count; ++vertex) {
        float cosine = 0;  // but for its length
        for (int i = 0; i < 3; ++i) {
            const float* place = vertex->object;
            cosine += (eye[3] != 0 ? eye[i] * place[3] - place[i] : eye[i]) * vertex->normal[i];
        }
        if (culled != (cosine <= 0 ? GL_FRONT : GL_BACK)) {
            vertex->flags |= VertexCulled;
        }
        flags |= vertex->flags;
    }
    return flags;
}

// Answers the outcodes of all vertices. Those at the start may have been placed with the batch before.
static uint32_t PlaceVertices(GLContext* context, Vertex* vertices, int count) {
    if (context->hw.recent.needs) {
        ReviewPrimitiveNeeds(context, vertices, count);
    }
    int placed = 0;
    uint32_t flags = 0;
    for (; placed < count && vertices[placed].flags & VertexProjected; ++placed) {
        flags |= vertices[placed].flags;
    }
    if (context->state.enable.bits & EnableCullVertex) {
        flags |= CullVertices(context, vertices + placed, count - placed);
    }
    flags |= context->geometry.procs.placeRun(context, vertices + placed, count - placed);
    return flags & VertexClipMask;
}

// Whether all vertices are beyond one plane, or culled.
static bool AreHidden(const Vertex* vertices, int count) {
    uint32_t outcodes = VertexClipMask;
    for (int i = 0; i < count && outcodes; ++i) {
        outcodes &= vertices[i].flags;
    }
    return outcodes;
}

// ---- Primitives ----------------------------------------------------------------------------------------------------

namespace {

// The buffers are the processor's for as long as it draws a run.
class SoftwareRun {
public:
    SoftwareRun(GLContext* context, PrimClass primClass)
        : context(context),
          byProcessor(FallsBack(context, primClass)),
          code(context->hw.primCodes[primClass]),
          lockMask(context->buffers.lockMask),
          textures(context) {
        if (context->renderMode != GL_RENDER) {
            byProcessor = false;
            return;
        }
        if (byProcessor) {
            context->procs.finishEngine(context);
            if (context->buffers.drawBits & MaskBack) {
                FsaaResolveForPixels(context);
            }
            LockBuffers(context, lockMask);
        }
    }
    ~SoftwareRun() {
        if (byProcessor) {
            UnlockBuffers(context, lockMask);
        }
    }

    // Looks for room in the command buffer.
    void Open() {
        if (!byProcessor && context->renderMode == GL_RENDER) {
            context->device.beginWindowPrim(context, code);
        }
    }

private:
    GLContext* context;
    bool byProcessor;
    uint32_t code;
    uint32_t lockMask;
    TextureReading textures;
};

// The parts of an outlined quadrilateral or polygon show the side that the whole one does: those without an area have
// none of their own, but may have edges.
class SideOfFace {
public:
    template <class CornerAt> SideOfFace(GLContext* context, int count, CornerAt cornerAt) : raster(context->raster) {
        std::copy_n(raster.facingOfSign, 2, former);
        float area = 0;
        for (int i = 2; i < count; ++i) {
            area += SeenArea(cornerAt(0)->clip, cornerAt(i - 1)->clip, cornerAt(i)->clip);
        }
        std::fill_n(raster.facingOfSign, 2, FaceOf(context, context->window.yInverted ? -area : area));
    }
    ~SideOfFace() { std::copy_n(former, 2, raster.facingOfSign); }
    SideOfFace(const SideOfFace&) = delete;

private:
    RasterState& raster;
    uint8_t former[2];
};

// What is filled shows the side of each part: a folded one isn't lost with the others.
bool IsOutlined(const GLContext* context) {
    const RasterState& raster = context->raster;
    const auto isFilled = [&](int face) { return face != raster.culledFace && raster.facePolygonMode[face] == 2; };
    return !isFilled(0) && !isFilled(1);
}

template <GLenum Mode> struct SoftwarePrimitives {
    GLContext* context;
    Vertex* v;
    int count;
    SoftwareRun& run;
    const PackedRun* packed;  // null where the driver has to do more for each primitive
    const bool outlined = IsOutlined(context);

    void Point(int a) {
        if (v[a].flags & VertexClipMask) {
            return;
        }
        if (packed) {
            CopyPrimitive(context, *packed, a);
        } else {
            FinishVertex(context, v + a, context->geometry.needs.front | VertexFrontColor);
            context->geometry.procs.point(context, v + a);
        }
    }

    void Line(int from, int to) {
        GeometryState& geometry = context->geometry;
        Vertex *a = v + from, *b = v + to;
        geometry.provoking = b;
        geometry.lineStarted &= Mode != GL_LINES;
        const uint32_t outcodes = (a->flags | b->flags) & VertexClipMask;
        if (!outcodes && packed) {
            CopyPrimitive(context, *packed, from, to);
        } else if (!outcodes) {
            FinishVertex(context, a, geometry.needs.front);
            FinishVertex(context, b, geometry.needs.front);
            geometry.procs.line(context, a, b);
        } else if (!(a->flags & b->flags & VertexClipMask)) {
            ClipAndRenderLine(context, a, b);
        }
    }

    void Triangle(int a, int b, int c) {
        if (v[a].flags & VertexRepeated) {
            return;
        }
        if constexpr (Mode == GL_POLYGON) {  // its diagonals end in the first vertex
            Draw(a, b, c, {.second = b + 1 < count, .third = a > 1});
        } else {
            Draw(a, b, c, {});
        }
    }
    void Quad(int a, int b, int c, int d) {
        const auto draw = [this](int i, int j, int k, HiddenSides hidden) { Draw(i, j, k, hidden); };
        if (outlined) {
            const int corners[] = {a, b, c, d};
            const SideOfFace side(context, 4, [&](int i) { return v + corners[i]; });
            return ForEachHalf(a, b, c, d, draw);
        }
        ForEachHalf(a, b, c, d, draw);
    }

private:
    void Draw(int i, int j, int k, HiddenSides hidden) {
        GeometryState& geometry = context->geometry;
        Vertex *a = v + i, *b = v + j, *c = v + k;
        const uint32_t outcodes = (a->flags | b->flags | c->flags) & VertexClipMask;
        if (!outcodes && packed) {
            return CopyPrimitive(context, *packed, i, j, k);
        }
        geometry.provoking = c;
        geometry.lineStarted &= Mode == GL_POLYGON || hidden.third;  // dashes go on around a face
        if (a->flags & b->flags & c->flags & VertexClipMask) {
            return;
        }
        if (outlined && (Mode == GL_POLYGON || hidden.second) && !hidden.third) {  // the third side leads to the first
            std::swap(b, c);
            std::swap(a, b);
            hidden = {.third = hidden.second};
        }
        DrawWithoutSides(a, b, c, hidden, [&] {
            if (outcodes) {
                ClipTriangle(context, a, b, c, outcodes);
            } else {
                geometry.procs.triangle(context, a, b, c);
            }
        });
        if (outcodes) {
            run.Open();
        }
    }
};

}  // namespace

// Computes what the vertices that are to be seen still lack, and calls use(first, end) for each part of the run that
// has no others.
template <class Use>
static void FinishVisible(GLContext* context, Vertex* v, int count, uint32_t needs, const Use& use) {
    for (int end, i = 0; i < count; i = end + 1) {
        for (end = i; end < count && !(v[end].flags & VertexClipMask);) {
            ++end;
        }
        if (end > i) {
            context->geometry.procs.finishRun(context, v + i, end - i, needs);
            use(i, end);
        }
    }
}

static void PackVisible(GLContext* context, PrimClass primClass, Vertex* v, int count, uint32_t* out) {
    const uint32_t size = context->hw.formats[primClass].size >> 20;
    FinishVisible(context, v, count, context->geometry.needs.front, [&](int first, int end) {
        context->hw.writeVertices[primClass](context, out + uint32_t(first) * size, v + first, end - first);
    });
}

void PackVertices(GLContext* context, PrimClass primClass, Vertex* records, int count, uint32_t* out) {
    PlaceVertices(context, records, count);
    PackVisible(context, primClass, records, count, out);
}

// The units to which vertices give a q other than 1. A program that divides by itself may miss it by a little.
static uint32_t FindProjectedUnits(const GLContext* context, const Vertex* vertices, int count) {
    uint32_t units = 0;
    for (int unit = 0; unit < context->textures.activeCount; ++unit) {
        const bool any = std::any_of(vertices, vertices + count, [unit](const Vertex& vertex) {
            return std::abs(vertex.texCoord[unit][3] - 1) > 1e-6f;
        });
        units |= uint32_t(any) << unit;
    }
    return units;
}

template <GLenum Mode> static void RenderRun(GLContext* context, Vertex* v, int count, const TriangleCorners& corners) {
    const uint32_t outcodes = PlaceVertices(context, v, count);
    if (outcodes && AreHidden(v, count)) {
        return;
    }
    if (context->state.enable.bits & EnableVertexProgram) {
        FollowProgramQ(context, FindProjectedUnits(context, v, count));
    }
    const NeedMasks& needs = context->geometry.needs;
    constexpr PrimClass primClass = ClassOfMode(Mode);
    const bool asTheyAre = TakesVerticesAsTheyAre(context, primClass);
    PackedRun packed;
    packed.size = int(context->hw.formats[primClass].size >> 20);
    if (asTheyAre) {
        PackVisible(context, primClass, v, count, packed.words);
        if (!outcodes) {
            return CopyRun(context, Mode, packed, count, corners);
        }
    } else if (context->codegen.pool) {  // both sides at once cost it less than one by one
        FinishVisible(context, v, count, needs.front | needs.back, [](int, int) {});
    }
    SoftwareRun run(context, primClass);
    SoftwarePrimitives<Mode> primitives = {context, v, count, run, asTheyAre ? &packed : nullptr};
    if constexpr (Mode == GL_TRIANGLE_STRIP || Mode == GL_TRIANGLE_FAN || Mode == GL_QUAD_STRIP) {
        for (int i = 0; i < count; ++i) {
            v[i].flags |= VertexEdge;
        }
    }
    const auto open = [&run] { run.Open(); };
    if (Mode == GL_TRIANGLES && corners.numbers) {
        return ForEachPart(corners, primitives, open);
    }
    if (Mode == GL_POLYGON && primitives.outlined) {
        const SideOfFace side(context, count, [v](int i) { return v + i; });
        return ForEachPart(Mode, count, primitives, open);
    }
    ForEachPart(Mode, count, primitives, open);
    if constexpr (Mode == GL_LINE_LOOP) {
        primitives.Line(count - 1, 0);
    }
}

template <GLenum Mode> static void RenderSw(GLContext* context, Vertex* v, int count) {
    RenderRun<Mode>(context, v, count, {});
}

void RenderSharedTriangles(GLContext* context, Vertex* v, int count, const TriangleCorners& corners) {
    if (DriverTransforms(context, ClassTriangles)) {
        RenderRun<GL_TRIANGLES>(context, v, count, corners);
    } else {
        RenderHwShared(context, v, count, corners);
    }
}

const RenderProc SwRenderProcs[10] = {
    RenderSw<GL_POINTS>,     RenderSw<GL_LINES>,          RenderSw<GL_LINE_LOOP>,    RenderSw<GL_LINE_STRIP>,
    RenderSw<GL_TRIANGLES>,  RenderSw<GL_TRIANGLE_STRIP>, RenderSw<GL_TRIANGLE_FAN>, RenderSw<GL_QUADS>,
    RenderSw<GL_QUAD_STRIP>, RenderSw<GL_POLYGON>,
};
