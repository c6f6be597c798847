// What the chip does to fragments: every test and operation of GL, set through GL and seen in the back buffer.
#include <algorithm>
#include <cmath>
#include <functional>

#include "support/chips.h"
#include "support/comparisons.h"

#include <GL/glext.h>

namespace {

// The three channels differ, so swapped channels show. The constructor's glClearColor and
// Destination repeat these values and must change with them.
constexpr uint32_t Background = 0x204080;

class FragmentState : public ChipTest {
protected:
    // The window is made in the initializer list, so its context exists before the GL calls in the
    // body.
    FragmentState() : window({.client = {100, 50, 164, 114}}) {
        glMatrixMode(GL_PROJECTION);
        // A near value of 0 and a far one of -1 turn z into 2z - 1, which the depth range maps
        // back to z: 0.25 becomes -0.5 and then a depth of 0.25. In x and y one unit is one pixel.
        glOrtho(0, 64, 0, 64, 0, -1);  // z is the depth
        glMatrixMode(GL_MODELVIEW);
        glClearColor(0x20 / 255.0f, 0x40 / 255.0f, 0x80 / 255.0f, 1);
    }
    // GL applies the scissor and the colour, depth and stencil masks to a clear as well, so tests
    // that narrow them must open them again before they call this.
    static void Clear() { glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT); }
    // Covers all but a margin.
    static void Draw(float z = 0.5f) {
        glBegin(GL_QUADS);
        glVertex3f(4, 4, z);
        glVertex3f(60, 4, z);
        glVertex3f(60, 60, z);
        glVertex3f(4, 60, z);
        glEnd();
    }
    // Reads back the whole picture each time, so it also brings out drawing that is still waiting.
    static uint32_t Center() { return DrawnPicture().At(32, 32); }

    TestWindow window;
};
FOR_EACH_CHIP(FragmentState);

// ---- Depth and stencil ---------------------------------------------------------------------------------------------

TEST_P(FragmentState, DepthTest) {
    glEnable(GL_DEPTH_TEST);
    // The eight comparison functions have consecutive values in GL, from GL_NEVER to GL_ALWAYS.
    for (GLenum function = GL_NEVER; function <= GL_ALWAYS; ++function) {
        for (float z : {0.25f, 0.5f, 0.75f}) {
            for (bool mask : {true, false}) {
                SCOPED_TRACE(testing::Message() << std::hex << function << ", depth " << z << ", mask " << mask);
                // The round before may have left a function that rejects and a closed depth mask,
                // and the mask would also block the clear. With both open, black at depth 0.5 is
                // sure to be stored.
                glDepthFunc(GL_ALWAYS);
                glDepthMask(GL_TRUE);
                Clear();
                glColor3ub(0, 0, 0);
                Draw(0.5f);
                glDepthFunc(function);
                glDepthMask(mask);
                glColor3ub(255, 0, 0);
                Draw(z);
                const bool drawn = Passes(function, z, 0.5);
                EXPECT_EQ(Center(), drawn ? 0xFF0000u : 0u);
                // What is stored now?
                glDepthFunc(GL_EQUAL);
                glColor3ub(0, 255, 0);
                // A depth can't be read from the picture, so green drawn with GL_EQUAL asks for
                // it. With GL_LESS, z 0.25 and no mask, red appears but 0.5 must still be stored;
                // with the mask it must be 0.25.
                Draw(drawn && mask ? z : 0.5f);
                EXPECT_EQ(Center(), 0x00FF00u);
            }
        }
    }
}

