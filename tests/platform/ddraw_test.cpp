#include <ddraw.h>
#include <unistd.h>

#include "support/test_window.h"

namespace {

// One program with a DirectDraw object at the normal level.
class DirectDraw : public testing::Test {
protected:
    void SetUp() override {
        library = LoadLibraryA("DDRAW.DLL");
        void* const found = reinterpret_cast<void*>(GetProcAddress(library, "DirectDrawCreateEx"));
        const auto create = reinterpret_cast<decltype(&DirectDrawCreateEx)>(found);
        ASSERT_TRUE(create);
        ASSERT_EQ(DD_OK, create(nullptr, reinterpret_cast<void**>(&object), IID_IDirectDraw7, nullptr));
        ASSERT_EQ(DD_OK, object->SetCooperativeLevel(nullptr, DDSCL_NORMAL));
    }
    void TearDown() override {
        EXPECT_EQ(0u, object->Release());
        FreeLibrary(library);
    }

    IDirectDrawSurface7* Create(DWORD caps, DWORD width, DWORD height, HRESULT expected = DD_OK) {
        DDSURFACEDESC2 description = {.dwSize = sizeof description, .dwFlags = DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT};
        description.dwWidth = width;
        description.dwHeight = height;
        description.ddsCaps.dwCaps = caps;
        IDirectDrawSurface7* surface = nullptr;
        EXPECT_EQ(expected, object->CreateSurface(&description, &surface, nullptr));
        return surface;
    }
    IDirectDrawSurface7* CreateFlipChain(HRESULT expected = DD_OK) {
        DDSURFACEDESC2 description = {.dwSize = sizeof description, .dwFlags = DDSD_CAPS | DDSD_BACKBUFFERCOUNT};
        description.dwBackBufferCount = 1;
        description.ddsCaps = {DDSCAPS_PRIMARYSURFACE | DDSCAPS_FLIP | DDSCAPS_COMPLEX, DDSCAPS2_STEREOSURFACELEFT, 0,
                               0};
        IDirectDrawSurface7* surface = nullptr;
        EXPECT_EQ(expected, object->CreateSurface(&description, &surface, nullptr));
        return surface;
    }
    IDirectDrawSurface7* CreatePrimary() { return Create(DDSCAPS_PRIMARYSURFACE | DDSCAPS_VIDEOMEMORY, 0, 0); }
    IDirectDrawSurface7* CreateOffScreen(DWORD width, DWORD height) {
        return Create(DDSCAPS_OFFSCREENPLAIN | DDSCAPS_VIDEOMEMORY, width, height);
    }

