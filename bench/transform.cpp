// What a vertex of a triangle strip costs where the driver transforms and lights it, in batches by a procedure of their
// own; beside vertices that are finished one by one.
#include <GL/gl.h>

#include "gl_window.h"
#include "measure.h"

constexpr int VertexCount = 100000;

static void DrawStrip(benchmark::State& state, bool inBatches, bool lit, const char* beside) {
    Sim::SetChip(18);
    Sim::SetDriverValue("TnLFunc", inBatches ? 0 : 0xFFFFFFFF);
    const GlWindow window;
    glRotatef(30, 1, 1, 0);
    if (lit) {
        glEnable(GL_LIGHTING);
        glEnable(GL_LIGHT0);
        glEnable(GL_NORMALIZE);
    }
    for (auto _ : Measure(state, beside, VertexCount)) {
        static constexpr float places[4][3] = {{-0.5f, 0.5f, 0}, {0.5f, -0.5f, 0}, {-0.4f, 0.5f, 0}, {0.5f, -0.4f, 0}};
        glBegin(GL_TRIANGLE_STRIP);
        for (int i = 0; i < VertexCount; ++i) {
            if (lit) {
                glNormal3f(0, 0.5f, 0.8f);
            }
            glVertex3fv(places[i & 3]);
        }
        glEnd();
    }
}
BENCHMARK_CAPTURE(DrawStrip, Plain, true, false, "DrawStrip/PlainOneByOne");
BENCHMARK_CAPTURE(DrawStrip, PlainOneByOne, false, false, "");
BENCHMARK_CAPTURE(DrawStrip, Lit, true, true, "DrawStrip/LitOneByOne");


BENCHMARK_MAIN();
