// Vertices that the driver transforms by generated code look as those that it transforms without.
#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

// One way to make the driver transform vertices. The flag generated says whether a context should
// hold memory for generated code, which GoesWithItsContext checks.
struct Kernel {
    const char* name;
    int chip;
    uint32_t queueFlags;
    DWORD function;  // 0: what the chip has by default
    bool generated;
};
// The order counts: the comparison of random pictures takes entry 0 as the generated kernel and
// entry 1 as the portable one.
constexpr Kernel Kernels[] = {
    {"Generated", 17, 0x80, 0, true},
    {"Portable", 17, 0x80, 1, false},
    {"GeneratedOnDemand", 19, 0x80, 2, true},
    {"GeneratedInPlaceOfTheChip", 16, 0x80, 2, true},
    {"PortableOnOlderChips", 18, 0x40, 0, false},
};

// Unloads the driver before it changes the chip and the values, so that the next window starts
// with them. Call it while no window is open.
void Use(const Kernel& kernel) {
    Sim::UnloadDriver();
    Sim::SetChip(kernel.chip, kernel.queueFlags);
    Sim::SetDriverValue("TnLFunc", kernel.function);
    Sim::SetDriverValue("GL_Disable_TnL", 1);
}

// With 64 pixels a side, one pixel is 1/32 in clip space, and pixel (32, 32) touches the center.
constexpr WindowOptions Small = {.client = {0, 0, 64, 64}};
constexpr GLenum BothSides = GL_FRONT_AND_BACK;

// The array is a temporary. Its data() holds until the end of the call that it is passed to, and
// no longer.
template <class... Values> std::array<float, sizeof...(Values)> Vec(Values... values) {
    return {float(values)...};
}

class TransformKernels : public testing::TestWithParam<Kernel> {
protected:
    // Runs before the body of each test, and so before the test opens its window.
    TransformKernels() { Use(GetParam()); }
};
INSTANTIATE_TEST_SUITE_P(, TransformKernels, testing::ValuesIn(Kernels),
                         [](const auto& info) { return std::string(info.param.name); });

// The actual value is evaluated once more for the message when the check fails, so a call that
// draws then draws again.
#define EXPECT_COLOR(actual, expected) \
    EXPECT_LE(Distance(actual, expected), 1) << std::hex << (actual) << " is not " << (expected)

// ---- Lighting ------------------------------------------------------------------------------------------------------

uint32_t ColorOfRect() {
    // The rectangle fills the whole view under identity matrices, so the pixel in the middle shows
    // its color whatever was drawn before.
    glClear(GL_COLOR_BUFFER_BIT);
    glRectf(-1, -1, 1, 1);
    return DrawnPicture().At(32, 32);
}

// The expected colors follow from GL's defaults. Ambient light gives 0.2 * 0.2 = 0.04 and the
// diffuse light 0.8, together 0.84 * 255 = 214, or 0xD6. Full ambient light makes 0.2 + 0.8 = 1.
// With a red material, red is clamped to 1, and green and blue keep 0.04, or 0x0A.
TEST_P(TransformKernels, LightTheFirstPrimitiveWithItsState) {
    const struct {
        void (*set)();
        uint32_t color;
    } rows[] = {
        {[] {}, 0xD6D6D6},
        {[] { glLightModelfv(GL_LIGHT_MODEL_AMBIENT, Vec(1, 1, 1, 1).data()); }, 0xFFFFFF},
        {[] { glMaterialfv(GL_FRONT, GL_DIFFUSE, Vec(1, 0, 0, 1).data()); }, 0xFF0A0A},
    };
    for (const auto& row : rows) {
        // Each row has a window of its own, so that its first rectangle is the first primitive of
        // a context.
        TestWindow window(Small);
        glEnable(GL_LIGHTING);
        glEnable(GL_LIGHT0);
        row.set();
        EXPECT_COLOR(ColorOfRect(), row.color);
        // The second rectangle follows without a change of state and has to look the same.
        EXPECT_COLOR(ColorOfRect(), row.color);
    }
}

