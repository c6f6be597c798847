// The display driver's side of ExtEscape, and the kernel device that maps chip memory into a process.
#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

#include "card/card.h"
#include "card/command_stream.h"
#include "card/machine.h"
#include "ddraw/video_memory.h"
#include "os/os.h"

namespace Card {

namespace {

constexpr int CommandEscape = 0x1100;
constexpr int WindowEscape = 0x1102;
constexpr uint32_t WindowMarker = 0x334E5956;  // what the driver's window requests begin with
constexpr const char* DeviceName = "\\\\.\\zuriz";
constexpr DWORD MapRequest = 0x96002404;

// What stands for a range until the kernel device has mapped it into the process.
constexpr uint32_t BufferMapValue = 0x80000000;  // + chip address
// CMD_GET_ENG_IO hands this out, and ControlDevice exchanges it for the real address of the
// window.
constexpr uint32_t WindowMapValue = 0xFEB00000;

// Kept until the process ends: threads may still draw then.
std::map<int, int>& Answers = *new std::map<int, int>;
std::vector<Sim::EscapeRecord>& Records = *new std::vector<Sim::EscapeRecord>;

// Commands without a case of their own in RunCommand still succeed: they answer 1 with a reply of
// zeros.
enum Command : uint32_t {
    CMD_WAIT_ENGINE_IDLE = 11,
    CMD_DISPATCH = 12,
    CMD_ENABLE_3D_HW = 13,
    CMD_GETCHIPVER = 15,
    CMD_DELAPMESSAGE = 16,
    CMD_CHANGEMODEDONE = 17,
    CMD_GET_AGP_PHY = 18,
    CMD_GET_VM_BASE = 19,
    CMD_WRITE_SHARE_DATA = 20,
    CMD_GET_AGP_BUFFER = 21,
    CMD_DISPATCH_FRONT = 22,
    CMD_GET_ENG_IO = 23,
    CMD_DISPATCH_SYSTEM = 24,  // with the vertex data in the process's own memory
    CMD_DISPATCH_SYSTEM_FRONT = 25,
};

// Bytes of a request and of its reply, from a 32-bit system and from a 32-bit program on a 64-bit one.
struct Sizes {
    // RunRequest tells the two forms apart by size alone. Where both sizes are equal, the request
    // is read in the 32-bit form.
    uint32_t command;
    int size32, size64;
};
constexpr Sizes RequestSizes[] = {
    {CMD_WAIT_ENGINE_IDLE, 16, 16},
    {CMD_DISPATCH, 40, 64},
    {CMD_DISPATCH_FRONT, 40, 64},
    {CMD_DISPATCH_SYSTEM, 40, 64},
    {CMD_DISPATCH_SYSTEM_FRONT, 40, 64},
    {CMD_ENABLE_3D_HW, 48, 56},
    {CMD_GETCHIPVER, 28, 32},
    {CMD_DELAPMESSAGE, 20, 32},
    {CMD_CHANGEMODEDONE, 20, 32},
    {CMD_GET_AGP_PHY, 24, 40},
    {CMD_GET_VM_BASE, 20, 32},
    {CMD_WRITE_SHARE_DATA, 40, 40},
    {CMD_GET_AGP_BUFFER, 28, 48},
    {CMD_GET_ENG_IO, 24, 40},
};

void* Address(uint32_t value) {
    return reinterpret_cast<void*>(static_cast<uintptr_t>(value));
}

// The shared command buffer lives as long as a process uses it.
void AddBufferUse(uint32_t chipAddress) {
    Lock lock;
    for (Machine::BufferUse& use : State().bufferUses) {
        // Takes the first slot that is free or already holds this pair, so a process may both
        // allocate a buffer and map it, or map it again.
        if (!use.chipAddress || (use.chipAddress == chipAddress && use.processId == GetCurrentProcessId())) {
            use = {chipAddress, static_cast<uint32_t>(GetCurrentProcessId())};
            return;
        }
    }
}

void RemoveBufferUses(uint32_t processId) {
    Lock lock;
    auto& uses = State().bufferUses;
    for (Machine::BufferUse& use : uses) {
        if (use.chipAddress && use.processId == processId) {
            // The address is saved and the slot cleared before the search, which would otherwise
            // find this very use and keep the buffer. If processes 7 and 9 share a buffer,
            // removing 7 leaves it in place and removing 9 frees it.
            const uint32_t chipAddress = use.chipAddress;
            use = {};
            if (std::none_of(std::begin(uses), std::end(uses),
                             [&](const auto& other) { return other.chipAddress == chipAddress; })) {
                VideoMemory::FreeAgp(chipAddress);
            }
        }
    }
}

uint32_t PrimaryOffset() {
    return static_cast<uint32_t>(Os::ScreenImageHook().pixels - VideoMemory::Base());
}

uint32_t AgpChipAddressOf(uint32_t address) {
    // An address below the base wraps to a huge offset, so the one comparison below covers both
    // ends of the range. The answer 0 means that the address is outside it.
    const uint32_t offset = address - static_cast<uint32_t>(reinterpret_cast<uintptr_t>(VideoMemory::AgpBase()));
    return offset < VideoMemory::AgpSize ? VideoMemory::AgpChipAddress + offset : 0;
}

// The request and the reply as double words; `wide` is the form of a 64-bit system.
int RunCommand(const uint32_t* request, uint32_t* reply, bool wide) {
    Machine& machine = State();
    // The fields of a command follow a head of 4 words, or of 6 in the wide form. There
    // pointer-sized fields take 8 bytes, so the second field stands at index 2 instead of 1.
    const uint32_t* in = request + (wide ? 6 : 4);
    uint32_t* out = reply + (wide ? 6 : 4);
    switch (request[0]) {
        case CMD_WAIT_ENGINE_IDLE: Finish(); break;
        case CMD_DISPATCH:
        case CMD_DISPATCH_FRONT:
        case CMD_DISPATCH_SYSTEM:
        case CMD_DISPATCH_SYSTEM_FRONT:
            // The first field is the number of words and the second their address: byte 20 of a
            // narrow request, byte 32 of a wide one. The flag tells Submit to copy the vertices
            // out of the process.
            Submit(static_cast<const uint32_t*>(Address(in[wide ? 2 : 1])), in[0],
                   request[0] == CMD_DISPATCH_SYSTEM || request[0] == CMD_DISPATCH_SYSTEM_FRONT);
            // Each dispatch also hands back the two words last stored by CMD_WRITE_SHARE_DATA or
            // Sim::SetShareWords, at byte 28 of the reply or byte 44 of the wide one.
            memcpy(reply + (wide ? 11 : 7), machine.shareWords, sizeof machine.shareWords);
            break;
        case CMD_GETCHIPVER:
            out[0] = machine.chipIndex;
            out[1] = machine.queueFlags;
            break;
        case CMD_DELAPMESSAGE: RemoveBufferUses(in[0]); break;
        case CMD_GET_AGP_PHY: out[wide ? 2 : 1] = AgpChipAddressOf(in[0]); break;
        case CMD_GET_VM_BASE: out[0] = PrimaryOffset(); break;
        // A fixed index serves here because both forms of this request have 40 bytes, so `wide` is
        // false.
        case CMD_WRITE_SHARE_DATA: memcpy(machine.shareWords, request + 7, sizeof machine.shareWords); break;
        case CMD_GET_AGP_BUFFER: {
            const uint32_t chipAddress = VideoMemory::AllocateAgp(in[0]);
            // A failed allocation records no use and answers 0 for both addresses. Otherwise the
            // second value is only a token, which the program has to exchange through
            // ControlDevice before it can touch the memory.
            if (chipAddress) {
                AddBufferUse(chipAddress);
            }
            out[wide ? 2 : 1] = chipAddress;
            out[wide ? 4 : 2] = chipAddress ? BufferMapValue + chipAddress : 0;
            break;
        }
        case CMD_GET_ENG_IO: out[wide ? 2 : 1] = WindowMapValue; break;
        default:  // notices
            break;
    }
    return 1;
}

int RunRequest(int inputSize, const char* input, int outputSize, char* output) {
    // 16 words are 64 bytes, the largest size in RequestSizes, so a request that passes the check
    // below fits, and so does its reply.
    uint32_t request[16] = {}, reply[16] = {};
    // The command has to be read before its size can be checked, so the length is clamped first; a
    // negative one copies nothing and leaves command 0, which has no row.
    memcpy(request, input, static_cast<size_t>(std::clamp<int>(inputSize, 0, sizeof request)));
    const auto sizes = std::find_if(std::begin(RequestSizes), std::end(RequestSizes),
                                    [&](const Sizes& row) { return row.command == request[0]; });
    if (sizes == std::end(RequestSizes) || (inputSize != sizes->size32 && inputSize != sizes->size64) ||
        outputSize != inputSize) {
        Os::ReportFault("escape command " + std::to_string(request[0]) + " with " + std::to_string(inputSize) +
                        " bytes in and " + std::to_string(outputSize) + " out");
        return -1;
    }
    const bool wide = inputSize != sizes->size32;
    // Reserved words are reported, but the request still runs.
    if (request[2] || request[3] || (wide && (request[4] || request[5]))) {
        Os::ReportFault("escape command " + std::to_string(request[0]) + " with reserved words that are not 0");
    }
    const int answer = RunCommand(request, reply, wide);
    memcpy(output, reply, static_cast<size_t>(outputSize));
    return answer;
}

// Answers a handle of the window for drawing in 3D, of 4 or 8 bytes.
int EnableWindow(int inputSize, const char* input, int outputSize, char* output) {
    const bool wide = inputSize == 16;
    if ((!wide && inputSize != 12) || outputSize != (wide ? 8 : 4)) {
        Os::ReportFault("window escape with " + std::to_string(inputSize) + " bytes in and " +
                        std::to_string(outputSize) + " out");
        return -1;
    }
    uint32_t request[4] = {}, handle[2] = {};
    memcpy(request, input, static_cast<size_t>(inputSize));
    if (request[0] != WindowMarker) {
        Os::ReportFault("window escape with the marker " + Hex(request[0]));
        return -1;
    }
    // The low 24 bits of the request's second word go under a fixed top byte: 0x00120456 becomes
    // 0x3D120456. In a handle of 8 bytes the upper half stays 0.
    handle[0] = 0x3D000000 | (request[1] & 0xFFFFFF);
    memcpy(output, handle, static_cast<size_t>(outputSize));
    return 1;
}

int AnswerEscape(HDC, int escape, int inputSize, const char* input, int outputSize, char* output) {
    if (escape != CommandEscape && escape != WindowEscape) {
        return 0;
    }
    Os::Wait();
    // Only whole words are recorded: 18 bytes give 4 words, and a negative size gives none.
    Sim::EscapeRecord record{escape, std::vector<uint32_t>(static_cast<size_t>(std::max(inputSize, 0)) / 4)};
    memcpy(record.words.data(), input, record.words.size() * 4);
    int command = escape;
    {
        Lock lock;
        if (escape == CommandEscape && !record.words.empty()) {
            command = static_cast<int>(record.words[0]);
        }
        Records.push_back(std::move(record));
        // An answer set for this very command goes before the one under -1, which holds for all
        // others. Either returns at once: the request is recorded but not run, and the output
        // stays untouched.
        for (const int key : {command, -1}) {
            if (const auto answer = Answers.find(key); answer != Answers.end()) {
                return answer->second;
            }
        }
    }
    // The lock has been released by now; Submit, Finish and the functions for buffer uses take it
    // themselves.
    return escape == CommandEscape ? RunRequest(inputSize, input, outputSize, output)
                                   : EnableWindow(inputSize, input, outputSize, output);
}

// The request is {chip address, value to map, 0}; the value becomes the range's address in the process.
BOOL ControlDevice(DWORD code, void* input, DWORD inputSize, void* output, DWORD outputSize, DWORD* returned) {
    uint32_t request[3];
    if (code != MapRequest || inputSize != sizeof request || outputSize != sizeof request) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    memcpy(request, input, sizeof request);
    // As in AgpChipAddressOf, a chip address below the start wraps and fails the comparison with
    // the size.
    const uint32_t offset = request[0] - VideoMemory::AgpChipAddress;
    const void* address = nullptr;
    // The window is recognised by its value alone. A buffer's value must also match its chip
    // address, so a token can't be used to map another range.
    if (request[1] == WindowMapValue) {
        address = State().window;
    } else if (offset < VideoMemory::AgpSize && request[1] == BufferMapValue + request[0]) {
        address = VideoMemory::AgpBase() + offset;
        // Mapping counts as a use, so a buffer allocated by one process outlives it while another
        // has it mapped.
        AddBufferUse(request[0]);
    } else {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    request[1] = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address));
    memcpy(output, request, sizeof request);
    if (returned) {
        *returned = sizeof request;
    }
    return TRUE;
}

}  // namespace

