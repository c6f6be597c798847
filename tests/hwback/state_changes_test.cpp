// Drawing goes on rightly after states that the chip can't draw in, and beside other contexts.
#include <algorithm>
#include <functional>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

class StateChanges : public ChipTest {};
FOR_EACH_CHIP(StateChanges);

void DrawEverything() {
    for (GLenum mode = GL_POINTS; mode <= GL_POLYGON; ++mode) {
        glBegin(mode);
        for (int i = 0; i < 50; ++i) {
            glNormal3f(0, 0, 1);
            glColor3f(0, 0, 1);
            glVertex3f(float(i % 7) / 4 - 0.9f, float(i % 11) / 6 - 0.9f, 0);
        }
        glEnd();
    }
}

TEST_P(StateChanges, WhatTheChipCannotDrawLeavesTheRestAlone) {
    TestWindow window({.client = {100, 50, 164, 114}});
    const struct {
        const char* name;
        void (*set)();
        void (*reset)();
    } rows[] = {
        {"feedback",
         [] {
             static float buffer[16];
             glFeedbackBuffer(16, GL_3D, buffer);
             glRenderMode(GL_FEEDBACK);
         },
         [] { glRenderMode(GL_RENDER); }},
        {"selection",
         [] {
             static GLuint buffer[16];
             glSelectBuffer(16, buffer);
             glRenderMode(GL_SELECT);
         },
         [] { glRenderMode(GL_RENDER); }},
        {"clip plane", [] { glEnable(GL_CLIP_PLANE0); }, [] { glDisable(GL_CLIP_PLANE0); }},
        {"two polygon modes", [] { glPolygonMode(GL_BACK, GL_LINE); }, [] { glPolygonMode(GL_BACK, GL_FILL); }},
        {"wide lines", [] { glLineWidth(5); }, [] { glLineWidth(1); }},
        {"large points", [] { glPointSize(5); }, [] { glPointSize(1); }},
        {"smooth points", [] { glEnable(GL_POINT_SMOOTH); }, [] { glDisable(GL_POINT_SMOOTH); }},
        {"stippled lines",
         [] {
             glLineStipple(2, 0x5555);
             glEnable(GL_LINE_STIPPLE);
         },
         [] { glDisable(GL_LINE_STIPPLE); }},
        {"stippled polygons", [] { glEnable(GL_POLYGON_STIPPLE); }, [] { glDisable(GL_POLYGON_STIPPLE); }},
        {"front buffer", [] { glDrawBuffer(GL_FRONT); }, [] { glDrawBuffer(GL_BACK); }},
        {"both buffers", [] { glDrawBuffer(GL_FRONT_AND_BACK); }, [] { glDrawBuffer(GL_BACK); }},
        {"no buffer", [] { glDrawBuffer(GL_NONE); }, [] { glDrawBuffer(GL_BACK); }},
        {"vertex program", [] { glEnable(GL_VERTEX_PROGRAM_ARB); }, [] { glDisable(GL_VERTEX_PROGRAM_ARB); }},
        {"fog coordinates",
         [] {
             glFogi(GL_FOG_COORDINATE_SOURCE_EXT, GL_FOG_COORDINATE_EXT);
             glEnable(GL_FOG);
         },
         [] {
             glFogi(GL_FOG_COORDINATE_SOURCE_EXT, GL_FRAGMENT_DEPTH_EXT);
             glDisable(GL_FOG);
         }},
        {"colour sum", [] { glEnable(GL_COLOR_SUM_EXT); }, [] { glDisable(GL_COLOR_SUM_EXT); }},
    };
    for (bool lighting : {false, true}) {
        for (const auto& row : rows) {
            SCOPED_TRACE(row.name);
            lighting ? glEnable(GL_LIGHTING) : glDisable(GL_LIGHTING);
            row.set();
            DrawEverything();
            row.reset();
            glDisable(GL_LIGHTING);
            glClear(GL_COLOR_BUFFER_BIT);
            glColor3f(1, 0, 0);
            glRectf(-0.5f, -0.5f, 0.5f, 0.5f);
            const Picture picture = DrawnPicture();
            EXPECT_EQ(picture.Count(0xFF0000), 32 * 32);
            EXPECT_EQ(picture.Count(0), 64 * 64 - 32 * 32);
        }
    }
}

