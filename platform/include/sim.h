// The stand-in's own interface: what a test sets, breaks and reads beyond the published calls.
// Everything belongs to the machine of the calling process; see Machine below.
#pragma once

#include <windows.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace Sim {

// ---- Machine -------------------------------------------------------------------------------------------------------
// A process starts with a fresh machine: a folder that holds the named objects, the video memory and the AGP memory. A
// process with SIM_MACHINE in its environment joins the machine of that folder.

std::string MachineFolder();
// Starts a copy of this program that joins the machine, with the arguments given; answers its process id.
int StartProcess(const std::vector<std::string>& arguments);
// Waits for such a process and answers its exit code, or 128 + the signal that ended it.
int WaitProcess(int processId);

// ---- Failures, counts and records ----------------------------------------------------------------------------------

// Makes a system function fail by its published name ("GlobalAlloc", "SetWindowsHookExA",
// "IDirectDraw7::CreateSurface"): the first `skip` calls go through, the next `times` fail (all for -1). `error` is the
// answer where the function answers an error code, else the last error to leave; 0 takes the function's usual one.
void Fail(std::string_view function, int skip = 0, int times = 1, long error = 0);
void StopFailing(std::string_view function);
// Has something happen once, right before a call of such a function, after `skip` others.
void Before(std::string_view function, int skip, std::function<void()> event);
// Calls of a system function so far; counted for every function that can be made to fail.
int CallCount(std::string_view function);

// What the process holds open. Tests compare the counts at their end with those at their start.
struct OpenObjects {
    int hooks, deviceContexts, gdiObjects, windowClasses, windows, registryKeys, handles, mappedViews, globalBlocks,
        virtualBlocks, criticalSections, tlsSlots, libraries, directDrawObjects, surfaces, clippers;
    bool operator==(const OpenObjects&) const = default;
};
OpenObjects Open();
std::string Describe(const OpenObjects& counts);  // names and numbers, without the zeros

// What OutputDebugStringA got, exact bytes, since the last ClearDebugOutput.
std::string DebugOutput();
void ClearDebugOutput();

// The faults that the strict parts found: wrong command words, accesses outside live surfaces, locks out of order. A
// fault prints the words around it and aborts, unless the test collects them.
void CollectFaults(bool collect);
std::vector<std::string> TakeFaults();

// ---- Time ----------------------------------------------------------------------------------------------------------
// One virtual clock: Sleep moves it on without waiting, GetTickCount reads it.

uint32_t Clock();
// Called at each Sleep with its milliseconds, before the clock moves on.
void OnSleep(std::function<void(DWORD)> callback);

// ---- System and registry -------------------------------------------------------------------------------------------

void SetPlatformId(DWORD id);  // VER_PLATFORM_WIN32_NT at the start
void SetWow64(bool on);
void SetFirstTlsIndex(DWORD index);

// The keys stand below HKEY_LOCAL_MACHINE. At the start they are those that an installed driver has, without settings.
void SetRegistryValue(std::string_view key, std::string_view name, DWORD value);
void SetRegistryValue(std::string_view key, std::string_view name, DWORD type, std::string_view bytes);
void RemoveRegistryValue(std::string_view key, std::string_view name);
void RemoveRegistryKey(std::string_view key);
// The display driver's own key; SetDriverValue("GL_Command_Mode", 1) writes its value "Vyn.3D.GL_Command_Mode".
extern const char* const DriverKey;
void SetDriverValue(std::string_view name, DWORD value);
// How often a key was opened.
int KeyOpenCount(std::string_view key);
// Refuses to open keys with more than read access, as for an ordinary user.
void SetOrdinaryUser(bool on);

// ---- Threads and the OpenGL loader ---------------------------------------------------------------------------------

// Runs a function on a new thread and waits for its end. `notify` false: the driver is not told of the thread, as if it
// were older than the library. `releaseContext` false: a context current at the thread's end stays so.
void RunThread(const std::function<void()>& body, bool notify = true, bool releaseContext = true);

