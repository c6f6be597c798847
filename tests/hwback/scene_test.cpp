// One scene with a little of everything: the same picture by every chip and by every way to hand over vertices.
#include <cmath>
#include <vector>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

constexpr int Size = 256;
constexpr float Pi = 3.14159265f;

// ---- Meshes --------------------------------------------------------------------------------------------------------

struct Corner {
    float place[3], normal[3], texCoord[2];
    uint8_t color[4];
};

struct Mesh {
    GLenum mode;
    std::vector<Corner> corners;
};

Mesh Sphere(float radius, int rings) {
    Mesh mesh = {GL_TRIANGLE_STRIP, {}};
    auto add = [&](int ring, int sector) {
        const float down = Pi * float(ring) / float(rings), around = Pi * float(sector) / float(rings);
        const float n[] = {std::sin(down) * std::sin(around), std::cos(down), std::sin(down) * std::cos(around)};
        const float s = float(sector) / float(rings), t = float(ring) / float(rings);
        mesh.corners.push_back({{radius * n[0], radius * n[1], radius * n[2]},
                                {n[0], n[1], n[2]},
                                {s, t},
                                {255, uint8_t(200 * t), 120, 255}});
    };
    for (int ring = 0; ring < rings; ++ring) {
        for (int sector = 0; sector <= 2 * rings; ++sector) {  // ends where the next ring begins
            add(ring, sector);
            add(ring + 1, sector);
        }
    }
    return mesh;
}

Mesh Cube(float size) {
    Mesh mesh = {GL_QUADS, {}};
    for (int face = 0; face < 6; ++face) {
        const int axis = face % 3;
        const float side = face < 3 ? 1 : -1;
        for (const auto& [u, v] : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}}) {  // counter-clockwise from outside
            Corner corner = {{}, {}, {float(u) / 2, float(v) / 2}, {uint8_t(80 * axis), 160, uint8_t(40 * face), 255}};
            corner.normal[axis] = side;
            corner.place[axis] = size * side;
            corner.place[(axis + 1) % 3] = size * float(u) * side;
            corner.place[(axis + 2) % 3] = size * float(v);
            mesh.corners.push_back(corner);
        }
    }
    return mesh;
}

Mesh Flower(int count) {
    Mesh mesh = {GL_LINE_LOOP, {}};
    for (int i = 0; i < count; ++i) {
        const float angle = 2 * Pi * float(i) / float(count), radius = 0.75f + 0.2f * std::cos(5 * angle);
        mesh.corners.push_back(
            {{radius * std::cos(angle), radius * std::sin(angle), 0}, {0, 0, 1}, {}, {255, 255, 0, 255}});
    }
    return mesh;
}

Mesh Pane() {
    Mesh mesh = {GL_QUADS, {}};
    for (const auto& [x, y] : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}}) {
        mesh.corners.push_back({{float(x), 0.3f * float(y), 0}, {0, 0, 1}, {float(x), float(y)}, {255, 255, 90, 110}});
    }
    return mesh;
}

// ---- Ways to hand over vertices ------------------------------------------------------------------------------------

void DrawByCalls(const Mesh& mesh) {
    glBegin(mesh.mode);
    for (const Corner& corner : mesh.corners) {
        glColor4ubv(corner.color);
        glNormal3fv(corner.normal);
        glTexCoord2fv(corner.texCoord);
        glVertex3fv(corner.place);
    }
    glEnd();
}

void SetPointers(const Mesh& mesh) {
    for (GLenum array : {GL_VERTEX_ARRAY, GL_NORMAL_ARRAY, GL_TEXTURE_COORD_ARRAY, GL_COLOR_ARRAY}) {
        glEnableClientState(array);
    }
    const Corner* first = mesh.corners.data();
    glVertexPointer(3, GL_FLOAT, sizeof *first, first->place);
    glNormalPointer(GL_FLOAT, sizeof *first, first->normal);
    glTexCoordPointer(2, GL_FLOAT, sizeof *first, first->texCoord);
    glColorPointer(4, GL_UNSIGNED_BYTE, sizeof *first, first->color);
}

