// Lights, materials and matrices on the chip.
#include <cmath>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

// Draws a lit quad for one state after another and compares the middle pixel of the window with a
// colour worked out from the OpenGL lighting equation. The fixture opens the window and switches
// on light 0, its helpers set lights, materials and the scene's ambient light, and ColorOfQuad
// clears, draws and reads back. State adds up within a test, so the order of the calls counts.
// Further tests compare the drawn colours with the raster colour, points and wide lines with their
// vertices, and the chip's viewport registers with the size of a window.
class Lighting : public ChipTest {
protected:
    // The window is a member, so it exists before the body makes its first OpenGL calls. Its
    // client area is 64 by 64 pixels (164 - 100 and 114 - 50), which is why ColorOfQuad reads
    // pixel (32, 32).
    Lighting() : window({.client = {100, 50, 164, 114}}) {
        glEnable(GL_LIGHTING);
        glEnable(GL_LIGHT0);
    }
    // A w of 1 makes a position a place, a w of 0 a direction; of a spot direction only the first
    // three values are read. Both go through the modelview matrix that is current at the call, so
    // a later glRotatef or glScalef doesn't move the light.
    static void SetLight(GLenum name, float r, float g, float b, float w = 1) {
        const float values[] = {r, g, b, w};
        glLightfv(GL_LIGHT0, name, values);
    }
    static void SetMaterial(GLenum face, GLenum name, float r, float g, float b) {
        const float values[] = {r, g, b, 1};
        glMaterialfv(face, name, values);
    }
    // OpenGL starts with 0.2 here, which a material's default ambient of 0.2 turns into 0.04 of
    // extra light. Tests set 0 to be rid of it.
    static void SetSceneAmbient(float value) {
        const float values[] = {value, value, value, 1};
        glLightModelfv(GL_LIGHT_MODEL_AMBIENT, values);
    }
    // Lights the whole view; the centre shows the colour of a vertex, for all four are alike.
    static uint32_t ColorOfQuad(bool counterClockwise = true) {
        glClear(GL_COLOR_BUFFER_BIT);
        // glRectf goes along x first, so swapping the two x values turns the quad the other way
        // round without moving it.
        counterClockwise ? glRectf(-0.9f, -0.9f, 0.9f, 0.9f) : glRectf(0.9f, -0.9f, -0.9f, 0.9f);
        return DrawnPicture().At(32, 32);
    }
    // Rounds to a byte and repeats it in red, green and blue: 0.5 gives 128, or 0x808080. The
    // value has to stay within 0 and 1, for a larger one would carry into the next channel.
    static constexpr uint32_t Gray(double value) { return uint32_t(value * 255 + 0.5) * 0x10101; }

    TestWindow window;
};
FOR_EACH_CHIP(Lighting);
FOR_OTHER_CHIPS(Lighting);

#define EXPECT_COLOR(actual, expected) EXPECT_PRED_FORMAT2(IsNear, actual, expected)
testing::AssertionResult IsNear(const char* text, const char*, uint32_t actual, uint32_t expected) {
    // Chips and driver may round differently, so a small distance still counts as the same colour.
    if (Distance(actual, expected) <= 2) {
        return testing::AssertionSuccess();
    }
    char message[64];
    snprintf(message, sizeof message, " is %06X, not %06X", actual, expected);
    return testing::AssertionFailure() << text << message;
}

TEST_P(Lighting, Defaults) {
    // The ambient part is 0.2 * 0.2 = 0.04 and the diffuse one 0.8, as light and normal both point
    // along z. 0.84 * 255 is 214, or 0xD6.
    EXPECT_COLOR(ColorOfQuad(), 0xD6D6D6);
}

