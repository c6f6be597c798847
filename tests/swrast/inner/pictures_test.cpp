// Primitives that the processor draws, from GL state to stored pixels.
#include <algorithm>

#include "geometry/geometry.h"
#include "support/software_context.h"

namespace {

// Whole primitives are drawn under GL state that is set through the API, and the tests read back
// the stored colours, depths and stencil values. SoftwareContext supplies the context, the buffers
// and helpers such as At, Triangle and Pixel; where a test needs special vertices, it fills them
// in itself and calls the geometry procedures within Run. Most checks compare two drawings that
// must agree, or count the pixels of one colour, written as 0xAARRGGBB in the 32 bit buffers.
constexpr uint32_t White = 0xFFFFFFFF;

// ---- Spans ---------------------------------------------------------------------------------------------------------

std::vector<uint32_t> DrawLeaningFace(SoftwareContext& test) {
    // Depth, colour and alpha all change over the face, so a span that starts at the wrong place
    // gives wrong pixels in one of the states. The first corner has alpha 0.2, which lets the
    // alpha test drop the part around it.
    test.Triangle(test.At(1, 3, 0, 1, 0, 0, 0.2f), test.At(63, 9, 1, 0, 1, 0), test.At(20, 60, 0.5f, 0, 0, 1));
    std::vector<uint32_t> pixels;
    for (int i = 0; i < 64 * 64; ++i) {
        pixels.push_back(test.Pixel(i % 64, i / 64));
    }
    return pixels;
}

// What a scissor box leaves of a picture has the pixels that it has without one, whatever spans run through.
TEST(SoftwarePictures, ScissoredOnesAreParts) {
    constexpr struct {
        GLenum enable, shading;
    } rows[] = {{GL_DITHER, GL_FLAT},     {GL_DITHER, GL_SMOOTH},       {GL_DEPTH_TEST, GL_SMOOTH},
                {GL_DEPTH_TEST, GL_FLAT}, {GL_STENCIL_TEST, GL_SMOOTH}, {GL_ALPHA_TEST, GL_SMOOTH},
                {GL_BLEND, GL_SMOOTH},    {GL_POLYGON_SMOOTH, GL_FLAT}};
    for (const int colorBits : {16, 32}) {
        for (const auto& row : rows) {
            SoftwareContext test({.colorBits = colorBits});
            test.gl.AlphaFunc(GL_GREATER, 0.4f);
            test.gl.BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
            test.gl.Enable(row.enable);
            test.gl.ShadeModel(row.shading);
            test.gl.Clear(GL_DEPTH_BUFFER_BIT);
            std::vector<uint32_t> expected = DrawLeaningFace(test);
            // Has to come before the scissor test is enabled, since that would confine the clear
            // to the box and leave the first picture around it.
            test.gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            for (int i = 0; i < 64 * 64; ++i) {
                const int x = i % 64, y = i / 64;
                // The box reaches from 15 to 15 + 35 = 50 and from 7 to 7 + 33 = 40, the upper
                // bounds being outside.
                if (x < 15 || x >= 50 || y < 7 || y >= 40) {
                    expected[size_t(i)] = 0;
                }
            }
            // Two empty pictures would be equal as well, so a good part of the box must hold
            // something.
            EXPECT_GT(std::count_if(expected.begin(), expected.end(), [](uint32_t pixel) { return pixel != 0; }), 500);
            test.gl.Enable(GL_SCISSOR_TEST);
            test.gl.Scissor(15, 7, 35, 33);
            EXPECT_EQ(DrawLeaningFace(test), expected)
                << colorBits << " bits, state " << row.enable << ", shading " << row.shading;
        }
    }
}

TEST(SoftwarePictures, ColorsLeadFromCornerToCorner) {
    for (const int colorBits : {16, 32}) {
        SoftwareContext test({.colorBits = colorBits});
        test.gl.Disable(GL_DITHER);
        // Blue lies in the lowest bits, five of them with 16 bit colours and eight with 32, so
        // this is both its greatest value and its mask.
        const int maximum = colorBits == 16 ? 31 : 255;
        // Blue grows from 0 at x = 0 to 1 at x = 64 and does not depend on y. Pixel x is sampled
        // at its centre, hence (x + 0.5) / 64.
        test.Triangle(test.At(0, 0, 0.5f, 0, 0, 0), test.At(64, 0, 0.5f, 0, 0, 1), test.At(0, 64, 0.5f, 0, 0, 0));
        test.Line(test.At(0.5f, 63.5f, 0.5f, 0, 0, 0), test.At(64.5f, 63.5f, 0.5f, 0, 0, 1));
        for (int x = 0; x < 63; ++x) {
            const double expected = (x + 0.5) / 64 * maximum;
            EXPECT_NEAR(int(test.Pixel(x, 0)) & maximum, expected, 0.6) << x;
            // The line has blue 0 at the centre of pixel 0, half a pixel later than the triangle,
            // so its values lag by maximum / 128. The added tolerance covers that.
            EXPECT_NEAR(int(test.Pixel(x, 63)) & maximum, expected, 0.6 + maximum / 64.0) << x;
        }
    }
}

// ---- Faces ---------------------------------------------------------------------------------------------------------

// A triangle in the state's polygon mode, once each way round; its corners have red front and blue back colours, the
// last one has green ones.
void DrawBothFaces(SoftwareContext& test) {
    for (const bool clockwise : {false, true}) {
        const float x = clockwise ? 34.5f : 2.5f;
        Vertex* corners[] = {test.At(x, 2.5f), test.At(x + 20, 2.5f), test.At(x, 22.5f)};
        if (clockwise) {
            // Swapping the first two corners turns the face round and keeps the same corner last,
            // so flat shading still takes its colour from there.
            std::swap(corners[0], corners[1]);
        }
        for (Vertex* corner : corners) {
            const bool last = corner == corners[2];
            const float front[4] = {last ? 0.0f : 255.0f, last ? 255.0f : 0.0f, 0, 255}, back[4] = {0, 0, 255, 255};
            std::copy_n(front, 4, corner->frontColor);
            std::copy_n(back, 4, corner->backColor);
        }
        // This takes away the edge from the second corner to the last. On the first triangle that
        // is the slope; on the second, with its corners swapped, it is the upright side, and the
        // slope stays an edge.
        corners[1]->flags &= ~uint32_t(VertexEdge);
        GeometryProcs& procs = test.context->geometry.procs;
        // The last corner decides flat colours: green for a front, blue for a back.
        test.context->geometry.provoking = corners[2];
        test.Run([&] { procs.triangle(test.context, corners[0], corners[1], corners[2]); });
    }
}

TEST(SoftwarePictures, FacesHaveModesAndSides) {
    constexpr uint32_t red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF;
    constexpr struct {
        GLenum culled, frontMode, backMode, shading;
        uint32_t front[3], back[3];  // inside, on the lower side, on the slope, which has an edge on the back alone
    } rows[] = {
        {GL_NONE, GL_FILL, GL_FILL, GL_FLAT, {green, 0, green}, {blue, 0, blue}},
        {GL_BACK, GL_FILL, GL_FILL, GL_FLAT, {green, 0, green}, {}},
        {GL_FRONT, GL_FILL, GL_FILL, GL_FLAT, {}, {blue, 0, blue}},
        {GL_FRONT_AND_BACK, GL_FILL, GL_LINE, GL_FLAT, {}, {}},
        {GL_NONE, GL_LINE, GL_FILL, GL_SMOOTH, {0, red, 0}, {blue, 0, blue}},
        {GL_NONE, GL_FILL, GL_LINE, GL_FLAT, {green, 0, green}, {0, blue, blue}},
        {GL_BACK, GL_POINT, GL_LINE, GL_SMOOTH, {}, {}},
    };
    for (const auto& row : rows) {
        SoftwareContext test;
        // Two-sided lighting is what makes a back face use its back colours; the vertices already
        // hold both sets.
        test.gl.LightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1);
        test.gl.Enable(GL_LIGHTING);
        test.gl.ShadeModel(row.shading);
        test.gl.PolygonMode(GL_FRONT, row.frontMode);
        test.gl.PolygonMode(GL_BACK, row.backMode);
        // GL_NONE is this table's own mark for no culling and is not a value that CullFace takes.
        if (row.culled != GL_NONE) {
            test.gl.Enable(GL_CULL_FACE);
            test.gl.CullFace(row.culled);
        }
        DrawBothFaces(test);
        for (int i = 0; i < 3; ++i) {
            // The probes are (6, 6) inside, (10, 2) on the lower side and (10, 12) on the slope.
            // The last is pixel (12, 12) of the first triangle, whose centre is 10 + 10 = 20 from
            // the right-angled corner, just on the slope. A filled face owns that centre, but not
            // those on its lower side.
            const int x = i == 0 ? 6 : 10, y = i == 0 ? 6 : i == 1 ? 2 : 12;
            EXPECT_EQ(test.Pixel(2 + x, y), row.front[i]) << &row - rows << ' ' << i;
            EXPECT_EQ(test.Pixel(34 + x, y), row.back[i]) << &row - rows << ' ' << i;
        }
    }
}

