// Display lists: they show what the calls would have shown.
#include <atomic>
#include <climits>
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
    glNewList(6, GL_RENDER);
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_ENUM));
    glBegin(GL_LINES);
    glEndList();  // nothing has begun
    glEnd();
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_OPERATION));
    EXPECT_TRUE(glIsList(5));
    EXPECT_FALSE(glIsList(6));
    glDeleteLists(5, 1);
    EXPECT_FALSE(glIsList(5));
    glCallList(5);
    EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR));
}

// A list that executes what it records begins a primitive for the program, too.
TEST_F(Lists, NeitherBeginNorEndInsidePrimitives) {
    glBegin(GL_LINES);
    glNewList(5, GL_COMPILE);
    glEnd();
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_OPERATION));
    glEndList();
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_OPERATION));
    glNewList(5, GL_COMPILE_AND_EXECUTE);
    glBegin(GL_QUADS);
    glVertex2f(-1, -1);
    glVertex2f(1, -1);
    glEndList();
    glVertex2f(1, 1);
    glVertex2f(-1, 1);
    glEnd();
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_OPERATION));
    glEndList();
    EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR));
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 64 * 64);
    glClear(GL_COLOR_BUFFER_BIT);
    glCallList(5);
    EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR));
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 64 * 64);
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
    for (GLuint list : {258, 3, 11, 12, 0xFFFF}) {
        glNewList(list, GL_COMPILE);
        glTranslated(list, 0, 0);
        glEndList();
    }
    const uint8_t pairs[] = {1, 2, 0, 3, 0xFF, 0xFF};
    glCallLists(3, GL_2_BYTES, pairs);
    EXPECT_EQ(Translation(), 258 + 3 + 0xFFFF);
    glLoadIdentity();
    glListBase(10);
    const float floats[] = {1.7f, 2.2f};
    glNewList(20, GL_COMPILE);
    glCallLists(2, GL_FLOAT, floats);
    glEndList();
    glCallList(20);
    EXPECT_EQ(Translation(), 23);
    glCallLists(1, GL_DOUBLE, floats);
    EXPECT_EQ(NextError(), GLenum(GL_INVALID_ENUM));
}

// Errors of what a list calls come when it runs.
TEST_F(Lists, PutErrorsOff) {
    const struct {
        GLenum error;
        void (*call)();
    } calls[] = {
        {GL_INVALID_VALUE, [] { glMaterialf(GL_FRONT, GL_SHININESS, 200); }},
        {GL_INVALID_ENUM, [] { glLightf(GL_LIGHT0, GL_POSITION, 1); }},
        {GL_INVALID_VALUE,
         [] { glMaterialf(GL_FRONT, GL_SHININESS, 200), glLightf(GL_LIGHT0, GL_POSITION, 1); }},  // the first is kept
        {GL_INVALID_VALUE, [] { glPixelMapusv(GL_PIXEL_MAP_I_TO_I, -1, nullptr); }},
        {GL_INVALID_VALUE, [] { glPrioritizeTextures(-1, nullptr, nullptr); }},
        {GL_INVALID_ENUM, [] { glCallList(0); }},
        {GL_INVALID_VALUE, [] { glCallLists(-1, GL_INT, nullptr); }},
        {GL_INVALID_ENUM, [] { glBegin(10); }},
        {GL_INVALID_VALUE, [] { glBitmap(-1, 1, 0, 0, 0, 0, nullptr); }},
        {GL_INVALID_VALUE, [] { glTexImage2D(GL_TEXTURE_2D, 0, 3, 8, 8, 2, GL_RGB, GL_UNSIGNED_BYTE, nullptr); }},
        {GL_INVALID_VALUE, [] { glMap1f(GL_MAP1_VERTEX_3, 1, 1, 3, 2, nullptr); }},
        {GL_INVALID_ENUM,
         [] {
             const auto load = ExtensionProc<PFNGLPROGRAMSTRINGARBPROC>("glProgramStringARB");
             load(GL_VERTEX_PROGRAM_ARB, 0, 14, "!!ARBvp1.0 END");  // of no known format
         }},
    };
    for (const auto& row : calls) {
        const auto place = &row - calls;
        glNewList(1, GL_COMPILE);
        row.call();
        glEndList();
        EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR)) << place;
        for (int i = 0; i < 2; ++i) {
            glCallList(1);
            EXPECT_EQ(NextError(), row.error) << place;
            EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR)) << place;
        }
    }
}

