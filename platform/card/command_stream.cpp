/*
 * Queues submitted command words and runs them as the drawing engine would. Submit records the
 * words, puts them into the machine's queue behind a word with their count and, unless the engine
 * is delayed, runs them at once; otherwise RunWhileWaiting works through them in portions and
 * Finish runs the rest. Run cuts the queue into commands and RunCommand turns each into a register
 * write, a draw or a blit. Some operations span two commands, so flags in the machine remember
 * what has to come next. Submit, Finish and RunWhileWaiting hold the lock while they use the
 * queue.
 */
#include "card/command_stream.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "card/blitter.h"
#include "card/card.h"
#include "card/machine.h"
#include "card/register_map.h"
#include "card/renderer.h"
#include "ddraw/video_memory.h"
#include "device/registers.h"
#include "os/os.h"

namespace Card {

StreamPosition CurrentPosition;
bool DrawingOn = true;

namespace {

// What Sim::Stream answers. A long run forgets its oldest words. Kept until the process ends: threads may still draw.
std::vector<uint32_t>& Received = *new std::vector<uint32_t>;
constexpr size_t ReceivedLimit = 4 << 20;

bool RegistersKept = false;

// Written to REG_SYNC: clears the coarse depth, and the depth surface when its value was given.
constexpr uint32_t FastDepthClear = 0x80000005;

// The length in words of the command that starts here; 0 when there is none, or not all of it.
uint32_t CommandLength(const uint32_t* words, uint32_t count) {
    // The header is read before `count` is looked at, so the caller must have at least one word.
    const uint32_t header = words[0];
    if (header == NopCommandWord) {
        return 1;
    }
    if (count < 2) {
        return 0;
    }
    if ((header & 0xFFFF0000) == RegWriteHeader) {
        return 2;
    }
    const bool packet = header == VertexPacketHeader || header == BlitDataHeader || (header & ~0xFu) == BlitHeader;
    // The low 20 bits hold the payload's length and the rest must equal PacketCount. A payload of
    // 5 makes a command of 7 words, valid only if `count` is at least 7. The subtraction can't
    // wrap, as `count` is at least 2 here.
    const uint32_t payload = words[1] & 0xFFFFF;
    return packet && (words[1] & 0xFFF00000) == PacketCount && payload <= count - 2 ? payload + 2 : 0;
}

void WriteRegister(uint32_t address, uint32_t value) {
    if (!RegisterExists(ChipFamily(), address)) {
        Fault("register " + Hex(address) + " is never written on family " + std::to_string(ChipFamily()));
        return;
    }
    Machine& machine = State();
    // The value is stored twice: SpoilRegisters may overwrite the engine's registers, but
    // Sim::Register still answers from `written`.
    RegisterWord(address) = machine.written[address / 4] = value;
    switch (address) {
        case REG_VB_KICK:
            // Bit 0 puts the draw off until the packet of indices, which RunCommand then demands
            // as the next command other than a no-op.
            machine.indicesFollow = value & 1;
            if (!machine.indicesFollow) {
                DrawBuffer();
            }
            break;
        // A depth clear value counts only if it was written after the last write to REG_BUFCTL;
        // without one, REG_SYNC leaves the depth surface alone.
        case REG_BUFCTL: machine.depthClearGiven = false; break;
        case REG_DEPTH_CLEAR: machine.depthClearGiven = true; break;
        case REG_SYNC:
            if (value == FastDepthClear && machine.depthClearGiven) {
                ClearDepthSurface(RegisterWord(REG_DEPTH_CLEAR));
            }
            break;
    }
}

void RunBlit(uint32_t operation, const uint32_t* operands, uint32_t count) {
    Machine& machine = State();
    if (!count || count != BlitOperandCount(operation)) {
        Fault("2D operation " + std::to_string(operation) + " with " + std::to_string(count) + " operands");
    } else if (BlitNeedsTexels(operation, operands)) {
        // The texels arrive with the next command, so the operands are kept in the machine until
        // RunCommand can pass both to Blit.
        std::copy_n(operands, count, machine.blit);
        machine.texelsFollow = true;
    } else {
        Blit(operation, operands);
    }
}

void RunCommand(const uint32_t* words, uint32_t length) {
    Machine& machine = State();
    if (words[0] == NopCommandWord) {
        return;
    }
    // This catches both mismatches: texels nobody announced, and another command where texels are
    // due. The command at fault is dropped and the flag reset, so the next one starts afresh.
    // No-ops have already returned and may stand in between.
    if (machine.texelsFollow != (words[0] == BlitDataHeader)) {
        Fault("texels without their 2D operation, or the reverse");
        machine.texelsFollow = false;
        return;
    }
    if (machine.indicesFollow && words[0] != VertexPacketHeader) {
        Fault("no indices after the start of an indexed primitive");
        machine.indicesFollow = false;
        return;
    }
    if ((words[0] & 0xFFFF0000) == RegWriteHeader) {
        WriteRegister(words[0] & 0xFFFF, words[1]);
    } else if (words[0] == BlitDataHeader) {
        machine.texelsFollow = false;
        Blit(BlitCopy, machine.blit, words + 2, length - 2);
    } else if (words[0] == VertexPacketHeader) {
        machine.indicesFollow ? DrawIndexed(words + 2, length - 2) : DrawInline(words + 2, length - 2);
        machine.indicesFollow = false;
    } else {
        RunBlit(words[0] & 0xF, words + 2, length - 2);
    }
}

// Others may use the engine after each submission: who relies on registers or on vertices in the shared command buffer
// from before gets a fault or a wrong picture.
void SpoilVertices() {
    // Only the range noted in `readVertices` is overwritten, and it is then emptied so that the
    // next submission doesn't spoil it again.
    MemoryRange& range = State().readVertices;
    memset(VideoMemory::Address(range.first), 0xFF, range.end - range.first);
    range = {};
}

void SpoilRegisters() {
    if (!RegistersKept) {
        memset(State().window + RegisterStart, 0xFF, RegisterEnd - RegisterStart);
    }
}

// Runs whole commands until `budget` words are through or the queue is empty.
void Run(uint32_t budget) {
    Machine& machine = State();
    if (machine.queueHead == machine.queueTail) {
        return;
    }
    const uint32_t start = machine.queueHead;
    // The budget is checked between commands and includes the count words, so the last command may
    // overshoot it: with a budget of 10 and 9 words through, a command of 5 still runs whole.
    while (machine.queueHead < machine.queueTail && machine.queueHead - start < budget) {
        // Here the head stands on a count word. With a count of 3 at index 0, the commands fill 1
        // to 3, `submissionEnd` becomes 4, and index 4 holds the next count.
        if (machine.queueHead == machine.submissionEnd) {
            const uint32_t count = machine.queue[machine.queueHead++];
            machine.submissionEnd = machine.queueHead + count;
        }
        const uint32_t* words = machine.queue + machine.queueHead;
        CurrentPosition = {machine.queue, machine.submissionEnd, machine.queueHead};
        const uint32_t length = CommandLength(words, machine.submissionEnd - machine.queueHead);
        if (!length) {
            Fault("unknown or broken command word " + Hex(words[0]));
            // The length of a broken command is unknown, so the next command can't be found; the
            // rest of the submission is skipped and running resumes at the next count word.
            machine.queueHead = machine.submissionEnd;
        } else {
            RunCommand(words, length);
            machine.queueHead += length;
        }
        if (machine.queueHead == machine.submissionEnd) {
            SpoilVertices();
        }
    }
    CurrentPosition = {};
    if (machine.queueHead == machine.queueTail) {
        // Staged vertices may be overwritten only now, when no queued command can still point at
        // them.
        machine.queueHead = machine.queueTail = machine.submissionEnd = machine.stagedBytes = 0;
        SpoilRegisters();
        machine.window[StatusByte] |= StatusIdle;
    }
}

// Copies the vertex data of each buffer primitive in the last `count` queued words out of the calling process, and
// points the engine at the copy.
void StageVertexData(uint32_t* words, uint32_t count) {
    Machine& machine = State();
    uint32_t* addressWord = nullptr;
    const uint8_t* address = nullptr;
    for (uint32_t at = 0, length; at < count && (length = CommandLength(words + at, count - at)); at += length) {
        if (words[at] == (RegWriteHeader | REG_VB_ADDR)) {
            addressWord = &words[at + 1];
            address = reinterpret_cast<const uint8_t*>(*addressWord);
        } else if (words[at] == (RegWriteHeader | REG_VB_KICK)) {
            // The size in bytes stands above the two low bits: a value of 401 means 100 bytes,
            // with indices to follow.
            const uint32_t size = words[at + 1] >> 2;
            if (!addressWord || size > sizeof machine.staging - machine.stagedBytes) {
                CurrentPosition = {words, count, at};
                Fault("vertex data of " + std::to_string(size) + " bytes without an address, or too much of it");
                return;
            }
            memcpy(machine.staging + machine.stagedBytes, address, size);
            *addressWord = StagingChipAddress + machine.stagedBytes;
            // Each copy starts at a multiple of 16: after 100 bytes the next begins 112 further
            // on.
            machine.stagedBytes += (size + 15) & ~15u;
        }
    }
}

}  // namespace

void Submit(const uint32_t* words, uint32_t count, bool addressesAreProcess) {
    if (!DrawingOn || !count) {
        return;
    }
    Lock lock;
    if (VideoMemory::IsScreenNewlyTaken()) {  // the words were on their way; before the next ones a driver can ask
        return;
    }
    Machine& machine = State();
    if (Received.size() + count > ReceivedLimit) {
        Received.erase(Received.begin(), Received.begin() + static_cast<ptrdiff_t>(Received.size() / 2));
    }
    Received.insert(Received.end(), words, words + count);
    // The count word needs room too, hence `>=`: with 10 words left, 9 fit and 10 force a run.
    // Running everything empties both the queue and the staging memory.
    if (count >= std::size(machine.queue) - machine.queueTail || machine.stagedBytes > sizeof machine.staging / 2) {
        Run(~0u);
    }
    if (count >= std::size(machine.queue)) {
        Fault("submission of " + std::to_string(count) + " words");
        return;
    }
    machine.queue[machine.queueTail++] = count;
    uint32_t* queued = machine.queue + machine.queueTail;
    std::copy_n(words, count, queued);
    if (addressesAreProcess) {
        // This changes the queued copy only; the caller's words and those in Received keep the
        // process's addresses.
        StageVertexData(queued, count);
    }
    machine.queueTail += count;
    machine.window[StatusByte] &= static_cast<uint8_t>(~StatusIdle);
    if (!machine.delayed) {
        Run(~0u);
    }
}

void Finish() {
    Lock lock;
    Run(~0u);
}

bool Idle() {
    return State().window[StatusByte] & StatusIdle;
}

void RunWhileWaiting() {
    if (!Idle()) {
        Lock lock;
        Run(State().wordsPerWait);
    }
}

}  // namespace Card

void Sim::SetEngineDelayed(int words) {
    // With 0 or less, waiting runs nothing, and the words stay queued until Finish or until a
    // submission needs the room.
    Card::State().wordsPerWait = static_cast<uint32_t>(std::max(words, 0));
    Card::State().delayed = true;
}

void Sim::FinishEngine() {
    Card::Finish();
}

std::vector<uint32_t> Sim::Stream() {
    Card::Lock lock;
    return Card::Received;
}

void Sim::ClearStream() {
    Card::Lock lock;
    Card::Received.clear();
}

uint32_t Sim::Register(uint32_t address) {
    // The mask keeps 16 bits and rounds down to a whole word: 0x12347 reads the register at
    // 0x2344.
    return Card::State().written[(address & 0xFFFC) / 4];
}

void Sim::SetEngineDrawing(bool on) {
    Card::DrawingOn = on;
}

void Sim::KeepRegisters() {
    Card::RegistersKept = true;
}