// Shadow volumes reach to infinity, by a w of 0: the floor that they fall on keeps its fog.
TEST_P(StateChanges, ShadowVolumesLeaveTheFogOfOthersAlone) {
    TestWindow window({.client = {100, 50, 164, 114}});
    glMatrixMode(GL_PROJECTION);
    glFrustum(-1, 1, -1, 1, 1, 100);
    glEnable(GL_FOG);
    glHint(GL_FOG_HINT, GL_NICEST);
    glFogf(GL_FOG_DENSITY, 0.2f);
    Picture before;
    for (const bool hasVolume : {false, true}) {
        if (hasVolume) {
            glBegin(GL_TRIANGLES);
            glVertex3f(0, 0, -2), glVertex4f(1, 0, -1, 0), glVertex4f(0, 1, -1, 0);
            glEnd();
        }
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(GL_QUADS);
        glVertex3f(-40, -1, -1), glVertex3f(40, -1, -1), glVertex3f(40, -1, -40), glVertex3f(-40, -1, -40);
        glEnd();
        const Picture picture = DrawnPicture();
        EXPECT_TRUE(!hasVolume || picture.pixels == before.pixels);
        before = picture;
    }
}

// The addresses of the registers written between the first two runs of vertices or indices.
std::vector<uint32_t> RegistersBetweenPrimitives() {
    const std::vector<uint32_t> stream = Sim::Stream();
    const auto first = std::find(stream.begin(), stream.end(), 0xB68A0000u);
    const auto second = first == stream.end() ? first : std::find(first + 1, stream.end(), 0xB68A0000u);
    EXPECT_NE(second, stream.end());
    std::vector<uint32_t> registers;
    for (auto word = first == stream.end() ? first : first + 2 + (first[1] & 0xFFFFF); word < second; ++word) {
        if ((*word & 0xFFFF0000) == 0x36800000) {
            registers.push_back(*word++ & 0xFFFF);
        }
    }
    return registers;
}

