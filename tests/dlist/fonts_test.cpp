// Text as programs of the time write it: a font of the system as lists of bitmaps.
#include <cstring>

#include "support/chips.h"

namespace {

// Where the text ends that begins at the left edge, and how many pixels it has.
struct Extent {
    float end;
    int pixels;
};
Extent Write(const char* text) {
    glClear(GL_COLOR_BUFFER_BIT);
    glRasterPos2f(-1, 0);
    glListBase(1000);
    glCallLists(GLsizei(strlen(text)), GL_UNSIGNED_BYTE, text);
    float place[4];
    glGetFloatv(GL_CURRENT_RASTER_POSITION, place);
    return {place[0], DrawnPicture().Count(0xFFFFFF)};
}

TEST(Fonts, BecomeLists) {
    const TestWindow window;
    const HFONT font = CreateFont(-24, 0, 0, 0, FW_BOLD, FALSE, FALSE, FALSE, ANSI_CHARSET, OUT_TT_PRECIS,
                                  CLIP_DEFAULT_PRECIS, DEFAULT_QUALITY, FF_DONTCARE | DEFAULT_PITCH, "Courier New");
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 100);
    ASSERT_TRUE(wglUseFontBitmaps(window.dc, 32, 96, 1000 + 32));  // the system's usual font
    const Extent usual = Write("Wide");
    SelectObject(window.dc, font);
    ASSERT_TRUE(wglUseFontBitmaps(window.dc, 32, 96, 1000 + 32));
    const Extent wide = Write("Wide"), narrow = Write("iiii"), spaces = Write("    ");
    EXPECT_GT(usual.end, 20);
    EXPECT_GT(wide.end, usual.end);
    EXPECT_GT(wide.pixels, usual.pixels);
    EXPECT_GT(wide.pixels, narrow.pixels);
    EXPECT_EQ(wide.end, narrow.end);  // all letters of this one are equally wide
    EXPECT_EQ(wide.end, spaces.end);
    EXPECT_EQ(spaces.pixels, 0);
    GLint rowLength = 0;
    glGetIntegerv(GL_UNPACK_ROW_LENGTH, &rowLength);
    EXPECT_EQ(rowLength, 100);

    wglMakeCurrent(nullptr, nullptr);
    EXPECT_FALSE(wglUseFontBitmaps(window.dc, 32, 96, 1));
    DeleteObject(font);
}

}  // namespace