TEST_P(Lighting, KindsOfLights) {
    SetSceneAmbient(0);
    SetLight(GL_POSITION, 0, 0, 1, 0);
    SetMaterial(GL_FRONT, GL_DIFFUSE, 0.5f, 0.5f, 0.5f);
    EXPECT_COLOR(ColorOfQuad(), Gray(0.5));
    // In a cone that is as wide everywhere.
    SetLight(GL_SPOT_DIRECTION, 0, 3, -4);
    // The spot direction has the length 5, so its cosine with the light's direction is 4 / 5 =
    // 0.8, an angle of 36.9 degrees. That is inside a cutoff of 40 and outside the 30 tried below;
    // the exponent of 2 makes the factor 0.8 * 0.8.
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 40);
    glLightf(GL_LIGHT0, GL_SPOT_EXPONENT, 2);
    EXPECT_COLOR(ColorOfQuad(), Gray(0.5 * 0.8 * 0.8));
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 30);
    EXPECT_COLOR(ColorOfQuad(), 0);
    // 180 switches the cone off, but the exponent of 2 stays and counts again once a cutoff is set
    // below.
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 180);
    // Near the surface, and weaker with the distance: each corner gets less.
    SetLight(GL_POSITION, 0, 0, 1, 1);
    glLightf(GL_LIGHT0, GL_LINEAR_ATTENUATION, 1);
    // The light is 1 above the middle and each corner 0.9 away in x and y, so the distance is
    // 1.619. The cosine is 1 / distance and the attenuation 1 / (1 + distance), which leaves about
    // 0.118 of light.
    const double distance = std::sqrt(0.81 * 2 + 1), near = 0.5 / distance / (1 + distance);
    EXPECT_COLOR(ColorOfQuad(), Gray(near));
    SetLight(GL_POSITION, 0, 0, 2, 2);  // the same place
    EXPECT_COLOR(ColorOfQuad(), Gray(near));
    // Dividing by this w would put the light beyond what a float can hold, and the linear
    // attenuation would then leave nothing. The full 0.5 shows that neither happens.
    SetLight(GL_POSITION, 0, 0, 20, 1e-40f);  // in effect a direction
    EXPECT_COLOR(ColorOfQuad(), Gray(0.5));
    float place[4];
    // Treating the light as a direction must not change the w that a program reads back.
    glGetLightfv(GL_LIGHT0, GL_POSITION, place);
    EXPECT_EQ(place[3], 1e-40f);
    SetLight(GL_SPOT_DIRECTION, 0, 0, -1);
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 30);
    EXPECT_COLOR(ColorOfQuad(), Gray(0.5));
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 180);
    SetLight(GL_POSITION, 0, 0, 1, 1);
    // A cone that leaves the corners out, and one that takes them in.
    SetLight(GL_SPOT_DIRECTION, 0, 0, -1);
    // The corners are seen from the light at a cosine of 1 / 1.619, or 51.8 degrees. The middle of
    // the quad is inside a cone of 45 degrees, yet it stays black because only the vertices are
    // lit.
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 45);
    EXPECT_COLOR(ColorOfQuad(), 0);
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 60);
    // The exponent is still 2, so the cosine 1 / distance counts twice more.
    EXPECT_COLOR(ColorOfQuad(), Gray(near / distance / distance));
}

TEST_P(Lighting, SeveralLightsAndSwitchingThem) {
    SetSceneAmbient(0);
    const float red[] = {1, 0, 0, 1}, blue[] = {0, 0, 1, 1}, toViewer[] = {0, 0, 1, 0};
    for (GLenum light : {GL_LIGHT0, GL_LIGHT3, GL_LIGHT7}) {
        glLightfv(light, GL_POSITION, toViewer);
        // Lights other than light 0 start with a black diffuse colour and would add nothing
        // without this.
        glLightfv(light, GL_DIFFUSE, light == GL_LIGHT3 ? red : blue);
        glEnable(light);
    }
    // Each light gives 0.8 of its colour, 0xCC. The two blue ones add up to 1.6, which is cut to
    // 0xFF.
    EXPECT_COLOR(ColorOfQuad(), 0xCC00FF);
    glDisable(GL_LIGHT0);
    EXPECT_COLOR(ColorOfQuad(), 0xCC00CC);
    glDisable(GL_LIGHT7);
    EXPECT_COLOR(ColorOfQuad(), 0xCC0000);
    glDisable(GL_LIGHT3);
    EXPECT_COLOR(ColorOfQuad(), 0);
}