TEST_P(FragmentState, StencilTest) {
    glEnable(GL_STENCIL_TEST);
    // The reference value is 9, hence the result of GL_REPLACE. GL_INCR and GL_DECR stop at 255
    // and 0, where the two wrapping operations go round.
    constexpr struct {
        GLenum operation;
        int before, after;
    } operations[] = {
        {GL_KEEP, 5, 5},
        {GL_ZERO, 5, 0},
        {GL_REPLACE, 5, 9},
        {GL_INCR, 5, 6},
        {GL_INCR, 255, 255},
        {GL_DECR, 5, 4},
        {GL_DECR, 0, 0},
        {GL_INVERT, 5, 250},
        {GL_INCR_WRAP_EXT, 255, 0},
        {GL_DECR_WRAP_EXT, 0, 255},
    };
    // The values are also the positions of the arguments of glStencilOp.
    enum { Fails, DepthFails, BothPass };
    for (const auto& row : operations) {
        for (int outcome : {Fails, DepthFails, BothPass}) {
            for (GLuint mask : {0xFFu, 0x0Fu}) {
                SCOPED_TRACE(testing::Message()
                             << std::hex << row.operation << ", outcome " << outcome << ", mask " << mask);
                // The stencil mask applies to the clear, so it has to be full until the starting
                // value is in the buffer.
                glStencilMask(0xFF);
                glClearStencil(row.before);
                Clear();
                glStencilMask(mask);
                glEnable(GL_DEPTH_TEST);
                glDepthFunc(outcome == DepthFails ? GL_NEVER : GL_ALWAYS);
                glStencilFunc(outcome == Fails ? GL_NEVER : GL_ALWAYS, 9, 0xFF);
                // The operation under test stands in the place of the expected outcome, with
                // GL_KEEP in the two others. A chip that takes the wrong place leaves the value as
                // it was.
                const auto at = [&](int place) { return GLenum(place == outcome ? row.operation : GL_KEEP); };
                glStencilOp(at(Fails), at(DepthFails), at(BothPass));
                glColor3ub(255, 0, 0);
                Draw();
                EXPECT_EQ(Center(), outcome == BothPass ? 0xFF0000u : Background);

                // Bits outside the mask keep their old value. GL_INVERT turns 5 into 250, and with
                // mask 0x0F this gives 0x0A; wrapping 255 to 0 gives 0xF0.
                const GLuint after = (GLuint(row.after) & mask) | (GLuint(row.before) & ~mask);
                // The depth function may still be GL_NEVER, which would stop the green quad that
                // asks for the stored stencil value.
                glDisable(GL_DEPTH_TEST);
                glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
                glStencilFunc(GL_EQUAL, GLint(after), 0xFF);
                glColor3ub(0, 255, 0);
                Draw();
                EXPECT_EQ(Center(), 0x00FF00u);
            }
        }
    }
}

TEST_P(FragmentState, StencilFunctionsCompareTheMaskedReference) {
    glEnable(GL_STENCIL_TEST);
    // Masked with 0x0F this is 5, and the references become 4, 5 and 6: one below, one equal, one
    // above. Unmasked, 0x25 would no longer be equal, so a chip that leaves out the mask fails.
    glClearStencil(0x35);
    for (GLenum function = GL_NEVER; function <= GL_ALWAYS; ++function) {
        for (int reference : {0x14, 0x25, 0x36}) {
            Clear();
            glStencilFunc(function, reference, 0x0F);
            glColor3ub(255, 0, 0);
            Draw();
            EXPECT_EQ(Center(), Passes(function, reference & 15, 5) ? 0xFF0000u : Background)
                << std::hex << function << " " << reference;
        }
    }
}

// ---- Colour --------------------------------------------------------------------------------------------------------

TEST_P(FragmentState, AlphaTest) {
    glEnable(GL_ALPHA_TEST);
    for (GLenum function = GL_NEVER; function <= GL_ALWAYS; ++function) {
        // One alpha below the reference, one equal and one above. Blending is off, so alpha
        // decides whether the quad appears but doesn't change its red.
        for (float alpha : {0.25f, 0.5f, 0.75f}) {
            Clear();
            glAlphaFunc(function, 0.5f);
            glColor4f(1, 0, 0, alpha);
            Draw();
            EXPECT_EQ(Center(), Passes(function, alpha, 0.5) ? 0xFF0000u : Background)
                << std::hex << function << " " << alpha;
        }
    }
}

// The channels are red, green, blue and alpha, in this order.
struct Color {
    double channel[4];
};

// The factor by which GL multiplies channel i, worked out in floating point as the measure for the
// chip. The constant must equal the arguments of glBlendColorEXT in BlendFactors.
double Factor(GLenum factor, const Color& source, const Color& destination, int i) {
    constexpr Color constant = {{0.8, 0.2, 0.4, 0.6}};
    const double alpha = source.channel[3];
    switch (factor) {
        case GL_ZERO: return 0;
        case GL_SRC_COLOR: return source.channel[i];
        case GL_ONE_MINUS_SRC_COLOR: return 1 - source.channel[i];
        case GL_SRC_ALPHA: return alpha;
        case GL_ONE_MINUS_SRC_ALPHA: return 1 - alpha;
        // The destination has no alpha bits, and GL then reads its alpha as 1; the inverse in the
        // next case is 0.
        case GL_DST_ALPHA: return 1;
        case GL_ONE_MINUS_DST_ALPHA: return 0;
        case GL_DST_COLOR: return destination.channel[i];
        case GL_ONE_MINUS_DST_COLOR: return 1 - destination.channel[i];
        case GL_SRC_ALPHA_SATURATE: return 0;  // the buffer has no alpha, so that it counts as 1
        case GL_CONSTANT_COLOR: return constant.channel[i];
        case GL_ONE_MINUS_CONSTANT_COLOR: return 1 - constant.channel[i];
        case GL_CONSTANT_ALPHA: return constant.channel[3];
        case GL_ONE_MINUS_CONSTANT_ALPHA: return 1 - constant.channel[3];
        // Among the factors tested, GL_ONE is the one without a case of its own.
        default: return 1;
    }
}

uint32_t Pack(const std::function<double(int)>& channel) {
    uint32_t result = 0;
    for (int i = 0; i < 3; ++i) {
        result = result << 8 | uint32_t(std::lround(std::clamp(channel(i), 0.0, 1.0) * 255));
    }
    return result;
}

