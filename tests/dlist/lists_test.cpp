// Display lists: they show what the calls would have shown.
#include <cmath>
#include <vector>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

uint32_t NextError() {
    return glGetError();
}

float Translation() {
    float matrix[16];
    glGetFloatv(GL_MODELVIEW_MATRIX, matrix);
    return matrix[12];
}

struct Lists : testing::Test {
    TestWindow window{{.client = {0, 0, 64, 64}}};
};

TEST_F(Lists, RefuseWhatIsWrong) {
    EXPECT_EQ(glGenLists(3), 1u);
    glNewList(0, GL_COMPILE);
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_VALUE));
    glNewList(5, GL_RENDER);
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_ENUM));
    glEndList();
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_OPERATION));
    glNewList(5, GL_COMPILE);
    glNewList(6, GL_COMPILE);
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_OPERATION));
    glMaterialf(GL_FRONT, GL_SHININESS, 200);
    EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR));  // comes when the list runs
    glEndList();
    for (int i = 0; i < 2; ++i) {
        glCallList(5);
        EXPECT_EQ(NextError(), GLenum(GL_INVALID_VALUE));
    }
    EXPECT_TRUE(glIsList(5));
    EXPECT_FALSE(glIsList(6));
    glDeleteLists(5, 1);
    EXPECT_FALSE(glIsList(5));
    glCallList(5);
    EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR));
}

TEST_F(Lists, CallEachOtherAndThemselves) {
    glNewList(1, GL_COMPILE);
    glTranslatef(1, 0, 0);
    glCallList(1);
    glEndList();
    EXPECT_EQ(Translation(), 0);
    glCallList(1);
    EXPECT_EQ(Translation(), 64);
    glCallList(1);
    EXPECT_EQ(Translation(), 128);

    glLoadIdentity();
    for (GLuint list : {258, 3, 11, 12}) {
        glNewList(list, GL_COMPILE);
        glTranslated(list, 0, 0);
        glEndList();
    }
    const uint8_t pairs[] = {1, 2, 0, 3, 0xFF, 0xFF};
    glCallLists(3, GL_2_BYTES, pairs);
    EXPECT_EQ(Translation(), 261);
    glListBase(10);
    const float floats[] = {1.7f, 2.2f};
    glNewList(20, GL_COMPILE);
    glCallLists(2, GL_FLOAT, floats);
    glEndList();
    glCallList(20);
    EXPECT_EQ(Translation(), 261 + 23);
    glCallLists(1, GL_DOUBLE, floats);
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_ENUM));
}

// A list that ends itself while it runs, and one that is compiled while it runs.
TEST_F(Lists, ExecuteWhileTheyAreCompiled) {
    glNewList(7, GL_COMPILE_AND_EXECUTE);
    glTranslatef(2, 0, 0);
    glRectf(-1, -1, 1, 1);
    glEndList();
    EXPECT_EQ(Translation(), 2);
    glCallList(7);
    EXPECT_EQ(Translation(), 4);
}

// Data that the application changes afterwards, and pixel state that it changes before the list runs.
TEST_F(Lists, KeepWhatTheyWereGiven) {
    std::vector<uint8_t> image(64 * 4, 0);
    image[5 * 4 + 1] = 200;
    float matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1}, color[] = {0.25f, 0.5f, 0.75f, 1};
    const auto windowPos = ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB");
    glNewList(1, GL_COMPILE);
    glMultMatrixf(matrix);
    glLightfv(GL_LIGHT0, GL_DIFFUSE, color);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 8);
    glPixelStorei(GL_UNPACK_SKIP_PIXELS, 5);
    windowPos(0, 0);
    glDrawPixels(1, 1, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
    glEndList();
    std::fill(image.begin(), image.end(), uint8_t(9));
    matrix[12] = color[0] = 99;
    glPixelStorei(GL_UNPACK_SKIP_PIXELS, 3);
    glClear(GL_COLOR_BUFFER_BIT);
    glCallList(1);
    EXPECT_EQ(Translation(), 5);
    float diffuse[4];
    glGetLightfv(GL_LIGHT0, GL_DIFFUSE, diffuse);
    EXPECT_EQ(diffuse[0], 0.25f);
    EXPECT_EQ(diffuse[2], 0.75f);
    EXPECT_EQ(DrawnPicture().At(0, 0), 0x00C800u);
    GLint skip = 0;
    glGetIntegerv(GL_UNPACK_SKIP_PIXELS, &skip);
    EXPECT_EQ(skip, 3);
}

