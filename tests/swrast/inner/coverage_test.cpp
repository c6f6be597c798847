// Which pixels points, lines and triangles cover, by the procedures that draw them.
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <memory>
#include <numeric>
#include <random>
#include <vector>

#include "glcore/glcore.h"
#include "swrast/swrast.h"

namespace {

// Points, lines and triangles go through the rasteriser's own procedures on a bare context, and
// the tests look at the pixels that come out. SetUp fills in the context by hand and puts TakeDown
// where a colour buffer stores fragments, so spans and single fragments both end in drawn and
// alpha. The corners have alpha 1, so a plain hit adds 1 to its pixel and a smooth one adds its
// coverage. Places count from 0 to Size: At adds Origin and TakeDown takes it off again. Pick
// chooses the procedures for the modes and empties both records between drawings.
constexpr int Size = 64, Origin = 6144;

struct Place {
    float x, y;
};
using Pixels = std::vector<std::pair<int, int>>;

// A context whose buffer takes down the fragments that it gets.
class Coverage : public testing::Test {
protected:
    void SetUp() override {
        current = this;
        WindowTransform& window = context->window;
        window.originX = window.originY = Origin;
        window.originXF = window.originYF = Origin;
        window.scale[0] = window.scale[1] = Size / 2;
        window.center[0] = window.center[1] = Origin + Size / 2;
        window.clipBox = window.pixelBox = {0, 0, Size, Size};
        // Scales of 1 leave the colours as they are, so that the sums in alpha can be compared
        // with numbers such as 1 or 0.1875.
        std::fill_n(context->colorScales.toBuffer, 4, 1.0f);
        context->visual.rgba = true;
        context->state.line = {.quantizedWidth = 1, .integerWidth = 1, .stipplePattern = 0xFFFF, .stippleRepeat = 1};
        context->state.point = {.quantizedSize = 1, .integerSize = 1, .attenuation = {1, 0, 0}};

        context->raster.span.fragmentColors = colors;
        context->raster.span.maskWords = mask;
        context->buffers.draw = &context->buffers.back;
        context->buffers.back.record = &record;
        context->buffers.back.store = TakeDown;
        // Fragments that are stored one at a time are passed on as a run of one and land in the
        // same records as spans.
        context->raster.procs.storeFragment = [](SwColorBuffer* buffer, const Fragment* fragment) {
            TakeDown(buffer, fragment->x, fragment->y, 1, &fragment->color);
        };
        Pick();

        // Lines and points use the first one or two ends and leave this one alone, but it has
        // alpha 1 like them, so a flat colour taken from it still counts as a full hit.
        context->geometry.provoking = &ends[2];
        for (Vertex& end : ends) {
            end.colors = &end.frontColor;
            end.frontColor[3] = 1;
        }
    }
    // Has to run again after a change of modes, since the procedures are chosen for rasterModes.
    // It also forgets what was drawn, so a test that adds up several drawings must not call it in
    // between.
    void Pick() {
        context->validation.rasterModes = RMF_RGBA | modes;
        PickSpanProcs(context.get());
        PickLineProcs(context.get());
        drawn.clear();
        alpha = std::vector<float>(Size * Size);
    }
    // Writes x and y into one of three lasting vertices. A second call with the same i overwrites
    // the first, so the corners of one primitive need different numbers.
    Vertex* At(int i, Place place) {
        ends[i].window[0] = Origin + place.x;
        ends[i].window[1] = Origin + place.y;
        return &ends[i];
    }
    void Triangle(Place a, Place b, Place c, TriangleProc fill = SwFillTriangle) {
        fill(context.get(), At(0, a), At(1, b), At(2, c));
    }
    void Line(Place a, Place b, LineProc draw = SwRenderLine) { draw(context.get(), At(0, a), At(1, b)); }
    float& Alpha(int x, int y) { return alpha.at(size_t(y * Size + x)); }

    // Static, since the buffer holds a plain function pointer; it finds the fixture through
    // current. A pixel outside the square fails the test and ends this call before it can touch
    // the sums. Repeated hits add up, which is how overlaps show.
    static void TakeDown(SwColorBuffer*, int windowX, int windowY, int count, const float (*colors)[4]) {
        for (int i = 0; i < count; ++i) {
            const int x = windowX + i - Origin, y = windowY - Origin;
            ASSERT_TRUE(x >= 0 && x < Size && y >= 0 && y < Size) << x << ' ' << y;
            current->drawn.push_back({x, y});
            current->Alpha(x, y) += colors[i][3];
        }
    }

