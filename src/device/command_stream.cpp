// The command stream: the framing of primitives, and its submission.
#include <emmintrin.h>

#include "context/context.h"
#include "device/command_queue.h"
#include "device/dump.h"
#include "device/escapes.h"
#include "device/fsaa.h"
#include "device/surfaces.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/icd.h"
#include "texture/texture.h"

// ---- Words ---------------------------------------------------------------------------------------------------------

void WritePacketHeader(GLContext* context, uint32_t count) {
    WriteCommandWord(context, VertexPacketHeader);
    WriteCommandWord(context, PacketCount | (count & 0xFFFFF));
}

static bool IsAligned(const uint32_t* cursor, uint32_t bytes) {
    return (reinterpret_cast<uintptr_t>(cursor) & (bytes - 1)) == 0;
}

void PadCommandBuffer8(GLContext* context) {
    if (!IsAligned(context->device.queue.cursor, 8)) {
        WriteCommandWord(context, NopCommandWord);
    }
}

void PadCommandBuffer16(GLContext* context) {
    while (!IsAligned(context->device.queue.cursor, 16)) {
        WriteCommandWord(context, NopCommandWord);
    }
}

// ---- Packets in the queue ------------------------------------------------------------------------------------------

static void RunEndSequences(GLContext* context, bool immediate) {
    if (immediate) {
        WriteRegister(context, REG_PRIM_END, 2);
    } else {
        HwPrimFuncs.endSequenceA(context);
        HwPrimFuncs.endSequenceB(context);
    }
}

// There may be no room for another primitive.
static bool IsNearlyFull(const DeviceState& device) {
    const AgpCommandBuffer& agp = device.agp;
    return device.queue.cursor > device.queue.limit || (agp.slotHeld && agp.cursor > agp.limit);
}

// Whoever opens a primitive without its state has made room, and sent a state of its own that would be lost.
static bool MustFlushBefore(const DeviceState& device, uint32_t code) {
    return code != PrimNone && IsNearlyFull(device);
}

static void OpenInlinePacket(GLContext* context, uint32_t code, EndPrimProc end) {
    DeviceState& device = context->device;
    CommandQueue& queue = device.queue;
    if (MustFlushBefore(device, code)) {
        FlushCommandBuffer(context);
    }
    EmitDirtyHwState(context, code);
    if (device.openState == 1) {
        device.closeHook = end;
        WritePacketHeader(context, 0);
        queue.countWord = queue.cursor - 1;
    }
}

static void EndPrimInline(GLContext* context, bool immediate) {
    DeviceState& device = context->device;
    CommandQueue& queue = device.queue;
    const auto count = static_cast<uint32_t>(queue.cursor - queue.countWord) - 1;
    device.openState = 0;
    if (count == 0) {
        queue.cursor -= 2;  // the header
        return;
    }
    *queue.countWord = PacketCount | count;
    PadCommandBuffer8(context);
    RunEndSequences(context, immediate);
}

// ---- Primitives in the shared buffer -------------------------------------------------------------------------------

// The address at which the engine finds the vertices.
static uint32_t DataAddress(const AgpCommandBuffer& agp) {
    return AddressWord(agp.cursor) + agp.toChipAddress;
}

static uint32_t FormatWord(const GLContext* context) {
    return context->hw.wanted[REG_VTX_SIZE] | Config.agpReq << 28;
}

// The bytes of vertex data that a kick announces; the engine needs them only for system memory.
static uint32_t KickWord(const AgpCommandBuffer& agp, bool indexed) {
    const auto bytes = uint32_t(agp.cursor - agp.dataStart) * 4;
    return (agp.systemMemory ? bytes << 2 : 0) | (indexed ? 1 : 0);
}

// Kicks a primitive of plain vertices.
static void KickVertices(GLContext* context, uint32_t bytes) {
    const AgpCommandBuffer& agp = context->device.agp;
    if (ChipFamily >= 2048) {
        WriteRegister(context, REG_VTX_SIZE, FormatWord(context) | bytes / agp.vertexBytes);
    } else {
        WriteRegister(context, REG_VB_COUNT, VertexCountGiven | bytes / 4);
    }
    WriteRegister(context, REG_VB_AUX, 0xFFFFFFFF);
    WriteRegister(context, REG_VB_KICK, KickWord(agp, false));
}

