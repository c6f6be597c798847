// Pixel rectangles of 512 x 512 beside a copy of the same bytes, and text.
#include <GL/glext.h>

#include <cstring>
#include <vector>

#include "gl_window.h"
#include "measure.h"

// Times the ways in which blocks of pixels pass between memory, the window and textures, and after
// them letters that are drawn from a display list. Each function that calls GL makes its window
// first, sets its state, and only then enters the Measure loop, so that the preparation stays out
// of the numbers. The two plain copies are the yardstick for most of the blocks; drawing with a
// feature switched on is shown beside the same drawing without it. The names given as yardsticks
// have to match the registered names letter by letter.
constexpr int Size = 512;

// With 4 bytes a pixel this moves 512 * 512 * 4 = 1,048,576 bytes each time, with 3 bytes 786,432.
static void Copy(benchmark::State& state, int bytesPerPixel) {
    const std::vector<char> from(size_t(Size) * Size * size_t(bytesPerPixel), 1);
    std::vector<char> to(from.size());
    for (auto _ : Measure(state)) {
        memcpy(to.data(), from.data(), from.size());
        // Nothing reads the copy, so without this the compiler could drop the memcpy.
        benchmark::DoNotOptimize(to.data());
    }
}
BENCHMARK_CAPTURE(Copy, 4 bytes, 4);
BENCHMARK_CAPTURE(Copy, 3 bytes, 3);

// White, which modulation leaves out of the picture.
static void SetTexel() {
    const GLubyte texel[4] = {255, 255, 255, 255};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texel);
    // The default filter chooses among mipmap levels; this one takes a single texel of the only
    // image.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
}

static void Read(benchmark::State& state, GLenum format, const char* against) {
    const GlWindow window;
    // Room for 4 bytes a pixel serves both formats. A row of RGB has 512 * 3 = 1536 bytes, a
    // multiple of the default alignment of 4, so no padding comes between rows.
    std::vector<char> pixels(size_t(Size) * Size * 4);
    for (auto _ : Measure(state, against)) {
        glReadPixels(0, 0, Size, Size, format, GL_UNSIGNED_BYTE, pixels.data());
    }
}
BENCHMARK_CAPTURE(Read, BGRA, GL_BGRA, "Copy/4 bytes");
BENCHMARK_CAPTURE(Read, RGB, GL_RGB, "Copy/3 bytes");

static void Draw(benchmark::State& state, GLenum format, const char* against) {
    const GlWindow window;
    const std::vector<char> pixels(size_t(Size) * Size * 4, 100);
    // With identity matrices this is the lower left corner of the viewport, which still counts as
    // inside the clip volume, so the position is valid.
    glRasterPos2f(-1, -1);
    for (auto _ : Measure(state, against)) {
        glDrawPixels(Size, Size, format, GL_UNSIGNED_BYTE, pixels.data());
    }
}
BENCHMARK_CAPTURE(Draw, BGRA, GL_BGRA, "Copy/4 bytes");
BENCHMARK_CAPTURE(Draw, RGB, GL_RGB, "Copy/3 bytes");

// Each pixel, with what programs leave on.
static void DrawWith(benchmark::State& state, GLenum on, bool copies, const char* against = "DrawWith/Nothing") {
    const GlWindow window;
    const std::vector<GLubyte> pixels(size_t(Size) * Size * 4, 100);
    SetTexel();
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    // Every iteration draws at the same depth. The default GL_LESS would reject the pixels as soon
    // as an earlier iteration had stored that depth.
    glDepthFunc(GL_LEQUAL);
    glEnable(on);
    // Copies land slightly above their source: 0.01 of the 2 units of height is 2.56 pixels in a
    // viewport of 512.
    glRasterPos2f(-1, copies ? -0.99f : -1);
    for (auto _ : Measure(state, against, Size * Size)) {
        if (copies) {
            glCopyPixels(0, 0, Size, Size, GL_COLOR);
        } else {
            glDrawPixels(Size, Size, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        }
    }
}
// GL_DITHER is on from the start in GL, so enabling it changes nothing, and this case can be the
// yardstick of the others.
BENCHMARK_CAPTURE(DrawWith, Nothing, GL_DITHER, false, "");
BENCHMARK_CAPTURE(DrawWith, AlphaTest, GL_ALPHA_TEST, false);
BENCHMARK_CAPTURE(DrawWith, StencilTest, GL_STENCIL_TEST, false);
BENCHMARK_CAPTURE(DrawWith, DepthTest, GL_DEPTH_TEST, false);
BENCHMARK_CAPTURE(DrawWith, Blending, GL_BLEND, false);
BENCHMARK_CAPTURE(DrawWith, Fog, GL_FOG, false);
BENCHMARK_CAPTURE(DrawWith, Texture, GL_TEXTURE_2D, false);
BENCHMARK_CAPTURE(DrawWith, DepthTestOfCopies, GL_DEPTH_TEST, true);
BENCHMARK_CAPTURE(DrawWith, BlendingOfCopies, GL_BLEND, true);

// Images of depths and stencils.
static void DrawNumbers(benchmark::State& state, GLenum format, GLboolean colors) {
    const GlWindow window;
    const std::vector<GLfloat> numbers(size_t(Size) * Size, 0.5f);
    // Depths are written only while the depth test is on, and GL_ALWAYS lets each of them pass. An
    // image of depths also draws the raster position's color, unless the color mask below keeps it
    // out.
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_ALWAYS);
    glColorMask(colors, colors, colors, colors);
    glRasterPos2f(-1, -1);
    glDrawPixels(1, 1, format, GL_FLOAT, numbers.data());  // the first stencil costs more
    for (auto _ : Measure(state, "DrawWith/Nothing", Size * Size)) {
        glDrawPixels(Size, Size, format, GL_FLOAT, numbers.data());
    }
}
BENCHMARK_CAPTURE(DrawNumbers, Depths, GL_DEPTH_COMPONENT, GL_TRUE);
BENCHMARK_CAPTURE(DrawNumbers, Depths alone, GL_DEPTH_COMPONENT, GL_FALSE);
BENCHMARK_CAPTURE(DrawNumbers, Stencils, GL_STENCIL_INDEX, GL_TRUE);

