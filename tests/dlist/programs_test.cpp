// Programs of many kinds that keep their scenes in lists: they show what the same calls show without lists.
#include <cmath>
#include <functional>
#include <map>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

// Lists that are recorded and called, or stand for the calls themselves.
class Lists {
public:
    explicit Lists(bool recorded) : recorded(recorded) {}

    // With recorded set, the calls run once, here, and GL keeps what they issued. Otherwise they
    // are kept as a function and run anew at each Call, so whatever a function computes or
    // captures by reference is then read at call time.
    void Define(GLuint list, const std::function<void()>& calls) {
        if (recorded) {
            glNewList(list, GL_COMPILE);
            calls();
            glEndList();
        } else {
            // Assignment replaces an earlier function of the same number, just as glNewList
            // replaces a list. Arm depends on this.
            defined[list] = calls;
        }
    }
    // Within a Define that is being recorded, this puts a call of the list into the outer list,
    // not a copy of its contents. The other branch also looks the number up when it runs, so a
    // later redefinition shows in both modes. There, a number never defined makes at() throw.
    void Call(GLuint list) const { recorded ? glCallList(list) : defined.at(list)(); }
    void Write(GLuint base, const std::string& text) const {
        if (recorded) {
            // The base is GL state that outlives this call, so it is set anew for each text. The
            // other branch adds it by hand: base 1000 and 'h' (104) call list 1104.
            glListBase(base);
            glCallLists(GLsizei(text.size()), GL_UNSIGNED_BYTE, text.data());
        } else {
            for (char letter : text) {
                Call(base + GLuint(letter));
            }
        }
    }

private:
    bool recorded;
    // Functions that capture a Lists by reference are stored in that same object, so it must stay
    // where it is while they can be called.
    std::map<GLuint, std::function<void()>> defined;
};

// Also called between glBegin and glEnd, where GL allows material changes. It sets both faces, so
// it replaces whatever diffuse colour either side had.
void Colorful(float a, float b, float c) {
    const float color[] = {a, b, c, 1};
    glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE, color);
}

void Light() {
    // The last component 0 makes this a direction. GL transforms it by the modelview matrix of
    // this moment, so the programs call Light before they rotate or move anything.
    const float place[] = {1, 2, 3, 0};
    glLightfv(GL_LIGHT0, GL_POSITION, place);
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    // Needed for normals that are not of unit length, such as (0, 1, 1) in TwoSides.
    glEnable(GL_NORMALIZE);
    glEnable(GL_DEPTH_TEST);
}

void Gear(float radius, int teeth) {
    // The angle of one tooth: 20 teeth give 18 degrees.
    const float step = 2 * float(M_PI) / float(teeth);
    glShadeModel(GL_FLAT);
    glNormal3f(0, 0, 1);
    glBegin(GL_QUAD_STRIP);
    // The last round repeats the first pair of points to close the ring: 20 teeth need 21 pairs
    // for 20 quads.
    for (int i = 0; i <= teeth; ++i) {
        const float c = std::cos(float(i) * step), s = std::sin(float(i) * step);
        glVertex3f(0.3f * radius * c, 0.3f * radius * s, 0.1f);
        glVertex3f(radius * c, radius * s, 0.1f);
    }
    glEnd();
    glBegin(GL_QUAD_STRIP);
    for (int i = 0; i <= 2 * teeth; ++i) {
        // The rim goes in half steps, and even points stand out by a fifth: radius 0.4 alternates
        // between 0.48 and 0.4.
        const float angle = float(i) * step / 2, r = radius * (i & 1 ? 1 : 1.2f);
        glNormal3f(std::cos(angle), std::sin(angle), 0);
        glVertex3f(r * std::cos(angle), r * std::sin(angle), 0.1f);
        glVertex3f(r * std::cos(angle), r * std::sin(angle), -0.1f);
    }
    glEnd();
    // The shading changes in the middle of the list, so the rim stays flat while the inner wall is
    // smooth. The wall's normals point at the axis.
    glShadeModel(GL_SMOOTH);
    glBegin(GL_QUAD_STRIP);
    for (int i = 0; i <= teeth; ++i) {
        const float c = std::cos(float(i) * step), s = std::sin(float(i) * step);
        glNormal3f(-c, -s, 0);
        glVertex3f(0.3f * radius * c, 0.3f * radius * s, -0.1f);
        glVertex3f(0.3f * radius * c, 0.3f * radius * s, 0.1f);
    }
    glEnd();
}

