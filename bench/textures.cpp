// Images of 256 x 256 texels on their way into the driver and on to the chip, beside a copy of their bytes.
#include <cstring>
#include <utility>
#include <vector>

#include "gl_window.h"
#include "measure.h"

constexpr int Side = 256;
static const std::vector<char> Image(Side* Side * 4, 0x35);

static void Memcpy(benchmark::State& state) {
    std::vector<char> copy(Image.size());
    for (auto _ : Measure(state)) {
        memcpy(copy.data(), Image.data(), copy.size());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Memcpy);

static void Draw() {
    glBegin(GL_TRIANGLES);
    glVertex2i(0, 0);
    glVertex2i(0, 0);
    glVertex2i(0, 0);
    glEnd();
}

static void SetImage(GLenum format = GL_RGBA) {
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, Side, Side, 0, format, GL_UNSIGNED_BYTE, Image.data());
}

static void TexImage2D(benchmark::State& state, bool draws) {
    const GlWindow window;
    glEnable(GL_TEXTURE_2D);
    for (auto _ : Measure(state, "Memcpy")) {
        SetImage();
        if (draws) {
            Draw();
        }
    }
}
BENCHMARK_CAPTURE(TexImage2D, Stored, false);
BENCHMARK_CAPTURE(TexImage2D, Drawn, true);

static void TexImage2DBlueFirst(benchmark::State& state) {
    const GlWindow window;
    for (auto _ : Measure(state, "Memcpy")) {
        SetImage(GL_BGRA_EXT);
    }
}
BENCHMARK(TexImage2DBlueFirst);

static void TexSubImage2D(benchmark::State& state, bool draws) {
    const GlWindow window;
    glEnable(GL_TEXTURE_2D);
    SetImage();
    if (draws) {
        Draw();  // from now on the chip has the texture, and gets each change
    }
    for (auto _ : Measure(state, "Memcpy")) {
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, Side, Side, GL_RGBA, GL_UNSIGNED_BYTE, Image.data());
    }
}
BENCHMARK_CAPTURE(TexSubImage2D, Stored, false);
BENCHMARK_CAPTURE(TexSubImage2D, Drawn, true);

static void CopyTexSubImage2D(benchmark::State& state) {
    const GlWindow window;
    SetImage();
    for (auto _ : Measure(state, "Memcpy")) {
        glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 0, 0, Side, Side);
    }
}
BENCHMARK(CopyTexSubImage2D);

static void DrawAgain(benchmark::State& state) {
    const GlWindow window;
    glEnable(GL_TEXTURE_2D);
    SetImage();
    Draw();  // which brings it to the chip
    for (auto _ : Measure(state)) {
        Draw();
    }
}
BENCHMARK(DrawAgain);

// Between two small primitives.
static void BindTexture(benchmark::State& state) {
    const GlWindow window;
    glEnable(GL_TEXTURE_2D);
    for (GLuint name : {1, 2}) {
        glBindTexture(GL_TEXTURE_2D, name);
        SetImage();
        Draw();
    }
    GLuint name = 1;
    for (auto _ : Measure(state, "DrawAgain")) {
        glBindTexture(GL_TEXTURE_2D, name);
        Draw();
        name = 3 - name;
    }
}
BENCHMARK(BindTexture);

// A pixel from the processor, which draws what has a border.
static void DrawPixel(benchmark::State& state, GLint filter) {
    const GlWindow window;
    glEnable(GL_TEXTURE_2D);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter == GL_NEAREST ? GL_NEAREST : GL_LINEAR);
    for (int level = 0, side = 128; side > 0; ++level, side /= 2) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, side + 2, side + 2, 1, GL_RGBA, GL_UNSIGNED_BYTE, Image.data());
    }
    for (auto _ : Measure(state, "", 640 * 480)) {
        glBegin(GL_QUADS);
        for (auto [x, y] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}}) {
            glTexCoord2i(x * 8, y * 8);
            glVertex2i(x * 2 - 1, y * 2 - 1);
        }
        glEnd();
    }
}
BENCHMARK_CAPTURE(DrawPixel, Nearest, GL_NEAREST);
BENCHMARK_CAPTURE(DrawPixel, Linear, GL_LINEAR);
BENCHMARK_CAPTURE(DrawPixel, Trilinear, GL_LINEAR_MIPMAP_LINEAR);

BENCHMARK_MAIN();
