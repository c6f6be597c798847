// The window and the OpenGL context that every demo begins with.
#pragma once

#include <GL/gl.h>
#include <windows.h>

// For windows that only wait to be closed.
inline LRESULT CALLBACK QuitWhenClosed(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_DESTROY) {
        PostQuitMessage(0);
        return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

// The window stays hidden until ShowWindow.
inline HWND MakeWindow(const char* title, WNDPROC procedure, int width, int height) {
    WNDCLASS windowClass = {};
    windowClass.style = CS_OWNDC;  // the context keeps its device context
    windowClass.lpfnWndProc = procedure;
    windowClass.hInstance = GetModuleHandle(NULL);
    windowClass.hCursor = LoadCursor(NULL, IDC_ARROW);
    windowClass.lpszClassName = title;
    RegisterClass(&windowClass);
    return CreateWindow(title, title, WS_OVERLAPPEDWINDOW, 100, 100, width, height, NULL, NULL, windowClass.hInstance,
                        NULL);
}

// Makes a context of the window current; null, after a message, when there can be none.
inline HGLRC MakeContext(HWND window) {
    PIXELFORMATDESCRIPTOR format = {sizeof format, 1};
    format.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
    format.cColorBits = 24;
    format.cDepthBits = 24;
    HDC dc = GetDC(window);
    SetPixelFormat(dc, ChoosePixelFormat(dc, &format), &format);
    HGLRC context = wglCreateContext(dc);
    if (!context || !wglMakeCurrent(dc, context)) {
        MessageBox(window, "No OpenGL context can be made.", "OpenGL", MB_OK | MB_ICONSTOP);
        return NULL;
    }
    return context;
}
