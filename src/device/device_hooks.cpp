// The table through which the window-system layer reaches the back end, and its steps for the process.
#include "device/buffer_regions.h"
#include "device/hw_context.h"
#include "device/stereo.h"
#include "device/surfaces.h"

bool SubmissionOn = true;

static bool HwProcessDetach(uint32_t threadId) {
    StereoLoseCurrent();  // another thread may have had the screen
    DeleteBufferRegions();
    return DetachDirectDraw(threadId);
}

const DeviceHookTable DeviceHooks = {
    .capabilities = VideoMemoryBuffers,
    .processAttach = AttachDirectDraw,
    .processDetach = HwProcessDetach,
    .describePixelFormat = DescribePixelFormatHw,
    .invalidatePixelFormats = InvalidatePixelFormatTable,
    .createContext = CreateHwContext,
    .setupWindowBuffers = SetupWindowBuffers,
    .setupMemoryBuffers = SetupDibBuffers,
    .freeBuffers = FreeDrawableBuffers,
};

void CheckVideoMemory(HWND window, const Visual& visual) {
    DDSCAPS2 caps = {.dwCaps = DDSCAPS_VIDEOMEMORY | DDSCAPS_LOCALVIDMEM};
    DWORD total = 0, available = 0;
    if (GetPrimaryDDraw()->GetAvailableVidMem(&caps, &total, &available) != DD_OK) {
        return;
    }
    RECT area;
    GetWindowRect(window, &area);
    if (area.left == 3000 && area.top == 3000) {
        return;
    }
    const int colorBytes = visual.doubleBuffer && visual.rgba ? visual.colorBits / 8 : 0;
    const int depthBytes = visual.hasDepth ? visual.depthBits / 8 : 0;
    const uint64_t pixels = uint64_t(area.right - area.left) * uint64_t(area.bottom - area.top);
    if (available <= pixels * uint64_t(colorBytes + depthBytes)) {
        FatalSurfaceError(DDERR_OUTOFVIDEOMEMORY);
    }
}
