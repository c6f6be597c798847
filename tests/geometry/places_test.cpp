// Places with all four coordinates: the same shapes by every call, and on every machine.
#include <GL/glext.h>

#include <algorithm>
#include <functional>

#include "support/chips.h"

namespace {

constexpr int Size = 64;

// The arrays read these structs directly, with sizeof(Corner) as the stride.
struct Corner {
    float texCoord[2];
    float place[4];
};

struct Shape {
    const char* name;
    Corner corners[4];
    // The shape starts at the middle of the window, where one unit is 32 pixels. A corner of (1,
    // 0, 0, 2) lies at 1 / 2 and so gives a width of 16. A w of 0 means a direction without end,
    // which fills up to the border.
    int width, height;  // of the white pixels from the middle of the window on
};

// With an eye that sees x and y from -w to w.
constexpr Shape Shapes[] = {
    {"a quarter of the plane",
     {{{0, 0}, {0, 0, 0, 1}}, {{0, 0}, {1, 0, 0, 0}}, {{0, 0}, {1, 1, 0, 0}}, {{0, 0}, {0, 1, 0, 0}}},
     32,
     32},
    {"multiples of places",
     {{{0, 0}, {0, 0, 0, 3}}, {{0, 0}, {1, 0, 0, 2}}, {{0, 0}, {0.25f, 0.25f, 0, 0.5f}}, {{0, 0}, {0, 0.5f, 0, 1}}},
     16,
     16},
    // The image is white up to its middle, which lies at 3 / 4 of a side that ends three times as far away.
    {"a floor that the program projects",
     {{{0, 0}, {0, 0, 0, 1}}, {{0, 0}, {1, 0, 0, 1}}, {{0, 1}, {3, 3, 0, 3}}, {{0, 1}, {0, 3, 0, 3}}},
     32,
     24},
    {"a corner behind the eye",
     {{{0, 0}, {0, 0, 0, 1}}, {{0, 0}, {2, 0, 0, -1}}, {{0, 0}, {2, 1, 0, 0}}, {{0, 0}, {0, 1, 0, 1}}},
     32,
     32},
};

// The roads by arrays ignore their argument: the test has already pointed the arrays at the same
// corners.
const struct {
    const char* name;
    std::function<void(const Corner*)> draw;
} Roads[] = {
    {"glVertex4fv",
     [](const Corner* corners) {
         glBegin(GL_QUADS);
         for (int i = 0; i < 4; ++i) {
             glTexCoord2fv(corners[i].texCoord);
             glVertex4fv(corners[i].place);
         }
         glEnd();
     }},
    {"attribute 0",
     [](const Corner* corners) {
         const auto vertex = ExtensionProc<PFNGLVERTEXATTRIB4FVARBPROC>("glVertexAttrib4fvARB");
         glBegin(GL_QUADS);
         for (int i = 0; i < 4; ++i) {
             glTexCoord2fv(corners[i].texCoord);
             // Attribute 0 is the place, so setting it finishes a vertex as glVertex does. The
             // texture coordinate must come before it.
             vertex(0, corners[i].place);
         }
         glEnd();
     }},
    {"glDrawArrays", [](const Corner*) { glDrawArrays(GL_QUADS, 0, 4); }},
    {"glDrawElements",
     [](const Corner*) {
         // The two triangles share the diagonal from 1 to 3 and together cover the quadrilateral.
         const GLubyte triangles[] = {0, 1, 3, 1, 2, 3};
         glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_BYTE, triangles);
     }},
    {"glArrayElement",
     [](const Corner*) {
         glBegin(GL_QUADS);
         for (int i = 0; i < 4; ++i) {
             glArrayElement(i);
         }
         glEnd();
     }},
    {"a list",
     [](const Corner* corners) {
         // glNewList replaces the list 1 of the round before. The list takes its calls from the
         // first entry of this table, so glVertex4fv has to stay at the front; with this entry
         // there, it would call itself without end.
         glNewList(1, GL_COMPILE);
         Roads[0].draw(corners);
         glEndList();
         glCallList(1);
     }},
};

void MakeHalfWhiteImage() {
    // One texel wide and two high: white below t = 0.5, red above. For the floor, t = 0.5 has y =
    // 1.5 and w = 2, so white ends at 0.75 of 32 pixels, which is 24. Without regard to w it would
    // end at 16.
    const uint32_t texels[] = {0xFFFFFFFF, 0xFF0000FF};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    // Nearest texels keep the border between white and red sharp, and no mipmaps are needed.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D);
}

