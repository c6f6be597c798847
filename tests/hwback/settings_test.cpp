// Settings of the registry that force what the chip is told, whatever a program asks for.
#include "support/chips.h"

namespace {

class ChipSettings : public ChipTest {
protected:
    // Lit, fogged, blended.
    static Picture DrawWithEverything() {
        TestWindow window({.client = {0, 0, 64, 64}});
        for (GLenum capability : {GL_LIGHTING, GL_LIGHT0, GL_FOG, GL_BLEND}) {
            glEnable(capability);
        }
        glBlendFunc(GL_ONE, GL_ONE);
        glClear(GL_COLOR_BUFFER_BIT);
        glRectf(-1, -1, 1, 1);
        return DrawnPicture();
    }
};
FOR_EACH_CHIP(ChipSettings);

TEST_P(ChipSettings, ForceRegisters) {
    const struct {
        const char* name;
        DWORD value;
        uint32_t address, mask, forced;
        bool newer = false;  // only on newer chips
    } rows[] = {
        {"NoLight", 1, 0x9A00, 0x400, 0},
        {"NoLight", 1, 0x9400, 0x4, 0},
        {"NoFog", 1, 0x8B00, 0x8, 0},
        {"NoAlphaBlend", 1, 0x8B00, 0x2, 0},
        {"LightSet_Or", 0x800, 0x9A00, 0x800, 0x800},
        {"LightSet_And", 0xFFFFFFFE, 0x9A00, 0x1, 0},
        {"FillMode", 2, 0x8A84, 0x60000, 0x40000},
        {"AGPReq", 5, 0x8AE0, 0xF0000000, 0x50000000},
        {"SNAP6Mode", 1, 0x8AE8, 0x800, 0x800, true},
        {"P_Drop", 1, 0x8AE8, 0x100, 0x100, true},
        {"PTS_Drop", 1, 0x8AE8, 0x4000, 0x4000, true},
    };
    for (const auto& row : rows) {
        if (row.newer && !Newer()) {
            continue;
        }
        SCOPED_TRACE(row.name);
        for (bool forced : {false, true}) {
            if (forced) {
                Sim::SetDriverValue(row.name, row.value);
            }
            DrawWithEverything();
            EXPECT_EQ((Sim::Register(row.address) & row.mask) == row.forced, forced);
            Sim::UnloadDriver();
        }
        Sim::RemoveRegistryValue(Sim::DriverKey, std::string("Vyn.3D.") + row.name);
    }
}

TEST_P(ChipSettings, DivideTheViewport) {
    Sim::SetDriverValue("ViewportDiv", 2);
    const Picture picture = DrawWithEverything();
    EXPECT_NE(picture.At(16, 48), 0u);
    EXPECT_NEAR(picture.Count(0), 64 * 64 * 3 / 4, 64);
}

}  // namespace
