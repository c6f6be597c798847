// Exclusive flip mode, the stereo pair that it can show, and the words shared with the display driver about both.
#pragma once

#include "device/device.h"

enum ShareBits : uint32_t {  // of the first shared word
    ShareToggleStereo = 1,   // the driver asks to switch stereo
    ShareSettingsChanged = 2,
    ShareOwnsScreen = 4,  // the process flips, and can show stereo
};

// Decides whether a window owns the screen from now on. The primary surface isn't in use.
bool ChooseExclusiveFlipMode(DrawableBuffers* buffers);
// Ties the flip chain's surfaces to the front and the back buffer, and lets them go.
void AttachFlipSurfaces(DrawableBuffers* buffers);
void DetachFlipSurfaces(DrawableBuffers* buffers);

void SetShareDataBits(bool set, uint32_t bits);
// Tells the on-screen display that stereo goes on or off.
void NotifyVavArevod(bool on);

// While the process owns the screen, the keys that leave it reach the application as messages of its own.
void StereoMakeCurrent();
void StereoLoseCurrent();

void SetUpEngineStereo(GLContext* context);
// After the window's buffers were made anew, or for another window: there may be stereo now, or none any more.
void FollowWindowStereo(GLContext* context);
// After a swap in stereo: takes up what the user changed, as the display driver says.
void RefreshStereoSettings(DrawableRecord* drawable, GLContext* context);