TEST(Places, KeepTheirFourCoordinatesOnEveryRoad) {
    for (const Machine& machine : Machines) {
        // Declared before the window, so it is also destroyed after it.
        const MachineInUse use(machine);
        const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
        MakeHalfWhiteImage();
        glEnableClientState(GL_VERTEX_ARRAY);
        glEnableClientState(GL_TEXTURE_COORD_ARRAY);
        for (const Shape& shape : Shapes) {
            // Set anew for each shape; the roads by arrays then draw whatever the pointers name.
            glVertexPointer(4, GL_FLOAT, sizeof(Corner), shape.corners[0].place);
            glTexCoordPointer(2, GL_FLOAT, sizeof(Corner), shape.corners[0].texCoord);
            for (const auto& road : Roads) {
                SCOPED_TRACE(testing::Message() << machine.chip.name << ", " << shape.name << ", " << road.name);
                // Each road draws into the same window, so white pixels of the road before would
                // be counted too.
                glClear(GL_COLOR_BUFFER_BIT);
                road.draw(shape.corners);
                static uint32_t pixels[Size][Size];
                glReadPixels(0, 0, Size, Size, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
                // The count and the two opposite corners together pin down the rectangle. Rows
                // start at the bottom: for the floor the last corner is row 31 + 24 = 55 and
                // column 63.
                EXPECT_EQ(std::count(pixels[0], pixels[Size], 0xFFFFFFFF), shape.width * shape.height);
                EXPECT_EQ(pixels[32][32], 0xFFFFFFFF);
                EXPECT_EQ(pixels[31 + shape.height][31 + shape.width], 0xFFFFFFFF);
            }
        }
    }
}

// A program that projects by itself: fog is as thick as it is for the same place with a w of 1.
TEST(Places, AreAsFarAwayWhateverTheirW) {
    for (const Machine& machine : Machines) {
        const MachineInUse use(machine);
        const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
        glFogi(GL_FOG_MODE, GL_LINEAR);
        glEnable(GL_FOG);
        for (float w : {1.0f, 0.25f, 2.0f}) {
            glBegin(GL_QUADS);
            for (int i = 0; i < 4; ++i) {
                // Divided by w, the corners are always those of the window at a z of 0.5. The fog
                // runs from 0 to 1 by default, so white becomes half black. If z weren't divided,
                // a w of 2 would give black.
                glVertex4f(i == 1 || i == 2 ? w : -w, i > 1 ? w : -w, 0.5f * w, w);
            }
            glEnd();
            EXPECT_LE(Distance(ReadPixel(32, 32), 0x808080), 2) << machine.chip.name << ", w = " << w;
        }
    }
}

TEST(Places, AreToldWithTheirW) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    float told[32] = {};
    glFeedbackBuffer(32, GL_4D_COLOR_TEXTURE, told);
    glRenderMode(GL_FEEDBACK);
    glBegin(GL_POINTS);
    // x = 1 / 2 gives 1.5 x 32 = 48 and y = -1 / 2 gives 16, while w is told as it was given. The
    // second point has a w of 0 and an x of 1, so it lies outside and writes nothing.
    glVertex4f(1, -1, 0, 2);
    glVertex4f(1, 0, 0, 0);
    glEnd();
    EXPECT_EQ(glRenderMode(GL_RENDER), 13) << "one point with twelve values";
    EXPECT_EQ(std::vector(told, told + 5), std::vector({float(GL_POINT_TOKEN), 48.0f, 16.0f, 0.5f, 2.0f}));

    glFeedbackBuffer(32, GL_2D, told);
    glRenderMode(GL_FEEDBACK);
    glBegin(GL_LINES);
    glVertex2i(0, 0);
    // The line runs from the middle to the right without end, so clipping must end it at the
    // border, at x = 64.
    glVertex4f(1, 0, 0, 0);
    glEnd();
    EXPECT_EQ(glRenderMode(GL_RENDER), 5);
    // Starts behind the token, because a line may have one of two tokens.
    EXPECT_EQ(std::vector(told + 1, told + 5), std::vector({32.0f, 32.0f, 64.0f, 32.0f}));
}

}  // namespace
