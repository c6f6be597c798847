// Which pixels a triangle gets, by the procedure that fills it.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "glcore/glcore.h"
#include "swrast/swrast.h"

namespace {

// Triangles are filled on a bare context whose span procedure is replaced by a counter, so the
// tests see the spans themselves before any fragment is coloured or stored. Draw sets the three
// corners and calls SwFillTriangle, and the counter adds one to hits for each pixel of a span. The
// counts last for the whole test, which lets many triangles be checked together.
constexpr int Size = 64, Origin = 6144;

// A context whose spans count how often they hit each pixel.
class Fill : public testing::Test {
protected:
    void SetUp() override {
        context->window.originX = context->window.originY = Origin;
        context->window.originXF = context->window.originYF = Origin;
        context->window.scale[0] = context->window.scale[1] = Size / 2;
        context->window.center[0] = context->window.center[1] = Origin + Size / 2;
        context->window.clipBox = {Origin, Origin, Origin + Size, Origin + Size};
        context->buffers.draw = &context->buffers.back;
        std::fill_n(context->colorScales.toBuffer, 4, 1.0f);
        context->geometry.provoking = &corners[2];
        for (Vertex& corner : corners) {
            corner.colors = &corner.frontColor;
        }
        current = this;
        // A lambda without captures, as the hook is a plain function pointer; it reaches the
        // fixture through current, which must be set before anything is drawn. A span outside the
        // square makes at() throw instead of writing beside the counts.
        context->raster.procs.span.run = [](GLContext* context) {
            const SpanState& span = context->raster.span;
            for (int i = 0; i < span.length; ++i) {
                ++current->hits.at(size_t((span.y - Origin) * Size + span.x - Origin + i));
            }
        };
    }
    struct Place {
        float x, y;
    };
    // Takes places from 0 to Size and adds Origin, which the counter takes off again.
    void Draw(Place a, Place b, Place c) {
        const Place places[] = {a, b, c};
        for (int i = 0; i < 3; ++i) {
            corners[i].window[0] = Origin + places[i].x;
            corners[i].window[1] = Origin + places[i].y;
        }
        SwFillTriangle(context.get(), &corners[0], &corners[1], &corners[2]);
    }
    int Hits(int x, int y) const { return hits[size_t(y * Size + x)]; }

    std::unique_ptr<GLContext> context = std::make_unique<GLContext>();
    Vertex corners[3] = {};
    std::vector<int> hits = std::vector<int>(Size * Size);
    static inline Fill* current;
};

TEST_F(Fill, OwnsCentresOnItsRightAndLowerEdges) {
    Draw({0.5f, 0.5f}, {4.5f, 0.5f}, {0.5f, 4.5f});
    for (int y = 0; y < 6; ++y) {
        for (int x = 0; x < 6; ++x) {
            // Column 0 and row 0 have their centres on edges that are not owned. Centres on the
            // slope, where x + y = 4, count as inside.
            EXPECT_EQ(Hits(x, y), x > 0 && y > 0 && x + y <= 4) << x << ' ' << y;
        }
    }
}

// Fans around a random point: every pixel of the square once, whatever the corners.
TEST_F(Fill, NeighboursShareNoPixelAndLeaveNone) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> anywhere(0, Size);
    // Six triangles tile the square in each round and the counts go on, so after round n every
    // pixel must have exactly n hits.
    for (int round = 1; round <= 500; ++round) {
        const Place middle = {anywhere(random), anywhere(random)};
        const Place ring[] = {
            {0, 0}, {anywhere(random), 0}, {Size, 0}, {Size, anywhere(random)}, {Size, Size}, {0, Size}, {0, 0}};
        for (int i = 0; i < 6; ++i) {
            Draw(middle, ring[i], ring[i + 1]);
        }
        for (int hit : hits) {
            ASSERT_EQ(hit, round) << middle.x << ' ' << middle.y;
        }
    }
}

TEST_F(Fill, DropsWhatLiesNowhere) {
    const float odd[] = {NAN, INFINITY, -INFINITY, 1e30f, -1e30f};
    for (float value : odd) {
        Draw({value, 1}, {20, 5}, {7, 30});
        Draw({3, 1}, {20, value}, {7, 30});
        Draw({3, 1}, {value, value}, {value, 30});
    }
    for (int hit : hits) {
        ASSERT_EQ(hit, 0);
    }
    // An ordinary triangle afterwards must still be filled, so the odd ones have left nothing
    // behind that stops drawing.
    Draw({0, 0}, {Size, 0}, {0, Size});
    EXPECT_EQ(Hits(3, 3), 1);
}

}  // namespace
