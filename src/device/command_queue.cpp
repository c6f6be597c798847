// The software queue, the choice between packets and buffer mode, and the block that processes share.
#include "device/command_queue.h"

#include <algorithm>

#include "context/context.h"
#include "device/escapes.h"
#include "device/surfaces.h"

int QueueContextCount;

constexpr uint32_t QueueReserve = 102400;  // bytes behind the limit: room for a whole primitive after one test
constexpr uint32_t PacketModeLimit = 0x20000;

// The shared buffer as this process maps it.
static struct {
    uint32_t chipAddress;
    uint32_t* address;
} MappedBuffer;

static uint32_t SlotBytes() {
    return 1u << Config.vtxBufBlkShift;
}

// ---- The choice of the mode ----------------------------------------------------------------------------------------

struct QueueChoice {
    uint32_t bytes;
    uint32_t mode;  // 1 packets, 2 buffer, 4 none
};

static QueueChoice ChooseQueueMode(GLContext* context) {
    ChipReply reply = {};
    if (!VynExtEscGetChipVer(context->allocator.owner->dc, &reply)) {
        reply.queueFlags = 0;
    }
    QueueChoice choice = {reply.queueFlags & 0xC ? 0x100000u : 0x80000u, 4};
    if (ChipFamily >= 2048 || (reply.queueFlags & 0xE0) == 0x80) {
        choice.mode = 2;
    } else if ((reply.queueFlags & 0xE0) == 0x40) {
        choice.mode = 1;
    }
    return choice;
}

// The first queue context of the process decides for all.
static uint32_t ChooseCommandMode(GLContext* context) {
    const QueueChoice choice = ChooseQueueMode(context);
    if (QueueContextCount == 0 && !ReadsVerticesFromSystemMemory() &&
        (Chosen.commandMode != choice.mode || ApplicationId == AppScreenSaverPreview)) {
        Chosen.commandMode = 1;
    }
    return choice.bytes;
}

// ---- Allocation ----------------------------------------------------------------------------------------------------

static bool AllocSoftwareQueue(GLContext* context, uint32_t bytes) {
    CommandQueue& queue = context->device.queue;
    OutputDebugStringA(bytes == 0x80000 ? "Cmd Queue len = 512K\n" : "Cmd Queue len = 1M\n");
    queue.allocation = malloc(bytes + 16);
    if (!queue.allocation) {
        return false;
    }
    queue.base = queue.cursor = AlignTo16(queue.allocation);
    queue.limit = queue.base + (bytes - QueueReserve) / 4;
    queue.valid = true;
    return true;
}

// The system hands it out zeroed. Without a view the context gets a block of its own, and packet mode.
static bool OpenSharedQueueBlock(GLContext* context) {
    DeviceState& device = context->device;
    if (device.shared) {
        return true;
    }
    device.sharedMutex = OpenMutexA(MUTEX_ALL_ACCESS, FALSE, "Vyn Mutex Object");
    if (!device.sharedMutex) {
        device.sharedMutex = CreateMutexA(nullptr, FALSE, "Vyn Mutex Object");
    }
    device.sharedMapping = CreateFileMappingA(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0,
                                              sizeof(SharedQueueBlock), "Vyn Mapping File Object");
    void* view = device.sharedMapping
                     ? MapViewOfFile(device.sharedMapping, FILE_MAP_ALL_ACCESS, 0, 0, sizeof(SharedQueueBlock))
                     : nullptr;
    device.sharedIsPrivate = !view;
    device.shared = static_cast<SharedQueueBlock*>(view ? view : calloc(1, sizeof(SharedQueueBlock)));
    return device.shared;
}

static void CloseSharedQueueBlock(GLContext* context) {
    DeviceState& device = context->device;
    if (device.sharedIsPrivate) {
        free(device.shared);
    } else if (device.shared) {
        UnmapViewOfFile(device.shared);
    }
    for (HANDLE handle : {device.sharedMapping, device.sharedMutex}) {
        if (handle) {
            CloseHandle(handle);
        }
    }
    device.shared = nullptr;
    device.sharedMapping = device.sharedMutex = nullptr;
}

static void RegisterQueueContext(GLContext* context, uint32_t mode) {
    SharedQueueBlock* shared = context->device.shared;
    context->device.bufferMode = mode == 2;
    Chosen.commandMode = mode;
    InterlockedIncrement(&shared->contextCount);
    if (QueueContextCount++ == 0) {
        shared->modeChangeCountdown = InterlockedIncrement(&shared->processCount);
    }
}

bool SharesEngine(const GLContext* context) {
    return context->device.shared && context->device.shared->processCount > 1;
}

// ---- Packet mode and buffer mode -----------------------------------------------------------------------------------

static bool SetupPacketMode(GLContext* context) {
    DeviceState& device = context->device;
    if (!OpenSharedQueueBlock(context)) {
        return false;
    }
    RegisterQueueContext(context, 1);
    device.writeCursor = &device.queue.cursor;
    device.queue.limit = device.queue.base + PacketModeLimit / 4;
    OutputDebugStringA("Use Packet Mode\n");
    return true;
}