void Gears(Lists& lists) {
    Light();
    lists.Define(1, [] { Colorful(0.8f, 0.1f, 0), Gear(0.4f, 20); });
    lists.Define(2, [] { Colorful(0, 0.8f, 0.2f), Gear(0.2f, 10); });
    // The second frame clears the first, so the picture that is compared has the gears at 10 and
    // -20 degrees. The first frame shows that the lists can be called again.
    for (int frame = 0; frame < 2; ++frame) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glPushMatrix();
        glRotatef(20, 1, 0.5f, 0);
        // The inner pair keeps the first gear's move and turn away from the second gear, which
        // starts from the shared tilt.
        glPushMatrix();
        glTranslatef(-0.3f, -0.2f, 0);
        glRotatef(float(10 * frame), 0, 0, 1);
        lists.Call(1);
        glPopMatrix();
        glTranslatef(0.4f, 0.1f, 0);
        glRotatef(float(-20 * frame), 0, 0, 1);
        lists.Call(2);
        glPopMatrix();
    }
}

void Letters(Lists& lists) {
    // Each row of a letter is a single byte. With the default alignment of 4, GL would step four
    // bytes per row and read past the 13 in the array.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (GLuint letter = 'a'; letter <= 'z'; ++letter) {
        GLubyte rows[13];
        for (GLuint i = 0; i < 13; ++i) {
            rows[i] = GLubyte(letter * (i + 3));
        }
        // The rows are captured by copy because the array is gone after this round, while the
        // function may run much later. Each bitmap moves the raster position on by 10 pixels,
        // which is what spaces the letters.
        lists.Define(1000 + letter, [=] { glBitmap(8, 13, 0, 2, 10, 0, rows); });
    }
    glColor3f(1, 1, 0);
    glRasterPos2f(-0.9f, 0.5f);
    lists.Write(1000, "hello");
    // The raster position took its colour when it was set, so this one first shows in "again",
    // after the next glRasterPos2f.
    glColor3f(0, 1, 1);
    lists.Write(1000, "world");  // in the colour of the raster position
    glRasterPos2f(-0.9f, 0);
    lists.Write(1000, "again");
}

// Letters of polygons, each of which moves the next one on.
void Outlines(Lists& lists) {
    for (GLuint letter = 'a'; letter <= 'e'; ++letter) {
        lists.Define(letter, [=] {
            // The number of corners follows from the letter: 'a' gives a triangle, 'e' a heptagon.
            const int corners = int(letter) - 'a' + 3;
            glBegin(GL_TRIANGLE_FAN);
            glVertex2f(0.5f, 0.5f);
            // One point more than there are corners, so that the fan closes on its first rim
            // point.
            for (int i = 0; i <= corners; ++i) {
                const float angle = 2 * float(M_PI) * float(i) / float(corners);
                glVertex2f(0.5f + 0.4f * std::cos(angle), 0.5f + 0.4f * std::sin(angle));
            }
            glEnd();
            // The move stays in the current matrix after the list ends, so the next letter lands
            // one unit further right. Under the scale of 0.3 that is 0.3 of the outer units.
            glTranslatef(1, 0, 0);
        });
    }
    glColor3f(1, 0.5f, 0);
    glPushMatrix();
    glTranslatef(-0.9f, 0, 0);
    glScalef(0.3f, 0.3f, 1);
    // The base is 0 because these lists are numbered by the character codes themselves.
    lists.Write(0, "abcde");
    // Undoes the five moves of the letters as well as the scale, so the second row starts from the
    // original matrix.
    glPopMatrix();
    glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    glTranslatef(-0.9f, -0.5f, 0);
    glScalef(0.3f, 0.3f, 1);
    lists.Write(0, "edcba");
}

void Arm(Lists& lists) {
    lists.Define(1, [] { glRectf(-0.05f, 0, 0.05f, 0.3f); });
    // The part takes its colour from here, and list 2 leaves the matrix at the end of the first
    // segment, turned by 30 degrees. Its callers have to save the matrix.
    lists.Define(2, [&] {
        glColor3f(0, 1, 0);
        lists.Call(1);
        glTranslatef(0, 0.3f, 0);
        glRotatef(30, 0, 0, 1);
        glColor3f(0, 0, 1);
        lists.Call(1);
    });
    lists.Define(3, [&] {
        for (int i = 0; i < 6; ++i) {
            // Without the pair, each arm would start where the previous one ended. Six turns of 60
            // degrees fill the circle.
            glPushMatrix();
            glRotatef(float(60 * i), 0, 0, 1);
            lists.Call(2);
            glPopMatrix();
        }
    });
    lists.Call(3);
    lists.Define(1, [] {  // a part is exchanged, and all that call it show the new one
        glBegin(GL_TRIANGLES);
        glVertex2f(-0.03f, 0);
        glVertex2f(0.03f, 0);
        glVertex2f(0, 0.2f);
        glEnd();
    });
    // Lists 2 and 3 are not defined again: their calls of list 1 find the new triangle. The turn
    // puts the new arms halfway between the old ones.
    glRotatef(30, 0, 0, 1);
    lists.Call(3);
}

