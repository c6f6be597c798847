#include "card/rasterizer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace Card {

namespace {

constexpr float Farthest = 32768;

// A position in the grid that the chip rounds vertices to.
struct GridPoint {
    int x, y;
};

bool Snap(const Vertex& vertex, int subpixelBits, GridPoint* point) {
    if (!(std::fabs(vertex.x) < Farthest) || !(std::fabs(vertex.y) < Farthest) || !std::isfinite(vertex.z)) {
        return false;
    }
    const auto scale = static_cast<float>(1 << subpixelBits);
    *point = {static_cast<int>(std::floor(vertex.x * scale + 0.5f)),
              static_cast<int>(std::floor(vertex.y * scale + 0.5f))};
    return true;
}

int CeilDivide(int value, int bits) {
    return (value + (1 << bits) - 1) >> bits;
}

int Ceil(double value) {
    const int whole = static_cast<int>(value);
    return whole + (whole < value);
}

// A value that changes evenly over the window.
struct Plane {
    double start, dx, dy;  // start: at pixel 0, 0
    double At(int x, int y) const { return start + dx * x + dy * y; }
};

uint8_t ToByte(float value) {
    return static_cast<uint8_t>(value > 0 ? std::min(value, 255.0f) + 0.5f : 0);
}

// The values of a primitive over the window. Values that follow perspective are divided by w, and multiplied back for
// each pixel.
struct Shading {
    Plane depth, inverseW;
    Plane colors[ColorCount];
    bool constant[ColorCount];
    Plane coordinates[TextureUnits][4];  // divided by w; the last one is what the others are divided by for each pixel
    bool needsW, needsSecondary;
    bool plain;                         // one colour for all pixels, and nothing in the surface that changes it
    const struct Disc* disc = nullptr;  // of a round point
};

struct Disc {
    double x, y, radius;
    // How much of a pixel the disc covers, by the distance of its centre.
    double Cover(int pixelX, int pixelY) const {
        return std::clamp(radius + 0.5 - std::hypot(pixelX - x, pixelY - y), 0.0, 1.0);
    }
};

// Fog has a switch of its own.
bool FollowsPerspective(const DrawState& state, int attribute) {
    return attribute == FogFactor ? state.perspectiveFog : state.perspectiveColors;
}

bool NeedsDistance(const DrawState& state) {
    return state.fog > FogKind::Vertex;
}

void FillDepth(const Shading& shading, Run& run) {
    const double start = shading.depth.At(run.x, run.y);
    for (int i = 0; i < run.count; ++i) {
        run.depth[i] = start + shading.depth.dx * i;
    }
}

void FillAttribute(const Shading& shading, const Run& run, int attribute, const float* w, Color* out, int c) {
    const Plane& plane = shading.colors[attribute];
    const auto start = static_cast<float>(plane.At(run.x, run.y));
    const auto step = static_cast<float>(plane.dx);
    if (shading.constant[attribute]) {
        const uint8_t value = ToByte(start);
        for (int i = 0; i < run.count; ++i) {
            out[i][c] = value;
        }
    } else if (w) {
        for (int i = 0; i < run.count; ++i) {
            out[i][c] = ToByte((start + step * static_cast<float>(i)) * w[i]);
        }
    } else {
        for (int i = 0; i < run.count; ++i) {
            out[i][c] = ToByte(start + step * static_cast<float>(i));
        }
    }
}

void FillTexels(const TextureUnit& unit, const Plane* planes, const Run& run, Color* out) {
    const bool needsLod = unit.mipmaps || unit.linearTexels != unit.linearMagnification;
    const Plane& divisor = planes[3];
    for (int i = 0; i < run.count; ++i) {
        const double inverse = 1 / divisor.At(run.x + i, run.y);
        float place[3];
        double dx = 0, dy = 0;  // squares of the texels from a pixel to its neighbours
        for (int axis = 0; axis < 3; ++axis) {
            const Plane& plane = planes[axis];
            const double value = plane.At(run.x + i, run.y) * inverse;
            place[axis] = static_cast<float>(std::clamp(value, -1e30, 1e30));
            if (needsLod && (axis < 2 || unit.volume || unit.cube)) {
                const double texels = unit.size[unit.cube ? 0 : axis] * inverse;
                const double stepX = (plane.dx - value * divisor.dx) * texels;
                const double stepY = (plane.dy - value * divisor.dy) * texels;
                dx += stepX * stepX;
                dy += stepY * stepY;
            }
        }
        auto lod = needsLod ? static_cast<float>(std::log2(std::clamp(std::max(dx, dy), 1e-30, 1e30)) / 2) : 0;
        if (unit.cube) {
            // A face goes from -1 to 1 where the longest part of the direction is 1.
            lod -= 1 + std::log2(std::max({std::fabs(place[0]), std::fabs(place[1]), std::fabs(place[2]), 1e-30f}));
        }
        const uint32_t texel = SampleTexture(unit, {place[0], place[1], place[2], lod});
        memcpy(out[i], &texel, sizeof texel);
    }
}

void FillColors(const Drawing& drawing, const Shading& shading, Run& run) {
    const DrawState& state = drawing.state;
    if (shading.needsW) {
        const double start = shading.inverseW.At(run.x, run.y);
        for (int i = 0; i < run.count; ++i) {
            const double inverse = start + shading.inverseW.dx * i;
            run.distance[i] = inverse > 0 ? static_cast<float>(std::min(1 / inverse, 1e30)) : 1e30f;
        }
    }
    const auto fill = [&](int attribute, Color* out, int c) {
        FillAttribute(shading, run, attribute, FollowsPerspective(state, attribute) ? run.distance : nullptr, out, c);
    };
    for (int c = 0; c < 4; ++c) {
        fill(c, run.color, c);
        if (shading.needsSecondary) {
            fill(SecondaryBlue + c, run.secondary, c);
        }
    }
    for (int i = 0; i < drawing.unitCount; ++i) {
        FillTexels(drawing.units[i], shading.coordinates[i], run, run.texels[i]);
    }
    for (int i = 0; shading.disc && i < run.count; ++i) {
        run.color[i][3] = static_cast<uint8_t>(run.color[i][3] * shading.disc->Cover(run.x + i, run.y) + 0.5);
    }
}

// Draws the pixels from `first` to before `end` of a row, inside the clip rectangle.
void DrawRow(Drawing& drawing, const Shading& shading, int y, int first, int end) {
    Run run;
    if (shading.plain) {
        run.x = first;
        run.y = y;
        run.count = 1;
        TestEarly(drawing, run);
        FillColors(drawing, shading, run);
        FinishRun(drawing, run);
        run.count = end - first;
        RepeatFirst(drawing, run);
        return;
    }
    for (run.x = first; run.x < end; run.x += run.count) {
        run.y = y;
        run.count = std::min(end - run.x, RunLimit);
        FillDepth(shading, run);
        if (TestEarly(drawing, run)) {
            FillColors(drawing, shading, run);
            FinishRun(drawing, run);
        }
    }
}

// `gradient` makes a plane of the values at the primitive's vertices.
template <class Gradient>
Shading MakeShading(const Drawing& drawing, const Vertex* const* vertices, int count, const Gradient& gradient) {
    const DrawState& state = drawing.state;
    Shading shading;
    shading.needsW = state.perspectiveColors || state.perspectiveFog || NeedsDistance(state);
    shading.needsSecondary = state.secondaryColor || state.fog == FogKind::Vertex || state.combinesTextures;
    double values[3];
    const auto plane = [&](const auto& value) {
        for (int i = 0; i < count; ++i) {
            values[i] = value(*vertices[i]);
        }
        return gradient(values);
    };
    // A little more, so that depths with an exact form in the buffer aren't rounded to just below it.
    shading.depth = plane([](const Vertex& vertex) { return vertex.z * (1 + 0x1p-41); });
    if (shading.needsW) {
        shading.inverseW = plane([](const Vertex& vertex) { return double{vertex.inverseW}; });
    }
    const Vertex& last = *vertices[count - 1];
    const int attributes = shading.needsSecondary ? int{ColorCount} : Alpha + 1;
    shading.plain = WritesPlainly(drawing);
    for (int a = 0; a < attributes; ++a) {
        const bool flat = !state.smooth && a != FogFactor;
        bool& constant = shading.constant[a];
        constant = true;
        for (int i = 0; i < count - 1 && !flat; ++i) {
            constant = constant && vertices[i]->attributes[a] == last.attributes[a];
        }
        if (constant) {
            shading.colors[a] = {last.attributes[a], 0, 0};
        } else {
            shading.plain = false;
            shading.colors[a] = plane([&](const Vertex& vertex) {
                return double{vertex.attributes[a]} * (FollowsPerspective(state, a) ? vertex.inverseW : 1);
            });
        }
    }
    for (int unit = 0; unit < drawing.unitCount; ++unit) {
        const int first = Coordinates + 4 * unit;
        for (int c = 0; c < 4; ++c) {
            const bool divides = c == 3 && !drawing.units[unit].projective;
            shading.coordinates[unit][c] = plane([&](const Vertex& vertex) {
                return double{vertex.inverseW} * (divides ? 1 : vertex.attributes[first + c]);
            });
        }
    }
    return shading;
}

// An edge of a triangle, walked downwards: where it crosses each row.
struct Edge {
    GridPoint top, bottom;

