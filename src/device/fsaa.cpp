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
// By mode: 0 twice as high; 1 and 17 twice as wide and high; 4 as large; 19 two images, one below the other.

constexpr int MaxBlitPitch = 8192;  // of a surface that the engine shrinks at once

void ChooseAntialiasing(DrawableBuffers* buffers) {
    buffers->fsaa = buffers->visual.sampleBuffers;
    buffers->fsaaMode = buffers->visual.samples == 2 ? 4 : 0;
}

static bool IsDoubled(uint32_t mode) {
    return mode == 1 || mode == 17;
}

Magnification ImageMagnification(const GLContext* context) {
    const uint32_t mode = context->buffers.drawable->fsaaMode;
    return {context->device.fsaaOn && mode != 0 && mode != 4 ? 2 : 1, context->device.fsaaOn && mode != 4 ? 2 : 1};
}

Magnification VertexMagnification(const GLContext* context) {
    const uint32_t mode = context->buffers.drawable->fsaaMode;
    return mode <= 1 ? ImageMagnification(context) : Magnification{1, 1};
}

void DestroyFsaaSurfaces(DrawableBuffers* buffers) {
    FreeSurfaceBuffer(&buffers->supersampled, buffers);
    FreeSurfaceBuffer(&buffers->supersampleScratch, buffers);
}

static bool CreateFsaaSurfaces(DrawableBuffers* buffers) {
    BufferRecord &large = buffers->supersampled, &scratch = buffers->supersampleScratch;
    const BufferRecord& back = buffers->back;
    const uint32_t mode = buffers->fsaaMode;
    const int magnification = IsDoubled(mode) ? 2 : 1;
    large.width = back.width * magnification;
    large.height = back.height * (mode == 4 ? 1 : 2);
    scratch.width = (back.width + 1) / 2 * magnification;
    scratch.height = large.height;
    const bool canAverage = back.bytesPerPixel != 3;
    if (!back.surface || !canAverage || !VynCreateDDrawSurface(buffers, &large)) {
        return false;
    }
    if (mode == 19) {
        large.secondAddress = large.address + large.pitchBytes * back.height;
    }
    const bool shrinks = mode != 4 && mode != 19;
    return !shrinks || large.pitchBytes < MaxBlitPitch || VynCreateDDrawSurface(buffers, &scratch);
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
    uint32_t mode;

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
        Write(source, dest, w, height, uint32_t(bytesPerPixel) << 15 | 0xEE00 | (IsDoubled(mode) ? 0x80008 : 8));
    }
    void Shrink2048(BlitSurface source, BlitSurface dest, int w) const {
        Write(source, dest, w, height, EvenPixelSize() | (IsDoubled(mode) ? 0x48 : 0x88));
    }
    void Blend(BlitSurface source, BlitSurface dest) const {
        Blit2DCommand command = BuildBlit(source, dest, width, height, 0x7F);
        command.header = BlitHeader | 2;
        command.count = PacketCount | 9;
        command.last[0] = EvenPixelSize() | 7;
        Write2DCommand(context, command);
    }
};

static FsaaBlits DescribeBlits(GLContext* context) {
    const DrawableBuffers& buffers = *context->buffers.drawable;
    auto surface = [context](const BufferRecord& record) {
        return BlitSurface{VideoMemoryOffset(context, record.address), uint32_t(record.pitchBytes)};
    };
    FsaaBlits blits = {
        context, buffers.back.bytesPerPixel, surface(buffers.back), surface(buffers.supersampled),
        {},      buffers.back.width,         buffers.back.height,   buffers.fsaaMode,
    };
    if (blits.mode == 19) {
        blits.scratch = {VideoMemoryOffset(context, buffers.supersampled.secondAddress), blits.large.pitch};
    } else if (buffers.supersampleScratch.surface) {
        blits.scratch = surface(buffers.supersampleScratch);
    }
    return blits;
}

// A surface too wide for one blit goes through the scratch surface in two halves.
static void ReduceInHalves(const FsaaBlits& b) {
    const int middle = b.width / 2, magnification = IsDoubled(b.mode) ? 2 : 1;
    for (const auto& [first, end] : {std::pair{0, middle}, {middle, b.width}}) {
        const auto offset = uint32_t(first * b.bytesPerPixel);
        const int width = end - first;
        const BlitSurface source = {b.large.offset + offset * uint32_t(magnification), b.large.pitch};
        const BlitSurface dest = {b.back.offset + offset, b.back.pitch};
        b.Copy(source, b.scratch, width * magnification, 2 * b.height);
        if (ChipFamily == 2048) {
            b.Shrink2048(b.scratch, b.scratch, width);
            b.Copy(b.scratch, dest, width, b.height);
        } else {
            b.Shrink1024(b.scratch, dest, width);
        }
    }
}

static void Reduce(const FsaaBlits& b) {
    switch (b.mode) {
        case 4:
            b.Copy(b.large, b.back, b.width, b.height);
            b.Filter(b.back);
            break;
        case 19:
            b.Blend(b.scratch, b.large);
            b.Copy(b.large, b.back, b.width, b.height);
            break;
        default:
            if (b.scratch.pitch) {
                ReduceInHalves(b);
            } else if (ChipFamily == 2048) {
                b.Shrink2048(b.large, b.back, b.width);
            } else {
                b.Shrink1024(b.large, b.back, b.width);
            }
    }
}

static void Expand(const FsaaBlits& b) {
    const BlitSurface doubled = {b.large.offset, 2 * b.large.pitch};
    switch (b.mode) {
        case 4: b.Copy(b.back, b.large, b.width, b.height); break;
        case 19:
            b.Copy(b.back, b.large, b.width, b.height);
            b.Copy(b.back, b.scratch, b.width, b.height - 1);
            break;
        case 0:  // every row fills two
            b.Copy(b.back, doubled, b.width, b.height);
            b.Copy(b.back, {doubled.offset + b.large.pitch, doubled.pitch}, b.width, b.height - 1);
            break;
    }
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