void DrawByArrays(const Mesh& mesh) {
    SetPointers(mesh);
    glDrawArrays(mesh.mode, 0, GLsizei(mesh.corners.size()));
}

void DrawByLockedElements(const Mesh& mesh) {
    SetPointers(mesh);
    std::vector<uint16_t> indices;
    for (size_t i = 0; i < mesh.corners.size(); ++i) {
        indices.push_back(uint16_t(i));
    }
    ExtensionProc<PFNGLLOCKARRAYSEXTPROC>("glLockArraysEXT")(0, GLsizei(indices.size()));
    glDrawElements(mesh.mode, GLsizei(indices.size()), GL_UNSIGNED_SHORT, indices.data());
    ExtensionProc<PFNGLUNLOCKARRAYSEXTPROC>("glUnlockArraysEXT")();
}

void DrawByList(const Mesh& mesh) {
    constexpr GLuint list = 500;
    glNewList(list, GL_COMPILE);
    DrawByCalls(mesh);
    glEndList();
    glCallList(list);
}

const struct {
    const char* name;
    void (*draw)(const Mesh&);
} Ways[] = {{"glBegin", DrawByCalls},
            {"arrays", DrawByArrays},
            {"locked elements", DrawByLockedElements},
            {"a list", DrawByList}};

// ---- The scene -----------------------------------------------------------------------------------------------------

// Smooth waves, so that a texel that is found slightly beside shows little.
void MakeTexture(GLuint name, float red, float green, float blue) {
    constexpr int size = 64;
    std::vector<uint8_t> texels;
    for (int i = 0; i < size * size; ++i) {
        const float wave = std::sin(2 * Pi * float(i % size) / size) * std::cos(2 * Pi * float(i / size) / size);
        const float light = 175 + 80 * wave;
        texels.insert(texels.end(),
                      {uint8_t(light * red), uint8_t(light * green), uint8_t(light * blue), uint8_t(light)});
    }
    glBindTexture(GL_TEXTURE_2D, name);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
}

void Write(const char* text) {
    constexpr uint8_t letters[][8] = {{0x81, 0x42, 0x42, 0x24, 0x24, 0x18, 0x18, 0x00},   // a, from its foot
                                      {0x18, 0x18, 0x18, 0x3C, 0x66, 0xC3, 0x81, 0x00}};  // b
    constexpr GLuint font = 600;
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (GLuint i = 0; i < 2; ++i) {
        glNewList(font + 'a' + i, GL_COMPILE);
        glBitmap(8, 8, 0, 0, 10, 0, letters[i]);
        glEndList();
    }
    glColor3f(1, 1, 1);
    glRasterPos2f(-0.9f, -0.9f);
    glListBase(font);
    glCallLists(GLsizei(strlen(text)), GL_UNSIGNED_BYTE, text);
}

