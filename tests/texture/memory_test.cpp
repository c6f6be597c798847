// Textures in the memory that the chip reads, as the surfaces there tell.
#include <algorithm>
#include <functional>
#include <optional>
#include <random>
#include <thread>
#include <vector>

#include "support/chips.h"
#include "support/second_thread.h"

#include <GL/glext.h>
#include <ddraw.h>

namespace {

using Sim::SurfaceInfo;

// The surfaces of textures, the oldest first; not the one where texels wait for the engine.
std::vector<SurfaceInfo> TextureSurfaces() {
    std::vector<SurfaceInfo> surfaces = Sim::Surfaces();
    std::erase_if(surfaces, [](const SurfaceInfo& surface) {
        return surface.kind != SurfaceInfo::Texture || (surface.width == 1024 && surface.height == 256);
    });
    return surfaces;
}

class TextureMemory : public ChipTest {
protected:
    TextureMemory() { Prepare(); }

    static void Prepare() {
        glDisable(GL_DITHER);
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        glEnable(GL_TEXTURE_2D);
    }
    // An image whose texels all differ: 0x00RRGGBB of the texel (x, y).
    static uint32_t Texel(int x, int y, int seed = 0) { return uint32_t(seed << 16 | (y & 0xFF) << 8 | (x & 0xFF)); }
    static std::vector<uint32_t> Image(int width, int height, int seed = 0) {
        std::vector<uint32_t> texels;
        for (int i = 0; i < width * height; ++i) {
            texels.push_back(Texel(i % width, i / width, seed) | 0xFF000000);
        }
        return texels;
    }
    static void SetImage(int width, int height, int level = 0, int seed = 0) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, width, height, 0, GL_BGRA, GL_UNSIGNED_BYTE,
                     Image(width, height, seed).data());
    }
    static Picture Draw() {
        glClear(GL_COLOR_BUFFER_BIT);
        glBegin(GL_QUADS);
        for (const auto& at : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
            glTexCoord2i(at.first, at.second);
            glVertex2i(at.first * 2 - 1, at.second * 2 - 1);
        }
        glEnd();
        return DrawnPicture();
    }
    // Whether the newest texture surface holds an image.
    static void ExpectImage(const std::vector<uint32_t>& texels) {
        ASSERT_FALSE(TextureSurfaces().empty());
        const SurfaceInfo surface = TextureSurfaces().back();
        ASSERT_EQ(size_t(surface.width * surface.height), texels.size());
        for (int i = 0; i < int(texels.size()); ++i) {
            ASSERT_EQ(Sim::SurfacePixel(surface, i % surface.width, i / surface.width), texels[size_t(i)]) << i;
        }
    }

    TestWindow window{{.client = {0, 0, 64, 64}}};
};
FOR_EACH_CHIP(TextureMemory);

TEST_P(TextureMemory, HoldsTheLevelsThatFitTogether) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    for (int level = 0; level < 4; ++level) {
        SetImage(64 >> level, 16 >> level, level, level);
    }
    Draw();
    std::vector<SurfaceInfo> surfaces = TextureSurfaces();
    ASSERT_EQ(surfaces.size(), 4u);
    for (int level = 0; level < 4; ++level) {
        const SurfaceInfo& surface = surfaces[size_t(level)];
        EXPECT_EQ(surface.width, 64 >> level);
        EXPECT_EQ(surface.height, 16 >> level);
        EXPECT_EQ(Sim::SurfacePixel(surface, 5, 1), 0xFF000000 | Texel(5, 1, level));
    }
    SetImage(8, 2, 2);  // which is half the width that it should have
    Draw();
    EXPECT_EQ(TextureSurfaces().size(), 2u);
    SetImage(1024, 1024, 1);
    Draw();
    EXPECT_EQ(TextureSurfaces().size(), 1u);
    SetImage(32, 8, 1);
    Draw();
    EXPECT_EQ(TextureSurfaces().size(), 2u);
}

// Programs load the smaller levels first, and draw with those until the larger ones come.
TEST_P(TextureMemory, BeginsWithTheBaseLevel) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    const auto expectBase = [](int level, size_t surfaces) {
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, level);
        for (GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {  // by the chip, by the processor
            glDrawBuffer(buffer);
            EXPECT_EQ(Draw().At(32, 32) >> 16, uint32_t(level));
        }
        glDrawBuffer(GL_BACK);
        EXPECT_EQ(TextureSurfaces().size(), surfaces) << level;
    };
    for (int level = 6; level >= 0; --level) {
        SetImage(64 >> level, 64 >> level, level, level);
        expectBase(level, size_t(7 - level));
    }
    expectBase(3, 7);
    SetImage(8, 8, 2, 2);  // which no longer belongs to the others
    expectBase(3, 4);
    expectBase(2, 1);
    expectBase(0, 2);
}

// The texture has lost its image, which no primitive may use any longer.
TEST_P(TextureMemory, TexturesNothingWithoutMemoryForAnImage) {
    const std::function<void()> calls[] = {
        [] { SetImage(32, 32); },
        [] { glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, 0, 0, 32, 32, 0); },
    };
    for (GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {  // by the chip, by the processor
        glDrawBuffer(buffer);
        for (const auto& call : calls) {
            SetImage(64, 64);
            EXPECT_EQ(Draw().At(32, 32), Texel(32, 32));
            Sim::Fail("GlobalAlloc", 0, 100);
            call();
            Sim::StopFailing("GlobalAlloc");
            EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
            EXPECT_EQ(Draw().At(32, 32), 0xFFFFFFu);
        }
    }
}