TEST_F(Lists, EndWhenTheyCallThemselvesTwice) {
    glNewList(1, GL_COMPILE);
    glTranslatef(1, 0, 0);
    glCallList(1);
    glCallList(1);
    glEndList();
    glCallList(1);
    EXPECT_EQ(Translation(), 64);
    glNewList(2, GL_COMPILE_AND_EXECUTE);
    glCallList(1);
    EXPECT_EQ(Translation(), 128);
    glEndList();
    glCallList(2);
    EXPECT_EQ(Translation(), 128 + 63);
}

TEST_F(Lists, RunInTheOrderOfTheirNames) {
    std::vector<GLushort> names;
    for (GLushort name = 1; name <= 600; ++name) {
        glNewList(name, GL_COMPILE);
        glLoadName(name);
        glEndList();
        names.push_back(name);
    }
    std::vector<GLuint> hits(4 * 600);
    glSelectBuffer(GLsizei(hits.size()), hits.data());
    glRenderMode(GL_SELECT);
    glInitNames();
    glPushName(0);
    glNewList(601, GL_COMPILE);
    glRectf(-1, -1, 1, 1);
    glEndList();
    std::vector<GLushort> all;
    for (GLushort name : names) {
        all.insert(all.end(), {name, 601});
    }
    glNewList(602, GL_COMPILE);
    glListBase(0);
    glCallLists(GLsizei(all.size()), GL_UNSIGNED_SHORT, all.data());
    glEndList();
    glListBase(7);
    glCallList(602);
    ASSERT_EQ(glRenderMode(GL_RENDER), 600);
    for (size_t i = 0; i < 600; ++i) {
        ASSERT_EQ(hits[4 * i + 3], i + 1);
    }
}

// A program that wants one more context while it builds its lists.
TEST_F(Lists, GoOnAfterAnotherContext) {
    const HGLRC other = wglCreateContext(window.dc);
    glNewList(5, GL_COMPILE);
    glTranslatef(1, 0, 0);
    wglMakeCurrent(window.dc, other);
    glTranslatef(8, 0, 0);
    EXPECT_EQ(Translation(), 8);
    wglMakeCurrent(window.dc, window.context);
    glTranslatef(2, 0, 0);
    EXPECT_EQ(Translation(), 0);
    EXPECT_TRUE(wglShareLists(other, window.context));
    glEndList();
    glCallList(5);
    EXPECT_EQ(Translation(), 3);
    wglMakeCurrent(window.dc, other);
    glCallList(5);
    EXPECT_EQ(Translation(), 8 + 3);
    glNewList(5, GL_COMPILE);
    glTranslatef(1, 0, 0);
    wglMakeCurrent(window.dc, window.context);
    wglDeleteContext(other);  // in the middle of its list
    glCallList(5);
    EXPECT_EQ(Translation(), 6);
}

// Whatever call finds no memory: either it counts or it doesn't, and the program hears of it.
TEST_F(Lists, SurviveWantOfMemory) {
    const std::vector<float> map(100000, 0.5f);
    for (GLenum mode : {GL_COMPILE, GL_COMPILE_AND_EXECUTE}) {
        bool failed = true;
        for (int skip = 0; failed; ++skip) {
            ASSERT_LT(skip, 100);
            glNewList(1, GL_COMPILE);
            glTranslatef(1024, 0, 0);
            glEndList();
            glLoadIdentity();
            Sim::Fail("GlobalAlloc", skip);
            glNewList(1, mode);
            for (int bit = 0; bit < 4; ++bit) {
                glPixelMapfv(GL_PIXEL_MAP_R_TO_R, 1 << (bit * 4), map.data());
                glTranslatef(float(1 << bit), 0, 0);
            }
            glBegin(GL_LINES);
            glVertex2f(0, 0);
            glVertex2f(1, 1);
            glEnd();
            glEndList();
            Sim::StopFailing("GlobalAlloc");
            const GLenum error = NextError();
            failed = error != GL_NO_ERROR;
            const float executed = Translation();
            glLoadIdentity();
            glCallList(1);
            const float recorded = Translation();
            EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR));
            if (failed) {
                EXPECT_EQ(error, GLenum(GL_OUT_OF_MEMORY));
                EXPECT_TRUE(recorded == 1024 || mode == GL_COMPILE || recorded == executed) << skip;
            } else {
                EXPECT_EQ(recorded, 15);
            }
        }
    }
}

