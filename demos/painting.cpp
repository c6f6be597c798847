// A painting of a bay at dusk, on its easel before that bay. Whatever it shows is drawn first, into a pbuffer: the
// whole view, with the painting as it was a moment before.
#include <GL/wglext.h>
#include <math.h>
#include <stdlib.h>

#include <initializer_list>

#include "window.h"

// Draws a flat scene from back to front with blended primitives, where later shapes cover earlier
// ones. DrawView paints the whole view, including an easel whose canvas shows the bound texture.
// Paint runs it several times into a pbuffer that feeds this texture, so each pass nests one more
// picture, and then WinMain runs it once more for the window. Matrices, blending and texture
// parameters are set once in SetUpView and serve both targets, as one context draws to both.
const int Width = 640, Height = 480;
const int ImageSize = 256;
const int Steps = 6;  // paintings within the painting

const float Side = 1.36f;  // how far the view reaches to the left and right; 1 above and below
const float Horizon = -0.08f;

struct Color {
    float red, green, blue;
};

static void Point(float x, float y, const Color& color, float alpha = 1) {
    glColor4f(color.red, color.green, color.blue, alpha);
    glVertex2f(x, y);
}

static float Random(float low, float high) {
    // Both ends can occur, as the remainder runs from 0 to 1023. Each call uses up a number of the
    // shared sequence, so an added call changes all that is drawn after it.
    return low + (high - low) * (float)(rand() % 1024) / 1023;
}

// ---- The bay -------------------------------------------------------------------------------------------------------

static void DrawBands(const float heights[], const Color colors[], int count) {
    // Each height gives a left and a right point, and the colours blend between neighbouring
    // heights. Both arrays need count entries.
    glBegin(GL_QUAD_STRIP);
    for (int i = 0; i < count; ++i) {
        Point(-Side, heights[i], colors[i]);
        Point(Side, heights[i], colors[i]);
    }
    glEnd();
}

static void DrawDisc(float x, float y, float radius, const Color& color, float middle, float edge) {
    glBegin(GL_TRIANGLE_FAN);
    Point(x, y, color, middle);
    // 65 points for 64 steps: the last falls on the first and closes the disc.
    for (int i = 0; i <= 64; ++i) {
        const float angle = i * 6.2832f / 64;
        Point(x + radius * cosf(angle), y + radius * sinf(angle), color, edge);
    }
    glEnd();
}

static void DrawSky() {
    const float heights[] = {Horizon, 0.12f, 0.36f, 0.7f, 1};
    const Color colors[] = {
        {1, 0.76f, 0.44f}, {0.98f, 0.5f, 0.36f}, {0.66f, 0.32f, 0.44f}, {0.24f, 0.2f, 0.42f}, {0.08f, 0.1f, 0.27f}};
    DrawBands(heights, colors, 5);
    for (int i = 0; i < 90; ++i) {
        const float y = Random(0.45f, 1);
        // The point size cannot change between glBegin and glEnd, so each star has its own pair.
        glPointSize(i % 9 == 0 ? 2 : 1);
        glBegin(GL_POINTS);
        // Stars fade towards the horizon: at y = 0.45 alpha is at most 0.07, at y = 1 it can reach
        // 0.84.
        Point(Random(-Side, Side), y, {1, 1, 0.9f}, (y - 0.4f) * Random(0.4f, 1.4f));
        glEnd();
    }
}

static const float SunX = -0.72f, SunY = Horizon + 0.13f;

static void DrawSun() {
    // The two halos add their light to the sky.
    glBlendFunc(GL_SRC_ALPHA, GL_ONE);
    DrawDisc(SunX, SunY, 0.95f, {1, 0.55f, 0.25f}, 0.45f, 0);
    DrawDisc(SunX, SunY, 0.3f, {1, 0.8f, 0.5f}, 0.6f, 0);
    // Back to ordinary blending, on which the sun's disc and all later shapes rely.
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    DrawDisc(SunX, SunY, 0.085f, {1, 0.96f, 0.8f}, 1, 1);
}

static float Ridge(float x, float seed) {
    // The four waves sum to at most 0.475, so the result stays between 0.045 and 0.995: a ridge
    // never dips below the horizon or rises above its height.
    return 0.52f + 0.26f * sinf(1.9f * x + seed) + 0.14f * sinf(4.7f * x + 2 * seed) + 0.05f * sinf(13 * x + 3 * seed) +
           0.025f * sinf(31 * x + seed);
}

