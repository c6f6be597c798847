// Drawing from arrays: the same pictures as the same vertices by glVertex, on every chip and by every call.
#include <GL/glext.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>

#include "support/chips.h"

namespace {

// Draws one mesh by the different array calls and expects the picture, or the feedback values, of
// the same vertices sent through glBegin and glEnd. MakeMesh supplies the elements, UseArrays
// points the arrays at them, and PictureOf clears, draws and reads back. A table of state changes
// is run through each primitive mode, every change being undone before the next. Further tests
// cover the types and formats of arrays, vertex locks, display lists, wrong arguments and arrays
// that cannot exist.
constexpr int Size = 64;

// Some fields serve twice: floatColor is also the secondary colour, place the coordinates of the
// second texture, and texCoord[0] the fog coordinate. DrawByVertex and the Changes table must
// agree on that.
struct Element {
    float texCoord[2];
    GLubyte color[4];
    float floatColor[4];
    float normal[3];
    float place[3];
};

// Points on two circles, one after the other on either: every mode makes something of them.
std::vector<Element> MakeMesh(int count) {
    std::vector<Element> mesh;
    for (int i = 0; i < count; ++i) {
        // Even points lie on the circle of radius 0.45, odd ones on that of 0.9.
        const float angle = 6.2831853f * float(i) / float(count), radius = i & 1 ? 0.9f : 0.45f;
        // The casts wrap on purpose, to spread the colours: for i = 7 red is 259 - 256 = 3.
        // floatColor is computed from the wrapped bytes, so both forms name the same colour.
        const GLubyte red = GLubyte(i * 37), green = GLubyte(255 - i * 5), blue = GLubyte(i * 91);
        mesh.push_back({{float(i & 1), float(i) / float(count)},
                        {red, green, blue, 255},
                        {float(red) / 255, float(green) / 255, float(blue) / 255, 1},
                        {0, std::sin(angle), std::cos(angle)},
                        {radius * std::cos(angle), radius * std::sin(angle), float(i % 5) / 10}});
    }
    return mesh;
}

void UseArrays(const std::vector<Element>& mesh) {
    // The arrays point into the vector itself. It must outlive the draws and must not grow in the
    // meantime.
    const Element& first = mesh[0];
    glTexCoordPointer(2, GL_FLOAT, sizeof(Element), first.texCoord);
    glColorPointer(4, GL_UNSIGNED_BYTE, sizeof(Element), first.color);
    glNormalPointer(GL_FLOAT, sizeof(Element), first.normal);
    glVertexPointer(3, GL_FLOAT, sizeof(Element), first.place);
    for (GLenum array : {GL_TEXTURE_COORD_ARRAY, GL_COLOR_ARRAY, GL_NORMAL_ARRAY, GL_VERTEX_ARRAY}) {
        glEnableClientState(array);
    }
}

void MakeTextures() {
    // The 2D texture takes the first four texels, the volume all eight. Both go to the texture
    // unit that is active at the call.
    const GLuint texels[8] = {0xFFFFFFFF, 0xFF0000FF, 0xFF00FF00, 0xFFFF0000,
                              0xFF00FFFF, 0xFFFF00FF, 0xFFFFFF00, 0xFF888888};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D")(GL_TEXTURE_3D, 0, GL_RGBA, 2, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                                       texels);
    for (GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_3D}) {
        // There is only one level, and with the default mipmap filter the textures would be
        // incomplete and have no effect.
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    }
}

void DrawByVertex(GLenum mode, const std::vector<Element>& mesh, const std::vector<GLuint>& indices) {
    const auto secondCoordinates = ExtensionProc<PFNGLMULTITEXCOORD2FVARBPROC>("glMultiTexCoord2fvARB");
    const auto secondaryColor = ExtensionProc<PFNGLSECONDARYCOLOR3FVEXTPROC>("glSecondaryColor3fvEXT");
    const auto fogCoord = ExtensionProc<PFNGLFOGCOORDFVEXTPROC>("glFogCoordfvEXT");
    glBegin(mode);
    for (GLuint i : indices) {
        // Every attribute is sent, whether its state is on or not, from the same fields that the
        // arrays read. The position comes last, because glVertex takes up whatever is current at
        // that moment.
        secondCoordinates(GL_TEXTURE1, mesh[i].place);
        secondaryColor(mesh[i].floatColor);
        fogCoord(mesh[i].texCoord);
        glTexCoord2fv(mesh[i].texCoord);
        glColor4ubv(mesh[i].color);
        glNormal3fv(mesh[i].normal);
        glVertex3fv(mesh[i].place);
    }
    glEnd();
}

// The type must be the GL name of Index, and each index must fit into it: for GLubyte none may
// exceed 255. The list can die on return, since glDrawElements reads its indices during the call,
// also when it is compiled into a display list.
template <class Index> void DrawIndexed(GLenum mode, GLenum type, const std::vector<GLuint>& indices) {
    const std::vector<Index> list(indices.begin(), indices.end());
    glDrawElements(mode, GLsizei(list.size()), type, list.data());
}

Picture PictureOf(const std::function<void()>& draw) {
    // Depth is cleared too; else the depths of the picture before would hide equal or farther
    // parts of this one.
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    draw();
    return DrawnPicture();
}

class ArrayDraws : public ChipTest {};
FOR_EACH_CHIP(ArrayDraws);
constexpr Chip DriverTransforms[] = {{"DriverTransforms", 11, 0x40, false}};
// Runs every test of the suite once more on this one chip, whose name becomes the ending of the
// test's name.
INSTANTIATE_TEST_SUITE_P(Driver, ArrayDraws, testing::ValuesIn(DriverTransforms),
                         [](const auto& info) { return std::string(info.param.name); });

