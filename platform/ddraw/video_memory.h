// One contiguous, CPU-visible video memory, seen by all processes of the machine.
#pragma once

#include <sim.h>

#include <cstdint>

namespace VideoMemory {

constexpr uint32_t Size = 128u << 20;
constexpr uint32_t MaxPitch = 16384;

uint8_t* Base();

// One live surface; its offset and pitch stay for its life (a flip exchanges two surfaces' memory).
struct Surface {
    uint32_t offset, size;
    int width, height, pitch, bytesPerPixel;
    DWORD caps;
    int processId;
};
// Takes memory for a surface, 16-byte aligned, with a pitch that is a multiple of 16. Answers null when there is no
// room. The list of surfaces is shared by the machine's processes.
Surface* Allocate(int width, int height, int bytesPerPixel, DWORD caps);
void Free(Surface* surface);
// The live surface that holds every byte from offset to offset + size, or null.
const Surface* Find(uint32_t offset, uint32_t size);
uint32_t FreeBytes();

// AGP memory: its own block with chip addresses of its own, apart from video memory.
constexpr uint32_t AgpChipAddress = 0x40000000;
constexpr uint32_t AgpSize = 64u << 20;
uint8_t* AgpBase();
// Takes an AGP block of the machine, 16-byte aligned; answers its chip address or 0.
uint32_t AllocateAgp(uint32_t size);
void FreeAgp(uint32_t chipAddress);

}  // namespace VideoMemory
