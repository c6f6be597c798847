// glBegin, glVertex, glEnd: what reaches the chip and what it draws, whichever way the vertices take.
#include <algorithm>
#include <cmath>
#include <functional>

#include "support/chips.h"

namespace {

using Words = std::vector<uint32_t>;

int CountOf(const Words& stream, const Words& words) {
    int count = 0;
    for (auto at = stream.begin();; ++at, ++count) {
        at = std::search(at, stream.end(), words.begin(), words.end());
        if (at == stream.end()) {
            return count;
        }
    }
}

class ImmediateMode : public ChipTest {};
FOR_EACH_CHIP(ImmediateMode);
FOR_OTHER_CHIPS(ImmediateMode);

// One unit is one pixel, counted from the lower left corner.
void UsePixelCoordinates(int width, int height) {
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glOrtho(0, width, 0, height, -1, 1);
    glMatrixMode(GL_MODELVIEW);
}

void DrawSquare(float x, float y, float size) {
    glRectf(x, y, x + size, y + size);
}

// ---- Words ---------------------------------------------------------------------------------------------------------

TEST(ImmediateModeWords, TrianglesInPacketModeShareAPacket) {
    UseChip(TransformingChips[0]);
    TestWindow window({.client = {100, 50, 200, 150}});
    const Words triangle = {0xBF000000, 0xBF000000, 0, 0xFFFF8000, 0x3F000000, 0xBF000000,
                            0,          0xFFFF8000, 0, 0x3F000000, 0,          0xFFFF8000};
    for (uint32_t triangles : {1u, 2u}) {
        Sim::ClearStream();
        for (uint32_t i = 0; i < triangles; ++i) {
            glBegin(GL_TRIANGLES);
            glColor3f(1, 0.5f, 0);
            glVertex2f(-0.5f, -0.5f);
            glVertex2f(0.5f, -0.5f);
            glMaterialf(GL_FRONT, GL_SHININESS, 5);  // no light is on
            glVertex2f(0, 0.5f);
            glEnd();
        }
        glFlush();
        Words packet = {0xB68A0000, 0x62100000 | 12 * triangles};
        for (uint32_t i = 0; i < triangles; ++i) {
            packet.insert(packet.end(), triangle.begin(), triangle.end());
        }
        EXPECT_EQ(CountOf(Sim::Stream(), packet), 1);
    }
    EXPECT_EQ(DrawnPicture().At(50, 50), 0xFF8000u);
}

TEST(ImmediateModeWords, BufferModeDrawsAStripByIndex) {
    for (const Chip& chip : {TransformingChips[1], TransformingChips[3]}) {
        SCOPED_TRACE(chip.name);
        UseChip(chip);
        {
            TestWindow window;
            Sim::ClearStream();
            glBegin(GL_TRIANGLE_STRIP);
            for (int i = 0; i < 37; ++i) {
                glVertex2f(float(i) / 37, float(i & 1));
            }
            glEnd();
            glFlush();
            EXPECT_EQ(Sim::Register(0x8AE0) & 0xFFFFF, 105u);
            const Words stream = Sim::Stream(), start = {0x62100035, 0x00010000, 0x00020002, 0x00030001};
            const auto at = std::search(stream.begin(), stream.end(), start.begin(), start.end());
            ASSERT_GE(stream.end() - at, 54);
            EXPECT_EQ(at[52], 0x00230022u);
            EXPECT_EQ(at[53] & 0xFFFF, 36u);
        }
        Sim::UnloadDriver();
    }
}

// ---- Coverage ------------------------------------------------------------------------------------------------------

TEST_P(ImmediateMode, CoversASquareExactly) {
    TestWindow window({.client = {100, 50, 164, 114}});
    UsePixelCoordinates(64, 64);
    constexpr int corners[][2] = {{8, 8}, {24, 8}, {24, 24}, {8, 24}};
    constexpr struct {
        const char* name;
        GLenum mode;
        int order[4];
    } rows[] = {
        {"glRect", GL_QUADS, {-1}},
        {"quads", GL_QUADS, {0, 1, 2, 3}},
        {"quads, clockwise", GL_QUADS, {3, 2, 1, 0}},
        {"quad strip", GL_QUAD_STRIP, {0, 1, 3, 2}},
        {"triangle strip", GL_TRIANGLE_STRIP, {0, 1, 3, 2}},
        {"fan", GL_TRIANGLE_FAN, {2, 3, 0, 1}},
        {"polygon", GL_POLYGON, {1, 2, 3, 0}},
    };
    for (const auto& row : rows) {
        for (GLenum shading : {GL_SMOOTH, GL_FLAT}) {
            SCOPED_TRACE(row.name);
            glShadeModel(shading);
            glClear(GL_COLOR_BUFFER_BIT);
            if (row.order[0] < 0) {
                glRecti(8, 8, 24, 24);
            } else {
                glBegin(row.mode);
                for (int corner : row.order) {
                    glVertex2iv(corners[corner]);
                }
                glEnd();
            }
            const Picture picture = DrawnPicture();
            EXPECT_EQ(picture.Count(0xFFFFFF), 256);
            for (int x : {7, 8, 23, 24}) {
                for (int y : {7, 8, 23, 24}) {
                    const bool inside = x >= 8 && x < 24 && y >= 8 && y < 24;
                    EXPECT_EQ(picture.At(x, y), inside ? 0xFFFFFFu : 0u) << x << ", " << y;
                }
            }
        }
    }
}

struct Point {
    float x, y;
};

// A shape in which the primitives of a mode don't overlap.
std::vector<Point> ShapeFor(GLenum mode, int count) {
    std::vector<Point> points;
    for (int i = 0; i < count; ++i) {
        const float angle = 6.2f * float(i) / float(count);
        const Point onCircle = {128 + 120 * std::cos(angle), 128 + 120 * std::sin(angle)};
        switch (mode) {
            case GL_TRIANGLE_FAN: points.push_back(i == 0 ? Point{128, 128} : onCircle); break;
            case GL_POLYGON:
            case GL_LINE_LOOP:
            case GL_LINE_STRIP: points.push_back(onCircle); break;
            case GL_TRIANGLES: {  // two of them share a square of 6 pixels
                static constexpr Point corners[6] = {{0, 0}, {5, 0}, {0, 5}, {5, 5}, {0, 5}, {5, 0}};
                const int square = i / 6;
                points.push_back(
                    {float(square % 40) * 6 + corners[i % 6].x, float(square / 40) * 6 + corners[i % 6].y});
                break;
            }
            case GL_QUADS: {
                static constexpr Point corners[4] = {{0, 0}, {3, 0}, {3, 3}, {0, 3}};
                const int square = i / 4;
                points.push_back(
                    {float(square % 40) * 4 + corners[i % 4].x, float(square / 40) * 4 + corners[i % 4].y});
                break;
            }
            case GL_POINTS: points.push_back({float(i % 250), float(i / 250)}); break;
            case GL_LINES:  // 3 pixels long, in rows
                points.push_back({float(i / 2 % 60) * 4 + (i & 1 ? 3.5f : 0.5f), float(i / 2 / 60) * 2 + 0.5f});
                break;
            default: points.push_back({float(i / 2) * 500 / float(std::max(count, 250)), i & 1 ? 200.5f : 20.5f});
        }
    }
    return points;
}

// The primitives of a mode, as the vertices of single points, lines or triangles; each ends in the vertex that colours
// it when shading is flat.
std::vector<int> Decompose(GLenum mode, int n) {
    std::vector<int> result;
    auto add = [&](std::initializer_list<int> vertices) { result.insert(result.end(), vertices); };
    for (int i = 0; i < n; ++i) {
        switch (mode) {
            case GL_POINTS: add({i}); break;
            case GL_LINES:
                if (i % 2 == 1) add({i - 1, i});
                break;
            case GL_LINE_LOOP:
            case GL_LINE_STRIP:
                if (i >= 1) add({i - 1, i});
                break;
            case GL_TRIANGLES:
                if (i % 3 == 2) add({i - 2, i - 1, i});
                break;
            case GL_TRIANGLE_STRIP:
                if (i >= 2) add({i - 2, i - 1, i});
                break;
            case GL_TRIANGLE_FAN:
                if (i >= 2) add({0, i - 1, i});
                break;
            case GL_QUADS:
                if (i % 4 == 3) add({i - 3, i - 2, i, i - 2, i - 1, i});
                break;
            case GL_QUAD_STRIP:
                if (i >= 3 && i % 2 == 1) add({i - 3, i - 2, i, i - 1, i - 3, i});
                break;
            default:
                if (i >= 2) add({i - 1, i, 0});
        }
    }
    if (mode == GL_LINE_LOOP && n >= 2) {
        add({n - 1, 0});
    }
    return result;
}

void AddVertex(const std::vector<Point>& shape, int index) {
    glColor3ub(GLubyte(40 + index % 3 * 20), GLubyte(30 + index % 7 * 10), GLubyte(20 + index % 5 * 15));
    glVertex2f(shape[size_t(index)].x, shape[size_t(index)].y);
}

// Additive blending shows what is drawn twice or not at all; flat shading shows the vertex that gives the colour.
void ExpectEveryPrimitiveOnce() {
    TestWindow window;
    UsePixelCoordinates(256, 256);
    glShadeModel(GL_FLAT);
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE);
    for (GLenum mode = GL_POINTS; mode <= GL_POLYGON; ++mode) {
        for (int count : {1, 2, 3, 4, 5, 35, 36, 37, 38, 39, 40, 72, 100, 250, 5000}) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << count << " vertices");
            const std::vector<Point> shape = ShapeFor(mode, count);
            glClear(GL_COLOR_BUFFER_BIT);
            glBegin(mode);
            for (int i = 0; i < count; ++i) {
                AddVertex(shape, i);
            }
            glEnd();
            const Picture drawn = DrawnPicture();
            glClear(GL_COLOR_BUFFER_BIT);
            const std::vector<int> vertices = Decompose(mode, count);
            const size_t step = mode == GL_POINTS ? 1 : mode < GL_TRIANGLES ? 2 : 3;
            for (size_t i = 0; i < vertices.size(); i += step) {
                glBegin(step == 1 ? GL_POINTS : step == 2 ? GL_LINES : GL_TRIANGLES);
                for (size_t k = i; k < i + step; ++k) {
                    AddVertex(shape, vertices[k]);
                }
                glEnd();
            }
            const Picture expected = DrawnPicture();
            ASSERT_EQ(expected.Count(0) == 256 * 256, vertices.empty());
            ASSERT_TRUE(drawn == expected);
        }
    }
}

