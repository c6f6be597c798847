// Points, lines and triangles in window coordinates, cut into runs of pixels. Pixel centres lie on whole numbers.
#pragma once

#include "card/fragments.h"

namespace Card {

enum Attribute { Red, Green, Blue, Alpha, SecondaryRed, SecondaryGreen, SecondaryBlue, FogFactor, AttributeCount };

struct Vertex {
    float x, y, z;
    float inverseW;
    float attributes[AttributeCount];  // 0 to 255
};

// Twice the area, positive for a triangle that runs clockwise on the screen.
float SignedArea(const Vertex& a, const Vertex& b, const Vertex& c);

// Coordinates that are no numbers, or lie beyond every surface, draw nothing.
void DrawTriangle(Drawing& drawing, const Vertex& a, const Vertex& b, const Vertex& c);
void DrawLine(Drawing& drawing, const Vertex& a, const Vertex& b);
void DrawPoint(Drawing& drawing, const Vertex& vertex, float size);

}  // namespace Card
