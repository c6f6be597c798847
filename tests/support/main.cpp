// The main function of all test programs. Whatever a test does, it must leave nothing open.
#include <gtest/gtest.h>
#include <sim.h>

#include <filesystem>

namespace {

class OpenObjectCheck : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { start = Sim::Open(); }
    void OnTestEnd(const testing::TestInfo&) override {
        Sim::UnloadDriver();
        EXPECT_EQ(Sim::Describe(Sim::Open()), Sim::Describe(start)) << "open at the test's end and at its start";
    }

    Sim::OpenObjects start;
};

}  // namespace

// What a test writes goes with its machine.
int main(int argc, char** argv) {
    std::filesystem::current_path(Sim::MachineFolder());
    testing::InitGoogleTest(&argc, argv);
    testing::UnitTest::GetInstance()->listeners().Append(new OpenObjectCheck);
    return RUN_ALL_TESTS();
}
