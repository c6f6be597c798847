// Where the words of a vertex stand.
#pragma once

#include <cstdint>

namespace Card {

// What a slot holds depends on who transforms: the normal belongs to object coordinates, 1 / w to window coordinates.
enum Slot { SlotX, SlotY, SlotZ, SlotInverseW, SlotNormal = 3, SlotColor = 6, SlotSecondary = 7, SlotCount = 24 };

struct VertexLayout {
    uint32_t words;            // of one vertex
    int8_t wordOf[SlotCount];  // -1 for a slot without a word
    bool objectSpace;
    bool hasCoordinates;
    int8_t coordinateWords[4][4];  // s, t, r and q of each texture unit, or -1

    bool Has(int slot) const { return wordOf[slot] >= 0; }
    uint32_t Word(const uint32_t* vertex, int slot, uint32_t missing = 0) const {
        return Has(slot) ? vertex[wordOf[slot]] : missing;
    }
    // s, t, r and q of four units; what is missing is 0, 0, 0, 1.
    void ReadCoordinates(const uint32_t* vertex, float* out) const;
    float Float(const uint32_t* vertex, int slot, float missing = 0) const;
};

// Reads the format registers; false, with the fault reported, when they contradict each other.
bool DecodeVertexLayout(int chipFamily, VertexLayout* layout);

}  // namespace Card
