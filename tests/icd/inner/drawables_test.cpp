// What a drawable knows of its window, and what it tells its contexts.
#include <memory>

#include "context/context.h"
#include "icd/drawables.h"
#include "icd/exports.h"
#include "support/test_window.h"

namespace {

// Goes up with each resize a context hears of. Nothing here sets it back, and two tests expect 1
// as their first count, so each needs a process of its own.
int Resizes;

// A window with a drawable and a context on it that counts what it hears.
struct Drawable {
    Drawable(int width, int height)
        : window({.client = {100, 50, 100 + width, 50 + height}, .context = false}),
          context(std::make_unique<GLContext>()) {
        EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr));
        context->allocator.owner = &record;
        context->lifecycle.notifyResize = [](GLContext*) { return ++Resizes > 0; };
        record.context = context.get();
        GlobalLock lock;
        record.drawable = drawable = CreateDrawable(window.dc, window.window, record);
        ++drawable->refCount;
        RefreshDrawable(drawable);
        AttachContextToDrawable(&record);
    }
    ~Drawable() {
        {
            GlobalLock lock;
            DetachContextFromDrawable(&record);
            // The reference taken in the constructor is the last one only if the window has gone
            // already; a living window still holds its own.
            EXPECT_EQ(ReleaseDrawable(drawable), !IsWindow(window.window));
        }
        EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_DETACH, nullptr));
    }
    void LockOnce() {
        LockDrawable(&drawable->buffers, context.get());
        UnlockDrawable(&drawable->buffers);
    }

    TestWindow window;
    std::unique_ptr<GLContext> context;
    WglContextRecord record = {};
    DrawableRecord* drawable;
};

// The limit is the screen's size of 1600 by 1200, not the part in view: from x = 100 only 1500
// pixels would be left, yet the width stays 1600.
TEST(DrawableRecord, EndsAtTheScreensSize) {
    Drawable test(2000, 1300);
    EXPECT_EQ(test.drawable->x, 100);
    EXPECT_EQ(test.drawable->width, 1600);
    EXPECT_EQ(test.drawable->client.right, 100 + 1600);
    EXPECT_EQ(test.drawable->height, 1200);
}

TEST(DrawableRecord, TellsItsContextsWhenTheyLockIt) {
    Drawable test(320, 240);
    test.LockOnce();  // a context that became current hears of the size first
    EXPECT_EQ(Resizes, 1);

    BufferRecord& front = test.drawable->buffers.front;
    // The address is only reckoned with, never read. A move by 3 pixels right and 2 lines down
    // adds 3 * 4 + 2 * 0x1000, which makes 0x1200C.
    front.address = reinterpret_cast<uint8_t*>(0x10000);
    front.bytesPerPixel = 4;
    front.pitchBytes = 0x1000;
    SetWindowPos(test.window.window, nullptr, 103, 52, 320, 240, SWP_NOZORDER);
    EXPECT_EQ(front.address, reinterpret_cast<uint8_t*>(0x10000 + 3 * 4 + 2 * 0x1000));
    test.LockOnce();
    EXPECT_EQ(Resizes, 1);

    // The record changes at once, the context hears of it at its next lock, and the lock after
    // that brings nothing new.
    SetWindowPos(test.window.window, nullptr, 103, 52, 320, 200, SWP_NOZORDER);
    EXPECT_EQ(test.drawable->height, 200);
    test.LockOnce();
    test.LockOnce();
    EXPECT_EQ(Resizes, 2);

    DestroyWindow(test.window.window);
    // A window's end counts as a resize to nothing.
    EXPECT_EQ(test.drawable->width, 0);
    test.LockOnce();
    test.LockOnce();
    EXPECT_EQ(Resizes, 3);
}

TEST(DrawableRecord, TellsAContextThatRefusedToGo) {
    EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr));
    TestWindow window({.context = false});
    Sim::StorePixelFormat(window.dc, 2);
    const DHGLRC handle = DrvCreateContext(window.dc);
    ASSERT_TRUE(DrvSetContext(window.dc, handle, nullptr));
    GLContext* context = GetCurrentContext();
    context->lifecycle.loseCurrent = [](GLContext*) { return false; };
    context->lifecycle.notifyResize = [](GLContext*) { return ++Resizes > 0; };
    // The current context refuses to go, so both calls fail and it stays attached. The new context
    // must leave no reference behind, and a later resize still reaches the old one.
    EXPECT_FALSE(DrvReleaseContext(handle));
    EXPECT_FALSE(DrvSetContext(window.dc, DrvCreateContext(window.dc), nullptr));
    EXPECT_EQ(GetCurrentContext(), context);
    EXPECT_EQ(Drawables->refCount, 2);  // the window's and this context's
    SetWindowPos(window.window, nullptr, 100, 50, 200, 100, SWP_NOZORDER);
    LockDrawable(context->buffers.drawable, context);
    UnlockDrawable(context->buffers.drawable);
    EXPECT_EQ(Resizes, 1);
    EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_DETACH, nullptr));
}

TEST(DrawableRecord, GathersSwapRectangles) {
    Drawable test(640, 480);
    DrawableBuffers* buffers = &test.drawable->buffers;
    for (int i = 0; i < 4; ++i) {
        EXPECT_TRUE(AddSwapRect(buffers, 10 + i, 20, 30, 40));
    }
    // The fifth rectangle needs more memory. When that can't be had the four before it are kept,
    // and the next attempt succeeds.
    Sim::Fail("GlobalAlloc");
    EXPECT_FALSE(AddSwapRect(buffers, 0, 0, 1, 1));
    EXPECT_EQ(test.drawable->swapRegion->rdh.nCount, 4u);
    EXPECT_TRUE(AddSwapRect(buffers, 100, 0, 10, 480));

    // Taken only after the last growth, which may have moved the region.
    const RGNDATAHEADER& header = test.drawable->swapRegion->rdh;
    const RECT* rectangles = reinterpret_cast<RECT*>(test.drawable->swapRegion->Buffer);
    auto list = [](const RECT& r) { return std::vector<LONG>{r.left, r.top, r.right, r.bottom}; };
    EXPECT_EQ(header.nCount, 5u);
    // Rows count from the bottom on the way in and from the top in the region: 480 - 20 - 40 = 420
    // to 480 - 20 = 460.
    EXPECT_EQ(list(rectangles[0]), (std::vector<LONG>{10, 420, 40, 460}));
    EXPECT_EQ(list(header.rcBound), (std::vector<LONG>{10, 0, 110, 480}));
    DrvSwapBuffers(test.window.dc);
    EXPECT_EQ(header.nCount, 0u);
}

}  // namespace
