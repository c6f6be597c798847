// How the loader follows the table through which it calls.
#include <gtest/gtest.h>
#include <sim.h>

#include "context/context.h"
#include "icd/exports.h"
#include "support/test_window.h"

namespace {

// What the callback last heard. It is a global because a lambda that captures something can't
// become a plain function pointer.
const DispatchTable* Told;

TEST(DispatchTables, TheLoaderHearsOfTheActiveOneOnly) {
    EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr));
    {
        TestWindow window({.context = false});
        Sim::StorePixelFormat(window.dc, 2);
        ASSERT_TRUE(DrvSetContext(window.dc, DrvCreateContext(window.dc),
                                  [](const DispatchTable* table) WINAPI { Told = table; }));
        GLContext* context = GetCurrentContext();
        DispatchTable *active = &context->activeDispatch, other;
        // The rows run in order: the first fills the other table, which the third installs. The
        // loader is told the source of a copy into the active table, not the active table itself,
        // and hears nothing of a copy elsewhere.
        const struct {
            const DispatchTable* source;
            DispatchTable* destination;
            const DispatchTable* told;
        } cases[] = {{active, &other, nullptr},
                     {&CompileDispatchTable, active, &CompileDispatchTable},
                     {&other, active, &other},
                     {active, active, active}};  // entries were rewritten in place
        for (const auto& row : cases) {
            // Cleared for each row, so that silence is told from an old call.
            Told = nullptr;
            InstallDispatchTable(row.source, row.destination);
            EXPECT_EQ(Told, row.told);
            EXPECT_EQ(memcmp(row.source, row.destination, sizeof(DispatchTable)), 0);
        }
    }
    EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_DETACH, nullptr));
}

}  // namespace
