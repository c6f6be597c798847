// What a vertex costs the driver when it comes from an array, in everyday layouts and modes; beside a loop that copies
// a place and a colour.
#include <GL/glext.h>

#include <algorithm>
#include <iterator>
#include <vector>

#include "gl_window.h"
#include "measure.h"

// Each benchmark hands Run a set-up and a draw; Run chooses the chip, opens a fresh window, makes
// the array calls, draws once untimed and then times the same draw. The chip comes first because
// the driver is unloaded with each window and finds its chip anew. OpenGL keeps only the pointers
// to client arrays, so the vectors live in the calling benchmark until Run returns. CopyWords
// draws nothing: it is the plain loop whose name Run gives to Measure.
constexpr int VertexCount = 99999;  // whole triangles

// The signature of the procedure is deduced from the arguments, so a caller has to pass exactly
// the types that the extension declares; that is why sizes are cast to int and a pointer to const
// void*. wglGetProcAddress needs a current context, so this belongs in a set-up.
template <class... Arguments> static void Call(const char* name, Arguments... arguments) {
    reinterpret_cast<void(APIENTRY*)(Arguments...)>(reinterpret_cast<void*>(wglGetProcAddress(name)))(arguments...);
}

// A chip, and how it gets its vertices.
struct Road {
    int chip;
    uint32_t queueFlags;
};
// Packets and Buffer differ in the queue flags alone, so two benchmarks that differ only in these
// compare the ways of the vertices and nothing else.
constexpr Road Packets = {7, 0x40}, Buffer = {7, 0x80}, ByDriver = {18, 0x40};

// The count is the number of vertices or elements in one draw. Both callables run while the
// window's context is current, and the state they set needs no undoing, since the context goes
// with the window at the end.
template <class SetUp, class Draw>
static void Run(benchmark::State& state, const Road& road, size_t count, SetUp setUp, Draw draw) {
    Sim::SetChip(road.chip, road.queueFlags);
    const GlWindow window;
    glEnableClientState(GL_VERTEX_ARRAY);
    setUp();
    // What only a first draw has to do is done here, outside the measured loop.
    draw();
    for (auto _ : Measure(state, "CopyWords", int64_t(count))) {
        draw();
    }
}

// ---- Types and sizes -----------------------------------------------------------------------------------------------

struct Layout {
    GLint size;
    GLenum type;
    // An initializer that ends early, such as {3, GL_FLOAT}, leaves this zero, and DrawArrays then
    // enables no colour array.
    GLint colorSize;  // 0: the current colour
    GLenum colorType;
};

// The count may not exceed VertexCount, for which the array is made. Small counts, such as 36 for
// 12 triangles, spread the fixed cost of a draw over few vertices.
static void DrawArrays(benchmark::State& state, const Road& road, const Layout& layout, GLenum mode = GL_TRIANGLES,
                       int count = VertexCount) {
    // Four doubles are 32 bytes a vertex, enough for the largest layout here; the stride of 0
    // packs smaller ones closer. All bytes are zero, whatever type they are read as, so every
    // vertex falls on one point and the triangles cover no area.
    const std::vector<double> values(VertexCount * 4);
    const auto setUp = [&] {
        glVertexPointer(layout.size, layout.type, 0, values.data());
        if (layout.colorSize) {
            glColorPointer(layout.colorSize, layout.colorType, 0, values.data());
            glEnableClientState(GL_COLOR_ARRAY);
        }
    };
    Run(state, road, size_t(count), setUp, [=] { glDrawArrays(mode, 0, count); });
}
BENCHMARK_CAPTURE(DrawArrays, 3f_packets, Packets, {3, GL_FLOAT});
BENCHMARK_CAPTURE(DrawArrays, 3f, Buffer, {3, GL_FLOAT});
BENCHMARK_CAPTURE(DrawArrays, 3f_12_triangles, Buffer, {3, GL_FLOAT}, GL_TRIANGLES, 36);
BENCHMARK_CAPTURE(DrawArrays, 3f_1_quad, Buffer, {3, GL_FLOAT}, GL_QUADS, 4);
BENCHMARK_CAPTURE(DrawArrays, 3f_color4ub, Buffer, {3, GL_FLOAT, 4, GL_UNSIGNED_BYTE});
BENCHMARK_CAPTURE(DrawArrays, 3f_color3ub, Buffer, {3, GL_FLOAT, 3, GL_UNSIGNED_BYTE});
BENCHMARK_CAPTURE(DrawArrays, 3f_color4f, Buffer, {3, GL_FLOAT, 4, GL_FLOAT});
BENCHMARK_CAPTURE(DrawArrays, 2f, Buffer, {2, GL_FLOAT});
BENCHMARK_CAPTURE(DrawArrays, 2f_color4ub, Buffer, {2, GL_FLOAT, 4, GL_UNSIGNED_BYTE});
BENCHMARK_CAPTURE(DrawArrays, 3s, Buffer, {3, GL_SHORT});