void SetHighlights(bool on, const Element& first) {
    // The pointer is set both times; only the two switches decide whether the array is read and
    // its colour added.
    ExtensionProc<PFNGLSECONDARYCOLORPOINTEREXTPROC>("glSecondaryColorPointerEXT")(3, GL_FLOAT, sizeof(Element),
                                                                                   first.floatColor);
    on ? glEnable(GL_COLOR_SUM) : glDisable(GL_COLOR_SUM);
    on ? glEnableClientState(GL_SECONDARY_COLOR_ARRAY_EXT) : glDisableClientState(GL_SECONDARY_COLOR_ARRAY_EXT);
}

// One state alone changes from picture to picture.
const struct {
    const char* name;
    // Called with true before the modes are drawn and with false after them. False has to bring
    // back what the next change starts from, since all of them share one context. From first, the
    // element at index 0, the addresses of the arrays are taken.
    std::function<void(bool on, const Element& first)> set;
} Changes[] = {
    {"nothing", [](bool, const Element&) {}},
    {"flat", [](bool on, const Element&) { glShadeModel(on ? GL_FLAT : GL_SMOOTH); }},
    {"outlines", [](bool on, const Element&) { glPolygonMode(GL_FRONT_AND_BACK, on ? GL_LINE : GL_FILL); }},
    {"wide outlines",
     [](bool on, const Element&) {
         glPolygonMode(GL_FRONT_AND_BACK, on ? GL_LINE : GL_FILL);
         glLineWidth(on ? 3 : 1);
     }},
    {"lights",
     [](bool on, const Element&) {
         // With GL_COLOR_MATERIAL the colour array feeds the material, so lit vertices still
         // differ in colour.
         for (GLenum cap : {GL_LIGHTING, GL_LIGHT0, GL_COLOR_MATERIAL}) {
             on ? glEnable(cap) : glDisable(cap);
         }
     }},
    {"wide lines", [](bool on, const Element&) { glLineWidth(on ? 3 : 1); }},
    {"culled faces", [](bool on, const Element&) { on ? glEnable(GL_CULL_FACE) : glDisable(GL_CULL_FACE); }},
    {"both faces culled",
     [](bool on, const Element&) {
         // Polygons vanish altogether while points and lines stay, so the modes must be told
         // apart.
         glCullFace(on ? GL_FRONT_AND_BACK : GL_BACK);
         on ? glEnable(GL_CULL_FACE) : glDisable(GL_CULL_FACE);
     }},
    {"a texture", [](bool on, const Element&) { on ? glEnable(GL_TEXTURE_2D) : glDisable(GL_TEXTURE_2D); }},
    {"a texture and lights",
     [](bool on, const Element&) {
         for (GLenum cap : {GL_TEXTURE_2D, GL_LIGHTING, GL_LIGHT0}) {
             on ? glEnable(cap) : glDisable(cap);
         }
     }},
    {"two textures",
     [](bool on, const Element& first) {
         const auto select = ExtensionProc<void(APIENTRY*)(GLenum)>("glActiveTextureARB"),
                    selectArray = ExtensionProc<void(APIENTRY*)(GLenum)>("glClientActiveTextureARB");
         // Still acts on the first unit; the second is selected only below.
         on ? glEnable(GL_TEXTURE_2D) : glDisable(GL_TEXTURE_2D);
         select(GL_TEXTURE1);
         selectArray(GL_TEXTURE1);
         // The second unit has a default texture of its own, which needs images before it can be
         // enabled.
         MakeTextures();
         on ? glEnable(GL_TEXTURE_2D) : glDisable(GL_TEXTURE_2D);
         on ? glEnableClientState(GL_TEXTURE_COORD_ARRAY) : glDisableClientState(GL_TEXTURE_COORD_ARRAY);
         // The place serves as coordinates, as it does in DrawByVertex.
         glTexCoordPointer(2, GL_FLOAT, sizeof(Element), first.place);
         // Back to the first unit, for the server and the client side alike; otherwise later
         // changes and array pointers would go to the second.
         select(GL_TEXTURE0);
         selectArray(GL_TEXTURE0);
     }},
    {"a volume", [](bool on, const Element&) { on ? glEnable(GL_TEXTURE_3D) : glDisable(GL_TEXTURE_3D); }},
    {"highlights", SetHighlights},
    {"highlights on a moving texture",
     [](bool on, const Element& first) {
         SetHighlights(on, first);
         on ? glEnable(GL_TEXTURE_2D) : glDisable(GL_TEXTURE_2D);
         glMatrixMode(GL_TEXTURE);
         // The two moves cancel out: 0.25 is exact in binary, so the matrix is the identity again
         // afterwards.
         glTranslatef(on ? 0.25f : -0.25f, 0, 0);
         glMatrixMode(GL_MODELVIEW);
     }},
    {"reflections and lights",
     [](bool on, const Element&) {
         for (GLenum coordinate : {GL_S, GL_T}) {
             // The mode stays set after the change is undone; it counts only while generation is
             // enabled.
             glTexGeni(coordinate, GL_TEXTURE_GEN_MODE, GL_SPHERE_MAP);
         }
         for (GLenum cap :
              {GL_TEXTURE_2D, GL_TEXTURE_GEN_S, GL_TEXTURE_GEN_T, GL_LIGHTING, GL_LIGHT0, GL_COLOR_MATERIAL}) {
             on ? glEnable(cap) : glDisable(cap);
         }
     }},
    {"mist by coordinate",
     [](bool on, const Element& first) {
         // The fog coordinate is 0 for even points and 1 for odd ones. With the default
         // exponential fog of density 1 this leaves the former their full colour and the latter
         // about 37 percent of it.
         ExtensionProc<PFNGLFOGCOORDPOINTEREXTPROC>("glFogCoordPointerEXT")(GL_FLOAT, sizeof(Element), first.texCoord);
         glFogi(GL_FOG_COORDINATE_SOURCE_EXT, on ? GL_FOG_COORDINATE_EXT : GL_FRAGMENT_DEPTH_EXT);
         on ? glEnable(GL_FOG) : glDisable(GL_FOG);
         on ? glEnableClientState(GL_FOG_COORDINATE_ARRAY_EXT) : glDisableClientState(GL_FOG_COORDINATE_ARRAY_EXT);
     }},
    {"a colour array of floats",
     [](bool on, const Element& first) {
         on ? glColorPointer(4, GL_FLOAT, sizeof(Element), first.floatColor)
            : glColorPointer(4, GL_UNSIGNED_BYTE, sizeof(Element), first.color);
     }},
};

