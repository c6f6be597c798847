// The end of a famous game of chess. Every piece is a display list that is named by its letter, so that the whole
// position is drawn like a line of text; so are the real texts, in fonts of the system.
#include <math.h>
#include <string.h>

#include "window.h"

// Draws one still picture of a chess position on a polished board, with labels and captions.
// WinMain makes the window and the context, SetUpScene sets matrices and light and compiles all
// shapes and fonts into display lists, and DrawScene plays them back once before the message loop
// begins. Lists call other lists: a ball is part of several pieces, and a shape is shared by both
// colors. Strings become drawings through glListBase and glCallLists, which add each character's
// code to a base number.
const int Width = 960, Height = 720;
const float Pi = 3.14159265f;

// The bases lie far enough apart for the codes added to them. Shapes end at 100 + 'R' = 182, the
// notation runs from 200 + '/' = 247 to 200 + 'r' = 314, and each font fills 32 to 127 after its
// base.
enum List {
    Ball = 1,  // in units of its radius
    Table,
    Board,
    Shapes = 100,    // and the letter of a piece
    Position = 200,  // and a character of the position's notation
    LargeFont = 1000,
    SmallFont = 2000,
};

// ---- Turned pieces -------------------------------------------------------------------------------------------------

struct Point {
    // A point of a piece's outline: its distance from the upright axis, and its height on it.
    float radius, height;
};

// A smooth curve through the points, with as many more points between them.
static Point Between(const Point* points, int count, float t) {
    // The whole part of t names the point before the place, the fraction says how far it is to the
    // next. t has to lie between 0 and count - 1.
    const int i = (int)t;
    const float f = t - i;
    // The curve also needs a neighbor on either side. At the ends, where there is none, the end
    // point itself stands in.
    const Point &a = points[i > 0 ? i - 1 : 0], &b = points[i], &c = points[i + 1 < count ? i + 1 : count - 1],
                &d = points[i + 2 < count ? i + 2 : count - 1];
    // The weights add up to 1. Halfway, at f = 0.5, they are -0.0625, 0.5625, 0.5625 and -0.0625;
    // at f = 0 only b counts, so the curve passes through the points.
    const float wa = f * (f * (2 - f) - 1) / 2, wb = (f * f * (3 * f - 5) + 2) / 2, wc = f * (f * (4 - 3 * f) + 1) / 2,
                wd = f * f * (f - 1) / 2;
    // Negative weights can carry the curve past the axis where an outline closes; a radius below 0
    // would turn the surface inside out.
    return {fmaxf(wa * a.radius + wb * b.radius + wc * c.radius + wd * d.radius, 0),
            wa * a.height + wb * b.height + wc * c.height + wd * d.height};
}

static void Turn(const Point* points, int count) {
    // Each gap between two points becomes 4 rings of 32 quads. The foot with its 8 points has 7 *
    // 4 = 28 rings, which makes 896 quads.
    const int steps = 4, columns = 32;
    for (int row = 0; row < (count - 1) * steps; ++row) {
        glBegin(GL_QUAD_STRIP);
        // The last column repeats the first one, a full turn later, and closes the ring.
        for (int column = 0; column <= columns; ++column) {
            const float x = cosf(2 * Pi * column / columns), z = sinf(2 * Pi * column / columns);
            for (int end = 1; end >= 0; --end) {
                const float t = (float)(row + end) / steps;
                // The direction of the curve comes from the places 0.1 before and after, held
                // within the outline at its ends.
                const Point point = Between(points, count, t), before = Between(points, count, fmaxf(t - 0.1f, 0)),
                            after = Between(points, count, fminf(t + 0.1f, count - 1.001f));
                // The curve's direction turned by a right angle. On an upright wall the radius
                // stays the same, so the normal points straight outward; where the radius shrinks
                // it also points up. Outlines therefore have to run from bottom to top, or the
                // normals point inward. Their length isn't 1, which GL_NORMALIZE makes good.
                const float outward = after.height - before.height, upward = before.radius - after.radius;
                glNormal3f(outward * x, upward, outward * z);
                glVertex3f(point.radius * x, point.height, point.radius * z);
            }
        }
        glEnd();
    }
}

template <int Count> static void Turn(const Point (&points)[Count]) {
    Turn(points, Count);
}

static void Place(GLuint list, float x, float y, float z, float size) {
    // Keeps the move and the scale from reaching what the caller draws next.
    glPushMatrix();
    glTranslatef(x, y, z);
    glScalef(size, size, size);
    glCallList(list);
    glPopMatrix();
}

