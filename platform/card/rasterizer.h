// Points, lines and triangles in window coordinates, cut into runs of pixels. Pixel centres lie on whole numbers.
#pragma once

#include "card/fragments.h"

namespace Card {

// What changes over a primitive: the bytes of the two colour words in their order, then s, t, r and q of each unit.
enum Attribute {
    Blue,
    Green,
    Red,
    Alpha,
    SecondaryBlue,
    SecondaryGreen,
    SecondaryRed,
    FogFactor,
    ColorCount,
    Coordinates = ColorCount,
    AttributeCount = Coordinates + 4 * TextureUnits,
};

struct Vertex {
    float x, y, z;
    float inverseW;
    float attributes[AttributeCount];  // colours from 0 to 255
};

inline void TakeColorWord(uint32_t word, float* attributes) {
    for (int i = 0; i < 4; ++i) {
        attributes[i] = static_cast<float>(word >> 8 * i & 0xFF);
    }
}

// Twice the area, positive for a triangle that runs clockwise on the screen.
float SignedArea(const Vertex& a, const Vertex& b, const Vertex& c);

// Coordinates that are no numbers, or lie beyond every surface, draw nothing.
void DrawTriangle(Drawing& drawing, const Vertex& a, const Vertex& b, const Vertex& c);
void DrawLine(Drawing& drawing, const Vertex& a, const Vertex& b);
void DrawPoint(Drawing& drawing, const Vertex& vertex, float size);

}  // namespace Card
