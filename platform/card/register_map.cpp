#include "card/register_map.h"

#include <array>

namespace Card {

namespace {

enum Families : uint8_t { Family1024 = 1, Family2048 = 2, Both = 3 };

struct Row {
    uint32_t first, last;
    Families families;
};
constexpr Row Rows[] = {
    // Buffers and vertices
    {0x8A84, 0x8A88, Both},
    {0x8A8C, 0x8A8C, Family2048},
    {0x8A90, 0x8A9C, Both},
    {0x8AA4, 0x8AA4, Both},
    {0x8AA8, 0x8AA8, Family2048},
    {0x8AAC, 0x8AC0, Both},
    {0x8AC8, 0x8AD0, Both},
    {0x8AD4, 0x8AD8, Family2048},
    {0x8ADC, 0x8AF4, Both},
    // Fragments
    {0x8B00, 0x8B48, Both},
    {0x8B50, 0x8B54, Both},
    {0x8B5C, 0x8B68, Both},
    {0x8B90, 0x8B98, Both},
    {0x8B9C, 0x8B9C, Family2048},
    // Texture units and stages
    {0x8BA0, 0x8D1C, Both},
    {0x8D30, 0x8D50, Both},
    {0x8D5C, 0x8D5C, Family1024},
    {0x8D60, 0x8D64, Both},
    {0x8D68, 0x8D80, Family2048},
    {0x8D90, 0x8E2C, Family2048},
    {0x8E90, 0x8E90, Family2048},
    {0x8EA0, 0x8EA0, Family2048},
    {0x8EC0, 0x8EC0, Family2048},
    {0x8ED0, 0x8ED0, Family2048},
    {0x8EE0, 0x8EE0, Family2048},
    {0x8EF0, 0x8EF0, Family2048},
    // Transform and lighting
    {0x9400, 0x941C, Both},
    {0x95A0, 0x9630, Both},
    {0x9900, 0x9930, Family2048},
    {0x9940, 0x994C, Family2048},
    {0x9A00, 0x9A04, Both},
    {0x9A10, 0x9AAC, Both},
    {0x9B00, 0x9DFC, Both},
    {0x9E00, 0x9EFC, Family1024},
};

constexpr uint32_t End = 0x9F00;

constexpr auto FamiliesOfRegister = [] {
    std::array<uint8_t, End / 4> families{};
    for (const Row& row : Rows) {
        for (uint32_t address = row.first; address <= row.last; address += 4) {
            families[address / 4] = row.families;
        }
    }
    return families;
}();

}  // namespace

bool RegisterExists(int chipFamily, uint32_t address) {
    if (address >= End || address % 4) {
        return false;
    }
    switch (chipFamily) {
        case 1024: return FamiliesOfRegister[address / 4] & Family1024;
        case 2048: return FamiliesOfRegister[address / 4] & Family2048;
        default: return address >= Rows[0].first;
    }
}

}  // namespace Card
