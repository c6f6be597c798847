// Clears of a window's buffers: solid fills by the 2D engine, two triangles by the 3D engine where masks or a part of
// the depth buffer's coarse companion are at stake, and by the processor where a buffer lies in system memory.
#include "device/clears.h"

#include <algorithm>
#include <utility>

#include "context/context.h"
#include "device/fsaa.h"
#include "device/stereo.h"
#include "device/surfaces.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "swrast/swrast.h"

// ---- Rectangles ----------------------------------------------------------------------------------------------------

static Box Intersect(const Box& a, const RECT& b) {
    return {std::max(a.x0, int(b.left)), std::max(a.y0, int(b.top)), std::min(a.x1, int(b.right)),
            std::min(a.y1, int(b.bottom))};
}

static Box WithRows(const Box& rect, int rows) {
    return {rect.x0, rect.y0 * rows, rect.x1, rect.y1 * rows};
}

static bool IsWhole(const GLContext* context, const Box& rect) {
    return rect.x0 == 0 && rect.y0 == 0 && rect.x1 == context->window.drawableWidth &&
           rect.y1 == context->window.drawableHeight;
}

// ---- Solid fills ---------------------------------------------------------------------------------------------------

static void Write2DFill(GLContext* context, const BufferRecord* record, const uint8_t* address, const Box& rect,
                        uint32_t value) {
    const uint32_t words[] = {
        BlitHeader | 5,
        PacketCount | 6,
        uint32_t(rect.x0) << 16 | uint32_t(rect.y0),
        VideoMemoryOffset(address),
        uint32_t(record->height) << 16 | uint32_t(record->pitchBytes),
        uint32_t(rect.y1 - rect.y0) << 16 | uint32_t(rect.x1 - rect.x0),
        value,
        (record->bytesPerPixel == 4 ? 0x20000u : 0x10000u) | 0xF000,  // the pattern alone
    };
    PadCommandBuffer8(context);
    for (uint32_t word : words) {
        WriteCommandWord(context, word);
    }
    PadCommandBuffer8(context);
}

// Fills a rectangle of a surface, and the same one of its second image.
static void HwFillRect2D(GLContext* context, const BufferRecord* record, const Box& rect, uint32_t value) {
    PrepareOperation(context);
    Write2DFill(context, record, record->address, rect, value);
    if (record->secondAddress) {
        Write2DFill(context, record, record->secondAddress, rect, value);
    }
}

// ---- Clears by the 3D engine ---------------------------------------------------------------------------------------

enum ClearKind : uint32_t { ClearColorKind = 1, ClearDepthKind = 2, ClearStencilKind = 4, ClearPackedKind = 16 };

// Engine state for a clear, and what it draws.
struct HwClear {
    uint32_t kind;
    Box rect;  // in the rows of what is cleared
    float depth;
    uint32_t color;                    // 0xAARRGGBB
    const BufferRecord* colorSurface;  // null when no colour is cleared
};

// Since the last submission others may have pointed the engine at buffers of theirs.
static void TellOwnBuffers(GLContext* context) {
    if (context->device.fullStateRequest) {
        EmitFullHwState(context);
    }
}

static uint32_t ClearEnable1(const GLContext* context, uint32_t kind) {
    const bool noTiles = ChipFamily == 2048 && (context->buffers.drawable->coarseZMode & 1 || kind & ClearPackedKind);
    return context->device.plainEnable1 & ~(noTiles ? uint32_t(ENABLE1_TILE_Z_TEST) : 0u);
}

