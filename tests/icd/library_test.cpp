// How the library comes, follows the process's threads, and goes without leaving anything.
#include "support/test_window.h"

namespace {

class Library : public CountedTest {};

TEST_F(Library, FollowsThreads) {
    ASSERT_TRUE(Sim::LoadDriver());
    EXPECT_EQ(Sim::Open().hooks, 1);
    Sim::RunThread([] { EXPECT_EQ(Sim::Open().hooks, 2); });
    EXPECT_EQ(Sim::Open().hooks, 1);
}

TEST_F(Library, RefusesToLoadWithoutDirectDraw) {
    Sim::Fail("LoadLibraryA", 0, -1);
    EXPECT_FALSE(Sim::LoadDriver());
    EXPECT_EQ(Sim::KeyOpenCount(Sim::DriverKey), 0);
}

}  // namespace