TEST_P(ImmediateMode, DrawsEveryPrimitiveOnce) {
    ExpectEveryPrimitiveOnce();
}

TEST(ImmediateModeSettings, DrawEveryPrimitiveOnceToo) {
    UseChip(TransformingChips[1]);
    Sim::SetDriverValue("GL_Direct_AGP", 1);           // no detour for the vertices
    Sim::SetDriverValue("GL_Vertex_Block_Size", 256);  // 16 vertices: every primitive goes on in several parts
    ExpectEveryPrimitiveOnce();
}

// Whoever draws the first face draws it without them too.
TEST_P(ImmediateMode, OutlinesOfFacesLackHiddenEdges) {
    constexpr float corners[][2] = {{10, 10},  {90, 20},  {80, 100}, {20, 80},  {110, 10}, {190, 20},
                                    {180, 90}, {120, 70}, {10, 110}, {90, 120}, {80, 200}, {20, 180}};
    for (GLenum mode : {GL_TRIANGLES, GL_QUADS}) {
        const int size = mode == GL_QUADS ? 4 : 3;
        for (bool byArray : {false, true}) {
            SCOPED_TRACE(testing::Message() << size << " corners" << (byArray ? ", by arrays" : ""));
            TestWindow window;
            UsePixelCoordinates(256, 256);
            glClear(GL_COLOR_BUFFER_BIT);
            glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
            GLboolean shown[12];
            for (int i = 0; i < 12; ++i) {
                shown[i] = i % 5 != 1;
            }
            if (byArray) {
                glEnableClientState(GL_VERTEX_ARRAY);
                glEnableClientState(GL_EDGE_FLAG_ARRAY);
                glVertexPointer(2, GL_FLOAT, 0, corners);
                glEdgeFlagPointer(0, shown);
                glDrawArrays(mode, 0, 12);
            } else {
                glBegin(mode);
                for (int i = 0; i < 12; ++i) {
                    glEdgeFlag(shown[i]);
                    glVertex2fv(corners[i]);
                }
                glEnd();
            }
            const Picture drawn = DrawnPicture();
            glClear(GL_COLOR_BUFFER_BIT);
            glBegin(GL_LINES);
            for (int i = 0; i < 12; ++i) {
                if (shown[i]) {
                    glVertex2fv(corners[i]);
                    glVertex2fv(corners[i % size == size - 1 ? i + 1 - size : i + 1]);
                }
            }
            glEnd();
            EXPECT_TRUE(drawn == DrawnPicture());
        }
    }
}

