// What every OpenGL program begins with.
#pragma once

#include <windows.h>

// A visible window with a pixel format. Its class shares device contexts: each GetDC gives another one.
class GLWindow {
public:
    // Format 0 takes the one that the loader chooses for double buffering and a depth buffer.
    explicit GLWindow(int format = 0, int width = 320, int height = 240, HWND parent = nullptr);
    ~GLWindow();
    GLWindow(const GLWindow&) = delete;
    // Before the object's end, to see what its end does.
    void Destroy();

    HWND window;
    HDC dc;
};

// A context that is current on a window of its own.
class GLProgram : public GLWindow {
public:
    explicit GLProgram(int format = 0, int width = 320, int height = 240);
    ~GLProgram();

    HGLRC context;
};
