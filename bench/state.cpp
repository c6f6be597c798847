// State calls, each after plain C++ that stores or computes the same: the rest is the way into the driver and what the
// driver derives.
#include <GL/gl.h>

#include "gl_window.h"
#include "measure.h"

// Prices calls that set state, first alone beside plain C++, then with an empty primitive behind
// each switch, and at last with a quad drawn after every change. The early benchmarks are
// registered by macros; main adds the last group at run time, one for each pairing of chip mode,
// way of drawing and change, which makes 8 * 2 * 15 = 240. Values alternate between two states
// from one iteration to the next, so that a change is a real one wherever the case is meant to
// have one.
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
        // Alternates between 0 and 1, so that no call repeats the color before it.
        red = 1 - red;
    }
}
BENCHMARK(Color4f);

static void Color4fInsideAPrimitive(benchmark::State& state) {
    const GlWindow window;
    float red = 0;
    // glColor4f is among the few calls allowed between glBegin and glEnd. No vertex follows, so
    // the primitive stays empty.
    glBegin(GL_TRIANGLES);
    for (auto _ : Measure(state, "PlainStoreOfFourFloats")) {
        glColor4f(red, 0.5f, 0.25f, 1);
        red = 1 - red;
    }
    glEnd();
}
BENCHMARK(Color4fInsideAPrimitive);

// Stored by columns: a quarter turn about z, then 0.5 along x in elements 12 to 14.
constexpr float Turn[16] = {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0.5f, 0, 0, 1};

// Two products: the current matrix's own, and the one with the projection.
static void PlainMatrixProducts(benchmark::State& state) {
    float first[16], product[16];
    for (auto _ : Measure(state)) {
        for (int i = 0; i < 16; ++i) {
            first[i] = Turn[i];
        }
        // Hides the values from the compiler, which could otherwise work out the product of two
        // constants beforehand.
        benchmark::DoNotOptimize(first);
        for (int pass = 0; pass < 2; ++pass) {
            for (int column = 0; column < 4; ++column) {
                for (int row = 0; row < 4; ++row) {
                    float sum = 0;
                    for (int i = 0; i < 4; ++i) {
                        // Element 13, column 3 and row 1, is first[1] * 0.5 + first[13] * 1 = 0.5:
                        // the move along x, turned to y by the first matrix.
                        sum += first[i * 4 + row] * Turn[column * 4 + i];
                    }
                    product[column * 4 + row] = sum;
                }
            }
            // Both passes compute the same product; this keeps the compiler from merging them into
            // one.
            benchmark::DoNotOptimize(product);
        }
    }
}
BENCHMARK(PlainMatrixProducts);

static void LoadAndMultMatrix(benchmark::State& state) {
    const GlWindow window;
    for (auto _ : Measure(state, "PlainMatrixProducts")) {
        // Loading replaces the matrix, so products don't pile up over the iterations.
        glLoadMatrixf(Turn);
        glMultMatrixf(Turn);
    }
    glLoadIdentity();
}
BENCHMARK(LoadAndMultMatrix);

// An empty primitive validates what each switch changed.
static void EnableAndDisable(benchmark::State& state, GLenum cap) {
    const GlWindow window;
    // One iteration holds two switches and two empty primitives.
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
        // With no primitive in between, the two calls cancel out before anything is drawn with the
        // blending.
        glEnable(GL_BLEND);
        glDisable(GL_BLEND);
    }
}
BENCHMARK(EnableAndDisableUnseen);

// ---- A primitive after each change ---------------------------------------------------------------------------------

static void Quad() {
    glBegin(GL_QUADS);
    glVertex3f(-0.5f, -0.5f, 0);
    glVertex3f(0.5f, -0.5f, 0);
    glVertex3f(0.5f, 0.5f, 0);
    glVertex3f(-0.5f, 0.5f, 0);
    glEnd();
}

static void Elements() {
    // Corners 0, 1, 2 and 0, 2, 3 split the quad along its diagonal. The corners come from the
    // array that SetUpScene has set.
    static constexpr GLushort indices[6] = {0, 1, 2, 0, 2, 3};
    glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, indices);
}

// Filled by SetUpScene. It is global because the functions in Changes are plain pointers and can't
// capture anything.
static GLuint textures[2];

