// The ring of vertex slots. A slot is busy from its hand-out until the engine has passed the submission that it went
// with.
#include <algorithm>

#include "context/context.h"
#include "device/command_queue.h"
#include "device/engine.h"
#include "device/escapes.h"

constexpr uint8_t None = 0xFF;
constexpr DWORD BusyWordTimeout = 10000;  // a holder may be in a long wait of its own

// ---- The busy word -------------------------------------------------------------------------------------------------

RingLock::RingLock(GLContext* context) : context(context) {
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
// Any process can write the block: every index read from it is brought into range first.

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

// Takes back the submissions before `target`.
static void ReclaimUpTo(SharedQueueBlock* shared, uint32_t target) {
    uint32_t sequence = Index(shared->reclaimSequence);
    while (sequence != Index(target) && shared->slotOfSequence[sequence] != None) {
        FreeSlotOf(shared, sequence);
        sequence = Next(sequence);
    }
    shared->reclaimSequence = sequence;
}

static void ReclaimEverything(SharedQueueBlock* shared) {
    ReclaimUpTo(shared, shared->submitSequence);
    shared->reclaimSequence = Index(shared->submitSequence);
}

void ReclaimAllSlots(GLContext* context) {
    SharedQueueBlock* shared = context->device.shared;
    if (shared->ringUsed) {
        RingLock lock(context);
        ReclaimEverything(shared);
    }
}

void PublishAgpSlot(GLContext* context) {
    SharedQueueBlock* shared = context->device.shared;
    AgpCommandBuffer& agp = context->device.agp;
    const uint32_t sequence = Index(shared->submitSequence);
    shared->sequenceOfSlot[agp.slot] = uint8_t(sequence);
    shared->slotOfSequence[sequence] = agp.slot;
    shared->submitSequence = Next(sequence);
    agp.slotHeld = false;
}

// ---- Waiting for the engine ----------------------------------------------------------------------------------------

// The slot that the engine reads vertices from, or None when it reads elsewhere.
static uint8_t EngineSlot(const GLContext* context) {
    const SharedQueueBlock* shared = context->device.shared;
    const uint32_t offset = EngineReadAddress(context) - shared->chipAddress;
    const uint32_t slot = offset >> Config.vtxBufBlkShift;
    return offset < shared->bufferSize && slot < RingSize() ? uint8_t(slot) : None;
}

// Waits until the engine has moved on by some slots, or is idle, and takes back what it has passed.
static void WaitAgpSlotFree(GLContext* context) {
    SharedQueueBlock* shared = context->device.shared;
    const DWORD start = GetTickCount();
    uint32_t moves = Config.disableWaitAGP;
    uint8_t former = EngineSlot(context);
    while (!IsEngineIdle(context)) {
        const uint8_t slot = EngineSlot(context);
        if (slot == None || former == None || moves == 0 || GetTickCount() - start > EnginePollTime) {
            VynExtEscWaitEngineIdle(context);
            break;
        }
        if (slot != former && --moves == 0) {
            if (shared->sequenceOfSlot[slot] != None) {
                ReclaimUpTo(shared, shared->sequenceOfSlot[slot]);
            }
            return;
        }
        former = slot;
        Sleep(0);
    }
    ReclaimEverything(shared);
}

// ---- Hand-out ------------------------------------------------------------------------------------------------------

// Where the context may write up to: a configured block, or the slot without a reserve for one primitive.
static void SetWriteRange(GLContext* context, uint32_t* start, uint32_t reserve) {
    AgpCommandBuffer& agp = context->device.agp;
    uint32_t bytes = (1u << Config.vtxBufBlkShift) - reserve;
    if (context->device.vertexBlockMode) {
        bytes = std::min(bytes, Config.vertexBlockSize);
    }
    agp.cursor = start;
    agp.limit = start + bytes / 4;
    agp.stagingCursor = agp.stagingStart;
    agp.slotHeld = true;
}

// Advances the current slot to a free one; false when all others are busy.
static bool AdvanceToFreeSlot(SharedQueueBlock* shared, uint8_t own) {
    uint32_t slot = Index(shared->currentSlot);
    do {
        slot = Next(slot);
        if (!shared->slotBusy[slot] && slot != own) {
            shared->currentSlot = slot;
            return true;
        }
    } while (slot != own);
    return false;
}

void AcquireAgpBufferSlot(GLContext* context) {
    SharedQueueBlock* shared = context->device.shared;
    AgpCommandBuffer& agp = context->device.agp;
    if (agp.systemMemory) {  // the display driver copies it at each submission: there is no ring to keep
        return SetWriteRange(context, agp.base, 0x10000);
    }
    RingLock lock(context);
    shared->ringUsed = 1;
    agp.slot = uint8_t(Index(shared->currentSlot));
    SetWriteRange(context, agp.base + (size_t(agp.slot) << Config.vtxBufBlkShift) / 4, 0x4000);

    if (const uint8_t engineSlot = EngineSlot(context); engineSlot == None) {
        WaitAgpSlotFree(context);
    } else if (shared->sequenceOfSlot[engineSlot] != None) {
        ReclaimUpTo(shared, shared->sequenceOfSlot[engineSlot]);
    }
    // The next context's slot is found now, while this one is still known to be free.
    for (int attempt = 0; !AdvanceToFreeSlot(shared, agp.slot); ++attempt) {
        if (attempt == 30) {  // the bookkeeping is wrong: an idle engine reads none of them
            WaitEngineIdle(context);
            ReclaimEverything(shared);
            memset(shared->slotBusy, 0, sizeof shared->slotBusy);
            shared->currentSlot = Next(agp.slot);
            break;
        }
        WaitAgpSlotFree(context);
    }
    shared->slotBusy[agp.slot] = 1;
}
