// What a pixel costs where the processor draws: in squares of 512 x 512 and in short lines, beside memset of the same
// square.
#include <cstring>
#include <memory>

#include "../measure.h"
#include "glcore/glcore.h"
#include "swrast/swrast.h"

// Canvas builds a GLContext by hand around two static arrays, colour and depth, and has the
// rasterizer's procedures picked for the modes it is given. The benchmarks then call
// SwFillTriangle and SwRenderLine on that context directly, with vertices already in window
// coordinates that are shifted by Origin. Memset fills the same 512 x 512 pixels and is the one
// that the others name to Measure. A row is 528 pixels apart from the next, so the square is not
// one block of memory.
constexpr int Size = 512, Pitch = Size + 16, Origin = 6144;
alignas(64) static uint32_t Pixels[Size * Pitch], Depths[Size * Pitch];

static void Memset(benchmark::State& state) {
    size_t bytes = Size * sizeof *Pixels;
    benchmark::DoNotOptimize(bytes);  // the library's memset, not an inlined one
    for (auto _ : Measure(state, "", Size * Size)) {
        // Each row sets 2048 bytes of the 2112 between row starts; the 16 pixels at the end stay
        // untouched.
        for (int y = 0; y < Size; ++y) {
            memset(Pixels + y * Pitch, 0x55, bytes);
        }
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Memset);

// A context that draws to the pixels above.
struct Canvas {
    // Cleared first, so whatever the constructor does not set is zero or null.
    GLContext context = {};
    BufferRecord color = DescribeBuffer(Pixels), depth = DescribeBuffer(Depths);
    float colors[MaxSpan][4];
    uint32_t mask[MaxSpan / 32];

    static BufferRecord DescribeBuffer(uint32_t* memory) {
        return {.width = Size,
                .height = Size,
                .bits = 32,
                .address = reinterpret_cast<uint8_t*>(memory),
                .bytesPerPixel = 4,
                .pitchBytes = Pitch * 4};
    }

    // The context ends up with pointers to the members beside it, so a Canvas must stay where it
    // was built; the benchmarks hold it by unique_ptr. The modes are stored before the Pick calls,
    // which get nothing but the context to choose by.
    explicit Canvas(uint32_t modes) {
        context.visual = {.rgba = true,
                          .hasDepth = true,
                          .redMask = 0xFF0000,
                          .greenMask = 0xFF00,
                          .blueMask = 0xFF,
                          .colorBits = 32};
        WindowTransform& window = context.window;
        window.originX = window.originY = Origin;
        window.originXF = window.originYF = Origin;
        // A scale of 256 about the centre 6400 takes -1 to 6144 and 1 to 6656, the edges of the
        // square.
        window.scale[0] = window.scale[1] = Size / 2;
        window.center[0] = window.center[1] = Origin + Size / 2;
        window.clipBox = window.pixelBox = {0, 0, Size, Size};
        window.viewportInClipBox = true;
        // The colours that At makes already run up to 200 rather than 1, so they are scaled by 1.
        std::fill_n(context.colorScales.toBuffer, 4, 1.0f);
        context.raster.span.fragmentColors = colors;
        context.raster.span.maskWords = mask;
        context.state.line = {.quantizedWidth = 1, .integerWidth = 1};
        context.state.colorBuffer = {.blendSource = GL_SRC_ALPHA,
                                     .blendDestination = GL_ONE_MINUS_SRC_ALPHA,
                                     .blendEquation = GL_FUNC_ADD_EXT,
                                     .colorMask = {1, 1, 1, 1},
                                     .drawBuffer = GL_BACK};
        // Every pixel passes, however often the square is redrawn, so each iteration with depth
        // does the same work.
        context.state.depth = {.func = GL_ALWAYS, .writeMask = true};
        context.validation.rasterModes = RMF_RGBA | modes;

        BufferState& buffers = context.buffers;
        static_cast<SwBuffer&>(buffers.back) = {&context, &color};
        static_cast<SwBuffer&>(buffers.depth) = {&context, &depth};
        InitColorBuffer(&buffers.back, &context);
        PickColorBufferProcs(&context, &buffers.back);
        buffers.draw = &buffers.back;
        InitDepthBuffer(&buffers.depth, DepthWords::Integer32);
        PickBlendProcs(&context);
        PickDepthTestProc(&context);
        PickSpanProcs(&context);
        PickLineProcs(&context);
    }
};

// Depth grows with x from 0 at the left edge to 1 at x = 512. Red and alpha both take the given
// colour; green and blue stay fixed.
static Vertex At(float x, float y, float color) {
    Vertex vertex = {.window = {Origin + x, Origin + y, x / Size}, .frontColor = {color, 100, 50, color}};
    return vertex;
}

static void DrawSquare(benchmark::State& state, uint32_t modes) {
    const auto canvas = std::make_unique<Canvas>(modes);
    // The corners go left to right, then down, so the two triangles share the diagonal from corner
    // 1 to corner 2 and fill the square together.
    Vertex corners[] = {At(0, 0, 0), At(Size, 0, 50), At(0, Size, 100), At(Size, Size, 200)};
    for (Vertex& corner : corners) {
        // Points into the vertex itself, so it is set only once the vertices lie in their final
        // array; a copy would still point to the old one.
        corner.colors = &corner.frontColor;
    }
    // Corner 1 belongs to both triangles, so one provoking vertex serves for the two.
    canvas->context.geometry.provoking = &corners[1];
    for (auto _ : Measure(state, "Memset", Size * Size)) {
        SwFillTriangle(&canvas->context, &corners[0], &corners[1], &corners[2]);
        SwFillTriangle(&canvas->context, &corners[1], &corners[2], &corners[3]);
        benchmark::ClobberMemory();
    }
}
BENCHMARK_CAPTURE(DrawSquare, Flat, 0);
BENCHMARK_CAPTURE(DrawSquare, Smooth, RMF_SMOOTH);
BENCHMARK_CAPTURE(DrawSquare, SmoothWithDepth, RMF_SMOOTH | RMF_DEPTH);
BENCHMARK_CAPTURE(DrawSquare, Blended, RMF_BLEND);

static void DrawShortLines(benchmark::State& state) {
    constexpr int lines = 1000, pixels = 8;
    const auto canvas = std::make_unique<Canvas>(RMF_SMOOTH);
    // The line runs 8 across and 5 down, so x leads and it has about one pixel per column: the 8
    // of the count.
    Vertex ends[] = {At(100, 100, 0), At(108, 105, 200)};
    for (Vertex& end : ends) {
        end.colors = &end.frontColor;
    }
    for (auto _ : Measure(state, "Memset", lines * pixels)) {
        for (int i = 0; i < lines; ++i) {
            SwRenderLine(&canvas->context, &ends[0], &ends[1]);
        }
    }
}
BENCHMARK(DrawShortLines);

BENCHMARK_MAIN();