// Source must match the glColor4f calls of the two blending tests, and Destination is Background
// as fractions, with the alpha of 1 that a buffer without alpha has.
constexpr Color Source = {{0.6, 0.4, 0.9, 0.25}}, Destination = {{0x20 / 255.0, 0x40 / 255.0, 0x80 / 255.0, 1}};

TEST_P(FragmentState, BlendFactors) {
    constexpr GLenum factors[] = {GL_ZERO,
                                  GL_ONE,
                                  GL_SRC_COLOR,
                                  GL_ONE_MINUS_SRC_COLOR,
                                  GL_SRC_ALPHA,
                                  GL_ONE_MINUS_SRC_ALPHA,
                                  GL_DST_ALPHA,
                                  GL_ONE_MINUS_DST_ALPHA,
                                  GL_DST_COLOR,
                                  GL_ONE_MINUS_DST_COLOR,
                                  GL_SRC_ALPHA_SATURATE,
                                  GL_CONSTANT_COLOR,
                                  GL_ONE_MINUS_CONSTANT_COLOR,
                                  GL_CONSTANT_ALPHA,
                                  GL_ONE_MINUS_CONSTANT_ALPHA};
    ExtensionProc<PFNGLBLENDCOLOREXTPROC>("glBlendColorEXT")(0.8f, 0.2f, 0.4f, 0.6f);
    glEnable(GL_BLEND);
    glColor4f(0.6f, 0.4f, 0.9f, 0.25f);
    for (GLenum source : factors) {
        for (GLenum destination : factors) {
            if (source == GL_SRC_COLOR || source == GL_ONE_MINUS_SRC_COLOR || destination == GL_DST_COLOR ||
                destination == GL_ONE_MINUS_DST_COLOR || destination == GL_SRC_ALPHA_SATURATE) {
                continue;  // only later versions of GL take them there
            }
            glBlendFunc(source, destination);
            // Of the pairs of 15 factors, 13 sources and 12 destinations remain. A refused pair
            // would leave the former factors in force and make the comparison meaningless, so the
            // test stops there.
            ASSERT_EQ(glGetError(), GLenum(GL_NO_ERROR));
            Clear();
            Draw();
            // For GL_SRC_ALPHA and GL_ONE_MINUS_SRC_ALPHA, red is 153 * 0.25 + 32 * 0.75 = 62.25,
            // so 62.
            const uint32_t expected = Pack([&](int i) {
                return Source.channel[i] * Factor(source, Source, Destination, i) +
                       Destination.channel[i] * Factor(destination, Source, Destination, i);
            });
            // Chips round the products and the sum in their own ways, hence the small tolerance.
            EXPECT_LE(Distance(Center(), expected), 2)
                << std::hex << source << " " << destination << ": " << Center() << " for " << expected;
        }
    }
}

TEST_P(FragmentState, BlendEquations) {
    const auto blendEquation = ExtensionProc<PFNGLBLENDEQUATIONEXTPROC>("glBlendEquationEXT");
    const struct {
        GLenum equation;
        // Lambdas without captures convert to plain function pointers, which lets the rows hold
        // them.
        double (*combine)(double, double);
    } rows[] = {
        {GL_FUNC_ADD, [](double s, double d) { return s + d; }},
        {GL_FUNC_SUBTRACT, [](double s, double d) { return s - d; }},
        {GL_MIN, [](double s, double d) { return std::min(s, d); }},
        {GL_MAX, [](double s, double d) { return std::max(s, d); }},
        {GL_FUNC_REVERSE_SUBTRACT, [](double s, double d) { return d - s; }},
    };
    glEnable(GL_BLEND);
    // With both factors 1, the sum and the differences take the colours unweighted; GL_MIN and
    // GL_MAX ignore the factors.
    glBlendFunc(GL_ONE, GL_ONE);
    glColor4f(0.6f, 0.4f, 0.9f, 0.25f);
    for (const auto& row : rows) {
        blendEquation(row.equation);
        Clear();
        Draw();
        // Red is 153 over 32: the subtraction gives 121, and the reverse gives a negative number
        // that Pack clamps to 0.
        const uint32_t expected = Pack([&](int i) { return row.combine(Source.channel[i], Destination.channel[i]); });
        EXPECT_LE(Distance(Center(), expected), 1) << std::hex << row.equation << " " << Center();
    }
}