// And they look the same by the processor, which takes them from elsewhere.
TEST_P(TextureMemory, HoldsTexelsAsTheChipReadsThem) {
    const uint32_t entry = 0x40302010;
    std::vector<uint32_t> palette(16);
    palette[5] = entry;
    ExtensionProc<PFNGLCOLORTABLEEXTPROC>("glColorTableEXT")(GL_TEXTURE_2D, GL_RGBA, 16, GL_RGBA, GL_UNSIGNED_BYTE,
                                                             palette.data());
    const struct {
        GLint layout;
        GLenum format, type;
        uint32_t texel, stored;
    } rows[] = {
        {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, entry, 0x40102030},
        {GL_RGB8, GL_RGBA, GL_UNSIGNED_BYTE, entry, 0xFF102030},
        {GL_LUMINANCE8, GL_LUMINANCE, GL_UNSIGNED_BYTE, 0x80, 0xFF808080},
        {GL_LUMINANCE8_ALPHA8, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, 0x4080, 0x40808080},
        {GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, 0x1234, 0x34121212},
        {GL_COLOR_INDEX8_EXT, GL_COLOR_INDEX, GL_UNSIGNED_BYTE, 5, 0x40102030},
        {GL_RGB, GL_RGB, GL_UNSIGNED_BYTE, 0xFF, 0x7C00},
    };
    for (const auto& row : rows) {
        glTexImage2D(GL_TEXTURE_2D, 0, row.layout, 1, 1, 0, row.format, row.type, &row.texel);
        const uint32_t pixel = Draw().At(32, 32);
        const SurfaceInfo surface = TextureSurfaces().back();
        EXPECT_EQ(Sim::SurfacePixel(surface, 0, 0) & (surface.bytesPerPixel == 2 ? 0x7FFF : ~0u), row.stored);
        glDrawBuffer(GL_FRONT_AND_BACK);
        EXPECT_LE(Distance(pixel, Draw().At(32, 32)), 1) << std::hex << row.layout;
        glDrawBuffer(GL_BACK);
    }
}

TEST_P(TextureMemory, HoldsCubesAndSolids) {
    const auto image3D = ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3DEXT");
    glTexParameteri(GL_TEXTURE_3D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_3D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_3D);
    image3D(GL_TEXTURE_3D, 0, GL_RGBA8, 16, 16, 4, 0, GL_BGRA, GL_UNSIGNED_BYTE, Image(16, 64).data());
    EXPECT_EQ(Draw().At(32, 32), Texel(8, 8));
    if (!Newer()) {
        return;  // the processor draws these
    }
    ASSERT_EQ(TextureSurfaces().size(), 1u);
    EXPECT_EQ(TextureSurfaces()[0].width, 256);  // a slice for each row
    ExpectImage(Image(16, 64));
    image3D(GL_TEXTURE_3D, 0, GL_RGBA8, 2, 1, 2, 0, GL_BGRA, GL_UNSIGNED_BYTE, Image(2, 2).data());
    Draw();
    ExpectImage(Image(2, 2));
    glDisable(GL_TEXTURE_3D);

    for (int face = 0; face < 6; ++face) {
        glTexImage2D(GLenum(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face), 0, GL_RGBA8, 8, 8, 0, GL_BGRA, GL_UNSIGNED_BYTE,
                     Image(8, 8, face).data());
    }
    glEnable(GL_TEXTURE_CUBE_MAP);
    const size_t before = TextureSurfaces().size();
    Draw();
    const std::vector<SurfaceInfo> surfaces = TextureSurfaces();
    ASSERT_EQ(surfaces.size(), before + 6);
    for (int face = 0; face < 6; ++face) {
        EXPECT_EQ(Sim::SurfacePixel(surfaces[before + size_t(face)], 3, 2), 0xFF000000 | Texel(3, 2, face));
    }
    glTexImage2D(GL_TEXTURE_CUBE_MAP_NEGATIVE_Y, 0, GL_RGBA8, 512, 512, 0, GL_BGRA, GL_UNSIGNED_BYTE,
                 Image(512, 512).data());
    Draw();  // without it: the faces don't fit together
    glDisable(GL_TEXTURE_CUBE_MAP);
    SetImage(4, 4);
    Draw();
    EXPECT_EQ(TextureSurfaces().size(), before + 1);
}

// A texture on each name from 1 on, drawn in this order.
void DrawTextures(int first, int count, const std::function<void(int name)>& draw) {
    for (int name = first; name < first + count; ++name) {
        glBindTexture(GL_TEXTURE_2D, GLuint(name));
        draw(name);
    }
}

TEST_P(TextureMemory, MakesRoomForTheNext) {
    const auto load = [](int name) {
        Prepare();
        SetImage(16, 16, 0, name);
        EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, name));
    };
    const auto drawAgain = [](int name) { EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, name)) << name; };
    const char* const create = "IDirectDraw::CreateSurface";
    DrawTextures(1, 6, load);
    EXPECT_EQ(TextureSurfaces().size(), 6u);
    Sim::Fail(create, 0, 1, DDERR_OUTOFVIDEOMEMORY);
    DrawTextures(7, 1, load);
    std::vector<SurfaceInfo> surfaces = TextureSurfaces();  // without the five that came first
    ASSERT_EQ(surfaces.size(), 2u);
    EXPECT_EQ(Sim::SurfacePixel(surfaces[0], 0, 0), 0xFF000000 | Texel(0, 0, 6));
    DrawTextures(1, 7, drawAgain);

    // The processor draws what finds no place.
    Sim::Fail(create, 0, -1, DDERR_OUTOFVIDEOMEMORY);
    DrawTextures(8, 1, load);
    EXPECT_TRUE(TextureSurfaces().empty());
    DrawTextures(1, 8, drawAgain);
    Sim::StopFailing(create);
    DrawTextures(1, 8, drawAgain);
    EXPECT_EQ(TextureSurfaces().size(), 8u);

    const GLuint names[] = {1, 2, 3, 4, 5, 6, 7, 8};
    glDeleteTextures(8, names);
    DrawTextures(9, 1, load);
    EXPECT_EQ(TextureSurfaces().size(), 1u);
}

