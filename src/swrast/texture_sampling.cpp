// What a texture is at a place: its texels in all their forms, wrapping, filters, levels and faces. Texels are bytes R,
// G, B, A, or as many floats from 0 to 255; what a format lacks is 0, or 255 for alpha.
#include <emmintrin.h>

#include <algorithm>
#include <cmath>

#include "glcore/glcore.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"
#include "texture/formats.h"
#include "texture/texture.h"

namespace {

// ---- Components ----------------------------------------------------------------------------------------------------

TexelBytes FromComponents(GLenum baseFormat, const uint8_t* c) {
    switch (baseFormat) {
        case GL_ALPHA: return {{0, 0, 0, c[0]}};
        case GL_LUMINANCE: return {{c[0], c[0], c[0], 255}};
        case GL_LUMINANCE_ALPHA: return {{c[0], c[0], c[0], c[1]}};
        case GL_INTENSITY: return {{c[0], c[0], c[0], c[0]}};
        case GL_RGB: return {{c[0], c[1], c[2], 255}};
        case GL_RGBA: return {{c[0], c[1], c[2], c[3]}};
        default: return {};
    }
}

int ComponentCount(GLenum baseFormat) {
    return baseFormat == GL_RGBA ? 4 : baseFormat == GL_RGB ? 3 : baseFormat == GL_LUMINANCE_ALPHA ? 2 : 1;
}

// Of a texture with a palette the entry; in a window of colour indexes the index itself.
TexelBytes FromIndex(const TextureObject* object, uint32_t index) {
    if (object->effectiveBaseFormat == GL_COLOR_INDEX) {
        return {{uint8_t(index)}};
    }
    const ColorTableRecord& table = object->palette;
    const uint32_t entry = index & uint32_t(table.width - 1);
    return FromComponents(table.baseFormat, table.data + entry * uint32_t(ComponentCount(table.baseFormat)));
}

// The leading bits of a depth, as the colour that the object wants of it.
TexelBytes FromDepth(const TextureObject* object, uint32_t depth, int bits) {
    const auto component = uint8_t(depth >> (bits - 8));
    return FromComponents(object->effectiveBaseFormat, &component);
}

// A field of n bits as a byte.
template <int N> uint8_t Expand(uint32_t field) {
    return uint8_t(double(field & ((1 << N) - 1)) * (255.0f / ((1 << N) - 1)));
}

template <TexelFormat Format> TexelBytes Decode(const TextureObject* object, const uint8_t* data) {
    switch (Format) {
        case FormatLuminance8: return FromComponents(GL_LUMINANCE, data);
        case FormatLuminanceAlpha8: return FromComponents(GL_LUMINANCE_ALPHA, data);
        case FormatRgb8: return FromComponents(GL_RGB, data);
        case FormatRgba8: return FromComponents(GL_RGBA, data);
        case FormatAlpha8: return FromComponents(GL_ALPHA, data);
        case FormatIntensity8: return FromComponents(GL_INTENSITY, data);
        case FormatXrgb1555: {
            const uint32_t word = Load<uint16_t>(data);
            return {{Expand<5>(word >> 10), Expand<5>(word >> 5), Expand<5>(word), 255}};
        }
        case FormatArgb4444: {
            const uint32_t word = Load<uint16_t>(data);
            return {{Expand<4>(word >> 8), Expand<4>(word >> 4), Expand<4>(word), Expand<4>(word >> 12)}};
        }
        case FormatIndex8: return FromIndex(object, *data);
        case FormatDepth16: return FromDepth(object, Load<uint16_t>(data), 16);
        case FormatDepth24: return FromDepth(object, Load<uint32_t>(data), 24);
        case FormatDepth32: return FromDepth(object, Load<uint32_t>(data), 32);
        default: return FromIndex(object, Load<uint16_t>(data));
    }
}

// ---- Texels by number ----------------------------------------------------------------------------------------------
// Whatever number a broken coordinate gave: beyond the stored texels lies the border colour.

TexelBytes BorderOf(const TextureObject* object) {
    const std::array<float, 4> color = BorderTexel(object, object->effectiveBaseFormat);
    TexelBytes texel;
    std::transform(color.begin(), color.end(), texel.b, [](float value) { return Truncate<uint8_t>(value * 255); });
    return texel;
}

template <TexelFormat Format, int Bytes> struct Texels {
    static constexpr bool AreDepths = Format == FormatDepth16 || Format == FormatDepth24 || Format == FormatDepth32;

    static TexelBytes Read(const TextureLevel& level, const TextureObject* object, int image, int row, int column) {
        const auto border = uint32_t(level.border), imageBorder = object->dimension == 3 ? border : 0;
        const uint32_t s = uint32_t(column) + border, t = uint32_t(row) + border, r = uint32_t(image) + imageBorder;
        const auto width = uint32_t(level.width), height = uint32_t(level.height), depth = uint32_t(level.depth);
        if (s >= width || t >= height || r >= depth) {
            return BorderOf(object);
        }
        return Decode<Format>(object, level.data + (r * uint32_t(level.imageSize) + t * width + s) * Bytes);
    }
};

template <const BlockFormat& Blocks> struct CompressedTexels {
    static constexpr bool AreDepths = false;

    static TexelBytes Read(const TextureLevel& level, const TextureObject* object, int, int row, int column) {
        if (column < 0 || column >= level.width || row < 0 || row >= level.height) {
            return BorderOf(object);
        }
        const size_t block = size_t(row / 4) * Blocks.RowBytes(level.width) + size_t(column / 4 * Blocks.blockBytes);
        TexelBytes texel;
        DecodeS3TCTexel(Blocks, level.data + block, row % 4 * 4 + column % 4, texel.b);
        texel.b[0] += texel.b[0] >> 5;  // the decoded fields fill their byte, as the chip has them
        texel.b[1] += texel.b[1] >> 6;
        texel.b[2] += texel.b[2] >> 5;
        return texel;
    }
};

// White where a depth texture's comparison of r holds, else black.
TexelBytes Compare(const TextureLevel& level, const TextureObject* object, int row, int column, float r) {
    const int border = level.border, bytes = level.format->bytesPerTexel;
    const double most = double(~0u >> (32 - level.format->componentBits[6]));
    uint32_t depth = 0;
    if (column < -border || column >= level.width - border || row < -border || row >= level.height - border) {
        depth = Truncate<uint32_t>(double(object->params.borderColor[0]) * most);
    } else {
        memcpy(&depth, level.data + ((row + border) * level.width + column + border) * bytes, size_t(bytes));
    }
    const auto reference = Truncate<uint32_t>(double(ClampUnit(r)) * most + 0.5);
    const uint8_t result = Passes(object->params.compareFunc, reference, depth) ? 255 : 0;
    return FromComponents(object->effectiveBaseFormat, &result);
}

// ---- Texels by place -----------------------------------------------------------------------------------------------

int WrapRarely(GLenum mode, int index, int size) {
    switch (mode) {
        case GL_MIRRORED_REPEAT: return index & size ? ~index & (size - 1) : index & (size - 1);
        case GL_CLAMP_TO_BORDER: return std::clamp(index, -1, size);  // the border
        default: return std::clamp(index, 0, size - 1);
    }
}
// Most textures repeat. Their sizes are powers of two.
inline int Wrap(GLenum mode, int index, int size) {
    return mode == GL_REPEAT ? index & (size - 1) : WrapRarely(mode, index, size);
}

// Anything for what no integer holds: it is wrapped, or lies in the border.
int FloorOf(float value) {
    const int whole = _mm_cvttss_si32(_mm_set_ss(value));
    return int(uint32_t(whole) - uint32_t(float(whole) > value));
}

// Between two texels or levels: whole numbers, of which equal ones give themselves.
Quad Mix(Quad first, Quad second, float part) {
    return first + (second - first) * part;
}
Quad CutOff(Quad texel) {
    return _mm_cvtepi32_ps(_mm_cvttps_epi32(texel + 1 / 1024.0f));
}

// The two texels around a coordinate on one axis, and how much the second counts.
struct Neighbours {
    int index[2] = {};
    float part = 0;

