// Stippled lines and polygons, and round points: what the chip draws through textures of the driver's own looks as the
// processor draws it.
#include <GL/glext.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>

#include "support/chips.h"

namespace {

void Star(GLenum mode, int count) {
    glBegin(mode);
    for (int i = 0; i < count; ++i) {
        const float angle = 6.2831853f * float(i) / float(count) + 0.1f,
                    radius = i & 1 || mode == GL_QUADS ? 0.9f : 0.4f;
        glColor3f(0.5f + 0.5f * std::cos(angle), 0.5f + 0.5f * std::sin(angle), 0.7f);
        glVertex3f(radius * std::cos(angle), radius * std::sin(angle), 0.3f * std::sin(2 * angle));
    }
    glEnd();
}

// Of segments that are shorter than a pixel.
void Circle() {
    glBegin(GL_LINE_LOOP);
    for (int i = 0; i < 900; ++i) {
        glVertex2f(0.9f * std::cos(float(i) / 143.24f), 0.9f * std::sin(float(i) / 143.24f));
    }
    glEnd();
}

void StippleLines(GLint factor, GLushort pattern) {
    glLineStipple(factor, pattern);
    glEnable(GL_LINE_STIPPLE);
}

void StipplePolygons(int seed) {
    GLubyte pattern[128];
    for (int i = 0; i < 128; ++i) {
        pattern[i] = GLubyte(i * seed + (i >> 2));
    }
    glPolygonStipple(pattern);
    glEnable(GL_POLYGON_STIPPLE);
}

void Perspective() {
    glMatrixMode(GL_PROJECTION);
    glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 20);
    glMatrixMode(GL_MODELVIEW);
    glTranslatef(0, 0, -1.8f);
    glRotatef(50, 1, 1, 0);
}

void Mist() {
    const float color[] = {0.2f, 0.4f, 1, 1};
    glFogfv(GL_FOG_COLOR, color), glFogf(GL_FOG_DENSITY, 0.5f), glEnable(GL_FOG);
}

// Light and dark stripes that run over things.
void Texture() {
    const uint32_t texels[] = {0xFF4060FF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFF4060FF};
    const float across[] = {1.5f, 1, 0, 0};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, 4, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR);
    glTexGenfv(GL_S, GL_OBJECT_PLANE, across);
    glEnable(GL_TEXTURE_GEN_S);
    glEnable(GL_TEXTURE_2D);
}

