// glPushAttrib and glPopAttrib group by group, the client stack, and copies between contexts.
#include <functional>
#include <set>

#include "support/chips.h"
#include "support/snapshot.h"

namespace {

constexpr GLenum Switches[] = {
    GL_ALPHA_TEST,
    GL_BLEND,
    GL_INDEX_LOGIC_OP,
    GL_DITHER,
    GL_DEPTH_TEST,
    GL_FOG,
    GL_LIGHTING,
    GL_LINE_STIPPLE,
    GL_LINE_SMOOTH,
    GL_POINT_SMOOTH,
    GL_POLYGON_SMOOTH,
    GL_CULL_FACE,
    GL_POLYGON_STIPPLE,
    GL_SCISSOR_TEST,
    GL_STENCIL_TEST,
    GL_NORMALIZE,
    GL_AUTO_NORMAL,
    GL_POLYGON_OFFSET_POINT,
    GL_POLYGON_OFFSET_LINE,
    GL_POLYGON_OFFSET_FILL,
    GL_COLOR_LOGIC_OP,
    GL_RESCALE_NORMAL_EXT,
    GL_LIGHT0,
    GL_LIGHT7,
    GL_CLIP_PLANE0,
    GL_MAP1_VERTEX_3,
    GL_MAP2_COLOR_4,
    GL_TEXTURE_1D,
    GL_TEXTURE_GEN_S,
    GL_MULTISAMPLE_ARB,
    GL_COLOR_SUM,
    GL_VERTEX_PROGRAM_ARB,
};

// Gives all state one of two sets of values that differ everywhere.
void SetEverything(bool second) {
    const float v = second ? 0.75f : 0.25f, color[4] = {v, 1 - v, v, 1 - v};
    const double plane[4] = {v, 1, 2, 3};
    for (GLenum cap : Switches) {
        (second ? glEnable : glDisable)(cap);
    }
    glColor4f(v, v, v, v);
    glNormal3f(v, v, v);
    glTexCoord4f(v, v, v, v);
    glIndexf(v);
    glEdgeFlag(second);
    ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB")(second ? 7 : 9, 8);
    glPointSize(v);
    for (GLenum parameter = GL_POINT_SIZE_MIN; parameter <= GL_POINT_DISTANCE_ATTENUATION; ++parameter) {
        ExtensionProc<PFNGLPOINTPARAMETERFVARBPROC>("glPointParameterfvARB")(parameter, color);
    }
    glLineWidth(v);
    glLineStipple(second ? 2 : 3, second ? 0xF0F0 : 0xFF);
    glPolygonMode(GL_FRONT, second ? GL_LINE : GL_FILL);
    glPolygonMode(GL_BACK, second ? GL_FILL : GL_POINT);
    glCullFace(second ? GL_FRONT : GL_BACK);
    glFrontFace(second ? GL_CW : GL_CCW);
    glPolygonOffset(v, v);
    glShadeModel(second ? GL_SMOOTH : GL_FLAT);
    glColorMaterial(GL_BACK, second ? GL_AMBIENT : GL_SPECULAR);
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, color);
    glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, second);
    for (GLenum light : {GL_LIGHT0, GL_LIGHT7}) {
        for (GLenum parameter = GL_AMBIENT; parameter <= GL_SPOT_DIRECTION; ++parameter) {
            glLightfv(light, parameter, color);
        }
        glLightf(light, GL_SPOT_CUTOFF, 40 + v);
        glLightf(light, GL_LINEAR_ATTENUATION, v);
    }
    for (GLenum parameter : {GL_AMBIENT_AND_DIFFUSE, GL_SPECULAR, GL_EMISSION, GL_SHININESS}) {
        glMaterialfv(GL_FRONT_AND_BACK, parameter, color);
    }
    glFogi(GL_FOG_MODE, second ? GL_LINEAR : GL_EXP2);
    glFogf(GL_FOG_END, 1 + v);
    glFogi(GL_FOG_COORDINATE_SOURCE_EXT, second ? GL_FOG_COORDINATE_EXT : GL_FRAGMENT_DEPTH_EXT);
    glFogfv(GL_FOG_COLOR, color);
    glTexEnvi(GL_TEXTURE_ENV, GL_COMBINE_RGB, second ? GL_ADD : GL_SUBTRACT);
    glDepthFunc(second ? GL_ALWAYS : GL_GREATER);
    glDepthMask(second);
    glClearDepth(v);
    glClearAccum(v, v, v, v);
    glClearStencil(second ? 3 : 4);
    glStencilFunc(second ? GL_ALWAYS : GL_GREATER, second ? 5 : 6, second ? 7 : 8);
    glStencilMask(second ? 9 : 10);
    glStencilOp(second ? GL_KEEP : GL_ZERO, second ? GL_INCR : GL_KEEP, second ? GL_INVERT : GL_ZERO);
    glViewport(0, 0, second ? 100 : 200, 99);
    glDepthRange(0, v);
    glMatrixMode(second ? GL_MODELVIEW : GL_PROJECTION);
    glClipPlane(GL_CLIP_PLANE1, plane);
    glScissor(0, 0, second ? 100 : 200, 99);
    glAlphaFunc(second ? GL_ALWAYS : GL_GREATER, v);
    glBlendFunc(second ? GL_ONE : GL_SRC_ALPHA, second ? GL_ONE_MINUS_SRC_ALPHA : GL_ZERO);
    glLogicOp(second ? GL_XOR : GL_AND);
    glClearColor(v, v, v, v);
    glClearIndex(v);
    glColorMask(second, 1, !second, 1);
    glDrawBuffer(second ? GL_BACK : GL_FRONT);
    glHint(GL_FOG_HINT, second ? GL_NICEST : GL_FASTEST);
    glHint(GL_PERSPECTIVE_CORRECTION_HINT, second ? GL_NICEST : GL_FASTEST);
}

