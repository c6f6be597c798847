// Curves and surfaces. What the evaluators issue is read back as feedback, or looked at.
#include <cmath>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

using Floats = std::vector<float>;

// What a program's calls leave in a feedback buffer.
Floats Feedback(const std::function<void()>& draw, GLenum type = GL_2D) {
    Floats buffer(4096);
    glFeedbackBuffer(GLsizei(buffer.size()), type, buffer.data());
    glRenderMode(GL_FEEDBACK);
    draw();
    const GLint count = glRenderMode(GL_RENDER);
    EXPECT_GE(count, 0);
    buffer.resize(size_t(std::max(count, 0)));
    return buffer;
}

void ExpectNear(const Floats& values, const Floats& expected) {
    ASSERT_EQ(values.size(), expected.size());
    for (size_t i = 0; i < values.size(); ++i) {
        EXPECT_NEAR(values[i], expected[i], 0.01) << i;
    }
}

constexpr float Point = GL_POINT_TOKEN, Line = GL_LINE_TOKEN, FirstLine = GL_LINE_RESET_TOKEN;
constexpr float Straight[] = {0, 0, 0, 1, 0, 0};
// Order 2 by 2: x follows u, y follows v.
constexpr float Square[] = {0, 0, 0, 0, 1, 0, 1, 0, 0, 1, 1, 0};

struct Evaluators : testing::Test {
    TestWindow window{{.client = {0, 0, 100, 100}}};
};

TEST_F(Evaluators, IssueThePointsAndLinesOfAMesh) {
    glMap1f(GL_MAP1_VERTEX_3, 0, 1, 3, 2, Straight);
    glEnable(GL_MAP1_VERTEX_3);
    glMapGrid1f(2, 0, 1);
    const Floats points = {Point, 50, 50, Point, 75, 50, Point, 100, 50};
    ExpectNear(Feedback([] { glEvalMesh1(GL_POINT, 0, 2); }), points);
    ExpectNear(Feedback([] {
                   glBegin(GL_POINTS);
                   for (int i = 0; i < 3; ++i) {
                       i == 1 ? glEvalCoord1f(0.5f) : glEvalPoint1(i);
                   }
                   glEnd();
               }),
               points);
    glNewList(1, GL_COMPILE);
    glEvalMesh1(GL_POINT, 0, 2);
    glEndList();
    ExpectNear(Feedback([] { glCallList(1); }), points);

    glMap2f(GL_MAP2_VERTEX_3, 0, 1, 6, 2, 0, 1, 3, 2, Square);
    glEnable(GL_MAP2_VERTEX_3);
    glMapGrid2f(1, 0, 1, 1, 0, 1);
    ExpectNear(Feedback([] { glEvalMesh2(GL_LINE, 0, 1, 0, 1); }),
               {FirstLine, 50, 100, 50,  50,  Line,      50,  50,  100, 50,  //
                FirstLine, 50, 100, 100, 100, FirstLine, 100, 100, 100, 50});
}

TEST_F(Evaluators, KeepTheirMapAfterAnError) {
    glMap1f(GL_MAP1_VERTEX_3, 0, 1, 3, 2, Straight);
    glEnable(GL_MAP1_VERTEX_3);
    constexpr float other[64] = {};
    const struct {
        const char* what;
        void (*call)(const float* points);
        GLenum error;
    } cases[] = {
        {"stride", [](const float* p) { glMap1f(GL_MAP1_VERTEX_3, 0, 1, 2, 2, p); }, GL_INVALID_VALUE},
        {"order 0", [](const float* p) { glMap1f(GL_MAP1_VERTEX_3, 0, 1, 3, 0, p); }, GL_INVALID_VALUE},
        {"large order", [](const float* p) { glMap1f(GL_MAP1_VERTEX_3, 0, 1, 3, 1 << 30, p); }, GL_INVALID_VALUE},
        {"empty range", [](const float* p) { glMap1f(GL_MAP1_VERTEX_3, 1, 1, 3, 2, p); }, GL_INVALID_VALUE},
        {"target", [](const float* p) { glMap1f(GL_MAP2_VERTEX_3, 0, 1, 3, 2, p); }, GL_INVALID_ENUM},
        {"second order", [](const float* p) { glMap2f(GL_MAP2_VERTEX_3, 0, 1, 3, 2, 0, 1, 3, -1, p); },
         GL_INVALID_VALUE},
        {"grid", [](const float*) { glMapGrid1f(0, 0, 1); }, GL_INVALID_VALUE},
        {"second grid", [](const float*) { glMapGrid2f(1, 0, 1, -5, 0, 1); }, GL_INVALID_VALUE},
        {"mesh mode", [](const float*) { glEvalMesh1(GL_FILL, 0, 1); }, GL_INVALID_ENUM},
        {"mesh inside",
         [](const float*) {
             glBegin(GL_POINTS);
             glEvalMesh1(GL_POINT, 0, 1);
             glEnd();
         },
         GL_INVALID_OPERATION},
    };
    for (const auto& row : cases) {
        row.call(other);
        EXPECT_EQ(glGetError(), row.error) << row.what;
        ExpectNear(Feedback([] {
                       glBegin(GL_POINTS);
                       glEvalCoord1f(0.5f);
                       glEnd();
                   }),
                   {Point, 75, 50});
    }
}

