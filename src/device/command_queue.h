// Where a context's commands and vertices go: the software queue, and the ring of slots in memory that the engine
// reads, which all processes of the driver share.
#pragma once

#include "device/device.h"

// Where vertex data and submissions begin.
inline uint32_t* AlignTo16(void* address) {
    return reinterpret_cast<uint32_t*>((reinterpret_cast<uintptr_t>(address) + 15) & ~uintptr_t(15));
}

// A named mapping of the system; every process that uses the driver reads and writes it.
struct SharedQueueBlock {
    uint32_t processCount;         // with a context that holds a queue
    uint32_t modeChangeCountdown;  // processes that have yet to tell the display driver of a mode change
    uint32_t contextCount;
    uint32_t waiterCount;  // for the busy word
    uint32_t busy;         // 1 while a context works on the ring
    uint32_t reserved0;
    uint32_t bufferValid;
    uint32_t reserved1;
    uint32_t bufferSize;
    uint32_t chipAddress;
    uint32_t mapValue;
    uint32_t reserved2;
    uint32_t currentSlot;      // handed out next
    uint32_t reclaimSequence;  // the oldest submission not yet taken back
    uint32_t submitSequence;   // the number of the next one
    uint8_t slotBusy[128];
    uint8_t sequenceOfSlot[128];  // 0xFF: none
    uint8_t slotOfSequence[128];
    uint32_t reserved3;
};
static_assert(sizeof(SharedQueueBlock) == 448);

// Sets the context's queue up, once. False when there is no memory, or when the process's mode can't be kept.
bool InitCommandQueue(GLContext* context);
void ReleaseCommandQueue(GLContext* context);

// Gives the context a free slot to write vertices to.
void AcquireAgpBufferSlot(GLContext* context);
// Submits the queue, and with it the context's slot.
void DispatchWithSlot(GLContext* context);
// Its vertices won't be drawn.
void GiveSlotBack(GLContext* context);

// Holds the ring against all other contexts, of this process and of others.
class RingLock {
public:
    explicit RingLock(GLContext* context);
    ~RingLock();
    RingLock(const RingLock&) = delete;

private:
    SectionLock threads;
    GLContext* context;
};

// Contexts of this process that hold a queue.
extern int QueueContextCount;

// Counts down the processes that have yet to take up a mode change.
void CountModeChange(SharedQueueBlock* shared);

// Buffers were made anew: the display driver hears of it with the next flush.
extern bool BuffersRevalidated;
