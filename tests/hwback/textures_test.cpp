// Textures by the chip give the colours that the processor makes of them.
#include <algorithm>
#include <functional>
#include <random>

#include "support/chips.h"
#include "support/comparisons.h"

#include <GL/glext.h>

namespace {

constexpr uint32_t RegisterWrite = 0x36800000, PrimitiveSetup = 0x8AE8;

class HwTextures : public ChipTest {
protected:
    HwTextures() {
        glDisable(GL_DITHER);
        for (int unit = 1; unit >= 0; --unit) {
            activate(GL_TEXTURE0 + GLenum(unit));
            glBindTexture(GL_TEXTURE_2D, GLuint(unit + 1));
            SetFilters(GL_NEAREST, GL_NEAREST);
        }
        glEnable(GL_TEXTURE_2D);
    }

    static void SetFilters(GLenum smaller, GLenum larger) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GLint(smaller));
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GLint(larger));
    }

    // Texels of all kinds.
    static void SetImage(int size, GLint format = GL_RGBA8, int level = 0) {
        std::mt19937 random(unsigned(size + level));
        std::vector<uint32_t> texels(size_t(size * size));
        std::generate(texels.begin(), texels.end(), random);
        glTexImage2D(GL_TEXTURE_2D, level, format, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    }

    void DrawQuad(float last = 1) const {
        glClear(GL_COLOR_BUFFER_BIT);
        const float corners[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
        // They change evenly, so that it doesn't matter how the quadrilateral is halved.
        const float colors[4][4] = {
            {1, 0.2f, 0.4f, 0.9f}, {0.3f, 0.9f, 0.7f, 0.4f}, {0.1f, 0.8f, 0.5f, 0.2f}, {0.8f, 0.1f, 0.2f, 0.7f}};
        glBegin(GL_QUADS);
        for (int i = 0; i < 4; ++i) {
            glColor4fv(colors[i]);
            for (GLenum unit : {GL_TEXTURE0, GL_TEXTURE1}) {
                setCoordinates(unit, corners[i][0] * last, corners[i][1] * last);
            }
            glVertex2f(corners[i][0] * 2 - 1, corners[i][1] * 2 - 1);
        }
        glEnd();
    }

    // The most that a channel differs between the chip's picture and the processor's; 1000 when the chip drew nothing.
    int Difference(float last = 1) const {
        glFinish();
        Sim::ClearStream();
        DrawQuad(last);
        const Picture byChip = DrawnPicture();
        const std::vector<uint32_t> words = Sim::Stream();
        const bool drawn = std::count(words.begin(), words.end(), RegisterWrite | PrimitiveSetup) > 0;
        glDrawBuffer(GL_FRONT_AND_BACK);  // which only the processor does
        DrawQuad(last);
        const Picture byProcessor = DrawnPicture();
        glDrawBuffer(GL_BACK);
        int most = drawn ? 0 : 1000;
        for (size_t i = 0; i < byChip.pixels.size(); ++i) {
            most = std::max(most, Distance(byChip.pixels[i], byProcessor.pixels[i]));
        }
        return most;
    }
    // The colours as they are, and multiplied with their alpha.
    int DifferenceWithAlpha(float last = 1) const {
        const int colors = Difference(last);
        glEnable(GL_BLEND);
        glBlendFunc(GL_SRC_ALPHA, GL_ZERO);
        const int products = Difference(last);
        glDisable(GL_BLEND);
        return std::max(colors, products);
    }

    TestWindow window{{.client = {0, 0, 16, 16}}};
    const PFNGLACTIVETEXTUREARBPROC activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    const PFNGLMULTITEXCOORD2FARBPROC setCoordinates =
        ExtensionProc<PFNGLMULTITEXCOORD2FARBPROC>("glMultiTexCoord2fARB");
};
FOR_EACH_CHIP(HwTextures);

constexpr GLint Modes[] = {GL_REPLACE, GL_MODULATE, GL_DECAL, GL_BLEND, GL_ADD};

TEST_P(HwTextures, ColourFragmentsInEveryEnvironment) {
    const float constant[] = {0.2f, 0.9f, 0.5f, 0.7f};
    for (GLenum unit : {GL_TEXTURE1, GL_TEXTURE0}) {
        activate(unit);
        glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, constant);
    }
    for (GLint mode : Modes) {
        for (GLint format : {GL_ALPHA8, GL_LUMINANCE8, GL_LUMINANCE8_ALPHA8, GL_INTENSITY8, GL_RGB8, GL_RGBA8}) {
            SetImage(4, format);
            glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, mode);
            EXPECT_LE(DifferenceWithAlpha(), 2) << std::hex << mode << " " << format;
            activate(GL_TEXTURE1);
            glEnable(GL_TEXTURE_2D);
            for (GLint second : Modes) {
                for (GLint secondFormat : {GL_INTENSITY8, GL_RGB8, GL_RGBA8}) {
                    SetImage(8, secondFormat);
                    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, second);
                    EXPECT_LE(DifferenceWithAlpha(), 3)
                        << std::hex << mode << " " << format << ", then " << second << " " << secondFormat;
                }
            }
            glDisable(GL_TEXTURE_2D);
            activate(GL_TEXTURE0);
        }
    }
}