static void DrawFoot() {
    // Ends at radius 0.18 and height 0.34, where the bodies of all turned pieces begin, so that no
    // gap shows. Change them together.
    static const Point foot[] = {{0.38f, 0},     {0.39f, 0.05f}, {0.38f, 0.1f},  {0.33f, 0.13f},
                                 {0.34f, 0.17f}, {0.31f, 0.21f}, {0.24f, 0.25f}, {0.18f, 0.34f}};
    Turn(foot);
}

static void DrawPawn() {
    static const Point body[] = {{0.18f, 0.34f}, {0.12f, 0.5f}, {0.11f, 0.64f}, {0.2f, 0.68f}, {0.1f, 0.72f}};
    DrawFoot();
    Turn(body);
    Place(Ball, 0, 0.86f, 0, 0.18f);
}

static void DrawRook() {
    // From the rim at height 1 the outline goes back down to 0.93 and in to the axis: the tower is
    // hollow on top.
    static const Point body[] = {{0.18f, 0.34f}, {0.17f, 0.5f}, {0.17f, 0.8f},  {0.25f, 0.88f},
                                 {0.25f, 1},     {0.18f, 1},    {0.18f, 0.93f}, {0, 0.93f}};
    DrawFoot();
    Turn(body);
    for (int i = 0; i < 6; ++i) {
        // Six balls, 60 degrees apart, on the middle of the rim between the radii 0.18 and 0.25.
        Place(Ball, 0.21f * cosf(i * Pi / 3), 1.02f, 0.21f * sinf(i * Pi / 3), 0.06f);
    }
}

static void DrawBishop() {
    static const Point body[] = {{0.18f, 0.34f}, {0.12f, 0.55f}, {0.1f, 0.85f},  {0.2f, 0.9f},
                                 {0.12f, 0.95f}, {0.17f, 1.08f}, {0.12f, 1.24f}, {0.03f, 1.36f}};
    DrawFoot();
    Turn(body);
    Place(Ball, 0, 1.4f, 0, 0.06f);
}

static void DrawQueen() {
    static const Point body[] = {{0.18f, 0.34f}, {0.13f, 0.6f},  {0.1f, 1},      {0.22f, 1.06f}, {0.11f, 1.12f},
                                 {0.16f, 1.3f},  {0.23f, 1.46f}, {0.17f, 1.48f}, {0, 1.53f}};
    DrawFoot();
    Turn(body);
    for (int i = 0; i < 9; ++i) {
        Place(Ball, 0.2f * cosf(i * Pi / 4.5f), 1.48f, 0.2f * sinf(i * Pi / 4.5f), 0.045f);
    }
    Place(Ball, 0, 1.58f, 0, 0.07f);
}

static void DrawKing() {
    static const Point body[] = {{0.18f, 0.34f}, {0.14f, 0.6f}, {0.11f, 1.1f}, {0.23f, 1.16f}, {0.12f, 1.22f},
                                 {0.17f, 1.4f},  {0.2f, 1.55f}, {0.12f, 1.6f}, {0, 1.62f}};
    static const Point arm[] = {{0, -1}, {0.35f, -1}, {0.18f, 0}, {0.35f, 1}, {0, 1}};
    DrawFoot();
    Turn(body);
    // The same double arm twice, upright and then turned by 90 degrees, makes the cross. Scaled by
    // 0.12 it reaches from 1.62, the top of the body, to 1.86.
    for (int i = 0; i < 2; ++i) {
        glPushMatrix();
        glTranslatef(0, 1.74f, 0);
        glRotatef(90 * i, 0, 0, 1);
        glScalef(0.12f, 0.12f, 0.12f);
        Turn(arm);
        glPopMatrix();
    }
}

