// glBegin, glVertex, glEnd: gathers vertices and draws them in batches, or writes them straight into the chip's vertex
// data and draws them by index.
#include <algorithm>
#include <utility>

#include "geometry/geometry.h"
#include "geometry/immediate_batch.h"
#include "geometry/primitives.h"
#include "glcore/glcore.h"
#include "hwemit/hwemit.h"
#include "icd/entries.h"
#include "texture/texture.h"

// ---- Batches of records --------------------------------------------------------------------------------------------

static void CopyVertex(Vertex* to, const Vertex* from) {
    *to = *from;
    to->colors = &to->frontColor;
}

static void ValidateInside(GLContext* context);

static void Render(GLContext* context, GLenum mode, int count) {
    if (BuffersAreStale(context)) {
        return;
    }
    Vertex* records = context->geometry.batch.records;
    if (context->hw.makesQuads && !ChipTakesQuads(context, mode, records, count)) {
        context->hw.quadsInWindow = true;
        context->validation.dirtyGroups |= DIRTY_VERTICES;
        ValidateInside(context);
    }
    context->geometry.procs.render[mode](context, records, count);
}

// Draws what is complete and goes on with the vertices that the rest needs.
static void DrawPartOfBatch(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    const GLenum mode = context->geometry.mode;
    const Continuation next = ContinueAfter(mode, batch.count);
    if (next.drawn == 0) {
        return;
    }
    if (mode == GL_LINE_LOOP && !batch.split) {
        CopyVertex(&batch.loopStart, &batch.records[0]);
    }
    Vertex& last = batch.records[next.drawn - 1];
    const uint32_t lastEdge = last.flags & VertexEdge;
    if (mode == GL_POLYGON) {  // the edges between the parts are no boundaries
        last.flags &= ~uint32_t(VertexEdge);
    }
    batch.split = true;
    Render(context, mode == GL_LINE_LOOP ? GL_LINE_STRIP : mode, next.drawn);
    for (int i = 0; i < next.kept; ++i) {
        CopyVertex(&batch.records[i], &batch.records[next.from[i]]);
    }
    if (mode == GL_POLYGON) {
        batch.records[0].flags &= ~uint32_t(VertexEdge);
        batch.records[1].flags |= lastEdge;
    } else if (mode == GL_TRIANGLE_STRIP && next.kept == 3) {
        batch.records[0].flags |= VertexRepeated;
    }
    batch.count = next.kept;
    batch.lit = 0;  // of those that stay, hidden ones aren't
}

static void DrawRestOfBatch(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    const GLenum mode = context->geometry.mode;
    if (mode == GL_LINE_LOOP && batch.split) {
        CopyVertex(&batch.records[batch.count++], &batch.loopStart);
        Render(context, GL_LINE_STRIP, batch.count);
    } else if (batch.count > 0 && ContinueAfter(mode, batch.count).drawn > 0) {
        Render(context, mode, batch.count);
    }
    batch.count = 0;
}

// The materials are about to change: lights the vertices that came since they last did.
static void LightRecords(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    if (batch.lit == batch.count) {
        return;
    }
    const auto finishRun = context->geometry.procs.finishRun;
    const uint32_t needs = context->geometry.needs.front | context->geometry.needs.back;
    if (batch.lit == 0 && batch.split && context->geometry.mode == GL_LINE_LOOP) {
        finishRun(context, &batch.loopStart, 1, needs);
    }
    finishRun(context, batch.records + batch.lit, batch.count - batch.lit, needs);
    batch.lit = batch.count;
}

static void NoteColorChange(GLContext* context) {
    context->geometry.batch.colorChanged = true;
}
static void TakeColorUnlit(GLContext* context) {
    NoteColorChange(context);
    ScaleCurrentColor(context);
}

