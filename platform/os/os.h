// What the stand-in's parts share of the operating system. The hooks are set while the library is loaded.
#pragma once

#include <sim.h>

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

namespace Os {

// True when this call of a system function is to fail, as Sim::Fail asked; counts the call. `error` gets the error that
// the test named, or stays as it is. Names are literals.
bool Fails(const char* function, long* error = nullptr);
bool MethodFails(const char* interface, const char* method, long* error);
// The same for functions that leave a last error: sets it, to `usual` unless the test named one.
bool FailsWith(const char* function, DWORD usual);

// The counts behind Sim::Open.
struct Counters {
    std::atomic<int> hooks, deviceContexts, gdiObjects, windowClasses, windows, registryKeys, handles, mappedViews,
        globalBlocks, virtualBlocks, criticalSections, tlsSlots, libraries, directDrawObjects, surfaces, clippers;
};
extern Counters Counts;

// Reports a fault of the program under test: prints and aborts, unless the test collects faults.
void ReportFault(const std::string& text);

// Memory that all processes of the machine see, by name; made zeroed on the first call. Never unmapped.
void* MachineMemory(const char* name, size_t size);

// Every place where a program waits for the card calls this; the delayed engine runs its next words there.
void Wait();
extern void (*WaitHook)();
void AdvanceClock(DWORD milliseconds);

// Tells the OpenGL loader of a thread's start and end.
extern void (*ThreadNotice)(bool starts);
// Runs a thread of which the loader isn't told, and waits for its end.
void RunUnnoticedThread(const std::function<void()>& body);

// Libraries that LoadLibraryA finds: a name and what GetProcAddress answers for it.
struct Export {
    const char* name;
    void* address;
};
void RegisterLibrary(const char* name, const Export* exports, size_t count);

// The kernel device that CreateFileA opens by its name, and the screen escape, answered by the card.
struct DeviceProcs {
    BOOL (*control)(DWORD code, void* input, DWORD inputSize, void* output, DWORD outputSize, DWORD* returned);
};
void RegisterDevice(const char* name, DeviceProcs procs);
extern int (*EscapeHook)(HDC dc, int escape, int inputSize, const char* input, int outputSize, char* output);

// ---- Screen and windows
struct ScreenMode {
    int width, height, bits;  // 8, 16, 24 or 32 bits for a pixel
    Sim::ScreenFormat format;
    uint32_t redMask, greenMask, blueMask;
    int generation;  // counts the mode changes
};
ScreenMode CurrentMode();
// The screen's image: the start of video memory, `pitch` bytes a row. A page flip moves its start.
struct ScreenImage {
    uint8_t* pixels;
    int pitch;
};
extern ScreenImage (*ScreenImageHook)();

// The parts of the client area that show: inside the screen, not covered by the windows above.
std::vector<RECT> VisibleClientParts(HWND window);
// Writes the picture that SIM_PICTURE asks for: before each top window leaves the screen, and at the end of the process
// when none did.
void SavePicture(bool atEnd);
// Counts up whenever the visible parts of any window may have changed.
int ClipGeneration();

// The pixel format that Sim::StorePixelFormat gave to a window, or to a memory DC on its own; 0 for none yet, -1 when
// the handle names no device context.
int PixelFormatOf(HDC dc);

}  // namespace Os