const struct {
    const char* name;
    void (*draw)();
} Scenes[] = {
    {"lines", [] { StippleLines(1, 0x0F35), Star(GL_LINES, 40); }},
    {"strip", [] { StippleLines(3, 0x00FF), Star(GL_LINE_STRIP, 41); }},
    {"wide loop", [] { StippleLines(2, 0x3F07), glLineWidth(4), Star(GL_LINE_LOOP, 9); }},
    {"polygons", [] { StipplePolygons(7), Star(GL_TRIANGLES, 30); }},
    {"polygons in perspective", [] { Perspective(), StipplePolygons(5), Star(GL_QUADS, 16); }},
    {"lines in perspective", [] { Perspective(), StippleLines(2, 0x3333), Star(GL_LINE_STRIP, 16); }},
    {"polygons in the mist", [] { Perspective(), Mist(), StipplePolygons(5), Star(GL_QUADS, 16); }},
    {"lines in the mist", [] { Perspective(), Mist(), StippleLines(2, 0x3333), Star(GL_LINE_STRIP, 16); }},
    {"textured polygons", [] { Texture(), StipplePolygons(5), Star(GL_QUADS, 16); }},
    {"textured polygons in perspective", [] { Perspective(), Texture(), StipplePolygons(5), Star(GL_QUADS, 16); }},
    {"textured lines in the mist",
     [] { Texture(), Mist(), StippleLines(2, 0x3333), glLineWidth(3), Star(GL_LINE_LOOP, 16); }},
    {"textured points in the mist",
     [] { Perspective(), Texture(), Mist(), glEnable(GL_POINT_SMOOTH), glPointSize(9), Star(GL_POINTS, 16); }},
    {"points with two textures",
     [] {
         const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
         Texture(), activate(GL_TEXTURE1), Texture();
         glEnable(GL_POINT_SMOOTH), glPointSize(9), Star(GL_POINTS, 16);
     }},
    {"round corners",
     [] {
         glPolygonMode(GL_FRONT_AND_BACK, GL_POINT);
         glEnable(GL_POINT_SMOOTH), glPointSize(9), Star(GL_TRIANGLES, 15);
     }},
    {"both",
     [] {
         StippleLines(1, 0x5555), StipplePolygons(3);
         for (int i = 0; i < 3; ++i) {
             Star(GL_TRIANGLE_FAN, 10), Star(GL_LINES, 10), glScalef(0.7f, 0.7f, 1);
         }
     }},
    {"patterns that change",
     [] {
         for (int i = 1; i < 40; ++i) {
             StipplePolygons(i), StippleLines(1, GLushort(i * 0x1111)), glScalef(0.97f, 0.97f, 1);
             Star(GL_QUADS, 8), Star(GL_LINE_LOOP, 8);
         }
     }},
    {"a saved pattern",
     [] {
         StippleLines(1, 0x00FF), glPushAttrib(GL_LINE_BIT), StippleLines(1, 0x3333), Star(GL_LINES, 10);
         glPopAttrib(), glScalef(0.6f, 0.6f, 1), Star(GL_LINES, 20);
     }},
    {"circles", [] { StippleLines(2, 0x0F0F), Circle(), glScalef(0.7f, 0.7f, 1), glLineWidth(3), Circle(); }},
    {"outlines", [] { StippleLines(1, 0x0F0F), glPolygonMode(GL_FRONT_AND_BACK, GL_LINE), Star(GL_QUADS, 12); }},
    {"plain after stippled",
     [] { StipplePolygons(3), Star(GL_QUADS, 4), glDisable(GL_POLYGON_STIPPLE), Star(GL_QUADS, 8); }},
};

class Stipples : public ChipTest {
protected:
    static Picture Draw(void (*scene)(), bool byProcessor) {
        TestWindow window({.client = {0, 0, 120, 75}});
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glDrawBuffer(byProcessor ? GL_FRONT_AND_BACK : GL_BACK);
        scene();
        return DrawnPicture();
    }
};
FOR_EACH_CHIP(Stipples);
FOR_OTHER_CHIPS(Stipples);

TEST_P(Stipples, LookAsTheProcessorDrawsThem) {
    for (const auto& scene : Scenes) {
        const Picture byChip = Draw(scene.draw, false), byProcessor = Draw(scene.draw, true);
        int different = 0, drawn = 0;
        for (size_t i = 0; i < byChip.pixels.size(); ++i) {
            different += Distance(byChip.pixels[i], byProcessor.pixels[i]) > 3;
            drawn += byProcessor.pixels[i] != 0;
        }
        EXPECT_GT(drawn, 100) << scene.name;
        EXPECT_LE(different, drawn / 8) << scene.name;  // single pixels of slanting lines
    }
}

// Only the older ones can't, beside textures or fog in perspective.
TEST_P(Stipples, AreTheWorkOfTheChip) {
    constexpr uint32_t setUp = 0x36808AE8;  // of a primitive
    const bool older = GetParam().index == 7 || GetParam().index == 18;
    for (const bool perspective : {false, true}) {
        TestWindow window({.client = {0, 0, 120, 75}});
        if (perspective) {
            Perspective();
        }
        Texture(), Mist(), StipplePolygons(5);
        glFinish();
        Sim::ClearStream();
        Star(GL_QUADS, 4);
        glFinish();
        const std::vector<uint32_t> words = Sim::Stream();
        const bool byChip = std::find(words.begin(), words.end(), setUp) != words.end();
        EXPECT_EQ(byChip, !older || !perspective) << perspective;
    }
}