    // The first pixel at or right of the edge.
    int Cross(int y, int bits) const {
        const double dy = bottom.y - top.y;
        const double x = top.x * dy + (static_cast<double>(y * (1 << bits)) - top.y) * (bottom.x - top.x);
        return Ceil(x / (dy * (1 << bits)));
    }
};

void DrawDisc(Drawing& drawing, Shading& shading, const Disc& disc) {
    const Rectangle& clip = drawing.state.clip;
    const double reach = disc.radius + 0.5;
    shading.disc = &disc;
    shading.plain = false;
    for (int y = std::max(Ceil(disc.y - reach), clip.top); y < std::min(Ceil(disc.y + reach), clip.bottom); ++y) {
        const double half = std::sqrt(std::max(reach * reach - (y - disc.y) * (y - disc.y), 0.0));
        // Only the pixels that it covers, not those that it touches.
        const int first = std::max(1 - Ceil(half - disc.x), clip.left), end = std::min(Ceil(disc.x + half), clip.right);
        if (first < end) {
            DrawRow(drawing, shading, y, first, end);
        }
    }
}

int RoundUpAtHalf(int value, int bits) {
    return (value + (1 << (bits - 1))) >> bits;
}

int RoundDownAtHalf(int value, int bits) {
    return CeilDivide(value - (1 << (bits - 1)), bits);
}

// The pixel that a line in a direction starts with. A line draws the pixels whose diamond it leaves, so that the next
// one starts where it ends.
int FirstPixel(int major, int minor, int direction, int bits) {
    const int half = 1 << (bits - 1);
    const int nearest = RoundUpAtHalf(major, bits);
    const int along = (major - nearest * (1 << bits)) * direction;
    const int across = std::abs(minor - RoundUpAtHalf(minor, bits) * (1 << bits));
    return along + across > half ? nearest + direction : nearest;
}

}  // namespace