// The head is carved: its outline runs along the mane and along the throat, and is thickest between the two.
static void DrawKnight() {
    // Points with the same index face each other across the head, so both outlines need the same
    // count; the loops below rely on 10.
    static const float mane[][2] = {{-0.2f, 0.3f},   {-0.26f, 0.5f}, {-0.26f, 0.72f}, {-0.2f, 0.95f}, {-0.1f, 1.1f},
                                    {-0.03f, 1.26f}, {0.05f, 1.1f},  {0.18f, 0.98f},  {0.33f, 0.82f}, {0.36f, 0.73f}};
    static const float throat[][2] = {{0.2f, 0.3f},   {0.21f, 0.42f}, {0.15f, 0.54f}, {0.08f, 0.64f}, {0.04f, 0.72f},
                                      {0.05f, 0.76f}, {0.1f, 0.76f},  {0.17f, 0.7f},  {0.26f, 0.64f}, {0.33f, 0.66f}};
    DrawFoot();
    for (int side = -1; side <= 1; side += 2) {
        for (int half = 0; half < 2; ++half) {
            glBegin(GL_QUAD_STRIP);
            for (int i = 0; i < 10; ++i) {
                // Each side is made of two strips from the middle line, one to the mane and one to
                // the throat. For i = 0 the edges (-0.2, 0.3) and (0.2, 0.3) give the middle (0,
                // 0.3), which stands out by 0.15, while the edge stands out by 0.03.
                const float *edge = half ? throat[i] : mane[i], *other = half ? mane[i] : throat[i];
                const float outX = edge[0] - other[0], outY = edge[1] - other[1];
                glNormal3f(0, 0, side);
                glVertex3f((edge[0] + other[0]) / 2, (edge[1] + other[1]) / 2, side * (0.15f - 0.007f * i));
                glNormal3f(outX, outY, side * 0.1f);
                glVertex3f(edge[0], edge[1], side * 0.03f);
            }
            glEnd();
        }
    }
    // The two sides end 0.03 from the middle plane; these strips close the gap between them along
    // both outlines.
    for (int half = 0; half < 2; ++half) {
        const float(*edge)[2] = half ? throat : mane, (*other)[2] = half ? mane : throat;
        glBegin(GL_QUAD_STRIP);
        for (int i = 0; i < 10; ++i) {
            glNormal3f(edge[i][0] - other[i][0], edge[i][1] - other[i][1], 0);
            glVertex3f(edge[i][0], edge[i][1], -0.03f);
            glVertex3f(edge[i][0], edge[i][1], 0.03f);
        }
        glEnd();
    }
}

// ---- The position --------------------------------------------------------------------------------------------------
// Written as players write it: rows from the far side, large letters for white, and numbers for empty squares.

const char Opera[] = "1n1Rkb1r/p4ppp/4q3/4p1B1/4P3/8/PPP2PPP/2K5";

static void MakePieces() {
    const struct {
        char letter;
        void (*draw)();
    } pieces[] = {{'P', DrawPawn},   {'R', DrawRook},  {'N', DrawKnight},
                  {'B', DrawBishop}, {'Q', DrawQueen}, {'K', DrawKing}};
    Point ball[9];
    // Half a circle from (0, -1) over (1, 0) to (0, 1): radius 1, so that the size given to Place
    // is the ball's radius.
    for (int i = 0; i < 9; ++i) {
        ball[i].radius = sinf(Pi * i / 8);
        ball[i].height = -cosf(Pi * i / 8);
    }
    glNewList(Ball, GL_COMPILE);
    Turn(ball);
    glEndList();
    for (const auto& piece : pieces) {
        // The shape has no color, so that both sides can use it.
        glNewList(Shapes + piece.letter, GL_COMPILE);
        piece.draw();
        glEndList();
        for (int black = 0; black < 2; ++black) {
            // Black gets the small letter: 'P' is 80 and becomes 'p', 112, so its list is 312.
            glNewList(Position + (black ? piece.letter - 'A' + 'a' : piece.letter), GL_COMPILE);
            black ? glColor3f(0.2f, 0.13f, 0.12f) : glColor3f(0.95f, 0.87f, 0.7f);
            glPushMatrix();
            // The two angles differ by 180 degrees, so the armies face each other.
            glRotatef(black ? 60 : -120, 0, 1, 0);
            glCallList(Shapes + piece.letter);
            glPopMatrix();
            // Left in force on purpose, after the matrix is restored: the next character of the
            // notation starts one square to the right.
            glTranslatef(1, 0, 0);
            glEndList();
        }
    }
    for (int empty = 1; empty <= 8; ++empty) {
        // A digit draws nothing and only moves on: '3' is list 200 + 48 + 3 = 251, and steps over
        // 3 squares.
        glNewList(Position + '0' + empty, GL_COMPILE);
        glTranslatef(empty, 0, 0);
        glEndList();
    }
    glNewList(Position + '/', GL_COMPILE);
    // Goes back over 8 squares and one row nearer. Pieces and digits of a row therefore have to
    // add up to 8.
    glTranslatef(-8, 0, 1);
    glEndList();
}

static void DrawPieces() {
    glPushMatrix();
    // The center of the far left square, as the board reaches from -4 to 4. The matrix is saved
    // because the characters leave it moved.
    glTranslatef(-3.5f, 0, -3.5f);
    glListBase(Position);
    glCallLists(strlen(Opera), GL_UNSIGNED_BYTE, Opera);
    glPopMatrix();
}