TEST_P(Lighting, NormalsFollowTheMatrix) {
    SetSceneAmbient(0);
    SetMaterial(GL_FRONT, GL_DIFFUSE, 1, 1, 1);
    EXPECT_COLOR(ColorOfQuad(), Gray(1));
    // Turns the normal 60 degrees away from the light, whose direction stays put: the cosine is
    // 0.5.
    glRotatef(60, 0, 1, 0);
    EXPECT_COLOR(ColorOfQuad(), Gray(0.5));
    glLoadIdentity();
    // Normals go through the inverse of the matrix, so a scale of 2 along z halves them, and the
    // light with them, until GL_NORMALIZE restores their length.
    glScalef(1, 1, 2);
    EXPECT_COLOR(ColorOfQuad(), Gray(0.5));
    glEnable(GL_NORMALIZE);
    EXPECT_COLOR(ColorOfQuad(), Gray(1));
    glDisable(GL_NORMALIZE);
    glLoadIdentity();
    glScalef(2, 2, 2);
    EXPECT_COLOR(ColorOfQuad(), Gray(0.5));
    // Rescaling undoes only a scale that is the same along all axes, hence the 2, 2, 2 here in
    // place of the 1, 1, 2 above.
    glEnable(GL_RESCALE_NORMAL_EXT);
    EXPECT_COLOR(ColorOfQuad(), Gray(1));
}

// A model that is made smaller has longer normals: its highlights are brighter, and larger.
TEST_P(Lighting, HighlightsOfLongNormals) {
    SetSceneAmbient(0);
    SetMaterial(GL_FRONT, GL_DIFFUSE, 0, 0, 0);
    SetMaterial(GL_FRONT, GL_SPECULAR, 0.1f, 0.1f, 0.1f);
    SetLight(GL_POSITION, 0.75f, 0, 1, 0);  // the half vector's cosine is 0.9487
    // Comes after the light has been set, so that only the normal changes: it gets the length 1 /
    // 0.8 = 1.25.
    glScalef(1, 1, 0.8f);
    for (const float shininess : {5.0f, 10.0f}) {
        glMaterialf(GL_FRONT, GL_SHININESS, shininess);
        // The cosine with the half vector becomes 0.9487 / 0.8 = 1.186, and powers of it grow:
        // with 5 the result is 0.235, with 10 it is 0.55. Cutting the cosine to 1 would give 0.1
        // for both.
        EXPECT_COLOR(ColorOfQuad(), Gray(0.1 * std::pow(std::sqrt(0.9) / 0.8, shininess)));
    }
    // None for a material that has none, however long they are.
    SetMaterial(GL_FRONT, GL_SPECULAR, 0, 0, 0);
    SetMaterial(GL_FRONT, GL_DIFFUSE, 0.002f, 0, 0);
    SetLight(GL_POSITION, 0, 0, 1, 0);
    glMaterialf(GL_FRONT, GL_SHININESS, 100);
    // The two scales make 0.8 * 0.0125 = 0.01, so the normal is 100 long and the diffuse red 0.002
    // * 100 = 0.2, or 0x33. The highlight's factor would be 100 to the power of 100, more than a
    // float holds, and that times a black specular colour must still be nothing.
    glScalef(1, 1, 0.0125f);
    EXPECT_COLOR(ColorOfQuad(), 0x330000);
}

TEST_P(Lighting, BothSides) {
    SetSceneAmbient(0);
    SetMaterial(GL_FRONT, GL_EMISSION, 1, 0, 0);
    SetMaterial(GL_BACK, GL_EMISSION, 0, 1, 0);
    // Only the emission is left, so the colour tells which material was taken.
    glDisable(GL_LIGHT0);
    EXPECT_COLOR(ColorOfQuad(true), 0xFF0000);
    EXPECT_COLOR(ColorOfQuad(false), 0xFF0000);
    glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1);
    // Returns to the first order at the end, so that a change is seen in both directions.
    for (GLenum front : {GL_CCW, GL_CW, GL_CCW}) {
        glFrontFace(front);
        EXPECT_COLOR(ColorOfQuad(front == GL_CCW), 0xFF0000);
        EXPECT_COLOR(ColorOfQuad(front == GL_CW), 0x00FF00);
        // Lines have only a front, and leave the sides of the polygons after them alone.
        glBegin(GL_LINES);
        // This is 1.6 pixels above the lower edge, in row 1, while the quad begins at 3.2.
        glVertex2f(-1, -0.95f);
        glVertex2f(1, -0.95f);
        glEnd();
        EXPECT_COLOR(DrawnPicture().At(40, 1), 0xFF0000);
    }
    // Changing the back alone has to reach the chip too, with no other state touched in between.
    SetMaterial(GL_BACK, GL_EMISSION, 0, 0, 1);
    EXPECT_COLOR(ColorOfQuad(false), 0x0000FF);
}

