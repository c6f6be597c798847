// What fragments come to in the buffers that the processor draws to.
#include "support/comparisons.h"
#include "support/software_context.h"

namespace {

TEST(SoftwareBuffers, AreCleared) {
    SoftwareContext test;
    test.gl.ClearColor(1, 0, 0, 1);
    test.gl.ClearDepth(0.5);
    test.gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    // The whole buffer, so that a clear that stops short of an edge is noticed.
    EXPECT_EQ(test.Count(0xFFFF0000), 64 * 64);
    EXPECT_EQ(test.Depth(3, 3), 0x1F80000u);
    EXPECT_EQ(test.Depth(63, 63), 0x1F80000u);
}

TEST(SoftwareBuffers, TakeEveryPixelOnce) {
    SoftwareContext test;
    test.gl.Enable(GL_BLEND);
    // Source and destination are added, so a pixel that is drawn twice on the shared diagonal
    // would hold 0x80 in each channel and not 0x40.
    test.gl.BlendFunc(GL_ONE, GL_ONE);
    const float value = 64 / 255.0f;
    test.Rectangle(8, 8, 24, 24, 0.5f, value, value, value, value);
    EXPECT_EQ(test.Count(0x40404040), 256);
    EXPECT_EQ(test.Count(0), 64 * 64 - 256);
    test.gl.Disable(GL_BLEND);
    // The slanted edge is the line x + y = 6.25. A pixel belongs to the triangle when its centre
    // does: in row 1 these are columns 1 to 4, in row 4 only column 1, and 4 + 3 + 2 + 1 make 10.
    // The last centre of each row has the sum 6, the next one 7.
    test.Triangle(test.At(1, 1), test.At(5.25f, 1), test.At(1, 5.25f));
    EXPECT_EQ(test.Count(0xFFFFFFFF), 10);
    for (int row = 1; row <= 4; ++row) {
        EXPECT_EQ(test.Pixel(5 - row, row), 0xFFFFFFFF);
        EXPECT_EQ(test.Pixel(6 - row, row), 0u);
    }
}

// ---- Depth and stencil ---------------------------------------------------------------------------------------------

struct Format {
    int depthBits, stencilBits;
    bool stencilUsed;  // which changes the depth words
};
// Depth with stencil in a buffer of its own, depth that shares its word with stencil, before and
// after stencil is used, and depth that fills the word.
constexpr Format Formats[] = {{16, 8, false}, {24, 8, false}, {24, 8, true}, {32, 0, false}};

struct DepthContext : SoftwareContext {
    explicit DepthContext(const Format& format)
        : SoftwareContext({.depthBits = format.depthBits, .stencilBits = format.stencilBits}) {
        if (format.stencilUsed) {
            // Turning the test on once is enough to count as use. It goes off again, so that only
            // the depth test decides what is drawn.
            gl.Enable(GL_STENCIL_TEST);
            gl.Disable(GL_STENCIL_TEST);
        }
        gl.Enable(GL_DEPTH_TEST);
    }
};

TEST(SoftwareBuffers, TestDepth) {
    for (const Format& format : Formats) {
        DepthContext test(format);
        test.gl.DepthMask(GL_FALSE);
        test.gl.DepthMask(GL_TRUE);
        for (const double stored : {0.5, 1.0}) {
            // The eight comparison functions have consecutive numbers, from GL_NEVER to GL_ALWAYS.
            for (GLenum function = GL_NEVER; function <= GL_ALWAYS; ++function) {
                for (const float z : {0.0f, 0.25f, 0.5f, 0.75f, 1.0f}) {
                    for (const bool write : {true, false}) {
                        test.gl.ClearDepth(stored);
                        test.gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
                        // The whole buffer holds this word after the clear, so one place speaks
                        // for the rectangle, the line and the point.
                        const uint32_t before = test.Depth(9, 9);
                        test.gl.DepthFunc(function);
                        test.gl.DepthMask(write);
                        test.Rectangle(8, 8, 24, 24, z);
                        // A line leaves out its last pixel, so this one has 10, from column 30 to
                        // 39.
                        test.Line(test.At(30.5f, 5.5f, z), test.At(40.5f, 5.5f, z));
                        test.Point(test.At(50.5f, 5.5f, z));
                        // A clear obeys the depth mask too, so it must be open again for the
                        // clears that follow.
                        test.gl.DepthMask(GL_TRUE);
                        // The new depth stands on the left: with 0.5 stored, GL_LESS passes for
                        // 0.25 and fails for 0.5.
                        const bool passes = Passes(function, z, stored);
                        ASSERT_EQ(test.Count(0xFFFFFFFF), passes ? 256 + 10 + 1 : 0)
                            << format.depthBits << " bits, stored " << stored << ", function " << function << ", " << z;
                        // The expected word comes from a clear to the same depth, so the test
                        // needs no knowledge of how a format stores it. GL_EQUAL at 0.5 also
                        // relies on both ways giving the same word.
                        test.gl.ClearDepth(passes && write ? z : stored);
                        // Must be read before the next clear, which overwrites these places.
                        const uint32_t after[] = {test.Depth(9, 9), test.Depth(30, 5), test.Depth(50, 5)};
                        test.gl.Clear(GL_DEPTH_BUFFER_BIT);
                        for (const uint32_t depth : after) {
                            ASSERT_EQ(depth, passes && write ? test.Depth(9, 9) : before);
                        }
                    }
                }
            }
        }
    }
}

TEST(SoftwareBuffers, HoldTheDepthsOfASlopeAsThoseOfPoints) {
    for (const Format& format : Formats) {
        DepthContext test(format);
        test.gl.DepthFunc(GL_ALWAYS);
        // Depth grows with x alone, by 1/64 per pixel, and is the same in each row.
        test.Triangle(test.At(0, 0, 0), test.At(64, 0, 1), test.At(0, 64, 0));
        for (int x = 0; x < 60; ++x) {
            // The point has the depth that the slope has at the centre of the same column: 10.5 /
            // 64 in column 10. It goes to the top row, away from row 2, where the triangle is
            // read. Columns stop at 59 because row 2 of the triangle ends soon after. The two may
            // differ by one step of the stored word.
            test.Point(test.At(float(x) + 0.5f, 63.5f, (float(x) + 0.5f) / 64));
            ASSERT_NEAR(test.Depth(x, 2), test.Depth(x, 63), 1) << format.depthBits << " bits, column " << x;
        }
    }
}

TEST(SoftwareBuffers, TestAndChangeStencil) {
    constexpr struct {
        GLenum operation;
        uint32_t results[4];  // of 0, 5, 0xF0 and 0xFF, with reference 0x33
    } rows[] = {
        {GL_KEEP, {0, 5, 0xF0, 0xFF}},          {GL_ZERO, {0, 0, 0, 0}},
        {GL_REPLACE, {0x33, 0x33, 0x33, 0x33}}, {GL_INCR, {1, 6, 0xF1, 0xFF}},
        {GL_DECR, {0, 4, 0xEF, 0xFE}},          {GL_INVERT, {0xFF, 0xFA, 0x0F, 0}},
        {GL_INCR_WRAP_EXT, {1, 6, 0xF1, 0}},    {GL_DECR_WRAP_EXT, {0xFF, 4, 0xEF, 0xFE}},
    };
    // The ends of the range show whether an operation stops there or wraps: GL_INCR keeps 0xFF,
    // GL_INCR_WRAP_EXT makes it 0.
    constexpr uint32_t stored[] = {0, 5, 0xF0, 0xFF};
    for (const int depthBits : {16, 24}) {
        SoftwareContext test({.depthBits = depthBits});
        test.gl.Enable(GL_STENCIL_TEST);
        test.gl.Enable(GL_DEPTH_TEST);
        for (const auto& row : rows) {
            for (int i = 0; i < 4; ++i) {
                for (const int outcome : {0, 1, 2}) {  // the stencil test fails, the depth test fails, both pass
                    for (const uint32_t mask : {0xFFu, 0x0Fu}) {
                        // A clear writes stencil only where the mask allows, so the mask is opened
                        // before each one.
                        test.gl.StencilMask(0xFF);
                        test.gl.ClearStencil(int(stored[i]));
                        test.gl.Clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
                        // Where stencil shares the word it is in the upper byte, which is taken
                        // off here; a depth of 16 bits isn't changed by this.
                        const uint32_t depth = test.Depth(40, 40) & 0xFFFFFF;
                        test.gl.StencilMask(mask);
                        test.gl.StencilFunc(outcome == 0 ? GL_NEVER : GL_ALWAYS, 0x33, 0xFF);
                        // The operation stands only in the place for the outcome under test. The
                        // other two are GL_ZERO, so a mix-up of the places shows as a 0 for most
                        // values.
                        test.gl.StencilOp(outcome == 0 ? row.operation : GL_ZERO,
                                          outcome == 1 ? row.operation : GL_ZERO,
                                          outcome == 2 ? row.operation : GL_ZERO);
                        // The rectangle has depth 0.5 over a buffer that is cleared to 1, so
                        // GL_LESS passes and GL_GREATER fails.
                        test.gl.DepthFunc(outcome == 1 ? GL_GREATER : GL_LESS);
                        test.Rectangle(8, 8, 24, 24);
                        test.Point(test.At(50.5f, 5.5f));
                        // Bits outside the mask stay as stored. GL_INVERT makes 5 into 0xFA; under
                        // the mask 0x0F that leaves 0x0A. GL_ZERO on 0xFF leaves 0xF0.
                        const uint32_t expected = (row.results[i] & mask) | (stored[i] & ~mask);
                        SCOPED_TRACE(testing::Message() << depthBits << " bits, operation " << row.operation << " of "
                                                        << stored[i] << ", outcome " << outcome << ", mask " << mask);
                        ASSERT_EQ(test.Stencil(10, 20), expected);
                        ASSERT_EQ(test.Stencil(50, 5), expected);
                        // A place beside what was drawn keeps both its stencil value and its
                        // depth, although they may share a word.
                        ASSERT_EQ(test.Stencil(40, 40), stored[i]);
                        ASSERT_EQ(test.Depth(40, 40) & 0xFFFFFF, depth);
                        // Only when both tests pass is colour written: 256 pixels of the rectangle
                        // and one point.
                        ASSERT_EQ(test.Count(0xFFFFFFFF), outcome == 2 ? 257 : 0);
                    }
                }
            }
        }
    }
}

TEST(SoftwareBuffers, CompareStencilUnderAMask) {
    for (const int depthBits : {16, 24}) {
        SoftwareContext test({.depthBits = depthBits});
        test.gl.Enable(GL_STENCIL_TEST);
        test.gl.ClearStencil(0x35);
        for (GLenum function = GL_NEVER; function <= GL_ALWAYS; ++function) {
            // Against 0x35 the first three are smaller and 0xF5 is greater. Under the mask 0x0F
            // they become 4, 5, 6 and 5 against 5, so they are smaller, equal and greater. Under
            // the mask 0 everything is equal.
            for (const int reference : {0x14, 0x15, 0x16, 0xF5}) {
                for (const uint32_t mask : {0xFFu, 0x0Fu, 0u}) {
                    test.gl.Clear(GL_COLOR_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
                    test.gl.StencilFunc(function, reference, mask);
                    test.Rectangle(8, 8, 24, 24);
                    // The reference stands on the left of the comparison. The stencil operations
                    // are still at GL_KEEP, so drawing doesn't change the stored value.
                    ASSERT_EQ(test.Count(0xFFFFFFFF), Passes(function, reference & mask, 0x35 & mask) ? 256 : 0)
                        << function << ' ' << reference << ' ' << mask;
                }
            }
        }
    }
}

// ---- Alpha test ----------------------------------------------------------------------------------------------------

TEST(SoftwareBuffers, TestAlpha) {
    SoftwareContext test;
    test.gl.Enable(GL_ALPHA_TEST);
    for (GLenum function = GL_NEVER; function <= GL_ALWAYS; ++function) {
        // The reference 0.5 has to act as 127 of 255. The alphas 126, 127 and 128 are just below,
        // equal and just above it.
        test.gl.AlphaFunc(function, 0.5f);
        for (const int alpha : {0, 126, 127, 128, 255}) {
            test.gl.Clear(GL_COLOR_BUFFER_BIT);
            test.Rectangle(8, 8, 24, 24, 0.5f, 1, 1, 1, float(alpha) / 255);
            test.Point(test.At(50.5f, 5.5f, 0.5f, 1, 1, 1, float(alpha) / 255));
            // White with alpha 0 still differs from the cleared pixels, which are 0 in all
            // channels.
            ASSERT_EQ(test.Count(uint32_t(alpha) << 24 | 0xFFFFFF), Passes(function, alpha, 127) ? 257 : 0)
                << function << ' ' << alpha;
        }
    }
}

// ---- Colour --------------------------------------------------------------------------------------------------------

struct Color {
    int red, green, blue, alpha;
};
uint32_t Argb(const Color& color) {
    return uint32_t(color.alpha) << 24 | uint32_t(color.red) << 16 | uint32_t(color.green) << 8 | uint32_t(color.blue);
}
void Fill(SoftwareContext& test, const Color& color) {
    // Draws with primitives instead of a clear, so that the colour goes through blending, logic
    // operations, masks and dithering. The size is the default one of the options.
    test.Rectangle(0, 0, 64, 64, 0.5f, float(color.red) / 255, float(color.green) / 255, float(color.blue) / 255,
                   float(color.alpha) / 255);
}

TEST(SoftwareBuffers, Blend) {
    // Channels are chosen so that sums go above 255 and differences below 0, where results must
    // stop.
    constexpr Color source = {255, 50, 10, 128}, destination = {0, 100, 255, 200};
    // With GL_SRC_ALPHA and GL_ONE_MINUS_SRC_ALPHA green is 50 * 128/255 + 100 * 127/255 = 74.9,
    // so 75. GL_SRC_ALPHA_SATURATE takes the smaller of 128 and 255 - 200 = 55 for the colours and
    // 1 for alpha: (55, 11, 2, 128). GL_MIN and GL_MAX ignore the factors; obeyed, their GL_ZERO
    // would give 0.
    constexpr struct {
        GLenum source, destination, equation;
        Color result;
    } rows[] = {
        {GL_ONE, GL_ZERO, GL_FUNC_ADD, {255, 50, 10, 128}},
        {GL_ZERO, GL_ONE, GL_FUNC_ADD, {0, 100, 255, 200}},
        {GL_ONE, GL_ONE, GL_FUNC_ADD, {255, 150, 255, 255}},
        {GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_FUNC_ADD, {128, 75, 132, 164}},
        {GL_SRC_ALPHA, GL_ONE, GL_FUNC_ADD, {128, 125, 255, 255}},
        {GL_SRC_ALPHA, GL_ZERO, GL_FUNC_ADD, {128, 25, 5, 64}},
        {GL_ONE_MINUS_SRC_ALPHA, GL_SRC_ALPHA, GL_FUNC_ADD, {127, 75, 133, 164}},
        {GL_DST_COLOR, GL_ZERO, GL_FUNC_ADD, {0, 20, 10, 100}},
        {GL_ZERO, GL_SRC_COLOR, GL_FUNC_ADD, {0, 20, 10, 100}},
        {GL_ONE_MINUS_DST_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_FUNC_ADD, {255, 111, 245, 127}},
        {GL_DST_ALPHA, GL_ONE_MINUS_DST_ALPHA, GL_FUNC_ADD, {200, 61, 63, 144}},
        {GL_SRC_ALPHA_SATURATE, GL_ZERO, GL_FUNC_ADD, {55, 11, 2, 128}},
        {GL_CONSTANT_COLOR, GL_ZERO, GL_FUNC_ADD, {51, 20, 6, 102}},
        {GL_ZERO, GL_ONE_MINUS_CONSTANT_ALPHA, GL_FUNC_ADD, {0, 20, 51, 40}},
        {GL_ONE, GL_ONE, GL_FUNC_SUBTRACT, {255, 0, 0, 0}},
        {GL_ONE, GL_ONE, GL_FUNC_REVERSE_SUBTRACT, {0, 50, 245, 72}},
        {GL_ZERO, GL_ZERO, GL_MIN, {0, 50, 10, 128}},
        {GL_ZERO, GL_ZERO, GL_MAX, {255, 100, 255, 200}},
    };
    SoftwareContext test;
    // The constant for the GL_CONSTANT rows: red 255 * 0.2 is 51, alpha 128 * 0.8 is 102.
    test.gl.BlendColorEXT(0.2f, 0.4f, 0.6f, 0.8f);
    for (const auto& row : rows) {
        // The destination has to arrive as it is, without the blending of the row before.
        test.gl.Disable(GL_BLEND);
        Fill(test, destination);
        test.gl.Enable(GL_BLEND);
        test.gl.BlendFunc(row.source, row.destination);
        test.gl.BlendEquationEXT(row.equation);
        Fill(test, source);
        EXPECT_EQ(test.Count(Argb(row.result)), 64 * 64)
            << std::hex << row.source << ' ' << row.destination << ' ' << row.equation << ": " << test.Pixel(5, 5);
    }
}

TEST(SoftwareBuffers, CombineBits) {
    // The same colours as the two fills below, as 0xAARRGGBB: d is (0x20, 0xFF, 0x0F, 0x88) and s
    // is (0x40, 0, 0xFF, 0x80).
    constexpr uint32_t s = 0x804000FF, d = 0x8820FF0F;
    // In the order of the operations' numbers, from GL_CLEAR to GL_SET, so that the distance from
    // GL_CLEAR is the index. For GL_XOR it is 6, and s ^ d is 0x0860FFF0.
    constexpr uint32_t results[] = {0,        s & d,    s & ~d, s,      ~s & d, d,      s ^ d,    s | d,
                                    ~(s | d), ~(s ^ d), ~d,     s | ~d, ~s,     ~s | d, ~(s & d), ~0u};
    SoftwareContext test;
    for (GLenum operation = GL_CLEAR; operation <= GL_SET; ++operation) {
        // Blending stays on after the first round, but its factors are the initial GL_ONE and
        // GL_ZERO, so this fill stores the destination unchanged.
        test.gl.Disable(GL_COLOR_LOGIC_OP);
        Fill(test, {0x20, 0xFF, 0x0F, 0x88});
        test.gl.Enable(GL_COLOR_LOGIC_OP);
        test.gl.Enable(GL_BLEND);  // gives way
        test.gl.LogicOp(operation);
        Fill(test, {0x40, 0, 0xFF, 0x80});
        EXPECT_EQ(test.Pixel(5, 5), results[operation - GL_CLEAR]) << std::hex << operation;
    }
}

TEST(SoftwareBuffers, KeepMaskedChannels) {
    SoftwareContext test;
    Fill(test, {1, 2, 3, 4});
    test.gl.ColorMask(GL_FALSE, GL_TRUE, GL_FALSE, GL_TRUE);
    Fill(test, {0xFF, 0xFF, 0xFF, 0xFF});
    // Red 1 and blue 3 are kept, green and alpha are new.
    EXPECT_EQ(test.Count(0xFF01FF03), 64 * 64);
    test.gl.ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    Fill(test, {9, 9, 9, 9});
    EXPECT_EQ(test.Count(0x09090909), 64 * 64);
    // With no buffer to draw to, the fill must leave the back buffer alone.
    test.gl.DrawBuffer(GL_NONE);
    Fill(test, {0xFF, 0xFF, 0xFF, 0xFF});
    EXPECT_EQ(test.Count(0x09090909), 64 * 64);
}

TEST(SoftwareBuffers, HaveManyFormats) {
    constexpr struct {
        int bits;
        // Each channel is rounded to the nearest level. In 565, 128 * 63/255 = 31.6 gives 32 and
        // 64 * 31/255 = 7.8 gives 8, so the pixel is 0xF800 + 0x400 + 8 = 0xFC08. Formats without
        // alpha have zeros above the colour.
        uint32_t pixel;  // of (255, 128, 64)
    } rows[] = {{8, 0xF1}, {16, 0xFC08}, {24, 0xFF8040}, {32, 0xFFFF8040}};
    for (const auto& row : rows) {
        SoftwareContext test({.colorBits = row.bits});
        test.gl.Disable(GL_DITHER);
        const float half = 128 / 255.0f, quarter = 64 / 255.0f;
        Vertex* flat = test.At(40.5f, 40.5f, 0.5f, 1, half, quarter);
        // The next fill paints over the point and the line; the guards around the buffer still
        // tell whether they wrote beside it.
        test.Point(flat);
        test.Line(test.At(10.5f, 2.5f, 0.5f, 1, half, quarter), test.At(20.5f, 2.5f, 0.5f, 1, half, quarter));
        for (const GLenum shading : {GL_FLAT, GL_SMOOTH}) {
            test.gl.ShadeModel(shading);
            Fill(test, {0, 0, 0, 0});
            test.Rectangle(8, 8, 24, 24, 0.5f, 1, half, quarter);
            EXPECT_EQ(test.Count(row.pixel), 256) << row.bits;
        }
        test.gl.Enable(GL_BLEND);
        test.gl.BlendFunc(GL_ONE, GL_ONE);
        // Adds black to the picture of the last round. Reading a pixel, blending and writing it
        // back must not change it in any format.
        Fill(test, {0, 0, 0, 0});
        EXPECT_EQ(test.Count(row.pixel), 256) << row.bits;
        test.gl.ClearColor(1, half, quarter, 1);
        test.gl.Clear(GL_COLOR_BUFFER_BIT);
    }
}

TEST(SoftwareBuffers, HoldIndices) {
    for (const int bits : {8, 16, 32}) {
        SoftwareContext test({.colorBits = bits, .rgba = false});
        test.gl.IndexMask(0x7F);
        auto corner = [&](float x, float y) {
            Vertex* vertex = test.At(x, y);
            // With colour indices the first component holds the index itself, unscaled, so it
            // replaces what At has put there.
            vertex->frontColor[0] = 0x95;
            return vertex;
        };
        test.Triangle(corner(0, 0), corner(16, 0), corner(0, 16));
        // The mask 0x7F lets through the lower seven bits of 0x95, which are 0x15; bit 7 stays 0
        // as in the empty buffer.
        EXPECT_EQ(test.Pixel(3, 3), 0x15u) << bits;
        test.gl.Enable(GL_INDEX_LOGIC_OP);
        test.gl.LogicOp(GL_INVERT);
        test.Triangle(corner(0, 0), corner(16, 0), corner(0, 16));
        // Inverting 0x15 gives 0xEA, of which the mask lets 0x6A through.
        EXPECT_EQ(test.Pixel(3, 3), 0x6Au) << bits;
    }
}

// Values between two levels of a channel become a pattern of both.
TEST(SoftwareBuffers, Dither) {
    for (const GLenum shading : {GL_FLAT, GL_SMOOTH}) {
        SoftwareContext test({.colorBits = 16});
        test.gl.ShadeModel(shading);
        // Of 31 levels 4/255 is 0.49, so red and blue are 0 or 1 in about half of the pixels. Of
        // 63 levels it is 0.99, so green is 1. That leaves the two pixels 0x0821 and 0x0020.
        Fill(test, {4, 4, 4, 4});
        for (int block = 0; block < 256; ++block) {
            int more = 0;
            for (int i = 0; i < 16; ++i) {
                // The picture is 16 by 16 blocks of 4 by 4 pixels; block 17 begins at (4, 4). Each
                // block must hold 8 of the brighter pixels, so the pattern is even over the whole
                // buffer.
                const uint32_t pixel = test.Pixel(block % 16 * 4 + i % 4, block / 16 * 4 + i / 4);
                ASSERT_TRUE(pixel == 0x0821 || pixel == 0x0020) << pixel;
                more += pixel == 0x0821;
            }
            ASSERT_EQ(more, 8);
        }
        test.gl.Disable(GL_DITHER);
        Fill(test, {4, 4, 4, 4});
        // Without the pattern each channel goes to its nearest level: red and blue to 0, green to
        // 1.
        EXPECT_EQ(test.Count(0x0020), 64 * 64);
    }
}

TEST(SoftwareBuffers, SpareOtherWindowsOnTheScreen) {
    SoftwareContext test;
    // Rows from the top: the upper 10 are whole, below them columns 20 to 29 are covered.
    test.SetVisibleParts({{0, 0, 64, 10}, {0, 10, 20, 64}, {30, 10, 64, 64}});
    test.gl.DrawBuffer(GL_FRONT);
    for (const bool blend : {false, true}) {
        (blend ? test.gl.Enable : test.gl.Disable)(GL_BLEND);
        // Another value in the second round, so that pixels left from the first can't pass for new
        // ones. The initial blend factors replace the colour.
        const uint32_t value = blend ? 0x60 : 0x40;
        Fill(test, {int(value), 0, 0, 0xFF});
        // The point and the line lie wholly in the covered columns and must leave nothing there.
        test.Point(test.At(25.5f, 5.5f));
        test.Line(test.At(25.5f, 5.5f), test.At(25.5f, 8.5f));
        EXPECT_EQ(test.FrontPixel(25, 60), 0xFF000000 | value << 16);
        EXPECT_EQ(test.FrontPixel(19, 5), 0xFF000000 | value << 16);
        EXPECT_EQ(test.FrontPixel(30, 5), 0xFF000000 | value << 16);
        // These rows count from the bottom: 5 is row 58 from the top and 53 is row 10, the first
        // with the gap. Columns 19 and 30 above are its visible neighbours.
        EXPECT_EQ(test.FrontPixel(20, 5), 0u);
        EXPECT_EQ(test.FrontPixel(25, 5), 0u);
        EXPECT_EQ(test.FrontPixel(29, 53), 0u);
    }
    // Count reads the back buffer, which drawing to the front must not touch.
    EXPECT_EQ(test.Count(0), 64 * 64);
}

TEST(SoftwareBuffers, AreDrawnToTogether) {
    SoftwareContext test;
    test.gl.DrawBuffer(GL_FRONT);
    Fill(test, {0, 100, 0, 255});
    test.gl.DrawBuffer(GL_BACK);
    Fill(test, {0, 0, 100, 255});
    test.gl.DrawBuffer(GL_FRONT_AND_BACK);
    test.gl.Enable(GL_BLEND);
    test.gl.BlendFunc(GL_ONE, GL_ONE);
    Fill(test, {50, 50, 50, 0});
    // Each buffer is blended with its own content: the front has green 100 + 50 = 0x96, the back
    // has the same in blue. Had one result been stored in both, they would be equal.
    EXPECT_EQ(test.FrontPixel(5, 5), 0xFF329632u);
    EXPECT_EQ(test.Pixel(5, 5), 0xFF323296u);
    // The same for a point, which adds 51 to each colour: 50 becomes 0x65 and 150 becomes 0xC9.
    test.Point(test.At(5.5f, 5.5f, 0.5f, 0.2f, 0.2f, 0.2f, 0));
    EXPECT_EQ(test.FrontPixel(5, 5), 0xFF65C965u);
    EXPECT_EQ(test.Pixel(5, 5), 0xFF6565C9u);
}

}  // namespace
