// A primitive looks the same whoever transforms and whoever draws it: the chip, the driver for the chip, the processor.
#include <algorithm>
#include <cmath>
#include <vector>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

// The view opens half a unit to each side at distance 1, so at the ring's distance of 2.5 it
// reaches about 1.25 to each side: a ring of radius 0.8 fits and one of radius 2 leaves it.
// GL_MODELVIEW stays selected, and the scenes count on that when they rotate or translate without
// choosing a matrix.
void Perspective() {
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 20);
    glMatrixMode(GL_MODELVIEW);
    glLoadIdentity();
    glTranslatef(0, 0, -2.5f);
    glRotatef(25, 1, 1, 0);
}

// Goes once around a circle without repeating the first vertex. Even vertices lie at 0.6 of the
// radius and odd ones on it, so strips become a jagged band. Quads keep the full radius for each
// vertex, as four neighbours in a zigzag wouldn't make a convex outline. The height waves three
// times per turn, so the shape isn't flat.
void Ring(GLenum mode, int count, float radius = 0.8f) {
    glBegin(mode);
    for (int i = 0; i < count; ++i) {
        const float angle = 6.2831853f * float(i) / float(count),
                    r = i & 1 || mode == GL_QUADS ? radius : radius * 0.6f;
        glColor4f(0.5f + 0.5f * std::cos(angle), 0.5f + 0.5f * std::sin(angle), 0.3f, 0.7f);
        glNormal3f(std::cos(angle), std::sin(angle), 0.6f);
        glVertex3f(r * std::cos(angle), r * std::sin(angle), 0.2f * std::sin(3 * angle));
    }
    glEnd();
}

// A band from far on the left: its first parts are out of sight.
void Enter(GLenum mode) {
    // The x runs from -12 at i = 0 to 1.3 at i = 399. Under the turn that Perspective sets, the
    // far left end even lies behind the eye: x = -12 gives an eye z of about +1. So the band
    // crosses the plane of the eye and the near plane before it comes into view from the side.
    glBegin(mode);
    for (int i = 0; i < 400; ++i) {
        const float angle = float(i) / 9;
        glColor4f(0.5f + 0.5f * std::cos(angle), 0.5f + 0.5f * std::sin(angle), 0.3f, 0.7f);
        glNormal3f(std::cos(angle), std::sin(angle), 0.6f);
        glVertex3f(float(i - 360) / 30, i & 1 ? 0.6f : -0.5f, 0.2f * std::sin(3 * angle));
    }
    glEnd();
}

void Light() {
    const float position[] = {1, 1, 2, 1}, specular[] = {1, 1, 1, 1};
    // The position is transformed by the matrix of this moment. What is rotated afterwards turns
    // the shape and leaves the light where it is.
    glLightfv(GL_LIGHT0, GL_POSITION, position);
    glMaterialfv(GL_FRONT_AND_BACK, GL_SPECULAR, specular);
    glMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, 20);
    glEnable(GL_LIGHT0);
    glEnable(GL_LIGHTING);
}

// Turns the shape by half a turn after the light is placed, so that sides which faced away now
// face the eye and take the red back material. Lines and points have no back in GL and take the
// front colour, even where they are wide enough to be drawn as areas.
void ShowRedBacks() {
    const float red[] = {1, 0, 0, 1};
    glMaterialfv(GL_BACK, GL_AMBIENT_AND_DIFFUSE, red);
    glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1);
    Light();
    glRotatef(180, 0, 1, 0);
}

void Floor() {  // reaches behind the eye
    glColor3f(0.8f, 0.4f, 0.8f);
    glBegin(GL_QUADS);
    const float corners[4][2] = {{-3, 2}, {3, 2}, {3, -12}, {-3, -12}};
    for (const auto& corner : corners) {
        glVertex3f(corner[0], -0.7f, corner[1]);
    }
    glEnd();
}

