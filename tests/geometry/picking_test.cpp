// Selection and feedback: what would be drawn, told to the program instead.
#include <cmath>
#include <set>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

// Looks at 5 x 5 pixels around a place of a window of 100 x 100.
void PickAround(float x, float y) {
    // The calls multiply to the right, so a vertex meets glOrtho first, then the scale, then the
    // shift. For x = 30 that gives -0.4, then -8, then -8 + 8 = 0; for 32.5 it gives -0.35, -7 and
    // 1, the edge of the volume. So 2.5 pixels to each side remain.
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glTranslatef((50 - x) / 2.5f, (50 - y) / 2.5f, 0);
    glScalef(20, 20, 1);
    glOrtho(0, 100, 0, 100, -50, 50);
    // Callers place their shapes with glLoadIdentity right after this, which would wipe out the
    // projection if its matrix stayed selected.
    glMatrixMode(GL_MODELVIEW);
}

constexpr int Slices = 24, Stacks = 12;

// The sphere has a radius of 1 and its centre at the origin, so the same three numbers serve as
// normal and as place. Stack 0 is the pole at z = 1, stack 12 the one at z = -1.
void SpherePoint(int stack, int slice, float* normal) {
    const float up = 3.14159265f * float(stack) / Stacks, around = 6.2831853f * float(slice) / Slices;
    normal[0] = std::sin(up) * std::cos(around);
    normal[1] = std::sin(up) * std::sin(around);
    normal[2] = std::cos(up);
}

// The corners of a sphere's quadrilaterals, normals first.
std::vector<float> SphereCorners() {
    std::vector<float> corners;
    for (int stack = 0; stack < Stacks; ++stack) {
        for (int slice = 0; slice < Slices; ++slice) {
            // The corners run counterclockwise as seen from outside, which is the front by
            // default. Turning this order around would make culling drop the near half instead of
            // the far one. At the poles two corners fall together.
            for (const auto& [down, along] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
                float normal[3];
                SpherePoint(stack + down, slice + along, normal);
                // Once as the normal and once as the place: six floats for a corner, as GL_N3F_V3F
                // wants them.
                corners.insert(corners.end(), normal, normal + 3);
                corners.insert(corners.end(), normal, normal + 3);
            }
        }
    }
    return corners;
}

void DrawSphere(const std::vector<float>& corners) {
    glBegin(GL_QUADS);
    for (size_t i = 0; i < corners.size(); i += 6) {
        glNormal3fv(&corners[i]);
        glVertex3fv(&corners[i + 3]);
    }
    glEnd();
}

// One way to hand the same corners to OpenGL. The lambdas in the table capture nothing, so they
// fit a plain function pointer.
struct Road {
    const char* name;
    void (*draw)(const std::vector<float>& corners);
};
constexpr Road Roads[] = {
    {"glVertex", DrawSphere},
    {"arrays",
     [](const std::vector<float>& corners) {
         // Besides setting the pointers this enables the arrays of normals and vertices. The
         // stride of 0 means that the corners follow each other without gaps.
         glInterleavedArrays(GL_N3F_V3F, 0, corners.data());
         glDrawArrays(GL_QUADS, 0, GLsizei(corners.size() / 6));
     }},
    {"elements",
     [](const std::vector<float>& corners) {
         // Every corner is named once and in order, so the quadrilaterals are the same as those of
         // glDrawArrays.
         std::vector<GLuint> indices(corners.size() / 6);
         for (size_t i = 0; i < indices.size(); ++i) {
             indices[i] = GLuint(i);
         }
         glInterleavedArrays(GL_N3F_V3F, 0, corners.data());
         glDrawElements(GL_QUADS, GLsizei(indices.size()), GL_UNSIGNED_INT, indices.data());
     }},
    {"a list",
     [](const std::vector<float>& corners) {
         const GLuint list = glGenLists(1);
         // GL_COMPILE only records. With GL_COMPILE_AND_EXECUTE the sphere would be drawn twice.
         glNewList(list, GL_COMPILE);
         DrawSphere(corners);
         glEndList();
         glCallList(list);
     }},
};

class Picking : public testing::TestWithParam<int> {
protected:
    // The constructor runs before the body of a test, so the chip is chosen before the test opens
    // its window.
    Picking() { Sim::SetChip(GetParam(), 0x40); }
};

