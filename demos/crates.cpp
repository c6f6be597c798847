// Crates on a tiled floor that fades into the mist, and a line of text over them: textures with all their levels, lists
// of bitmaps, blending and fog.
#include <math.h>
#include <string.h>

#include <initializer_list>

#include "window.h"

// Renders one still picture with fixed-function OpenGL and then pumps messages. Two textures are
// computed in memory and loaded, the floor and crates are drawn lit and fogged, and a panel of
// text is laid over them in pixel coordinates. The order of the set-up matters: camera, light and
// fog stay in the context for the drawing, and the font relies on the byte alignment that loading
// the textures leaves behind.
const int Width = 640, Height = 480;

// ---- Textures ------------------------------------------------------------------------------------------------------

const int Size = 64;
typedef unsigned char Image[Size][Size][3];

enum { Wood = 1, Tiles = 2 };

// A board's grain: rings that wave a little.
static float Grain(int x, int y) {
    // The result lies between 0 and 1. y / 16 is a whole number, so the grain jumps from board to
    // board: rows 0 to 15 add 0 to the inner phase, rows 16 to 31 add 2.
    return 0.5f + 0.5f * sinf(y * 0.9f + 3 * sinf(x * 0.11f + y / 16 * 2.0f));
}

static void PaintWood(Image image) {
    for (int y = 0; y < Size; ++y) {
        for (int x = 0; x < Size; ++x) {
            // The frame is a border of 6 texels and a diagonal brace.
            const bool frame = x < 6 || y < 6 || x >= Size - 6 || y >= Size - 6 || abs(x - y) < 4;
            const bool gap = !frame && y % 16 == 0;
            // Light stays between 0.3 and 0.95, so the largest product, 225 * 0.95, still fits
            // into a byte.
            const float light = gap ? 0.3f : (frame ? 0.75f : 0.95f) - 0.25f * Grain(x, y);
            image[y][x][0] = (unsigned char)(225 * light);
            image[y][x][1] = (unsigned char)(165 * light);
            image[y][x][2] = (unsigned char)(95 * light);
        }
    }
}

static void PaintTiles(Image image) {
    for (int y = 0; y < Size; ++y) {
        for (int x = 0; x < Size; ++x) {
            // The image holds two by two tiles of 32 texels, with a joint along the first row and
            // column of each.
            const bool dark = (x / 32 + y / 32) % 2 != 0, joint = x % 32 == 0 || y % 32 == 0;
            const int tone = joint ? 90 : dark ? 120 : 225;
            image[y][x][0] = (unsigned char)(tone * 0.85f);
            image[y][x][1] = (unsigned char)(tone * 0.95f);
            image[y][x][2] = (unsigned char)tone;
        }
    }
}

// Each level has half the size of the one before.
static void LoadTexture(GLuint name, void (*paint)(Image)) {
    static Image image;
    paint(image);
    glBindTexture(GL_TEXTURE_2D, name);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    // Rows are packed without padding. With the default alignment of 4, the level of 2 by 2 would
    // be read wrongly, as its rows have 6 bytes and not 8.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    // Sizes run 64, 32 and so on to 1, levels 0 to 6. The mipmap filter needs the whole chain, or
    // the texture counts as incomplete.
    for (int level = 0, size = Size; size > 0; ++level, size /= 2) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGB8, size, size, 0, GL_RGB, GL_UNSIGNED_BYTE, image);
        // The next level is written over the present one. That works because the write position
        // never passes the texels still to be read.
        unsigned char *from = image[0][0], *to = image[0][0];
        for (int y = 0; y < size / 2; ++y) {
            for (int i = 0; i < size / 2 * 3; ++i) {
                // The lower left of four texels to average. For size 64, y = 1 and i = 4 this is
                // 384 + 6 + 1 = 391, the green of texel 2 in row 2.
                const int at = y * 2 * size * 3 + i / 3 * 6 + i % 3;
                *to++ = (unsigned char)((from[at] + from[at + 3] + from[at + size * 3] + from[at + size * 3 + 3]) / 4);
            }
        }
    }
}

// ---- The scene -----------------------------------------------------------------------------------------------------

