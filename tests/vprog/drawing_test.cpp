// What vertex programs draw: by every chip and every way to give vertices.
#include <functional>

#include "support/chips.h"
#include "support/second_thread.h"

#include <GL/glext.h>

namespace {

constexpr int Size = 64;
constexpr float Everywhere[] = {-1, -1, 3, -1, -1, 3}, RightHalf[] = {0, -1, 2, -1, 2, 1, 0, -1, 2, 1, 0, 1};

void Load(const std::string& statements) {
    const std::string text = "!!ARBvp1.0\n" + statements + "END";
    ExtensionProc<PFNGLPROGRAMSTRINGARBPROC>("glProgramStringARB")(GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB,
                                                                   GLsizei(text.size()), text.data());
}

void SetColor(float red, float green, float blue) {
    ExtensionProc<PFNGLPROGRAMENVPARAMETER4FARBPROC>("glProgramEnvParameter4fARB")(GL_VERTEX_PROGRAM_ARB, 0, red, green,
                                                                                   blue, 1);
}

void Triangles(const float* places, int count) {
    glBegin(GL_TRIANGLES);
    for (int i = 0; i < count; ++i) {
        glVertex2fv(places + 2 * i);
    }
    glEnd();
}

Picture DrawAnew(const std::function<void()>& draw) {
    glClear(GL_COLOR_BUFFER_BIT);
    draw();
    return DrawnPicture();
}

const std::string Move =
    "PARAM m[4]={state.matrix.mvp};ATTRIB p=vertex.position;DP4 result.position.x,p,m[0];"
    "DP4 result.position.y,p,m[1];DP4 result.position.z,p,m[2];DP4 result.position.w,p,m[3];";
const std::string ColorOfProgram = "MOV result.color,program.env[0];";

class ProgramDrawing : public testing::TestWithParam<int> {
protected:
    ProgramDrawing() { Sim::SetChip(GetParam(), 0x40); }
};

TEST_P(ProgramDrawing, LooksTheSameByEveryRoad) {
    TestWindow window({.client = {0, 0, Size, Size}});
    const struct {
        const char* name;
        void (*draw)();
    } roads[] = {
        {"glVertex", [] { Triangles(RightHalf, 6); }},
        {"glDrawArrays",
         [] {
             glVertexPointer(2, GL_FLOAT, 0, RightHalf);
             glEnableClientState(GL_VERTEX_ARRAY);
             glDrawArrays(GL_TRIANGLES, 0, 6);
             glDisableClientState(GL_VERTEX_ARRAY);
         }},
        {"glDrawElements",
         [] {
             constexpr GLushort indices[] = {0, 1, 2, 0, 2, 5};
             glVertexPointer(2, GL_FLOAT, 0, RightHalf);
             glEnableClientState(GL_VERTEX_ARRAY);
             glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, indices);
             glDisableClientState(GL_VERTEX_ARRAY);
         }},
        {"a list",
         [] {
             glNewList(1, GL_COMPILE);
             Load(Move + ColorOfProgram);
             Triangles(RightHalf, 6);
             glEndList();
             Load("MOV result.position,{9,9,9,1};");
             glCallList(1);
         }},
    };
    glEnable(GL_VERTEX_PROGRAM_ARB);
    Load(Move + ColorOfProgram);
    for (const auto& road : roads) {
        glLoadIdentity();
        SetColor(0, 1, 0);
        Picture picture = DrawAnew(road.draw);
        EXPECT_EQ(picture.Count(0x00FF00), Size * Size / 2) << road.name;
        EXPECT_EQ(picture.At(Size / 2, 5), 0x00FF00u) << road.name;
        SetColor(1, 0, 0);
        glTranslatef(0.5f, 0, 0);
        picture = DrawAnew(road.draw);
        EXPECT_EQ(picture.Count(0xFF0000), Size * Size / 4) << road.name;
        EXPECT_EQ(picture.At(Size * 3 / 4, 5), 0xFF0000u) << road.name;
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Which lighting had no use for.
TEST_P(ProgramDrawing, ReadsTheColourThatWasSetWhileLightingWasOn) {
    TestWindow window({.client = {0, 0, Size, Size}});
    const auto draw = [] { return DrawAnew([] { Triangles(Everywhere, 3); }); };
    glEnable(GL_LIGHTING);
    draw();
    glColor3f(0, 1, 0);
    glEnable(GL_VERTEX_PROGRAM_ARB);
    Load(Move + "MOV result.color,vertex.color;");
    EXPECT_EQ(draw().Count(0x00FF00), Size * Size);
}

TEST_P(ProgramDrawing, NeedsALoadedProgram) {
    TestWindow window({.client = {0, 0, Size, Size}});
    glColor3f(0, 0, 1);
    const auto draw = [] { Triangles(Everywhere, 3); };
    for (const char* text : {"", "no program"}) {
        glEnable(GL_VERTEX_PROGRAM_ARB);
        if (*text) {
            Load(text);
            EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
        }
        EXPECT_EQ(DrawAnew(draw).Count(0), Size * Size);
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
        glDisable(GL_VERTEX_PROGRAM_ARB);
        EXPECT_EQ(DrawAnew(draw).Count(0x0000FF), Size * Size);
    }
    glEnable(GL_VERTEX_PROGRAM_ARB);
    glClear(GL_COLOR_BUFFER_BIT);
    Load(Move + "MOV result.color,vertex.color;");
    EXPECT_EQ(DrawAnew(draw).Count(0x0000FF), Size * Size);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(ProgramDrawing, KeepsItsParametersInsideAPrimitive) {
    TestWindow window({.client = {0, 0, Size, Size}});
    glEnable(GL_VERTEX_PROGRAM_ARB);
    Load(Move + ColorOfProgram);
    SetColor(1, 0, 0);
    const Picture former = DrawAnew([] {
        glBegin(GL_TRIANGLES);
        glVertex2fv(Everywhere);
        SetColor(0, 1, 0);
        glVertex2fv(Everywhere + 2);
        glVertex2fv(Everywhere + 4);
        glEnd();
    });
    EXPECT_EQ(former.Count(0xFF0000), Size * Size);
    EXPECT_EQ(DrawAnew([] { Triangles(Everywhere, 3); }).Count(0x00FF00), Size * Size);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(ProgramDrawing, SetsTheDistanceInTheFog) {
    TestWindow window({.client = {0, 0, Size, Size}});
    constexpr float blue[] = {0, 0, 1, 1};
    glEnable(GL_FOG);
    glFogi(GL_FOG_MODE, GL_LINEAR);
    glFogfv(GL_FOG_COLOR, blue);
    glColor3f(1, 0, 0);
    const std::string red = Move + "MOV result.color,{1,0,0,1};";
    const auto expect = [](uint32_t color) {
        EXPECT_EQ(DrawAnew([] { Triangles(Everywhere, 3); }).Count(color), Size * Size);
    };
    glEnable(GL_VERTEX_PROGRAM_ARB);
    Load(red + "MOV result.fogcoord,{1};");
    expect(0x0000FF);
    Load(red);
    expect(0xFF0000);
    Load(red + "MOV result.fogcoord,{1};");
    expect(0x0000FF);
    glDisable(GL_VERTEX_PROGRAM_ARB);
    expect(0xFF0000);
    glEnable(GL_VERTEX_PROGRAM_ARB);
    expect(0x0000FF);
}

TEST_P(ProgramDrawing, TakesGenericAttributesFromArraysOrTheCurrentOnes) {
    TestWindow window({.client = {0, 0, Size, Size}});
    const auto enable = ExtensionProc<PFNGLENABLEVERTEXATTRIBARRAYARBPROC>("glEnableVertexAttribArrayARB");
    const auto disable = ExtensionProc<PFNGLDISABLEVERTEXATTRIBARRAYARBPROC>("glDisableVertexAttribArrayARB");
    const auto pointer = ExtensionProc<PFNGLVERTEXATTRIBPOINTERARBPROC>("glVertexAttribPointerARB");
    const auto current = ExtensionProc<PFNGLVERTEXATTRIB4FARBPROC>("glVertexAttrib4fARB");
    constexpr GLubyte red[] = {255, 0, 0, 255, 255, 0, 0, 255, 255, 0, 0, 255};
    constexpr void (*ways[])() = {
        [] { glDrawArrays(GL_TRIANGLES, 0, 3); },
        [] {
            glBegin(GL_TRIANGLES);
            for (int i = 0; i < 3; ++i) {
                glArrayElement(i);
            }
            glEnd();
        },
    };
    glEnable(GL_VERTEX_PROGRAM_ARB);
    glVertexPointer(2, GL_FLOAT, 0, Everywhere);
    glEnableClientState(GL_VERTEX_ARRAY);
    pointer(1, 4, GL_UNSIGNED_BYTE, GL_TRUE, 0, red);
    for (const auto& draw : ways) {
        Load(Move + "MOV result.color,vertex.attrib[1];");
        current(1, 0, 0, 1, 1);
        enable(1);
        EXPECT_EQ(DrawAnew(draw).Count(0xFF0000), Size * Size);
        disable(1);
        current(1, 0, 0, 1, 1);
        EXPECT_EQ(DrawAnew(draw).Count(0x0000FF), Size * Size);
        // An array without a pointer.
        Load(Move + "MOV result.color,vertex.attrib[3];");
        current(3, 0, 1, 0, 1);
        enable(3);
        EXPECT_EQ(DrawAnew(draw).Count(0x00FF00), Size * Size);
        disable(3);
        // Array 0 takes the place of the vertices.
        constexpr float nowhere[6] = {5, 5, 5, 5, 5, 5};
        glVertexPointer(2, GL_FLOAT, 0, nowhere);
        pointer(0, 2, GL_FLOAT, GL_FALSE, 0, Everywhere);
        enable(0);
        Load("MOV result.position,vertex.attrib[0];MOV result.color,{1,1,0,1};");
        EXPECT_EQ(DrawAnew(draw).Count(0xFFFF00), Size * Size);
        disable(0);
        glVertexPointer(2, GL_FLOAT, 0, Everywhere);
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(ProgramDrawing, LeavesTextureCoordinatesToTheProgram) {
    TestWindow window({.client = {0, 0, Size, Size}});
    constexpr GLubyte texels[] = {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255};
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 4, 1, 0, GL_RGB, GL_UNSIGNED_BYTE, texels);
    glEnable(GL_TEXTURE_2D);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glTexCoord2f(0.3f, 0.5f);
    Load(Move + "MOV result.color,{1,1,1,1};MOV result.texcoord,vertex.texcoord;");
    const auto expect = [](bool program, uint32_t color) {
        program ? glEnable(GL_VERTEX_PROGRAM_ARB) : glDisable(GL_VERTEX_PROGRAM_ARB);
        EXPECT_LT(Distance(DrawAnew([] { Triangles(Everywhere, 3); }).At(20, 20), color), 3) << program;
    };
    expect(false, 0x00FF00);
    expect(true, 0x00FF00);
    const auto vertexFormat = [] { return Sim::Register(0x8AE0); };
    const uint32_t withoutQ = vertexFormat();
    glMatrixMode(GL_TEXTURE);
    glScalef(2, 1, 1);
    expect(true, 0x00FF00);
    expect(false, 0x0000FF);
    glLoadIdentity();
    constexpr float last[] = {0, 0, 0, 0.9f};
    glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR);
    glTexGenfv(GL_S, GL_OBJECT_PLANE, last);
    glEnable(GL_TEXTURE_GEN_S);
    expect(true, 0x00FF00);
    expect(false, 0xFFFFFF);
    // A q of its own, then one that is left out, which costs nothing.
    Load(Move + "MOV result.color,{1,1,1,1};MOV result.texcoord,{0.6,0,0,2};");
    expect(true, 0x00FF00);
    Load(Move + "MOV result.color,{1,1,1,1};MOV result.texcoord.xy,{0.3,0,0,0};");
    expect(true, 0x00FF00);
    EXPECT_EQ(vertexFormat(), withoutQ);
    glTexCoord4f(0, 0, 0, 2);  // to the program a number like others
    expect(false, 0x00FF00);
    expect(true, 0x00FF00);
    EXPECT_EQ(vertexFormat(), withoutQ);
    // A q that the array hasn't.
    constexpr float coordinates[3][4] = {{0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 1}};
    Load(Move + "MOV result.color,{1,1,1,1};MOV result.texcoord,{0.6,0,0,2};");
    glVertexPointer(2, GL_FLOAT, 0, Everywhere);
    glTexCoordPointer(4, GL_FLOAT, 0, coordinates);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_TEXTURE_COORD_ARRAY);
    const auto draw = [] { glBegin(GL_TRIANGLES), glArrayElement(0), glArrayElement(1), glArrayElement(2), glEnd(); };
    EXPECT_EQ(DrawAnew(draw).At(20, 20), 0x00FF00u);
    EXPECT_EQ(DrawAnew([] { glDrawArrays(GL_TRIANGLES, 0, 3); }).At(20, 20), 0x00FF00u);
}

TEST_P(ProgramDrawing, GivesPlacesSizesAndColoursOfBothSides) {
    TestWindow window({.client = {0, 0, Size, Size}});
    glEnable(GL_VERTEX_PROGRAM_ARB);
    const auto drawPoint = [] {
        return DrawAnew([] {
            glBegin(GL_POINTS);
            glVertex2f(1, 0);
            glEnd();
        });
    };
    const std::string halfway = "PARAM s={1,1,1,2};MUL result.position,vertex.position,s;MOV result.color,{1,1,1,1};";
    Load(halfway);
    Picture picture = drawPoint();
    EXPECT_EQ(picture.Count(0xFFFFFF), 1);
    EXPECT_EQ(picture.At(Size * 3 / 4, Size / 2) | picture.At(Size * 3 / 4, Size / 2 - 1), 0xFFFFFFu);
    Load(halfway + "PARAM five=5;MOV result.pointsize.x,five.x;");
    EXPECT_EQ(drawPoint().Count(0xFFFFFF), 1);
    glEnable(GL_VERTEX_PROGRAM_POINT_SIZE_ARB);
    EXPECT_EQ(drawPoint().Count(0xFFFFFF), 25);
    glDisable(GL_VERTEX_PROGRAM_POINT_SIZE_ARB);

    constexpr float otherWay[] = {-1, -1, -1, 3, 3, -1};
    Load(Move +
         "MOV result.color.xw,{1,1,1,1};MOV result.color.yz,{0};MOV result.color.back,{0,1,0,1};"
         "MUL result.color.back.xz,vertex.color.w,{0};");
    EXPECT_EQ(DrawAnew([&] { Triangles(otherWay, 3); }).Count(0xFF0000), Size * Size);
    glEnable(GL_VERTEX_PROGRAM_TWO_SIDE_ARB);
    EXPECT_EQ(DrawAnew([&] { Triangles(otherWay, 3); }).Count(0x00FF00), Size * Size);
    EXPECT_EQ(DrawAnew([&] { Triangles(Everywhere, 3); }).Count(0xFF0000), Size * Size);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// One context loads what another one draws with, before it is current again or on a thread of its own.
TEST_P(ProgramDrawing, SharesWholePrograms) {
    TestWindow window({.client = {0, 0, Size, Size}});
    const auto bind = ExtensionProc<PFNGLBINDPROGRAMARBPROC>("glBindProgramARB");
    const auto draw = [] { return DrawAnew([] { Triangles(Everywhere, 3); }); };
    HGLRC other = wglCreateContext(window.dc);
    ASSERT_TRUE(wglShareLists(window.context, other));
    bind(GL_VERTEX_PROGRAM_ARB, 5);
    Load(Move + "MOV result.color,{1,0,0,1};");
    glEnable(GL_VERTEX_PROGRAM_ARB);
    EXPECT_EQ(draw().Count(0xFF0000), Size * Size);

    const std::string place = "MOV result.position,vertex.position;";
    EXPECT_TRUE(wglMakeCurrent(window.dc, other));
    bind(GL_VERTEX_PROGRAM_ARB, 5);
    Load(place + "MOV result.color,{0,0,1,1};");
    EXPECT_TRUE(wglMakeCurrent(window.dc, window.context));
    EXPECT_EQ(draw().Count(0x0000FF), Size * Size);

    SecondThread thread;
    thread.Do([&] {
        EXPECT_TRUE(wglMakeCurrent(window.dc, other));
        Load(place + "PARAM yellow={1,1,0,1};MUL result.color,yellow,{0,1,1,1};");
    });
    const Picture meanwhile = draw();
    EXPECT_EQ(meanwhile.Count(0x0000FF) + meanwhile.Count(0x00FF00), Size * Size);
    bind(GL_VERTEX_PROGRAM_ARB, 5);
    EXPECT_EQ(draw().Count(0x00FF00), Size * Size);
    thread.Do([&] { EXPECT_TRUE(wglDeleteContext(other)); });
    EXPECT_EQ(draw().Count(0x00FF00), Size * Size);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

INSTANTIATE_TEST_SUITE_P(Chips, ProgramDrawing, testing::Values(7, 11, 16, 17));

}  // namespace