// The calls of glMaterial in a row are one record, which ends with its list.
TEST_F(Lists, DoNotGoOnWithTheMaterialsOfTheLast) {
    float color[4] = {0.5f, 0.5f, 0.5f, 1}, found[4];
    glNewList(1, GL_COMPILE);
    glMaterialfv(GL_FRONT, GL_DIFFUSE, color);
    glEndList();
    color[0] = 0.25f;
    glNewList(2, GL_COMPILE);
    glPointSize(2);  // as long as the first list
    glTranslatef(2, 0, 0);
    glMaterialfv(GL_FRONT, GL_DIFFUSE, color);
    glEndList();
    glCallList(2);
    EXPECT_EQ(Translation(), 2);
    glGetMaterialfv(GL_FRONT, GL_DIFFUSE, found);
    EXPECT_EQ(found[0], 0.25f);
    glCallList(1);
    glGetMaterialfv(GL_FRONT, GL_DIFFUSE, found);
    EXPECT_EQ(found[0], 0.5f);
}

// A thread that runs list 5 again and again, with its own window and context.
struct Drawing {
    HDC dc;
    HGLRC context;
    std::atomic<int> runs = 0;
    std::atomic<bool> done = false;
    int broken = 0;

    static DWORD WINAPI Run(void* drawing) {
        auto& self = *static_cast<Drawing*>(drawing);
        wglMakeCurrent(self.dc, self.context);
        for (; !self.done; ++self.runs) {
            float matrix[16];
            glLoadIdentity();
            glCallList(5);
            glGetFloatv(GL_MODELVIEW_MATRIX, matrix);
            self.broken += matrix[12] != matrix[13];
        }
        wglMakeCurrent(nullptr, nullptr);
        return 0;
    }
};

TEST_F(Lists, ChangeWhileAnotherThreadRunsThem) {
    TestWindow second({.client = {100, 0, 164, 64}});
    wglMakeCurrent(window.dc, window.context);
    ASSERT_TRUE(wglShareLists(window.context, second.context));
    Drawing drawing = {second.dc, second.context};
    const HANDLE thread = CreateThread(nullptr, 0, Drawing::Run, &drawing, 0, nullptr);
    for (int i = 0; i < 1000 || drawing.runs < 100; ++i) {
        glNewList(5, GL_COMPILE);
        glTranslatef(float(i), 0, 0);
        glBegin(GL_TRIANGLES);
        for (int vertex = 0; vertex < i % 50; ++vertex) {
            glVertex2i(vertex & 1, vertex & 2);
        }
        glEnd();
        glTranslatef(0, float(i), 0);
        glEndList();
        if (i % 3 == 1) {
            glDeleteLists(5, 1);
        }
    }
    EXPECT_EQ(NextError(), GLenum(GL_NO_ERROR));
    wglDeleteContext(window.context);  // while the other one still draws what it made
    window.context = nullptr;
    for (const int runs = drawing.runs; drawing.runs < runs + 100;) {
        Sleep(0);
    }
    drawing.done = true;
    WaitForSingleObject(thread, INFINITE);
    CloseHandle(thread);
    EXPECT_EQ(drawing.broken, 0);
}

// A list that is compiled while it runs.
TEST_F(Lists, ExecuteWhileTheyAreCompiled) {
    glNewList(7, GL_COMPILE_AND_EXECUTE);
    glTranslatef(2, 0, 0);
    glRectf(-1, -1, 1, 1);
    glEndList();
    EXPECT_EQ(Translation(), 2);
    glCallList(7);
    EXPECT_EQ(Translation(), 4);
}

// What it does meanwhile to its own name, and to those that it calls.
TEST_F(Lists, DeleteAndReplaceThemselves) {
    for (GLuint list : {1, 2}) {
        glNewList(list, GL_COMPILE);
        glTranslatef(float(list), 0, 0);
        glEndList();
    }
    glNewList(1, GL_COMPILE_AND_EXECUTE);
    glCallList(1);  // the former one
    EXPECT_EQ(Translation(), 1);
    glDeleteLists(1, 1);
    glCallList(1);
    EXPECT_EQ(Translation(), 1);
    glCallList(2);
    EXPECT_EQ(Translation(), 3);
    glDeleteLists(2, 1);
    glTranslatef(0.5f, 0, 0);
    glEndList();
    glLoadIdentity();
    glCallList(1);
    EXPECT_EQ(Translation(), 32);  // as deep as lists may call themselves
    EXPECT_FALSE(glIsList(2));
}