TEST_P(Picking, FindsALitSphereOnceByEveryRoad) {
    TestWindow window({.client = {0, 0, 100, 100}});
    const std::vector<float> corners = SphereCorners();
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    for (const Road& road : Roads) {
        // Without culling the far half of the sphere counts for the depths too; with it only the
        // near half does.
        for (const bool culls : {false, true}) {
            culls ? glEnable(GL_CULL_FACE) : glDisable(GL_CULL_FACE);
            GLuint hits[64] = {};
            // The buffer has to be set before the mode is entered, and the stack needs one name
            // before glLoadName can replace it.
            glSelectBuffer(64, hits);
            glRenderMode(GL_SELECT);
            glInitNames();
            glPushName(0);
            PickAround(30, 40);
            for (GLuint name = 1; name <= 3; ++name) {  // only the second lies there
                glLoadName(name);
                // The spheres have their middles at x = 10, 30 and 50 and a radius of 8. The
                // picked pixels reach from 27.5 to 32.5, and the second sphere from 22 to 38.
                glLoadIdentity();
                glTranslatef(float(name) * 20 - 10, 40, 0);
                glScalef(8, 8, 8);
                road.draw(corners);
            }
            // Leaving the mode returns the number of hit records. A record holds the number of
            // names, the smallest and the largest depth, and then the names.
            EXPECT_EQ(glRenderMode(GL_RENDER), 1) << road.name;
            EXPECT_EQ(hits[0], 1u) << road.name;
            EXPECT_EQ(hits[3], 2u) << road.name;
            // The sphere reaches from 8 before the middle of the depths to 8 behind it.
            EXPECT_NEAR(hits[1] / 4294967296.0, 0.42, 0.01) << road.name;
            // The depth is 0.5 - z / 100. The far pole at z = -8 gives 0.58. With culling, the
            // farthest point left is at the corner of the picked square, about 3.5 pixels from the
            // middle: z is about 7.2 there, which gives 0.43.
            EXPECT_NEAR(hits[2] / 4294967296.0, culls ? 0.43 : 0.58, 0.012) << road.name;
        }
    }
}

// For some the chip draws even what it can't draw rightly.
TEST_P(Picking, WorksForEveryApplication) {
    TestWindow window({.client = {0, 0, 100, 100}, .className = "VglGenericClass"});
    // Just enough for one record with one name, so the name 7 lies in the last word.
    GLuint hits[4] = {};
    glSelectBuffer(4, hits);
    glRenderMode(GL_SELECT);
    glInitNames();
    glPushName(7);
    glRectf(-0.5f, -0.5f, 0.5f, 0.5f);
    EXPECT_EQ(glRenderMode(GL_RENDER), 1);
    EXPECT_EQ(hits[3], 7u);
}

TEST_P(Picking, TellsTheDepthsThatThePlanesOfTheProgramLeave) {
    TestWindow window({.client = {0, 0, 100, 100}});
    // Keeps the places where -x is at least 0. The modelview matrix is the identity here, so the
    // plane is used as it stands.
    constexpr double leftHalf[] = {-1, 0, 0, 0};
    glClipPlane(GL_CLIP_PLANE2, leftHalf);
    glEnable(GL_CLIP_PLANE2);
    GLuint hits[4] = {};
    glSelectBuffer(4, hits);
    glRenderMode(GL_SELECT);
    glInitNames();
    glPushName(1);
    // At each corner z equals x. The left side at -0.8 has a depth of 0.1, and the cut at x = 0
    // one of 0.5; the corner that is cut off would have told 0.9.
    glBegin(GL_TRIANGLES);  // its depth grows from left to right
    glVertex3f(-0.8f, -0.8f, -0.8f);
    glVertex3f(0.8f, 0, 0.8f);
    glVertex3f(-0.8f, 0.8f, -0.8f);
    glEnd();
    EXPECT_EQ(glRenderMode(GL_RENDER), 1);
    EXPECT_NEAR(hits[1] / 4294967296.0, 0.1, 0.001);
    EXPECT_NEAR(hits[2] / 4294967296.0, 0.5, 0.001);
}