// The new colour or the one before is above 1, and the chip takes that only for a whole primitive.
[[gnu::noinline]] static void TakeBrightColor(GLContext* context) {
    const GeometryState& geometry = context->geometry;
    NoteColorChange(context);
    if (memcmp(context->state.current.color, geometry.trackedColor, sizeof geometry.trackedColor) == 0) {
        return;
    }
    if (geometry.batch.count == 0 && geometry.batch.form != BatchForm::Closed) {  // as if it came before glBegin
        ExecEnd();
        ExecBegin(geometry.mode);
    } else if (NotePrimitiveNeed(context, NeedBrightColors)) {
        ValidateInside(context);
    }
}
static void TakeColorLit(GLContext* context) {
    NoteColorChange(context);
    if (IsBright(context->state.current.color)) {
        TakeBrightColor(context);
    }
}

// Vertices bring their colours. Materials that follow the current one wait for the last, which glEnd gives them.
static void PutOffTracking(GLContext* context) {
    GeometryProcs& procs = context->geometry.procs;
    context->geometry.batch.colorMaterial = procs.colorMaterial;
    const uint32_t enables = context->state.enable.bits;
    const bool byChip = !DriverTransforms(context, ClassOfMode(context->geometry.mode));
    if (byChip && LightsByColor(context)) {
        procs.colorMaterial = context->hw.brightMaterials ? TakeBrightColor : TakeColorLit;
    } else if (byChip || LightingOn(context)) {
        procs.colorMaterial = NoteColorChange;
    } else if (enables & EnableColorMaterial) {
        procs.colorMaterial = TakeColorUnlit;
    }
}

// The chip takes colours packed; the driver needs them as numbers.
static void ScaleColors(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    const auto scale = [context](Vertex* vertex) {
        float color[4];
        UnpackColor(vertex->packedColor, color);
        ScaleClampColor(context, vertex->frontColor, color);
        UnpackColor(vertex->packedSecondary, color);
        ScaleClampColor(context, vertex->frontSecondary, color);
    };
    std::for_each_n(batch.records, batch.count, [&](Vertex& vertex) { scale(&vertex); });
    scale(&batch.loopStart);
    ScaleCurrentColor(context);
}

// Something changed that decides how the rest of the primitive is drawn. Vertices in the chip's data have no room for
// what others bring: they become records.
static void ValidateInside(GLContext* context) {
    if (context->geometry.batch.form >= BatchForm::Direct) {
        TakeBackVertices(context);
    }
    if (context->geometry.batch.form != BatchForm::Records) {
        return;
    }
    const PrimClass primitives = ClassOfMode(context->geometry.mode);
    const bool chipTransformed = !DriverTransforms(context, primitives);
    context->geometry.procs.colorMaterial = context->geometry.batch.colorMaterial;
    context->procs.validate(context);
    PutOffTracking(context);
    if (chipTransformed && DriverTransforms(context, primitives) && !LightingOn(context)) {
        ScaleColors(context);
    }
}

// The chip lights a primitive with one material. A program that changes it between the vertices gets its lighting from
// the driver.
static void TakeOverLighting(GLContext* context) {
    if (NotePrimitiveNeed(context, NeedMaterials)) {
        ValidateInside(context);
    }
    if (context->geometry.batch.form == BatchForm::Records) {  // it may have lost its buffers
        LightRecords(context);
    }
}

void ProjectTexture(GLContext* context, int unit) {
    const uint32_t kind = context->textures.kinds >> 4 * unit & 15;
    const bool byProgram = context->state.enable.bits & EnableVertexProgram;  // which gives its own
    if (byProgram || !HasTexture(context, unit) || kind & (KindProjective | KindCube)) {
        return;
    }
    NotePrimitiveNeed(context, NeedTextureQ);
    MarkDirty(context, DIRTY_GENERIC);
    ValidateInside(context);
}

void FollowProgramQ(GLContext* context, uint32_t units) {
    if (std::exchange(context->programs.projectedUnits, units) != units) {
        MarkDirty(context, DIRTY_TEXTURE);
        ValidateInside(context);
    }
}

void HideEdges(GLContext* context) {
    if (NotePrimitiveNeed(context, NeedHiddenEdges) && context->geometry.batch.form == BatchForm::Records) {
        ValidateInside(context);
    }
}