// One that is too large for the card is found out once; the others stay.
TEST_P(TextureMemory, KeepsTheOthersWhenOneIsTooLarge) {
    DrawTextures(1, 3, [](int name) {
        Prepare();
        SetImage(16, 16, 0, name);
        Draw();
    });
    const char* const create = "IDirectDraw::CreateSurface";
    const auto drawTooLarge = [&](int) {
        Sim::Fail(create, 0, -1, DDERR_OUTOFVIDEOMEMORY);
        EXPECT_EQ(Draw().At(32, 32), Texel(16, 16, 4));
        Sim::StopFailing(create);
    };
    const auto draw = [](int name) { EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, name)); };
    glBindTexture(GL_TEXTURE_2D, 4);
    Prepare();
    SetImage(32, 32, 0, 4);
    DrawTextures(4, 1, drawTooLarge);
    EXPECT_TRUE(TextureSurfaces().empty());
    for (int frame = 0; frame < 3; ++frame) {
        DrawTextures(1, 3, draw);
        DrawTextures(4, 1, drawTooLarge);
        EXPECT_EQ(TextureSurfaces().size(), 3u);
    }
    SetImage(16, 16, 0, 4);  // smaller now: it fits where the others were
    Sim::Fail(create, 0, 1, DDERR_OUTOFVIDEOMEMORY);
    Draw();
    EXPECT_EQ(TextureSurfaces().size(), 1u);
}

// Whatever fails on the way into texture memory, the picture is there, and nothing else stays.
TEST_P(TextureMemory, CanDoWithout) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    for (const char* function : {"IDirectDraw::CreateSurface", "IDirectDrawSurface::Lock", "IDirectDrawSurface::Unlock",
                                 "IDirectDrawSurface::GetAttachedSurface"}) {
        SetImage(4, 4);  // so that it has to find a place again
        for (int level = 0; level < 5; ++level) {
            SetImage(16 >> level, 16 >> level, level, 1);
        }
        Sim::Fail(function, 0, -1);
        EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, 1)) << function;
        EXPECT_TRUE(TextureSurfaces().empty()) << function;
        Sim::StopFailing(function);
        SetImage(16, 16, 0, 2);
        EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, 2)) << function;
        EXPECT_EQ(TextureSurfaces().size(), 5u) << function;
    }
}

TEST_P(TextureMemory, WaitsForAChangingDisplayMode) {
    Sim::Fail("IDirectDraw::CreateSurface", 0, 5, DDERR_UNSUPPORTEDMODE);
    SetImage(16, 16);
    Draw();
    ExpectImage(Image(16, 16));
    Sim::Fail("IDirectDraw::CreateSurface", 0, -1, DDERR_UNSUPPORTEDMODE);  // but not for ever
    SetImage(32, 32, 0, 1);
    EXPECT_EQ(Draw().At(32, 32), Texel(16, 16, 1));
    EXPECT_TRUE(TextureSurfaces().empty());
    Sim::StopFailing("IDirectDraw::CreateSurface");
}

TEST_P(TextureMemory, IsFilledAgainAfterALoss) {
    SetImage(16, 16);
    Draw();
    Sim::SetScreenOwnedByOther(true);
    EXPECT_TRUE(TextureSurfaces()[0].lost);
    Sim::SetScreenOwnedByOther(false);
    SwapBuffers(window.dc);  // finds the window's own buffers lost
    Draw();
    ASSERT_EQ(TextureSurfaces().size(), 1u);
    EXPECT_FALSE(TextureSurfaces()[0].lost);
    ExpectImage(Image(16, 16));

    Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Xrgb8888);
    SwapBuffers(window.dc);
    Draw();
    EXPECT_FALSE(TextureSurfaces()[0].lost);
    ExpectImage(Image(16, 16));

    SetWindowPos(window.window, nullptr, 0, 0, 128, 128, SWP_NOZORDER);
    EXPECT_EQ(Draw().At(32, 32), Texel(8, 8));
    ExpectImage(Image(16, 16));
}

