// State at the start, its setters, and what queries answer in each type.
#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <functional>
#include <string_view>

#include "support/snapshot.h"

namespace {

const WindowOptions Large = {.client = {0, 0, 640, 480}};

struct Expected {
    GLenum name;
    std::vector<double> values;
};

void ExpectState(const std::vector<Expected>& rows) {
    for (const Expected& row : rows) {
        const std::vector<double> values = Doubles(row.name);
        ASSERT_EQ(values.size(), row.values.size()) << std::hex << row.name;
        for (size_t i = 0; i < values.size(); ++i) {
            EXPECT_FLOAT_EQ(float(values[i]), float(row.values[i])) << std::hex << row.name << " " << i;
        }
    }
}

TEST(State, StartsWithTheDefaults) {
    TestWindow window(Large);
    ExpectState({
        {GL_DRAW_BUFFER, {GL_BACK}},
        {GL_STENCIL_VALUE_MASK, {255}},
        {GL_STENCIL_WRITEMASK, {255}},
        {GL_STENCIL_FUNC, {GL_ALWAYS}},
        {GL_VIEWPORT, {0, 0, 640, 480}},
        {GL_SCISSOR_BOX, {0, 0, 640, 480}},
        {GL_MAX_VIEWPORT_DIMS, {2048, 2048}},
        {GL_DEPTH_RANGE, {0, 1}},
        {GL_DEPTH_FUNC, {GL_LESS}},
        {GL_DEPTH_CLEAR_VALUE, {1}},
        {GL_CURRENT_COLOR, {1, 1, 1, 1}},
        {GL_CURRENT_NORMAL, {0, 0, 1}},
        {GL_CURRENT_TEXTURE_COORDS, {0, 0, 0, 1}},
        {GL_CURRENT_INDEX, {1}},
        {GL_CURRENT_RASTER_POSITION, {0, 0, 0, 1}},
        {GL_CURRENT_RASTER_COLOR, {1, 1, 1, 1}},
        {GL_CURRENT_RASTER_TEXTURE_COORDS, {0, 0, 0, 1}},
        {GL_CURRENT_RASTER_POSITION_VALID, {1}},
        {GL_EDGE_FLAG, {1}},
        {GL_BLEND_SRC, {GL_ONE}},
        {GL_BLEND_DST, {GL_ZERO}},
        {GL_BLEND_COLOR, {0, 0, 0, 0}},
        {GL_ALPHA_TEST_FUNC, {GL_ALWAYS}},
        {GL_LOGIC_OP_MODE, {GL_COPY}},
        {GL_COLOR_WRITEMASK, {1, 1, 1, 1}},
        {GL_POLYGON_MODE, {GL_FILL, GL_FILL}},
        {GL_CULL_FACE_MODE, {GL_BACK}},
        {GL_FRONT_FACE, {GL_CCW}},
        {GL_SHADE_MODEL, {GL_SMOOTH}},
        {GL_POINT_SIZE, {1}},
        {GL_LINE_WIDTH, {1}},
        {GL_LINE_STIPPLE_PATTERN, {0xFFFF}},
        {GL_LINE_STIPPLE_REPEAT, {1}},
        {GL_LIGHT_MODEL_AMBIENT, {0.2, 0.2, 0.2, 1}},
        {GL_LIGHT_MODEL_COLOR_CONTROL, {GL_SINGLE_COLOR}},
        {GL_FOG_MODE, {GL_EXP}},
        {GL_FOG_DENSITY, {1}},
        {GL_FOG_END, {1}},
        {GL_MATRIX_MODE, {GL_MODELVIEW}},
        {GL_MODELVIEW_STACK_DEPTH, {1}},
        {GL_RENDER_MODE, {GL_RENDER}},
        {GL_ACTIVE_TEXTURE, {GL_TEXTURE0}},
        {GL_FEEDBACK_BUFFER_TYPE, {GL_2D}},
        {GL_CLIENT_ATTRIB_STACK_DEPTH, {0}},
        {GL_FOG_COORDINATE_SOURCE_EXT, {GL_FRAGMENT_DEPTH_EXT}},
        {GL_POINT_DISTANCE_ATTENUATION_ARB, {1, 0, 0}},
        {GL_MAX_VERTEX_ATTRIBS_ARB, {16}},
    });
    float color[4];
    glGetLightfv(GL_LIGHT0, GL_DIFFUSE, color);
    EXPECT_EQ(std::vector<float>(color, color + 4), std::vector<float>({1, 1, 1, 1}));
    glGetLightfv(GL_LIGHT1, GL_DIFFUSE, color);
    EXPECT_EQ(std::vector<float>(color, color + 4), std::vector<float>({0, 0, 0, 1}));
    for (GLenum cap = 0; cap < 0x9000; ++cap) {
        EXPECT_EQ(glIsEnabled(cap), cap == GL_DITHER) << std::hex << cap;
    }
}

TEST(State, FollowsThePixelFormat) {
    int singleBuffered = 0, withoutStencil = 0;
    PIXELFORMATDESCRIPTOR format = {sizeof format, 1};
    TestWindow probe({.context = false});
    const int count = DescribePixelFormat(probe.dc, 1, sizeof format, &format);
    for (int number = 1; number <= count; ++number) {
        DescribePixelFormat(probe.dc, number, sizeof format, &format);
        if (!(format.dwFlags & PFD_DRAW_TO_WINDOW) || !(format.dwFlags & PFD_SUPPORT_OPENGL)) {
            continue;
        }
        TestWindow window({.pixelFormat = number});
        const bool doubleBuffer = format.dwFlags & PFD_DOUBLEBUFFER;
        singleBuffered += !doubleBuffer;
        withoutStencil += !format.cStencilBits;
        EXPECT_EQ(Int(GL_DRAW_BUFFER), doubleBuffer ? GL_BACK : GL_FRONT);
        EXPECT_EQ(Int(GL_STENCIL_VALUE_MASK), (1 << format.cStencilBits) - 1);
        EXPECT_EQ(Int(GL_DEPTH_BITS), format.cDepthBits);
        glDrawBuffer(GL_BACK);
        EXPECT_EQ(glGetError(), GLenum(doubleBuffer ? GL_NO_ERROR : GL_INVALID_OPERATION));
    }
    EXPECT_GT(singleBuffered, 0);
    EXPECT_GT(withoutStencil, 0);
}

TEST(State, AnswersEveryNameOfTheGetCalls) {
    TestWindow window;
    int names = 0;
    for (GLenum name = 0; name < 0x9000; ++name) {
        names += !Floats(name).empty();
    }
    EXPECT_EQ(names, 342);
    int untouched = 5;
    for (GLenum name : {GL_COLOR_MATRIX_STACK_DEPTH, GL_VERTEX_ARRAY_RANGE_NV, 0}) {
        glGetIntegerv(name, &untouched);
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM)) << std::hex << name;
    }
    glGetIntegerv(GL_COMPRESSED_TEXTURE_FORMATS, &untouched);  // there are none
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    EXPECT_EQ(untouched, 5);
}