    std::unique_ptr<GLContext> context = std::make_unique<GLContext>();
    uint32_t modes = 0;
    Vertex ends[3] = {};
    BufferRecord record = {.bytesPerPixel = 3};
    uint32_t mask[MaxSpan / 32];
    float colors[MaxSpan][4];
    Pixels drawn;
    std::vector<float> alpha;
    static inline Coverage* current;
};

// ---- Triangles -----------------------------------------------------------------------------------------------------

TEST_F(Coverage, TrianglesOwnCentresOnTheirRightAndLowerEdges) {
    // The corners are the centres of pixels (0, 0), (4, 0) and (0, 4). Centres with x = 0 or y = 0
    // lie on the edges that are not owned, while those on the slope, where x + y = 4, belong to
    // the triangle: (3, 1), (2, 2) and (1, 3). The list also fixes the order, row by row from the
    // left.
    Triangle({0.5f, 0.5f}, {4.5f, 0.5f}, {0.5f, 4.5f});
    EXPECT_EQ(drawn, (Pixels{{1, 1}, {2, 1}, {3, 1}, {1, 2}, {2, 2}, {1, 3}}));
}

// Fans around a random point: every pixel of the square once, whatever the corners.
TEST_F(Coverage, NeighboursShareNoPixelAndLeaveNone) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> anywhere(0, Size);
    // The sums are not cleared between rounds, so after round n each pixel must stand at exactly
    // n; a gap or an overlap shows at once.
    for (int round = 1; round <= 300; ++round) {
        const Place middle = {anywhere(random), anywhere(random)};
        // The first corner comes again at the end, so that six neighbouring pairs close the ring
        // around the middle.
        const Place ring[] = {
            {0, 0}, {anywhere(random), 0}, {Size, 0}, {Size, anywhere(random)}, {Size, Size}, {0, Size}, {0, 0}};
        for (int i = 0; i < 6; ++i) {
            Triangle(middle, ring[i], ring[i + 1]);
        }
        for (float hits : alpha) {
            ASSERT_EQ(hits, round) << middle.x << ' ' << middle.y;
        }
    }
}

using Mesh = std::vector<std::array<Place, 3>>;

// A square that is parted at random points until most triangles are slivers.
Mesh MakeSlivers(unsigned seed) {
    // Twice the signed area, positive for corners in the order of the two starting triangles: (0,
    // 0), (64, 0), (64, 64) gives 4096. Doubles hold the products of these coordinates exactly, so
    // the sign can be relied on for the thinnest sliver.
    const auto area = [](Place a, Place b, Place c) {
        return (double(b.x) - a.x) * (double(c.y) - a.y) - (double(b.y) - a.y) * (double(c.x) - a.x);
    };
    std::mt19937 random(seed);
    Mesh mesh = {{{{0, 0}, {Size, 0}, {Size, Size}}}, {{{0, 0}, {Size, Size}, {0, Size}}}};
    for (int i = 0; i < 5000; ++i) {
        const size_t chosen = random() % mesh.size();
        // A copy, because the entry is overwritten below and push_back may move the whole mesh.
        const auto [a, b, c] = mesh[chosen];
        // s + t stays below 1, so before rounding the point lies within the triangle or on its
        // border.
        const float s = float(random() % 1000) / 1000, t = (1 - s) * float(random() % 1000) / 1000;
        const auto between = [=](float from, float first,
                                 float second) {  // window coordinates have 11 bits of fraction
            // From 4096 to 8192, where Origin puts these places, neighbouring floats are 1/2048
            // apart. Rounding to that step first means that adding Origin moves no corner, and
            // neighbours keep the very same edge.
            return std::round((from + s * (first - from) + t * (second - from)) * 2048) / 2048;
        };
        const Place p = {between(a.x, b.x, c.x), between(a.y, b.y, c.y)};
        // Rounding may push the point onto an edge or over it. Such a point is skipped and the
        // mesh stays as it was; otherwise three parts take the place of one, so the mesh still
        // tiles the square.
        if (area(a, b, p) > 0 && area(b, c, p) > 0 && area(c, a, p) > 0) {
            mesh[chosen] = {a, b, p};
            mesh.push_back({b, c, p});
            mesh.push_back({c, a, p});
        }
    }
    return mesh;
}

