// A window with a current context, for benchmarks that call OpenGL.
#pragma once

#include <GL/gl.h>
#include <sim.h>

inline void MakeWindowCurrent() {
    static bool made = false;
    if (made) {
        return;
    }
    made = true;
    WNDCLASSA windowClass = {};
    windowClass.style = CS_OWNDC;
    windowClass.lpfnWndProc = DefWindowProcA;
    windowClass.hInstance = GetModuleHandleA(nullptr);
    windowClass.lpszClassName = "Benchmark";
    RegisterClassA(&windowClass);
    HWND window = CreateWindowA("Benchmark", "Benchmark", WS_POPUP | WS_VISIBLE, 0, 0, 640, 480, nullptr, nullptr,
                                windowClass.hInstance, nullptr);
    HDC dc = GetDC(window);
    PIXELFORMATDESCRIPTOR format = {sizeof format, 1, PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER};
    format.cColorBits = 32;
    format.cDepthBits = 24;
    SetPixelFormat(dc, ChoosePixelFormat(dc, &format), &format);
    wglMakeCurrent(dc, wglCreateContext(dc));
    Sim::SetEngineDrawing(false);
}
