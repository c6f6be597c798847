// What a vertex costs the driver when it comes from an array: copied into the chip's vertex data, in order or by index,
// or handed on element by element; beside a loop that copies the same words.
#include <GL/glext.h>

#include <numeric>
#include <vector>

#include "gl_window.h"
#include "measure.h"

constexpr int VertexCount = 99999;  // whole triangles

struct Element {
    GLubyte color[4];
    float place[3];
};

template <class... Arguments> static void Call(const char* name, Arguments... arguments) {
    reinterpret_cast<void(APIENTRY*)(Arguments...)>(reinterpret_cast<void*>(wglGetProcAddress(name)))(arguments...);
}

template <class Draw> static void Run(benchmark::State& state, uint32_t queueFlags, Draw draw, int chip = 7) {
    Sim::SetChip(chip, queueFlags);
    const GlWindow window;
    const std::vector<Element> elements(VertexCount);
    glInterleavedArrays(GL_C4UB_V3F, 0, elements.data());
    for (auto _ : Measure(state, "CopyWords", VertexCount)) {
        draw();
    }
}

static void DrawArrays(benchmark::State& state, uint32_t queueFlags) {
    Run(state, queueFlags, [] { glDrawArrays(GL_TRIANGLES, 0, VertexCount); });
}
BENCHMARK_CAPTURE(DrawArrays, packets, 0x40);
BENCHMARK_CAPTURE(DrawArrays, buffer, 0x80);

// Meshes whose vertices are used several times each, as most are.
static void DrawLockedElements(benchmark::State& state, uint32_t queueFlags) {
    constexpr int shared = 4000;
    std::vector<GLushort> indices(VertexCount);
    for (int i = 0; i < VertexCount; ++i) {
        indices[size_t(i)] = GLushort(i % shared);
    }
    Run(state, queueFlags, [&, locked = false]() mutable {
        if (!locked) {
            Call("glLockArraysEXT", 0, shared);
            locked = true;
        }
        glDrawElements(GL_TRIANGLES, VertexCount, GL_UNSIGNED_SHORT, indices.data());
    });
}
BENCHMARK_CAPTURE(DrawLockedElements, packets, 0x40);
BENCHMARK_CAPTURE(DrawLockedElements, buffer, 0x80);

// The driver transforms a vertex that three triangles share.
static void DrawSharedElementsByDriver(benchmark::State& state) {
    std::vector<GLushort> indices(VertexCount);
    for (int i = 0; i < VertexCount; ++i) {
        indices[size_t(i)] = GLushort(i / 3 + i % 3);
    }
    Run(
        state, 0x40, [&] { glDrawElements(GL_TRIANGLES, VertexCount, GL_UNSIGNED_SHORT, indices.data()); }, 18);
}
BENCHMARK(DrawSharedElementsByDriver);

// Converted by the first draw; from then on only the numbers go to the chip.
static void DrawFromRange(benchmark::State& state) {
    constexpr int count = 60000;
    Sim::SetChip(7, 0x40);
    const GlWindow window;
    std::vector<Element> elements(count);
    Call("glVertexArrayRangeNV", int(count * sizeof(Element)), static_cast<const void*>(elements.data()));
    glEnableClientState(GL_VERTEX_ARRAY_RANGE_NV);
    glInterleavedArrays(GL_C4UB_V3F, 0, elements.data());
    glDrawArrays(GL_TRIANGLES, 0, count);
    for (auto _ : Measure(state, "CopyWords", count)) {
        glDrawArrays(GL_TRIANGLES, 0, count);
    }
}
BENCHMARK(DrawFromRange);

static void DrawAllAttributes(benchmark::State& state) {
    static const std::vector<double> values(VertexCount * 4);
    Run(state, 0x40, [] {
        glVertexPointer(3, GL_DOUBLE, 0, values.data());
        glColorPointer(4, GL_DOUBLE, 0, values.data());
        glNormalPointer(GL_DOUBLE, 0, values.data());
        glTexCoordPointer(2, GL_DOUBLE, 0, values.data());
        glEnableClientState(GL_NORMAL_ARRAY);
        glEnableClientState(GL_TEXTURE_COORD_ARRAY);
        glEnable(GL_LIGHTING);
        glEnable(GL_COLOR_MATERIAL);
        glDrawArrays(GL_TRIANGLES, 0, VertexCount);
    });
}
BENCHMARK(DrawAllAttributes);

static void CopyWords(benchmark::State& state) {
    constexpr size_t words = 4;  // place and colour
    std::vector<uint32_t> source(VertexCount * words), queue(0x10000);
    for (auto _ : Measure(state, "", VertexCount)) {
        for (size_t i = 0; i < VertexCount; ++i) {
            memcpy(&queue[i * words % queue.size()], &source[i * words], words * 4);
            benchmark::ClobberMemory();
        }
    }
}
BENCHMARK(CopyWords);

BENCHMARK_MAIN();
