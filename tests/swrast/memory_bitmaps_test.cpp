// Bitmaps in memory, which only the processor draws to: they show what a window does.
#include "support/chips.h"

namespace {

constexpr int Size = 64;

std::vector<uint8_t> DrawSomething() {
    const uint8_t texels[] = {255, 0, 0, 255, 0, 255, 0, 255};
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glRasterPos2f(-0.5f, -1);
    glDrawPixels(2, 1, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glRasterPos2f(0.265625f, -0.765625f);  // in the middle of a pixel
    glPixelZoom(-2, 3);
    glDrawPixels(2, 1, GL_RGBA, GL_UNSIGNED_BYTE, texels);
    glBitmap(8, 1, 0, 3, 0, 0, texels);

    glEnable(GL_DEPTH_TEST);
    constexpr float places[] = {-1, 0, -0.5f, 1, 0, -0.5f, 1, 1, -0.5f, -1, 1, -0.5f};
    glVertexPointer(3, GL_FLOAT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    glColor3f(0, 0, 1);
    glDrawArrays(GL_QUADS, 0, 4);
    glEnable(GL_TEXTURE_2D);
    glColor3f(1, 1, 1);
    glBegin(GL_QUADS);  // behind the first in part
    glTexCoord2f(0, 0), glVertex2f(0, -0.5f);
    glTexCoord2f(1, 0), glVertex2f(1, -0.5f);
    glTexCoord2f(1, 0), glVertex2f(1, 0.5f);
    glTexCoord2f(0, 0), glVertex2f(0, 0.5f);
    glEnd();
    glDisable(GL_TEXTURE_2D);
    glBegin(GL_LINES);
    glVertex2f(-0.95f, -0.95f), glVertex2f(-0.95f, -0.05f);
    glEnd();
    glPointSize(3);
    glBegin(GL_POINTS);
    glVertex2f(-0.484375f, -0.484375f);
    glEnd();

    std::vector<uint8_t> picture(Size * Size * 3);
    glReadPixels(0, 0, Size, Size, GL_RGB, GL_UNSIGNED_BYTE, picture.data());
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    return picture;
}

class MemoryBitmaps : public ChipTest {};
FOR_EACH_CHIP(MemoryBitmaps);
FOR_OTHER_CHIPS(MemoryBitmaps);

TEST_P(MemoryBitmaps, ShowWhatAWindowDoes) {
    const std::vector<uint8_t> expected = [] {
        const TestWindow window({.client = {0, 0, Size, Size}});
        return DrawSomething();
    }();
    for (const int height : {Size, -Size}) {  // from the bottom, and from the top
        const TestBitmap bitmap(1, Size, height);
        const HGLRC context = wglCreateContext(bitmap.dc);
        ASSERT_TRUE(wglMakeCurrent(bitmap.dc, context));
        EXPECT_EQ(DrawSomething(), expected) << height;
        const int lowest = height > 0 ? 0 : Size - 1;
        EXPECT_EQ(bitmap.pixels[lowest * Size + Size / 4] & 0xFFFFFF, 0xFF0000u);
        wglMakeCurrent(nullptr, nullptr);
        wglDeleteContext(context);
    }
}

}  // namespace