// Thousands of triangles with normals, in parts of several materials.
void Model(Lists& lists) {
    Light();
    constexpr int slices = 60, stacks = 30;
    lists.Define(1, [] {
        // A point on the unit sphere serves as its own normal, and scaled by 0.7 as the position.
        const auto point = [](int slice, int stack) {
            const float a = 2 * float(M_PI) * float(slice) / slices, b = float(M_PI) * float(stack) / stacks;
            const float v[] = {std::sin(b) * std::cos(a), std::sin(b) * std::sin(a), std::cos(b)};
            glNormal3fv(v);
            glVertex3f(0.7f * v[0], 0.7f * v[1], 0.7f * v[2]);
        };
        // 30 stacks of 60 cells with two triangles each make 3600 triangles, with a material
        // change before each stack. Shininess rises from 10 to 97, within GL's limit of 128.
        for (int stack = 0; stack < stacks; ++stack) {
            const float specular[] = {1, 1, 1, 1};
            Colorful(float(stack % 3) / 2, float(stack % 5) / 4, 0.5f);
            glMaterialfv(GL_FRONT, GL_SPECULAR, specular);
            glMaterialf(GL_FRONT, GL_SHININESS, float(10 + 3 * stack));
            glBegin(GL_TRIANGLES);
            for (int slice = 0; slice < slices; ++slice) {
                // Two triangles share the diagonal of a cell. In the first stack the upper corners
                // meet at the pole, so the first of the two has no area.
                point(slice, stack), point(slice, stack + 1), point(slice + 1, stack);
                point(slice + 1, stack), point(slice, stack + 1), point(slice + 1, stack + 1);
            }
            glEnd();
        }
    });
    glRotatef(40, 1, 1, 0);
    lists.Call(1);
}

void MakeTexture(GLuint name, uint32_t step) {
    std::vector<uint32_t> texels(64);
    for (uint32_t i = 0; i < 64; ++i) {
        // On a little-endian machine the lowest byte is red and the highest is alpha, here opaque.
        // The steps in use keep each byte from carrying into the next: 0x010203 ends at red 189,
        // green 126 and blue 63.
        texels[i] = 0xFF000000 + i * step;
    }
    glBindTexture(GL_TEXTURE_2D, name);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    // The default minifying filter wants mipmaps, and with level 0 alone the texture would be
    // incomplete and not applied. The texture is still bound on return.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
}

void TexturedQuad() {
    glBegin(GL_QUADS);
    for (int i = 0; i < 4; ++i) {
        // Goes round the corners in the order (0, 0), (1, 0), (1, 1), (0, 1), as GL_QUADS needs.
        const float x = (i + 1) & 2 ? 1 : 0, y = i & 2 ? 1 : 0;
        glTexCoord2f(x, y);
        glVertex2f(x - 0.5f, y - 0.5f);
    }
    glEnd();
}

void Textures(Lists& lists) {
    // When recorded, the binding and the image are held in the list, so texture 5 gets its
    // contents only when list 1 is called.
    lists.Define(1, [] { MakeTexture(5, 0x010203); });
    lists.Define(2, [] { MakeTexture(6, 0x040100); });
    lists.Define(3, [] {
        glBindTexture(GL_TEXTURE_2D, 5);
        TexturedQuad();
        glMatrixMode(GL_TEXTURE);
        glPushMatrix();
        // Coordinates up to (3, 2) repeat the second texture three times across and twice up. The
        // matrix mode must go back to modelview before the move below.
        glScalef(3, 2, 1);
        glMatrixMode(GL_MODELVIEW);
        glBindTexture(GL_TEXTURE_2D, 6);
        glTranslatef(0.5f, 0.5f, 0);
        TexturedQuad();
        glMatrixMode(GL_TEXTURE);
        glPopMatrix();
        glMatrixMode(GL_MODELVIEW);
        // Left behind for what follows: the first call of this list draws under GL_REPLACE, the
        // second under GL_MODULATE and so tinted magenta.
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_MODULATE);
    });
    lists.Call(1);
    lists.Call(2);
    glEnable(GL_TEXTURE_2D);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glTranslatef(-0.5f, -0.5f, 0);
    lists.Call(3);
    glLoadIdentity();
    glScalef(0.5f, 0.5f, 1);
    glColor3f(1, 0, 1);
    lists.Call(3);
    glDisable(GL_TEXTURE_2D);
    // The move inside list 3 still applies under the scale of 0.5, so x from -1.5 to -1 lands at
    // -0.5 to -0.25.
    glRectf(-1.5f, 1, -1, 1.5f);
}

