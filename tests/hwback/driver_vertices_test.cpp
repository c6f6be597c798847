// Chips without a transform unit: the driver gives them vertices in window coordinates.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

using Words = std::vector<uint32_t>;
// The Driver row of Roads uses the same 11 and 0x40, so the word-level tests and the picture tests
// of this path run on one kind of chip.
constexpr Chip NoTransform = {"DriverTransforms", 11, 0x40, false};

// The vertices of the only packet in the stream.
Words DrawnVertices(const std::function<void()>& draw) {
    // Words that earlier calls left waiting are pushed out first, so that clearing the stream
    // removes them too. The flush after draw() then puts the new words where Sim::Stream can see
    // them.
    glFlush();
    Sim::ClearStream();
    draw();
    glFlush();
    const Words stream = Sim::Stream();
    // The first word equal to this header is taken as the start of the packet, so draw() must lead
    // to a single batch.
    const auto packet = std::find(stream.begin(), stream.end(), 0xB68A0000);
    // Without a header, find gives end() and the difference is 0. A header in the last place gives
    // 1, with no count to read. Both return an empty list, which fails the size checks of the
    // callers.
    if (stream.end() - packet < 2) {
        return {};
    }
    // The low 20 bits of the word after the header are the number of vertex words behind it. A
    // count of 15 gives the range from packet + 2 up to packet + 17.
    return {packet + 2, packet + 2 + (packet[1] & 0xFFFFF)};
}

// Stream words are compared as bits, not as numbers, so 1.0f has to appear as 0x3F800000.
uint32_t Word(float value) {
    return std::bit_cast<uint32_t>(value);
}

// Each vertex takes the colour that is current when glVertex3f runs, so the colours go orange,
// blue, green. Three different ones show which vertex a colour in the stream came from.
void Triangle(float z) {
    glBegin(GL_TRIANGLES);
    glColor3f(1, 0.5f, 0);
    glVertex3f(0, 0, z);
    glColor3f(0, 0, 1);
    glVertex3f(0.5f, 0, z);
    glColor3f(0, 1, 0);
    glVertex3f(0, 0.5f, z);
    glEnd();
}

TEST(DriverVertices, HaveThePlaceAndWhatTheStateNeeds) {
    UseChip(NoTransform);
    TestWindow window({.client = {0, 0, 64, 64}});
    Words words = DrawnVertices([] { Triangle(0); });
    // 15 words are three vertices of five: x, y, depth, a word that is 1 here, and the colour. The
    // check has to stop the test, because the lines below index into the list.
    ASSERT_EQ(words.size(), 15u);
    const Words first(words.begin() + 2, words.begin() + 5);
    // The middle of 64 pixels is 32, and the chip gets it half a pixel lower, as 31.5.
    EXPECT_NEAR(std::bit_cast<float>(words[0]), 31.5f, 0.001);
    EXPECT_NEAR(std::bit_cast<float>(words[1]), 31.5f, 0.001);
    // z = 0 becomes a depth of 0.5 under the default depth range. The colour has alpha on top,
    // then red, green and blue; green 0.5 * 255 = 127.5 is cut down to 0x7F.
    EXPECT_EQ(first, (Words{Word(0.5f), Word(1), 0xFFFF7F00}));
    // The mask limits the comparison to bits 20 to 27; the rest of the register may hold anything.
    EXPECT_EQ(Sim::Register(0x8AE0) & 0x0FF00000, 0x00500000u);
    EXPECT_EQ(Sim::Register(0x8AAC), 0x1Fu);
    EXPECT_EQ(Sim::Register(0x8AB0), 0x00063210u);

    glShadeModel(GL_FLAT);
    words = DrawnVertices([] { Triangle(0); });
    ASSERT_EQ(words.size(), 15u);
    EXPECT_EQ(words[14], 0xFF00FF00);  // the chip takes a flat colour from the last vertex

    glShadeModel(GL_SMOOTH);
    glFogi(GL_FOG_MODE, GL_LINEAR);
    glFogf(GL_FOG_START, 0);
    glFogf(GL_FOG_END, 1);
    glEnable(GL_FOG);
    // At a distance of 0.5, linear fog from 0 to 1 leaves a factor of 0.5, which is 0x7F in the
    // top byte of a sixth word. Three vertices of six words make 18.
    words = DrawnVertices([] { Triangle(-0.5f); });
    ASSERT_EQ(words.size(), 18u);
    EXPECT_EQ(words[5], 0x7F000000u);
}