// Smooth images, so that a place that is found slightly beside shows little. The levels get darker.
void SetImage(GLenum target, int size, GLenum bindTo = 0, GLint format = GL_RGBA8) {
    // Goes down to the level of one texel, as a mipmap filter needs the whole chain: a size of 32
    // gives levels of 32, 16, 8, 4, 2 and 1.
    for (int level = 0; size >> level; ++level) {
        const int width = size >> level;
        std::vector<uint8_t> texels;
        for (int i = 0; i < width * width; ++i) {
            // Takes the middle of the texel, and one full wave per width, so that the image
            // continues without a seam where it repeats.
            const float x = 6.2831853f * (float(i % width) + 0.5f) / float(width),
                        y = 6.2831853f * (float(i / width) + 0.5f) / float(width);
            // The brightness is 120, 60 and 40 for the first three levels and starts again with
            // 120 at level 3. The factor of up to 2 below brings it to 240 at most, which still
            // fits a byte.
            const float light = 120.0f / float(1 + level % 3);
            // Positive cube faces have odd numbers and negative ones even numbers, so opposite
            // faces differ in blue, 200 against 40.
            texels.insert(texels.end(), {uint8_t(light * (1 + std::sin(x))), uint8_t(light * (1 + std::cos(y))),
                                         uint8_t(target & 1 ? 200 : 40), uint8_t(127 * (1 + std::cos(x)))});
        }
        glTexImage2D(target, level, format, width, width, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    }
    // A face of a cube is a target for images alone. The filter and the switch belong to the cube
    // map as a whole, which the caller names in bindTo; 0 means that target serves for both.
    const GLenum object = bindTo ? bindTo : target;
    glTexParameteri(object, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    glEnable(object);
}

// Works on the active texture unit. S and T follow x and y by default in the linear modes, but the
// default plane of R is zero, so a linear R needs a plane from the caller.
void GenerateCoordinates(GLint mode, std::initializer_list<GLenum> coordinates = {GL_S, GL_T}) {
    for (GLenum coordinate : coordinates) {
        glTexGeni(coordinate, GL_TEXTURE_GEN_MODE, mode);
        // The four switches are numbered in the same order as the coordinates, so the distance
        // from GL_S leads from one to the other.
        glEnable(GL_TEXTURE_GEN_S + coordinate - GL_S);
    }
}

void TexturedFloor(float q = 1) {
    const float corners[4][2] = {{-3, 2}, {3, 2}, {3, -12}, {-3, -12}};
    glBegin(GL_QUADS);
    for (const auto& corner : corners) {
        const float s = corner[0] / 4, t = corner[1] / 4;
        // Scaling s and t by the same q that divides them later leaves the image where it was: the
        // corner (-3, 2) has s = -0.75 and t = 0.5, and with q = 2 it passes -1.5, 1, 0, 2 for the
        // same place. So a constant q changes the way through the driver but not the picture.
        q == 1 ? glTexCoord2f(s, t) : glTexCoord4f(s * q, t * q, 0, q);
        glVertex3f(corner[0], -0.7f, corner[1]);
    }
    glEnd();
}

// Scenes have no captures, so they convert to plain function pointers. They may leave state
// behind, because Draw opens a window for each run. They also run while a display list is being
// compiled, so whatever is added here has to work from a list too.
const struct {
    const char* name;
    void (*draw)();
} Scenes[] = {
    {"triangles", [] { Ring(GL_TRIANGLES, 99); }},
    {"strip", [] { Ring(GL_TRIANGLE_STRIP, 100); }},
    {"fan", [] { Ring(GL_TRIANGLE_FAN, 61); }},
    {"quads", [] { Ring(GL_QUADS, 24); }},
    {"quad strip", [] { Ring(GL_QUAD_STRIP, 90); }},
    {"polygon", [] { Ring(GL_POLYGON, 7, 1); }},
    {"lines", [] { Ring(GL_LINES, 50); }},
    {"loop", [] { Ring(GL_LINE_LOOP, 75); }},
    {"points", [] { Ring(GL_POINTS, 75); }},
    {"points that get smaller",
     [] {
         // The size is divided by the root of 0.5 * d * d. At the distance of 2.5, 12 becomes 12 /
         // sqrt(3.125), about 6.8.
         const float attenuation[] = {0, 0, 0.5f};
         ExtensionProc<PFNGLPOINTPARAMETERFVARBPROC>("glPointParameterfvARB")(GL_POINT_DISTANCE_ATTENUATION_ARB,
                                                                              attenuation);
         glPointSize(12), Ring(GL_POINTS, 30);
     }},
    {"points that get smaller in a parallel view",
     [] {
         // In a parallel view the w of a clipped place is 1 everywhere, so the distance has to
         // come from the place before the eye. With this factor a size of 20 is 8 at distance 2.5.
         // The further turn by 60 degrees spreads the distances.
         const float attenuation[] = {0, 0, 1};
         ExtensionProc<PFNGLPOINTPARAMETERFVARBPROC>("glPointParameterfvARB")(GL_POINT_DISTANCE_ATTENUATION_ARB,
                                                                              attenuation);
         glMatrixMode(GL_PROJECTION), glLoadIdentity(), glOrtho(-1, 1, -1, 1, 1, 20), glMatrixMode(GL_MODELVIEW);
         glRotatef(60, 1, 0, 0), glPointSize(20), Ring(GL_POINTS, 30);
     }},
    {"wide lines", [] { glLineWidth(5), Ring(GL_LINE_LOOP, 20), Ring(GL_LINES, 50, 0.5f); }},
    {"wide lines, lit", [] { Light(), glLineWidth(4), Ring(GL_LINE_STRIP, 75); }},
    {"wide lines, flat",
     [] { glShadeModel(GL_FLAT), glEnable(GL_CULL_FACE), glCullFace(GL_FRONT), glLineWidth(6), Ring(GL_LINES, 20); }},
    {"wide lines of two sides", [] { ShowRedBacks(), glLineWidth(4), Ring(GL_LINE_LOOP, 20); }},
    {"wide lines out of sight", [] { glLineWidth(5), Enter(GL_LINE_STRIP), Ring(GL_LINE_LOOP, 20, 2); }},
    {"wide lines beyond the viewport",
     [] {
         // The scissor is wider than the viewport by 20 on each side. GL clips the middle of a
         // line to the view, not its width, so the corners at the top and bottom edge let a line
         // of width 9 spill over the viewport, and those pixels have to appear.
         glViewport(30, 30, 60, 60), glEnable(GL_SCISSOR_TEST), glScissor(10, 10, 100, 100), glLoadIdentity();
         glMatrixMode(GL_PROJECTION), glLoadIdentity(), glLineWidth(9), Ring(GL_LINE_LOOP, 4, 1);
     }},
    {"wide lines of a shadow",
     [] {
         // Column by column, this sends each place to y = -0.6, with x + 0.4y and z + 0.7y for the
         // others. Such a matrix has no inverse, so the width of the lines can't be found by going
         // back from the screen to the object.
         const float flat[16] = {1, 0, 0, 0, 0.4f, 0, 0.7f, 0, 0, 0, 1, 0, 0, -0.6f, 0, 1};
         glMultMatrixf(flat), glLineWidth(5), Ring(GL_LINE_LOOP, 20);
     }},
    {"large points", [] { glPointSize(7), Ring(GL_POINTS, 60), Ring(GL_POINTS, 20, 2); }},
    {"large points, lit", [] { ShowRedBacks(), glEnable(GL_CULL_FACE), glPointSize(6), Ring(GL_POINTS, 75); }},
    {"flat", [] { glShadeModel(GL_FLAT), Ring(GL_QUAD_STRIP, 80); }},
    {"lit", [] { Light(), Ring(GL_TRIANGLE_STRIP, 60); }},
    {"from out of sight", [] { Light(), Enter(GL_TRIANGLE_STRIP), glDisable(GL_LIGHTING), Enter(GL_LINE_LOOP); }},
    {"lit, flat", [] { Light(), glShadeModel(GL_FLAT), Ring(GL_QUADS, 60); }},
    {"two sides", [] { ShowRedBacks(), Ring(GL_TRIANGLES, 60); }},
    {"outlines of two sides", [] { ShowRedBacks(), glPolygonMode(GL_FRONT_AND_BACK, GL_LINE), Ring(GL_QUADS, 24); }},
    {"tracked colour", [] { glEnable(GL_COLOR_MATERIAL), Light(), Ring(GL_TRIANGLES, 60); }},
    {"sum of colours",
     [] {
         const auto secondary = ExtensionProc<PFNGLSECONDARYCOLOR3FEXTPROC>("glSecondaryColor3fEXT");
         glEnable(GL_COLOR_SUM);
         glBegin(GL_TRIANGLES);
         for (int i = 0; i < 3; ++i) {  // red is twice as bright as can be in the first corner, not halfway to it
             // Both colours have a red of 1 in the first corner, so the sum is 2 there and 0 in
             // the others. Halfway along a side it is 0.5 + 0.5 = 1, still full red. Adding and
             // clamping at the corners would give 0.5 there.
             glColor3f(float(i == 0), 0, 0.5f), secondary(float(i == 0), 0, 0);
             glVertex2i(2 * (i == 1) - 1, 2 * (i == 2) - 1);
         }
         glEnd();
     }},
    {"mist of its own",
     [] {
         const auto fogCoord = ExtensionProc<PFNGLFOGCOORDFEXTPROC>("glFogCoordfEXT");
         glFogi(GL_FOG_COORDINATE_SOURCE_EXT, GL_FOG_COORDINATE_EXT);
         glFogi(GL_FOG_MODE, GL_LINEAR);
         glEnable(GL_FOG);
         glBegin(GL_TRIANGLES);
         for (int i = 0; i < 3; ++i) {  // black at both ends of a side, but not between them
             // The linear fog runs from 0 to 1 by default, so a coordinate of 1 leaves nothing of
             // the yellow in the first corner, while the second corner is black itself. Halfway,
             // half the yellow keeps half its strength, a quarter. Fog mixed in at the corners
             // would leave the whole side black.
             glColor3f(float(i == 0), float(i == 0), float(i == 2)), fogCoord(float(i == 0));
             glVertex2i(2 * (i == 1) - 1, 2 * (i == 2) - 1);
         }
         glEnd();
     }},
    {"culled", [] { glEnable(GL_CULL_FACE), Ring(GL_TRIANGLE_FAN, 30), glCullFace(GL_FRONT), Ring(GL_TRIANGLES, 60); }},
    {"outlines", [] { glPolygonMode(GL_FRONT_AND_BACK, GL_LINE), Ring(GL_QUAD_STRIP, 50), Ring(GL_POLYGON, 9, 1); }},
    {"wide outlines",
     [] {
         glPolygonMode(GL_FRONT_AND_BACK, GL_LINE), glLineWidth(3), Ring(GL_QUAD_STRIP, 50), Ring(GL_POLYGON, 9, 1);
         // Culling goes by the facing of the triangle, before its outline becomes wide lines.
         glLineWidth(5), glEnable(GL_CULL_FACE), Ring(GL_TRIANGLES, 30, 0.5f);
     }},
    {"large corners", [] { glPolygonMode(GL_FRONT_AND_BACK, GL_POINT), glPointSize(5), Ring(GL_TRIANGLE_FAN, 24); }},
    {"corners", [] { glPolygonMode(GL_FRONT_AND_BACK, GL_POINT), Ring(GL_QUADS, 24); }},
    {"floor", Floor},
    {"depth",
     [] {
         glEnable(GL_DEPTH_TEST), Floor(), Ring(GL_TRIANGLES, 60);
         // Negative values pull the quads towards the eye in depth, on top of the small shift in
         // z, so they compete with the triangles already in the depth buffer.
         glEnable(GL_POLYGON_OFFSET_FILL), glPolygonOffset(-1, -4);
         glColor3f(1, 1, 1), glTranslatef(0, 0, 0.01f), Ring(GL_QUADS, 24);
     }},
    {"hidden lines",
     [] {
         // Pushes the filled strip back, so that the outlines of the same strip, which come later
         // at their true depth, pass the depth test. The offset is for fills and doesn't touch
         // polygons drawn as lines.
         glEnable(GL_DEPTH_TEST), glEnable(GL_POLYGON_OFFSET_FILL), glPolygonOffset(1, 1);
         glRotatef(50, 1, 0, 0), Ring(GL_QUAD_STRIP, 50);
         // Lighting without a light leaves the ambient share alone, 0.2 * 0.2 = 0.04, so the
         // outlines are nearly black and stand out from the coloured fill.
         glPolygonMode(GL_FRONT_AND_BACK, GL_LINE), glEnable(GL_LIGHTING), Ring(GL_QUAD_STRIP, 50);
     }},
    {"lines in front",
     [] {
         glEnable(GL_DEPTH_TEST), glRotatef(50, 1, 0, 0), Ring(GL_QUADS, 24);
         // The other way round: the fill keeps its depth and the outlines move forward.
         glEnable(GL_POLYGON_OFFSET_LINE), glPolygonOffset(-1, -1);
         glPolygonMode(GL_FRONT_AND_BACK, GL_LINE), glEnable(GL_LIGHTING), Ring(GL_QUADS, 24);
     }},
    {"blended", [] { glEnable(GL_BLEND), glBlendFunc(GL_SRC_ALPHA, GL_ONE), Floor(), Ring(GL_TRIANGLES, 60); }},
    {"fog",
     [] {
         const float color[] = {0.3f, 0.9f, 0.3f, 1};
         // With the default exponential mode, a distance of 2.5 gives exp(-1), so about 37 percent
         // of the colour remains.
         glFogfv(GL_FOG_COLOR, color), glFogf(GL_FOG_DENSITY, 0.4f);
         glEnable(GL_FOG), Ring(GL_TRIANGLES, 60);
     }},
    {"mist on both sides of the eye",
     [] {
         // With both matrices at identity the eye sits inside the ring, and the tilt puts parts of
         // it at positive and negative z, up to about 0.8. Nothing is clipped, and the fog has to
         // count the distance the same way on both sides. The w is 1 throughout and can't stand
         // for it.
         glMatrixMode(GL_PROJECTION), glLoadIdentity(), glMatrixMode(GL_MODELVIEW), glLoadIdentity();
         glRotatef(60, 1, 0, 0), glFogf(GL_FOG_DENSITY, 2), glEnable(GL_FOG), Ring(GL_TRIANGLES, 60);
     }},
    {"floor in the mist", [] { glFogi(GL_FOG_MODE, GL_LINEAR), glFogf(GL_FOG_END, 12), glEnable(GL_FOG), Floor(); }},
    {"textured floor", [] { SetImage(GL_TEXTURE_2D, 32), TexturedFloor(); }},
    {"textured floor in the mist",
     [] {
         glFogi(GL_FOG_MODE, GL_LINEAR), glFogf(GL_FOG_END, 12), glEnable(GL_FOG), SetImage(GL_TEXTURE_2D, 32),
             TexturedFloor();
     }},
    {"floor with a w in the mist",  // one half by calls, the other from an array
     [] {
         // Divided by w, these are two halves of the same floor: (-6, -1.4, 4, 2) is (-3, -0.7,
         // 2), and (1.5, -0.35, -6, 0.5) is (3, -0.7, -12). The fog has to go by the divided
         // distance, or the halves wouldn't meet at x = 0.
         const float places[8][4] = {{-6, -1.4f, 4, 2},        {0, -1.4f, 4, 2},     {0, -1.4f, -24, 2},
                                     {-6, -1.4f, -24, 2},      {0, -0.35f, 1, 0.5f}, {1.5f, -0.35f, 1, 0.5f},
                                     {1.5f, -0.35f, -6, 0.5f}, {0, -0.35f, -6, 0.5f}};
         glFogi(GL_FOG_MODE, GL_LINEAR), glFogf(GL_FOG_END, 12), glEnable(GL_FOG), SetImage(GL_TEXTURE_2D, 32);
         glBegin(GL_QUADS), std::for_each_n(places, 4, glVertex4fv), glEnd();
         // Covers no pixels, but puts a primitive with a w of 1 between the calls and the array.
         glRecti(0, 0, 0, 0);
         glVertexPointer(4, GL_FLOAT, 0, places), glEnableClientState(GL_VERTEX_ARRAY), glDrawArrays(GL_QUADS, 4, 4);
     }},
    {"triangle with a w in the mist, behind a projected texture",
     [] {
         glLoadIdentity(), glTranslatef(0, 0, -3), glFogi(GL_FOG_MODE, GL_LINEAR), glFogf(GL_FOG_END, 9);
         glEnable(GL_FOG), SetImage(GL_TEXTURE_2D, 32);
         // An empty primitive with a q of 2 goes first, then q returns to 1, so the triangle
         // follows directly on something projected.
         glTexCoord4f(0, 0, 0, 2), glRecti(0, 0, 0, 0), glTexCoord2f(0, 0);
         // The third corner is (0, 1, 0) given with a w of 3. Its eye z before the division is -9,
         // just where the fog ends, but its true distance is 3, as for the other two.
         glBegin(GL_TRIANGLES), glVertex2i(-1, -1), glVertex2i(1, -1), glVertex4i(0, 3, 0, 3), glEnd();
     }},
    {"compressed texture", [] { SetImage(GL_TEXTURE_2D, 32, 0, GL_COMPRESSED_RGBA), TexturedFloor(); }},
    {"projected texture", [] { SetImage(GL_TEXTURE_2D, 32), TexturedFloor(2); }},
    {"projected triangle before one with a w",
     [] {
         SetImage(GL_TEXTURE_2D, 32);
         glBegin(GL_TRIANGLES);
         // The first triangle has q = 2 and w = 1, the second q = 1 and w = 2. Both are in one
         // glBegin, so vertices with either need come together.
         for (float q : {2, 1}) {
             for (int i = 0; i < 3; ++i) {
                 glTexCoord4f(float(i == 1), float(i == 2), 0, q);
                 glVertex4f(float(i == 1) - q, float(i == 2) - 1, 0, 2 / q);
             }
         }
         glEnd();
     }},
    {"trapezoids",  // in perspective: their q changes inside them
     [] {
         glMatrixMode(GL_PROJECTION), glLoadIdentity(), glMatrixMode(GL_MODELVIEW), glLoadIdentity();
         SetImage(GL_TEXTURE_2D, 32);
         const auto secondary = ExtensionProc<PFNGLSECONDARYCOLOR3FEXTPROC>("glSecondaryColor3fEXT");
         // The third number is q. At the lower edge s / q runs from -1 / 1 to 1 / 1, at the upper
         // from -0.3 / 0.3 to 0.3 / 0.3, so the image spans the same range on both and narrows as
         // if in the distance. The places have no such w, so the colours must still run evenly.
         const float corners[4][3] = {{-1, 0, 1}, {1, 0, 1}, {0.3f, 1, 0.3f}, {-0.3f, 1, 0.3f}};
         for (int lower = 0; lower < 2; ++lower) {
             glBegin(GL_QUADS);
             for (const auto& [x, y, q] : corners) {
                 glColor3f(0.5f, q, 0.3f), secondary(0, 0, 1 - q);
                 glTexCoord4f(x, y * q, 0, q), glVertex2f(x, y - float(lower));
             }
             glEnd();
             // Takes effect for the second, lower trapezoid, so one is drawn without the secondary
             // colour and one with it. It can't be switched between glBegin and glEnd.
             glEnable(GL_COLOR_SUM);
         }
     }},
    {"trapezoid in the mist",
     [] {
         glMatrixMode(GL_PROJECTION), glLoadIdentity(), glMatrixMode(GL_MODELVIEW), glLoadIdentity();
         SetImage(GL_TEXTURE_2D, 32);
         glFogi(GL_FOG_MODE, GL_LINEAR), glEnable(GL_FOG);
         glBegin(GL_TRIANGLES);
         for (int i = 0; i < 3; ++i) {  // the mist runs evenly beside a texture that doesn't
             const float q = i == 2 ? 0.1f : 1;
             // Halfway from the first corner to the third, t is 0.05 and q is 0.55, so the image
             // is at 0.09 instead of 0.5. The fog, whose distance goes from 0 to 1 on that side,
             // is at 0.5 there.
             glTexCoord4f(float(i == 1) * q, float(i == 2) * q, 0, q);
             glVertex3f(i == 1 ? 1 : -1, i == 2 ? 1 : -1, i == 2 ? -1 : 0);
         }
         glEnd();
     }},
    {"places with a w, lit",
     [] {
         SetImage(GL_TEXTURE_2D, 32), GenerateCoordinates(GL_EYE_LINEAR), Light();
         const float position[] = {0.2f, 0.3f, 0.5f, 1};
         // Replaces the position from Light with one close to the band and lets the light fade
         // with distance, so the brightness of a vertex depends on its place after the division by
         // w.
         glLightfv(GL_LIGHT0, GL_POSITION, position), glLightf(GL_LIGHT0, GL_LINEAR_ATTENUATION, 0.5f);
         glBegin(GL_TRIANGLE_STRIP);
         for (int i = 0; i < 60; ++i) {
             // The first 20 vertices have a w of 1, later ones between 0.5 and 2. As x and y are
             // multiplied by it, the band keeps its even shape, and a change of w comes in the
             // middle of a strip.
             const float w = i < 20 ? 1 : 0.5f + float(i % 7) / 4;
             glVertex4f(w * (float(i / 2) / 15 - 1), w * (i & 1 ? 0.8f : -0.8f), 0, w);
         }
         glEnd();
     }},
    {"texture matrix",
     [] {
         SetImage(GL_TEXTURE_2D, 32);
         glMatrixMode(GL_TEXTURE), glScalef(0.5f, 2, 1), glRotatef(30, 0, 0, 1), glMatrixMode(GL_MODELVIEW);
         TexturedFloor();
     }},
    {"two textures",
     [] {
         const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
         // Texture 2 is bound first because both units start with the same default texture:
         // without it the image for unit 0 would overwrite this one.
         activate(GL_TEXTURE1), glBindTexture(GL_TEXTURE_2D, 2), SetImage(GL_TEXTURE_2D, 16);
         // Comes after SetImage, which sets a mipmap filter. The coordinates are generated because
         // TexturedFloor gives its own to unit 0 alone.
         glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR), GenerateCoordinates(GL_OBJECT_LINEAR);
         activate(GL_TEXTURE0), SetImage(GL_TEXTURE_2D, 32), TexturedFloor();
     }},
    {"mirrored world",
     [] { SetImage(GL_TEXTURE_2D, 32), GenerateCoordinates(GL_SPHERE_MAP), Ring(GL_QUAD_STRIP, 60); }},
    {"cube map",
     [] {
         for (GLenum face = 0; face < 6; ++face) {
             SetImage(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 16, GL_TEXTURE_CUBE_MAP);
         }
         GenerateCoordinates(GL_REFLECTION_MAP, {GL_S, GL_T, GL_R}), Ring(GL_QUAD_STRIP, 60);
     }},
    {"volume",
     [] {
         std::vector<uint8_t> texels;
         for (int i = 0; i < 8 * 8 * 4; ++i) {
             // Three bytes per texel make rows of 24 bytes, a multiple of the default alignment of
             // 4, so the rows need no padding.
             texels.insert(texels.end(), {uint8_t(i % 8 * 36), uint8_t(i / 8 % 8 * 36), uint8_t(i / 64 * 80)});
         }
         const auto setImage = ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D");
         setImage(GL_TEXTURE_3D, 0, GL_RGB8, 8, 8, 4, 0, GL_RGB, GL_UNSIGNED_BYTE, texels.data());
         // There is one level, so the default filter, which asks for mipmaps, would leave the
         // texture incomplete and unused.
         glTexParameteri(GL_TEXTURE_3D, GL_TEXTURE_MIN_FILTER, GL_LINEAR), glEnable(GL_TEXTURE_3D);
         for (GLenum wrap : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T, GL_TEXTURE_WRAP_R}) {
             glTexParameteri(GL_TEXTURE_3D, wrap, GL_MIRRORED_REPEAT);
         }
         // These give t = y + 0.1 and r = 0.3x + 2z. The ring has negative coordinates too, where
         // the mirrored repeat shows.
         const float across[] = {0, 1, 0, 0.1f}, deep[] = {0.3f, 0, 2, 0};
         glTexGenfv(GL_T, GL_OBJECT_PLANE, across), glTexGenfv(GL_R, GL_OBJECT_PLANE, deep);
         GenerateCoordinates(GL_OBJECT_LINEAR, {GL_S, GL_T, GL_R}), Ring(GL_QUAD_STRIP, 60);
     }},
    {"textured lines",
     [] { SetImage(GL_TEXTURE_2D, 32), GenerateCoordinates(GL_OBJECT_LINEAR), Ring(GL_LINE_LOOP, 60); }},
    {"textured points",
     [] { SetImage(GL_TEXTURE_2D, 32), GenerateCoordinates(GL_OBJECT_LINEAR), Ring(GL_POINTS, 60); }},
    {"lit texture in the mist",
     [] {
         SetImage(GL_TEXTURE_2D, 32), GenerateCoordinates(GL_EYE_LINEAR);
         glLightModeli(GL_LIGHT_MODEL_COLOR_CONTROL, GL_SEPARATE_SPECULAR_COLOR);
         glEnable(GL_FOG), Light(), Ring(GL_TRIANGLE_STRIP, 60);
     }},
};