void GeneratedCoordinates(Lists& lists) {
    MakeTexture(5, 0x030201);
    lists.Define(1, [] {
        // s becomes 2x + 0.5, so the quad's x from -0.5 to 0.5 gives s from -0.5 to 1.5. No
        // generation is set for t, which still comes from glTexCoord2f.
        const float plane[] = {2, 0, 0, 0.5f};
        glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR);
        glTexGenfv(GL_S, GL_OBJECT_PLANE, plane);
        glEnable(GL_TEXTURE_GEN_S);
        glEnable(GL_TEXTURE_2D);
        TexturedQuad();
        // Changes the mode after the quad is drawn, so the quad called directly at the end takes s
        // from eye coordinates, while each call of the list sets the object mode again first.
        glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, GL_EYE_LINEAR);
    });
    glRotatef(20, 0, 0, 1);
    lists.Call(1);
    glTranslatef(0.3f, 0.2f, 0);
    lists.Call(1);
    TexturedQuad();
}

// Coordinates with r and q, also in a cube map and beside plain ones.
void SolidCoordinates(Lists& lists) {
    MakeTexture(5, 0x030201);
    std::vector<uint32_t> texels(16);
    for (GLenum face = 0; face < 6; ++face) {
        // Each face has one colour of its own: face 0 adds 0x3020 to the opaque black, face 5 adds
        // 0x600C0.
        std::fill(texels.begin(), texels.end(), 0xFF000000 + 0x20 * (face + 1) + (0x3000 << face));
        glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X_ARB + face, 0, GL_RGBA, 4, 4, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     texels.data());
    }
    glTexParameteri(GL_TEXTURE_CUBE_MAP_ARB, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    lists.Define(1, [] {
        glBegin(GL_QUADS);
        for (int i = 0; i < 4; ++i) {
            const float x = (i + 1) & 2 ? 1 : -1, y = i & 2 ? 1 : -1;
            // The two forms mean the same, since glTexCoord3f sets q to 1. Mixing them within one
            // primitive makes the number of components vary from vertex to vertex.
            i & 1 ? glTexCoord3f(2 * x, 2 * y, 1) : glTexCoord4f(2 * x, 2 * y, 1, 1);
            glVertex2f(x / 2, y / 2);
        }
        glEnd();
    });
    // The 2D target stays enabled in the second round, where the cube map takes precedence over
    // it.
    for (GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_CUBE_MAP_ARB}) {
        glEnable(target);
        glTranslatef(0.3f, 0.3f, 0);
        lists.Call(1);
    }
    // All three corners share (-2, 2, 1), the coordinates of the list's last corner.
    glBegin(GL_TRIANGLES);  // with the coordinates that the list left
    glVertex2f(-1.2f, -1.2f), glVertex2f(0, -1.2f), glVertex2f(-1.2f, 0);
    glEnd();
}

void StateAround(Lists& lists) {
    Light();
    const auto triangle = [] {
        glBegin(GL_TRIANGLES);
        glVertex2f(-0.3f, -0.3f), glVertex2f(0.3f, -0.3f), glVertex2f(0, 0.3f);
        glEnd();
    };
    lists.Define(1, triangle);
    lists.Define(2, [=] {
        // Chosen before tracking is enabled, because enabling copies the current colour into the
        // chosen material at once.
        glColorMaterial(GL_FRONT_AND_BACK, GL_DIFFUSE);
        glEnable(GL_COLOR_MATERIAL);
        glColor3f(0, 1, 1);
        triangle();
        // Red is left as the current colour and, through tracking, as the diffuse material, so it
        // reaches the list 1 that follows.
        glColor3f(1, 0, 0);
    });
    lists.Define(3, [=] {
        glDisable(GL_COLOR_MATERIAL);
        glNormal3f(0.7f, 0, 0.7f);
        triangle();
        // Nothing enables lighting again, so the later lists and triangles use the plain current
        // colour.
        glDisable(GL_LIGHTING);
    });
    glNormal3f(0, 0, 1);
    glColor3f(0, 0, 1);
    // List 1 sets no state and runs four times: at the start, after list 2, after list 3 and after
    // list 2 again. The triangle called directly after each list depends on what that list left.
    for (GLuint list : {1, 2, 1, 3, 1, 2, 1}) {
        glLoadIdentity();
        glTranslatef(-0.8f + 0.25f * float(list), 0, 0);
        lists.Call(list);
        glTranslatef(0, 0.5f, 0);
        triangle();
    }
}