TEST(State, AnswersAboutTheMatrixOfEveryMode) {
    TestWindow window;
    for (const auto& [mode, depth] : {std::pair{GL_MODELVIEW, 3}, {GL_PROJECTION, 2}, {GL_MATRIX0_ARB + 7, 1}}) {
        glMatrixMode(GLenum(mode));
        for (int i = 1; i < depth; ++i) {
            glPushMatrix();
        }
        glTranslatef(float(mode), 0, 0);
        ExpectState({{GL_CURRENT_MATRIX_STACK_DEPTH_ARB, {double(depth)}},
                     {GL_CURRENT_MATRIX_ARB, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, double(mode), 0, 0, 1}},
                     {GL_TRANSPOSE_CURRENT_MATRIX_ARB, {1, 0, 0, double(mode), 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}}});
    }
}

TEST(State, AnswersHowTexturesAreCombinedAndCompared) {
    TestWindow window;
    const std::pair<GLenum, GLint> combiner[] = {
        {GL_COMBINE_RGB, GL_DOT3_RGB},
        {GL_COMBINE_ALPHA, GL_SUBTRACT},
        {GL_SOURCE0_RGB, GL_TEXTURE1},
        {GL_SOURCE2_RGB, GL_TEXTURE},
        {GL_SOURCE1_ALPHA, GL_PRIMARY_COLOR},
        {GL_OPERAND0_RGB, GL_ONE_MINUS_SRC_COLOR},
        {GL_OPERAND2_RGB, GL_ONE_MINUS_SRC_ALPHA},
        {GL_OPERAND1_ALPHA, GL_ONE_MINUS_SRC_ALPHA},
        {GL_RGB_SCALE, 2},
        {GL_ALPHA_SCALE, 4},
    };
    for (const auto& [parameter, value] : combiner) {
        GLint found = 0;
        glTexEnvi(GL_TEXTURE_ENV, parameter, value);
        glGetTexEnviv(GL_TEXTURE_ENV, parameter, &found);
        EXPECT_EQ(found, value) << std::hex << parameter;
    }
    const struct {
        GLenum parameter;
        GLint value, function, operation;
    } comparisons[] = {
        {GL_TEXTURE_COMPARE_FUNC, GL_GEQUAL, GL_GEQUAL, GL_TEXTURE_GEQUAL_R_SGIX},
        {GL_TEXTURE_COMPARE_OPERATOR_SGIX, GL_TEXTURE_LEQUAL_R_SGIX, GL_LEQUAL, GL_TEXTURE_LEQUAL_R_SGIX},
    };
    for (const auto& c : comparisons) {
        GLint function = 0, operation = 0;
        glTexParameteri(GL_TEXTURE_2D, c.parameter, c.value);
        glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, &function);
        glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_OPERATOR_SGIX, &operation);
        EXPECT_EQ(function, c.function);
        EXPECT_EQ(operation, c.operation);
    }
}