static void WriteClearTargets(GLContext* context, const HwClear& clear, int* xOffset) {
    const RegisterImage& image = context->hw.wanted;
    const bool stereo = HasStereoPair(context->visual);
    uint32_t format = (image[REG_COLORBUF] & ~COLORBUF_LOGIC_OP) | COLORBUF_COPY, address = image[REG_COLOR_ADDR],
             second = image[REG_COLOR_ADDR2];
    if (const BufferRecord* surface = clear.colorSurface) {
        const ColorTarget target = ColorTargetOf(*surface);
        format = WithPitch(format, surface->pitchBytes);
        address = target.address;
        second = surface->secondAddress ? VideoMemoryOffset(surface->secondAddress) / 2 : second;
        *xOffset = int(target.xOffset);
    }
    WriteRegister(context, REG_COLORBUF, format);
    WriteRegister(context, REG_COLOR_ADDR, address);
    if (stereo) {
        WriteRegister(context, REG_COLORBUF2, format);
        WriteRegister(context, REG_COLOR_ADDR2, second);
    }
}

static void SetCoarseZBits(GLContext* context, uint32_t bits) {
    HwState& hw = context->hw;
    for (uint32_t* control : {&hw.built.bufferControl, &hw.wanted[REG_BUFCTL]}) {
        *control = (*control & ~(BUFCTL_UPDATE_COARSE_Z | BUFCTL_TEST_COARSE_Z)) | bits;
    }
    hw.dirty |= REG_DIRTY_BUFCTL;
}

// Tells the engine whether the coarse depth buffer holds: it then keeps it up to date and may reject blocks by it.
static void SetCoarseZ(GLContext* context, bool valid) {
    if (context->device.coarseZValid != valid) {
        context->device.coarseZValid = valid;
        const uint32_t test = context->buffers.drawable->coarseZMode & 1 ? uint32_t(BUFCTL_TEST_COARSE_Z) : 0;
        SetCoarseZBits(context, valid ? BUFCTL_UPDATE_COARSE_Z | test : 0);
    }
}

void GiveUpCoarseZ(GLContext* context) {
    context->device.coarseZOn = context->device.coarseZValid = false;
    SetCoarseZBits(context, 0);
}

// So that what is drawn updates the coarse depth buffer.
static void WriteCoarseZ(GLContext* context) {
    const RegisterImage& image = context->hw.wanted;
    const uint32_t filled = ChipFamily == 2048 ? uint32_t(BUFCTL_POLYGON_MODE) : 0u;  // whatever the program draws
    WriteRegister(context, REG_BUFCTL, image[REG_BUFCTL] | BUFCTL_UPDATE_COARSE_Z | filled);
    for (uint32_t i = 0; i < 4; ++i) {
        WriteRegister(context, REG_COARSE_Z + i * 4, image[REG_COARSE_Z + i * 4]);
    }
}

static void WriteClearDepthState(GLContext* context) {
    const RegisterImage& image = context->hw.wanted;
    if (context->device.coarseZValid) {
        WriteCoarseZ(context);
    }
    WriteRegister(context, REG_DEPTH, image[REG_DEPTH]);
    WriteRegister(context, REG_DEPTH_ADDR, image[REG_DEPTH_ADDR]);
    WriteRegister(context, REG_COLOR_MASK, 0);
    if (HasStereoPair(context->visual)) {
        WriteRegister(context, REG_DEPTH_ADDR2, image[REG_DEPTH_ADDR2]);
        WriteRegister(context, REG_COLOR_MASK2, 0);
    }
}

static void WriteClearMask(GLContext* context, uint32_t first, uint32_t second, uint32_t mask) {
    WriteRegister(context, first, mask);
    if (HasStereoPair(context->visual)) {
        WriteRegister(context, second, mask);
    }
}

static void WriteClearStencilState(GLContext* context) {
    constexpr uint32_t always = 0x07000000, replaceAll = 0x00222000;
    WriteRegister(context, REG_STENCIL_0, always | uint32_t(context->state.stencil.clear & 0xFF) << 8 | 0xFF);
    WriteRegister(context, REG_STENCIL_1, replaceAll);
}