static void DrawFloor() {
    glBindTexture(GL_TEXTURE_2D, Tiles);
    glNormal3f(0, 1, 0);
    glBegin(GL_QUADS);
    for (int z = -14; z < 4; ++z) {
        for (int x = -9; x < 9; ++x) {
            // Corners run counterclockwise seen from above; the other way round, face culling
            // would remove the floor.
            glTexCoord2f(0, 0), glVertex3f(x, 0, z + 1);
            glTexCoord2f(1, 0), glVertex3f(x + 1, 0, z + 1);
            glTexCoord2f(1, 1), glVertex3f(x + 1, 0, z);
            glTexCoord2f(0, 1), glVertex3f(x, 0, z);
        }
    }
    glEnd();
}

static void DrawCrate(float x, float y, float z, float angle) {
    static const float corners[4][2] = {{-0.5f, -0.5f}, {0.5f, -0.5f}, {0.5f, 0.5f}, {-0.5f, 0.5f}};
    glPushMatrix();
    // The cube is centred on its origin, so half a unit is added and y means the height of its
    // bottom.
    glTranslatef(x, y + 0.5f, z);
    glRotatef(angle, 0, 1, 0);
    for (int side = 0; side < 6; ++side) {
        glPushMatrix();
        // One front face is turned into all six: sides 0 to 3 go round the upright axis, 4 becomes
        // the bottom and 5 the top. The normal turns along.
        side < 4 ? glRotatef(side * 90, 0, 1, 0) : glRotatef(side == 4 ? 90 : -90, 1, 0, 0);
        glNormal3f(0, 0, 1);
        glBegin(GL_QUADS);
        for (int i = 0; i < 4; ++i) {
            glTexCoord2f(corners[i][0] + 0.5f, corners[i][1] + 0.5f);
            glVertex3f(corners[i][0], corners[i][1], 0.5f);
        }
        glEnd();
        glPopMatrix();
    }
    glPopMatrix();
}

static void SetUpScene() {
    const float mist[] = {0.75f, 0.82f, 0.88f, 1}, sun[] = {0.5f, 1, 0.8f, 0}, dim[] = {0.45f, 0.45f, 0.5f, 1};
    glClearColor(mist[0], mist[1], mist[2], 1);
    // Fog and background share a colour, so what is fully fogged merges with the sky.
    glFogfv(GL_FOG_COLOR, mist);
    glFogi(GL_FOG_MODE, GL_LINEAR);
    glFogf(GL_FOG_START, 6);
    glFogf(GL_FOG_END, 18);
    LoadTexture(Wood, PaintWood);
    LoadTexture(Tiles, PaintTiles);

    glMatrixMode(GL_PROJECTION);
    // 0.667 to 0.5 is the ratio of Width to Height; change them together.
    glFrustum(-0.667, 0.667, -0.5, 0.5, 1, 40);
    glMatrixMode(GL_MODELVIEW);
    // Points meet these calls in reverse: turned by -20 degrees, moved down and away, then tilted.
    glRotatef(14, 1, 0, 0);
    glTranslatef(0, -2.2f, -6);
    glRotatef(-20, 0, 1, 0);
    // The position is transformed by the matrix of this moment, so it must follow the camera calls
    // to be fixed to the scene. Its last value, 0, makes it a direction.
    glLightfv(GL_LIGHT0, GL_POSITION, sun);
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, dim);
}

static void DrawScene() {
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    for (GLenum feature : {GL_DEPTH_TEST, GL_TEXTURE_2D, GL_LIGHTING, GL_LIGHT0, GL_FOG, GL_CULL_FACE}) {
        glEnable(feature);
    }
    DrawFloor();
    glBindTexture(GL_TEXTURE_2D, Wood);
    DrawCrate(-1.3f, 0, 0, 12);
    DrawCrate(0, 0, -0.3f, -8);
    // With y = 1 this crate rests on the two before it.
    DrawCrate(-0.7f, 1, -0.2f, 30);
    DrawCrate(2.1f, 0, 1, 50);
    DrawCrate(-3.5f, 0, -4, 5);
    DrawCrate(1.5f, 0, -6, 70);
}