TEST(State, ConvertsToTheTypeAskedFor) {
    TestWindow window;
    glColor4f(1, 0, 0.5f, -1);
    EXPECT_EQ(Ints(GL_CURRENT_COLOR), std::vector<int>({2147482496, 0, 1073741248, -2147482496}));
    GLboolean booleans[4];
    glGetBooleanv(GL_CURRENT_COLOR, booleans);
    EXPECT_EQ(std::vector<int>(booleans, booleans + 4), std::vector<int>({1, 0, 1, 1}));
    glColor4f(2, NAN, -1e30f, 1);
    EXPECT_EQ(Ints(GL_CURRENT_COLOR), std::vector<int>({INT_MAX, 0, INT_MIN, 2147482496}));

    int color[4];
    glGetLightiv(GL_LIGHT0, GL_DIFFUSE, color);
    EXPECT_EQ(color[0], 2147482622);
    const std::pair<float, int> indices[] = {{2.5f, 3}, {-2.5f, -3}, {2.4f, 2}, {1e20f, INT_MAX}, {NAN, 0}};
    for (const auto& [index, rounded] : indices) {
        glIndexf(index);
        EXPECT_EQ(Int(GL_CURRENT_INDEX), rounded) << index;
    }
    glFogfv(GL_FOG_COLOR, std::array{1.0f, 0.75f, 7.0f, -1.0f}.data());
    EXPECT_EQ(Floats(GL_FOG_COLOR), std::vector<float>({1, 0.75f, 1, 0}));
    glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, std::array{1.0f, 0.75f, 7.0f, -1.0f}.data());
    std::vector<float> constant(4);
    glGetTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, constant.data());
    EXPECT_EQ(constant, std::vector<float>({1, 0.75f, 1, 0}));
    glGetTexEnviv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, color);
    EXPECT_EQ(color[0], 2147482622);
}