// The colours of three points.
std::array<uint32_t, 3> ColorsOfPoints() {
    // The points lie 10 pixels apart at pixel centers: for i = 1, 10.5 / 32 is pixel 42. The last
    // color, a dark gray, remains current when the function returns.
    constexpr float colors[3][3] = {{1, 0, 0}, {0, 1, 0}, {0.25f, 0.25f, 0.25f}};
    glClear(GL_COLOR_BUFFER_BIT);
    glBegin(GL_POINTS);
    for (int i = 0; i < 3; ++i) {
        glColor3fv(colors[i]);
        glVertex2f((float(i) * 10 + 0.5f) / 32, 0.5f / 32);
    }
    glEnd();
    const Picture picture = DrawnPicture();
    return {picture.At(32, 32), picture.At(42, 32), picture.At(52, 32)};
}

TEST_P(TransformKernels, GiveMaterialsTheColorsOfVertices) {
    TestWindow window(Small);
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, Vec(1, 1, 1, 1).data());
    glMaterialfv(GL_FRONT, GL_EMISSION, Vec(0, 0, 0.25f, 1).data());
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    // The normal points away from the light, which removes the diffuse part. Only the ambient
    // light times the vertex color and the emission remain.
    glNormal3f(0, 0, -1);
    glEnable(GL_COLOR_MATERIAL);
    // The emission adds 0.25 to blue: red becomes 0xFF0040, and the gray 0.25 becomes 0x40, 0x40
    // and, with the sum of 0.5, 0x80.
    constexpr uint32_t tracked[3] = {0xFF0040, 0x00FF40, 0x404080};
    for (int i = 0; i < 3; ++i) {
        EXPECT_COLOR(ColorsOfPoints()[size_t(i)], tracked[i]);
    }
    // The material keeps the color that it followed last, the gray of the third point, and ignores
    // the colors of the points from now on.
    glDisable(GL_COLOR_MATERIAL);
    for (uint32_t color : ColorsOfPoints()) {
        EXPECT_COLOR(color, 0x404080u);
    }
}