// A part that changes lies in texture memory as if the whole had been given anew.
TEST_P(TextureMemory, FollowsEachChange) {
    const struct {
        GLint format;
        int size;
        RECT part;
    } cases[] = {
        {GL_RGBA8, 64, {0, 0, 64, 64}},     {GL_RGBA8, 64, {3, 5, 4, 6}},      {GL_LUMINANCE8, 64, {52, 7, 64, 8}},
        {GL_LUMINANCE8, 8, {0, 0, 8, 8}},   {GL_RGB8, 64, {1, 1, 14, 60}},     {GL_RGB5, 64, {9, 0, 30, 64}},
        {GL_RGBA4, 256, {17, 9, 200, 250}}, {GL_RGBA8, 512, {0, 0, 512, 512}},
    };
    for (const auto& c : cases) {
        const auto contents = [] {
            std::vector<uint32_t> texels;
            const SurfaceInfo surface = TextureSurfaces().back();
            for (int i = 0; i < surface.width * surface.height; ++i) {
                texels.push_back(Sim::SurfacePixel(surface, i % surface.width, i / surface.width));
            }
            return texels;
        };
        std::vector<uint32_t> texels = Image(c.size, c.size, 0xC3);
        const auto load = [&] {
            glTexImage2D(GL_TEXTURE_2D, 0, c.format, c.size, c.size, 0, GL_BGRA, GL_UNSIGNED_BYTE, texels.data());
            Draw();
        };
        load();
        const int surfaces = Sim::CallCount("IDirectDraw::CreateSurface");
        for (int y = c.part.top; y < c.part.bottom; ++y) {
            for (int x = c.part.left; x < c.part.right; ++x) {
                texels[size_t(y * c.size + x)] ^= 0xFF9A5B;
            }
        }
        glPixelStorei(GL_UNPACK_ROW_LENGTH, c.size);
        glTexSubImage2D(GL_TEXTURE_2D, 0, c.part.left, c.part.top, c.part.right - c.part.left,
                        c.part.bottom - c.part.top, GL_BGRA, GL_UNSIGNED_BYTE,
                        texels.data() + c.part.top * c.size + c.part.left);
        glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
        glFinish();
        const std::vector<uint32_t> updated = contents();
        EXPECT_LE(Sim::CallCount("IDirectDraw::CreateSurface"), surfaces + 1);  // where texels wait
        load();
        EXPECT_EQ(updated, contents()) << std::hex << c.format;
    }
}

TEST_P(TextureMemory, FollowsCopiesFromTheWindow) {
    SetImage(256, 256);
    const Picture picture = Draw();
    const int surfaces = Sim::CallCount("IDirectDraw::CreateSurface");
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, 100, 50, 8, 16, 20, 10);
    glFinish();
    EXPECT_LE(Sim::CallCount("IDirectDraw::CreateSurface"), surfaces + 1);  // where texels wait
    std::vector<uint32_t> texels = Image(256, 256);
    for (int i = 0; i < 200; ++i) {
        texels[size_t((50 + i / 20) * 256 + 100 + i % 20)] = 0xFF000000 | picture.At(8 + i % 20, 16 + i / 20);
    }
    ExpectImage(texels);
}

// Many programs give the whole image anew for each frame.
TEST_P(TextureMemory, KeepsThePlaceOfAnImageThatComesAgain) {
    SetImage(64, 64);
    Draw();
    const int surfaces = Sim::CallCount("IDirectDraw::CreateSurface");
    SetImage(64, 64, 0, 1);
    EXPECT_EQ(Draw().At(32, 32), Texel(32, 32, 1));
    ExpectImage(Image(64, 64, 1));
    glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 0, 0, 64, 64, 0);
    EXPECT_EQ(Draw().At(32, 32), Texel(32, 32, 1));
    EXPECT_LE(Sim::CallCount("IDirectDraw::CreateSurface"), surfaces + 1);  // where texels wait
    SetImage(32, 32, 0, 2);
    EXPECT_EQ(Draw().At(32, 32), Texel(16, 16, 2));
    ExpectImage(Image(32, 32, 2));
}

TEST_P(TextureMemory, TakesChangesFromTheEngine) {
    SetImage(64, 64);
    Draw();
    const auto blit = [](int x, int width, int height, const char* texels, GLenum format) {
        Sim::ClearStream();
        glTexSubImage2D(GL_TEXTURE_2D, 0, x, 0, width, height, format, GL_UNSIGNED_BYTE, texels);
        glFinish();
        std::vector<uint32_t> words = Sim::Stream();
        words.erase(words.begin(), std::find(words.begin(), words.end(), 0x968A0001));
        words.resize(12);
        return words;
    };
    const std::vector<char> texels(64 * 64 * 4);
    std::vector<uint32_t> words = blit(0, 64, 64, texels.data(), GL_RGBA);
    EXPECT_EQ(words[1], 0x62100008u);
    EXPECT_EQ(words[5], 0u);
    EXPECT_EQ(words[8], 64u << 16 | 64);
    EXPECT_EQ(words[9], Newer() ? 0x0002CC10u : 0x0002CC20u);

    glTexImage2D(GL_TEXTURE_2D, 0, GL_LUMINANCE8, 64, 64, 0, GL_LUMINANCE, GL_UNSIGNED_BYTE, texels.data());
    Draw();
    words = blit(52, 12, 1, texels.data(), GL_LUMINANCE);
    EXPECT_EQ(words[5], (Newer() ? 48u : 52u) << 16);
    EXPECT_EQ(words[8], 1u << 16 | (Newer() ? 16 : 12));
    EXPECT_EQ(words[11], Newer() ? 0x62100010u : 0x168F0000u);
}

// The older chips take them from memory of 1 MB, from its start again when it is full.
TEST_P(TextureMemory, WaitsWhereChangesWaitInTurn) {
    if (Newer()) {
        return;
    }
    SetImage(64, 64);
    Draw();
    std::vector<uint32_t> sources;
    Sim::ClearStream();
    for (int i = 0; i < 65; ++i) {
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 64, 64, GL_BGRA, GL_UNSIGNED_BYTE, Image(64, 64, i).data());
    }
    EXPECT_EQ(Draw().At(32, 32), Texel(32, 32, 64));
    const std::vector<uint32_t> words = Sim::Stream();
    for (size_t i = 0; i + 3 < words.size(); ++i) {
        if (words[i] == 0x968A0001) {
            sources.push_back(words[i + 2] | words[i + 3] >> 16 << 22);
        }
    }
    ASSERT_EQ(sources.size(), 65u);
    for (uint32_t i = 0; i < 65; ++i) {
        EXPECT_EQ(sources[i], sources[0] + i % 64 * 0x4000);
    }
}

