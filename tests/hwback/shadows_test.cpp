// Shadows by a depth texture: the chip compares as the processor does.
#include <algorithm>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

constexpr uint32_t RegisterWrite = 0x36800000, PrimitiveSetup = 0x8AE8;
constexpr GLenum Functions[] = {GL_NEVER, GL_LESS, GL_EQUAL, GL_LEQUAL, GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};

class Shadows : public ChipTest {
protected:
    Shadows() {
        glDisable(GL_DITHER);
        glEnable(GL_DEPTH_TEST);
        SeeFromLight();
        glClear(GL_DEPTH_BUFFER_BIT);
        DrawScene();
        glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT16, 0, 0, 128, 128, 0);
        for (const auto& [name, value] : {std::pair{GL_TEXTURE_MIN_FILTER, GL_LINEAR},
                                          {GL_TEXTURE_MAG_FILTER, GL_LINEAR},
                                          {GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE},
                                          {GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE},
                                          {GL_TEXTURE_COMPARE_MODE, GL_COMPARE_R_TO_TEXTURE}}) {
            glTexParameteri(GL_TEXTURE_2D, GLenum(name), value);
        }
        SeeFromAside();
        ProjectTexture();
    }

    static void SeeFromLight() {
        glMatrixMode(GL_PROJECTION);
        glLoadIdentity();
        glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 8);
        glMatrixMode(GL_MODELVIEW);
        glLoadIdentity();
        LookFromLight();
    }
    static void LookFromLight() {
        glTranslatef(0, 0, -5);
        glRotatef(65, 1, 0, 0);
        glRotatef(20, 0, 1, 0);
    }
    static void SeeFromAside() {
        glMatrixMode(GL_PROJECTION);
        glLoadIdentity();
        glFrustum(-0.4, 0.4, -0.4, 0.4, 1, 10);
        glMatrixMode(GL_MODELVIEW);
        glLoadIdentity();
        glTranslatef(0, 0, -5);
        glRotatef(30, 1, 0, 0);
    }
    // From places in the world to those in the light's view.
    static void ProjectTexture() {
        for (int i = 0; i < 4; ++i) {
            constexpr GLenum coordinates[] = {GL_S, GL_T, GL_R, GL_Q};
            float plane[4] = {};
            plane[i] = 1;
            glTexGeni(coordinates[i], GL_TEXTURE_GEN_MODE, GL_EYE_LINEAR);
            glTexGenfv(coordinates[i], GL_EYE_PLANE, plane);
            glEnable(GL_TEXTURE_GEN_S + GLenum(i));
        }
        glMatrixMode(GL_TEXTURE);
        glLoadIdentity();
        glTranslatef(0.5f, 0.5f, 0.499f);
        glScalef(0.5f, 0.5f, 0.5f);
        glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 8);
        LookFromLight();
        glMatrixMode(GL_MODELVIEW);
        glEnable(GL_TEXTURE_2D);
    }

    static void DrawScene() {  // a floor, and two cards above it
        const float cards[][4] = {{0, 0, 1.6f, -0.5f}, {-0.6f, 0.1f, 0.3f, 0.2f}, {0.5f, -0.4f, 0.25f, 0.5f}};
        glBegin(GL_QUADS);
        for (const auto& [x, z, size, height] : cards) {
            glColor3f(1, size, 0.8f);
            glVertex3f(x - size, height, z - size);
            glVertex3f(x - size, height, z + size);
            glVertex3f(x + size, height, z + size);
            glVertex3f(x + size, height, z - size);
        }
        glEnd();
    }
    static Picture Draw() {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        DrawScene();
        return DrawnPicture();
    }
    static int CountOthers(const Picture& a, const Picture& b) {
        int others = 0;
        for (size_t i = 0; i < a.pixels.size(); ++i) {
            others += Distance(a.pixels[i], b.pixels[i]) > 3;
        }
        return others;
    }
    // How many pixels the chip draws unlike the processor; all of them when it leaves the scene to that one.
    static int CountOthers() {
        glFinish();
        Sim::ClearStream();
        const Picture byChip = Draw();
        const std::vector<uint32_t> words = Sim::Stream();
        glDrawBuffer(GL_FRONT_AND_BACK);
        const Picture byProcessor = Draw();
        glDrawBuffer(GL_BACK);
        const bool drawn = std::find(words.begin(), words.end(), RegisterWrite | PrimitiveSetup) != words.end();
        return drawn ? CountOthers(byChip, byProcessor) : 128 * 128;
    }

    TestWindow window{{.client = {0, 0, 128, 128}}};
};
FOR_EACH_CHIP(Shadows);
FOR_OTHER_CHIPS(Shadows);

TEST_P(Shadows, FallWhereTheLightIsHidden) {
    const Picture picture = Draw();
    const int dark = picture.Count(0);
    glDisable(GL_TEXTURE_2D);
    const int shadows = dark - Draw().Count(0);
    EXPECT_GT(shadows, 300);
    EXPECT_LT(shadows, 3000);
}

// By the newer chips.
class ComparedShadows : public Shadows {};
constexpr Chip NewerChips[] = {TransformingChips[2], TransformingChips[3], OtherChips[1]};
FOR_CHIPS(, ComparedShadows, NewerChips);

constexpr int Edges = 8;  // pixels where a texel's depth is almost met