    HMODULE library = nullptr;
    IDirectDraw7* object = nullptr;
};

void Fill(IDirectDrawSurface7* surface, DWORD color) {
    DDBLTFX effects = {.dwSize = sizeof effects};
    effects.dwFillColor = color;
    EXPECT_EQ(DD_OK, surface->Blt(nullptr, nullptr, nullptr, DDBLT_COLORFILL | DDBLT_WAIT, &effects));
}

DDSURFACEDESC2 LockOnce(IDirectDrawSurface7* surface, RECT* part = nullptr) {
    DDSURFACEDESC2 description = {.dwSize = sizeof description};
    EXPECT_EQ(DD_OK, surface->Lock(part, &description, DDLOCK_WAIT, nullptr));
    EXPECT_EQ(DD_OK, surface->Unlock(part));
    return description;
}

TEST_F(DirectDraw, LocksAtOneAddress) {
    IDirectDrawSurface7* surface = CreateOffScreen(30, 20);
    Fill(surface, 0x123456);
    const DDSURFACEDESC2 whole = LockOnce(surface);
    EXPECT_EQ(128, whole.lPitch);
    EXPECT_EQ(32u, whole.ddpfPixelFormat.dwRGBBitCount);
    RECT part = {3, 5, 30, 20};
    const auto* first = static_cast<uint8_t*>(whole.lpSurface);
    EXPECT_EQ(first + 5 * 128 + 3 * 4, LockOnce(surface, &part).lpSurface);
    EXPECT_EQ(0x123456u, *reinterpret_cast<const uint32_t*>(first + 19 * 128 + 29 * 4));

    DDSURFACEDESC2 description = {.dwSize = sizeof description};
    for (RECT wrong : {RECT{0, 0, 31, 20}, RECT{-1, 0, 5, 5}, RECT{4, 4, 4, 8}}) {
        EXPECT_EQ(DDERR_INVALIDRECT, surface->Lock(&wrong, &description, DDLOCK_WAIT, nullptr));
    }
    EXPECT_EQ(DDERR_NOTLOCKED, surface->Unlock(nullptr));
    Sim::Fail("IDirectDrawSurface7::Lock", 0, 1, DDERR_SURFACEBUSY);
    EXPECT_EQ(DDERR_SURFACEBUSY, surface->Lock(nullptr, &description, DDLOCK_WAIT, nullptr));
    EXPECT_EQ(0u, surface->Release());
}

TEST_F(DirectDraw, BlitsOnlyWhereTheWindowShows) {
    TestWindow lower({.client = {100, 100, 140, 130}, .context = false});
    TestWindow upper({.client = {120, 90, 160, 110}, .className = "Upper", .context = false});
    IDirectDrawSurface7 *primary = CreatePrimary(), *image = CreateOffScreen(40, 30);
    Fill(primary, 0x0000FF);
    Fill(image, 0xFF0000);
    IDirectDrawClipper* clipper;
    ASSERT_EQ(DD_OK, object->CreateClipper(0, &clipper, nullptr));
    EXPECT_EQ(DD_OK, clipper->SetHWnd(0, lower.window));
    EXPECT_EQ(DD_OK, primary->SetClipper(clipper));
    RECT client = {100, 100, 140, 130};
    EXPECT_EQ(DD_OK, primary->Blt(&client, image, nullptr, DDBLT_WAIT, nullptr));
    const struct {
        int x, y;
        uint32_t color;
    } pixels[] = {{100, 100, 0xFF0000}, {119, 100, 0xFF0000}, {120, 109, 0x0000FF}, {139, 110, 0xFF0000},
                  {139, 129, 0xFF0000}, {99, 100, 0x0000FF},  {140, 115, 0x0000FF}, {100, 130, 0x0000FF}};
    for (const auto& pixel : pixels) {
        EXPECT_EQ(pixel.color, Sim::ScreenPixel(pixel.x, pixel.y)) << pixel.x << ", " << pixel.y;
    }

    DWORD size = 0;
    ASSERT_EQ(DD_OK, clipper->GetClipList(&client, nullptr, &size));
    std::vector<char> buffer(size);
    auto* list = reinterpret_cast<RGNDATA*>(buffer.data());
    --size;
    EXPECT_EQ(DDERR_REGIONTOOSMALL, clipper->GetClipList(&client, list, &size));
    ASSERT_EQ(DD_OK, clipper->GetClipList(&client, list, &size));
    const auto* parts = reinterpret_cast<const RECT*>(list->Buffer);
    LONG area = 0;
    for (DWORD i = 0; i < list->rdh.nCount; ++i) {
        area += (parts[i].right - parts[i].left) * (parts[i].bottom - parts[i].top);
    }
    EXPECT_EQ(40 * 30 - 20 * 10, area);
    BOOL changed;
    EXPECT_EQ(DD_OK, clipper->IsClipListChanged(&changed));
    EXPECT_FALSE(changed);
    SetWindowPos(upper.window, nullptr, 90, 90, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
    EXPECT_EQ(DD_OK, clipper->IsClipListChanged(&changed));
    EXPECT_TRUE(changed);

    EXPECT_EQ(1u, clipper->Release());  // the surface holds it
    EXPECT_EQ(0u, image->Release());
    EXPECT_EQ(0u, primary->Release());
}

TEST_F(DirectDraw, FlipExchangesMemoryAndTheScreenKeepsItsImage) {
    TestWindow window({.client = {0, 0, 1600, 1200}, .context = false});
    CreateFlipChain(DDERR_NOEXCLUSIVEMODE);
    ASSERT_EQ(DD_OK, object->SetCooperativeLevel(window.window, DDSCL_EXCLUSIVE | DDSCL_FULLSCREEN));
    IDirectDrawSurface7 *front = CreateFlipChain(), *back, *left;
    DDSCAPS2 backCaps = {DDSCAPS_BACKBUFFER, 0, 0, 0}, leftCaps = {0, DDSCAPS2_STEREOSURFACELEFT, 0, 0};
    ASSERT_EQ(DD_OK, front->GetAttachedSurface(&backCaps, &back));
    ASSERT_EQ(DD_OK, back->GetAttachedSurface(&leftCaps, &left));

    Fill(front, 0x0000FF);
    Fill(back, 0xFF0000);
    void* const addresses[] = {LockOnce(front).lpSurface, LockOnce(back).lpSurface, LockOnce(left).lpSurface};
    EXPECT_EQ(0x0000FFu, Sim::ScreenPixel(1599, 1199));
    EXPECT_EQ(DD_OK, front->Flip(nullptr, DDFLIP_WAIT | DDFLIP_STEREO));
    EXPECT_EQ(0xFF0000u, Sim::ScreenPixel(1599, 1199));
    EXPECT_EQ(addresses[1], LockOnce(front).lpSurface);
    EXPECT_EQ(addresses[0], LockOnce(back).lpSurface);
    EXPECT_NE(addresses[2], LockOnce(left).lpSurface);

    EXPECT_EQ(1u, left->Release());
    EXPECT_EQ(1u, back->Release());
    EXPECT_EQ(0u, front->Release());
    EXPECT_EQ(0xFF0000u, Sim::ScreenPixel(1599, 1199));
    EXPECT_TRUE(Sim::Surfaces().empty());
}

TEST_F(DirectDraw, SurfacesAreLostAndRestored) {
    IDirectDrawSurface7 *primary = CreatePrimary(), *surface = CreateOffScreen(64, 64);
    const void* address = LockOnce(surface).lpSurface;

    Sim::SetScreenOwnedByOther(true);
    EXPECT_EQ(DDERR_EXCLUSIVEMODEALREADYSET, object->TestCooperativeLevel());
    for (IDirectDrawSurface7* lost : {primary, surface}) {
        DDSURFACEDESC2 description = {.dwSize = sizeof description};
        EXPECT_EQ(DDERR_SURFACELOST, lost->IsLost());
        EXPECT_EQ(DDERR_SURFACELOST, lost->Lock(nullptr, &description, DDLOCK_WAIT, nullptr));
        EXPECT_EQ(DDERR_NOEXCLUSIVEMODE, lost->Restore());
    }
    Sim::SetScreenOwnedByOther(false);
    EXPECT_EQ(DD_OK, object->TestCooperativeLevel());
    EXPECT_EQ(DDERR_SURFACELOST, surface->IsLost());
    EXPECT_EQ(DD_OK, surface->Restore());
    EXPECT_EQ(address, LockOnce(surface).lpSurface);

    Sim::ChangeScreenMode(800, 600, Sim::ScreenFormat::Rgb565);
    EXPECT_EQ(DDERR_SURFACELOST, surface->IsLost());
    EXPECT_EQ(DDERR_WRONGMODE, surface->Restore());
    EXPECT_TRUE(Sim::FindSurface(Sim::SurfaceInfo::OffScreen).lost);
    EXPECT_EQ(0u, surface->Release());
    EXPECT_EQ(0u, primary->Release());
    primary = CreatePrimary();
    const DDSURFACEDESC2 description = LockOnce(primary);
    EXPECT_EQ(800u, description.dwWidth);
    EXPECT_EQ(1600, description.lPitch);
    EXPECT_EQ(0x07E0u, description.ddpfPixelFormat.dwGBitMask);
    EXPECT_EQ(0u, primary->Release());
}

// The other program of the test below: takes the screen, shows an image and ends without a word.
TEST_F(DirectDraw, DISABLED_TakeScreen) {
    TestWindow window({.client = {0, 0, 1600, 1200}, .context = false});
    ASSERT_EQ(DD_OK, object->SetCooperativeLevel(window.window, DDSCL_EXCLUSIVE | DDSCL_FULLSCREEN));
    IDirectDrawSurface7 *front = CreateFlipChain(), *back;
    DDSCAPS2 caps = {DDSCAPS_BACKBUFFER, 0, 0, 0};
    ASSERT_EQ(DD_OK, front->GetAttachedSurface(&caps, &back));
    Fill(back, 0x00FF00);
    ASSERT_EQ(DD_OK, front->Flip(nullptr, DDFLIP_WAIT));
    _exit(7);
}

TEST_F(DirectDraw, AnotherProcessTakesTheScreenAndDies) {
    IDirectDrawSurface7 *primary = CreatePrimary(), *surface = CreateOffScreen(64, 64);
    const int process =
        Sim::StartProcess({"--gtest_also_run_disabled_tests", "--gtest_filter=DirectDraw.DISABLED_TakeScreen"});
    ASSERT_EQ(7, Sim::WaitProcess(process));
    EXPECT_EQ(DD_OK, object->TestCooperativeLevel());
    EXPECT_EQ(0x00FF00u, Sim::ScreenPixel(800, 600));
    EXPECT_EQ(2u, Sim::Surfaces().size());
    for (IDirectDrawSurface7* lost : {primary, surface}) {
        EXPECT_EQ(DDERR_SURFACELOST, lost->IsLost());
        EXPECT_EQ(DD_OK, lost->Restore());
    }
    Fill(primary, 0x0000FF);
    EXPECT_EQ(0x0000FFu, Sim::ScreenPixel(800, 600));
    EXPECT_EQ(0u, surface->Release());
    EXPECT_EQ(0u, primary->Release());
}

TEST_F(DirectDraw, TexturesOfTheFirstVersion) {
    IDirectDraw* textures;
    ASSERT_EQ(DD_OK, DirectDrawCreate(nullptr, &textures, nullptr));
    EXPECT_EQ(DD_OK, textures->SetCooperativeLevel(nullptr, DDSCL_NORMAL));
    DDSURFACEDESC description = {.dwSize = sizeof description, .dwFlags = 0x21007, .dwHeight = 16, .dwWidth = 64};
    description.dwMipMapCount = 7;
    description.ddpfPixelFormat = {.dwSize = sizeof(DDPIXELFORMAT), .dwFlags = DDPF_FOURCC};
    description.ddpfPixelFormat.dwFourCC = MAKEFOURCC('D', 'X', 'T', '3');
    description.ddsCaps.dwCaps = DDSCAPS_TEXTURE | DDSCAPS_VIDEOMEMORY | DDSCAPS_COMPLEX | DDSCAPS_MIPMAP;
    IDirectDrawSurface* chain;
    ASSERT_EQ(DD_OK, textures->CreateSurface(&description, &chain, nullptr));
    chain->AddRef();
    int levels = 0;
    for (IDirectDrawSurface *level = chain, *next; level; level = next, ++levels) {
        ASSERT_EQ(DD_OK, level->Lock(nullptr, &description, DDLOCK_WAIT | DDLOCK_NOSYSLOCK, nullptr));
        EXPECT_EQ(std::max(64 >> levels, 4) / 4 * 16, description.lPitch);
        EXPECT_EQ(std::max(16u >> levels, 1u), description.dwHeight);
        EXPECT_TRUE(description.ddsCaps.dwCaps & DDSCAPS_LOCALVIDMEM);
        EXPECT_EQ(DD_OK, level->Unlock(description.lpSurface));
        DDSCAPS caps = {DDSCAPS_TEXTURE | DDSCAPS_MIPMAP};
        if (level->GetAttachedSurface(&caps, &next) != DD_OK) {
            next = nullptr;
        }
        EXPECT_EQ(1u, level->Release());
    }
    EXPECT_EQ(7, levels);
    EXPECT_EQ(0u, chain->Release());

    // Running out of the card's own memory is an answer; a texture that may lie anywhere goes to the processor's side.
    description = {.dwSize = sizeof description, .dwFlags = 0x1007, .dwHeight = 1024, .dwWidth = 4096};
    description.ddpfPixelFormat = {.dwSize = sizeof(DDPIXELFORMAT), .dwFlags = DDPF_RGB, .dwRGBBitCount = 32};
    DWORD total, free, caps = DDSCAPS_TEXTURE | DDSCAPS_VIDEOMEMORY;
    DDSCAPS2 local = {DDSCAPS_VIDEOMEMORY | DDSCAPS_LOCALVIDMEM, 0, 0, 0};
    EXPECT_EQ(DD_OK, object->GetAvailableVidMem(&local, &total, &free));
    std::vector<IDirectDrawSurface*> surfaces;
    HRESULT result;
    do {
        description.ddsCaps.dwCaps = caps | DDSCAPS_LOCALVIDMEM;
        result = textures->CreateSurface(&description, &surfaces.emplace_back(), nullptr);
    } while (result == DD_OK && surfaces.size() < 100);
    EXPECT_EQ(DDERR_OUTOFVIDEOMEMORY, result);
    EXPECT_EQ(free / (16 << 20) + 1, surfaces.size());
    description.ddsCaps.dwCaps = caps;
    EXPECT_EQ(DD_OK, textures->CreateSurface(&description, &surfaces.back(), nullptr));
    EXPECT_EQ(DDSCAPS_NONLOCALVIDMEM, Sim::Surfaces().back().caps & (DDSCAPS_NONLOCALVIDMEM | DDSCAPS_LOCALVIDMEM));

    // So does one with levels, as a whole, where the card has room for the first alone.
    EXPECT_EQ(0u, surfaces[0]->Release());
    description.dwFlags |= DDSD_MIPMAPCOUNT;
    description.dwMipMapCount = 2;
    description.ddsCaps.dwCaps = caps | DDSCAPS_COMPLEX | DDSCAPS_MIPMAP;
    ASSERT_EQ(DD_OK, textures->CreateSurface(&description, &surfaces[0], nullptr));
    const std::vector<Sim::SurfaceInfo> all = Sim::Surfaces();
    EXPECT_TRUE(all[all.size() - 2].caps & all.back().caps & DDSCAPS_NONLOCALVIDMEM);
    for (IDirectDrawSurface* surface : surfaces) {
        EXPECT_EQ(0u, surface->Release());
    }
    DWORD freeAgain;
    EXPECT_EQ(DD_OK, object->GetAvailableVidMem(&local, &total, &freeAgain));
    EXPECT_EQ(free, freeAgain);
    EXPECT_EQ(0u, textures->Release());
}

}  // namespace
