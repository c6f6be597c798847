// Windows that contexts draw to: they come, go and come back while contexts hold them.
#include <gtest/gtest.h>

#include "icd/driver_exports.h"
#include "support/gl_window.h"

namespace {

TEST(Drawables, GoWithTheirWindow) {
    ASSERT_TRUE(Sim::LoadDriver());
    const Sim::OpenObjects before = Sim::Open();
    {
        GLWindow parent;
        GLWindow child(0, 100, 100, parent.window);
        const ULONG context = CreateContext(child.dc);
        ASSERT_TRUE(SetContext(child.dc, context));
        // The child's own message follows its parent's.
        parent.Destroy();
        EXPECT_FALSE(SwapWindow(child.dc));
        EXPECT_TRUE(DeleteContext(context));
    }
    EXPECT_EQ(Sim::Open(), before) << Sim::Describe(Sim::Open());
}

// A new window may have the handles of one that is gone while its context is still current.
TEST(Drawables, AreNotTakenForThoseOfAnOlderWindow) {
    Sim::SetHandleReuse(true);
    auto older = std::make_unique<GLWindow>(2);
    const HWND handle = older->window;
    const ULONG context = CreateContext(older->dc);
    ASSERT_TRUE(SetContext(older->dc, context));
    older->Destroy();
    GLWindow newer(6);
    ASSERT_EQ(newer.window, handle);
    const ULONG other = CreateContext(newer.dc);
    EXPECT_TRUE(SetContext(newer.dc, other));
}

}  // namespace
