// One contiguous, CPU-visible video memory, seen by all processes of the machine; and the screen, which shows its
// start.
#pragma once

#include <sim.h>

#include <cstdint>

namespace VideoMemory {

constexpr uint32_t Size = 128u << 20;
constexpr uint32_t MaxPitch = 16384;

uint8_t* Base();

// One live surface; its offset and pitch stay for its life (a flip exchanges two surfaces' memory).
struct Surface {
    uint32_t offset, size;  // a surface in AGP memory has its chip address as offset
    int width, height, pitch, bytesPerPixel;
    DWORD caps;
    DWORD purpose;  // the reserved word, in which the driver tells the card's own what it wants
    int processId;
    uint32_t number;  // counts up from surface to surface
    bool lost;        // the mode changed, or another program took the screen; the memory stays until Free
};
// Takes memory for a surface, 16-byte aligned, with a pitch that is a multiple of 16. Answers null when there is no
// room. A primary surface lies on the screen. The list of surfaces is shared by the machine's processes.
Surface* Allocate(int width, int height, int bytesPerPixel, DWORD caps);
void Free(Surface* surface);
// The live surface that holds every byte from offset to offset + size, or null.
const Surface* Find(uint32_t offset, uint32_t size);
uint32_t FreeBytes();
// Where this process sees a surface's offset.
uint8_t* Address(uint32_t offset);

// AGP memory: its own block with chip addresses of its own, apart from video memory.
constexpr uint32_t AgpChipAddress = 0x40000000;
constexpr uint32_t AgpSize = 64u << 20;
uint8_t* AgpBase();
// Takes an AGP block of the machine, 16-byte aligned; answers its chip address or 0.
uint32_t AllocateAgp(uint32_t size);
void FreeAgp(uint32_t chipAddress);

// Exchanges the memory of two surfaces of one size. When one of them is on the screen, the other one shows now.
void Exchange(Surface* one, Surface* other);
bool IsLost(const Surface& surface);
// Makes a lost surface live again. False while another program has the screen.
bool Restore(Surface* surface);

// Gives the whole screen to a program, which loses the others' surfaces; false while yet another one has it. The id of
// a program that is no process of the machine is OtherProgram.
constexpr int OtherProgram = -1;
bool TakeScreen(int processId);
void LeaveScreen(int processId);
// The program that has the screen, or 0.
int ScreenOwner();
// Whether the screen belongs to another program, and this is the first that the thread hears of it.
bool IsScreenNewlyTaken();

}  // namespace VideoMemory
