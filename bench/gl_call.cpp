// What the way through the loader and the driver's table adds to a call that does nothing.
#include <GL/gl.h>
#include <benchmark/benchmark.h>
#include <sim.h>

static void APIENTRY DoNothing(GLfloat, GLfloat, GLfloat) {}

static void PlainPointer(benchmark::State& state) {
    void(APIENTRY* volatile procedure)(GLfloat, GLfloat, GLfloat) = DoNothing;
    for (auto _ : state) {
        procedure(1, 2, 3);
    }
}
BENCHMARK(PlainPointer);

static void ThroughLoader(benchmark::State& state) {
    Sim::Loader().setNullHandle = true;  // gives the driver's table for no context
    wglMakeCurrent(GetDC(nullptr), nullptr);
    for (auto _ : state) {
        glVertex3f(1, 2, 3);
    }
}
BENCHMARK(ThroughLoader);

BENCHMARK_MAIN();