    Neighbours() = default;
    Neighbours(GLenum mode, float coordinate, int size) {
        if (mode == GL_CLAMP || mode == GL_CLAMP_TO_EDGE) {
            coordinate = std::clamp(coordinate, 0.0f, float(size));
        }
        const float place = coordinate - 0.5f;
        const int first = FloorOf(place), second = int(uint32_t(first) + 1);
        part = std::min(std::max(0.0f, place - float(first)), 1.0f);  // also of a place that is no number
        const bool reachesBorder = mode == GL_CLAMP;
        index[0] = reachesBorder ? first : Wrap(mode, first, size);
        index[1] = reachesBorder ? second : Wrap(mode, second, size);
    }
};

// TextureLevel::fetch for each form of texels.
template <class Texels> void Fetch(const TextureLevel& level, const TextureObject* object, bool linear,
                                   const float (*places)[4], int count, float (*texels)[4]) {
    const GLenum wrapS = object->params.wrapS, wrapT = object->params.wrapT, wrapR = object->params.wrapR;
    const int axes = object->dimension == 6 ? 2 : object->dimension;  // a cube map's faces are flat
    const int width = level.innerWidth, height = level.innerHeight, depth = level.innerDepth;
    const Quad sizes = {float(width), float(height), float(depth), 0};
    const bool compares = Texels::AreDepths && ComparesDepth(object);
    auto read = [&](int image, int row, int column) { return Widen(Texels::Read(level, object, image, row, column)); };
    for (int i = 0; i < count && (!linear || compares); ++i) {
        const Quad at = QuadOf(places[i]) * sizes;
        const int column = Wrap(wrapS, FloorOf(at[0]), width);
        const int row = axes > 1 ? Wrap(wrapT, FloorOf(at[1]), height) : 0;
        const int image = axes > 2 ? Wrap(wrapR, FloorOf(at[2]), depth) : 0;
        QuadOf(texels[i]) = compares ? Widen(Compare(level, object, row, column, at[2])) : read(image, row, column);
    }
    for (int i = 0; i < count && linear && !compares; ++i) {
        const Quad at = QuadOf(places[i]) * sizes;
        const Neighbours columns(wrapS, at[0], width);
        const Neighbours rows = axes > 1 ? Neighbours(wrapT, at[1], height) : Neighbours();
        auto mixRow = [&](int image, int row) {
            return Mix(read(image, row, columns.index[0]), read(image, row, columns.index[1]), columns.part);
        };
        auto mixImage = [&](int image) {
            return Mix(mixRow(image, rows.index[0]), mixRow(image, rows.index[1]), rows.part);
        };
        const Neighbours images = axes > 2 ? Neighbours(wrapR, at[2], depth) : Neighbours();
        const Quad first = mixImage(images.index[0]);
        QuadOf(texels[i]) = CutOff(axes > 2 ? Mix(first, mixImage(images.index[1]), images.part) : first);
    }
}

// ---- Faces ---------------------------------------------------------------------------------------------------------

int LongestAxis(Quad direction) {
    const float s = std::fabs(direction[0]), t = std::fabs(direction[1]), r = std::fabs(direction[2]);
    return s > t && s > r ? 0 : t > s && t > r ? 1 : 2;
}

// The face of a cube that a direction meets, and where.
int FindFace(Quad direction, Quad& place) {
    const float s = direction[0], t = direction[1], r = direction[2];
    const int axis = LongestAxis(direction);
    const bool positive = direction[axis] > 0;
    const float across[3] = {positive ? -r : r, s, positive ? s : -s};
    const float down[3] = {-t, positive ? r : -r, -t};
    const float size = std::fabs(direction[axis]);
    place = Quad{(across[axis] / size + 1) / 2, (down[axis] / size + 1) / 2};
    return axis * 2 + !positive;
}

// ---- Levels --------------------------------------------------------------------------------------------------------

// How many texels lie between fragments.
class TexelSteps {
public:
    TexelSteps(const TextureObject* object, const float step[4], const float rowStep[4], float bias)
        : step(QuadOf(step)), rowStep(QuadOf(rowStep)), bias(bias), isCube(object->dimension == 6) {
        const TextureLevel& level = BaseLevel(object);
        const float width = level.innerWidthF, half = width / 2;  // a face is 2 wide, at the distance 1
        const int axes = object->dimension;
        sizes = isCube ? Quad{half, half, half, 0}
                       : Quad{width, axes > 1 ? level.innerHeightF : 0, axes > 2 ? level.innerDepthF : 0, 0};
    }
    // The squared number from a fragment with such coordinates to the next one, in the row or below.
    float Squared(Quad coords) const {
        const int divisor = isCube ? LongestAxis(coords) : 3;
        const float w = coords[divisor] == 0 ? 0 : 1 / coords[divisor];
        auto square = [&](Quad to) {
            const Quad texels = (to - coords * (w * to[divisor])) * w * sizes, squares = texels * texels;
            return squares[0] + squares[1] + squares[2];
        };
        return bias * std::max(square(step), square(rowStep));
    }

private:
    Quad step, rowStep, sizes;
    float bias;
    bool isCube;
};

// What a fragment takes: a level of a face, and so much of the next level.
struct Sample {
    int face, level;
    bool linear;
    float part;

