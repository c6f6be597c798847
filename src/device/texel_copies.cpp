// Copies of texels into textures by the 2D engine: they keep their place among the drawing commands, and nobody waits.
#include <utility>

#include "context/context.h"
#include "device/blit2d.h"
#include "device/surfaces.h"

constexpr uint32_t StagingSize = 0x100000;
constexpr uint32_t LargestInline = 0x18000;  // fits behind the queue's limit
constexpr DWORD RefusalTime = 1000;          // ms until memory that wasn't there is asked for again

enum TexelSource : uint32_t { TexelsInStream = 0x10, TexelsInAgp = 0x20 };  // added to the control word of a copy

static Blit2DCommand DescribeCopy(const TexelCopy& copy, TexelSource source) {
    const auto pitch = uint32_t(copy.width * copy.bytesPerTexel);
    Blit2DCommand command = BuildBlit({0, pitch}, {VideoMemoryOffset(copy.surface), copy.pitch}, copy.width,
                                      copy.height, CopyControl(copy.bytesPerTexel) | source);
    command.destPosition = uint32_t(copy.x) << 16 | uint32_t(copy.y);
    return command;
}

// ---- Texels in the command queue -----------------------------------------------------------------------------------

static uint8_t* CopyFromStream(GLContext* context, const TexelCopy& copy, uint32_t bytes) {
    const uint32_t words = (bytes + 3) / 4;
    Blit2DCommand command = DescribeCopy(copy, TexelsInStream);
    command.last[0] = BlitDataHeader;
    command.last[1] = PacketCount | words;
    PrepareOperation(context);
    Write2DCommand(context, command);
    uint32_t*& cursor = context->device.queue.cursor;
    auto* texels = reinterpret_cast<uint8_t*>(cursor);
    cursor += words;
    PadCommandBuffer8(context);
    return texels;
}

// ---- Texels in memory that the engine reads ------------------------------------------------------------------------

static bool HasStaging(GLContext* context, TexelStaging* staging, uint32_t capacity, bool inAgp) {
    const bool askAgain = context->device.fullStateRequest;  // once for each submission
    if (askAgain && staging->memory.surface && staging->memory.surface->IsLost() != DD_OK) {
        context->procs.finishEngine(context);
        ReleaseTexelStaging(staging);
    }
    // It may only be short now, or another program has the screen.
    if (!staging->memory.surface && (!staging->refused || GetTickCount() - staging->refusedAt >= RefusalTime)) {
        const bool wasRefused =
            std::exchange(staging->refused, !AllocSurfaceMemory(context, &staging->memory, capacity, inAgp));
        staging->refusedAt = GetTickCount();
        if (staging->refused && !wasRefused) {
            ReportDDrawError(inAgp ? "agpbuf #609, Create SubImage Surface" : "DDraw: Allocate: Create",
                             DDERR_OUTOFMEMORY);
        }
    }
    return staging->memory.surface;
}

void ReleaseTexelStaging(TexelStaging* staging) {
    FreeSurfaceMemory(&staging->memory);
    *staging = {};
}

StagedTexels StageTexels(GLContext* context, TexelStaging* staging, uint32_t bytes, uint32_t capacity, bool inAgp) {
    if (bytes > capacity || !HasStaging(context, staging, capacity, inAgp)) {
        return {};
    }
    if (bytes > capacity - staging->used) {
        context->procs.finishEngine(context);
        staging->used = 0;
    }
    const uint32_t start = staging->used;
    staging->used += (bytes + 3) & ~3u;  // texels are written as whole words
    return {staging->memory.address + start, staging->memory.chipAddress + start};
}

static uint8_t* CopyFromAgp(GLContext* context, const TexelCopy& copy, uint32_t bytes) {
    const StagedTexels source = StageTexels(context, &context->device.staging, bytes, StagingSize, true);
    if (!source.texels) {
        return nullptr;
    }
    Blit2DCommand command = DescribeCopy(copy, TexelsInAgp);
    command.sourceOffset = source.chipAddress & 0x3FFFFF;
    command.sourcePitch |= source.chipAddress >> 22 << 16;
    PrepareOperation(context);
    Write2DCommand(context, command);
    return source.texels;
}

uint8_t* CopyTexels(GLContext* context, const TexelCopy& copy) {
    const uint64_t bytes = uint64_t(copy.width) * uint64_t(copy.height) * uint64_t(copy.bytesPerTexel);
    if (bytes == 0 || bytes > StagingSize) {
        return nullptr;
    }
    context->hw.reopenRequest = true;  // the engine may hold old texels
    // The newer chips take them from the stream, except for narrow rectangles.
    if (ChipFamily < 2048 || copy.width < 8) {
        return CopyFromAgp(context, copy, uint32_t(bytes));
    }
    return bytes > LargestInline ? nullptr : CopyFromStream(context, copy, uint32_t(bytes));
}