float SignedArea(const Vertex& a, const Vertex& b, const Vertex& c) {
    return (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
}

void DrawTriangle(Drawing& drawing, const Vertex& a, const Vertex& b, const Vertex& c) {
    const DrawState& state = drawing.state;
    const int bits = state.subpixelBits;
    GridPoint points[3];
    if (!Snap(a, bits, &points[0]) || !Snap(b, bits, &points[1]) || !Snap(c, bits, &points[2])) {
        return;
    }
    const double scale = 1.0 / (1 << bits);
    const double x1 = (points[1].x - points[0].x) * scale, y1 = (points[1].y - points[0].y) * scale;
    const double x2 = (points[2].x - points[0].x) * scale, y2 = (points[2].y - points[0].y) * scale;
    const double area = x1 * y2 - x2 * y1;
    if (area == 0) {
        return;
    }
    const double originX = points[0].x * scale, originY = points[0].y * scale;
    const Vertex* vertices[] = {&a, &b, &c};
    const Shading shading = MakeShading(drawing, vertices, 3, [&](const double* values) {
        const double d1 = values[1] - values[0], d2 = values[2] - values[0];
        Plane plane;
        plane.dx = (d1 * y2 - d2 * y1) / area;
        plane.dy = (d2 * x1 - d1 * x2) / area;
        plane.start = values[0] - plane.dx * originX - plane.dy * originY;
        return plane;
    });

    std::sort(points, points + 3, [](const GridPoint& left, const GridPoint& right) { return left.y < right.y; });
    const Edge longEdge{points[0], points[2]}, upper{points[0], points[1]}, lower{points[1], points[2]};
    // The middle vertex lies right of the long edge where this is positive.
    const double side = static_cast<double>(points[1].x - points[0].x) * (points[2].y - points[0].y) -
                        static_cast<double>(points[2].x - points[0].x) * (points[1].y - points[0].y);
    const int top = std::max(CeilDivide(points[0].y, bits), state.clip.top);
    const int middle = CeilDivide(points[1].y, bits);
    const int bottom = std::min(CeilDivide(points[2].y, bits), state.clip.bottom);
    for (int y = top; y < bottom; ++y) {
        int left = longEdge.Cross(y, bits), right = (y < middle ? upper : lower).Cross(y, bits);
        if (side < 0) {
            std::swap(left, right);
        }
        left = std::max(left, state.clip.left);
        right = std::min(right, state.clip.right);
        if (left < right) {
            DrawRow(drawing, shading, y, left, right);
        }
    }
}

void DrawLine(Drawing& drawing, const Vertex& a, const Vertex& b) {
    const DrawState& state = drawing.state;
    const int bits = state.subpixelBits;
    GridPoint from, to;
    if (!Snap(a, bits, &from) || !Snap(b, bits, &to)) {
        return;
    }
    const bool steep = std::abs(to.y - from.y) >= std::abs(to.x - from.x);
    const int start = steep ? from.y : from.x, end = steep ? to.y : to.x;
    if (start == end) {
        return;
    }
    const Vertex* vertices[] = {&a, &b};
    const double scale = 1.0 / (1 << bits);
    const Shading shading = MakeShading(drawing, vertices, 2, [&](const double* values) {
        const double step = (values[1] - values[0]) / ((end - start) * scale);
        const double atZero = values[0] - step * start * scale;
        return steep ? Plane{atZero, 0, step} : Plane{atZero, step, 0};
    });
    const int direction = end > start ? 1 : -1;
    const int first = FirstPixel(start, steep ? from.x : from.y, direction, bits);
    const int behind = FirstPixel(end, steep ? to.x : to.y, direction, bits);
    const double slope = static_cast<double>(steep ? to.x - from.x : to.y - from.y) / (end - start);
    const int minorStart = steep ? from.x : from.y;
    for (int major = first, count = 0; (behind - major) * direction > 0; major += direction, ++count) {
        if (state.lineStipple && !(state.stipplePattern >> (count / state.stippleFactor % 16) & 1)) {
            continue;
        }
        const double minor = (minorStart + (static_cast<double>(major * (1 << bits)) - start) * slope) * scale;
        const int x = steep ? static_cast<int>(std::floor(minor + 0.5)) : major;
        const int y = steep ? major : static_cast<int>(std::ceil(minor - 0.5));
        if (x >= state.clip.left && x < state.clip.right && y >= state.clip.top && y < state.clip.bottom) {
            DrawRow(drawing, shading, y, x, x + 1);
        }
    }
}

void DrawPoint(Drawing& drawing, const Vertex& vertex, float size) {
    const DrawState& state = drawing.state;
    const int bits = state.subpixelBits;
    GridPoint center;
    if (!Snap(vertex, bits, &center) || !(size > 0)) {
        return;
    }
    const Vertex* vertices[] = {&vertex};
    Shading shading = MakeShading(drawing, vertices, 1, [](const double* values) { return Plane{*values, 0, 0}; });
    size = std::min(size, Farthest);
    if (state.roundPoints) {
        const double step = 1.0 / (1 << bits);
        DrawDisc(drawing, shading, {center.x * step, center.y * step, size / 2.0});
        return;
    }
    const int width = std::max(static_cast<int>(size + 0.5f), 1);
    // An odd width has a pixel in its middle, an even one a corner between four.
    const int half = 1 << (bits - 1);
    const int left = RoundUpAtHalf(center.x + (width % 2 ? 0 : half), bits) - width / 2;
    const int top = RoundDownAtHalf(center.y + (width % 2 ? 0 : half), bits) - width / 2;
    const int first = std::max(left, state.clip.left), end = std::min(left + width, state.clip.right);
    for (int y = std::max(top, state.clip.top); y < std::min(top + width, state.clip.bottom) && first < end; ++y) {
        DrawRow(drawing, shading, y, first, end);
    }
}

}  // namespace Card
