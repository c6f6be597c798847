// Windows that contexts draw to: they go, and others come in their place, while contexts hold them.
#include <GL/wglext.h>

#include <memory>

#include "icd/driver_exports.h"

namespace {

TEST(Drawables, GoWithTheirWindow) {
    // The drawables of the second class keep their window's handle and hear of its end twice.
    for (const char* className : {"TestWindow", "VglGenericClass"}) {
        FormatWindow parent;
        FormatWindow child(2, {.client = {0, 0, 100, 100},
                               .className = className,
                               .style = WS_CHILD | WS_VISIBLE,
                               .parent = parent.window});
        const ULONG context = CreateContext(child.dc);
        ASSERT_TRUE(SetContext(child.dc, context));
        DestroyWindow(parent.window);  // the child's message follows its parent's
        EXPECT_FALSE(SwapWindow(child.dc));
        EXPECT_TRUE(DeleteContext(context));
    }
}

// A new window may get the handles of one that is gone while a context is still current there.
TEST(Drawables, AreNotTakenForThoseOfAnOlderWindow) {
    Sim::SetHandleReuse(true);
    auto older = std::make_unique<FormatWindow>(2);
    const HWND handle = older->window;
    ASSERT_TRUE(SetContext(older->dc, CreateContext(older->dc)));
    older.reset();
    FormatWindow newer(6);
    ASSERT_EQ(newer.window, handle);
    EXPECT_TRUE(SetContext(newer.dc, CreateContext(newer.dc)));
}

TEST(Drawables, HaveOnlyTheMainPlaneToSwap) {
    TestWindow window;
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    EXPECT_TRUE(wglSwapLayerBuffers(window.dc, ~WGL_SWAP_MAIN_PLANE));
    EXPECT_EQ(window.ScreenPixel(0, 0), 0u);
    EXPECT_TRUE(wglSwapLayerBuffers(window.dc, WGL_SWAP_MAIN_PLANE));
    EXPECT_EQ(window.ScreenPixel(0, 0), 0xFF0000u);
}

TEST(Drawables, MayBeBitmapsInMemory) {
    HDC screen = GetDC(nullptr), dc = CreateCompatibleDC(screen);
    HBITMAP bitmap = CreateCompatibleBitmap(screen, 64, 64);
    HGDIOBJ former = SelectObject(dc, bitmap);
    Sim::StorePixelFormat(dc, 1);
    const ULONG context = CreateContext(dc);
    EXPECT_TRUE(SetContext(dc, context));
    EXPECT_FALSE(SwapWindow(dc));
    EXPECT_TRUE(DeleteContext(context));
    SelectObject(dc, former);
    DeleteObject(bitmap);
    DeleteDC(dc);
    ReleaseDC(nullptr, screen);
}

}  // namespace
