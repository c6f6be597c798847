// The ring of vertex slots. A slot is busy from its hand-out until the engine has passed the submission that it went
// with.
#include <algorithm>

#include "context/context.h"
#include "device/command_queue.h"
#include "device/engine.h"
#include "device/escapes.h"
#include "device/surfaces.h"

constexpr uint8_t None = 0xFF;
constexpr DWORD BusyWordTimeout = 10000;  // a holder may be in a long wait of its own

// ---- The busy word -------------------------------------------------------------------------------------------------

RingLock::RingLock(GLContext* context) : threads(&VertexRingSection), context(context) {
    SharedQueueBlock* shared = context->device.shared;
    bool waiting = false;
    const DWORD start = GetTickCount();
    while (InterlockedExchange(&shared->busy, 1u) != 0) {
        if (!waiting) {
            waiting = true;
            InterlockedIncrement(&shared->waiterCount);
        }
        const DWORD waited = GetTickCount() - start;
        if (waited > BusyWordTimeout) {
            break;  // the process that held the ring is gone
        }
        Sleep(waited != 0);
    }
    if (waiting) {
        InterlockedDecrement(&shared->waiterCount);
    }
}

RingLock::~RingLock() {
    InterlockedExchange(&context->device.shared->busy, 0u);
}

// ---- Bookkeeping ---------------------------------------------------------------------------------------------------
// Under the ring's lock. Any process can write the block: every index read from it is brought into range first.

static uint32_t RingSize() {
    return Config.vtxBufBlkSize;
}

static uint32_t Index(uint32_t value) {
    return value % RingSize();
}

static uint32_t Next(uint32_t value) {
    return Index(Index(value) + 1);
}

static void FreeSlotOf(SharedQueueBlock* shared, uint32_t sequence) {
    const uint8_t slot = shared->slotOfSequence[sequence];
    if (slot != None) {
        shared->slotBusy[Index(slot)] = 0;
        shared->sequenceOfSlot[Index(slot)] = None;
        shared->slotOfSequence[sequence] = None;
    }
}

// The slot that the engine reads vertices from, or None when it reads elsewhere.
static uint8_t EngineSlot(const GLContext* context) {
    const SharedQueueBlock* shared = context->device.shared;
    const uint32_t offset = EngineReadAddress(context) - shared->chipAddress;
    const uint32_t slot = offset >> Config.vtxBufBlkShift;
    return offset < shared->bufferSize && slot < RingSize() ? uint8_t(slot) : None;
}

// Takes back what was submitted before the slot that the engine is at; all of it once the engine is idle.
static void ReclaimPassedSlots(const GLContext* context) {
    SharedQueueBlock* shared = context->device.shared;
    uint32_t sequence = Index(shared->reclaimSequence);
    if (IsEngineIdle(context)) {
        for (uint32_t i = 0; i < RingSize(); ++i) {
            FreeSlotOf(shared, i);
        }
        sequence = Index(shared->submitSequence);
    } else if (const uint8_t slot = EngineSlot(context); slot != None && shared->sequenceOfSlot[slot] != None) {
        for (const uint32_t end = Index(shared->sequenceOfSlot[slot]); sequence != end; sequence = Next(sequence)) {
            FreeSlotOf(shared, sequence);
        }
    }
    shared->reclaimSequence = sequence;
}

// ---- Hand-out ------------------------------------------------------------------------------------------------------

static bool TakeFreeSlot(GLContext* context) {
    SharedQueueBlock* shared = context->device.shared;
    const RingLock lock(context);
    ReclaimPassedSlots(context);
    // With new contents the slot that the engine was at last would look as if it had come to them.
    const uint8_t engineSlot = EngineSlot(context);
    uint32_t slot = Index(shared->currentSlot);
    for (uint32_t i = 0; i < RingSize(); ++i, slot = Next(slot)) {
        if (!shared->slotBusy[slot] && slot != engineSlot) {
            shared->slotBusy[slot] = 1;
            shared->currentSlot = Next(slot);
            context->device.agp.slot = uint8_t(slot);
            return true;
        }
    }
    return false;
}