void FlushImmediateBatch(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    if (batch.form == BatchForm::Closed || !LightingOn(context)) {
        return;
    }
    if (DriverTransforms(context, ClassOfMode(context->geometry.mode))) {
        return TakeOverLighting(context);
    }
    const bool verticesWait = ContinueAfter(context->geometry.mode, batch.count).kept > 0;
    if (batch.form == BatchForm::Records) {
        DrawPartOfBatch(context);
    } else if (!verticesWait) {
        MarkDirectBatchStale(context);
    }
    if (verticesWait) {
        TakeOverLighting(context);
    }
}

// ---- glVertex ------------------------------------------------------------------------------------------------------

static inline void InitRecord(GLContext* context, Vertex* vertex, float x, float y, float z) {
    vertex->flags = context->geometry.edgeFlagBit;
    vertex->object[0] = x;
    vertex->object[1] = y;
    vertex->object[2] = z;
    vertex->object[3] = 1;
    context->geometry.batch.copyAttribs(context, vertex);
}

static inline Vertex* AddRecord(GLContext* context, float x, float y, float z) {
    ImmediateBatch& batch = context->geometry.batch;
    if (batch.count == batch.capacity) {
        DrawPartOfBatch(context);
    }
    Vertex* vertex = &batch.records[batch.count++];
    InitRecord(context, vertex, x, y, z);
    return vertex;
}

static NewRecords InitRecords(GLContext* context, int first, int count) {
    const NewRecords records = {context->geometry.batch.records + first, count};
    for (int i = 0; i < count; ++i) {
        InitRecord(context, records.first + i, 0, 0, 0);
    }
    return records;
}

NewRecords PrepareRecords(GLContext* context, int wanted) {
    return InitRecords(context, 0, std::min(wanted, TransformBatchSize));
}

NewRecords AddRecords(GLContext* context, int wanted) {
    ImmediateBatch& batch = context->geometry.batch;
    if (batch.count == batch.capacity) {
        DrawPartOfBatch(context);
    }
    const NewRecords added = InitRecords(context, batch.count, std::min(wanted, batch.capacity - batch.count));
    batch.count += added.count;
    return added;
}

static inline void AddDirect(GLContext* context, float x, float y, float z, PackProc packAttribs) {
    ImmediateBatch& batch = context->geometry.batch;
    uint32_t* out = batch.cursor;
    out[0] = FloatBits(x);
    out[1] = FloatBits(y);
    out[2] = FloatBits(z);
    batch.cursor = out = packAttribs(context, out + 3);
    ++batch.count;
    if (out >= batch.writeLimit) {
        ContinueDirectBatch(context);
    }
}

[[gnu::noinline]] static void AddUnusual(GLContext* context, float x, float y, float z) {
    const ImmediateBatch& batch = context->geometry.batch;
    if (batch.form == BatchForm::Records) {
        AddRecord(context, x, y, z);
    } else if (batch.form != BatchForm::Closed) {
        AddDirect(context, x, y, z, batch.packAttribs);
    }
}

// Only the most frequent case is inline: one more call would cost it as much as all the rest.
static inline void AddVertex(float x, float y, float z) {
    GLContext* context = GetCurrentContext();
    if (context->geometry.batch.form != BatchForm::DirectPlain) {
        return AddUnusual(context, x, y, z);
    }
    AddDirect(context, x, y, z, [](const GLContext* context, uint32_t* out) {
        *out = context->state.current.packedColor;
        return out + 1;
    });
}

void APIENTRY ExecVertex2f(GLfloat x, GLfloat y) {
    AddVertex(x, y, 0);
}
void APIENTRY ExecVertex2fv(const GLfloat* v) {
    AddVertex(v[0], v[1], 0);
}

void APIENTRY ExecVertex3f(GLfloat x, GLfloat y, GLfloat z) {
    AddVertex(x, y, z);
}
void APIENTRY ExecVertex3fv(const GLfloat* v) {
    AddVertex(v[0], v[1], v[2]);
}