class Roads : public ChipTest {
protected:
    // Runs one scene in a window of its own and returns what it drew. The road is a setting that
    // decides who does the work. It is applied after the matrices and before the list begins, so
    // it is in force for the scene but never part of the list. The picture is taken while the
    // window still exists.
    static Picture Draw(void (*scene)(), void (*road)(), bool fromList = false) {
        TestWindow window({.client = {0, 0, 128, 128}});
        // Dithering would make equal colours differ from pixel to pixel.
        glDisable(GL_DITHER);
        glClearColor(0, 0, 0.2f, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        Perspective();
        road();
        if (fromList) {
            glNewList(1, GL_COMPILE);
        }
        scene();
        if (fromList) {
            glEndList();
            glCallList(1);
        }
        return DrawnPicture();
    }

    // The member hides the function of the same name, so the call needs the leading colons.
    static int Difference(const Picture& a, const Picture& b) { return ::Difference(a, b, 0, 0, a.width); }
};
FOR_EACH_CHIP(Roads);

TEST_P(Roads, LeadToTheSamePicture) {
    for (const auto& scene : Scenes) {
        const Picture byChip = Draw(scene.draw, [] {});
        // The first pixel stands for the background, and what differs from it counts as drawn.
        const int drawn = 128 * 128 - byChip.Count(byChip.pixels[0]);
        // A scene that draws nothing would agree on all roads and prove nothing.
        EXPECT_GT(drawn, 20) << scene.name;
        // The tolerance grows with the scene: 5000 drawn pixels allow 53, and the difference has
        // to stay below that.
        const int allowed = 3 + drawn / 100;
        const Picture byDriver = Draw(scene.draw, [] {
            // A plane of 0, 0, 0, 1 keeps whatever has a positive w, so it cuts nothing away, but
            // a user clip plane takes the transform from the chip.
            const double everything[] = {0, 0, 0, 1};
            glClipPlane(GL_CLIP_PLANE0, everything);
            glEnable(GL_CLIP_PLANE0);
        });
        EXPECT_LT(Difference(byChip, byDriver), allowed) << scene.name << ", by the driver, " << drawn;
        // Drawing to both buffers at once changes nothing in the picture, but moves the work to
        // the processor.
        const Picture byProcessor = Draw(scene.draw, [] { glDrawBuffer(GL_FRONT_AND_BACK); });
        EXPECT_LT(Difference(byChip, byProcessor), allowed) << scene.name << ", by the processor, " << drawn;
    }
}

TEST_P(Roads, StartFromListsToo) {
    for (const auto& scene : Scenes) {
        // Here the pictures have to be equal to the pixel, with no tolerance: a list mustn't
        // change the result at all.
        EXPECT_TRUE(Draw(
                        scene.draw, [] {}, true) == Draw(scene.draw, [] {}))
            << scene.name;
    }
}

// The same program on a machine whose chip leaves the transform to the driver.
TEST_P(Roads, LeadToTheSamePictureOnOtherChips) {
    // The pictures of the first chip are drawn before the loop, because the loop unloads the
    // driver and puts another chip in its place. They keep the order of Scenes, so one index
    // serves both.
    std::vector<Picture> byChip;
    for (const auto& scene : Scenes) {
        byChip.push_back(Draw(scene.draw, [] {}));
    }
    for (const Chip& chip : OtherChips) {
        Sim::UnloadDriver();
        UseChip(chip);
        for (size_t i = 0; i < std::size(Scenes); ++i) {
            const int drawn = 128 * 128 - byChip[i].Count(byChip[i].pixels[0]);
            const Picture byDriver = Draw(Scenes[i].draw, [] {});
            EXPECT_LT(Difference(byChip[i], byDriver), 3 + drawn / 100) << Scenes[i].name << ", " << chip.name;
        }
    }
}

TEST_P(Roads, LeadLinesToTheLastPixelOfTheWindow) {
    // The clip plane keeps its default of four zeros, for which each place gives 0 and counts as
    // inside.
    void (*const roads[])() = {[] {}, [] { glEnable(GL_CLIP_PLANE0); }, [] { glDrawBuffer(GL_FRONT_AND_BACK); }};
    // One unit is one pixel here, and 16.5 is the middle of pixel 16. The far ends are well
    // outside the window, so the lines have to be cut exactly at its edge.
    const float middle = 16.5f, ends[][2] = {{50.5f, middle}, {-20.5f, middle}, {middle, 50.5f}, {middle, -20.5f}};
    for (const auto& road : roads) {
        TestWindow window({.client = {0, 0, 32, 32}});
        glOrtho(0, 32, 0, 32, -1, 1);
        road();
        for (const auto& end : ends) {
            for (const bool leaves : {false, true}) {
                glClear(GL_COLOR_BUFFER_BIT);
                glBegin(GL_LINES);
                leaves ? glVertex2f(middle, middle) : glVertex2fv(end);
                leaves ? glVertex2fv(end) : glVertex2f(middle, middle);
                glEnd();
                // The pixel in the middle is left out where the line ends.
                const int expected = (end[0] < 0 || end[1] < 0 ? 16 : 15) + leaves;
                EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), expected)
                    << "road " << &road - roads << " to " << end[0] << ' ' << end[1] << ", leaves: " << leaves;
            }
        }
    }
}