// ---- Text ----------------------------------------------------------------------------------------------------------

const int Font = 1000;  // the list of a letter is this and its code

// Five columns a letter, the lowest bit on top.
static const struct {
    char letter;
    unsigned char columns[5];
} Letters[] = {
    {'A', {0x7E, 0x11, 0x11, 0x11, 0x7E}},
    {'C', {0x3E, 0x41, 0x41, 0x41, 0x22}},
    {'E', {0x7F, 0x49, 0x49, 0x49, 0x41}},
    {'H', {0x7F, 0x08, 0x08, 0x08, 0x7F}},
    {'I', {0x00, 0x41, 0x7F, 0x41, 0x00}},
    {'L', {0x7F, 0x40, 0x40, 0x40, 0x40}},
    {'N', {0x7F, 0x04, 0x08, 0x10, 0x7F}},
    {'R', {0x7F, 0x09, 0x19, 0x29, 0x46}},
    {'S', {0x46, 0x49, 0x49, 0x49, 0x31}},
    {'T', {0x01, 0x01, 0x7F, 0x01, 0x01}},
    {' ', {0, 0, 0, 0, 0}},
};

// Each letter is drawn twice as large as it is given.
static void MakeFont() {
    for (const auto& letter : Letters) {
        unsigned char rows[14][2] = {};
        for (int y = 0; y < 14; ++y) {
            for (int x = 0; x < 10; ++x) {
                // glBitmap takes the bottom row first, so y = 0 tests bit 6. For L that bit is set
                // in all five columns, which makes the first row 0xFF, 0xC0.
                if (letter.columns[x / 2] >> (6 - y / 2) & 1) {
                    rows[y][x / 8] |= 0x80 >> x % 8;
                }
            }
        }
        glNewList(Font + letter.letter, GL_COMPILE);
        // Rows of two bytes need the unpack alignment of 1 set in LoadTexture. The pen moves on by
        // 13, 10 for the letter and 3 for the gap.
        glBitmap(10, 14, 0, 0, 13, 0, rows[0]);
        glEndList();
    }
}

static void WriteLine(const char* text, int x, int y) {
    glMatrixMode(GL_PROJECTION);
    glPushMatrix();
    glLoadIdentity();
    glOrtho(0, Width, 0, Height, -1, 1);
    glMatrixMode(GL_MODELVIEW);
    glPushMatrix();
    glLoadIdentity();
    // Keeps the enables and the list base; colour and blend function stay changed.
    glPushAttrib(GL_ENABLE_BIT | GL_LIST_BIT);
    for (GLenum feature : {GL_DEPTH_TEST, GL_TEXTURE_2D, GL_LIGHTING, GL_FOG, GL_CULL_FACE}) {
        glDisable(feature);
    }
    const int length = (int)strlen(text);
    glEnable(GL_BLEND);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    glColor4f(0.1f, 0.15f, 0.25f, 0.6f);
    // For 26 letters at x = 24 the panel runs from 12 to 371; the last letter ends at 359, so both
    // margins are 12.
    glRecti(x - 12, y - 10, x + length * 13 + 9, y + 24);
    glColor3f(1, 1, 1);
    // The raster position takes over the current colour, so white must be set before it.
    glRasterPos2i(x, y);
    glListBase(Font);
    glCallLists(length, GL_UNSIGNED_BYTE, text);
    glPopAttrib();
    glPopMatrix();
    glMatrixMode(GL_PROJECTION);
    glPopMatrix();
    glMatrixMode(GL_MODELVIEW);
}

int APIENTRY WinMain(HINSTANCE, HINSTANCE, LPSTR, int) {
    const HWND window = MakeWindow("Crates", QuitWhenClosed, Width, Height);
    if (!MakeContext(window)) {
        return 1;
    }
    SetUpScene();
    MakeFont();
    ShowWindow(window, SW_SHOW);
    DrawScene();
    WriteLine("ALL CRATES ARE IN THE HALL", 24, 24);
    SwapBuffers(wglGetCurrentDC());
    MSG message;
    while (GetMessage(&message, NULL, 0, 0)) {
        DispatchMessage(&message);
    }
    return 0;
}