TEST_P(ArrayDraws, GiveThePictureOfTheSameVertices) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    const std::vector<Element> mesh = MakeMesh(100);
    UseArrays(mesh);
    glEnable(GL_DEPTH_TEST);
    MakeTextures();
    std::vector<GLuint> inOrder(80), mixed;
    // 7 to 86, the same vertices that glDrawArrays(mode, 7, 80) takes from the 100.
    std::iota(inOrder.begin(), inOrder.end(), 7);
    for (GLuint i = 0; i < 75; ++i) {  // many of them often, some twice in a triangle
        // Gives indices from 20 to 42, which fit into a byte and lie inside the lock below. Where
        // i % 9 is 8, the index before is repeated: i = 7 and i = 8 both give 20 + 49 % 23 = 23,
        // so the triangle of 6, 7 and 8 has only two different corners.
        mixed.push_back(20 + (i - (i % 9 == 8)) * 7 % 60 % 23);
    }
    for (const auto& change : Changes) {
        change.set(true, mesh[0]);
        for (GLenum mode = GL_POINTS; mode <= GL_POLYGON; ++mode) {
            SCOPED_TRACE(testing::Message() << change.name << ", mode " << mode);
            const Picture expected = PictureOf([&] { DrawByVertex(mode, mesh, inOrder); });
            EXPECT_EQ(PictureOf([&] { glDrawArrays(mode, 7, 80); }), expected);

            const Picture expectedMixed = PictureOf([&] { DrawByVertex(mode, mesh, mixed); });
            EXPECT_EQ(PictureOf([&] { DrawIndexed<GLubyte>(mode, GL_UNSIGNED_BYTE, mixed); }), expectedMixed);
            EXPECT_EQ(PictureOf([&] { DrawIndexed<GLuint>(mode, GL_UNSIGNED_INT, mixed); }), expectedMixed);
            // The arrays are read while the list is compiled, so calling it later must give the
            // picture of these elements.
            glNewList(1, GL_COMPILE);
            DrawIndexed<GLuint>(mode, GL_UNSIGNED_INT, mixed);
            glEndList();
            EXPECT_EQ(PictureOf([] { glCallList(1); }), expectedMixed);
            // Locks the elements 20 to 79: all of mixed, but only a part of the 7 to 86 drawn in
            // order.
            ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(20, 60);
            EXPECT_EQ(PictureOf([&] { DrawIndexed<GLushort>(mode, GL_UNSIGNED_SHORT, mixed); }), expectedMixed);
            EXPECT_EQ(PictureOf([&] { glDrawArrays(mode, 7, 80); }), expected);  // in part outside the lock
            ExtensionProc<void(APIENTRY*)()>("glUnlockArraysEXT")();
        }
        change.set(false, mesh[0]);
    }
    // GL keeps an error until it is asked for, so one question at the end covers all the draws.
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Some changes need no validation. The mesh goes beyond the window.
TEST_P(ArrayDraws, LockedElementsFollowEveryChange) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    const std::vector<Element> mesh = MakeMesh(60);
    UseArrays(mesh);
    // Without the colour array the current colour and the material decide, and these are what the
    // changes alter.
    glDisableClientState(GL_COLOR_ARRAY);
    glDisableClientState(GL_TEXTURE_COORD_ARRAY);
    glEnable(GL_LIGHT0);
    // The outer points move from 0.9 to 1.08 and so beyond the window, which makes clipping part
    // of the test.
    glScalef(1.2f, 1.2f, 1);
    std::vector<GLuint> indices;
    for (GLuint i = 0; i < 120; ++i) {
        // The first 60 steps meet each of 0 to 59 once, as 7 and 60 share no factor; the last
        // remainder folds 47 to 59 onto 0 to 12, so some vertices come more often. All lie inside
        // the lock.
        indices.push_back(i * 7 % 60 % 47);
    }
    const float shades[][4] = {{1, 0.5f, 0, 1}, {0, 0.3f, 1, 1}};
    // The changes add up: the material colours count because lighting was switched on before them,
    // and the last colour reaches the material because GL_COLOR_MATERIAL is already on. The first
    // does nothing and stands for a mere repetition.
    const std::function<void()> changes[] = {
        [] {},
        [&] { glColor4fv(shades[0]); },
        [&] { glColor4fv(shades[1]); },
        [] { glEnable(GL_LIGHTING); },
        [&] { glMaterialfv(GL_FRONT, GL_DIFFUSE, shades[0]); },
        [&] { glMaterialfv(GL_FRONT, GL_EMISSION, shades[1]); },
        [] { glRotatef(30, 0, 0, 1); },
        [] { glEnable(GL_COLOR_MATERIAL); },
        [&] { glColor4fv(shades[0]); },
    };
    for (GLenum mode = GL_TRIANGLES; mode <= GL_POLYGON; ++mode) {
        const auto draw = [&] { DrawIndexed<GLushort>(mode, GL_UNSIGNED_SHORT, indices); };
        for (size_t i = 0; i < std::size(changes); ++i) {
            ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(0, 60);
            // Draws under the lock before the change, so that anything kept from the locked
            // vertices is already there and would show if it went stale. PictureOf clears this
            // draw away.
            draw();
            changes[i]();
            const Picture locked = PictureOf(draw);
            ExtensionProc<void(APIENTRY*)()>("glUnlockArraysEXT")();
            // The same draw without a lock gives the picture to match; the state has not changed
            // since the locked one.
            EXPECT_EQ(PictureOf(draw), locked) << "mode " << mode << ", change " << i;
        }
        // Lets the next mode start unlit again. The rotation, the colour and the material values
        // carry over, which both pictures of a comparison share.
        glDisable(GL_LIGHTING);
        glDisable(GL_COLOR_MATERIAL);
    }
}

