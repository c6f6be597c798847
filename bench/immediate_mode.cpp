// What a vertex of a smooth triangle strip costs, with the engine left out: written straight into the chip's vertex
// data and drawn by index, or gathered as a record first; beside a loop that copies the same words.
#include <GL/gl.h>

#include <vector>

#include "gl_window.h"
#include "measure.h"

constexpr int VertexCount = 1000000;

static void DrawStrip() {
    static constexpr float places[2][3] = {{-0.5f, 0.5f, 0}, {0.5f, -0.5f, 0}};
    glBegin(GL_TRIANGLE_STRIP);
    for (int i = 0; i < VertexCount; ++i) {
        glVertex3fv(places[i & 1]);
    }
    glEnd();
}

static void Draw(benchmark::State& state, uint32_t queueFlags) {
    Sim::SetChip(7, queueFlags);
    const GlWindow window;
    for (auto _ : Measure(state, "CopyWords", VertexCount)) {
        DrawStrip();
    }
}
BENCHMARK_CAPTURE(Draw, direct, 0x80);
BENCHMARK_CAPTURE(Draw, records, 0x40);

static void CopyWords(benchmark::State& state) {
    constexpr int words = 4;  // place and colour
    std::vector<uint32_t> source(words * 2), queue(0x10000);
    for (auto _ : Measure(state, "", VertexCount)) {
        for (int i = 0; i < VertexCount; ++i) {
            memcpy(&queue[size_t(i) * words % queue.size()], &source[size_t(i & 1) * words], words * 4);
            benchmark::ClobberMemory();
        }
    }
}
BENCHMARK(CopyWords);

BENCHMARK_MAIN();