// The card's engine doesn't know all the bits of these words.
TEST(PrimitiveSetup, TellsTheChipWhatItGets) {
    // The expected register word for each kind of primitive, chip by chip.
    constexpr struct {
        Chip chip;
        uint32_t points, lines, triangles;
    } rows[] = {
        {TransformingChips[0], 0x11B060A0, 0x41B060A4, 0x41B06088},
        {TransformingChips[2], 0x11B02020, 0x41B02024, 0x41B02008},
        {NoTransform, 0x10000020, 0x40000A24, 0x41B04088},
        {OtherChips[1], 0x10000420, 0x40000424, 0x41B00408},
    };
    for (const auto& row : rows) {
        UseChip(row.chip);
        {
            // The inner block ends the life of the window and its context before UnloadDriver
            // takes the driver away from under them.
            const TestWindow window;
            // The first element names the pair type, and the braced ones after it are converted to
            // that type.
            for (const auto& [mode, word] :
                 {std::pair(GL_POINTS, row.points), {GL_LINES, row.lines}, {GL_TRIANGLES, row.triangles}}) {
                // The returned words are not used here. DrawnVertices serves for its flushes,
                // which bring the register up to date before it is read. The capture by name =
                // name also suits compilers that refuse to capture a structured binding directly.
                DrawnVertices([mode = mode] {
                    glBegin(mode);
                    // Six vertices are whole primitives in all three modes: six points, three
                    // lines or two triangles. Neither triangle is degenerate.
                    for (int i = 0; i < 6; ++i) {
                        glVertex2f(float(i % 2) / 2, float(i % 3) / 3);
                    }
                    glEnd();
                });
                EXPECT_EQ(Sim::Register(0x8AE8), word) << row.chip.name << " " << mode;
            }
        }
        Sim::UnloadDriver();
    }
}

// By chips that transform, by the driver for a chip, and by the processor, which alone draws to both buffers at once.
const struct Road {
    // Becomes the last part of the test name, so it must be unique and made of letters, digits or
    // underscores.
    const char* name;
    int chip;
    // This alone separates the Older row from the Processor row, which share chip 7.
    GLenum buffer;
} Roads[] = {
    {"Older", 7, GL_BACK}, {"Newer", 16, GL_BACK}, {"Driver", 11, GL_BACK}, {"Processor", 7, GL_FRONT_AND_BACK}};

class Shapes : public testing::TestWithParam<Road> {
protected:
    // The chip is chosen in the constructor, because the test bodies create their windows, and
    // with them the contexts, straight afterwards.
    Shapes() { Sim::SetChip(GetParam().chip, 0x40); }
    // The clear comes before the choice of buffer: the first call clears the context's initial
    // draw buffer, later calls the one chosen last time. The clear colour stays at GL's default of
    // 0 in these tests, so a pixel of 0 counts as not drawn.
    static Picture DrawAnew(const std::function<void()>& draw) {
        glClear(GL_COLOR_BUFFER_BIT);
        glDrawBuffer(GetParam().buffer);
        draw();
        return DrawnPicture();
    }
};

TEST_P(Shapes, AreClippedToTheWindowAndToPlanes) {
    TestWindow window({.client = {0, 0, 100, 100}});
    const auto draw = [] {
        // The long side runs through (1, 1), so the triangle just covers the window and two of its
        // corners lie far outside. Clipping must leave all 10000 pixels.
        glBegin(GL_TRIANGLES);
        glVertex2f(-1, -1);
        glVertex2f(3, -1);
        glVertex2f(-1, 3);
        glEnd();
    };
    EXPECT_EQ(DrawAnew(draw).Count(0xFFFFFF), 100 * 100);
    constexpr double right[] = {1, 0, 0, 0};
    // GL transforms a plane by the modelview matrix of this moment. That is the identity here, so
    // the plane keeps x >= 0, the columns from 50 to 99.
    glClipPlane(GL_CLIP_PLANE0, right);
    glEnable(GL_CLIP_PLANE0);
    const Picture half = DrawAnew(draw);
    EXPECT_EQ(half.Count(0xFFFFFF), 100 * 50);
    EXPECT_EQ(half.At(50, 99), 0xFFFFFFu);
    EXPECT_EQ(half.At(49, 0), 0u);
}