// A program's selection frame looks the same whether it is an outlined face or a loop; one that leaves the window does
// so until it gets there.
TEST_P(Stipples, GoOnAroundAnOutline) {
    static constexpr float corners[][2] = {{-0.8f, -0.7f}, {0.7f, -0.7f}, {0.7f, 0.6f}, {-0.8f, 0.6f}};
    static GLenum mode;
    static int first, count;
    static float shift;
    const auto frame = [] {
        StippleLines(3, 0x00FF), glPolygonMode(GL_FRONT_AND_BACK, GL_LINE), glTranslatef(shift, 0, 0);
        glBegin(mode);
        for (int i = 0; i < count; ++i) {
            glVertex2fv(corners[(first + i) % 4]);
        }
        glEnd();
    };
    for (const bool leaves : {false, true}) {
        shift = leaves ? 0.5f : 0;
        const auto draw = [&](GLenum shape, int corner) {
            mode = shape, first = corner;
            std::vector<uint32_t> pixels = Draw(frame, false).pixels;
            pixels.erase(pixels.begin(), pixels.begin() + (leaves ? pixels.size() / 2 : 0));
            return pixels;
        };
        count = 4;
        const std::vector<uint32_t> loop = draw(GL_LINE_LOOP, 3);
        EXPECT_TRUE(draw(GL_POLYGON, 3) == loop) << leaves;
        EXPECT_TRUE(draw(GL_QUADS, 0) == loop) << leaves;
        count = 3;
        EXPECT_TRUE(leaves || draw(GL_POLYGON, 0) == draw(GL_LINE_LOOP, 0));
    }
}

// Many programs leave stipples on all the time.
TEST_P(Stipples, FullPatternsGiveTheChipNoMoreToDo) {
    std::vector<size_t> sizes;
    for (const bool stippled : {false, true}) {
        TestWindow window({.client = {0, 0, 120, 75}});
        if (stippled) {
            StippleLines(1, 0xFFFF);
        }
        Star(GL_LINES, 4);
        glFinish();
        Sim::ClearStream();
        for (const GLenum mode : {GL_TRIANGLES, GL_LINES, GL_QUADS, GL_LINE_LOOP}) {
            Star(mode, 12);
        }
        glFinish();
        sizes.push_back(Sim::Stream().size());
    }
    EXPECT_EQ(sizes[0], sizes[1]);
}

TEST_P(Stipples, RoundPointsHaveSoftEdges) {
    if (Newer()) {  // has round points of its own
        return;
    }
    const Picture picture = Draw(
        [] {
            glEnable(GL_POINT_SMOOTH), glEnable(GL_BLEND), glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
            glPointSize(9);
            glBegin(GL_POINTS);
            glVertex2f(1 / 120.0f, 0);  // the centre of a pixel
            glEnd();
        },
        false);
    const uint32_t row[] = {0, 0x0D0D0D, 0x7D7D7D, 0xDBDBDB, 0xFBFBFB, 0xDBDBDB, 0x7D7D7D, 0x0D0D0D, 0};
    for (int i = 0; i < 9; ++i) {
        EXPECT_LT(Distance(picture.At(56 + i, 33), row[i]), 3) << i;
        EXPECT_LT(Distance(picture.At(56 + i, 41), row[i]), 3) << i;
        EXPECT_EQ(picture.At(56 + i, 37) == 0xFFFFFF, i > 0 && i < 8) << i;
    }
}

// Which the newer chips round, with a set of coordinates that three textures leave no room for.
TEST(RoundPoints, AreWholeWithThreeTextures) {
    UseChip(TransformingChips[3]);
    Sim::SetDriverValue("NumTex", 4);
    TestWindow window({.client = {0, 0, 64, 64}});
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    const uint32_t white = 0xFFFFFFFF;
    for (GLenum unit : {GL_TEXTURE0_ARB, GL_TEXTURE1_ARB, GL_TEXTURE2_ARB}) {
        activate(unit);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glEnable(GL_TEXTURE_2D);
    }
    glEnable(GL_POINT_SMOOTH);
    glPolygonMode(GL_FRONT_AND_BACK, GL_POINT);
    for (const GLenum mode : {GL_POINTS, GL_QUADS}) {
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(mode);
        for (int corner = 0; corner < 4; ++corner) {
            glVertex2f(corner == 1 || corner == 2 ? 0.515625f : 0.015625f, corner < 2 ? 0.015625f : 0.515625f);
        }
        glEnd();
        EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 4) << mode;
    }
}