// ---- Tests ---------------------------------------------------------------------------------------------------------

TEST(SoftwarePictures, DepthReachesBothEnds) {
    constexpr struct { int depthBits, stencilBits; } formats[] = {{16, 0}, {24, 8}, {32, 0}};
    for (const auto& format : formats) {
        for (const bool offset : {false, true}) {
            SoftwareContext test({.depthBits = format.depthBits, .stencilBits = format.stencilBits});
            test.gl.Clear(GL_DEPTH_BUFFER_BIT);
            test.gl.Enable(GL_DEPTH_TEST);
            // The depth buffer is cleared to 1, so a rectangle at depth 1 passes by being equal.
            // With the offset its depth would go beyond 1 and has to stop at the greatest stored
            // value; if it wrapped round to a small one, the nearer rectangle below would fail.
            test.gl.DepthFunc(GL_LEQUAL);
            test.gl.PolygonOffset(0, 1);
            if (offset) {
                test.gl.Enable(GL_POLYGON_OFFSET_FILL);
            }
            test.Rectangle(8, 8, 24, 24, 1, 1, 0, 0);
            EXPECT_EQ(test.Count(0xFFFF0000), 256) << format.depthBits;
            test.gl.Disable(GL_POLYGON_OFFSET_FILL);
            test.gl.DepthFunc(GL_LESS);
            test.Rectangle(8, 8, 24, 24, 0.5f, 0, 1, 0);
            EXPECT_EQ(test.Count(0xFF00FF00), 256) << format.depthBits;
            // One lies behind the stored 0.5 and the other is equal to it. GL_LESS turns both
            // away, so the 16 by 16 pixels stay green.
            test.Rectangle(8, 8, 24, 24, 0.75f, 0, 0, 1);
            test.Rectangle(8, 8, 24, 24, 0.5f, 0, 0, 1);
            EXPECT_EQ(test.Count(0xFF00FF00), 256) << format.depthBits;
            test.Rectangle(8, 8, 24, 24, 0, 0, 0, 1);
            EXPECT_EQ(test.Count(0xFF0000FF), 256) << format.depthBits;
        }
    }
}

