// One scene by each chip: the pictures are the same.
#include "support/chips.h"

namespace {

void DrawCube(float size) {
    constexpr float faces[6][3] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    glBegin(GL_QUADS);
    for (const auto& n : faces) {
        glNormal3fv(n);
        const float u[3] = {n[2], n[0], n[1]}, v[3] = {n[1], n[2], n[0]};
        for (const auto& corner : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}}) {
            const float sign = n[0] + n[1] + n[2];  // counter-clockwise from outside
            float p[3];
            for (int i = 0; i < 3; ++i) {
                p[i] = size * (n[i] + float(corner.first) * u[i] * sign + float(corner.second) * v[i]);
            }
            glVertex3fv(p);
        }
    }
    glEnd();
}

void DrawScene() {
    const float gray[] = {0.5f, 0.5f, 0.6f, 1}, above[] = {2, 4, 3, 1}, white[] = {1, 1, 1, 1};
    glClearColor(gray[0], gray[1], gray[2], 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glMatrixMode(GL_PROJECTION);
    glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 20);
    glMatrixMode(GL_MODELVIEW);
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    glLightfv(GL_LIGHT0, GL_POSITION, above);
    glEnable(GL_COLOR_MATERIAL);
    glMaterialfv(GL_FRONT, GL_SPECULAR, white);
    glMaterialf(GL_FRONT, GL_SHININESS, 20);
    glEnable(GL_FOG);
    glFogfv(GL_FOG_COLOR, gray);
    glFogi(GL_FOG_MODE, GL_LINEAR);
    glFogf(GL_FOG_START, 3);
    glFogf(GL_FOG_END, 12);
    glEnable(GL_CULL_FACE);
    for (int i = 0; i < 4; ++i) {
        glPushMatrix();
        glTranslatef(float(i) - 1.5f, float(i % 2) - 0.5f, -4.0f - float(i));
        glRotatef(30.0f + 25 * float(i), 1, 2, 0.5f);
        glColor3f(i & 1 ? 0.9f : 0.2f, 0.5f, i & 2 ? 0.9f : 0.2f);
        DrawCube(0.5f);
        glPopMatrix();
    }
    glDisable(GL_LIGHTING);
    glEnable(GL_BLEND);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    glDepthMask(GL_FALSE);
    glColor4f(1, 1, 0, 0.4f);
    glTranslatef(0, 0, -3.5f);
    glRectf(-1, -0.3f, 1, 0.3f);
}

Picture PictureBy(const Chip& chip) {
    UseChip(chip);
    Picture picture;
    {
        TestWindow window;
        DrawScene();
        picture = DrawnPicture();
    }
    Sim::RemoveRegistryKey(Sim::DriverKey);
    Sim::UnloadDriver();
    return picture;
}

bool IsEdge(const Picture& picture, int x, int y) {
    for (int dy = -1; dy <= 1; ++dy) {
        for (int dx = -1; dx <= 1; ++dx) {
            if (Distance(picture.At(x + dx, y + dy), picture.At(x, y)) > 8) {
                return true;
            }
        }
    }
    return false;
}

TEST(Scene, LooksTheSameOnEveryChip) {
    const Picture first = PictureBy(TransformingChips[0]);
    EXPECT_LT(first.Count(first.At(0, 0)), 256 * 200);
    for (const Chip& chip : TransformingChips) {
        const Picture picture = PictureBy(chip);
        int edges = 0, different = 0;
        for (int y = 1; y < 255; ++y) {
            for (int x = 1; x < 255; ++x) {
                const bool edge = IsEdge(first, x, y);
                edges += edge;
                different += !edge && Distance(first.At(x, y), picture.At(x, y)) > 2;
            }
        }
        EXPECT_EQ(different, 0) << chip.name;
        EXPECT_LT(edges, 8000);
    }
}

TEST(Scene, LooksTheSameByTheProcessor) {
    const Picture byChip = PictureBy(TransformingChips[0]);
    Sim::Fail("IDirectDraw7::CreateSurface", 2, -1, long(0x80004001));  // the back buffer lies in system memory
    TestWindow window;
    DrawScene();
    int different = 0;
    for (int y = 1; y < 255; ++y) {
        for (int x = 1; x < 255; ++x) {
            different += !IsEdge(byChip, x, y) && Distance(byChip.At(x, y), ReadPixel(x, y)) > 2;
        }
    }
    EXPECT_EQ(different, 0);
}

}  // namespace
