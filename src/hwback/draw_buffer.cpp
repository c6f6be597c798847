// Where the chip draws: the colour buffer with its format and masks, the depth buffer and its coarse companion.
#include <utility>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"

struct ColorFormatRow {
    int bits;
    uint32_t redMask, greenMask, alphaMask;
    uint32_t code, writableAlpha;
};
constexpr uint32_t AnyAlpha = 1;
// The first match counts.
static constexpr ColorFormatRow ColorFormats[] = {
    {32, 0xFF0000, 0xFF00, 0, 0x34, 0xFF000000},
    {32, 0xFF0000, 0xFF00, 0x10000000, 0x30, 0xFF000000},
    {32, 0xFF0000, 0xFF00, 0xC0000000, 0x31, 0xFF000000},
    {32, 0xFF0000, 0xFF00, 0xF0000000, 0x32, 0xFF000000},
    {32, 0xFF0000, 0xFF00, 0xFF000000, 0x33, 0xFF000000},
    {32, 0xFF, 0xFF00, 0, 0x74, 0xFF000000},
    {32, 0xFF, 0xFF00, 0x10000000, 0x70, 0xFF000000},
    {32, 0xFF, 0xFF00, 0xC0000000, 0x71, 0xFF000000},
    {32, 0xFF, 0xFF00, 0xF0000000, 0x72, 0xFF000000},
    {32, 0xFF, 0xFF00, 0xFF000000, 0x73, 0xFF000000},
    {16, 0xF800, 0x7E0, AnyAlpha, 0x11, 0},
    {16, 0x7C00, 0x3E0, 0x8000, 0x12, 0x8000},
    {16, 0x7C00, 0x3E0, AnyAlpha, 0x10, 0},
    {16, 0xF00, 0xF0, 0xF000, 0x13, 0xF000},
    {16, 0x1F, 0x7E0, AnyAlpha, 0x51, 0},
    {16, 0x1F, 0x3E0, 0x8000, 0x52, 0x8000},
    {16, 0x1F, 0x3E0, AnyAlpha, 0x50, 0},
    {16, 0xF, 0xF0, 0xF000, 0x53, 0xF000},
};

static const ColorFormatRow* FindChipFormat(const Visual& visual, int bits) {
    for (const ColorFormatRow& row : ColorFormats) {
        if (row.bits == bits && row.redMask == visual.redMask && row.greenMask == visual.greenMask &&
            (row.alphaMask == AnyAlpha || row.alphaMask == visual.alphaMask)) {
            return &row;
        }
    }
    return nullptr;
}

static uint32_t ReverseNibble(uint32_t value) {
    return (value & 1) << 3 | (value & 2) << 1 | (value & 4) >> 1 | (value & 8) >> 3;
}

static void BuildColorFormat(GLContext* context) {
    BuiltWords& built = context->hw.built;
    const Visual& visual = context->visual;
    const ColorBufferState& state = context->state.colorBuffer;
    const uint32_t modes = context->validation.rasterModes;
    const BufferRecord* record = context->buffers.draw ? context->buffers.draw->record : nullptr;
    const ColorFormatRow* format = FindChipFormat(visual, record ? record->bytesPerPixel * 8 : 0);

    const uint32_t logicOp = modes & RMF_LOGIC_OP ? ReverseNibble(state.logicOp - GL_CLEAR) << 24 : COLORBUF_COPY;
    built.colorBuffer =
        (built.colorBuffer & ~(COLORBUF_FORMAT | COLORBUF_LOGIC_OP)) | (format ? format->code : 0) << 16 | logicOp;

    SetBits(built.enable1, ENABLE1_COLOR_MASK, modes & RMF_WRITE_MASK && format);
    if (modes & RMF_WRITE_MASK && format) {
        const bool on = state.drawBuffer != GL_NONE;
        const uint32_t masks[4] = {visual.redMask, visual.greenMask, visual.blueMask, format->writableAlpha};
        uint32_t mask = 0;
        for (int i = 0; i < 4; ++i) {
            mask |= on && state.colorMask[i] ? masks[i] : 0;
        }
        SetRegister(context, REG_COLOR_MASK, mask, REG_DIRTY_COLORBUF);
    }
}

static void SetColorTarget(GLContext* context, const BufferRecord& record, uint32_t address) {
    uint32_t& format = context->hw.built.colorBuffer;
    format = WithPitch(format, record.pitchBytes);
    SetRegister(context, REG_COLOR_ADDR, address, REG_DIRTY_COLORBUF);
    if (record.secondAddress) {
        SetRegister(context, REG_COLOR_ADDR2, VideoMemoryOffset(record.secondAddress) / 2, REG_DIRTY_COLORBUF);
    }
}

// Vertices move with the front buffer; the depth of a pixel stays where it is, or a pixel beside where 16 bits of depth
// meet the register's 32.
static void SetDepthTarget(GLContext* context) {
    const DrawableBuffers& drawable = *context->buffers.drawable;
    const auto offset = uint32_t(context->hw.vertexXOffset);
    for (const auto& [record, address] :
         {std::pair(&drawable.depth, REG_DEPTH_ADDR), std::pair(&drawable.stereoDepth, REG_DEPTH_ADDR2)}) {
        if (record->surface && !record->side.lockScratch) {
            const uint32_t first = VideoMemoryOffset(record->address);
            SetRegister(context, address, first / 4 - offset * uint32_t(record->bytesPerPixel) / 4, REG_DIRTY_DEPTH);
        }
    }
}