TEST_P(Lighting, ColorMaterial) {
    SetSceneAmbient(1);
    SetLight(GL_POSITION, 0, 0, 1, 0);
    SetLight(GL_AMBIENT, 0, 0, 0);
    SetLight(GL_SPECULAR, 1, 1, 1);
    const struct {
        GLenum mode;
        uint32_t color;
    } rows[] = {
        // Of the current colour (1, 0.5, 0) and a material that is ambient (0, 0, 0.2), diffuse (0, 0, 0.4)
        {GL_AMBIENT, 0xFF8066},
        {GL_DIFFUSE, 0xFF8033},
        {GL_SPECULAR, 0xFF8099},
        {GL_EMISSION, 0xFF8099},
        {GL_AMBIENT_AND_DIFFUSE, 0xFFFF00},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.mode);
        // While a material follows the colour, glMaterialfv doesn't change it, so the following
        // has to stop before the values are set anew.
        glDisable(GL_COLOR_MATERIAL);
        SetMaterial(GL_FRONT, GL_AMBIENT, 0, 0, 0.2f);
        SetMaterial(GL_FRONT, GL_DIFFUSE, 0, 0, 0.4f);
        SetMaterial(GL_FRONT, GL_SPECULAR, 0, 0, 0);
        SetMaterial(GL_FRONT, GL_EMISSION, 0, 0, 0);
        // Scene ambient 1 * 0.2 and diffuse 0.4 make 0.6 of blue, 0x99.
        EXPECT_COLOR(ColorOfQuad(), 0x000099);
        // Mode and colour come before the switch, because enabling copies the current colour into
        // the chosen material at once. With the mode of the row before, it would overwrite the
        // wrong one.
        glColorMaterial(GL_FRONT, row.mode);
        glColor3f(1, 0.5f, 0);
        glEnable(GL_COLOR_MATERIAL);
        EXPECT_COLOR(ColorOfQuad(), row.color);
        // The colour of every vertex counts.
        glBegin(GL_QUADS);
        glColor3f(0, 0, 0);
        glVertex2f(-0.9f, -0.9f);
        glVertex2f(0, -0.9f);
        glColor3f(1, 0.5f, 0);
        glVertex2f(0, 0.9f);
        glVertex2f(-0.9f, 0.9f);
        glEnd();
        const Picture picture = DrawnPicture();
        // The colour rises from black at the bottom to full red at the top, so row 59 has about
        // 249 of red and row 4 about 6.
        EXPECT_GT(picture.At(16, 59) >> 16, 240u);
        EXPECT_LT(picture.At(16, 4) >> 16, 15u);
    }
}

TEST_P(Lighting, ColorMaterialOfTheBackLeavesTheFrontAlone) {
    SetSceneAmbient(0);
    SetMaterial(GL_FRONT, GL_DIFFUSE, 0, 0, 1);
    glColorMaterial(GL_BACK, GL_DIFFUSE);
    glEnable(GL_COLOR_MATERIAL);
    glColor3f(1, 0, 0);
    EXPECT_COLOR(ColorOfQuad(), 0x0000FF);
}

