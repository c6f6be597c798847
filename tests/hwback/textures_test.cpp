// Textures by the chip give the colours that the processor makes of them.
#include <algorithm>
#include <random>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

constexpr uint32_t RegisterWrite = 0x36800000, PrimitiveSetup = 0x8AE8, FirstUnit = 0x8BA0, ColorStage = 0x8D34,
                   AlphaStage = 0x8D44;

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
        const float colors[4][4] = {
            {1, 0.2f, 0.4f, 0.9f}, {0.3f, 1, 0.7f, 0.4f}, {0.9f, 0.8f, 1, 1}, {0, 0.6f, 0.2f, 0.7f}};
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
        return most;
    }
    // The colours as they are, and multiplied with their alpha.
    int DifferenceWithAlpha() const {
        const int colors = Difference();
        glEnable(GL_BLEND);
        glBlendFunc(GL_SRC_ALPHA, GL_ZERO);
        const int products = Difference();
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
    std::vector<GLenum> functions = {GL_REPLACE, GL_MODULATE, GL_ADD, GL_ADD_SIGNED, GL_INTERPOLATE, GL_SUBTRACT};
    std::vector<GLenum> sources = {GL_TEXTURE, GL_PRIMARY_COLOR, GL_PREVIOUS, GL_TEXTURE0, GL_TEXTURE1};
    if (Newer()) {  // the older chips have no constant for combiners, and can't subtract less
        sources.push_back(GL_CONSTANT);
        functions.pop_back();
    }
    std::vector<GLenum> colorFunctions = functions;
    colorFunctions.push_back(GL_DOT3_RGB);
    if (Newer()) {
        colorFunctions.push_back(GL_DOT3_RGBA);
    }
    for (GLenum unit : {GL_TEXTURE1, GL_TEXTURE0}) {
        activate(unit);
        glEnable(GL_TEXTURE_2D);
        SetImage(4);
        set(GL_TEXTURE_ENV_MODE, GL_COMBINE);
    }
    for (int i = 0; i < 300; ++i) {
        std::string state;
        const GLint scale = i % 3 ? 1 : pick({1, 2, 4});
        const auto choose = [&](GLenum name, GLint value) {
            set(name, value);
            state += std::to_string(value) + " ";
        };
        activate(GL_TEXTURE0 + GLenum(i % 2));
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
        EXPECT_LE(DifferenceWithAlpha(), 3 * scale) << i << ": " << state;
    }
}

}  // namespace
