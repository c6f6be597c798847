// What a vertex of a run costs where the driver transforms it: by generated code, beside the procedures that stand in.
#include <sim.h>

#include <vector>

#include "../measure.h"
#include "codegen/codegen.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/exports.h"

// For each entry of Works, main registers Transform twice, with the generated procedures and with
// the portable ones. Transform sets the entry's state through the driver's own dispatch table,
// validates it, and then times placing and finishing one run of vertices. All benchmarks share one
// context, made at the first use, so each has to put back the state that it changed. The portable
// twin's name is passed to Measure by the generated one, so the names built in main and in
// Transform must agree.
constexpr int Count = TransformBatchSize;

// DrvSetContext wants a receiver for the dispatch table; Transform takes the table from the
// context instead.
static void WINAPI IgnoreTable(const DispatchTable*) {}

// A context of a chip that leaves the transform to the driver.
static GLContext* MakeContext() {
    Sim::SetChip(17, 0x80);
    WNDCLASSA windowClass = {.style = CS_OWNDC, .lpfnWndProc = DefWindowProcA, .lpszClassName = "Benchmark"};
    RegisterClassA(&windowClass);
    HDC dc =
        GetDC(CreateWindowA("Benchmark", "", WS_POPUP | WS_VISIBLE, 0, 0, 64, 64, nullptr, nullptr, nullptr, nullptr));
    // The driver's entry points are called directly here, so its attach is made by hand, after the
    // chip is set and before the first Drv call. The pixel format then precedes the context, as
    // with the WGL calls.
    DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr);
    Sim::StorePixelFormat(dc, 1);
    DrvSetPixelFormat(dc, 1);
    DrvSetContext(dc, DrvCreateContext(dc), IgnoreTable);
    return GetCurrentContext();
}

static void UseLights(const DispatchTable& gl, GLenum count) {
    const float specular[] = {1, 1, 1, 1};
    gl.Enable(GL_LIGHTING);
    gl.Materialfv(GL_FRONT, GL_SPECULAR, specular);
    gl.Materialf(GL_FRONT, GL_SHININESS, 20);
    for (GLenum i = 0; i < count; ++i) {
        // A last component of 0 makes the light directional: it shines from (i, 1, 2) at infinity.
        const float position[] = {float(i), 1, 2, 0};
        gl.Lightfv(GL_LIGHT0 + i, GL_POSITION, position);
        // Lights other than the first have a black diffuse colour by default and would add nothing
        // to it without this.
        gl.Lightfv(GL_LIGHT0 + i, GL_DIFFUSE, specular);
        gl.Enable(GL_LIGHT0 + i);
    }
}

static void UseTexture(const DispatchTable& gl) {
    const uint32_t texel = 0;
    gl.TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &texel);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    gl.Enable(GL_TEXTURE_2D);
    gl.MatrixMode(GL_TEXTURE);
    // A shift makes the texture matrix something other than the identity.
    gl.Translatef(0.25f, 0, 0);
}

static constexpr struct {
    const char* name;
    void (*set)(const DispatchTable& gl);
} Works[] = {
    {"Plain", [](const DispatchTable&) {}},
    {"Lit", [](const DispatchTable& gl) { UseLights(gl, 1); }},
    {"LitByFour", [](const DispatchTable& gl) { UseLights(gl, 4); }},
    {"Textured", UseTexture},
};

static void Transform(benchmark::State& state, bool generated, size_t work) {
    static GLContext* const context = MakeContext();
    const DispatchTable& gl = context->activeDispatch;
    gl.PushAttrib(GL_ALL_ATTRIB_BITS);
    Works[work].set(gl);
    // Has to follow the state changes and precede the reading of needs below.
    ValidatePending(context);
    std::vector<Vertex> vertices(Count);
    for (int i = 0; i < Count; ++i) {
        // The normal has unit length: 0.36 + 0.64 = 1.
        vertices[size_t(i)] = {.object = {float(i) / Count, 0.5f, 0, 1}, .normal = {0, 0.6f, 0.8f}};
    }
    const auto place = generated ? PlaceRunByCode : PlaceRun;
    const uint32_t needs = context->geometry.needs.front;
    auto finish = generated ? FinishRunByCode : FinishRun;
    // With nothing to finish, as may be so for plain vertices, the time is that of placing alone.
    if (!needs) {
        finish = Nop;
    }
    const std::string beside = std::string("Portable") + Works[work].name;
    for (auto _ : Measure(state, generated ? beside.c_str() : "", Count)) {
        // The vertices are used again in each iteration, so the flags of the last one are cleared;
        // both variants pay for it alike.
        for (Vertex& vertex : vertices) {
            vertex.flags = 0;
        }
        place(context, vertices.data(), Count);
        finish(context, vertices.data(), Count, needs);
    }
    // PopAttrib restores the matrix mode and the enables but not the contents of a matrix, so the
    // texture matrix is reset by hand; otherwise the shift would add up from one benchmark to the
    // next.
    gl.MatrixMode(GL_TEXTURE);
    gl.LoadIdentity();
    gl.PopAttrib();
}

int main(int argc, char** argv) {
    for (size_t work = 0; work < std::size(Works); ++work) {
        for (const bool generated : {true, false}) {
            const std::string name = std::string(generated ? "Generated" : "Portable") + Works[work].name;
            benchmark::RegisterBenchmark(name.c_str(), Transform, generated, work);
        }
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