bool ChipTransformed() {
    // Drawing may still be waiting in the driver. Without this, the register could tell of an
    // earlier primitive.
    glFinish();
    return Sim::Register(0x8AE8) & 0x2000;
}
bool ChipTransforms() {
    // Asks about the current state by drawing a rectangle. That is a primitive of its own: it
    // counts towards the driver's way back, and ChipTransformed alone is the one to ask about what
    // was just drawn.
    glRecti(0, 0, 1, 1);
    return ChipTransformed();
}

// Doesn't wait for the drawing itself, so it is read after ChipTransforms or ChipTransformed,
// which do.
uint32_t VertexSize() {
    return Sim::Register(0x8AE0) >> 20;
}

// What one primitive needs doesn't slow down all others for good.
TEST_P(Roads, LeadBackToTheChip) {
    const struct {
        const char* name;
        // Runs before each vertex of the triangle. The entry for w issues vertices of its own
        // here, so that primitive has six.
        void (*inside)(int vertex);
        bool lit, outlined, textured;
    } needs[] = {
        {"a bright colour beside another", [](int vertex) { glColor3f(vertex == 1 ? 1 : 2, 1, 1); }, true},
        {"a material",
         [](int vertex) {
             const float color[] = {float(vertex), 1, 1, 1};
             glMaterialfv(GL_FRONT, GL_DIFFUSE, color);
         },
         true},
        {"a hidden edge", [](int vertex) { glEdgeFlag(vertex != 1); }, false, true},
        {"a w", [](int vertex) { vertex == 1 ? glVertex4f(1, 1, 1, 2) : glVertex2i(0, 0); }},
        {"a q", [](int vertex) { glTexCoord4f(0, 0, 0, vertex == 1 ? 2 : 1); }, false, false, true},
    };
    const TestWindow window({.client = {0, 0, 64, 64}});
    SetImage(GL_TEXTURE_2D, 4);
    // Limits the tracking to the ambient colour before it is switched on. By default the diffuse
    // colour would follow glColor too, and the diffuse material of one of the needs would have no
    // effect.
    glColorMaterial(GL_FRONT_AND_BACK, GL_AMBIENT);
    glEnable(GL_COLOR_MATERIAL);
    constexpr int count = 120;  // vertices that are worth the way back
    // The places are all zero, so the triangles have no area. They matter for their number of
    // vertices alone.
    const std::vector<float> places(2 * count);
    glVertexPointer(2, GL_FLOAT, 0, places.data());
    glEnableClientState(GL_VERTEX_ARRAY);
    glNewList(1, GL_COMPILE);
    glDrawArrays(GL_TRIANGLES, 0, count);
    glEndList();
    for (const auto& need : needs) {
        SCOPED_TRACE(need.name);
        (need.lit ? glEnable : glDisable)(GL_LIGHTING);
        (need.textured ? glEnable : glDisable)(GL_TEXTURE_2D);
        glPolygonMode(GL_FRONT_AND_BACK, need.outlined ? GL_LINE : GL_FILL);
        // The comparison needs a start on the chip, with the vertex size that these settings take
        // when nothing special is asked.
        ASSERT_TRUE(ChipTransforms());
        const uint32_t size = VertexSize();
        const auto drawNeedy = [&] {
            glBegin(GL_TRIANGLES);
            for (int vertex = 0; vertex < 3; ++vertex) {
                need.inside(vertex);
                glVertex2i(vertex & 1, vertex >> 1);
            }
            glEnd();
            // Right after the needy primitive an ordinary one still goes the costly way: either
            // the chip doesn't transform it, or its vertices are larger.
            EXPECT_TRUE(!ChipTransforms() || VertexSize() > size);
        };
        drawNeedy();
        // 30 rectangles of four vertices make 120, the same count that the arrays bring at once.
        for (int i = 0; i < count / 4; ++i) {
            glRecti(0, 0, 1, 1);
        }
        EXPECT_TRUE(ChipTransforms());
        EXPECT_EQ(VertexSize(), size);
        // What needs nothing of the kind goes there itself.
        for (bool byList : {false, true}) {
            drawNeedy();
            // A single large batch must be back on the chip itself, without plain primitives
            // before it. So the check that follows looks at this batch and draws nothing more.
            byList ? glCallList(1) : glDrawArrays(GL_TRIANGLES, 0, count);
            EXPECT_TRUE(ChipTransformed());
            EXPECT_EQ(VertexSize(), size);
        }
    }
}