static void DrawHills(float height, float seed, const Color& top, const Color& foot) {
    glBegin(GL_QUAD_STRIP);
    // The limit lies a little beyond Side, so that rounding in the summed steps leaves no gap at
    // the right edge.
    for (float x = -Side; x < Side + 0.02f; x += 0.017f) {
        Point(x, Horizon, foot);
        Point(x, Horizon + height * Ridge(x, seed), top);
    }
    glEnd();
}

static void DrawSea() {
    const float heights[] = {Horizon, -0.16f, -0.45f, -1};
    const Color colors[] = {{0.93f, 0.56f, 0.42f}, {0.62f, 0.34f, 0.42f}, {0.22f, 0.19f, 0.38f}, {0.06f, 0.08f, 0.2f}};
    DrawBands(heights, colors, 4);
    // The waves are the wider the nearer they are, and glitter below the sun.
    for (int i = 0; i < 420; ++i) {
        // Depth is 0 at the horizon and 1 nearest to us. The product of two random numbers favours
        // small values and so crowds the waves towards the horizon.
        const float depth = Random(0, 1) * Random(0.1f, 1), y = Horizon - 0.012f - depth * 0.8f;
        const bool glitters = i % 3 != 0;
        // Two waves of three glitter. They keep within 0.1 of the sun at the horizon and within
        // 0.6 at depth 1, which widens the path of light.
        const float x = glitters ? SunX + Random(-1, 1) * Random(0.02f, 0.1f + depth * 0.5f) : Random(-Side, Side);
        const float half = 0.008f + depth * 0.06f, thick = 0.002f + depth * 0.006f;
        const Color light = glitters ? Color{1, 0.85f, 0.58f} : Color{0.85f, 0.5f, 0.5f};
        // The fan makes a diamond of top, left, bottom and right; its side points are transparent,
        // so the wave thins out to both ends.
        glBegin(GL_TRIANGLE_FAN);
        Point(x, y + thick, light, glitters ? 0.75f - 0.3f * depth : 0.25f);
        Point(x - half, y, light, 0);
        Point(x, y - thick, light, 0.1f);
        Point(x + half, y, light, 0);
        glEnd();
    }
}

static void DrawBoat(float x, float y, float size) {
    const Color hull = {0.12f, 0.07f, 0.14f}, sail = {1, 0.86f, 0.7f}, shade = {0.72f, 0.42f, 0.42f};
    glBegin(GL_TRIANGLES);
    // All measures are multiples of size, from the point x, y in the middle of the hull's height;
    // the taller sail ends at y + size.
    Point(x - 0.02f * size, y + 0.1f * size, shade), Point(x - 0.02f * size, y + size, sail);
    Point(x - 0.5f * size, y + 0.14f * size, sail);
    Point(x + 0.03f * size, y + 0.1f * size, shade), Point(x + 0.03f * size, y + 0.85f * size, sail);
    Point(x + 0.42f * size, y + 0.12f * size, shade);
    glEnd();
    glBegin(GL_QUADS);
    Point(x - 0.5f * size, y + 0.08f * size, hull), Point(x + 0.55f * size, y + 0.08f * size, hull);
    Point(x + 0.4f * size, y - 0.08f * size, hull), Point(x - 0.38f * size, y - 0.08f * size, hull);
    // The reflection starts at the keel and fades to nothing 0.9 of the size below y.
    Point(x - 0.4f * size, y - 0.08f * size, sail, 0.35f), Point(x + 0.35f * size, y - 0.08f * size, sail, 0.35f);
    Point(x + 0.1f * size, y - 0.9f * size, sail, 0), Point(x - 0.15f * size, y - 0.9f * size, sail, 0);
    glEnd();
}

static float ShoreHeight(float x) {
    // Grass and shore both use this height, so the blades stay rooted when the curve is changed.
    // It lies between -0.82 and -0.58.
    return -0.7f + 0.1f * sinf(1.5f * x + 0.4f) + 0.02f * sinf(6 * x);
}

static void DrawShore() {
    glBegin(GL_QUAD_STRIP);
    for (float x = -Side; x < Side + 0.05f; x += 0.05f) {
        Point(x, -1, {0.03f, 0.03f, 0.06f});
        Point(x, ShoreHeight(x), {0.17f, 0.11f, 0.16f});
    }
    glEnd();
}