// Combiners by chance, on one unit or two.
TEST_P(HwTextures, CombineWhateverAProgramAsksFor) {
    std::mt19937 random(1);
    const auto pick = [&](const std::vector<GLenum>& values) { return GLint(values[random() % values.size()]); };
    const auto set = [](GLenum name, GLint value) { glTexEnvi(GL_TEXTURE_ENV, name, value); };
    const std::vector<GLenum> sources = {GL_TEXTURE,  GL_PRIMARY_COLOR, GL_PREVIOUS,
                                         GL_TEXTURE0, GL_TEXTURE1,      GL_CONSTANT};
    std::vector<GLenum> functions = {GL_REPLACE, GL_MODULATE, GL_ADD, GL_ADD_SIGNED, GL_INTERPOLATE};
    if (!Newer()) {
        functions.push_back(GL_SUBTRACT);
    }
    std::vector<GLenum> colorFunctions = functions;
    colorFunctions.push_back(GL_DOT3_RGB);
    if (Newer()) {
        colorFunctions.push_back(GL_DOT3_RGBA);
    }
    const float constant[] = {0.3f, 0.8f, 0.6f, 0.7f};
    for (GLenum unit : {GL_TEXTURE1, GL_TEXTURE0}) {
        activate(unit);
        glEnable(GL_TEXTURE_2D);
        SetImage(4);
        set(GL_TEXTURE_ENV_MODE, GL_COMBINE);
        glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, constant);
    }
    for (int i = 0; i < 300; ++i) {
        std::string state;
        const GLint scale = i % 3 ? 1 : pick({2, 4});
        const auto choose = [&](GLenum name, GLint value) {
            set(name, value);
            state += std::to_string(value) + " ";
        };
        activate(GL_TEXTURE0 + GLenum(i % 2));
        (i % 7 > 1 ? glEnable : glDisable)(GL_TEXTURE_2D);  // others may name its texture all the same
        choose(GL_COMBINE_RGB, pick(colorFunctions));
        choose(GL_COMBINE_ALPHA, pick(functions));
        for (GLenum argument = 0; argument < 3; ++argument) {
            choose(GL_SOURCE0_RGB + argument, pick(sources));
            choose(GL_SOURCE0_ALPHA + argument, pick(sources));
            choose(GL_OPERAND0_RGB + argument,
                   pick({GL_SRC_COLOR, GL_ONE_MINUS_SRC_COLOR, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA}));
            choose(GL_OPERAND0_ALPHA + argument, pick({GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA}));
        }
        choose(GL_RGB_SCALE, scale);
        choose(GL_ALPHA_SCALE, scale);
        EXPECT_LE(DifferenceWithAlpha(), 24) << i << ": " << state;  // the next stage makes more of what one rounds
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// The words themselves, for states that a program of this time is full of.
TEST_P(HwTextures, TellTheChipInItsOwnWords) {
    const auto draw = [this] { DrawQuad(), glFinish(); };
    SetImage(4);
    draw();
    EXPECT_EQ(Sim::Register(0x8BA0) >> 16, 0x7303u);
    EXPECT_EQ(Sim::Register(0x8BA8), Newer() ? 0x01004004u : 0x4004u);
    for (GLenum larger : {GL_LINEAR, GL_NEAREST}) {  // of the bound texture
        SetFilters(GL_NEAREST, larger);
        draw();
        EXPECT_EQ(Sim::Register(0x8BA4) >> 18 & 1, larger == GL_LINEAR);
    }
    for (int level = 0; level <= 8; ++level) {  // each of one colour
        const std::vector<uint32_t> texels(size_t(65536 >> 2 * level), 0xFF101010u * uint32_t(level) + 0x50);
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, 256 >> level, 256 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     texels.data());
    }
    SetFilters(GL_NEAREST_MIPMAP_NEAREST, GL_NEAREST);
    const struct {
        float most;
        uint32_t last;
    } levels[] = {{2.4f, 2}, {1000, 8}, {0, 0}, {1000, 8}};
    for (const auto& level : levels) {
        glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_LOD, level.most);
        EXPECT_LE(Difference(4), 2) << level.most;
        EXPECT_EQ(Sim::Register(0x8BA0) >> 8 & 15, level.last);
    }
    EXPECT_EQ(Sim::Register(0x8BE8) >> 16, 0x1401u);  // a pitch of 1024
    if (Newer()) {
        return;
    }
    const struct {
        GLint format, mode;
        std::vector<uint32_t> words;  // of each stage in use: colours, alpha
    } stages[] = {
        {GL_RGBA8, GL_MODULATE, {0x50560500, 0x50D83000, 0x50570500, 0x50DC3000}},
        {GL_RGB8, GL_REPLACE, {0x60570500, 0x50C43000}},  // two in one
    };
    for (const auto& row : stages) {
        for (GLenum unit : {GL_TEXTURE0, GL_TEXTURE1}) {
            activate(unit);
            glEnable(GL_TEXTURE_2D);
            SetImage(4, row.format);
            glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, unit == GL_TEXTURE0 ? row.mode : GL_MODULATE);
            SetFilters(GL_NEAREST, GL_NEAREST);
        }
        draw();
        EXPECT_EQ(Sim::Register(0x8BA0) & 7, row.words.size() == 2 ? 4u : 1u);
        for (uint32_t i = 0; i < row.words.size(); ++i) {
            EXPECT_EQ(Sim::Register(0x8D34 + i % 2 * 0x10 + i / 2 * 4), row.words[i]);
        }
    }
}

