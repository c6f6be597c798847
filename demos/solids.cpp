// Lit solids that turn on a plate. Each of them, and the plate too, is a curve that runs around an upright axis.
#include <math.h>

#include "window.h"

const float Pi = 3.14159265f;

// ---- Solids --------------------------------------------------------------------------------------------------------

struct Point {
    // Radius is the distance from the y axis and height is y. A Point becomes a vertex once
    // AddVertex gives it an angle.
    float radius, height;
};
typedef Point (*Curve)(float t);  // from 0 to 1, with the solid on its left

// Runs from the rim to the middle, so the radius shrinks and the normal that AddVertex derives
// points up.
static Point Plate(float t) {
    return {3.2f * (1 - t), 0};
}
static Point Ball(float t) {
    return {0.7f * sinf(Pi * t), 0.7f - 0.7f * cosf(Pi * t)};
}
static Point Ring(float t) {
    return {0.6f + 0.25f * cosf(2 * Pi * t), 0.85f + 0.25f * sinf(2 * Pi * t)};
}
static Point Pawn(float t) {
    const float body = 0.15f + 0.6f * (1 - t) * (1 - t), fromHead = (t - 0.82f) / 0.18f;
    // Past the end of the head the root would be of a negative number. AddVertex does go there: at
    // t = 1 it also samples 1.001, where fromHead is about 1.006.
    const float head = fabsf(fromHead) < 1 ? 0.34f * sqrtf(1 - fromHead * fromHead) : 0;
    // Above the middle of the head the body is left out, since its radius of at least 0.15 would
    // keep the top from closing.
    return {t > 0.82f ? head : fmaxf(body, head), 1.8f * t};
}
static Point Cone(float t) {
    return {0.75f * (1 - t), 1.5f * t};
}

static void AddVertex(Curve curve, float t, float angle) {
    // The slope comes from two samples close by, so a curve must also give usable values slightly
    // below 0 and above 1.
    const Point point = curve(t), before = curve(t - 0.001f), after = curve(t + 0.001f);
    // The direction of the curve turned a quarter to the right, away from the solid. For Cone this
    // is about (0.003, 0.0015). The length is left to GL_NORMALIZE.
    const float outward = after.height - before.height, upward = before.radius - after.radius;
    glNormal3f(outward * cosf(angle), upward, -outward * sinf(angle));
    glVertex3f(point.radius * cosf(angle), point.height, -point.radius * sinf(angle));
}

static void DrawSolid(Curve curve) {
    const int rows = 32, columns = 64;
    for (int row = 0; row < rows; ++row) {
        glBegin(GL_QUAD_STRIP);
        // The last column repeats the first angle, a full circle on, to close the strip.
        for (int column = 0; column <= columns; ++column) {
            const float angle = 2 * Pi * column / columns;
            // The upper vertex goes first, which makes the quads counterclockwise from outside. In
            // the other order GL_CULL_FACE would drop the outer side.
            AddVertex(curve, (row + 1.0f) / rows, angle);
            AddVertex(curve, (float)row / rows, angle);
        }
        glEnd();
    }
}

// ---- The scene -----------------------------------------------------------------------------------------------------

const float Sun[] = {-0.6f, 1, 0.4f, 0};  // a direction

static void SetUpScene() {
    const float white[] = {1, 1, 1, 1}, dim[] = {0.3f, 0.3f, 0.35f, 1};
    glClearColor(0.55f, 0.65f, 0.75f, 1);
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_CULL_FACE);
    glEnable(GL_NORMALIZE);

    glEnable(GL_LIGHT0);
    glLightModelfv(GL_LIGHT_MODEL_AMBIENT, dim);
    glEnable(GL_COLOR_MATERIAL);  // glColor sets what the solids are made of
    glMaterialfv(GL_FRONT, GL_SPECULAR, white);
    glMaterialf(GL_FRONT, GL_SHININESS, 40);
}

static void SetViewport(int width, int height) {
    // A window without height would otherwise divide by zero.
    const double aspect = height ? (double)width / height : 1;
    glViewport(0, 0, width, height);
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glFrustum(-0.4 * aspect, 0.4 * aspect, -0.4, 0.4, 1, 20);
    // DrawScene loads its matrix without choosing a mode, so the model matrix has to be the
    // current one again.
    glMatrixMode(GL_MODELVIEW);
}

