// What generated code reads and writes of a context: everything stands four times, once for each vertex of a group.
#pragma once

#include "geometry/state.h"

// A value for each of four vertices.
struct alignas(16) Lanes {
    float v[4];
};
constexpr Lanes Splat(float value) {
    return {value, value, value, value};
}
// Four times the same bits.
constexpr Lanes SplatBits(uint32_t bits) {
    return Splat(__builtin_bit_cast(float, bits));
}

// All words named ...On and all masks are tested as bits: 0 is off.

// A light that is on. Colours are in colour-buffer units.
struct TnlLight {
    uint32_t followsVertexOn;  // its direction or strength is another one at each vertex
    uint32_t spotOn;
    uint32_t distantOn;
    Lanes position[3];  // in eye coordinates, as are all vectors
    Lanes spotDirection[3], spotExponent, cosCutoff;
    Lanes attenuation[3];               // constant, linear, quadratic
    Lanes direction[3], halfVector[3];  // precomputed, for distant lights and viewers
    Lanes ambient[3], diffuse[3], specular[3];
};

// The material of one side.
struct TnlMaterial {
    Lanes ambient[3], diffuse[3], specular[3];  // from 0 to 1
    Lanes emission[3];                          // these are in colour-buffer units
    Lanes sceneColor[3], alpha;
    Lanes shininess, threshold;  // below this cosine there is no highlight
    uint32_t tracked;  // MaterialComponent bits: what follows the colour of each vertex, in generic[GenericColor]
};

// One of the texture coordinates s, t, r, q.
struct TnlCoordinate {
    const Lanes* source;  // what it is generated from, in the group's values; null: the vertex brings it
    uint32_t planeOn;     // it is the four values from there on, times the plane
    Lanes plane[4];
};

struct TnlTextureUnit {
    uint32_t workOn;    // off: the vertices keep their coordinates
    uint32_t matrixOn;  // it isn't the identity
    TnlCoordinate coordinates[4];
    Lanes matrix[4][4];  // [row][column], as everywhere here
};

// Taken up from the state before a run, as far as that has changed.
struct TnlConstantPool {
    // ---- The run ----
    Vertex* first;
    int32_t left;          // vertices to do; may be below 0 after the last group
    uint32_t needs;        // vertex flags: the derived data to compute
    uint32_t allOutcodes;  // that any vertex has

    // ---- Places ----
    Lanes combined[4][4], modelView[4][4];
    Lanes windowScale[3], windowCenter[3];
    uint32_t clipPlanesOn;  // a bit for each
    Lanes clipPlanes[MaxClipPlanes][4];

    // ---- Normals ----
    Lanes normalMatrix[3][3];  // with the factor of GL_RESCALE_NORMAL
    uint32_t normalizeOn;

    // ---- Lighting ----
    uint32_t lightCount, localViewerOn, separateSpecularOn;
    Lanes modelAmbient[3];
    TnlMaterial materials[2];  // front, back; what is tracked changes with each group
    TnlLight lights[MaxLights];

    // ---- Fog and texture coordinates ----
    uint32_t fogCoordOn;                 // the vertices bring their distance
    uint32_t fogLinearOn, fogSquaredOn;  // neither: GL_EXP
    Lanes fogDensity, fogEnd, fogScale;
    uint32_t objectOn, reflectionOn;  // some coordinate is generated from the place, or what the surface reflects
    TnlTextureUnit units[MaxTextureUnits];

    // ---- The group at work ----
    Lanes outcodes, kept[2];  // the first is 0 between groups
    Lanes object[4], eye[4], normal[3];
    Lanes reflection[3], sphere[2];             // of the way from the eye, and where a sphere map shows it
    Lanes toViewer[3];                          // computed with localViewerOn alone
    Lanes toLight[3], halfVector[3], strength;  // of the light at work
    Lanes color[2][3], highlight[2][3];         // so far, of both sides
};
