// What a vertex costs by a vertex program, with the engine left out; beside the same vertex without a program.
#include <GL/gl.h>
#include <GL/glext.h>

#include <string>

#include "gl_window.h"
#include "measure.h"

// Sends a strip of 100,000 vertices through a vertex program and through GL's fixed transformation
// and lighting, each with and without a light. Program completes the statements to a full program
// and loads it, Fixed sets the matching state, and both leave the loop to DrawStrip.
constexpr int VertexCount = 100000;

// Not a program by itself: p, m and the other short names are declared by the text that Program
// puts in front.
constexpr char Transform[] =
    "DP4 result.position.x,p,m[0];DP4 result.position.y,p,m[1];DP4 result.position.z,p,m[2];"
    "DP4 result.position.w,p,m[3];";

// A specular light at a place, with its distance taken into account: 26 more instructions.
constexpr char Lighting[] =
    "DP4 e.x,p,v[0];DP4 e.y,p,v[1];DP4 e.z,p,v[2];DP4 e.w,p,v[3];"
    "DP3 n.x,vertex.normal,i[0];DP3 n.y,vertex.normal,i[1];DP3 n.z,vertex.normal,i[2];"
    "DP3 t.w,n,n;RSQ t.w,t.w;MUL n.xyz,n,t.w;"
    "SUB l,state.light[0].position,e;DP3 d.y,l,l;RSQ d.w,d.y;MUL l.xyz,l,d.w;DST d,d.y,d.w;"
    "DP3 d.w,d,state.light[0].attenuation;RCP d.w,d.w;"
    "ADD h,l,{0,0,1,0};DP3 h.w,h,h;RSQ h.w,h.w;MUL h.xyz,h,h.w;"
    "DP3 t.x,n,l;DP3 t.y,n,h;MOV t.w,state.material.shininess.x;LIT t,t;"
    "MAD result.color,t.y,state.lightprod[0].diffuse,state.lightmodel.scenecolor;";

static void DrawStrip(benchmark::State& state, const char* against) {
    glNormal3f(0, 0, 1);
    for (auto _ : Measure(state, against, VertexCount)) {
        // Only two places alternate, so every triangle has two equal corners and no area, and no
        // pixels are filled.
        static constexpr float places[2][3] = {{-0.5f, 0.5f, 0}, {0.5f, -0.5f, 0}};
        glBegin(GL_TRIANGLE_STRIP);
        for (int i = 0; i < VertexCount; ++i) {
            glVertex3fv(places[i & 1]);
        }
        glEnd();
    }
}

static void Program(benchmark::State& state, const std::string& statements, const char* against) {
    Sim::SetChip(11, 0x40);
    const GlWindow window;
    const std::string text =
        "!!ARBvp1.0\nATTRIB p=vertex.position;PARAM m[4]={state.matrix.mvp};PARAM v[4]={state.matrix.modelview};"
        "PARAM i[4]={state.matrix.modelview.invtrans};TEMP e,n,t,l,d,h;" +
        statements + "END";
    // The length is passed along, so the text needs no final zero. The function is looked up after
    // the window is made, as that takes a current context.
    reinterpret_cast<PFNGLPROGRAMSTRINGARBPROC>(wglGetProcAddress("glProgramStringARB"))(
        GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(text.size()), text.data());
    glEnable(GL_VERTEX_PROGRAM_ARB);
    // A text with a mistake shows up only as a GL error; the drawing would then fail too, and the
    // loop would time nothing useful.
    if (glGetError()) {
        return state.SkipWithError("the program wasn't taken");
    }
    DrawStrip(state, against);
}
BENCHMARK_CAPTURE(Program, transform, Transform, "Fixed/transform");
BENCHMARK_CAPTURE(Program, lighting, std::string(Transform) + Lighting, "Fixed/lighting");

static void Fixed(benchmark::State& state, bool lit) {
    Sim::SetChip(11, 0x40);
    const GlWindow window;
    if (lit) {
        // The last 1 makes it a light at a place, not a direction, like the one that the program
        // computes.
        constexpr float place[] = {0, 0, 2, 1};
        glLightfv(GL_LIGHT0, GL_POSITION, place);
        glEnable(GL_LIGHT0);
        glEnable(GL_LIGHTING);
    }
    DrawStrip(state, "");
}
BENCHMARK_CAPTURE(Fixed, transform, false);
BENCHMARK_CAPTURE(Fixed, lighting, true);

BENCHMARK_MAIN();
