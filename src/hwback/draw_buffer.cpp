// Where the chip draws: the colour buffer with its format and masks, the depth buffer and its coarse companion.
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
    RegisterImage& image = context->hw.built;
    const Visual& visual = context->visual;
    const ColorBufferState& state = context->state.colorBuffer;
    const uint32_t modes = context->validation.rasterModes;
    const BufferRecord* record = context->buffers.draw ? context->buffers.draw->record : nullptr;
    const ColorFormatRow* format = FindChipFormat(visual, record ? record->bytesPerPixel * 8 : 0);

    constexpr uint32_t copy = 0xC;
    const uint32_t logicOp = modes & RMF_LOGIC_OP ? ReverseNibble(state.logicOp - GL_CLEAR) : copy;
    image[REG_COLORBUF] = (image[REG_COLORBUF] & 0xF000FFFF) | (format ? format->code : 0) << 16 | logicOp << 24;

    SetBits(image[REG_ENABLE1], ENABLE1_COLOR_MASK, modes & RMF_WRITE_MASK && format);
    if (modes & RMF_WRITE_MASK && format) {
        const bool on = state.drawBuffer != GL_NONE;
        const uint32_t masks[4] = {visual.redMask, visual.greenMask, visual.blueMask, format->writableAlpha};
        uint32_t mask = 0;
        for (int i = 0; i < 4; ++i) {
            mask |= on && state.colorMask[i] ? masks[i] : 0;
        }
        image[REG_COLOR_MASK] = mask;
    }
    CommitRegister(context, REG_COLOR_MASK, REG_DIRTY_COLORBUF);
}

static void BuildColorTarget(GLContext* context, const BufferRecord& record) {
    RegisterImage& image = context->hw.built;
    context->device.bufferAddressBase = GetPrimaryOffset();
    image[REG_COLORBUF] = (image[REG_COLORBUF] & ~0xFFFu) | (uint32_t(record.pitchBytes) / 4 & 0xFFF);
    image[REG_COLOR_ADDR] = VideoMemoryOffset(context, record.address) / 2;
    if (record.secondAddress) {
        SetRegister(context, REG_COLOR_ADDR2, VideoMemoryOffset(context, record.secondAddress) / 2, REG_DIRTY_COLORBUF);
    }
}

// On the chips that want colour buffers on 8-pixel boundaries the rest of a front buffer's address moves into the
// vertices.
static void SetBufferBaseOffset(GLContext* context, bool toFront) {
    HwState& hw = context->hw;
    uint32_t offset = 0;
    if (toFront) {
        offset = hw.built[REG_COLOR_ADDR] & 7;
        hw.built[REG_COLOR_ADDR] &= ~7u;
        offset >>= hw.built[REG_COLORBUF] >> 17 & 1;
    }
    const bool moved = hw.vertexXOffset != float(offset);
    hw.vertexXOffset = float(offset);
    if (moved) {
        ClipToClipBox(context);
    }
}

// For drawing that reaches the front buffer; null when it doesn't.
static void BuildFrontTarget(GLContext* context, const BufferRecord* record) {
    if (record) {
        BuildColorTarget(context, *record);
    }
    if (IsQM6OrQN3()) {
        SetBufferBaseOffset(context, record);
    }
}

static void CommitColorTarget(GLContext* context) {
    CommitRegister(context, REG_COLORBUF, REG_DIRTY_COLORBUF);
    CommitRegister(context, REG_COLOR_ADDR, REG_DIRTY_COLORBUF);
}

void FollowFrontBuffer(GLContext* context) {
    context->device.bufferAddressBase = GetPrimaryOffset();
    const BufferRecord* record = context->buffers.draw ? context->buffers.draw->record : nullptr;
    const bool toFront =
        context->buffers.drawBits & MaskFront && record && record->surface && !record->side.lockScratch;
    BuildFrontTarget(context, toFront ? record : nullptr);
    if (toFront) {
        CommitColorTarget(context);
    }
}

