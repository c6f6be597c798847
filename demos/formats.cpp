// Prints the pixel formats of a window and the strings of a context.
#include <GL/gl.h>
#include <stdio.h>
#include <windows.h>

static LRESULT CALLBACK WindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_DESTROY) {
        PostQuitMessage(0);
        return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

static void PrintFormats(HDC dc) {
    PIXELFORMATDESCRIPTOR format;
    const int count = DescribePixelFormat(dc, 1, sizeof format, NULL);
    printf("%d pixel formats\n   n  color  alpha  depth  stencil  accum  buffers\n", count);
    for (int i = 1; i <= count; ++i) {
        DescribePixelFormat(dc, i, sizeof format, &format);
        printf("%4d%7d%7d%7d%9d%7d  %s%s\n", i, format.cColorBits, format.cAlphaBits, format.cDepthBits,
               format.cStencilBits, format.cAccumBits, format.dwFlags & PFD_DOUBLEBUFFER ? "two" : "one",
               format.dwFlags & PFD_SUPPORT_OPENGL ? "" : ", by extension only");
    }
}

int main() {
    WNDCLASS windowClass = {};
    windowClass.style = CS_OWNDC;
    windowClass.lpfnWndProc = WindowProc;
    windowClass.hInstance = GetModuleHandle(NULL);
    windowClass.hCursor = LoadCursor(NULL, IDC_ARROW);
    windowClass.hbrBackground = (HBRUSH)GetStockObject(BLACK_BRUSH);
    windowClass.lpszClassName = "Formats";
    RegisterClass(&windowClass);
    HWND window = CreateWindow("Formats", "Pixel formats", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 100, 100, 640, 480, NULL,
                               NULL, windowClass.hInstance, NULL);
    HDC dc = GetDC(window);
    PrintFormats(dc);

    PIXELFORMATDESCRIPTOR wanted = {sizeof wanted, 1};
    wanted.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
    wanted.cColorBits = 24;
    wanted.cDepthBits = 24;
    const int chosen = ChoosePixelFormat(dc, &wanted);
    HGLRC context = SetPixelFormat(dc, chosen, &wanted) ? wglCreateContext(dc) : NULL;
    if (!context || !wglMakeCurrent(dc, context)) {
        MessageBox(window, "No OpenGL context can be made.", "Pixel formats", MB_OK | MB_ICONSTOP);
        return 1;
    }
    printf("\nA context of format %d\n", chosen);
    const struct {
        const char* name;
        GLenum value;
    } strings[] = {
        {"vendor", GL_VENDOR}, {"renderer", GL_RENDERER}, {"version", GL_VERSION}, {"extensions", GL_EXTENSIONS}};
    for (const auto& string : strings) {
        printf("%s: %s\n", string.name, (const char*)glGetString(string.value));
    }

    MSG message;
    while (GetMessage(&message, NULL, 0, 0) > 0) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    wglMakeCurrent(NULL, NULL);
    wglDeleteContext(context);
    return (int)message.wParam;
}