TEST_P(TextureMemory, GeneratesSmallerLevels) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, GL_TRUE);
    const auto expectLevels = [](int count, int seed) {
        Draw();
        const std::vector<SurfaceInfo> surfaces = TextureSurfaces();
        ASSERT_EQ(surfaces.size(), size_t(count));
        for (int level = 0; level < count; ++level) {
            const int x = surfaces[size_t(level)].width - 1;
            EXPECT_EQ(Sim::SurfacePixel(surfaces[size_t(level)], x, 0), 0xFF000000 | Texel(x << level, 0, seed));
        }
    };
    SetImage(32, 8, 0, 1);
    expectLevels(6, 1);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 32, 8, GL_BGRA, GL_UNSIGNED_BYTE, Image(32, 8, 2).data());
    expectLevels(6, 2);
    SetImage(4, 4, 0, 3);  // the levels of the former size go
    expectLevels(3, 3);
    SetImage(2, 2, 1, 3);  // one that the application gives stays
    Draw();
    EXPECT_EQ(Sim::SurfacePixel(TextureSurfaces()[1], 1, 0), 0xFF000000 | Texel(1, 0, 3));

    glBindTexture(GL_TEXTURE_2D, 1);  // switched on late
    SetImage(8, 8, 0, 4);
    glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, GL_TRUE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    Draw();
    EXPECT_EQ(TextureSurfaces().size(), 3u + 4u);

    const std::vector<uint32_t> red(64 * 64, 0xFF0000FF);  // in blocks
    glTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB_S3TC_DXT1_EXT, 64, 64, 0, GL_RGBA, GL_UNSIGNED_BYTE, red.data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST_MIPMAP_NEAREST);
    for (const float scale : {1.0f, 16.0f, 64.0f}) {
        glMatrixMode(GL_TEXTURE);
        glLoadIdentity();
        glScalef(scale, scale, 1);
        EXPECT_LE(Distance(Draw().At(32, 32), 0xFF0000), 8) << scale;
    }
    EXPECT_EQ(TextureSurfaces().size(), 3u + 7u);
    EXPECT_EQ(TextureSurfaces().back().width, 8);  // one block
}

// Surfaces that leave no room in memory.
struct OtherSurfaces {
    // `kind` 0: neither on the card nor in AGP memory.
    explicit OtherSurfaces(DWORD kind) {
        EXPECT_EQ(DirectDrawCreate(nullptr, &ddraw, nullptr), DD_OK);
        ddraw->SetCooperativeLevel(nullptr, DDSCL_NORMAL);
        for (DWORD height = 1024; height > 0; height /= 8) {
            DDSURFACEDESC form = {.dwSize = sizeof form, .dwFlags = 0x1007, .dwHeight = height, .dwWidth = 4096};
            form.ddpfPixelFormat = {.dwSize = sizeof(DDPIXELFORMAT), .dwFlags = DDPF_RGB, .dwRGBBitCount = 32};
            form.ddsCaps.dwCaps = DDSCAPS_TEXTURE | DDSCAPS_VIDEOMEMORY | kind;
            IDirectDrawSurface* surface;
            while (ddraw->CreateSurface(&form, &surface, nullptr) == DD_OK) {
                surfaces.push_back(surface);
            }
        }
    }
    ~OtherSurfaces() {
        for (IDirectDrawSurface* surface : surfaces) {
            surface->Release();
        }
        ddraw->Release();
    }
    // Leaves room for as many times 32 KB.
    void GiveUp(int count) {
        for (; count > 0; --count) {
            surfaces.back()->Release();
            surfaces.pop_back();
        }
    }
    IDirectDraw* ddraw = nullptr;
    std::vector<IDirectDrawSurface*> surfaces;
};

TEST_P(TextureMemory, FillsAgpMemoryNext) {
    const OtherSurfaces others(DDSCAPS_LOCALVIDMEM);
    SetImage(64, 64);
    EXPECT_EQ(Draw().At(32, 32), Texel(32, 32));
    EXPECT_TRUE(TextureSurfaces().back().caps & DDSCAPS_NONLOCALVIDMEM);
    ExpectImage(Image(64, 64));
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 64, 64, GL_BGRA, GL_UNSIGNED_BYTE, Image(64, 64, 1).data());
    EXPECT_EQ(Draw().At(32, 32), Texel(32, 32, 1));
    ExpectImage(Image(64, 64, 1));
    constexpr int GetAgpAddress = 18;
    Sim::SetEscapeAnswer(GetAgpAddress, 0);  // the chip can't find it there
    SetImage(32, 32, 0, 2);
    EXPECT_EQ(Draw().At(32, 32), Texel(16, 16, 2));
    EXPECT_NE(TextureSurfaces().back().width, 32);
    Sim::ClearEscapeAnswers();
}

