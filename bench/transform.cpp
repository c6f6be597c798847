// What a vertex of a triangle strip costs where the driver transforms it: by itself, and with lights and a texture;
// beside a loop that copies the words that the chip gets for it.
#include <GL/gl.h>

#include <vector>

#include "gl_window.h"
#include "measure.h"

constexpr int VertexCount = 100000;
constexpr float Places[4][3] = {{-0.5f, 0.5f, 0}, {0.5f, -0.5f, 0}, {-0.4f, 0.5f, 0}, {0.5f, -0.4f, 0}};

template <class Attributes> static void DrawStrip(benchmark::State& state, const char* beside, Attributes set) {
    for (auto _ : Measure(state, beside, VertexCount)) {
        glBegin(GL_TRIANGLE_STRIP);
        for (int i = 0; i < VertexCount; ++i) {
            set(i);
            glVertex3fv(Places[i & 3]);
        }
        glEnd();
    }
}

static void Plain(benchmark::State& state) {
    Sim::SetChip(18);
    const GlWindow window;
    DrawStrip(state, "CopyWords/5", [](int) {});
}
BENCHMARK(Plain);

static void LitAndTextured(benchmark::State& state) {
    Sim::SetChip(18);
    const GlWindow window;
    const GLuint texels[4] = {};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    for (GLenum capability : {GL_TEXTURE_2D, GL_LIGHTING, GL_LIGHT0, GL_NORMALIZE}) {
        glEnable(capability);
    }
    DrawStrip(state, "CopyWords/7", [](int i) {
        glNormal3f(0, 0.5f, 0.8f);
        glTexCoord2fv(Places[i & 3]);
    });
}
BENCHMARK(LitAndTextured);

// A clip plane leaves the vertices to the driver where the chip transforms others.
static void NearLights(benchmark::State& state) {
    Sim::SetChip(7);
    const GlWindow window;
    for (GLenum capability : {GL_CLIP_PLANE0, GL_LIGHTING, GL_LIGHT0, GL_LIGHT1}) {
        glEnable(capability);
    }
    constexpr float places[2][4] = {{1, 1, 1, 1}, {-1, 1, 2, 1}};
    for (GLenum light = 0; light < 2; ++light) {
        glLightfv(GL_LIGHT0 + light, GL_POSITION, places[light]);
    }
    DrawStrip(state, "CopyWords/5", [](int) { glNormal3f(0, 0.6f, 0.8f); });
}
BENCHMARK(NearLights);

// Each triangle shows one side: its vertices are lit one by one.
static void LitOnBothSides(benchmark::State& state) {
    Sim::SetChip(18);
    const GlWindow window;
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1);
    DrawStrip(state, "CopyWords/5", [](int) { glNormal3f(0, 0.6f, 0.8f); });
}
BENCHMARK(LitOnBothSides);

// The driver lights primitives whose materials change: the chip knows one for all of it.
static void MaterialOfEachVertex(benchmark::State& state) {
    Sim::SetChip(7);
    const GlWindow window;
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    DrawStrip(state, "CopyWords/5", [](int i) {
        const float color[] = {float(i & 1), 0.5f, 0, 1};
        glMaterialfv(GL_FRONT, GL_DIFFUSE, color);
    });
}
BENCHMARK(MaterialOfEachVertex);

// Of a vertex that three triangles share.
static void CopyWords(benchmark::State& state) {
    const auto words = size_t(state.range(0));
    std::vector<uint32_t> source(words * 4), queue(0x10000);
    for (auto _ : Measure(state, "", VertexCount)) {
        for (size_t i = 0; i < VertexCount * 3; ++i) {
            memcpy(&queue[i * words % (queue.size() - 16)], &source[(i & 3) * words], words * 4);
            benchmark::ClobberMemory();
        }
    }
}
BENCHMARK(CopyWords)->Arg(5)->Arg(7);

BENCHMARK_MAIN();