// A plane cuts a part away, and leaves the rest its highlights and its fog.
TEST_P(Shapes, KeepTheirColorsWhenTheyAreClipped) {
    TestWindow window({.client = {0, 0, 100, 100}});
    const auto secondary = ExtensionProc<void(APIENTRY*)(float, float, float)>("glSecondaryColor3fEXT");
    constexpr float mist[] = {0, 0, 1, 1};
    constexpr double right[] = {1, 0, 0, 0};
    glMatrixMode(GL_PROJECTION);
    glFrustum(-1, 1, -1, 1, 1, 10);
    glMatrixMode(GL_MODELVIEW);
    glFogi(GL_FOG_MODE, GL_LINEAR);
    // The corners lie at depths 3, 3.2 and 3.1, which gives fog factors of 0.8, 0.4 and 0.6. None
    // reaches 0 or 1, so a wrong value at a new corner on the plane would show.
    glFogf(GL_FOG_START, 2.9f);
    glFogf(GL_FOG_END, 3.4f);
    glFogfv(GL_FOG_COLOR, mist);
    glClipPlane(GL_CLIP_PLANE0, right);
    const auto draw = [&] {
        glColor3f(0.1f, 0.2f, 0);
        glBegin(GL_TRIANGLES);
        // Divided by their depths, the corners fall near (-0.9, -0.9), (0.9, -0.9) and (0, 0.9).
        // The triangle stays inside the window, and the plane x = 0 cuts it into nearly equal
        // halves.
        for (const auto& [x, y, z] : {std::array{-2.7f, -2.7f, -3.0f}, {2.9f, -2.9f, -3.2f}, {0.0f, 2.8f, -3.1f}}) {
            // The second corner gets red and the third green. With the primary colour the sums
            // stay at 0.9, below the limit where clamping would hide a difference.
            secondary(x > 0 ? 0.8f : 0, y > 0 ? 0.7f : 0, 0);
            glVertex3f(x, y, z);
        }
        glEnd();
    };
    for (const GLenum effect : {GL_COLOR_SUM_EXT, GL_FOG}) {
        glEnable(effect);
        const Picture whole = DrawAnew(draw);
        glEnable(GL_CLIP_PLANE0);
        const Picture part = DrawAnew(draw);
        glDisable(GL_CLIP_PLANE0);
        glDisable(effect);
        int drawn = 0;
        for (size_t i = 0; i < whole.pixels.size(); ++i) {
            // The primary colour is not black, so a pixel that isn't 0 was drawn. Colours are
            // compared where both pictures have one.
            if (whole.pixels[i] && part.pixels[i]) {
                ASSERT_LE(Distance(whole.pixels[i], part.pixels[i]), 8) << effect << " at " << i;
                ++drawn;
            }
        }
        // Half of the whole triangle must remain, so that the loop above can't pass for want of
        // pixels to compare.
        EXPECT_NEAR(drawn, (100 * 100 - whole.Count(0)) / 2, 100) << effect;
    }
}

TEST_P(Shapes, PointsAndLinesHaveTheirWidth) {
    TestWindow window({.client = {0, 0, 100, 100}});
    glMatrixMode(GL_PROJECTION);
    glOrtho(0, 100, 0, 100, -1, 1);
    glPointSize(3);
    glLineWidth(4);
    const Picture point = DrawAnew([] {
        glBegin(GL_POINTS);
        glVertex2f(20.5f, 30.5f);
        glEnd();
    });
    // Size 3 around the centre of pixel (20, 30) covers columns 19 to 21 and rows 29 to 31. The &
    // of two opposite corners is white if both are.
    EXPECT_EQ(point.Count(0xFFFFFF), 9);
    EXPECT_EQ(point.At(19, 29) & point.At(21, 31), 0xFFFFFFu);
    const Picture line = DrawAnew([] {
        glBegin(GL_LINES);
        glVertex2f(20, 50);
        glVertex2f(60, 50);
        glEnd();
    });
    // One unit is one pixel, so the line has 40 columns, and width 4 around y = 50 takes the rows
    // 48 to 51.
    EXPECT_EQ(line.Count(0xFFFFFF), 40 * 4);
    EXPECT_EQ(line.At(30, 48) & line.At(30, 51), 0xFFFFFFu);
}