// The names whose state comes back with a group, by the first part of their keys in a snapshot.
const struct {
    GLbitfield group;
    std::set<GLenum> names;
    std::set<GLenum> objects;  // with all their parameters
} Groups[] = {
    {GL_ACCUM_BUFFER_BIT, {GL_ACCUM_CLEAR_VALUE}, {}},
    {GL_COLOR_BUFFER_BIT,
     {GL_ALPHA_TEST, GL_BLEND, GL_INDEX_LOGIC_OP, GL_DITHER, GL_COLOR_LOGIC_OP, GL_ALPHA_TEST_FUNC, GL_ALPHA_TEST_REF,
      GL_BLEND_SRC, GL_BLEND_DST, GL_LOGIC_OP_MODE, GL_COLOR_CLEAR_VALUE, GL_INDEX_CLEAR_VALUE, GL_COLOR_WRITEMASK,
      GL_DRAW_BUFFER},
     {}},
    {GL_CURRENT_BIT,
     {GL_CURRENT_COLOR, GL_CURRENT_INDEX, GL_CURRENT_NORMAL, GL_CURRENT_TEXTURE_COORDS, GL_EDGE_FLAG,
      GL_CURRENT_RASTER_COLOR, GL_CURRENT_RASTER_POSITION, GL_CURRENT_RASTER_TEXTURE_COORDS},
     {}},
    {GL_DEPTH_BUFFER_BIT, {GL_DEPTH_TEST, GL_DEPTH_FUNC, GL_DEPTH_WRITEMASK, GL_DEPTH_CLEAR_VALUE}, {}},
    {GL_ENABLE_BIT, {std::begin(Switches), std::end(Switches)}, {}},
    {GL_EVAL_BIT, {GL_AUTO_NORMAL, GL_MAP1_VERTEX_3, GL_MAP2_COLOR_4}, {}},
    {GL_FOG_BIT, {GL_FOG, GL_FOG_MODE, GL_FOG_END, GL_FOG_COLOR, GL_FOG_COORDINATE_SOURCE_EXT}, {}},
    {GL_HINT_BIT, {GL_FOG_HINT, GL_PERSPECTIVE_CORRECTION_HINT}, {}},
    {GL_LIGHTING_BIT,
     {GL_LIGHTING, GL_LIGHT0, GL_LIGHT7, GL_SHADE_MODEL, GL_COLOR_MATERIAL_PARAMETER, GL_LIGHT_MODEL_AMBIENT,
      GL_LIGHT_MODEL_TWO_SIDE},
     {GL_LIGHT0, GL_LIGHT7, GL_FRONT, GL_BACK}},
    {GL_LINE_BIT,
     {GL_LINE_SMOOTH, GL_LINE_STIPPLE, GL_LINE_WIDTH, GL_LINE_STIPPLE_PATTERN, GL_LINE_STIPPLE_REPEAT},
     {}},
    {GL_POINT_BIT,
     {GL_POINT_SMOOTH, GL_POINT_SIZE, GL_POINT_SIZE_MIN, GL_POINT_SIZE_MAX, GL_POINT_FADE_THRESHOLD_SIZE,
      GL_POINT_DISTANCE_ATTENUATION},
     {}},
    {GL_POLYGON_BIT,
     {GL_POLYGON_MODE, GL_CULL_FACE_MODE, GL_FRONT_FACE, GL_POLYGON_OFFSET_FACTOR, GL_POLYGON_OFFSET_UNITS,
      GL_POLYGON_OFFSET_BIAS_EXT, GL_POLYGON_SMOOTH, GL_CULL_FACE, GL_POLYGON_STIPPLE, GL_POLYGON_OFFSET_POINT,
      GL_POLYGON_OFFSET_LINE, GL_POLYGON_OFFSET_FILL},
     {}},
    {GL_POLYGON_STIPPLE_BIT, {GL_POLYGON_STIPPLE}, {}},
    {GL_SCISSOR_BIT, {GL_SCISSOR_TEST, GL_SCISSOR_BOX}, {}},
    {GL_STENCIL_BUFFER_BIT,
     {GL_STENCIL_TEST, GL_STENCIL_CLEAR_VALUE, GL_STENCIL_FUNC, GL_STENCIL_VALUE_MASK, GL_STENCIL_FAIL,
      GL_STENCIL_PASS_DEPTH_FAIL, GL_STENCIL_PASS_DEPTH_PASS, GL_STENCIL_REF, GL_STENCIL_WRITEMASK},
     {}},
    {GL_TEXTURE_BIT, {GL_TEXTURE_1D, GL_TEXTURE_GEN_S}, {GL_TEXTURE_ENV}},
    {GL_TRANSFORM_BIT, {GL_MATRIX_MODE, GL_NORMALIZE, GL_RESCALE_NORMAL_EXT, GL_CLIP_PLANE0}, {GL_CLIP_PLANE1}},
    {GL_VIEWPORT_BIT, {GL_VIEWPORT, GL_DEPTH_RANGE}, {}},
    {GL_MULTISAMPLE_BIT_ARB, {GL_MULTISAMPLE_ARB}, {}},
};

