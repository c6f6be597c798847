// Vertices that the driver transforms, lights and clips, for chips that only draw in the window.
#include <GL/glext.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <set>

#include "support/chips.h"

namespace {

using Words = std::vector<uint32_t>;

// The stream holds floats as plain words, so the expected ones are compared by their bits.
uint32_t Bits(float value) {
    return std::bit_cast<uint32_t>(value);
}

class Transform : public ChipTest {};
FOR_OTHER_CHIPS(Transform);
constexpr Chip ThirdChip[] = {{"ThirdByDriver", 20, 0x40, false}};
FOR_CHIPS(Third, Transform, ThirdChip);

// White leaves the color as it is, so only the road through the driver changes. It works on the
// texture unit that is active.
void UseWhiteTexture() {
    const GLuint white = 0xFFFFFFFF;
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D);
}

TEST_P(Transform, WritesVerticesOfTheWindow) {
    Sim::SetDriverValue("GL_Command_Mode", 1);  // the vertices come with the commands
    TestWindow window({.client = {0, 0, 100, 100}});
    // The first round is unlit and white. The light switched on at its end gives 0.8 diffuse and
    // 0.04 ambient, and 0.84 x 255 is 0xD6.
    for (uint32_t color : {0xFFFFFFFF, 0xFFD6D6D6}) {
        // Otherwise the search could find the vertices of the round before.
        Sim::ClearStream();
        glBegin(GL_TRIANGLE_STRIP);
        for (int i = 0; i < 110; ++i) {
            glNormal3f(0, 0, 1);
            glVertex2f(i % 2 ? 0.5f : 0, float(i) / 200);
        }
        glEnd();
        glFlush();
        // A strip of 110 vertices has 108 triangles. They are written singly, with three vertices
        // of five words each: x, y, depth, 1 / w and color.
        constexpr uint32_t words = 108 * 3 * 5;  // of 108 triangles
        // The x of the even vertices is the middle of the window, 50, and stands in the stream
        // half a pixel lower.
        const Words stream = Sim::Stream(), start = {0xB68A0000, 0x62100000 | words, Bits(49.5f)};
        const auto at = std::search(stream.begin(), stream.end(), start.begin(), start.end());
        // Also guards the reads below, as a search that finds nothing returns the end.
        ASSERT_GT(stream.end() - at, words);
        EXPECT_EQ(Words(at + 4, at + 7), (Words{Bits(0.5f), Bits(1), color}));  // depth, 1 / w
        glEnable(GL_LIGHTING);
        glEnable(GL_LIGHT0);
    }
}

// The centre of a fan lies outside the window, far from most of its triangles.
TEST_P(Transform, ClipsEveryTriangleOfALongFan) {
    TestWindow window({.client = {0, 0, 64, 64}});
    // At z = -2 the eye sees x and y from -2 to 2. The centre of the fan is at x = -6, and its rim
    // reaches x = 1 at most.
    glFrustum(-1, 1, -1, 1, 1, 10);
    struct Corner {
        float place[3], color[3];
    };
    std::vector<Corner> corners = {{{-6, 0, -2}, {1, 0, 0}}}, triangles;
    for (int i = 0; i < 249; ++i) {
        // 249 corners on an arc from -0.6 to almost 0.6, which leaves the window above and below.
        const float angle = 1.2f * float(i) / 249 - 0.6f;
        corners.push_back({{-6 + 7 * std::cos(angle), 7 * std::sin(angle), -2}, {0, float(i % 3) / 2, 1}});
    }
    const auto draw = [](GLenum mode, const std::vector<Corner>& list) {
        glClear(GL_COLOR_BUFFER_BIT);
        // The pointers are set for each drawing, as they name the storage of the list that is
        // passed.
        glVertexPointer(3, GL_FLOAT, sizeof(Corner), list[0].place);
        glColorPointer(3, GL_FLOAT, sizeof(Corner), list[0].color);
        glDrawArrays(mode, 0, GLsizei(list.size()));
        return DrawnPicture();
    };
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_COLOR_ARRAY);
    for (GLenum mode : {GL_TRIANGLE_FAN, GL_POLYGON}) {
        triangles.clear();
        for (size_t i = 2; i < corners.size(); ++i) {
            // The same triangle with the same winding, begun at another corner: for i = 2 the fan
            // gives 0, 1, 2 and the polygon 1, 2, 0. The pictures are compared exactly, down to
            // the last pixel.
            const size_t order[2][3] = {{0, i - 1, i}, {i - 1, i, 0}};
            for (size_t corner : order[mode == GL_POLYGON]) {
                triangles.push_back(corners[corner]);
            }
        }
        const Picture expected = draw(GL_TRIANGLES, triangles);
        // Right of the rim the window stays black. This shows that the picture is neither empty
        // nor filled everywhere.
        EXPECT_GT(expected.Count(0), 0);
        EXPECT_LT(expected.Count(0), 2000);
        EXPECT_EQ(draw(mode, corners), expected) << mode;
    }
}