// The words of the last vertices, of a chip that gets them transformed.
std::vector<float> LastVertices(const std::function<void()>& draw) {
    UseChip({"Transformed", 11, 0x40, false});
    TestWindow window({.client = {0, 0, 64, 64}});
    draw();
    glFinish();
    const std::vector<uint32_t> stream = Sim::Stream();
    size_t start = stream.size() - 2;
    while (start > 0 && (stream[start] != 0xB68A0000 || stream[start + 1] >> 20 != 0x621)) {
        --start;
    }
    std::vector<float> words(stream[start + 1] & 0xFFFFF);
    memcpy(words.data(), &stream[start + 2], words.size() * 4);
    return words;
}

TEST(StippleCoordinates, RunAlongLines) {
    const std::vector<float> words = LastVertices([] {
        StippleLines(1, 0x00FF);
        glBegin(GL_LINES);
        glVertex2f(-0.5f, 0), glVertex2f(-0.1875f, 0);
        glEnd();
    });
    ASSERT_EQ(words.size(), 2 * 7u);
    EXPECT_EQ(words[5], 0);
    EXPECT_EQ(words[6], 0);
    EXPECT_EQ(words[7 + 5], 0.625f);
    EXPECT_EQ(words[7 + 6], 0);
}

// Which the newer chips stipple themselves.
TEST(StippleRegister, HasThePatternAndItsFactor) {
    UseChip(TransformingChips[2]);
    Sim::SetDriverValue("GL_Disable_TnL", 1);
    TestWindow window({.client = {0, 0, 64, 64}});
    for (int factor : {1, 2}) {
        glClear(GL_COLOR_BUFFER_BIT);
        StippleLines(factor, 0x00FF);
        glBegin(GL_LINES);
        glVertex2f(-1, 0.015625f), glVertex2f(-1 + 0.5f * float(factor), 0.015625f);
        glEnd();
        EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 8 * factor);
        EXPECT_EQ(Sim::Register(0x8B38), 0x00FF8000u + uint32_t(factor - 1));
    }
}

// The card may only be full for now, or another program has the screen. The program changes nothing meanwhile.
TEST(StippleMemory, IsAskedForAgain) {
    for (void (*prepare)() : {+[] { StipplePolygons(1); }, Texture}) {
        UseChip(TransformingChips[0]);
        {
            TestWindow window({.client = {0, 0, 64, 64}});
            prepare();
            const auto drawByProcessor = [&window] {
                const int locks = Sim::CallCount("IDirectDrawSurface7::Lock");
                glClear(GL_COLOR_BUFFER_BIT);
                glRectf(-1, -1, 1, 1);
                SwapBuffers(window.dc);
                return Sim::CallCount("IDirectDrawSurface7::Lock") != locks;
            };
            Sim::Fail("IDirectDraw::CreateSurface", 0, -1);
            EXPECT_TRUE(drawByProcessor());
            Sim::StopFailing("IDirectDraw::CreateSurface");
            Sleep(1000);
            EXPECT_FALSE(drawByProcessor());
        }
        Sim::UnloadDriver();
    }
}

TEST(StippleCoordinates, RunOverTheWindow) {
    const std::vector<float> words = LastVertices([] {
        StipplePolygons(1);
        glBegin(GL_TRIANGLES);
        glVertex2f(0, 0), glVertex2f(1, 0), glVertex2f(0, 1);
        glEnd();
    });
    ASSERT_EQ(words.size(), 3 * 7u);
    EXPECT_EQ(words[5], 1);
    EXPECT_NEAR(std::fabs(words[6]), 1, 0.001f);
}

}  // namespace