TEST_P(ComparedShadows, AreThoseOfTheProcessor) {
    for (GLenum function : Functions) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, GLint(function));
        for (GLint mode : {GL_LUMINANCE, GL_INTENSITY, GL_ALPHA}) {
            glTexParameteri(GL_TEXTURE_2D, GL_DEPTH_TEXTURE_MODE, mode);
            EXPECT_LE(CountOthers(), Edges) << std::hex << function << " " << mode;
        }
        glEnable(GL_BLEND);
        glBlendFunc(GL_SRC_ALPHA, GL_ZERO);
        EXPECT_LE(CountOthers(), Edges) << std::hex << function;
        glDisable(GL_BLEND);
    }
}

TEST_P(ComparedShadows, FallOnOtherTextures) {
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    const auto setImage = [] {
        const uint32_t texels[] = {0xFF4080C0, 0xFFC08040, 0xFF80C040, 0xFFFFFFFF};
        glBindTexture(GL_TEXTURE_2D, 1);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
        glEnable(GL_TEXTURE_2D);
    };
    activate(GL_TEXTURE1);
    setImage();
    glEnable(GL_TEXTURE_GEN_S);
    EXPECT_LE(CountOthers(), Edges);  // behind the shadow
    activate(GL_TEXTURE0);
    setImage();
    activate(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, 0);
    ProjectTexture();
    EXPECT_LE(CountOthers(), Edges);  // before it
    for (GLint mode : {GL_NONE, GL_COMPARE_R_TO_TEXTURE}) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, mode);
        EXPECT_LE(CountOthers(), Edges) << mode;
    }
    activate(GL_TEXTURE0);
    glDisable(GL_TEXTURE_2D);
    EXPECT_LE(CountOthers(), Edges);  // on nothing else
    glEnable(GL_TEXTURE_2D);
    activate(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, 1);
    EXPECT_LE(CountOthers(), Edges);  // without one
}

// Of which each vertex brings its r, or its r and q.
TEST_P(ComparedShadows, FallOnArrays) {
    glMatrixMode(GL_TEXTURE);
    glLoadIdentity();
    for (GLenum coordinate : {GL_TEXTURE_GEN_S, GL_TEXTURE_GEN_T, GL_TEXTURE_GEN_R, GL_TEXTURE_GEN_Q}) {
        glDisable(coordinate);
    }
    glColor3f(1, 1, 1);
    for (int size : {3, 4, 3}) {
        std::vector<float> places, coordinates;
        for (int i = 0; i < 300; ++i) {
            const float x = float(i * 37 % 101) / 50 - 1, z = float(i * 53 % 89) / 44 - 1, q = 1 + float(i % 3);
            places.insert(places.end(), {x, 0.1f * z, z});
            const float at[] = {x / 2 + 0.5f, z / 2 + 0.5f, 0.8f + 0.1f * x, 1};
            for (int c = 0; c < size; ++c) {
                coordinates.push_back(size == 4 ? at[c] * q : at[c]);
            }
        }
        glVertexPointer(3, GL_FLOAT, 0, places.data());
        glTexCoordPointer(size, GL_FLOAT, 0, coordinates.data());
        glEnableClientState(GL_VERTEX_ARRAY);
        glEnableClientState(GL_TEXTURE_COORD_ARRAY);
        const auto draw = [] {
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            glDrawArrays(GL_TRIANGLES, 0, 300);
            return DrawnPicture();
        };
        const Picture byChip = draw();
        glDrawBuffer(GL_FRONT_AND_BACK);
        const Picture byProcessor = draw();
        glDrawBuffer(GL_BACK);
        EXPECT_LE(CountOthers(byChip, byProcessor), 200) << size;  // edges of 100 triangles
        EXPECT_GT(byChip.Count(0xFFFFFF), 1000);
    }
}

TEST_P(ComparedShadows, ComeBackAfterALoss) {
    EXPECT_LE(CountOthers(), Edges);
    Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Xrgb8888);
    SwapBuffers(window.dc);
    EXPECT_LE(CountOthers(), Edges);
}

// Without memory for what the chip compares them with.
TEST_P(ComparedShadows, FallWithoutTheChip) {
    Sim::Fail("IDirectDraw::CreateSurface", 0, -1);
    const Picture picture = Draw();
    Sim::StopFailing("IDirectDraw::CreateSurface");
    glDrawBuffer(GL_FRONT_AND_BACK);
    EXPECT_TRUE(picture == Draw());
}

TEST_P(ComparedShadows, HaveTheirWords) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
    Draw();
    const uint32_t stages[][4] = {{0x01010160, 0x0F008680, 0x01010180, 0x0D008780},
                                  {0x01010180, 0x0D008780, 0x00100181, 0x0C808080},
                                  {0x00100181, 0x0C808080, 0x00010181, 0x42808680},
                                  {0x00000181, 0x0D40A680, 0x11000181, 0x00C08080},
                                  {0x00002101, 0x0A068080, 0x01002101, 0x0A008080}};  // the environment
    for (uint32_t stage = 0; stage < 5; ++stage) {
        for (uint32_t word = 0; word < 4; ++word) {
            EXPECT_EQ(Sim::Register(0x8DB0 + 8 * stage + 4 * (word % 2) + 0x40 * (word / 2)), stages[stage][word])
                << stage << " " << word;
        }
    }
    EXPECT_EQ(Sim::Register(0x8C08), 0x01100200u);  // the second unit has all depths
}

}  // namespace
