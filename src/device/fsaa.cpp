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
// With four samples the image has twice the window's rows; with two it is as large, and smoothed when it is reduced.

constexpr int MaxBlitPitch = 8192;  // of a surface that the engine shrinks at once

void ChooseAntialiasing(DrawableBuffers* buffers) {
    buffers->fsaa = buffers->visual.sampleBuffers;
    buffers->twiceRows = buffers->visual.samples == 4;
}

int ImageRows(const GLContext* context) {
    return context->device.fsaaOn && context->buffers.drawable->twiceRows ? 2 : 1;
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
    auto surface = [context](const BufferRecord& record) {
        return BlitSurface{VideoMemoryOffset(context, record.address), uint32_t(record.pitchBytes)};
    };
    const BlitSurface scratch = buffers.supersampleScratch.surface ? surface(buffers.supersampleScratch) : BlitSurface{};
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

static void Reduce(const FsaaBlits& b) {
    if (!b.twiceRows) {
        b.Copy(b.large, b.back, b.width, b.height);
        b.Filter(b.back);
    } else if (b.scratch.pitch) {
        ReduceInHalves(b);
    } else if (ChipFamily == 2048) {
        b.Shrink2048(b.large, b.back, b.width);
    } else {
        b.Shrink1024(b.large, b.back, b.width);
    }
}

static void Expand(const FsaaBlits& b) {
    if (!b.twiceRows) {
        return b.Copy(b.back, b.large, b.width, b.height);
    }
    const uint32_t pitch = b.large.pitch;
    b.Copy(b.back, {b.large.offset, 2 * pitch}, b.width, b.height);
    b.Copy(b.back, {b.large.offset + pitch, 2 * pitch}, b.width, b.height - 1);
}

// The processor drew depths in the first row of each pixel alone.
static void CopyDepthToLowerRows(const FsaaBlits& b) {
    const BufferRecord& depth = b.context->buffers.drawable->depth;
    const uint32_t offset = VideoMemoryOffset(b.context, depth.address), pitch = uint32_t(depth.pitchBytes);
    b.Write({offset, 2 * pitch}, {offset + pitch, 2 * pitch}, b.width, b.height, CopyControl(depth.bytesPerPixel));
}

static void FsaaBlit(GLContext* context, void (*blit)(const FsaaBlits&)) {
    const FsaaBlits blits = DescribeBlits(context);
    if (blits.width > 1 && blits.height > 1) {  // the engine takes no empty rectangle, and some are a pixel smaller
        PrepareOperation(context);
        blit(blits);
        context->procs.finishEngine(context);
    }
}

static bool HasSupersampledImage(const GLContext* context) {
    const DrawableBuffers* buffers = context->buffers.drawable;
    return buffers && buffers->supersampled.surface && buffers->width && buffers->height;
}

void FsaaResolveForSwap(GLContext* context) {
    if (HasSupersampledImage(context) && !context->buffers.drawable->imageInBackBuffer) {
        FsaaBlit(context, Reduce);
    }
}

void FsaaResolveForReading(GLContext* context) {
    FsaaResolveForSwap(context);
    if (HasSupersampledImage(context)) {
        context->buffers.drawable->imageInBackBuffer = true;
    }
}

void FsaaResolveForPixels(GLContext* context) {
    FsaaResolveForReading(context);
    if (HasSupersampledImage(context)) {
        context->buffers.drawable->backBufferDrawn = true;
    }
}

void FsaaExpandForHw(GLContext* context) {
    if (HasSupersampledImage(context) && context->buffers.drawable->imageInBackBuffer) {
        context->buffers.drawable->imageInBackBuffer = false;
        if (std::exchange(context->buffers.drawable->backBufferDrawn, false)) {
            FsaaBlit(context, Expand);
        }
        if (std::exchange(context->buffers.drawable->lowerDepthRowsOld, false)) {
            FsaaBlit(context, CopyDepthToLowerRows);
        }
    }
}
