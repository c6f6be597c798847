// The current vertex attributes in every type, and the raster position that takes them up.
#include <array>
#include <bit>
#include <climits>
#include <functional>

#include "support/snapshot.h"

namespace {

using Values = std::vector<float>;

// Calls the scalar and the vector form of an entry point with the same values.
template <class T, class Scalar, class Vector>
void Both(GLenum name, const Values& expected, std::array<T, 4> v, Scalar scalar, Vector vector) {
    const std::function<void()> forms[] = {[&] { scalar(v[0], v[1], v[2], v[3]); }, [&] { vector(v.data()); }};
    for (const auto& call : forms) {
        glColor4f(0.125f, 0.125f, 0.125f, 0.125f);
        glNormal3f(9, 9, 9);
        glTexCoord4f(9, 9, 9, 9);
        call();
        const Values found = Floats(name);
        ASSERT_EQ(found.size(), expected.size());
        for (size_t i = 0; i < found.size(); ++i) {
            EXPECT_FLOAT_EQ(found[i], expected[i]) << std::hex << name << ", component " << i;
        }
    }
}

// An entry point with N parameters as one with four.
template <class T> auto Three(void(APIENTRY* function)(T, T, T)) {
    return [function](T x, T y, T z, T) { function(x, y, z); };
}
template <class T> auto Two(void(APIENTRY* function)(T, T)) {
    return [function](T x, T y, T, T) { function(x, y); };
}
template <class T> auto One(void(APIENTRY* function)(T)) {
    return [function](T x, T, T, T) { function(x); };
}

TEST(Attributes, ColorsFillTheRangeOfTheirType) {
    TestWindow window;
    const float half = 128 / 255.0f, most = std::bit_cast<float>(0x3F800005);
    Both<GLbyte>(GL_CURRENT_COLOR, {1, -1, 1 / 255.0f, 1}, {127, -128, 0, 127}, glColor4b, glColor4bv);
    Both<GLubyte>(GL_CURRENT_COLOR, {1, 0, half, half}, {255, 0, 128, 128}, glColor4ub, glColor4ubv);
    Both<GLshort>(GL_CURRENT_COLOR, {1, -1, 1 / 65535.0f, 1}, {32767, -32768, 0, 32767}, glColor4s, glColor4sv);
    Both<GLushort>(GL_CURRENT_COLOR, {1, 0, 1, 0}, {65535, 0, 65535, 0}, glColor4us, glColor4usv);
    Both<GLint>(GL_CURRENT_COLOR, {most, -most, most, most}, {INT_MAX, INT_MIN, INT_MAX, INT_MAX}, glColor4i,
                glColor4iv);
    Both<GLuint>(GL_CURRENT_COLOR, {most, 0, 0, 0}, {UINT_MAX, 0, 0, 0}, glColor4ui, glColor4uiv);
    Both<GLfloat>(GL_CURRENT_COLOR, {2, -1, 0.5, 1}, {2, -1, 0.5, 1}, glColor4f, glColor4fv);
    Both<GLdouble>(GL_CURRENT_COLOR, {2, -1, 0.5, 1}, {2, -1, 0.5, 1}, glColor4d, glColor4dv);

    Both<GLbyte>(GL_CURRENT_COLOR, {1, -1, 1, 1}, {127, -128, 127}, Three(glColor3b), glColor3bv);
    Both<GLubyte>(GL_CURRENT_COLOR, {1, 0, half, 1}, {255, 0, 128}, Three(glColor3ub), glColor3ubv);
    Both<GLfloat>(GL_CURRENT_COLOR, {0.125, 0.125, 0.125, 1}, {0.125, 0.125, 0.125}, Three(glColor3f), glColor3fv);
    Both<GLdouble>(GL_CURRENT_COLOR, {1, 0.5, 0, 1}, {1, 0.5, 0}, Three(glColor3d), glColor3dv);

    Both<GLbyte>(GL_CURRENT_NORMAL, {1, -1, 1 / 255.0f}, {127, -128, 0}, Three(glNormal3b), glNormal3bv);
    Both<GLshort>(GL_CURRENT_NORMAL, {1, 1 / 65535.0f, -1}, {32767, 0, -32768}, Three(glNormal3s), glNormal3sv);
    Both<GLfloat>(GL_CURRENT_NORMAL, {3, 4, 5}, {3, 4, 5}, Three(glNormal3f), glNormal3fv);
    Both<GLdouble>(GL_CURRENT_NORMAL, {3, 4, 5}, {3, 4, 5}, Three(glNormal3d), glNormal3dv);
}

TEST(Attributes, CoordinatesKeepTheirValueAndFillUp) {
    TestWindow window;
    constexpr GLenum coords = GL_CURRENT_TEXTURE_COORDS;
    Both<GLshort>(coords, {-7, 0, 0, 1}, {-7}, One(glTexCoord1s), glTexCoord1sv);
    Both<GLint>(coords, {-7, 8, 0, 1}, {-7, 8}, Two(glTexCoord2i), glTexCoord2iv);
    Both<GLfloat>(coords, {-7, 8, 9, 1}, {-7, 8, 9}, Three(glTexCoord3f), glTexCoord3fv);
    Both<GLdouble>(coords, {-7, 8, 9, 10}, {-7, 8, 9, 10}, glTexCoord4d, glTexCoord4dv);
    Both<GLubyte>(GL_CURRENT_INDEX, {200}, {200}, One(glIndexub), glIndexubv);
    Both<GLshort>(GL_CURRENT_INDEX, {-3}, {-3}, One(glIndexs), glIndexsv);

    const auto activeTexture = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    const auto multiTexCoord = ExtensionProc<PFNGLMULTITEXCOORD3FARBPROC>("glMultiTexCoord3fARB");
    multiTexCoord(GL_TEXTURE1_ARB, 1, 2, 3);
    activeTexture(GL_TEXTURE1_ARB);
    EXPECT_EQ(Floats(coords), Values({1, 2, 3, 1}));
    glTexCoord1f(5);  // always unit 0
    EXPECT_EQ(Floats(coords), Values({1, 2, 3, 1}));
    activeTexture(GL_TEXTURE0_ARB);
    EXPECT_EQ(Floats(coords), Values({5, 0, 0, 1}));

    const auto secondaryColor = ExtensionProc<PFNGLSECONDARYCOLOR3FEXTPROC>("glSecondaryColor3fEXT");
    const auto fogCoord = ExtensionProc<PFNGLFOGCOORDDEXTPROC>("glFogCoorddEXT");
    secondaryColor(2, -1, 0.5f);
    fogCoord(12.5);
    glEdgeFlag(2);
    EXPECT_EQ(Floats(GL_CURRENT_SECONDARY_COLOR_EXT), Values({2, -1, 0.5, 0}));
    EXPECT_EQ(Floats(GL_CURRENT_FOG_COORDINATE_EXT), Values({12.5}));
    EXPECT_EQ(Int(GL_EDGE_FLAG), 1);
}

// ---- Raster position -----------------------------------------------------------------------------------------------

TEST(RasterPosition, WindowPositionsNeedNoTransform) {
    TestWindow window;
    const auto windowPos2 = ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB");
    const auto windowPos3 = ExtensionProc<PFNGLWINDOWPOS3FARBPROC>("glWindowPos3fARB");
    glScalef(0, 0, 0);
    glDepthRange(0.25, 0.75);
    windowPos2(1000, -20);
    EXPECT_EQ(Floats(GL_CURRENT_RASTER_POSITION), Values({1000, -20, 0.25, 1}));
    EXPECT_EQ(Floats(GL_CURRENT_RASTER_DISTANCE), Values({0}));
    const std::pair<float, float> depths[] = {{-1, 0.25}, {0.5, 0.5}, {1.5, 0.75}};
    for (const auto& [z, windowZ] : depths) {
        windowPos3(10, 20, z);
        EXPECT_EQ(Floats(GL_CURRENT_RASTER_POSITION), Values({10, 20, windowZ, 1}));
    }
}

// Many programs make their context current for each picture alone.
TEST(RasterPosition, StaysWhenTheWindowGrowsWithoutItsContext) {
    TestWindow window;
    glBitmap(0, 0, 0, 0, 7, 9, nullptr);
    wglMakeCurrent(nullptr, nullptr);
    SetWindowPos(window.window, nullptr, 0, 0, 300, 400, SWP_NOMOVE | SWP_NOZORDER);
    wglMakeCurrent(window.dc, window.context);
    EXPECT_EQ(Floats(GL_CURRENT_RASTER_POSITION), Values({7, 9, 0, 1}));
}

TEST(RasterPosition, StaysInBitmapsWhateverTheirFirstRow) {
    const TestBitmap fromBelow(1, 64, 64), fromAbove(1, 64, -100);
    const HGLRC context = wglCreateContext(fromBelow.dc);
    ASSERT_TRUE(wglMakeCurrent(fromBelow.dc, context));
    glBitmap(0, 0, 0, 0, 7, 9, nullptr);
    for (const HDC dc : {fromAbove.dc, fromBelow.dc}) {
        ASSERT_TRUE(wglMakeCurrent(dc, context));
        EXPECT_EQ(Floats(GL_CURRENT_RASTER_POSITION), Values({7, 9, 0, 1}));
    }
    wglMakeCurrent(nullptr, nullptr);
    wglDeleteContext(context);
}

}  // namespace