TEST_P(Transform, KeepsTheColorOfAFlatTriangleThatItClips) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glClear(GL_COLOR_BUFFER_BIT);
    glShadeModel(GL_FLAT);
    glBegin(GL_TRIANGLES);
    for (int i = 0; i < 3; ++i) {
        // All three corners lie outside the window, so each corner that is drawn comes from
        // clipping. The color must still be that of the last one: 200, 255, 0.
        static constexpr float places[3][2] = {{-3, -0.5f}, {3, -0.5f}, {0.2f, 4}};
        glColor3ub(GLubyte(i * 100), 255, 0);
        glVertex2fv(places[i]);
    }
    glEnd();
    const Picture picture = DrawnPicture();
    EXPECT_EQ(std::set<uint32_t>(picture.pixels.begin(), picture.pixels.end()), (std::set<uint32_t>{0, 0xC8FF00}));
}

// Six planes of the application's own and the frustum make a lot of a quadrilateral that crosses itself.
TEST_P(Transform, ClipsByEveryPlane) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glClear(GL_COLOR_BUFFER_BIT);
    for (int i = 0; i < 6; ++i) {
        // Each plane keeps what lies less than 0.8 from the middle in its direction. Six of them,
        // 60 degrees apart, leave a regular hexagon.
        const double angle = i * 1.0471975512, plane[] = {std::cos(angle), std::sin(angle), 0, 0.8};
        glClipPlane(GL_CLIP_PLANE0 + GLenum(i), plane);
        glEnable(GL_CLIP_PLANE0 + GLenum(i));
    }
    glBegin(GL_QUADS);
    // The second and the fourth side cross, and z runs from -1 on the left to 1 on the right.
    for (const auto& place : {std::pair(-9.0f, -8.0f), {9.0f, 8.0f}, {9.0f, -8.0f}, {-9.0f, 8.0f}}) {
        glVertex3f(place.first, place.second, place.first / 9);
    }
    glRectf(-9, -9, 9, 9);
    glEnd();
    glRectf(-9, -9, 9, 9);
    // A hexagon whose sides are 0.8 from the middle has an area of 0.64 x 3.4641, and one unit is
    // 32 pixels. That makes 2270, with some room for the pixels along the sides.
    const int hexagon = int(0.64 * 3.4641 * 32 * 32);
    EXPECT_NEAR(DrawnPicture().Count(0xFFFFFF), hexagon, 60);
}