// Whatever the last stage does, the secondary colour comes on top.
TEST_P(HwTextures, GetTheSecondaryColourLast) {
    const uint32_t texel = 0x80FFFFFF;  // half white
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &texel);
    glTexEnvi(GL_TEXTURE_ENV, GL_RGB_SCALE, 2);
    glEnable(GL_COLOR_SUM_EXT);
    ExtensionProc<PFNGLSECONDARYCOLOR3FEXTPROC>("glSecondaryColor3fEXT")(0.2f, 0, 0.1f);
    const struct {
        GLint mode;
        uint32_t expected;  // on a gray of one quarter
    } cases[] = {{GL_MODULATE, 0x734059}, {GL_DECAL, 0xD3A0BA}, {GL_COMBINE, 0xB3809A}};
    for (const auto& c : cases) {
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, c.mode);
        glColor3f(0.25f, 0.25f, 0.25f);
        for (GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {  // by the chip, by the processor
            glDrawBuffer(buffer);
            for (GLenum shading : {GL_SMOOTH, GL_FLAT}) {
                glShadeModel(shading);
                glClear(GL_COLOR_BUFFER_BIT);
                glRecti(-1, -1, 1, 1);
                EXPECT_LE(Distance(DrawnPicture().At(8, 8), c.expected), 2) << c.mode;
            }
        }
    }
}