TEST_P(FragmentState, LogicOperations) {
    glEnable(GL_COLOR_LOGIC_OP);
    constexpr uint32_t s = 0x3366CC, d = Background;
    // The order is that of GL's constants from GL_CLEAR to GL_SET, because the operation minus
    // GL_CLEAR is the index.
    constexpr uint32_t results[16] = {0,        s & d,    s & ~d, s,      ~s & d, d,      s ^ d,    s | d,
                                      ~(s | d), ~(s ^ d), ~d,     s | ~d, ~s,     ~s | d, ~(s & d), ~0u};
    glColor3ub(0x33, 0x66, 0xCC);
    for (GLenum operation = GL_CLEAR; operation <= GL_SET; ++operation) {
        glLogicOp(operation);
        Clear();
        Draw();
        // The complements also fill the top byte, which a pixel doesn't have, so it is cut off.
        // GL_XOR gives 0x13264C.
        EXPECT_EQ(Center(), results[operation - GL_CLEAR] & 0xFFFFFF) << std::hex << operation;
    }
}

TEST_P(FragmentState, ColorMask) {
    for (uint32_t mask = 0; mask < 8; ++mask) {
        // The colour mask applies to glClear too. Without this, the channels closed in the last
        // round would keep what was drawn there.
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        Clear();
        glColorMask(mask & 4 ? 1 : 0, mask & 2 ? 1 : 0, mask & 1, GL_TRUE);
        glColor3ub(0xFF, 0xFF, 0xFF);
        Draw();
        const uint32_t bits = (mask & 4 ? 0xFF0000 : 0) | (mask & 2 ? 0xFF00 : 0) | (mask & 1 ? 0xFF : 0);
        // White sets all bits of an open channel and a closed one keeps the background: mask 5
        // gives 0xFF40FF.
        EXPECT_EQ(Center(), Background | bits) << mask;
    }
}

// In small worlds and large ones, in whichever matrix the camera stands.
TEST_P(FragmentState, Fog) {
    const float white[] = {1, 1, 1, 1};
    glFogfv(GL_FOG_COLOR, white);
    glEnable(GL_FOG);
    // White fog over a black quad makes the pixel a direct measure of the fog, 1 minus the clear
    // part. The white texel is multiplied by black, so the textured rounds expect the same grey.
    glColor3ub(0, 0, 0);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_FLOAT, white);
    enum View { Perspective, Parallel, PerspectiveFromBehind };
    const struct {
        View view;
        // The first world returns after the two other views, so that a setting they leave behind
        // would show.
        float size;
    } worlds[] = {{Perspective, 1}, {Parallel, 1},      {PerspectiveFromBehind, 1}, {Perspective, 1},
                  {Parallel, 300},  {Perspective, 300}, {Perspective, 0.01f}};
    const struct {
        GLint mode;
        float density;
        // The fraction of the quad's own colour that is left. The linear row gives 12 / 16 = 0.75,
        // so the fog is 0.25 and the pixel 0x404040.
        double clear;  // at a distance of 8
    } rows[] = {
        {GL_LINEAR, 1, (20.0 - 8) / (20 - 4)}, {GL_EXP, 0.1f, std::exp(-0.8)}, {GL_EXP2, 0.1f, std::exp(-0.64)}};
    for (const auto& [view, size] : worlds) {
        glMatrixMode(GL_PROJECTION);
        glLoadIdentity();
        view == Parallel ? glOrtho(-size, size, -size, size, size, 100 * size)
                         : glFrustum(-0.1 * size, 0.1 * size, -0.1 * size, 0.1 * size, size, 100 * size);
        // This shift belongs to the projection, so the quad is 11 sizes from the viewpoint but
        // still 8 from the origin of eye space. Fog counts from the latter, so the expected colour
        // doesn't change.
        glTranslatef(0, 0, view == PerspectiveFromBehind ? -3 * size : 0);
        glMatrixMode(GL_MODELVIEW);
        for (const auto& row : rows) {
            for (const bool textured : {false, true}) {
                (textured ? glEnable : glDisable)(GL_TEXTURE_2D);
                glFogi(GL_FOG_MODE, row.mode);
                // Density is divided by the size and the distances are multiplied by it, so their
                // product stays at 0.8 and all worlds expect the same fog.
                glFogf(GL_FOG_DENSITY, row.density / size);
                glFogf(GL_FOG_START, 4 * size);
                glFogf(GL_FOG_END, 20 * size);
                Clear();
                glBegin(GL_QUADS);
                for (const auto& [x, y] : {std::pair(-0.9f, -0.9f), {0.9f, -0.9f}, {0.9f, 0.9f}, {-0.9f, 0.9f}}) {
                    // At 8 sizes the perspective view is 0.8 wide to either side, so 0.9 covers
                    // it. The shifted view reaches 1.1, and the quad still covers the centre.
                    glVertex3f(x * size, y * size, -8 * size);
                }
                glEnd();
                const uint32_t expected = Pack([&](int) { return 1 - row.clear; });
                EXPECT_LE(Distance(Center(), expected), 4) << std::hex << row.mode << ", view " << view << ", size "
                                                           << size << ", textured " << textured << ": " << Center();
            }
        }
    }
}