TEST_P(Transform, FogsByCoordinates) {
    TestWindow window({.client = {0, 0, 64, 64}});
    const auto fogCoord = ExtensionProc<void(APIENTRY*)(float)>("glFogCoordfEXT");
    glEnable(GL_FOG);
    glFogi(GL_FOG_MODE, GL_LINEAR);
    glFogi(GL_FOG_COORDINATE_SOURCE_EXT, GL_FOG_COORDINATE_EXT);
    // Fog runs from 0 to 1 by default, so the color is 255 x (1 - coordinate), held at 0 beyond 1.
    // The z of the rectangles is 0, so their depth can't cause the fog that is expected.
    const struct {
        float coordinate;
        int color;
    } rows[] = {{0.5f, 128}, {5.9604645e-8f, 255}, {0, 255}, {2, 0}};
    for (int round = 0; round < 2; ++round) {
        for (const auto& row : rows) {
            fogCoord(row.coordinate);
            glRectf(-1, -1, 1, 1);
            // The factor repeats the byte in red, green and blue: 128 becomes 0x808080.
            EXPECT_LE(Distance(DrawnPicture().At(32, 32), uint32_t(row.color) * 0x10101), 2) << row.coordinate;
        }
        // The second round repeats the rows with a texture, which must not change the colors.
        UseWhiteTexture();
    }
}

TEST_P(Transform, TellsWhatItWouldDraw) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glRectf(-1, -1, 1, 1);  // the chip has drawn before
    const float places[] = {-0.5f, -0.5f, 0.5f, -0.5f, 0, 0.5f}, color[] = {1, 0.5f, 0, 1, 0.5f, 0, 1, 0.5f, 0};
    glVertexPointer(2, GL_FLOAT, 0, places);
    glColorPointer(3, GL_FLOAT, 0, color);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_COLOR_ARRAY);
    float buffer[64];
    // Set once for both rounds: each entry into feedback mode starts again at the front of the
    // buffer.
    glFeedbackBuffer(64, GL_3D_COLOR, buffer);
    for (bool lit : {false, true}) {
        if (lit) {
            glEnable(GL_LIGHTING);
            glEnable(GL_LIGHT0);
        }
        glRenderMode(GL_FEEDBACK);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        // The token, the number of corners and three times seven values.
        ASSERT_EQ(glRenderMode(GL_RENDER), 23);
        EXPECT_EQ(buffer[0], GL_POLYGON_TOKEN);
        EXPECT_EQ(buffer[1], 3);
        // With the light on, the color array has no say, because the material doesn't follow it.
        // The default material and light give 0.84 for each part.
        const float expected[] = {16, 16, 0.5f, lit ? 0.84f : 1, lit ? 0.84f : 0.5f, lit ? 0.84f : 0, 1};
        for (int i = 0; i < 7; ++i) {
            EXPECT_NEAR(buffer[2 + i], expected[i], 0.005) << i;
        }
    }
}

// Another window comes between two frames and leaves an angle of this one free.
TEST_P(Transform, DrawsWhatShowsOfTheFrontBuffer) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glDrawBuffer(GL_FRONT);
    glColor3f(0, 1, 0);
    glRectf(-1, -1, 1, 1);
    glReadBuffer(GL_FRONT);
    EXPECT_EQ(ReadPixel(40, 60), 0xFF00FF00u);
    // Covers the upper right quarter of the window, so that what shows is no longer one rectangle.
    const TestWindow cover({.client = {32, 0, 64, 32}, .className = "Cover", .context = false});
    const uint32_t covered = cover.ScreenPixel(5, 5);
    glRectf(-1, -1, 1, 1);
    // Nothing swaps the buffers here, so the commands have to be finished before the screen is
    // read.
    glFinish();
    // Places on all sides of the angle. Those at 31 and 33 are right beside the corner of the
    // cover.
    for (const auto& [x, y] : {std::pair(1, 1), {31, 31}, {1, 62}, {62, 62}, {33, 33}}) {
        EXPECT_EQ(window.ScreenPixel(x, y), 0x00FF00u) << x << " " << y;
    }
    EXPECT_EQ(cover.ScreenPixel(5, 5), covered);
    // The back buffer isn't cut by windows in front, so all of it must be filled.
    glDrawBuffer(GL_BACK);
    glRectf(-1, -1, 1, 1);
    EXPECT_EQ(DrawnPicture().Count(0x00FF00), 64 * 64);
}

