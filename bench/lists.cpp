// What calls cost when a display list makes them, beside the same calls made by the program.
#include <GL/gl.h>

#include "gl_window.h"
#include "measure.h"

// The workloads are plain functions of OpenGL calls, which three benchmarks share. Call runs one
// directly, CallList records it once and times only the replay, and Compile times the recording
// itself. Each sets the chip before it opens its window. A list names its direct twin to Measure
// as "Call/" and the capture's name, so renaming a capture means changing that string too.
constexpr int CallCount = 1000;

// The places alternate between two points, so each triangle of the strip has two equal corners and
// covers no area. One colour and one vertex together count as one.
static void DrawStrip() {
    static constexpr GLubyte colors[3][3] = {{255, 0, 0}, {0, 255, 0}, {0, 0, 255}};
    static constexpr float places[2][3] = {{-0.5f, 0.5f, 0}, {0.5f, -0.5f, 0}};
    glBegin(GL_TRIANGLE_STRIP);
    for (int i = 0; i < CallCount; ++i) {
        glColor3ubv(colors[i % 3]);
        glVertex3fv(places[i & 1]);
    }
    glEnd();
}

static void DrawTriangles() {
    glBegin(GL_TRIANGLES);
    // 1000 vertices make 333 triangles; OpenGL ignores the one left over.
    for (int i = 0; i < CallCount; ++i) {
        glVertex3f(float(i) / CallCount, float(i % 7) / 7, 0);
    }
    glEnd();
}

static void DrawLargePoints() {
    // Must stay outside glBegin and glEnd, where changing the point size is an error.
    glPointSize(2);
    glBegin(GL_POINTS);
    for (int i = 0; i < CallCount; ++i) {
        glVertex3f(float(i) / CallCount, float(i % 7) / 7, 0);
    }
    glEnd();
}

static void ChangeState() {
    static constexpr GLenum functions[2] = {GL_LESS, GL_LEQUAL};
    // 250 rounds of 4 calls make up the count of 1000. The depth calls and the colour alternate
    // and so change something each time, while glBlendFunc repeats the same values.
    for (int i = 0; i < CallCount / 4; ++i) {
        glDepthFunc(functions[i & 1]);
        glDepthMask(GLboolean(i & 1));
        glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
        glColor3f(1, 0, float(i & 1));
    }
}

static void ChangeMaterials() {
    static constexpr float colors[2][4] = {{1, 0, 0, 1}, {0, 0, 1, 1}};
    // 500 rounds of 2 calls, each with a value other than the last, so no call is redundant.
    for (int i = 0; i < CallCount / 2; ++i) {
        glMaterialfv(GL_FRONT, GL_DIFFUSE, colors[i & 1]);
        glMaterialf(GL_FRONT, GL_SHININESS, float(i & 1 ? 10 : 20));
    }
}

static void DrawQuad() {
    glBegin(GL_QUADS);
    glVertex2f(-0.5f, -0.5f);
    glVertex2f(0.5f, -0.5f);
    glVertex2f(0.5f, 0.5f);
    glVertex2f(-0.5f, 0.5f);
    glEnd();
}
static void DrawColoredQuad() {
    glColor3f(1, 0, 0);
    DrawQuad();
}
// As models have them: each part with a whole material.
static void DrawLitQuads() {
    static constexpr float colors[2][4] = {{0.4f, 0.2f, 0.2f, 1}, {0.2f, 0.2f, 0.4f, 1}};
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    // The two materials alternate, also across repeated runs, so neither quad can use the one
    // already set. The count given for this function is its 2 quads.
    for (int i = 0; i < 2; ++i) {
        for (GLenum component : {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION}) {
            glMaterialfv(GL_FRONT_AND_BACK, component, colors[i]);
        }
        glMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, float(i ? 10 : 20));
        DrawQuad();
    }
}
static void DrawLetter() {
    static constexpr GLubyte letter[] = {0, 0, 0xC3, 0xC3, 0xC3, 0xC3, 0xFF, 0xC3, 0xC3, 0xC3, 0x66, 0x3C, 0x18};
    // One byte for each of the 13 rows, from the bottom up, which holds only with an unpack
    // alignment of 1. The raster position moves by 0, so every repeat draws in the same place.
    glBitmap(8, 13, 0, 2, 0, 0, letter);
}