// Fills in the reserved block; the primitive's indices were written behind it.
static void CompleteReservedBlock(GLContext* context) {
    AgpCommandBuffer& agp = context->device.agp;
    const uint32_t words[ReservedWords] = {
        RegWriteHeader | REG_VTX_SIZE,
        agp.reservedFormat | agp.indexCount,
        RegWriteHeader | REG_PRIM_SETUP,
        agp.reservedSetup,
        RegWriteHeader | REG_VB_COUNT,
        VertexCountGiven,
        RegWriteHeader | REG_VB_KICK,
        KickWord(agp, true),
        VertexPacketHeader,
        PacketCount | (agp.indexCount + 1) / 2,
    };
    memcpy(agp.reservedBlock, words, sizeof words);
    context->device.queue.cursor = agp.reservedBlock + ReservedWords + (agp.indexCount + 1) / 2;
    PadCommandBuffer8(context);
    agp.indexCount = 0;
    agp.reservedBlock = nullptr;
    context->geometry.batch.writeLimit = nullptr;  // glVertex has to look before it goes on
}

// Both begin on 16 bytes and have room for as many behind the end.
static void CopyStagedVertices(uint32_t* to, const uint32_t* from, uint32_t bytes) {
    for (uint32_t i = 0; i < bytes / 4; i += 4) {
        _mm_store_si128(reinterpret_cast<__m128i*>(to + i), _mm_load_si128(reinterpret_cast<const __m128i*>(from + i)));
    }
}

static void EndPrimAgp(GLContext* context, bool immediate) {
    DeviceState& device = context->device;
    AgpCommandBuffer& agp = device.agp;
    const auto bytes = uint32_t(agp.cursor - agp.dataStart) * 4;
    device.openState = 0;
    if (bytes == 0 || (agp.reservedBlock && agp.indexCount == 0)) {
        if (agp.reservedBlock) {
            device.queue.cursor = agp.reservedBlock;
        }
        agp.reservedBlock = nullptr;
        agp.indexCount = 0;
        context->geometry.batch.writeLimit = nullptr;
        return;
    }
    if (agp.reservedBlock) {
        if (!Config.directAGP) {
            CopyStagedVertices(agp.dataStart, agp.stagingMark, bytes);
        }
        CompleteReservedBlock(context);
    } else {
        KickVertices(context, bytes);
    }
    RunEndSequences(context, immediate);
}

static void EndPrimAgp2(GLContext* context, bool immediate) {
    DeviceState& device = context->device;
    const auto bytes = uint32_t(device.agp.cursor - device.agp.dataStart) * 4;
    device.openState = 0;
    if (bytes == 0) {
        device.queue.cursor -= 2;  // the data address
        return;
    }
    KickVertices(context, bytes);
    RunEndSequences(context, immediate);
    PadCommandBuffer16(context);
}

// Keeps register writes free for what only the end of a primitive knows. Its indices follow.
static void ReserveBlock(GLContext* context, uint32_t setupBits) {
    AgpCommandBuffer& agp = context->device.agp;
    agp.reservedBlock = context->device.queue.cursor;
    agp.reservedFormat = FormatWord(context);
    agp.reservedSetup = context->hw.wanted[REG_PRIM_SETUP] | setupBits;
    agp.indexCount = 0;
    context->device.queue.cursor += ReservedWords;
}

