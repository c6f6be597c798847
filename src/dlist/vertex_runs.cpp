#include "dlist/vertex_runs.h"

#include <new>
#include <utility>

#include "arrays/arrays.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/icd.h"

struct VertexRun : ListRecord {
    int32_t count;
    bool alone;   // nothing else gives the primitive vertices
    bool bright;  // some vertices have colours above 1, others not the same
    PackedVertices vertices;

    const uint32_t* Vertex(int i) const { return vertices.first + i * vertices.words; }
};

// ---- Playing -------------------------------------------------------------------------------------------------------

// Makes the values of a vertex current.
static void SetAttribs(const DispatchTable& calls, const VertexRun* run, const uint32_t* vertex) {
    const auto& [first, words, normal, color, texCoord, floatColor, repeats] = run->vertices;
    const auto floats = [vertex](uint8_t at) { return reinterpret_cast<const float*>(vertex + at); };
    if (normal) {
        calls.Normal3fv(floats(normal));
    }
    if (floatColor) {
        calls.Color4fv(floats(floatColor));
    } else if (color) {
        const uint32_t packed = vertex[color];
        calls.Color4ub(GLubyte(packed >> 16), GLubyte(packed >> 8), GLubyte(packed), GLubyte(packed >> 24));
    }
    for (GLenum unit = 0; unit < 2; ++unit) {
        if (texCoord[unit]) {
            calls.MultiTexCoord2fvARB(GL_TEXTURE0 + unit, floats(texCoord[unit]));
        }
    }
}

static void PLAY_CALL PlayRun(GLContext* context, const ListRecord* record) {
    const auto* run = static_cast<const VertexRun*>(record);
    const DispatchTable& calls = ExecuteTable(context);
    const ImmediateBatch& batch = context->geometry.batch;  // a refused glBegin leaves it as it was
    if (run->alone && context->hw.recent.needs && batch.form != BatchForm::Closed && batch.count == 0 &&
        ForgetPrimitiveNeeds(context, run->count, run->bright ? NeedBrightColors : 0u)) {
        calls.End();  // before it has a vertex
        calls.Begin(context->geometry.mode);
    }
    const bool hasAttribs = run->vertices.words > 3;
    // Bright colours that differ have the driver take over, which draws such runs as they are from there on.
    const bool takesOver = run->bright && LightsByColor(context) && !context->hw.softwareTnl;
    if (!takesOver && DrawPackedVertices(context, run->vertices, run->count, run->alone)) {
        if (hasAttribs) {
            SetAttribs(calls, run, run->Vertex(run->count - 1));
        }
        return;
    }
    for (int i = 0; i < run->count; ++i) {
        if (hasAttribs) {
            SetAttribs(calls, run, run->Vertex(i));
        }
        calls.Vertex3fv(reinterpret_cast<const float*>(run->Vertex(i)));
    }
}

// ---- Colours -------------------------------------------------------------------------------------------------------
// Programs change them more often than all else: a colour between primitives is stored as it becomes current.

struct ColorRecord : ListRecord {
    float color[4];
    uint32_t packed;
};

static void PLAY_CALL PlayColor(GLContext* context, const ListRecord* record) {
    const auto* self = static_cast<const ColorRecord*>(record);
    SetCurrentColor(context, self->color, self->packed);
}

// ---- Finding runs --------------------------------------------------------------------------------------------------

struct RunShape {
    const ListRecord* end;
    int count;
    uint32_t parts;  // that change
    bool mesh;       // whose vertices may be repeated
};

// A run with room for vertices whose `parts` change.
static VertexRun RunOf(uint32_t parts) {
    VertexRun run = {{PlayRun}};
    PackedVertices& vertices = run.vertices;
    vertices.words = 3;
    const auto add = [&](uint8_t& at, uint32_t part, uint8_t words) {
        if (parts & part) {
            at = vertices.words;
            vertices.words = uint8_t(vertices.words + words);
        }
    };
    add(vertices.normal, GivesNormal, 3);
    add(vertices.color, GivesColor, 1);
    add(vertices.texCoord[0], GivesTexCoord0, 2);
    add(vertices.texCoord[1], GivesTexCoord1, 2);
    add(vertices.floatColor, GivesFloatColor, 4);
    return run;
}