TEST_P(Lighting, MaterialsKeepTheLastColorThatTheyFollowed) {
    SetSceneAmbient(0);
    glColorMaterial(GL_FRONT, GL_DIFFUSE);
    glEnable(GL_COLOR_MATERIAL);
    glColor3f(1, 0, 0);
    EXPECT_COLOR(ColorOfQuad(), 0xFF0000);
    // No vertex is drawn here, yet the material has to take on the green.
    glBegin(GL_TRIANGLES);
    glColor3f(0, 1, 0);
    glEnd();
    glDisable(GL_COLOR_MATERIAL);
    EXPECT_COLOR(ColorOfQuad(), 0x00FF00);
}

TEST_P(Lighting, SeparateSpecularColor) {
    SetSceneAmbient(0);
    SetMaterial(GL_FRONT, GL_DIFFUSE, 0.2f, 0, 0);
    SetMaterial(GL_FRONT, GL_SPECULAR, 0, 0.6f, 0);
    glMaterialf(GL_FRONT, GL_SHININESS, 10);
    EXPECT_COLOR(ColorOfQuad(), 0x339900);
    // Without a texture the separate sum gives what the single colour gave: 0.2 of red and 0.6 of
    // green.
    glLightModeli(GL_LIGHT_MODEL_COLOR_CONTROL_EXT, GL_SEPARATE_SPECULAR_COLOR_EXT);
    EXPECT_COLOR(ColorOfQuad(), 0x339900);
}

TEST_P(Lighting, ComesBackWithItsAttributes) {
    const uint32_t lit = ColorOfQuad();
    glPushAttrib(GL_LIGHTING_BIT);
    glDisable(GL_LIGHTING);
    // The current colour isn't among the pushed attributes. That doesn't matter, as lit vertices
    // ignore it while GL_COLOR_MATERIAL is off.
    glColor3f(0, 0, 1);
    EXPECT_EQ(ColorOfQuad(), 0x0000FFu);
    glPopAttrib();
    EXPECT_EQ(ColorOfQuad(), lit);
}

// The driver lights the raster position by itself.
TEST_P(Lighting, RasterPositionsAreLitAlike) {
    const auto expectSame = [](const char* what) {
        SCOPED_TRACE(what);
        const uint32_t drawn = ColorOfQuad();
        float color[4];
        // The same place as one corner of the quad, so both should be lit alike.
        glRasterPos2f(0.9f, 0.9f);
        glGetFloatv(GL_CURRENT_RASTER_COLOR, color);
        const auto byte = [&](int i) { return uint32_t(std::lround(color[i] * 255)); };
        EXPECT_COLOR(byte(0) << 16 | byte(1) << 8 | byte(2), drawn);
    };
    expectSame("defaults");
    SetMaterial(GL_FRONT, GL_DIFFUSE, 0.4f, 0.2f, 0.1f);
    SetMaterial(GL_FRONT, GL_SPECULAR, 0.1f, 0.5f, 0.2f);
    SetMaterial(GL_FRONT, GL_EMISSION, 0, 0, 0.1f);
    for (float shininess : {0.0f, 1.0f, 5.5f, 30.0f, 128.0f}) {
        glMaterialf(GL_FRONT, GL_SHININESS, shininess);
        expectSame("shininess");
    }
    SetLight(GL_POSITION, 0.6f, 0, -0.8f, 0);
    // The light strikes this normal, but the half vector points away from it. With a shininess of
    // 0 that asks for zero to the power of zero, on which both ways have to agree.
    glNormal3f(0.1f, 0, -0.995f);
    glMaterialf(GL_FRONT, GL_SHININESS, 0);
    expectSame("from behind");
    glNormal3f(0, 0, 1);
    SetLight(GL_POSITION, 0, 0, 4, 2);
    glMaterialf(GL_FRONT, GL_SHININESS, 8);
    glLightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, 1);
    expectSame("a near light and viewer");
    glLightf(GL_LIGHT0, GL_QUADRATIC_ATTENUATION, 0.2f);
    glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, 50);
    glLightf(GL_LIGHT0, GL_SPOT_EXPONENT, 3);
    expectSame("a cone");
    for (int i = 0; i < 40; ++i) {  // more than are kept at hand
        glMaterialf(GL_FRONT, GL_SHININESS, float(i) * 3 + 0.5f);
        glRasterPos2f(0, 0);
    }
    glEnable(GL_COLOR_MATERIAL);
    glColor3f(0.2f, 0.6f, 0.3f);
    expectSame("material of the colour");
    glDisable(GL_LIGHTING);
    expectSame("no light");
}

