/*
 * Checks how the driver recognises an application by the class and title of its window and what it
 * then changes. ApplyApplicationPatches sets the id, choices for the whole process and, when it
 * gets a context, that context's flags; the tests make this call and read the results back. The
 * globals outlast a call, so the order of steps within a test matters.
 */
#include "context/context.h"
#include "device/device.h"
#include "icd/exports.h"
#include "icd/icd.h"
#include "support/test_window.h"

static uint32_t Detect(const char* className, const char* title) {
    TestWindow window({.title = title, .className = className, .context = false});
    // An unknown window leaves the id as it was, so without this an earlier match would pass for
    // this window's.
    ApplicationId = AppNone;
    ApplyApplicationPatches(nullptr, window.window);
    return ApplicationId;
}

TEST(Applications, AreKnownByClassAndTitle) {
    // The case of a class name counts, and "ONI " needs its trailing blank. Some classes need a
    // title as well: for OpenGVS the character behind the first 22 decides, and a title too short
    // to have one doesn't match.
    struct {
        const char *className, *title;
        uint32_t id;
    } cases[] = {
        {"QUAKE 2", "", AppQuake2},
        {"Space Arena 7", "", AppQuake3},
        {"Space arena 7", "", AppNone},
        {"SoldierofFortune2Class", "soldier of fortune 2 MP", AppSoldierOfFortune2},
        {"SoldierofFortune2Class", "Setup", AppNone},
        {"mdk2class", "", AppMdk2},
        {"MDK2class", "", AppNone},
        {"ONI ", "", AppOni},
        {"ONI", "", AppNone},
        {"UnrealTournamentUnrealWWindowsViewportWindow", "", AppUnrealTournament},
        {"Descent 3 Demo", "", AppDescent3},
        {"DESCENT 3", "", AppNone},
        {"ScreenSaverClass", "", AppScreenSaver},
        {"ScreenSaverClass", "Title", AppNone},
        {"WindowsScreenSaverClass", "Screen Saver", AppScreenSaverPreview},
        {"OGL Test Apx", "OGL Test Apy", AppConformTest},
        {"OpenGL", "The Overdraw Stress Test", AppStressTest},
        {"OpenGL", "Other", AppNone},
        {"GLWIN", "GLWin", AppGLWin},
        {"GLWIN", "GL_EXT_reme", AppExtReme},
        {"OpenGVS", "0123456789012345678901m", AppOpenGvs},
        {"OpenGVS", "0123456789012345678901x", AppNone},
        {"OpenGVS", "short", AppNone},
        {"FLTK", "", AppFltk},
    };
    for (const auto& window : cases) {
        EXPECT_EQ(Detect(window.className, window.title), window.id) << window.className << ", " << window.title;
    }
}

TEST(Applications, AnUnknownWindowChangesNothing) {
    Detect("Quake 2", "");
    TestWindow other({.context = false});
    ApplyApplicationPatches(nullptr, other.window);
    EXPECT_EQ(ApplicationId, AppQuake2);
}

TEST(Applications, ALookAtTheScreenChangesNothing) {
    EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr));
    Detect("UnrealTournament", "");
    // The screen's device context belongs to no window of the application, so describing its
    // formats must leave both the id and the coarse depth chosen for the game.
    const HDC screen = GetDC(nullptr);
    PixelFormatAttribs attribs;
    EXPECT_EQ(DescribePixelFormatAttribs(screen, &attribs, 0), 4);
    ReleaseDC(nullptr, screen);
    EXPECT_EQ(ApplicationId, AppUnrealTournament);
    EXPECT_EQ(Chosen.coarseZ, 1);
    EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_DETACH, nullptr));
}

static int Messages;
static LRESULT CALLBACK CountMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    ++Messages;
    return DefWindowProcA(window, message, wParam, lParam);
}