// Also of triangles that have a corner twice, cut by the window's side: they keep all their sides.
TEST_P(ArrayDraws, GiveTheFeedbackOfTheSameVertices) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    const std::vector<Element> mesh = MakeMesh(9);
    UseArrays(mesh);
    const auto feedback = [](const std::function<void()>& draw) {
        std::vector<float> values(100000);
        // The buffer has to be set before feedback begins.
        glFeedbackBuffer(GLsizei(values.size()), GL_3D_COLOR_TEXTURE, values.data());
        glRenderMode(GL_FEEDBACK);
        draw();
        // Leaving feedback returns the number of values written, or -1 if the buffer was too
        // small; so 100000 must suffice for every mode, or the resize fails.
        values.resize(size_t(glRenderMode(GL_RENDER)));
        return values;
    };
    std::vector<GLuint> indices;
    for (GLuint i = 0; i < 81; ++i) {
        // Each triple has the same corner first and last, and for i = 0, 10, 20 and so on all
        // three are the same. Together they pair each of the nine points with each.
        indices.insert(indices.end(), {i / 9, i % 9, i / 9});
    }
    // Moves the outer points up to 1.5, past the right side at 1, so that some triangles are cut.
    glTranslatef(0.6f, 0, 0);
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    for (GLenum mode = GL_POINTS; mode <= GL_POLYGON; ++mode) {
        const std::vector<float> expected = feedback([&] { DrawByVertex(mode, mesh, indices); });
        // Keeps two empty results from passing as equal.
        EXPECT_GT(expected.size(), 100u);
        const auto draw = [&] { DrawIndexed<GLuint>(mode, GL_UNSIGNED_INT, indices); };
        EXPECT_EQ(feedback(draw), expected) << mode;
        glNewList(1, GL_COMPILE);
        draw();
        glEndList();
        EXPECT_EQ(feedback([] { glCallList(1); }), expected) << mode;
    }
}

TEST_P(ArrayDraws, TakeWhatHasNoArrayFromTheCurrentState) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    const std::vector<Element> mesh = MakeMesh(4);
    UseArrays(mesh);
    const float places[9] = {-1, -1, 3, -1, -1, 3};
    // Replaces the places of the mesh by a triangle over the whole window, so the pixel in the
    // middle shows the colour of the draw.
    glVertexPointer(2, GL_FLOAT, 0, places);
    glDisableClientState(GL_COLOR_ARRAY);
    glDisableClientState(GL_NORMAL_ARRAY);
    glDisableClientState(GL_TEXTURE_COORD_ARRAY);
    auto color = [] {
        glClear(GL_COLOR_BUFFER_BIT);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        return DrawnPicture().At(Size / 2, Size / 2);
    };
    glColor3ub(10, 200, 30);
    EXPECT_EQ(color(), 0x0AC81Eu);
    glColor3ub(255, 0, 30);
    EXPECT_EQ(color(), 0xFF001Eu);
    glEnableClientState(GL_COLOR_ARRAY);
    // The array is enabled but has no address, so the current colour must go on serving.
    glColorPointer(3, GL_FLOAT, 0, nullptr);  // as good as none
    EXPECT_EQ(color(), 0xFF001Eu);
    ExtensionProc<PFNGLSECONDARYCOLORPOINTEREXTPROC>("glSecondaryColorPointerEXT")(3, GL_FLOAT, 0, places);
    glEnableClientState(GL_SECONDARY_COLOR_ARRAY_EXT);  // no colour array either
    EXPECT_EQ(color(), 0xFF001Eu);
    // With no places there is nothing to draw, and the pixel keeps the black of the clear.
    glDisableClientState(GL_VERTEX_ARRAY);
    EXPECT_EQ(color(), 0u);
    glEnableClientState(GL_VERTEX_ARRAY);
    EXPECT_EQ(color(), 0xFF001Eu);

    // Materials follow an array only while it is drawn.
    glDisableClientState(GL_SECONDARY_COLOR_ARRAY_EXT);
    glEnable(GL_LIGHTING);
    glEnable(GL_COLOR_MATERIAL);
    const GLubyte green[] = {0, 255, 0, 0, 255, 0, 0, 255, 0};
    glColorPointer(3, GL_UNSIGNED_BYTE, 0, green);
    // No light is enabled, so only the ambient light of the scene is left, 0.2 by default: 255 x
    // 0.2 = 51, or 0x33, of the green that the material takes from the array.
    EXPECT_EQ(color(), 0x003300u);
    float current[4], diffuse[4];
    glGetFloatv(GL_CURRENT_COLOR, current);
    glGetMaterialfv(GL_FRONT, GL_DIFFUSE, diffuse);
    // The material follows the current colour, so after the draw the two must agree, whatever
    // colour the array draw has left behind.
    EXPECT_EQ(memcmp(current, diffuse, sizeof current), 0);
}