// Where frames need a little more than there is room for, little is made anew; what they need no more goes.
TEST_P(TextureMemory, KeepsWhatFramesDrawWith) {
    OtherSurfaces others(0);
    others.GiveUp(1);  // eight textures
    DrawTextures(1, 30, [](int name) {
        Prepare();
        SetImage(32, 32, 0, name);
    });
    const auto draw = [](int name) { EXPECT_EQ(Draw().At(32, 32) >> 16, uint32_t(name)); };
    const auto creationsInAFrame = [&](int first, int count) {  // once there were some
        int before = 0;
        for (int frame = 0; frame < 5; ++frame) {
            before = Sim::CallCount("IDirectDraw::CreateSurface");
            DrawTextures(1, 1, draw);
            DrawTextures(first, count, draw);
            SwapBuffers(window.dc);
        }
        return Sim::CallCount("IDirectDraw::CreateSurface") - before;
    };
    EXPECT_EQ(creationsInAFrame(2, 7), 0);
    EXPECT_LE(creationsInAFrame(2, 9), 6);  // of three, each at the second try
    EXPECT_EQ(creationsInAFrame(20, 7), 0);

    DrawTextures(1, 3, [](int name) { SetImage(64, 64, 0, name); });  // of which two fit
    const int locks = Sim::CallCount("IDirectDrawSurface7::Lock");
    EXPECT_LE(creationsInAFrame(2, 2), 4);
    EXPECT_EQ(Sim::CallCount("IDirectDrawSurface7::Lock"), locks);  // by the processor, which draws none of them
}

// Which opens, and grows.
TEST_P(TextureMemory, GivesWayToAnotherWindow) {
    OtherSurfaces others(DDSCAPS_LOCALVIDMEM);
    others.GiveUp(4);  // eight textures
    DrawTextures(1, 10, [](int name) {
        Prepare();
        SetImage(64, 64, 0, name);
        EXPECT_EQ(Draw().At(32, 32), Texel(32, 32, name));
    });
    glRecti(-1, -1, 1, 1);  // waits for the swap
    {
        const TestWindow second({.client = {100, 0, 164, 64}, .className = "SecondWindow"});
        glClear(GL_COLOR_BUFFER_BIT);
        SwapBuffers(second.dc);
        EXPECT_EQ(second.ScreenPixel(32, 32), 0u);

        wglMakeCurrent(window.dc, window.context);
        DrawTextures(1, 10, [](int) { glRecti(-1, -1, 1, 1); });
        SetWindowPos(second.window, nullptr, 0, 0, 128, 64, SWP_NOMOVE | SWP_NOZORDER);
        wglMakeCurrent(second.dc, second.context);
        glClear(GL_COLOR_BUFFER_BIT);
        SwapBuffers(second.dc);
        EXPECT_EQ(second.ScreenPixel(96, 32), 0u);
    }
    wglMakeCurrent(window.dc, window.context);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(32, 32), Texel(0, 0, 10));
    EXPECT_EQ(Draw().At(32, 32), Texel(32, 32, 10));
}

// Whose window, also one with samples, opens and grows while this one keeps still with the textures that it draws with.
TEST_P(TextureMemory, GivesWayToAnotherThread) {
    OtherSurfaces others(DDSCAPS_LOCALVIDMEM);
    others.GiveUp(4);
    DrawTextures(1, 8, [](int name) {
        Prepare();
        SetImage(64, 64, 0, name);
    });
    const auto draw = [](int name) {
        Draw();
        EXPECT_EQ(ReadPixel(32, 32), 0xFF000000 | Texel(32, 32, name));
    };
    SecondThread thread;
    for (int format : {2, 3}) {
        std::optional<TestWindow> second;
        for (int width : {16, 128}) {
            DrawTextures(1, 8, draw);
            thread.Do([&] {
                if (second) {
                    SetWindowPos(second->window, nullptr, 0, 0, width, 64, SWP_NOMOVE | SWP_NOZORDER);
                } else {
                    second.emplace(
                        WindowOptions{.client = {100, 0, 116, 64}, .className = "SecondWindow", .pixelFormat = format});
                }
                glClear(GL_COLOR_BUFFER_BIT);
                SwapBuffers(second->dc);
            });
            EXPECT_EQ(second->ScreenPixel(width - 1, 32), 0u);
            EXPECT_EQ(Sim::FindSurface(Sim::SurfaceInfo::BackBuffer).width, width) << format;
        }
        DrawTextures(1, 8, draw);
        thread.Do([&] { second.reset(); });
    }
}

// Another thread's window takes the place of a texture that the processor is about to change.
TEST_P(TextureMemory, IsLeftBeforeAChange) {
    if (Newer()) {  // asks for no memory on the way, where the test could step in
        return;
    }
    OtherSurfaces others(0);
    others.GiveUp(4);
    SetImage(128, 256);  // takes all
    Draw();
    SecondThread thread;
    std::optional<TestWindow> second;
    Sim::Before("IDirectDraw::CreateSurface", 0, [&] {
        thread.Do([&] {
            second.emplace(WindowOptions{.client = {100, 0, 164, 64}, .className = "SecondWindow"});
            glClear(GL_COLOR_BUFFER_BIT);
            glFinish();
        });
    });
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 128, 256, GL_BGRA, GL_UNSIGNED_BYTE, Image(128, 256, 1).data());
    thread.Do([&] { SwapBuffers(second->dc); });
    EXPECT_EQ(second->ScreenPixel(32, 32), 0u);
    Draw();
    EXPECT_EQ(ReadPixel(32, 32), 0xFF000000 | Texel(65, 130, 1));
    thread.Do([&] { second.reset(); });
}