TEST(SoftwarePictures, AnOffsetUnitIsAStepOfTheStoredDepth) {
    SoftwareContext test({.depthBits = 16});
    test.gl.Enable(GL_DEPTH_TEST);
    // Depths are written only while the depth test is enabled, and GL_ALWAYS lets every rectangle
    // replace the depth of the one before.
    test.gl.DepthFunc(GL_ALWAYS);
    test.Rectangle(8, 8, 24, 24, 0.5f);
    const uint32_t depth = test.Depth(10, 10);
    test.gl.Enable(GL_POLYGON_OFFSET_FILL);
    for (const int units : {1, -1, 100}) {
        test.gl.PolygonOffset(0, float(units));
        test.Rectangle(8, 8, 24, 24, 0.5f);
        // For -1 the unsigned sum wraps round and gives depth - 1, as it should.
        EXPECT_EQ(test.Depth(10, 10), depth + uint32_t(units));
    }
}

// A plane that leans over the whole range, drawn twice, meets its own depths.
TEST(SoftwarePictures, SlopingDepthsComeOutTheSame) {
    for (const int depthBits : {16, 24, 32}) {
        SoftwareContext test({.depthBits = depthBits});
        test.gl.Clear(GL_DEPTH_BUFFER_BIT);
        test.gl.Enable(GL_DEPTH_TEST);
        auto draw = [&](float red) {
            // Depth rises by 1 across the width and by 0.25 up the height. Green and blue keep
            // their default of 1, so the first drawing is white and the second, without red, is
            // 0xFF00FFFF.
            test.Triangle(test.At(0, 0, 0, red), test.At(64, 0, 1, red), test.At(0, 64, 0.25f, red));
        };
        test.gl.DepthFunc(GL_LESS);
        draw(1);
        const int drawn = test.Count(White);
        // The triangle is half of the 4096 pixels, about 2048, so nearly all of it must have
        // passed against the cleared depth.
        EXPECT_GT(drawn, 1900) << depthBits;
        // Now a pixel passes only if its depth comes out the same to the last bit, so equal counts
        // mean that no pixel differs.
        test.gl.DepthFunc(GL_EQUAL);
        draw(0);
        EXPECT_EQ(test.Count(0xFF00FFFF), drawn) << depthBits;
    }
}