TEST_P(Picking, FeedsBackWhatWouldBeDrawn) {
    TestWindow window({.client = {0, 0, 100, 100}});
    glMatrixMode(GL_PROJECTION);
    glOrtho(0, 100, 0, 100, -1, 1);
    // The values that each type writes for one vertex, without the token before them.
    constexpr struct {
        GLenum type;
        int values;
    } types[] = {{GL_2D, 2}, {GL_3D, 3}, {GL_3D_COLOR, 7}, {GL_3D_COLOR_TEXTURE, 11}, {GL_4D_COLOR_TEXTURE, 12}};
    // In the order x, y, depth, red, green, blue, alpha and four texture coordinates. The depth of
    // z = 0 is 0.5, and the green of 128 is about 0.5.
    constexpr float expected[] = {30, 40, 0.5f, 1, 0.5f, 0, 1, 0.25f, 0.75f, 0, 1};
    // The members lie as GL_T2F_C4UB_V3F wants them: 8, 4 and 12 bytes without gaps. Reordering
    // them would break the road by arrays.
    constexpr struct {
        float texCoord[2];
        GLubyte color[4];
        float place[3];
    } points[] = {{{0.25f, 0.75f}, {255, 128, 0, 255}, {30, 40, 0}}, {{}, {}, {300, 40, 0}}};  // the second is outside
    glInterleavedArrays(GL_T2F_C4UB_V3F, 0, points);
    const auto drawByCalls = [&] {
        glBegin(GL_POINTS);
        for (const auto& point : points) {
            glTexCoord2fv(point.texCoord);
            glColor4ubv(point.color);
            glVertex3fv(point.place);
        }
        glEnd();
    };
    for (const auto& row : types) {
        for (const bool byArrays : {false, true}) {
            SCOPED_TRACE(testing::Message() << std::hex << row.type << (byArrays ? " by arrays" : " by calls"));
            float buffer[64];
            glFeedbackBuffer(64, row.type, buffer);
            glRenderMode(GL_FEEDBACK);
            glPassThrough(7);
            byArrays ? glDrawArrays(GL_POINTS, 0, 2) : drawByCalls();
            // Two values for the passed 7 with its token, one for the token of the point, and then
            // its values. The second point is clipped away and writes nothing.
            ASSERT_EQ(glRenderMode(GL_RENDER), 3 + row.values);
            EXPECT_EQ(buffer[0], GL_PASS_THROUGH_TOKEN);
            EXPECT_EQ(buffer[1], 7);
            EXPECT_EQ(buffer[2], GL_POINT_TOKEN);
            for (int i = 0; i < row.values; ++i) {
                // This type puts w after the depth, but the expected values leave it out. So index
                // 3 is compared with 1, and index 4 with expected[3], the red.
                const int w = row.type == GL_4D_COLOR_TEXTURE && i >= 3;  // which is 1
                EXPECT_NEAR(buffer[3 + i], w && i == 3 ? 1 : expected[i - w], 0.01) << i;
            }
        }
    }
}

TEST_P(Picking, FeedsBackEveryCoordinateThatIsGeneratedAlone) {
    TestWindow window({.client = {0, 0, 100, 100}});
    // The default filter needs mipmaps, and a texture without them counts as incomplete, as if
    // texturing were off.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, 3, 1, 1, 0, GL_RGB, GL_UNSIGNED_BYTE, "abc");
    glEnable(GL_TEXTURE_2D);
    for (GLuint coordinate = 0; coordinate < 4; ++coordinate) {
        // Makes the generated coordinate equal to the z of the eye. GL_S to GL_Q and their enables
        // are consecutive numbers, so the loop can add to them.
        const float plane[4] = {0, 0, 1, 0};
        glTexGeni(GL_S + coordinate, GL_TEXTURE_GEN_MODE, GL_EYE_LINEAR);
        glTexGenfv(GL_S + coordinate, GL_EYE_PLANE, plane);
        glEnable(GL_TEXTURE_GEN_S + coordinate);
        float values[13] = {};
        glFeedbackBuffer(13, GL_4D_COLOR_TEXTURE, values);
        glRenderMode(GL_FEEDBACK);
        glBegin(GL_POINTS);
        // Eighths are exact as floats, so the result can be compared exactly. Each round has
        // another value, so one left over from the round before doesn't pass.
        const float z = float(coordinate + 1) / 8;
        glVertex3f(0, 0, z);
        glEnd();
        EXPECT_EQ(glRenderMode(GL_RENDER), 13);
        // The token, four values of the place and four of the color come first, so s is at 9 and q
        // at 12.
        EXPECT_EQ(values[9 + coordinate], z) << coordinate;
        glDisable(GL_TEXTURE_GEN_S + coordinate);
    }
}

