/*
 * Carries vertices from object space to window places: matrices, lighting, fog, clipping and the
 * division by w. DecodeTransformState gathers the registers into a TransformState, which the other
 * functions only read. Transform produces a clip-space position, colours and a signed distance to
 * each clip plane, with a bit for each plane that the vertex is outside of. ClipPolygon and
 * ClipLine take such bits to skip planes that need no cut, and make new vertices by mixing old
 * ones. Project comes last, since it needs a positive w.
 */
#include "card/transform.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "card/machine.h"
#include "device/registers.h"

namespace Card {

namespace {

// The length of the array decides how many registers are read, and step is the distance in bytes
// between them, for values that are interleaved with others.
template <size_t N> void ReadFloats(uint32_t address, float (&out)[N], uint32_t step = 4) {
    for (uint32_t i = 0; i < N; ++i) {
        out[i] = RegisterFloat(address + step * i);
    }
}

Material ReadMaterial(uint32_t address) {
    Material material;
    const auto read = [&](uint32_t offset, float(&color)[4]) {
        ReadFloats(address + offset, color);
        // The fourth word is an integer with alpha in its low byte, so this has to replace the
        // float that ReadFloats has just put there.
        color[3] = static_cast<float>(RegisterWord(address + offset + 12) & 0xFF);
    };
    read(0x00, material.diffuse);
    read(0x10, material.ambient);
    read(0x20, material.specular);
    read(0x30, material.emission);
    material.shininess = RegisterFloat(address + 0x40);
    return material;
}

// A light block of family 1024 keeps the three words of a vector 8 bytes apart, one of family 2048 close together.
Light ReadLight(int chipFamily, int index) {
    const bool newer = chipFamily == 2048;
    const uint32_t base = REG_LIGHT + static_cast<uint32_t>(index) * (newer ? 0x60 : 0x80);
    // The position and direction come first, three words each: 2 x 3 x 4 = 0x18 bytes, or 2 x 3 x
    // 8 = 0x30 with the wider step. The colours behind them are packed closely in both families.
    const uint32_t step = newer ? 4 : 8, vectors = newer ? 0x18 : 0x30;
    const uint32_t kinds = RegisterWord(REG_LIGHT_CTL1);
    Light light;
    // Each light has two bits, counted from the top: light 0 has 31 and 30, light 7 has 17 and 16.
    // A directional light is not a spot, whatever its second bit says.
    light.directional = Bit(kinds, 31 - 2 * index);
    light.spot = Bit(kinds, 30 - 2 * index) && !light.directional;
    ReadFloats(base, light.position, step);
    ReadFloats(base + 3 * step, light.direction, step);
    ReadFloats(base + vectors, light.ambient);
    ReadFloats(base + vectors + 0x0C, light.specular);
    ReadFloats(base + vectors + 0x18, light.diffuse);
    ReadFloats(base + vectors + 0x28, light.attenuation);
    light.spotExponent = RegisterFloat(base + vectors + 0x34);
    light.spotCosine = RegisterFloat(base + vectors + 0x38);
    return light;
}

// Expects a state filled with zeros, because lightCount is counted up from what it holds.
void DecodeLighting(int chipFamily, TransformState& state) {
    const uint32_t control = RegisterWord(REG_TNL_CTL0), light = RegisterWord(REG_LIGHT_CTL0);
    state.lighting = Bit(control, 2) && Bit(light, 10);
    state.singleColor = Bit(control, 1);
    const bool triangles = Bits(RegisterWord(REG_PRIM_SETUP), 2, 2) == 2;
    state.twoSided = Bit(control, 3) && triangles;  // points and lines have only a front
    state.frontIsClockwise = !Bit(control, 4);
    state.localViewer = Bit(light, 12);
    state.normalize = Bit(light, 13);
    const bool colorMaterial = Bit(light, 14);
    // The bits below work the other way round: a set bit keeps the material's own colour, a clear
    // one takes the vertex colour.
    state.colorIsAmbient = colorMaterial && !Bit(light, 25);
    state.colorIsDiffuse = colorMaterial && !Bit(light, 31);
    state.colorIsSpecular = colorMaterial && !Bit(light, 29);
    state.colorIsEmission = colorMaterial && !Bit(light, 27);
    for (int i = 0; i < 8 && state.lighting; ++i) {
        if (Bit(light, i)) {
            // Enabled lights are packed together but read by their own number: with lights 0 and 5
            // on, they land in entries 0 and 1.
            state.lights[state.lightCount++] = ReadLight(chipFamily, i);
        }
    }
    state.materials[0] = ReadMaterial(REG_MATERIAL_A);
    state.materials[1] = ReadMaterial(REG_MATERIAL_B);
    ReadFloats(REG_LIGHT_MODEL_AMBIENT, state.modelAmbient);
    state.fogMode = Bit(light, 17) ? static_cast<int>(Bits(light, 18, 2)) : 0;
    state.fogEnd = RegisterFloat(REG_TNL_FOG);
    state.fogScale = RegisterFloat(REG_TNL_FOG + 4);
    state.fogCoefficient = RegisterFloat(REG_TNL_FOG + 8);
}

using Vector = float[3];

float Dot(const Vector& a, const Vector& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

// A vector without length stays as it is.
float Normalize(Vector& vector) {
    const float length = std::sqrt(Dot(vector, vector));
    if (length > 0) {
        for (float& part : vector) {
            part /= length;
        }
    }
    // This is the length from before the division, which LightVertex uses as the distance to the
    // light.
    return length;
}

// What a lit vertex reaches the eye with: its colour without and with the highlight, from 0 to 255.
struct Lit {
    float color[4], highlight[3];
};

// Adds up emission, ambient light and the share of each light for one side of a surface, in eye
// space. The material comes by value because vertex colours may replace parts of it. The sums
// aren't limited here; Store does that.
Lit LightVertex(const TransformState& state, Material material, const float* vertexColor, const Vector& eye,
                const Vector& normal) {
    const auto take = [&](bool fromVertex, float(&color)[4]) {
        if (fromVertex) {
            std::copy_n(vertexColor, 4, color);
        }
    };
    take(state.colorIsAmbient, material.ambient);
    take(state.colorIsDiffuse, material.diffuse);
    take(state.colorIsSpecular, material.specular);
    take(state.colorIsEmission, material.emission);

    Lit lit{};
    // Lights don't touch alpha. It is that of the diffuse colour, taken after the vertex colour
    // may have replaced it.
    lit.color[3] = material.diffuse[3];
    for (int c = 0; c < 3; ++c) {
        lit.color[c] = material.emission[c] + material.ambient[c] * state.modelAmbient[c];
    }
    // Without a local viewer every vertex is seen along the same axis, which saves finding the
    // direction for each.
    Vector toEye = {0, 0, 1};
    if (state.localViewer) {
        std::transform(eye, eye + 3, toEye, std::negate<float>());
        Normalize(toEye);
    }
    for (int i = 0; i < state.lightCount; ++i) {
        const Light& light = state.lights[i];
        Vector toLight;
        float strength = 1;
        if (light.directional) {
            std::copy_n(light.direction, 3, toLight);
        } else {
            std::transform(light.position, light.position + 3, eye, toLight, std::minus<float>());
            const float distance = Normalize(toLight);
            // Constant, linear and quadratic parts: with 1, 0 and 0.25 a distance of 2 gives 1 /
            // (1 + 2 x 0.5) = 0.5.
            strength = 1 / (light.attenuation[0] + distance * (light.attenuation[1] + distance * light.attenuation[2]));
        }
        if (light.spot) {
            const float cosine = Dot(toLight, light.direction);
            // The direction of a spot points back against its beam, so the cosine is positive
            // inside the cone. The test against 0 also keeps a negative base away from pow, which
            // would give NaN for a fractional exponent.
            strength = cosine >= light.spotCosine && cosine > 0 ? strength * std::pow(cosine, light.spotExponent) : 0;
        }
        const float facing = std::max(Dot(normal, toLight), 0.0f);
        float highlight = 0;
        // A surface turned away from the light gets no highlight, even if the half vector would
        // give one.
        if (facing > 0) {
            Vector half;
            std::transform(toLight, toLight + 3, toEye, half, std::plus<float>());
            Normalize(half);
            const float cosine = Dot(normal, half);
            // A cosine of 0 with a negative exponent gives infinity, and infinity times a black
            // light colour would be NaN; the limit keeps the product at 0.
            highlight = cosine >= 0 ? std::min(std::pow(cosine, material.shininess), 1e20f) : 0;
        }
        for (int c = 0; c < 3; ++c) {
            // The ambient part fades with distance and cone like the others, but doesn't depend on
            // how the surface faces the light.
            lit.color[c] +=
                strength * (light.ambient[c] * material.ambient[c] + facing * light.diffuse[c] * material.diffuse[c]);
            lit.highlight[c] += strength * highlight * light.specular[c] * material.specular[c];
        }
    }
    return lit;
}

// NaN becomes 0.
float ClampColor(float value) {
    return value > 0 ? std::min(value, 255.0f) : 0;
}

// Writes a lit colour into the attributes, where red, green and blue stand at falling indices.
// With a single colour the highlight is added before the limit, so 200 + 100 ends at 255. The fog
// factor isn't touched, so the caller has to provide it.
void Store(const TransformState& state, const Lit& lit, float* attributes) {
    for (int c = 0; c < 3; ++c) {
        attributes[Red - c] = ClampColor(lit.color[c] + (state.singleColor ? lit.highlight[c] : 0));
        attributes[SecondaryRed - c] = state.singleColor ? 0 : ClampColor(lit.highlight[c]);
    }
    attributes[Alpha] = ClampColor(lit.color[3]);
}

// The exponential modes fade with distance when the coefficient is negative. The linear one with
// an end of 100 and a scale of 0.02 gives 0.5 at distance 75, stored as 127.5. In other modes the
// factor stays 1, stored as 255.
float FogOf(const TransformState& state, float distance) {
    float factor = 1;
    switch (state.fogMode) {
        case 1: factor = std::exp2(state.fogCoefficient * distance); break;
        case 2: factor = std::exp2(state.fogCoefficient * distance * distance); break;
        case 3: factor = (state.fogEnd - distance) * state.fogScale; break;
    }
    return ClampColor(factor * 255);
}

// The registers have some axes from 0 to w. Here all run from -w to w.
void TakeAxisFromZero(TransformState& state, uint32_t axis, float offset) {
    state.scale[axis] /= 2;
    state.center[axis] = offset + state.scale[axis];
    for (uint32_t column = 0; column < 4; ++column) {
        float* const elements = state.matrix + 4 * column;
        elements[axis] = 2 * elements[axis] - elements[3];
    }
}

// Even planes are the lower sides and odd ones the upper sides of x, y and z. A distance of 0 or
// more is inside.
void FindDistances(ClipVertex& vertex) {
    const float w = vertex.position[3];
    for (int axis = 0; axis < 3; ++axis) {
        vertex.distances[2 * axis] = vertex.position[axis] + w;
        vertex.distances[2 * axis + 1] = w - vertex.position[axis];
    }
}

// The result is built in a local first, since out may be one of the two sources, as in ClipLine.
void Mix(const ClipVertex& a, const ClipVertex& b, float t, ClipVertex* out) {
    const auto mix = [t](float from, float to) { return from + (to - from) * t; };
    ClipVertex result;
    std::transform(a.position, a.position + 4, b.position, result.position, mix);
    std::transform(a.distances, a.distances + PlaneCount, b.distances, result.distances, mix);
    std::transform(a.attributes, a.attributes + AttributeCount, b.attributes, result.attributes, mix);
    result.eyeDistance = mix(a.eyeDistance, b.eyeDistance);
    // The distances to the six view planes are found again from the mixed position, so that both
    // agree after rounding. Those of the user planes stay as mixed.
    FindDistances(result);
    *out = result;
}

// Places have 11 bits behind the point before they are rounded to the grid.
constexpr double PlaceStep = 1.0 / 2048;
// The sum is made in double, so the float's rounding comes after the grid's: 100.3 becomes 205414
// steps, which is 100.2998.
float PlaceInWindow(float value, double center) {
    return static_cast<float>(std::nearbyint((value + center) / PlaceStep) * PlaceStep);
}

}  // namespace

// The matrix has to be read before the viewport, because TakeAxisFromZero rewrites its rows.
TransformState DecodeTransformState(int chipFamily) {
    TransformState state{};
    ReadFloats(REG_MATRIX, state.matrix);
    ReadFloats(REG_MODELVIEW, state.modelview);
    ReadFloats(REG_NORMAL_MATRIX, state.normalMatrix);
    // Scale and offset of each axis take turns, so the scales lie 8 bytes apart and the offsets 4
    // bytes behind them.
    ReadFloats(REG_VIEWPORT, state.scale, 8);
    for (uint32_t axis = 0; axis < 3; ++axis) {
        const float offset = RegisterFloat(REG_VIEWPORT + 4 + 8 * axis);
        // These two axes already run from -w to w, and their offset carries a large bias that is
        // taken off in double. Floats near 196608 lie 1/64 apart and near 786432 1/16, too coarse
        // for a step of 1/2048, so y gets that step here.
        if (chipFamily == 2048 && axis < 2) {
            // Rows begin a step higher than at a whole number, for which the biased offset has no room.
            state.center[axis] =
                double{offset} - (Bit(RegisterWord(REG_PRIM_SETUP), 11) ? 196608 : 786432) - axis * PlaceStep;
        } else {
            TakeAxisFromZero(state, axis, offset);
        }
    }
    if (chipFamily == 2048 && Bit(RegisterWord(REG_ENABLE0), 23)) {
        state.userPlaneCount = 3;
        for (uint32_t i = 0; i < 3; ++i) {
            // The registers hold the first parts of the three planes together, then the second
            // parts: plane 1 is at offsets 4, 16, 28 and 40.
            ReadFloats(REG_CLIP_PLANES + 4 * i, state.userPlanes[i], 12);
        }
    }
    DecodeLighting(chipFamily, state);
    return state;
}

// Fills a vertex for clipping and for both faces of a triangle. With two-sided lighting the
// attributes hold the counterclockwise side's colours and otherColors the clockwise side's;
// otherwise both are the same.
void Transform(const TransformState& state, const VertexLayout& layout, const uint32_t* words, TransformedVertex* out) {
    const float object[4] = {layout.Float(words, SlotX), layout.Float(words, SlotY), layout.Float(words, SlotZ), 1};
    Vector eye{};
    std::fill_n(out->position, 4, 0.0f);
    for (int c = 0; c < 4; ++c) {
        for (int r = 0; r < 4; ++r) {
            out->position[r] += state.matrix[4 * c + r] * object[c];
        }
        for (int r = 0; r < 3; ++r) {
            eye[r] += state.modelview[3 * c + r] * object[c];
        }
    }
    // The eye looks along negative z, so what lies in front gets a positive distance.
    out->eyeDistance = -eye[2];

    FindDistances(*out);
    // Planes that aren't in use get a distance of 0, which counts as inside.
    for (int i = 0; i < 3; ++i) {
        out->distances[6 + i] =
            i < state.userPlaneCount
                ? Dot(eye, {state.userPlanes[i][0], state.userPlanes[i][1], state.userPlanes[i][2]}) +
                      state.userPlanes[i][3]
                : 0;
    }
    out->outside = 0;
    for (int i = 0; i < PlaneCount; ++i) {
        // The negated test puts NaN outside as well.
        out->outside |= !(out->distances[i] >= 0) ? 1u << i : 0;
    }

    TakeColorWord(layout.Word(words, SlotColor, ~0u), out->attributes);
    TakeColorWord(layout.Word(words, SlotSecondary), out->attributes + SecondaryBlue);
    layout.ReadCoordinates(words, out->attributes + Coordinates);
    out->attributes[FogFactor] = FogOf(state, std::fabs(out->eyeDistance));
    if (!state.lighting) {
        std::copy_n(out->attributes, static_cast<int>(ColorCount), out->otherColors);
        return;
    }

    Vector normal{};
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) {
            normal[j] += layout.Float(words, SlotNormal + i) * state.normalMatrix[3 * i + j];
        }
    }
    if (state.normalize) {
        Normalize(normal);
    }
    // Kept apart because Store overwrites the attributes, while the second side still needs the
    // original colour.
    const float vertexColor[] = {out->attributes[Red], out->attributes[Green], out->attributes[Blue],
                                 out->attributes[Alpha]};
    // Store leaves the fog factor out, so the second side of two-sided lighting gets it here.
    out->otherColors[FogFactor] = out->attributes[FogFactor];
    if (!state.twoSided) {
        const Material& front = state.materials[state.frontIsClockwise ? 0 : 1];
        Store(state, LightVertex(state, front, vertexColor, eye, normal), out->attributes);
        std::copy_n(out->attributes, static_cast<int>(ColorCount), out->otherColors);
        return;
    }
    // The normal belongs to the front, so the back is lit with the reversed one. If the front is
    // clockwise, that is the counterclockwise side with material 1.
    const Vector reversed = {-normal[0], -normal[1], -normal[2]};
    Store(state, LightVertex(state, state.materials[1], vertexColor, eye, state.frontIsClockwise ? reversed : normal),
          out->attributes);
    Store(state, LightVertex(state, state.materials[0], vertexColor, eye, state.frontIsClockwise ? normal : reversed),
          out->otherColors);
}