// Each mesh covers the square once, so after mesh number seed all 4096 sums must equal seed.
TEST_F(Coverage, SliversShareNoPixelEither) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        for (const auto& [a, b, c] : MakeSlivers(seed)) {
            Triangle(a, b, c);
        }
        ASSERT_EQ(std::count(alpha.begin(), alpha.end(), seed), Size * Size) << seed;
    }
}

// The samples of a smooth triangle add up to its area, and none is counted twice.
TEST_F(Coverage, SmoothTrianglesCoverTheirArea) {
    std::mt19937 random(2);
    std::uniform_real_distribution<float> anywhere(1, Size - 1);
    for (int round = 0; round < 300; ++round) {
        Pick();
        Place p[3];
        for (Place& place : p) {
            place = {std::round(anywhere(random) * 8) / 8, std::round(anywhere(random) * 8) / 8};
        }
        Triangle(p[0], p[1], p[2], SwFillTriangleAntialiased);
        // Half the cross product of two sides, without its sign, as the random corners run either
        // way round.
        const float area = std::fabs((p[1].x - p[0].x) * (p[2].y - p[0].y) - (p[2].x - p[0].x) * (p[1].y - p[0].y)) / 2;
        float covered = 0;
        for (float part : alpha) {
            ASSERT_LE(part, 1);
            covered += part;
        }
        // Coverage is an estimate, so the sum has some room: an area of 1000 may be off by 14.
        ASSERT_NEAR(covered, area, 4 + area / 100) << round;
        std::sort(drawn.begin(), drawn.end());
        ASSERT_EQ(std::adjacent_find(drawn.begin(), drawn.end()), drawn.end()) << round;
    }
}

// The diagonal cuts pixels (5, 5) to (9, 9) in two, and the parts from both triangles must add up
// to exactly 1. Pixels beside the square must stay at exactly 0.
TEST_F(Coverage, SmoothSquaresOfWholePixelsAreSharp) {
    Triangle({5, 5}, {10, 5}, {10, 10}, SwFillTriangleAntialiased);
    Triangle({5, 5}, {10, 10}, {5, 10}, SwFillTriangleAntialiased);
    for (int y = 0; y < Size; ++y) {
        for (int x = 0; x < Size; ++x) {
            EXPECT_EQ(Alpha(x, y), x >= 5 && x < 10 && y >= 5 && y < 10) << x << ' ' << y;
        }
    }
}

// ---- Lines ---------------------------------------------------------------------------------------------------------

Pixels Row(int first, int last, int y) {
    // Runs either way and leaves last out, as lines do: Row(20, 10, 5) goes from 20 down to 11,
    // and equal ends give nothing.
    Pixels row;
    for (int x = first; x != last; x += first < last ? 1 : -1) {
        row.push_back({x, y});
    }
    return row;
}

TEST_F(Coverage, LinesLeaveTheirLastPixelOut) {
    Line({10.5f, 5.5f}, {20.5f, 5.5f});
    EXPECT_EQ(drawn, Row(10, 20, 5));
    Pick();
    Line({20.5f, 5.5f}, {10.5f, 5.5f});
    EXPECT_EQ(drawn, Row(20, 10, 5));
    Pick();
    // Neither line leaves its first pixel, which is also its last, so nothing is drawn. The
    // diagonal after them can thus be checked without another Pick.
    Line({10.2f, 5.5f}, {10.3f, 5.5f});
    Line({10.2f, 5.5f}, {10.2f, 5.5f});
    EXPECT_EQ(drawn, Pixels());
    Line({3.5f, 3.5f}, {6.5f, 6.5f});
    EXPECT_EQ(drawn, (Pixels{{3, 3}, {4, 4}, {5, 5}}));
}

TEST_F(Coverage, WideLinesAreRowsAndColumns) {
    context->state.line.integerWidth = 3;
    modes = RMF_LINE_STIPPLE;
    // Every other bit is set, so of the pixels 10 to 13 the first and third stay. The three rows
    // must show the same gaps, which means that the pattern advances along the line and not with
    // each fragment.
    context->state.line.stipplePattern = 0x5555;
    Pick();
    Line({10.5f, 5.5f}, {14.5f, 5.5f});
    EXPECT_EQ(drawn, (Pixels{{10, 4}, {12, 4}, {10, 5}, {12, 5}, {10, 6}, {12, 6}}));
    modes = 0;
    Pick();
    // A steep line is widened sideways: its one pixel (10, 5) becomes 9 to 11 in the same row.
    Line({10.5f, 5.5f}, {10.5f, 6.5f});
    EXPECT_EQ(drawn, (Pixels{{9, 5}, {10, 5}, {11, 5}}));
}

