#include "device/dump.h"

#include <cstdio>

#include "context/context.h"

// The setting's last digit is the form of vertex data, its first one the choice of files.
enum DumpForm : uint32_t { DumpWords = 1, DumpFloats = 2, DumpNoData = 3 };

static FILE* File;

static uint32_t Form() {
    return Chosen.dumpQueueMode % 10;
}

static bool OneFile() {
    return Chosen.dumpQueueMode >= 1 && Chosen.dumpQueueMode <= 3;
}

static bool FilePerFrame() {
    return Chosen.dumpQueueMode >= 11 && Chosen.dumpQueueMode <= 13;
}

// ---- Files ---------------------------------------------------------------------------------------------------------

static void CloseFile() {
    if (File) {
        fclose(File);
        File = nullptr;
    }
}

static void StopDump() {
    CloseFile();
    Chosen.dumpQueueMode = 0;
}

static void OpenFile(const char* name, uint32_t frame) {
    CloseFile();
    File = fopen(name, "w");
    if (!File) {
        printf("Error on opening files! Info Dump cancel!!\n");
        return StopDump();
    }
    fprintf(File, "Framecount: %u\n", frame);
}

void DumpFrameInfo(DumpEvent event) {
    if (event == DumpEvent::End) {
        return CloseFile();
    }
    char name[32];
    if (FilePerFrame()) {
        snprintf(name, sizeof name, "f_%05u.txt", FrameCounter % 100000);
        OpenFile(name, FrameCounter);
    } else if (OneFile() && event == DumpEvent::Start) {
        snprintf(name, sizeof name, "DumpQ%u.txt", Chosen.dumpQueueMode);
        OpenFile(name, 0);
    } else if (OneFile() && File) {
        fprintf(File, "\n\n\nFramecount: %u\n", FrameCounter);
    }
}

// ---- Listing -------------------------------------------------------------------------------------------------------
// Each lists one command and answers where the next one begins. Counts come from the queue: every run ends with it.

struct CommandWords {
    const uint32_t *next, *end;

    uint32_t Left() const { return uint32_t(end - next); }
    uint32_t operator[](uint32_t i) const { return i < Left() ? next[i] : 0; }
    void Skip(uint32_t count) { next += count < Left() ? count : Left(); }
    // The payload behind a header and its count.
    uint32_t PayloadCount() const {
        const uint32_t count = (*this)[1] & 0xFFFFF, left = Left() > 2 ? Left() - 2 : 0;
        return count < left ? count : left;
    }
};

static uint32_t VertexWords;  // of the vertex format listed last

static bool IsRegisterPair(uint32_t word) {
    return word >> 30 == 0 && (word >> 20 & 0x1FF) == 0x168;
}

static void ListRegisterPairs(CommandWords& words) {
    for (int i = 0; words.Left() && IsRegisterPair(words[0]); ++i, words.Skip(2)) {
        const uint32_t address = words[0] & 0xFFFF;
        if (address == REG_VTX_SIZE) {
            VertexWords = words[1] >> 20 & 0x3F;
        }
        fprintf(File, "%s*%04x:%08x  ", i % 5 == 0 ? "\n" : "", address, words[1]);
    }
}

static void ListRegisterBurst(CommandWords& words) {
    const uint32_t count = words.PayloadCount();
    fprintf(File, "*%04x  total length %u DWORD.", words[0], count);
    for (uint32_t i = 0; i < count && Chosen.dumpQueueMode > 1; ++i) {
        fprintf(File, "%s*%04x %08x", i % 10 == 0 ? "\n  " : "", words[0] + 4 * i, words[2 + i]);
    }
    fprintf(File, "\n");
    words.Skip(2 + count);
}

static void ListBlit(CommandWords& words) {
    const uint32_t count = words.PayloadCount();
    fprintf(File, "\n2D command %08x\n(", words[0]);
    for (uint32_t i = 0; i < count; ++i) {
        fprintf(File, "%08x ", words[2 + i]);
    }
    fprintf(File, ")\n");
    words.Skip(2 + count);
}

static void ListVertexData(const CommandWords& words, uint32_t count) {
    if (VertexWords == 0) {
        fprintf(File, "Error occurs on following packet command!!\n");
        VertexWords = 1;
    }
    fprintf(File, "\n(");
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t word = words[2 + i], place = i % VertexWords;
        if (i && place == 0) {
            fprintf(File, "\n ");
        }
        if (Form() == DumpFloats && place < 3) {
            fprintf(File, "%+f ", BitsFloat(word));
        } else {
            fprintf(File, "%08x ", word);
        }
    }
    fprintf(File, ")\n");
}

static void ListVertexPacket(CommandWords& words) {
    const uint32_t count = words.PayloadCount();
    fprintf(File, "\nPacket command%08x data length %u DWORD.", words[0], count);
    if (Form() != DumpNoData) {
        ListVertexData(words, count);
    }
    words.Skip(2 + count);
}

static void ListError(CommandWords& words, const char* text) {
    fprintf(File, "%s%x  %x\n", text, words[0] & 0xFFFF, words[1]);
    words.Skip(2);
}

static void ListCommand(CommandWords& words) {
    const uint32_t word = words[0];
    if (word == NopCommandWord) {
        fprintf(File, "Null command\n");
        words.Skip(1);
    } else if ((word & 0xFFFF0000) == BlitDataHeader) {  // a blit from the queue itself
        words.Skip(2 + words.PayloadCount());
    } else if ((word >> 20 & 0x1FF) != 0x168) {
        ListError(words, "Error occurs on AGP buffer search\n");
    } else if (word >> 30 == 0) {
        ListRegisterPairs(words);
    } else if (word >> 30 == 1) {
        ListRegisterBurst(words);
    } else if ((word & 0xFFFF0000) == BlitHeader) {
        ListBlit(words);
    } else if (word >> 30 == 2) {
        ListVertexPacket(words);
    } else {
        ListError(words, "Error command\n");
    }
}

void DumpCommandQueue(GLContext* context) {
    const CommandQueue& queue = context->device.queue;
    if (!File || !SubmissionOn || queue.cursor == queue.base) {
        return;
    }
    if (ferror(File)) {
        return StopDump();
    }
    for (CommandWords words = {queue.base, queue.cursor}; words.Left();) {
        ListCommand(words);
    }
    fprintf(File, "FlushAGP!!\n");
}
