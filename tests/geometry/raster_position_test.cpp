// The raster position takes the road of a vertex that the driver transforms by itself.
#include <array>

#include "support/chips.h"

namespace {

// In coordinates of the window, with the w before the division as the fourth.
std::array<float, 4> Position() {
    std::array<float, 4> position;
    glGetFloatv(GL_CURRENT_RASTER_POSITION, position.data());
    return position;
}

bool IsValid() {
    GLboolean valid;
    glGetBooleanv(GL_CURRENT_RASTER_POSITION_VALID, &valid);
    return valid;
}

void ExpectPosition(float x, float y, float z) {
    const auto position = Position();
    // The numbers mean nothing while the position is invalid, so this is asked as well.
    EXPECT_TRUE(IsValid());
    EXPECT_NEAR(position[0], x, 0.01);
    EXPECT_NEAR(position[1], y, 0.01);
    EXPECT_NEAR(position[2], z, 0.0001);
}

// Each test gets a fresh window and so fresh matrices. Its sides differ, so that x and y can't be
// mixed up unnoticed.
struct RasterPosition : testing::Test {
    TestWindow window{{.client = {0, 0, 200, 100}}};
};

TEST_F(RasterPosition, IsTransformedAndProjected) {
    glRasterPos2f(0, 0);
    ExpectPosition(100, 50, 0.5f);
    glRasterPos3f(0.5f, -0.5f, 1);
    ExpectPosition(150, 25, 1);
    // Divided by 2, this is (0.5, 0.5): 1.5 x 100 and 1.5 x 50.
    glRasterPos4f(1, 1, 0, 2);
    ExpectPosition(150, 75, 0.5f);
    glTranslatef(0.5f, 0, 0);
    glRasterPos2f(0, 0);
    ExpectPosition(150, 50, 0.5f);

    glMatrixMode(GL_PROJECTION);
    glFrustum(-1, 1, -1, 1, 1, 3);
    glMatrixMode(GL_MODELVIEW);
    // Drops the shift of 0.5 from above, which would move the result.
    glLoadIdentity();
    glTranslatef(0, 0, -2);
    // At an eye z of -2, w is 2 and the z before the division is 1. So x and y become 0.5, and the
    // depth is (0.5 + 1) / 2 = 0.75.
    glRasterPos2f(1, 1);
    ExpectPosition(150, 75, 0.75f);
    float distance;  // as the z of eye coordinates
    glGetFloatv(GL_CURRENT_RASTER_DISTANCE, &distance);
    EXPECT_EQ(distance, -2);
}

TEST_F(RasterPosition, IsInvalidOutsideTheVolumeAndBehindPlanes) {
    for (int axis = 0; axis < 3; ++axis) {
        for (float sign : {-1.0f, 1.0f}) {
            float place[3] = {};
            place[axis] = sign;
            glRasterPos3fv(place);
            // The border itself still belongs to the volume.
            EXPECT_TRUE(IsValid()) << axis;
            place[axis] = sign * 1.01f;
            glRasterPos3fv(place);
            EXPECT_FALSE(IsValid()) << axis;
        }
    }
    const double right[] = {1, 0, 0, -0.5};  // keeps x above 0.5
    glClipPlane(GL_CLIP_PLANE2, right);
    glEnable(GL_CLIP_PLANE2);
    glRasterPos2f(0.4f, 0);
    EXPECT_FALSE(IsValid());
    glRasterPos2f(0.6f, 0);
    ExpectPosition(160, 50, 0.5f);
    glDisable(GL_CLIP_PLANE2);
    // Whether a position is valid is decided when it is set, so it has to be set again after the
    // plane is gone.
    glRasterPos2f(0.4f, 0);
    EXPECT_TRUE(IsValid());
}

TEST_F(RasterPosition, TakesTheCurrentColor) {
    glShadeModel(GL_FLAT);
    // The raster position keeps its own copy of the color, taken when it is set.
    glColor4f(0.2f, 0.4f, 0.6f, 0.8f);
    glRasterPos2f(0, 0);
    float color[4];
    glGetFloatv(GL_CURRENT_RASTER_COLOR, color);
    EXPECT_NEAR(color[0], 0.2f, 0.001);
    EXPECT_NEAR(color[3], 0.8f, 0.001);
    glTranslatef(0, 0, -0.5f);
    glRasterPos2f(0, 0);
    float distance;  // as the z of eye coordinates
    glGetFloatv(GL_CURRENT_RASTER_DISTANCE, &distance);
    // The distance keeps its sign, and -0.5 is exact as a float.
    EXPECT_EQ(distance, -0.5f);
}

}  // namespace