static void DrawGrass(float left, float right, float low, float high, int count) {
    glBegin(GL_TRIANGLES);
    for (int i = 0; i < count; ++i) {
        // low and high shift the root against the shore line; negative values put it on the ground
        // below.
        const float x = Random(left, right), y = ShoreHeight(x) + Random(low, high), height = Random(0.04f, 0.13f);
        const float lean = Random(-0.01f, 0.05f), warm = Random(0, 1);
        Point(x - 0.005f, y, {0.05f, 0.04f, 0.08f});
        Point(x + 0.005f, y, {0.05f, 0.04f, 0.08f});
        // One random value raises red and green together, so tips range from dusky to warm.
        Point(x + lean, y + height, {0.2f + 0.3f * warm, 0.13f + 0.13f * warm, 0.17f});
    }
    glEnd();
}

// ---- The easel -----------------------------------------------------------------------------------------------------

// A board from one place to another, lit from the left.
static void DrawBoard(float x0, float y0, float x1, float y1, float width) {
    const float length = sqrtf((x1 - x0) * (x1 - x0) + (y1 - y0) * (y1 - y0));
    // A vector at right angles to the board, half its width long. For the upright board from (0,
    // 0.37) to (0, 0.69) with width 0.05 it is (0.025, 0). The two ends must differ, as the length
    // is a divisor.
    const float dx = (y1 - y0) / length * width / 2, dy = (x0 - x1) / length * width / 2;
    glBegin(GL_QUADS);
    Point(x0 - dx, y0 - dy, {0.72f, 0.42f, 0.25f}), Point(x1 - dx, y1 - dy, {0.8f, 0.48f, 0.28f});
    Point(x1 + dx, y1 + dy, {0.3f, 0.17f, 0.13f}), Point(x0 + dx, y0 + dy, {0.24f, 0.13f, 0.12f});
    glEnd();
}

// With the bound texture on its canvas.
static void DrawEasel() {
    const float width = 0.5f, height = 0.39f;  // half of the canvas
    glPushMatrix();
    glTranslatef(0.5f, 0, 0);
    // The turn brings the right edge nearer, and the perspective makes it larger than the left.
    glRotatef(-22, 0, 1, 0);
    // The legs come before the canvas, which then covers their upper parts; there is no depth test
    // to sort them.
    DrawBoard(0.05f, 0.5f, 0.16f, -0.74f, 0.035f);
    DrawBoard(-0.03f, 0.62f, -0.35f, -0.8f, 0.045f);
    DrawBoard(0.03f, 0.62f, 0.37f, -0.74f, 0.045f);

    glBegin(GL_QUADS);
    const Color edge = {0.42f, 0.3f, 0.3f}, linen = {0.96f, 0.88f, 0.78f};
    Point(-width - 0.035f, -height, edge), Point(-width, -height, edge);  // its thickness
    Point(-width, height, edge), Point(-width - 0.035f, height, edge);
    Point(-width, -height, linen), Point(width, -height, linen), Point(width, height, linen);
    Point(-width, height, linen);
    glEnd();
    glEnable(GL_TEXTURE_2D);
    // The texture is multiplied by the current colour, so white leaves it as it is. In the first
    // pass it has no image yet and the canvas stays plain white.
    glColor3f(1, 1, 1);
    glBegin(GL_QUADS);
    // Leaves a margin of 0.02 of linen around the picture.
    const float x = width - 0.02f, y = height - 0.02f;
    glTexCoord2f(0, 0), glVertex2f(-x, -y);
    glTexCoord2f(1, 0), glVertex2f(x, -y);
    glTexCoord2f(1, 1), glVertex2f(x, y);
    glTexCoord2f(0, 1), glVertex2f(-x, y);
    glEnd();
    glDisable(GL_TEXTURE_2D);

    // The ledge and the upper clamp are drawn last to overlap the canvas.
    DrawBoard(-0.4f, -height - 0.02f, 0.42f, -height - 0.02f, 0.05f);
    DrawBoard(0, height - 0.02f, 0, height + 0.3f, 0.05f);
    glPopMatrix();
}