TEST_P(FragmentState, DitheringMixesTheColorsOfA16BitScreen) {
    // The fixture's context was made for the old screen format. It is released and deleted before
    // the mode changes, and the handle is cleared because window outlives this step and must not
    // name a deleted context.
    wglMakeCurrent(nullptr, nullptr);
    wglDeleteContext(window.context);
    window.context = nullptr;
    Sim::ChangeScreenMode(800, 600, Sim::ScreenFormat::Rgb565);
    // This context starts with identity matrices, not the fixture's projection, so the rectangle
    // from -1 to 1 fills the window.
    TestWindow deep({.client = {0, 0, 64, 64}, .className = "Deep"});
    for (bool dither : {false, true}) {
        dither ? glEnable(GL_DITHER) : glDisable(GL_DITHER);
        glClear(GL_COLOR_BUFFER_BIT);
        // 100 of 255 falls between two steps of both 5 and 6 bits, at 12.2 of 31 and 24.7 of 63,
        // so that dithering has something to mix.
        glColor3ub(0x64, 0x64, 0x64);
        glRectf(-1, -1, 1, 1);
        std::vector<uint32_t> colors = DrawnPicture().pixels;
        std::sort(colors.begin(), colors.end());
        // unique removes equal neighbours only, hence the sort. What is left is the number of
        // different colours: one without dithering, several with it.
        colors.erase(std::unique(colors.begin(), colors.end()), colors.end());
        EXPECT_EQ(colors.size() > 1, dither);
    }
}

// ---- Where fragments come from -------------------------------------------------------------------------------------

TEST_P(FragmentState, Scissor) {
    SetWindowPos(window.window, nullptr, 0, 0, 640, 480, SWP_NOMOVE | SWP_NOZORDER);
    // The projection still spans 64 units, now over the larger viewport, so a rectangle of 64 by
    // 64 fills the window and the scissor alone decides what is drawn.
    glViewport(0, 0, 640, 480);
    glEnable(GL_SCISSOR_TEST);
    glClearColor(0, 0, 0, 0);
    glScissor(0, 0, 640, 480);
    Clear();
    glScissor(10, 20, 100, 50);
    glRecti(0, 0, 64, 64);
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 5000);
    // The first column is in the bits from 13 up and the last, inclusive, below them: 10 << 13 |
    // 109. The next register has the rows, counted from the top: 480 - 70 = 410 and 480 - 21 =
    // 459.
    EXPECT_EQ(Sim::Register(0x8B68), 0x0001406Du);
    EXPECT_EQ(Sim::Register(0x8B64), 0x003341CBu);
    // The clear keeps to the scissor as well, so it must cover the whole window again.
    glScissor(0, 0, 640, 480);
    Clear();
    // With a width of 0 the last column would come before the first. Nothing at all may be drawn
    // then.
    glScissor(5, 5, 0, 9);
    glRecti(0, 0, 64, 64);
    EXPECT_EQ(DrawnPicture().Count(0), 640 * 480);
}

TEST_P(FragmentState, FrontBuffer) {
    glDrawBuffer(GL_FRONT);
    glColor3ub(255, 0, 0);
    Draw();
    // The screen is read directly, so the drawing has to be complete first.
    glFinish();
    // The places lie just outside and just inside both edges of the quad, which is the same from
    // above and from below.
    for (int x : {3, 4, 59, 60}) {
        for (int y : {3, 4, 59, 60}) {
            const bool inside = x >= 4 && x < 60 && y >= 4 && y < 60;
            EXPECT_EQ(window.ScreenPixel(x, y), inside ? 0xFF0000u : 0u) << x << ", " << y;
        }
    }
    glDrawBuffer(GL_BACK);
    // Going back to GL_BACK must take effect for the clear and for the picture that Center reads.
    Clear();
    EXPECT_EQ(Center(), Background);
}

TEST_P(FragmentState, FrontBufferBehindAnotherWindow) {
    glDrawBuffer(GL_FRONT);
    glEnable(GL_SCISSOR_TEST);
    glScissor(0, 0, 64, 8);
    // A first strip is drawn while nothing lies over the window. The second drawing then has to
    // take notice of the window that appeared in between.
    Draw();
    glFinish();
    POINT at = {32, 16};
    // The rectangle of a window is given in screen coordinates, so the place inside the first
    // window has to be converted.
    ClientToScreen(window.window, &at);
    // Made without a context, so the drawing below still goes to the fixture's window.
    const TestWindow cover({.client = {at.x, at.y, at.x + 16, at.y + 16}, .className = "Cover", .context = false});
    const uint32_t covered = cover.ScreenPixel(5, 5);
    glScissor(0, 0, 64, 64);
    Draw();
    glFinish();
    EXPECT_EQ(cover.ScreenPixel(5, 5), covered);
    EXPECT_EQ(window.ScreenPixel(20, 20), 0xFFFFFFu);
}