// What has only vertices that turn away from the eye isn't drawn, however it lies itself.
TEST_P(ArrayDraws, CullVerticesByTheirNormals) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    const float places[] = {-1, -1, 3, -1, -1, 3};
    float normals[3][3] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
    glVertexPointer(2, GL_FLOAT, 0, places);
    glNormalPointer(GL_FLOAT, 0, normals);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_NORMAL_ARRAY);
    const auto isDrawn = [] {
        const Picture picture = PictureOf([] { glDrawArrays(GL_TRIANGLES, 0, 3); });
        // Drawing by elements must agree with drawing in order, whether or not the triangle is
        // culled; the string holds the indices 0, 1 and 2.
        EXPECT_EQ(PictureOf([] { glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_BYTE, "\0\1\2"); }), picture);
        return picture.Count(0xFFFFFF) == Size * Size;
    };
    // Takes whether the triangle shows while back faces are the ones to cull, then while front
    // faces are. GL_CULL_FACE stays off, so glCullFace matters only to the culling by normals.
    const auto expect = [&](bool front, bool back) {
        glCullFace(GL_BACK);
        EXPECT_EQ(isDrawn(), front);
        glCullFace(GL_FRONT);
        EXPECT_EQ(isDrawn(), back);
    };
    expect(true, true);
    glEnable(GL_CULL_VERTEX_EXT);
    expect(true, false);
    glRotatef(180, 0, 1, 0);  // the eye sees the other side
    // Undoes the mirroring of x by the half turn, so the triangle covers the window as before and
    // only its normals point the other way.
    glScalef(-1, 1, 1);
    expect(false, true);
    // One vertex now turns towards the eye and two away. As neither side has all three, the
    // triangle is drawn both times.
    normals[1][2] = -1;
    expect(true, true);
    glDisable(GL_CULL_VERTEX_EXT);
    normals[1][2] = 1;
    expect(true, true);
}

// glArrayElement hands on one attribute after the other.
void ExpectSameByElement(GLsizei count) {
    const Picture expected = PictureOf([=] {
        glBegin(GL_TRIANGLE_STRIP);
        for (int i = 0; i < count; ++i) {
            glArrayElement(i);
        }
        glEnd();
    });
    // Makes sure that something was drawn, as two black pictures would agree as well.
    EXPECT_NE(expected.Count(0), Size * Size);
    const Picture picture = PictureOf([=] { glDrawArrays(GL_TRIANGLE_STRIP, 0, count); });
    EXPECT_EQ(Difference(picture, expected, 0, 0, Size), 0);  // who transforms may change, and rounds colours
}

template <class T> void DrawWithType(GLenum type, double largest) {
    std::vector<T> values;
    for (int i = 0; i < 48; ++i) {
        values.push_back(T(largest * std::sin(i * 5)));
    }
    glLoadIdentity();
    // Integer positions are taken as they are, not scaled to 1, so the matrix brings plus or minus
    // largest back into the window. The identity loaded before drops the scale of the previous
    // type.
    glScaled(1 / largest, 1 / largest, 1 / largest);
    glTexCoordPointer(1, type, 0, values.data());
    glColorPointer(3, type, 0, values.data() + 1);
    glNormalPointer(type, 0, values.data());
    glVertexPointer(3, type, 0, values.data());
    ExpectSameByElement(16);
}

TEST_P(ArrayDraws, TakeEveryType) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    MakeTextures();
    for (GLenum array : {GL_TEXTURE_COORD_ARRAY, GL_COLOR_ARRAY, GL_NORMAL_ARRAY, GL_VERTEX_ARRAY}) {
        glEnableClientState(array);
    }
    glEnable(GL_LIGHT0);
    glEnable(GL_COLOR_MATERIAL);
    // The states pile up: the first round draws unlit, since GL_COLOR_MATERIAL is already on, the
    // second adds lighting and the third a texture.
    for (GLenum cap : {GL_COLOR_MATERIAL, GL_LIGHTING, GL_TEXTURE_2D}) {
        SCOPED_TRACE(cap);
        glEnable(cap);
        DrawWithType<GLshort>(GL_SHORT, 32767);
        DrawWithType<GLint>(GL_INT, 2147483647);
        DrawWithType<GLfloat>(GL_FLOAT, 1);
        DrawWithType<GLdouble>(GL_DOUBLE, 1);
    }
}

