// What a GL call pays for its way to the driver's function, beside a plain call through a pointer.
#include <GL/gl.h>
#include <sim.h>

#include "measure.h"

static void APIENTRY DoNothing(GLfloat, GLfloat, GLfloat) {}

static void PlainPointer(benchmark::State& state) {
    void(APIENTRY* volatile function)(GLfloat, GLfloat, GLfloat) = DoNothing;
    for (auto _ : Measure(state)) {
        function(1, 2, 3);
    }
}
BENCHMARK(PlainPointer);

static void ThroughLoader(benchmark::State& state) {
    for (auto _ : Measure(state, "PlainPointer")) {
        glVertex3f(1, 2, 3);
    }
}
BENCHMARK(ThroughLoader);

static void ThroughLoaderAndDriver(benchmark::State& state) {
    Sim::Loader().setNullHandle = true;  // gives the driver's table for threads without a context
    wglMakeCurrent(GetDC(nullptr), nullptr);
    for (auto _ : Measure(state, "PlainPointer")) {
        glVertex3f(1, 2, 3);
    }
}
BENCHMARK(ThroughLoaderAndDriver);

BENCHMARK_MAIN();