static uint64_t SizeOf(const RunShape& shape) {
    const uint64_t vertexBytes = RunOf(shape.parts).vertices.words * 4 + (shape.mesh ? sizeof(uint16_t) : 0);
    const uint64_t bytes = sizeof(VertexRun) + uint64_t(shape.count) * vertexBytes;
    return (bytes + 7) & ~uint64_t(7);
}

// The vertices from a record on. Only `known` parts may change among them: those that the first has from the list, too.
static RunShape MeasureRun(const ListRecord* first, const ListRecord* end, uint32_t known) {
    RunShape shape = {first, 0, 0, false};
    uint32_t changed = 0;
    for (const ListRecord* record = first; record != end && record->parts & VertexParts; record = record->Next()) {
        if (record->parts & GivesVertex) {
            shape = {record->Next(), shape.count + 1, changed, false};
        } else if (known & record->parts & ~GivesFloatColor) {
            changed |= record->parts;
        } else {
            break;
        }
    }
    if (shape.parts & GivesColor) {
        shape.parts |= known & GivesFloatColor;
    }
    return shape;
}

// Whether the open primitive gets no more vertices.
static bool EndsHere(const ListRecord* record, const ListRecord* end) {
    while (record != end && record->parts & VertexParts & ~GivesVertex) {
        record = record->Next();
    }
    return record != end && record->parts & EndsPrimitive;
}

// Goes through a list: onRun(first, shape, alone) for vertices that follow each other, onCall(record) for all else.
template <class OnRun, class OnCall>
static void Walk(const ListRecord* record, const ListRecord* end, OnRun onRun, OnCall onCall) {
    uint32_t known = 0;
    bool fresh = false;  // the open primitive has no vertices yet
    bool mesh = false, draw = false;
    while (record != end) {
        const uint32_t parts = record->parts;
        RunShape shape = parts & GivesVertex && !Config.disableFastDL ? MeasureRun(record, end, known) : RunShape{};
        shape.mesh = mesh;
        if (shape.count > 1) {
            onRun(record, shape, fresh && EndsHere(shape.end, end));
            known |= shape.parts;
            fresh = false;
            record = shape.end;
            continue;
        }
        onCall(record);
        if (parts & (BeginsPrimitive | GivesVertex)) {
            fresh = parts & BeginsPrimitive;
            mesh = fresh ? parts & BeginsMesh : mesh;
            draw = fresh ? parts & BeginsDraw : draw;
        } else if (parts & VertexParts) {
            known = (parts & GivesColor ? known & ~GivesFloatColor : known) | parts;
        } else {
            known = parts & EndsPrimitive && !draw ? known : 0;  // draws may be refused, other calls change any of them
            fresh = false;
        }
        record = record->Next();
    }
}

uint64_t PackedSize(const ListRecord* first, const ListRecord* end) {
    uint64_t size = 0;
    Walk(
        first, end, [&](const ListRecord*, const RunShape& shape, bool) { size += SizeOf(shape); },
        [&](const ListRecord* record) { size += record->parts & GivesColor ? sizeof(ColorRecord) : record->size; });
    return size;
}

// ---- Packing -------------------------------------------------------------------------------------------------------
// The calls that give vertices and their parts are made once more, with the vertices going into the run.

static void APIENTRY StoreVertex3fv(const GLfloat* place) {
    GLContext* context = GetCurrentContext();
    const CurrentAttribs& current = context->state.current;
    VertexRun* run = context->lists.packedRun;
    const auto& [first, words, normal, color, texCoord, floatColor, repeats] = run->vertices;
    auto* vertex = const_cast<uint32_t*>(run->Vertex(run->count++));
    const auto store = [vertex](uint8_t at, const void* value, size_t bytes) {
        if (at) {
            memcpy(vertex + at, value, bytes);
        }
    };
    memcpy(vertex, place, 12);
    store(normal, current.normal, 12);
    store(color, &current.packedColor, 4);
    store(texCoord[0], current.texCoord[0], 8);
    store(texCoord[1], current.texCoord[1], 8);
    store(floatColor, current.color, 16);
    run->bright |=
        floatColor && DifferBrightly(reinterpret_cast<const float*>(run->Vertex(0) + floatColor), current.color);
}