// The window's thread may wait for the lock that the caller holds.
TEST(Applications, DetectionSendsNoMessage) {
    TestWindow window({.procedure = CountMessage, .context = false});
    // Creating the window has already sent it messages.
    Messages = 0;
    // Asking for the title with GetWindowText would send WM_GETTEXT to a window of the same
    // process and be counted here.
    ApplyApplicationPatches(nullptr, window.window);
    EXPECT_EQ(Messages, 0);
}

static void Set(const char* setting) {
    Sim::SetDriverValue(setting, 1);
    ReadRegistryConfig();
}

class ContextPatches : public testing::Test {
protected:
    // The window is of no known class, so the id set by hand survives the call. The context is
    // static and keeps its flags between calls: they have to be replaced, not added to.
    uint32_t Apply(uint32_t id, int width) {
        TestWindow window({.context = false});
        static GLContext context;
        static DrawableBuffers drawable;
        drawable.width = width;
        context.buffers.drawable = &drawable;
        ApplicationId = id;
        ApplyApplicationPatches(&context, window.window);
        EXPECT_EQ(context.applicationId, Config.disableGamePatch ? AppNone : id);
        return context.appPatchFlags;
    }
};

TEST_F(ContextPatches, DependOnApplicationWidthAndChip) {
    EXPECT_EQ(Apply(AppNone, 640), 0x800u);
    EXPECT_EQ(Apply(AppNone, 641), 0x803u);
    EXPECT_EQ(Apply(AppConformTest, 800), 0x802u);
    EXPECT_EQ(Apply(AppQuake3, 640), 0x3D0u);
    EXPECT_EQ(Apply(AppDoom, 800), 0xC00003u);
    ChipModel = ModelQM6;
    EXPECT_EQ(Apply(AppNone, 640), 0x2800u);
}

TEST_F(ContextPatches, FollowSettings) {
    Set("GL_Single_Texture");
    EXPECT_EQ(Apply(AppNone, 600), 0x808u);
    Set("QualityTex");
    // The first setting still holds: the 0x3D0 of AppQuake3 loses 0xD0 and has the 0x8 that
    // GL_Single_Texture brought above.
    EXPECT_EQ(Apply(AppQuake3, 600), 0x308u);
    Set("GL_Disable_GamePatch");
    EXPECT_EQ(Apply(AppQuake3, 600), 0u);
}

TEST(Applications, SettingsOfTheProcess) {
    auto apply = [](const char* className) {
        TestWindow window({.className = className, .context = false});
        ApplyApplicationPatches(nullptr, window.window);
    };
    // Unlike the id, this choice is reset by an unknown window; starting from 1 shows it.
    Chosen.coarseZ = 1;
    apply("Unknown");
    EXPECT_EQ(Chosen.coarseZ, 0);

    apply("Wolfenstein");
    EXPECT_EQ(Chosen.coarseZ, 1);
    EXPECT_EQ(Chosen.coarseZMode, 4u);
    EXPECT_EQ(Chosen.pixelFormat, 0x1000000u);
    EXPECT_TRUE(PreferDepth32 && AppFlipAllowed && Chosen.flipNoClip);

    // Here it depends on the chip, which the first description of pixel formats doesn't know yet.
    const char* medalOfHonor = "Medal of Honor Allied Assault";
    // Left true by the game before, it would hide that this call doesn't allow flipping.
    AppFlipAllowed = false;
    apply(medalOfHonor);
    EXPECT_TRUE(!AppFlipAllowed && !Chosen.disableFlip);
    ChipFamily = 2048;
    ChipModel = ModelQM6;
    apply(medalOfHonor);
    EXPECT_TRUE(AppFlipAllowed && !Chosen.disableFlip);
    ChipModel = ModelQX4;
    apply(medalOfHonor);
    EXPECT_TRUE(Chosen.disableFlip);

    Set("GL_Disable_GamePatch");
    apply("VglGenericClass");
    EXPECT_EQ(Chosen.pixelFormat, 0u);
}
