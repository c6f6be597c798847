// What a texture is at a place: wrapping, filters, levels and faces.
#include <algorithm>
#include <cmath>

#include "glcore/glcore.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"
#include "texture/texture.h"

namespace {

// ---- Places --------------------------------------------------------------------------------------------------------
// They are found for four fragments at a time: a Quad has one coordinate of each.

using Whole = int32_t __attribute__((vector_size(16)));  // also what comparing Quads gives: -1 where it holds

Quad Max(Quad a, Quad b) {
    return _mm_max_ps(a, b);  // the second one where the first is no number
}
Quad Min(Quad a, Quad b) {
    return _mm_min_ps(a, b);
}
Quad All(float value) {
    return _mm_set1_ps(value);
}
Whole All(int value) {
    return Whole(_mm_set1_epi32(value));
}
Quad Abs(Quad value) {
    return Max(value, -value);
}
Quad InverseOrZero(Quad value) {
    return value == 0 ? Quad{} : 1 / value;
}

// Walks along a run, four fragments at a step.
struct Coordinates {
    Quad at[4], step[4];  // s, t, r, q

    Coordinates(const float coords[4], const float* steps) {
        for (int i = 0; i < 4; ++i) {
            at[i] = coords[i] + Quad{0, 1, 2, 3} * steps[i];
            step[i] = All(4 * steps[i]);
        }
    }
    void Step() {
        at[0] += step[0];
        at[1] += step[1];
        at[2] += step[2];
        at[3] += step[3];
    }
};

// Where the fragments of a run meet the texture, from 0 to 1 on each axis.
struct Places {
    float on[3][MaxTextureRun];

    void Set(int first, const Coordinates& coordinates) {
        const Quad w = InverseOrZero(coordinates.at[3]);
        for (int axis = 0; axis < 3; ++axis) {
            QuadOf(on[axis] + first) = coordinates.at[axis] * w;
        }
    }
};

// Finds the texels at places on one axis of a level.
class Axis {
public:
    Axis() = default;
    Axis(GLenum wrap, int size, int border, int stride, bool linear)
        : mirrors(wrap == GL_MIRRORED_REPEAT),
          reachesBorder(wrap == GL_CLAMP_TO_BORDER || (wrap == GL_CLAMP && linear)),
          isPlain(!mirrors && !reachesBorder && border == 0),
          size(size),
          border(border),
          stride(stride) {
        const float length = float(size), center = linear ? 0.5f : 0;
        float first = 0, last = length - 1;
        if (wrap == GL_REPEAT || mirrors) {
            first = -0x1p30f;  // what an integer holds
            last = 0x1p30f;
        } else if (wrap == GL_CLAMP_TO_BORDER) {
            first = -1;
            last = length;
        } else if (reachesBorder) {
            first = -center;
            last = length - center;
        }
        scale = All(length);
        offset = All(center);
        lowest = All(first);
        highest = All(last);
        mask = _mm_set1_epi32(size - 1);  // sizes are powers of two
        shift = _mm_cvtsi32_si128(FloorLog2(uint32_t(stride)));
    }
    bool ReachesBorder() const { return reachesBorder; }
    // In texels, from the first one on; between two texels where they are mixed.
    Quad Place(Quad place) const { return Min(Max(place * scale - offset, lowest), highest); }
    // How far one texel lies from the first one inside the border; far below 0 where the level has none.
    Whole Distance(Whole index) const {
        return isPlain ? Whole(_mm_sll_epi32(__m128i(index) & mask, shift)) : DistanceRarely(index);
    }

private:
    Whole DistanceRarely(Whole index) const {
        if (reachesBorder) {
            const Whole beyond = (index < -border) | (index >= size + border);
            return beyond ? All(-0x20000000) : index * stride;  // which a sum over three axes still holds
        }
        if (mirrors) {
            index ^= (index & size) != 0;
        }
        return (index & (size - 1)) * stride;
    }