// A mask of stencil values, drawn to through; both kinds of stencil buffer, spans and lines.
TEST(SoftwarePictures, StencilLetsThrough) {
    for (const int depthBits : {16, 24}) {
        SoftwareContext test({.depthBits = depthBits});
        test.gl.Clear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        test.gl.Enable(GL_STENCIL_TEST);
        test.gl.Enable(GL_DEPTH_TEST);
        test.gl.StencilFunc(GL_ALWAYS, 5, 0xFF);
        // The three operations are for a failed stencil test, a failed depth test and a pass, in
        // this order. Here the square gets 5 where it is drawn.
        test.gl.StencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
        test.Rectangle(8, 8, 24, 24, 0.5f, 1, 0, 0);
        EXPECT_EQ(test.Stencil(8, 8), 5u) << depthBits;
        EXPECT_EQ(test.Stencil(7, 8), 0u) << depthBits;
        test.gl.StencilFunc(GL_EQUAL, 5, 0xFF);
        test.gl.StencilOp(GL_INCR, GL_DECR, GL_INVERT);
        // In the square the stencil test passes and the depth test fails, 0.75 against 0.5, so 5
        // is decremented to 4. Around it 0 is not 5, and the failed stencil test increments it to
        // 1. No colour is written in either part.
        test.Rectangle(0, 0, 64, 64, 0.75f, 0, 1, 0);  // behind
        EXPECT_EQ(test.Count(0xFF00FF00), 0) << depthBits;
        EXPECT_EQ(test.Stencil(8, 8), 4u) << depthBits;
        EXPECT_EQ(test.Stencil(7, 8), 1u) << depthBits;
        test.gl.Disable(GL_DEPTH_TEST);
        test.gl.StencilFunc(GL_EQUAL, 1, 0xFF);
        // The line has pixels 0 to 31. The 16 within the square hold 4, fail and become 5; the
        // other 16 hold 1, pass and are inverted to 0xFE. Without a depth test a stencil pass
        // takes the third operation.
        test.Line(test.At(0.5f, 10.5f, 0.5f, 0, 0, 1), test.At(32.5f, 10.5f, 0.5f, 0, 0, 1));
        EXPECT_EQ(test.Count(0xFF0000FF), 16) << depthBits;
        EXPECT_EQ(test.Stencil(7, 10), 0xFEu) << depthBits;
        EXPECT_EQ(test.Stencil(8, 10), 5u) << depthBits;
    }
}

// ---- Lines ---------------------------------------------------------------------------------------------------------

