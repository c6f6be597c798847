// A window that goes through the colours of the rainbow.
#include <math.h>

#include "window.h"

static float Channel(float hue) {
    return 0.5f + 0.5f * cosf(6.2831853f * hue);
}

static void DrawFrame(HDC dc, float hue) {
    glClearColor(Channel(hue), Channel(hue - 1 / 3.0f), Channel(hue - 2 / 3.0f), 1);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(dc);
}

int main() {
    HWND window = MakeWindow("Colours", QuitWhenClosed, 640, 480);
    HGLRC context = MakeContext(window);
    if (!context) {
        return 1;
    }
    ShowWindow(window, SW_SHOWNORMAL);

    MSG message = {};
    for (int frame = 0; frame <= 160 && message.message != WM_QUIT; ++frame) {
        DrawFrame(wglGetCurrentDC(), frame / 256.0f);
        Sleep(20);
        while (PeekMessage(&message, NULL, 0, 0, PM_REMOVE) && message.message != WM_QUIT) {
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    }
    wglMakeCurrent(NULL, NULL);
    wglDeleteContext(context);
    return (int)message.wParam;
}
