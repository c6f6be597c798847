// A painting of plain colours: glClear fills what the scissor leaves open.
#include "window.h"

// Paints a picture without any geometry: each rectangle is a scissor box that a clear fills with
// one colour, in window pixels counted from the lower left corner. Paint runs once, before the
// message loop.
const int Width = 640, Height = 640;

static void Fill(int left, int bottom, int right, int top, float red, float green, float blue) {
    // glScissor wants a width and a height, so the red field from 164, 276 to 640, 640 becomes a
    // box of 476 by 364.
    glScissor(left, bottom, right - left, top - bottom);
    glClearColor(red, green, blue, 1);
    glClear(GL_COLOR_BUFFER_BIT);
}

// The black lines are what shows between the fields.
static void Paint() {
    const struct {
        int left, bottom, right, top;
        float red, green, blue;
    } fields[] = {
        {0, 472, 148, 640, 0.93f, 0.92f, 0.88f},   {0, 276, 148, 456, 0.90f, 0.90f, 0.87f},
        {164, 276, 640, 640, 0.84f, 0.10f, 0.09f}, {0, 0, 148, 260, 0.08f, 0.25f, 0.58f},
        {164, 0, 560, 260, 0.93f, 0.92f, 0.88f},   {576, 128, 640, 260, 0.91f, 0.91f, 0.88f},
        {576, 0, 640, 104, 0.96f, 0.81f, 0.16f},
    };
    glEnable(GL_SCISSOR_TEST);
    // The dark fill comes first, as each later clear overwrites what lies in its box.
    Fill(0, 0, Width, Height, 0.07f, 0.07f, 0.08f);
    for (const auto& field : fields) {
        Fill(field.left, field.bottom, field.right, field.top, field.red, field.green, field.blue);
    }
}

int main() {
    HWND window = MakeWindow("Plain colours", QuitWhenClosed, Width, Height);
    HGLRC context = MakeContext(window);
    if (!context) {
        return 1;
    }
    ShowWindow(window, SW_SHOWNORMAL);
    Paint();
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