// Records larger than all that waits for them.
TEST_F(Lists, HoldLargeData) {
    std::vector<GLushort> names(150000, 2);
    std::vector<uint32_t> image(320 * 240, 0xFF00FF00);
    glNewList(2, GL_COMPILE);
    glTranslatef(1, 0, 0);
    glEndList();
    glNewList(1, GL_COMPILE);
    glTranslatef(0, 1, 0);
    glCallLists(GLsizei(names.size()), GL_UNSIGNED_SHORT, names.data());
    glRasterPos3f(-150000, -1, 0);
    glDrawPixels(320, 240, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
    glTranslatef(0, 1, 0);
    glEndList();
    std::fill(names.begin(), names.end(), GLushort(7));
    std::fill(image.begin(), image.end(), 0);
    glCallList(1);
    float matrix[16];
    glGetFloatv(GL_MODELVIEW_MATRIX, matrix);
    EXPECT_EQ(matrix[12], 150000);
    EXPECT_EQ(matrix[13], 2);
    EXPECT_EQ(DrawnPicture().At(40, 40), 0x00FF00u);

    // So much room isn't kept for the next list.
    const int blocks = Sim::Open().globalBlocks;
    glNewList(2, GL_COMPILE);
    glTranslatef(1, 0, 0);
    glEndList();
    EXPECT_EQ(Sim::Open().globalBlocks, blocks + 1);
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

// The program's arrays are chosen at once, those of each texture unit too.
TEST_F(Lists, TakeTheArraysOfEachUnit) {
    const auto chooseArray = ExtensionProc<PFNGLCLIENTACTIVETEXTUREARBPROC>("glClientActiveTextureARB");
    const float coordinates[2][2] = {{1, 2}, {3, 4}};
    glNewList(1, GL_COMPILE);
    for (GLuint unit : {1u, 0u}) {
        chooseArray(GL_TEXTURE0 + unit);
        glEnableClientState(GL_TEXTURE_COORD_ARRAY);
        glTexCoordPointer(2, GL_FLOAT, 0, coordinates[unit]);
    }
    glArrayElement(0);
    glEndList();
    glCallList(1);
    for (GLuint unit : {1u, 0u}) {
        ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB")(GL_TEXTURE0 + unit);
        float current[4];
        glGetFloatv(GL_CURRENT_TEXTURE_COORDS, current);
        EXPECT_EQ(current[0], coordinates[unit][0]);
    }
}

// Images of every kind, under pixel state that no longer holds when the list runs.
TEST_F(Lists, KeepImages) {
    static uint8_t image[64 * 16];
    void (*const calls[])() = {
        [] { glBitmap(10, 8, 0, 0, 0, 0, image); },
        [] { glDrawPixels(10, 4, GL_RGB, GL_UNSIGNED_BYTE, image); },
        [] { glDrawPixels(10, 8, GL_RGB, GL_UNSIGNED_BYTE_3_3_2_EXT, image); },
        [] { glPolygonStipple(image), glEnable(GL_POLYGON_STIPPLE), glRectf(-1, -1, 1, 1); },
        [] { glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 8, 4, 0, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, image); },
        [] {
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 8, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
            glTexSubImage2D(GL_TEXTURE_2D, 0, 1, 1, 5, 3, GL_LUMINANCE, GL_SHORT, image);
        },
    };
    const auto shown = [](auto draw) {
        glPushAttrib(GL_ALL_ATTRIB_BITS);
        glClear(GL_COLOR_BUFFER_BIT);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 8, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
        glRasterPos2f(-0.5f, -0.5f);
        draw();
        std::vector<uint32_t> all = DrawnPicture().pixels, texels(8 * 4);
        glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
        all.insert(all.end(), texels.begin(), texels.end());
        glPopAttrib();
        return all;
    };
    for (const auto& call : calls) {
        for (size_t i = 0; i < sizeof image; ++i) {
            image[i] = uint8_t(i * 37 + i / 16);
        }
        const std::vector<uint32_t> before = shown([] {});
        glPixelStorei(GL_UNPACK_ALIGNMENT, 8);
        glPixelStorei(GL_UNPACK_ROW_LENGTH, 40);
        glPixelStorei(GL_UNPACK_SKIP_ROWS, 1);
        glPixelStorei(GL_UNPACK_SKIP_PIXELS, 3);
        glPixelStorei(GL_UNPACK_LSB_FIRST, 1);
        glNewList(1, GL_COMPILE);
        call();
        glEndList();
        const std::vector<uint32_t> expected = shown(call);
        EXPECT_NE(expected, before) << &call - calls;
        for (GLenum name : {GL_UNPACK_ROW_LENGTH, GL_UNPACK_SKIP_ROWS, GL_UNPACK_SKIP_PIXELS, GL_UNPACK_LSB_FIRST}) {
            glPixelStorei(name, 0);
        }
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        std::fill(std::begin(image), std::end(image), 0);
        EXPECT_EQ(shown([] { glCallList(1); }), expected) << &call - calls;
    }
    // A question is answered at once, and leaves nothing in the list.
    const auto ask = [](GLsizei width) {
        GLint answer = 0;
        glTexImage2D(GL_PROXY_TEXTURE_2D, 0, GL_RGB, width, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
        glGetTexLevelParameteriv(GL_PROXY_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &answer);
        return answer;
    };
    glNewList(1, GL_COMPILE);
    EXPECT_EQ(ask(16), 16);
    glEndList();
    EXPECT_EQ(ask(8), 8);
    glCallList(1);
    GLint width = 0;
    glGetTexLevelParameteriv(GL_PROXY_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &width);
    EXPECT_EQ(width, 8);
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

// A glBegin that is refused, after vertices that the driver had to place.
TEST_P(ListPictures, HaveVerticesOfOpenPrimitivesAlone) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glBegin(GL_TRIANGLES);
    glVertex4i(-1, 0, 0, 2);
    glVertex4i(1, 0, 0, 2);
    glVertex4i(0, 1, 0, 2);
    glEnd();
    glClear(GL_COLOR_BUFFER_BIT);
    glNewList(1, GL_COMPILE);
    glBegin(GL_POLYGON + 1);
    for (int i = 0; i < 300; ++i) {
        glVertex2i(i % 3 - 1, i % 3 * (2 - i % 3));
    }
    glEnd();
    glEndList();
    glCallList(1);
    EXPECT_EQ(DrawnPicture().Count(0), 64 * 64);
    glBegin(GL_TRIANGLE_FAN);
    glVertex2i(0, -1);
    glCallList(1);
    EXPECT_EQ(DrawnPicture().At(32, 16), 0xFFFFFFu);
}

TEST_P(ListPictures, TakeNoColorsOfRefusedDraws) {
    TestWindow window({.client = {0, 0, 64, 64}});
    constexpr float place[] = {0, 0}, red[] = {1, 0, 0};
    glVertexPointer(2, GL_FLOAT, 0, place);
    glColorPointer(3, GL_FLOAT, 0, red);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_COLOR_ARRAY);
    glNewList(1, GL_COMPILE);
    glBegin(GL_POINTS);
    glDrawArrays(GL_POINTS, 0, 1);
    glVertex2i(0, 0);
    glColor3f(0, 1, 0);
    glVertex2f(0.5f, 0.5f);
    glEnd();
    glEndList();
    glColor3f(0, 0, 1);
    glCallList(1);
    EXPECT_EQ(DrawnPicture().At(32, 32), 0x0000FFu);
    EXPECT_EQ(DrawnPicture().At(48, 48), 0x00FF00u);
}

// Calls in a row are one in the list, whatever they are interrupted by.
TEST_P(ListPictures, TakeMaterialsBetweenPrimitivesAndVertices) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    const auto draw = [] {
        constexpr float colors[][4] = {{0.5f, 0, 0, 1}, {0, 0.5f, 0, 1}, {0, 0, 0.5f, 1}};
        constexpr GLint blue[] = {INT_MIN, INT_MIN, INT_MAX, INT_MAX};
        for (int i = 0; i < 4; ++i) {
            glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE, colors[i % 3]);
            glMaterialfv(GL_FRONT, GL_EMISSION, colors[(i + 1) % 3]);
            glMaterialf(GL_FRONT, GL_SHININESS, 200);  // refused
            glMaterialiv(GL_FRONT, GL_SPECULAR, blue);
            glMaterialf(GL_FRONT, GL_SHININESS, float(i * 8));
            glBegin(GL_TRIANGLES);
            glVertex2f(-1, -1);
            glVertex2f(1, -1);
            if (i == 3) {
                glMaterialfv(GL_FRONT, GL_EMISSION, colors[2]);
                glMaterialfv(GL_FRONT, GL_DIFFUSE, colors[1]);
            }
            glVertex2f(0, 1);
            glEnd();
            glScalef(0.7f, 0.7f, 1);
        }
    };
    for (GLenum mode : {GL_COMPILE, GL_COMPILE_AND_EXECUTE}) {
        glClear(GL_COLOR_BUFFER_BIT);
        glLoadIdentity();
        draw();
        const Picture expected = DrawnPicture();
        EXPECT_EQ(NextError(), GLenum(GL_INVALID_VALUE));
        glClear(GL_COLOR_BUFFER_BIT);
        glLoadIdentity();
        glNewList(1, mode);
        draw();
        glEndList();
        if (mode == GL_COMPILE) {
            glCallList(1);
        }
        EXPECT_TRUE(DrawnPicture() == expected) << mode;
        EXPECT_EQ(NextError(), GLenum(GL_INVALID_VALUE));
    }
}