// Else there would be holes along the edge.
TEST_P(Picking, TrianglesMeetWhereAPlaneCutsTheirEdge) {
    TestWindow window({.client = {0, 0, 100, 100}});
    // Keeps x up to 0.3. The start and the third corner stay inside and the end at 0.9 goes, which
    // leaves four corners.
    const double plane[] = {-1, 0, 0, 0.3};
    glClipPlane(GL_CLIP_PLANE0, plane);
    glEnable(GL_CLIP_PLANE0);
    for (int round = 0; round < 3000; ++round) {
        const float start[] = {-0.9f + float(round) * 0.0003f, -0.1f}, end[] = {0.9f, float(round) * 0.0002f};
        std::set<std::pair<float, float>> places[2];
        for (int side = 0; side < 2; ++side) {
            float values[32];
            glFeedbackBuffer(32, GL_2D, values);
            glRenderMode(GL_FEEDBACK);
            glBegin(GL_TRIANGLES);
            // The two triangles lie on opposite sides of the edge and run along it in opposite
            // directions, as neighbours in a mesh do. The cut must come out the same, to the last
            // bit, from either end.
            glVertex2fv(side ? end : start);
            glVertex2fv(side ? start : end);
            glVertex2f(0, side ? -0.8f : 0.8f);
            glEnd();
            // The four corners that are left come back as two triangles, each with a token, a
            // count and three pairs: 2 x 8 values. The corners start at 2 and at 10.
            ASSERT_EQ(glRenderMode(GL_RENDER), 16);
            for (int corner : {2, 4, 6, 10, 12, 14}) {
                places[side].insert({values[corner], values[corner + 1]});
            }
        }
        // Merging moves what the first set lacks and leaves in the second what both have: the
        // start of the edge and the place where the plane cuts it.
        places[0].merge(places[1]);
        EXPECT_EQ(places[1].size(), 2u) << round;
    }
}

TEST_P(Picking, TellsFullBuffersAndRefusesWrongCalls) {
    TestWindow window({.client = {0, 0, 100, 100}});
    const auto drawThree = [] {
        for (GLuint name = 1; name <= 3; ++name) {
            glLoadName(name);
            glRectf(-1, -1, 1, 1);
        }
    };
    // Three records of four words need 12. With 11 the last one lacks a word, which must give -1
    // like any other overflow.
    for (const int size : {0, 1, 3, 4, 7, 11, 12}) {
        GLuint words[13];
        std::fill(std::begin(words), std::end(words), 0xABCDu);
        glSelectBuffer(size, words);
        glRenderMode(GL_SELECT);
        // There is no glInitNames here: the stack has to be empty in each round. Names left from
        // earlier rounds would make the records longer, and three would no longer fit into 12
        // words.
        glPushName(0);
        drawThree();
        EXPECT_EQ(glRenderMode(GL_RENDER), size == 12 ? 3 : -1) << size;
        // The word behind the given size must keep its mark, also for a size of 0.
        EXPECT_EQ(words[size], 0xABCDu) << size;
        float values[13];
        std::fill(std::begin(values), std::end(values), 77.0f);
        glFeedbackBuffer(size, GL_2D, values);
        glRenderMode(GL_FEEDBACK);
        drawThree();
        // One rectangle takes ten values at least, so three never fit into these sizes.
        EXPECT_EQ(glRenderMode(GL_RENDER), -1) << size;
        EXPECT_EQ(values[size], 77.0f) << size;
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));

    // The order of the rows matters. The one with glLoadName stays in selection mode with an empty
    // stack, which the rows for underflow, overflow and the buffer in use build on.
    const struct {
        void (*call)();
        GLenum error;
    } cases[] = {
        {[] { glSelectBuffer(-1, nullptr); }, GL_INVALID_VALUE},
        {[] { glFeedbackBuffer(-1, GL_2D, nullptr); }, GL_INVALID_VALUE},
        {[] { glFeedbackBuffer(1, GL_3D + 99, nullptr); }, GL_INVALID_ENUM},
        {[] { glRenderMode(GL_FILL); }, GL_INVALID_ENUM},
        {[] {
             glBegin(GL_POINTS);
             glRenderMode(GL_SELECT);
             glEnd();
         },
         GL_INVALID_OPERATION},
        {[] {
             // Static, because the driver keeps the address after the lambda has returned.
             static GLuint words[8];
             glSelectBuffer(8, words);
             glRenderMode(GL_SELECT);
             glLoadName(1);  // the stack is empty
         },
         GL_INVALID_OPERATION},
        {[] { glPopName(); }, GL_STACK_UNDERFLOW},
        {[] {
             GLint depth;
             glGetIntegerv(GL_MAX_NAME_STACK_DEPTH, &depth);
             // One push more than the stack holds, starting from the empty stack.
             for (int i = 0; i <= depth; ++i) {
                 glPushName(1);
             }
         },
         GL_STACK_OVERFLOW},
        {[] { glSelectBuffer(1, nullptr); }, GL_INVALID_OPERATION},  // in use
    };
    for (const auto& row : cases) {
        row.call();
        EXPECT_EQ(glGetError(), row.error) << &row - cases;
    }
    // After all the refused calls, drawing must work as before and fill the whole window.
    glRenderMode(GL_RENDER);
    glColor3f(0, 1, 0);
    glRectf(-1, -1, 1, 1);
    EXPECT_EQ(DrawnPicture().Count(0x00FF00), 100 * 100);
}

INSTANTIATE_TEST_SUITE_P(Chips, Picking, testing::Values(7, 11, 16, 17));

}  // namespace