TEST_P(FragmentState, Culling) {
    glColor3ub(255, 0, 0);
    for (GLenum front : {GL_CCW, GL_CW}) {
        for (GLenum face : {GL_FRONT_AND_BACK, GL_FRONT, GL_BACK}) {
            for (bool on : {true, false}) {
                for (bool counterClockwise : {true, false}) {
                    glFrontFace(front);
                    glCullFace(face);
                    on ? glEnable(GL_CULL_FACE) : glDisable(GL_CULL_FACE);
                    Clear();
                    // Swapping the two x values makes glRecti go round the other way, clockwise.
                    counterClockwise ? glRecti(4, 4, 60, 60) : glRecti(60, 4, 4, 60);
                    const bool isFront = counterClockwise == (front == GL_CCW);
                    // A face is culled if its side is the one named. With GL_BACK and a back side,
                    // both comparisons are false and so equal, which culls it.
                    const bool culled = on && (face == GL_FRONT_AND_BACK || (face == GL_FRONT) == isFront);
                    EXPECT_EQ(Center(), culled ? Background : 0xFF0000u)
                        << std::hex << front << " " << face << " " << on << " " << counterClockwise;
                }
            }
        }
    }
}

// The shading is a word of the primitive's, not of the state before it.
TEST_P(FragmentState, ShadingChangesBetweenPrimitives) {
    for (int i = 0; i < 4; ++i) {
        Clear();
        glShadeModel(i & 1 ? GL_FLAT : GL_SMOOTH);
        glBegin(GL_TRIANGLES);
        glColor3ub(0, 0, 0);
        glVertex2i(0, 0);
        glVertex2i(64, 0);
        glColor3ub(255, 0, 0);
        glVertex2i(32, 64);
        glEnd();
        // Flat shading takes the red of the last vertex. Smooth shading mixes by height: the
        // pixel's centre is at 32.5 of 64, so red is about 130, or 0x82. Four rounds switch both
        // ways.
        EXPECT_LE(Distance(Center(), i & 1 ? 0xFF0000 : 0x820000), 2) << i << std::hex << " " << Center();
    }
}

TEST_P(FragmentState, PolygonModesDrawNoDiagonals) {
    const struct {
        GLenum primitive;
        std::vector<std::pair<int, int>> corners;
    } shapes[] = {
        {GL_QUADS, {{10, 10}, {50, 10}, {50, 50}, {10, 50}}},
        {GL_QUAD_STRIP, {{10, 10}, {50, 10}, {10, 50}, {50, 50}}},
        {GL_POLYGON, {{10, 10}, {50, 10}, {50, 50}, {10, 50}}},
        {GL_TRIANGLES, {{10, 10}, {50, 10}, {10, 50}}},
    };
    glClearColor(0, 0, 0, 0);
    for (const auto& shape : shapes) {
        for (GLenum mode : {GL_LINE, GL_POINT, GL_FILL}) {
            SCOPED_TRACE(testing::Message() << "primitive " << shape.primitive << std::hex << ", mode " << mode);
            glPolygonMode(GL_FRONT_AND_BACK, mode);
            Clear();
            if (mode == GL_POINT) {  // a corner that is drawn twice is brighter
                glEnable(GL_BLEND);
                glBlendFunc(GL_ONE, GL_ONE);
                glColor3ub(100, 100, 100);
            } else {
                glDisable(GL_BLEND);
                glColor3ub(255, 255, 255);
            }
            glBegin(shape.primitive);
            for (const auto& corner : shape.corners) {
                glVertex2i(corner.first, corner.second);
            }
            glEnd();
            const Picture picture = DrawnPicture();
            const int drawn = picture.Count(0xFFFFFF);
            // The pixel lies inside all four shapes and on one diagonal of the squares, so a line
            // along that diagonal would light it.
            EXPECT_EQ(picture.At(25, 25), mode == GL_FILL ? 0xFFFFFFu : 0u);
            if (mode == GL_POINT) {
                // A corner drawn once is 100 in each channel; a second time would add up to 200
                // and no longer count here.
                EXPECT_EQ(picture.Count(0x646464), int(shape.corners.size()));
            } else if (mode == GL_LINE) {
                // Four sides of 40 pixels make 160. The triangle has three of 40, as a slanted
                // line has one pixel per column. The tolerance covers the corners where sides
                // meet.
                EXPECT_NEAR(drawn, shape.corners.size() == 4 ? 160 : 120, 3);
            }
        }
    }
}

// Some programs draw the same shape twice and expect to see the second.
TEST_P(FragmentState, EqualDepthsPassForKnownPrograms) {
    for (bool known : {false, true}) {
        // Nothing but the window class differs between the two rounds.
        TestWindow program({.client = {0, 0, 64, 64}, .className = known ? "VglGenericClass" : "Other"});
        // The function stays at GL's default, GL_LESS, which rejects the second rectangle at an
        // equal depth. For the known class it must pass.
        glEnable(GL_DEPTH_TEST);
        Clear();
        glRectf(-1, -1, 1, 1);
        glColor3ub(255, 0, 0);
        glRectf(-1, -1, 1, 1);
        EXPECT_EQ(Center(), known ? 0xFF0000u : 0xFFFFFFu);
    }
}