static void OpenAgpPacket(GLContext* context, uint32_t code, EndPrimProc end) {
    DeviceState& device = context->device;
    AgpCommandBuffer& agp = device.agp;
    if (MustFlushBefore(device, code)) {
        FlushCommandBuffer(context);
    } else if (device.openState && (agp.reservedBlock != nullptr) != device.directVertexMode) {
        ClosePrimitive(context);  // vertices with indices and without don't mix
    }
    if (!agp.slotHeld) {
        AcquireAgpBufferSlot(context);
        device.fullStateRequest |= SharesEngine(context);  // another process may have used the engine
    }
    EmitDirtyHwState(context, code);
    if (device.openState != 1) {
        return;
    }
    agp.cursor = AlignTo16(agp.cursor);
    agp.dataStart = agp.cursor;
    agp.indexCount = 0;
    agp.vertexBytes = context->hw.wanted[REG_VTX_SIZE] >> 18 & 0xFC;
    agp.reservedBlock = nullptr;
    device.closeHook = end;
    WriteRegister(context, REG_VB_ADDR, DataAddress(agp));
    if (device.directVertexMode) {
        ReserveBlock(context, SETUP_INDEXED | SETUP_OWN_DATA);
        agp.stagingCursor = agp.stagingMark = AlignTo16(agp.stagingCursor);
    }
}

// ---- Vertices that lie elsewhere -----------------------------------------------------------------------------------

static void EndPrimIndexed(GLContext* context, bool immediate) {
    context->device.openState = 0;
    CompleteReservedBlock(context);
    RunEndSequences(context, immediate);
}

static void OpenIndexed(GLContext* context, uint32_t code, EndPrimProc end) {
    DeviceState& device = context->device;
    if (device.queue.cursor > device.queue.limit) {
        FlushCommandBuffer(context);
    }
    EmitDirtyHwState(context, code);
    if (device.openState == 1) {
        device.closeHook = end;
        WriteRegister(context, REG_VB_ADDR, device.indexedVertices);
        PadCommandBuffer16(context);
        ReserveBlock(context, SETUP_INDEXED);
    }
}

// ---- Begin procedures ----------------------------------------------------------------------------------------------

template <void Open(GLContext*, uint32_t code, EndPrimProc end), EndPrimProc End>
static void BeginPrim(GLContext* context, uint32_t code) {
    if (FallsBack(context, code)) {
        return context->procs.finishEngine(context);
    }
    if (context->buffers.drawable->supersampled.surface && code != PrimNone) {
        FsaaExpandForHw(context);  // which may submit: nothing is open yet
    }
    Open(context, code, End);
}

void OpenIndexedTriangles(GLContext* context, uint32_t vertices) {
    DeviceState& device = context->device;
    if (device.openCode == PrimTrianglesIndexed && vertices != device.indexedVertices) {
        ClosePrimitive(context);
    }
    device.indexedVertices = vertices;
    BeginPrim<OpenIndexed, EndPrimIndexed>(context, PrimTrianglesIndexed);
}

// ---- End sequences -------------------------------------------------------------------------------------------------

static void EmitFlushMarker1024(GLContext* context) {
    for (int i = 0; i < 4; ++i) {
        WriteRegister(context, REG_SYNC, 2);
    }
}

static void EmitFlushMarker2048(GLContext* context) {
    WriteRegister(context, REG_SYNC, 3);
}

static void EmitFlushToggle1024(GLContext* context) {
    const uint32_t enable0 = context->hw.wanted[REG_ENABLE0], enable1 = context->hw.wanted[REG_ENABLE1];
    WriteRegister(context, REG_ENABLE1, enable1 | ENABLE1_DRAIN_1024);
    WriteRegister(context, REG_ENABLE1, enable1);
    for (int i = 0; i < 8; ++i) {
        WriteRegister(context, REG_ENABLE0, enable0 | ENABLE0_DRAIN_1024);
    }
    WriteRegister(context, REG_ENABLE0, enable0);
}

static void EmitFlushToggle2048(GLContext* context) {
    const uint32_t enable0 = context->hw.wanted[REG_ENABLE0];
    WriteRegister(context, REG_ENABLE1, context->hw.wanted[REG_ENABLE1]);
    for (int i = 0; i < 4; ++i) {
        WriteRegister(context, REG_ENABLE0, enable0 | ENABLE0_DRAIN_2048);
    }
    WriteRegister(context, REG_ENABLE0, enable0);
}

// ---- The chip's procedures -----------------------------------------------------------------------------------------

HwPrimFuncTable HwPrimFuncs = {Nop, Nop, 0};