    __m128 scale, offset, lowest, highest;
    __m128i mask, shift;
    bool mirrors, reachesBorder, isPlain;
    int size, border, stride;
};

template <int Axes> struct Grid {
    Axis axes[Axes];
    int first;  // the number of the first texel inside the border
    bool reachesBorder = false;

    Grid(const TextureLevel& level, const TextureObject* object, bool linear)
        : first(level.border * (1 + level.width)) {
        const TextureParams& params = object->params;
        axes[0] = Axis(params.wrapS, level.innerWidth, level.border, 1, linear);
        if constexpr (Axes > 1) {
            axes[1] = Axis(params.wrapT, level.innerHeight, level.border, level.width, linear);
        }
        if constexpr (Axes > 2) {
            axes[2] = Axis(params.wrapR, level.innerDepth, level.border, level.width * level.height, linear);
            first += level.border * level.width * level.height;
        }
        for (const Axis& axis : axes) {
            reachesBorder |= axis.ReachesBorder();
        }
    }
};

Whole Floor(Quad value) {
    const __m128i whole = _mm_cvttps_epi32(value);  // the least integer for what none holds, from which a step wraps
    return Whole(_mm_add_epi32(whole, _mm_castps_si128(_mm_cmpgt_ps(_mm_cvtepi32_ps(whole), value))));
}

TexelBytes BorderOf(const TextureObject* object) {
    const std::array<float, 4> color = BorderTexel(object, object->effectiveBaseFormat);
    TexelBytes texel;
    std::transform(color.begin(), color.end(), texel.b, [](float value) { return Truncate<uint8_t>(value * 255); });
    return texel;
}

// Reads the texels of some fragments. Numbers below 0 stand for the border colour.
void ReadTexels(const TextureLevel& level, const TextureObject* object, bool reachesBorder, const int32_t* numbers,
                int count, TexelBytes* texels) {
    for (int end, start = 0; start < count; start = end) {
        const bool isBorder = numbers[start] < 0;
        end = reachesBorder ? start + 1 : count;
        while (end < count && (numbers[end] < 0) == isBorder) {
            ++end;
        }
        if (isBorder) {
            std::fill(texels + start, texels + end, BorderOf(object));
        } else {
            level.fetch(level, object, numbers + start, end - start, texels + start);
        }
    }
}

// ---- Samplers ------------------------------------------------------------------------------------------------------
// What a level is at the places of some fragments in a row.

using LevelSampler = void (*)(const TextureLevel&, const TextureObject*, const Places&, int start, int end,
                              TexelBytes* texels);

template <int Axes>
void FindNearest(const Grid<Axes>& grid, const Places& places, int start, int end, int32_t* numbers) {
    for (int i = start & ~3; i < end; i += 4) {
        Whole number = All(grid.first);
#pragma GCC unroll 3
        for (int axis = 0; axis < Axes; ++axis) {
            const Axis& along = grid.axes[axis];
            number += along.Distance(Floor(along.Place(QuadOf(places.on[axis] + i))));
        }
        memcpy(numbers + i, &number, sizeof number);
    }
}

template <int Axes> void SampleNearest(const TextureLevel& level, const TextureObject* object, const Places& places,
                                       int start, int end, TexelBytes* texels) {
    int32_t numbers[MaxTextureRun];
    const Grid<Axes> grid(level, object, false);
    FindNearest(grid, places, start, end, numbers);
    ReadTexels(level, object, grid.reachesBorder, numbers + start, end - start, texels + start);
}

template <int Axes> void SampleCompared(const TextureLevel& level, const TextureObject* object, const Places& places,
                                        int start, int end, TexelBytes* texels) {
    int32_t numbers[MaxTextureRun];
    FindNearest(Grid<Axes>(level, object, false), places, start, end, numbers);
    CompareTexels(level, object, numbers + start, places.on[2] + start, end - start, texels + start);
}

// Between two texels or levels: whole numbers, of which equal ones give themselves.
Quad Mix(Quad first, Quad second, float part) {
    return first + (second - first) * part;
}
TexelBytes CutOff(Quad texel) {
    const __m128i whole = _mm_cvttps_epi32(texel + 1 / 1024.0f), words = _mm_packs_epi32(whole, whole);
    const int bytes = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
    return Load<TexelBytes>(&bytes);
}

// The texels around each place, of which every axis doubles the number: first those on the lower sides of all places.
template <int Axes> struct Neighbours {
    static constexpr int Count = 1 << Axes;
    int places;
    int32_t numbers[Count * MaxTextureRun];
    TexelBytes texels[Count * MaxTextureRun];
    float parts[Axes][MaxTextureRun];  // how much the upper side of an axis counts

    template <int Remaining = Axes> Quad MixAt(int place, int side = 0) const {
        if constexpr (Remaining == 0) {
            return Widen(texels[side * places + place]);
        } else {
            constexpr int axis = Remaining - 1;
            return Mix(MixAt<axis>(place, side), MixAt<axis>(place, side + (1 << axis)), parts[axis][place]);
        }
    }
};

template <int Axes> void SampleLinear(const TextureLevel& level, const TextureObject* object, const Places& places,
                                      int start, int end, TexelBytes* texels) {
    const Grid<Axes> grid(level, object, true);
    const int first = start & ~3;
    Neighbours<Axes> neighbours;
    neighbours.places = (end - first + 3) & ~3;
    for (int i = 0; i < neighbours.places; i += 4) {
        Whole distances[Axes][2];
#pragma GCC unroll 3
        for (int axis = 0; axis < Axes; ++axis) {
            const Axis& along = grid.axes[axis];
            const Quad place = along.Place(QuadOf(places.on[axis] + first + i));
            const Whole index = Floor(place);
            QuadOf(neighbours.parts[axis] + i) = place - __builtin_convertvector(index, Quad);
            distances[axis][0] = along.Distance(index);
            distances[axis][1] = along.Distance(index + 1);
        }
#pragma GCC unroll 8
        for (int k = 0; k < neighbours.Count; ++k) {
            Whole number = All(grid.first);
#pragma GCC unroll 3
            for (int axis = 0; axis < Axes; ++axis) {
                number += distances[axis][k >> axis & 1];
            }
            memcpy(neighbours.numbers + k * neighbours.places + i, &number, sizeof number);
        }
    }
    ReadTexels(level, object, grid.reachesBorder, neighbours.numbers, neighbours.Count * neighbours.places,
               neighbours.texels);
    for (int i = start; i < end; ++i) {
        texels[i] = CutOff(neighbours.MixAt(i - first));
    }
}

LevelSampler FindSampler(const TextureObject* object, bool linear) {
    static constexpr LevelSampler samplers[3][3] = {{SampleNearest<1>, SampleNearest<2>, SampleNearest<3>},
                                                    {SampleLinear<1>, SampleLinear<2>, SampleLinear<3>},
                                                    {SampleCompared<1>, SampleCompared<2>, Nop}};
    const int axes = object->dimension == 6 ? 2 : object->dimension;  // a cube map's faces are flat
    return samplers[ComparesDepth(object) ? 2 : linear][axes - 1];
}

// ---- Faces ---------------------------------------------------------------------------------------------------------

struct LongestAxis {
    Whole isS, isT;