static void DrawAllAttributes(benchmark::State& state) {
    const std::vector<double> values(VertexCount * 4);
    const auto setUp = [&] {
        glVertexPointer(3, GL_DOUBLE, 0, values.data());
        glColorPointer(4, GL_DOUBLE, 0, values.data());
        glNormalPointer(GL_DOUBLE, 0, values.data());
        glTexCoordPointer(2, GL_DOUBLE, 0, values.data());
        glEnableClientState(GL_COLOR_ARRAY);
        glEnableClientState(GL_NORMAL_ARRAY);
        glEnableClientState(GL_TEXTURE_COORD_ARRAY);
        glEnable(GL_LIGHTING);
        // With lighting on, the colour array would have no effect unless it fed the material,
        // which this makes it do.
        glEnable(GL_COLOR_MATERIAL);
    };
    Run(state, Packets, VertexCount, setUp, [] { glDrawArrays(GL_TRIANGLES, 0, VertexCount); });
}
BENCHMARK(DrawAllAttributes);

// ---- Meshes --------------------------------------------------------------------------------------------------------
// Their vertices are used several times each, as those of most are. The price is that of an element.

constexpr GLsizei Side = 64;

// The order and the lack of gaps are those of GL_N3F_V3F: three floats of normal, then three of
// position, 24 bytes in all.
struct MeshVertex {
    float normal[3], place[3];
};

// Vertices lie row by row, so the one at column x and row y has the number y * Side + x, on which
// ElementsOf relies. Number 65 is column 1, row 1, at 1/64 - 0.5 = -0.484375 both ways.
static std::vector<MeshVertex> MakeMesh() {
    std::vector<MeshVertex> mesh;
    for (int i = 0; i < Side * Side; ++i) {
        mesh.push_back({{0, 0, 1}, {float(i % Side) / Side - 0.5f, float(i / Side) / Side - 0.5f, 0}});
    }
    return mesh;
}

// Goes over the 63 x 63 cells between the vertices and adds each cell's first vertex number to a
// pattern of offsets. The highest element is 62 * 64 + 62 + 65 = 4095, which fits a GLushort.
static std::vector<GLushort> ElementsOf(GLenum mode) {
    // Offsets from the cell's first corner: 1 is the next column, Side the next row. The cell at x
    // = 2, y = 1 starts at 66 and gives the triangles 66, 67, 130 and 67, 131, 130. A strip needs
    // only one pair a cell, as it reuses the pair before.
    static constexpr int triangles[] = {0, 1, Side, 1, Side + 1, Side}, quad[] = {0, 1, Side + 1, Side},
                         strip[] = {0, Side};
    // Inside std::pair the arrays become pointers, which gives the three arms one type; the length
    // is lost that way and has to travel beside the pointer.
    const auto& [cell, count] = mode == GL_TRIANGLES ? std::pair{triangles, 6}
                                : mode == GL_QUADS   ? std::pair{quad, 4}
                                                     : std::pair{strip, 2};
    std::vector<GLushort> elements;
    for (int y = 0; y + 1 < Side; ++y) {
        for (int x = 0; x + 1 < Side; ++x) {
            std::transform(cell, cell + count, std::back_inserter(elements),
                           [=](int i) { return GLushort(y * Side + x + i); });
        }
    }
    return elements;
}

enum Locking { Unlocked, Locked };
enum Look { Plain, Lit, MovingTexture, Reflecting, Outlined };

// Expects the default state of a new context and changes only what differs from it.
static void SetLook(Look look) {
    if (look == Lit) {
        glEnable(GL_LIGHTING);
        glEnable(GL_LIGHT0);
    } else if (look == Outlined) {
        glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
    } else if (look != Plain) {
        constexpr GLuint texel = 0xFFFFFFFF;
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &texel);
        // The default filter chooses among mipmap levels; this one reads level 0 alone.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glEnable(GL_TEXTURE_2D);
    }
    if (look == MovingTexture) {
        // Any shift makes the texture matrix differ from the identity, so the coordinates have to
        // go through it. The modelview matrix is made current again for whoever turns the mesh
        // later.
        glMatrixMode(GL_TEXTURE);
        glTranslatef(0.5f, 0, 0);
        glMatrixMode(GL_MODELVIEW);
    } else if (look == Reflecting) {
        // Sphere mapping computes S and T from the position and the normal of each vertex, so the
        // mesh needs no texture coordinates of its own.
        for (const auto& [coordinate, cap] : {std::pair{GL_S, GL_TEXTURE_GEN_S}, {GL_T, GL_TEXTURE_GEN_T}}) {
            glTexGeni(coordinate, GL_TEXTURE_GEN_MODE, GL_SPHERE_MAP);
            glEnable(cap);
        }
    }
}