// Also where elements lie at odd addresses, and with textures that take a third coordinate.
TEST_P(ArrayDraws, TakeEveryInterleavedFormat) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    // The largest format has 15 floats, or 60 bytes. A stride of 61 leaves room for it and, being
    // odd, changes the alignment from one element to the next.
    constexpr int count = 12, largest = 61;
    MakeTextures();
    // One byte more than the elements need, because they begin at the second one.
    std::vector<uint8_t> memory(count * largest + 1);
    for (GLenum target : {GL_NONE, GL_TEXTURE_2D, GL_TEXTURE_3D}) {
        target ? glEnable(target) : void();
        for (GLenum format = GL_V2F; format <= GL_T4F_C4F_N3F_V4F; ++format) {
            for (GLsizei stride : {0, largest}) {
                SCOPED_TRACE(testing::Message()
                             << std::hex << target << ", format " << format << ", stride " << stride);
                glInterleavedArrays(format, stride, &memory[1]);
                GLint step = 0;
                // Asks for the stride in force: for 0 it is the packed size of the format, which
                // decides where the values below have to go.
                glGetIntegerv(GL_VERTEX_ARRAY_STRIDE, &step);
                for (int i = 0; i < count; ++i) {
                    for (int word = 0; word < step / 4; ++word) {
                        const float value = 0.6f + 0.9f * std::sin(float(i * 17 + word * 5));
                        // Copied by bytes because the address may be odd. The values lie between
                        // -0.3 and 1.5; where a format has colour bytes, the bytes of such a float
                        // are read as the colour.
                        memcpy(&memory[size_t(1 + i * step + word * 4)], &value, 4);
                    }
                }
                ExpectSameByElement(count);
            }
        }
        target ? glDisable(target) : void();
    }
}

// ---- Types ---------------------------------------------------------------------------------------------------------

template <class T> std::vector<uint8_t> Unaligned(std::initializer_list<T> values) {
    // The values start one byte into the vector, so the callers must pass data() + 1. This tests
    // reading from addresses that the type isn't aligned to.
    std::vector<uint8_t> bytes(1 + values.size() * sizeof(T));
    memcpy(bytes.data() + 1, values.begin(), values.size() * sizeof(T));
    return bytes;
}