static void DrawSolids(bool shadows) {
    const struct {
        Curve curve;
        float color[3];
        bool onEdge;
    } solids[] = {
        {Ball, {0.85f, 0.2f, 0.15f}, false},
        {Pawn, {0.15f, 0.45f, 0.85f}, false},
        {Ring, {0.95f, 0.7f, 0.1f}, true},
        {Cone, {0.2f, 0.65f, 0.3f}, false},
    };
    for (const auto& solid : solids) {
        // This turn stands outside the push and adds up, which places the four solids a quarter
        // circle apart.
        glRotatef(90, 0, 1, 0);
        glPushMatrix();
        glTranslatef(1.7f, 0, 0);
        if (solid.onEdge) {
            // Read from the last call to the first: the centre of the ring goes to the origin, is
            // turned there and is lifted back. Its outer radius is 0.85 too, so it touches the
            // plate.
            glTranslatef(0, 0.85f, 0);
            glRotatef(90, 0, 0, 1);
            glTranslatef(0, -0.85f, 0);
        }
        if (!shadows) {
            glColor3fv(solid.color);
        }
        DrawSolid(solid.curve);
        glPopMatrix();
    }
}

static void DrawScene(float turn) {
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glLoadIdentity();
    glTranslatef(0, -0.35f, -8);
    glRotatef(25, 1, 0, 0);
    // OpenGL transforms the position by the matrix of this moment. Set before the turn, the light
    // stands still while the solids move.
    glLightfv(GL_LIGHT0, GL_POSITION, Sun);

    glEnable(GL_LIGHTING);
    glColor3f(0.75f, 0.72f, 0.65f);
    DrawSolid(Plate);

    // A shadow is the solid pressed flat along the light, in one colour.
    const float flatten[16] = {1, 0, 0, 0, -Sun[0] / Sun[1], 0, -Sun[2] / Sun[1], 0, 0, 0, 1, 0, 0, 0, 0, 1};
    glDisable(GL_LIGHTING);
    // The shadows lie in the plane of the plate, where a depth test would give a ragged result.
    glDisable(GL_DEPTH_TEST);
    glColor3f(0.45f, 0.43f, 0.42f);
    glPushMatrix();
    // The matrix stands by columns, so height y moves a point by 0.6y in x and -0.4y in z. As it
    // precedes the turn, the solids are turned first and the shadows keep their direction.
    glMultMatrixf(flatten);
    glRotatef(turn, 0, 1, 0);
    DrawSolids(true);
    glPopMatrix();

    glEnable(GL_LIGHTING);
    glEnable(GL_DEPTH_TEST);
    glRotatef(turn, 0, 1, 0);
    DrawSolids(false);
}

// ---- The program ---------------------------------------------------------------------------------------------------

static float Turn;  // in degrees

static LRESULT CALLBACK WindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_SIZE: SetViewport(LOWORD(lParam), HIWORD(lParam)); return 0;
        case WM_PAINT:
            DrawScene(Turn);
            SwapBuffers(wglGetCurrentDC());
            break;  // on to the default, which notes that the window is painted
        case WM_DESTROY: PostQuitMessage(0); return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

int WINAPI WinMain(HINSTANCE, HINSTANCE, LPSTR, int show) {
    HWND window = MakeWindow("Solids", WindowProc, 800, 600);
    HGLRC context = MakeContext(window);
    if (!context) {
        return 1;
    }
    SetUpScene();
    ShowWindow(window, show);

    // They turn a little way, a frame every 20 milliseconds, and stay so until the window is closed.
    MSG message = {};
    while (message.message != WM_QUIT) {
        // The message is only looked at here and stays for GetMessage, so waiting messages go
        // before the next frame. From 110 degrees on, GetMessage sleeps until something arrives.
        if (Turn < 110 && !PeekMessage(&message, NULL, 0, 0, PM_NOREMOVE)) {
            Turn += 2;
            // Calls WindowProc directly, so a frame is drawn even when no part of the window needs
            // painting.
            SendMessage(window, WM_PAINT, 0, 0);
            Sleep(20);
        } else if (GetMessage(&message, NULL, 0, 0) > 0) {
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    }
    wglMakeCurrent(NULL, NULL);
    wglDeleteContext(context);
    return (int)message.wParam;
}