    LongestAxis(Quad s, Quad t, Quad r) {
        s = Abs(s), t = Abs(t), r = Abs(r);
        isS = (s > t) & (s > r);
        isT = (t > s) & (t > r);
    }
    template <class Value> Value Choose(Value ofS, Value ofT, Value ofR) const { return isS ? ofS : isT ? ofT : ofR; }
};

// The faces of a cube that four directions meet. They become places there.
Whole FindFaces(Places& places, int first) {
    const Quad s = QuadOf(places.on[0] + first), t = QuadOf(places.on[1] + first), r = QuadOf(places.on[2] + first);
    const LongestAxis longest(s, t, r);
    const Quad along = longest.Choose(s, t, r), size = Abs(along);
    const Whole positive = along > 0;
    const Quad across = longest.Choose(positive ? -r : r, s, positive ? s : -s);
    const Quad down = longest.Choose(-t, positive ? r : -r, -t);
    QuadOf(places.on[0] + first) = (across / size + 1) / 2;
    QuadOf(places.on[1] + first) = (down / size + 1) / 2;
    return longest.Choose(All(1), All(3), All(5)) + positive;
}

// ---- Levels --------------------------------------------------------------------------------------------------------

// How many texels lie between fragments.
class TexelSteps {
public:
    TexelSteps(const TextureObject* object, const float step[4], const float rowStep[4], float bias)
        : step(QuadOf(step)), rowStep(QuadOf(rowStep)), bias(bias), isCube(object->dimension == 6) {
        const TextureLevel& level = BaseLevel(object);
        const auto width = float(level.innerWidth), half = width / 2;  // a face is 2 wide, at the distance 1
        const int axes = object->dimension;
        sizes = isCube
                    ? Quad{half, half, half, 0}
                    : Quad{width, axes > 1 ? float(level.innerHeight) : 0, axes > 2 ? float(level.innerDepth) : 0, 0};
    }
    // The squared numbers from fragments with such coordinates to the next ones, in the row or below.
    Quad Squared(const Quad (&coords)[4]) const {
        const LongestAxis longest(coords[0], coords[1], coords[2]);
        auto divisor = [&](Quad s, Quad t, Quad r, Quad q) { return isCube ? longest.Choose(s, t, r) : q; };
        const Quad w = InverseOrZero(divisor(coords[0], coords[1], coords[2], coords[3]));
        auto square = [&](Quad to) {
            const Quad change = w * divisor(All(to[0]), All(to[1]), All(to[2]), All(to[3]));
            Quad sum = {};
#pragma GCC unroll 3
            for (int axis = 0; axis < 3; ++axis) {
                const Quad texels = (to[axis] - coords[axis] * change) * w * sizes[axis];
                sum += texels * texels;
            }
            return sum;
        };
        return bias * Max(square(step), square(rowStep));
    }

private:
    Quad step, rowStep, sizes;
    float bias;
    bool isCube;
};

// The logarithm of a scale of at least 1, exact at powers of two and a line between them.
Quad LevelOfDetail(Quad rho2) {
    const Whole exponentBits = Whole(rho2) & 0x7F800000;
    const Quad power = Quad(exponentBits);
    return 0.5f * (__builtin_convertvector((exponentBits >> 23) - 127, Quad) + (rho2 - power) / power);
}

// What a fragment takes, in one number: whether it mixes a level with the next one, and texels, the level, the face.
constexpr int ChoiceNext = 1, ChoiceLinear = 2, ChoiceLevel = 4, ChoiceFace = 64;
static_assert(MaxTextureLevels * ChoiceLevel <= ChoiceFace);

// Also finds how much of the next level counts.
Whole ChooseLevels(const TextureObject* object, Quad rho2, Quad& parts) {
    const TextureParams& params = object->params;
    rho2 = Min(All(object->maxLodRho2), Max(All(object->minLodRho2), rho2));
    const Whole isMagnified = rho2 <= object->lodCrossover;
    Whole levels = All(params.baseLevel);
    parts = Quad{};
    if (IsMipmapFilter(params.minFilter)) {
        const Quad lambda = LevelOfDetail(rho2), level = Min(float(params.baseLevel) + lambda, All(object->maxLevelF));
        const bool betweenLevels = params.minFilter & 2;  // as GL numbers them
        const Whole smaller = betweenLevels ? Floor(level) : lambda > 0.5f ? -1 - Floor(-0.5f - level) : levels;
        levels = isMagnified ? levels : smaller;
        if (betweenLevels) {
            parts = isMagnified ? Quad{} : level - __builtin_convertvector(smaller, Quad);
        }
    }
    const Whole linear = isMagnified ? All(int(params.magFilter & 1)) : All(int(params.minFilter & 1));
    return levels * ChoiceLevel + linear * ChoiceLinear - (parts > 0) * ChoiceNext;
}

// Fragments that have made the same choice.
void SampleLevels(const TextureObject* object, int choice, const float* parts, const Places& places, int start, int end,
                  TexelBytes* texels) {
    const LevelSampler sample = FindSampler(object, choice & ChoiceLinear);
    const TextureLevel* level = object->faces[choice / ChoiceFace] + choice % ChoiceFace / ChoiceLevel;
    sample(*level, object, places, start, end, texels);
    if (choice & ChoiceNext) {
        TexelBytes next[MaxTextureRun];
        sample(level[1], object, places, start, end, next);
        for (int i = start; i < end; ++i) {
            texels[i] = CutOff(Mix(Widen(texels[i]), Widen(next[i]), parts[i]));
        }
    }
}

}  // namespace