TEST_F(Coverage, StippleGoesOnOverTheJoint) {
    modes = RMF_LINE_STIPPLE;
    // Eight pixels on, then eight off. The first line uses up five, so the second has three more
    // to draw, skips 8 to 15 and starts again at 16.
    context->state.line.stipplePattern = 0x00FF;
    Pick();
    Line({0.5f, 5.5f}, {5.5f, 5.5f});
    Line({5.5f, 5.5f}, {20.5f, 5.5f});
    Pixels expected = Row(0, 8, 5), rest = Row(16, 20, 5);
    expected.insert(expected.end(), rest.begin(), rest.end());
    EXPECT_EQ(drawn, expected);
    Pick();
    // Clearing this flag starts the pattern afresh, so the line has its eight pixels from 5 to 12.
    context->geometry.lineStarted = false;
    Line({5.5f, 5.5f}, {20.5f, 5.5f});
    EXPECT_EQ(drawn, Row(5, 13, 5));
}

// Every line through a corner of the clip box gives the pixels that it has without one, as far as they lie inside.
TEST_F(Coverage, ClippedLinesKeepTheirPixels) {
    std::mt19937 random(3);
    // Halved, these give places in steps of 0.5, so many ends fall right on pixel centres and
    // borders, where rounding has to break ties.
    std::uniform_int_distribution<int> anywhere(0, 2 * Size);
    auto& box = context->window.clipBox;
    const auto whole = box;
    for (int round = 0; round < 3000; ++round) {
        const Place a = {float(anywhere(random)) / 2, float(anywhere(random)) / 2};
        const int steps = anywhere(random) / 2;
        // Odd rounds take any end. Even ones take exact diagonals, on which neither axis is the
        // longer; they head for the middle by at most 32 and so stay within the square.
        const Place b = round % 2 ? Place{float(anywhere(random)) / 2, float(anywhere(random)) / 2}
                                  : Place{a.x < 32 ? a.x + float(steps) / 2 : a.x - float(steps) / 2,
                                          a.y < 32 ? a.y + float(steps) / 2 : a.y - float(steps) / 2};
        box = whole;
        Pick();
        Line(a, b);
        Pixels inside;
        for (auto pixel : drawn) {
            if (pixel.first < 40 && pixel.second >= 10) {
                inside.push_back(pixel);
            }
        }
        // x1 is the first column outside and y0 the first row inside, matching the filter above.
        // The order of the pixels is compared too.
        box.x1 = 40;
        box.y0 = 10;
        Pick();
        Line(a, b);
        ASSERT_EQ(drawn, inside) << a.x << ' ' << a.y << " to " << b.x << ' ' << b.y;
    }
}

TEST_F(Coverage, SmoothLinesCoverAboutTheirArea) {
    context->state.enable.bits = EnableLineSmooth;
    std::mt19937 random(4);
    // Half of the greatest width is 3, so ends that keep 8 away from the border leave no fragment
    // outside the buffer.
    std::uniform_real_distribution<float> anywhere(8, Size - 8), widths(1, 6);
    for (int round = 0; round < 500; ++round) {
        Pick();
        context->state.line.quantizedWidth = widths(random);
        const Place a = {anywhere(random), anywhere(random)}, b = {anywhere(random), anywhere(random)};
        Line(a, b, SwRenderLineAntialiased);
        const float area = std::hypot(b.x - a.x, b.y - a.y) * context->state.line.quantizedWidth;
        float covered = 0;
        for (float part : alpha) {
            ASSERT_LE(part, 1);
            covered += part;
        }
        ASSERT_NEAR(covered, area, 3 + area / 6) << round;
        std::sort(drawn.begin(), drawn.end());
        ASSERT_EQ(std::adjacent_find(drawn.begin(), drawn.end()), drawn.end()) << round;
    }
}