TEST_P(ListPictures, AreTheSameInOtherWindows) {
    TestWindow second({.client = {0, 0, 128, 128}}), first({.client = {100, 0, 120, 20}});
    ASSERT_TRUE(wglShareLists(first.context, second.context));
    glNewList(1, GL_COMPILE);
    DrawScene();
    glEndList();
    glCallList(1);
    const Picture small = DrawnPicture();
    wglMakeCurrent(second.dc, second.context);
    DrawScene();
    const auto pixels = [] {
        std::vector<uint32_t> pixels(128 * 128);
        glReadPixels(0, 0, 128, 128, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        return pixels;
    };
    const std::vector<uint32_t> expected = pixels();
    glLoadIdentity();
    glClear(GL_COLOR_BUFFER_BIT);
    glCallList(1);
    EXPECT_EQ(pixels(), expected);
    wglMakeCurrent(first.dc, first.context);
    EXPECT_TRUE(DrawnPicture() == small);
}

// Primitives longer than the room for vertices, which have many parts: each pixel counts how often it was drawn.
TEST_P(ListPictures, GoOnWhereTheBufferIsFull) {
    Sim::SetDriverValue("VtxBufBlkShift", 16);
    const auto draw = [](void (*part)()) {
        glClear(GL_COLOR_BUFFER_BIT);
        for (GLenum mode = GL_POINTS; mode <= GL_POLYGON; ++mode) {
            glBegin(mode);
            for (int i = 0; i < 70; ++i) {
                part();
                glColor3ub(0, 1, GLubyte(i & 1));
                glVertex2f(float(i - 35) / 40, 0.9f);
            }
            glEnd();
        }
        return DrawnPicture();
    };
    const auto part = [] {
        for (int i = 0; i < 77; ++i) {
            const float angle = float(i) * 2 * float(M_PI) / 77, radius = i & 1 ? 0.9f : 0.8f;
            glColor3ub(1, GLubyte(i & 1), 0);
            glVertex2f(radius * std::cos(angle), radius * std::sin(angle));
        }
    };
    const TestWindow window({.client = {0, 0, 64, 64}});
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE);
    const Picture expected = draw(part);
    glNewList(1, GL_COMPILE);
    part();
    glEndList();
    EXPECT_TRUE(draw([] { glCallList(1); }) == expected);
}

