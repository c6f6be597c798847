// State calls in a list: nothing happens while it is compiled, and then what the call would have done.
#include <GL/glext.h>

#include <algorithm>

#include "support/snapshot.h"

namespace {

// One buffer for the arrays of every row. The largest, a matrix of 16 doubles, takes 128 bytes.
uint8_t Memory[256];

// An array of the program's, which it uses for something else later.
template <class T> const T* Array(std::initializer_list<T> values) {
    // Each call writes from the start of the buffer, so a result holds its values only until the
    // next Array call. Nothing checks that the list fits.
    T* array = reinterpret_cast<T*>(Memory);
    std::copy(values.begin(), values.end(), array);
    return array;
}

template <class Function> Function Extension(const char* name) {
    // The function is looked up when a row runs, while the test's window exists, and not when the
    // table is built.
    return ExtensionProc<Function>(name);
}

// Each row runs twice, once directly and once into a list. It must change something that a
// snapshot shows, compared with a new window, or the test fails for that row.
const struct {
    const char* name;
    void (*call)();
} StateCalls[] = {
    {"AlphaFunc", [] { glAlphaFunc(GL_LESS, 0.5f); }},
    {"BlendFunc", [] { glBlendFunc(GL_SRC_ALPHA, GL_ONE); }},
    {"ClearAccum", [] { glClearAccum(0.1f, 0.2f, 0.3f, 0.4f); }},
    {"ClearColor", [] { glClearColor(0.1f, 0.2f, 0.3f, 0.4f); }},
    {"ClearDepth", [] { glClearDepth(0.25); }},
    {"ClipPlane",
     [] {
         // The type is named because the literals alone would make an array of int.
         glClipPlane(GL_CLIP_PLANE2, Array<double>({1, 2, 3, 4}));
     }},
    {"Color3bv",
     [] {
         glColor3bv(Array<GLbyte>({127, 50, -3}));
     }},
    {"Color3d", [] { glColor3d(0.1, 0.2, 0.3); }},
    {"Color4us", [] { glColor4us(1000, 20000, 3, 65535); }},
    {"Color4dv",
     [] {
         glColor4dv(Array<double>({0.1, 0.2, 0.3, 0.4}));
     }},
    {"ColorMask", [] { glColorMask(1, 0, 1, 0); }},
    {"ColorMaterial", [] { glColorMaterial(GL_BACK, GL_SPECULAR); }},
    {"CullFace", [] { glCullFace(GL_FRONT); }},
    {"DepthMask", [] { glDepthMask(GL_FALSE); }},
    {"DepthRange", [] { glDepthRange(0.25, 0.75); }},
    {"Disable", [] { glDisable(GL_DITHER); }},
    {"Enable", [] { glEnable(GL_LIGHTING); }},
    {"Fogf", [] { glFogf(GL_FOG_DENSITY, 0.5f); }},
    {"Fogiv",
     [] {
         // Integer colours are scaled so that the largest int is 1: 1 << 30 is about 0.5, 1 << 29
         // about 0.25.
         glFogiv(GL_FOG_COLOR, Array({1 << 30, 0, 1 << 29, 0}));
     }},
    {"FrontFace", [] { glFrontFace(GL_CW); }},
    {"Frustum", [] { glFrustum(-1, 2, -3, 4, 5, 6); }},
    {"Hint", [] { glHint(GL_FOG_HINT, GL_NICEST); }},
    {"Lightf", [] { glLightf(GL_LIGHT3, GL_SPOT_EXPONENT, 7); }},
    {"Lightfv",
     [] {
         glLightfv(GL_LIGHT1, GL_POSITION, Array({1.0f, 2.0f, 3.0f, 1.0f}));
     }},
    {"Lightiv",
     [] {
         // Integers of a direction are converted as they are, unlike those of a colour.
         glLightiv(GL_LIGHT1, GL_SPOT_DIRECTION, Array({1, 2, 3}));
     }},
    {"LightModelfv",
     [] {
         glLightModelfv(GL_LIGHT_MODEL_AMBIENT, Array({0.5f, 0.25f, 0.75f, 0.0f}));
     }},
    {"LightModeli", [] { glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1); }},
    {"LineStipple", [] { glLineStipple(3, 0x1234); }},
    {"LineWidth", [] { glLineWidth(4); }},
    {"ListBase", [] { glListBase(100); }},
    {"LoadMatrixd",
     [] {
         glLoadMatrixd(Array<double>({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}));
     }},
    {"LogicOp", [] { glLogicOp(GL_XOR); }},
    {"MapGrid1d", [] { glMapGrid1d(10, 0.25, 0.75); }},
    {"MapGrid2d", [] { glMapGrid2d(10, 0.25, 0.75, 20, 0.5, 0.625); }},
    {"Materialfv, a colour",
     [] {
         glMaterialfv(GL_FRONT, GL_DIFFUSE, Array({0.1f, 0.2f, 0.3f, 0.4f}));
     }},
    {"Materialfv, both sides",
     [] {
         glMaterialfv(GL_FRONT_AND_BACK, GL_EMISSION, Array({0.1f, 0.2f, 0.3f, 0.4f}));
         glMaterialf(GL_FRONT, GL_SHININESS, 20);
     }},
    {"Materialfv, a colour that is tracked",
     [] {
         // Tracking makes ambient and diffuse follow the current colour, red. The first
         // glMaterialfv below therefore has no effect on them, while the specular colour, which is
         // not tracked, does change.
         glEnable(GL_COLOR_MATERIAL);
         glColor3f(1, 0, 0);
         glMaterialfv(GL_FRONT, GL_AMBIENT_AND_DIFFUSE, Array({0.1f, 0.2f, 0.3f, 0.4f}));
         glMaterialfv(GL_FRONT, GL_SPECULAR, Array({0.1f, 0.2f, 0.3f, 0.4f}));
     }},
    {"Materialiv, indexes",
     [] {
         glMaterialiv(GL_BACK, GL_COLOR_INDEXES, Array({1, 2, 3}));
     }},
    {"MatrixMode", [] { glMatrixMode(GL_TEXTURE); }},
    {"Normal3bv",
     [] {
         // The ends of the signed byte range: 127 stands for 1 and -128 for -1.
         glNormal3bv(Array<GLbyte>({127, -128, 3}));
     }},
    {"Normal3d", [] { glNormal3d(0.5, 0.25, 2); }},
    {"Ortho", [] { glOrtho(-1, 2, -3, 4, 5, 6); }},
    {"PixelTransferf", [] { glPixelTransferf(GL_RED_SCALE, 2); }},
    {"PixelMapfv",
     [] {
         // The size of a map that is looked up by index must be a power of two.
         glPixelMapfv(GL_PIXEL_MAP_I_TO_R, 4, Array({0.1f, 0.2f, 0.3f, 0.4f}));
     }},
    {"PixelZoom", [] { glPixelZoom(2, -3); }},
    {"PointSize", [] { glPointSize(3); }},
    {"PolygonMode", [] { glPolygonMode(GL_BACK, GL_POINT); }},
    {"PolygonOffset", [] { glPolygonOffset(1.5f, 2); }},
    {"PopAttrib", [] { glPushAttrib(GL_FOG_BIT), glFogf(GL_FOG_START, 3), glPopAttrib(), glLineWidth(2); }},
    {"PushAttrib", [] { glPushAttrib(GL_ALL_ATTRIB_BITS); }},
    {"PushMatrix", [] { glPushMatrix(); }},
    {"RasterPos3d", [] { glRasterPos3d(0.25, 0.5, 0.125); }},
    {"RasterPos4sv",
     [] {
         // The position is divided by w = 2, which gives (0.5, -0.5).
         glRasterPos4sv(Array<GLshort>({1, -1, 0, 2}));
     }},
    {"Rotated", [] { glRotated(30, 1, 2, 3); }},
    {"Scalef", [] { glScalef(2, 3, 4); }},
    {"Scissor", [] { glScissor(1, 2, 30, 40); }},
    {"ShadeModel", [] { glShadeModel(GL_FLAT); }},
    {"StencilFunc", [] { glStencilFunc(GL_LESS, 3, 0xF0); }},
    {"StencilOp", [] { glStencilOp(GL_ZERO, GL_INCR, GL_INVERT); }},
    {"TexCoord1d", [] { glTexCoord1d(0.5); }},
    {"attributes of a primitive",
     [] {
         glBegin(GL_TRIANGLES);
         glColor3f(1, 0, 0);
         glNormal3f(1, 0, 0);
         glVertex2f(0, 0);
         glVertex2f(1, 0);
         glTexCoord2f(0.5f, 0.25f);
         glVertex2f(0, 1);
         // Comes after the last vertex and so affects none, but it must be the current colour
         // afterwards, with the normal and the texture coordinates set above.
         glColor3ub(0, 0, 255);
         glEnd();
     }},
    {"TexCoord4iv",
     [] {
         glTexCoord4iv(Array({1, 2, 3, 4}));
     }},
    {"TexEnvfv",
     [] {
         glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, Array({0.1f, 0.2f, 0.3f, 0.4f}));
     }},
    {"TexEnvi", [] { glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_DECAL); }},
    {"TexGendv",
     [] {
         glTexGendv(GL_T, GL_OBJECT_PLANE, Array<double>({1, 2, 3, 4}));
     }},
    {"TexGeni", [] { glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR); }},
    {"Viewport", [] { glViewport(1, 2, 30, 40); }},
    {"BindTexture", [] { glBindTexture(GL_TEXTURE_2D, 7); }},
    {"BlendColor", [] { Extension<PFNGLBLENDCOLOREXTPROC>("glBlendColorEXT")(0.1f, 0.2f, 0.3f, 0.4f); }},
    {"SecondaryColor3dv",
     [] {
         Extension<PFNGLSECONDARYCOLOR3DVEXTPROC>("glSecondaryColor3dvEXT")(Array<double>({0.1, 0.2, 0.3}));
     }},
    {"FogCoordd", [] { Extension<PFNGLFOGCOORDDEXTPROC>("glFogCoorddEXT")(0.75); }},
    {"MultTransposeMatrixd",
     [] {
         // The 16 values are read row by row, where glLoadMatrixd above reads column by column.
         Extension<PFNGLMULTTRANSPOSEMATRIXDARBPROC>("glMultTransposeMatrixdARB")(
             Array<double>({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}));
     }},
    {"WindowPos3sv",
     [] {
         // Given in window coordinates, so neither the matrices nor the viewport take part.
         Extension<PFNGLWINDOWPOS3SVARBPROC>("glWindowPos3svARB")(Array<GLshort>({3, 4, 1}));
     }},
};