// Only for programs that are known to need it; three planes at most.
TEST_P(FragmentState, ClipPlanesOnTheChip) {
    if (!Newer()) {
        return;
    }
    TestWindow known({.client = {0, 0, 64, 64}, .title = "Viewperf v6.1.2", .className = "tkLibWClass"});
    const double right[] = {1, 0, 0, 0}, upper[] = {0, 1, 0, 0};
    // Planes 1 and 4 are used, so a plane's number can't simply be its place among the enabled
    // ones.
    glClipPlane(GL_CLIP_PLANE1, right);
    glClipPlane(GL_CLIP_PLANE4, upper);
    // The planes are added and taken away again, which shows that switching one off reaches the
    // chip.
    for (int planes : {0, 1, 2, 1, 0}) {
        planes > 0 ? glEnable(GL_CLIP_PLANE1) : glDisable(GL_CLIP_PLANE1);
        planes > 1 ? glEnable(GL_CLIP_PLANE4) : glDisable(GL_CLIP_PLANE4);
        glClear(GL_COLOR_BUFFER_BIT);
        glRectf(-1, -1, 1, 1);
        const Picture picture = DrawnPicture();
        // Each plane halves the picture: 4096, 2048, then 1024 pixels. Pixel (50, 50) is in the
        // quarter that both planes keep.
        EXPECT_EQ(picture.Count(0xFFFFFF), 64 * 64 >> planes);
        EXPECT_EQ(picture.At(50, 50), 0xFFFFFFu);
    }
}

// Corners and outlines come to the chip as points and lines, and still belong to a face.
TEST_P(FragmentState, UnfilledFacesAreCulledAndHaveOneFlatColor) {
    constexpr struct {
        GLenum primitive;
        // The index of the corner whose colour GL gives to a flat face: the last one for
        // triangles, quads and strips, the first for a polygon. The empty fourth corner of the
        // triangle isn't read.
        int corners[4][2], provoking;
    } shapes[] = {
        {GL_TRIANGLES, {{10, 10}, {50, 10}, {50, 50}, {}}, 2},
        {GL_QUADS, {{10, 10}, {50, 10}, {50, 50}, {10, 50}}, 3},
        {GL_QUAD_STRIP, {{10, 10}, {50, 10}, {10, 50}, {50, 50}}, 3},
        {GL_POLYGON, {{10, 10}, {50, 10}, {50, 50}, {10, 50}}, 0},
    };
    constexpr GLubyte colors[4][3] = {{255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {255, 255, 0}};
    glShadeModel(GL_FLAT);
    glEnable(GL_CULL_FACE);
    for (const auto& shape : shapes) {
        for (GLenum mode : {GL_LINE, GL_POINT}) {
            for (GLenum front : {GL_CCW, GL_CW}) {
                SCOPED_TRACE(testing::Message()
                             << "primitive " << shape.primitive << std::hex << ", mode " << mode << ", " << front);
                glPolygonMode(GL_FRONT_AND_BACK, mode);
                glFrontFace(front);
                Clear();
                glBegin(shape.primitive);
                for (int i = 0; i < (shape.primitive == GL_TRIANGLES ? 3 : 4); ++i) {
                    glColor3ubv(colors[i]);
                    glVertex2iv(shape.corners[i]);
                }
                glEnd();
                const Picture picture = DrawnPicture();
                const GLubyte* color = colors[shape.provoking];
                const int drawn = picture.Count(uint32_t(color[0]) << 16 | color[1] << 8 | color[2]);
                // All four shapes run counter-clockwise and back faces are culled, so they appear
                // under GL_CCW and vanish under GL_CW.
                EXPECT_EQ(drawn > 0, front == GL_CCW);
                // Pixels of the face's colour and of the background must make up the whole window,
                // so no other corner's colour got into it.
                EXPECT_EQ(drawn + picture.Count(Background), 64 * 64);
            }
        }
    }
}

TEST_P(FragmentState, SmoothPointsOfOnePixel) {
    glEnable(GL_POINT_SMOOTH);
    Clear();
    glBegin(GL_POINTS);
    for (int i = 0; i < 5; ++i) {
        // The points fall on pixel centres in columns 8, 18, 28, 38 and 48. At the default size of
        // 1, each may change its own pixel and no neighbour.
        glVertex2f(10 * float(i) + 8.5f, 20.5f);
    }
    glEnd();
    const Picture picture = DrawnPicture();
    for (int i = 0; i < 5; ++i) {
        EXPECT_NE(picture.At(10 * i + 8, 20), Background) << i;
    }
    EXPECT_EQ(picture.Count(Background), 64 * 64 - 5);
}

TEST_P(FragmentState, PolygonOffsetMovesFilledPolygonsOnly) {
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_LESS);
    // Later frames start with the state that the one before left, including the line drawn last.
    for (int frame = 0; frame < 3; ++frame) {
        Clear();
        glColor3ub(0, 0, 255);
        Draw();
        // The same depth again fails under GL_LESS, so the red quad below can appear only because
        // of its offset.
        Draw();
        glEnable(GL_POLYGON_OFFSET_FILL);
        glPolygonOffset(0, -16);
        glColor3ub(255, 0, 0);
        Draw();
        EXPECT_EQ(Center(), 0xFF0000u) << "frame " << frame;
        glDisable(GL_POLYGON_OFFSET_FILL);
        glColor3ub(0, 255, 0);
        Draw();
        // The red quad stored a depth nearer than 0.5, so green without the offset must fail
        // against it.
        EXPECT_EQ(Center(), 0xFF0000u) << "frame " << frame;
        glBegin(GL_LINES);
        // The line is nearer than both quads and crosses below the centre. It puts another kind of
        // primitive between the filled polygons of two frames.
        glVertex3f(0, 20, 0.25f);
        glVertex3f(64, 20, 0.25f);
        glEnd();
    }
}