static void DrawView(int width, int height) {
    srand(7);  // the same stars and waves each time
    // Only the viewport depends on the size. In the square pbuffer the view is squeezed sideways,
    // and the canvas stretches it back to nearly its shape.
    glViewport(0, 0, width, height);
    DrawSky();
    DrawSun();
    // The far range is higher and paler, the near one lower and darker, and the sea follows to
    // cover all below the horizon.
    DrawHills(0.34f, 0.6f, {0.68f, 0.36f, 0.42f}, {0.95f, 0.58f, 0.42f});
    DrawHills(0.2f, 3.9f, {0.42f, 0.23f, 0.38f}, {0.7f, 0.39f, 0.41f});
    DrawSea();
    DrawBoat(-0.28f, -0.2f, 0.16f);
    DrawBoat(-1.12f, -0.13f, 0.08f);
    DrawShore();
    DrawGrass(-Side, Side, -0.05f, 0.01f, 700);
    DrawEasel();
    // Tufts about the three feet hide where the legs end, so they must follow the easel.
    for (float foot : {0.185f, 0.655f, 0.865f}) {
        DrawGrass(foot - 0.05f, foot + 0.04f, -0.19f, -0.13f, 110);
    }
    DrawGrass(-Side, Side, -0.3f, -0.05f, 700);
}

static void SetUpView() {
    glMatrixMode(GL_PROJECTION);
    // The near plane is at 1 and the scene at 4, so a quarter of the extent here gives exactly
    // -Side to Side and -1 to 1 in the plane z = 0.
    glFrustum(-Side / 4, Side / 4, -0.25, 0.25, 1, 10);
    glMatrixMode(GL_MODELVIEW);
    glTranslatef(0, 0, -4);
    glEnable(GL_BLEND);
    // The default filter expects mipmaps. Only one level is supplied, so without this line the
    // texture would be incomplete and not show.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP);
}

// ---- The painting --------------------------------------------------------------------------------------------------

// Has the bound texture show what is drawn to a pbuffer of the window's format. False when there are no pbuffers.
static bool Paint(HDC dc, HGLRC context) {
    // wglGetProcAddress needs a current context and gives NULL for a function the driver lacks.
    const auto create = (PFNWGLCREATEPBUFFERARBPROC)wglGetProcAddress("wglCreatePbufferARB");
    const auto getDC = (PFNWGLGETPBUFFERDCARBPROC)wglGetProcAddress("wglGetPbufferDCARB");
    const auto bind = (PFNWGLBINDTEXIMAGEARBPROC)wglGetProcAddress("wglBindTexImageARB");
    const auto release = (PFNWGLRELEASETEXIMAGEARBPROC)wglGetProcAddress("wglReleaseTexImageARB");
    // The pbuffer must be created with a texture format and target for its image to be bound as a
    // texture.
    const int attributes[] = {WGL_TEXTURE_FORMAT_ARB, WGL_TEXTURE_RGBA_ARB, WGL_TEXTURE_TARGET_ARB, WGL_TEXTURE_2D_ARB,
                              0};
    const HPBUFFERARB pbuffer = create ? create(dc, GetPixelFormat(dc), ImageSize, ImageSize, attributes) : NULL;
    if (!pbuffer) {
        return false;
    }
    // The first pass shows a blank canvas, the second a painting with a blank canvas, and so on.
    // After six passes the window's own view holds six paintings, one within the other.
    for (int i = 0; i < Steps; ++i) {
        wglMakeCurrent(getDC(pbuffer), context);
        DrawView(ImageSize, ImageSize);
        wglMakeCurrent(dc, context);
        release(pbuffer, WGL_BACK_LEFT_ARB);
        bind(pbuffer, WGL_BACK_LEFT_ARB);
    }
    return true;
}

int APIENTRY WinMain(HINSTANCE, HINSTANCE, LPSTR, int) {
    const HWND window = MakeWindow("Painting", QuitWhenClosed, Width, Height);
    const HGLRC context = MakeContext(window);
    // Fetched while the window's context is current; Paint needs it to come back from the pbuffer.
    const HDC dc = wglGetCurrentDC();
    if (!context) {
        return 1;
    }
    SetUpView();
    if (!Paint(dc, context)) {
        MessageBox(window, "There are no pbuffers here.", "Painting", MB_OK | MB_ICONSTOP);
        return 1;
    }
    ShowWindow(window, SW_SHOW);
    RECT client;
    GetClientRect(window, &client);
    // Uses the real client area, which need not equal Width and Height.
    DrawView(client.right, client.bottom);
    SwapBuffers(dc);
    MSG message;
    while (GetMessage(&message, NULL, 0, 0)) {
        DispatchMessage(&message);
    }
    return 0;
}