static void WriteClearClip(GLContext* context, const Box& rect) {
    WriteRegister(context, REG_CLIP_Y, uint32_t(rect.y0) << 13 | uint32_t(rect.y1));
    WriteRegister(context, REG_CLIP_X, uint32_t(rect.x0) << 13 | uint32_t(rect.x1));
    if (ChipFamily == 2048) {
        const int edges[] = {rect.y0, rect.y1, rect.x0, rect.x1};
        for (uint32_t i = 0; i < 4; ++i) {
            WriteRegister(context, REG_CLIP_FLOAT + i * 4, FloatBits(float(edges[i])));
        }
        WriteRegister(context, REG_VTX_HIGHSLOT, 0);
    }
}

constexpr uint32_t ClearVertexWords = 4;

static uint32_t* CopyClearVertices(uint32_t* out, const Box& rect, float depth, uint32_t color) {
    const float x0 = float(rect.x0), y0 = float(rect.y0), x1 = float(rect.x1), y1 = float(rect.y1);
    const float corners[6][2] = {{x1, y0}, {x0, y0}, {x0, y1}, {x1, y0}, {x1, y1}, {x0, y1}};
    for (const float* corner : corners) {
        for (uint32_t word : {FloatBits(corner[0]), FloatBits(corner[1]), FloatBits(depth), color}) {
            *out++ = word;
        }
    }
    return out;
}

// Through the vertex buffer, like everything else that the application draws.
static void EmitClearQuad(GLContext* context, const Box& rect, float depth, uint32_t color) {
    DeviceState& device = context->device;
    device.beginWindowPrim(context, PrimNone);
    const uint32_t vertexBytes = device.agp.vertexBytes;
    device.agp.vertexBytes = ClearVertexWords * 4;
    context->hw.wanted[REG_VTX_SIZE] = Config.agpReq << 28 | ClearVertexWords << 20;
    *device.writeCursor = CopyClearVertices(*device.writeCursor, rect, depth, color);
    ClosePrimitive(context);
    device.agp.vertexBytes = vertexBytes;
}

static void WriteClearQuad(GLContext* context, const Box& rect, float depth, uint32_t color) {
    WriteRegister(context, REG_VTX_WORDMASK, 0xF);
    WriteRegister(context, REG_VTX_SLOTS0, 0x6210);  // x, y, z, colour
    WriteRegister(context, REG_PRIM_SETUP, PlacedTrianglesSetup());
    WriteRegister(context, REG_VTX_TEXDIM, 0x48);
    WriteRegister(context, REG_VTX_SIZE, Config.agpReq << 28 | ClearVertexWords << 20);
    if (context->appPatchFlags & PatchClearByVertexPath) {
        return EmitClearQuad(context, rect, depth, color);
    }
    WritePacketHeader(context, 6 * ClearVertexWords);
    context->device.queue.cursor = CopyClearVertices(context->device.queue.cursor, rect, depth, color);
    PadCommandBuffer8(context);
    HwPrimFuncs.endSequenceA(context);
    HwPrimFuncs.endSequenceB(context);
}

