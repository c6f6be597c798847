// The smallest whole program: a window, an OpenGL context and a triangle with a colour at each corner.
#include <GL/gl.h>
#include <windows.h>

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
            SwapBuffers(wglGetCurrentDC());
            break;  // on to the default, which notes that the window is painted
        case WM_DESTROY: PostQuitMessage(0); return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

int WINAPI WinMain(HINSTANCE instance, HINSTANCE, LPSTR, int show) {
    WNDCLASS windowClass = {};
    windowClass.style = CS_OWNDC;  // the context keeps its device context
    windowClass.lpfnWndProc = WindowProc;
    windowClass.hInstance = instance;
    windowClass.hCursor = LoadCursor(NULL, IDC_ARROW);
    windowClass.lpszClassName = "Triangle";
    RegisterClass(&windowClass);
    HWND window =
        CreateWindow("Triangle", "Triangle", WS_OVERLAPPEDWINDOW, 100, 100, 640, 480, NULL, NULL, instance, NULL);

    PIXELFORMATDESCRIPTOR format = {sizeof format, 1};
    format.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
    format.cColorBits = 24;
    HDC dc = GetDC(window);
    SetPixelFormat(dc, ChoosePixelFormat(dc, &format), &format);
    HGLRC context = wglCreateContext(dc);
    if (!wglMakeCurrent(dc, context)) {
        MessageBox(window, "No OpenGL context can be made.", "Triangle", MB_OK | MB_ICONSTOP);
        return 1;
    }

    ShowWindow(window, show);
    MSG message;
    while (GetMessage(&message, NULL, 0, 0) > 0) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    wglMakeCurrent(NULL, NULL);
    wglDeleteContext(context);
    return (int)message.wParam;
}