// Each change by itself, with the same texture on the same unit.
TEST_P(HwTextures, FollowWhateverMovesTheirCoordinates) {
    SetImage(4);
    const float plane[] = {0, 0.5f, 0, 0.3f};
    const std::function<void()> changes[] = {
        [] {},
        [] { glMatrixMode(GL_TEXTURE), glScalef(0.5f, 1, 1); },
        [] { glTranslatef(0.3f, 0, 0); },
        [] { glLoadIdentity(); },
        [] { glEnable(GL_TEXTURE_GEN_S); },
        [&] { glTexGenfv(GL_S, GL_EYE_PLANE, plane); },
        [] { glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR); },
        [] { glDisable(GL_TEXTURE_GEN_S); },
        [] { glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_MIRRORED_REPEAT); },
    };
    Picture former = {};
    for (const auto& change : changes) {
        change();
        DrawQuad(1.7f);
        const Picture changed = DrawnPicture();
        EXPECT_FALSE(changed == former) << &change - changes;
        EXPECT_LE(Difference(1.7f), 2) << &change - changes;
        DrawQuad(1.7f);
        EXPECT_TRUE(changed == DrawnPicture()) << &change - changes;  // everything was looked at meanwhile
        former = changed;
    }
}

// Whose colour has only what texels of the format have.
TEST_P(HwTextures, EndInABorder) {
    const float border[] = {0.3f, 0.6f, 0.8f, 0.4f};
    glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, border);
    for (GLenum axis : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T}) {
        glTexParameteri(GL_TEXTURE_2D, axis, GL_CLAMP_TO_BORDER);
    }
    for (GLint format : {GL_ALPHA8, GL_LUMINANCE8, GL_LUMINANCE8_ALPHA8, GL_INTENSITY8, GL_RGB8, GL_RGBA8}) {
        SetImage(4, format);
        for (GLint mode : {GL_REPLACE, GL_COMBINE}) {
            glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, mode);
            EXPECT_LE(DifferenceWithAlpha(2), 2) << std::hex << format << " " << mode;
        }
    }
}

// The range of levels decides what counts as larger and what as smaller.
TEST_P(HwTextures, AreFilteredAsTheirRangeOfLevelsSays) {
    SetImage(8);
    for (const auto& [smaller, larger] : {std::pair{GL_NEAREST, GL_LINEAR}, {GL_LINEAR, GL_NEAREST}}) {
        SetFilters(GLenum(smaller), GLenum(larger));
        for (const auto& [least, most] : {std::pair{-1000.0f, 1000.0f}, {0.5f, 1000.0f}, {-1000.0f, -1.0f}}) {
            glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MIN_LOD, least);
            glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_LOD, most);
            for (float last : {0.5f, 7.0f}) {
                EXPECT_LE(Difference(last), 3) << std::hex << smaller << " " << least << " " << most << " " << last;
            }
        }
    }
}

TEST_P(HwTextures, BeginAtTheirBaseLevel) {
    for (int level = 0; level <= 5; ++level) {  // each of one colour
        const std::vector<uint32_t> texels(size_t(1024 >> 2 * level), 0xFF202020u * uint32_t(level) + 0x50);
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, 32 >> level, 32 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     texels.data());
    }
    for (GLenum filter : {GL_NEAREST, GL_NEAREST_MIPMAP_NEAREST, GL_NEAREST_MIPMAP_LINEAR}) {
        SetFilters(filter, GL_NEAREST);
        for (GLint base : {0, 2, 1}) {
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, base);
            for (float last : {0.5f, 1.0f, 2.0f, 8.0f}) {
                EXPECT_LE(Difference(last), 2) << std::hex << filter << " " << base << " " << last;
            }
        }
    }
    const Picture former = DrawnPicture();
    for (float bias : {1.0f, -1.0f}) {  // from another level on
        glTexEnvf(GL_TEXTURE_FILTER_CONTROL, GL_TEXTURE_LOD_BIAS, bias);
        EXPECT_LE(Difference(2), 2) << bias;
        EXPECT_FALSE(DrawnPicture() == former);
    }
}