// For drawing that reaches the front buffer; null when it doesn't.
static void SetFrontTarget(GLContext* context, const BufferRecord* record) {
    float xOffset = 0;
    if (record) {
        const ColorTarget target = ColorTargetOf(*record);
        xOffset = float(target.xOffset);
        SetColorTarget(context, *record, target.address);
    }
    if (std::exchange(context->hw.vertexXOffset, xOffset) != xOffset) {
        ClipToClipBox(context);
        SetDepthTarget(context);
        GiveUpCoarseZ(context);  // whose blocks stay where the vertices are
    }
}

void FollowFrontBuffer(GLContext* context) {
    const BufferRecord* record = context->buffers.draw ? context->buffers.draw->record : nullptr;
    const bool toFront =
        context->buffers.drawBits & MaskFront && record && record->surface && !record->side.lockScratch;
    SetFrontTarget(context, toFront ? record : nullptr);
    if (toFront) {
        SetRegister(context, REG_COLORBUF, context->hw.built.colorBuffer, REG_DIRTY_COLORBUF);
    }
}

static void BuildCoarseZ(GLContext* context) {
    const BufferRecord &coarse = context->buffers.drawable->coarseZ, &second = context->buffers.drawable->stereoCoarseZ;
    if (!coarse.address || !context->device.coarseZOn) {
        return;
    }
    constexpr uint32_t both = BUFCTL_TEST_COARSE_Z | BUFCTL_COARSE_Z_RANGE;
    constexpr uint32_t modes[] = {0, BUFCTL_TEST_COARSE_Z, 0, both, BUFCTL_COARSE_Z_RANGE};
    uint32_t& control = context->hw.built.bufferControl;
    control = (control & ~both) | modes[context->buffers.drawable->coarseZMode % 5];
    const auto pitch = uint32_t(coarse.pitchBytes);
    const uint32_t words[] = {
        VideoMemoryOffset(coarse.address),
        second.address ? VideoMemoryOffset(second.address) : context->hw.wanted[REG_COARSE_Z + 4],
        (pitch << 14 | pitch) & 0x0FFFFFFF,
        (context->hw.wanted[REG_COARSE_Z + 12] & 0xFFFF0000) | (uint32_t(coarse.width) >> 2 & 0xFF) << 8 |
            (uint32_t(coarse.height) >> 2 & 0xFF),
    };
    for (uint32_t i = 0; i < 4; ++i) {
        SetRegister(context, REG_COARSE_Z + i * 4, words[i], REG_DIRTY_BUFCTL);
    }
    if (ChipFamily == 2048) {
        SetRegisterBits(context, REG_BUFCTL2, BUFCTL2_TALL_COARSE_Z, coarse.height & 0x400, REG_DIRTY_BUFCTL);
    }
}

// The bytes from one row that primitives are drawn to to the row below.
static int DepthPitch(const GLContext* context) {
    const DrawableBuffers& drawable = *context->buffers.drawable;
    return drawable.depth.pitchBytes * SampleRows(drawable) / ImageRows(context);
}

static void BuildDepthTarget(GLContext* context) {
    const BufferRecord& depth = context->buffers.drawable->depth;
    if (!depth.surface || !(context->visual.hasDepth || context->visual.hasStencil)) {
        return;
    }
    uint32_t& format = context->hw.built.depth;
    format = WithPitch(format, DepthPitch(context));
    SetDepthTarget(context);
    BuildCoarseZ(context);
}

void PickDrawBufferProcsHw(GLContext* context) {
    const int formerRows = ImageRows(context);
    PickDrawBufferProcs(context);
    if (ImageRows(context) != formerRows) {
        ApplyViewport(context);
        context->validation.dirtyGroups |= DIRTY_VIEWPORT | DIRTY_SCISSOR;
        GiveUpCoarseZ(context);  // its blocks hold the rows that were drawn until now
    }
    const DrawableBuffers* drawable = context->buffers.drawable;
    if (!drawable) {
        return;
    }
    context->hw.drawsColors = ChipFamily >= 1024 &&
                              FindChipFormat(context->visual, drawable->front.bytesPerPixel * 8) &&
                              DepthPitch(context) <= LargestPitch;
    BuildColorFormat(context);
    const uint32_t drawn = context->buffers.drawBits;
    const bool toFront = drawn & MaskFront && drawable->front.surface && drawable->front.address;
    SetFrontTarget(context, toFront ? &drawable->front : nullptr);
    if (drawn & MaskBack) {
        const BufferRecord& back = DrawsSamples(context) ? drawable->supersampled : drawable->back;
        if (back.surface) {
            SetColorTarget(context, back, VideoMemoryOffset(back.address) / 2);
        }
    }
    SetRegister(context, REG_COLORBUF, context->hw.built.colorBuffer, REG_DIRTY_COLORBUF);
    BuildDepthTarget(context);
}
