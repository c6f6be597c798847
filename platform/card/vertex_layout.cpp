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

bool DecodeVertexLayout(int chipFamily, VertexLayout* layout) {
    const uint32_t present = RegisterWord(REG_VTX_WORDMASK);
    const uint32_t high = chipFamily == 2048 ? RegisterWord(REG_VTX_HIGHSLOT) : 0;
    std::fill_n(layout->wordOf, SlotCount, int8_t{-1});
    layout->words = RegisterWord(REG_VTX_SIZE) >> 20 & 0x3F;
    layout->objectSpace = RegisterWord(REG_PRIM_SETUP) >> 13 & 1;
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
    return true;
}

}  // namespace Card