TEST(SoftwarePictures, LinesEndAtTheScissorBox) {
    SoftwareContext test;
    test.gl.Enable(GL_SCISSOR_TEST);
    test.gl.Scissor(0, 0, 40, 64);
    for (const bool rising : {false, true}) {
        for (const bool forwards : {false, true}) {
            test.gl.Clear(GL_COLOR_BUFFER_BIT);
            const float y0 = rising ? 10.5f : 30.5f, y1 = rising ? 30.5f : 10.5f;
            if (forwards) {
                test.Line(test.At(30.5f, y0), test.At(50.5f, y1));
            } else {
                test.Line(test.At(50.5f, y1), test.At(30.5f, y0));
            }
            // The box ends before column 40. Forwards the line keeps pixels 30 to 39, ten of them.
            // Backwards pixel 30 is its last and is left out, so 31 to 39 remain.
            EXPECT_EQ(test.Count(White), forwards ? 10 : 9) << rising;
        }
    }
}

// Lines that reach out of the view on both sides, or through a plane of the application's.
TEST(SoftwarePictures, LinesAreClipped) {
    // x0 and x1 are clip coordinates with w = 1, so -1 to 1 is the view and pixel 32 + 32 * x
    // belongs to x: -0.5 starts at pixel 16, and the plane x >= 0 at 32.
    constexpr struct {
        float x0, x1;
        bool plane;
        int first, last;  // pixels, of 64; without any the first lies behind the last
    } rows[] = {{-2, 2, false, 0, 63}, {2, -2, false, 0, 63}, {-0.5f, 3, false, 16, 63},   {-2, 2, true, 32, 63},
                {2, -2, true, 32, 63}, {2, 3, false, 1, 0},   {-0.75f, -0.25f, true, 1, 0}};
    for (const GLenum shading : {GL_SMOOTH, GL_FLAT}) {
        for (const auto& row : rows) {
            SoftwareContext test;
            GLContext* context = test.context;
            test.gl.ShadeModel(shading);
            const GLdouble plane[] = {1, 0, 0, 0};
            test.gl.ClipPlane(GL_CLIP_PLANE0, plane);
            Vertex* ends[2];
            for (int i = 0; i < 2; ++i) {
                const float x = i == 0 ? row.x0 : row.x1, green = i == 0 ? 0.5f : 1;
                ends[i] = test.At(32 + x * 32, 32.5f, 0.5f, 1, green, 1);
                // The y of 1/64 matches the window place given to At, 32 + 32 / 64 = 32.5, so
                // clipped and unclipped ends lie on the same row.
                const float place[4] = {x, 1 / 64.0f, 0, 1};
                std::copy_n(place, 4, ends[i]->clip);
                std::copy_n(place, 4, ends[i]->eye);
                // The clipper goes by these flags, so they are set by hand: bit 16 for an end
                // beyond x = -1 and bit 17 for one beyond x = 1. The plane's own bit marks an end
                // on its negative side.
                ends[i]->flags |= uint32_t(x < -1) << 16 | uint32_t(x > 1) << 17;
                ends[i]->flags |= row.plane && x < 0 ? uint32_t(VertexOutsideUserPlane0) : 0;
            }
            test.Run([&] { ClipAndRenderLine(context, ends[0], ends[1]); });
            const int count = row.last - row.first + 1;
            // An end may gain or lose one pixel through clipping and the rule for last pixels, but
            // a line that lies wholly outside must leave nothing.
            EXPECT_NEAR(64 * 64 - test.Count(0), count, count ? 1 : 0) << row.x0 << " to " << row.x1;
            if (count) {
                EXPECT_NE(test.Pixel(row.first + 1, 32), 0u) << row.x0;
                EXPECT_NE(test.Pixel(row.last - 1, 32), 0u) << row.x0;
            }
            if (shading == GL_FLAT) {
                // The second end alone has full green, so a flat line is white only if it keeps
                // the colour of that end even when clipping has replaced it.
                EXPECT_GE(test.Count(White), count - 1) << row.x0;
            }
        }
    }
}

// ---- Colours -------------------------------------------------------------------------------------------------------