// Primitives whose parts come from lists, and attributes that outlive the list that gave them.
void PartsOfPrimitives(Lists& lists) {
    lists.Define(1, [] {
        glColor3ub(255, 128, 0);
        glVertex2f(-0.5f, -0.5f);
        glColor3ub(0, 128, 255);
        glVertex2f(0.5f, -0.5f);
        glColor3ub(0, 255, 0);
    });
    // The primitive is opened here and closed by list 3, so neither list is complete by itself.
    // The polygon gets seven vertices: one here, two from each call of list 1, one called directly
    // and one from list 3.
    lists.Define(2, [] { glBegin(GL_POLYGON), glVertex2f(-0.7f, 0); });
    lists.Define(3, [] { glVertex2f(0, 0.7f), glEnd(), glColor4f(1, 0, 1, 0.5f); });
    glColor3f(1, 1, 1);
    lists.Call(2);
    lists.Call(1);
    lists.Call(1);
    // Takes the green that list 1 set after its last vertex.
    glVertex2f(0.7f, 0);
    lists.Call(3);
    glRectf(-1, 0.8f, 1, 1);
    glBegin(GL_LINE_LOOP);
    lists.Call(1);
    lists.Call(3);
    // Six vertices make three lines, and their pairs cross the borders of the lists: the second
    // line goes from (0, 0) to list 1's first point, the third from its second point to (0.9,
    // 0.9).
    lists.Define(4, [&] {
        glBegin(GL_LINES);
        lists.Call(1);
        glVertex2f(0, 0);
        lists.Call(1);
        glVertex2f(0.9f, 0.9f);
        glEnd();
    });
    glRotatef(40, 0, 0, 1);
    lists.Call(4);
}

void Patch(Lists& lists) {
    Light();
    lists.Define(1, [] {
        float points[4][4][3];
        for (int i = 0; i < 16; ++i) {
            float* point = points[i / 4][i % 4];
            point[0] = 0.4f * float(i / 4) - 0.6f;
            point[1] = 0.4f * float(i % 4) - 0.6f;
            point[2] = (i * 7 % 5) * 0.2f;
        }
        // The strides count floats: 12 leads to the next row of points along u, 3 to the next
        // point along v. GL copies the control points, so the local array may go.
        glMap2f(GL_MAP2_VERTEX_3, 0, 1, 12, 4, 0, 1, 3, 4, points[0][0]);
        glEnable(GL_MAP2_VERTEX_3);
        // No normals are given for the mesh, so lighting relies on those that GL derives from the
        // surface.
        glEnable(GL_AUTO_NORMAL);
        glMapGrid2f(8, 0, 1, 6, 0, 1);
    });
    lists.Define(2, [] {
        glEvalMesh2(GL_FILL, 0, 8, 0, 6);
        glDisable(GL_LIGHTING);
        glColor3f(1, 1, 1);
        glEvalMesh2(GL_LINE, 0, 4, 0, 3);
        glBegin(GL_TRIANGLES);
        // The grid point (3, 5) of the 8 by 6 grid is u = 3/8, v = 5/6. The first corner is still
        // white, the other two are red.
        glEvalCoord2f(0.1f, 0.1f), glColor3f(1, 0, 0), glEvalPoint2(3, 5), glEvalCoord2f(0.9f, 0.2f);
        glEnd();
    });
    lists.Call(1);
    glRotatef(30, 1, 0, 0);
    lists.Call(2);
}

void Arrays(Lists& lists) {
    // Static, so that the pointers given to GL stay valid and the lambdas can use the arrays
    // without capturing them.
    static float places[6][3], colors[6][3], dark[6][3];
    static float interleaved[6][6];
    const auto fill = [](float size) {
        for (int i = 0; i < 6; ++i) {
            const float angle = float(M_PI) * float(i) / 3;
            places[i][0] = interleaved[i][3] = size * std::cos(angle);
            places[i][1] = interleaved[i][4] = size * std::sin(angle);
            // Point i gets one bright channel, shifted by one in the interleaved copy, so the two
            // sources can be told apart: point 0 is red in one and green in the other.
            colors[i][i % 3] = interleaved[i][(i + 1) % 3] = size;
            dark[i][2] = float(i) / 6;
        }
    };
    lists.Define(1, [=] {
        fill(0.9f);
        glVertexPointer(3, GL_FLOAT, 0, places);
        glColorPointer(3, GL_FLOAT, 0, colors);
        glEnableClientState(GL_VERTEX_ARRAY);
        glEnableClientState(GL_COLOR_ARRAY);
        glDrawArrays(GL_TRIANGLE_FAN, 0, 6);
        // A draw reads its arrays while the list is compiled, so the fan above keeps size 0.9
        // although the arrays shrink here.
        fill(0.6f);
        static constexpr GLushort elements[] = {0, 2, 4, 1, 3, 5};
        glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, elements);
        glDisableClientState(GL_COLOR_ARRAY);
        // Drawing with a colour array leaves the current colour undefined, so it has to be set
        // before the lines.
        glColor3f(1, 1, 1);
        glBegin(GL_LINE_STRIP);
        for (int i : {0, 3, 5, 2}) {
            glArrayElement(i);
        }
        glEnd();
        // Also enables the vertex and colour arrays and points both at the interleaved data,
        // replacing the earlier pointers.
        glInterleavedArrays(GL_C3F_V3F, 0, interleaved);
        glScalef(0.5f, 0.5f, 1);
        glDrawArrays(GL_POLYGON, 0, 6);
        glDisableClientState(GL_COLOR_ARRAY);
        glEnableClientState(GL_SECONDARY_COLOR_ARRAY_EXT);
        ExtensionProc<PFNGLSECONDARYCOLORPOINTEREXTPROC>("glSecondaryColorPointerEXT")(3, GL_FLOAT, 0, dark);
        // Adds the secondary colour without lighting: red 0.5 plus a blue that grows from 0 to 5/6
        // over the six points.
        glEnable(GL_COLOR_SUM_EXT);
        glColor3f(0.5f, 0, 0);
        glScalef(0.5f, 0.5f, 1);
        glDrawArrays(GL_TRIANGLE_STRIP, 0, 6);
        glDisableClientState(GL_SECONDARY_COLOR_ARRAY_EXT);
        glDisable(GL_COLOR_SUM_EXT);
    });
    // Upsets the arrays after recording. The recorded list must not notice, and the direct calls
    // fill them again themselves.
    fill(0.1f);
    lists.Call(1);
}

