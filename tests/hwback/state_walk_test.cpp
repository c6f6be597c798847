// A context that goes from state to state draws the same as a new one that gets the last state at once. What is sent
// only when it changed, and what other windows leave in the chip, shows here.
#include <cmath>
#include <random>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

void Switch(GLenum capability, int on) {
    on ? glEnable(capability) : glDisable(capability);
}

void SetMaterial(GLenum face, GLenum name, int value) {
    const float color[] = {float(value % 3) / 3, float(value % 5) / 5, float(value % 7) / 7, 0.6f};
    glMaterialfv(face, name, color);
}

void SetLight(GLenum light, int value) {
    const float position[] = {value & 1 ? 2.0f : -1.0f, 1, 3, value & 2 ? 1.0f : 0.0f};
    glPushMatrix();
    glLoadIdentity();
    glLightfv(light, GL_POSITION, position);
    glPopMatrix();
    glLightf(light, GL_SPOT_CUTOFF, value & 4 ? 40 : 180);
}

void SetProjection(int value) {
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    value ? glFrustum(-0.5, 0.4, -0.5, 0.5, 1, 30) : glOrtho(-2, 2, -2, 2, -10, 10);
    glMatrixMode(GL_MODELVIEW);
}

void SetModelView(int value) {
    glLoadIdentity();
    glTranslatef(0, 0, -3);
    glRotatef(30.0f * float(value), 1, 1, 0);
}

// What follows is done on a unit, and the first one is active again.
template <class Body> void OnUnit(int unit, Body body) {
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    activate(GL_TEXTURE0 + GLenum(unit));
    body();
    activate(GL_TEXTURE0);
}

// Images of different sizes and formats under the names from 1 on; texel(x, y) for places from 0 to 1.
template <class Texel> void MakeTextures(Texel texel) {
    constexpr GLint formats[] = {GL_RGBA8, GL_RGB8, GL_ALPHA8, GL_INTENSITY8};
    for (GLuint i = 0; i < 4; ++i) {
        glBindTexture(GL_TEXTURE_2D, i + 1);
        for (int level = 0, size = 4 << i; size; ++level, size /= 2) {
            std::vector<uint32_t> texels;
            for (int j = 0; j < size * size; ++j) {
                texels.push_back(texel((float(j % size) + 0.5f) / float(size), (float(j / size) + 0.5f) / float(size)));
            }
            glTexImage2D(GL_TEXTURE_2D, level, formats[i], size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
        }
    }
}

// It depends on matrices, materials, lights and fog.
void LoadProgram() {
    const std::string text = R"(!!ARBvp1.0
        PARAM matrix[4] = {state.matrix.mvp};
        PARAM light = state.light[0].position;
        PARAM front = state.material.front.diffuse;
        PARAM back = state.material.back.emission;
        PARAM fog = state.fog.params;
        DP4 result.position.x, vertex.position, matrix[0];
        DP4 result.position.y, vertex.position, matrix[1];
        DP4 result.position.z, vertex.position, matrix[2];
        DP4 result.position.w, vertex.position, matrix[3];
        MAD result.color, vertex.color, front, light;
        ADD result.color.back, vertex.color, back;
        MOV result.fogcoord, fog.z;
        MOV result.color.secondary, vertex.color.secondary;
        MOV result.color.back.secondary, vertex.color.secondary;
        MOV result.texcoord, vertex.texcoord;
        MOV result.texcoord[1], vertex.texcoord[1];
        END)";
    ExtensionProc<PFNGLPROGRAMSTRINGARBPROC>("glProgramStringARB")(GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB,
                                                                   GLsizei(text.size()), text.data());
}

struct Window : TestWindow {
    explicit Window(const WindowOptions& options = {.client = {0, 0, 64, 64}}) : TestWindow(options) {
        std::mt19937 random(7);
        MakeTextures([&](float, float) { return uint32_t(random()); });
        LoadProgram();
    }
};

