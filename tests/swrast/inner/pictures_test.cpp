// Primitives that the processor draws, from GL state to stored pixels.
#include <cmath>

#include "support/software_context.h"

namespace {

constexpr uint32_t White = 0xFFFFFFFF;

// ---- Triangles -----------------------------------------------------------------------------------------------------

TEST(SoftwarePictures, TrianglesThatShareAnEdgeDrawItOnce) {
    SoftwareContext test;
    test.gl.Enable(GL_BLEND);
    test.gl.BlendFunc(GL_ONE, GL_ONE);
    const float level = 64 / 255.0f;
    test.Rectangle(8, 8, 24, 24, 0.5f, level, level, level, level);
    EXPECT_EQ(test.Count(0x40404040), 256);
    EXPECT_EQ(test.Count(0), 64 * 64 - 256);
}

TEST(SoftwarePictures, TrianglesOwnTheirLowerLeftPixels) {
    SoftwareContext test;
    test.Triangle(test.At(1, 1), test.At(5.25f, 1), test.At(1, 5.25f));
    for (int y = 0; y < 8; ++y) {
        for (int x = 0; x < 8; ++x) {
            EXPECT_EQ(test.Pixel(x, y) == White, x >= 1 && y >= 1 && x + y <= 5) << x << ' ' << y;
        }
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
            EXPECT_EQ(test.Count(White), forwards ? 10 : 9) << rising;
        }
    }
}

// ---- Colours -------------------------------------------------------------------------------------------------------

TEST(SoftwarePictures, DitherSpreadsALevel) {
    SoftwareContext test({.colorBits = 16});
    const float level = 4 / 255.0f;
    test.Rectangle(8, 8, 24, 24, 0.5f, level, level, level);
    EXPECT_EQ(test.Count(0x0821), 128);
    EXPECT_EQ(test.Count(0x0020), 128);
    test.gl.Disable(GL_DITHER);
    test.Rectangle(8, 8, 24, 24, 0.5f, level, level, level);
    EXPECT_EQ(test.Count(0x0020), 256);
    test.gl.ShadeModel(GL_FLAT);
    test.Rectangle(8, 8, 24, 24);
    EXPECT_EQ(test.Count(0xFFFF), 256);
}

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

TEST(SoftwarePictures, OddPlacesAreDropped) {
    SoftwareContext test;
    for (const float odd : {NAN, INFINITY, -INFINITY, 1e30f}) {
        test.Triangle(test.At(odd, 3), test.At(60, 9), test.At(20, 50));
        test.Triangle(test.At(3, 3, NAN), test.At(60, 9), test.At(20, 50));
        test.Line(test.At(3, odd), test.At(60, 9));
        test.Point(test.At(odd, odd));
    }
    test.Triangle(test.At(3, 3), test.At(3, 3), test.At(3, 3));
    EXPECT_EQ(test.Count(0), 64 * 64);
    test.Rectangle(0, 0, 64, 64);
    EXPECT_EQ(test.Count(White), 64 * 64);
}

}  // namespace
