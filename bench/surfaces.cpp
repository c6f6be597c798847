// What a lit vertex of an evaluated surface costs, beside the same vertices given by calls.
#include <GL/gl.h>

#include "gl_window.h"
#include "measure.h"

// Compares a mesh of 20 x 20 squares from an evaluator with glNormal3f and glVertex3f calls, under
// the same light and per vertex, of which both have 20 * 21 * 2 = 840.
constexpr int Side = 20, VertexCount = Side * (Side + 1) * 2;

static void Light() {
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
}

static void EvalMesh(benchmark::State& state) {
    Sim::SetChip(7);
    const GlWindow window;
    Light();
    float points[4][4][3];
    for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 4; ++j) {
            const float point[3] = {float(i) / 2 - 0.7f, float(j) / 2 - 0.7f, float((i * 3 + j) % 5) / 10};
            memcpy(points[i][j], point, sizeof point);
        }
    }
    // The strides count floats: 3 to the next j, and 4 * 3 = 12 to the next i.
    glMap2f(GL_MAP2_VERTEX_3, 0, 1, 12, 4, 0, 1, 3, 4, points[0][0]);
    glEnable(GL_MAP2_VERTEX_3);
    glEnable(GL_AUTO_NORMAL);
    glMapGrid2f(Side, 0, 1, Side, 0, 1);
    for (auto _ : Measure(state, "Calls", VertexCount)) {
        glEvalMesh2(GL_FILL, 0, Side, 0, Side);
    }
}
BENCHMARK(EvalMesh);

static void Calls(benchmark::State& state) {
    Sim::SetChip(7);
    const GlWindow window;
    Light();
    for (auto _ : Measure(state, "", VertexCount)) {
        for (int i = 0; i < Side; ++i) {
            glBegin(GL_QUAD_STRIP);
            for (int j = 0; j <= Side; ++j) {
                // Each strip joins columns i and i + 1, with 21 * 2 = 42 vertices, so inner
                // columns are sent twice.
                for (int k = i; k <= i + 1; ++k) {
                    glNormal3f(0, 0, 1);
                    glVertex3f(float(k) / Side, float(j) / Side, 0);
                }
            }
            glEnd();
        }
    }
}
BENCHMARK(Calls);

BENCHMARK_MAIN();