void DrawScene(void (*draw)(const Mesh&)) {
    const float mist[] = {0.5f, 0.5f, 0.6f, 1}, above[] = {2, 4, 3, 1}, left[] = {-1, 0, 0.5f, 0},
                white[] = {1, 1, 1, 1}, blue[] = {0.1f, 0.2f, 0.5f, 1};
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    glDisable(GL_DITHER);
    glClearColor(mist[0], mist[1], mist[2], 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glMatrixMode(GL_PROJECTION);
    glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 20);
    glMatrixMode(GL_MODELVIEW);
    glLightfv(GL_LIGHT0, GL_POSITION, above);
    glLightfv(GL_LIGHT1, GL_POSITION, left);
    glLightfv(GL_LIGHT1, GL_DIFFUSE, blue);
    glMaterialfv(GL_FRONT, GL_SPECULAR, white);
    glMaterialf(GL_FRONT, GL_SHININESS, 20);
    glFogfv(GL_FOG_COLOR, mist);
    glFogi(GL_FOG_MODE, GL_LINEAR);
    glFogf(GL_FOG_START, 2);
    glFogf(GL_FOG_END, 22);
    for (GLenum feature : {GL_DEPTH_TEST, GL_CULL_FACE, GL_FOG, GL_LIGHTING, GL_LIGHT0, GL_LIGHT1, GL_COLOR_MATERIAL}) {
        glEnable(feature);
    }

    // A sphere with two textures.
    glPushMatrix();
    glTranslatef(-0.7f, 0.6f, -4);
    MakeTexture(1, 1, 0.9f, 0.7f);
    glEnable(GL_TEXTURE_2D);
    activate(GL_TEXTURE1);
    MakeTexture(2, 0.8f, 1, 1);
    glEnable(GL_TEXTURE_2D);
    for (GLenum coordinate : {GL_S, GL_T}) {
        glTexGeni(coordinate, GL_TEXTURE_GEN_MODE, GL_OBJECT_LINEAR);
        glEnable(GL_TEXTURE_GEN_S + coordinate - GL_S);
    }
    draw(Sphere(1, 24));
    glDisable(GL_TEXTURE_2D);
    activate(GL_TEXTURE0);
    glPopMatrix();

    // A cube, whose back sides are left out, and one that shows only where its texture is opaque.
    glPushMatrix();
    glTranslatef(1.1f, -0.6f, -5);
    glRotatef(40, 1, 2, 0.5f);
    draw(Cube(0.6f));
    glTranslatef(-2, 0, -0.5f);
    glEnable(GL_ALPHA_TEST);
    glAlphaFunc(GL_GREATER, 0.6f);
    draw(Cube(0.5f));
    glDisable(GL_ALPHA_TEST);
    glPopMatrix();

    glDisable(GL_TEXTURE_2D);
    glDisable(GL_LIGHTING);
    glPushMatrix();
    glTranslatef(0, 0, -2.5f);
    glEnable(GL_LINE_STIPPLE);
    glLineStipple(3, 0x0F3F);
    draw(Flower(60));
    glDisable(GL_LINE_STIPPLE);
    glEnable(GL_BLEND);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    glDepthMask(GL_FALSE);
    draw(Pane());
    glDisable(GL_BLEND);
    glDisable(GL_FOG);
    glDisable(GL_DEPTH_TEST);
    glPopMatrix();
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    Write("abba");
}

// ---- The pictures --------------------------------------------------------------------------------------------------

std::vector<Picture> PicturesOf(const Machine& machine) {
    const MachineInUse machineInUse(machine);
    std::vector<Picture> pictures;
    for (const auto& way : Ways) {
        machineInUse.PrepareWindow();
        const TestWindow window({.client = {0, 0, Size, Size}});
        DrawScene(way.draw);
        pictures.push_back(ReadPicture(Size, Size));
    }
    return pictures;
}

bool IsEdge(const Picture& picture, int x, int y) {
    for (int i = 0; i < 9; ++i) {
        if (Distance(picture.At(x + i % 3 - 1, y + i / 3 - 1), picture.At(x, y)) > 8) {
            return true;
        }
    }
    return false;
}

class Scene : public testing::TestWithParam<Machine> {};

TEST_P(Scene, LooksTheSameByEveryRoad) {
    const Picture expected = PicturesOf(Machines[0])[0];
    const std::vector<Picture> pictures = PicturesOf(GetParam());
    for (size_t i = 0; i < pictures.size(); ++i) {
        int edges = 0, different = 0;
        for (int y = 1; y < Size - 1; ++y) {
            for (int x = 1; x < Size - 1; ++x) {
                const bool edge = IsEdge(expected, x, y);
                edges += edge;
                different += !edge && Distance(expected.At(x, y), pictures[i].At(x, y)) > 2;
            }
        }
        EXPECT_LT(different, 10) << Ways[i].name;  // a few are rounded at each step the other way
        EXPECT_LT(edges, 9000);
    }
}

FOR_EACH_MACHINE(Scene);

}  // namespace