// The first one hands the open primitive from the chip to the driver.
TEST_P(ImmediateMode, OutlinesKeepTheColorsFromBeforeAHiddenEdge) {
    TestWindow window;
    UsePixelCoordinates(256, 256);
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    glClear(GL_COLOR_BUFFER_BIT);
    glBegin(GL_TRIANGLES);
    glColor3f(1, 0, 0);
    glVertex2f(10.5f, 10.5f);
    glVertex2f(90.5f, 10.5f);
    glEdgeFlag(GL_FALSE);
    glVertex2f(90.5f, 90.5f);
    glEnd();
    const Picture drawn = DrawnPicture();
    for (int i = 20; i < 80; ++i) {
        ASSERT_EQ(drawn.At(i, 10), 0xFF0000u);
        ASSERT_EQ(drawn.At(90, i), 0xFF0000u);
    }
}

TEST_P(ImmediateMode, EdgesStayHiddenWhenOutlinesAreTurnedOn) {
    TestWindow window({.client = {100, 50, 164, 114}});
    glClear(GL_COLOR_BUFFER_BIT);
    glEdgeFlag(GL_FALSE);
    DrawSquare(-0.5f, -0.5f, 1);
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 32 * 32);
    glClear(GL_COLOR_BUFFER_BIT);
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    DrawSquare(-0.5f, -0.5f, 1);
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 0);
}