// A line of width 1 along y = 5.5 fills row 5 exactly, from x = 5 to 10, in either direction. Five
// fragments in all means that neighbours without coverage are not stored.
TEST_F(Coverage, SmoothLinesThroughCentresAreSharp) {
    context->state.enable.bits = EnableLineSmooth;
    for (const float end : {5.0f, 10.0f}) {
        Pick();
        Line({end, 5.5f}, {15 - end, 5.5f}, SwRenderLineAntialiased);
        EXPECT_EQ(drawn.size(), 5u);
        for (int x = 5; x < 10; ++x) {
            EXPECT_EQ(Alpha(x, 5), 1) << x;
        }
    }
}

// ---- Points --------------------------------------------------------------------------------------------------------

TEST_F(Coverage, PointsAreSquares) {
    // An odd size is centred on the pixel that holds the place, an even one on the nearest pixel
    // corner. For (10.7, 4.2), size 3 starts at (10 - 1, 4 - 1) and size 2 at (11 - 1, 4 - 1).
    struct {
        int size;
        int x, y;  // the first pixel
    } rows[] = {{1, 10, 4}, {2, 10, 3}, {3, 9, 3}};
    for (const auto& row : rows) {
        Pick();
        context->state.point.integerSize = row.size;
        SwRenderPoint(context.get(), At(0, {10.7f, 4.2f}));
        ASSERT_EQ(int(drawn.size()), row.size * row.size);
        EXPECT_EQ(drawn.front(), std::pair(row.x, row.y));
        EXPECT_EQ(drawn.back(), std::pair(row.x + row.size - 1, row.y + row.size - 1));
    }
}

TEST_F(Coverage, SmoothPointsAreDiscs) {
    // The centre is a pixel corner, so four pixels share the disc evenly. An exact quarter of a
    // disc of diameter 1 would be about 0.196; the coverage found is 3/16.
    SwRenderPointAntialiased(context.get(), At(0, {10, 4}));
    EXPECT_EQ(drawn, (Pixels{{9, 3}, {10, 3}, {9, 4}, {10, 4}}));
    EXPECT_EQ(Alpha(9, 3), 0.1875f);
    context->state.point.quantizedSize = 5;
    for (const Place place : {Place{10, 10}, {10.5f, 10.5f}, {10.3f, 10.9f}}) {
        Pick();
        SwRenderPointAntialiased(context.get(), At(0, place));
        EXPECT_NEAR(std::accumulate(alpha.begin(), alpha.end(), 0.0f), 6.25f * 3.14f, 0.5f) << place.x;
    }
}

// ---- Odd numbers ---------------------------------------------------------------------------------------------------

TEST_F(Coverage, NothingComesOfPlacesNowhere) {
    // Values that are no number, have no end, or lie far beyond any window. Nothing is cleared
    // between the drawings, so one check at the end serves for them all.
    const float odd[] = {NAN, INFINITY, -INFINITY, 1e30f, -1e30f};
    for (float value : odd) {
        for (const TriangleProc fill : {SwFillTriangle, SwFillTriangleAntialiased}) {
            Triangle({value, 1}, {20, 5}, {7, 30}, fill);
            Triangle({3, 1}, {20, value}, {7, 30}, fill);
            Triangle({3, 1}, {value, value}, {value, 30}, fill);
        }
        for (const LineProc draw : {SwRenderLine, SwRenderLineAntialiased}) {
            Line({value, 1}, {20, 5}, draw);
            Line({3, 1}, {20, value}, draw);
        }
        for (const PointProc draw : {SwRenderPoint, SwRenderPointAntialiased}) {
            draw(context.get(), At(0, {value, 5}));
            draw(context.get(), At(0, {5, value}));
        }
    }
    EXPECT_EQ(drawn, Pixels());
    // Sizes far beyond the buffer must be cut to it: each of the two points fills the 64 by 64
    // pixels once.
    context->state.point.quantizedSize = 1e9f;
    context->state.point.integerSize = 1 << 30;
    SwRenderPointAntialiased(context.get(), At(0, {5, 5}));
    SwRenderPoint(context.get(), At(0, {5, 5}));
    EXPECT_EQ(drawn.size(), 2u * Size * Size);
    // An empty box lets nothing through, so the count must stay where the two points left it.
    context->window.clipBox = {};
    SwRenderPoint(context.get(), At(0, {5, 5}));
    Line({5, 5}, {20, 10});
    Triangle({0, 0}, {Size, 0}, {0, Size});
    Triangle({0, 0}, {Size, 0}, {0, Size}, SwFillTriangleAntialiased);
    EXPECT_EQ(drawn.size(), 2u * Size * Size);
}

}  // namespace