TEST(AttribStacks, BringBackTheGroupsAskedFor) {
    TestWindow window({.client = {0, 0, 300, 300}});
    std::set<std::string> restored;
    SetEverything(true);
    const Snapshot second = TakeSnapshot();
    SetEverything(false);
    const Snapshot first = TakeSnapshot();
    for (const auto& row : Groups) {
        glPushAttrib(row.group);
        SetEverything(true);
        glPopAttrib();
        Snapshot expected = second;
        for (auto& [key, values] : expected) {
            const bool ofObject = key.find('/') != std::string::npos;
            if ((ofObject ? row.objects : row.names).contains(GLenum(std::stoul(key, nullptr, 16)))) {
                values = first.at(key);
                restored.insert(key);
            }
        }
        EXPECT_EQ(Differences(expected, TakeSnapshot()), "") << std::hex << row.group;
        SetEverything(false);
        ASSERT_EQ(Differences(first, TakeSnapshot()), "");
    }
    for (const auto& [key, values] : second) {
        EXPECT_TRUE(values == first.at(key) || restored.contains(key)) << key << " is in no group";
    }
    glPushAttrib(GL_ALL_ATTRIB_BITS | GL_MULTISAMPLE_BIT_ARB);
    SetEverything(true);
    glPopAttrib();
    EXPECT_EQ(Differences(first, TakeSnapshot()), "");
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST(AttribStacks, HaveTheirDepths) {
    TestWindow window;
    for (int level = 0; level < 16; ++level) {
        glPushAttrib(GL_ALL_ATTRIB_BITS);
        glPushClientAttrib(GL_CLIENT_ALL_ATTRIB_BITS);
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    glPushAttrib(0);
    EXPECT_EQ(glGetError(), GLenum(GL_STACK_OVERFLOW));
    glPushClientAttrib(0);
    EXPECT_EQ(glGetError(), GLenum(GL_STACK_OVERFLOW));
    EXPECT_EQ(Int(GL_ATTRIB_STACK_DEPTH), 16);
}  // the context ends with all levels in use

TEST(AttribStacks, PushNothingWithoutMemory) {
    TestWindow window;
    Sim::Fail("GlobalAlloc");
    glPushAttrib(GL_ALL_ATTRIB_BITS);
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    EXPECT_EQ(Int(GL_ATTRIB_STACK_DEPTH), 0);
    glPushAttrib(GL_ALL_ATTRIB_BITS);
    EXPECT_EQ(Int(GL_ATTRIB_STACK_DEPTH), 1);
}

TEST(AttribStacks, TheMatrixModeComesBackAtOnce) {
    TestWindow window;
    glPushAttrib(GL_TRANSFORM_BIT);
    glMatrixMode(GL_PROJECTION);
    glPopAttrib();
    glTranslatef(5, 0, 0);
    glPushMatrix();
    EXPECT_EQ(Int(GL_MODELVIEW_STACK_DEPTH), 2);
    EXPECT_EQ(Floats(GL_MODELVIEW_MATRIX)[12], 5);
}

TEST(AttribStacks, TheClientStackHoldsArraysAndPixelStorage) {
    TestWindow window;
    glEnableClientState(GL_VERTEX_ARRAY);
    const Snapshot before = TakeSnapshot();
    glPushClientAttrib(GL_CLIENT_ALL_ATTRIB_BITS);
    glDisableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_COLOR_ARRAY);
    glEnableClientState(GL_TEXTURE_COORD_ARRAY);
    glPopClientAttrib();
    EXPECT_EQ(Differences(before, TakeSnapshot()), "");
}

// ---- The picture ---------------------------------------------------------------------------------------------------

void DrawSquare(float left, float z) {
    glBegin(GL_QUADS);
    glVertex3f(left, -0.5f, z);
    glVertex3f(0.5f, -0.5f, z);
    glVertex3f(0.5f, 0.5f, z);
    glVertex3f(left, 0.5f, z);
    glEnd();
}

// On a fresh background, a blue square, then a larger one behind it in the current colour.
Picture DrawScene() {
    glPushAttrib(GL_ALL_ATTRIB_BITS);
    glDisable(GL_SCISSOR_TEST);
    glColorMask(1, 1, 1, 1);
    glDrawBuffer(GL_BACK);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glPopAttrib();
    glPushAttrib(GL_CURRENT_BIT);
    glColor3f(0, 0, 1);
    DrawSquare(-0.25f, 0.25f);
    glPopAttrib();
    DrawSquare(-0.75f, 0.5f);
    return DrawnPicture();
}

class AttribStacksDrawing : public ChipTest {};
FOR_EACH_CHIP(AttribStacksDrawing);

// What is derived from the state comes back with it: the picture is the same as before.
TEST_P(AttribStacksDrawing, APopBringsThePictureBack) {
    const float red[4] = {1, 0, 0, 1};
    const std::pair<GLbitfield, std::function<void()>> cases[] = {
        {GL_CURRENT_BIT, [] { glColor3f(0, 1, 0); }},
        {GL_COLOR_BUFFER_BIT, [] { glColorMask(0, 1, 1, 1); }},
        {GL_COLOR_BUFFER_BIT,
         [] {
             glEnable(GL_BLEND);
             glBlendFunc(GL_ZERO, GL_ONE);
         }},
        {GL_COLOR_BUFFER_BIT, [] { glDrawBuffer(GL_NONE); }},
        {GL_DEPTH_BUFFER_BIT, [] { glDepthFunc(GL_GREATER); }},
        {GL_DEPTH_BUFFER_BIT, [] { glDisable(GL_DEPTH_TEST); }},
        {GL_ENABLE_BIT, [] { glEnable(GL_LIGHTING); }},
        {GL_ENABLE_BIT, [] { glEnable(GL_CULL_FACE); }},
        {GL_LIGHTING_BIT, [] { glEnable(GL_LIGHTING); }},
        {GL_POLYGON_BIT,
         [] {
             glEnable(GL_CULL_FACE);
             glCullFace(GL_FRONT_AND_BACK);
         }},
        {GL_SCISSOR_BIT,
         [] {
             glEnable(GL_SCISSOR_TEST);
             glScissor(0, 0, 50, 50);
         }},
        {GL_STENCIL_BUFFER_BIT,
         [] {
             glEnable(GL_STENCIL_TEST);
             glStencilFunc(GL_NEVER, 0, 0xFF);
         }},
        {GL_TRANSFORM_BIT,
         [] {
             const double plane[4] = {1, 0, 0, 0};
             glClipPlane(GL_CLIP_PLANE0, plane);
             glEnable(GL_CLIP_PLANE0);
         }},
        {GL_VIEWPORT_BIT, [] { glViewport(0, 0, 50, 50); }},
        {GL_VIEWPORT_BIT, [] { glDepthRange(1, 0); }},
    };
    TestWindow window({.client = {100, 50, 200, 150}});
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_LIGHT0);
    glFrontFace(GL_CW);
    glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE, red);
    const Picture before = DrawScene();
    int row = 0;
    for (const auto& [group, change] : cases) {
        glPushAttrib(group);
        change();
        EXPECT_FALSE(DrawScene() == before) << row;
        glPopAttrib();
        EXPECT_TRUE(DrawScene() == before) << row;
        ++row;
    }
}