TEST_P(ImmediateMode, OutlinesOfPolygonsShowTheirBoundaryEdges) {
    TestWindow window;
    UsePixelCoordinates(256, 256);
    for (int count : {3, 35, 36, 37, 38, 72, 100}) {
        for (int hidden : {0, 1, 5}) {  // every how many-th edge is none of the boundary
            SCOPED_TRACE(testing::Message() << count << " vertices, hidden " << hidden);
            const std::vector<Point> shape = ShapeFor(GL_POLYGON, count);
            const auto shows = [&](int i) { return hidden == 0 || i % hidden != 0; };
            glClear(GL_COLOR_BUFFER_BIT);
            glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
            glBegin(GL_POLYGON);
            for (int i = 0; i < count; ++i) {
                glEdgeFlag(shows(i));
                AddVertex(shape, i);
            }
            glEnd();
            const Picture drawn = DrawnPicture();
            glClear(GL_COLOR_BUFFER_BIT);
            glBegin(GL_LINES);
            for (int i = 0; i < count; ++i) {
                if (shows(i)) {
                    AddVertex(shape, i);
                    AddVertex(shape, (i + 1) % count);
                }
            }
            glEnd();
            ASSERT_TRUE(drawn == DrawnPicture());
        }
    }
}

// A part of a face whose corners lie on a line, or two of them at one place, shows neither side.
TEST_P(ImmediateMode, OutlinesKeepSidesWithMoreCorners) {
    constexpr float faces[][4][2] = {{{10.5f, 10.5f}, {50.5f, 10.5f}, {80.5f, 10.5f}, {80.5f, 80.5f}},
                                     {{10.5f, 10.5f}, {10.5f, 10.5f}, {80.5f, 10.5f}, {80.5f, 80.5f}}};
    TestWindow window({.client = {100, 50, 200, 150}});
    UsePixelCoordinates(100, 100);
    glPolygonMode(GL_FRONT, GL_LINE);  // nobody sees how the back is drawn
    glEnable(GL_CULL_FACE);
    for (const bool lit : {false, true}) {  // which the driver does for both sides
        lit ? glEnable(GL_LIGHTING) : glDisable(GL_LIGHTING);
        glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, lit);
        for (int i = 0; i < 8; ++i) {
            const auto draw = [&](GLenum mode) {
                glClear(GL_COLOR_BUFFER_BIT);
                glBegin(mode);
                for (int corner = i; corner < i + 4; ++corner) {
                    glVertex2fv(faces[i / 4][corner % 4]);
                }
                glEnd();
                return DrawnPicture();
            };
            const Picture loop = draw(GL_LINE_LOOP);
            for (const GLenum mode : {GL_QUADS, GL_POLYGON}) {
                EXPECT_EQ(draw(mode).Count(0), loop.Count(0)) << mode << ", " << i << ", lit " << lit;
            }
        }
    }
}

