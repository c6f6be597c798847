#include "icd/exports.h"
#include "support/test_window.h"

// The setting of the last window holds until the next one chooses.
TEST(PixelFormats, ChooseTheAntialiasing) {
    ASSERT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr));
    const struct {
        int format;
        uint8_t fsaa;
        uint32_t mode;
    } cases[] = {{3, 1, 4}, {4, 1, 0}, {7, 1, 4}, {2, 0, 0}};
    for (const auto& row : cases) {
        TestWindow window({.context = false});
        EXPECT_TRUE(DrvSetPixelFormat(window.dc, row.format));
        EXPECT_EQ(Config.fsaa, row.fsaa) << row.format;
        EXPECT_EQ(Config.fsaaMode, row.mode) << row.format;
    }
    EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_DETACH, nullptr));
}