// Depths have fewer bits once stencil values lie beside them.
TEST_P(FragmentState, PolygonOffsetOfOneUnitIsOneStepBesideStencil) {
    glEnable(GL_DEPTH_TEST);
    glPolygonOffset(0, -1);
    for (const bool stencil : {false, true}) {
        (stencil ? glEnable : glDisable)(GL_STENCIL_TEST);
        Clear();
        // The red value also switches the offset: black quads lie at their own depth, red ones are
        // one unit nearer.
        const auto draw = [](float z, GLubyte red, uint32_t expected) {
            (red ? glEnable : glDisable)(GL_POLYGON_OFFSET_FILL);
            glColor3ub(red, 0, 0);
            Draw(z);
            EXPECT_EQ(Center(), expected);
        };
        draw(0.9f, 0, 0);
        // One unit must be enough to pass GL_LESS against the same depth, so it may not be smaller
        // than a step of the buffer.
        draw(0.9f, 255, 0xFF0000);
        // This quad has no offset and is nearer by 2^-17, which would be 128 steps of a 24-bit
        // depth. It must beat the red one, so one unit has to be less than that, and the last red
        // quad must fail behind it.
        draw(0.9f - 0x1p-17f, 0, 0);  // stands before it
        draw(0.9f, 255, 0);
    }
}

TEST_P(FragmentState, PolygonOffsetGivenBeforeTheDepthTest) {
    if (!Newer()) {
        return;  // older chips move everything
    }
    glEnable(GL_POLYGON_OFFSET_FILL);
    glPolygonOffset(0, 16);
    // Draws once with the offset on and the depth test still off, so the offset is first given in
    // a state where it changes nothing.
    Draw();
    Clear();
    glEnable(GL_DEPTH_TEST);
    // Moved back by 16 units, the quad leaves room for the red line at 0.5, which passes GL_LESS.
    // Without the offset the depths would be equal and the line would fail.
    Draw();
    glColor3ub(255, 0, 0);
    glBegin(GL_LINES);
    glVertex3f(8, 32, 0.5f);
    glVertex3f(56, 32, 0.5f);
    glEnd();
    EXPECT_EQ(Center(), 0xFF0000u);
}

// Outlines come to the chip as lines, like those before them; only they are moved.
TEST_P(FragmentState, PolygonOffsetMovesOutlines) {
    if (!Newer()) {
        return;  // older chips move everything
    }
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_LESS);
    Clear();
    glColor3ub(0, 0, 255);
    Draw();
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    glEnable(GL_POLYGON_OFFSET_LINE);
    glPolygonOffset(0, -16);
    glColor3ub(255, 0, 0);
    // Plain lines come before and after the outlines, so the offset has to be switched on and off
    // again between primitives that all reach the chip as lines.
    for (GLenum mode : {GL_LINES, GL_QUADS, GL_TRIANGLES, GL_LINES}) {
        const int low = mode == GL_LINES ? 16 : mode == GL_QUADS ? 32 : 48;
        glBegin(mode);
        // GL_TRIANGLES uses the first three corners and drops the fourth. In all modes the first
        // edge runs along the row low, where the picture is read.
        for (const auto& corner : {std::pair(8, low), {48, low}, {48, low + 8}, {8, low + 8}}) {
            glVertex3f(float(corner.first), float(corner.second), 0.5f);
        }
        glEnd();
    }
    const Picture picture = DrawnPicture();
    // The plain lines have the same depth as the blue quad and fail under GL_LESS. The outlines
    // are 16 units nearer and show red.
    EXPECT_EQ(picture.At(20, 16), 0x0000FFu);
    EXPECT_EQ(picture.At(20, 32), 0xFF0000u);
    EXPECT_EQ(picture.At(20, 48), 0xFF0000u);
}

}  // namespace
