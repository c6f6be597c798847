// What a texture is at a place: wrapping, filters, levels and faces.
#include <algorithm>
#include <cmath>

#include "glcore/glcore.h"
#include "swrast/swrast.h"

namespace {

// ---- Texels of a level ---------------------------------------------------------------------------------------------

int Wrap(GLenum mode, int index, int size) {
    switch (mode) {
        case GL_REPEAT: return index & (size - 1);  // sizes are powers of two
        case GL_MIRRORED_REPEAT: return index & size ? ~index & (size - 1) : index & (size - 1);
        case GL_CLAMP_TO_BORDER: return index;  // the border lies beyond the texels
        default: return std::clamp(index, 0, size - 1);
    }
}

int FloorOf(float value) {
    return Truncate<int>(std::floor(value));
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
        part = ClampUnit(place - std::floor(place));  // also of a place that is no number
        for (int i = 0; i < 2; ++i) {
            const int at = int(uint32_t(FloorOf(place)) + uint32_t(i));  // which may wrap far outside
            index[i] = mode == GL_CLAMP ? at : Wrap(mode, at, size);     // which reaches the border by half
        }
    }
};

void SampleNearest(int axes, const TextureObject* object, const TextureLevel* level, float s, float t, float r,
                   TexelBytes* texel) {
    const TextureParams& params = object->params;
    const int column = Wrap(params.wrapS, FloorOf(s), level->innerWidth);
    const int row = axes > 1 ? Wrap(params.wrapT, FloorOf(t), level->innerHeight) : 0;
    const int image = axes > 2 ? Wrap(params.wrapR, FloorOf(r), level->innerDepth) : 0;
    level->fetch(level, object, image, row, column, texel);
}

void SampleLinear(int axes, const TextureObject* object, const TextureLevel* level, float s, float t, float r,
                  TexelBytes* texel) {
    const TextureParams& params = object->params;
    const Neighbours columns(params.wrapS, s, level->innerWidth);
    const Neighbours rows = axes > 1 ? Neighbours(params.wrapT, t, level->innerHeight) : Neighbours();
    const Neighbours images = axes > 2 ? Neighbours(params.wrapR, r, level->innerDepth) : Neighbours();
    float sum[4] = {};
    for (int i = 0; i < 1 << axes; ++i) {
        const int x = i & 1, y = i >> 1 & 1, z = i >> 2;
        const float weight = (x ? columns.part : 1 - columns.part) * (y ? rows.part : 1 - rows.part) *
                             (z ? images.part : 1 - images.part);
        TexelBytes corner = {};
        level->fetch(level, object, images.index[z], rows.index[y], columns.index[x], &corner);
        for (int c = 0; c < 4; ++c) {
            sum[c] += weight * float(corner.b[c]);
        }
    }
    for (int c = 0; c < 4; ++c) {
        texel->b[c] = uint8_t(std::min(sum[c] + 1 / 1024.0f, 255.0f));  // so that equal texels give themselves
    }
}

// ---- Faces and levels ----------------------------------------------------------------------------------------------

struct Place {
    int face;
    float s, t, r;
};

int LongestAxis(const float direction[3]) {
    const float s = std::fabs(direction[0]), t = std::fabs(direction[1]), r = std::fabs(direction[2]);
    return s > t && s > r ? 0 : t > s && t > r ? 1 : 2;
}

// The face of a cube that a direction meets, and where.
Place FindPlace(const TextureObject* object, float s, float t, float r) {
    if (object->dimension != 6) {
        return {0, s, t, r};
    }
    const float direction[3] = {s, t, r};
    const int axis = LongestAxis(direction);
    const bool positive = direction[axis] > 0;
    const float across[3] = {positive ? -r : r, s, positive ? s : -s};
    const float down[3] = {-t, positive ? r : -r, -t};
    const float size = std::fabs(direction[axis]);
    return {axis * 2 + !positive, (across[axis] / size + 1) / 2, (down[axis] / size + 1) / 2, 0};
}

void SampleLevel(const TextureObject* object, LevelSampler sample, int number, const Place& at, TexelBytes* texel) {
    const TextureLevel* level = &object->faces[at.face][number];
    sample(object, level, at.s * level->innerWidthF, at.t * level->innerHeightF, at.r * level->innerDepthF, texel);
}

// The level nearest to a level of detail.
void FilterOneLevel(const TextureObject* object, LevelSampler sample, TexelBytes* texel, float lambda,
                    const Place& at) {
    const int base = object->params.baseLevel;
    const float place = std::min(float(base) + lambda, object->maxLevelF);
    SampleLevel(object, sample, lambda > 0.5f ? int(std::ceil(place + 0.5f)) - 1 : base, at, texel);
}

