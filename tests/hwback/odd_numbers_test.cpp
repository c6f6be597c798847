// Numbers that are none, or have no end, don't reach the card as places.
#include <climits>
#include <cmath>
#include <limits>
#include <utility>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

// Puts extreme floats through OpenGL state that ends up as places, depths or sizes, and expects
// the simulated card to report no fault. Each entry of Rows feeds one number into one piece of
// state, and DrawAll then draws every kind of primitive, a bitmap and an image. The test runs
// every row with every number, filled and as outlines, in a window of its own, so that no odd
// state outlives its case. Besides NaN and the infinities there are values close to the largest
// float, which overflow when doubled, and one too small for a normal float.
constexpr float Numbers[] = {std::numeric_limits<float>::quiet_NaN(),
                             std::numeric_limits<float>::infinity(),
                             -std::numeric_limits<float>::infinity(),
                             3e38f,
                             -3e38f,
                             1e-42f};

void UseTexture() {
    const uint32_t texels[4] = {};
    // The default filter wants smaller levels, and with only this one the texture would be
    // incomplete and go unused.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glEnable(GL_TEXTURE_2D);
}

void SetTextureMatrix(int element, float number) {
    float matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    // The matrix is stored by columns: element 0 scales s, element 3 lets s add to q, and element
    // 15 scales q itself.
    matrix[element] = number;
    glMatrixMode(GL_TEXTURE);
    glLoadMatrixf(matrix);
    // Later calls such as glScalef expect the modelview matrix to be current.
    glMatrixMode(GL_MODELVIEW);
    UseTexture();
}

void OffsetPolygons(float factor, float units) {
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_POLYGON_OFFSET_FILL);
    // Needed beside the fill switch because the test also draws polygons as outlines.
    glEnable(GL_POLYGON_OFFSET_LINE);
    glPolygonOffset(factor, units);
}

void SizePoints(float attenuation, float least, float greatest) {
    const auto set = ExtensionProc<PFNGLPOINTPARAMETERFVARBPROC>("glPointParameterfvARB");
    const float factors[] = {1, attenuation, 0};
    set(GL_POINT_DISTANCE_ATTENUATION_ARB, factors);
    set(GL_POINT_SIZE_MIN_ARB, &least);
    set(GL_POINT_SIZE_MAX_ARB, &greatest);
    // Large enough for the limits to decide. The corners are 0.75 from the eye, so an attenuation
    // of 1 gives 1e6 / sqrt(1.75), about 756000, far over the usual greatest size of 64.
    glPointSize(1e6f);
}

const struct {
    const char* name;
    void (*set)(float number);
} Rows[] = {
    {"near depth", [](float number) { glDepthRange(number, 1); }},
    {"far depth", [](float number) { glDepthRange(0, number); }},
    {"q", [](float number) { UseTexture(), glTexCoord4f(1, 1, 0, number); }},
    {"s", [](float number) { UseTexture(), glTexCoord4f(number, 1, 0, 1); }},
    {"texture matrix", [](float number) { SetTextureMatrix(0, number); }},
    {"projective texture matrix", [](float number) { SetTextureMatrix(3, number); }},
    {"last of the texture matrix", [](float number) { SetTextureMatrix(15, number); }},
    {"polygon offset", [](float number) { OffsetPolygons(number, 0); }},
    {"polygon offset units", [](float number) { OffsetPolygons(0, number); }},
    {"both polygon offsets", [](float number) { OffsetPolygons(number, number); }},
    {"window position",
     [](float number) { ExtensionProc<PFNGLWINDOWPOS3FARBPROC>("glWindowPos3fARB")(10, 10, number); }},
    {"window position sideways",
     [](float number) { ExtensionProc<PFNGLWINDOWPOS3FARBPROC>("glWindowPos3fARB")(number, 10, 0); }},
    {"raster position", [](float number) { glRasterPos4f(0, 0, 0, number); }},
    {"point size", [](float number) { glPointSize(number); }},
    {"line width", [](float number) { glLineWidth(number); }},
    {"attenuation", [](float number) { SizePoints(number, 1, 64); }},
    {"least point size", [](float number) { SizePoints(1, number, 64); }},
    {"greatest point size", [](float number) { SizePoints(1, 1, number); }},
    {"modelview matrix", [](float number) { glScalef(1, number, 1); }},
    {"vertex",
     [](float number) {
         // Only the middle corner is odd, so the triangle has edges from ordinary places to one
         // that is none.
         glBegin(GL_TRIANGLES), glVertex3f(0, 0, 0), glVertex3f(1, number, 0), glVertex3f(1, 1, 0), glEnd();
     }},
    {"zoom", [](float number) { glPixelZoom(number, 1); }},
    {"viewport beside a scissor box",
     [](float number) {
         // A viewport takes integers, and converting NaN or infinity to one is undefined, so the
         // sign picks an extreme instead. NaN compares false and gives INT_MIN. INT_MAX plus the
         // width of 64 no longer fits an int.
         glEnable(GL_SCISSOR_TEST), glScissor(0, 0, 64, 64), glViewport(number > 0 ? INT_MAX : INT_MIN, 0, 64, 64);
     }},
};

void DrawAll() {
    // Rows of a bitmap are padded to four bytes by default, so eight rows of one byte each take
    // 32.
    const GLubyte bits[32] = {0xFF, 0xFF, 0xFF};
    // The modes are consecutive numbers from GL_POINTS to GL_POLYGON.
    for (GLenum mode = GL_POINTS; mode <= GL_POLYGON; ++mode) {
        glBegin(mode);
        for (const auto& corner : {std::pair{-0.5f, -0.5f}, {0.5f, -0.5f}, {0.5f, 0.5f}, {-0.5f, 0.5f}}) {
            // The depth slopes with x, which gives the factor of a polygon offset something to
            // multiply.
            glVertex3f(corner.first, corner.second, corner.first / 2);
        }
        glEnd();
    }
    glBitmap(8, 8, 0, 0, 0, 0, bits);
    glDrawPixels(2, 2, GL_RGBA, GL_UNSIGNED_BYTE, bits);
    // All drawing has to be carried out before the faults are collected.
    glFinish();
}

class OddNumbers : public testing::TestWithParam<Machine> {};
FOR_EACH_MACHINE(OddNumbers);

TEST_P(OddNumbers, ReachNoPlaceOfTheCard) {
    const MachineInUse machine(GetParam());
    Sim::CollectFaults(true);
    for (const auto& row : Rows) {
        for (const float number : Numbers) {
            for (const bool outlines : {false, true}) {
                TestWindow window({.client = {0, 0, 64, 64}});
                glPolygonMode(GL_FRONT_AND_BACK, outlines ? GL_LINE : GL_FILL);
                row.set(number);
                DrawAll();
                const std::vector<std::string> faults = Sim::TakeFaults();
                // The message is built only after a failure, so faults[0] is never read from an
                // empty list.
                EXPECT_TRUE(faults.empty())
                    << row.name << ", " << number << ", outlines " << outlines << ": " << faults[0];
            }
        }
    }
}

}  // namespace