bool Project(const TransformState& state, const ClipVertex& vertex, Vertex* out) {
    const float w = vertex.position[3];
    if (!(w > 0)) {
        return false;
    }
    const float inverse = 1 / w;
    const auto scaled = [&](int axis) { return vertex.position[axis] * inverse * state.scale[axis]; };
    out->x = PlaceInWindow(scaled(0), state.center[0]);
    out->y = PlaceInWindow(scaled(1), state.center[1]);
    out->z = scaled(2) + static_cast<float>(state.center[2]);
    out->inverseW = inverse;
    float* const place[] = {&out->x, &out->y, &out->z};
    for (int axis = 0; axis < 3; ++axis) {  // rounding in the clipper leads out of the viewport
        // A flipped axis has a negative scale, and clamp needs its lower limit first.
        const double center = state.center[axis], reach = std::fabs(state.scale[axis]);
        *place[axis] = static_cast<float>(std::clamp<double>(*place[axis], center - reach, center + reach));
    }
    std::copy_n(vertex.attributes, static_cast<int>(AttributeCount), out->attributes);
    return true;
}

// The determinant of x, y and w gives the winding without a division, so corners with w of 0 or
// less do no harm. (0, 0), (1, 0) and (0, 1) with w = 1 give 1, or -1 when the viewport mirrors
// one axis. A triangle without area gives 0.
double SignedArea(const TransformState& state, const ClipVertex& a, const ClipVertex& b, const ClipVertex& c) {
    const double ax = a.position[0], ay = a.position[1], aw = a.position[3];
    const double bx = b.position[0], by = b.position[1], bw = b.position[3];
    const double cx = c.position[0], cy = c.position[1], cw = c.position[3];
    const double area = ax * (by * cw - cy * bw) - ay * (bx * cw - cx * bw) + aw * (bx * cy - cx * by);
    return state.scale[0] * state.scale[1] < 0 ? -area : area;
}

