// State calls, each after plain C++ that stores or computes the same: the rest is the way into the driver and what the
// driver derives.
#include <GL/gl.h>

#include "gl_window.h"
#include "measure.h"

static void PlainStoreOfFourFloats(benchmark::State& state) {
    float color[4];
    float red = 0;
    for (auto _ : Measure(state)) {
        color[0] = red;
        color[1] = 0.5f;
        color[2] = 0.25f;
        color[3] = 1;
        benchmark::DoNotOptimize(color);
        red = 1 - red;
    }
}
BENCHMARK(PlainStoreOfFourFloats);

static void Color4f(benchmark::State& state) {
    const GlWindow window;
    float red = 0;
    for (auto _ : Measure(state, "PlainStoreOfFourFloats")) {
        glColor4f(red, 0.5f, 0.25f, 1);
        red = 1 - red;
    }
}
BENCHMARK(Color4f);

static void Color4fInsideAPrimitive(benchmark::State& state) {
    const GlWindow window;
    float red = 0;
    glBegin(GL_TRIANGLES);
    for (auto _ : Measure(state, "PlainStoreOfFourFloats")) {
        glColor4f(red, 0.5f, 0.25f, 1);
        red = 1 - red;
    }
    glEnd();
}
BENCHMARK(Color4fInsideAPrimitive);

constexpr float Turn[16] = {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0.5f, 0, 0, 1};

// Two products: the current matrix's own, and the one with the projection.
static void PlainMatrixProducts(benchmark::State& state) {
    float first[16], product[16];
    for (auto _ : Measure(state)) {
        for (int i = 0; i < 16; ++i) {
            first[i] = Turn[i];
        }
        benchmark::DoNotOptimize(first);
        for (int pass = 0; pass < 2; ++pass) {
            for (int column = 0; column < 4; ++column) {
                for (int row = 0; row < 4; ++row) {
                    float sum = 0;
                    for (int i = 0; i < 4; ++i) {
                        sum += first[i * 4 + row] * Turn[column * 4 + i];
                    }
                    product[column * 4 + row] = sum;
                }
            }
            benchmark::DoNotOptimize(product);
        }
    }
}
BENCHMARK(PlainMatrixProducts);

static void LoadAndMultMatrix(benchmark::State& state) {
    const GlWindow window;
    for (auto _ : Measure(state, "PlainMatrixProducts")) {
        glLoadMatrixf(Turn);
        glMultMatrixf(Turn);
    }
    glLoadIdentity();
}
BENCHMARK(LoadAndMultMatrix);

// An empty primitive validates what each switch changed.
static void EnableAndDisable(benchmark::State& state, GLenum cap) {
    const GlWindow window;
    for (auto _ : Measure(state)) {
        glEnable(cap);
        glBegin(GL_TRIANGLES);
        glEnd();
        glDisable(cap);
        glBegin(GL_TRIANGLES);
        glEnd();
    }
}
BENCHMARK_CAPTURE(EnableAndDisable, Blend, GL_BLEND);
BENCHMARK_CAPTURE(EnableAndDisable, DepthTest, GL_DEPTH_TEST);
BENCHMARK_CAPTURE(EnableAndDisable, Lighting, GL_LIGHTING);
BENCHMARK_CAPTURE(EnableAndDisable, CullFace, GL_CULL_FACE);

static void EnableAndDisableUnseen(benchmark::State& state) {
    const GlWindow window;
    for (auto _ : Measure(state)) {
        glEnable(GL_BLEND);
        glDisable(GL_BLEND);
    }
}
BENCHMARK(EnableAndDisableUnseen);

BENCHMARK_MAIN();