static void DrawMesh(benchmark::State& state, const Road& road, GLenum mode, Locking locking, Look look = Plain) {
    const std::vector<MeshVertex> mesh = MakeMesh();
    const std::vector<GLushort> elements = ElementsOf(mode);
    const auto setUp = [&] {
        // This also enables the position and normal arrays, with no further call.
        glInterleavedArrays(GL_N3F_V3F, 0, mesh.data());
        SetLook(look);
        if (locking == Locked) {
            // A lock promises that these vertices stay as they are. It covers the arrays in force
            // at the time, so it follows glInterleavedArrays, and it holds through all the draws.
            Call("glLockArraysEXT", 0, int(mesh.size()));
        }
    };
    Run(state, road, elements.size(), setUp, [&] {
        // The rotation goes to the modelview matrix, the current one by default, and adds up: a
        // full turn takes 360 draws.
        if (look == Lit) {
            glRotatef(1, 0, 0, 1);  // it has to be lit again
        }
        glDrawElements(mode, GLsizei(elements.size()), GL_UNSIGNED_SHORT, elements.data());
    });
}
BENCHMARK_CAPTURE(DrawMesh, triangles_packets, Packets, GL_TRIANGLES, Unlocked);
BENCHMARK_CAPTURE(DrawMesh, triangles, Buffer, GL_TRIANGLES, Unlocked);
BENCHMARK_CAPTURE(DrawMesh, triangles_locked, Buffer, GL_TRIANGLES, Locked);
BENCHMARK_CAPTURE(DrawMesh, quads, Buffer, GL_QUADS, Unlocked);
BENCHMARK_CAPTURE(DrawMesh, quads_locked, Buffer, GL_QUADS, Locked);
BENCHMARK_CAPTURE(DrawMesh, strip, Buffer, GL_TRIANGLE_STRIP, Unlocked);
BENCHMARK_CAPTURE(DrawMesh, strip_locked, Buffer, GL_TRIANGLE_STRIP, Locked);
BENCHMARK_CAPTURE(DrawMesh, triangles_moving_texture, Buffer, GL_TRIANGLES, Unlocked, MovingTexture);
BENCHMARK_CAPTURE(DrawMesh, triangles_reflecting, Buffer, GL_TRIANGLES, Unlocked, Reflecting);
BENCHMARK_CAPTURE(DrawMesh, triangles_outlined, Buffer, GL_TRIANGLES, Unlocked, Outlined);
BENCHMARK_CAPTURE(DrawMesh, triangles_by_driver, ByDriver, GL_TRIANGLES, Unlocked, Lit);
BENCHMARK_CAPTURE(DrawMesh, triangles_by_driver_locked, ByDriver, GL_TRIANGLES, Locked, Lit);
BENCHMARK_CAPTURE(DrawMesh, quads_by_driver, ByDriver, GL_QUADS, Unlocked, Lit);
BENCHMARK_CAPTURE(DrawMesh, quads_by_driver_locked, ByDriver, GL_QUADS, Locked, Lit);

// Converted by the first draw; from then on only the numbers go to the chip.
static void DrawFromRange(benchmark::State& state, bool finishes) {
    const std::vector<MeshVertex> mesh = MakeMesh();
    const std::vector<GLushort> elements = ElementsOf(GL_TRIANGLES);
    const auto setUp = [&] {
        // The range is given in bytes, 4096 * 24 = 98304, and spans the whole mesh, so each
        // element lies inside it.
        Call("glVertexArrayRangeNV", int(mesh.size() * sizeof(MeshVertex)), static_cast<const void*>(mesh.data()));
        glEnableClientState(GL_VERTEX_ARRAY_RANGE_NV);
        glInterleavedArrays(GL_N3F_V3F, 0, mesh.data());
    };
    Run(state, Packets, elements.size(), setUp, [&] {
        glDrawElements(GL_TRIANGLES, GLsizei(elements.size()), GL_UNSIGNED_SHORT, elements.data());
        // glFinish returns only when the drawing is complete, so an iteration then includes the
        // wait for the chip and not just the queueing.
        if (finishes) {
            glFinish();
        }
    });
}
BENCHMARK_CAPTURE(DrawFromRange, again, false);
BENCHMARK_CAPTURE(DrawFromRange, finished_each_time, true);

static void CopyWords(benchmark::State& state) {
    constexpr size_t words = 4;  // place and colour
    std::vector<uint32_t> source(VertexCount * words), queue(0x10000);
    for (auto _ : Measure(state, "", VertexCount)) {
        for (size_t i = 0; i < VertexCount; ++i) {
            // The queue is used as a ring: it holds 65536 words, a multiple of 4, so a copy never
            // crosses its end, and vertex 16384 starts at word 0 again.
            memcpy(&queue[i * words % queue.size()], &source[i * words], words * 4);
            // Nothing reads the queue, so without this the compiler could drop or merge the
            // copies.
            benchmark::ClobberMemory();
        }
    }
}
BENCHMARK(CopyWords);

BENCHMARK_MAIN();
