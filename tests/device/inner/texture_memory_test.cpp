// Memory that the chip reads textures and arrays from, and the engine's copies into it.
#include <ddraw.h>

#include <vector>

#include "context/context.h"
#include "device/device.h"
#include "icd/exports.h"
#include "support/chips.h"

namespace {

void WINAPI TakeTable(const DispatchTable*) {}

// A current context of the driver that is linked with the test.
struct ChipContext {
    ChipContext() : window({.context = false}) {
        EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr));
        EXPECT_TRUE(DrvValidateVersion(1));
        Sim::StorePixelFormat(window.dc, 1);
        EXPECT_TRUE(DrvSetPixelFormat(window.dc, 1));
        handle = DrvCreateContext(window.dc);
        EXPECT_TRUE(DrvSetContext(window.dc, handle, TakeTable));
        context = GetCurrentContext();
    }
    // Runs the constructor's steps backwards. The body finishes before the members are destroyed,
    // so the window and its DC still exist while the context goes.
    ~ChipContext() {
        EXPECT_TRUE(DrvReleaseContext(handle));
        EXPECT_TRUE(DrvDeleteContext(handle));
        EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_DETACH, nullptr));
    }
    TestWindow window;
    DHGLRC handle;
    GLContext* context;
};

class TexelCopies : public ChipTest {};

// The engine lags behind: what is staged must stay until it has been copied.
TEST_P(TexelCopies, ReachTheTextureInOrder) {
    {
        ChipContext chip;
        GLContext* context = chip.context;
        SurfaceMemoryBlock texture;
        ASSERT_TRUE(AllocSurfaceMemory(context, &texture, 256 * 4096, false));
        std::vector<uint32_t> expected(256 * 1024);
        memset(texture.address, 0, texture.size);
        Sim::SetEngineDelayed(40);
        const struct {
            // The rectangles overlap, so a copy made out of turn leaves older numbers behind; the
            // last one ends at the texture's last texel, 1020 + 4 = 1024.
            int x, y, width, height;
        } rects[] = {{0, 0, 64, 64}, {32, 32, 5, 9},     {33, 30, 8, 1},   {0, 0, 192, 128},
                     {7, 3, 1, 1},   {500, 0, 256, 250}, {90, 9, 96, 200}, {1020, 255, 4, 1}};
        uint32_t texel = 0;
        for (int round = 0; round < 12; ++round) {
            for (const auto& rect : rects) {
                auto* out = reinterpret_cast<uint32_t*>(CopyTexels(
                    context, {texture.address, 4096, rect.x, rect.y, rect.width, rect.height, sizeof(uint32_t)}));
                // A null result is accepted just from a newer chip, for widths from 8 and more
                // than 0x6000 = 24576 texels: 192 * 128 still fits, 256 * 250 = 64000 does not.
                // Nothing is written or expected then.
                const bool inStream = Newer() && rect.width >= 8;
                ASSERT_EQ(out != nullptr, !inStream || rect.width * rect.height <= 0x6000);
                for (int i = 0; out && i < rect.width * rect.height; ++i) {
                    // Staged rows are packed without gaps: for the rectangle {90, 9, 96, 200},
                    // texel 97 belongs to row 10 and column 91, which is 10 * 1024 + 91 = 10331.
                    out[i] = ++texel;
                    expected[size_t((rect.y + i / rect.width) * 1024 + rect.x + i % rect.width)] = texel;
                }
            }
        }
        context->procs.finishEngine(context);
        EXPECT_EQ(memcmp(texture.address, expected.data(), 256 * 4096), 0);
        Sim::SetEngineDelayed(0);
        EXPECT_TRUE(FreeSurfaceMemory(&texture));
    }
    // Counted after the inner scope, when the context has gone as well.
    EXPECT_EQ(Sim::Open().surfaces, 0);
}
FOR_EACH_CHIP(TexelCopies);

TEST(SurfaceMemory, LiesWhereItWasAskedFor) {
    ChipContext chip;
    const int surfaces = Sim::Open().surfaces;
    for (const bool inAgp : {false, true}) {
        SurfaceMemoryBlock block;
        ASSERT_TRUE(AllocSurfaceMemory(chip.context, &block, 10000, inAgp));
        // 10000 bytes are rounded up to whole pages of 4096, so 12288.
        EXPECT_EQ(block.size, 3 * 4096u);
        const Sim::SurfaceInfo surface = Sim::Surfaces().back();
        EXPECT_EQ(block.chipAddress, surface.offset);
        EXPECT_TRUE(surface.caps & (inAgp ? DDSCAPS_NONLOCALVIDMEM : DDSCAPS_LOCALVIDMEM));
        EXPECT_TRUE(FreeSurfaceMemory(&block));
        EXPECT_FALSE(FreeSurfaceMemory(&block));
        // Either step may fail. After a failed lock the surface exists already, so it must be
        // given back, which the count at the end shows, and block.surface must be null.
        for (const char* function : {"IDirectDraw::CreateSurface", "IDirectDrawSurface::Lock"}) {
            Sim::Fail(function);
            EXPECT_FALSE(AllocSurfaceMemory(chip.context, &block, 10000, inAgp)) << function;
            EXPECT_FALSE(block.surface);
        }
    }
    EXPECT_EQ(Sim::Open().surfaces, surfaces);
}

}  // namespace