TEST_P(Transform, DrawsToTheFrontBufferAtTheEdgesOfTheScreen) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glDrawBuffer(GL_FRONT);
    // At -32 only the right half of the window is on the screen, in the columns 0 to 31. At the
    // second place the pixels that are checked end at 1599 and 1199.
    for (const auto& [x, y] : {std::pair(-32, 0), {1568, 1168}, {100, 100}}) {
        SetWindowPos(window.window, nullptr, x, y, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
        glRectf(-1, -1, 1, 1);
        glFinish();
        EXPECT_EQ(Sim::ScreenPixel(std::max(x, 0), y), 0xFFFFFFu) << x;
        EXPECT_EQ(Sim::ScreenPixel(std::max(x, 0) + 31, y + 31), 0xFFFFFFu) << x;
    }
}

// Each triangle of the strip is cut by all sides of the window.
TEST(TransformToBuffer, FindsRoomForWhatClippingAdds) {
    UseChip(TransformingChips[3]);
    // Both values are set before the window is opened.
    Sim::SetDriverValue("GL_Disable_TnL", 1);
    Sim::SetDriverValue("VtxBufBlkShift", 15);
    TestWindow window({.client = {0, 0, 64, 64}});
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    UseWhiteTexture();
    // Each texture unit has its own texture and its own enable, so the helper has to run once for
    // each.
    activate(GL_TEXTURE1);
    UseWhiteTexture();
    for (int repeat = 0; repeat < 30; ++repeat) {
        glBegin(GL_TRIANGLE_STRIP);
        for (int i = 0; i < 36; ++i) {
            // The strip reaches from -450 to 400 in x and from -100 to 100 in y, while the window
            // shows only -1 to 1. The depths go through -1, 0 and 1, so a triangle also runs
            // through the whole range of depths.
            glVertex3f(float(i / 2 - 9) * 50, i % 2 ? 100 : -100, i % 3 - 1.0f);
        }
        glEnd();
    }
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 64 * 64);
}

TEST_P(Transform, ShowsSmoothPointsOfOnePixelInFullColor) {
    TestWindow window({.client = {0, 0, 64, 64}});
    glEnable(GL_BLEND);
    // The alpha of a smooth point is its coverage. Anything less than full would mix in the black
    // behind it.
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    glEnable(GL_POINT_SMOOTH);
    glBegin(GL_POINTS);
    glVertex2f(1 / 64.0f, 1 / 64.0f);  // the centre of a pixel
    glEnd();
    EXPECT_EQ(DrawnPicture().At(32, 32), 0xFFFFFFu);
}

// What makes several primitives of one needs more room than the vertices.
TEST_P(Transform, FindsRoomForLargePoints) {
    // Every point becomes a square with corners of its own, and 10 x 1024 of them follow each
    // other.
    Sim::SetDriverValue("VtxBufBlkShift", 15);
    TestWindow window({.client = {0, 0, 256, 256}});
    glPointSize(8);
    // With the scale below, one unit is one pixel, and 0 is the lower left corner.
    glTranslatef(-1, -1, 0);
    glScalef(1.0f / 128, 1.0f / 128, 1);
    UseWhiteTexture();
    for (int repeat = 0; repeat < 10; ++repeat) {
        glBegin(GL_POINTS);
        for (int i = 0; i < 32 * 32; ++i) {
            // The middles are 8 pixels apart, from 4 to 252, so points of size 8 touch without
            // gaps. A single lost point would leave 64 pixels black.
            glVertex2f(float(i % 32 * 8 + 4), float(i / 32 * 8 + 4));
        }
        glEnd();
    }
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 256 * 256);
}

}  // namespace