// Blending multiplies the color by its alpha, so the picture shows the alpha. An alpha of 1.01 is
// 257 in steps of 1/255, and without clamping the low eight bits would be 1, nearly black.
TEST_P(TransformKernels, ClampTheAlphaOfColorsThatMaterialsFollow) {
    TestWindow window(Small);
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    glEnable(GL_COLOR_MATERIAL);
    glEnable(GL_BLEND);
    glBlendFunc(GL_SRC_ALPHA, GL_ZERO);
    const float colors[4][4] = {{1, 1, 1, 1.01f}, {1, 1, 1, 1.01f}, {1, 1, 1, 1.01f}, {1, 1, 1, 1.01f}};
    const float places[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    glColorPointer(4, GL_FLOAT, 0, colors);
    glVertexPointer(2, GL_FLOAT, 0, places);
    glEnableClientState(GL_COLOR_ARRAY);
    glEnableClientState(GL_VERTEX_ARRAY);
    glDrawArrays(GL_QUADS, 0, 4);
    EXPECT_COLOR(DrawnPicture().At(32, 32), 0xFFFFFFu);
}

// ---- Fog and texture coordinates -----------------------------------------------------------------------------------

TEST_P(TransformKernels, FogByTheDistanceFromTheEye) {
    TestWindow window(Small);
    glEnable(GL_FOG);
    glFogi(GL_FOG_MODE, GL_LINEAR);
    glFogfv(GL_FOG_COLOR, Vec(1, 1, 1, 1).data());
    glTranslatef(0, 0, -0.5f);
    glColor3f(0, 0, 0);
    EXPECT_COLOR(ColorOfRect(), 0x7F7F7Fu);
    glTranslatef(0, 0, 0.25f);
    EXPECT_COLOR(ColorOfRect(), 0x404040u);
}

// Texel (i, j) of 8 x 8 is red 32 i, green 32 j.
void UseMap() {
    uint8_t texels[8][8][3] = {};
    for (int j = 0; j < 8; ++j) {
        for (int i = 0; i < 8; ++i) {
            texels[j][i][0] = uint8_t(32 * i);
            texels[j][i][1] = uint8_t(32 * j);
        }
    }
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, 8, 8, 0, GL_RGB, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glEnable(GL_TEXTURE_2D);
}

// No texture coordinate array is on, so the four corners share the current or generated
// coordinates and the whole quad shows one texel.
uint32_t ColorOfArray() {
    const float places[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    glClear(GL_COLOR_BUFFER_BIT);
    glVertexPointer(2, GL_FLOAT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    glDrawArrays(GL_QUADS, 0, 4);
    return DrawnPicture().At(32, 32);
}

TEST_P(TransformKernels, TransformTheCurrentTextureCoordinates) {
    TestWindow window(Small);
    UseMap();
    glMatrixMode(GL_TEXTURE);
    glTranslatef(0.25f, 0, 0);
    glMatrixMode(GL_MODELVIEW);
    glTexCoord2f(0.5625f, 0.5625f);
    EXPECT_COLOR(ColorOfArray(), 0xC08000u);
    // Turns the quad onto itself. It changes the model view matrix only, so the coordinates have
    // to stay as they were.
    glRotatef(90, 0, 0, 1);
    EXPECT_COLOR(ColorOfArray(), 0xC08000u);
    glTexCoord2f(0.0625f, 0.0625f);
    EXPECT_COLOR(ColorOfArray(), 0x400000u);
}

TEST_P(TransformKernels, StopGeneratingACoordinate) {
    TestWindow window(Small);
    UseMap();
    // Only the factor for w is set, and w is 1, so the generated coordinate is 0.8125 at every
    // corner, texel 6.
    const auto plane = Vec(0, 0, 0, 0.8125f);
    for (GLenum coordinate : {GL_S, GL_T}) {
        glTexGeni(coordinate, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR);
        glTexGenfv(coordinate, GL_OBJECT_PLANE, plane.data());
    }
    glEnable(GL_TEXTURE_GEN_S);
    glEnable(GL_TEXTURE_GEN_T);
    EXPECT_COLOR(ColorOfArray(), 0xC0C000u);
    // From here t comes from the current coordinates again, 0.3125 or texel 2, while s is still
    // generated and ignores the 0.
    glDisable(GL_TEXTURE_GEN_T);
    glTexCoord2f(0, 0.3125f);
    EXPECT_COLOR(ColorOfArray(), 0xC04000u);
}

// ---- Passes --------------------------------------------------------------------------------------------------------

// A bent sheet of 1,000 triangles that reaches out of the picture, in strips of one length or one by one.
void DrawSheet(int perBatch) {
    // A corner depends on its whole numbers alone, so neighbors that share it pass exactly the
    // same floats. u and v run from -1.25 to 1.25.
    const auto corner = [](int x, int y) {
        const float u = float(x) / 10 - 1.25f, v = float(y) / 8 - 1.25f;
        glTexCoord2f(u, v);
        glNormal3f(u, v, 1);
        glVertex3f(2 * u, 2 * v, std::sin(3 * u) * 0.5f + v);
    };
    int count = 0;
    glBegin(GL_TRIANGLES);
    for (int y = 0; y < 20; ++y) {
        for (int x = 0; x < 25; ++x) {
            for (const auto& [dx, dy] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 1}}) {
                corner(x + dx, y + dy);
            }
            // Counts squares, not triangles: with 7, a batch has 42 vertices, and the last one has
            // the 3 squares that remain of 500. A batch that ends with the last square leaves an
            // empty pair of glBegin and glEnd.
            if (++count % perBatch == 0) {
                glEnd();
                glBegin(GL_TRIANGLES);
            }
        }
    }
    glEnd();
}

// Draws the sheet with lighting, fog and texture, then again in one color where the depth is
// equal. The second pass reaches each pixel only if both passes find the same positions to the
// last bit, however the state and the batches differ.
TEST_P(TransformKernels, PlaceVerticesAlikeInEveryPass) {
    TestWindow window(Small);
    glMatrixMode(GL_PROJECTION);
    glFrustum(-1, 1, -1, 1, 1.5, 10);
    glMatrixMode(GL_MODELVIEW);
    glTranslatef(0.1f, 0, -3);
    glRotatef(20, 1, 2, 3);
    // The sheet lies wholly on the visible side: 100 outweighs the other terms by far. The plane
    // cuts nothing off but still has to be computed.
    const double everything[] = {0.1, 0.2, 0.3, 100};
    glClipPlane(GL_CLIP_PLANE3, everything);
    glClearColor(0, 0, 1, 1);
    for (int perBatch : {500, 1, 7}) {
        for (bool planes : {false, true}) {
            glDepthFunc(GL_LESS);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            for (GLenum feature : {GL_DEPTH_TEST, GL_LIGHTING, GL_LIGHT0, GL_NORMALIZE, GL_FOG}) {
                glEnable(feature);
            }
            UseMap();
            DrawSheet(500);
            // The texels have no blue and the default fog is black, so pure blue is left only
            // where the sheet doesn't reach.
            const int background = DrawnPicture().Count(0xFF);
            for (GLenum feature : {GL_LIGHTING, GL_NORMALIZE, GL_FOG, GL_TEXTURE_2D}) {
                glDisable(feature);
            }
            // The first pass still has the plane as the previous round left it. From the second
            // round on, the two passes of a round therefore differ in it.
            planes ? glEnable(GL_CLIP_PLANE3) : glDisable(GL_CLIP_PLANE3);
            glDepthFunc(GL_EQUAL);
            glColor3f(1, 0, 1);
            DrawSheet(perBatch);
            // Makes sure that the sheet covers about half of the picture, as the equality below
            // would also hold for an empty one.
            EXPECT_GT(64 * 64 - background, 2000);
            EXPECT_EQ(DrawnPicture().Count(0xFF00FF), 64 * 64 - background) << perBatch << ' ' << planes;
        }
    }
}

// What can't be seen leaves the rest of the picture alone, and harms nobody.
TEST_P(TransformKernels, TakePlacesThatAreNoNumbers) {
    constexpr float infinity = std::numeric_limits<float>::infinity(), none = std::numeric_limits<float>::quiet_NaN(),
                    numbers[] = {none, infinity, -infinity, 3e38f, -3e38f, 1e-40f, 0, 0.5f, -0.5f, 1};
    TestWindow window(Small);
    std::minstd_rand random(1);
    const double plane[] = {1, 0, 0, 0.5};
    glClipPlane(GL_CLIP_PLANE0, plane);
    for (int round = 0; round < 400; ++round) {
        (round & 1 ? glEnable : glDisable)(GL_CLIP_PLANE0);
        (round & 2 ? glEnable : glDisable)(GL_LIGHTING);
        // The remainders 0 to 9 are the ten primitives from GL_POINTS to GL_POLYGON.
        glBegin(GLenum(round) % 10);
        for (int i = 0; i < 9; ++i) {
            const auto number = [&] { return numbers[random() % std::size(numbers)]; };
            // x and y are drawn beforehand, so each GL call below draws only one number and the
            // sequence doesn't depend on the order in which arguments are evaluated.
            const float x = number(), y = number();
            glNormal3f(number(), y, x);
            glVertex3f(x, y, number());
        }
        glEnd();
    }
    glDisable(GL_CLIP_PLANE0);
    glDisable(GL_LIGHTING);
    // The rectangle is drawn in the default white. It shows that the driver still draws properly
    // after all those vertices.
    EXPECT_COLOR(ColorOfRect(), 0xFFFFFFu);
}

// ---- Any state -----------------------------------------------------------------------------------------------------

class Painter {
public:
    explicit Painter(unsigned seed) : random(seed) {}

    Picture Draw() {
        TestWindow window(Small);
        MakeImage();
        glMatrixMode(GL_PROJECTION);
        glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 30);
        glMatrixMode(GL_MODELVIEW);
        glTranslatef(0, 0, -3);
        glEnable(GL_LIGHT0);
        glClearColor(0.2f, 0.2f, 0.2f, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        // Changes add up: each primitive is drawn under everything that the steps before it have
        // set.
        for (int i = 0; i < 12; ++i) {
            ChangeSomething();
            DrawSomething();
        }
        return DrawnPicture();
    }

private:
    int Below(int count) { return int(random() % unsigned(count)); }
    float Number(float low = -1, float high = 1) { return low + (high - low) * float(Below(1001)) / 1000; }
    std::array<float, 4> Numbers(float low = 0, float high = 1) {
        // Separate variables fix the order of the draws.
        const float x = Number(low, high), y = Number(low, high), z = Number(low, high);
        return {x, y, z, Number(low, high)};
    }
    void Switch(GLenum capability) { (Below(2) ? glEnable : glDisable)(capability); }

    static void MakeImage() {  // smooth, so that rounding shows little
        std::vector<uint8_t> texels;
        for (int i = 0; i < 32 * 32; ++i) {
            // The factor is a 32nd of a full turn, so the image repeats without a seam. Values of
            // 128 plus or minus 90 stay within a byte.
            const float x = float(i % 32) * 0.19634954f, y = float(i / 32) * 0.19634954f;
            texels.insert(texels.end(), {uint8_t(128 + 90 * std::sin(x)), uint8_t(128 + 90 * std::cos(y)), 200});
        }
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, 32, 32, 0, GL_RGB, GL_UNSIGNED_BYTE, texels.data());
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    }

    void ChangeLight() {
        const GLenum light = GL_LIGHT0 + GLenum(Below(3)), colors[] = {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR};
        Switch(light);
        glLightfv(light, colors[Below(3)], Numbers().data());
        auto position = Numbers(-3, 3);
        // 0 for a directional light, 1 or 2 for one at a place. The position goes through whatever
        // model view matrix the steps before have left.
        position[3] = float(Below(3));
        glLightfv(light, GL_POSITION, position.data());
        glLightf(light, GL_SPOT_CUTOFF, Below(2) ? 180 : 60);
        glLightf(light, GL_LINEAR_ATTENUATION, float(Below(2)));
    }
    void ChangeMaterial() {
        const GLenum colors[] = {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION},
                     faces[] = {GL_FRONT, GL_BACK, GL_FRONT_AND_BACK};
        glMaterialfv(faces[Below(3)], colors[Below(4)], Numbers(0, 0.6f).data());
        glMaterialf(faces[Below(3)], GL_SHININESS, float(Below(4) * 5));
    }
    void ChangeTracking() {
        const GLenum modes[] = {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION, GL_AMBIENT_AND_DIFFUSE},
                     faces[] = {GL_FRONT, GL_BACK, GL_FRONT_AND_BACK};
        Switch(GL_COLOR_MATERIAL);
        glColorMaterial(faces[Below(3)], modes[Below(5)]);
    }
    void ChangeModelView() {
        // Starts from the identity, so that turns don't add up and the scene stays about 3 in
        // front of the eye.
        glLoadIdentity();
        glTranslatef(0, 0, -3);
        glRotatef(Number(0, 360), Number(), Number(), 1);
        if (Below(3) == 0) {  // with a perspective of its own
            // GL reads matrices by columns, so the two random numbers are in the bottom row and
            // add parts of x and z to w. For places within 2 of the origin, w stays at or above 1
            // - 0.4 - 0.4 = 0.2.
            const float matrix[16] = {1, 0, 0, Number(0, 0.2f), 0, 1, 0, 0, 0, 0, 1, Number(0, 0.2f), 0, 0, 0, 1};
            glMultMatrixf(matrix);
        }
    }
    void ChangeTexture() {
        const GLenum modes[] = {GL_OBJECT_LINEAR, GL_EYE_LINEAR, GL_SPHERE_MAP}, coordinate = GLenum(Below(2));
        Switch(GL_TEXTURE_2D);
        Switch(GL_TEXTURE_GEN_S + coordinate);
        glTexGeni(GL_S + coordinate, GL_TEXTURE_GEN_MODE, GLint(modes[Below(3)]));
        glMatrixMode(GL_TEXTURE);
        glLoadIdentity();
        glTranslatef(Number(), 0, 0);
        // The other changes expect the model view matrix to be the current one.
        glMatrixMode(GL_MODELVIEW);
    }
    void ChangeFog() {
        const GLenum modes[] = {GL_LINEAR, GL_EXP, GL_EXP2};
        Switch(GL_FOG);
        glFogi(GL_FOG_MODE, GLint(modes[Below(3)]));
        glFogf(GL_FOG_DENSITY, Number(0, 0.5f));
        glFogf(GL_FOG_END, Number(3, 6));
    }
    void ChangePlane() {
        const GLenum plane = GL_CLIP_PLANE0 + GLenum(Below(3));
        // The constant 0.5 keeps the origin on the visible side, so a plane rarely hides
        // everything.
        const double equation[] = {Number(), Number(), 0, 0.5};
        Switch(plane);
        glClipPlane(plane, equation);
    }
    void ChangeSomething() {
        switch (Below(14)) {
            case 0: return ChangeLight();
            case 1: return ChangeMaterial();
            case 2: return ChangeTracking();
            case 3: return ChangeModelView();
            case 4: return ChangeTexture();
            case 5: return ChangeFog();
            case 6: return ChangePlane();
            case 7: return Switch(GL_LIGHTING);
            case 8: return Switch(GL_NORMALIZE);
            case 9: return glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, Below(2));
            case 10: return glLightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, Below(2));
            case 11: return glLightModelfv(GL_LIGHT_MODEL_AMBIENT, Numbers(0, 0.5f).data());
            case 12: return glShadeModel(Below(2) ? GL_FLAT : GL_SMOOTH);
            // The remaining value, 13. GL_SEPARATE_SPECULAR_COLOR follows directly after
            // GL_SINGLE_COLOR.
            default: return glLightModeli(GL_LIGHT_MODEL_COLOR_CONTROL, GL_SINGLE_COLOR + Below(2));
        }
    }

    // The arrays use this layout directly, with the size of a corner as their stride.
    struct Corner {
        std::array<float, 4> color, normal, coords, place;
    };
    // Draws 3 to 12 corners in any primitive, by single calls or, in one of three cases, by
    // arrays. The number need not suit the primitive; GL ignores vertices that are left over.
    void DrawSomething() {
        const auto mode = GLenum(Below(GL_POLYGON + 1));
        std::vector<Corner> corners(size_t(3 + Below(10)));
        for (Corner& corner : corners) {
            corner = {Numbers(), Numbers(-1, 1), Numbers(-1, 1), Numbers(-2, 2)};
        }
        const bool byArrays = Below(3) == 0, withNormals = Below(2), changes = Below(6) == 0;
        if (!byArrays) {
            glBegin(mode);
            for (const Corner& corner : corners) {
                if (changes) {
                    // GL allows glMaterial between glBegin and glEnd, so vertices of one primitive
                    // can have different materials.
                    ChangeMaterial();
                }
                glColor4fv(corner.color.data());
                if (withNormals) {
                    glNormal3fv(corner.normal.data());
                }
                glTexCoord2fv(corner.coords.data());
                glVertex3fv(corner.place.data());
            }
            return glEnd();
        }
        const auto use = [&](GLenum array, bool on) { (on ? glEnableClientState : glDisableClientState)(array); };
        // The pointers lead into the corners of this call, so they are set anew before each
        // glDrawArrays.
        glColorPointer(4, GL_FLOAT, sizeof(Corner), corners[0].color.data());
        glNormalPointer(GL_FLOAT, sizeof(Corner), corners[0].normal.data());
        glVertexPointer(3, GL_FLOAT, sizeof(Corner), corners[0].place.data());
        use(GL_VERTEX_ARRAY, true);
        // Arrays stay enabled between calls, so one that is not wanted has to be turned off.
        // Without it the current value serves for all corners.
        use(GL_COLOR_ARRAY, !changes);
        use(GL_NORMAL_ARRAY, withNormals);
        glDrawArrays(mode, 0, GLsizei(corners.size()));
        glColor4fv(corners[0].color.data());  // arrays leave the current values open
        glNormal3fv(corners[0].normal.data());
    }

    std::mt19937 random;
};