// Another thread changes and deletes what this one draws with and hasn't sent to the engine yet.
TEST_P(TextureMemory, IsSharedBetweenThreads) {
    for (int name = 1; name <= 8; ++name) {
        glBindTexture(GL_TEXTURE_2D, GLuint(name));
        Prepare();
        SetImage(16, 16, 0, name);
    }
    SecondThread thread;
    const HGLRC first = wglGetCurrentContext();
    HGLRC second = nullptr;
    thread.Do([&] {
        second = wglCreateContext(window.dc);
        ASSERT_TRUE(wglShareLists(first, second));
        ASSERT_TRUE(wglMakeCurrent(window.dc, second));
        glEnable(GL_TEXTURE_2D);
    });
    for (int round = 0; round < 3; ++round) {
        for (int name = 1; name <= 8; ++name) {
            glBindTexture(GL_TEXTURE_2D, GLuint(name));
            Prepare();
            glBegin(GL_TRIANGLES);
            for (int i = 0; i < 3; ++i) {
                glVertex2i(i & 1, i >> 1);
            }
            glEnd();
            thread.Do([name] {
                glBindTexture(GL_TEXTURE_2D, GLuint(name));
                SetImage(32, 32, 0, name);
                Draw();
                const auto old = GLuint(name);
                glDeleteTextures(name % 3 == 0, &old);
            });
        }
    }
    glFinish();
    thread.Do([&] {
        wglMakeCurrent(nullptr, nullptr);
        wglDeleteContext(second);
    });
    glBindTexture(GL_TEXTURE_2D, 1);
    EXPECT_EQ(Draw().At(32, 32), Texel(16, 16, 1));
}

// What a context had still to send when its window went reaches the others' textures all the same.
TEST_P(TextureMemory, KeepsChangesOfALostWindow) {
    SetImage(16, 16);
    glBindTexture(GL_TEXTURE_2D, 1);
    Prepare();
    SetImage(16, 16, 0, 1);
    Draw();
    {
        TestWindow second({.client = {100, 0, 164, 64}, .className = "SecondWindow"});
        EXPECT_TRUE(wglShareLists(window.context, second.context));
        glBindTexture(GL_TEXTURE_2D, 1);
        glEnable(GL_TEXTURE_2D);
        glRecti(-1, -1, 1, 1);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 16, 16, GL_BGRA, GL_UNSIGNED_BYTE, Image(16, 16, 2).data());
        DestroyWindow(second.window);
    }
    wglMakeCurrent(window.dc, window.context);
    EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, 2));
    ExpectImage(Image(16, 16, 2));
}

// Two threads draw at once in windows of their own, with textures of both and others that each changes, while memory is
// short.
TEST_P(TextureMemory, IsFoughtOverByThreads) {
    constexpr int Count = 8;
    const HGLRC first = wglGetCurrentContext();
    for (int name = 1; name <= 3 * Count; ++name) {
        glBindTexture(GL_TEXTURE_2D, GLuint(name));
        Prepare();
        SetImage(16, 16, 0, name);
    }
    Sim::Fail("IDirectDraw::CreateSurface", 50, 20, DDERR_OUTOFVIDEOMEMORY);
    const auto draw = [](int ownNames) {
        for (int round = 0; round < 12; ++round) {
            for (int i = 0; i < 2 * Count; ++i) {
                const int name = 1 + i / 2 + (i % 2 ? ownNames : 0);
                glBindTexture(GL_TEXTURE_2D, GLuint(name));
                if (i % 4 == 1) {
                    SetImage(8 << round % 3, 16, 0, name);
                }
                glRecti(-1, -1, 1, 1);
            }
            SwapBuffers(wglGetCurrentDC());
        }
        glFinish();
    };
    std::thread other([&] {
        const TestWindow second({.client = {100, 0, 164, 64}, .className = "SecondWindow"});
        EXPECT_TRUE(wglShareLists(first, second.context));
        glEnable(GL_TEXTURE_2D);
        draw(2 * Count);
    });
    draw(Count);
    other.join();
    glBindTexture(GL_TEXTURE_2D, 1);
    EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, 1));
}

TEST_P(TextureMemory, ShowsWhatAnotherThreadChanged) {
    const HGLRC first = wglGetCurrentContext();
    SetImage(16, 16);  // of the context's own texture
    glBindTexture(GL_TEXTURE_2D, 1);
    Prepare();
    SecondThread thread;
    HGLRC second = nullptr;
    thread.Do([&] {
        second = wglCreateContext(window.dc);
        ASSERT_TRUE(wglShareLists(first, second));
        ASSERT_TRUE(wglMakeCurrent(window.dc, second));
        glBindTexture(GL_TEXTURE_2D, 1);
    });
    for (GLenum buffer : {GL_BACK, GL_FRONT_AND_BACK}) {
        glDrawBuffer(buffer);
        SetImage(16, 16, 0, 1);
        EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, 1));
        thread.Do([] { SetImage(32, 32, 0, 2); });
        EXPECT_EQ(Draw().At(32, 32), Texel(16, 16, 2));
        glBegin(GL_TRIANGLES);
        for (const auto& [x, y] : {std::pair{0, 0}, {2, 0}, {0, 2}}) {
            glTexCoord2i(x, y);
            glVertex2i(x * 2 - 1, y * 2 - 1);
        }
        thread.Do([] { SetImage(0, 0); });  // it is gone while the triangle waits
        glEnd();
        EXPECT_EQ(Draw().Count(0xFFFFFF), 64 * 64);
    }
    thread.Do([&] {
        wglMakeCurrent(nullptr, nullptr);
        wglDeleteContext(second);
    });
}

// A video and its preview: textures leave memory for the second window, which then gives this one its next place there.
TEST_P(TextureMemory, ShowsItsOwnChangesBesideAnotherWindow) {
    glBindTexture(GL_TEXTURE_2D, 1);
    Prepare();
    SetImage(16, 16, 0, 1);
    Draw();
    SecondThread thread;
    std::optional<TestWindow> second;
    thread.Do([&] {
        second.emplace(WindowOptions{.client = {100, 0, 164, 64}, .className = "SecondWindow"});
        ASSERT_TRUE(wglShareLists(window.context, second->context));
        glEnable(GL_TEXTURE_2D);
        glBindTexture(GL_TEXTURE_2D, 1);
        Draw();
    });
    SetImage(16, 16, 0, 2);
    Draw();
    EXPECT_EQ(ReadPixel(32, 32), 0xFF000000 | Texel(8, 8, 2));
    thread.Do([&] { second.reset(); });
}