// Without or with a q that grows with s.
void SetTextureMatrix(int projective) {
    const float matrix[16] = {1, 0, 0, 0.3f * float(projective), 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    glMatrixMode(GL_TEXTURE);
    glLoadMatrixf(matrix);
    glMatrixMode(GL_MODELVIEW);
}

constexpr GLenum Actions[] = {GL_KEEP, GL_ZERO, GL_REPLACE, GL_INCR, GL_DECR, GL_INVERT};
constexpr GLint Environments[] = {GL_MODULATE, GL_REPLACE, GL_BLEND, GL_DECAL, GL_ADD, GL_COMBINE};
constexpr GLint Filters[] = {GL_NEAREST, GL_LINEAR, GL_LINEAR_MIPMAP_LINEAR, GL_NEAREST_MIPMAP_NEAREST};
constexpr GLint Wraps[] = {GL_REPEAT, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT, GL_CLAMP_TO_BORDER};
constexpr GLenum Equations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_MIN, GL_MAX};
constexpr GLint Combinations[] = {GL_MODULATE, GL_REPLACE, GL_ADD, GL_ADD_SIGNED, GL_INTERPOLATE};
constexpr GLenum Factors[] = {GL_ZERO, GL_ONE, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA};

struct Setting {
    int count;  // of values
    void (*set)(int value);
};
const Setting Settings[] = {
    {2, SetProjection},
    {3, SetModelView},
    {2, SetTextureMatrix},
    {2, [](int v) { v ? glViewport(5, 10, 40, 50) : glViewport(0, 0, 64, 64); }},
    {2, [](int v) { glDepthRange(0, v ? 0.6 : 1); }},
    {2, [](int v) { glShadeModel(v ? GL_FLAT : GL_SMOOTH); }},
    {2, [](int v) { Switch(GL_LIGHTING, v); }},
    {2, [](int v) { Switch(GL_LIGHT0, v); }},
    {2, [](int v) { Switch(GL_LIGHT5, v); }},
    {8, [](int v) { SetLight(GL_LIGHT0, v); }},
    {8, [](int v) { SetLight(GL_LIGHT5, v); }},
    {2, [](int v) { glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, v); }},
    {2, [](int v) { glLightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, v); }},
    {2, [](int v) { glLightModeli(GL_LIGHT_MODEL_COLOR_CONTROL, GL_SINGLE_COLOR + v); }},
    {3, [](int v) { glLightf(GL_LIGHT0, GL_LINEAR_ATTENUATION, 0.3f * float(v)); }},
    {3, [](int v) { glMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, 20 * float(v)); }},
    {9, [](int v) { SetMaterial(GL_FRONT_AND_BACK, GL_SPECULAR, v); }},
    {9, [](int v) { SetMaterial(GL_FRONT, GL_EMISSION, v); }},
    {9, [](int v) { SetMaterial(GL_BACK, GL_EMISSION, v); }},
    {9, [](int v) { SetMaterial(GL_FRONT_AND_BACK, GL_DIFFUSE, v); }},
    {2, [](int v) { Switch(GL_NORMALIZE, v); }},
    {2, [](int v) { Switch(GL_RESCALE_NORMAL_EXT, v); }},
    {2, [](int v) { glFrontFace(v ? GL_CW : GL_CCW); }},
    {2, [](int v) { Switch(GL_CULL_FACE, v); }},
    {3, [](int v) { glCullFace(v == 2 ? GL_FRONT_AND_BACK
                               : v    ? GL_FRONT
                                      : GL_BACK); }},
    {3, [](int v) { glPolygonMode(GL_FRONT_AND_BACK, GL_FILL - GLenum(v)); }},
    {2, [](int v) { Switch(GL_DEPTH_TEST, v); }},
    {2, [](int v) { glDepthFunc(v ? GL_GREATER : GL_LESS); }},
    {2, [](int v) { Switch(GL_STENCIL_TEST, v); }},
    {4, [](int v) { glStencilFunc(GL_LESS + GLenum(v), 2, 0xFF); }},
    {6, [](int v) { glStencilOp(Actions[v], GL_KEEP, Actions[5 - v]); }},
    {2, [](int v) { Switch(GL_ALPHA_TEST, v); }},
    {3, [](int v) { glAlphaFunc(GL_GREATER, 0.3f * float(v)); }},
    {2, [](int v) { Switch(GL_BLEND, v); }},
    {16, [](int v) { glBlendFunc(Factors[v & 3], Factors[v >> 2]); }},
    {4, [](int v) { ExtensionProc<PFNGLBLENDEQUATIONEXTPROC>("glBlendEquationEXT")(Equations[v]); }},
    {2, [](int v) { Switch(GL_FOG, v); }},
    {2, [](int v) { glFogi(GL_FOG_MODE, v ? GL_EXP : GL_LINEAR); }},
    {3, [](int v) { glFogf(GL_FOG_DENSITY, 0.1f * float(v)), glFogf(GL_FOG_END, 5 + float(v)); }},
    {2, [](int v) { glHint(GL_FOG_HINT, v ? GL_NICEST : GL_FASTEST); }},
    {2, [](int v) { Switch(GL_POLYGON_OFFSET_FILL, v); }},
    {2, [](int v) { glPolygonOffset(1, v ? -500 : 500); }},
    {2, [](int v) { Switch(GL_COLOR_SUM_EXT, v); }},
    {2, [](int v) { Switch(GL_POINT_SMOOTH, v); }},
    {2, [](int v) { Switch(GL_LINE_STIPPLE, v); }},
    {4, [](int v) { glLineStipple(v + 1, GLushort(v < 3 ? 0x3507 << v : 0xFFFF)); }},
    {2, [](int v) { Switch(GL_POLYGON_STIPPLE, v); }},
    {2, [](int v) { glLineWidth(v ? 3 : 1); }},
    {2, [](int v) { glPointSize(v ? 4 : 1); }},
    {2, [](int v) { Switch(GL_COLOR_LOGIC_OP, v); }},
    {3, [](int v) { glLogicOp(GL_COPY + GLenum(v)); }},
    {2, [](int v) { Switch(GL_CLIP_PLANE0, v); }},  // out of the chip's reach
    {2, [](int v) { Switch(GL_TEXTURE_2D, v); }},
    {2, [](int v) { OnUnit(1, [v] { Switch(GL_TEXTURE_2D, v); }); }},
    {4, [](int v) { glBindTexture(GL_TEXTURE_2D, GLuint(v) + 1); }},
    {4, [](int v) { OnUnit(1, [v] { glBindTexture(GL_TEXTURE_2D, GLuint(v) + 1); }); }},
    {6, [](int v) { glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, Environments[v]); }},
    {6, [](int v) { OnUnit(1, [v] { glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, Environments[v]); }); }},
    {3,
     [](int v) {
         const float color[] = {0.3f * float(v), 0.5f, 1, 0.4f * float(v)};
         glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, color);
     }},
    {3, [](int v) { glTexEnvf(GL_TEXTURE_FILTER_CONTROL_EXT, GL_TEXTURE_LOD_BIAS_EXT, float(v) / 2); }},
    {5, [](int v) { glTexEnvi(GL_TEXTURE_ENV, GL_COMBINE_RGB, Combinations[v]); }},
    {2, [](int v) { Switch(GL_TEXTURE_GEN_S, v); }},
    {2, [](int v) { Switch(GL_VERTEX_PROGRAM_ARB, v); }},
    {2, [](int v) { Switch(GL_VERTEX_PROGRAM_TWO_SIDE_ARB, v); }},
    {2, [](int v) { glTexGeni(GL_S, GL_TEXTURE_GEN_MODE, v ? GL_SPHERE_MAP : GL_OBJECT_LINEAR); }},
};
// What leaves a trace: in other state, or in pixels that a clear spares.
const Setting Tracing[] = {
    {2, [](int v) { glPolygonMode(GL_BACK, v ? GL_LINE : GL_FILL); }},
    {8, [](int v) { glColorMask(!(v & 1), !(v & 2), !(v & 4), 1); }},
    {2, [](int v) { Switch(GL_SCISSOR_TEST, v); }},
    {3, [](int v) { glScissor(v * 10, v * 7, 40, 50); }},
    {2, [](int v) { Switch(GL_COLOR_MATERIAL, v); }},
    {4, [](int v) { glColorMaterial(v & 1 ? GL_FRONT : GL_FRONT_AND_BACK, v & 2 ? GL_EMISSION : GL_DIFFUSE); }},
    {3, [](int v) { glColor4f(0.5f * float(v), 0.4f, 0.9f, 0.7f); }},
    {4, [](int v) { glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, Filters[v]); }},
    {2, [](int v) { glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, Filters[v]); }},
    {4, [](int v) { glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, Wraps[v]); }},
    {3, [](int v) { glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_LOD, float(v)); }},
    {2,
     [](int v) {
         const float color[] = {0.5f, float(v), 0.2f, 0.8f};
         glTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, color);
     }},
    {2,
     [](int v) {
         const uint32_t texel = v ? 0xFF00FF00 : 0x400000FF;
         glTexSubImage2D(GL_TEXTURE_2D, 0, 1, 1, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &texel);
     }},
    {3,
     [](int v) {
         glMatrixMode(GL_TEXTURE), glLoadIdentity();
         glScalef(1 + float(v), 1, 1), glMatrixMode(GL_MODELVIEW);
     }},
};
using State = std::vector<int>;