// Waits until the engine has moved on by some slots, or is idle.
static void WaitForEngine(GLContext* context) {
    const DWORD start = GetTickCount();
    uint32_t moves = Config.disableWaitAGP;
    uint8_t former = EngineSlot(context);
    while (!IsEngineIdle(context)) {
        const uint8_t slot = EngineSlot(context);
        const DWORD waited = GetTickCount() - start;
        if (slot == None || former == None || moves == 0 || waited > EnginePollTime) {
            return VynExtEscWaitEngineIdle(context);
        }
        if (slot != former && --moves == 0) {
            return;
        }
        former = slot;
        Sleep(waited > EngineSpinTime);
    }
}

// Where the context may write up to: a configured block, or the memory without a reserve for one primitive.
static void SetWriteRange(GLContext* context, void* start, uint32_t chipAddress) {
    constexpr uint32_t reserve = 0x4000;
    AgpCommandBuffer& agp = context->device.agp;
    const uint32_t bytes = (1u << Config.vtxBufBlkShift) - reserve;
    agp.cursor = static_cast<uint32_t*>(start);
    agp.end = agp.cursor + bytes / 4;
    agp.limit = context->device.directVertexMode ? agp.cursor + std::min(bytes, Config.vertexBlockSize) / 4 : agp.end;
    agp.toChipAddress = chipAddress - AddressWord(start);
    agp.stagingCursor = agp.stagingStart;
    agp.slotHeld = true;
}

// Threads may hold every slot for long, without submitting it. Then a context writes to memory of its own.
static bool UseOwnMemory(GLContext* context) {
    AgpCommandBuffer& agp = context->device.agp;
    WaitEngineIdle(context);  // it may still read what went before
    if (agp.own.surface && agp.own.surface->IsLost() != DD_OK) {
        FreeSurfaceMemory(&agp.own);
    }
    if (!agp.own.surface && !AllocSurfaceMemory(context, &agp.own, 1u << Config.vtxBufBlkShift, true)) {
        return false;
    }
    agp.slot = None;
    SetWriteRange(context, agp.own.address, agp.own.chipAddress);
    return true;
}

void AcquireAgpBufferSlot(GLContext* context) {
    AgpCommandBuffer& agp = context->device.agp;
    if (agp.systemMemory) {  // the display driver copies it at each submission: there is no ring to keep
        agp.slot = None;
        return SetWriteRange(context, agp.base, AddressWord(agp.base));
    }
    const DWORD start = GetTickCount();
    while (!TakeFreeSlot(context)) {
        if ((agp.own.surface || GetTickCount() - start > EnginePollTime) && UseOwnMemory(context)) {
            return;
        }
        WaitForEngine(context);
        Sleep(1);  // other threads have to submit theirs
    }
    const uint32_t offset = uint32_t(agp.slot) << Config.vtxBufBlkShift;
    SetWriteRange(context, agp.base + offset / 4, context->device.shared->chipAddress + offset);
}

// ---- Submission ----------------------------------------------------------------------------------------------------

void DispatchWithSlot(GLContext* context) {
    AgpCommandBuffer& agp = context->device.agp;
    const bool fromRing = agp.slotHeld && agp.slot != None;
    agp.slotHeld = false;
    if (!fromRing) {
        return VynExtEscDispatchCmd(context);
    }
    const RingLock lock(context);  // the numbers follow the order in which the engine gets the slots
    SharedQueueBlock* shared = context->device.shared;
    const uint32_t sequence = Index(shared->submitSequence);
    shared->sequenceOfSlot[agp.slot] = uint8_t(sequence);
    shared->slotOfSequence[sequence] = agp.slot;
    shared->submitSequence = Next(sequence);
    VynExtEscDispatchCmd(context);
}

void GiveSlotBack(GLContext* context) {
    AgpCommandBuffer& agp = context->device.agp;
    if (agp.slotHeld && agp.slot != None) {
        const RingLock lock(context);
        context->device.shared->slotBusy[agp.slot] = 0;
    }
    agp.slotHeld = false;
}