void FilterTwoLevels(const TextureObject* object, LevelSampler sample, TexelBytes* texel, float lambda,
                     const Place& at) {
    const float level = float(object->params.baseLevel) + lambda;
    if (!(level < object->maxLevelF)) {
        return SampleLevel(object, sample, int(object->maxLevelF), at, texel);
    }
    const int first = int(level);
    const float part = level - float(first);
    TexelBytes texels[2];
    SampleLevel(object, sample, first, at, &texels[0]);
    SampleLevel(object, sample, first + 1, at, &texels[1]);
    for (int c = 0; c < 4; ++c) {
        texel->b[c] = uint8_t((1 - part) * float(texels[0].b[c]) + part * float(texels[1].b[c]) + 1 / 1024.0f);
    }
}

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

}  // namespace

#define LEVEL_SAMPLERS(axes)                                                                                       \
    void SampleNearest##axes##D(const TextureObject* object, const TextureLevel* level, float s, float t, float r, \
                                TexelBytes* texel) {                                                               \
        SampleNearest(axes, object, level, s, t, r, texel);                                                        \
    }                                                                                                              \
    void SampleLinear##axes##D(const TextureObject* object, const TextureLevel* level, float s, float t, float r,  \
                               TexelBytes* texel) {                                                                \
        SampleLinear(axes, object, level, s, t, r, texel);                                                         \
    }
LEVEL_SAMPLERS(1)
LEVEL_SAMPLERS(2)
LEVEL_SAMPLERS(3)

void SampleCompared(const TextureObject* object, const TextureLevel* level, float s, float t, float r,
                    TexelBytes* texel) {
    const int column = Wrap(object->params.wrapS, FloorOf(s), level->innerWidth);
    const int row = object->dimension == 1 ? 0 : Wrap(object->params.wrapT, FloorOf(t), level->innerHeight);
    CompareTexel(level, object, row, column, r, texel);
}

void FilterNearest(const TextureObject* object, TexelBytes* texel, float, float s, float t, float r) {
    SampleLevel(object, object->nearest, object->params.baseLevel, FindPlace(object, s, t, r), texel);
}
void FilterLinear(const TextureObject* object, TexelBytes* texel, float, float s, float t, float r) {
    SampleLevel(object, object->linear, object->params.baseLevel, FindPlace(object, s, t, r), texel);
}
void FilterNearestMipmapNearest(const TextureObject* object, TexelBytes* texel, float lambda, float s, float t,
                                float r) {
    FilterOneLevel(object, object->nearest, texel, lambda, FindPlace(object, s, t, r));
}
void FilterLinearMipmapNearest(const TextureObject* object, TexelBytes* texel, float lambda, float s, float t,
                               float r) {
    FilterOneLevel(object, object->linear, texel, lambda, FindPlace(object, s, t, r));
}
void FilterNearestMipmapLinear(const TextureObject* object, TexelBytes* texel, float lambda, float s, float t,
                               float r) {
    FilterTwoLevels(object, object->nearest, texel, lambda, FindPlace(object, s, t, r));
}
void FilterLinearMipmapLinear(const TextureObject* object, TexelBytes* texel, float lambda, float s, float t, float r) {
    FilterTwoLevels(object, object->linear, texel, lambda, FindPlace(object, s, t, r));
}

void SampleTextureOneFilter(const TextureObject* object, TexelBytes* texel, float s, float t, float r, float) {
    object->magFilter(object, texel, 0, s, t, r);
}
void SampleTextureMinMag(const TextureObject* object, TexelBytes* texel, float s, float t, float r, float rho2) {
    rho2 = std::min(std::max(rho2, object->minLodRho2), object->maxLodRho2);
    (rho2 <= object->lodCrossover ? object->magFilter : object->minFilter)(object, texel, 0, s, t, r);
}
void SampleTextureMipmap(const TextureObject* object, TexelBytes* texel, float s, float t, float r, float rho2) {
    rho2 = std::min(std::max(rho2, object->minLodRho2), object->maxLodRho2);
    if (rho2 <= object->lodCrossover) {
        object->magFilter(object, texel, 0, s, t, r);
    } else {
        object->minFilter(object, texel, LevelOfDetail(rho2), s, t, r);
    }
}

// ---- The scale between texels and pixels ---------------------------------------------------------------------------

float FindTexelStep(const TextureObject* object, const float coords[4], const float step[4]) {
    const TextureLevel& level = object->faces[0][std::min(object->params.baseLevel, MaxTextureLevels - 1)];
    float sizes[3] = {level.innerWidthF, level.innerHeightF, level.innerDepthF};
    int axes = object->dimension, divisor = 3;
    if (object->dimension == 6) {  // a face is 2 wide, at the distance 1
        std::fill_n(sizes, 3, level.innerWidthF / 2);
        axes = 3;
        divisor = LongestAxis(coords);
    }
    const float w = coords[divisor] == 0 ? 0 : 1 / coords[divisor];
    float sum = 0;
    for (int i = 0; i < axes; ++i) {
        const float texels = (step[i] - coords[i] * w * step[divisor]) * w * sizes[i];
        sum += texels * texels;
    }
    return sum;
}