// Each half of a face that is folded over shows a side of its own; how the culled side would be drawn doesn't matter.
TEST_P(ImmediateMode, FillsSelectsAndReportsHalvesOfFoldedFaces) {
    TestWindow window({.client = {100, 50, 200, 150}});
    UsePixelCoordinates(100, 100);
    glEnable(GL_CULL_FACE);
    const auto draw = [] {
        glBegin(GL_QUADS);
        glVertex2f(40, 40), glVertex2f(90, 10), glVertex2f(10, 10), glVertex2f(10, 90);
        glEnd();
    };
    for (const GLenum culled : {GL_BACK, GL_FRONT}) {
        glCullFace(culled);
        glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
        glClear(GL_COLOR_BUFFER_BIT);
        draw();
        const Picture filled = DrawnPicture();
        EXPECT_LT(filled.Count(0), 100 * 100);
        glPolygonMode(culled, GL_LINE);
        glClear(GL_COLOR_BUFFER_BIT);
        draw();
        EXPECT_TRUE(DrawnPicture() == filled) << culled;
        for (const GLenum back : {GL_FILL, GL_LINE}) {
            glPolygonMode(culled, back);
            GLuint hits[8];
            glSelectBuffer(8, hits);
            glRenderMode(GL_SELECT);
            draw();
            EXPECT_EQ(glRenderMode(GL_RENDER), 1) << culled;
            GLfloat values[32];
            glFeedbackBuffer(32, GL_2D, values);
            glRenderMode(GL_FEEDBACK);
            draw();
            EXPECT_EQ(glRenderMode(GL_RENDER), 8) << culled;  // one triangle
        }
    }
}

// ---- State changes inside a primitive ------------------------------------------------------------------------------

// Every triangle of a strip has the material that was set before its last vertex was given, however often it changes.
TEST_P(ImmediateMode, MaterialChangesBetweenTheVerticesOfAPrimitive) {
    TestWindow window;
    UsePixelCoordinates(256, 256);
    glEnable(GL_LIGHTING);
    glShadeModel(GL_FLAT);
    const float black[] = {0, 0, 0, 1};
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, black);
    for (int every : {1, 3, 7, 36}) {
        SCOPED_TRACE(every);
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(GL_TRIANGLE_STRIP);
        for (int i = 0; i < 100; ++i) {
            if (i % every == 0) {
                const float color[] = {float(i) / 255, 1, 0, 1};
                glMaterialfv(GL_FRONT, GL_EMISSION, color);
            }
            glVertex2f(float(i) * 2, i & 1 ? 200 : 20);
        }
        glEnd();
        const Picture picture = DrawnPicture();
        for (int i = 2; i < 100; ++i) {
            const uint32_t color = picture.At(i * 2 - 2, 110);
            EXPECT_LE(Distance(color, uint32_t(i / every * every) << 16 | 0xFF00), 1) << i << std::hex << " " << color;
        }
    }
}