// The chip takes places without a w.
[[gnu::noinline]] static void AddVertexWithW(float x, float y, float z, float w) {
    GLContext* context = GetCurrentContext();
    const ImmediateBatch& batch = context->geometry.batch;
    if (batch.form != BatchForm::Closed && NotePlaceW(context)) {
        ValidateInside(context);
    }
    if (batch.form == BatchForm::Records) {
        AddRecord(context, x, y, z)->object[3] = w;
    }
}

void APIENTRY ExecVertex4f(GLfloat x, GLfloat y, GLfloat z, GLfloat w) {
    if (w == 1) {
        AddVertex(x, y, z);
    } else {
        AddVertexWithW(x, y, z, w);
    }
}
void APIENTRY ExecVertex4fv(const GLfloat* v) {
    ExecVertex4f(v[0], v[1], v[2], v[3]);
}

// ---- glBegin and glEnd ---------------------------------------------------------------------------------------------

void ValidateForMode(GLContext* context, GLenum mode) {
    GeometryState& geometry = context->geometry;
    if (mode != geometry.mode) {
        FollowMode(context, mode);
    }
    ValidatePending(context);
}

void APIENTRY ExecBegin(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (mode > GL_POLYGON) {
        return SetGLError(GL_INVALID_ENUM);
    }
    ValidateForMode(context, mode);
    context->validation.beginState = InsideBegin;
    ImmediateBatch& batch = context->geometry.batch;
    batch.split = false;
    batch.capacity = BatchSize;
    batch.count = batch.lit = 0;
    batch.colorChanged = false;
    context->geometry.lineStarted = false;
    PutOffTracking(context);
    if (context->hw.directAllowed) {
        return OpenDirectBatch(context);
    }
    batch.form = BatchForm::Records;
    if (DriverTransforms(context, ClassOfMode(mode))) {
        batch.capacity = TransformBatchSize;
    }
}

void APIENTRY ExecEnd() {
    GLContext* context = GetCurrentContext();
    if (context->validation.beginState != InsideBegin) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    ImmediateBatch& batch = context->geometry.batch;
    if (batch.form >= BatchForm::Direct) {
        EndDirectBatch(context);
    } else {
        DrawRestOfBatch(context);
    }
    batch.form = BatchForm::Closed;
    if (context->hw.quadsInWindow) {
        context->hw.quadsInWindow = false;
        context->validation.dirtyGroups |= DIRTY_VERTICES;
    }
    context->validation.beginState = context->validation.dirtyGroups ? NeedsValidation : StateValid;
    if (batch.colorMaterial) {
        context->geometry.procs.colorMaterial = batch.colorMaterial;
        batch.colorMaterial = nullptr;
        if (batch.colorChanged) {
            context->geometry.procs.colorMaterial(context);
        }
    }
}

// ---- glRect --------------------------------------------------------------------------------------------------------

static void DrawRect(GLfloat x1, GLfloat y1, GLfloat x2, GLfloat y2) {
    if (GetContextOutsideBegin()) {
        ExecBegin(GL_QUADS);
        ExecVertex2f(x1, y1);
        ExecVertex2f(x2, y1);
        ExecVertex2f(x2, y2);
        ExecVertex2f(x1, y2);
        ExecEnd();
    }
}

#define RECT_ENTRIES(suffix, T)                                       \
    void APIENTRY ExecRect##suffix(T x1, T y1, T x2, T y2) {          \
        DrawRect(GLfloat(x1), GLfloat(y1), GLfloat(x2), GLfloat(y2)); \
    }                                                                 \
    void APIENTRY ExecRect##suffix##v(const T* v1, const T* v2) {     \
        ExecRect##suffix(v1[0], v1[1], v2[0], v2[1]);                 \
    }
RECT_ENTRIES(d, GLdouble)
RECT_ENTRIES(f, GLfloat)
RECT_ENTRIES(i, GLint)
RECT_ENTRIES(s, GLshort)

// ---- Set-up --------------------------------------------------------------------------------------------------------

void InitBatchPath(GLContext* context) {
    for (Vertex& record : context->geometry.batch.records) {
        record.colors = &record.frontColor;
    }
    std::fill_n(context->geometry.procs.render, 10, Nop);  // until validation finds what draws
}