TEST_P(Roads, FollowOnlyWhatIsInUse) {
    const TestWindow window({.client = {0, 0, 64, 64}});
    // The first three have a fourth coordinate of 1, the last has 2. A count of 3 or 4 decides
    // whether the driver meets it.
    double places[][4] = {{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}, {0, 0, 0, 2}};
    glVertexPointer(4, GL_DOUBLE, 0, places);
    const auto chipDraws = [](GLsizei count) {
        glEnableClientState(GL_VERTEX_ARRAY);
        glDrawArrays(GL_POINTS, 0, count);
        glDisableClientState(GL_VERTEX_ARRAY);
        return ChipTransformed();
    };
    EXPECT_TRUE(chipDraws(3));
    glFogi(GL_FOG_COORDINATE_SOURCE_EXT, GL_FOG_COORDINATE_EXT);
    EXPECT_TRUE(ChipTransforms());
    glEnable(GL_FOG);
    // The source of the fog coordinate alone didn't matter above. It does once fog is on, and no
    // longer when it is off again.
    EXPECT_FALSE(ChipTransforms());
    glDisable(GL_FOG);
    EXPECT_TRUE(ChipTransforms());
    // An array of four coordinates projects a texture where some q isn't 1.
    SetImage(GL_TEXTURE_2D, 4);
    ASSERT_TRUE(ChipTransforms());
    const uint32_t size = VertexSize();
    // The stride still spans four doubles, so the w is skipped and the same array can serve as
    // texture coordinates, where its fourth number is q.
    glVertexPointer(3, GL_DOUBLE, sizeof places[0], places);
    glTexCoordPointer(4, GL_DOUBLE, 0, places);
    glEnableClientState(GL_TEXTURE_COORD_ARRAY);
    // Projection shows in one of two ways: the chip no longer transforms, or its vertices have
    // another size.
    const auto projects = [&](GLsizei count) { return !chipDraws(count) || VertexSize() != size; };
    EXPECT_FALSE(projects(3));
    EXPECT_TRUE(projects(4));
    EXPECT_TRUE(projects(3));  // to change back costs more than some vertices
    // 99 more vertices without a q are enough to earn the way back.
    for (int i = 0; i < 33; ++i) {
        chipDraws(3);
    }
    EXPECT_FALSE(projects(3));
    // Makes the textures projected again, so that switching the array off has something to undo.
    // That takes effect with the next primitive, without a wait.
    chipDraws(4);
    glDisableClientState(GL_TEXTURE_COORD_ARRAY);
    EXPECT_TRUE(ChipTransforms());
    EXPECT_EQ(VertexSize(), size);
    glDisable(GL_TEXTURE_2D);
    glVertexPointer(4, GL_DOUBLE, 0, places);
    // The same array as places again: the fourth point has a w of 2, which keeps the chip from
    // transforming.
    EXPECT_FALSE(chipDraws(4));
}