// Calls whose data counts otherwise than a colour or a matrix.
TEST_F(Lists, KeepParametersOfPrograms) {
    const auto set = ExtensionProc<PFNGLPROGRAMENVPARAMETER4FVARBPROC>("glProgramEnvParameter4fvARB");
    const auto get = ExtensionProc<PFNGLGETPROGRAMENVPARAMETERFVARBPROC>("glGetProgramEnvParameterfvARB");
    float values[] = {1, 2, 3, 4}, read[4] = {};
    glNewList(1, GL_COMPILE);
    set(GL_VERTEX_PROGRAM_ARB, 7, values);
    glEnableClientState(GL_NORMAL_ARRAY);
    glEnable(GL_VERTEX_ARRAY);
    glEnable(GL_FOG);
    EXPECT_TRUE(glIsEnabled(GL_VERTEX_ARRAY));
    EXPECT_FALSE(glIsEnabled(GL_FOG));
    glEndList();
    glDisable(GL_VERTEX_ARRAY);
    std::fill_n(values, 4, 0.0f);
    glCallList(1);
    EXPECT_FALSE(glIsEnabled(GL_VERTEX_ARRAY));
    EXPECT_TRUE(glIsEnabled(GL_FOG));
    get(GL_VERTEX_PROGRAM_ARB, 7, read);
    EXPECT_EQ(read[0], 1);
    EXPECT_EQ(read[3], 4);
}

// Contexts that share them, and the end of the one that made them.
TEST_F(Lists, OutliveTheirContext) {
    const HGLRC other = wglCreateContext(window.dc);
    ASSERT_TRUE(wglShareLists(window.context, other));
    glNewList(9, GL_COMPILE);
    glTranslatef(3, 0, 0);
    glEndList();
    wglMakeCurrent(window.dc, other);
    wglDeleteContext(window.context);
    window.context = other;
    glCallList(9);
    EXPECT_EQ(Translation(), 3);
}

class ListPictures : public ChipTest {};
FOR_EACH_CHIP(ListPictures);

void DrawScene() {
    glClear(GL_COLOR_BUFFER_BIT);
    for (GLenum mode : {GL_TRIANGLE_STRIP, GL_LINES, GL_POLYGON}) {
        glBegin(mode);
        for (int i = 0; i < 40; ++i) {
            const float angle = 0.157f * float(i), radius = i & 1 ? 0.9f : 0.5f;
            glColor3ub(GLubyte(i * 6), GLubyte(255 - i * 6), 128);
            const float place[] = {radius * std::cos(angle), radius * std::sin(angle)};
            glVertex2fv(place);
        }
        glEnd();
        glRotatef(10, 0, 0, 1);
    }
    glColor3f(1, 0, 0);
    glRectf(-0.2f, -0.2f, 0.2f, 0.2f);
}

TEST_P(ListPictures, AreThoseOfTheCalls) {
    TestWindow window({.client = {0, 0, 128, 128}});
    DrawScene();
    const Picture expected = DrawnPicture();
    glLoadIdentity();
    glClear(GL_COLOR_BUFFER_BIT);
    glNewList(1, GL_COMPILE);
    DrawScene();
    glEndList();
    EXPECT_EQ(DrawnPicture().Count(0), 128 * 128);
    glCallList(1);
    EXPECT_TRUE(DrawnPicture() == expected);
}

}  // namespace
