// Squares of 512 x 512 pixels and short lines drawn by the processor, beside memset of the same pixels.
#include <cstring>

#include "../measure.h"
#include "glcore/glcore.h"
#include "swrast/swrast.h"

constexpr int Size = 512, Pitch = Size + 16, Origin = 6144;
alignas(64) static uint32_t Pixels[Size * Pitch];

static void Memset(benchmark::State& state) {
    size_t bytes = Size * sizeof *Pixels;
    benchmark::DoNotOptimize(bytes);  // the library's memset, not an inlined one
    for (auto _ : Measure(state, "", Size * Size)) {
        for (int y = 0; y < Size; ++y) {
            memset(Pixels + y * Pitch, 0x55, bytes);
        }
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Memset);

struct Canvas {
    GLContext context = {};
    BufferRecord record = {.width = Size, .height = Size, .bits = 32, .address = reinterpret_cast<uint8_t*>(Pixels)};
    float colors[MaxSpan][4];
    uint32_t mask[MaxSpan / 32];
    Vertex corners[4] = {};

    explicit Canvas(uint32_t modes) {
        record.bytesPerPixel = 4;
        record.pitchBytes = Pitch * 4;
        context.visual.rgba = true;
        context.window = {.originX = Origin, .originY = Origin, .originXF = Origin, .originYF = Origin};
        context.window.scale[0] = context.window.scale[1] = Size / 2;
        context.window.center[0] = context.window.center[1] = Origin + Size / 2;
        context.window.clipBox = {Origin, Origin, Origin + Size, Origin + Size};
        context.window.viewportInClipBox = true;
        SwColorBuffer& back = context.buffers.back;
        back.record = &record;
        std::fill_n(back.max, 4, 255.0f);
        back.redShift = 16;
        back.greenShift = 8;
        std::fill_n(context.colorScales.toBuffer, 4, 1.0f);
        context.buffers.draw = &back;
        context.raster.span.fragmentColors = colors;
        context.raster.span.maskWords = mask;
        context.validation.rasterModes = RMF_RGBA | modes;
        PickSpanProcs(&context);
        context.geometry.provoking = &corners[3];
        for (int i = 0; i < 4; ++i) {
            corners[i].colors = &corners[i].frontColor;
            corners[i].window[0] = Origin + (i & 1 ? Size : 0);
            corners[i].window[1] = Origin + (i & 2 ? Size : 0);
        }
    }
    void DrawSquare() {
        SwFillTriangle(&context, &corners[0], &corners[1], &corners[2]);
        SwFillTriangle(&context, &corners[1], &corners[2], &corners[3]);
        benchmark::ClobberMemory();
    }
};

static void FlatSquare(benchmark::State& state) {
    static Canvas canvas(0);
    for (auto _ : Measure(state, "Memset", Size * Size)) {
        canvas.DrawSquare();
    }
}
BENCHMARK(FlatSquare);

static void TinyTriangle(benchmark::State& state) {
    static Canvas canvas(0);
    for (int i = 0; i < 4; ++i) {
        canvas.corners[i].window[0] = Origin + (i & 1 ? 2 : 0);
        canvas.corners[i].window[1] = Origin + (i & 2 ? 2 : 0);
    }
    for (auto _ : Measure(state)) {
        SwFillTriangle(&canvas.context, &canvas.corners[0], &canvas.corners[1], &canvas.corners[2]);
    }
}
BENCHMARK(TinyTriangle);

BENCHMARK_MAIN();