// Makes the buffer that all processes share, or joins the one that is there. Under the ring's lock, like the two steps
// that follow: the display driver takes the buffer back once the last process has left it.
static bool ObtainSharedBuffer(GLContext* context) {
    SharedQueueBlock* shared = context->device.shared;
    const uint32_t size = Config.vtxBufBlkSize * SlotBytes();
    if (shared->bufferValid) {
        const bool mayJoin = QueueContextCount > 0 || shared->processCount == 0 || ReadsVerticesFromSystemMemory();
        return mayJoin && shared->bufferSize == size;  // another size is another layout of the ring
    }
    AgpMapRequest buffer;
    if (!VynExtEscGetAgpBuffer(context, size, &buffer) || !buffer.chipAddress) {
        return false;
    }
    shared->bufferSize = size;
    shared->chipAddress = buffer.chipAddress;
    shared->mapValue = buffer.value;
    shared->currentSlot = shared->reclaimSequence = shared->submitSequence = 0;
    memset(shared->slotBusy, 0, sizeof shared->slotBusy);
    memset(shared->sequenceOfSlot, 0xFF, sizeof shared->sequenceOfSlot);
    memset(shared->slotOfSequence, 0xFF, sizeof shared->slotOfSequence);
    shared->bufferValid = 1;
    OutputDebugStringA("Use Buffer Mode\n");
    return true;
}

static bool MapSharedBuffer(const SharedQueueBlock* shared) {
    if (MappedBuffer.address && MappedBuffer.chipAddress == shared->chipAddress) {
        return true;
    }
    AgpMapRequest request = {shared->chipAddress, shared->mapValue, 0};
    if (!MapAgpBuffer(&request)) {
        return false;
    }
    MappedBuffer = {shared->chipAddress, reinterpret_cast<uint32_t*>(uintptr_t(request.value))};
    return true;
}

static void FreeAgpBuffers(AgpCommandBuffer& agp) {
    free(agp.stagingAllocation);
    free(agp.systemMemory);
    FreeSurfaceMemory(&agp.own);
    agp = {};
}

static bool JoinSharedBuffer(GLContext* context) {
    const RingLock lock(context);
    if (!ObtainSharedBuffer(context) || !MapSharedBuffer(context->device.shared)) {
        return false;
    }
    RegisterQueueContext(context, 2);
    return true;
}

static bool SetupBufferMode(GLContext* context) {
    DeviceState& device = context->device;
    AgpCommandBuffer& agp = device.agp;
    if (!device.registerWindow || !OpenSharedQueueBlock(context) || device.sharedIsPrivate) {
        return false;
    }
    agp.stagingAllocation = calloc(1, SlotBytes() + 32);
    if (ReadsVerticesFromSystemMemory()) {
        agp.systemMemory = calloc(1, SlotBytes() + 32);
    }
    if (!agp.stagingAllocation || (ReadsVerticesFromSystemMemory() && !agp.systemMemory) ||
        !JoinSharedBuffer(context)) {
        FreeAgpBuffers(agp);
        return false;
    }
    OutputDebugStringA("Use Buffer Mode\n");
    agp.base = agp.systemMemory ? AlignTo16(agp.systemMemory) : MappedBuffer.address;
    agp.stagingStart = agp.stagingCursor = agp.stagingMark = AlignTo16(agp.stagingAllocation);
    device.writeCursor = &agp.cursor;
    WriteRegister(context, REG_VB_ADDR, device.shared->chipAddress);
    return true;
}

// ---- Life ----------------------------------------------------------------------------------------------------------

bool InitCommandQueue(GLContext* context) {
    DeviceState& device = context->device;
    if (device.queue.valid) {
        return true;
    }
    const uint32_t bytes = ChooseCommandMode(context);
    if (AllocSoftwareQueue(context, bytes)) {
        if (Chosen.commandMode == 2 && SetupBufferMode(context)) {
            return true;
        }
        const bool processUsesBuffers = QueueContextCount > 0 && Chosen.commandMode == 2;
        if (!processUsesBuffers && SetupPacketMode(context)) {
            return true;
        }
    }
    ReleaseCommandQueue(context);
    return false;
}

static void UnregisterQueueContext(GLContext* context) {
    const RingLock lock(context);
    SharedQueueBlock* shared = context->device.shared;
    const bool lastOfProcess = --QueueContextCount == 0;
    InterlockedDecrement(&shared->contextCount);
    if (!lastOfProcess) {
        return;
    }
    MappedBuffer = {};
    const uint32_t processes = InterlockedDecrement(&shared->processCount);
    CountModeChange(shared);
    if (processes == 0) {
        shared->bufferValid = 0;
    }
}

void CountModeChange(SharedQueueBlock* shared) {
    if (shared->modeChangeCountdown <= 1) {
        shared->modeChangeCountdown = shared->processCount;
    } else {
        --shared->modeChangeCountdown;
    }
}

void ReleaseCommandQueue(GLContext* context) {
    DeviceState& device = context->device;
    const bool registered = device.writeCursor != nullptr;
    if (registered) {
        GiveSlotBack(context);
        UnregisterQueueContext(context);
    }
    ReleaseTexelStaging(&context->device.staging);
    ReleaseTexelStaging(&context->device.bitmaps);
    ReleaseTexelStaging(&context->hw.emulationTextures.ring);
    ReleaseTexelStaging(&context->hw.emulationTextures.ramp);
    FreeAgpBuffers(device.agp);
    CloseSharedQueueBlock(context);
    free(device.queue.allocation);
    device.queue = {};
    device.writeCursor = nullptr;
}
