// A frame of a program that only clears: 640 x 480, with the engine's own work left out.
#include "gl_window.h"
#include "measure.h"

static void Clear(benchmark::State& state) {
    const GlWindow window;
    for (auto _ : Measure(state)) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    }
}
BENCHMARK(Clear);

static void ClearAndSwap(benchmark::State& state) {
    const GlWindow window;
    const HDC dc = wglGetCurrentDC();
    const int submissions = Sim::EscapeCount(12);
    for (auto _ : Measure(state)) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        SwapBuffers(dc);
    }
    state.counters["submissions"] = double(Sim::EscapeCount(12) - submissions) / double(state.iterations());
}
BENCHMARK(ClearAndSwap);

BENCHMARK_MAIN();