// The loader loads the driver at the first call that needs it. A test may do so itself, and unload it.
bool LoadDriver();
void UnloadDriver();
// An export of the loaded driver, to call it without the loader: Export<BOOL(WINAPI*)(ULONG)>("DrvDeleteContext").
void* DriverExport(const char* name);
template <class Function> Function Export(const char* name) {
    return reinterpret_cast<Function>(DriverExport(name));
}
// The driver's own handle behind a context of the loader.
ULONG DriverHandle(HGLRC context);

struct LoaderOptions {
    bool setNullHandle = false;  // wglMakeCurrent(dc, null) sends handle 0 instead of a release
    bool copyTable = true;       // copy the entries at return and at each callback; else keep the last address
};
LoaderOptions& Loader();
// Stores a pixel format directly, for device contexts that SetPixelFormat refuses.
void StorePixelFormat(HDC dc, int format);

// ---- Screen and windows --------------------------------------------------------------------------------------------

enum class ScreenFormat { Index8, Rgb555, Rgb565, Rgb888, Xrgb8888 };
// Sets the display mode before anything uses the screen: 1600 x 1200, Xrgb8888 at the start.
void SetScreen(int width, int height, ScreenFormat format = ScreenFormat::Xrgb8888);
// Changes the mode under running programs: every surface is lost, WM_DISPLAYCHANGE goes to all top windows.
void ChangeScreenMode(int width, int height, ScreenFormat format);
// A screen pixel as 0x00RRGGBB, whatever the format (5 and 6 bits widened by repeating the high ones).
uint32_t ScreenPixel(int x, int y);
// Writes the screen, or a part of it, as a PNG file. A process with SIM_PICTURE in its environment does so with the
// part where its windows lie before each of its top windows leaves the screen, or else at its end.
bool SaveScreen(const std::string& path, RECT part = {});

// Sends a message as the system does: to the window's hook, then its procedure, on the window's thread.
LRESULT Deliver(HWND window, UINT message, WPARAM wParam = 0, LPARAM lParam = 0);
// Lets a new window get the handle and device context of a destroyed one.
void SetHandleReuse(bool on);

// ---- Card ----------------------------------------------------------------------------------------------------------

// What CMD_GETCHIPVER answers. The driver takes the queue kind from the flags: 0x40 packets, 0x80 the shared buffer.
void SetChip(int index, uint32_t queueFlags = 0x40);
// The answer of one escape command (or of all, for -1) in place of its work: 0 not supported, below 0 failed.
void SetEscapeAnswer(int command, int answer);
void ClearEscapeAnswers();

struct EscapeRecord {
    int escape;                   // 0x1100 or 0x1102
    std::vector<uint32_t> words;  // the request; words[0] is the command of 0x1100
};
std::vector<EscapeRecord> Escapes();  // all since the last ClearEscapes
void ClearEscapes();
int EscapeCount(int command);
void SetShareWords(uint32_t first, uint32_t second);

// The engine runs each submission before the call returns. A delayed one runs `words` words at each wait of the driver
// (Sleep, an escape, a DirectDraw call); 0 stops it.
void SetEngineDelayed(int words);
void FinishEngine();

// The words that the engine received since the last ClearStream, and what was written to a register last.
std::vector<uint32_t> Stream();
void ClearStream();
uint32_t Register(uint32_t address);
// The engine spoils its registers after each submission, as if others had used it. Not so for this process.
void KeepRegisters();
// Switches the engine's drawing off for benchmarks; words are then taken and forgotten.
void SetEngineDrawing(bool on);

struct SurfaceInfo {
    // A BackBuffer is any colour surface that the engine may draw on.
    enum Kind { Primary, BackBuffer, OffScreen, Depth, Texture } kind;
    uint32_t offset;                          // in video memory; the chip address of one in AGP memory
    int width, height, pitch, bytesPerPixel;  // compressed textures: bytes and rows of blocks
    DWORD caps;
    DWORD purpose;  // the reserved word of its description
    bool lost;
};
std::vector<SurfaceInfo> Surfaces();  // the newest last; none in system memory
// One pixel of a surface as it is stored.
uint32_t SurfacePixel(const SurfaceInfo& surface, int x, int y);
// The newest live surface of a kind; fails the test when there is none.
SurfaceInfo FindSurface(SurfaceInfo::Kind kind);

// Takes the exclusive use of the screen as another program would, and gives it back.
void SetScreenOwnedByOther(bool owned);

}  // namespace Sim
