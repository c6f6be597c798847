// Windows that contexts draw to: they go, and others come in their place, while contexts hold them.
#include <memory>

#include "icd/driver_exports.h"

namespace {

// A device context with a bitmap, and a pixel format though none is offered for bitmaps.
struct MemoryDC {
    explicit MemoryDC(int format) {
        BITMAPINFO info = {{sizeof info.bmiHeader, 64, 64, 1, 32}, {}};
        bitmap = CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, nullptr, nullptr, 0);
        former = SelectObject(dc, bitmap);
        Sim::StorePixelFormat(dc, format);
    }
    ~MemoryDC() {
        SelectObject(dc, former);
        DeleteObject(bitmap);
        DeleteDC(dc);
    }
    HDC dc = CreateCompatibleDC(nullptr);
    HBITMAP bitmap;
    HGDIOBJ former;
};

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

// So may a bitmap's device context.
TEST(Drawables, OfBitmapsAreNotTakenForThoseOfAnOlderWindow) {
    Sim::SetHandleReuse(true);
    auto older = std::make_unique<FormatWindow>(2);
    const HDC handle = older->dc;
    ASSERT_TRUE(SetContext(handle, CreateContext(handle)));
    older.reset();
    MemoryDC newer(5);
    ASSERT_EQ(newer.dc, handle);
    EXPECT_TRUE(SetContext(newer.dc, CreateContext(newer.dc)));
}

TEST(Drawables, AreNotSwappedByAThreadWithoutMemory) {
    TestWindow window;
    Sim::RunThread(
        [&] {
            Sim::Fail("GlobalAlloc");
            EXPECT_FALSE(SwapBuffers(window.dc));
            EXPECT_TRUE(SwapBuffers(window.dc));
        },
        false);
}

TEST(Drawables, MayBeBitmapsInMemory) {
    MemoryDC memory(1);
    const ULONG context = CreateContext(memory.dc);
    EXPECT_TRUE(SetContext(memory.dc, context));
    EXPECT_FALSE(SwapWindow(memory.dc));
    EXPECT_TRUE(DeleteContext(context));
}

}  // namespace