// What the chip has no words for, and back.
TEST_P(HwTextures, LeaveTheRestToTheProcessor) {
    const int byProcessor = 1000;
    SetImage(4);
    EXPECT_LE(Difference(), 2);
    const std::vector<uint8_t> texels(6 * 6 * 4, 0x70);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 6, 6, 1, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    EXPECT_EQ(Difference(), byProcessor);  // a border
    SetImage(4);
    EXPECT_LE(Difference(), 2);
    const std::vector<uint32_t> slices(512, 0xFF8040C0);
    ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D")(GL_TEXTURE_3D, 0, GL_RGBA8, 1, 1, 512, 0, GL_RGBA,
                                                       GL_UNSIGNED_BYTE, slices.data());
    glTexParameteri(GL_TEXTURE_3D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_3D);
    EXPECT_EQ(Difference(), byProcessor);  // too many
    glDisable(GL_TEXTURE_3D);
    EXPECT_LE(Difference(), 2);
    Sim::Fail("IDirectDraw::CreateSurface", 0, -1);
    SetImage(8);
    EXPECT_EQ(Difference(), byProcessor);
    EXPECT_NE(Sim::DebugOutput().find("VynGL : Not enough Video Merory for Texture\n"), std::string::npos);
    Sim::StopFailing("IDirectDraw::CreateSurface");
    glEnable(GL_ALPHA_TEST);  // the next validation looks again
    EXPECT_LE(Difference(), 2);
}

// Some applications get the chip even for what it draws wrongly, but not for textures that it can't read.
TEST_P(HwTextures, HaveThreeDimensionsForEveryApplication) {
    const TestWindow generic({.client = {0, 0, 16, 16}, .className = "VglGenericClass"});
    const std::vector<uint32_t> texels(64, 0xFF00FF00);
    ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D")(GL_TEXTURE_3D, 0, GL_RGBA8, 4, 4, 4, 0, GL_RGBA,
                                                       GL_UNSIGNED_BYTE, texels.data());
    glTexParameteri(GL_TEXTURE_3D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_3D);
    glRectf(-1, -1, 1, 1);
    EXPECT_EQ(ReadPixel(8, 8) & 0xFFFFFF, 0x00FF00u);
}

TEST_P(HwTextures, LeaveSomeCombinersToTheProcessor) {
    const int byProcessor = 1000;
    for (GLenum unit : {GL_TEXTURE1, GL_TEXTURE0}) {
        activate(unit);
        SetImage(4);
        glEnable(GL_TEXTURE_2D);
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_COMBINE);
        glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE1_RGB, GL_CONSTANT);
    }
    const float constant[] = {0.3f, 0.8f, 0.6f, 0.7f};
    EXPECT_LE(Difference(), 2);
    glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, constant);  // other than the second unit's
    EXPECT_EQ(Difference() == byProcessor, !Newer());
    glTexEnvi(GL_TEXTURE_ENV, GL_SOURCE1_RGB, GL_PREVIOUS);
    for (const auto& [function, byOlder, byNewer] :
         {std::tuple{GL_DOT3_RGBA, false, true}, {GL_SUBTRACT, true, false}, {GL_MODULATE, true, true}}) {
        glTexEnvi(GL_TEXTURE_ENV, GL_COMBINE_RGB, function);
        EXPECT_EQ(Difference() != byProcessor, Newer() ? byNewer : byOlder) << std::hex << function;
    }
}

