// How the chip keeps depth, and what the first use of stencil changes about it.
#include "context/context.h"
#include "device/clears.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "swrast/swrast.h"

// The field of REG_DEPTH that names the words, on family 1024 and on 2048.
struct DepthFormatRow {
    DepthWords words;
    uint32_t older, newer;
};
static constexpr DepthFormatRow DepthFormats[] = {
    {DepthWords::Integer16, 0, 0},
    {DepthWords::Integer32, 0, 0x00800000},
    {DepthWords::Float7_19, 0x00800000, 0x01800000},
    {DepthWords::Float7_17Stencil, 0x00B00000, 0x01F00000},
    {DepthWords::Float5_19Stencil, 0x00D00000, 0x05F00000},
};
constexpr uint32_t DepthFormatField = 0x07F00000;

static void SetDepthFormat(GLContext* context, DepthWords words, uint32_t farthest) {
    uint32_t& format = context->hw.built.depth;
    for (const DepthFormatRow& row : DepthFormats) {
        if (row.words == words) {
            format = (format & ~DepthFormatField) | (ChipFamily == 2048 ? row.newer : row.older);
        }
    }
    context->hw.wanted[REG_DEPTH_CLEAR] = farthest;
    context->hw.dirty |= REG_DIRTY_DEPTH | REG_DIRTY_BUFCTL;
}

static DepthWords WordsWithoutStencil(const GLContext* context) {
    if (context->visual.depthBits <= 16) {
        return DepthWords::Integer16;
    }
    return ChipFamily == 2048 && AppHwFlags & HwFixedPointDepth ? DepthWords::Integer32 : DepthWords::Float7_19;
}

void ChooseDepthFormat(GLContext* context, SwDepthBuffer* buffer) {
    const int bits = context->visual.depthBits;
    const DepthWords words = WordsWithoutStencil(context);
    InitDepthBuffer(buffer, words);
    if (bits > 16 && bits <= 24) {
        SetRegister(context, REG_STENCIL_0, 0x03000000, REG_DIRTY_STENCIL);
    }
    if (ChipFamily >= 1024 && !context->visual.memoryDC) {
        buffer->clear = HwClearDepth;
        SetDepthFormat(context, words, words == DepthWords::Float7_19 ? EncodeDepth(words, 1) : 0xFFFF);
    }
}

// Makes room for the stencil value above every depth value of a buffer.
static void ConvertDepthWords(const BufferRecord* depth, int pitch, DepthWords from, DepthWords to) {
    for (int y = 0; y < depth->height && depth->address; ++y) {
        auto* row = reinterpret_cast<uint32_t*>(depth->address + y * pitch);
        for (int x = 0; x < depth->width; ++x) {
            row[x] = EncodeDepth(to, DecodeDepth(from, row[x]));
        }
    }
}

// All contexts of a window agree about the words; the first to use stencil converts them.
static void ConvertWindowDepth(GLContext* context, DepthWords to) {
    DrawableBuffers* drawable = context->buffers.drawable;
    if (drawable->stencilInDepth) {
        return;
    }
    drawable->stencilInDepth = true;
    context->procs.finishEngine(context);
    LockBuffers(context, MaskDepth);
    for (const BufferRecord* depth : {&drawable->depth, &drawable->stereoDepth}) {
        ConvertDepthWords(depth, depth->pitchBytes / SampleRows(*drawable), WordsWithoutStencil(context), to);
    }
    UnlockBuffers(context, MaskDepth);
}

void EnableStencilInDepthBuffer(GLContext* context) {
    BufferState& buffers = context->buffers;
    const DepthWords from = buffers.depth.words;
    if (context->appPatchFlags & PatchStencilInDepth || !context->visual.hasStencil || from == DepthWords::Integer16) {
        return;
    }
    const DepthWords to =
        AppHwFlags & HwShortDepthExponent ? DepthWords::Float5_19Stencil : DepthWords::Float7_17Stencil;
    ConvertWindowDepth(context, to);
    SetDepthFormat(context, to, EncodeDepth(to, DecodeDepth(from, context->hw.wanted[REG_DEPTH_CLEAR])));
    context->appPatchFlags |= PatchStencilInDepth;
    FormatDepthBuffer(&buffers.depth, to);
    FormatDepthBuffer(&buffers.stereoDepth, to);
    MarkDirty(context, DIRTY_DEPTH);
}

void FollowDepthWords(GLContext* context) {
    if (context->appPatchFlags & PatchStencilInDepth) {
        ConvertWindowDepth(context, context->buffers.depth.words);
    } else if (context->buffers.drawable->stencilInDepth) {
        EnableStencilInDepthBuffer(context);
    }
}