// ---- Copies between contexts ---------------------------------------------------------------------------------------

TEST(ContextCopies, GiveTheStateOfTheGroups) {
    TestWindow window({.client = {0, 0, 300, 300}});
    constexpr UINT all = 0xFFFFF;  // the groups that the system knows
    const HGLRC first = window.context, fresh = wglCreateContext(window.dc), used = wglCreateContext(window.dc);
    EXPECT_FALSE(wglCopyContext(fresh, first, all));  // a context that was never current has no state
    wglMakeCurrent(window.dc, used);
    SetEverything(true);
    const Snapshot second = TakeSnapshot();
    wglMakeCurrent(window.dc, first);
    SetEverything(false);
    const Snapshot state = TakeSnapshot();

    EXPECT_TRUE(wglCopyContext(first, fresh, all));
    EXPECT_TRUE(wglCopyContext(first, used, GL_FOG_BIT));
    EXPECT_TRUE(wglCopyContext(first, used, GL_POINT_BIT));
    EXPECT_TRUE(wglCopyContext(used, used, GL_POINT_BIT));
    glFogf(GL_FOG_END, 99);  // too late for the copies
    wglMakeCurrent(window.dc, fresh);
    EXPECT_EQ(Differences(state, TakeSnapshot()), "");
    wglMakeCurrent(window.dc, used);
    Snapshot expected = second;
    for (const auto& row : Groups) {
        for (GLenum name : row.names) {
            char key[16];
            snprintf(key, sizeof key, "%X", name);
            if (row.group & (GL_FOG_BIT | GL_POINT_BIT)) {
                expected[key] = state.at(key);
            }
        }
    }
    EXPECT_EQ(Differences(expected, TakeSnapshot()), "");
    EXPECT_TRUE(wglDeleteContext(fresh));
    wglMakeCurrent(window.dc, first);
    EXPECT_TRUE(wglDeleteContext(used));
}