TEST_P(HwTextures, ShowDepthsAndCompareThem) {
    const uint16_t depths[] = {0, 0x8000, 0xC000, 0xFFFF};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT16, 4, 1, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, depths);
    for (GLint mode : {GL_LUMINANCE, GL_INTENSITY, GL_ALPHA}) {
        glTexParameteri(GL_TEXTURE_2D, GL_DEPTH_TEXTURE_MODE, mode);
        const int difference = Difference();
        EXPECT_TRUE(difference <= 2 || (mode != GL_LUMINANCE && difference == 1000)) << mode << ": " << difference;
    }
    glTexParameteri(GL_TEXTURE_2D, GL_DEPTH_TEXTURE_MODE, GL_LUMINANCE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_R_TO_TEXTURE);
    for (const auto& [layout, r, depth] : {std::tuple{GL_DEPTH_COMPONENT16, 0.5f, 0x8000},
                                           {GL_DEPTH_COMPONENT16, 1.37f, 0xFFFF},  // which is held to 0 and 1
                                           {GL_DEPTH_COMPONENT16, -0.3f, 0},
                                           {GL_DEPTH_COMPONENT24, 1, 0xFFFF},
                                           {GL_DEPTH_COMPONENT32, 1, 0xFFFF}}) {
        glTexImage2D(GL_TEXTURE_2D, 0, layout, 4, 1, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, depths);
        for (GLenum function = GL_NEVER; function <= GL_ALWAYS; ++function) {
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, GLint(function));
            glColor3f(1, 1, 1);
            glBegin(GL_QUADS);
            for (const auto& corner : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
                glTexCoord3f(float(corner.first), 0, r);
                glVertex2i(corner.first * 2 - 1, corner.second * 2 - 1);
            }
            glEnd();
            const Picture picture = DrawnPicture();
            for (int i = 0; i < 4; ++i) {
                EXPECT_EQ(picture.At(i * 4 + 2, 8) != 0, Passes(function, depth, depths[i]))
                    << std::hex << layout << " " << function << " " << r << " " << i;
            }
        }
    }
}

// Beside state that the chip and the driver share out in ways of their own.
class TexturesAmongOthers : public HwTextures {
protected:
    // Draws by the chip or by the processor, as it comes, and by the processor.
    void ExpectSamePicture() const {
        DrawQuad();
        const Picture picture = DrawnPicture();
        glDrawBuffer(GL_FRONT_AND_BACK);
        DrawQuad();
        const Picture byProcessor = DrawnPicture();
        glDrawBuffer(GL_BACK);
        for (size_t i = 0; i < picture.pixels.size(); ++i) {
            ASSERT_LE(Distance(picture.pixels[i], byProcessor.pixels[i]), 3) << i;
        }
    }
};
constexpr Chip Transformed = {"Transformed", 11, 0x40, false};
INSTANTIATE_TEST_SUITE_P(, TexturesAmongOthers,
                         testing::Values(Transformed, TransformingChips[0], TransformingChips[2]),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(TexturesAmongOthers, TwoAreStippled) {
    for (GLenum unit : {GL_TEXTURE1, GL_TEXTURE0}) {
        activate(unit);
        SetImage(8, GL_RGB8);
        glEnable(GL_TEXTURE_2D);
    }
    GLubyte pattern[128];
    for (int i = 0; i < 128; ++i) {
        pattern[i] = GLubyte(i * 5 + 1);
    }
    glPolygonStipple(pattern);
    for (int i = 0; i < 2; ++i) {
        glEnable(GL_POLYGON_STIPPLE);
        ExpectSamePicture();
        EXPECT_GT(DrawnPicture().Count(0), 16);
        glDisable(GL_POLYGON_STIPPLE);
        EXPECT_LE(Difference(), 3);  // by the chip again
    }
}

TEST_P(TexturesAmongOthers, LieBehindOutlines) {
    SetImage(8);
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_LEQUAL);
    glPolygonOffset(1, 1);
    const auto draw = [] {
        glBegin(GL_TRIANGLES);
        for (const auto& [x, y] : {std::pair{-0.9375f, -0.9375f}, {0.8125f, -0.9375f}, {-0.9375f, 0.8125f}}) {
            glTexCoord2f(x, y);
            glVertex3f(x, y, 0.5f * x + 0.3f * y);
        }
        glEnd();
    };
    for (int frame = 0; frame < 3; ++frame) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glEnable(GL_POLYGON_OFFSET_FILL);
        glEnable(GL_TEXTURE_2D);
        draw();
        glDisable(GL_POLYGON_OFFSET_FILL);
        glDisable(GL_TEXTURE_2D);
        glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
        draw();
        glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
        const Picture picture = DrawnPicture();
        for (int i = 1; i < 14; ++i) {
            EXPECT_EQ(picture.At(i, 0), 0xFFFFFFu) << frame << " " << i;
            EXPECT_EQ(picture.At(0, i), 0xFFFFFFu) << frame << " " << i;
        }
        EXPECT_NE(picture.At(4, 4), 0xFFFFFFu);
    }
}

