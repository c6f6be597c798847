// Images of 256 x 256 texels on their way into the driver and on to the chip, beside a copy of their bytes.
#include <emmintrin.h>

#include <cstring>
#include <utility>
#include <vector>

#include "gl_window.h"
#include "measure.h"

#include <GL/glext.h>

// Times loading, changing, copying and binding of textures, then the filling of pixels from them.
// In the first part a memcpy of the same bytes is the yardstick, and a tiny triangle after a load
// tells storing an image apart from using it. In the second part a hand-written loop over texels
// stands beside a quad over the whole viewport, once for each filter and kind of texture. One
// constant image is the source of all texels.
constexpr int Side = 256;
// 256 * 256 * 4 = 262,144 bytes. The smaller images below read only its beginning; the largest,
// 130 x 130 with its border, takes 67,600.
static const std::vector<char> Image(Side* Side * 4, 0x35);

static void Memcpy(benchmark::State& state) {
    std::vector<char> copy(Image.size());
    for (auto _ : Measure(state)) {
        memcpy(copy.data(), Image.data(), copy.size());
        // Makes the compiler take the copy for read, so that it can't leave it out.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(Memcpy);

static void Draw() {
    // All three corners are one point, so the triangle has no area and fills no pixel: what is
    // left is the cost of setting up a primitive.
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
    // glTexSubImage2D changes an image that exists already; without this it would only raise an
    // error.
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
        // Takes the square from the lower left corner of the window into the whole texture, which
        // SetImage has to define first.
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
    // Binding an unused name creates the texture, so glGenTextures isn't needed. Each is drawn
    // once here, to keep first use out of the loop.
    for (GLuint name : {1, 2}) {
        glBindTexture(GL_TEXTURE_2D, name);
        SetImage();
        Draw();
    }
    GLuint name = 1;
    for (auto _ : Measure(state, "DrawAgain")) {
        glBindTexture(GL_TEXTURE_2D, name);
        Draw();
        // Turns 1 into 2 and 2 into 1, so that each bind changes the texture. DrawAgain has the
        // same loop without the bind; the difference is the price of binding.
        name = 3 - name;
    }
}
BENCHMARK(BindTexture);

// ---- Pixels by the processor ---------------------------------------------------------------------------------------

constexpr int TextureSide = 128, Width = 640, Height = 480;

// The plainest loop that takes texels in perspective.
static void Loop(benchmark::State& state, bool linear) {
    // 640 * 480 * 4 = 1,228,800 bytes, kept off the stack.
    static uint32_t pixels[Height][Width];
    const auto* texels = reinterpret_cast<const uint32_t*>(Image.data());
    auto texel = [=](int column, int row) {
        // The mask repeats the texture: column 128 becomes 0, and -1 becomes 127. This works only
        // while TextureSide is a power of two.
        return texels[(row & (TextureSide - 1)) * TextureSide + (column & (TextureSide - 1))];
    };
    auto words = [=](int column, int row) {
        // Widens the four bytes of a texel to 16 bits each, which leaves room for the products in
        // mix.
        return _mm_unpacklo_epi8(_mm_cvtsi32_si128(int(texel(column, row))), _mm_setzero_si128());
    };
    auto mix = [](__m128i first, __m128i second, int part) {
        // The weights add up to 256, so a sum is at most 255 * 256 = 65,280 and fits into 16 bits
        // without sign; hence the logical shift below. Mixing 100 and 200 with part 64 gives (100
        // * 192 + 200 * 64) / 256 = 125.
        const __m128i sum = _mm_add_epi16(_mm_mullo_epi16(first, _mm_set1_epi16(short(256 - part))),
                                          _mm_mullo_epi16(second, _mm_set1_epi16(short(part))));
        return _mm_srli_epi16(sum, 8);
    };
    for (auto _ : Measure(state, "", Width * Height)) {
        for (int y = 0; y < Height; ++y) {
            float s = float(y) * 0.1f, t = float(y) * 0.2f, q = 1;
            for (uint32_t& pixel : pixels[y]) {
                const float w = 256 / q;
                const int u = int(s * w), v = int(t * w), column = u >> 8, row = v >> 8;
                if (linear) {
                    const __m128i upper = mix(words(column, row), words(column + 1, row), u & 255);
                    const __m128i lower = mix(words(column, row + 1), words(column + 1, row + 1), u & 255);
                    const __m128i mixed = mix(upper, lower, v & 255);
                    pixel = uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(mixed, mixed)));
                } else {
                    pixel = texel(column, row);
                }
                s += 0.11f;
                t += 0.07f;
                q += 0.001f;
            }
        }
        benchmark::ClobberMemory();
    }
}
BENCHMARK_CAPTURE(Loop, Nearest, false);
BENCHMARK_CAPTURE(Loop, Linear, true);

