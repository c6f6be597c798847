// The chip's own transform and lighting: from object coordinates to clip coordinates and colours.
#pragma once

#include "card/rasterizer.h"
#include "card/vertex_layout.h"

namespace Card {

struct Light {
    bool directional, spot;
    float position[3];
    float direction[3];  // to a directional light, or from a spot light's target to it
    float ambient[3], specular[3], diffuse[3];
    float attenuation[3];
    float spotExponent, spotCosine;
};

struct Material {
    float diffuse[4], ambient[4], specular[4], emission[4];  // 0 to 255
    float shininess;
};

struct TransformState {
    float matrix[16], modelview[12], normalMatrix[9];
    float scale[3];
    double center[3];        // of the window and its depths
    float userPlanes[3][4];  // in eye coordinates
    int userPlaneCount;
    bool lighting, singleColor, twoSided, frontIsClockwise, localViewer, normalize;
    bool colorIsAmbient, colorIsDiffuse, colorIsSpecular, colorIsEmission;
    int lightCount;
    Light lights[8];
    Material materials[2];  // of triangles that run clockwise on the screen, and of the others
    float modelAmbient[3];
    int fogMode;  // 0 none, 1 exponential, 2 squared exponential, 3 linear
    float fogEnd, fogScale, fogCoefficient;
};

TransformState DecodeTransformState(int chipFamily);

constexpr int PlaneCount = 9;  // six of the view volume, three of the user

struct ClipVertex {
    float position[4];
    float eyeDistance;
    float distances[PlaneCount];  // 0 and above: inside
    float attributes[AttributeCount];
};

struct TransformedVertex : ClipVertex {
    float otherColors[ColorCount];  // with two-sided lighting: of triangles that run clockwise
    uint32_t outside;               // a bit for each plane
};

void Transform(const TransformState& state, const VertexLayout& layout, const uint32_t* words, TransformedVertex* out);
// False for a vertex without a place in the window.
bool Project(const TransformState& state, const ClipVertex& vertex, Vertex* out);
// Positive for a triangle that runs clockwise on the screen, also when parts of it lie behind the eye.
double SignedArea(const TransformState& state, const ClipVertex& a, const ClipVertex& b, const ClipVertex& c);

constexpr int MaxCorners = 16;
// Cuts a polygon to the planes of `outside`; answers the new count, up to MaxCorners.
int ClipPolygon(uint32_t outside, ClipVertex* vertices, int count);
// False when nothing is left of the line.
bool ClipLine(uint32_t outside, ClipVertex* a, ClipVertex* b);

}  // namespace Card