// How vertices with texture coordinates lie in the stream.
class TexturedVertices : public testing::Test {
protected:
    // Units with images of a target each, and a triangle with them.
    static void Draw(int units, GLenum target) {
        const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
        const auto setVolume = ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D");
        const std::vector<uint32_t> texels(4 * 4 * 2, 0xFF8040C0);
        for (int unit = 0; unit < units; ++unit) {
            activate(GL_TEXTURE0 + GLenum(unit));
            if (target == GL_TEXTURE_3D) {
                setVolume(target, 0, GL_RGBA8, 4, 4, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
            } else {
                glTexImage2D(target, 0, GL_RGBA8, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
            }
            glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
            glEnable(target);
        }
        glBegin(GL_TRIANGLES);
        for (int i = 0; i < 3; ++i) {
            glVertex2i(i & 1, i >> 1);
        }
        glEnd();
        glFinish();
    }
    static void ExpectWords(uint32_t count, std::initializer_list<std::pair<uint32_t, uint32_t>> registers) {
        EXPECT_EQ(Sim::Register(0x8AE0) >> 20 & 63, count);
        for (const auto& [address, value] : registers) {
            EXPECT_EQ(Sim::Register(address), value) << std::hex << address;
        }
    }
};

TEST_F(TexturedVertices, BringThreeCoordinatesForAVolume) {
    UseChip(TransformingChips[2]);
    const TestWindow window;
    Draw(1, GL_TEXTURE_3D);
    ExpectWords(7, {{0x8ADC, 0x40400000}, {0x8AA8, 0x40}, {0x8AB0, 0x00986210}});
}

TEST_F(TexturedVertices, HaveRoomForFourUnitsWhenTheDriverTransforms) {
    UseChip(TransformingChips[2]);
    Sim::SetDriverValue("GL_Disable_TnL", 1);
    {
        const TestWindow window;
        Draw(4, GL_TEXTURE_2D);
        ExpectWords(13, {{0x8AA8, 0x1E00}, {0x8AB0, 0xC9863210}, {0x8AB4, 0x5410D}});
    }
    const TestWindow window({.className = "Other"});
    glEnable(GL_COLOR_SUM_EXT);
    Draw(4, GL_TEXTURE_3D);
    ExpectWords(18, {{0x8AB8, 0x65}});
}

// For some games one texture's coordinates always have a q. With several the older chips would leave them to the
// processor.
TEST_F(TexturedVertices, GoToTheChipForEveryApplication) {
    UseChip(TransformingChips[0]);
    const TestWindow window({.className = "Descent 3"});
    Draw(2, GL_TEXTURE_2D);
    ExpectWords(8, {{0x8AB0, 0xBA986210}});
}

// The older chips have one q for all, in place of 1 / w.
TEST_F(TexturedVertices, AreDividedByQ) {
    UseChip(TransformingChips[0]);
    const TestWindow window;
    const float place[] = {0, 0}, coordinates[] = {1, 0.5f, 0, 2};
    glVertexPointer(2, GL_FLOAT, 0, place);
    glTexCoordPointer(4, GL_FLOAT, 0, coordinates);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_TEXTURE_COORD_ARRAY);
    Draw(1, GL_TEXTURE_2D);
    Sim::ClearStream();
    glDrawArrays(GL_POINTS, 0, 1);
    glFinish();
    const std::vector<uint32_t> stream = Sim::Stream();
    const uint32_t expected[] = {0x40000000, 0xFFFFFFFF, 0x3F000000, 0x3E800000};  // q / w, colour, s, t
    EXPECT_NE(std::search(stream.begin(), stream.end(), std::begin(expected), std::end(expected)), stream.end());
}

}  // namespace