// As on the pole of a sphere around the viewer of a parallel view.
TEST_P(Lighting, NothingShinesBetweenLightAndViewer) {
    SetSceneAmbient(0);
    SetMaterial(GL_FRONT, GL_DIFFUSE, 0.5f, 0, 0);
    SetMaterial(GL_FRONT, GL_SPECULAR, 0, 1, 0);
    glMaterialf(GL_FRONT, GL_SHININESS, 10);
    glLightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, 1);
    // The viewer at the origin is seen along -z and the light along +z, so the two directions
    // cancel and the half vector is zero. Scaling it to length 1 would divide by zero; the green
    // must stay 0 while the diffuse red is 0.5.
    glRasterPos3f(0, 0, 0.7f);
    float color[4];
    glGetFloatv(GL_CURRENT_RASTER_COLOR, color);
    EXPECT_NEAR(color[0], 0.5, 0.01);
    EXPECT_NEAR(color[1], 0, 0.01);
}

// What surrounds a vertex has its colour, though the corners lie elsewhere under the light.
TEST_P(Lighting, GivesLargePointsAndWideLinesTheColorsOfTheirVertices) {
    const struct {
        const char* name;
        float height, cutoff;
        int size;
    } rows[] = {{"at the edge of a spot", 1, 20, 3}, {"near a light", 0.1f, 180, 13}};
    const auto draw = [](GLenum mode, int size) {
        glPointSize(float(size));
        glLineWidth(float(size));
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(mode);
        // The centre of pixel (32, 43), 11.51 pixels from the middle. A spot of 20 degrees at
        // height 1 reaches 11.65 pixels, so the vertex is just inside, while the next row up is
        // outside.
        glVertex2f(0.5f / 32, 11.5f / 32);
        glVertex2f(20.5f / 32, 11.5f / 32);
        glEnd();
        return DrawnPicture();
    };
    SetSceneAmbient(0);
    SetLight(GL_SPOT_DIRECTION, 0, 0, -1);
    for (const auto& row : rows) {
        SetLight(GL_POSITION, 0, 0, row.height);
        glLightf(GL_LIGHT0, GL_SPOT_CUTOFF, row.cutoff);
        for (GLenum mode : {GL_POINTS, GL_LINES}) {
            SCOPED_TRACE(row.name + std::string(mode == GL_POINTS ? ", points" : ", lines"));
            const uint32_t color = draw(mode, 1).At(32, 43);
            // Makes sure that the vertex is lit at all, or black would be compared with black.
            EXPECT_GT(color, 0x202020u);
            const Picture picture = draw(mode, row.size);
            for (int i = -row.size / 2; i <= row.size / 2; ++i) {
                EXPECT_COLOR(picture.At(32, 43 + i), color);
            }
        }
    }
}

class ViewportRegisters : public ChipTest {};
FOR_EACH_CHIP(ViewportRegisters);

TEST_P(ViewportRegisters, HaveItsSizeAndPlace) {
    const TestWindow window({.client = {0, 0, 800, 600}});
    glRectf(0, 0, 1, 1);
    glFlush();
    const auto word = [](uint32_t address) {
        // Reads the register's bits as a float without converting them.
        const uint32_t bits = Sim::Register(address);
        float value;
        memcpy(&value, &bits, 4);
        return value;
    };
    if (Newer()) {
        // The newer chips take half the width and height, the others the whole; the height is
        // negative in both.
        EXPECT_EQ(word(0x9408), 400);
        EXPECT_EQ(word(0x940C), 786831.5f);
        EXPECT_EQ(word(0x9410), -300);
    } else {
        EXPECT_EQ(word(0x9408), 800);
        EXPECT_EQ(word(0x940C), -0.5f);
        EXPECT_EQ(word(0x9410), -600);
        EXPECT_EQ(Sim::Register(0x9414), 0x4415DFF8u);
    }
}

}  // namespace