// The attribute makes this run when the program or library is loaded, so the hooks are in place
// before `main`.
__attribute__((constructor)) static void Install() {
    Os::EscapeHook = AnswerEscape;
    Os::WaitHook = RunWhileWaiting;
    Os::RegisterDevice(DeviceName, {ControlDevice});
}

}  // namespace Card

void Sim::SetChip(int index, uint32_t queueFlags) {
    Card::State().chipIndex = static_cast<uint32_t>(index);
    Card::State().queueFlags = queueFlags;
}

void Sim::SetEscapeAnswer(int command, int answer) {
    // A `command` of -1 sets the answer for all commands that have none of their own.
    Card::Lock lock;
    Card::Answers[command] = answer;
}

void Sim::ClearEscapeAnswers() {
    Card::Lock lock;
    Card::Answers.clear();
}

std::vector<Sim::EscapeRecord> Sim::Escapes() {
    Card::Lock lock;
    return Card::Records;
}

void Sim::ClearEscapes() {
    Card::Lock lock;
    Card::Records.clear();
}

int Sim::EscapeCount(int command) {
    Card::Lock lock;
    return static_cast<int>(std::count_if(Card::Records.begin(), Card::Records.end(), [&](const EscapeRecord& record) {
        // The number may be an escape code or a command inside CommandEscape: 0x1102 counts window
        // requests, 0x1100 all command escapes, and 12 only those that begin with CMD_DISPATCH.
        return record.escape == command || (record.escape == Card::CommandEscape && !record.words.empty() &&
                                            record.words[0] == static_cast<uint32_t>(command));
    }));
}

void Sim::SetShareWords(uint32_t first, uint32_t second) {
    Card::State().shareWords[0] = first;
    Card::State().shareWords[1] = second;
}
