// Programs that call anything in any order with any value: nothing breaks, and the state comes back whole.
#include <array>
#include <climits>
#include <cmath>
#include <functional>
#include <random>

#include <GL/glext.h>

#include "support/chips.h"

namespace {

std::mt19937 Random(7);

template <class T> T OneOf(std::initializer_list<T> values) {
    return values.begin()[Random() % values.size()];
}

// Mostly one that the call takes.
GLenum Enum(std::initializer_list<GLenum> values) {
    return Random() % 20 ? OneOf(values) : Random() % 0x9000;
}

int Integer() {
    return Random() % 2 ? int(Random() % 300) - 50 : OneOf({INT_MIN, INT_MAX, -1, 0, 1, 255, 2049, 65536});
}

float Real() {
    return Random() % 3 ? float(int(Random() % 2001) - 1000) / 500
                        : OneOf({NAN, INFINITY, -INFINITY, 1e38f, 1e-40f, 0.0f, -0.0f, 1.0f, 300.0f, 2147483648.0f});
}

template <class T> const T* Values() {
    static std::array<T, 16> values;
    for (T& value : values) {
        value = std::is_integral_v<T> ? T(Integer()) : T(Real());
    }
    return values.data();
}

void DrawAnything() {
    glBegin(Random() % 11);
    for (int i = Random() % 12; i > 0; --i) {
        glColor4fv(Values<float>());
        glNormal3fv(Values<float>());
        if (Random() % 5 == 0) {
            glMaterialfv(GL_FRONT, GL_DIFFUSE, Values<float>());
            glVertex4fv(Values<float>());
        }
        glVertex2f(float(Random() % 200) / 100 - 1, float(Random() % 200) / 100 - 1);
    }
    glEnd();
}

GLenum Capability() {
    return Enum({GL_BLEND,        GL_DEPTH_TEST,          GL_LIGHTING,      GL_LIGHT0,         GL_LIGHT1,
                 GL_FOG,          GL_CULL_FACE,           GL_ALPHA_TEST,    GL_STENCIL_TEST,   GL_SCISSOR_TEST,
                 GL_NORMALIZE,    GL_COLOR_MATERIAL,      GL_TEXTURE_2D,    GL_TEXTURE_GEN_S,  GL_CLIP_PLANE0,
                 GL_POINT_SMOOTH, GL_POLYGON_OFFSET_FILL, GL_LINE_STIPPLE,  GL_COLOR_LOGIC_OP, GL_POLYGON_STIPPLE,
                 GL_DITHER,       GL_RESCALE_NORMAL_EXT,  GL_COLOR_SUM_EXT, GL_LINE_SMOOTH,    GL_VERTEX_PROGRAM_ARB});
}

GLenum Face() {
    return Enum({GL_FRONT, GL_BACK, GL_FRONT_AND_BACK});
}

float Found[100];

const std::function<void()> Calls[] = {
    [] { glEnable(Capability()); },
    [] { glEnable(Capability()); },
    [] { glDisable(Capability()); },
    [] { glAlphaFunc(GL_NEVER + Random() % 9, Real()); },
    [] {
        glBlendFunc(Enum({GL_ONE, GL_SRC_ALPHA, GL_ZERO}), Enum({GL_ONE, GL_ZERO, GL_SRC_COLOR}));
    },
    [] { glClear(Random() & 0x4700); },
    [] { glClearAccum(Real(), Real(), Real(), Real()); },
    [] { glClearColor(Real(), Real(), Real(), Real()); },
    [] { glClearDepth(Real()); },
    [] { glClearIndex(Real()); },
    [] { glClearStencil(Integer()); },
    [] { glClipPlane(GL_CLIP_PLANE0 + Random() % 7, Values<double>()); },
    [] { glColor4fv(Values<float>()); },
    [] { glColorMask(Random() & 1, Random() & 1, Random() & 1, Random() & 1); },
    [] {
        glColorMaterial(Face(), Enum({GL_EMISSION, GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR}));
    },
    [] { glCullFace(Face()); },
    [] { glDepthFunc(GL_NEVER + Random() % 9); },
    [] { glDepthMask(Random() & 1); },
    [] { glDepthRange(Real(), Real()); },
    [] {
        glDrawBuffer(Enum({GL_FRONT, GL_BACK, GL_NONE, GL_FRONT_AND_BACK}));
    },
    [] { glFinish(); },
    [] { glFlush(); },
    [] {
        glFogf(Enum({GL_FOG_DENSITY, GL_FOG_START, GL_FOG_END, GL_FOG_INDEX}), Real());
    },
    [] {
        glFogi(GL_FOG_MODE, Enum({GL_LINEAR, GL_EXP, GL_EXP2}));
    },
    [] { glFogiv(GL_FOG_COLOR, Values<int>()); },
    [] {
        glFrontFace(Enum({GL_CW, GL_CCW}));
    },
    [] { glFrustum(Real(), Real(), Real(), Real(), Real(), Real()); },
    [] { glGetFloatv(Random() % 0x9000, Found); },
    [] {
        glHint(Enum({GL_FOG_HINT, GL_PERSPECTIVE_CORRECTION_HINT}), Enum({GL_NICEST, GL_FASTEST}));
    },
    [] { glLightfv(GL_LIGHT0 + Random() % 3, GL_AMBIENT + Random() % 11, Values<float>()); },
    [] { glLightiv(GL_LIGHT0 + Random() % 3, GL_AMBIENT + Random() % 11, Values<int>()); },
    [] {
        glLightModelfv(Enum({GL_LIGHT_MODEL_AMBIENT, GL_LIGHT_MODEL_TWO_SIDE}), Values<float>());
    },
    [] { glLineStipple(Integer(), GLushort(Random())); },
    [] { glLineWidth(Real()); },
    [] { glLoadMatrixf(Values<float>()); },
    [] { glLogicOp(GL_CLEAR + Random() % 17); },
    [] {
        glMaterialfv(Face(), Enum({GL_AMBIENT, GL_EMISSION, GL_SHININESS}), Values<float>());
    },
    [] {
        glMatrixMode(Enum({GL_MODELVIEW, GL_PROJECTION, GL_TEXTURE}));
    },
    [] { glOrtho(Real(), Real(), Real(), Real(), Real(), Real()); },
    [] { glPointSize(Real()); },
    [] {
        glPolygonMode(Face(), Enum({GL_FILL, GL_LINE, GL_POINT}));
    },
    [] { glPolygonOffset(Real(), Real()); },
    [] { glPushAttrib(Random()); },
    [] { glPushClientAttrib(Random()); },
    [] { glPushMatrix(); },
    [] { glRasterPos4fv(Values<float>()); },
    [] { glRectf(Real(), Real(), Real(), Real()); },
    [] {
        glRenderMode(Enum({GL_RENDER, GL_SELECT, GL_FEEDBACK}));
    },
    [] { glRotatef(Real(), Real(), Real(), Real()); },
    [] { glScissor(Integer(), Integer(), Integer(), Integer()); },
    [] {
        glShadeModel(Enum({GL_FLAT, GL_SMOOTH}));
    },
    [] { glStencilFunc(GL_NEVER + Random() % 9, Integer(), Random()); },
    [] {
        glStencilOp(Enum({GL_KEEP, GL_INCR}), Enum({GL_KEEP, GL_DECR}), Enum({GL_INVERT, GL_ZERO}));
    },
    [] { glTexCoord4fv(Values<float>()); },
    [] { glViewport(Integer(), Integer(), Integer(), Integer()); },
    DrawAnything,
    DrawAnything,
};

void CallAnything(int times) {
    for (int i = 0; i < times; ++i) {
        Calls[Random() % std::size(Calls)]();
    }
}

// From a pushed state back to the defaults.
void RestoreEverything() {
    glRenderMode(GL_RENDER);
    for (int level = 0; level < 16; ++level) {
        glPopAttrib();
    }
    for (GLenum mode : {GL_TEXTURE, GL_PROJECTION, GL_MODELVIEW}) {
        glMatrixMode(mode);
        glLoadIdentity();
    }
}

void ExpectASquare() {
    glClear(GL_COLOR_BUFFER_BIT);
    glRectf(-0.5f, -0.5f, 0.5f, 0.5f);
    ASSERT_EQ(DrawnPicture().Count(0xFFFFFF), 50 * 50);
}

class RandomCalls : public ChipTest {};
FOR_EACH_CHIP(RandomCalls);

TEST_P(RandomCalls, LeaveNothingBehindThatPopsDoNotBringBack) {
    TestWindow window({.client = {0, 0, 100, 100}});
    for (int round = 0; round < 300; ++round) {
        glPushAttrib(GL_ALL_ATTRIB_BITS);
        CallAnything(20);
        RestoreEverything();
        ExpectASquare();
    }
}

TEST_P(RandomCalls, SurviveChangesOfWindowAndContext) {
    TestWindow window({.client = {0, 0, 100, 100}});
    HGLRC contexts[] = {window.context, wglCreateContext(window.dc), wglCreateContext(window.dc)};
    for (int round = 0; round < 300; ++round) {
        CallAnything(20);
        glRenderMode(GL_RENDER);
        const HGLRC next = contexts[Random() % 3];
        switch (Random() % 4) {
            case 0: wglMakeCurrent(window.dc, next); break;
            case 1: wglCopyContext(wglGetCurrentContext(), next, Random() & 0xFFFFF); break;
            case 2: SetWindowPos(window.window, nullptr, 0, 0, Random() % 300, Random() % 300, SWP_NOMOVE); break;
            case 3: SwapBuffers(window.dc); break;
        }
    }
    SetWindowPos(window.window, nullptr, 0, 0, 100, 100, SWP_NOMOVE);
    const HGLRC fresh = wglCreateContext(window.dc);
    wglMakeCurrent(window.dc, fresh);
    ExpectASquare();
    wglMakeCurrent(window.dc, window.context);
    for (HGLRC context : {contexts[1], contexts[2], fresh}) {
        EXPECT_TRUE(wglDeleteContext(context));
    }
}

}  // namespace