static void APIENTRY StoreVertex3f(GLfloat x, GLfloat y, GLfloat z) {
    const float place[3] = {x, y, z};
    StoreVertex3fv(place);
}
static void APIENTRY StoreVertex2f(GLfloat x, GLfloat y) {
    StoreVertex3f(x, y, 0);
}
static void APIENTRY StoreVertex2fv(const GLfloat* v) {
    StoreVertex3f(v[0], v[1], 0);
}

// Triangles and quadrilaterals of a model share their vertices, though each gives them anew.
static void FindRepeats(VertexRun* run) {
    const size_t bytes = run->vertices.words * 4u;
    auto* repeats = reinterpret_cast<uint16_t*>(const_cast<uint32_t*>(run->Vertex(run->count)));
    int latest[1024] = {}, found = 0;  // by a few bits of the place: the last vertex that had them
    for (int i = 0; i < run->count; ++i) {
        const uint32_t* vertex = run->Vertex(i);
        int& same = latest[(vertex[0] * 0x9E3779B1 + vertex[1] * 0x85EBCA77 + vertex[2] * 0xC2B2AE3D) >> 22];
        if (i - same > 0xFFFF || memcmp(run->Vertex(same), vertex, bytes) != 0) {
            same = i;
        }
        repeats[i] = uint16_t(i - same);
        found += same != i;
    }
    run->vertices.repeats = found > run->count / 8 ? repeats : nullptr;
}

void PackRecords(GLContext* context, const ListRecord* first, const ListRecord* end, void* out) {
    const CurrentAttribs current = context->state.current;
    const ContextProc colorMaterial = std::exchange(context->geometry.procs.colorMaterial, Nop);
    DispatchTable storing = ExecuteDispatchTable;
    storing.Vertex2f = StoreVertex2f;
    storing.Vertex2fv = StoreVertex2fv;
    storing.Vertex3f = StoreVertex3f;
    storing.Vertex3fv = StoreVertex3fv;
    const DispatchTable* inUse = std::exchange(context->dispatchInUse, &storing);

    auto* next = static_cast<uint8_t*>(out);
    ListRecord* draw = nullptr;  // whose primitive is open
    Walk(
        first, end,
        [&](const ListRecord* record, const RunShape& shape, bool alone) {
            auto* run = new (next) VertexRun(RunOf(shape.parts));
            run->size = uint32_t(SizeOf(shape));
            run->alone = alone;
            run->vertices.first = reinterpret_cast<const uint32_t*>(run + 1);
            context->lists.packedRun = run;
            for (; record != shape.end; record = record->Next()) {
                record->play(context, record);
            }
            if (shape.mesh) {
                FindRepeats(run);
            }
            next += run->size;
        },
        [&](const ListRecord* record) {
            if (record->parts & VertexParts & ~GivesVertex) {
                record->play(context, record);
            }
            if (record->parts & GivesColor) {
                auto* color =
                    new (next) ColorRecord{{PlayColor, sizeof(ColorRecord)}, {}, context->state.current.packedColor};
                memcpy(color->color, context->state.current.color, sizeof color->color);
                next += color->size;
                return;
            }
            memcpy(next, record, record->size);
            if (record->parts & BeginsPrimitive) {
                draw = record->parts & BeginsDraw ? reinterpret_cast<ListRecord*>(next) : nullptr;
            }
            next += record->size;
            if (record->parts & EndsPrimitive && draw) {
                draw->size = uint32_t(next - reinterpret_cast<uint8_t*>(draw));
                draw = nullptr;
            }
        });

    context->dispatchInUse = inUse;
    context->geometry.procs.colorMaterial = colorMaterial;
    context->state.current = current;
}
