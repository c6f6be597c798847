#include <gtest/gtest.h>
#include <sim.h>

#include "icd/icd.h"

namespace {

// A configuration field of any type and the value that it should have.
struct Expected {
    const void* field;
    double (*read)(const void* field);
    double value;

    template <class T> Expected(const T& field, double value)
        : field(&field),
          read([](const void* field) -> double { return *static_cast<const T*>(field); }),
          value(value) {}
};

struct Case {
    const char* name;
    std::vector<std::pair<const char*, DWORD>> settings;
    std::vector<Expected> expected;
};

const Case Cases[] = {
    {"defaults",
     {},
     {{Chosen.commandMode, 2},
      {Config.texTurboMode, 1},
      {Chosen.coarseZMode, 1},
      {Config.vertexBlockSize, 32768},
      {Config.vtxBufBlkSize, 16},
      {Config.vtxBufBlkShift, 18},
      {Config.channelASet, 254},
      {Config.channelBSet, 254},
      {Config.tnlGuardBand, 2},
      {Config.viewportDiv, 1},
      {Config.enable0And, 0xFFFFFFFF},
      {Config.enable1And, 0xFFFFFFFF},
      {Config.lightSetAnd, 0xFFFFFFFF},
      {Config.disableWaitAGP, 2},
      {Chosen.dumpStart, 0},
      {Chosen.disableFlip, 0}}},
    {"block size above the limit", {{"GL_Vertex_Block_Size", 0x50000}}, {{Config.vertexBlockSize, 0x3C000}}},
    {"block size at the limit", {{"GL_Vertex_Block_Size", 0x40000}}, {{Config.vertexBlockSize, 0x40000}}},
    {"small slots", {{"VtxBufBlkShift", 12}}, {{Config.vtxBufBlkShift, 16}}},
    {"slots of 128 KB", {{"VtxBufBlkShift", 17}}, {{Config.vtxBufBlkShift, 17}}},
    {"more slots than the shared table has",
     {{"VtxBufBlkSize", 129}, {"VtxBufBlkShift", 40}},
     {{Config.vtxBufBlkSize, 128}, {Config.vtxBufBlkShift, 22}}},
    {"coarse depth", {{"CoarseZ", 1}, {"CoarseZMode", 17}}, {{Chosen.coarseZ, 1}, {Chosen.coarseZMode, 4}}},
    {"unknown coarse depth", {{"CoarseZ", 1}, {"CoarseZMode", 5}}, {{Chosen.coarseZ, 0}, {Chosen.coarseZMode, 5}}},
    {"dump start", {{"DumpStart", 100}, {"ExecuteMode", 1}}, {{Chosen.dumpStart, 100}, {Chosen.disableFlip, 1}}},
    {"execute mode", {{"ExecuteMode", 1}}, {{Chosen.dumpStart, 0xFFFFFFFF}, {Chosen.disableFlip, 1}}},
    {"byte of a larger value",
     {{"VSyncOff", 256}, {"FlipNoClip", 0x1FF}},
     {{Config.vsyncOff, 0}, {Chosen.flipNoClip, 255}}},
    {"stereo",
     {{"StereoMode", 1}, {"SScale", 3}, {"CoarseZ", 1}},
     {{Config.sScale, 3}, {Config.sFunc, 0x200000F0}, {Chosen.coarseZ, 0}}},
    {"second stereo method", {{"StereoMode", 4}}, {{Config.sFunc, 0x400000F0}}},
    {"unknown stereo method", {{"StereoMode", 2}, {"CoarseZ", 1}}, {{Config.stereoMode, 0}, {Chosen.coarseZ, 1}}},
    {"texture turbo off", {{"TexTurboMode", 0x3C4A9E21}}, {{Config.texTurboMode, 0}}},
    {"no wait for the AGP buffer", {{"DisableWaitAGP", 0xFFFFFFFF}}, {{Config.disableWaitAGP, 0}}},
};

TEST(RegistryConfig, DefaultsAndLimits) {
    for (const Case& row : Cases) {
        SCOPED_TRACE(row.name);
        for (auto [name, value] : row.settings) {
            Sim::SetDriverValue(name, value);
        }
        ReadRegistryConfig();
        for (size_t i = 0; i < row.expected.size(); ++i) {
            EXPECT_EQ(row.expected[i].read(row.expected[i].field), row.expected[i].value) << "field " << i;
        }
        for (auto [name, value] : row.settings) {
            Sim::RemoveRegistryValue(Sim::DriverKey, std::string("Vyn.3D.") + name);
        }
    }
}

// Whatever the registry holds, the driver starts with its defaults and leaves no key open.
TEST(RegistryConfig, BrokenRegistry) {
    constexpr const char* map = "HARDWARE\\DEVICEMAP\\VIDEO";
    constexpr const char* value = "\\Device\\Video0";
    const std::string root = "\\Registry\\Machine\\", whole = root + Sim::DriverKey;
    char path[256];

    Sim::SetDriverValue("GL_Command_Mode", 1);
    Sim::SetRegistryValue(map, value, REG_SZ, whole);  // without a final zero
    ReadRegistryConfig();
    EXPECT_EQ(Chosen.commandMode, 1u);

    Sim::SetRegistryValue(Sim::DriverKey, "Vyn.3D.GL_Command_Mode", REG_BINARY, "12345678");
    ReadRegistryConfig();
    EXPECT_EQ(Chosen.commandMode, 2u);

    for (const std::string& text : {root, std::string("short"), std::string(), std::string(300, 'x')}) {
        Sim::SetRegistryValue(map, value, REG_SZ, text);
        GetDisplayDriverKey(path);
        EXPECT_STREQ(path, "");
        ReadRegistryConfig();
        EXPECT_EQ(Chosen.commandMode, 2u);
    }
    Sim::RemoveRegistryKey(map);
    ReadRegistryConfig();
    EXPECT_EQ(Chosen.commandMode, 2u);
}

// Old systems can't tell whether they are 64-bit ones.
TEST(RegistryConfig, AsksForA64BitSystem) {
    Sim::SetWow64(true);
    ReadRegistryConfig();
    EXPECT_TRUE(Config.wow64);
    EXPECT_EQ(Sim::DebugOutput(), "");
    Sim::Fail("GetProcAddress");
    ReadRegistryConfig();
    EXPECT_FALSE(Config.wow64);
    Sim::Fail("LoadLibraryA");
    ReadRegistryConfig();
    EXPECT_FALSE(Config.wow64);
    EXPECT_EQ(Sim::DebugOutput(),
              " Load kernel32.dll succeess but there is no IsWow64Process function exist. \n"
              " Can't load kernel32.dll \n");
}

}  // namespace
