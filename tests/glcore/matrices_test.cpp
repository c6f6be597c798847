// The matrix entry points against their published formulas, the stacks, and what follows a matrix into the picture.
#include <array>
#include <cmath>
#include <functional>
#include <random>

#include "support/chips.h"
#include "support/snapshot.h"

namespace {

using Matrix = std::array<double, 16>;  // column after column

Matrix Product(const Matrix& a, const Matrix& b) {
    Matrix product = {};
    for (int i = 0; i < 64; ++i) {
        product[i / 4] += a[i % 4 * 4 + i / 4 % 4] * b[i / 16 * 4 + i % 4];
    }
    return product;
}

Matrix Transpose(const Matrix& m) {
    Matrix transposed;
    for (int i = 0; i < 16; ++i) {
        transposed[i] = m[i % 4 * 4 + i / 4];
    }
    return transposed;
}

Matrix Current(GLenum name) {
    Matrix matrix = {};
    glGetDoublev(name, matrix.data());
    return matrix;
}

void ExpectNear(const Matrix& found, const Matrix& expected, const std::string& what) {
    for (int i = 0; i < 16; ++i) {
        EXPECT_NEAR(found[i], expected[i], 1e-5 * std::max(1.0, std::abs(expected[i]))) << what << ", element " << i;
    }
}

constexpr Matrix Identity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
constexpr Matrix Base = {1, 2, 0, 0, -1, 1, 3, 0, 0, 0.5, 1, 0.25, 4, 5, 6, 1};
constexpr Matrix Factor = {2, 0, 1, 0, 0, -1, 0, 0.5, 3, 0, 1, 0, 1, 1, 0, 2};

std::array<float, 16> ToFloats(const Matrix& m) {
    std::array<float, 16> floats;
    std::copy(m.begin(), m.end(), floats.begin());
    return floats;
}

TEST(Matrices, EveryCallFollowsItsFormula) {
    TestWindow window;
    const double s = std::sin(M_PI / 6), c = std::cos(M_PI / 6);
    const double x = 1 / std::sqrt(14), y = 2 / std::sqrt(14), z = 3 / std::sqrt(14);
    const Matrix rotation = {x * x * (1 - c) + c,
                             y * x * (1 - c) + z * s,
                             z * x * (1 - c) - y * s,
                             0,
                             x * y * (1 - c) - z * s,
                             y * y * (1 - c) + c,
                             z * y * (1 - c) + x * s,
                             0,
                             x * z * (1 - c) + y * s,
                             y * z * (1 - c) - x * s,
                             z * z * (1 - c) + c,
                             0,
                             0,
                             0,
                             0,
                             1};
    const auto factor = ToFloats(Factor), transposed = ToFloats(Transpose(Factor));
    const Matrix transposedDoubles = Transpose(Factor);
    const auto loadTranspose = ExtensionProc<PFNGLLOADTRANSPOSEMATRIXFARBPROC>("glLoadTransposeMatrixfARB");
    const auto loadTransposeD = ExtensionProc<PFNGLLOADTRANSPOSEMATRIXDARBPROC>("glLoadTransposeMatrixdARB");
    const auto multTranspose = ExtensionProc<PFNGLMULTTRANSPOSEMATRIXFARBPROC>("glMultTransposeMatrixfARB");
    const auto multTransposeD = ExtensionProc<PFNGLMULTTRANSPOSEMATRIXDARBPROC>("glMultTransposeMatrixdARB");
    struct {
        const char* what;
        std::function<void()> call;
        Matrix expected;
    } cases[] = {
        {"glLoadIdentity", glLoadIdentity, Identity},
        {"glLoadMatrixf", [&] { glLoadMatrixf(factor.data()); }, Factor},
        {"glLoadMatrixd", [&] { glLoadMatrixd(Factor.data()); }, Factor},
        {"glLoadTransposeMatrixf", [&] { loadTranspose(transposed.data()); }, Factor},
        {"glLoadTransposeMatrixd", [&] { loadTransposeD(transposedDoubles.data()); }, Factor},
        {"glMultMatrixf", [&] { glMultMatrixf(factor.data()); }, Product(Base, Factor)},
        {"glMultMatrixd", [&] { glMultMatrixd(Factor.data()); }, Product(Base, Factor)},
        {"glMultTransposeMatrixf", [&] { multTranspose(transposed.data()); }, Product(Base, Factor)},
        {"glMultTransposeMatrixd", [&] { multTransposeD(transposedDoubles.data()); }, Product(Base, Factor)},
        {"glRotate", [] { glRotatef(30, 1, 2, 3); }, Product(Base, rotation)},
        {"glRotate about z", [] { glRotated(30, 0, 0, 5); },
         Product(Base, {c, s, 0, 0, -s, c, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1})},
        {"glScale", [] { glScalef(2, 3, -4); }, Product(Base, {2, 0, 0, 0, 0, 3, 0, 0, 0, 0, -4, 0, 0, 0, 0, 1})},
        {"glTranslate", [] { glTranslated(2, 3, -4); },
         Product(Base, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 2, 3, -4, 1})},
        {"glOrtho", [] { glOrtho(-1, 3, 2, 4, 1, 5); },
         Product(Base, {0.5, 0, 0, 0, 0, 1, 0, 0, 0, 0, -0.5, 0, -0.5, -3, -1.5, 1})},
        {"glFrustum", [] { glFrustum(-1, 3, 2, 4, 1, 5); },
         Product(Base, {0.5, 0, 0, 0, 0, 1, 0, 0, 0.5, 3, -1.5, -1, 0, 0, -2.5, 0})},
    };
    const std::pair<GLenum, GLenum> modes[] = {
        {GL_MODELVIEW, GL_MODELVIEW_MATRIX}, {GL_PROJECTION, GL_PROJECTION_MATRIX}, {GL_TEXTURE, GL_TEXTURE_MATRIX}};
    for (const auto& [mode, name] : modes) {
        glMatrixMode(mode);
        for (const auto& test : cases) {
            glLoadMatrixd(Base.data());
            test.call();
            ExpectNear(Current(name), test.expected, test.what);
            const GLenum transposedName = name - GL_MODELVIEW_MATRIX + GL_TRANSPOSE_MODELVIEW_MATRIX_ARB;
            EXPECT_EQ(Current(transposedName), Transpose(Current(name))) << test.what;
        }
        glLoadIdentity();
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST(Matrices, StacksHaveTheirDepths) {
    TestWindow window;
    const struct {
        GLenum mode, depth, limit, matrix;
    } stacks[] = {{GL_MODELVIEW, GL_MODELVIEW_STACK_DEPTH, GL_MAX_MODELVIEW_STACK_DEPTH, GL_MODELVIEW_MATRIX},
                  {GL_PROJECTION, GL_PROJECTION_STACK_DEPTH, GL_MAX_PROJECTION_STACK_DEPTH, GL_PROJECTION_MATRIX},
                  {GL_TEXTURE, GL_TEXTURE_STACK_DEPTH, GL_MAX_TEXTURE_STACK_DEPTH, GL_TEXTURE_MATRIX}};
    for (const auto& stack : stacks) {
        glMatrixMode(stack.mode);
        const int depth = Int(stack.limit);
        EXPECT_EQ(depth, stack.mode == GL_MODELVIEW ? 32 : stack.mode == GL_PROJECTION ? 6 : 10);
        for (int level = 1; level < depth; ++level) {
            glTranslatef(1, 0, 0);
            glPushMatrix();
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        }
        glPushMatrix();
        EXPECT_EQ(glGetError(), GLenum(GL_STACK_OVERFLOW));
        EXPECT_EQ(Int(stack.depth), depth);
        for (int level = depth - 1; level >= 1; --level) {
            glPopMatrix();
            EXPECT_EQ(Current(stack.matrix)[12], level);
        }
        EXPECT_EQ(Int(stack.depth), 1);
        glPopMatrix();
        EXPECT_EQ(glGetError(), GLenum(GL_STACK_UNDERFLOW));
    }
}

// Any order of changes draws points where the product of both matrices puts them, also after pops under another
// projection.
TEST(Matrices, TheCombinedMatrixFollowsBothStacks) {
    UseChip(TransformingChips[0]);
    TestWindow window({.client = {0, 0, 512, 512}});
    std::mt19937 random(3);
    auto number = [&random](double low, double high) {
        return std::uniform_real_distribution<double>(low, high)(random);
    };
    const std::function<void()> changes[] = {
        [&] { glMatrixMode(GL_MODELVIEW); },
        [&] { glMatrixMode(GL_PROJECTION); },
        [&] { glMatrixMode(GL_TEXTURE); },
        [&] { glPushMatrix(); },
        [&] { glPopMatrix(); },
        [&] { glLoadIdentity(); },
        [&] { glTranslated(number(-0.1, 0.1), number(-0.1, 0.1), number(-0.1, 0.1)); },
        [&] { glScaled(number(0.7, 1.1), number(0.7, 1.1), number(0.7, 1.1)); },
        [&] { glRotated(number(-20, 20), number(-1, 1), number(-1, 1), 1); },
        [&] { glRotated(number(-20, 20), 0, 0, 1); },
        [&] { glOrtho(-1, number(1, 2), -1, 1, -1, 1); },
        [&] {
            Matrix m = Identity;
            m[3] = number(-0.3, 0.3);
            m[11] = number(-0.3, 0.3);
            glLoadMatrixd(m.data());
        },
    };
    int inside = 0;
    for (int step = 0; step < 5000; ++step) {
        changes[random() % std::size(changes)]();
        const Matrix combined = Product(Current(GL_PROJECTION_MATRIX), Current(GL_MODELVIEW_MATRIX));
        const double p[4] = {number(-0.5, 0.5), number(-0.5, 0.5), number(-0.5, 0.5), 1};
        double clip[4] = {};
        for (int i = 0; i < 16; ++i) {
            clip[i % 4] += combined[i] * p[i / 4];
        }
        const double x = 256 + 256 * clip[0] / clip[3], y = 256 + 256 * clip[1] / clip[3];
        if (clip[3] <= 0 || std::abs(clip[2]) >= clip[3] || x < 2 || y < 2 || x > 510 || y > 510) {
            continue;
        }
        glColor3ub(GLubyte(step), GLubyte(step >> 8), 200);
        glBegin(GL_POINTS);
        glVertex3dv(p);
        glEnd();
        glFinish();
        bool found = false;
        for (int i = 0; i < 9; ++i) {
            const uint32_t pixel = Sim::SurfacePixel(Sim::FindSurface(Sim::SurfaceInfo::BackBuffer), int(x) + i % 3 - 1,
                                                     511 - int(y) + i / 3 - 1);
            found |= (pixel & 0xFFFFFF) == uint32_t((step & 0xFF) << 16 | (step & 0xFF00) | 200);
        }
        ASSERT_TRUE(found) << step << ": " << x << ", " << y;
        ++inside;
    }
    EXPECT_GT(inside, 1000);
}

TEST(Matrices, PlanesAndLightsAreKeptInEyeCoordinates) {
    TestWindow window;
    glTranslatef(0, 0, -5);
    const double plane[4] = {0, 0, 1, 0};
    glClipPlane(GL_CLIP_PLANE0, plane);
    double equation[4];
    glGetClipPlane(GL_CLIP_PLANE0, equation);
    EXPECT_EQ(std::vector<double>(equation, equation + 4), std::vector<double>({0, 0, 1, 5}));

    glRotatef(90, 0, 0, 1);
    const float position[4] = {1, 2, 3, 1}, direction[3] = {1, 0, 0};
    glLightfv(GL_LIGHT2, GL_POSITION, position);
    glLightfv(GL_LIGHT2, GL_SPOT_DIRECTION, direction);
    float found[4];
    glGetLightfv(GL_LIGHT2, GL_POSITION, found);
    EXPECT_NEAR(found[0], -2, 1e-6);
    EXPECT_NEAR(found[1], 1, 1e-6);
    EXPECT_NEAR(found[2], -2, 1e-6);
    glGetLightfv(GL_LIGHT2, GL_SPOT_DIRECTION, found);
    EXPECT_NEAR(found[0], 0, 1e-6);
    EXPECT_NEAR(found[1], 1, 1e-6);
    EXPECT_NEAR(found[2], 0, 1e-6);
}

}  // namespace