TEST_P(StateChanges, SendOnlyWhatChanged) {
    TestWindow window;
    glEnable(GL_LIGHTING);
    const auto has = [](const std::vector<uint32_t>& registers, uint32_t address) {
        return std::find(registers.begin(), registers.end(), address) != registers.end();
    };
    const struct {
        const char* name;
        void (*change)();
        uint32_t sent, unsent;
    } rows[] = {
        {"matrix", [] { glRotatef(1, 0, 0, 1); }, 0x95E0, 0x8B20},
        {"normals", [] { glRotatef(1, 0, 1, 0); }, 0x9610, 0x8B20},
        {"projection", [] { glMatrixMode(GL_PROJECTION), glScalef(1, 1, 0.5f), glMatrixMode(GL_MODELVIEW); }, 0x95A0,
         0x8B20},
        {"material", [] { glMaterialf(GL_FRONT, GL_SHININESS, 7); }, 0x9A50, 0x9A10},
        {"viewport", [] { glViewport(0, 0, 100, 100); }, 0x9408, 0x8B20},
        {"scissor", [] { glEnable(GL_SCISSOR_TEST), glScissor(0, 0, 9, 9); }, 0x8B64, 0x9408},
        {"depth", [] { glEnable(GL_DEPTH_TEST); }, 0x8B00, 0x95A0},
        {"blend", [] { glEnable(GL_BLEND), glBlendFunc(GL_ONE, GL_ONE); }, 0x8B5C, 0x95A0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        glFlush();
        Sim::ClearStream();
        glRectf(0, 0, 1, 1);
        row.change();
        glRectf(0, 0, 1, 1);
        glFlush();
        const std::vector<uint32_t> registers = RegistersBetweenPrimitives();
        EXPECT_TRUE(has(registers, row.sent));
        EXPECT_FALSE(has(registers, row.unsent));
    }
}

// What a program sets for its points and lines is nothing to triangles, which the chip gets as before.
TEST_P(StateChanges, OfPointsAndLinesLeaveTrianglesAlone) {
    const TestWindow window;
    const auto setupOf = [](GLenum mode) {
        glBegin(mode);
        for (int i = 0; i < 6; ++i) {
            glVertex2f(float(i % 2), float(i % 3));
        }
        glEnd();
        glFlush();
        return Sim::Register(0x8AE8);
    };
    const uint32_t plain = setupOf(GL_TRIANGLES);
    for (void (*set)() : {+[] { glLineWidth(2); }, +[] { glPointSize(4); }, +[] { glEnable(GL_POINT_SMOOTH); }}) {
        set();
        EXPECT_EQ(setupOf(GL_TRIANGLES), plain);
        setupOf(GL_LINES);
        EXPECT_EQ(setupOf(GL_TRIANGLES), plain);
        setupOf(GL_POINTS);
        EXPECT_EQ(setupOf(GL_TRIANGLES), plain);
    }
}

// The driver does it only for lines that the window's edge cuts.
TEST_P(StateChanges, TheChipTransformsLargePointsAndLines) {
    const TestWindow window;
    glLineWidth(3);
    glPointSize(5);
    const auto byChip = [](GLenum mode, float end) {
        glBegin(mode);
        glVertex2f(0, 0);
        glVertex2f(end, 0.2f);
        glEnd();
        glFlush();
        return (Sim::Register(0x8AE8) & 0x2000) != 0;
    };
    EXPECT_TRUE(byChip(GL_POINTS, 2));
    EXPECT_TRUE(byChip(GL_LINES, 0.5f));
    EXPECT_FALSE(byChip(GL_LINES, 2));
    EXPECT_TRUE(byChip(GL_LINES, 0.5f));
    // Over some pixels a near light hardly changes.
    const float near[] = {0, 0, 1, 1};
    glLightfv(GL_LIGHT0, GL_POSITION, near);
    glEnable(GL_LIGHT0);
    glEnable(GL_LIGHTING);
    glLineWidth(8);
    glPointSize(8);
    EXPECT_TRUE(byChip(GL_POINTS, 0.5f));
    EXPECT_TRUE(byChip(GL_LINES, 0.5f));
}

// What only lighting needs waits for it.
TEST_P(StateChanges, LightingFindsWhatChangedBeforeIt) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glEnable(GL_LIGHT0);
    const float black[4] = {}, red[4] = {1, 0, 0, 1}, green[4] = {0, 1, 0, 1};
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, black);
    glMaterialfv(GL_FRONT, GL_AMBIENT, black);
    for (const float* color : {red, green}) {
        glDisable(GL_LIGHTING);
        glMaterialfv(GL_FRONT, GL_DIFFUSE, color);
        glRotatef(180, 1, 0, 0);
        glRectf(-1, -1, 1, 1);
        glEnable(GL_LIGHTING);
        glNormal3f(0, 0, color == red ? -1 : 1);
        glRectf(-1, -1, 1, 1);
        EXPECT_EQ(DrawnPicture().Count(color == red ? 0xFF0000 : 0x00FF00), 64 * 64);
    }
}