static void CopyUpwards(benchmark::State& state) {
    const GlWindow window;
    // The target overlaps the source from a little higher up: copying from the lowest row on would
    // overwrite rows that are still to be read.
    glRasterPos2f(-1, -0.99f);
    for (auto _ : Measure(state, "Copy/4 bytes")) {
        glCopyPixels(0, 0, Size, Size, GL_COLOR);
    }
}
BENCHMARK(CopyUpwards);

// Images whose texels have other components, or fewer bits.
static void Load(benchmark::State& state, GLenum texels, GLenum format, GLenum type) {
    const GlWindow window;
    // Sized for the widest type, 4 bytes a texel; the 16-bit types read the first half of it.
    const std::vector<char> pixels(size_t(Size) * Size * 4, 100);
    for (auto _ : Measure(state, "Copy/4 bytes")) {
        glTexImage2D(GL_TEXTURE_2D, 0, GLint(texels), Size, Size, 0, format, type, pixels.data());
    }
}
BENCHMARK_CAPTURE(Load, RGB5 from 565, GL_RGB5, GL_RGB, GL_UNSIGNED_SHORT_5_6_5);
BENCHMARK_CAPTURE(Load, RGBA4 from 4444, GL_RGBA4, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4);
BENCHMARK_CAPTURE(Load, RGBA8 from BGRA words, GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV);

// Reflections, and shadow maps.
static void CopyToTexture(benchmark::State& state, GLenum texels, int depthBits) {
    const GlWindow window(depthBits);
    for (auto _ : Measure(state, "Copy/4 bytes")) {
        // 512 x 256 texels, half as many as the pixels of the copy beside it.
        glCopyTexImage2D(GL_TEXTURE_2D, 0, texels, 0, 0, Size, Size / 2, 0);
    }
}
BENCHMARK_CAPTURE(CopyToTexture, RGB, GL_RGB, 24);
BENCHMARK_CAPTURE(CopyToTexture, Depth16 of 16 bits, GL_DEPTH_COMPONENT16, 16);
BENCHMARK_CAPTURE(CopyToTexture, Depth16 of 24 bits, GL_DEPTH_COMPONENT16, 24);
BENCHMARK_CAPTURE(CopyToTexture, Depth24 of 24 bits, GL_DEPTH_COMPONENT24, 24);
BENCHMARK_CAPTURE(CopyToTexture, Depth32 of 24 bits, GL_DEPTH_COMPONENT32, 24);

constexpr int Letters = 64;

// A letter of 8 x 13 from a list, as fonts have them. Programs leave on what they draw the rest with.
static void LettersFromLists(benchmark::State& state, GLenum on, const char* against) {
    const GlWindow window;
    SetTexel();
    glEnable(on);
    const GLubyte bits[13] = {0, 0, 0xC3, 0xC3, 0xC3, 0xC3, 0xFF, 0xC3, 0xC3, 0xC3, 0x66, 0x3C, 0x18};
    // A row of the bitmap is one byte. With the default alignment of 4 GL would look for the next
    // row 4 bytes on and read past the array. It has to be set before the list is compiled, as the
    // bits are unpacked then.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glNewList(1, GL_COMPILE);
    // The origin of 2 puts the two lowest rows below the raster position, and the advance of 10
    // moves it on for the next letter.
    glBitmap(8, 13, 0, 2, 10, 0, bits);
    glEndList();
    const std::vector<GLubyte> text(Letters, 1);
    for (auto _ : Measure(state, against, Letters)) {
        // The letters move the raster position by 64 * 10 = 640 pixels, so each iteration has to
        // set it anew.
        glRasterPos2f(-1, 0);
        glCallLists(Letters, GL_UNSIGNED_BYTE, text.data());
    }
}
BENCHMARK_CAPTURE(LettersFromLists, Plain, GL_DITHER, "");
BENCHMARK_CAPTURE(LettersFromLists, Fog, GL_FOG, "LettersFromLists/Plain");
BENCHMARK_CAPTURE(LettersFromLists, Texture, GL_TEXTURE_2D, "LettersFromLists/Plain");

BENCHMARK_MAIN();