// Fog at half way blends every kind of primitive alike, by whichever way it is computed.
TEST(SoftwarePictures, FogBlendsAlike) {
    for (const GLenum hint : {GL_FASTEST, GL_NICEST}) {
        for (const GLenum shading : {GL_SMOOTH, GL_FLAT}) {
            SoftwareContext test;
            const float fogColor[] = {0, 0, 1, 1};
            test.gl.Enable(GL_FOG);
            test.gl.Fogi(GL_FOG_MODE, GL_LINEAR);
            test.gl.Fogfv(GL_FOG_COLOR, fogColor);
            test.gl.Hint(GL_FOG_HINT, hint);
            test.gl.ShadeModel(shading);
            auto at = [&](float x, float y) {
                Vertex* vertex = test.At(x, y, 0.5f, 1, 0, 0);
                // Both ways to fog must find one half: by the value at the vertex, or from the
                // distance 0.5 with linear fog between its defaults 0 and 1, (1 - 0.5) / (1 - 0).
                // Red 255 then fades to about 128, and the blue of the fog rises to the same.
                vertex->eye[2] = -0.5f;
                vertex->fog = 0.5f;
                vertex->flags |= VertexFog | VertexEyePosition;
                return vertex;
            };
            test.Triangle(at(8, 8), at(24, 8), at(8, 24));
            test.Line(at(30.5f, 40.5f), at(40.5f, 40.5f));
            EXPECT_NEAR(int(test.Pixel(10, 10) >> 16 & 0xFF), 128, 1) << hint << ' ' << shading;
            EXPECT_NEAR(int(test.Pixel(10, 10) & 0xFF), 128, 1) << hint << ' ' << shading;
            EXPECT_EQ(test.Pixel(35, 40), test.Pixel(10, 10)) << hint << ' ' << shading;
        }
    }
}

// ---- Over the edges ------------------------------------------------------------------------------------------------

// The fixture finds whoever writes beside a buffer.
TEST(SoftwarePictures, SmoothPrimitivesStayInside) {
    for (const bool scissor : {false, true}) {
        SoftwareContext test;
        if (scissor) {
            test.gl.Enable(GL_SCISSOR_TEST);
            test.gl.Scissor(20, 20, 10, 10);
        }
        test.gl.Enable(GL_POLYGON_SMOOTH);
        test.gl.Enable(GL_POINT_SMOOTH);
        test.gl.Enable(GL_LINE_SMOOTH);
        test.gl.PointSize(8);
        test.gl.LineWidth(5);
        test.Triangle(test.At(0, 0), test.At(64, 0), test.At(32, 64));
        test.Triangle(test.At(0, 64), test.At(64, 64), test.At(32, 0));
        // Points and lines start at the corners, the middles of the sides and the centre of the
        // buffer, so their widths reach over every border. The line from (32, 32) has no length at
        // all.
        for (const float x : {0.0f, 32.0f, 64.0f}) {
            for (const float y : {0.0f, 32.0f, 64.0f}) {
                test.Point(test.At(x, y));
                test.Line(test.At(x, y), test.At(64 - x, 32));
            }
        }
        EXPECT_EQ(test.Pixel(25, 25), White);
        if (scissor) {
            // The box has 10 by 10 pixels, so at most 100 may be touched.
            EXPECT_GE(test.Count(0), 64 * 64 - 100);
        }
    }
}

TEST(SoftwarePictures, OddPlacesAreDropped) {
    SoftwareContext test;
    for (const float odd : {NAN, INFINITY, -INFINITY, 1e30f}) {
        test.Triangle(test.At(odd, 3), test.At(60, 9), test.At(20, 50));
        // A depth that is no number must drop the triangle just like a bad place does.
        test.Triangle(test.At(3, 3, NAN), test.At(60, 9), test.At(20, 50));
        test.Line(test.At(3, odd), test.At(60, 9));
        test.Point(test.At(odd, odd));
    }
    test.Triangle(test.At(3, 3), test.At(3, 3), test.At(3, 3));
    EXPECT_EQ(test.Count(0), 64 * 64);
    // After all this a plain rectangle must still fill the whole buffer, so no odd value may
    // linger in the state.
    test.Rectangle(0, 0, 64, 64);
    EXPECT_EQ(test.Count(White), 64 * 64);
}

}  // namespace