// The pointer was there before: the switch alone gives the texture a q.
TEST_P(StateChanges, AnArrayThatIsSwitchedOnBringsItsQ) {
    TestWindow window({.client = {0, 0, 64, 64}});
    static constexpr float places[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    static constexpr float coords[4][4] = {{0, 0, 0, 2}, {2, 0, 0, 2}, {2, 2, 0, 2}, {0, 2, 0, 2}};
    static constexpr uint32_t texels[2] = {0xFF0000FF, 0xFF00FF00};  // red, green
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D);
    glVertexPointer(2, GL_FLOAT, 0, places);
    glTexCoordPointer(4, GL_FLOAT, 0, coords);
    glEnableClientState(GL_VERTEX_ARRAY);
    for (int i = 0; i < 2; ++i) {
        glDisableClientState(GL_TEXTURE_COORD_ARRAY);
        glTexCoord2f(0, 0);
        glDrawArrays(GL_QUADS, 0, 4);
        EXPECT_EQ(DrawnPicture().Count(0xFF0000), 64 * 64);
        glEnableClientState(GL_TEXTURE_COORD_ARRAY);
        glDrawArrays(GL_QUADS, 0, 4);
        const Picture picture = DrawnPicture();
        EXPECT_EQ(picture.At(20, 32), 0xFF0000u);
        EXPECT_EQ(picture.At(44, 32), 0x00FF00u);
    }
}

// What was queued for the old buffers is forgotten; what follows is not.
TEST_P(StateChanges, TheFirstDrawingAfterAResizeIsSeen) {
    TestWindow window({.client = {0, 0, 64, 64}});
    for (int size : {40, 200, 100}) {
        glColor3f(0, 1, 0);
        glRectf(-1, -1, 1, 1);
        SetWindowPos(window.window, nullptr, 0, 0, size, size, SWP_NOMOVE | SWP_NOZORDER);
        glColor3f(1, 0, 0);
        glRectf(-1, -1, 1, 1);
        const Picture picture = DrawnPicture();
        const int seen = std::min(size, 64);  // the viewport stays
        EXPECT_EQ(picture.Count(0xFF0000), seen * seen);
        EXPECT_EQ(picture.Count(0x00FF00), 0);
    }
}