// Chip 7 draws from a buffer that vertices are written into, or from packets; chip 17 leaves lighting to the driver.
static void Call(benchmark::State& state, void (*calls)(), uint32_t queueFlags, int count = CallCount, int chip = 7) {
    Sim::SetChip(chip, queueFlags);
    const GlWindow window;
    // The default of 4 would make glBitmap step 4 bytes a row and read past the 13 bytes of the
    // letter.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (auto _ : Measure(state, "", count)) {
        calls();
    }
}

static void CallList(benchmark::State& state, void (*calls)(), uint32_t queueFlags, const char* against,
                     int count = CallCount, int chip = 7) {
    Sim::SetChip(chip, queueFlags);
    const GlWindow window;
    // Set before the list is compiled, because bitmaps are unpacked at that time and not when the
    // list is called.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glNewList(1, GL_COMPILE);
    calls();
    glEndList();
    for (auto _ : Measure(state, against, count)) {
        glCallList(1);
    }
}

static void Compile(benchmark::State& state, GLenum mode, const char* against) {
    Sim::SetChip(7, 0x80);
    const GlWindow window;
    // 1000 vertices and 1000 state calls, hence twice CallCount.
    for (auto _ : Measure(state, against, 2 * CallCount)) {
        glNewList(1, mode);
        DrawStrip();
        ChangeState();
        glEndList();
        // GL_COMPILE only records, so the calls are made once more directly. Both modes thus
        // record and carry out the same work, in one pass or in two. Reusing list 1 replaces its
        // old contents each time.
        if (mode == GL_COMPILE) {
            DrawStrip();
            ChangeState();
        }
    }
}

BENCHMARK_CAPTURE(CallList, vertices, DrawStrip, 0x80, "Call/vertices");
BENCHMARK_CAPTURE(Call, vertices, DrawStrip, 0x80);
BENCHMARK_CAPTURE(CallList, verticesInPackets, DrawStrip, 0x40, "Call/verticesInPackets");
BENCHMARK_CAPTURE(Call, verticesInPackets, DrawStrip, 0x40);
BENCHMARK_CAPTURE(CallList, triangles, DrawTriangles, 0x80, "Call/triangles");
BENCHMARK_CAPTURE(Call, triangles, DrawTriangles, 0x80);
BENCHMARK_CAPTURE(CallList, largePoints, DrawLargePoints, 0x80, "Call/largePoints");
BENCHMARK_CAPTURE(Call, largePoints, DrawLargePoints, 0x80);
BENCHMARK_CAPTURE(CallList, stateChanges, ChangeState, 0x80, "Call/stateChanges");
BENCHMARK_CAPTURE(Call, stateChanges, ChangeState, 0x80);
BENCHMARK_CAPTURE(CallList, materials, ChangeMaterials, 0x80, "Call/materials");
BENCHMARK_CAPTURE(Call, materials, ChangeMaterials, 0x80);
// One quad is the unit here, so glBegin, glEnd and the list call itself are spread over nothing
// else.
BENCHMARK_CAPTURE(CallList, quad, DrawQuad, 0x80, "Call/quad", 1);
BENCHMARK_CAPTURE(Call, quad, DrawQuad, 0x80, 1);
BENCHMARK_CAPTURE(CallList, coloredQuad, DrawColoredQuad, 0x80, "Call/coloredQuad", 1);
BENCHMARK_CAPTURE(Call, coloredQuad, DrawColoredQuad, 0x80, 1);
BENCHMARK_CAPTURE(CallList, litQuad, DrawLitQuads, 0x80, "Call/litQuad", 2);
BENCHMARK_CAPTURE(Call, litQuad, DrawLitQuads, 0x80, 2);
// The same quads as litQuad on chip 17, so that only the place where lighting is done differs.
BENCHMARK_CAPTURE(CallList, litQuadByDriver, DrawLitQuads, 0x80, "Call/litQuadByDriver", 2, 17);
BENCHMARK_CAPTURE(Call, litQuadByDriver, DrawLitQuads, 0x80, 2, 17);
BENCHMARK_CAPTURE(CallList, letter, DrawLetter, 0x80, "Call/letter", 1);
BENCHMARK_CAPTURE(Call, letter, DrawLetter, 0x80, 1);
BENCHMARK_CAPTURE(Compile, andExecute, GL_COMPILE_AND_EXECUTE, "Compile/andCall");
BENCHMARK_CAPTURE(Compile, andCall, GL_COMPILE, "");

BENCHMARK_MAIN();
