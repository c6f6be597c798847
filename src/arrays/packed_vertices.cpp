// Vertices that display lists keep as the chip takes them.
#include "arrays/direct_draws.h"
#include "arrays/record_arrays.h"

// Short runs of no more than places and colours: what follows would cost them more than all else.
static bool DrawPlainVertices(GLContext* context, const PackedVertices& vertices, int count) {
    ImmediateBatch& batch = context->geometry.batch;
    uint32_t* out = batch.cursor;
    if (batch.form != BatchForm::DirectPlain || out >= batch.writeLimit || batch.writeLimit - out <= count * 4) {
        return false;
    }
    const uint32_t* vertex = vertices.first;
    const uint32_t* color = vertices.color ? vertex + vertices.color : &context->state.current.packedColor;
    const uint32_t colorStep = vertices.color ? vertices.words : 0;
    for (int i = 0; i < count; ++i) {
        memcpy(out, vertex, 12);
        out[3] = *color;
        vertex += vertices.words;
        color += colorStep;
        out += 4;
    }
    batch.cursor = out;
    batch.count += count;
    return true;
}

bool DrawPackedVertices(GLContext* context, const PackedVertices& vertices, int count, bool alone) {
    constexpr int longRun = 48;  // worth a change from indexed vertices to plain ones
    ImmediateBatch& batch = context->geometry.batch;
    const GLenum mode = context->geometry.mode;
    const bool whole = alone && batch.count == 0, toPlain = whole && count > longRun && !SharesVertices(mode);
    if (!toPlain && DrawPlainVertices(context, vertices, count)) {
        return true;
    }
    const bool takesWords = batch.form >= BatchForm::Direct || (batch.form == BatchForm::Records && whole);
    VertexWords words;
    if (!takesWords || !context->hw.copiesAttribs || !FindPackedWords(context, vertices, &words)) {
        return FillRecordsPacked(context, vertices, count);
    }
    if (toPlain && batch.form >= BatchForm::Direct) {
        EndDirectBatch(context);
        batch.form = BatchForm::Records;
    }
    DrawWords(context, mode, words, ElementRange{count, 0});
    return true;
}