    bool IsLike(const Sample& other) const {
        return face == other.face && level == other.level && linear == other.linear;
    }
};

// The logarithm of the scale, exact at powers of two and a line between them.
float LevelOfDetail(float rho2) {
    const float bounded = std::min(rho2, 16777216.0f);
    if (!(bounded >= 1)) {
        return 0.5f * (bounded > 0 ? bounded - 1 : 0);
    }
    const int exponent = FloorLog2(uint32_t(bounded));
    const float power = float(1 << exponent);
    return 0.5f * (float(exponent) + (bounded - power) / power);
}

Sample ChooseLevel(const TextureObject* object, float rho2) {
    const TextureParams& params = object->params;
    rho2 = std::min(std::max(rho2, object->minLodRho2), object->maxLodRho2);
    const GLenum filter = rho2 <= object->lodCrossover ? params.magFilter : params.minFilter;
    const bool linear = filter & 1, betweenLevels = filter & 2;  // as GL numbers them
    const int base = params.baseLevel;
    if (!IsMipmapFilter(filter)) {
        return {0, base, linear, 0};
    }
    const float lambda = LevelOfDetail(rho2), level = std::min(float(base) + lambda, object->maxLevelF);
    if (!betweenLevels) {
        return {0, lambda > 0.5f ? int(std::ceil(level + 0.5f)) - 1 : base, linear, 0};
    }
    return {0, int(level), linear, level - float(int(level))};
}

void SampleLevels(const TextureObject* object, const Sample* samples, const float (*places)[4], int count,
                  float (*texels)[4]) {
    const TextureLevel* level = &object->faces[samples->face][samples->level];
    level->fetch(*level, object, samples->linear, places, count, texels);
    if (std::none_of(samples, samples + count, [](const Sample& sample) { return sample.part > 0; })) {
        return;  // there may be no next one
    }
    float next[MaxTextureRun][4];
    ++level;
    level->fetch(*level, object, samples->linear, places, count, next);
    for (int i = 0; i < count; ++i) {
        QuadOf(texels[i]) = CutOff(Mix(QuadOf(texels[i]), QuadOf(next[i]), samples[i].part));
    }
}

}  // namespace