void SavedAttributes(Lists& lists) {
    lists.Define(1, [] {
        // The matching pop is in list 2, so the attribute stack stays one deeper between the two
        // calls and the rectangle drawn there is a dashed yellow outline.
        glPushAttrib(GL_CURRENT_BIT | GL_ENABLE_BIT | GL_POLYGON_BIT | GL_TRANSFORM_BIT);
        glColor3f(1, 1, 0);
        glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
        glEnable(GL_LINE_STIPPLE);
        // The pattern belongs to none of the saved groups and outlives the pop. The enable does
        // belong to one, so the wide line at the end is solid and green.
        glLineStipple(2, 0x3333);
        glRectf(-0.5f, -0.5f, 0.5f, 0.5f);
    });
    lists.Define(2, [] { glPopAttrib(); });
    glColor3f(0, 1, 0);
    lists.Call(1);
    glRectf(-0.7f, -0.7f, 0.7f, 0.7f);
    lists.Call(2);
    glRectf(-0.2f, -0.2f, 0.2f, 0.2f);
    glLineWidth(3);
    glBegin(GL_LINES);
    glVertex2f(-1, 1), glVertex2f(1, -1);
    glEnd();
}

// One list drawn several times under other state: faces, edges above them, a mirror image within a stencil.
void Passes(Lists& lists) {
    glEnable(GL_DEPTH_TEST);
    lists.Define(1, [] {
        glBegin(GL_QUAD_STRIP);
        for (int i = 0; i <= 12; ++i) {
            const float angle = float(M_PI) * float(i) / 6;
            for (float z : {-0.3f, 0.3f}) {
                glVertex3f(0.4f * std::cos(angle), z, 0.4f * std::sin(angle));
            }
        }
        glEnd();
    });
    lists.Define(2, [&] {
        glColor3f(0.2f, 0.4f, 0.8f);
        glEnable(GL_POLYGON_OFFSET_FILL);
        // Pushes the faces slightly back in depth, so that the edges drawn from the same points
        // pass the depth test.
        glPolygonOffset(1, 1);
        lists.Call(1);
        glDisable(GL_POLYGON_OFFSET_FILL);
        glColor3f(1, 1, 1);
        glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
        lists.Call(1);
        glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
    });
    lists.Define(3, [] {
        glEnable(GL_STENCIL_TEST);
        glStencilFunc(GL_ALWAYS, 1, 1);
        // Writes 1 to the stencil where the rectangle passes the depth test. With the colour mask
        // off it leaves no visible trace.
        glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
        glColorMask(0, 0, 0, 0);
        glRectf(-0.8f, -0.9f, 0.8f, -0.3f);
        glColorMask(1, 1, 1, 1);
        glStencilFunc(GL_EQUAL, 1, 1);
        glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
        // The rectangle also wrote depth, and the old image is still in the buffer. Either could
        // hide the mirror image.
        glClear(GL_DEPTH_BUFFER_BIT);
        glEnable(GL_BLEND);
        glBlendFunc(GL_ONE, GL_ONE);
    });
    glTranslatef(0, 0.2f, 0);
    glRotatef(20, 1, 0, 0);
    lists.Call(2);
    glLoadIdentity();
    lists.Call(3);
    glTranslatef(0, -0.6f, 0);
    // The negative scale turns the same list upside down, and the stencil test keeps it within the
    // rectangle.
    glScalef(1, -1, 1);
    glRotatef(20, 1, 0, 0);
    lists.Call(2);
}

