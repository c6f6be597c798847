/*
 * Makes and removes the windows, contexts and bitmaps that tests draw into, and reads single
 * pixels back. A TestWindow registers its class, creates the window and, if asked, sets a pixel
 * format, creates a context and makes it current; its destructor undoes this in the opposite
 * order. TestBitmap does the same for a memory device context with a bitmap selected into it.
 */
#include "support/test_window.h"

static int ChooseUsualFormat(HDC dc) {
    PIXELFORMATDESCRIPTOR wanted = {sizeof wanted, 1};
    wanted.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
    wanted.cColorBits = GetDeviceCaps(dc, BITSPIXEL);
    wanted.cDepthBits = 24;
    wanted.cStencilBits = 8;
    return ChoosePixelFormat(dc, &wanted);
}

// The class name is copied because the destructor needs it, when the options may be gone.
TestWindow::TestWindow(const WindowOptions& options) : className(options.className) {
    WNDCLASSEXA windowClass = {sizeof windowClass, options.classStyle, options.procedure};
    windowClass.hInstance = GetModuleHandleA(nullptr);
    windowClass.hbrBackground = static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH));
    windowClass.lpszClassName = options.className;
    RegisterClassExA(&windowClass);  // fails without harm for a second window of the class

    RECT frame = options.client;
    // The options give the client area, while CreateWindowExA wants the outer frame.
    AdjustWindowRectEx(&frame, options.style, FALSE, 0);
    window = CreateWindowExA(0, options.className, options.title, options.style, frame.left, frame.top,
                             frame.right - frame.left, frame.bottom - frame.top, options.parent, nullptr,
                             windowClass.hInstance, nullptr);
    EXPECT_TRUE(window);
    dc = GetDC(window);
    if (options.context) {
        // The format has to be set before wglCreateContext, which fails on a device context
        // without one.
        EXPECT_TRUE(SetPixelFormat(dc, options.pixelFormat ? options.pixelFormat : ChooseUsualFormat(dc), nullptr));
        context = wglCreateContext(dc);
        EXPECT_TRUE(wglMakeCurrent(dc, context));
    }
}

TestWindow::~TestWindow() {
    if (context) {
        // The test may have made another context current, which then stays so.
        if (wglGetCurrentContext() == context) {
            wglMakeCurrent(nullptr, nullptr);
        }
        EXPECT_TRUE(wglDeleteContext(context));
    }
    ReleaseDC(window, dc);
    DestroyWindow(window);
    // Fails while another window of the class exists, so the last one removes it.
    UnregisterClassA(className.c_str(), GetModuleHandleA(nullptr));
}

uint32_t TestWindow::ScreenPixel(int x, int y) const {
    POINT point = {x, y};
    ClientToScreen(window, &point);
    return Sim::ScreenPixel(point.x, point.y);
}

TestBitmap::TestBitmap(int pixelFormat, int width, int height, WORD bits) : dc(CreateCompatibleDC(nullptr)) {
    const BITMAPINFO info = {{sizeof info.bmiHeader, width, height, 1, bits}, {}};
    bitmap = CreateDIBSection(dc, &info, DIB_RGB_COLORS, reinterpret_cast<void**>(&pixels), nullptr, 0);
    former = SelectObject(dc, bitmap);
    Sim::StorePixelFormat(dc, pixelFormat);
}

TestBitmap::~TestBitmap() {
    // A bitmap can't be deleted while it is selected into a device context.
    SelectObject(dc, former);
    DeleteObject(bitmap);
    DeleteDC(dc);
}

bool PumpMessages() {
    MSG message;
    while (PeekMessageA(&message, nullptr, 0, 0, PM_REMOVE)) {
        if (message.message == WM_QUIT) {
            return false;
        }
        TranslateMessage(&message);
        DispatchMessageA(&message);
    }
    return true;
}

uint32_t ReadPixel(int x, int y) {
    GLubyte color[4] = {};
    glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, color);
    // Bytes (100, 50, 200, 255) give 0xFF6432C8. Alpha is made unsigned first, as it reaches the
    // top bit.
    return static_cast<uint32_t>(color[3]) << 24 | color[0] << 16 | color[1] << 8 | color[2];
}
