// Tests that draw by each of the chips that transform vertices themselves, and pictures of what they drew.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "support/test_window.h"

struct Chip {
    const char* name;
    int index;
    uint32_t queueFlags;
    bool packets;  // by a setting: the chip would read vertices from the shared buffer
};
inline constexpr Chip TransformingChips[] = {
    {"OlderPackets", 7, 0x40, false},
    {"OlderBuffer", 7, 0x80, false},
    {"NewerPackets", 16, 0x80, true},
    {"NewerBuffer", 16, 0x80, false},
};
// Those that leave it to the driver.
inline constexpr Chip OtherChips[] = {
    {"OlderByDriver", 18, 0x40, false},
    {"NewerByDriver", 17, 0x80, false},
};
// Puts the chip into the machine; the driver must not be loaded.
void UseChip(const Chip& chip);

// One test for each chip that transforms: TEST_P(Suite, Name), and FOR_EACH_CHIP(Suite) once; FOR_OTHER_CHIPS(Suite)
// adds those that don't.
class ChipTest : public testing::TestWithParam<Chip> {
protected:
    ChipTest() { UseChip(GetParam()); }
    static bool Newer() { return GetParam().index == 16; }
    static bool Packets() { return GetParam().packets || GetParam().queueFlags == 0x40; }
};
#define FOR_CHIPS(prefix, Suite, chips)                               \
    INSTANTIATE_TEST_SUITE_P(prefix, Suite, testing::ValuesIn(chips), \
                             [](const auto& info) { return std::string(info.param.name); })
#define FOR_EACH_CHIP(Suite) FOR_CHIPS(, Suite, TransformingChips)
#define FOR_OTHER_CHIPS(Suite) FOR_CHIPS(Other, Suite, OtherChips)

// All that a program may meet: who transforms, and who draws.
struct Machine {
    Chip chip;
    bool driverTransforms = false, processorDraws = false;
};
inline constexpr Machine Machines[] = {
    {{"Older", 7, 0x40, false}},
    {{"OlderBuffer", 7, 0x80, false}},
    {{"OlderWithoutTransform", 11, 0x40, false}},
    {{"OlderByDriver", 18, 0x40, false}},
    {{"Newer", 16, 0x80, true}},
    {{"NewerBuffer", 16, 0x80, false}},
    {{"NewerWithoutTransform", 16, 0x80, true}, true},
    {{"NewerByDriver", 17, 0x80, false}},
    {{"Processor", 7, 0x40, false}, false, true},
};
// The driver must not be loaded before, and isn't afterwards.
struct MachineInUse {
    explicit MachineInUse(const Machine& machine);
    ~MachineInUse();
    void PrepareWindow() const;  // before each window; the first needs no call

    bool processorDraws;
};
// For a suite with a Machine as its parameter.
#define FOR_EACH_MACHINE(Suite)                                    \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::ValuesIn(Machines), \
                             [](const auto& info) { return std::string(info.param.chip.name); })

// What lies in a colour buffer, as 0x00RRGGBB.
struct Picture {
    int width, height;
    std::vector<uint32_t> pixels;  // the top row first

    // Counted from the lower left corner, as GL does.
    uint32_t At(int x, int y) const { return pixels[size_t((height - 1 - y) * width + x)]; }
    int Count(uint32_t color) const;
    bool operator==(const Picture&) const = default;
};
// The back buffer of the newest window, once the chip has drawn all that was asked for.
Picture DrawnPicture();
// What glReadPixels answers, from the lower left corner: also where the buffer is no surface.
Picture ReadPicture(int width, int height);

// The largest difference of a channel between two colours.
int Distance(uint32_t a, uint32_t b);
// How many pixels of a square differ, where an edge may have moved by a pixel: the other picture has their colour
// nowhere near.
int Difference(const Picture& a, const Picture& b, int x, int y, int size);