void Pixels(Lists& lists) {
    lists.Define(1, [] {
        GLubyte image[16][16][3];
        for (int i = 0; i < 256; ++i) {
            image[i / 16][i % 16][0] = GLubyte(i);
            image[i / 16][i % 16][1] = GLubyte(255 - i);
            // Wraps at 256: i = 52 gives 260, stored as 4.
            image[i / 16][i % 16][2] = GLubyte(i * 5);
        }
        glClearColor(0, 0, 0.3f, 0);
        glEnable(GL_SCISSOR_TEST);
        glScissor(10, 10, 70, 60);
        glClear(GL_COLOR_BUFFER_BIT);
        glDisable(GL_SCISSOR_TEST);
        glRasterPos2f(-0.5f, -0.5f);
        glDrawPixels(16, 16, GL_RGB, GL_UNSIGNED_BYTE, image);
        // Drawing pixels does not move the raster position, so the second image covers the first
        // from the same corner, now 32 by 24 pixels.
        glPixelZoom(2, 1.5f);
        glPixelTransferf(GL_RED_SCALE, 0.5f);
        glDrawPixels(16, 16, GL_RGB, GL_UNSIGNED_BYTE, image);
        glRasterPos2f(0.1f, 0.1f);
        glCopyPixels(12, 12, 40, 30, GL_COLOR);
        // The red scale is put back but the zoom is not, so the second call of the list draws its
        // first image enlarged too.
        glPixelTransferf(GL_RED_SCALE, 1);
    });
    glRectf(-1, -1, 0, 0);
    lists.Call(1);
    lists.Call(1);
}

void FogAndPlanes(Lists& lists) {
    lists.Define(1, [] {
        const double plane[] = {1, 1, 0, 0.3};
        const float color[] = {0.5f, 0.5f, 0.6f, 1};
        // GL stores the plane in eye coordinates under the matrix of this call, here the identity:
        // it keeps x + y + 0.3 >= 0. The later move shifts the strip, not the plane.
        glClipPlane(GL_CLIP_PLANE1, plane);
        glFogi(GL_FOG_MODE, GL_LINEAR);
        glFogf(GL_FOG_START, 0);
        glFogfv(GL_FOG_COLOR, color);
        glEnable(GL_FOG);
    });
    lists.Define(2, [] {
        glBegin(GL_TRIANGLE_STRIP);
        for (int i = 0; i < 8; ++i) {
            glColor3f(1, float(i & 1), 0);
            glVertex3f(0.25f * float(i) - 0.9f, i & 1 ? 0.6f : -0.6f, 0.12f * float(i) - 0.8f);
        }
        glEnd();
    });
    lists.Call(1);
    lists.Call(2);
    glEnable(GL_CLIP_PLANE1);
    glTranslatef(0.1f, 0.1f, 0.1f);
    lists.Call(2);
    glDisable(GL_CLIP_PLANE1);
    glScalef(0.5f, 0.3f, 0.5f);
    lists.Call(2);
}

// Polygons as a tessellator gives them, drawn as outlines.
void Edges(Lists& lists) {
    lists.Define(1, [] {
        glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
        glBegin(GL_TRIANGLES);
        for (int i = 0; i < 12; ++i) {
            // The flag covers the edge that starts at its vertex, so the edge from the second to
            // the third corner of each triangle is left out.
            glEdgeFlag(i % 3 != 1);
            glVertex2f(0.8f * std::cos(float(i * i)), 0.8f * std::sin(float(i * i)));
        }
        glEnd();
        glPolygonMode(GL_FRONT_AND_BACK, GL_POINT);
        glPointSize(4);
        glBegin(GL_POLYGON);
        glVertex2f(-0.5f, -0.5f), glVertex2f(0.5f, -0.5f), glEdgeFlag(0), glVertex2f(0.5f, 0.5f);
        glEnd();
    });
    lists.Call(1);
    // The list leaves point mode and a flag of 0 behind. Points appear just for vertices whose
    // flag is set, so this triangle adds none.
    glBegin(GL_TRIANGLES);
    glVertex2f(-0.9f, -0.9f), glVertex2f(0.9f, -0.9f), glVertex2f(0, 0.9f);
    glEnd();
}

void TwoSides(Lists& lists) {
    Light();
    glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1);
    lists.Define(1, [] {
        const float red[] = {1, 0, 0, 1}, green[] = {0, 1, 0, 1}, place[] = {0, 0, 2, 1};
        glMaterialfv(GL_FRONT, GL_DIFFUSE, red);
        glMaterialfv(GL_BACK, GL_DIFFUSE, green);
        glLightfv(GL_LIGHT1, GL_POSITION, place);  // where the matrix puts it
        glLightfv(GL_LIGHT1, GL_DIFFUSE, green);
        glEnable(GL_LIGHT1);
    });
    lists.Define(2, [] {
        glBegin(GL_QUADS);
        for (int i = 0; i < 8; ++i) {
            if (i % 4 == 2) {
                // Takes effect from the third corner on and sets both faces, so the second quad
                // starts with the colour of the first one's end.
                Colorful(0.1f * float(i), 0.5f, 0.1f);  // between two corners
            }
            glNormal3f(0, float(i & 1), 1);
            // The second quad has its x negated, which reverses its winding and shows its back.
            glVertex3f(((i + 1) & 2 ? 0.8f : 0.1f) * (i < 4 ? 1 : -1), i & 2 ? 0.5f : -0.5f, 0);
        }
        glEnd();
    });
    glTranslatef(0.2f, 0, 0);
    lists.Call(1);
    // The list has already fixed the second light at (0.2, 0, 2) in eye space, so this turns the
    // quads and not the light.
    glRotatef(30, 0, 1, 0);
    lists.Call(2);
}

