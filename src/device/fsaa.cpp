#include "device/fsaa.h"

#include <utility>

#include "context/context.h"
#include "device/blit2d.h"
#include "device/surfaces.h"

// ---- 2D commands ---------------------------------------------------------------------------------------------------

Blit2DCommand BuildBlit(BlitSurface source, BlitSurface dest, int width, int height, uint32_t control) {
    const auto rows = uint32_t(height) << 16;
    return {.header = BlitHeader | 1,
            .count = PacketCount | 8,
            .sourceOffset = source.offset,
            .sourcePitch = source.pitch & 0xFFFF,
            .destOffset = dest.offset,
            .destPitchHeight = rows | (dest.pitch & 0xFFFF),
            .widthHeight = rows | uint32_t(width),
            .control = control,
            .last = {NopCommandWord, NopCommandWord}};
}

void Write2DCommand(GLContext* context, const Blit2DCommand& command) {
    PadCommandBuffer16(context);
    uint32_t*& cursor = context->device.queue.cursor;
    memcpy(cursor, &command, sizeof command);
    cursor += sizeof command / 4;
}

// ---- Surfaces ------------------------------------------------------------------------------------------------------
// With four samples the image has twice the window's rows; with two it is as large, and smoothed when it is shown.

constexpr int MaxBlitPitch = 8192;  // of a surface that the engine shrinks at once

void ChooseAntialiasing(DrawableBuffers* buffers) {
    buffers->fsaa = buffers->visual.sampleBuffers;
    buffers->twiceRows = buffers->visual.samples == 4;
}

void DestroyFsaaSurfaces(DrawableBuffers* buffers) {
    FreeSurfaceBuffer(&buffers->supersampled, buffers);
    FreeSurfaceBuffer(&buffers->supersampleScratch, buffers);
}

static bool CreateFsaaSurfaces(DrawableBuffers* buffers) {
    BufferRecord &large = buffers->supersampled, &scratch = buffers->supersampleScratch;
    const BufferRecord& back = buffers->back;
    large.width = back.width;
    large.height = back.height * (buffers->twiceRows ? 2 : 1);
    scratch.width = (back.width + 1) / 2;
    scratch.height = large.height;
    const bool canAverage = back.bytesPerPixel != 3;
    if (!back.surface || !canAverage || !VynCreateDDrawSurface(buffers, &large)) {
        return false;
    }
    return !buffers->twiceRows || large.pitchBytes < MaxBlitPitch || VynCreateDDrawSurface(buffers, &scratch);
}

static BufferUpdate UpdateFsaaBuffer(BufferRecord*, DrawableBuffers* buffers) {
    DestroyFsaaSurfaces(buffers);
    if (CreateFsaaSurfaces(buffers)) {
        return BufferUpdate::Done;
    }
    DestroyFsaaSurfaces(buffers);
    buffers->fsaa = false;
    return BufferUpdate::Failed;
}

void InstallFsaaBufferProcs(DrawableBuffers* buffers) {
    InstallColorBufferProcs(&buffers->supersampled, buffers, buffers->visual.colorBits);
    InstallColorBufferProcs(&buffers->supersampleScratch, buffers, buffers->visual.colorBits);
    buffers->supersampled.update = UpdateFsaaBuffer;
}

// ---- Between the two images ----------------------------------------------------------------------------------------

// What the 2D engine works on.
struct FsaaBlits {
    GLContext* context;
    int bytesPerPixel;
    BlitSurface back, large, scratch;
    int width, height;
    bool twiceRows;

    uint32_t EvenPixelSize() const { return uint32_t(bytesPerPixel & ~1) << 15; }
    void Write(BlitSurface source, BlitSurface dest, int w, int h, uint32_t control) const {
        Write2DCommand(context, BuildBlit(source, dest, w, h, control));
    }
    void Copy(BlitSurface source, BlitSurface dest, int w, int h) const {
        Write(source, dest, w, h, CopyControl(bytesPerPixel));
    }
    void Filter(BlitSurface surface) const {
        if (width == 1 || height == 1) {
            return;  // the engine takes no empty rectangle
        }
        Blit2DCommand command = BuildBlit(surface, surface, width - 1, height - 1, EvenPixelSize() | 0x400008);
        command.sourcePosition = ChipFamily == 2048;
        Write2DCommand(context, command);
    }
    void Shrink1024(BlitSurface source, BlitSurface dest, int w) const {
        Write(source, dest, w, height, uint32_t(bytesPerPixel) << 15 | 0xEE08);
    }
    void Shrink2048(BlitSurface source, BlitSurface dest, int w) const {
        Write(source, dest, w, height, EvenPixelSize() | 0x88);
    }
};

static FsaaBlits DescribeBlits(GLContext* context) {
    const DrawableBuffers& buffers = *context->buffers.drawable;
    auto surface = [](const BufferRecord& record) {
        return BlitSurface{VideoMemoryOffset(record.address), uint32_t(record.pitchBytes)};
    };
    const BlitSurface scratch =
        buffers.supersampleScratch.surface ? surface(buffers.supersampleScratch) : BlitSurface{};
    return {context, buffers.back.bytesPerPixel, surface(buffers.back), surface(buffers.supersampled),
            scratch, buffers.back.width,         buffers.back.height,   buffers.twiceRows};
}