// A program that changes materials between vertices: the first primitive in which it does looks like all others.
TEST_P(Roads, LightEachVertexWithItsMaterial) {
    const float black[4] = {}, colors[4][4] = {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 1, 1, 1}};
    const float corners[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    // One pixel in from the corners of the window. The other colours already mix in a little
    // there, hence the tolerance of 20 below.
    const int places[4][2] = {{1, 1}, {62, 1}, {62, 62}, {1, 62}};
    const uint32_t expected[4] = {0xFF0000, 0x00FF00, 0x0000FF, 0xFFFFFF};
    TestWindow window({.client = {0, 0, 64, 64}});
    // With no ambient light and no lamp switched on, the emission is the whole colour of a vertex.
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, black);
    glEnable(GL_LIGHTING);
    glBegin(GL_QUADS);
    for (int corner = 0; corner < 4; ++corner) {
        glMaterialfv(GL_FRONT, GL_EMISSION, colors[corner]);
        glVertex2fv(corners[corner]);
    }
    glEnd();
    const Picture picture = DrawnPicture();
    for (int corner = 0; corner < 4; ++corner) {
        EXPECT_LT(Distance(picture.At(places[corner][0], places[corner][1]), expected[corner]), 20) << corner;
    }
}

// A light of half strength shows what a colour has above 1. The chip takes one such colour for a whole primitive.
TEST_P(Roads, LightMaterialsOfBrightColors) {
    struct Corner {
        float color[3], normal[3], place[3];
    };
    static constexpr float r = 0.8f, g = 1.6f;
    // The triangle reaches to 3 on two sides, so it covers the whole window and the pixel in its
    // middle.
    static constexpr Corner corners[] = {
        {{r, g, 0}, {0, 0, 1}, {-1, -1, 0}}, {{r, g, 0}, {0, 0, 1}, {3, -1, 0}}, {{r, g, 0}, {0, 0, 1}, {-1, 3, 0}}};
    static constexpr double doubles[3][3] = {{r, g, 0}, {r, g, 0}, {r, g, 0}};
    static constexpr auto callEach = [] {
        glBegin(GL_TRIANGLES);
        for (int i = 0; i < 9; ++i) {  // the last three are bright
            // Two blue triangles come first and the bright one covers them, so the bright colour
            // appears after others in the same primitive.
            i < 6 ? glColor3f(0, 0, 1) : glColor3fv(corners[i % 3].color);
            glVertex3fv(corners[i % 3].place);
        }
        glEnd();
    };
    static constexpr auto drawArrays = [] { glDrawArrays(GL_TRIANGLES, 0, 3); };
    static constexpr auto pointArrays = [] {
        glColorPointer(3, GL_FLOAT, sizeof(Corner), corners->color);
        glNormalPointer(GL_FLOAT, sizeof(Corner), corners->normal);
        glVertexPointer(3, GL_FLOAT, sizeof(Corner), corners->place);
        for (GLenum array : {GL_COLOR_ARRAY, GL_NORMAL_ARRAY, GL_VERTEX_ARRAY}) {
            glEnableClientState(array);
        }
    };
    static constexpr auto callList = [](void (*draw)()) {
        glNewList(1, GL_COMPILE);
        draw();
        glEndList();
        glCallList(1);
    };
    const struct {
        const char* name;
        void (*draw)();
        bool byChip = false;
        // Half of 0.8 and 1.6 is 0.4 and 0.8, or 0x66 and 0xCC. Were the green cut to 1 before the
        // light is applied, it would come out as 0x80.
        uint32_t expected = 0x66CC00;
    } roads[] = {
        {"the current colour",
         [] {
             glColor3fv(corners->color);
             glRecti(-1, -1, 1, 1);
         },
         true},
        {"a colour that was current while the driver transformed",
         [] {
             // The colour is set while the clip plane keeps the driver at work. The second
             // rectangle goes to the chip and must not use the colour that the chip had before.
             glEnable(GL_CLIP_PLANE0);
             glRecti(-1, -1, 1, 1);
             glColor3fv(corners->color);
             glDisable(GL_CLIP_PLANE0);
             glRecti(-1, -1, 1, 1);
         },
         true},
        {"the same colour for each vertex",
         [] {
             glBegin(GL_TRIANGLES);
             for (const Corner& corner : corners) {
                 glColor3fv(corner.color);
                 glVertex3fv(corner.place);
             }
             glEnd();
         },
         true},
        {"another colour between vertices",
         [] {
             glColor3fv(corners->color);
             glBegin(GL_TRIANGLES);
             for (const Corner& corner : corners) {
                 glVertex3fv(corner.place);
                 // Blue comes and goes between two vertices, so no vertex has it. The change alone
                 // is enough to take the primitive from the chip.
                 glColor3f(0, 0, 1);
                 glColor3fv(corner.color);
             }
             glEnd();
         }},
        {"another colour after a bright one",
         [] {
             glColor3fv(corners->color);
             glRecti(-1, -1, 1, 1);
             // A green of exactly 1 becomes 0x80 under half a light. What the chip was told for
             // the bright colour mustn't remain.
             glColor3f(r, 1, 0);
             glRecti(-1, -1, 1, 1);
         },
         true, 0x668000},
        {"arrays of other colours beside a bright one",
         [] {
             static constexpr GLubyte bytes[3][3] = {{204, 255, 0}, {204, 255, 0}, {204, 255, 0}};
             // The current colour is bright but the array replaces it, so it mustn't reach the
             // result. The bytes 204 and 255 stand for 0.8 and 1.
             glColor3fv(corners->color);
             pointArrays();
             glColorPointer(3, GL_UNSIGNED_BYTE, 0, bytes);
             drawArrays();
         },
         true, 0x668000},
        {"calls", callEach},
        {"a list of calls", [] { callList(callEach); }},
        {"arrays",
         [] {
             pointArrays();
             drawArrays();
         }},
        {"a list of arrays",
         [] {
             pointArrays();
             // The arrays are read while the list is compiled. From the list the chip transforms
             // them, unlike the direct call above.
             callList(drawArrays);
         },
         true},
        {"arrays of doubles",
         [] {
             pointArrays();
             glColorPointer(3, GL_DOUBLE, 0, doubles);
             drawArrays();
         }},
        {"an object buffer",
         [] {
             // Switches the arrays on first. The calls below then replace the pointers with
             // offsets into the buffer.
             pointArrays();
             const GLuint buffer = ExtensionProc<GLuint(APIENTRY*)(GLsizei, const void*, GLenum)>(
                 "glNewObjectBufferATI")(sizeof corners, corners, GL_STATIC_ATI);
             const auto point =
                 ExtensionProc<void(APIENTRY*)(GLenum, GLint, GLenum, GLsizei, GLuint, GLuint)>("glArrayObjectATI");
             point(GL_COLOR_ARRAY, 3, GL_FLOAT, sizeof(Corner), buffer, offsetof(Corner, color));
             point(GL_NORMAL_ARRAY, 3, GL_FLOAT, sizeof(Corner), buffer, offsetof(Corner, normal));
             point(GL_VERTEX_ARRAY, 3, GL_FLOAT, sizeof(Corner), buffer, offsetof(Corner, place));
             drawArrays();
         }},
    };
    for (const auto& road : roads) {
        for (const bool textured : {false, true}) {  // by a matrix, which the driver follows for the chip
            SCOPED_TRACE(testing::Message() << road.name << (textured ? ", textured" : ""));
            const TestWindow window({.client = {0, 0, 64, 64}});
            const float none[4] = {}, half[] = {0.5f, 0.5f, 0.5f, 1};
            // A white texel leaves the colour as it is, so the same result is expected with and
            // without the texture.
            const uint32_t white = 0xFFFFFFFF;
            glLightModelfv(GL_LIGHT_MODEL_AMBIENT, none);
            glLightfv(GL_LIGHT0, GL_DIFFUSE, half);
            glEnable(GL_LIGHT0);
            glEnable(GL_LIGHTING);
            glEnable(GL_COLOR_MATERIAL);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
            glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
            glMatrixMode(GL_TEXTURE);
            glRotatef(30, 0, 0, 1);
            (textured ? glEnable : glDisable)(GL_TEXTURE_2D);
            // Draws with the settings of this window before the road begins, so that a road which
            // leaves the chip really does so by itself.
            ASSERT_TRUE(ChipTransforms());
            road.draw();
            EXPECT_EQ(ChipTransformed(), road.byChip);
            EXPECT_LT(Distance(DrawnPicture().At(32, 32), road.expected), 4);
        }
    }
}