void VertexProgram(Lists& lists) {
    const std::string text =
        "!!ARBvp1.0 ATTRIB v = vertex.position; PARAM p = program.env[3]; ADD result.position, v, p;"
        "MOV result.color, vertex.attrib[7]; END";
    lists.Define(1, [=] {
        // The program adds this to the raw vertex and uses no matrix: x from -0.5 to 0.5 ends up
        // at -0.3 to 0.7. The last 0 keeps w at 1.
        const float offset[] = {0.2f, 0.1f, 0, 0};
        ExtensionProc<PFNGLPROGRAMSTRINGARBPROC>("glProgramStringARB")(
            GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(text.size()), text.data());
        ExtensionProc<PFNGLPROGRAMENVPARAMETER4FVARBPROC>("glProgramEnvParameter4fvARB")(GL_VERTEX_PROGRAM_ARB, 3,
                                                                                         offset);
    });
    lists.Define(2, [] {
        const auto attrib = ExtensionProc<PFNGLVERTEXATTRIB3FARBPROC>("glVertexAttrib3fARB");
        glEnable(GL_VERTEX_PROGRAM_ARB);
        glBegin(GL_QUADS);
        for (int i = 0; i < 4; ++i) {
            // The attribute must come before glVertex2f, which emits the vertex with the values
            // current then.
            attrib(7, float(i & 1), 0.5f, 0.3f * float(i));
            glVertex2f((i + 1) & 2 ? 0.5f : -0.5f, i & 2 ? 0.5f : -0.5f);
        }
        glEnd();
        glDisable(GL_VERTEX_PROGRAM_ARB);
    });
    lists.Call(1);
    lists.Call(2);
}

void FogCoordinates(Lists& lists) {
    lists.Define(1, [] {
        const auto fogCoord = ExtensionProc<PFNGLFOGCOORDFEXTPROC>("glFogCoordfEXT");
        glFogi(GL_FOG_COORDINATE_SOURCE_EXT, GL_FOG_COORDINATE_EXT);
        glFogi(GL_FOG_MODE, GL_LINEAR);
        glEnable(GL_FOG);
        glBegin(GL_TRIANGLE_FAN);
        for (int i = 0; i < 6; ++i) {
            // With the default range of 0 to 1, the values 0, 0.5 and 1 mean no fog, half and full
            // fog. They replace the depth as the source.
            fogCoord(float(i % 3) / 2);
            glVertex2f(0.8f * std::cos(float(i)), 0.8f * std::sin(float(i)));
        }
        glEnd();
    });
    lists.Call(1);
}

const struct {
    const char* name;
    void (*run)(Lists&);
} Programs[] = {
    {"gears", Gears},
    {"letters", Letters},
    {"outlines", Outlines},
    {"arm", Arm},
    {"model", Model},
    {"textures", Textures},
    {"generated coordinates", GeneratedCoordinates},
    {"solid coordinates", SolidCoordinates},
    {"state around lists", StateAround},
    {"parts of primitives", PartsOfPrimitives},
    {"patch", Patch},
    {"arrays", Arrays},
    {"saved attributes", SavedAttributes},
    {"passes", Passes},
    {"pixels", Pixels},
    {"fog and planes", FogAndPlanes},
    {"edges", Edges},
    {"two sides", TwoSides},
    {"vertex program", VertexProgram},
    {"fog coordinates", FogCoordinates},
};

// Each run gets a window of its own, so state that a program leaves behind cannot reach the next
// run. The picture is taken while the window still exists.
Picture Show(void (*program)(Lists&), bool recorded) {
    TestWindow window({.client = {0, 0, 96, 96}});
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    Lists lists(recorded);
    program(lists);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    return DrawnPicture();
}

class ListedPrograms : public ChipTest {};
FOR_EACH_CHIP(ListedPrograms);
FOR_OTHER_CHIPS(ListedPrograms);

TEST_P(ListedPrograms, ShowWhatTheCallsShow) {
    for (const auto& row : Programs) {
        const Picture expected = Show(row.run, false);
        // Guards the comparison below, which two blank pictures would pass: the count must be
        // under 9016 of the 9216 pixels.
        EXPECT_LT(expected.Count(0), 96 * 96 - 200) << row.name;
        EXPECT_TRUE(Show(row.run, true) == expected) << row.name;
    }
}

}  // namespace
