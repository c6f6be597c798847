// What the card keeps between submissions. All processes of the machine see one card.
#pragma once

#include <bit>
#include <cstdint>
#include <string>

#include "ddraw/video_memory.h"
#include "os/machine_lock.h"

namespace Card {

// Chip addresses from `first` to before `end`.
struct MemoryRange {
    uint32_t first, end;
};

struct Machine {
    // The register window as programs map it: every register stands at its own address.
    alignas(4096) uint8_t window[0x10000];

    uint32_t written[0x4000];  // what was written to each register last

    Os::MachineLock lock;
    bool ready;

    // What the display driver answers.
    uint32_t chipIndex, queueFlags;
    uint32_t shareWords[2];
    struct BufferUse {
        uint32_t chipAddress, processId;
    } bufferUses[64];

    // Submitted words that have not run yet, and the vertex data that their submitter held in its own memory.
    bool delayed;
    uint32_t wordsPerWait;
    uint32_t queueHead, queueTail, stagedBytes;
    uint32_t queue[4 << 20];   // each submission behind the number of its words
    uint32_t submissionEnd;    // of the one that runs
    MemoryRange readVertices;  // what it read from the shared command buffer
    uint8_t staging[16 << 20];

    // Between two commands that belong together.
    bool indicesFollow, texelsFollow;
    uint32_t blit[8];
    bool depthClearGiven;  // the value for a fast clear was written after the buffer control
};

Machine& State();

// Keeps other threads and processes off the card.
class Lock {
public:
    Lock();
    ~Lock();
    Lock(const Lock&) = delete;
};

constexpr uint32_t StatusByte = 0x85CF;  // bit 7: no submitted work is left
constexpr uint8_t StatusIdle = 0x80;

uint32_t& RegisterWord(uint32_t address);
inline float RegisterFloat(uint32_t address) {
    return std::bit_cast<float>(RegisterWord(address));
}
constexpr bool Bit(uint32_t word, int bit) {
    return word >> bit & 1;
}
constexpr uint32_t Bits(uint32_t word, int first, int count) {
    return word >> first & ((1u << count) - 1);
}

// 256, 512, 1024 or 2048.
int ChipFamily();

// Chip addresses of vertex data that was copied out of a process.
constexpr uint32_t StagingChipAddress = 0x60000000;

// The memory behind a range of chip addresses outside video memory, or null.
const uint8_t* SystemMemory(uint32_t address, uint32_t size);
// Another program took the screen, and the surface's memory.
bool IsTaken(const VideoMemory::Surface& surface);
// The memory behind a range that must lie in one live surface; else reports the fault and answers null.
uint8_t* SurfaceMemory(uint64_t offset, uint64_t size, const char* user);

// Reports a fault in the command stream with the words around it.
void Fault(const std::string& text);
std::string Hex(uint32_t value);

}  // namespace Card