struct Corner {
    float color[4], normal[3], texCoord[2], place[3];
};
using DrawCorners = void (*)(GLenum mode, const std::vector<Corner>& corners);

void DrawByVertex(GLenum mode, const std::vector<Corner>& corners) {
    glBegin(mode);
    for (const Corner& corner : corners) {
        glColor4fv(corner.color);
        glNormal3fv(corner.normal);
        glTexCoord2fv(corner.texCoord);
        glVertex3fv(corner.place);
    }
    glEnd();
}

void DrawByArrays(GLenum mode, const std::vector<Corner>& corners) {
    glColorPointer(4, GL_FLOAT, sizeof(Corner), corners[0].color);
    glNormalPointer(GL_FLOAT, sizeof(Corner), corners[0].normal);
    glTexCoordPointer(2, GL_FLOAT, sizeof(Corner), corners[0].texCoord);
    glVertexPointer(3, GL_FLOAT, sizeof(Corner), corners[0].place);
    for (GLenum array : {GL_COLOR_ARRAY, GL_NORMAL_ARRAY, GL_TEXTURE_COORD_ARRAY, GL_VERTEX_ARRAY}) {
        glEnableClientState(array);
    }
    glDrawArrays(mode, 0, GLsizei(corners.size()));
}

void DrawFromRange(GLenum mode, const std::vector<Corner>& corners) {
    const auto setRange = ExtensionProc<void(APIENTRY*)(GLsizei, const void*)>("glVertexArrayRangeNV");
    setRange(GLsizei(corners.size() * sizeof(Corner)), corners.data());
    glEnableClientState(GL_VERTEX_ARRAY_RANGE_NV);
    DrawByArrays(mode, corners);
    setRange(0, nullptr);
}

