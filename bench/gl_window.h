// A window with a current context, for benchmarks that call OpenGL. The engine's own work is left out.
#pragma once

#include <GL/gl.h>
#include <sim.h>

class GlWindow {
public:
    explicit GlWindow(int depthBits = 24) {
        WNDCLASSA windowClass = {};
        windowClass.style = CS_OWNDC;
        windowClass.lpfnWndProc = DefWindowProcA;
        windowClass.hInstance = GetModuleHandleA(nullptr);
        windowClass.lpszClassName = "Benchmark";
        RegisterClassA(&windowClass);
        window = CreateWindowA("Benchmark", "Benchmark", WS_POPUP | WS_VISIBLE, 0, 0, 640, 480, nullptr, nullptr,
                               windowClass.hInstance, nullptr);
        HDC dc = GetDC(window);
        PIXELFORMATDESCRIPTOR format = {sizeof format, 1, PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER};
        format.cColorBits = 32;
        format.cDepthBits = BYTE(depthBits);
        SetPixelFormat(dc, ChoosePixelFormat(dc, &format), &format);
        wglMakeCurrent(dc, wglCreateContext(dc));
        Sim::SetEngineDrawing(false);
    }
    ~GlWindow() {
        wglDeleteContext(wglGetCurrentContext());
        DestroyWindow(window);
        Sim::UnloadDriver();  // the next one may find another chip
    }
    GlWindow(const GlWindow&) = delete;

private:
    HWND window;
};