static void SetImages(GLenum target, int border) {
    // The system's library exports only the functions of GL 1.1, so this one is asked for at run
    // time, which needs a current context.
    const auto setVolume = reinterpret_cast<PFNGLTEXIMAGE3DPROC>(wglGetProcAddress("glTexImage3D"));
    // Sides from 128 down to 1 are 8 levels, the full set that a mipmap filter needs. A border
    // adds a texel on each side: 130, 66 and so on to 3.
    for (int level = 0, side = TextureSide; side > 0; ++level, side /= 2) {
        const int size = side + 2 * border;
        if (target == GL_TEXTURE_3D) {
            setVolume(target, level, GL_RGBA8, size, size, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, Image.data());
        }
        for (GLenum face = 0; face < 6 && target == GL_TEXTURE_CUBE_MAP; ++face) {
            glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, level, GL_RGBA8, size, size, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, Image.data());
        }
        if (target == GL_TEXTURE_2D) {
            glTexImage2D(target, level, GL_RGBA8, size, size, border, GL_RGBA, GL_UNSIGNED_BYTE, Image.data());
        }
    }
}

static void DrawPixel(benchmark::State& state, GLenum target, GLint filter, int border = 0) {
    Sim::Fail("IDirectDraw7::CreateSurface", 2, -1, long(0x80004001));  // the back buffer lies in system memory
    {
        // The block ends the window's life before StopFailing, so the failure lasts as long as the
        // window, and the next benchmark starts without it.
        const GlWindow window;
        // Magnification knows only GL_NEAREST and GL_LINEAR, so a mipmap filter becomes GL_LINEAR
        // here.
        const GLint larger = filter == GL_NEAREST ? GL_NEAREST : GL_LINEAR;
        glEnable(target);
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, filter);
        glTexParameteri(target, GL_TEXTURE_MAG_FILTER, larger);
        SetImages(target, border);
        for (auto _ : Measure(state, larger == GL_NEAREST ? "Loop/Nearest" : "Loop/Linear", Width * Height)) {
            glBegin(GL_QUADS);
            // Corners from 0 to 1 become -1 to 1, the whole viewport. The flat texture repeats 8
            // times: 8 * 128 = 1024 texels over 640 pixels, so it is the minifying filter that
            // works.
            for (auto [x, y] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}}) {
                glTexCoord2i(x * 8, y * 8);
                glVertex2i(x * 2 - 1, y * 2 - 1);
            }
            glEnd();
        }
    }
    Sim::StopFailing("IDirectDraw7::CreateSurface");
}
BENCHMARK_CAPTURE(DrawPixel, Nearest, GL_TEXTURE_2D, GL_NEAREST);
BENCHMARK_CAPTURE(DrawPixel, Linear, GL_TEXTURE_2D, GL_LINEAR);
BENCHMARK_CAPTURE(DrawPixel, Trilinear, GL_TEXTURE_2D, GL_LINEAR_MIPMAP_LINEAR);
BENCHMARK_CAPTURE(DrawPixel, LinearWithBorder, GL_TEXTURE_2D, GL_LINEAR, 1);
BENCHMARK_CAPTURE(DrawPixel, LinearOfCube, GL_TEXTURE_CUBE_MAP, GL_LINEAR);
BENCHMARK_CAPTURE(DrawPixel, LinearOfVolume, GL_TEXTURE_3D, GL_LINEAR);

BENCHMARK_MAIN();