TEST_P(Roads, TakeOverTheLightingInsideAPrimitive) {
    // The ten modes are numbered from GL_POINTS to GL_POLYGON without a gap.
    for (GLenum mode = GL_POINTS; mode <= GL_POLYGON; ++mode) {
        for (int plain : {1, 3, 38}) {  // vertices before the first change
            for (int road = 0; road < 3; ++road) {
                SCOPED_TRACE(testing::Message() << "mode " << mode << ", after " << plain << ", road " << road);
                TestWindow window({.client = {0, 0, 128, 128}});
                Perspective();
                Light();
                if (road == 1) {
                    glEnable(GL_COLOR_MATERIAL);
                } else if (road == 2) {
                    SetImage(GL_TEXTURE_2D, 16);
                }
                const auto draw = [&] {
                    const float white[] = {0.2f, 0.2f, 0.2f, 1};
                    // Puts back the emission that the last vertices of the previous run changed,
                    // so both runs start with the same material.
                    glMaterialfv(GL_FRONT_AND_BACK, GL_EMISSION, white);
                    glClear(GL_COLOR_BUFFER_BIT);
                    glBegin(mode);
                    for (int i = 0; i < plain + 9; ++i) {
                        const float angle = 6.2831853f * float(i) / float(plain + 9),
                                    r = i & 1 || mode == GL_QUADS ? 0.9f : 0.7f;
                        // The last nine vertices bring a new emission each, so the change falls
                        // inside the primitive, after 1, 3 or 38 vertices that had none.
                        if (i >= plain) {
                            const float glow[] = {float(i % 3) / 2, float(i % 2), 0, 1};
                            glMaterialfv(GL_FRONT_AND_BACK, GL_EMISSION, glow);
                        }
                        glColor4ub(GLubyte(i * 9), 100, GLubyte(255 - i), 255);
                        glTexCoord2f(std::cos(angle) / 2, std::sin(angle) / 2);
                        glNormal3f(std::cos(angle), std::sin(angle), 0.6f);
                        glVertex3f(r * std::cos(angle), r * std::sin(angle), 0.1f);
                    }
                    glEnd();
                    return DrawnPicture();
                };
                // The first picture is drawn when no material has yet changed inside a primitive,
                // the second when the driver has already met that. The vertices sent before the
                // change have to be lit as if it had been known from the start.
                const Picture first = draw(), second = draw();
                EXPECT_LT(Difference(first, second), 3);
            }
        }
    }
}

}  // namespace
