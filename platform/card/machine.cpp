#include "card/machine.h"

#include <cstdio>
#include <mutex>

#include "card/command_stream.h"
#include "ddraw/video_memory.h"
#include "os/os.h"

namespace Card {

Machine& State() {
    static Machine* const machine = [] {
        auto* machine = static_cast<Machine*>(Os::MachineMemory("card", sizeof(Machine)));
        std::lock_guard guard(machine->lock);
        if (!machine->ready) {
            machine->chipIndex = 7;
            machine->queueFlags = 0x40;
            machine->window[StatusByte] = StatusIdle;
            machine->ready = true;
        }
        return machine;
    }();
    return *machine;
}

Lock::Lock() {
    State().lock.lock();
}

Lock::~Lock() {
    State().lock.unlock();
}

uint32_t& RegisterWord(uint32_t address) {
    return *reinterpret_cast<uint32_t*>(State().window + address);
}

int ChipFamily() {
    switch (State().chipIndex) {
        case 5: return 256;
        case 6: return 512;
        case 16:
        case 17:
        case 19: return 2048;
        default: return 1024;
    }
}

const uint8_t* SystemMemory(uint32_t address, uint32_t size) {
    const auto in = [&](uint32_t start, uint32_t length) {
        return address >= start && address - start <= length && size <= length - (address - start);
    };
    if (address >= VideoMemory::AgpChipAddress && VideoMemory::Find(address, size)) {
        return VideoMemory::Address(address);
    }
    if (in(StagingChipAddress, sizeof(Machine::staging))) {
        return State().staging + (address - StagingChipAddress);
    }
    return nullptr;
}

bool IsTaken(const VideoMemory::Surface& surface) {
    const int owner = VideoMemory::ScreenOwner();
    return surface.lost && owner && owner != surface.processId;
}

uint8_t* SurfaceMemory(uint64_t offset, uint64_t size, const char* user) {
    const VideoMemory::Surface* surface =
        offset + size <= VideoMemory::Size
            ? VideoMemory::Find(static_cast<uint32_t>(offset), static_cast<uint32_t>(size))
            : nullptr;
    if (surface && !IsTaken(*surface)) {
        return VideoMemory::Base() + offset;
    }
    Fault(std::string(user) + " outside every live surface: " + std::to_string(size) + " bytes at offset " +
          std::to_string(offset));
    return nullptr;
}

std::string Hex(uint32_t value) {
    char text[11];
    snprintf(text, sizeof text, "0x%08X", value);
    return text;
}

void Fault(const std::string& text) {
    const StreamPosition& position = CurrentPosition;
    std::string report = "card: " + text + "\n  words:";
    const uint32_t first = position.at > 8 ? position.at - 8 : 0;
    for (uint32_t i = first; i < position.count && i < position.at + 12; ++i) {
        report += i == position.at ? " > " : " ";
        report += Hex(position.words[i]).substr(2);
    }
    Os::ReportFault(report);
}

}  // namespace Card