TEST(State, TheErrorStaysUntilItIsRead) {
    TestWindow window;
    glEnable(0xDEAD);
    glPointSize(0);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM));
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST(State, RenderModesNeedTheirBuffer) {
    TestWindow window;
    for (GLenum mode : {GL_SELECT, GL_FEEDBACK}) {
        EXPECT_EQ(glRenderMode(mode), 0);
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
        EXPECT_EQ(Int(GL_RENDER_MODE), int(mode));  // all the same
    }
    EXPECT_EQ(glRenderMode(GL_RENDER), 0);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// ---- Setters -------------------------------------------------------------------------------------------------------

struct SetterCase {
    std::function<void()> call;
    std::vector<Expected> state;  // afterwards
};

TEST(Setters, ClampAndConvert) {
    TestWindow window;
    const auto blendColor = ExtensionProc<PFNGLBLENDCOLOREXTPROC>("glBlendColorEXT");
    const auto blendEquation = ExtensionProc<PFNGLBLENDEQUATIONEXTPROC>("glBlendEquationEXT");
    const auto activeTexture = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    const auto selectTexture = ExtensionProc<void(APIENTRY*)(GLenum)>("glSelectTextureSGIS");
    const SetterCase cases[] = {
        {[] { glAlphaFunc(GL_GREATER, 1.5f); }, {{GL_ALPHA_TEST_FUNC, {GL_GREATER}}, {GL_ALPHA_TEST_REF, {1}}}},
        {[] { glBlendFunc(GL_SRC_ALPHA_SATURATE, GL_ONE_MINUS_DST_COLOR); },
         {{GL_BLEND_SRC, {GL_SRC_ALPHA_SATURATE}}, {GL_BLEND_DST, {GL_ONE_MINUS_DST_COLOR}}}},
        {[=] { blendColor(2, -1, 0.5f, 1); }, {{GL_BLEND_COLOR_EXT, {1, 0, 0.5, 1}}}},
        {[=] { blendEquation(GL_FUNC_REVERSE_SUBTRACT_EXT); },
         {{GL_BLEND_EQUATION_EXT, {GL_FUNC_REVERSE_SUBTRACT_EXT}}}},
        {[] { glClearColor(2, 0.25f, -1, 0.5f); }, {{GL_COLOR_CLEAR_VALUE, {1, 0.25, 0, 0.5}}}},
        {[] { glClearIndex(259.7f); }, {{GL_INDEX_CLEAR_VALUE, {3.6875}}}},
        {[] { glIndexMask(0x1F0); }, {{GL_INDEX_WRITEMASK, {0xF0}}}},
        {[] { glClearAccum(2, 0.25f, -2, -0.5f); }, {{GL_ACCUM_CLEAR_VALUE, {1, 0.25, -1, -0.5}}}},
        {[] { glClearDepth(-3); }, {{GL_DEPTH_CLEAR_VALUE, {0}}}},
        {[] { glClearDepth(NAN); }, {{GL_DEPTH_CLEAR_VALUE, {0}}}},  // which would reach the card as a place
        {[] { glClearStencil(0x1FE); }, {{GL_STENCIL_CLEAR_VALUE, {0xFE}}}},
        {[] { glColorMask(1, 0, 7, 0); }, {{GL_COLOR_WRITEMASK, {1, 0, 1, 0}}}},
        {[] { glDepthFunc(GL_NOTEQUAL); }, {{GL_DEPTH_FUNC, {GL_NOTEQUAL}}}},
        {[] { glDepthMask(GL_FALSE); }, {{GL_DEPTH_WRITEMASK, {0}}}},
        {[] { glDepthRange(0.75, -2); }, {{GL_DEPTH_RANGE, {0.75, 0}}}},
        {[] { glLogicOp(GL_XOR); }, {{GL_LOGIC_OP_MODE, {GL_XOR}}}},
        {[] { glStencilFunc(GL_LESS, -5, 0xF0F); },
         {{GL_STENCIL_FUNC, {GL_LESS}}, {GL_STENCIL_REF, {0}}, {GL_STENCIL_VALUE_MASK, {15}}}},
        {[] { glStencilFunc(GL_LESS, 300, 0xFFFFFFFF); }, {{GL_STENCIL_REF, {255}}, {GL_STENCIL_VALUE_MASK, {255}}}},
        {[] { glStencilMask(0x101); }, {{GL_STENCIL_WRITEMASK, {1}}}},
        {[] { glStencilOp(GL_INCR, GL_DECR_WRAP_EXT, GL_INVERT); },
         {{GL_STENCIL_FAIL, {GL_INCR}},
          {GL_STENCIL_PASS_DEPTH_FAIL, {GL_DECR_WRAP_EXT}},
          {GL_STENCIL_PASS_DEPTH_PASS, {GL_INVERT}}}},
        {[] { glDrawBuffer(GL_LEFT); }, {{GL_DRAW_BUFFER, {GL_LEFT}}}},
        {[] { glPolygonMode(GL_BACK, GL_LINE); }, {{GL_POLYGON_MODE, {GL_FILL, GL_LINE}}}},
        {[] { glPolygonMode(GL_FRONT, GL_POINT); }, {{GL_POLYGON_MODE, {GL_POINT, GL_LINE}}}},
        {[] { glPolygonOffset(2, -3); }, {{GL_POLYGON_OFFSET_FACTOR, {2}}, {GL_POLYGON_OFFSET_UNITS, {-3}}}},
        {[] { glCullFace(GL_FRONT_AND_BACK); }, {{GL_CULL_FACE_MODE, {GL_FRONT_AND_BACK}}}},
        {[] { glFrontFace(GL_CW); }, {{GL_FRONT_FACE, {GL_CW}}}},
        {[] { glShadeModel(GL_FLAT); }, {{GL_SHADE_MODEL, {GL_FLAT}}}},
        {[] { glPointSize(12.5f); }, {{GL_POINT_SIZE, {12.5}}}},
        {[] { glLineWidth(3.3f); }, {{GL_LINE_WIDTH, {3.3}}}},
        {[] { glLineStipple(0, 0x8001); }, {{GL_LINE_STIPPLE_REPEAT, {1}}, {GL_LINE_STIPPLE_PATTERN, {0x8001}}}},
        {[] { glLineStipple(1000, 1); }, {{GL_LINE_STIPPLE_REPEAT, {256}}}},
        {[] { glHint(GL_FOG_HINT, GL_NICEST); }, {{GL_FOG_HINT, {GL_NICEST}}}},
        {[] { glHint(GL_GENERATE_MIPMAP_HINT_SGIS, GL_FASTEST); }, {{GL_GENERATE_MIPMAP_HINT_SGIS, {GL_FASTEST}}}},
        {[] { glViewport(-5, 6, 4000, 3000); }, {{GL_VIEWPORT, {-5, 6, 2048, 2048}}}},
        {[] { glScissor(-5, 6, 4000, 0); }, {{GL_SCISSOR_BOX, {-5, 6, 4000, 0}}}},
        {[] { glFogi(GL_FOG_MODE, GL_LINEAR); }, {{GL_FOG_MODE, {GL_LINEAR}}}},
        {[] { glFogf(GL_FOG_DENSITY, 0.5f); }, {{GL_FOG_DENSITY, {0.5}}}},
        {[] { glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 2); }, {{GL_LIGHT_MODEL_TWO_SIDE, {1}}}},
        {[] { glColorMaterial(GL_BACK, GL_EMISSION); },
         {{GL_COLOR_MATERIAL_FACE, {GL_BACK}}, {GL_COLOR_MATERIAL_PARAMETER, {GL_EMISSION}}}},
        {[=] { activeTexture(GL_TEXTURE1_ARB); }, {{GL_ACTIVE_TEXTURE_ARB, {GL_TEXTURE1_ARB}}}},
        {[=] { selectTexture(0x835E); }, {{GL_ACTIVE_TEXTURE_ARB, {GL_TEXTURE0_ARB}}}},
    };
    for (const SetterCase& test : cases) {
        test.call();
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR)) << std::hex << test.state[0].name;
        ExpectState(test.state);
    }
}