// Draws all portable pictures first, because changing the kernel unloads the driver. Rounding may
// differ between the kernels, so a pixel counts only when its distance exceeds 4.
TEST(GeneratedTransform, DrawsWhatPortableCodeDraws) {
    constexpr unsigned pictures = 60;
    std::vector<Picture> expected;
    Use(Kernels[1]);
    for (unsigned seed = 0; seed < pictures; ++seed) {
        expected.push_back(Painter(seed).Draw());
    }
    Use(Kernels[0]);
    for (unsigned seed = 0; seed < pictures; ++seed) {
        const Picture picture = Painter(seed).Draw();
        int different = 0;
        for (size_t i = 0; i < picture.pixels.size(); ++i) {
            different += Distance(picture.pixels[i], expected[seed].pixels[i]) > 4;
        }
        EXPECT_EQ(different, 0) << "seed " << seed;
    }
}

// ---- Memory --------------------------------------------------------------------------------------------------------

TEST(GeneratedTransform, IsNotNeeded) {
    // Lets each of the two functions fail in turn. The lit color has to be the usual one, so the
    // driver must manage without generated code.
    for (const char* function : {"VirtualAlloc", "VirtualProtect"}) {
        Use(Kernels[0]);
        Sim::Fail(function, 0, -1);
        TestWindow window(Small);
        glEnable(GL_LIGHTING);
        glEnable(GL_LIGHT0);
        EXPECT_COLOR(ColorOfRect(), 0xD6D6D6u);
        // Shows that the driver did call the failing function; otherwise the test would prove
        // nothing.
        EXPECT_GT(Sim::CallCount(function), 0);
        // Nothing may be left over, not even a block that was allocated before VirtualProtect
        // failed.
        EXPECT_EQ(Sim::Open().virtualBlocks, 0);
        Sim::StopFailing(function);
    }
}

TEST(GeneratedTransform, GoesWithItsContext) {
    for (const Kernel& kernel : Kernels) {
        Use(kernel);
        // Counted while no window is open, as the measure for both checks below.
        const int before = Sim::Open().virtualBlocks;
        for (int i = 0; i < 100; ++i) {
            TestWindow window(Small);
            // While the context lives, there are more blocks exactly for the kernels that generate
            // code.
            EXPECT_EQ(Sim::Open().virtualBlocks > before, kernel.generated) << kernel.name;
        }
        // After 100 contexts the count is back where it began, so a block lost by even one of them
        // would show.
        EXPECT_EQ(Sim::Open().virtualBlocks, before) << kernel.name;
    }
}

}  // namespace
