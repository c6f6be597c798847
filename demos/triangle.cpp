// The smallest program that draws: a triangle with a colour at each corner.
#include "window.h"

// No matrix is set, so the corners are in clip coordinates from -1 to 1, and the triangle
// stretches with the window. The colours between the corners are interpolated.
static void DrawTriangle() {
    glClearColor(0.1f, 0.1f, 0.15f, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glBegin(GL_TRIANGLES);
    glColor3f(1, 0.2f, 0.1f);
    glVertex2f(-0.8f, -0.7f);
    glColor3f(0.1f, 0.9f, 0.2f);
    glVertex2f(0.8f, -0.7f);
    glColor3f(0.2f, 0.3f, 1);
    glVertex2f(0, 0.8f);
    glEnd();
}

static LRESULT CALLBACK WindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_SIZE: glViewport(0, 0, LOWORD(lParam), HIWORD(lParam)); return 0;
        case WM_PAINT:
            DrawTriangle();
            // The context made current in WinMain supplies the device context, so painting relies
            // on MakeContext having succeeded.
            SwapBuffers(wglGetCurrentDC());
            break;  // on to the default, which notes that the window is painted
        case WM_DESTROY: PostQuitMessage(0); return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

int WINAPI WinMain(HINSTANCE, HINSTANCE, LPSTR, int show) {
    HWND window = MakeWindow("Triangle", WindowProc, 640, 480);
    HGLRC context = MakeContext(window);
    if (!context) {
        return 1;
    }
    ShowWindow(window, show);
    MSG message;
    // GetMessage gives 0 for WM_QUIT and -1 for an error. Both end the loop.
    while (GetMessage(&message, NULL, 0, 0) > 0) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    wglMakeCurrent(NULL, NULL);
    wglDeleteContext(context);
    // For WM_QUIT this is the code given to PostQuitMessage.
    return (int)message.wParam;
}