// What is derived from a state follows in the context that takes it over, after the one that gave it is gone.
TEST_P(AttribStacksDrawing, ACopyDrawsTheSamePicture) {
    const float red[4] = {1, 0, 0, 1}, green[4] = {0, 1, 0, 1}, behind[4] = {0, 0, -1, 0};
    TestWindow window({.client = {100, 50, 200, 150}});
    for (GLenum cap :
         {GL_DEPTH_TEST, GL_LIGHTING, GL_LIGHT0, GL_COLOR_MATERIAL, GL_STENCIL_TEST, GL_SCISSOR_TEST, GL_FOG}) {
        glEnable(cap);
    }
    glColorMaterial(GL_FRONT_AND_BACK, GL_EMISSION);
    glLightfv(GL_LIGHT0, GL_POSITION, behind);
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, red);
    glFogfv(GL_FOG_COLOR, green);
    glFogf(GL_FOG_DENSITY, 0.5f);
    glStencilFunc(GL_EQUAL, 3, 0xFF);
    glClearStencil(3);
    glScissor(0, 10, 90, 70);
    glViewport(5, 5, 80, 90);
    glDepthRange(0.75, 0.25);
    glDepthFunc(GL_GREATER);
    glClearDepth(0);
    glClearColor(0, 0.25f, 0.25f, 0);
    glColor3f(0.5f, 0.5f, 0);
    const auto draw = [] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        return DrawScene();
    };
    const Picture picture = draw();
    const HGLRC first = window.context, second = wglCreateContext(window.dc);
    ASSERT_TRUE(wglCopyContext(first, second, 0xFFFFF));
    wglMakeCurrent(window.dc, second);
    wglDeleteContext(first);
    window.context = second;
    EXPECT_TRUE(draw() == picture);
    EXPECT_GT(picture.Count(picture.At(50, 50)), 100);
    EXPECT_NE(picture.At(50, 50), picture.At(95, 5));
}