TEST_P(ImmediateMode, ColorsGivenInsideReachTheStateAfterwards) {
    TestWindow window;
    float color[4];
    glBegin(GL_TRIANGLES);
    glColor3f(0.25f, 0.5f, 1);
    glEnd();
    glRasterPos2f(0, 0);
    glGetFloatv(GL_CURRENT_RASTER_COLOR, color);
    EXPECT_NEAR(color[0], 0.25f, 0.01f);
    EXPECT_NEAR(color[2], 1, 0.01f);

    glEnable(GL_COLOR_MATERIAL);
    glBegin(GL_TRIANGLES);
    glColor3f(0.75f, 0.5f, 0);
    glEnd();
    glGetMaterialfv(GL_FRONT, GL_DIFFUSE, color);
    EXPECT_NEAR(color[0], 0.75f, 0.01f);
}

// ---- Errors and bad input ------------------------------------------------------------------------------------------

TEST_P(ImmediateMode, WrongCallsSetTheirErrorAndHarmNothing) {
    TestWindow window({.client = {100, 50, 164, 114}});
    UsePixelCoordinates(64, 64);
    for (bool stipple : {false, true}) {
        stipple ? glEnable(GL_LINE_STIPPLE) : glDisable(GL_LINE_STIPPLE);
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(10);
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM));
        glEnd();
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
        glBegin(GL_TRIANGLES);
        glVertex2i(8, 8);
        glVertex2i(40, 8);
        glBegin(GL_LINES);
        glRecti(0, 0, 64, 64);
        glVertex2i(8, 40);
        glEnd();
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        for (int i = 0; i < 100000; ++i) {
            glVertex2i(i & 63, i >> 3 & 63);
        }
        EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 32 * 31 / 2);
        DrawSquare(50, 50, 4);
        EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 32 * 31 / 2 + 16);
    }
}

TEST_P(ImmediateMode, SurvivesCoordinatesThatAreNoNumbers) {
    TestWindow window({.client = {100, 50, 164, 114}});
    UsePixelCoordinates(64, 64);
    const float odd[] = {NAN, INFINITY, -INFINITY, 3e38f, -3e38f, 1e-45f, 0, 20};
    for (GLenum mode = GL_POINTS; mode <= GL_POLYGON; ++mode) {
        glBegin(mode);
        for (int i = 0; i < 8 * 8 * 8; ++i) {
            glVertex4f(odd[i & 7], odd[i >> 3 & 7], odd[i >> 6 & 7], odd[i * 5 & 7]);
        }
        glEnd();
    }
    glFinish();
    glClear(GL_COLOR_BUFFER_BIT);
    DrawSquare(20, 20, 8);
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 64);
}

// Far more vertices than any buffer holds, in one primitive.
TEST_P(ImmediateMode, DrawsAnEndlessStrip) {
    TestWindow window({.client = {100, 50, 164, 114}});
    UsePixelCoordinates(64, 64);
    for (GLenum mode : {GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN, GL_QUAD_STRIP, GL_LINE_LOOP}) {
        SCOPED_TRACE(mode);
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(mode);
        for (int i = 0; i < 200001; ++i) {
            glVertex2i(8, 8);
        }
        glVertex2i(8, 24);
        glVertex2i(24, 8);
        glVertex2i(24, 24);
        glEnd();
        if (mode == GL_LINE_LOOP) {
            EXPECT_EQ(DrawnPicture().At(20, 20), 0xFFFFFFu) << "the line back to the first vertex";
        } else {
            EXPECT_GE(DrawnPicture().Count(0xFFFFFF), 128);
        }
    }
}

// Primitives that never get whole leave nothing behind.
TEST_P(ImmediateMode, DropsWhatIsNoPrimitive) {
    TestWindow window({.client = {100, 50, 164, 114}});
    UsePixelCoordinates(64, 64);
    glClear(GL_COLOR_BUFFER_BIT);
    for (int i = 0; i < 30000; ++i) {
        glBegin(GLenum(i % 9 + 1));
        glVertex2i(0, 0);
        glEnd();
    }
    glBegin(GL_LINES);
    glVertex2i(0, 0);
    glVertex2i(0, 0);
    glVertex2i(60, 60);
    glEnd();
    glBegin(GL_LINES);
    glVertex2i(10, 5);
    glVertex2i(20, 5);
    glEnd();
    const Picture picture = DrawnPicture();
    EXPECT_EQ(picture.Count(0xFFFFFF), 10);
    EXPECT_EQ(picture.At(10, 5), 0xFFFFFFu);
    EXPECT_EQ(picture.At(19, 5), 0xFFFFFFu);
}

