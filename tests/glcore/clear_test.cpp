// glClear: one packet clears what shares the depth words, and only where the scissor box meets the window.
#include "support/test_window.h"

namespace {

TEST(Clear, OnePacketClearsDepthAndStencil) {
    constexpr uint32_t clipX = 0x8B68, clipY = 0x8B64, stencil = 0x8B50;
    Sim::SetChip(7);
    TestWindow window({.client = {0, 0, 640, 480}});
    glEnable(GL_STENCIL_TEST);
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    glEnable(GL_SCISSOR_TEST);
    glScissor(-10, -10, 50, 50);
    glClearStencil(5);
    glFinish();
    const Sim::SurfaceInfo depth = Sim::FindSurface(Sim::SurfaceInfo::Depth);
    const uint32_t before = Sim::SurfacePixel(depth, 0, 479);
    Sim::ClearStream();
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    glFinish();
    EXPECT_EQ(Sim::Register(clipX), 0x28u);
    EXPECT_EQ(Sim::Register(clipY), 0x3701E0u);
    EXPECT_EQ(Sim::Register(stencil), 0x070005FFu);
    for (int y = 0; y < 480; ++y) {
        for (int x = 0; x < 640; ++x) {
            const bool inside = x < 40 && y >= 440;
            ASSERT_EQ(Sim::SurfacePixel(depth, x, y), inside ? before | 5u << 24 : before) << x << ", " << y;
        }
    }
}

}  // namespace