TEST(ArrayTypes, EveryTypeReachesTheCurrentState) {
    const TestWindow window;
    struct {
        GLenum type;
        // An empty normal stands for a type that glNormalPointer doesn't take: the unsigned ones.
        std::vector<uint8_t> color, normal;
    } rows[] = {
        {GL_BYTE, Unaligned<GLbyte>({127, 0, -128}), Unaligned<GLbyte>({127, 0, -128})},
        {GL_UNSIGNED_BYTE, Unaligned<GLubyte>({255, 128, 0}), {}},
        {GL_SHORT, Unaligned<GLshort>({32767, 0, -32768}), Unaligned<GLshort>({32767, 0, -32768})},
        {GL_UNSIGNED_SHORT, Unaligned<GLushort>({65535, 32768, 0}), {}},
        {GL_INT, Unaligned<GLint>({INT32_MAX, 0, INT32_MIN}), Unaligned<GLint>({INT32_MAX, 0, INT32_MIN})},
        {GL_UNSIGNED_INT, Unaligned<GLuint>({UINT32_MAX, 1u << 31, 0}), {}},
        {GL_FLOAT, Unaligned<GLfloat>({1, 0.5f, 0}), Unaligned<GLfloat>({1, 0, -1})},
        {GL_DOUBLE, Unaligned<GLdouble>({1, 0.5, 0}), Unaligned<GLdouble>({1, 0, -1})},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "type " << std::hex << row.type);
        const bool isSigned = row.type == GL_BYTE || row.type == GL_SHORT || row.type == GL_INT;
        glColorPointer(3, row.type, 0, row.color.data() + 1);
        glEnableClientState(GL_COLOR_ARRAY);
        // Called outside glBegin and with no vertex array enabled, so it changes the current
        // colour and draws nothing.
        glArrayElement(0);
        float color[4], normal[3];
        glGetFloatv(GL_CURRENT_COLOR, color);
        EXPECT_NEAR(color[0], 1, 0.001);
        // The tolerance allows for the steps of a byte: 128 / 255 is 0.502, and a signed 0 may
        // become 1 / 255 = 0.004.
        EXPECT_NEAR(color[1], isSigned ? 0 : 0.5, 0.01);
        EXPECT_NEAR(color[2], isSigned ? -1 : 0, 0.001);
        EXPECT_EQ(color[3], 1);
        if (!row.normal.empty()) {
            glNormalPointer(row.type, 0, row.normal.data() + 1);
            // Stays enabled in later rows without normals; it then still points into an earlier
            // row, which lives until the loop is over.
            glEnableClientState(GL_NORMAL_ARRAY);
            glArrayElement(0);
            glGetFloatv(GL_CURRENT_NORMAL, normal);
            EXPECT_NEAR(normal[0], 1, 0.001);
            EXPECT_NEAR(normal[1], 0, 0.01);
            EXPECT_NEAR(normal[2], -1, 0.001);
        }
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST(ArrayTypes, InterleavedArraysLieWhereTheFormatSays) {
    const TestWindow window;
    const uint8_t memory[64] = {};
    // Enabled beforehand to show that the call switches off the arrays that the format lacks.
    glEnableClientState(GL_NORMAL_ARRAY);
    glInterleavedArrays(GL_T2F_C4UB_V3F, 0, memory);
    auto pointer = [&](GLenum name) {
        void* address = nullptr;
        glGetPointerv(name, &address);
        return static_cast<uint8_t*>(address) - memory;
    };
    EXPECT_EQ(pointer(GL_TEXTURE_COORD_ARRAY_POINTER), 0);
    EXPECT_EQ(pointer(GL_COLOR_ARRAY_POINTER), 8);
    EXPECT_EQ(pointer(GL_VERTEX_ARRAY_POINTER), 12);
    for (GLenum stride : {GL_TEXTURE_COORD_ARRAY_STRIDE, GL_COLOR_ARRAY_STRIDE, GL_VERTEX_ARRAY_STRIDE}) {
        GLint value = 0;
        glGetIntegerv(stride, &value);
        // Two floats, four bytes and three floats: 8 + 4 + 12 = 24. A stride of 0 must be reported
        // as this size.
        EXPECT_EQ(value, 24);
    }
    EXPECT_FALSE(glIsEnabled(GL_NORMAL_ARRAY));
    EXPECT_TRUE(glIsEnabled(GL_COLOR_ARRAY));
}

// ---- Errors --------------------------------------------------------------------------------------------------------

TEST(ArrayErrors, WrongArgumentsAreRefused) {
    const TestWindow window;
    const float places[9] = {};
    const GLuint indices[3] = {};
    const auto lock = ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT");
    const auto unlock = ExtensionProc<void(APIENTRY*)()>("glUnlockArraysEXT");
    const auto range =
        ExtensionProc<void(APIENTRY*)(GLenum, GLuint, GLuint, GLsizei, GLenum, const void*)>("glDrawRangeElementsEXT");
    const auto secondary =
        ExtensionProc<void(APIENTRY*)(GLint, GLenum, GLsizei, const void*)>("glSecondaryColorPointerEXT");
    const auto attrib = ExtensionProc<void(APIENTRY*)(GLuint, GLint, GLenum, GLboolean, GLsizei, const void*)>(
        "glVertexAttribPointerARB");
    const auto many =
        ExtensionProc<void(APIENTRY*)(GLenum, const GLint*, const GLsizei*, GLsizei)>("glMultiDrawArraysEXT");
    // The rows run in order and those about locks build on each other: the negative lock must
    // leave nothing locked, and the second lock fails only because the one before it succeeded.
    // Some calls have two faults, to show which is reported: a negative stride or count comes
    // before a wrong type.
    const struct {
        const char* name;
        std::function<void()> call;
        GLenum error;
    } rows[] = {
        {"size of positions", [&] { glVertexPointer(1, GL_FLOAT, 0, places); }, GL_INVALID_VALUE},
        {"type of positions", [&] { glVertexPointer(3, GL_UNSIGNED_BYTE, 0, places); }, GL_INVALID_ENUM},
        {"stride before type", [&] { glVertexPointer(3, GL_UNSIGNED_BYTE, -4, places); }, GL_INVALID_VALUE},
        {"type out of range", [&] { glVertexPointer(3, 0x140B, 0, places); }, GL_INVALID_ENUM},
        {"four secondary colours", [&] { secondary(4, GL_FLOAT, 0, places); }, GL_INVALID_ENUM},
        {"two secondary colours", [&] { secondary(2, GL_FLOAT, 0, places); }, GL_INVALID_VALUE},
        {"attribute", [&] { attrib(16, 4, GL_FLOAT, GL_FALSE, 0, places); }, GL_INVALID_VALUE},
        {"interleaved format", [&] { glInterleavedArrays(GL_V2F - 1, 0, places); }, GL_INVALID_ENUM},
        {"mode", [&] { glDrawArrays(10, 0, 3); }, GL_INVALID_ENUM},
        {"first", [&] { glDrawArrays(GL_TRIANGLES, -1, 3); }, GL_INVALID_VALUE},
        {"count", [&] { glDrawElements(GL_TRIANGLES, -1, GL_FLOAT, indices); }, GL_INVALID_VALUE},
        {"type of indices", [&] { glDrawElements(GL_TRIANGLES, 3, GL_FLOAT, indices); }, GL_INVALID_ENUM},
        {"range", [&] { range(GL_TRIANGLES, 2, 1, 3, GL_UNSIGNED_INT, indices); }, GL_INVALID_VALUE},
        {"number of draws", [&] { many(GL_TRIANGLES, nullptr, nullptr, -1); }, GL_INVALID_VALUE},
        {"no lock", [&] { unlock(); }, GL_INVALID_OPERATION},
        {"negative lock", [&] { lock(-1, 3); }, GL_INVALID_VALUE},
        {"lock", [&] { lock(0, 3); }, GL_NO_ERROR},
        {"second lock", [&] { lock(0, 3); }, GL_INVALID_OPERATION},
        {"unlock", [&] { unlock(); }, GL_NO_ERROR},
        {"draw inside glBegin",
         [&] {
             glBegin(GL_LINES);
             glDrawArrays(GL_TRIANGLES, 0, 3);
             glEnd();
         },
         GL_INVALID_OPERATION},
    };
    for (const auto& row : rows) {
        row.call();
        // Asking also clears the error, so each row starts without one.
        EXPECT_EQ(glGetError(), row.error) << row.name;
    }
}

TEST_P(ArrayDraws, GoTogetherInOneCall) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    const std::vector<Element> mesh = MakeMesh(30);
    UseArrays(mesh);
    const GLint firsts[] = {0, 7, 20};
    // The empty draw in the middle must be skipped, and of the last seven vertices the seventh
    // must be dropped instead of joining another triangle.
    const GLsizei counts[] = {6, 0, 7};
    const GLubyte corners[] = {1, 5, 9, 2, 11, 17};
    // The list of the empty draw is null and must not be read. The other two are the halves of
    // corners, so one call with all six indices gives the same picture.
    const void* const lists[] = {corners, nullptr, corners + 3};
    const GLsizei sizes[] = {3, 0, 3};
    const auto many =
        ExtensionProc<void(APIENTRY*)(GLenum, const GLint*, const GLsizei*, GLsizei)>("glMultiDrawArraysEXT");
    const auto manyLists = ExtensionProc<void(APIENTRY*)(GLenum, const GLsizei*, GLenum, const void* const*, GLsizei)>(
        "glMultiDrawElementsEXT");
    EXPECT_EQ(PictureOf([&] { many(GL_TRIANGLES, firsts, counts, 3); }), PictureOf([] {
                  glDrawArrays(GL_TRIANGLES, 0, 6);
                  glDrawArrays(GL_TRIANGLES, 20, 7);
              }));
    EXPECT_EQ(PictureOf([&] { manyLists(GL_TRIANGLES, sizes, GL_UNSIGNED_BYTE, lists, 3); }),
              PictureOf([&] { glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_BYTE, corners); }));
    many(GL_TRIANGLES, nullptr, counts, 3);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Whoever draws, a program or a list, and whether the primitive is the list's own.