static void SetUpScene(bool lit, bool textured) {
    // Static because GL keeps only the pointer and reads the corners at each glDrawElements, long
    // after this function has returned.
    static constexpr float places[4][3] = {{-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0}, {0.5f, 0.5f, 0}, {-0.5f, 0.5f, 0}};
    static constexpr uint32_t texels[4] = {~0u, 0, 0, ~0u};
    glEnableClientState(GL_VERTEX_ARRAY);
    glVertexPointer(3, GL_FLOAT, 0, places);
    (lit ? glEnable : glDisable)(GL_LIGHTING);
    // Has no effect until GL_LIGHTING is on, but gives the change "lighting" a light to compute.
    glEnable(GL_LIGHT0);
    glGenTextures(2, textures);
    for (GLuint texture : textures) {
        glBindTexture(GL_TEXTURE_2D, texture);
        // Only level 0 is given. With the default filter, which needs the smaller levels too, the
        // texture would be incomplete and GL would draw as if texturing were off.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    }
    (textured ? glEnable : glDisable)(GL_TEXTURE_2D);
}

template <GLenum Capability> static void Switch(int turn) {
    (turn ? glEnable : glDisable)(Capability);
}

// The function gets 0 and 1 in turn and sets one of two states. Where the flags are left out, the
// scene is neither lit nor textured. "nothing" gives the price of the drawing alone, and the two
// rotations of 30 and -30 degrees undo each other, so that the matrix doesn't wander off.
static constexpr struct {
    const char* name;
    void (*change)(int turn);
    bool lit, textured;
} Changes[] = {
    {"nothing", [](int) {}},
    {"blend", Switch<GL_BLEND>},
    {"depthTest", Switch<GL_DEPTH_TEST>},
    {"cullFace", Switch<GL_CULL_FACE>},
    {"alphaTest", Switch<GL_ALPHA_TEST>},
    {"lighting", Switch<GL_LIGHTING>},
    {"texture2D", Switch<GL_TEXTURE_2D>},
    {"blendFunc", [](int turn) { glBlendFunc(GL_ONE, turn ? GL_ONE : GL_ZERO); }},
    {"shadeModel", [](int turn) { glShadeModel(turn ? GL_FLAT : GL_SMOOTH); }},
    {"matrix", [](int turn) { glRotatef(turn ? 30 : -30, 0, 0, 1); }},
    {"matrixLit", [](int turn) { glRotatef(turn ? 30 : -30, 0, 0, 1); }, true},
    {"color", [](int turn) { glColor3f(float(turn), 0, 1); }},
    {"material",
     [](int turn) {
         const float color[4] = {float(turn), 0, 1, 1};
         glMaterialfv(GL_FRONT, GL_DIFFUSE, color);
     },
     true},
    {"boundTexture", [](int turn) { glBindTexture(GL_TEXTURE_2D, textures[turn]); }, false, true},
    {"sameTexture", [](int) { glBindTexture(GL_TEXTURE_2D, textures[0]); }, false, true},
};

static constexpr struct {
    const char* name;
    int index;
    uint32_t queueFlags, commandMode;
} ChipModes[] = {
    {"7packets", 7, 0x40, 1},   {"7buffer", 7, 0x80, 2},   {"11packets", 11, 0x40, 1}, {"11buffer", 11, 0x80, 2},
    {"16packets", 16, 0x80, 1}, {"16buffer", 16, 0x80, 2}, {"17packets", 17, 0x80, 1}, {"17buffer", 17, 0x80, 2},
};

int main(int argc, char** argv) {
    for (const auto& chip : ChipModes) {
        for (void (*draw)() : {Quad, Elements}) {
            const char* kind = draw == Quad ? "Quad" : "Elements";
            for (const auto& change : Changes) {
                // The benchmark runs after these loops have ended: draw is captured by value,
                // while chip and change refer to elements of static arrays.
                const auto run = [&chip, draw, &change](benchmark::State& state) {
                    // Set anew for each run and before the window is made, as the run before may
                    // have left another chip or mode.
                    Sim::SetChip(chip.index, chip.queueFlags);
                    Sim::SetDriverValue("GL_Command_Mode", chip.commandMode);
                    const GlWindow window;
                    SetUpScene(change.lit, change.textured);
                    const auto turn = [&](int i) {
                        change.change(i & 1);
                        draw();
                    };
                    // Both states are drawn once before the clock starts, which keeps the cost of
                    // their first use out of the loop. The loop begins with state 0 again, a
                    // change from state 1.
                    turn(0);
                    turn(1);
                    int i = 0;
                    for (auto _ : Measure(state)) {
                        turn(i++);
                    }
                };
                benchmark::RegisterBenchmark((std::string(kind) + "After/" + change.name + "/" + chip.name).c_str(),
                                             run);
            }
        }
    }
    // Comes after all registrations, so that a filter on the command line can choose among them.
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
