// Programs draw a shape twice, plainly and then with GL_EQUAL for light, decals or outlines: whatever else they change
// between the passes, the second one has to land on the depths of the first.
#include <cmath>
#include <vector>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

constexpr int Size = 96, Cells = 8;

struct Corner {
    float x, y, z;
};

// Uneven ground: no quadrilateral is flat, so that it matters how each one is halved.
Corner At(int column, int row) {
    const auto x = float(column), y = float(row);
    return {x / 4 - 1, y / 4 - 1, 0.3f * std::sin(x * 1.7f + y * 0.9f) * std::cos(y * 1.3f - x * 0.4f)};
}

// A primitive for each row of cells, or one for all.
using Shape = std::vector<std::vector<Corner>>;
Shape MakeGround(GLenum mode) {
    Shape shape(mode == GL_QUAD_STRIP ? Cells : 1);
    for (int row = 0; row < Cells; ++row) {
        std::vector<Corner>& corners = shape[mode == GL_QUAD_STRIP ? size_t(row) : 0];
        for (int column = 0; column < Cells; ++column) {
            if (mode == GL_QUADS) {
                corners.insert(corners.end(),
                               {At(column, row), At(column + 1, row), At(column + 1, row + 1), At(column, row + 1)});
            } else {
                corners.insert(corners.end(), {At(column, row + 1), At(column, row)});
            }
        }
    }
    return shape;
}

void DrawByCalls(GLenum mode, const Shape& shape) {
    for (const std::vector<Corner>& primitive : shape) {
        glBegin(mode);
        for (const Corner& corner : primitive) {
            glTexCoord2f(corner.x, corner.y);
            glNormal3f(0, 0, 1);
            glVertex3fv(&corner.x);
        }
        glEnd();
    }
}

void DrawArrays(GLenum mode, const Shape& shape) {
    glEnableClientState(GL_VERTEX_ARRAY);
    for (const std::vector<Corner>& primitive : shape) {
        glVertexPointer(3, GL_FLOAT, 0, primitive.data());
        glDrawArrays(mode, 0, GLsizei(primitive.size()));
    }
}

void DrawList(GLenum mode, const Shape& shape) {
    glNewList(1, GL_COMPILE);
    DrawByCalls(mode, shape);
    glEndList();
    glCallList(1);
}

void UseTexture(GLenum generate = 0) {
    static constexpr uint32_t white = ~0u;
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
    glEnable(GL_TEXTURE_2D);
    if (generate) {
        glEnable(generate);
    }
}

// Each change stands alone in the second pass.
const struct {
    const char* name;
    void (*change)();
    void (*draw)(GLenum mode, const Shape& shape);
} Rows[] = {
    {"nothing", [] {}, DrawByCalls},
    {"arrays", [] {}, DrawArrays},
    {"list", [] {}, DrawList},
    {"flat", [] { glShadeModel(GL_FLAT); }, DrawByCalls},
    {"lighting", [] { glEnable(GL_LIGHTING); }, DrawByCalls},
    {"texture", [] { UseTexture(); }, DrawByCalls},
    {"texture with generated coordinates", [] { UseTexture(GL_TEXTURE_GEN_S); }, DrawByCalls},
};

class Passes : public testing::TestWithParam<Machine> {};
INSTANTIATE_TEST_SUITE_P(, Passes, testing::ValuesIn(Machines),
                         [](const auto& info) { return std::string(info.param.chip.name); });

TEST_P(Passes, MeetWhateverChangesBetweenThem) {
    const MachineInUse machine(GetParam());
    for (GLenum mode : {GL_QUADS, GL_QUAD_STRIP}) {
        const Shape ground = MakeGround(mode);
        for (const auto& row : Rows) {
            SCOPED_TRACE(testing::Message() << row.name << ", mode " << mode);
            TestWindow window({.client = {0, 0, Size, Size}});
            glMatrixMode(GL_PROJECTION);
            glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 10);
            glMatrixMode(GL_MODELVIEW);
            glTranslatef(0, 0, -2.5f);
            glRotatef(30, 1, 1, 0);
            glEnable(GL_DEPTH_TEST);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            glColor3f(1, 0, 0);
            DrawByCalls(mode, ground);
            const int drawn = ReadPicture(Size, Size).Count(0xFF0000);
            EXPECT_GT(drawn, Size * Size / 4);
            glColor3f(0, 0, 1);
            glDepthFunc(GL_EQUAL);
            row.change();
            row.draw(mode, ground);
            EXPECT_EQ(ReadPicture(Size, Size).Count(0xFF0000), 0) << "of " << drawn;
        }
    }
}

}  // namespace