// ---- Board and table -----------------------------------------------------------------------------------------------

static void AddSquare(float x, float z, float size) {
    // The corners run counterclockwise as seen from above, in keeping with the normal that points
    // up.
    glVertex3f(x, 0, z);
    glVertex3f(x, 0, z + size);
    glVertex3f(x + size, 0, z + size);
    glVertex3f(x + size, 0, z);
}

static void MakeBoard() {
    glNewList(Board, GL_COMPILE);
    glNormal3f(0, 1, 0);
    glBegin(GL_QUADS);
    // Adding the row number shifts the pattern by one square a row: squares 7 and 8, the end of
    // one row and the start of the next, are both dark. The alpha of 0.8 lets a fifth of the
    // mirrored pieces through.
    for (int i = 0; i < 64; ++i) {
        (i + i / 8) % 2 ? glColor4f(0.42f, 0.22f, 0.12f, 0.8f) : glColor4f(0.9f, 0.72f, 0.48f, 0.8f);
        AddSquare(i % 8 - 4, i / 8 - 4, 1);
    }
    glEnd();
    glEndList();

    // Around the board: its frame, and green cloth.
    glNewList(Table, GL_COMPILE);
    glNormal3f(0, 1, 0);
    glBegin(GL_QUADS);
    // Light is computed at corners only, so the cloth is cut into squares of 0.5 to make it fade
    // smoothly. Steps of 0.5 are exact in a float, and the loop ends where it should.
    for (float z = -20; z < 20; z += 0.5f) {
        for (float x = -20; x < 20; x += 0.5f) {
            // Measured from the square's middle along the longer axis: 3.75 lies on the board and
            // is left out, 4.25 is frame, 4.75 is cloth. The hole in the middle is where the
            // reflection shows.
            const float distance = fmaxf(fabsf(x + 0.25f), fabsf(z + 0.25f));
            if (distance > 4) {
                distance < 4.5f ? glColor3f(0.36f, 0.17f, 0.09f) : glColor3f(0.1f, 0.33f, 0.22f);
                AddSquare(x, z, 0.5f);
            }
        }
    }
    glEnd();
    glEndList();
}

// ---- Text ----------------------------------------------------------------------------------------------------------

static void MakeFont(HDC dc, GLuint lists, int height, int weight, const char* face) {
    // A negative height asks for the height of the characters, without the space above them.
    const HFONT font = CreateFont(-height, 0, 0, 0, weight, FALSE, FALSE, FALSE, ANSI_CHARSET, OUT_TT_PRECIS,
                                  CLIP_DEFAULT_PRECIS, DEFAULT_QUALITY, FF_DONTCARE | DEFAULT_PITCH, face);
    const HGDIOBJ former = SelectObject(dc, font);
    // Lists for the codes 32 to 127, moved by 32 so that base plus code finds the character.
    wglUseFontBitmaps(dc, 32, 96, lists + 32);
    // A font can't be deleted properly while it is still selected.
    SelectObject(dc, former);
    DeleteObject(font);
}

// From the raster position on.
static void Write(GLuint font, const char* text) {
    // Has to be set for each text, as the notation and the other font use the same base.
    glListBase(font);
    glCallLists(strlen(text), GL_UNSIGNED_BYTE, text);
}

static void WriteOnFrame() {
    glColor3f(0.95f, 0.8f, 0.55f);
    for (int i = 0; i < 8; ++i) {
        // Row 0 is the far one, so the ranks count down from 8.
        const char file[] = {char('a' + i), 0}, rank[] = {char('8' - i), 0};
        // Square i has its center at i - 3.5; the letter starts a little to the left of it, as
        // text grows to the right. It lies 0.1 above the frame, so that the depth test doesn't
        // hide it.
        glRasterPos3f(i - 3.57f, 0.1f, 4.4f);
        Write(SmallFont, file);
        glRasterPos3f(-4.33f, 0.1f, i - 3.4f);
        Write(SmallFont, rank);
    }
}

static void WriteCaption(GLuint font, int x, int y, const char* text) {
    // The raster position takes over the color that is current when it is set, so the color comes
    // first. The black text, 2 to the right and 2 down, is the shadow of the bright one over it.
    glColor3f(0, 0, 0);
    glRasterPos2i(x + 2, y - 2);
    Write(font, text);
    glColor3f(1, 0.93f, 0.78f);
    glRasterPos2i(x, y);
    Write(font, text);
}

