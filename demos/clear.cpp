// A window that goes through the colours of the rainbow.
#include <GL/gl.h>
#include <math.h>
#include <windows.h>

static LRESULT CALLBACK WindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_DESTROY) {
        PostQuitMessage(0);
        return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

static float Channel(float hue) {
    return 0.5f + 0.5f * cosf(6.2831853f * hue);
}

static void DrawFrame(HDC dc, float hue) {
    glClearColor(Channel(hue), Channel(hue - 1 / 3.0f), Channel(hue - 2 / 3.0f), 1);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(dc);
}

int main() {
    WNDCLASS windowClass = {};
    windowClass.style = CS_OWNDC;
    windowClass.lpfnWndProc = WindowProc;
    windowClass.hInstance = GetModuleHandle(NULL);
    windowClass.hCursor = LoadCursor(NULL, IDC_ARROW);
    windowClass.lpszClassName = "Clear";
    RegisterClass(&windowClass);
    HWND window = CreateWindow("Clear", "Colours", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 100, 100, 640, 480, NULL, NULL,
                               windowClass.hInstance, NULL);
    HDC dc = GetDC(window);

    PIXELFORMATDESCRIPTOR wanted = {sizeof wanted, 1};
    wanted.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
    wanted.cColorBits = 24;
    HGLRC context = SetPixelFormat(dc, ChoosePixelFormat(dc, &wanted), &wanted) ? wglCreateContext(dc) : NULL;
    if (!context || !wglMakeCurrent(dc, context)) {
        MessageBox(window, "No OpenGL context can be made.", "Colours", MB_OK | MB_ICONSTOP);
        return 1;
    }

    MSG message = {};
    for (int frame = 0; frame <= 160 && message.message != WM_QUIT; ++frame) {
        DrawFrame(dc, frame / 256.0f);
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