// The direct call in a first window gives the state before and after. A second window then records
// the same call and has to match the first state after compiling and the second after the list has
// run.
TEST(RecordedState, ChangesWhenTheListRuns) {
    for (const auto& row : StateCalls) {
        Snapshot initial, changed;
        {
            const TestWindow window({.client = {0, 0, 32, 32}});
            // The second window compiles list 1 too, so without this empty one the snapshots would
            // differ in list state that has nothing to do with the row.
            glNewList(1, GL_COMPILE);  // its mode stays readable
            glEndList();
            initial = TakeSnapshot();
            row.call();
            changed = TakeSnapshot();
            // A row that changes nothing visible would pass both comparisons below without testing
            // anything.
            EXPECT_NE(Differences(initial, changed), "") << row.name;
        }
        const TestWindow window({.client = {0, 0, 32, 32}});
        glNewList(1, GL_COMPILE);
        // Outside feedback mode glPassThrough has no effect, so it does not disturb the
        // comparison.
        glPassThrough(1);  // shifts what follows by a word
        row.call();
        glEndList();
        // The list must have copied its arrays while compiling. One that kept the pointer would
        // read these bytes when it is called.
        std::fill(std::begin(Memory), std::end(Memory), 0xEE);
        // Taken before the list is called: compiling alone must leave the state as it was.
        EXPECT_EQ(Differences(initial, TakeSnapshot()), "") << row.name;
        glCallList(1);
        EXPECT_EQ(Differences(changed, TakeSnapshot()), "") << row.name;
    }
}

}  // namespace
