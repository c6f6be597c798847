// What most tests begin with: a window with a pixel format and a context, made as ordinary programs make them.
#pragma once

#include <GL/gl.h>
#include <gtest/gtest.h>
#include <sim.h>

#include <string>

struct WindowOptions {
    RECT client = {100, 50, 356, 306};  // the client area on the screen, or in the parent
    const char* title = "Test";
    const char* className = "TestWindow";
    DWORD style = WS_POPUP | WS_VISIBLE;
    HWND parent = nullptr;
    WNDPROC procedure = DefWindowProcA;
    UINT classStyle = CS_OWNDC;
    int pixelFormat = 0;  // 0 for a usual one: two buffers, 24 bits of depth, 8 of stencil
    bool context = true;  // false: only the window, without a pixel format
};

// The context is current on the thread that makes the window. The end, which must come on the same thread, takes all
// away; a test that deletes the context itself sets it to null.
struct TestWindow {
    explicit TestWindow(const WindowOptions& options = {});
    ~TestWindow();
    TestWindow(const TestWindow&) = delete;

    // One pixel of the screen as 0x00RRGGBB, counted from the upper left corner of the client area.
    uint32_t ScreenPixel(int x, int y) const;

    HWND window;
    HDC dc = nullptr;
    HGLRC context = nullptr;

private:
    std::string className;
};

// A device context that draws into a bitmap, whose rows run from the bottom unless the height is negative. Its pixel
// format is one that programs can't choose for bitmaps; the system may keep one from earlier.
struct TestBitmap {
    explicit TestBitmap(int pixelFormat, int width = 64, int height = 64, WORD bits = 32);
    ~TestBitmap();
    TestBitmap(const TestBitmap&) = delete;

    HDC dc;
    uint32_t* pixels = nullptr;

private:
    HBITMAP bitmap;
    HGDIOBJ former;
};

// Runs the window procedures for all messages that wait; false when the thread is to end.
bool PumpMessages();

// One pixel of the current read buffer as 0xAARRGGBB, counted from the lower left corner.
uint32_t ReadPixel(int x, int y);

// A function that wglGetProcAddress answers, with its type from glext.h or wglext.h.
template <class Function> Function ExtensionProc(const char* name) {
    return reinterpret_cast<Function>(reinterpret_cast<void*>(wglGetProcAddress(name)));
}
