// Points: squares and discs of single fragments.
#include "glcore/glcore.h"
#include "swrast/corners.h"
#include "swrast/swrast.h"

// With factors 0, 0, 1 and a distance of 4, a size of 8 becomes 2. A zero sum divides to infinity
// and ends at sizeMax.
static float SizeByDistance(const PointState& point, float distance) {
    const float* factors = point.attenuation;
    const float size = point.size / std::sqrt(factors[0] + distance * (factors[1] + distance * factors[2]));
    // The order of max's arguments matters: a NaN from a negative sum compares false and yields
    // sizeMin.
    return std::min(std::max(point.sizeMin, size), point.sizeMax);
}

// A size from the program wins over one by distance, and `common` counts only without either.
// Callers pass the rounding that suits them: whole for squares, quantized for discs.
float FindPointSize(const GLContext* context, const Vertex* vertex, float common) {
    constexpr float largest = 4096;  // covers any viewport from each place in it
    const float size = ProgramSizesPoints(context) ? vertex->pointSize
                       : DistanceSizesPoints(context)
                           ? SizeByDistance(context->state.point, std::fabs(EyeDepth(context, vertex)))
                           : common;
    return std::min(std::max(context->limits.pointSizeRange[0], size), largest);
}

static void ColorPoint(GLContext* context, const Vertex* vertex, float (&out)[4]) {
    BufferColor(context, vertex->colors, out);
    if (HasMode(context, RMF_TEXTURE)) {
        // The secondary colour is added after texturing so that the texture doesn't scale it, and
        // fog comes last so that it covers both.
        TextureFragments(context, &out, 1, vertex->texCoord, nullptr);
        float secondary[3];
        SecondaryColor(context, vertex->colors, secondary);
        AddSecondary(context, secondary, out);
    }
    if (FindFogMethod(context) != FogMethod::None) {
        BlendBufferFog(context, out, FogFactorOf(context, vertex));
    }
}

// Calls store(x, y) for the pixels of a box that fragments may land on. A point's size knows no bounds.
template <class Store>
static void ForVisiblePixels(const GLContext* context, double x0, double y0, double x1, double y1, Store store) {
    const Box box = context->window.Biased(context->window.clipBox);
    // Clamping before the loops bounds the work by the clip box, however large the point. The
    // right and bottom edges are exclusive, and an empty overlap runs no loop. Callers pass
    // floored values, since truncating -0.5 would give pixel 0 instead of -1.
    const int left = std::max(Truncate<int>(x0), box.x0), right = std::min(Truncate<int>(x1), box.x1);
    const int top = std::max(Truncate<int>(y0), box.y0), bottom = std::min(Truncate<int>(y1), box.y1);
    for (int y = top; y < bottom; ++y) {
        for (int x = left; x < right; ++x) {
            store(x, y);
        }
    }
}

// ---- Squares -------------------------------------------------------------------------------------------------------

void SwRenderPoint(GLContext* context, Vertex* vertex) {
    Corner center;
    if (!PlaceCorner(context, vertex, center)) {
        return;
    }
    Fragment fragment = {.z = ClampDepth(center.z)};
    ColorPoint(context, vertex, fragment.color);
    const float exactSize = FindPointSize(context, vertex, float(context->state.point.integerSize));
    // Rounds to the nearest whole size, but at least 1: 0.3 still draws one pixel.
    const int size = std::max(Truncate<int>(exactSize + 0.5f), 1);
    const float toMiddle = size % 2 == 0 ? 0.5f : 0;  // an even square stands on a corner between pixels
    // With the centre at 10.3, size 3 covers columns 9 to 11 and size 2 covers 9 and 10. At 10.7,
    // size 2 moves on to 10 and 11.
    const double x = std::floor(center.x + toMiddle) - size / 2, y = std::floor(center.y + toMiddle) - size / 2;
    ForVisiblePixels(context, x, y, x + size, y + size, [&](int column, int row) {
        fragment.x = column;
        fragment.y = row;
        context->raster.procs.storeFragment(context->buffers.draw, &fragment);
    });
}

// ---- Discs ---------------------------------------------------------------------------------------------------------

// The part of a pixel within a circle around the origin, by 16 samples.
static float CoverDisc(float dx, float dy, float radius2) {
    int count = 0;
    for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 4; ++j) {
            // Samples lie 0.125 and 0.375 to either side of the pixel's centre. A disc of radius
            // 0.5 centred there misses just the four corner samples, which gives 12/16.
            const float x = dx - 0.375f + 0.25f * float(i), y = dy - 0.375f + 0.25f * float(j);
            count += x * x + y * y <= radius2;
        }
    }
    return float(count) / 16;
}

void CoverFragment(const GLContext* context, float color[4], float coverage) {
    if (context->visual.rgba) {
        color[3] *= coverage;
    } else {
        // Coverage must lie within 0 to 1 to fit the low four bits, whose old value is lost. Index
        // 37 at coverage 0.5 becomes 32 | 8 = 40.
        color[0] = float((Truncate<int>(color[0]) & ~15) | Truncate<int>(coverage * 15 + 0.5f));
    }
}

void SwRenderPointAntialiased(GLContext* context, Vertex* vertex) {
    Corner center;
    if (!PlaceCorner(context, vertex, center)) {
        return;
    }
    Fragment whole = {.z = ClampDepth(center.z)};
    ColorPoint(context, vertex, whole.color);
    const float radius = FindPointSize(context, vertex, context->state.point.quantizedSize) * 0.5f;
    // The added 1 takes in the pixel that holds the far edge: a centre of 5.5 and a radius of 1
    // visit 4 to 6.
    ForVisiblePixels(context, std::floor(center.x - radius), std::floor(center.y - radius),
                     std::floor(center.x + radius) + 1, std::floor(center.y + radius) + 1, [&](int column, int row) {
                         const float coverage =
                             CoverDisc(float(column) + 0.5f - center.x, float(row) + 0.5f - center.y, radius * radius);
                         if (coverage > 0) {
                             // Each pixel starts from a fresh copy, because CoverFragment changes
                             // the colour and coverage would otherwise pile up from pixel to
                             // pixel.
                             Fragment fragment = whole;
                             fragment.x = column;
                             fragment.y = row;
                             CoverFragment(context, fragment.color, coverage);
                             context->raster.procs.storeFragment(context->buffers.draw, &fragment);
                         }
                     });
}