// As integers the components of colours fill the type's range; what else a call takes stays a number.
TEST(Setters, TakeIntegerColors) {
    TestWindow window;
    const int color[4] = {INT_MAX, INT_MIN, 0, 1 << 30}, position[4] = {1, -2, 3, 0};
    const auto expectColor = [](const float* found, float lowest, const char* what) {
        const float expected[4] = {1, lowest, 0, 0.5f};
        for (int i = 0; i < 4; ++i) {
            EXPECT_NEAR(found[i], expected[i], 1e-6) << what << " " << i;
        }
    };
    float found[4];
    glLightiv(GL_LIGHT3, GL_SPECULAR, color);
    glGetLightfv(GL_LIGHT3, GL_SPECULAR, found);
    expectColor(found, -1, "light");
    glLightiv(GL_LIGHT3, GL_POSITION, position);
    glGetLightfv(GL_LIGHT3, GL_POSITION, found);
    EXPECT_TRUE(std::equal(position, position + 4, found));
    for (GLenum component : {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION}) {
        glMaterialiv(GL_BACK, component, color);
        glGetMaterialfv(GL_BACK, component, found);
        expectColor(found, -1, "material");
    }
    glMateriali(GL_BACK, GL_SHININESS, 100);
    glGetMaterialfv(GL_BACK, GL_SHININESS, found);
    EXPECT_EQ(found[0], 100);
    glLightModeliv(GL_LIGHT_MODEL_AMBIENT, color);
    expectColor(Floats(GL_LIGHT_MODEL_AMBIENT).data(), -1, "light model");
    glFogiv(GL_FOG_COLOR, color);
    expectColor(Floats(GL_FOG_COLOR).data(), 0, "fog");
}