TEST_P(Shapes, PointsKeepWithinTheirBounds) {
    TestWindow window({.client = {0, 0, 100, 100}});
    const auto bound = ExtensionProc<PFNGLPOINTPARAMETERFARBPROC>("glPointParameterfARB");
    const auto expectSize = [](int size) {
        const Picture point = DrawAnew([] {
            glBegin(GL_POINTS);
            // 0.01 puts the point at 50.5, the centre of a pixel, and clear of the border between
            // two.
            glVertex2f(0.01f, 0.01f);
            glEnd();
        });
        EXPECT_EQ(point.Count(0xFFFFFF), size * size);
    };
    glPointSize(8);
    expectSize(8);
    // Saves the size of 8 together with the bounds as they are before the changes. Then size 8 is
    // held to 3, size 1 stays 1 until the lower bound lifts it to 2, and the pop must bring back
    // 8.
    glPushAttrib(GL_POINT_BIT);
    bound(GL_POINT_SIZE_MAX_ARB, 3);
    expectSize(3);
    glPointSize(1);
    expectSize(1);
    bound(GL_POINT_SIZE_MIN_ARB, 2);
    expectSize(2);
    glPopAttrib();
    expectSize(8);
}

TEST_P(Shapes, SmoothPointsAreRound) {
    TestWindow window({.client = {0, 0, 100, 100}});
    glPointSize(10);
    glEnable(GL_POINT_SMOOTH);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    // A smooth point carries its coverage in alpha, so without blending its rim would come out at
    // full strength.
    glEnable(GL_BLEND);
    const Picture disc = DrawAnew([] {
        glBegin(GL_POINTS);
        glVertex2f(0, 0);
        glEnd();
    });
    EXPECT_EQ(disc.At(50, 50), 0xFFFFFFu);
    // These pixels have their centres 4.5 from the middle both ways, about 6.4 in all, which is
    // outside the radius of 5. A square point would cover them.
    EXPECT_EQ(disc.At(45, 45) | disc.At(54, 54), 0u);
    for (int y = 0; y < 100; ++y) {
        for (int x = 0; x < 100; ++x) {  // its centre is a corner between four pixels
            ASSERT_EQ(disc.At(x, y), disc.At(99 - x, 99 - y)) << x << " " << y;
        }
    }
}

TEST_P(Shapes, PointsFarAwayStayVisible) {
    TestWindow window({.client = {0, 0, 100, 100}});
    glMatrixMode(GL_PROJECTION);
    glOrtho(0, 100, 0, 100, 0, 100);
    // The size is divided by the root of 0.02 times the squared distance. For a distance of 90
    // that is 4 / sqrt(162), about 0.31 of a pixel, and less if x and y count in the distance. It
    // may cover no pixel centre, yet something must show.
    constexpr float shrinking[] = {0, 0, 0.02f};
    ExtensionProc<PFNGLPOINTPARAMETERFARBPROC>("glPointParameterfARB")(GL_POINT_SIZE_MIN_ARB, 0);
    ExtensionProc<PFNGLPOINTPARAMETERFVARBPROC>("glPointParameterfvARB")(GL_POINT_DISTANCE_ATTENUATION_ARB, shrinking);
    glPointSize(4);
    for (const bool smooth : {false, true}) {
        (smooth ? glEnable : glDisable)(GL_POINT_SMOOTH);
        (smooth ? glEnable : glDisable)(GL_BLEND);
        glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
        for (int i = 0; i < 16; ++i) {  // at all places between four pixels
            const Picture star = DrawAnew([i] {
                glBegin(GL_POINTS);
                glVertex3f(50 + 0.25f * float(i % 4), 50 + 0.25f * float(i / 4), -90);
                glEnd();
            });
            EXPECT_LT(star.Count(0), 100 * 100) << smooth << " " << i;
        }
    }
}

