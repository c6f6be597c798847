// State whose effect only the picture shows, by each chip.
#include <climits>

#include <GL/gl.h>
#include <GL/glext.h>

#include "support/chips.h"

namespace {

class DrawingState : public ChipTest {};
FOR_EACH_CHIP(DrawingState);

Picture DrawEverywhere() {
    glDisable(GL_SCISSOR_TEST);
    glClear(GL_COLOR_BUFFER_BIT);
    glEnable(GL_SCISSOR_TEST);
    glRectf(-1, -1, 1, 1);
    return DrawnPicture();
}

TEST_P(DrawingState, BoxesOfAnySizeClip) {
    constexpr uint32_t white = 0xFFFFFF;
    TestWindow window({.client = {100, 50, 200, 150}});
    const struct {
        int x, y, width, height, pixels;
    } boxes[] = {
        {10, 20, 30, 40, 1200},
        {0, 0, INT_MAX, INT_MAX, 10000},
        {90, 80, INT_MAX, INT_MAX, 200},
        {-10, -10, 20, 20, 100},
        {100, 0, 10, 10, 0},
        {INT_MAX, 0, INT_MAX, 10, 0},
        {INT_MIN, INT_MIN, 100, 99, 0},
        {5, 5, 0, 10, 0},
        {-50, 0, 50, 100, 0},
    };
    for (const auto& box : boxes) {
        glScissor(box.x, box.y, box.width, box.height);
        EXPECT_EQ(DrawEverywhere().Count(white), box.pixels) << box.x << ", " << box.y;
    }
    glScissor(0, 0, 100, 100);
    for (const auto& [x, pixels] : {std::pair(60, 40 * 100), {100, 0}, {-100, 0}, {5000, 0}, {-30, 70 * 100}}) {
        glViewport(x, 0, 100, 100);
        EXPECT_EQ(DrawEverywhere().Count(white), pixels) << x;
    }
}

// The scale is needed from the first vertex on, also when the matrix was there before the switch.
TEST_P(DrawingState, RescaledNormalsLightLikeUnitOnes) {
    TestWindow window({.client = {100, 50, 200, 150}});
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    const Picture plain = DrawEverywhere();
    glScalef(0.5f, 0.5f, 0.5f);
    glEnable(GL_SCISSOR_TEST);
    const uint32_t unscaled = DrawEverywhere().At(50, 50);
    EXPECT_NE(unscaled, plain.At(50, 50));
    glEnable(GL_RESCALE_NORMAL_EXT);
    EXPECT_EQ(DrawEverywhere().At(50, 50), plain.At(50, 50));
    glDisable(GL_RESCALE_NORMAL_EXT);
    EXPECT_EQ(DrawEverywhere().At(50, 50), unscaled);
}

TEST_P(DrawingState, TrianglesComeBackAfterBothFacesWereCulled) {
    TestWindow window({.client = {100, 50, 200, 150}});
    const Picture whole = DrawEverywhere();
    glEnable(GL_CULL_FACE);
    glCullFace(GL_FRONT_AND_BACK);
    EXPECT_EQ(DrawEverywhere().Count(0xFFFFFF), 0);
    glCullFace(GL_BACK);
    EXPECT_TRUE(DrawEverywhere() == whole);
    glCullFace(GL_FRONT_AND_BACK);
    EXPECT_EQ(DrawEverywhere().Count(0xFFFFFF), 0);
    glDisable(GL_CULL_FACE);
    EXPECT_TRUE(DrawEverywhere() == whole);
}

}  // namespace
