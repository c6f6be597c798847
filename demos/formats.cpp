// Writes the pixel formats of a window and the strings of its context into the window, as text by lists of bitmaps.
#include <stdarg.h>
#include <stdio.h>
#include <string.h>

#include "window.h"

// Lists the pixel formats that a device context offers, then the vendor, renderer, version and
// extensions of OpenGL, both on the console and in the window. The line number is handed along:
// WriteFormats returns the first line that WriteStrings may use. Text needs the font lists, the
// list base and the pixel projection that main sets up beforehand.
const int Width = 800, Height = 600, LineHeight = 15;

static void MakeFont(HDC dc, GLuint lists) {
    // A negative height asks for the height of the characters, not of the cell. The fixed pitch
    // keeps the columns in line.
    const HFONT font = CreateFont(-13, 0, 0, 0, FW_NORMAL, FALSE, FALSE, FALSE, ANSI_CHARSET, OUT_TT_PRECIS,
                                  CLIP_DEFAULT_PRECIS, DEFAULT_QUALITY, FF_DONTCARE | DEFAULT_PITCH, "Courier New");
    const HGDIOBJ former = SelectObject(dc, font);
    // Glyph 32 goes to list lists + 32, so with a list base equal to lists a character's code
    // finds its own list.
    wglUseFontBitmaps(dc, 32, 96, lists + 32);
    // A font must not be deleted while it is selected.
    SelectObject(dc, former);
    DeleteObject(font);
}

// Also prints the line.
static void Write(int x, int line, const char* format, ...) {
    char text[200];
    va_list values;
    va_start(values, format);
    vsnprintf(text, sizeof text, format, values);
    va_end(values);
    puts(text);
    glRasterPos2i(x, Height - 50 - line * LineHeight);
    glCallLists((GLsizei)strlen(text), GL_UNSIGNED_BYTE, text);
}

static int WriteFormats(HDC dc) {
    PIXELFORMATDESCRIPTOR format;
    // Without a descriptor the call just returns the highest index; formats count from 1.
    const int count = DescribePixelFormat(dc, 1, sizeof format, NULL), chosen = GetPixelFormat(dc);
    glColor3f(1, 0.8f, 0.4f);
    Write(20, 0, "  n  color  alpha  depth  stencil  accum  buffers");
    for (int i = 1; i <= count; ++i) {
        DescribePixelFormat(dc, i, sizeof format, &format);
        i == chosen ? glColor3f(0.5f, 1, 0.6f) : glColor3f(0.85f, 0.88f, 0.95f);
        Write(20, i, "%3d%7d%7d%7d%9d%7d  %s%s%s", i, format.cColorBits, format.cAlphaBits, format.cDepthBits,
              format.cStencilBits, format.cAccumBits, format.dwFlags & PFD_DOUBLEBUFFER ? "two" : "one",
              format.dwFlags & PFD_SUPPORT_OPENGL ? "" : ", by extension only", i == chosen ? "  <- this window" : "");
    }
    // Skips the heading, the formats and one empty line.
    return count + 2;
}

// As many words of a text as fit into a line; answers the rest.
static const char* WriteWords(int line, const char* text) {
    const int room = 90;
    int length = (int)strlen(text);
    if (length > room) {
        // Starts at text[90], so a line may hold 90 characters if a space follows them.
        for (length = room; length > 0 && text[length] != ' '; --length) {
        }
    }
    Write(20, line, "%.*s", length, text);
    // The space at the break is dropped; at the end of the text nothing is skipped and the rest is
    // empty.
    return text + length + (text[length] == ' ');
}

static void WriteStrings(int line) {
    glColor3f(1, 0.8f, 0.4f);
    Write(20, line++, "%s, %s, OpenGL %s", glGetString(GL_VENDOR), glGetString(GL_RENDERER), glGetString(GL_VERSION));
    glColor3f(0.6f, 0.66f, 0.8f);
    for (const char* rest = (const char*)glGetString(GL_EXTENSIONS); *rest;) {
        rest = WriteWords(line++, rest);
    }
}

int main() {
    HWND window = MakeWindow("Pixel formats", QuitWhenClosed, Width, Height);
    HGLRC context = MakeContext(window);
    if (!context) {
        return 1;
    }
    ShowWindow(window, SW_SHOWNORMAL);
    const HDC dc = wglGetCurrentDC();
    MakeFont(dc, 1000);
    glListBase(1000);
    glClearColor(0.08f, 0.1f, 0.16f, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glOrtho(0, Width, 0, Height, -1, 1);
    WriteStrings(WriteFormats(dc));
    SwapBuffers(dc);

    MSG message;
    while (GetMessage(&message, NULL, 0, 0) > 0) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    wglMakeCurrent(NULL, NULL);
    wglDeleteContext(context);
    return (int)message.wParam;
}