class EvaluatedSurface : public ChipTest {
protected:
    // A tile of the window by a surface; what else it evaluates is up to the test.
    static void UseTile() {
        constexpr float corners[] = {-1, -1, 0, -1, 1, 0, 1, -1, 0, 1, 1, 0};
        glMap2f(GL_MAP2_VERTEX_3, 0, 1, 6, 2, 0, 1, 3, 2, corners);
        glEnable(GL_MAP2_VERTEX_3);
        glMapGrid2f(4, 0, 1, 4, 0, 1);
    }
};

TEST_P(EvaluatedSurface, HasColoursNormalsAndTextures) {
    TestWindow window({.client = {0, 0, 64, 64}});
    UseTile();
    constexpr float colors[] = {1, 0, 0, 1, 1, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 1};  // red at the left, blue at the right
    const auto expectColors = [](const char* what) {
        glEvalMesh2(GL_FILL, 0, 4, 0, 4);
        const Picture picture = DrawnPicture();
        EXPECT_LT(Distance(picture.At(1, 32), 0xFF0000), 12) << what;
        EXPECT_LT(Distance(picture.At(62, 32), 0x0000FF), 12) << what;
        glClear(GL_COLOR_BUFFER_BIT);
    };
    glMap2f(GL_MAP2_COLOR_4, 0, 1, 8, 2, 0, 1, 4, 2, colors);
    glEnable(GL_MAP2_COLOR_4);
    expectColors("plain");

    // The light stands before the surface, whose normals come by themselves.
    constexpr float black[4] = {};
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, black);
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    glColorMaterial(GL_FRONT_AND_BACK, GL_DIFFUSE);
    glEnable(GL_COLOR_MATERIAL);
    glEnable(GL_AUTO_NORMAL);
    glNormal3f(1, 0, 0);
    expectColors("lit");
    constexpr float mirrored[] = {1, -1, 0, 1, 1, 0, -1, -1, 0, -1, 1, 0};  // given from right to left
    glMap2f(GL_MAP2_VERTEX_3, 1, 0, 6, 2, 0, 1, 3, 2, mirrored);
    expectColors("mirrored");
    UseTile();
    glDisable(GL_LIGHTING);
    glDisable(GL_MAP2_COLOR_4);

    constexpr float places[] = {0, 0, 0, 1, 1, 0, 1, 1};
    constexpr uint8_t texels[] = {255, 0, 0, 255, 0, 0, 255, 255};  // the same, by two texels
    glMap2f(GL_MAP2_TEXTURE_COORD_2, 0, 1, 4, 2, 0, 1, 2, 2, places);
    glEnable(GL_MAP2_TEXTURE_COORD_2);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glEnable(GL_TEXTURE_2D);
    glColor3f(1, 1, 1);
    expectColors("textured");
    glNewList(1, GL_COMPILE);
    glEvalMesh2(GL_FILL, 0, 4, 0, 4);
    glEndList();
    glCallList(1);
    EXPECT_LT(Distance(DrawnPicture().At(1, 32), 0xFF0000), 12);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

FOR_EACH_CHIP(EvaluatedSurface);

}  // namespace