static void BuildHwClearPacket(GLContext* context, const HwClear& clear) {
    constexpr uint32_t colorMaskOn = ENABLE1_COLOR_MASK, depthMaskOn = ENABLE1_DEPTH_MASK;
    const RegisterImage& image = context->hw.wanted;
    const bool masked = image[REG_ENABLE1] & colorMaskOn;
    const bool packed = clear.kind & ClearPackedKind;
    const uint32_t stencilMask = uint32_t(context->state.stencil.writeMask) << 24;
    const uint32_t wordMask =
        (clear.kind & ClearDepthKind ? 0xFFFFFFu : 0u) | (clear.kind & ClearStencilKind ? stencilMask : 0u);

    uint32_t enable0 = 0, enable1 = ClearEnable1(context, clear.kind);
    SetBits(enable1, ENABLE1_STEREO, HasStereoPair(context->visual));
    if (clear.kind & ClearColorKind) {
        if (masked && image[REG_COLOR_MASK] == 0xFF000000 && !context->visual.alphaBits) {
            return;
        }
        enable1 = (enable1 & ~depthMaskOn) | (masked ? colorMaskOn : 0u);
    } else {
        enable0 = packed ? ENABLE0_DEPTH_WRITE | ENABLE0_STENCIL : uint32_t(ENABLE0_DEPTH_WRITE);
        enable1 |= colorMaskOn;
        enable1 = packed && wordMask != 0xFFFFFFFF ? enable1 | depthMaskOn : enable1 & ~depthMaskOn;
    }

    PrepareOperation(context);
    TellOwnBuffers(context);
    if (ChipFamily == 2048) {
        WriteRegister(context, REG_BUFCTL2, image[REG_BUFCTL2]);
        WriteRegister(context, REG_BUFCTL, image[REG_BUFCTL] | BUFCTL_POLYGON_MODE);
    }
    WriteRegister(context, REG_ENABLE0, enable0);
    WriteRegister(context, REG_ENABLE1, enable1);
    int xOffset = int(context->hw.vertexXOffset);
    WriteClearTargets(context, clear, &xOffset);
    if (!(clear.kind & ClearColorKind)) {
        WriteClearDepthState(context);
    } else if (masked) {
        WriteClearMask(context, REG_COLOR_MASK, REG_COLOR_MASK2, image[REG_COLOR_MASK]);
    }
    if (enable1 & depthMaskOn) {
        WriteClearMask(context, REG_DEPTH_MASK, REG_DEPTH_STEREO, wordMask);
    }
    if (packed) {
        WriteClearStencilState(context);
    }
    Box rect = clear.rect;
    rect.x0 += xOffset;
    rect.x1 += xOffset;
    WriteClearClip(context, rect);
    WriteClearQuad(context, rect, clear.depth, clear.color);
    context->hw.dirty |= REG_DIRTY_ENABLE0 | REG_DIRTY_ENABLE1 | REG_DIRTY_DEPTH | REG_DIRTY_COLORBUF |
                         REG_DIRTY_STENCIL | REG_DIRTY_CLIP | REG_DIRTY_BUFCTL;
}

// ---- Colour --------------------------------------------------------------------------------------------------------

static uint32_t PackClearColor32(const GLContext* context) {
    const float* color = context->state.colorBuffer.clearColor;
    auto channel = [](float value) { return Truncate<uint32_t>(value * 255 + 0.5f); };
    return channel(color[3]) << 24 | channel(color[0]) << 16 | channel(color[1]) << 8 | channel(color[2]);
}

static void ClearByEngine3D(SwColorBuffer* buffer, const BufferRecord* surface, const Box& rect) {
    GLContext* context = buffer->context;
    BuildHwClearPacket(context, {ClearColorKind, rect, 1, PackClearColor32(context), surface});
}

static void FinishClear(GLContext* context) {
    if (context->appPatchFlags & PatchFlushAfterClear) {
        FlushCommandBuffer(context);
    }
}

static Box ColorBox(const GLContext* context) {
    if (StereoFlags & StereoClearAll) {
        StereoFlags &= ~StereoClearAll;
        return {0, 0, context->window.drawableWidth, context->window.drawableHeight};
    }
    return context->window.pixelBox;
}

// By the 3D engine, which clips; the 2D engine would also draw over other windows when they move meanwhile.
static void ClearVisibleParts(SwColorBuffer* buffer, const Box& rect) {
    GLContext* context = buffer->context;
    DrawableBuffers* drawable = context->buffers.drawable;
    const WholeWindowClip clip(drawable);
    const bool byEngine = buffer->record->surface && !buffer->record->side.lockScratch && ChipDraws(context);
    for (uint32_t i = drawable->clipRectCount; i-- > 0;) {
        const Box piece = Intersect(rect, drawable->clipRects[i]);
        if (piece.IsEmpty()) {
            continue;
        }
        if (byEngine) {
            ClearByEngine3D(buffer, buffer->record, piece);
        } else {
            SwClearColor(buffer, piece);
        }
    }
}