// A single-buffered context can't draw to the back buffer that the copied state names.
TEST(ContextCopies, DrawToABufferThatIsThere) {
    TestWindow doubleBuffered;
    int single = 0;
    PIXELFORMATDESCRIPTOR format = {sizeof format, 1};
    while (!single || format.dwFlags & PFD_DOUBLEBUFFER || !(format.dwFlags & PFD_DRAW_TO_WINDOW)) {
        ASSERT_TRUE(DescribePixelFormat(doubleBuffered.dc, ++single, sizeof format, &format));
    }
    TestWindow window({.client = {400, 50, 500, 150}, .className = "Single", .pixelFormat = single});
    const HGLRC copy = wglCreateContext(window.dc);
    wglMakeCurrent(doubleBuffered.dc, doubleBuffered.context);
    ASSERT_TRUE(wglCopyContext(doubleBuffered.context, copy, 0xFFFFF));
    ASSERT_TRUE(wglMakeCurrent(window.dc, copy));
    EXPECT_EQ(Int(GL_DRAW_BUFFER), GL_FRONT);
    EXPECT_EQ(Int(GL_READ_BUFFER), GL_FRONT);
    glClearColor(1, 0, 0, 0);
    glDisable(GL_SCISSOR_TEST);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(window.ScreenPixel(5, 5), 0xFF0000u);
    wglMakeCurrent(window.dc, window.context);
    wglDeleteContext(copy);
}

// Rows are kept from the top, positions count from below.
TEST(ContextCopies, KeepTheRasterPositionInATallerWindow) {
    TestWindow tall({.client = {400, 50, 500, 350}, .className = "Tall"});
    TestWindow window;
    glBitmap(0, 0, 0, 0, 7, 9, nullptr);
    glPushAttrib(GL_CURRENT_BIT);
    SetWindowPos(window.window, nullptr, 0, 0, 100, 200, SWP_NOMOVE | SWP_NOZORDER);
    glViewport(0, 0, 100, 200);
    glPopAttrib();
    EXPECT_EQ(Floats(GL_CURRENT_RASTER_POSITION), std::vector<float>({7, 9, 0, 1}));
    ASSERT_TRUE(wglCopyContext(window.context, tall.context, GL_CURRENT_BIT));
    wglMakeCurrent(tall.dc, tall.context);
    EXPECT_EQ(Floats(GL_CURRENT_RASTER_POSITION), std::vector<float>({7, 9, 0, 1}));
}

}  // namespace