// ---- Flushes and releases ------------------------------------------------------------------------------------------

TEST_P(ImmediateMode, ManyFlushesWaitForASlowEngine) {
    TestWindow window;
    UsePixelCoordinates(256, 256);
    glClear(GL_COLOR_BUFFER_BIT);
    glFinish();
    Sim::SetEngineDelayed(100);
    for (int i = 0; i < 40; ++i) {
        glColor3ub(GLubyte(i + 1), 0, 0);
        DrawSquare(float(i % 8) * 32, float(i / 8) * 32, 16);
        glFlush();
    }
    Sim::FinishEngine();
    const Picture picture = DrawnPicture();
    for (int i = 0; i < 40; ++i) {
        EXPECT_EQ(picture.Count(uint32_t(i + 1) << 16), 256) << i;
    }
}

// Programs may do to their windows what they like between glBegin and glEnd; what they draw then is their own affair.
TEST_P(ImmediateMode, SurvivesWindowCallsInsideAPrimitive) {
    TestWindow window;
    UsePixelCoordinates(256, 256);
    const std::function<void()> calls[] = {
        [&] { SwapBuffers(window.dc); },
        [&] { SetWindowPos(window.window, nullptr, 0, 0, 300, 200, SWP_NOMOVE | SWP_NOZORDER); },
        [&] { SetWindowPos(window.window, nullptr, 5, 5, 0, 0, SWP_NOSIZE | SWP_NOZORDER); },
        [&] { ShowWindow(window.window, SW_HIDE), ShowWindow(window.window, SW_SHOW); },
        [&] { Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Xrgb8888); },
        [&] { SetWindowPos(window.window, nullptr, 0, 0, 256, 256, SWP_NOMOVE | SWP_NOZORDER); },
        [&] { glFlush(), glFinish(), glClear(GL_COLOR_BUFFER_BIT), glRectf(0, 0, 1, 1); },
    };
    for (const auto& call : calls) {
        for (GLenum mode : {GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_LINE_LOOP}) {
            glBegin(mode);
            for (int i = 0; i < 5000; ++i) {
                if (i % 1000 == 4) {
                    call();
                }
                glVertex2i(i & 63, i >> 3 & 63);
            }
            glEnd();
        }
        PumpMessages();
        glClear(GL_COLOR_BUFFER_BIT);
        DrawSquare(20, 20, 8);
        EXPECT_GT(DrawnPicture().Count(0xFFFFFF), 0);
    }
}

// The first change of materials inside one has the driver light it: there may be nothing left to light.
TEST_P(ImmediateMode, SurvivesAMaterialAfterThem) {
    const float red[] = {1, 0, 0, 1};
    for (const bool resizes : {false, true}) {
        TestWindow window;
        glEnable(GL_LIGHTING);
        glBegin(GL_TRIANGLES);
        glVertex2i(-1, -1);
        if (resizes) {
            SetWindowPos(window.window, nullptr, 0, 0, 300, 200, SWP_NOMOVE | SWP_NOZORDER);
        } else {
            SwapBuffers(window.dc);
        }
        glMaterialfv(GL_FRONT, GL_AMBIENT, red);
        glVertex2i(1, -1);
        glVertex2i(0, 1);
        glEnd();
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
}

TEST_P(ImmediateMode, AContextCannotLeaveInsideAPrimitive) {
    TestWindow window({.client = {100, 50, 164, 114}});
    UsePixelCoordinates(64, 64);
    glBegin(GL_TRIANGLES);
    EXPECT_FALSE(wglMakeCurrent(nullptr, nullptr));
    glEnd();
    EXPECT_EQ(wglGetCurrentContext(), window.context);
    SetWindowPos(window.window, nullptr, 0, 0, 128, 96, SWP_NOMOVE | SWP_NOZORDER);
    glViewport(0, 0, 128, 96);
    glClear(GL_COLOR_BUFFER_BIT);
    DrawSquare(0, 0, 64);
    const Picture picture = DrawnPicture();
    EXPECT_EQ(picture.width, 128);
    EXPECT_EQ(picture.Count(0xFFFFFF), 128 * 96);
}

}  // namespace