void HwClearFront(SwColorBuffer* buffer) {
    GLContext* context = buffer->context;
    LockBuffers(context, MaskFront);
    ClearVisibleParts(buffer, ColorBox(context));
    UnlockBuffers(context, MaskFront);
    FinishClear(context);
}

static void ClearByProcessor(SwColorBuffer* buffer) {
    GLContext* context = buffer->context;
    FsaaResolveForPixels(context);
    context->procs.finishEngine(context);
    LockBuffers(context, MaskBack);
    SwClearColor(buffer, ColorBox(context));
    UnlockBuffers(context, MaskBack);
}

void HwClearBack(SwColorBuffer* buffer) {
    GLContext* context = buffer->context;
    DrawableBuffers* drawable = context->buffers.drawable;
    const BufferRecord* surface = drawable->supersampled.surface ? &drawable->supersampled : buffer->record;
    if (!surface->surface || !ChipDraws(context)) {
        return ClearByProcessor(buffer);
    }
    const Box window = ColorBox(context);
    if (window.IsEmpty()) {
        return;
    }
    const bool masked = context->validation.rasterModes & RMF_WRITE_MASK;
    if (!masked && IsWhole(context, window)) {
        drawable->newestColor = Newest::Samples;
    } else {
        FsaaExpandColor(context);
    }
    const Box rect = WithRows(window, SampleRows(*drawable));
    if (Config.disable2D || masked) {
        ClearByEngine3D(buffer, surface, rect);
    } else {
        HwFillRect2D(context, surface, rect, SwPackClearColor(buffer));
    }
    FinishClear(context);
}

void ClearFlipImages(GLContext* context) {
    const DrawableBuffers& drawable = *context->buffers.drawable;
    for (const BufferRecord* record : {&drawable.front, &drawable.back}) {
        if (record->surface && record->address) {
            HwFillRect2D(context, record, {0, 0, record->width, record->height}, 0);
        }
    }
}

// ---- Depth ---------------------------------------------------------------------------------------------------------

// The top of a depth for the coarse buffer, as a 16-bit fraction in the high half.
static uint32_t CoarseDepth(const GLContext* context, double depth, uint32_t stored) {
    return context->buffers.depth.words == DepthWords::Integer16
               ? stored << 16
               : Truncate<uint32_t>(depth * 4294967296.0) & 0xFFFF0000;
}

// Resets the whole coarse depth buffer, through registers alone.
static void HwClearCoarseZ(GLContext* context, uint32_t coarse, uint32_t stored) {
    PrepareOperation(context);
    TellOwnBuffers(context);
    RegisterImage& image = context->hw.wanted;
    uint32_t& extent = image[REG_COARSE_Z + 12];
    extent = (extent & 0xFFFF) | coarse;
    image[REG_DEPTH_CLEAR] = stored;
    SetCoarseZ(context, true);
    WriteCoarseZ(context);
    if (ChipFamily == 1024) {
        WriteRegister(context, REG_COARSE_Z_CLEAR, 0x40);
    } else {
        WriteRegister(context, REG_BUFCTL2, image[REG_BUFCTL2]);
        if (context->buffers.drawable->coarseZMode & 1) {
            WriteRegister(context, REG_DEPTH_CLEAR, stored);
        }
        WriteRegister(context, REG_SYNC, 0x80000005);
    }
    HwPrimFuncs.endSequenceA(context);
    context->hw.dirty |= REG_DIRTY_BUFCTL;
}