// In a buffer that the chip reads, a list's vertices lie as the list keeps them.
TEST(ListWords, AreTheVerticesOfTheList) {
    UseChip(TransformingChips[1]);
    const TestWindow window;
    glNewList(1, GL_COMPILE);
    glBegin(GL_TRIANGLE_STRIP);
    for (int i = 0; i < 40; ++i) {
        glColor3ub(GLubyte(i), 2, 3);
        glVertex3f(float(i) / 64, 0.5f, 0.25f);
    }
    glEnd();
    glEndList();
    glFinish();
    Sim::ClearStream();
    Sim::SetEngineDelayed(0);  // it spoils what it has read
    glCallList(1);
    glFlush();
    const std::vector<uint32_t> stream = Sim::Stream();
    const auto address = std::find(stream.begin(), stream.end(), 0x36808AC0u);  // written before its value
    ASSERT_NE(address, stream.end());
    const Sim::SurfaceInfo vertices = {.offset = address[1], .width = 4, .height = 40, .pitch = 16, .bytesPerPixel = 4};
    for (int i = 0; i < 40; ++i) {
        const float x = float(i) / 64;
        uint32_t bits;
        memcpy(&bits, &x, sizeof bits);
        ASSERT_EQ(Sim::SurfacePixel(vertices, 0, i), bits) << i;
        ASSERT_EQ(Sim::SurfacePixel(vertices, 1, i), 0x3F000000u);
        ASSERT_EQ(Sim::SurfacePixel(vertices, 2, i), 0x3E800000u);
        ASSERT_EQ(Sim::SurfacePixel(vertices, 3, i), 0xFF000203u + (uint32_t(i) << 16));
    }
}

}  // namespace