// What a context switched off while another window's state came into the chip.
TEST_P(StateChanges, ComeBackAfterAnotherWindowDrew) {
    const auto setEmission = [](GLenum face, float red, float green) {
        const float color[] = {red, green, 0, 1};
        glMaterialfv(face, GL_EMISSION, color);
    };
    const auto useFog = [](float red) {
        const float color[] = {red, 1, 0, 1};
        glFogfv(GL_FOG_COLOR, color);
        glFogf(GL_FOG_DENSITY, 3 * red + 1);
        glEnable(GL_FOG);
    };
    const auto useLevels = [](uint32_t color) {
        if (!glIsTexture(1)) {
            glBindTexture(GL_TEXTURE_2D, 1);
            const std::vector<uint32_t> texels(64, color);
            for (int level = 0; level < 4; ++level) {
                glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, 8 >> level, 8 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                             texels.data());
            }
            glMatrixMode(GL_TEXTURE), glScalef(20, 20, 1), glMatrixMode(GL_MODELVIEW);
            for (GLenum capability : {GL_TEXTURE_GEN_S, GL_TEXTURE_GEN_T, GL_TEXTURE_2D}) {
                glEnable(capability);
            }
            glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR);
            glTexGeni(GL_T, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR);
        }
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    };
    const struct {
        const char* name;
        std::function<void()> on, off, other;
    } rows[] = {
        {"alpha test", [] { glEnable(GL_ALPHA_TEST), glAlphaFunc(GL_GREATER, 0.5f); }, [] { glDisable(GL_ALPHA_TEST); },
         [] { glEnable(GL_ALPHA_TEST), glAlphaFunc(GL_LESS, 0.2f); }},
        {"stencil test", [] { glEnable(GL_STENCIL_TEST), glStencilFunc(GL_NOTEQUAL, 1, 1); },
         [] { glDisable(GL_STENCIL_TEST); }, [] { glEnable(GL_STENCIL_TEST), glStencilFunc(GL_NEVER, 0, 1); }},
        {"blending", [] { glEnable(GL_BLEND), glBlendFunc(GL_ZERO, GL_ZERO); }, [] { glDisable(GL_BLEND); },
         [] { glEnable(GL_BLEND), glBlendFunc(GL_ONE, GL_ONE); }},
        {"fog of vertices", [&] { useFog(0); }, [] { glDisable(GL_FOG); }, [&] { useFog(1); }},
        {"fog of pixels",
         [&] {
             glMatrixMode(GL_PROJECTION), glLoadIdentity(), glFrustum(-1, 1, -1, 1, 1, 3), glMatrixMode(GL_MODELVIEW);
             glLoadIdentity(), glTranslatef(0, 0, -1.5f), glHint(GL_FOG_HINT, GL_NICEST), useFog(0);
         },
         [] { glDisable(GL_FOG); }, [&] { glFogi(GL_FOG_MODE, GL_EXP2), useFog(1); }},
        {"two sides",
         [&] { glEnable(GL_LIGHTING), setEmission(GL_BACK, 1, 0), glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1); },
         [] { glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 0); },
         [&] {
             glEnable(GL_LIGHTING), setEmission(GL_FRONT_AND_BACK, 0, 1), glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1);
         }},
        {"one side",
         [&] { glEnable(GL_LIGHTING), setEmission(GL_FRONT, 1, 0), glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 0); },
         [] { glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1), glBegin(GL_POINTS), glEnd(), glDisable(GL_LIGHTING); }, [] {}},
        {"levels of detail", [&] { useLevels(0xFF0000FF); },
         [] { glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST); }, [&] { useLevels(0xFF00FF00); }},
        {"the chip's transform", [&] { glEnable(GL_LIGHTING), setEmission(GL_FRONT, 1, 0), glDisable(GL_CLIP_PLANE0); },
         [] { glEnable(GL_CLIP_PLANE0); }, [&] { glEnable(GL_LIGHTING), setEmission(GL_FRONT, 0, 1); }},
    };
    const auto draw = [] {
        glClear(GL_COLOR_BUFFER_BIT);
        for (float x : {-0.9f, 0.9f}) {  // a back and a front face
            glColor4f(0, 0.5f, 1, x);
            glRectf(x, -0.9f, 0, 0.9f);
        }
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        TestWindow other({.client = {100, 0, 164, 64}, .className = "Other"});
        TestWindow window({.client = {0, 0, 64, 64}});
        row.on();
        draw();
        const Picture before = DrawnPicture();
        row.off();
        draw();
        wglMakeCurrent(other.dc, other.context);
        row.other();
        draw();
        wglMakeCurrent(window.dc, window.context);
        draw();
        row.on();
        draw();
        EXPECT_TRUE(before == DrawnPicture());
    }
}

TEST_P(StateChanges, ContextsTakeTurnsWithTheirOwnStates) {
    TestWindow first({.client = {0, 0, 64, 64}});
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE);
    glClear(GL_COLOR_BUFFER_BIT);
    TestWindow second({.client = {100, 0, 164, 64}});
    glScalef(0.5f, 0.5f, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    for (int i = 0; i < 3; ++i) {
        wglMakeCurrent(first.dc, first.context);
        glColor3f(0.2f, 0, 0);
        glRectf(-1, -1, 1, 1);
        wglMakeCurrent(second.dc, second.context);
        glColor3f(0, 0.2f, 0);
        glRectf(-1, -1, 1, 1);
    }
    wglMakeCurrent(first.dc, first.context);
    SwapBuffers(first.dc);
    wglMakeCurrent(second.dc, second.context);
    SwapBuffers(second.dc);
    EXPECT_LE(Distance(first.ScreenPixel(1, 1), 0x990000), 3);
    EXPECT_EQ(second.ScreenPixel(1, 1), 0u);
    EXPECT_LE(Distance(second.ScreenPixel(32, 32), 0x003300), 1);
}

}  // namespace