TEST_P(ArrayDraws, LeaveAnOpenPrimitiveAlone) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    const std::vector<Element> mesh = MakeMesh(3);
    UseArrays(mesh);
    const auto draw = [] { glDrawArrays(GL_TRIANGLES, 0, 3); };
    // Runs the callback between the two ends of a line, while the primitive is open.
    const auto drawLine = [](const std::function<void()>& between) {
        glBegin(GL_LINES);
        glVertex2f(-1, 0);
        between();
        glVertex2f(1, 0);
        glEnd();
    };
    glNewList(1, GL_COMPILE);
    draw();
    glEndList();
    glNewList(2, GL_COMPILE);
    drawLine(draw);
    glEndList();
    glEnable(GL_LINE_STIPPLE);
    // The line with nothing in between: a refused draw must neither add vertices to it nor end it.
    const Picture expected = PictureOf([&] { drawLine([] {}); });
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    const std::function<void()> ways[] = {[&] { drawLine(draw); }, [&] { drawLine([] { glCallList(1); }); },
                                          [] { glCallList(2); }};
    for (const auto& way : ways) {
        EXPECT_EQ(PictureOf(way), expected) << &way - ways;
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
        // The second question shows that the refused draw left a single error.
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
    // Called outside a primitive, the list must still draw: being refused inside one has not
    // spoiled it.
    EXPECT_EQ(PictureOf([] { glCallList(1); }), PictureOf(draw));
}

TEST_P(ArrayDraws, GiveAttributesToVertexPrograms) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    // Passes attribute 0 on as the position and 6 as the colour, so the picture shows directly
    // what the arrays delivered.
    const std::string text = "!!ARBvp1.0\nMOV result.position,vertex.attrib[0];MOV result.color,vertex.attrib[6];END";
    ExtensionProc<void(APIENTRY*)(GLenum, GLenum, GLsizei, const void*)>("glProgramStringARB")(
        GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(text.size()), text.data());
    glEnable(GL_VERTEX_PROGRAM_ARB);
    const auto pointer = ExtensionProc<void(APIENTRY*)(GLuint, GLint, GLenum, GLboolean, GLsizei, const void*)>(
        "glVertexAttribPointerARB");
    const auto enable = ExtensionProc<void(APIENTRY*)(GLuint)>("glEnableVertexAttribArrayARB");
    const GLshort places[] = {-1, -1, 3, -1, -1, 3};
    const GLbyte colors[] = {127, 25, 127, 25, 127, 25};  // red and green; what is missing is 0
    // Not normalized, so -1 and 3 stay as they are; the missing z and w become 0 and 1.
    pointer(0, 2, GL_SHORT, GL_FALSE, 0, places);
    // Normalized by (2c + 1) / 255: 127 gives 1 and 25 gives 51 / 255 = 0.2, hence the 0xFF and
    // 0x33 of the expected colour.
    pointer(6, 2, GL_BYTE, GL_TRUE, 0, colors);
    enable(0);
    enable(6);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    EXPECT_EQ(DrawnPicture().Count(0xFF3300), Size * Size);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(ArrayDraws, DrawNothingFromArraysThatCannotExist) {
    const TestWindow window({.client = {100, 50, 100 + Size, 50 + Size}});
    const float places[] = {-1, -1, 3, -1, -1, 3};
    glVertexPointer(2, GL_FLOAT, 0, places);
    glDrawArrays(GL_POINTS, 0, INT32_MAX);  // no array is enabled yet
    glEnableClientState(GL_VERTEX_ARRAY);
    glClear(GL_COLOR_BUFFER_BIT);
    // INT32_MAX elements of 8 bytes would be some 16 GB, more than a 32-bit address space holds.
    // The next call adds a first that takes the sum beyond a signed 32-bit number too.
    glDrawArrays(GL_TRIANGLES, 0, INT32_MAX);
    glDrawArrays(GL_TRIANGLES, INT32_MAX, INT32_MAX);
    glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_INT, nullptr);
    glDrawElements(GL_TRIANGLES, INT32_MAX, GL_UNSIGNED_INT, places);
    // Now the array is enabled but has no address, which must draw nothing, like the calls before
    // it.
    glVertexPointer(2, GL_FLOAT, 0, nullptr);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    EXPECT_EQ(DrawnPicture().Count(0), Size * Size);

    glVertexPointer(2, GL_FLOAT, 0, places);
    // Locks far more elements than the array has. The draw needs only the first three and must
    // still fill the window.
    ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(0, 8134408);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), Size * Size);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

}  // namespace
