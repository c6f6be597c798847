#include "device/chip.h"

#include "context/context.h"
#include "device/escapes.h"

uint32_t ChipFamily, ChipModel;

struct ChipRow {
    uint32_t index;
    const char* message;
    uint32_t family, model;  // model 0: the chip has no code of its own
    const char* renderer;
};

static constexpr ChipRow Chips[] = {
    {5, "Set chip to VynQX1\n", 256, 0, nullptr},
    {6, "Set chip to VynQX2\n", 512, 0, nullptr},
    {7, "Set chip to VynQX3\n", 1024, 0, "Tarvo VGA"},
    {9, "Set chip to VynQM1\n", 1024, ModelQM1, "Tarvo VGA"},
    {10, "Set chip to VynQN1\n", 1024, ModelQN1, "QN1 VGA"},
    {11, "Set chip to VynQM2\n", 1024, ModelQM2, "QM2/QM5 VGA"},
    {12, "Set chip to VynQM3 or QM5\n", 1024, ModelQM2, "QM2/QM5 VGA"},
    {16, "Set chip to VynQX4\n", 2048, ModelQX4, "Tarvo VGA"},
    {17, "Set chip to VynQM6\n", 2048, ModelQM6, "QM6 VGA"},
    {18, "Set chip to VynQM7\n", 1024, ModelQM7, "QM7 VGA"},
    {19, "Set chip to VynQN3\n", 2048, ModelQN3, "QN3 VGA"},
    {20, "Set chip to VynQN2\n", 1024, ModelQN2, "QN2 VGA"},
};
static constexpr ChipRow UnknownChip = {0, "Unkonw chip type. Set chip to VynQX3\n", 1024, 0, "Tarvo VGA"};

void DetectChip(HDC dc) {
    ChipReply reply;
    if (!VynExtEscGetChipVer(dc, &reply)) {
        if (ChipFamily) {  // known from an earlier context, and in use
            return;
        }
        OutputDebugStringA("Unkonw chip type. Set chip to VynQX1\n");
        reply.index = 0;
    }
    const ChipRow* chip = &UnknownChip;
    for (const ChipRow& row : Chips) {
        if (row.index == reply.index) {
            chip = &row;
        }
    }
    OutputDebugStringA(chip->message);
    ChipFamily = chip->family;
    ChipModel = chip->model;
}

void WriteChipStrings(GLContext* context) {
    ContextStrings& strings = context->strings;
    strcpy(strings.vendor, "Vyn");
    for (const ChipRow& row : Chips) {
        if (row.family == ChipFamily && row.model == ChipModel && row.renderer) {
            strcpy(strings.renderer, row.renderer);
        }
    }
    const bool version13 = ChipFamily == 2048 || (ChipFamily == 1024 && ApplicationId == AppCallOfDuty);
    strcpy(strings.version, version13 ? "1.3.0" : ChipFamily == 1024 ? "1.2.1" : "1.1.0");
}