static void WriteCaptions() {
    // Both matrices are saved and replaced, so that x and y count pixels from the lower left
    // corner. The mode returns to GL_MODELVIEW, which the drawing of the scene relies on.
    glMatrixMode(GL_PROJECTION);
    glPushMatrix();
    glLoadIdentity();
    glOrtho(0, Width, 0, Height, -1, 1);
    glMatrixMode(GL_MODELVIEW);
    glPushMatrix();
    glLoadIdentity();
    WriteCaption(LargeFont, 32, Height - 56, "A Night at the Opera");
    WriteCaption(SmallFont, 34, Height - 84,
                 "Paris, 1858.  Morphy gives his queen, and mates with what is left:  17. Rd8#");
    glPopMatrix();
    glMatrixMode(GL_PROJECTION);
    glPopMatrix();
    glMatrixMode(GL_MODELVIEW);
}

// ---- The scene -----------------------------------------------------------------------------------------------------

static void SetUpScene(HDC dc) {
    const float white[] = {0.7f, 0.7f, 0.7f, 1}, dim[] = {0.2f, 0.2f, 0.24f, 1}, lamp[] = {1.5f, 1.4f, 1.2f, 1};
    glMatrixMode(GL_PROJECTION);
    // 0.8 by 0.6 is 4 to 3, the same as 960 by 720, so nothing is stretched.
    glFrustum(-0.4, 0.4, -0.3, 0.3, 1, 40);
    glMatrixMode(GL_MODELVIEW);
    glTranslatef(0, -0.25f, -16.3f);
    glRotatef(38, 1, 0, 0);
    glRotatef(-17, 0, 1, 0);

    // Scaled lists and the unscaled normals of Turn and the knight would otherwise spoil the
    // brightness.
    glEnable(GL_NORMALIZE);
    // Lets the glColor calls in the lists set the material, which lighting would otherwise ignore.
    glEnable(GL_COLOR_MATERIAL);
    glMaterialfv(GL_FRONT, GL_SPECULAR, white);
    glMaterialf(GL_FRONT, GL_SHININESS, 50);
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, dim);
    glLightfv(GL_LIGHT0, GL_DIFFUSE, lamp);
    // Light falls off by 1 / (1 + 0.004 * d * d): at the board's center, about 13.2 from the lamp,
    // 0.59 of it is left.
    glLightf(GL_LIGHT0, GL_QUADRATIC_ATTENUATION, 0.004f);
    glEnable(GL_LIGHT0);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);

    MakePieces();
    MakeBoard();
    MakeFont(dc, LargeFont, 38, FW_BOLD, "Times New Roman");
    MakeFont(dc, SmallFont, 17, FW_BOLD, "Arial");
}

static void DrawScene() {
    const float lamp[] = {-5, 7, 10, 1};
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_LIGHTING);

    // The polish of the board shows the pieces upside down; the table hides what lies beside it.
    glPushMatrix();
    // GL moves a light by the matrix in force when its position is given. Set under the mirrored
    // matrix, the lamp is mirrored along with the pieces; it is set again below for the upright
    // scene.
    glScalef(1, -1, 1);
    glLightfv(GL_LIGHT0, GL_POSITION, lamp);
    DrawPieces();
    glPopMatrix();
    glLightfv(GL_LIGHT0, GL_POSITION, lamp);
    glCallList(Table);
    // The order matters: the board is blended over the mirrored pieces, which must be there
    // already, and the real pieces come after it, so that it doesn't tint them.
    glEnable(GL_BLEND);
    glCallList(Board);
    glDisable(GL_BLEND);
    DrawPieces();

    // Text shows its plain color without lighting. The labels on the frame still use the depth
    // test, so pieces in front can cover them; the captions lie over everything.
    glDisable(GL_LIGHTING);
    WriteOnFrame();
    glDisable(GL_DEPTH_TEST);
    WriteCaptions();
}

int APIENTRY WinMain(HINSTANCE, HINSTANCE, LPSTR, int) {
    const HWND window = MakeWindow("Chess", QuitWhenClosed, Width, Height);
    if (!MakeContext(window)) {
        return 1;
    }
    SetUpScene(wglGetCurrentDC());
    ShowWindow(window, SW_SHOW);
    DrawScene();
    SwapBuffers(wglGetCurrentDC());
    MSG message;
    // GetMessage returns 0 for WM_QUIT, which ends the program.
    while (GetMessage(&message, NULL, 0, 0)) {
        DispatchMessage(&message);
    }
    return 0;
}