TEST(Setters, RefuseWhatIsWrongAndChangeNothing) {
    TestWindow window;
    const auto blendEquation = ExtensionProc<PFNGLBLENDEQUATIONEXTPROC>("glBlendEquationEXT");
    const auto activeTexture = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    const auto multiTexCoord = ExtensionProc<PFNGLMULTITEXCOORD2FARBPROC>("glMultiTexCoord2fARB");
    const auto selectTexture = ExtensionProc<void(APIENTRY*)(GLenum)>("glSelectTextureSGIS");
    const float values[4] = {-1, 0, 0, 0}, many[4] = {129, 1, 1, 1};
    const double plane[4] = {1, 2, 3, 4};
    struct {
        const char* what;
        std::function<void()> call;
        GLenum error;
    } cases[] = {
        {"alpha function", [] { glAlphaFunc(GL_ALWAYS + 1, 0.5f); }, GL_INVALID_ENUM},
        {"source factor", [] { glBlendFunc(GL_SRC_ALPHA_SATURATE + 1, GL_ONE); }, GL_INVALID_ENUM},
        {"destination factor", [] { glBlendFunc(GL_ONE, GL_SRC_ALPHA_SATURATE); }, GL_INVALID_ENUM},
        {"equation", [=] { blendEquation(0x8009); }, GL_INVALID_ENUM},
        {"depth function", [] { glDepthFunc(0); }, GL_INVALID_ENUM},
        {"logic operation", [] { glLogicOp(GL_SET + 1); }, GL_INVALID_ENUM},
        {"stencil function", [] { glStencilFunc(1, 1, 1); }, GL_INVALID_ENUM},
        {"stencil operation", [] { glStencilOp(GL_INCR, GL_INCR, GL_AND); }, GL_INVALID_ENUM},
        {"draw buffer", [] { glDrawBuffer(0x500); }, GL_INVALID_ENUM},
        {"auxiliary buffer", [] { glDrawBuffer(GL_AUX0); }, GL_INVALID_OPERATION},
        {"right buffer", [] { glDrawBuffer(GL_BACK_RIGHT); }, GL_INVALID_OPERATION},
        {"cull face", [] { glCullFace(GL_LEFT); }, GL_INVALID_ENUM},
        {"front face", [] { glFrontFace(GL_FRONT); }, GL_INVALID_ENUM},
        {"shade model", [] { glShadeModel(GL_LINE); }, GL_INVALID_ENUM},
        {"polygon mode", [] { glPolygonMode(GL_FRONT, GL_FLAT); }, GL_INVALID_ENUM},
        {"polygon face", [] { glPolygonMode(GL_LEFT, GL_LINE); }, GL_INVALID_ENUM},
        {"point size", [] { glPointSize(0); }, GL_INVALID_VALUE},
        {"line width", [] { glLineWidth(-1); }, GL_INVALID_VALUE},
        {"hint", [] { glHint(0, GL_NICEST); }, GL_INVALID_ENUM},
        {"hint mode", [] { glHint(GL_FOG_HINT, 0); }, GL_INVALID_ENUM},
        {"viewport", [] { glViewport(0, 0, -1, 5); }, GL_INVALID_VALUE},
        {"scissor", [] { glScissor(0, 0, 5, -1); }, GL_INVALID_VALUE},
        {"clip plane", [&] { glClipPlane(GL_CLIP_PLANE5 + 1, plane); }, GL_INVALID_ENUM},
        {"clear", [] { glClear(1); }, GL_INVALID_VALUE},
        {"capability", [] { glEnable(GL_LIGHT7 + 1); }, GL_INVALID_ENUM},
        {"disabled capability", [] { glDisable(GL_FRONT); }, GL_INVALID_ENUM},
        {"client array", [] { glEnableClientState(GL_LIGHTING); }, GL_INVALID_ENUM},
        {"light", [&] { glLightfv(GL_LIGHT7 + 1, GL_AMBIENT, many); }, GL_INVALID_ENUM},
        {"light parameter", [&] { glLightfv(GL_LIGHT0, GL_SHININESS, many); }, GL_INVALID_ENUM},
        {"colour as one value", [] { glLightf(GL_LIGHT0, GL_AMBIENT, 1); }, GL_INVALID_ENUM},
        {"spot exponent", [&] { glLightfv(GL_LIGHT0, GL_SPOT_EXPONENT, many); }, GL_INVALID_VALUE},
        {"spot cutoff", [] { glLighti(GL_LIGHT0, GL_SPOT_CUTOFF, 91); }, GL_INVALID_VALUE},
        {"attenuation", [&] { glLightfv(GL_LIGHT0, GL_LINEAR_ATTENUATION, values); }, GL_INVALID_VALUE},
        {"light model", [] { glLightModeli(GL_LIGHT_MODEL_AMBIENT, 1); }, GL_INVALID_ENUM},
        {"colour control", [] { glLightModeli(GL_LIGHT_MODEL_COLOR_CONTROL_EXT, 1); }, GL_INVALID_ENUM},
        {"material face", [&] { glMaterialfv(GL_LEFT, GL_AMBIENT, many); }, GL_INVALID_ENUM},
        {"shininess", [&] { glMaterialfv(GL_FRONT, GL_SHININESS, many); }, GL_INVALID_VALUE},
        {"material parameter", [] { glMaterialf(GL_FRONT, GL_AMBIENT, 1); }, GL_INVALID_ENUM},
        {"tracked material", [] { glColorMaterial(GL_FRONT, GL_SHININESS); }, GL_INVALID_ENUM},
        {"fog mode", [] { glFogi(GL_FOG_MODE, GL_LINE); }, GL_INVALID_ENUM},
        {"fog density", [] { glFogf(GL_FOG_DENSITY, -1); }, GL_INVALID_VALUE},
        {"fog colour", [] { glFogf(GL_FOG_COLOR, 1); }, GL_INVALID_ENUM},
        {"matrix mode", [] { glMatrixMode(GL_COLOR); }, GL_INVALID_ENUM},
        {"frustum", [] { glFrustum(-1, 1, -1, 1, 0, 10); }, GL_INVALID_VALUE},
        {"ortho", [] { glOrtho(0, 0, 0, 1, 0, 1); }, GL_INVALID_VALUE},
        {"matrix pop", [] { glPopMatrix(); }, GL_STACK_UNDERFLOW},
        {"attribute pop", [] { glPopAttrib(); }, GL_STACK_UNDERFLOW},
        {"client attribute pop", [] { glPopClientAttrib(); }, GL_STACK_UNDERFLOW},
        {"texture unit", [=] { activeTexture(GL_TEXTURE0_ARB + Int(GL_MAX_TEXTURE_UNITS_ARB)); }, GL_INVALID_ENUM},
        {"texture coordinate", [=] { multiTexCoord(GL_TEXTURE0_ARB + 31, 3, 4); }, GL_INVALID_ENUM},
        {"SGIS texture unit", [=] { selectTexture(GL_TEXTURE0_ARB); }, GL_INVALID_ENUM},
        {"SGIS texture unit 3", [=] { selectTexture(0x8361); }, GL_INVALID_OPERATION},
        {"render mode", [] { glRenderMode(GL_FILL); }, GL_INVALID_ENUM},
        {"light without values", [] { glLightfv(GL_LIGHT0, GL_SHININESS, nullptr); }, GL_INVALID_ENUM},
        {"model without values", [] { glLightModeliv(GL_SHININESS, nullptr); }, GL_INVALID_ENUM},
        {"material without values", [] { glMaterialiv(GL_FRONT, GL_POSITION, nullptr); }, GL_INVALID_ENUM},
        {"fog without values", [] { glFogfv(GL_FOG, nullptr); }, GL_INVALID_ENUM},
        {"string", [] { EXPECT_EQ(glGetString(GL_FRONT), nullptr); }, GL_INVALID_ENUM},
        {"queried material", [&] { glGetMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT, nullptr); }, GL_INVALID_ENUM},
        {"queried light", [&] { glGetLightfv(GL_LIGHT7 + 1, GL_AMBIENT, nullptr); }, GL_INVALID_ENUM},
        {"queried plane", [&] { glGetClipPlane(GL_CLIP_PLANE5 + 1, nullptr); }, GL_INVALID_ENUM},
        {"queried pointer", [&] { glGetPointerv(GL_VIEWPORT, nullptr); }, GL_INVALID_ENUM},
    };
    const Snapshot before = TakeSnapshot();
    for (const auto& test : cases) {
        test.call();
        EXPECT_EQ(glGetError(), test.error) << test.what;
        EXPECT_EQ(Differences(before, TakeSnapshot()), "") << test.what;
    }
}

