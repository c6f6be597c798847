#include "card/vertex_layout.h"

#include <algorithm>
#include <bit>
#include <string>

#include "card/machine.h"
#include "device/registers.h"

namespace Card {

float VertexLayout::Float(const uint32_t* vertex, int slot, float missing) const {
    return Has(slot) ? std::bit_cast<float>(vertex[wordOf[slot]]) : missing;
}

void VertexLayout::ReadCoordinates(const uint32_t* vertex, float* out) const {
    if (!hasCoordinates) {
        return;
    }
    for (int i = 0; i < 16; ++i) {
        const int8_t word = coordinateWords[i / 4][i % 4];
        out[i] = word >= 0 ? std::bit_cast<float>(vertex[word]) : i % 4 == 3 ? 1.0f : 0.0f;
    }
}

namespace {

// Window vertices have room for all four coordinates of a unit; on family 1024 for s and t of two units.
void FindWindowCoordinates(int chipFamily, VertexLayout* layout) {
    const int step = chipFamily == 2048 ? 4 : 2;
    for (int unit = 0; unit < (chipFamily == 2048 ? 4 : 2); ++unit) {
        for (int c = 0; c < step; ++c) {
            layout->coordinateWords[unit][c] = layout->wordOf[8 + step * unit + c];
        }
    }
}

// Object vertices carry s and t, and the third coordinate of the first two units in place of the third unit.
void FindObjectCoordinates(int chipFamily, VertexLayout* layout) {
    constexpr int FirstSlots[2][3] = {{8, 10, -1}, {8, 12, 16}};
    const uint32_t flags = RegisterWord(REG_VTX_TEXDIM);
    // Clip planes set the flag of the first unit too.
    const bool clips = Bit(RegisterWord(REG_ENABLE0), 23);
    bool thirdTaken = false;
    for (int unit = 0; unit < 2 && chipFamily == 2048; ++unit) {
        const uint32_t flag = 0x40400000u >> 2 * unit;
        if ((flags & flag) == flag && !(clips && !unit)) {
            const bool projective = Bit(RegisterWord(REG_TEX_UNIT + static_cast<uint32_t>(unit) * TexUnitBlock), 15);
            layout->coordinateWords[unit][projective ? 3 : 2] = layout->wordOf[16 + unit];
            thirdTaken = true;
        }
    }
    for (int unit = 0; unit < 3; ++unit) {
        const int first = FirstSlots[chipFamily == 2048][unit];
        if (first >= 0 && !(unit == 2 && thirdTaken)) {
            layout->coordinateWords[unit][0] = layout->wordOf[first];
            layout->coordinateWords[unit][1] = layout->wordOf[first + 1];
        }
    }
}

// What a vertex needs in the state that it is drawn in.
const char* MissingWord(int chipFamily, const VertexLayout& layout) {
    auto hasAll = [&](int first, int count) {
        return std::all_of(layout.wordOf + first, layout.wordOf + first + count, [](int8_t word) { return word >= 0; });
    };
    const bool lit = layout.objectSpace && RegisterWord(REG_LIGHT_CTL0) & LIGHT_CTL0_LIGHTING;
    const uint32_t enable0 = RegisterWord(REG_ENABLE0);
    const bool fogByVertex = Bit(enable0, 3) && Bits(RegisterWord(REG_FOG), 24, 3) == 4;
    const bool takesColor = lit && RegisterWord(REG_LIGHT_CTL0) & LIGHT_CTL0_VERTEX_COLOR;
    const bool takesSecond = !lit && (chipFamily == 2048 ? enable0 & ENABLE0_SECONDARY_COLOR
                                                         : RegisterWord(REG_ENABLE1) & ENABLE1_SECONDARY_COLOR);
    return !hasAll(SlotX, 3)                                                                ? "place"
           : lit && !hasAll(SlotNormal, 3)                                                  ? "normal"
           : takesColor && !layout.Has(SlotColor)                                           ? "colour for its material"
           : !layout.Has(SlotColor) && !layout.Has(SlotSecondary) && !hasAll(SlotNormal, 3) ? "colour"
           : !layout.objectSpace && fogByVertex && !layout.Has(SlotSecondary)               ? "fog factor"
           : takesSecond && !layout.Has(SlotSecondary)                                      ? "second colour"
                                                                                            : nullptr;
}

// What the registers say twice, for all vertices and for those that family 2048 gets, has to agree.
const char* Contradiction(int chipFamily, const VertexLayout& layout) {
    const uint32_t flags = RegisterWord(REG_VTX_TEXDIM), setup = RegisterWord(REG_PRIM_SETUP);
    const uint32_t enable0 = RegisterWord(REG_ENABLE0), enable1 = RegisterWord(REG_ENABLE1);
    const uint32_t light = RegisterWord(REG_LIGHT_CTL0), units = Bit(enable0, 10) ? Bits(enable0, 12, 3) : 0;
    const bool object = layout.objectSpace, newer = chipFamily == 2048, fog = enable0 & ENABLE0_FOG;
    const bool fogByVertex = fog && Bits(RegisterWord(REG_FOG), 24, 3) == 4;
    const struct {
        const char* what;
        bool one, other;
    } pairs[] = {
        {"normals", Bit(flags, 0), object && layout.Has(SlotNormal + 1)},
        {"fog", fogByVertex, fog && enable1 & ENABLE1_VERTEX_FOG},
        {"the chip's fog", object && fogByVertex, object && fog && light & LIGHT_CTL0_FOG},
        {"lighting", object && Bit(RegisterWord(REG_TNL_CTL0), 2), object && light & LIGHT_CTL0_LIGHTING},
        {"culling", object && enable0 & ENABLE0_CULL,
         object && !(RegisterWord(REG_TNL_CTL1) & TNL_CTL1_KEEP_ALL_FACES)},
        {"who transforms", newer && Bit(setup, 10), newer && !object},
    };
    for (const auto& pair : pairs) {
        if (pair.one != pair.other) {
            return pair.what;
        }
    }
    bool anyThird = false;
    for (int unit = 0; unit < 4 && newer; ++unit) {
        const int8_t* words = layout.coordinateWords[unit];
        const uint32_t flag = 0x40400000u >> 2 * unit;
        const bool third = words[2] >= 0 || words[3] >= 0, clips = enable0 & ENABLE0_CLIP_PLANES && unit == 0;
        if (!clips && ((flags & flag) == flag) != third) {
            return "a third coordinate";
        }
        anyThird |= third;
    }
    const uint32_t kind = Bits(setup, 2, 2), mode = Bits(RegisterWord(REG_BUFCTL), 17, 2);
    if (newer && kind < 2 && mode && mode != 3 && mode != kind + 1) {
        return "the polygon mode";
    }
    const bool round = newer && kind == 0 && enable1 & ENABLE1_ROUND_POINTS && !anyThird;
    return round && units < 4 && !layout.Has(8 + 4 * static_cast<int>(units)) ? "round points" : nullptr;
}

}  // namespace

bool DecodeVertexLayout(int chipFamily, VertexLayout* layout) {
    const uint32_t present = RegisterWord(REG_VTX_WORDMASK);
    const uint32_t high = chipFamily == 2048 ? RegisterWord(REG_VTX_HIGHSLOT) : 0;
    std::fill_n(layout->wordOf, SlotCount, int8_t{-1});
    layout->words = Bits(RegisterWord(REG_VTX_SIZE), 20, 6);
    layout->objectSpace = Bit(RegisterWord(REG_PRIM_SETUP), 13);
    if (!layout->words || layout->words > 32 || present != ~0u >> (32 - layout->words)) {
        Fault("vertices of " + std::to_string(layout->words) + " words, of which " + Hex(present) + " are present");
        return false;
    }
    for (uint32_t word = 0; word < layout->words; ++word) {
        const uint32_t nibbles = RegisterWord(REG_VTX_SLOTS0 + word / 8 * 4);
        const uint32_t slot = (nibbles >> (word % 8 * 4) & 0xF) + (high >> word & 1) * 16;
        if (slot >= SlotCount || layout->wordOf[slot] >= 0) {
            Fault("word " + std::to_string(word) + " of the vertices goes to slot " + std::to_string(slot) +
                  ", which has one already or does not exist");
            return false;
        }
        layout->wordOf[slot] = static_cast<int8_t>(word);
    }
    std::fill_n(&layout->coordinateWords[0][0], 16, int8_t{-1});
    layout->objectSpace ? FindObjectCoordinates(chipFamily, layout) : FindWindowCoordinates(chipFamily, layout);
    layout->hasCoordinates =
        std::any_of(layout->wordOf + 8, layout->wordOf + SlotCount, [](int8_t w) { return w >= 0; });
    if (const char* missing = MissingWord(chipFamily, *layout)) {
        Fault(std::string("vertices without a ") + missing);
        return false;
    }
    if (const char* what = Contradiction(chipFamily, *layout)) {
        Fault(std::string("vertices and registers disagree about ") + what);
        return false;
    }
    return true;
}

}  // namespace Card