// A surface too wide for one blit goes through the scratch surface in two halves.
static void ReduceInHalves(const FsaaBlits& b) {
    const int middle = b.width / 2;
    for (const auto& [first, end] : {std::pair{0, middle}, {middle, b.width}}) {
        const auto offset = uint32_t(first * b.bytesPerPixel);
        const int width = end - first;
        const BlitSurface source = {b.large.offset + offset, b.large.pitch};
        const BlitSurface dest = {b.back.offset + offset, b.back.pitch};
        b.Copy(source, b.scratch, width, 2 * b.height);
        if (ChipFamily == 2048) {
            b.Shrink2048(b.scratch, b.scratch, width);
            b.Copy(b.scratch, dest, width, b.height);
        } else {
            b.Shrink1024(b.scratch, dest, width);
        }
    }
}

static void CopyToPixels(const FsaaBlits& b) {
    if (!b.twiceRows) {
        b.Copy(b.large, b.back, b.width, b.height);
    } else if (b.scratch.pitch) {
        ReduceInHalves(b);
    } else if (ChipFamily == 2048) {
        b.Shrink2048(b.large, b.back, b.width);
    } else {
        b.Shrink1024(b.large, b.back, b.width);
    }
}

static void Reduce(const FsaaBlits& b) {
    CopyToPixels(b);
    if (!b.twiceRows) {
        b.Filter(b.back);
    }
}

static void Expand(const FsaaBlits& b) {
    if (!b.twiceRows) {
        return b.Copy(b.back, b.large, b.width, b.height);
    }
    const uint32_t pitch = b.large.pitch;
    for (const uint32_t row : {0, 1}) {
        b.Copy(b.back, {b.large.offset + row * pitch, 2 * pitch}, b.width, b.height);
    }
}

static void CopyDepthToLowerRows(const FsaaBlits& b) {
    const BufferRecord& depth = b.context->buffers.drawable->depth;
    const uint32_t offset = VideoMemoryOffset(depth.address), pitch = uint32_t(depth.pitchBytes);
    b.Write({offset, 2 * pitch}, {offset + pitch, 2 * pitch}, b.width, b.height, CopyControl(depth.bytesPerPixel));
}

static void FsaaBlit(GLContext* context, void (*blit)(const FsaaBlits&)) {
    PrepareOperation(context);
    blit(DescribeBlits(context));
    context->procs.finishEngine(context);
}

// ---- The newest picture --------------------------------------------------------------------------------------------

static bool HasSamples(const GLContext* context) {
    const DrawableBuffers* buffers = context->buffers.drawable;
    return buffers && buffers->supersampled.surface && buffers->width && buffers->height;
}

void FsaaResolveForReading(GLContext* context) {
    if (!HasSamples(context)) {
        return;
    }
    DrawableBuffers* buffers = context->buffers.drawable;
    if (!buffers->twiceRows && buffers->newestColor == Newest::Pixels) {
        FsaaExpandColor(context);  // what the processor drew is still to be smoothed
    }
    if (buffers->newestColor == Newest::Samples) {
        FsaaBlit(context, Reduce);
        buffers->newestColor = Newest::Both;
    }
}

void FsaaResolveForOtherThreads(GLContext* context) {
    if (HasSamples(context) && context->buffers.drawable->swapThread != GetCurrentThreadId()) {
        FsaaResolveForReading(context);
    }
}

void FsaaResolveForPixels(GLContext* context) {
    if (!HasSamples(context)) {
        return;
    }
    DrawableBuffers* buffers = context->buffers.drawable;
    // Drawn over and smoothed again, a smoothed picture would blur.
    if (buffers->newestColor == Newest::Samples || (buffers->newestColor == Newest::Both && !buffers->twiceRows)) {
        FsaaBlit(context, CopyToPixels);
    }
    buffers->newestColor = Newest::Pixels;
}

void FsaaExpandColor(GLContext* context) {
    if (std::exchange(context->buffers.drawable->newestColor, Newest::Samples) == Newest::Pixels &&
        HasSamples(context)) {
        FsaaBlit(context, Expand);
    }
}

void FsaaExpandDepth(GLContext* context) {
    DrawableBuffers* buffers = context->buffers.drawable;
    if (std::exchange(buffers->newestDepth, Newest::Samples) == Newest::Pixels && HasSamples(context) &&
        buffers->twiceRows && buffers->depth.surface) {
        FsaaBlit(context, CopyDepthToLowerRows);
    }
}

void FsaaExpandForHw(GLContext* context) {
    if (DrawsSamples(context)) {
        FsaaExpandColor(context);
        FsaaExpandDepth(context);
    } else if (context->buffers.lockMask & (MaskDepth | MaskStencil)) {
        context->buffers.drawable->newestDepth = Newest::Pixels;
    }
}