// Cuts a convex polygon plane by plane, in place, and returns the new number of corners, 0 if
// nothing is left. The array needs room for MaxCorners, and outside must join the bits of all
// corners, as a plane without its bit is skipped.
int ClipPolygon(uint32_t outside, ClipVertex* vertices, int count) {
    ClipVertex result[MaxCorners];
    for (int plane = 0; plane < PlaneCount && count; ++plane) {
        if (!(outside >> plane & 1)) {
            continue;
        }
        int kept = 0;
        // Each plane adds one corner; rounding may make more of a sliver, which then loses them.
        for (int i = 0; i < count && kept <= MaxCorners - 2; ++i) {
            // The corner before the first is the last, which closes the polygon.
            const ClipVertex &from = vertices[(i + count - 1) % count], &to = vertices[i];
            const float a = from.distances[plane], b = to.distances[plane];
            // From the inside, so that neighbours find the same point on their common edge.
            if ((a >= 0) != (b >= 0)) {
                ClipVertex& cut = result[kept++];
                // Distances of 3 and -1 cut at 3 / 4 of the way from the inner corner.
                a >= 0 ? Mix(from, to, a / (a - b), &cut) : Mix(to, from, b / (b - a), &cut);
                // Mix finds the distance from the rounded position, which may miss 0 by a little
                // although the cut lies on the plane.
                cut.distances[plane] = 0;
            }
            if (b >= 0) {
                result[kept++] = to;
            }
        }
        std::copy_n(result, kept, vertices);
        count = kept;
    }
    return count;
}

// Shortens the line in place. After false the ends may already have been moved and are of no
// further use.
bool ClipLine(uint32_t outside, ClipVertex* a, ClipVertex* b) {
    for (int plane = 0; plane < PlaneCount; ++plane) {
        if (outside >> plane & 1) {
            // Read anew for each plane, since an earlier cut may have moved an end. So a line that
            // passes a corner of the view can turn out to be wholly outside at a later plane.
            const float da = a->distances[plane], db = b->distances[plane];
            if (!(da >= 0) && !(db >= 0)) {
                return false;
            }
            if (!(da >= 0)) {
                Mix(*b, *a, db / (db - da), a);
            } else if (!(db >= 0)) {
                Mix(*a, *b, da / (da - db), b);
            }
        }
    }
    return true;
}

}  // namespace Card
