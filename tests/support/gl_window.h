// What every OpenGL program begins with: a window, its pixel format and a context.
#pragma once

#include <windows.h>

// A visible window whose client area begins at (100, 50). Its class shares device contexts: each GetDC gives another.
class TestWindow {
public:
    explicit TestWindow(int width = 320, int height = 240, HWND parent = nullptr);
    ~TestWindow();
    TestWindow(const TestWindow&) = delete;
    // Before the object's end, to see what follows.
    void Destroy();

    HWND window;
    HDC dc;
};

class GLWindow : public TestWindow {
public:
    // Format 0 takes the one that the loader chooses for double buffering and a depth buffer.
    explicit GLWindow(int format = 0, int width = 320, int height = 240, HWND parent = nullptr);
};

// With a context that is current on it.
class GLProgram : public GLWindow {
public:
    explicit GLProgram(int format = 0, int width = 320, int height = 240);
    ~GLProgram();

    HGLRC context;
};
