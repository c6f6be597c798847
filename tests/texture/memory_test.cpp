// Textures in the memory that the chip reads, as the surfaces there tell.
#include <algorithm>
#include <functional>
#include <vector>

#include "support/chips.h"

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

}  // namespace