void SelectHwPrimFuncs(GLContext* context) {
    DeviceState& device = context->device;
    const bool buffer = Chosen.commandMode == 2;
    if (ChipFamily == 1024) {
        HwPrimFuncs = {EmitFlushMarker1024, EmitFlushToggle1024,
                       SETUP_FAMILY_1024 | (buffer ? 0u : uint32_t(SETUP_IN_PACKET))};
    } else if (ChipFamily == 2048) {
        HwPrimFuncs = {EmitFlushMarker2048, EmitFlushToggle2048, 0};
    } else {
        device.beginObjectPrim = device.beginWindowPrim = Nop;
        return;
    }
    device.beginObjectPrim = buffer ? BeginPrim<OpenAgpPacket, EndPrimAgp> : BeginPrim<OpenInlinePacket, EndPrimInline>;
    device.beginWindowPrim =
        buffer ? BeginPrim<OpenAgpPacket, EndPrimAgp2> : BeginPrim<OpenInlinePacket, EndPrimInline>;
}

// ---- Close and submit ----------------------------------------------------------------------------------------------

void ClosePrimitive(GLContext* context) {
    DeviceState& device = context->device;
    if (device.openState != 0 && device.closeHook) {
        device.closeHook(context, false);
    }
}

void PrepareOperation(GLContext* context) {
    ClosePrimitive(context);
    if (IsNearlyFull(context->device)) {
        FlushCommandBuffer(context);
    }
}

// Another thread may make the buffers anew at any time. From then on nothing reaches the engine, until the context's
// own thread comes here and chooses everything again.
void TakeUpNewBuffers(GLContext* context) {
    if (context->device.dropQueue) {
        DrawableLock lock(context->buffers.drawable);
        FlushCommandBuffer(context);
        context->device.dropQueue = false;
        FollowWindowBuffers(context);
        ApplyViewport(context);  // there may be samples, or none any more
    }
    // The window's new size too: the old one may reach beyond the new surfaces.
    if (context->allocator.owner->resized) {
        DrawableBuffers* drawable = context->buffers.drawable;
        LockDrawable(drawable, context);
        UnlockDrawable(drawable);
    }
}

// Sent or not, the queue's commands are done with. Others may use the engine before the next ones.
static void EmptyQueue(DeviceState& device) {
    device.queue.cursor = device.queue.base;
    device.fullStateRequest = true;
}

// It may still take them between this question and the end of a submission: that gap is the display driver's to close.
bool SurfacesAreTaken() {
    return GetPrimaryDDraw()->TestCooperativeLevel() == DDERR_EXCLUSIVEMODEALREADYSET;
}

void FlushCommandBuffer(GLContext* context) {
    DeviceState& device = context->device;
    CommandQueue& queue = device.queue;
    DrawableBuffers* drawable = context->buffers.drawable;
    if (!queue.valid || !drawable) {  // a context that is current nowhere has nothing queued
        return;
    }
    ClosePrimitive(context);
    DrawableLock lock(drawable);  // its surfaces stay until the engine has the commands
    const bool hadCommands = queue.cursor != queue.base;
    if (device.dropQueue || drawable->owner->windowGone || (hadCommands && SurfacesAreTaken())) {
        if (hadCommands) {
            drawable->imageLost = true;
            EvictTextures();  // changes of theirs may be among the commands
        }
        EmptyQueue(device);
        GiveSlotBack(context);
    }
    if (device.dropQueue) {
        MarkDirty(context, DIRTY_ALL);
    }
    if (BuffersRevalidated && (hadCommands || !device.bufferMode)) {
        BuffersRevalidated = false;
        if (device.bufferMode) {
            CountModeChange(device.shared);
        }
        VynExtEscChangeModeDone(context);
    }
    if (context->buffers.drawBits & MaskFront) {
        MarkDirty(context, DIRTY_SCISSOR);  // other windows may cover it before it draws again
    }
    if (queue.cursor == queue.base) {
        return;
    }
    drawable->imageLost |= !SubmissionOn;
    PadCommandBuffer16(context);
    DispatchWithSlot(context);
    DumpCommandQueue(context);
    EmptyQueue(device);
}