static void BuildCoarseZ(GLContext* context) {
    const BufferRecord &coarse = context->buffers.drawable->coarseZ, &second = context->buffers.drawable->stereoCoarseZ;
    RegisterImage& image = context->hw.built;
    if (!coarse.address || !context->device.coarseZOn) {
        return;
    }
    constexpr uint32_t modes[] = {0, BUFCTL_TEST_COARSE_Z, 0, BUFCTL_TEST_COARSE_Z | 1u << 30, 1u << 30};
    image[REG_BUFCTL] =
        (image[REG_BUFCTL] & ~(BUFCTL_TEST_COARSE_Z | 1u << 30)) | modes[context->buffers.drawable->coarseZMode % 5];
    const auto pitch = uint32_t(coarse.pitchBytes);
    const uint32_t words[] = {
        VideoMemoryOffset(context, coarse.address),
        second.address ? VideoMemoryOffset(context, second.address) : context->hw.wanted[REG_COARSE_Z + 4],
        (pitch << 14 | pitch) & 0x0FFFFFFF,
        (context->hw.wanted[REG_COARSE_Z + 12] & 0xFFFF0000) | (uint32_t(coarse.width) >> 2 & 0xFF) << 8 |
            (uint32_t(coarse.height) >> 2 & 0xFF),
    };
    for (uint32_t i = 0; i < 4; ++i) {
        SetRegister(context, REG_COARSE_Z + i * 4, words[i], REG_DIRTY_BUFCTL);
    }
    if (ChipFamily == 2048) {
        SetBits(image[REG_BUFCTL2], 1u << 8, coarse.height & 0x400);
        CommitRegister(context, REG_BUFCTL2, REG_DIRTY_BUFCTL);
    }
}

static void BuildDepthTarget(GLContext* context) {
    const DrawableBuffers& drawable = *context->buffers.drawable;
    const BufferRecord& depth = drawable.depth;
    if (!depth.surface || !(context->visual.hasDepth || context->visual.hasStencil)) {
        return;
    }
    RegisterImage& image = context->hw.built;
    image[REG_DEPTH] = (image[REG_DEPTH] & ~0xFFFu) | (uint32_t(depth.pitchBytes) / 4 & 0xFFF);
    image[REG_DEPTH_ADDR] = VideoMemoryOffset(context, depth.address) / 4;
    if (drawable.stereoDepth.address) {
        SetRegister(context, REG_DEPTH_ADDR2, VideoMemoryOffset(context, drawable.stereoDepth.address) / 4,
                    REG_DIRTY_DEPTH);
    }
    BuildCoarseZ(context);
}

// The front buffer has no supersampled image: drawing there goes on in the window's own pixels.
static void ChooseSupersampling(GLContext* context) {
    const bool on = context->buffers.drawable->supersampled.surface && !(context->buffers.drawBits & MaskFront);
    if (!on) {
        FsaaResolveForPixels(context);  // other contexts, or a new size, may have led back to the larger image
    }
    if (on == context->device.fsaaOn) {
        return;
    }
    context->device.fsaaOn = on;
    ApplyViewport(context);
    context->validation.dirtyGroups |= DIRTY_VIEWPORT | DIRTY_SCISSOR;
}

void PickDrawBufferProcsHw(GLContext* context) {
    PickDrawBufferProcs(context);
    const DrawableBuffers* drawable = context->buffers.drawable;
    if (!drawable) {
        return;
    }
    context->hw.drawsColors = ChipFamily >= 1024 && FindChipFormat(context->visual, drawable->front.bytesPerPixel * 8);
    ChooseSupersampling(context);
    BuildColorFormat(context);
    const uint32_t drawn = context->buffers.drawBits;
    const bool toFront = drawn & MaskFront && drawable->front.surface && drawable->front.address;
    BuildFrontTarget(context, toFront ? &drawable->front : nullptr);
    if (drawn & MaskBack) {
        const BufferRecord& back = context->device.fsaaOn ? drawable->supersampled : drawable->back;
        if (back.surface) {
            BuildColorTarget(context, back);
        }
    }
    CommitColorTarget(context);
    BuildDepthTarget(context);
}