static constexpr SpanValues Standing = {};  // the steps of a fragment that stands alone

// Takes all from one level.
static void SampleTextureOneFilter(GLContext* context, int unit, const float coords[4], const SpanState* span,
                                   int count, TexelBytes* texels) {
    const TextureObject* object = context->textures.current[unit];
    Coordinates coordinates(coords, (span ? span->step : Standing).texCoord[unit]);
    Places places;
    for (int i = 0; i < count; i += 4, coordinates.Step()) {
        places.Set(i, coordinates);
    }
    const LevelSampler sample = FindSampler(object, object->params.magFilter == GL_LINEAR);
    sample(object->faces[0][object->params.baseLevel], object, places, 0, count, texels);
}

static void SampleTextureAnyFilter(GLContext* context, int unit, const float coords[4], const SpanState* span,
                                   int count, TexelBytes* texels) {
    const TextureObject* object = context->textures.current[unit];
    const float* step = (span ? span->step : Standing).texCoord[unit];
    const TexelSteps steps(object, step, (span ? span->rowStep : Standing).texCoord[unit],
                           context->raster.procs.unitLodScale[unit]);
    const bool isCube = object->dimension == 6, oneFilter = object->params.minFilter == object->params.magFilter;
    Coordinates coordinates(coords, step);
    Places places;
    int32_t choices[MaxTextureRun];
    float parts[MaxTextureRun];
    for (int i = 0; i < count; i += 4, coordinates.Step()) {
        places.Set(i, coordinates);
        const Whole faces = isCube ? FindFaces(places, i) : Whole{};
        const Quad rho2 = oneFilter ? Quad{} : steps.Squared(coordinates.at);
        const Whole choice = ChooseLevels(object, rho2, QuadOf(parts + i)) + faces * ChoiceFace;
        memcpy(choices + i, &choice, sizeof choice);
    }
    for (int end, start = 0; start < count; start = end) {
        end = start + 1;
        while (end < count && choices[end] == choices[start]) {
            ++end;
        }
        SampleLevels(object, choices[start], parts, places, start, end, texels);
    }
}

static void SampleNothing(GLContext*, int, const float*, const SpanState*, int count, TexelBytes* texels) {
    std::fill_n(texels, count, TexelBytes());
}

TextureSampler FindTextureSampler(const TextureObject* object) {
    if (!object) {
        return SampleNothing;
    }
    const bool oneFilter = object->params.minFilter == object->params.magFilter;
    return oneFilter && object->dimension != 6 ? SampleTextureOneFilter : SampleTextureAnyFilter;
}
