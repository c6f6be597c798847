/*
 * Opens the window, pixel format and context that OpenGL tests draw with, each class adding one
 * step in its constructor. Destruction runs the other way, so the context goes before its window.
 */
#include "support/gl_window.h"

#include <gtest/gtest.h>

static constexpr char ClassName[] = "GL window";

TestWindow::TestWindow(int width, int height, HWND parent) {
    WNDCLASSA windowClass = {};
    windowClass.lpfnWndProc = DefWindowProcA;
    windowClass.lpszClassName = ClassName;
    // Fails while another of these windows keeps the class registered, which then serves this one
    // as well.
    RegisterClassA(&windowClass);
    const DWORD style = (parent ? WS_CHILD : WS_POPUP) | WS_VISIBLE;
    window = CreateWindowA(ClassName, "", style, 100, 50, width, height, parent, nullptr, nullptr, nullptr);
    EXPECT_TRUE(window);
    dc = GetDC(window);
}

void TestWindow::Destroy() {
    // A second call does nothing, so the destructor may follow an early Destroy.
    if (IsWindow(window)) {
        ReleaseDC(window, dc);
        EXPECT_TRUE(DestroyWindow(window));
    }
}

TestWindow::~TestWindow() {
    Destroy();
    UnregisterClassA(ClassName, nullptr);  // refused while other windows have it
}

GLWindow::GLWindow(int format, int width, int height, HWND parent) : TestWindow(width, height, parent) {
    PIXELFORMATDESCRIPTOR wanted = {sizeof wanted, 1, PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER};
    wanted.cColorBits = 32;
    wanted.cDepthBits = 24;
    EXPECT_TRUE(SetPixelFormat(dc, format ? format : ChoosePixelFormat(dc, &wanted), &wanted));
}

GLProgram::GLProgram(int format, int width, int height) : GLWindow(format, width, height) {
    context = wglCreateContext(dc);
    EXPECT_TRUE(wglMakeCurrent(dc, context));
}

GLProgram::~GLProgram() {
    // Releases the context from the thread before it is deleted.
    wglMakeCurrent(nullptr, nullptr);
    wglDeleteContext(context);
}