// The whole surface with its coarse companion. Where the companion can hold the value exactly, it alone need be reset
// (family 2048, the first eye), or the surface is filled as well.
static void ClearWholeDepth(GLContext* context, const BufferRecord* record, const Box& rect, double depth,
                            uint32_t stored) {
    const DrawableBuffers& drawable = *context->buffers.drawable;
    const bool exact = drawable.coarseZMode & 1;
    if (ChipFamily == 1024 && exact && depth != 0 && depth != 1) {
        SetCoarseZ(context, false);
        return HwFillRect2D(context, record, rect, stored);
    }
    if (ChipFamily == 1024 || !exact || record == &drawable.stereoDepth) {
        HwFillRect2D(context, record, rect, stored);
    }
    HwClearCoarseZ(context, CoarseDepth(context, depth, stored), stored);
}

// In the rows that primitives are drawn to.
static void ClearDepthByEngine3D(GLContext* context, uint32_t kind, const Box& window, float depth) {
    if (!DrawsSamples(context)) {
        context->buffers.drawable->newestDepth = Newest::Pixels;
    }
    BuildHwClearPacket(context, {kind, WithRows(window, ImageRows(context)), depth, 0, nullptr});
}

void HwClearDepth(SwDepthBuffer* buffer) {
    GLContext* context = buffer->context;
    const BufferRecord* record = buffer->record;
    const Box window = context->window.pixelBox;
    if (!context->state.depth.writeMask || window.IsEmpty() || !record) {
        return;
    }
    if (!record->surface || !ChipDraws(context)) {
        context->procs.finishEngine(context);
        LockBuffers(context, MaskDepth);
        SwClearDepth(buffer, context->window.pixelBox);
        return UnlockBuffers(context, MaskDepth);
    }
    const double depth = context->state.depth.clear;
    const uint32_t stored = EncodeDepth(buffer->words, depth);
    const bool whole = IsWhole(context, window);
    Box rect = WithRows(window, SampleRows(*context->buffers.drawable));
    if (whole && ChipFamily == 2048) {  // with the columns and rows beyond the window
        rect.x0 = 0;
        rect.x1 = record->width;
        rect.y1 = record->height;
    }
    const bool tiled = ChipFamily == 2048 && Config.zSwizzle;
    if (!context->device.coarseZOn && !tiled) {
        HwFillRect2D(context, record, rect, stored);
    } else if (context->device.coarseZOn && whole) {
        ClearWholeDepth(context, record, rect, depth, stored);
    } else {
        ClearDepthByEngine3D(context, ClearDepthKind, window, float(depth));
    }
    FinishClear(context);
}

// ---- glClear -------------------------------------------------------------------------------------------------------

void BeginClears(GLContext* context) {
    PrepareOperation(context);
    TakeUpNewBuffers(context);
    ValidatePending(context);
    TellOwnBuffers(context);
}

void PrepareHwClear(GLContext* context, GLbitfield mask) {
    const CommandQueue& queue = context->device.queue;
    if (mask & GL_COLOR_BUFFER_BIT || queue.cursor == queue.base) {  // some programs leave the colours as they are
        RestoreLostSurfaces(context);
    }
    BeginClears(context);
}

GLbitfield ClearPackedDepthStencil(GLContext* context, GLbitfield mask) {
    const BufferRecord* record = context->buffers.depth.record;
    if (!(context->appPatchFlags & PatchStencilInDepth) || !record || !record->surface || record->bytesPerPixel == 2 ||
        !ChipDraws(context)) {
        return mask;
    }
    uint32_t kind = 0;
    if (mask & GL_STENCIL_BUFFER_BIT) {
        kind = ClearStencilKind;
    }
    if (mask & GL_DEPTH_BUFFER_BIT && context->state.depth.writeMask) {
        kind |= ClearDepthKind;
    }
    const Box window = context->window.pixelBox;
    if (kind && !window.IsEmpty()) {
        const float depth = kind & ClearDepthKind ? float(context->state.depth.clear) : 0;
        ClearDepthByEngine3D(context, ClearPackedKind | kind, window, depth);
        FinishClear(context);
    }
    return mask & ~GLbitfield(GL_STENCIL_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
}