void Draw(unsigned seed, DrawCorners draw = DrawByVertex) {
    std::mt19937 random(seed);
    const auto number = [&] { return float(random() % 2001) / 1000 - 1; };
    glClearColor(0.1f, 0.3f, 0.2f, 1);
    glClearStencil(1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    for (GLenum mode : {GL_TRIANGLES, GL_POINTS, GL_QUAD_STRIP, GL_LINES, GL_POLYGON}) {
        std::vector<Corner> corners(12);
        for (Corner& corner : corners) {
            corner = {{number(), number(), number(), number()},
                      {number(), number(), 1},
                      {2 * number(), 2 * number()},
                      {1.8f * number(), 1.8f * number(), number()}};
        }
        draw(mode, corners);
        glColor4fv(corners[0].color);  // arrays leave the current values open
        glNormal3fv(corners[0].normal);
        glTexCoord2fv(corners[0].texCoord);
        const GLubyte bits[4] = {0xA5, 0x3C, 0xFF, 0x81};
        glRasterPos3f(number(), number(), number());
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glBitmap(8, 4, 0, 0, 0, 0, bits);
    }
}

class StateWalk : public ChipTest {
protected:
    void Change(State& state, int count) {
        for (int i = 0; i < count; ++i) {
            const size_t setting = random() % state.size();
            Settings[setting].set(state[setting] = int(random() % unsigned(Settings[setting].count)));
        }
    }

    static void SetAll(const State& state) {
        for (size_t i = 0; i < state.size(); ++i) {
            Settings[i].set(state[i]);
        }
    }

    std::mt19937 random{1};
};
FOR_EACH_CHIP(StateWalk);
FOR_OTHER_CHIPS(StateWalk);

// One setting changes before each primitive. `remake`: everything else changes too, and comes back.
Picture DrawStepwise(unsigned seed, bool remake) {
    Window window;
    std::mt19937 random(seed), others(seed);
    const auto change = [](std::mt19937& source, const Setting& setting) {
        setting.set(int(source() % unsigned(setting.count)));
    };
    SetProjection(0);
    SetModelView(0);
    Switch(GL_STENCIL_TEST, 1);  // the first use rounds the depths
    Switch(GL_STENCIL_TEST, 0);
    glClearColor(0.1f, 0.3f, 0.2f, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    for (int step = 0; step < 40; ++step) {
        change(random,
               random() % 4 ? Settings[random() % std::size(Settings)] : Tracing[random() % std::size(Tracing)]);
        if (remake) {
            glPushAttrib(GL_ALL_ATTRIB_BITS);
            for (size_t i = 3; i < std::size(Settings); ++i) {  // without the matrices
                change(others, Settings[i]);
            }
            glPopAttrib();
        }
        glBegin(GLenum(random() % (GL_POLYGON + 1)));
        for (int i = 0; i < 6; ++i) {
            const auto number = [&] { return float(random() % 2001) / 1000 - 1; };
            glNormal3f(number(), number(), 1);
            if (step % 4) {  // else all have what came last
                glTexCoord2f(2 * number(), 2 * number());
            }
            glVertex3f(1.8f * number(), 1.8f * number(), number());
        }
        glEnd();
    }
    return DrawnPicture();
}

TEST_P(StateWalk, TakesUpEachChangeByItself) {
    for (unsigned seed = 0; seed < 16; ++seed) {
        ASSERT_TRUE(DrawStepwise(seed, false) == DrawStepwise(seed, true)) << "seed " << seed;
    }
}

// Each step changes a setting and draws into a cell of its own: a difference tells its step.
constexpr int Cells = 8, CellSize = 32;

void DrawCell(int cell, unsigned seed) {
    const int x = cell % Cells * CellSize, y = cell / Cells * CellSize;
    glViewport(x, y, CellSize, CellSize);
    glScissor(x, y, CellSize - 8, CellSize);
    glDisable(GL_POINT_SMOOTH);    // each chip softens edges in its own way
    glDisable(GL_COLOR_LOGIC_OP);  // makes much of how a colour is rounded
    std::vector<Corner> corners(12);
    for (int i = 0; i < 12; ++i) {
        const float angle = 0.5236f * float(i), cosine = std::cos(angle), sine = std::sin(angle);
        corners[size_t(i)] = {{0.5f + 0.4f * cosine, 0.5f + 0.4f * sine, 0.4f, 0.7f},
                              {cosine, sine, 2},
                              {0.5f + 0.4f * cosine, 0.5f + 0.4f * sine},
                              {0.8f * cosine, 0.8f * sine, 0.2f * cosine}};
    }
    constexpr GLenum modes[] = {GL_POLYGON, GL_TRIANGLES, GL_TRIANGLE_FAN, GL_LINE_LOOP, GL_POINTS, GL_QUADS};
    (seed & 1 ? DrawByVertex : DrawByArrays)(modes[seed / 2 % std::size(modes)], corners);
    glColor4f(0.9f, 0.6f, 0.3f, 0.8f);
    glNormal3f(0, 0, 1);
    glTexCoord2f(0.3f, 0.6f);
}

Picture DrawCells(unsigned seed) {
    const TestWindow window({.client = {0, 0, Cells * CellSize, Cells * CellSize}});
    LoadProgram();
    MakeTextures([](float x, float y) {
        const float wave = std::sin(6.2832f * x) * std::cos(6.2832f * y);
        return 0x01010101u * uint32_t(150 + 90 * wave);
    });
    std::mt19937 random(seed);
    glDisable(GL_DITHER);
    SetProjection(1);
    SetModelView(0);
    glClearColor(0.3f, 0.3f, 0.4f, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    for (int cell = 0; cell < Cells * Cells; ++cell) {
        for (unsigned changes = 1 + random() % 3; changes; --changes) {
            const Setting& setting =
                random() % 4 ? Settings[random() % std::size(Settings)] : Tracing[random() % std::size(Tracing)];
            setting.set(int(random() % unsigned(setting.count)));
        }
        DrawCell(cell, random());
    }
    return ReadPicture(Cells * CellSize, Cells * CellSize);
}

std::vector<Picture> DrawWalks(const Machine& machine) {
    const MachineInUse machineInUse(machine);
    std::vector<Picture> pictures;
    for (unsigned seed = 0; seed < 16; ++seed) {
        machineInUse.PrepareWindow();
        pictures.push_back(DrawCells(seed));
    }
    return pictures;
}

class StateWalks : public testing::TestWithParam<Machine> {};

TEST_P(StateWalks, LookTheSameOnEveryMachine) {
    const std::vector<Picture> expected = DrawWalks(Machines[0]), pictures = DrawWalks(GetParam());
    for (size_t seed = 0; seed < pictures.size(); ++seed) {
        for (int cell = 0; cell < Cells * Cells; ++cell) {
            const int x = cell % Cells * CellSize, y = cell / Cells * CellSize;
            EXPECT_LT(Difference(expected[seed], pictures[seed], x, y, CellSize), 30)
                << "seed " << seed << ", cell " << cell;
        }
    }
}

FOR_EACH_MACHINE(StateWalks);

TEST_P(StateWalk, EndsInThePictureOfItsLastState) {
    for (int walk = 0; walk < 25; ++walk) {
        Window window;
        State state(std::size(Settings));
        SetAll(state);
        Change(state, 100);
        for (int step = 0; step < 4; ++step) {
            for (int i = 0; i < 3; ++i) {
                Change(state, 4);
                Draw(random());
            }
            const unsigned seed = random();
            Draw(seed);
            const Picture walked = DrawnPicture();
            Window fresh({.client = {100, 0, 164, 64}, .className = "Fresh"});
            SetAll(state);
            Draw(seed);
            ASSERT_TRUE(walked == DrawnPicture()) << "walk " << walk << ", step " << step;
            wglMakeCurrent(window.dc, window.context);
        }
    }
}

// Lines and edges may lie a pixel off.
TEST_P(StateWalk, DrawsWhatTheProcessorDraws) {
    for (unsigned seed = 0; seed < 100; ++seed) {
        std::vector<Picture> pictures;
        for (GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {  // which is the processor's work
            Window window;
            random.seed(seed);
            State state(std::size(Settings));
            SetAll(state);
            Change(state, 30);
            glDrawBuffer(buffer);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
            glBegin(GL_TRIANGLES);
            for (int i = 0; i < 9; ++i) {
                const auto number = [&] { return float(random() % 2001) / 1000 - 1; };
                glColor4f(number(), number(), number(), number());
                glNormal3f(number(), number(), 1);
                glTexCoord2f(number(), number());
                glVertex3f(2 * number(), 2 * number(), number());
            }
            glEnd();
            pictures.push_back(DrawnPicture());
        }
        int different = 0;
        for (size_t i = 0; i < pictures[0].pixels.size(); ++i) {
            different += Distance(pictures[0].pixels[i], pictures[1].pixels[i]) > 16;
        }
        EXPECT_LT(different, 64 * 64 / 20) << "seed " << seed;
    }
}

TEST_P(StateWalk, TakesArraysInEveryState) {
    Window window;
    State state(std::size(Settings));
    SetAll(state);
    for (int step = 0; step < 200; ++step) {
        Change(state, 10);
        const unsigned seed = random();
        Draw(seed);
        const Picture byVertex = DrawnPicture();
        for (const DrawCorners draw : {DrawByArrays, DrawFromRange}) {
            Draw(seed, draw);
            ASSERT_TRUE(byVertex == DrawnPicture()) << "step " << step << ", from range " << (draw == DrawFromRange);
        }
    }
}

}  // namespace