// Another context gives the name that is bound here to a new texture.
TEST_P(TextureMemory, BindsWhatANameMeansNow) {
    glBindTexture(GL_TEXTURE_2D, 1);
    Prepare();
    SetImage(16, 16, 0, 1);
    EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, 1));
    const HGLRC second = wglCreateContext(window.dc);
    ASSERT_TRUE(wglShareLists(window.context, second));
    wglMakeCurrent(window.dc, second);
    const GLuint name = 1;
    glDeleteTextures(1, &name);
    glBindTexture(GL_TEXTURE_2D, name);
    Prepare();
    SetImage(16, 16, 0, 2);
    wglMakeCurrent(window.dc, window.context);
    EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, 1));
    glBindTexture(GL_TEXTURE_2D, name);
    EXPECT_EQ(Draw().At(32, 32), Texel(8, 8, 2));
    wglDeleteContext(second);
}

// A texture that another context deleted lives as long as it is bound; and as the primitive that began with it.
TEST_P(TextureMemory, OutlivesItsNameInsideAPrimitive) {
    const TestWindow second({.client = {100, 0, 164, 64}, .className = "SecondWindow"});
    ASSERT_TRUE(wglShareLists(window.context, second.context));
    ASSERT_TRUE(wglMakeCurrent(window.dc, window.context));
    for (GLenum buffer : {GL_FRONT, GL_FRONT_AND_BACK}) {
        glDrawBuffer(buffer);
        glBindTexture(GL_TEXTURE_2D, 1);
        Prepare();
        SetImage(16, 16, 0, 1);
        glRecti(0, 0, 0, 0);
        wglMakeCurrent(second.dc, second.context);
        const GLuint name = 1;
        glDeleteTextures(1, &name);
        wglMakeCurrent(window.dc, window.context);
        glBegin(GL_TRIANGLES);
        glTexCoord2f(0.5f, 0.5f);
        glVertex2i(-1, -1);
        glBindTexture(GL_TEXTURE_2D, 2);
        glVertex2i(3, -1);
        glVertex2i(-1, 3);
        glEnd();
        glFinish();
        EXPECT_EQ(window.ScreenPixel(32, 32), Texel(8, 8, 1));
    }
}

// Texels may be wrong when threads change what others use and nobody waits, but that is all.
TEST_P(TextureMemory, SurvivesThreadsThatDoNotWait) {
    const auto race = [](unsigned seed) {
        std::minstd_rand random(seed);
        const auto pick = [&](unsigned count) { return int(random() / 64 % count); };
        std::vector<uint32_t> texels(64 * 64);
        glEnable(GL_TEXTURE_2D);
        glViewport(0, 0, 8, 8);
        for (int i = 0; i < 1000; ++i) {
            const auto name = GLuint(1 + pick(4));
            const int size = 1 << pick(6);
            glBindTexture(GL_TEXTURE_2D, name);
            switch (pick(12)) {
                case 0:
                case 1: SetImage(size, size); break;
                case 2: SetImage(size, 64 / size, pick(3)); break;
                case 3: glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, size, 1, GL_RGBA, GL_UNSIGNED_BYTE, &texels[0]); break;
                case 4: glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, pick(2)); break;
                case 5: glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST + pick(2)); break;
                case 6: glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, pick(4)); break;
                case 7: glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, 0, 0, size, size, 0); break;
                case 8: glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, &texels[0]); break;
                case 9: glDeleteTextures(1, &name); break;
            }
            glDrawBuffer(pick(3) ? GL_BACK : GL_FRONT_AND_BACK);
            glRecti(-1, -1, 1, 1);
            if (i % 64 == 0) {
                SwapBuffers(wglGetCurrentDC());
            }
        }
        glFinish();
    };
    const HGLRC first = wglGetCurrentContext();
    std::thread other([&] {
        const TestWindow second({.client = {100, 0, 164, 64}, .className = "SecondWindow"});
        EXPECT_TRUE(wglShareLists(first, second.context));
        race(1);
    });
    race(2);
    other.join();
}

// Border texels lie around the image and show where it is clamped.
TEST_P(TextureMemory, ShowsBorders) {
    std::vector<uint32_t> texels(6 * 6, 0xFFFF0000);
    for (int i = 0; i < 16; ++i) {
        texels[size_t((i / 4 + 1) * 6 + i % 4 + 1)] = 0xFF0000FF;
    }
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 6, 6, 1, GL_BGRA, GL_UNSIGNED_BYTE, texels.data());
    EXPECT_EQ(Draw().Count(0x0000FF), 64 * 64);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP);
    const Picture picture = Draw();
    EXPECT_LE(Distance(picture.At(0, 32), 0x7F007F), 12);
    EXPECT_EQ(picture.At(32, 32), 0x0000FFu);
    const uint32_t green = 0xFF00FF00;
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 1, 1, GL_BGRA, GL_UNSIGNED_BYTE, &green);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    EXPECT_EQ(Draw().Count(0x00FF00), 16 * 16);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_BORDER);
    glMatrixMode(GL_TEXTURE);
    glScalef(4, 4, 1);
    EXPECT_EQ(Draw().Count(0xFF0000), 64 * 64 - 16 * 16);
}

}  // namespace
