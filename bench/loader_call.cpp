// What a call pays for its way through the loader.
#include <GL/gl.h>
#include <benchmark/benchmark.h>
#include <sim.h>

static void APIENTRY TakeNormal(GLfloat, GLfloat, GLfloat) {}

static void FunctionPointer(benchmark::State& state) {
    void(APIENTRY* volatile function)(GLfloat, GLfloat, GLfloat) = TakeNormal;
    for (auto _ : state) {
        function(0, 0, 1);
    }
}
BENCHMARK(FunctionPointer);

// Without a context nothing is done at the other end either.
static void Loader(benchmark::State& state) {
    for (auto _ : state) {
        glNormal3f(0, 0, 1);
    }
}
BENCHMARK(Loader);
BENCHMARK_MAIN();
