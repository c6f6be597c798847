// Prints the pixel formats of a window and the strings of a context.
#include <stdio.h>

#include "window.h"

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
    HWND window = MakeWindow("Pixel formats", QuitWhenClosed, 640, 480);
    PrintFormats(GetDC(window));
    HGLRC context = MakeContext(window);
    if (!context) {
        return 1;
    }
    printf("\nA context of format %d\n", GetPixelFormat(wglGetCurrentDC()));
    const struct {
        const char* name;
        GLenum value;
    } strings[] = {
        {"vendor", GL_VENDOR}, {"renderer", GL_RENDERER}, {"version", GL_VERSION}, {"extensions", GL_EXTENSIONS}};
    for (const auto& string : strings) {
        printf("%s: %s\n", string.name, (const char*)glGetString(string.value));
    }

    ShowWindow(window, SW_SHOWNORMAL);
    glClear(GL_COLOR_BUFFER_BIT);
    SwapBuffers(wglGetCurrentDC());
    MSG message;
    while (GetMessage(&message, NULL, 0, 0) > 0) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    wglMakeCurrent(NULL, NULL);
    wglDeleteContext(context);
    return (int)message.wParam;
}