TEST_P(Shapes, OutlinesOfLongPolygonsHaveNoDiagonals) {
    TestWindow window({.client = {0, 0, 200, 200}});
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    const auto corner = [](int i) {
        // The angle is a fortieth of a full turn, and 0.9 is a radius of 90 pixels.
        return std::array{0.9f * std::cos(0.1570796f * float(i)), 0.9f * std::sin(0.1570796f * float(i))};
    };
    const Picture whole = DrawAnew([&] {
        glBegin(GL_POLYGON);
        for (int i = 0; i < 40; ++i) {
            glVertex2fv(corner(i).data());
        }
        glEnd();
    });
    for (int y = 0; y < 200; ++y) {
        for (int x = 0; x < 200; ++x) {
            // The middles of the edges are 90 * cos(pi / 40), about 89.7 pixels, from the centre.
            // A circle of 86 stays clear of the outline, while a long diagonal would cross it.
            if (std::hypot(x - 99.5f, y - 99.5f) < 86) {
                ASSERT_EQ(whole.At(x, y), 0u) << x << " " << y;
            }
        }
    }
    // The middle of an edge, and whether it is drawn.
    const auto shows = [&](const Picture& picture, int from) {
        const auto a = corner(from), b = corner(from + 1);
        const int x = int(100 + 50 * (a[0] + b[0])), y = int(100 + 50 * (a[1] + b[1]));
        int count = 0;
        for (int i = 0; i < 9; ++i) {
            // Looks at the 3 by 3 pixels around the middle, since rounding may put the line beside
            // the computed one.
            count += picture.At(x + i % 3 - 1, y + i / 3 - 1) != 0;
        }
        return count > 0;
    };
    // Edge 39 ends at corner(40), a full turn and so corner 0 again, which checks the edge that
    // closes the polygon.
    for (int edge = 0; edge < 40; ++edge) {
        EXPECT_TRUE(shows(whole, edge)) << edge;
    }
}

// White texels in place of the colour, or the white colour that they blend in, reach every bit of a screen of 16.
TEST_P(Shapes, TakeWhiteTexelsWhole) {
    Sim::SetScreen(800, 600, Sim::ScreenFormat::Rgb565);
    TestWindow window({.client = {0, 0, 64, 64}});
    constexpr GLubyte white[] = {255, 255, 255, 255};
    // The default filter wants mipmaps, and a texture with a single level would then count as
    // incomplete and not be applied.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, white);
    constexpr float constant[] = {1, 1, 1, 1};
    glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, constant);
    glEnable(GL_TEXTURE_2D);
    glDisable(GL_DITHER);
    // With black as the colour, any part of it that got into the result would pull a pixel below
    // 0xFFFF. GL_BLEND with a white texel must take the constant colour alone.
    glColor3f(0, 0, 0);
    for (const auto& [environment, mode] : {std::pair(GL_REPLACE, GL_TRIANGLES),
                                            {GL_REPLACE, GL_LINES},
                                            {GL_REPLACE, GL_POINTS},
                                            {GL_BLEND, GL_TRIANGLES}}) {
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, environment);
        const Picture picture = DrawAnew([mode = mode] {
            glBegin(mode);
            glVertex2f(-0.5f, -0.5f);
            glVertex2f(0.5f, -0.5f);
            if (mode == GL_TRIANGLES) {
                glVertex2f(0, 0.5f);
            }
            glEnd();
        });
        const int drawn = 64 * 64 - picture.Count(0);
        // A picture with nothing drawn would satisfy the next check. The line is 32 pixels long
        // and the triangle larger, so 30 suits both; the two points give at least 2.
        EXPECT_GE(drawn, mode == GL_POINTS ? 2 : 30) << mode;
        EXPECT_EQ(picture.Count(0xFFFF), drawn) << mode;
    }
}

INSTANTIATE_TEST_SUITE_P(, Shapes, testing::ValuesIn(Roads),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