TEST(Setters, ObeyTheConfiguration) {
    Sim::SetDriverValue("ZTestFunction", 3);
    Sim::SetDriverValue("GL_Disable_LineWidth", 1);
    TestWindow window;
    glDepthFunc(GL_ALWAYS);
    glLineWidth(5);
    ExpectState({{GL_DEPTH_FUNC, {GL_EQUAL}}, {GL_LINE_WIDTH, {1}}});
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// ---- Calls between glBegin and glEnd -------------------------------------------------------------------------------

TEST(State, RefusesMostCallsInsideAPrimitive) {
    TestWindow window;
    const float values[16] = {};
    const double plane[4] = {1, 2, 3, 4};
    float out[16] = {};
    struct {
        const char* what;
        std::function<void()> call;
    } cases[] = {
        {"glAlphaFunc", [] { glAlphaFunc(GL_LESS, 0.5f); }},
        {"glBlendFunc", [] { glBlendFunc(GL_ZERO, GL_ZERO); }},
        {"glClear", [] { glClear(GL_COLOR_BUFFER_BIT); }},
        {"glClearColor", [] { glClearColor(1, 1, 1, 1); }},
        {"glClipPlane", [&] { glClipPlane(GL_CLIP_PLANE0, plane); }},
        {"glColorMask", [] { glColorMask(0, 0, 0, 0); }},
        {"glColorMaterial", [] { glColorMaterial(GL_FRONT, GL_AMBIENT); }},
        {"glCullFace", [] { glCullFace(GL_FRONT); }},
        {"glDepthFunc", [] { glDepthFunc(GL_NEVER); }},
        {"glDepthRange", [] { glDepthRange(1, 0); }},
        {"glDisable", [] { glDisable(GL_DITHER); }},
        {"glEnable", [] { glEnable(GL_FOG); }},
        {"glEnableClientState", [] { glEnableClientState(GL_VERTEX_ARRAY); }},
        {"glFinish", glFinish},
        {"glFlush", glFlush},
        {"glFog", [] { glFogf(GL_FOG_DENSITY, 3); }},
        {"glGetError", [] { EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR)); }},
        {"glGetFloatv", [&] { glGetFloatv(GL_CURRENT_COLOR, out); }},
        {"glGetLight", [&] { glGetLightfv(GL_LIGHT0, GL_DIFFUSE, out); }},
        {"glGetString", [] { EXPECT_EQ(glGetString(GL_VENDOR), nullptr); }},
        {"glHint", [] { glHint(GL_FOG_HINT, GL_NICEST); }},
        {"glIsEnabled", [] { EXPECT_EQ(glIsEnabled(GL_DITHER), GL_FALSE); }},
        {"glLight", [&] { glLightfv(GL_LIGHT0, GL_POSITION, values); }},
        {"glLightModel", [&] { glLightModelfv(GL_LIGHT_MODEL_AMBIENT, values); }},
        {"glLoadIdentity", glLoadIdentity},
        {"glLoadMatrix", [&] { glLoadMatrixf(values); }},
        {"glLogicOp", [] { glLogicOp(GL_XOR); }},
        {"glMatrixMode", [] { glMatrixMode(GL_PROJECTION); }},
        {"glOrtho", [] { glOrtho(0, 1, 0, 1, 0, 2); }},
        {"glPointSize", [] { glPointSize(3); }},
        {"glPolygonMode", [] { glPolygonMode(GL_FRONT, GL_LINE); }},
        {"glPopAttrib", glPopAttrib},
        {"glPushAttrib", [] { glPushAttrib(GL_ALL_ATTRIB_BITS); }},
        {"glPushMatrix", glPushMatrix},
        {"glRasterPos", [] { glRasterPos2i(1, 1); }},
        {"glRenderMode", [] { EXPECT_EQ(glRenderMode(GL_SELECT), 0); }},
        {"glRotate", [] { glRotatef(1, 2, 3, 4); }},
        {"glScissor", [] { glScissor(1, 2, 3, 4); }},
        {"glShadeModel", [] { glShadeModel(GL_FLAT); }},
        {"glStencilOp", [] { glStencilOp(GL_ZERO, GL_ZERO, GL_ZERO); }},
        {"glViewport", [] { glViewport(1, 2, 3, 4); }},
    };
    const Snapshot before = TakeSnapshot();
    for (const auto& test : cases) {
        glBegin(GL_TRIANGLES);
        test.call();
        glEnd();
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION)) << test.what;
        EXPECT_EQ(Differences(before, TakeSnapshot()), "") << test.what;
    }
    EXPECT_EQ(std::vector<float>(out, out + 16), std::vector<float>(values, values + 16));
}