void SampleTexture(GLContext* context, int unit, const float coords[4], const SpanState* span, int count,
                   float (*texels)[4]) {
    static constexpr float alone[4] = {};
    const TextureObject* object = context->textures.current[unit];
    const float* step = span ? span->step.texCoord[unit] : alone;
    const TexelSteps steps(object, step, span ? span->rowStep.texCoord[unit] : alone,
                           context->raster.procs.unitLodScale[unit]);
    const bool isCube = object->dimension == 6, oneFilter = object->params.minFilter == object->params.magFilter;
    Sample samples[MaxTextureRun] = {ChooseLevel(object, 0)};
    float places[MaxTextureRun][4];
    Quad at = QuadOf(coords);
    for (int i = 0; i < count; ++i, at += QuadOf(step)) {
        samples[i] = oneFilter ? samples[0] : ChooseLevel(object, steps.Squared(at));
        Quad& place = QuadOf(places[i]);
        place = at * (at[3] == 0 ? 0 : 1 / at[3]);
        if (isCube) {
            samples[i].face = FindFace(place, place);
        }
    }
    for (int end, start = 0; start < count; start = end) {
        end = start + 1;
        while (end < count && samples[end].IsLike(samples[start])) {
            ++end;
        }
        SampleLevels(object, samples + start, places + start, end - start, texels + start);
    }
}

TexelFetch FindTexelFetch(int format) {
    switch (format) {
        case FormatLuminance8: return Fetch<Texels<FormatLuminance8, 1>>;
        case FormatLuminanceAlpha8: return Fetch<Texels<FormatLuminanceAlpha8, 2>>;
        case FormatRgb8: return Fetch<Texels<FormatRgb8, 3>>;
        case FormatXrgb1555: return Fetch<Texels<FormatXrgb1555, 2>>;
        case FormatRgba8: return Fetch<Texels<FormatRgba8, 4>>;
        case FormatArgb4444: return Fetch<Texels<FormatArgb4444, 2>>;
        case FormatAlpha8: return Fetch<Texels<FormatAlpha8, 1>>;
        case FormatIntensity8: return Fetch<Texels<FormatIntensity8, 1>>;
        case FormatIndex8: return Fetch<Texels<FormatIndex8, 1>>;
        case FormatIndex16: return Fetch<Texels<FormatIndex16, 2>>;
        case FormatDxt1: return Fetch<CompressedTexels<Dxt1>>;
        case FormatDxt3: return Fetch<CompressedTexels<Dxt3>>;
        case FormatDxt5: return Fetch<CompressedTexels<Dxt5>>;
        case FormatDepth16: return Fetch<Texels<FormatDepth16, 2>>;
        case FormatDepth24: return Fetch<Texels<FormatDepth24, 4>>;
        case FormatDepth32: return Fetch<Texels<FormatDepth32, 4>>;
        default: return Nop;
    }
}