// ---- Switches ------------------------------------------------------------------------------------------------------

TEST(Switches, TheConfigurationKeepsSomeOff) {
    const std::pair<const char*, GLenum> cases[] = {{"ZTestDisable", GL_DEPTH_TEST},
                                                    {"GL_Disable_LineStp", GL_LINE_STIPPLE},
                                                    {"GL_Disable_PolyStp", GL_POLYGON_STIPPLE},
                                                    {"GL_Disable_ClipPlane", GL_CLIP_PLANE3}};
    for (const auto& [setting, cap] : cases) {
        for (DWORD value : {1, 0}) {
            Sim::SetDriverValue(setting, value);
            {
                TestWindow window;
                glEnable(cap);
                EXPECT_EQ(glIsEnabled(cap), value == 0) << setting;
                glDisable(cap);
                EXPECT_EQ(glIsEnabled(cap), GL_FALSE) << setting;
                EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
            }
            Sim::UnloadDriver();
        }
    }
}

TEST(Switches, BelongToTheActiveTextureUnit) {
    TestWindow window;
    const auto activeTexture = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    const auto clientActiveTexture = ExtensionProc<PFNGLCLIENTACTIVETEXTUREARBPROC>("glClientActiveTextureARB");
    activeTexture(GL_TEXTURE1_ARB);
    glEnable(GL_TEXTURE_2D);
    EXPECT_TRUE(glIsEnabled(GL_TEXTURE_2D));
    activeTexture(GL_TEXTURE0_ARB);
    EXPECT_FALSE(glIsEnabled(GL_TEXTURE_2D));

    clientActiveTexture(GL_TEXTURE1_ARB);
    glEnable(GL_TEXTURE_COORD_ARRAY);  // the same as glEnableClientState
    EXPECT_TRUE(glIsEnabled(GL_TEXTURE_COORD_ARRAY));
    clientActiveTexture(GL_TEXTURE0_ARB);
    EXPECT_FALSE(glIsEnabled(GL_TEXTURE_COORD_ARRAY));
}

TEST(Switches, EveryClientArrayHasItsOwn) {
    TestWindow window;
    constexpr GLenum arrays[] = {GL_VERTEX_ARRAY,
                                 GL_NORMAL_ARRAY,
                                 GL_COLOR_ARRAY,
                                 GL_INDEX_ARRAY,
                                 GL_TEXTURE_COORD_ARRAY,
                                 GL_EDGE_FLAG_ARRAY,
                                 GL_FOG_COORDINATE_ARRAY_EXT,
                                 GL_SECONDARY_COLOR_ARRAY_EXT,
                                 GL_ELEMENT_ARRAY_ATI,
                                 GL_VERTEX_ARRAY_RANGE_NV};
    for (GLenum changed : arrays) {
        for (bool on : {true, false}) {
            for (GLenum array : arrays) {
                (on ? glDisableClientState : glEnableClientState)(array);
            }
            (on ? glEnableClientState : glDisableClientState)(changed);
            for (GLenum array : arrays) {
                EXPECT_EQ(glIsEnabled(array), (array == changed) == on) << std::hex << changed << " " << array;
            }
        }
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// ---- Strings -------------------------------------------------------------------------------------------------------

TEST(Strings, TheExtensionsDependOnTheConfiguration) {
    for (DWORD singleTexture : {0, 1}) {
        Sim::SetDriverValue("GL_Single_Texture", singleTexture);
        {
            TestWindow window;
            const std::string_view extensions = reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS));
            EXPECT_EQ(extensions.size(), singleTexture ? 1219u : 1260u);
            EXPECT_EQ(std::count(extensions.begin(), extensions.end(), ' '), singleTexture ? 55 : 57);
            EXPECT_TRUE(extensions.ends_with(" WGL_EXT_swap_control "));
            EXPECT_EQ(extensions.find("GL_ARB_multitexture ") == extensions.npos, singleTexture != 0);
            EXPECT_STREQ(reinterpret_cast<const char*>(glGetString(GL_PROGRAM_ERROR_STRING_ARB)), "");
        }
        Sim::UnloadDriver();
    }
}

}  // namespace
